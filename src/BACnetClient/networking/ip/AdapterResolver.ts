/*
 * Turns the name of a network adapter into the address a socket binds to, and that binding into
 * the further addresses that need receive sockets for broadcasts. The lookup is passed in, and
 * nothing is kept between calls. An unknown name rejects, so a returned binding without adapter
 * data means all interfaces.
 */
import { HasBroadcastAddress, LIMITED_BROADCAST_ADDRESS } from '../../../Common/Ipv4';
import { NETWORK_ADAPTER_UNBOUND, type AdapterInfo } from '../../../Common/Records/Adapters';
import { ANY_ADDRESS } from './LocalAddresses';

export interface ResolvedBinding {
    adapterName: string;
    /** Null for all interfaces. */
    bindAddress: string | null;
    adapterInfo: AdapterInfo | null;
}

export type AdapterLookup = (name: string) => Promise<AdapterInfo | false>;

export async function resolveBinding(adapterName: string, getAdapter: AdapterLookup): Promise<ResolvedBinding> {
    if (adapterName === NETWORK_ADAPTER_UNBOUND) return { adapterName, bindAddress: null, adapterInfo: null };
    const adapterInfo = await getAdapter(adapterName);
    if (!adapterInfo) throw new Error(`The adapter does not exist on this system. adapter: ${adapterName}`);
    return { adapterName, bindAddress: adapterInfo.address, adapterInfo };
}

/** On Linux and macOS a socket that is bound to one address hears no broadcasts: each needs a socket of its own. */
export function resolveBroadcastReceiveAddresses(
    { bindAddress, adapterInfo }: ResolvedBinding,
    platform = process.platform,
): string[] {
    if (platform === 'win32' || !bindAddress || bindAddress === ANY_ADDRESS) return [];
    const own = adapterInfo && HasBroadcastAddress(adapterInfo.netmask) ? [adapterInfo.broadcastIpAddress] : [];
    return [...new Set([...own, LIMITED_BROADCAST_ADDRESS])];
}
