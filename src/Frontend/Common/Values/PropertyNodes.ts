import { IsNode, MembersOf, NumberOf, ToNumber, ValueMember, type PacketNode } from '../../../Common/Packet';
import type { PropertyEntry, PropertyNode } from '../../../Common/Records/Properties';
import { enumerationValue } from '../../../Enumerations/Lookup';

type Node = PropertyNode | null | undefined;
export type ObjectProperties = Readonly<PropertyEntry> | null | undefined;

export const IdentifierOf = (node: Node): PacketNode | undefined =>
    IsNode(node?.PropertyIdentifier) ? node.PropertyIdentifier : undefined;

export const PropertyNumberOf = (node: Node): number | undefined =>
    NumberOf(IdentifierOf(node)) ?? ToNumber(node?.PropertyIdentifier);

/** `name` is the standard's, such as "present-value". */
export const GetPropertyByName = (properties: ObjectProperties, name: string): PropertyNode | undefined =>
    properties?.[enumerationValue('BACnetPropertyIdentifier', name) ?? name];

/** The value of a property that holds one, whatever its datatype is called. */
export const FirstLeaf = (node: Node): PacketNode | undefined => ValueMember(node?.PropertyValue)?.node;

export const Leaves = (node: Node): PacketNode[] => MembersOf(node?.PropertyValue).flatMap(({ nodes }) => nodes);

/** When the device last answered for the property, be it with a refusal. */
export const AnsweredAt = (node: Node): string | undefined => (node?.PropertyValue ?? node?.PropertyAccessError)?.lastUpdated;

/** As the device wrote it; empty for what hasn't been read. */
export const GetVerbatimPropertyValueText = (node: Node): string =>
    String(FirstLeaf(node)?._text ?? FirstLeaf(node)?._value ?? '');
