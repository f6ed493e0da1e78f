import { networkInterfaces, type NetworkInterfaceInfoIPv4 } from 'node:os';
import { loggerObj } from '../../../Common/Host/Logger';
import { BroadcastAddressOf, HasBroadcastAddress } from '../../../Common/Ipv4';
import { messageOf } from '../../../Common/Unknown';

const logger = loggerObj.child({ label: 'SimpleUDP' });

export const ANY_ADDRESS = '0.0.0.0';

const BROADCASTS_KEPT_MS = 1000;

/** Of a subnet, as `SubnetsByAdapter` has it. */
export const addressOf = (subnet = ''): string => subnet.split('/')[0]!;
/** An adapter that waits for an address gives itself one of these (RFC 3927). */
export const isLinkLocal = (address: string): boolean => address.startsWith('169.254.');
export const isLoopback = (address: string): boolean => address.startsWith('127.');

function interfacesByAdapter(): Map<string, NetworkInterfaceInfoIPv4[]> | undefined {
    try {
        const adapters = Object.entries(networkInterfaces());
        return new Map(adapters.map(([name, all = []]) => [name, all.filter(each => each.family === 'IPv4')]));
    } catch (error) {
        logger.debug(`Could not read the network interfaces: ${messageOf(error)}`);
        return undefined;
    }
}

/** Of each adapter that is up, the loopback too: its IPv4 addresses with their masks, as 10.0.0.9/255.255.255.0. Undefined when the system won't tell. */
export function SubnetsByAdapter(): Map<string, string[]> | undefined {
    const adapters = interfacesByAdapter();
    const subnets = (all: NetworkInterfaceInfoIPv4[]) => all.map(({ address, netmask }) => `${address}/${netmask}`);
    return adapters && new Map(Array.from(adapters, ([name, all]) => [name, subnets(all)]));
}

export const GetLocalIPv4Addresses = (): string[] =>
    [...(interfacesByAdapter()?.values() ?? [])].flat().map(({ address }) => address);

let broadcasts = { hosts: new Set<string>(), readAt: -Infinity };

/** Of every subnet that this computer is on. A scan asks for each of its requests, and the system takes its time to tell. */
export function GetLocalBroadcastAddresses(): ReadonlySet<string> {
    if (performance.now() - broadcasts.readAt >= BROADCASTS_KEPT_MS) {
        const subnets = [...(interfacesByAdapter()?.values() ?? [])].flat();
        const hosts = subnets
            .filter(({ netmask }) => HasBroadcastAddress(netmask))
            .map(({ address, netmask }) => BroadcastAddressOf(address, netmask));
        broadcasts = { hosts: new Set(hosts), readAt: performance.now() };
    }
    return broadcasts.hosts;
}
