/** What an Object_List says of the objects that its device has. */
import { ListOf, ObjectIdOf, type ObjectId } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';

/** As many as the client reads by index. A device may claim four thousand million. */
export const MAX_OBJECT_LIST_PLACES = 10_000;

const entriesOf = (list: PropertyNode | undefined) => ListOf(list?.PropertyValue, 'ObjectIdentifier').filter(Boolean);

export interface Gaps {
    /** How many entries the device says it has. */
    listed: number;
    read: number;
    /** No more entries are read of any list. */
    isTooLong: boolean;
}

/** Of a list that was read by index and lacks entries that the device says it has. */
export function GapsOf(list: PropertyNode | undefined): Gaps | undefined {
    const listed = Number(list?.PropertyValue?._size);
    const read = entriesOf(list).length;
    return listed > read ? { listed, read, isTooLong: read >= MAX_OBJECT_LIST_PLACES } : undefined;
}

const nameOf = ({ type, instance }: ObjectId) => `${type}/${instance}`;

/** By the list's node, which is replaced and never changed. */
const namesOf = new WeakMap<PropertyNode, ReadonlySet<string>>();

/** Whether the device leaves the object out. Of a list that wasn't read whole nobody knows; single entries have no time. */
export function LeavesOut(list: PropertyNode | undefined, object: ObjectId): boolean {
    if (!list?.PropertyValue?.lastUpdated || GapsOf(list)) return false;
    let names = namesOf.get(list);
    if (!names) {
        names = new Set(
            entriesOf(list)
                .flatMap(entry => ObjectIdOf(entry) ?? [])
                .map(nameOf),
        );
        namesOf.set(list, names);
    }
    return names.size > 0 && !names.has(nameOf(object));
}
