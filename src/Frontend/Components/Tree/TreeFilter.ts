import { BACnetEnumerations } from '../../bridge';
import type { ConnectionEntry, DeviceEntry, ObjectEntry } from '../../stores/DeviceTreeDatabase';

export interface ShownDevice {
    device: DeviceEntry;
    /** The objects that pass the filter; undefined: all of them. */
    objects?: readonly ObjectEntry[];
}

export interface ShownConnection {
    connection: ConnectionEntry;
    devices: ShownDevice[];
}

const listed = new WeakMap<DeviceEntry, ObjectEntry[]>();

/** A device only ever gains objects, so their number tells whether the list still holds. */
function objectsOf(device: DeviceEntry): ObjectEntry[] {
    let objects = listed.get(device);
    if (objects?.length !== device.objectCount) listed.set(device, (objects = Object.values(device.objects)));
    return objects;
}

/** What the tree shows of the connections, under a filter. A connection or a device that matches stays whole. */
export function FilterRouters(connections: Iterable<ConnectionEntry>, filter: string): ShownConnection[] {
    // Unlike a comparison in lower case, it makes no copy of 150,000 names at every key press.
    const pattern = new RegExp(filter.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'i');
    const MatchesFilter = (text: string | false) => text !== false && pattern.test(text);

    const matchingTypes = new Map<string, boolean>();
    function ObjectMatchesFilter({ _meta: { name, objectType, objectTypeNumeric } }: ObjectEntry): boolean {
        let isOfType = matchingTypes.get(objectType);
        if (isOfType === undefined) {
            const typeName = BACnetEnumerations.GetNameByValue(objectTypeNumeric ?? '', 'BACnetObjectType');
            matchingTypes.set(objectType, (isOfType = MatchesFilter(objectType) || MatchesFilter(typeName)));
        }
        return isOfType || MatchesFilter(name);
    }

    function FilterDevice(device: DeviceEntry): ShownDevice[] {
        if (MatchesFilter(device._meta.name)) return [{ device }];
        const objects = objectsOf(device).filter(ObjectMatchesFilter);
        return objects.length > 0 ? [{ device, objects }] : [];
    }

    const shown: ShownConnection[] = [];
    for (const connection of connections) {
        const all = Object.values(connection.devices).sort((a, b) => a._meta.deviceInstance - b._meta.deviceInstance);
        const isWhole = MatchesFilter(connection._meta.name);
        const devices = isWhole ? all.map(device => ({ device })) : all.flatMap(FilterDevice);
        if (connection._meta.name && (isWhole || devices.length > 0)) shown.push({ connection, devices });
    }
    return shown;
}
