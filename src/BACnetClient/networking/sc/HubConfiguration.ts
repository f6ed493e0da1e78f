import { GetAdapterByName } from '../../../Common/Host/GetAdapters';
import { ParseHubHostPort } from '../../../Common/Host/BacnetScRoute';
import { NETWORK_ADAPTER_UNBOUND } from '../../../Common/Records/Adapters';
import type { NetworkParameters } from '../../../Common/Tasks';
import { ConnectTimeoutOf } from '../core/SecureConnectLimits';
import { ReadCredentials, type CredentialFiles, type Credentials } from './Credentials';

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '::1'];

export interface BacnetScRuntimeConfig {
    /** In the one written form, by which the stack names its hubs too. */
    primaryHub: string;
    /** Empty without a failover hub. */
    secondaryHub: string;
    connectTimeoutMs: number;
    deviceUuid: string;
    credentials: Credentials;
    /** Empty unless an adapter is chosen, as its address. */
    adapterName: string;
    localAddress: string;
}

export function validateHubUri(fieldName: 'primaryHub' | 'secondaryHub', value: unknown): string {
    const text = String(value ?? '').trim();
    if (text === '') {
        if (fieldName === 'primaryHub') throw new Error('BACnet/SC primary hub URI is required');
        return '';
    }
    if (!URL.canParse(text)) throw new Error(`BACnet/SC ${fieldName} is not a valid websocket URI: ${text}`);
    const uri = new URL(text);
    if (uri.protocol !== 'wss:') throw new Error(`BACnet/SC ${fieldName} must use wss://: ${text}`);
    uri.hash = ''; // no WebSocket has one
    return uri.href;
}

/** Reads the settings and the files that they name. Fails with a sentence for the user. */
export async function buildRuntimeConfig(
    parameters: NetworkParameters,
    deviceUuid: string,
    getAdapter = (name: string) => GetAdapterByName(name),
): Promise<BacnetScRuntimeConfig> {
    const primaryHub = validateHubUri('primaryHub', parameters.primaryHub);
    const secondaryHub = validateHubUri('secondaryHub', parameters.secondaryHub);
    const credentials = await ReadCredentials(parameters as CredentialFiles);
    const name = String(parameters.adapter ?? '').trim();
    const adapterName = name === NETWORK_ADAPTER_UNBOUND ? '' : name;
    const adapter = adapterName !== '' && (await getAdapter(adapterName));
    if (adapterName && !adapter) throw new Error(`BACnet/SC selected adapter could not be resolved: ${adapterName}`);
    return {
        primaryHub,
        secondaryHub: secondaryHub === primaryHub ? '' : secondaryHub,
        connectTimeoutMs: ConnectTimeoutOf(parameters.connectTimeoutMs),
        deviceUuid,
        credentials,
        adapterName,
        localAddress: adapter ? adapter.address : '',
    };
}

/** The adapter's may have changed since the connect: each dial takes the present one. */
export async function RefreshLocalAddress(
    config: BacnetScRuntimeConfig,
    getAdapter = (name: string) => GetAdapterByName(name),
): Promise<void> {
    const adapter = config.adapterName && (await getAdapter(config.adapterName));
    if (adapter) config.localAddress = adapter.address;
}

export function areRuntimeConfigsEquivalent(left: BacnetScRuntimeConfig, right: BacnetScRuntimeConfig): boolean {
    const parts = ({ credentials, ...config }: BacnetScRuntimeConfig) => JSON.stringify({ ...config, files: credentials.digest });
    return parts(left) === parts(right);
}

/** An adapter's address can't reach a hub on this computer. It is an IPv4 address, so the hub's must be one too. */
export function bindingTowards(hubUri: string, localAddress: string): { localAddress: string; family: 4 } | undefined {
    const { host = '' } = ParseHubHostPort(hubUri) ?? {};
    return localAddress && !LOOPBACK_HOSTS.includes(host) ? { localAddress, family: 4 } : undefined;
}
