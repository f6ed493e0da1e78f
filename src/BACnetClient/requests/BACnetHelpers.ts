import { loggerObj } from '../../Common/Host/Logger';
import {
    DecodeConnectionString,
    DEFAULT_IP_PORT,
    DESTINATION_ADDRESS_BROADCAST,
    DESTINATION_ADDRESS_LOCAL,
    DESTINATION_NETWORK_OFFSET,
    EncodeConnectionString,
    NETWORK_KEY_DELIMITER,
    NETWORK_TYPE_IP_ENUMERATION,
    NETWORK_TYPE_MSTP_ENUMERATION,
    NETWORK_TYPE_SC,
    NETWORK_TYPE_SC_ENUMERATION,
    networkKeyDecoder,
} from '../../Common/NetworkKey';
import type { RequestEnvelope } from '../../Common/RequestEnvelope';
import { EnvelopeToNetworkKey } from '../../Common/RequestEnvelope';
import type { BACnetStackParams, NumberOrText } from '../../Common/Tasks';

/**
 * Connections and addresses between their text, as network keys hold it, and the octets of the protocol stack. The stack calls
 * these from inside its callbacks, where nothing may be thrown: every failure is logged and answered with false.
 */

export const MAX_UDP_PORT = 65535;
/** They stand for the hub that we are connected to. */
export const SC_EXISTING_CONNECTION_PLACEHOLDERS: readonly string[] = ['(existing SC connection)', '(existing connection)'];

const IP_CONNECTION_LENGTH = 6;
const SC_KEY_START = `/${NETWORK_TYPE_SC}/`;

/** What is read of the network registry. */
export interface ScHubRegistry {
    getNetworkAdapter(networkName: string): { GetHubConnectionString?: () => Uint8Array | null | undefined } | null | undefined;
}

type NetworkType = number | null | undefined;
type Octets = Uint8Array | null | undefined;
type Text = string | null | undefined;

const logger = loggerObj.child({ label: 'BACnetHelper' });
const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

let networkRegistry: ScHubRegistry | undefined;

/** The network registry hands itself in when it is made. It is never asked for sooner, since making it starts the adapters. */
export function SetScHubRegistry(registry: ScHubRegistry | undefined): void {
    networkRegistry = registry;
}

function refuse(reason: string): false {
    logger.error(reason);
    return false;
}

function refuseParameters(operation: string): false {
    logger.debug(`${operation}: Invalid parameters`);
    return false;
}

/** NaN for anything but decimal digits. */
function readDecimal(text: string): number {
    return /^\d+$/.test(text) ? Number(text) : NaN;
}

function readIPConnection(operation: string, text: string): number[] | false {
    const [ipAddress = '', port = ''] = text.split(':');
    if (ipAddress === '') return refuse(`${operation}: Invalid IP address. ipAddress=${ipAddress}`);

    const octets = ipAddress.split('.').map(readDecimal);
    if (octets.length !== 4) {
        return refuse(`${operation}: Invalid IP address format. ipAddress=${ipAddress}, count=${octets.length}`);
    }
    if (!octets.every(octet => octet <= 255)) return refuse(`${operation}: Invalid IP address octets. ipAddress=${ipAddress}`);

    const portNumber = port === '' ? DEFAULT_IP_PORT : readDecimal(port);
    if (!(portNumber <= MAX_UDP_PORT)) return refuse(`${operation}: Invalid port number. port=${port}`);
    return [...octets, portNumber >> 8, portNumber & 0xff];
}

function GetConnectionBuffer(networkType: NetworkType, connectionString: Text): Uint8Array | false {
    if (networkType == null || !connectionString) return refuseParameters('GetConnectionBuffer');
    switch (networkType) {
        case NETWORK_TYPE_IP_ENUMERATION: {
            const octets = readIPConnection('GetConnectionBuffer', connectionString);
            return octets && Uint8Array.from(octets);
        }
        case NETWORK_TYPE_MSTP_ENUMERATION: {
            const address = readDecimal(connectionString);
            if (address <= 255) return Uint8Array.of(address);
            return refuse(`GetConnectionBuffer: Invalid MSTP address. mstpAddress=${connectionString}`);
        }
        case NETWORK_TYPE_SC_ENUMERATION:
            return encoder.encode(ResolveScConnectionString(connectionString));
        default:
            return refuse(`GetConnectionBuffer: Unknown network type. networkType=${networkType}`);
    }
}

/** Writes a BACnet/IP connection to the start of the caller's octets. */
function ConnectionStringToConnectionBuffer(networkType: NetworkType, connectionString: Text, target: Octets): boolean {
    const operation = 'ConnectionStringToConnectionBuffer';
    if (networkType == null || !connectionString || !target || target.length < IP_CONNECTION_LENGTH) {
        return refuseParameters(operation);
    }
    if (networkType !== NETWORK_TYPE_IP_ENUMERATION) {
        return refuse(`${operation}: Unknown network type. networkType=${networkType}`);
    }
    const octets = readIPConnection(operation, connectionString);
    if (octets) target.set(octets);
    return octets !== false;
}

function ConnectionBufferToConnectionString(networkType: NetworkType, octets: Octets): string | false {
    const operation = 'ConnectionBufferToConnectionString';
    if (networkType == null || !octets) return refuseParameters(operation);
    const wrongLength = () => refuse(`${operation}: Invalid buffer length. bufferLength=${octets.length}`);
    switch (networkType) {
        case NETWORK_TYPE_IP_ENUMERATION: {
            if (octets.length !== IP_CONNECTION_LENGTH) return wrongLength();
            const [a, b, c, d, high = 0, low = 0] = octets;
            return `${a}.${b}.${c}.${d}:${high * 256 + low}`;
        }
        case NETWORK_TYPE_MSTP_ENUMERATION:
            return octets.length === 1 ? String(octets[0]) : wrongLength();
        case NETWORK_TYPE_SC_ENUMERATION:
            return decoder.decode(octets);
        default:
            logger.debug(`${operation}: Invalid network type`);
            return false;
    }
}

