import { Datatype, IsNode, MembersOf, type PacketNode } from '../../../Common/Packet';

/** Readers of a property's value record for callers that don't know its datatype. What isn't there answers false. */

type Value = PacketNode | null | undefined;

const records = (value: Value): PacketNode[] => Object.values(value ?? {}).filter(IsNode);

const firstField = <F extends '_value' | '_text' | '_datatype'>(value: Value, field: F) =>
    records(value).find(member => member[field] !== undefined)?.[field];

export const GetValueFromPropertyValue = (value: Value): string | boolean =>
    firstField(value, '_value') ?? firstField(value, '_text') ?? false;

export const GetDataTypeValueFromPropertyValue = (value: Value): string | false => firstField(value, '_datatype') ?? false;

/** Of the members and of their elements, each once. */
export const GetDataTypesFromPropertyValue = (value: Value): string =>
    [...new Set(MembersOf(value).flatMap(({ nodes }) => nodes.flatMap(node => node._datatype || [])))].join(', ');

export const GetPropertyValueArray = (value: Value): PacketNode[] | false =>
    Object.values(value ?? {}).find(Array.isArray) ?? false;

export const HasArrayInPropertyValue = (value: Value): boolean => GetPropertyValueArray(value) !== false;

export const HasDataTypeInPropertyValue = (value: Value): boolean => [value, ...records(value)].some(node => node?._datatype);

export const GetDataTypeNameFromPropertyValueOptional = (value: Value): string | false =>
    Object.keys(value ?? {}).find(name => name.includes('Optional')) ?? false;

export const IsOptionalDataType = (value: Value): boolean => GetDataTypeNameFromPropertyValueOptional(value) !== false;

export const IsObjectList = (value: Value): boolean => GetObjectListItemFromPropertyValueAsArray(value) !== false;

/** A list is answered as it is, with the places that aren't read yet. */
export function GetObjectListItemFromPropertyValueAsArray(value: Value): PacketNode[] | false {
    const member = value?.ObjectIdentifier;
    if (Array.isArray(member)) return member;
    return IsNode(member) && (member._text ? [member] : records(member));
}

const DEFAULT_VALUES = new Map<number, null | string>([
    [Datatype.Null, null],
    [Datatype.CharacterString, ''],
]);

/** What a new value of that datatype starts as. */
export function SetDefaultValueBasedOnDataType(datatype: number | string): null | string | number {
    const value = DEFAULT_VALUES.get(Number.parseInt(String(datatype)));
    return value === undefined ? 0 : value;
}
