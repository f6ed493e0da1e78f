import { OBJECT_TYPE } from '../Enumerations/Identifiers';
import type { NumberOrText } from './Tasks';

/**
 * The text that names a connection, router, device or object, and says how to reach it:
 *
 *     /type/connection string/destination network/destination address/device instance/object type/object instance
 *
 * It ends after the network, the address, the device instance or the object instance. Keys are compared as texts, so each
 * thing has one written form, which every operation that returns a key gives; the readers take the other forms too.
 */

export const NETWORK_KEY_DELIMITER = '/';

export const NETWORK_TYPE_OFFSET = 1;
export const CONNECTION_STRING_OFFSET = 2;
export const DESTINATION_NETWORK_OFFSET = 3;
export const DESTINATION_ADDRESS_OFFSET = 4;
export const DEVICE_INSTANCE_OFFSET = 5;
export const OBJECT_TYPE_OFFSET = 6;
export const OBJECT_INSTANCE_OFFSET = 7;

export const NETWORK_TYPE_IP = 'IP';
export const NETWORK_TYPE_MSTP = 'MSTP';
export const NETWORK_TYPE_SC = 'SC';
export const NETWORK_TYPE_IP_ENUMERATION = 0;
export const NETWORK_TYPE_MSTP_ENUMERATION = 1;
export const NETWORK_TYPE_SC_ENUMERATION = 2;

export const DESTINATION_ADDRESS_LOCAL = 0;
export const DESTINATION_ADDRESS_BROADCAST = 65535;
export const BACNET_OBJECT_TYPE_DEVICE = OBJECT_TYPE.DEVICE;
export const DEFAULT_IP_PORT = 47808;

export type NetworkTypeName = typeof NETWORK_TYPE_IP | typeof NETWORK_TYPE_MSTP | typeof NETWORK_TYPE_SC;
export type NetworkTypeNumber = 0 | 1 | 2;
export type NetworkKeyType = 'router' | 'device' | 'object';

export interface NetworkObject {
    physicalLayer: NetworkTypeName | false;
    connectionString: string | false;
    destinationNetwork: number;
    destinationAddress: string | false;
    deviceInstance: number | false;
    objectType: number | false;
    objectInstance: number | false;
}

type Key = string | false | null | undefined;
/** A part for a key; false, null and nothing keep what the key holds. */
type Part = NumberOrText | false | null | undefined;

type GivenParts = [
    networkType?: Part,
    connectionString?: Part,
    destinationNetwork?: Part,
    destinationAddress?: Part,
    deviceInstance?: Part,
    objectType?: Part,
    objectInstance?: Part,
];

const DEVICE_KEY_PARTS = 6;
const OBJECT_KEY_PARTS = 8;

interface NetworkTypeRule {
    enumeration: NetworkTypeNumber;
    accepts: (connection: string) => boolean;
    write: (connection: string) => string;
}

const networkTypes = new Map<string, NetworkTypeRule>([
    [
        NETWORK_TYPE_IP,
        {
            enumeration: NETWORK_TYPE_IP_ENUMERATION,
            accepts: connection => /^[\d.:]{7,}$/.test(connection),
            write: writeIPConnection,
        },
    ],
    [
        NETWORK_TYPE_MSTP,
        {
            enumeration: NETWORK_TYPE_MSTP_ENUMERATION,
            accepts: connection => /^\d+$/.test(connection) && Number(connection) <= 255,
            write: dropLeadingZeros,
        },
    ],
    [
        NETWORK_TYPE_SC,
        {
            enumeration: NETWORK_TYPE_SC_ENUMERATION,
            accepts: connection => connection !== '',
            write: connection => EncodeConnectionString(DecodeConnectionString(connection)),
        },
    ],
]);

/** Of each number in the text. */
function dropLeadingZeros(text: string): string {
    return text.length < 2 ? text : text.replace(/\b0+(?=\d)/g, '');
}

function writeIPConnection(connection: string): string {
    const text = dropLeadingZeros(connection);
    return /^\d+\.\d+\.\d+\.\d+:?$/.test(text) ? `${text.replace(':', '')}:${DEFAULT_IP_PORT}` : text;
}

export function EncodeConnectionString(text: string): string {
    // Half a surrogate pair has no UTF-8 form, and encodeURIComponent throws at it.
    return encodeURIComponent(text.replace(/\p{Surrogate}/gu, '\uFFFD'));
}

/** What is no encoding is read as it stands. */
export function DecodeConnectionString(text: string): string {
    try {
        return decodeURIComponent(text);
    } catch {
        return text;
    }
}

function readInteger(text: string | undefined): number | false {
    const value = Number.parseInt(text ?? '');
    return Number.isNaN(value) ? false : value;
}

