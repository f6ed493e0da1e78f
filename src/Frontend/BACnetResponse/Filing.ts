import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import { NumberOf, type ObjectId, type PacketNode } from '../../Common/Packet';
import { WILDCARD_INSTANCE } from '../../Common/taskParameters';
import { DeviceHealthPoller, UNKNOWN_OBJECT } from '../BACnetActions/DeviceHealthPoller';
import { NetworkKeyDecoder } from '../bridge';
import type { DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import type { PropertyMap } from '../stores/PropertyMap';

/**
 * The reply's key with another device instance, or with its own; none when that names no device. The wildcard names one that has
 * no instance yet, if it has announced itself so: any device answers to it.
 */
export function DeviceKeyOf(replyKey: string, tree: DeviceTreeDatabase, instance?: number): string | undefined {
    const router = NetworkKeyDecoder.GetRouterNetworkKey(replyKey);
    const device =
        instance === undefined || instance === WILDCARD_INSTANCE ? NetworkKeyDecoder.GetDeviceInstance(replyKey) : instance;
    const key = router && device !== false && `${router}/${device}`;
    return key && (device !== WILDCARD_INSTANCE || tree.GetDevice(key)) ? key : undefined;
}

/** Of the node with an Error's class and code. */
export const IsUnknownObject = (error: PacketNode | undefined): boolean => NumberOf(error, 'ErrorCode') === UNKNOWN_OBJECT;

export const IsOwnObject = (deviceKey: string, { type, instance }: ObjectId): boolean =>
    type === BACNET_OBJECT_TYPE_DEVICE && instance === NetworkKeyDecoder.GetDeviceInstance(deviceKey);

/**
 * A device that lacks its own Device object is another one. The poll tells the user. One that the tree doesn't show is nobody's
 * concern, and would be polled for ever.
 */
export function CheckOwnObject(deviceKey: string, id: ObjectId, tree: DeviceTreeDatabase): void {
    if (!IsOwnObject(deviceKey, id) || !tree.GetDevice(deviceKey)) return;
    DeviceHealthPoller.NoteReplaced(deviceKey);
    DeviceHealthPoller.PollNow(deviceKey);
}

export interface FiledObject extends ObjectId {
    deviceKey: string;
    /** Of its entry in the map. */
    key: string;
}

/**
 * Gives an object that a device has named its place in the tree and its entry in the map. A Device object names its own
 * device, any other belongs to `deviceKey`. None when there is no device to put it under, or the tree is full.
 */
export function FileObject(
    replyKey: string,
    deviceKey: string | undefined,
    { type, instance }: ObjectId,
    properties: PropertyMap,
    tree: DeviceTreeDatabase,
): FiledObject | undefined {
    const isDevice = type === BACNET_OBJECT_TYPE_DEVICE;
    const owner = isDevice ? DeviceKeyOf(replyKey, tree, instance) : deviceKey;
    if (!owner) return undefined;
    const own = isDevice ? Number(NetworkKeyDecoder.GetDeviceInstance(owner)) : instance;
    if (!tree.InsertObject(owner, type, own)) return undefined;
    const key = isDevice ? owner : `${owner}/${type}/${own}`;
    properties.Add(key);
    return { type, instance: own, deviceKey: owner, key };
}
