import type { PacketNode } from '../Packet';

/** A decoded value or error, with the time (ISO 8601) at which the main window took it in. */
export interface StampedNode extends PacketNode {
    lastUpdated?: string;
}

/** What is known of one property: a value or the device's refusal, never both. A node is replaced, never changed. */
export interface PropertyNode {
    /** The decoded identifier; the bare number or member name where the reply had none. */
    PropertyIdentifier: PacketNode | number | string;
    /** Not in nodes made from ReadPropertyMultiple replies. */
    ObjectIdentifier?: PacketNode;
    /** In an Object_List that is read by index, the places of `ObjectIdentifier` that aren't read yet are empty or null. */
    PropertyValue?: StampedNode;
    PropertyAccessError?: StampedNode;
    /** Its place in the property list, and whether its row stays at the top. */
    _meta?: { weight: number; sticky: boolean };
}

/** The properties of one object by their identifier in decimal; members of an I-Am that are no property by their name. */
export type PropertyEntry = Record<string, PropertyNode>;

/** The entries by object key, a Device object's by its device key: the form of the export and of the reports' input. */
export type PropertyMapRecord = Record<string, PropertyEntry>;