function identityText(part: Part): string {
    return part === false || part == null ? '' : dropLeadingZeros(String(part));
}

function join(parts: readonly string[]): string {
    return parts.join(NETWORK_KEY_DELIMITER);
}

function areValid(parts: readonly string[]): boolean {
    const [, type = '', connection = '', network = '', address = ''] = parts;
    if (parts.length <= DESTINATION_NETWORK_OFFSET || parts.length > OBJECT_KEY_PARTS) return false;
    if (!networkTypes.get(type)?.accepts(connection)) return false;
    if (address !== '') return network !== '' && /^(?:[\dA-F]{2})+$/i.test(address);
    return [DESTINATION_ADDRESS_LOCAL, DESTINATION_ADDRESS_BROADCAST].includes(Number(network));
}

/** The parts in their written form, at least up to the destination address. */
function written(parts: readonly string[]): string[] {
    const [, type = '', connection = '', network = '', address = '', ...identity] = parts;
    return [
        '',
        type,
        networkTypes.get(type)?.write(connection) ?? connection,
        dropLeadingZeros(network) || String(DESTINATION_ADDRESS_LOCAL),
        address.replace(/^0x/i, '').toUpperCase(),
        ...identity.map(dropLeadingZeros),
    ];
}

const MOST_KEPT = 1024;

/** On its way a request or reply has its keys read a dozen times over: the answers for the latest ones are kept. */
function keepingLatest<Answer>(read: (key: Key) => Answer): (key: Key) => Answer {
    const kept = new Map<Key, { answer: Answer }>();
    return key => {
        let known = kept.get(key);
        if (known) return known.answer;
        if (kept.size >= MOST_KEPT) kept.clear();
        kept.set(key, (known = { answer: read(key) }));
        return known.answer;
    };
}

const partsOf = keepingLatest((key): readonly string[] => GetSplitNetworkFunction(key));

const validPartsOf = keepingLatest((key): readonly string[] | undefined => {
    const parts = partsOf(key);
    return areValid(parts) ? parts : undefined;
});

const writtenFormOf = keepingLatest((key): string | false => layOver(key, []));

const writtenPartsOf = keepingLatest((key): readonly string[] => GetSplitNetworkFunction(writtenFormOf(key)));

function readPart(key: Key, position: number): string | undefined {
    return validPartsOf(key)?.[position];
}

function IsValid(key: Key): boolean {
    return validPartsOf(key) !== undefined;
}

/** The parts; the first is the text before the leading "/". One trailing "/" doesn't count. */
function GetSplitNetworkFunction(key: Key): string[] {
    if (typeof key !== 'string' || key === '') return [];
    return (key.endsWith(NETWORK_KEY_DELIMITER) ? key.slice(0, -1) : key).split(NETWORK_KEY_DELIMITER);
}

function GetNetworkType(key: Key): NetworkTypeName | false {
    return (readPart(key, NETWORK_TYPE_OFFSET) as NetworkTypeName | undefined) ?? false;
}

function GetNetworkTypeEnumeration(key: Key): NetworkTypeNumber | false {
    return networkTypes.get(readPart(key, NETWORK_TYPE_OFFSET) ?? '')?.enumeration ?? false;
}

function GetConnectionString(key: Key): string | false {
    const connection = readPart(key, CONNECTION_STRING_OFFSET);
    return connection === undefined ? false : DecodeConnectionString(connection);
}

/** 0 for an invalid key. */
function GetDestinationNetwork(key: Key): number {
    return readInteger(readPart(key, DESTINATION_NETWORK_OFFSET)) || DESTINATION_ADDRESS_LOCAL;
}

function GetDestinationAddress(key: Key): string | false {
    return readPart(key, DESTINATION_ADDRESS_OFFSET) ?? false;
}

function GetDeviceInstance(key: Key): number | false {
    return readInteger(readPart(key, DEVICE_INSTANCE_OFFSET));
}

function GetObjectType(key: Key): number | false {
    return IsDeviceNetworkKey(key) ? BACNET_OBJECT_TYPE_DEVICE : readInteger(readPart(key, OBJECT_TYPE_OFFSET));
}

function GetObjectInstance(key: Key): number | false {
    if (GetObjectType(key) === BACNET_OBJECT_TYPE_DEVICE) return GetDeviceInstance(key);
    return readInteger(readPart(key, OBJECT_INSTANCE_OFFSET));
}

function GetDeviceNetworkKey(key: Key): string | false {
    const parts = writtenPartsOf(key);
    if (parts.length <= DESTINATION_ADDRESS_OFFSET) return false;
    return join([...parts, ''].slice(0, DEVICE_KEY_PARTS));
}

const GetRouterNetworkKey = keepingLatest((key): string | false => {
    const router = written(GetSplitNetworkFunction(key)).slice(0, DEVICE_INSTANCE_OFFSET);
    return areValid(router) && join(router);
});

