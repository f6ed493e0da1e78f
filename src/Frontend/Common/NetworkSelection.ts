/** The program joins one network at a time: the rules that keep it so, and that check and suggest what a connection needs. */
import { VENDOR_IDENTIFIER } from '../../Common/BuildSettings';
import { Ipv4Octets } from '../../Common/Ipv4';
import { NetworkOf, NETWORKS } from '../../Common/Networks';
import { NETWORK_ADAPTER_UNBOUND, type AdapterInfo } from '../../Common/Records/Adapters';
import { MAX_DEVICE_INSTANCE, ValidateDeviceInstance } from '../../Common/Records/BrindorState';
import type { KnownNetworkName } from '../../Common/Records/Network';
import { isRecord } from '../../Common/Unknown';

export { MAX_DEVICE_INSTANCE };

const descriptions: Record<KnownNetworkName, string> = {
    BACnetIP: 'Ethernet or Wi-Fi, UDP',
    BACnetMSTP: 'RS-485 serial trunk',
    BACnetSC: 'Secure connection through a BACnet/SC hub. Needs a certificate package.',
};

/** The order decides every tie. */
export const TRANSPORTS = Object.freeze(NETWORKS.map(({ name, label }) => ({ name, label, description: descriptions[name] })));
export const TRANSPORT_NAMES: readonly KnownNetworkName[] = TRANSPORTS.map(({ name }) => name);

const SUGGESTED_INSTANCES = 10000;
const RANDOM_DRAWS = 100;
export const SUGGESTED_INSTANCE_FIRST = VENDOR_IDENTIFIER * SUGGESTED_INSTANCES;
export const SUGGESTED_INSTANCE_LAST = SUGGESTED_INSTANCE_FIRST + SUGGESTED_INSTANCES - 1;

type Networks = { [Name in KnownNetworkName]?: { enabled?: boolean } } | null | undefined;

/** Of a network's name or type. */
export const TransportLabel = (network: string | null | undefined): string => NetworkOf(network)?.label ?? network ?? '';

export const SelectedTransport = (networks: Networks): KnownNetworkName | null =>
    TRANSPORT_NAMES.find(name => networks?.[name]?.enabled) ?? null;

/** Changes the map in place, and answers whether it did. */
export function SelectOnlyTransport(networks: Networks, name: string | null): boolean {
    let changed = false;
    for (const each of TRANSPORT_NAMES) {
        const block = networks?.[each];
        if (!isRecord(block) || Boolean(block.enabled) === (each === name)) continue;
        block.enabled = each === name;
        changed = true;
    }
    return changed;
}

export function NormalizeToOneTransport(networks: Networks): { changed: boolean; selected: KnownNetworkName | null } {
    const selected = SelectedTransport(networks);
    return { changed: selected !== null && SelectOnlyTransport(networks, selected), selected };
}

/** None for a text that is no dotted IPv4 address. */
export function Ipv4AsNumber(text: string | undefined): number | undefined {
    return Ipv4Octets(text?.trim())?.reduce((sum, octet) => sum * 256 + octet);
}

type Adapters = Record<string, Partial<AdapterInfo>>;

/** What containers, virtual machines and tunnels add. A default gateway is no sign: a site's cable often has none, Wi-Fi has. */
const VIRTUAL_ADAPTER =
    /^(docker|br-|veth|virbr|lx[cd]br|podman|cni|vmnet|vmware|vboxnet|virtualbox|bridge\d|u?tun|tap|wg|tailscale|zt|zerotier)/i;

/** The adapters that can lead to a site, by name, the virtual ones last. */
export const UsableAdapters = (interfaces: Adapters): string[] =>
    Object.entries(interfaces)
        .filter(([name, { internal, address }]) => name !== NETWORK_ADAPTER_UNBOUND && !internal && Ipv4AsNumber(address))
        .map(([name]) => name)
        .sort((a, b) => Number(VIRTUAL_ADAPTER.test(a)) - Number(VIRTUAL_ADAPTER.test(b)) || a.localeCompare(b));

export function ValidateDeviceInstanceText(typed: unknown): string {
    const text = String(typed ?? '').trim();
    if (text === '') return 'Enter a device instance.';
    return ValidateDeviceInstance(/^\d+$/.test(text) ? Math.min(Number(text), Number.MAX_SAFE_INTEGER) : text) ?? '';
}

export function ValidateUdpPortText(typed: unknown): string {
    const text = String(typed ?? '').trim();
    if (text === '') return 'Enter a UDP port from 1 to 65535.';
    if (!/^\d+$/.test(text)) return 'The UDP port must be a whole number from 1 to 65535.';
    return Number(text) < 1 || Number(text) > 65535 ? 'The UDP port must be between 1 and 65535.' : '';
}

/** At random, so that two people who set up on one site are unlikely to get the same number. */
export function SuggestDeviceInstance(taken: readonly (number | string)[] = [], random = Math.random): number {
    const used = new Set(taken.map(Number));
    for (let draw = 0; draw < RANDOM_DRAWS; draw++) {
        const candidate = SUGGESTED_INSTANCE_FIRST + Math.floor(random() * SUGGESTED_INSTANCES);
        if (!used.has(candidate)) return candidate;
    }
    for (let candidate = SUGGESTED_INSTANCE_FIRST; candidate <= SUGGESTED_INSTANCE_LAST; candidate++) {
        if (!used.has(candidate)) return candidate;
    }
    return SUGGESTED_INSTANCE_FIRST;
}
