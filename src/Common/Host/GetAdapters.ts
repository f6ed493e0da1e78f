/*
 * Combines the host's interfaces, DNS servers and default gateways into one record per external
 * IPv4 adapter, and adds a fixed "unbound" entry. A lookup by name builds the whole list anew, so
 * it sees the adapters as they are at that moment. The three system calls come in as one object,
 * which a caller can replace.
 */
import { getServers } from 'node:dns';
import { networkInterfaces } from 'node:os';
import { BroadcastAddressOf, Ipv4Octets } from '../Ipv4';
import type { AdapterInfo, AdapterMap } from '../Records/Adapters';
import { NETWORK_ADAPTER_UNBOUND } from '../Records/Adapters';
import { GatewayFor, GetDefaultGateways } from './DefaultGateways';
import { loggerObj } from './Logger';

const logger = loggerObj.child({ label: 'GetAdapters' });

const DEFAULT_LINK_SPEED = 100_000_000;
const NO_ADDRESS = '0.0.0.0';

const system = { networkInterfaces, getServers, GetDefaultGateways };

/**
 * Built anew on each call, so a caller that changes its entry or its server list doesn't affect
 * the next one.
 */
const unbound = (): AdapterInfo => ({
    address: NO_ADDRESS,
    netmask: '255.255.255.0',
    family: 'IPv4',
    mac: '00:00:00:00:00:00',
    internal: false,
    cidr: null,
    broadcastIpAddress: '255.255.255.255',
    ipDefaultGateway: NO_ADDRESS,
    dnsServers: [NO_ADDRESS],
    linkSpeed: DEFAULT_LINK_SPEED,
});

export function Ipv4DnsServers(servers: readonly string[] = []): string[] {
    const kept = servers.filter(Ipv4Octets);
    // The list is never empty: a host with IPv6 servers alone gets 0.0.0.0.
    return kept.length > 0 ? kept : [NO_ADDRESS];
}

/** The host's IPv4 adapters but for the internal ones. Of several addresses of one adapter the last counts. */
export async function ListAdapters(host = system): Promise<AdapterMap> {
    const interfaces = host.networkInterfaces();
    // Every adapter of one listing holds this same array, so a change through one of them shows in
    // the others.
    const dnsServers = Ipv4DnsServers(host.getServers());
    const gateways = await host.GetDefaultGateways();
    const adapters = new Map<string, AdapterInfo>();
    for (const [name, addresses = []] of Object.entries(interfaces)) {
        for (const { address, netmask, family, mac, internal, cidr } of addresses) {
            if (family !== 'IPv4' || internal) continue;
            const broadcastIpAddress = BroadcastAddressOf(address, netmask);
            const ipDefaultGateway = GatewayFor(gateways, name, address);
            const linkSpeed = DEFAULT_LINK_SPEED;
            // Setting a name again replaces the record but keeps its first place in the map, so
            // the order follows the host's.
            adapters.set(name, {
                address,
                netmask,
                family,
                mac,
                internal,
                cidr,
                broadcastIpAddress,
                ipDefaultGateway,
                dnsServers,
                linkSpeed,
            });
        }
    }
    return Object.fromEntries(adapters.set(NETWORK_ADAPTER_UNBOUND, unbound()));
}

export async function GetAdapterByName(adapterName: string, host = system): Promise<AdapterInfo | false> {
    // Answered without asking the host, so it doesn't wait for the gateways.
    if (adapterName === NETWORK_ADAPTER_UNBOUND) return unbound();
    const adapters = await ListAdapters(host);
    logger.debug(`GetAdapterByName: ${adapterName}, adapters: ${JSON.stringify(adapters)}`);
    // The own-property check keeps inherited names such as "constructor" from passing as adapters.
    return (Object.hasOwn(adapters, adapterName) && adapters[adapterName]) || false;
}
