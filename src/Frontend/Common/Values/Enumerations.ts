import { ENUMERATION_TABLE_BY_PROPERTY } from '../../../Common/DatatypeTables';
import { Datatype, IsNode, NumberOf, ObjectIdOf, type PacketNode } from '../../../Common/Packet';
import type { PropertyEntry } from '../../../Common/Records/Properties';
import type { NumberOrText } from '../../../Common/Tasks';
import { StartCase } from '../../../Common/TextTransforms';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { BACnetEnumerations } from '../../bridge';

/** Names for enumerated values: the decoder's own where it knows the value, else that of the tables, which users can add to. */

type Text = string | null | undefined;
type Value = NumberOrText | boolean | null | undefined;
type Key = NumberOrText | null | undefined;
type TableByKey = Readonly<Record<NumberOrText, string>>;

const ENUMERATION_BY_PROPERTY_IDENTIFIER: TableByKey = { ...ENUMERATION_TABLE_BY_PROPERTY, 4194318: 'BACnetSCHubConnectorState' };
/** For values with no property of their own, such as the slots of a Priority_Array. */
const PRESENT_VALUE_ENUMERATION_BY_OBJECT_TYPE: TableByKey = {
    3: 'BACnetBinaryPV',
    4: 'BACnetBinaryPV',
    5: 'BACnetBinaryPV',
    21: 'BACnetLifeSafetyState',
    22: 'BACnetLifeSafetyState',
    55: 'BACnetBinaryLightingPV',
};
const ENUMERATION_BY_MEMBER_NAME = new Map([['ConnectionState', 'BACnetSCConnectionState']]);

const DEEPEST_REFERENCE = 8;

/** Such as "No Fault Detected (0)". */
export function FormatEnumeratedName(text?: Text, value?: Value): string {
    const name = text == null ? 'Undefined' : StartCase(text);
    return value == null ? name : `${name} (${value})`;
}

const DecoderKnowsEnumeration = (text: Text): boolean => text != null && !/^\s*unknown enumeration value/i.test(text);

function NameFromBrindorTable(enumerationName: string | undefined, text: Text, value: Value): string {
    const asksTable = enumerationName && value != null && !DecoderKnowsEnumeration(text);
    return FormatEnumeratedName((asksTable && BACnetEnumerations.GetNameByValue(Number(value), enumerationName)) || text, value);
}

const tableAt = (tables: TableByKey, key: Key) => (key == null ? undefined : tables[Number(key)]);

export function ResolveEnumeratedName(propertyIdentifier: Key, text: Text, value: Value, presentValueObjectType?: Key): string {
    const table =
        tableAt(ENUMERATION_BY_PROPERTY_IDENTIFIER, propertyIdentifier) ??
        tableAt(PRESENT_VALUE_ENUMERATION_BY_OBJECT_TYPE, presentValueObjectType);
    return NameFromBrindorTable(table, text, value);
}

export const ResolveEnumeratedMemberName = (memberName: string, text: Text, value: Value): string =>
    NameFromBrindorTable(ENUMERATION_BY_MEMBER_NAME.get(memberName), text, value);

function FirstReferencedObjectType(node: unknown, depth: number): number | undefined {
    if (typeof node !== 'object' || node === null || depth > DEEPEST_REFERENCE) return undefined;
    let type = IsNode(node) ? ObjectIdOf(node, 'ObjectIdentifier')?.type : undefined;
    for (const [name, member] of Object.entries(node))
        if (!name.startsWith('_')) type ??= FirstReferencedObjectType(member, depth + 1);
    return type;
}

/**
 * The object type whose Present_Value names this object's bare enumerated values: for a Schedule, that of what it writes. `type` is the
 * object's own: one that was read property by property doesn't tell it.
 */
export function GetPresentValueObjectType(
    properties: Readonly<PropertyEntry> | null | undefined,
    type: number | null = NumberOf(properties?.[PROPERTY.OBJECT_TYPE]?.PropertyValue, 'ObjectType') ?? null,
): number | null {
    if (type !== OBJECT_TYPE.SCHEDULE) return type;
    return FirstReferencedObjectType(properties?.[PROPERTY.LIST_OF_OBJECT_PROPERTY_REFERENCES]?.PropertyValue, 0) ?? null;
}

/** The name of the value's member, or "Enumerated" for every enumeration. */
export function GetDataTypeNameFromPropertyValue(propertyValue: PacketNode | null | undefined): string | false {
    for (const [name, member] of Object.entries(propertyValue ?? {})) {
        if (Array.isArray(member) || name === 'PriorityArray') return name;
        if (BACnetEnumerations.DoesEnumerationTypeExist(`BACnet${name}`)) return 'Enumerated';
        if (IsNode(member)) return name;
    }
    return false;
}

/** The application datatype as the decoder wrote it. */
export function GetDataTypeFromPropertyValue(propertyValue: PacketNode | null | undefined): string | number {
    for (const [name, member] of Object.entries(propertyValue ?? {})) {
        if (IsNode(member) && member._datatype) return member._datatype;
        if (name === 'ObjectIdentifier' && typeof member === 'object') return Datatype.ObjectIdentifier;
    }
    return 'Unknown';
}
