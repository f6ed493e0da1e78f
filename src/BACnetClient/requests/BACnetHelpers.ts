/*
 * Turns a network key or a request envelope into the parameters for sending through the BACnet
 * stack, and puts the connected BACnet/SC hub in place of its placeholders. An envelope is first
 * made into a network key, and that key is then decoded and converted to octets; a part that does
 * not convert ends the path with a refusal instead of half-filled parameters. The same placeholder
 * lookup serves both the connection octets and the rewritten keys, so the two agree as long as the
 * hub stays the same. The hub is looked up anew each time and nothing is remembered between calls.
 */
import {
    DecodeConnectionString,
    DESTINATION_ADDRESS_BROADCAST,
    DESTINATION_ADDRESS_LOCAL,
    DESTINATION_NETWORK_OFFSET,
    EncodeConnectionString,
    NETWORK_KEY_DELIMITER,
    NETWORK_TYPE_SC,
    NETWORK_TYPE_SC_ENUMERATION,
    networkKeyDecoder,
} from '../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION } from '../../Common/Networks';
import type { RequestEnvelope } from '../../Common/RequestEnvelope';
import { EnvelopeToNetworkKey } from '../../Common/RequestEnvelope';
import type { BACnetStackParams, NumberOrText } from '../../Common/Tasks';
import type { BACnetHelpers } from '../contracts';
import { GetConnectionBuffer, GetDestinationAddressBuffer } from './Connections';
import type { Text } from './Octets';
import { BufferToString } from './Octets';
import { logger, refuse, refuseParameters } from './Refusals';

/** They stand for the hub that we are connected to. */
export const SC_EXISTING_CONNECTION_PLACEHOLDERS: readonly string[] = [EXISTING_SC_CONNECTION, '(existing connection)'];

/**
 * Keys with any other start pass through ResolveScNetworkKey untouched.
 */
const SC_KEY_START = `/${NETWORK_TYPE_SC}/`;

/** What is read of the network registry. */
export interface ScHubRegistry {
    getNetworkAdapter(networkName: string): { GetHubConnectionString?: () => Uint8Array | null | undefined } | null | undefined;
}

