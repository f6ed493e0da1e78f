import { networkInterfaces, type NetworkInterfaceInfoIPv4 } from 'node:os';
import { loggerObj } from '../../../Common/Host/Logger';
import { BroadcastAddressOf } from '../../../Common/Ipv4';
import { messageOf } from '../../../Common/Unknown';

const logger = loggerObj.child({ label: 'SimpleUDP' });

export const ANY_ADDRESS = '0.0.0.0';

/** Subnets of one and of two nodes have no broadcast address (RFC 3021). */
const MASKS_WITHOUT_BROADCAST = ['255.255.255.254', '255.255.255.255'];
const SUBNETS_KEPT_MS = 1000;

function interfacesByAdapter(): Map<string, NetworkInterfaceInfoIPv4[]> | undefined {
    try {
        const adapters = Object.entries(networkInterfaces());
        return new Map(adapters.map(([name, all = []]) => [name, all.filter(each => each.family === 'IPv4')]));
    } catch (error) {
        logger.debug(`Could not read the network interfaces: ${messageOf(error)}`);
        return undefined;
    }
}

/** The IPv4 addresses of each adapter that is up, the loopback too. Undefined when the system won't tell. */
export function AddressesByAdapter(): Map<string, string[]> | undefined {
    const adapters = interfacesByAdapter();
    return adapters && new Map(Array.from(adapters, ([name, all]) => [name, all.map(({ address }) => address)]));
}

export const GetLocalIPv4Addresses = (): string[] => [...(AddressesByAdapter()?.values() ?? [])].flat();

let subnets = { addresses: new Set<string>(), broadcasts: new Set<string>(), readAt: -Infinity };

/** Of every subnet that this computer is on. A scan asks for each of its frames, and the system takes its time to tell. */
function knownSubnets(): { addresses: ReadonlySet<string>; broadcasts: ReadonlySet<string> } {
    if (performance.now() - subnets.readAt >= SUBNETS_KEPT_MS) {
        const all = [...(interfacesByAdapter()?.values() ?? [])].flat();
        const broadcasts = all
            .filter(({ netmask }) => !MASKS_WITHOUT_BROADCAST.includes(netmask))
            .map(({ address, netmask }) => BroadcastAddressOf(address, netmask));
        const addresses = new Set(all.map(({ address }) => address));
        subnets = { addresses, broadcasts: new Set(broadcasts), readAt: performance.now() };
    }
    return subnets;
}

export const GetLocalBroadcastAddresses = (): ReadonlySet<string> => knownSubnets().broadcasts;
export const IsLocalAddress = (address: string): boolean => knownSubnets().addresses.has(address);
