/*
 * Works out which network adapter a connection to a BACnet/SC hub will use, and warns when that
 * choice looks wrong. `ResolveRouteToHub` parses the address, looks up the host, asks the system
 * for its source address and reads the adapters, in that order, since each step needs the one
 * before or its result. It then hands these facts to `DescribeBacnetScRoute`, which does no input
 * or output and can be tested with made-up adapters. A failed lookup ends the call, while a failed
 * route probe only leaves the route empty.
 */
import { createSocket } from 'node:dgram';
import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import { isIPv6 } from 'node:net';
import { networkInterfaces } from 'node:os';
import { Ipv4Octets } from '../Ipv4';
import { NETWORK_ADAPTER_UNBOUND } from '../Records/Adapters';
import type { BacnetScRoute, RouteAdapter } from '../Records/BacnetSc';
import { messageOf } from '../Unknown';
import { loggerObj } from './Logger';

const logger = loggerObj.child({ label: 'BacnetScRoute' });

const BACNET_SC_ROUTE_TIMEOUT_MS = 2000;
const DEFAULT_PORTS: Readonly<Record<string, number>> = { 'wss:': 443, 'ws:': 80 };

type Interfaces = ReturnType<typeof networkInterfaces>;

function toNumber(address: string): number | undefined {
    const octets = Ipv4Octets(address.trim());
    return octets && octets.reduce((number, octet) => number * 256 + octet, 0);
}

/** An empty mask claims no hub. */
export function IsSameIPv4Subnet(address: string, netmask: string, target: string): boolean {
    const [own, mask, other] = [address, netmask, target].map(toNumber);
    return own !== undefined && other !== undefined && !!mask && ((own ^ other) & mask) === 0;
}

/** Of each external adapter the last IPv4 address, which is the one that a link binds to. */
export const ListRouteAdapters = (interfaces: Interfaces): RouteAdapter[] =>
    Object.entries(interfaces).flatMap(([name, addresses = []]) => {
        const found = addresses.findLast(({ family, internal }) => family === 'IPv4' && !internal);
        return found ? [{ name, address: found.address, netmask: found.netmask }] : [];
    });

export function ParseHubHostPort(hubUri: string): { host: string; port: number } | null {
    if (!URL.canParse(hubUri.trim())) return null;
    const { protocol, hostname, port } = new URL(hubUri.trim());
    // Doubles as the list of accepted schemes: any other has no default port and is refused below.
    const defaultPort = DEFAULT_PORTS[protocol];
    if (defaultPort === undefined || hostname === '') return null;
    return { host: hostname.replace(/^\[(.*)\]$/, '$1'), port: Number(port) || defaultPort };
}

/** The address from which the system would send there. Connecting a UDP socket only chooses a route. */
export async function ProbeRouteSourceAddress(ip: string, port: number): Promise<string> {
    const socket = createSocket(isIPv6(ip) ? 'udp6' : 'udp4');
    try {
        // The wait begins before the connect, so the event can't be missed. `once` also rejects if
        // the socket emits an error, which is how an unreachable network comes back to the caller.
        const connected = once(socket, 'connect');
        socket.connect(port, ip);
        await connected;
        return socket.address().address;
    } finally {
        // Runs after a failure too; otherwise each failed probe would leave a socket open.
        socket.close();
    }
}

export interface KnownRoute {
    hubHost: string;
    hubIp: string;
    /** '' when the system has none. */
    routeAddress: string;
    boundAdapterName: string;
    interfaces: Interfaces;
}

