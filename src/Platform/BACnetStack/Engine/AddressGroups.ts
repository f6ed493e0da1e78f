import { GLOBAL_BROADCAST } from '../Frame/Npdu';
import { VIRTUAL_ADDRESS_LENGTH } from '../Frame/SecureConnect';
import type { Address, LinkPort } from './Contracts';

type Arguments = readonly unknown[];

/** The arguments by which the system names a destination, in the order in which its calls pass them. */
export const addressGroups = {
    /** Connection string, its count, port, network, address, its count. */
    A6: {
        count: 6,
        read: ([connection, connectionCount, port, network, address, addressCount]: Arguments) =>
            readAddress(octetsOf(connection, connectionCount), port, false, network, octetsOf(address, addressCount)),
    },
    /** As A6, with the broadcast flag after the port. */
    A7: {
        count: 7,
        read: ([connection, connectionCount, port, broadcast, network, address, addressCount]: Arguments) =>
            readAddress(octetsOf(connection, connectionCount), port, broadcast, network, octetsOf(address, addressCount)),
    },
    /** As A7 without the counts. */
    A5: {
        count: 5,
        read: ([connection, port, broadcast, network, address]: Arguments) =>
            readAddress(octetsOf(connection), port, broadcast, network, octetsOf(address)),
    },
} as const;

/** The octets of an argument; undefined when there are none or when their count is another one. */
export function octetsOf(value: unknown, count?: unknown): Uint8Array | undefined {
    if (!(value instanceof Uint8Array) || (count !== undefined && count !== value.length)) return undefined;
    return value;
}

export function isLinkPort(port: unknown): port is LinkPort {
    return port === 56 || port === 57 || port === 58;
}

const CONNECTION_LENGTH = { 56: 6, 58: 1 } as const;
export const LONGEST_CONNECTION = 255;

/** Checked once for all sends; undefined when the arguments name no destination. */
function readAddress(
    connection: Uint8Array | undefined,
    port: unknown,
    broadcast: unknown,
    network: unknown,
    address: Uint8Array | undefined,
): Address | undefined {
    if (!connection || !address || !isLinkPort(port)) return undefined;
    if (typeof network !== 'number' || !Number.isInteger(network) || network < 0 || network > GLOBAL_BROADCAST) return undefined;
    if (broadcast !== undefined && typeof broadcast !== 'boolean') return undefined;
    const local = network === 0 || network === GLOBAL_BROADCAST;
    if (port === 57) {
        const name = connectionName(connection);
        if (name.length === 0 || name.length > LONGEST_CONNECTION) return undefined;
        if (local && address.length !== 0 && address.length !== VIRTUAL_ADDRESS_LENGTH) return undefined;
        return { port, connection: name, network, address, broadcast: broadcast === true };
    }
    if (local && address.length > 0) return undefined;
    if (!broadcast && connection.length !== CONNECTION_LENGTH[port]) return undefined;
    return { port, connection, network, address, broadcast: broadcast === true };
}

/** The text before ";" names a hub connection. */
export function connectionName(connection: Uint8Array): Uint8Array {
    const [name = ''] = Buffer.from(connection).toString().split(';');
    return Buffer.from(name.trim());
}
