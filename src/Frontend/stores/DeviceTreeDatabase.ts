import { markRaw, shallowReactive, shallowRef } from 'vue';
import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../../Common/NetworkKey';
import type { NumberOrText } from '../../Common/Tasks';
import { DeviceNetworkKey } from '../Common/Values/KeyParts';
import { BuildRouterMeta, GetFormattedObjectTypeName, NumberedName, type ConnectionMeta } from '../Common/Wording/TreeNames';
import { NetworkSession } from './Brindor';

export type { ConnectionMeta };

export interface ObjectEntry {
    _meta: {
        /** "1", or "1 - Zone Temp" once the name is known. */
        name: string;
        /** The object key; of the Device object the device key with "/8/" and the instance. */
        path: string;
        /** Such as "AI". */
        objectType: string;
        objectTypeNumeric: number | null;
        objectTypeSort: number;
        objectInstance: number;
    };
}

export interface DeviceEntry {
    _meta: { name: string; path: string; deviceInstance: number; objectName: string | null };
    /** By type, "/" and instance. */
    objects: Record<string, ObjectEntry>;
    objectCount: number;
    /** Where devices with its instance have been heard at the same time, when that is more than one address. */
    duplicateSources?: readonly string[];
    /** The network session in which it came into the tree. */
    foundIn: number | undefined;
    /** That in which it last announced itself, or answered for its own Device object. */
    heardIn?: number;
    /** Whether it answers what it is asked; false is a mute one (`MuteDevices`). */
    answers?: boolean;
}

/** One peer on one link with one network behind it. */
export interface ConnectionEntry {
    _meta: ConnectionMeta;
    /** By device key: stations that wrongly share an instance stay apart. */
    devices: Record<string, DeviceEntry>;
    /** The network session in which others' devices were last heard there. */
    heardIn?: number;
}

/** By connection key. */
export type DeviceTree = Record<string, ConnectionEntry>;

export const MAX_TREE_DEVICES = 50_000;
export const MAX_TREE_OBJECTS = 1_000_000;

function addTo<Key>(devices: Map<Key, DeviceEntry[]>, key: Key, device: DeviceEntry): void {
    const known = devices.get(key);
    if (known) known.push(device);
    else devices.set(key, [device]);
}

function takeFrom<Key>(devices: Map<Key, DeviceEntry[]>, key: Key, paths: readonly string[]): void {
    const left = devices.get(key)?.filter(({ _meta }) => !paths.includes(_meta.path)) ?? [];
    if (left.length > 0) devices.set(key, left);
    else devices.delete(key);
}

/**
 * What has been found on the network: connections, their devices, and the objects of each. The entries are plain records,
 * changed in place; views learn of a change through `revision`, or through the readers of one device.
 */
export class DeviceTreeDatabase {
    /** Goes up with every insert, rename and removal. */
    readonly revision = shallowRef(0);
    /** An entry was refused since the tree was last cleared, because the tree holds as many as it can. */
    readonly isFull = shallowRef(false);
    /** The keys of devices from before that were asked in passing and are silent, or whose address another device has. */
    readonly missing: Set<string> = shallowReactive(new Set());
    private database: DeviceTree = {};
    private readonly devicesByInstance = new Map<number, DeviceEntry[]>();
    private readonly devicesByStation = new Map<string, DeviceEntry[]>();
    /** By instance: the `revision` of its last change. */
    private readonly deviceRevisions = shallowReactive(new Map<number, number>());
    /** Saves taking a key apart for every object of a device. */
    private readonly devicesByKey = new Map<string, DeviceEntry>();
    private changes = 0;
    private counts = { devices: 0, objects: 0 };

    constructor() {
        markRaw(this);
    }

    /** Answers the device's entry; none for a key that names no connection, and when the tree is full. */
    InsertDevice(networkKey: string, deviceInstance: NumberOrText): DeviceEntry | undefined {
        const connectionKey = networkKeyDecoder.GetConnectionNetworkKey(networkKey);
        const routerKey = networkKeyDecoder.GetRouterNetworkKey(networkKey);
        const instance = Number.parseInt(String(deviceInstance));
        if (!connectionKey || !routerKey || Number.isNaN(instance)) return undefined;
        const path = `${routerKey}/${instance}`;
        const known = this.devicesByKey.get(path);
        if (known || !this.hasRoom(this.counts.devices, MAX_TREE_DEVICES)) return known;

        const device = {
            _meta: { name: String(instance), path, deviceInstance: instance, objectName: null },
            objects: {},
            objectCount: 0,
            foundIn: NetworkSession.value,
        };
        (this.database[connectionKey] ??= { _meta: BuildRouterMeta(routerKey), devices: {} }).devices[path] = device;
        this.devicesByKey.set(path, device);
        addTo(this.devicesByInstance, instance, device);
        addTo(this.devicesByStation, networkKeyDecoder.GetNodeKey(path), device);
        this.counts.devices++;
        this.changed(instance);
        return device;
    }

    /** False when the object is not in the tree afterwards. */
    InsertObject(networkKey: string, objectType: NumberOrText, objectInstance: NumberOrText): boolean {
        const device =
            this.find(networkKey) ?? this.InsertDevice(networkKey, String(networkKeyDecoder.GetDeviceInstance(networkKey)));
        if (!device) return false;
        const id = `${objectType}/${objectInstance}`;
        if (device.objects[id]) return true;
        if (!this.hasRoom(this.counts.objects, MAX_TREE_OBJECTS)) return false;

        const type = Number.parseInt(String(objectType));
        device.objects[id] = {
            _meta: {
                name: String(objectInstance),
                path: `${device._meta.path}/${id}`,
                objectType: GetFormattedObjectTypeName(objectType),
                objectTypeNumeric: Number.isNaN(type) ? null : type,
                objectTypeSort: type,
                objectInstance: Number.parseInt(String(objectInstance)),
            },
        };
        device.objectCount++;
        this.counts.objects++;
        this.changed(device._meta.deviceInstance);
        return true;
    }