export function DescribeBacnetScRoute({ hubHost, hubIp, routeAddress, boundAdapterName, interfaces }: KnownRoute): BacnetScRoute {
    const adapters = ListRouteAdapters(interfaces);
    const boundName = boundAdapterName.trim();
    const automatic = boundName === '' || boundName === NETWORK_ADAPTER_UNBOUND;
    const loopback = hubIp.startsWith('127.') || hubIp === '::1';
    // Null when the system gave no address, and also for an IPv6 one, since only IPv4 adapters are
    // listed.
    const route = adapters.find(({ address }) => address === routeAddress) ?? null;
    const bound = automatic ? undefined : adapters.find(({ name }) => name === boundName);
    const hubSubnetAdapter = adapters.find(({ address, netmask }) => IsSameIPv4Subnet(address, netmask, hubIp)) ?? null;
    const known = { hubHost, hubIp, loopback, automatic, route, hubSubnetAdapter };
    const answer = (uses: RouteAdapter | null, text: string, warning = ''): BacnetScRoute => ({
        ...known,
        uses,
        usesText: `Brindor will use: ${text}`,
        warning,
    });

    // Must come before the check of the bound adapter: a hub on this computer is reached even if
    // the chosen adapter is gone.
    if (loopback) return answer(null, 'this PC (the hub is on this computer, so no adapter is involved)');
    if (!automatic && !bound)
        return answer(
            null,
            `${boundName}, which is not connected now`,
            `The chosen adapter ${boundName} has no IPv4 address now, so the connection will fail. Choose another adapter, or Automatic.`,
        );

    // A chosen adapter wins over the system's route; whether the two disagree is left to the
    // warning.
    const uses = bound ?? route;
    const text = uses
        ? `${uses.name} (${uses.address})${automatic ? ', chosen by this computer' : ''}`
        : 'the adapter this computer chooses';
    return answer(uses, text, warningFor(hubIp, bound, route, hubSubnetAdapter));
}

function warningFor(
    hubIp: string,
    bound: RouteAdapter | undefined,
    route: RouteAdapter | null,
    hubSubnetAdapter: RouteAdapter | null,
): string {
    if (!bound) {
        if (!route || !hubSubnetAdapter || hubSubnetAdapter.name === route.name) return '';
        const { name } = hubSubnetAdapter;
        return `The hub ${hubIp} is on ${name}'s network, but this computer sends to it through ${route.name}. Choose ${name} under Network adapter.`;
    }
    if (IsSameIPv4Subnet(bound.address, bound.netmask, hubIp)) return '';
    if (route && route.name !== bound.name)
        return `The hub ${hubIp} is reached through ${route.name}, not ${bound.name}. Choose ${route.name}, or Automatic.`;
    // With no route known, the adapters' networks are the only evidence left.
    if (!route && hubSubnetAdapter)
        return `The hub ${hubIp} is on ${hubSubnetAdapter.name}'s network, not ${bound.name}'s. Choose ${hubSubnetAdapter.name}, or Automatic.`;
    return '';
}

/**
 * Limits the wait, not the work: a lookup that is too slow goes on in the background and its
 * result is dropped.
 */
async function within<T>(limit: number, work: Promise<T>, task: string): Promise<T> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
        timer = setTimeout(() => reject(new Error(`${task} took longer than ${limit} ms`)), limit);
    });
    try {
        return await Promise.race([work, late]);
    } finally {
        // Without this, the timer of work that finished early would keep the process alive until
        // the limit.
        clearTimeout(timer);
    }
}

const system = {
    // Asks for IPv4 only, so a name that has just IPv6 addresses fails here; an IPv6 address
    // written out passes unchanged.
    lookup: async (host: string) => (isIPv6(host) ? host : (await lookup(host, 4)).address),
    probeSource: ProbeRouteSourceAddress,
    networkInterfaces,
    timeoutMs: BACNET_SC_ROUTE_TIMEOUT_MS,
};

/** By which adapter the hub will be reached. Sends nothing to it. Fails with a sentence for the user. */
export async function ResolveRouteToHub(
    hubUri: string,
    boundAdapterName: string,
    dependencies: Partial<typeof system> = {},
): Promise<BacnetScRoute> {
    const host = { ...system, ...dependencies };
    const hub = ParseHubHostPort(hubUri);
    if (!hub) throw new Error('Enter the hub address first, for example wss://10.0.0.5:4443.');
    const hubIp = await within(host.timeoutMs, host.lookup(hub.host), `Looking up ${hub.host}`);
    // Has its own time limit, so a call may wait for up to twice `timeoutMs`. The catch covers a
    // timeout as well as a refusal.
    const routeAddress = await within(host.timeoutMs, host.probeSource(hubIp, hub.port), 'Finding the route').catch(
        (error: unknown) => {
            logger.warn(`BACnet/SC route to ${hubIp}:${hub.port} could not be found: ${messageOf(error)}`);
            return '';
        },
    );
    const interfaces = host.networkInterfaces();
    const answer = DescribeBacnetScRoute({ hubHost: hub.host, hubIp, routeAddress, boundAdapterName, interfaces });
    logger.info(
        `BACnet/SC route: hub=${hub.host} (${hubIp}) bound=${boundAdapterName || '(automatic)'} routeAddress=${routeAddress || '(none)'} uses=${answer.uses?.name ?? '(none)'} warning=${answer.warning || '(none)'}`,
    );
    return answer;
}
