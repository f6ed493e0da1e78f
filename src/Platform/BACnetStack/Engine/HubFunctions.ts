/*
 * Turns the system's calls for BACnet/SC into calls of the hub connector, after checking lengths
 * and ranges. The system gives identifier, settings and hubs in any order, and the connector dials
 * in a later tick once it has all three. It then asks for sockets through the registered
 * callbacks, and the system reports back with the socket status.
 */
import { isSame } from '../Codec/Octets';
import { VIRTUAL_ADDRESS_LENGTH } from '../Frame/SecureConnect';
import { connectionName, LONGEST_CONNECTION, octetsOf } from './AddressGroups';
import type { Engine } from './Engine';
import { webSocketStatus } from './HubConnector';

const UUID_LENGTH = 16;
const HIGHEST_U16 = 0xffff;
/**
 * Zero is refused too, so no time or length can be nothing at all.
 */
const isU16 = (value: number) => Number.isInteger(value) && value >= 1 && value <= HIGHEST_U16;

/**
 * Undefined for octets that can't be had, and for a URI that is empty or too long.
 */
function uriIn(octets: unknown, count: number): Uint8Array | undefined {
    const given = octetsOf(octets, count);
    const uri = given && connectionName(given);
    return uri && uri.length > 0 && uri.length <= LONGEST_CONNECTION ? uri : undefined;
}

/** The system's calls for the hub connector of BACnet/SC. */
export function hubFunctions({ hubConnector, links }: Engine) {
    // Starts at 0, so a first call with 0 leaves the connection alone.
    let helloCapabilities = 0;
    const isCallback = (callback: unknown) => typeof callback === 'function';
    return {
        SetBACnetSCUuid(uuid: Uint8Array, length: number): boolean {
            if (octetsOf(uuid, length)?.length !== UUID_LENGTH) return false;
            hubConnector.identify(uuid);
            return true;
        },

        /** Without octets it disconnects, and answers false. */
        SetBACnetSCHubConnector(
            macAddress: Uint8Array,
            macAddressLength: number,
            primary: Uint8Array,
            primaryLength: number,
            failover: Uint8Array | undefined,
            failoverLength: number,
        ): boolean {
            if (macAddressLength === 0 && primaryLength === 0 && failoverLength === 0) {
                hubConnector.disconnect();
                return false;
            }
            const first = uriIn(primary, primaryLength);
            // Without a failover the primary stands in for it and is folded into one hub below.
            // One that is given but unusable refuses the whole call, and the present connection
            // stays.
            const second = failoverLength === 0 ? first : uriIn(failover, failoverLength);
            if (!first || !second || octetsOf(macAddress, macAddressLength)?.length !== VIRTUAL_ADDRESS_LENGTH) return false;
            hubConnector.connect(macAddress, isSame(first, second) ? [first] : [first, second]);
            return true;
        },

        SetBACnetSCSettings(
            maxBvlcLength: number,
            maxNpduLength: number,
            connectWait: number,
            disconnectWait: number,
            reconnectTime: number,
            heartbeat: number,
        ): boolean {
            const settings = { maxBvlcLength, maxNpduLength, connectWait, disconnectWait, reconnectTime, heartbeat };
            // One bad value refuses all six, and the earlier settings stay in force.
            if (!Object.values(settings).every(isU16)) return false;
            hubConnector.configure(settings);
            return true;
        },

        /** We take a hub with or without the Hello option, and send none. */
        SetBACnetSCCompatibilityFlags: (flags: number): boolean => Number.isInteger(flags),

        /** Another value ends the connection. */
        SetBACnetSCHelloCapabilities(value: number): boolean {
            if (!Number.isInteger(value)) return false;
            // The connector forgets its hubs with this, so the system has to set them again to be
            // connected.
            if (value !== helloCapabilities) hubConnector.disconnect();
            helloCapabilities = value;
            return true;
        },

        // True when the status is known and the hub has a socket in use or being opened. It is
        // stored for the next tick, and a second one before that replaces it.
        SetBACnetSCWebSocketStatus: (hub: Uint8Array, length: number, status: number, _errorCode: number): boolean =>
            octetsOf(hub, length) !== undefined &&
            Object.values<number>(webSocketStatus).includes(status) &&
            hubConnector.noteStatus(connectionName(hub), status),

        RegisterCallbackInitiateWebsocket: (callback: unknown) => links.register('initiateWebSocket', callback),
        RegisterCallbackDisconnectWebsocket: (callback: unknown) => links.register('disconnectWebSocket', callback),
        // We take no connections of others: nobody is ever asked to listen.
        RegisterCallbackSCStartListening: isCallback,
        RegisterCallbackSCStopListening: isCallback,
    };
}
