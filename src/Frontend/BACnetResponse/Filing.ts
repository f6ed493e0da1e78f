import { BACNET_OBJECT_TYPE_DEVICE } from '../../Common/NetworkKey';
import type { ObjectId } from '../../Common/Packet';
import { WILDCARD_INSTANCE } from '../../Common/taskParameters';
import { NetworkKeyDecoder } from '../bridge';
import type { DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import type { PropertyMap } from '../stores/PropertyMap';

/** The reply's key with another device instance, or with its own; none when that names no device. */
export function DeviceKeyOf(replyKey: string, instance?: number): string | undefined {
    const router = NetworkKeyDecoder.GetRouterNetworkKey(replyKey);
    const device =
        instance === undefined || instance === WILDCARD_INSTANCE ? NetworkKeyDecoder.GetDeviceInstance(replyKey) : instance;
    return router && device !== false && device !== WILDCARD_INSTANCE ? `${router}/${device}` : undefined;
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
    const owner = isDevice ? DeviceKeyOf(replyKey, instance) : deviceKey;
    if (!owner) return undefined;
    const own = isDevice ? Number(NetworkKeyDecoder.GetDeviceInstance(owner)) : instance;
    if (!tree.InsertObject(owner, type, own)) return undefined;
    const key = isDevice ? owner : `${owner}/${type}/${own}`;
    properties.Add(key);
    return { type, instance: own, deviceKey: owner, key };
}
