import { BACNET_OBJECT_TYPE_DEVICE, DESTINATION_ADDRESS_BROADCAST, type NetworkTypeName } from '../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION, NetworkOf } from '../../../Common/Networks';
import { MAX_BACNET_OBJECT_INSTANCE, WILDCARD_INSTANCE } from '../../../Common/taskParameters';
import { TASK_PRIORITY } from '../../../Common/TaskPriorities';
import { WHO_IS_PHASE, type NumberOrText, type TaskMeta, type TaskParameters } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { logger, NetworkKeyDecoder } from '../../bridge';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import type { PropertyMap } from '../../stores/PropertyMap';
import { GLOBAL_BROADCAST_IP_ADDRESS } from '../Senders';

/** What a scan asks the client for, and of whom. */

export interface ScanOptions {
    /** Of the one device that is read, unless `properties` say who is. */
    networkKey?: string;
    /** The settings' transport blocks. */
    networks?: object;
    /** A network whose flag is false is not asked. */
    networkConnectionStates?: Readonly<Record<string, boolean>>;
    /** Send the Who-Is. */
    devices?: boolean;
    devicesObjectsAndProperties?: boolean;
    properties?: {
        lowLimit?: NumberOrText | null;
        highLimit?: NumberOrText | null;
        /** The user wants one address asked; `targetAddress` is empty when he gave no valid one. */
        addressRequested?: boolean;
        targetAddress?: string;
        /** The one network to ask; absent or 65535 for all. */
        destinationNetwork?: NumberOrText;
        broadcast?: boolean;
    };
    priority?: number;
    discoveryRunId?: string;
}

/** Behind all that the user asks for. */
const SCAN_PRIORITY = TASK_PRIORITY.SCAN;

const BROADCAST_CONNECTIONS: Record<NetworkTypeName, string> = {
    IP: GLOBAL_BROADCAST_IP_ADDRESS,
    MSTP: '255',
    SC: EXISTING_SC_CONNECTION,
};

export const CreateDiscoveryRunId = (): string => `discovery-${Date.now()}-${Math.random().toString(36).slice(2, 10)}`;

export function GetEnabledNetworks(
    networks: object = {},
    connected: ScanOptions['networkConnectionStates'] = {},
): NetworkTypeName[] {
    return Object.entries(networks).flatMap(([name, block]: [string, { enabled?: unknown } | null]) => {
        const type = NetworkOf(name)?.type;
        if (block?.enabled !== true || !type) return [];
        if (connected[name] !== false) return type;
        logger.debug(`Skipping disconnected enabled network during discovery: ${name}`);
        return [];
    });
}

export const ConfigureMeta = ({ priority, networkKey, discoveryRunId }: ScanOptions, discoveryPhase: string): TaskMeta => ({
    priority: priority ?? SCAN_PRIORITY,
    reference: `discover-${networkKey || 'devices'}`,
    origin: 'discovery',
    discoveryRunId,
    discoveryPhase,
});

export const WhoIsRequestPrefix = (discoveryRunId: string | undefined): string => `${discoveryRunId}-who-is-`;

type Asked = NonNullable<ScanOptions['properties']>;

function limitsOf({ lowLimit, highLimit }: Asked): { low: number; high: number } {
    const limit = (given: Asked['lowLimit'], usual: number) => (given == null || given === '' ? usual : Number(given));
    return { low: limit(lowLimit, 0), high: limit(highLimit, MAX_BACNET_OBJECT_INSTANCE) };
}

export function AsksForOneDevice({ properties = {} }: ScanOptions, instance: number | null): boolean {
    const { low, high } = limitsOf(properties);
    return low === instance && high === instance;
}

/** Undefined for all networks. */
function networkOf({ destinationNetwork: given }: Asked): number | undefined {
    const network = given === '' ? NaN : Number(given);
    return network < DESTINATION_ADDRESS_BROADCAST ? network : undefined;
}

export function ConfigureDiscoverDevices(options: ScanOptions, network: NetworkTypeName): TaskParameters {
    const asked = options.properties ?? {};
    const { low, high } = limitsOf(asked);
    const address = network === 'IP' && asked.targetAddress;
    const connection = address || BROADCAST_CONNECTIONS[network];
    const remote = networkOf(asked);
    const isLocal = address || remote === 0;
    return {
        networkKey:
            NetworkKeyDecoder.UpdateNetworkKey('', network, connection, isLocal ? '0' : DESTINATION_ADDRESS_BROADCAST) || '',
        deviceInstanceRangeLowLimit: low,
        deviceInstanceRangeHighLimit: high,
        broadcast: !address,
        // No key can name a remote network without a station on it.
        ...(remote && { remoteNetwork: remote }),
        _meta: { ...ConfigureMeta(options, WHO_IS_PHASE), requestId: WhoIsRequestPrefix(options.discoveryRunId) + network },
    };
}