/** Without a registry no hub is connected. */
export function CreateBACnetHelpers(registry?: ScHubRegistry): BACnetHelpers {
    // An empty string means that no hub is known. A missing registry, adapter or method, and a
    // connection string without octets, all end there.
    function ConnectedScHubUri(): string {
        try {
            const octets = registry?.getNetworkAdapter('BACnetSC')?.GetHubConnectionString?.();
            // Missing octets are caught before BufferToString, which would treat them as a wrong
            // parameter; having no hub is an ordinary state here.
            return (octets && BufferToString(octets)) || '';
        } catch {
            // A registry that throws counts as one without a hub, so building a request does not
            // fail on it.
            return '';
        }
    }

    // Only an exact match with a placeholder is replaced. Without a hub the placeholder itself
    // comes back, so the result is never emptier than the input.
    function ResolveScConnectionString(connectionString: string): string {
        if (!SC_EXISTING_CONNECTION_PLACEHOLDERS.includes(connectionString)) return connectionString;
        const hub = ConnectedScHubUri();
        if (!hub) logger.debug(`BACnet/SC: no connected hub for ${connectionString}; sending it as it is.`);
        return hub || connectionString;
    }

    /** Replies come under the hub's own connection string, so a request must be recorded under it too. */
    function ResolveScNetworkKey<Key>(key: Key): Key | string {
        // The connection is the first part after the start of the key and stands there encoded. It
        // has to be decoded before it can match a placeholder, and encoded again before the key is
        // joined; the remaining parts are carried over as they are.
        if (typeof key !== 'string' || !key.startsWith(SC_KEY_START)) return key;
        const [encoded = '', ...rest] = key.slice(SC_KEY_START.length).split(NETWORK_KEY_DELIMITER);
        const connection = DecodeConnectionString(encoded);
        const resolved = ResolveScConnectionString(connection);
        // Returning the key itself keeps its exact spelling, which decoding and encoding again
        // might change.
        if (resolved === connection) return key;
        return SC_KEY_START + [EncodeConnectionString(resolved), ...rest].join(NETWORK_KEY_DELIMITER);
    }

    // Gives false for a key that is empty, incomplete or not convertible, so a caller has to test
    // the result before using it.
    function NetworkKeyToBACnetStackParams(networkKey: Text): BACnetStackParams | false {
        if (!networkKey) return refuseParameters('NetworkKeyToBACnetStackParams');
        const networkType = networkKeyDecoder.GetNetworkTypeEnumeration(networkKey);
        const connectionString = networkKeyDecoder.GetConnectionString(networkKey);
        // The codec reads a network that is no number as the local one: the request would reach the router instead of the device.
        const network = networkKeyDecoder.GetSplitNetworkFunction(networkKey)[DESTINATION_NETWORK_OFFSET] ?? '';
        // An empty or absent network passes, since the pattern also matches no digits: '' and '12'
        // are accepted, '1a' is refused.
        if (networkType === false || connectionString === false || !/^\d*$/.test(network)) {
            return refuse(`networkKey is incomplete. networkKey: ${networkKey}`);
        }
        // connectionBufferOf is a constant assigned further down. That works because this function
        // can be called only after CreateBACnetHelpers has returned.
        const connectionStringBuffer = connectionBufferOf(networkType, connectionString);
        if (!connectionStringBuffer) {
            return refuse(`Could not convert connection string to BACnet Connection String Buffer. Path: ${networkKey}`);
        }

        const destinationNetwork = networkKeyDecoder.GetDestinationNetwork(networkKey);
        const address = networkKeyDecoder.GetDestinationAddress(networkKey);
        // On BACnet/SC the address names a node on the hub, on the local network too.
        const isAddressed =
            networkType === NETWORK_TYPE_SC_ENUMERATION
                ? Boolean(address)
                : destinationNetwork !== DESTINATION_ADDRESS_LOCAL && destinationNetwork !== DESTINATION_ADDRESS_BROADCAST;
        // A destination that needs no address gets empty octets, which still count as true in the
        // check below. A remote network without an address passes '' on, gets false back and is
        // refused.
        const destinationAddressBuffer = isAddressed ? GetDestinationAddressBuffer(networkType, address || '') : new Uint8Array();
        if (!destinationAddressBuffer) {
            return refuse(
                `Could not convert destination address to BACnet destination address Buffer. results.destinationNetwork: ${destinationNetwork}, networkKey: ${networkKey}`,
            );
        }

        // connectionString stays as the key has it, even when it is a placeholder; only
        // connectionStringBuffer holds the hub that was put in its place.
        return {
            networkType,
            connectionString,
            connectionStringBuffer,
            destinationNetwork,
            destinationAddress: address === false ? '0' : address,
            destinationAddressBuffer,
            deviceInstance: networkKeyDecoder.GetDeviceInstance(networkKey),
            objectInstance: networkKeyDecoder.GetObjectInstance(networkKey),
            objectType: networkKeyDecoder.GetObjectType(networkKey),
        };
    }

    // The object type and instance are optional and only help to form the key; everything else
    // follows the path of an ordinary network key.
    function EnvelopeToStackParams(
        envelope: RequestEnvelope,
        objectType?: NumberOrText | null,
        objectInstance?: NumberOrText | null,
    ): BACnetStackParams | false {
        const networkKey = EnvelopeToNetworkKey(envelope, objectType, objectInstance);
        if (!networkKey) return refuse('EnvelopeToStackParams: could not derive a networkKey from the envelope.');
        return NetworkKeyToBACnetStackParams(networkKey);
    }

    // Placeholders are resolved for BACnet/SC alone. An empty text goes on unchanged, so that
    // GetConnectionBuffer refuses it as it does for other network types.
    const connectionBufferOf: BACnetHelpers['GetConnectionBuffer'] = (networkType, text) =>
        GetConnectionBuffer(
            networkType,
            networkType === NETWORK_TYPE_SC_ENUMERATION && text ? ResolveScConnectionString(text) : text,
        );

    return { GetConnectionBuffer: connectionBufferOf, NetworkKeyToBACnetStackParams, EnvelopeToStackParams, ResolveScNetworkKey };
}

/** Replies come under the key in its one written form, and under the hub's own name. */
export function KeyForSending(networkKey: string, helpers: BACnetHelpers): string {
    // The hub has to be put in first, so that the written form is made from the final key. If the
    // codec cannot rewrite the key, the resolved one is used.
    const resolved = helpers.ResolveScNetworkKey(networkKey);
    return networkKeyDecoder.UpdateNetworkKey(resolved) || resolved;
}
