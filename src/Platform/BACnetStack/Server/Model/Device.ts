import { HIGHEST_INSTANCE, HIGHEST_OBJECT_TYPE, objectIdentifier, type ObjectIdentifier } from '../../Codec/Primitives';
import { encode } from '../../Codec/Type';
import type { Address, HostedNode, LinkPort, Segmentation } from '../../Engine/Contracts';
import type { NetworkAddress } from '../../Frame/Npdu';
import type { Reporting } from '../Alarms/Reporting';
import type { Items } from '../Logs/Ranges';
import type { BackupAndRestore } from '../Objects/BackupAndRestore';
import type { CertificateFiles } from '../Objects/SecureConnectPort';
import type { Callbacks } from '../Properties/Callbacks';
import type { Cancel } from './Due';
import { virtualAddress } from './HostedDevices';
import { errorCodes, Refusal } from './Refusal';

/** The octets of a value as on the wire, element by element when it is an array or a list. */
export type PropertyContent = Uint8Array | readonly Uint8Array[];

/** Where a property that the layer works out finds the others that it needs. */
export interface PropertySource {
    readonly callbacks: Callbacks;
    find(object: HostedObject, property: number): Uint8Array | undefined;
}

/** A property that the layer serves by itself. */
export interface HeldProperty {
    /** Whether a value of the system's table goes before it. */
    tableFirst: boolean;
    read(object: HostedObject, source: PropertySource): PropertyContent | undefined;
    /** Takes a peer's value in place of a setter. */
    write?(object: HostedObject, write: HeldWrite, source: PropertySource): void;
    /** Of a list that peers edit: its new elements, or those that it is to lose, one after the other. */
    add?(object: HostedObject, property: number, elements: Uint8Array): void;
    remove?(object: HostedObject, property: number, elements: Uint8Array): void;
    /** Of a log: its records, which are read in ranges alone. */
    items?(object: HostedObject): Items;
}

export interface HeldWrite {
    readonly property: number;
    /** Of an array's element, counted from 1. */
    readonly index: number | undefined;
    readonly value: Uint8Array;
    readonly priority: number;
}

export interface HostedObject {
    readonly device: HostedDevice;
    readonly identifier: ObjectIdentifier;
    /** What Property_List names, in the order in which it was enabled. */
    readonly enabled: Set<number>;
    readonly writable: Set<number>;
    readonly subscribable: Set<number>;
    readonly held: ReadonlyMap<number, HeldProperty>;
    file?: HostedFile;
    /** Of the port to a BACnet/SC hub. */
    certificateFiles?: CertificateFiles;
    /** Of an object that reports events. */
    reporting?: Reporting | undefined;
    /** Run when the object goes: they end its timers and watches. */
    readonly endings: (() => void)[];
}

export interface HostedFile {
    readonly isWritable: boolean;
    /** Stands in Configuration_Files in place of Object_List. */
    readonly isConfiguration: boolean;
    readonly isStream: boolean;
    /** Seconds since 1970-01-01 UTC of the last write through the layer. */
    modified: number | undefined;
}

/** What DeviceCommunicationControl leaves a device: everything, all but requests of its own, or nothing. */
export type Communication = 'enabled' | 'initiationDisabled' | 'disabled';

/** Whether a device is there for others: not while they may have its instance or its network's number, and not if they do. */
export type Voice = 'speaks' | 'waits' | 'silent';

export interface HostedDevice extends HostedNode {
    instance: number;
    behind: NetworkAddress | undefined;
    /** Towards this peer, or towards the network. */
    voice(peer?: Address): Voice;
    /** Another device has the instance of the one at the links' addresses: peers that look for it must find the other. */
    isOutdone(peer: Address): boolean;
    readonly objects: Map<number, HostedObject>;
    /** Numbers of BACnetServicesSupported. */
    readonly services: Set<number>;
    readonly creatable: Set<number>;
    /** Properties by `typeAndProperty`. */
    readonly subscribableByType: Set<string>;
    /** The link by which it spoke last: what it says of its longest APDU depends on it. */
    link: LinkPort;
    segmentation: Segmentation | undefined;
    maxSubscriptions: number;
    maxLifetime: number;
    communication: Communication;
    /** Takes back that communication returns by itself. */
    keepSilence: Cancel | undefined;
    /** Undefined: peers can't back it up. */
    backup: BackupAndRestore | undefined;
    databaseRevision: number;
    /** Object_List, kept until an object comes, goes or is renumbered: peers read it element by element. */
    objectList: readonly Uint8Array[] | undefined;
}