/**
 * A device may hear the Who-Is and broadcast an I-Am that never gets here. So who is asked by his address alone is asked for his
 * identifier too, where one question is enough. Old devices refuse the wildcard: as it asks beside the Who-Is, its failure is no news.
 */
export function ConfigureIdentityRead(options: ScanOptions): TaskParameters | undefined {
    const asked = options.properties ?? {};
    const { low, high } = limitsOf(asked);
    const isForAll = low === 0 && high === MAX_BACNET_OBJECT_INSTANCE;
    if (!asked.targetAddress || networkOf(asked) || !(isForAll || low === high)) return undefined;
    const objectInstance = isForAll ? WILDCARD_INSTANCE : low;
    return {
        networkKey: NetworkKeyDecoder.UpdateNetworkKey('', 'IP', asked.targetAddress, '0') || '',
        properties: [{ objectType: BACNET_OBJECT_TYPE_DEVICE, objectInstance, propertyIdentifier: PROPERTY.OBJECT_IDENTIFIER }],
        _meta: { ...ConfigureMeta(options, WHO_IS_PHASE), procedureReplyId: WHO_IS_PHASE },
    };
}

/** Where every third frame is lost, four tries in a row are lost now and then, and six more hardly ever. */
const MISSED_READ_RESENDS = 5;

export const ConfigureMissedRead = (options: ScanOptions, { networkKey, properties }: TaskParameters): TaskParameters => ({
    networkKey,
    properties,
    _meta: { ...ConfigureMeta({ ...options, networkKey }, 'missed'), objectRead: 'all', retryCount: MISSED_READ_RESENDS },
});

export const ConfigureObjectsOrProperties = (
    options: ScanOptions,
    networkKey: string,
    phase: string,
    retryCount?: number,
): TaskParameters => ({
    networkKey,
    _meta: { ...ConfigureMeta({ ...options, networkKey }, phase), retryCount },
});

/** Whether a device lies within what the Who-Is asks for: the tree may hold others, which an earlier scan has found. */
function isAskedFor({ properties = {} }: ScanOptions): (deviceKey: string) => boolean {
    const { low, high } = limitsOf(properties);
    const network = networkOf(properties) ?? (properties.addressRequested ? 0 : undefined);
    return deviceKey => {
        const { destinationNetwork, deviceInstance } = NetworkKeyDecoder.GetNetworkObject(deviceKey);
        if (deviceInstance === false || deviceInstance < low || deviceInstance > high) return false;
        return destinationNetwork === (network ?? destinationNetwork);
    };
}

/** `hasAnnounced` knows the devices that have answered the scan's Who-Is. */
export function GetDeviceNetworkKeysFromPropertiesList(
    properties: PropertyMap,
    options: ScanOptions,
    hasAnnounced: (deviceKey: string) => boolean,
): string[] {
    if (options.networkKey && !options.properties) return [options.networkKey];
    const keys = [...new Set([...properties.keys()].map(DeviceNetworkKey))].filter(isAskedFor(options));
    const { addressRequested, targetAddress } = options.properties ?? {};
    if (!addressRequested) return keys;
    const there = keys.filter(key => NetworkKeyDecoder.GetConnectionString(key) === targetAddress);
    // No device has a subnet's broadcast address: those who have answered were asked.
    return there.length > 0 ? there : keys.filter(hasAnnounced);
}

/** Every device's first object, then every second: else all slots of a bus would wait for one device. */
export function GetObjectPropertiesFromPropertiesList(properties: PropertyMap, deviceKeys: readonly string[]): string[] {
    const turns: string[][] = [];
    const taken = new Map(deviceKeys.map(deviceKey => [deviceKey, 0]));
    for (const key of properties.keys()) {
        const deviceKey = DeviceNetworkKey(key);
        const turn = taken.get(deviceKey);
        if (turn === undefined || deviceKey === key) continue;
        taken.set(deviceKey, turn + 1);
        (turns[turn] ??= []).push(key);
    }
    return turns.flat();
}