    /** The Device object's name is the device's too. False when the tree hasn't got the object. */
    UpdateName(networkKey: string, objectType: NumberOrText, objectInstance: NumberOrText, name: string): boolean {
        const device = this.find(networkKey);
        const object = device?.objects[`${objectType}/${objectInstance}`];
        if (!device || !object) return false;
        const label = NumberedName(objectInstance, name);
        const isDevice = Number(objectType) === BACNET_OBJECT_TYPE_DEVICE;
        for (const { _meta } of isDevice ? [object, device] : [object]) {
            if ('objectName' in _meta) _meta.objectName = name;
            if (_meta.name === label) continue;
            _meta.name = label;
            this.changed(device._meta.deviceInstance);
        }
        return true;
    }

    /** A view that asks is drawn again when this device or one of its objects changes. */
    GetDevice(networkKey: string): DeviceEntry | undefined {
        this.deviceRevisions.get(networkKeyDecoder.GetDeviceInstance(networkKey) || 0);
        return this.find(networkKey);
    }

    GetDeviceObjects(networkKey: string): DeviceEntry['objects'] | undefined {
        return this.GetDevice(networkKey)?.objects;
    }

    /** The tree itself, not a copy. */
    GetDatabase(): DeviceTree {
        return this.database;
    }

    HasDevice(deviceInstance: NumberOrText): boolean {
        return this.WithInstance(Number(deviceInstance)).length > 0;
    }

    CountContents(): { devices: number; objects: number } {
        return { ...this.counts };
    }

    /** On every connection, or on those of one network, or at one path. Answers the paths of the devices removed. */
    RemoveDevice(deviceInstance: NumberOrText, destinationNetwork?: NumberOrText | null, path?: string): string[] {
        const instance = Number(deviceInstance);
        const removed: string[] = [];
        for (const device of this.WithInstance(instance)) {
            const connectionKey = networkKeyDecoder.GetConnectionNetworkKey(device._meta.path) || '';
            const { _meta, devices } = this.database[connectionKey]!;
            if (destinationNetwork != null && Number(destinationNetwork) !== _meta.destinationNetwork) continue;
            if (path !== undefined && path !== device._meta.path) continue;
            removed.push(device._meta.path);
            this.missing.delete(device._meta.path);
            this.devicesByKey.delete(device._meta.path);
            takeFrom(this.devicesByStation, networkKeyDecoder.GetNodeKey(device._meta.path), [device._meta.path]);
            this.counts.devices--;
            this.counts.objects -= device.objectCount;
            delete devices[device._meta.path];
            if (Object.keys(devices).length === 0) delete this.database[connectionKey];
        }
        if (removed.length > 0) {
            takeFrom(this.devicesByInstance, instance, removed);
            this.MarkDuplicates(this.WithInstance(instance));
            this.changed(instance);
        }
        return removed;
    }

    Clear(): void {
        this.database = {};
        this.counts = { devices: 0, objects: 0 };
        for (const map of [this.devicesByInstance, this.devicesByStation, this.devicesByKey, this.deviceRevisions, this.missing])
            map.clear();
        this.isFull.value = false;
        this.revision.value = ++this.changes;
    }

    /** It is there for certain. */
    NoteHeard(networkKey: string): void {
        const device = this.find(networkKey);
        if (!device) return;
        this.missing.delete(device._meta.path);
        if (device.heardIn === NetworkSession.value) return;
        device.heardIn = NetworkSession.value;
        device.answers = undefined;
        this.changed(device._meta.deviceInstance);
    }

    /** Of devices that wrongly share an instance: the addresses of all of them. */
    MarkDuplicates(devices: readonly DeviceEntry[], sources?: readonly string[]): void {
        for (const device of devices) {
            if (String(device.duplicateSources) === String(sources)) continue;
            device.duplicateSources = sources;
            this.changed(device._meta.deviceInstance);
        }
    }

    /** Every device, in the order of the connections. */
    Devices(): DeviceEntry[] {
        return Object.values(this.database).flatMap(({ devices }) => Object.values(devices));
    }

    /** On every connection: more than one, where stations wrongly share the instance. */
    WithInstance(instance: number): readonly DeviceEntry[] {
        return this.devicesByInstance.get(instance) ?? [];
    }

    /** All that have been found at that address, whichever router leads there. */
    AtStationOf(networkKey: string): readonly DeviceEntry[] {
        return this.devicesByStation.get(networkKeyDecoder.GetNodeKey(networkKey)) ?? [];
    }

    private find(networkKey: string): DeviceEntry | undefined {
        return (
            this.devicesByKey.get(DeviceNetworkKey(networkKey)) ??
            this.devicesByKey.get(networkKeyDecoder.GetDeviceNetworkKey(networkKey) || '')
        );
    }

    private hasRoom(count: number, limit: number): boolean {
        if (count >= limit) this.isFull.value = true;
        return count < limit;
    }

    private changed(deviceInstance: number): void {
        this.revision.value = ++this.changes;
        this.deviceRevisions.set(deviceInstance, this.changes);
    }
}

/** The window's one tree. */
export const deviceTree = new DeviceTreeDatabase();
