/** The objects that a simulation can follow. */
import type { ObjectTypeDescriptions } from '../../../Common/Records/BrindorState';
import type { FollowSource } from '../../../Common/Records/Simulations';
import { isRecord } from '../../../Common/Unknown';
import { NetworkKeyDecoder } from '../../bridge';
import { SortDeviceObjects } from '../../Common/Values/DeviceObjects';
import { NumberedName } from '../../Common/Wording/TreeNames';
import { useBrindorStore } from '../../stores/Brindor';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { GetDiscoveredDevices } from '../../stores/Discovered';
import { RemoteDeviceText, TypeLabel } from './DeviceTexts';
import type { HostedDevice, HostedObject } from './useVirtualDevices';

/** Also an option of a list, so that a hundred thousand needn't be made into some whenever the client tells something new. */
export interface SourceEntry extends FollowSource {
    value: string;
    label: string;
}

/** The names, by number, of the types whose value a simulation can drive. */
export const SimulatedTypes = ({ types }: ObjectTypeDescriptions): ReadonlyMap<number, string> =>
    new Map(
        Object.values(types).flatMap(({ objectType, objectTypeValue = -1, simulationFamily }) =>
            simulationFamily ? [[objectTypeValue, objectType]] : [],
        ),
    );

/** Three parts: "@" and the network key of a discovered device, or the id of a virtual one, or nothing; type; instance. */
export const SourceKey = (source: FollowSource | null | undefined): string => {
    if (!source) return '';
    const owner = source.networkKey ? `@${source.networkKey}` : (source.deviceId ?? '');
    return `${owner}|${source.objectType}|${source.objectInstance}`;
};

export function SourceFromKey(key: string): FollowSource | null {
    const [owner = '', objectType = '', objectInstance] = key.split('|');
    if (!key) return null;
    const named = owner.startsWith('@') ? { networkKey: owner.slice(1) } : owner ? { deviceId: owner } : {};
    return { ...named, objectType, objectInstance: Number(objectInstance) };
}

/** What a source reads as while its device isn't in the tree. */
export function SavedSourceLabel({ networkKey = '', objectType, objectInstance }: FollowSource): string {
    const instance = NetworkKeyDecoder.GetDeviceInstance(networkKey);
    const isOnIp = NetworkKeyDecoder.GetNetworkType(networkKey) === 'IP';
    const connection = isOnIp ? NetworkKeyDecoder.GetConnectionString(networkKey) : '';
    const device = RemoteDeviceText(
        instance === false ? '?' : instance,
        connection || '',
        NetworkKeyDecoder.GetDestinationNetwork(networkKey),
    );
    return `${TypeLabel(objectType)} ${objectInstance} ${device}`;
}

/** The objects that a deletion leaves, and whose simulation reads what it takes: one object of a device, or all of them. */
export function FollowersOf(
    devices: readonly HostedDevice[],
    id: string,
    deleted?: Pick<HostedObject, 'objectType' | 'objectInstance'>,
) {
    const isDeleted = (deviceId: string, one: Record<string, unknown> | HostedObject) =>
        deviceId === id && (!deleted || (one.objectType === deleted.objectType && one.objectInstance === deleted.objectInstance));
    const reads = (device: HostedDevice) => (source: unknown) =>
        isRecord(source) &&
        'objectInstance' in source &&
        !source.networkKey &&
        isDeleted(String(source.deviceId ?? device.id), source);
    return devices.flatMap(device =>
        device.objects
            .filter(
                object => !isDeleted(device.id, object) && Object.values(object.simulation?.parameters ?? {}).some(reads(device)),
            )
            .map(object => ({ device, object })),
    );
}

/** Objects on discovered devices, our own left out. A large site has a hundred thousand: it is asked for once, when a list opens. */
export function RemoteSimulationSources(types: ReadonlyMap<number, string>): SourceEntry[] {
    const brindor = useBrindorStore();
    const networkInStack = brindor.state?.simulation?.networkInStack ?? null;
    const labels = new Map([...types].map(([type, objectType]) => [type, { objectType, label: `${TypeLabel(objectType)} ` }]));
    const own = new Set([...brindor.virtualDevices, ...brindor.hostedDevices].map(({ instance }) => Number(instance)));
    const devices = GetDiscoveredDevices().filter(
        ({ networkKey, instance, destinationNetwork }) =>
            networkKey &&
            !own.has(Number(instance)) &&
            !(networkInStack !== null && Number(destinationNetwork) === networkInStack),
    );
    // A loop, with as little as possible made for each object: there may be 150,000.
    const sources: SourceEntry[] = [];
    for (const { networkKey, instance, connectionString, destinationNetwork } of devices) {
        const place = ` ${RemoteDeviceText(instance, connectionString, Number(destinationNetwork))}`;
        for (const { _meta } of SortDeviceObjects(deviceTree.GetDeviceObjects(networkKey))) {
            const type = labels.get(Number(_meta.objectTypeNumeric));
            if (!type) continue;
            const { objectInstance, name } = _meta;
            // In the tree an object's name stands behind its instance: "2 - Supply".
            const named = name.slice(NumberedName(objectInstance, ' ').length - 1);
            const label = type.label + objectInstance + (named && ` (${named})`) + place;
            // Made whole at once: a copy would take three times as long.
            const source = { networkKey, objectType: type.objectType, objectInstance, value: '', label };
            source.value = SourceKey(source);
            sources.push(source);
        }
    }
    return sources;
}
