/** How the cloud service files the watched values: a device is its "object", a BACnet object its "property". */
import { BACnetEnumerations } from '../Common/Host/BACnetEnumerations';
import { networkKeyDecoder } from '../Common/NetworkKey';
import { EntriesOf, IsNode, TextOf } from '../Common/Packet';
import type { MonitorItem } from '../Common/Records/MonitorList';
import { PROPERTY } from '../Enumerations/Identifiers';

export interface RecordedItem {
    item: MonitorItem;
    /** ISO 8601. */
    capturedAt: string;
}

interface CloudValue {
    value: unknown;
    _updatedAt: string;
}
export type CloudData = Record<string, Record<string, CloudValue>>;

/** What the service knows a thing by; two that agree in it are told apart by their identity. */
interface Labelled {
    label: string;
    identity: string;
}

export const SanitizeName = (text: string): string => text.replace(/[^\w.-]/g, '_').replace(/_+/g, '_');

/** Empty for a name of which nothing is left, such as a Chinese one. */
function labelOf(name: string): string {
    const label = SanitizeName(name);
    return /[A-Za-z\d]/.test(label) ? label : '';
}

const DescribeObjectType = (type: number): string => BACnetEnumerations.GetNameByValue(type, 'BACnetObjectType') || `Type${type}`;

export const ExtractObjectName = (item: MonitorItem): string =>
    TextOf(item[PROPERTY.OBJECT_NAME]?.PropertyValue, 'CharacterString') ?? '';

/** By device key: another network can have a device of the same instance. */
export type DeviceNames = ReadonlyMap<string | false, string>;

function BuildCloudIdentity(
    networkKey: string,
    item: MonitorItem,
    deviceNames: DeviceNames,
): { objectKey: Labelled; propertyKey: Labelled } {
    const { deviceInstance, objectType, objectInstance } = networkKeyDecoder.GetNetworkObject(networkKey);
    const device = deviceInstance === false ? '' : `${deviceInstance}`;
    const hasObject = objectType !== false && objectInstance !== false;
    const object = hasObject ? SanitizeName(`${DescribeObjectType(objectType)}-${objectInstance}`) : '';
    const deviceName = deviceNames.get(networkKeyDecoder.GetDeviceNetworkKey(networkKey));
    return {
        objectKey: { identity: device, label: labelOf(deviceName ?? '') || (device ? `Device-${device}` : 'UnknownDevice') },
        propertyKey: { identity: object, label: labelOf(ExtractObjectName(item)) || object || 'UnknownObject' },
    };
}

/** Numbers stand as decimal text, as the decoder gives them. */
export function ExtractPrimaryValue(item: MonitorItem): unknown {
    const value = item[PROPERTY.PRESENT_VALUE]?.PropertyValue;
    const [datatype, member] = EntriesOf(value)[0] ?? ['', value];
    const raw = IsNode(member) ? (member._value ?? TextOf(member)) : member;
    if (raw !== undefined) return datatype === 'Boolean' ? (['true', '1'].includes(String(raw)) ? '1' : '0') : raw;
    return IsNode(member) && EntriesOf(member).length > 0 ? member : null; // a constructed value, or Null
}

/** By label. Where labels agree, all of them get their identity added, or one value would hide the other. */
function tellApart<Thing extends Labelled>(known: ReadonlyMap<string, Thing>): [label: string, thing: Thing][] {
    const lengthened = new Set<Thing>();
    for (;;) {
        const byLabel = new Map<string, Thing[]>();
        for (const thing of known.values()) {
            const label = lengthened.has(thing) ? `${thing.label}-${thing.identity}` : thing.label;
            byLabel.set(label, [...(byLabel.get(label) ?? []), thing]);
        }
        const alike = [...byLabel.values()].filter(({ length }) => length > 1).flat();
        const before = lengthened.size;
        for (const thing of alike) lengthened.add(thing);
        if (lengthened.size === before) return [...byLabel].map(([label, [thing]]) => [label, thing!]);
    }
}

export function BuildCloudData(recorded: Iterable<[networkKey: string, RecordedItem]>, deviceNames: DeviceNames): CloudData {
    const devices = new Map<string, Labelled & { objects: Map<string, Labelled & CloudValue> }>();
    for (const [networkKey, { item, capturedAt }] of recorded) {
        const { objectKey, propertyKey } = BuildCloudIdentity(networkKey, item, deviceNames);
        const place = `${objectKey.identity}/${objectKey.label}`;
        const device = devices.get(place) ?? { ...objectKey, objects: new Map<string, Labelled & CloudValue>() };
        devices.set(place, device);
        // The time at which the device gave it: a controller that is silent must not look alive.
        const _updatedAt = item[PROPERTY.PRESENT_VALUE]?.PropertyValue?.lastUpdated ?? capturedAt;
        // Two networks can have a device of the same instance and name: the one that was left must not hide the one that is read.
        if ((device.objects.get(propertyKey.identity)?._updatedAt ?? '') <= _updatedAt)
            device.objects.set(propertyKey.identity, { ...propertyKey, value: ExtractPrimaryValue(item), _updatedAt });
    }
    // A name such as "constructor" is one like any other for fromEntries.
    return Object.fromEntries(
        tellApart(devices).map(([device, { objects }]) => [
            device,
            Object.fromEntries(tellApart(objects).map(([object, { value, _updatedAt }]) => [object, { value, _updatedAt }])),
        ]),
    );
}
