/** Whether the objects that a value refers to are still there. */
import { Member, ObjectIdOf, type ObjectId } from '../../../Common/Packet';
import { WILDCARD_INSTANCE } from '../../../Common/taskParameters';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { NetworkKeyDecoder } from '../../bridge';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { LeavesOut } from '../../Common/Values/ObjectLists';
import type { MaybeNode } from '../../Common/Wording/BasicLabels';
import type { RendererContext } from './Contract';

/**
 * Whether this device has no such object: its Object_List doesn't name it, and it hasn't answered since the list was read. What
 * stands in the tree doesn't count, neither for nor against.
 */
export function IsGone({ objectPath, allProperties }: RendererContext, object: ObjectId): boolean {
    if (!objectPath || object.instance === WILDCARD_INSTANCE) return false;
    const deviceKey = DeviceNetworkKey(objectPath);
    const list = allProperties?.get(deviceKey)?.[PROPERTY.OBJECT_LIST];
    if (!LeavesOut(list, object)) return false;
    const listedAt = list?.PropertyValue?.lastUpdated ?? '';
    const known = Object.values(allProperties?.get(`${deviceKey}/${object.type}/${object.instance}`) ?? {});
    return !known.some(({ PropertyValue }) => (PropertyValue?.lastUpdated ?? '') > listedAt);
}

/** The object that a reference names, unless it may belong to another device. */
export function ObjectHere({ objectPath = '' }: RendererContext, reference: MaybeNode): ObjectId | undefined {
    const device = Member(reference, 'DeviceIdentifier');
    const isHere = !device || ObjectIdOf(device)?.instance === NetworkKeyDecoder.GetDeviceInstance(objectPath);
    return isHere ? ObjectIdOf(reference, 'ObjectIdentifier') : undefined;
}