export const DEVICE = 8;
export const EVENT_ENROLLMENT = 9;
export const FILE = 10;
export const NETWORK_PORT = 56;
/** The one Network Port of a device on the virtual network. */
export const VIRTUAL_DEVICE_PORT = 1;

export function typeAndProperty(type: number, property: number): string {
    return `${type}/${property}`;
}

export function isSubscribable({ device, identifier, subscribable }: HostedObject, property: number): boolean {
    return subscribable.has(property) || device.subscribableByType.has(typeAndProperty(identifier.type, property));
}

export function isWhole(value: unknown, highest: number): value is number {
    return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= highest;
}

export function areFlags(...values: unknown[]): boolean {
    return values.every(value => typeof value === 'boolean');
}

export function isDeviceInstance(value: unknown): value is number {
    return isWhole(value, HIGHEST_INSTANCE - 1);
}

export function isObjectIdentifier(type: unknown, instance: unknown): boolean {
    return isWhole(type, HIGHEST_OBJECT_TYPE) && isWhole(instance, HIGHEST_INSTANCE - 1);
}

export function objectKey(type: number, instance: number): number {
    return type * (HIGHEST_INSTANCE + 1) + instance;
}

/** Ends what DeviceCommunicationControl has asked for. */
export function enableCommunication(device: HostedDevice): void {
    device.communication = 'enabled';
    device.keepSilence?.();
    device.keepSilence = undefined;
}

/** Peers may name the Device object, and the port that they come through, by the wildcard instance too (clause 15.5). */
export function findObject(device: HostedDevice, { type, instance }: ObjectIdentifier): HostedObject | undefined {
    const port = device.behind ? VIRTUAL_DEVICE_PORT : device.link;
    const wildcard = type === DEVICE ? device.instance : type === NETWORK_PORT ? port : instance;
    return device.objects.get(objectKey(type, instance === HIGHEST_INSTANCE ? wildcard : instance));
}

export function requireObject(device: HostedDevice, identifier: ObjectIdentifier): HostedObject {
    const object = findObject(device, identifier);
    if (!object) throw new Refusal(errorCodes.unknownObject);
    return object;
}

export function deviceObject(device: HostedDevice): HostedObject {
    return findObject(device, { type: DEVICE, instance: device.instance })!;
}

export function addObject(object: HostedObject): void {
    const { type, instance } = object.identifier;
    object.device.objects.set(objectKey(type, instance), object);
    noteChange(object.device);
}

export function removeObject({ device, identifier }: HostedObject): void {
    device.objects.delete(objectKey(identifier.type, identifier.instance));
    noteChange(device);
}

/** The Device object stays the first. */
export function renumber(device: HostedDevice, instance: number): void {
    const objects = [...device.objects.values()];
    device.objects.clear();
    device.instance = instance;
    if (device.behind) device.behind = virtualAddress(device.behind.network, instance);
    for (const object of objects) {
        if (object.identifier.type === DEVICE) object.identifier.instance = instance;
        device.objects.set(objectKey(object.identifier.type, object.identifier.instance), object);
    }
    noteChange(device);
}

/** An object has come, gone, or got another name or number (clause 12.11). */
export function noteChange(device: HostedDevice): void {
    device.objectList = undefined;
    device.databaseRevision = (device.databaseRevision + 1) % 2 ** 32;
}

export function objectList(device: HostedDevice): readonly Uint8Array[] {
    device.objectList ??= [...device.objects.values()]
        .filter(({ file }) => !file?.isConfiguration)
        .map(({ identifier }) => encode(objectIdentifier, identifier));
    return device.objectList;
}