function GetDestinationAddressBuffer(networkType: NetworkType, address: Text): Uint8Array | false {
    if (networkType == null) return refuseParameters('GetDestinationAddressBuffer');
    if (!address) return false;
    if (networkType >= NETWORK_TYPE_IP_ENUMERATION && networkType <= NETWORK_TYPE_SC_ENUMERATION)
        return HexStringToBuffer(address);
    return refuse(`GetDestinationAddressBuffer: Unknown network type. networkType=${networkType}`);
}

function ConnectedScHubUri(): string {
    try {
        const octets = networkRegistry?.getNetworkAdapter('BACnetSC')?.GetHubConnectionString?.();
        return octets ? decoder.decode(octets) : '';
    } catch {
        return '';
    }
}

function ResolveScConnectionString(connectionString: string): string {
    if (!SC_EXISTING_CONNECTION_PLACEHOLDERS.includes(connectionString)) return connectionString;
    const hub = ConnectedScHubUri();
    if (!hub) logger.debug(`BACnet/SC: no connected hub for ${connectionString}; sending it as it is.`);
    return hub || connectionString;
}

/** Replies come under the hub's own connection string, so a request must be recorded under it too. */
function ResolveScNetworkKey<Key>(key: Key): Key | string {
    if (typeof key !== 'string' || !key.startsWith(SC_KEY_START)) return key;
    const [encoded = '', ...rest] = key.slice(SC_KEY_START.length).split(NETWORK_KEY_DELIMITER);
    const connection = DecodeConnectionString(encoded);
    const resolved = ResolveScConnectionString(connection);
    if (resolved === connection) return key;
    return SC_KEY_START + [EncodeConnectionString(resolved), ...rest].join(NETWORK_KEY_DELIMITER);
}

function NetworkKeyToBACnetStackParams(networkKey: Text): BACnetStackParams | false {
    if (!networkKey) return refuseParameters('NetworkKeyToBACnetStackParams');
    const networkType = networkKeyDecoder.GetNetworkTypeEnumeration(networkKey);
    const connectionString = networkKeyDecoder.GetConnectionString(networkKey);
    // The codec reads a network that is no number as the local one: the request would reach the router instead of the device.
    const network = networkKeyDecoder.GetSplitNetworkFunction(networkKey)[DESTINATION_NETWORK_OFFSET] ?? '';
    if (networkType === false || connectionString === false || !/^\d*$/.test(network)) {
        return refuse(`networkKey is incomplete. networkKey: ${networkKey}`);
    }
    const connectionStringBuffer = GetConnectionBuffer(networkType, connectionString);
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
    const destinationAddressBuffer = isAddressed ? GetDestinationAddressBuffer(networkType, address || '') : new Uint8Array();
    if (!destinationAddressBuffer) {
        return refuse(
            `Could not convert destination address to BACnet destination address Buffer. results.destinationNetwork: ${destinationNetwork}, networkKey: ${networkKey}`,
        );
    }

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

function EnvelopeToStackParams(
    envelope: RequestEnvelope,
    objectType?: NumberOrText | null,
    objectInstance?: NumberOrText | null,
): BACnetStackParams | false {
    const networkKey = EnvelopeToNetworkKey(envelope, objectType, objectInstance);
    if (!networkKey) return refuse('EnvelopeToStackParams: could not derive a networkKey from the envelope.');
    return NetworkKeyToBACnetStackParams(networkKey);
}

/** The octets of any value's text. */
function GetBufferFromString(value: unknown): Uint8Array | false {
    return value != null && encoder.encode(String(value));
}

function StringToBuffer(text: Text): Uint8Array | false {
    return text == null ? refuseParameters('StringToBuffer') : encoder.encode(text);
}

/** Anything but whole pairs of hexadecimal digits is refused: a shortened address would reach other devices. */
function HexStringToBuffer(hex: Text): Uint8Array | false {
    if (hex == null) return refuseParameters('HexStringToBuffer');
    if (!/^(?:[\dA-F]{2})*$/i.test(hex)) return refuse(`HexStringToBuffer: Not pairs of hexadecimal digits. text=${hex}`);
    return Uint8Array.from(Buffer.from(hex, 'hex'));
}

function BufferToString(octets: Octets, count?: number): string | false {
    return octets ? decoder.decode(octets.subarray(0, count)) : refuseParameters('BufferToString');
}

/** Logs a caught failure. */
function dumpError(error: unknown): void {
    if (!error) return;
    const { message, stack } = error as Partial<Error>;
    if (message) logger.error(`Error Message: ${message}`);
    if (stack) logger.error(`Error Stacktrace: ${stack}`);
    if (!message && !stack) logger.error(error);
}

export const BACnetHelpers = {
    GetConnectionBuffer,
    ConnectionStringToConnectionBuffer,
    ConnectionBufferToConnectionString,
    GetDestinationAddressBuffer,
    NetworkKeyToBACnetStackParams,
    EnvelopeToStackParams,
    ResolveScNetworkKey,
    GetBufferFromString,
    StringToBuffer,
    HexStringToBuffer,
    BufferToString,
    dumpError,
};
