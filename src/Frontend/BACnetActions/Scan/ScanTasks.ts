import { DESTINATION_ADDRESS_BROADCAST, type NetworkTypeName } from '../../../Common/NetworkKey';
import { EXISTING_SC_CONNECTION, NetworkOf } from '../../../Common/Networks';
import { MAX_BACNET_OBJECT_INSTANCE } from '../../../Common/taskParameters';
import { TASK_PRIORITY } from '../../../Common/TaskPriorities';
import type { NumberOrText, TaskMeta, TaskParameters } from '../../../Common/Tasks';
import { logger, NetworkKeyDecoder } from '../../bridge';
import { DeviceNetworkKey, IsKeyWithin } from '../../Common/Values/KeyParts';
import type { PropertyMap } from '../../stores/PropertyMap';
import { GLOBAL_BROADCAST_IP_ADDRESS } from '../Senders';

/** What a scan asks the client for, and of whom. */

export interface ScanOptions {
    /** Limits the reading of objects and properties to what lies at or below this key; the Who-Is goes to all. */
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

export function ConfigureDiscoverDevices(options: ScanOptions, network: NetworkTypeName): TaskParameters {
    const { lowLimit, highLimit, targetAddress, destinationNetwork } = options.properties ?? {};
    const limit = (given: NumberOrText | null | undefined, usual: number) =>
        given == null || given === '' ? usual : Number(given);
    const address = network === 'IP' && targetAddress;
    const connection = address || BROADCAST_CONNECTIONS[network];
    const remote = destinationNetwork === '' ? NaN : Number(destinationNetwork);
    const isLocal = address || remote === 0;
    return {
        networkKey:
            NetworkKeyDecoder.UpdateNetworkKey('', network, connection, isLocal ? '0' : DESTINATION_ADDRESS_BROADCAST) || '',
        deviceInstanceRangeLowLimit: limit(lowLimit, 0),
        deviceInstanceRangeHighLimit: limit(highLimit, MAX_BACNET_OBJECT_INSTANCE),
        broadcast: !address,
        // No key can name a remote network without a station on it.
        ...(remote > 0 && remote < DESTINATION_ADDRESS_BROADCAST && { remoteNetwork: remote }),
        _meta: { ...ConfigureMeta(options, 'who-is'), requestId: WhoIsRequestPrefix(options.discoveryRunId) + network },
    };
}

export const ConfigureObjectsOrProperties = (options: ScanOptions, networkKey: string, phase: string): TaskParameters => ({
    networkKey,
    _meta: ConfigureMeta({ ...options, networkKey }, phase),
});

/** Whether a key of the map belongs to the scan. A key above a device stands for its whole connection, as its row in the tree does. */
function scopeOf(scanKey: string): (networkKey: string) => boolean {
    if (scanKey === '') return () => true;
    const isConnection = NetworkKeyDecoder.GetDeviceInstance(scanKey) === false;
    const scope = (isConnection && NetworkKeyDecoder.GetConnectionNetworkKey(scanKey)) || scanKey;
    return networkKey => IsKeyWithin(networkKey, scope);
}

export const GetDeviceNetworkKeysFromPropertiesList = (properties: PropertyMap, scanKey = ''): string[] => [
    ...new Set([...properties.keys()].filter(scopeOf(scanKey)).map(DeviceNetworkKey)),
];

/** Every device's first object, then every second: else all slots of a bus would wait for one device. */
export function GetObjectPropertiesFromPropertiesList(properties: PropertyMap, scanKey = ''): string[] {
    const turns: string[][] = [];
    const taken = new Map<string, number>();
    for (const key of [...properties.keys()].filter(scopeOf(scanKey))) {
        const deviceKey = DeviceNetworkKey(key);
        if (deviceKey === key) continue;
        const turn = taken.get(deviceKey) ?? 0;
        taken.set(deviceKey, turn + 1);
        (turns[turn] ??= []).push(key);
    }
    return turns.flat();
}
