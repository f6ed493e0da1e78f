import { setImmediate as pause } from 'node:timers/promises';
import { BACNET_OBJECT_TYPE_DEVICE, networkKeyDecoder } from '../Common/NetworkKey';
import type { PropertyEntry, PropertyMapRecord } from '../Common/Records/Properties';
import { extractStringValue, PROPERTY_IDS } from './ValueText';

const KEYS_BETWEEN_PAUSES = 500;

/** Devices are told apart by all of these: two that claim one instance are what a report should reveal. */
export interface DeviceIdentity {
    physicalLayer: string;
    connectionString: string;
    destinationNetwork: number;
    /** Empty on the local network. */
    destinationAddress: string;
    deviceInstance: number;
}

export interface ReportEntry {
    networkKey: string;
    device: ReportDevice;
    objectType: number;
    objectInstance: number;
    properties: PropertyEntry;
}

export interface ReportDevice extends DeviceIdentity {
    /** The two names are empty when they weren't read. */
    vendorName: string;
    deviceName: string;
    /** One for each key, in the order of the map. */
    entries: ReportEntry[];
    /** Each object once, by type and instance. */
    objects: ReportEntry[];
}

/** The property map with its keys read, once for all reports. */
export interface ReportData {
    /** In the order of the map. */
    entries: readonly ReportEntry[];
    /** By instance. */
    devices: readonly ReportDevice[];
}

export const IsDeviceObject = (entry: ReportEntry): boolean => entry.objectType === BACNET_OBJECT_TYPE_DEVICE;

export const ByTypeAndInstance = (a: ReportEntry, b: ReportEntry): number =>
    a.objectType - b.objectType || a.objectInstance - b.objectInstance;

/** A Device object may stand under its device key and under its object key: it is one object, and the later value holds. */
function settle(device: ReportDevice): void {
    const own = device.entries.filter(IsDeviceObject);
    const properties: PropertyEntry = {};
    for (const entry of own) {
        Object.assign(properties, entry.properties);
        device.vendorName = extractStringValue(entry.properties, PROPERTY_IDS.vendorName) || device.vendorName;
        device.deviceName = extractStringValue(entry.properties, PROPERTY_IDS.objectName) || device.deviceName;
    }
    const others = device.entries.filter(entry => !IsDeviceObject(entry));
    device.objects = (own[0] ? [{ ...own[0], properties }, ...others] : others).sort(ByTypeAndInstance);
}

/** Leaves out the keys that name no device. */
export async function BuildDeviceCollections(map: PropertyMapRecord): Promise<ReportData> {
    const devices = new Map<string, ReportDevice>();
    const entries: ReportEntry[] = [];
    for (const [index, networkKey] of Object.keys(map).entries()) {
        if (index % KEYS_BETWEEN_PAUSES === 0) await pause();
        const { objectType, objectInstance, deviceInstance, ...route } = networkKeyDecoder.GetNetworkObject(networkKey);
        if (deviceInstance === false || objectType === false || objectInstance === false) continue;
        const identity: DeviceIdentity = {
            physicalLayer: route.physicalLayer || '',
            connectionString: route.connectionString || '',
            destinationNetwork: route.destinationNetwork,
            destinationAddress: route.destinationAddress || '',
            deviceInstance,
        };
        const name = Object.values(identity).join('|');
        let device = devices.get(name);
        if (!device) devices.set(name, (device = { ...identity, vendorName: '', deviceName: '', entries: [], objects: [] }));
        const entry = { networkKey, device, objectType, objectInstance, properties: map[networkKey] ?? {} };
        entries.push(entry);
        device.entries.push(entry);
    }
    devices.forEach(settle);
    return { entries, devices: [...devices.values()].sort((a, b) => a.deviceInstance - b.deviceInstance) };
}
