/** What an Object_List says of the objects that its device has. */
import { ListOf, ObjectIdOf, type ObjectId } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';

const entriesOf = (list: PropertyNode | undefined) => ListOf(list?.PropertyValue, 'ObjectIdentifier').filter(Boolean);

/** Of a list that was read by index: whether it lacks entries that the device says it has. */
export const HasGaps = (list: PropertyNode | undefined): boolean => Number(list?.PropertyValue?._size) > entriesOf(list).length;

const nameOf = ({ type, instance }: ObjectId) => `${type}/${instance}`;

/** By the list's node, which is replaced and never changed. */
const namesOf = new WeakMap<PropertyNode, ReadonlySet<string>>();

/** Whether the device leaves the object out. Of a list that wasn't read whole nobody knows; single entries have no time. */
export function LeavesOut(list: PropertyNode | undefined, object: ObjectId): boolean {
    if (!list?.PropertyValue?.lastUpdated || HasGaps(list)) return false;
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