/**
 * Names the node at a key's address alone, so that it is the same whichever router leads to its network. On the link's own network
 * that is its router key. Empty for an invalid key.
 */
const GetNodeKey = keepingLatest((key): string => {
    const router = GetRouterNetworkKey(key) || '';
    const [, type, , network, address] = router.split(NETWORK_KEY_DELIMITER);
    return Number(network) > DESTINATION_ADDRESS_LOCAL && address ? join(['', type!, network!, address]) : router;
});

function GetConnectionNetworkKey(key: Key): string | false {
    const normal = UpdateNetworkKey(key);
    return normal && join(GetSplitNetworkFunction(normal).slice(0, DESTINATION_ADDRESS_OFFSET));
}

function GetObjectNetworkKey(key: Key): string | false {
    const parts = writtenPartsOf(key);
    if (parts.length < DEVICE_KEY_PARTS) return false;
    return join([...parts, '', ''].slice(0, OBJECT_KEY_PARTS));
}

/**
 * Lays the given parts over a key, or over none, and writes the result in its one form. Of the first four parts the number 0
 * counts as not given: only the text "0" leads a key back to the local network.
 */
function UpdateNetworkKey(path: Key, ...given: GivenParts): string | false {
    return given.length === 0 ? writtenFormOf(path) : layOver(path, given);
}

function layOver(path: Key, given: GivenParts): string | false {
    const [networkType, connectionString, destinationNetwork, destinationAddress, ...identity] = given;
    const parts = GetSplitNetworkFunction(path);
    while (parts.length < DEVICE_KEY_PARTS) parts.push('');
    while (parts.length > DEVICE_KEY_PARTS && parts.at(-1) === '') parts.pop();

    if (networkType) parts[NETWORK_TYPE_OFFSET] = String(networkType);
    if (connectionString) {
        const text = String(connectionString);
        const encoded = parts[NETWORK_TYPE_OFFSET] === NETWORK_TYPE_SC || text.includes(NETWORK_KEY_DELIMITER);
        parts[CONNECTION_STRING_OFFSET] = encoded ? EncodeConnectionString(text) : text;
    }
    if (destinationNetwork) parts[DESTINATION_NETWORK_OFFSET] = String(destinationNetwork);
    if (destinationAddress) parts[DESTINATION_ADDRESS_OFFSET] = String(destinationAddress);

    const [device = '', type = '', instance = ''] = identity.map(identityText);
    const namesDevice = type === String(BACNET_OBJECT_TYPE_DEVICE);
    if (device) parts[DEVICE_INSTANCE_OFFSET] = device;
    else if (namesDevice && instance) parts[DEVICE_INSTANCE_OFFSET] = instance;

    if (parts[DEVICE_INSTANCE_OFFSET]) {
        if (namesDevice) parts.length = DEVICE_KEY_PARTS;
        else if (type && instance) parts.splice(OBJECT_TYPE_OFFSET, 2, type, instance);
    }

    const normal = written(parts);
    return areValid(normal) && join(normal).replace(/\/$/, '');
}

function GetNetworkKeyType(key: Key): NetworkKeyType | false {
    const parts = GetSplitNetworkFunction(key);
    if (!areValid(parts)) return false;
    if (parts.length < DEVICE_KEY_PARTS) return 'router';
    if (parts.length === DEVICE_KEY_PARTS) return 'device';
    return parts.length === OBJECT_KEY_PARTS && 'object';
}

function GetNetworkObject(key: Key): NetworkObject {
    return {
        physicalLayer: GetNetworkType(key),
        connectionString: GetConnectionString(key),
        destinationNetwork: GetDestinationNetwork(key),
        destinationAddress: GetDestinationAddress(key),
        deviceInstance: GetDeviceInstance(key),
        objectType: GetObjectType(key),
        objectInstance: GetObjectInstance(key),
    };
}

/** Counts the parts only. */
function IsDeviceNetworkKey(key: Key): boolean {
    return partsOf(key).length === DEVICE_KEY_PARTS;
}

export const networkKeyDecoder = {
    IsValid,
    GetSplitNetworkFunction,
    GetNetworkType,
    GetNetworkTypeEnumeration,
    GetConnectionString,
    GetDestinationNetwork,
    GetDestinationAddress,
    GetDeviceInstance,
    GetObjectType,
    GetObjectInstance,
    GetDeviceNetworkKey,
    GetRouterNetworkKey,
    GetNodeKey,
    GetConnectionNetworkKey,
    GetObjectNetworkKey,
    UpdateNetworkKey,
    GetNetworkKeyType,
    GetNetworkObject,
    IsDeviceNetworkKey,
};
