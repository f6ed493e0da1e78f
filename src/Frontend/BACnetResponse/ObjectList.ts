import { ListOf, Member, NumberOf, ObjectIdOf, type PacketNode } from '../../Common/Packet';
import type { PropertyNode } from '../../Common/Records/Properties';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { MAX_OBJECT_LIST_PLACES } from '../Common/Values/ObjectLists';
import type { DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import type { PropertyMap } from '../stores/PropertyMap';
import { FileObject, type FiledObject } from './Filing';

/** The device has no entry at this index, whatever size it claims: the places from there on go. */
export function EndObjectList(deviceKey: string, index: number, properties: PropertyMap): void {
    const node = properties.Peek(deviceKey)?.[PROPERTY.OBJECT_LIST];
    const list = node?.PropertyValue?.ObjectIdentifier;
    if (!Array.isArray(list) || list.length < index) return;
    const PropertyValue = { ...node!.PropertyValue, ObjectIdentifier: list.slice(0, index - 1) };
    properties.Ensure(deviceKey)[PROPERTY.OBJECT_LIST] = { ...node!, PropertyValue };
}

/** A copy of the list, cut or filled up with null for the places that aren't read yet. */
function resized(list: readonly PacketNode[], length: number): PacketNode[] {
    const places: (PacketNode | null)[] = list.slice(0, length);
    while (places.length < length) places.push(null);
    return places as PacketNode[];
}

/**
 * Takes the whole list, its size or one element, in any order, and gives every object named its place in the map and the tree.
 * `read` is the node of the reply as it came. Objects that a new list no longer names stay.
 */
export function ProcessObjectList(
    { deviceKey, key }: FiledObject,
    read: PropertyNode,
    arrayIndex: number | undefined,
    properties: PropertyMap,
    tree: DeviceTreeDatabase,
): void {
    const { PropertyIdentifier, ObjectIdentifier, PropertyValue: value } = read;
    const entry = properties.Ensure(key);
    const held = entry[PROPERTY.OBJECT_LIST];
    const heldList = held?.PropertyValue?.ObjectIdentifier;
    const list = Array.isArray(heldList) ? heldList : [];

    for (const element of ListOf(value, 'ObjectIdentifier')) {
        const object = ObjectIdOf(element);
        if (object) FileObject(deviceKey, deviceKey, object, properties, tree);
    }

    if (arrayIndex === undefined) {
        entry[PROPERTY.OBJECT_LIST] = read;
    } else if (!value) {
        // One refused index leaves a gap: it doesn't undo the others.
        if (list.length === 0) entry[PROPERTY.OBJECT_LIST] = read;
    } else if (arrayIndex === 0) {
        const size = NumberOf(value, 'UnsignedInteger');
        if (size === undefined) return;
        const places = resized(list, Math.min(size, Math.max(list.length, MAX_OBJECT_LIST_PLACES)));
        entry[PROPERTY.OBJECT_LIST] = {
            PropertyIdentifier,
            ObjectIdentifier,
            PropertyValue: { ObjectIdentifier: places, _size: size, lastUpdated: value.lastUpdated },
        };
    } else {
        const element = Member(value, 'ObjectIdentifier');
        if (!element || arrayIndex > Math.max(list.length, MAX_OBJECT_LIST_PLACES)) return;
        const places = resized(list, Math.max(list.length, arrayIndex));
        places[arrayIndex - 1] = element;
        const node = held?.PropertyValue ? held : { PropertyIdentifier };
        entry[PROPERTY.OBJECT_LIST] = { ...node, PropertyValue: { ...held?.PropertyValue, ObjectIdentifier: places } };
    }
}
