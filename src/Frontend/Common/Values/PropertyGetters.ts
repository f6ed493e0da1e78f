import { MembersOf, type PacketNode } from '../../../Common/Packet';

/** Readers of a property's value record for callers that don't know its datatype. What isn't there answers false. */

type Value = PacketNode | null | undefined;

/** Of the members and of their elements, each once. */
export const GetDataTypesFromPropertyValue = (value: Value): string =>
    [...new Set(MembersOf(value).flatMap(({ nodes }) => nodes.flatMap(node => node._datatype || [])))].join(', ');

export const GetPropertyValueArray = (value: Value): PacketNode[] | false =>
    Object.values(value ?? {}).find(Array.isArray) ?? false;

export const HasArrayInPropertyValue = (value: Value): boolean => GetPropertyValueArray(value) !== false;
