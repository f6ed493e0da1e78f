/*
 * Orders the network adapters for a list and picks one to recommend, by counting how many of the
 * hosts heard from lie in the subnet of each usable adapter.
 */
import { NETWORK_ADAPTER_UNBOUND, type AdapterInfo, type AdapterMap } from '../../../Common/Records/Adapters';
import { Ipv4AsNumber, UsableAdapters } from '../../Common/NetworkSelection';

const TARGETS_NAMED = 3;

/** "unbound" last, internal adapters before it, else by name. */
export function ListedAdapters(interfaces: AdapterMap): string[] {
    // Ranks are 0 for an ordinary adapter, 1 for an internal one and 2 for "unbound"; names decide
    // within a rank.
    const rank = (name: string) => (name === NETWORK_ADAPTER_UNBOUND ? 2 : Number(interfaces[name]?.internal ?? false));
    return Object.keys(interfaces).sort((a, b) => rank(a) - rank(b) || a.localeCompare(b));
}

function targetsInSubnet(adapter: AdapterInfo | undefined, targets: readonly string[]): string[] {
    const [address, mask] = [Ipv4AsNumber(adapter?.address), Ipv4AsNumber(adapter?.netmask)];
    if (address === undefined || mask === undefined) return [];
    return targets.filter(target => {
        const host = Ipv4AsNumber(target);
        return host !== undefined && (host & mask) === (address & mask);
    });
}

/** The adapter whose subnet holds most of the hosts that were heard from, else the first that can lead to a site. */
export function RecommendAdapter(interfaces: AdapterMap, targets: readonly string[]): { name: string; text: string } | undefined {
    // The sort is stable: on a tie, or with no targets, the order of UsableAdapters decides.
    const [best] = UsableAdapters(interfaces)
        .map(name => ({ name, heard: targetsInSubnet(interfaces[name], targets) }))
        .sort((a, b) => b.heard.length - a.heard.length);
    if (!best) return undefined;
    // Five hosts give three names and ", ..."; none gives an empty string, which selects the other
    // text.
    const named = best.heard.slice(0, TARGETS_NAMED).join(', ') + (best.heard.length > TARGETS_NAMED ? ', ...' : '');
    const text = named
        ? `Recommended adapter: matches observed BACnet/IP targets (${named}).`
        : 'Recommended adapter: likely on your BACnet/IP subnet.';
    return { name: best.name, text };
}
