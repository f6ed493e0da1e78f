/** The objects that a simulation can follow. */
import type { ObjectTypeDescriptions } from '../../../Common/Records/BrindorState';
import type { FollowSource } from '../../../Common/Records/Simulations';
import { NetworkKeyDecoder } from '../../bridge';
import { SortDeviceObjects } from '../../Common/Values/DeviceObjects';
import { NumberedName } from '../../Common/Wording/TreeNames';
import { useBrindorStore } from '../../stores/Brindor';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { GetDiscoveredDevices } from '../../stores/Discovered';
import { RemoteDeviceText, TypeLabel } from './DeviceTexts';

export interface SourceEntry extends FollowSource {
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
    return [owner, source.objectType, source.objectInstance].join('|');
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

/** Those on discovered devices, our own left out. A large site has a hundred thousand: it is asked for once, when a list opens. */
export function RemoteSimulationSources(types: ReadonlyMap<number, string>): SourceEntry[] {
    const brindor = useBrindorStore();
    const networkInStack = brindor.state?.simulation?.networkInStack ?? null;
    const labels = new Map([...types].map(([type, objectType]) => [type, { objectType, label: TypeLabel(objectType) }]));
    const own = new Set([...brindor.virtualDevices, ...brindor.hostedDevices].map(({ instance }) => Number(instance)));
    return GetDiscoveredDevices()
        .filter(
            ({ networkKey, instance, destinationNetwork }) =>
                networkKey &&
                !own.has(Number(instance)) &&
                !(networkInStack !== null && Number(destinationNetwork) === networkInStack),
        )
        .flatMap(({ networkKey, instance, connectionString, destinationNetwork }) => {
            const device = RemoteDeviceText(instance, connectionString, Number(destinationNetwork));
            return SortDeviceObjects(deviceTree.GetDeviceObjects(networkKey)).flatMap(({ _meta }) => {
                const type = labels.get(Number(_meta.objectTypeNumeric));
                if (!type) return [];
                // In the tree an object's name stands behind its instance: "2 - Supply".
                const named = _meta.name.slice(NumberedName(_meta.objectInstance, ' ').length - 1);
                const name = named && ` (${named})`;
                const label = `${type.label} ${_meta.objectInstance}${name} ${device}`;
                return [{ networkKey, objectType: type.objectType, objectInstance: _meta.objectInstance, label }];
            });
        });
}
