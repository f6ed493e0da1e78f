/*
 * Finds the name table for a property's enumerated or bit string value, and reads names from it.
 * Two indexes by property are built once, when the module loads, from the records of every object
 * type. A lookup tries the record of the given object type first and falls back on these indexes,
 * which is how an unknown object type still gets names.
 */
import { enumerationValue, objectProperties } from '../Enumerations/Lookup';
import { defaultBACnetBitStrings, defaultBACnetEnumerations, type Names } from '../Enumerations/NameTables';
import { BACnetObjectsProperties } from '../Enumerations/ObjectProperties';
import type { NumberOrText } from './Tasks';

/** Which of the standard's tables names the values or the bits of a property. What users add to the tables isn't seen here. */

export type NamedPrimitive = 'Enumerated' | 'BitString';
type TableByProperty = Readonly<Record<NumberOrText, string>>;

/**
 * Maps instead of plain objects, so that a table name can't hit an inherited member. Both must
 * stand above the indexes further down, which read them while the module loads.
 */
const ENUMERATION_TABLES = new Map(Object.entries(defaultBACnetEnumerations.en ?? {}));
const BIT_STRING_TABLES = new Map(Object.entries(defaultBACnetBitStrings.en ?? {}));

const tablesOf = (primitive?: string) => (primitive === 'BitString' ? BIT_STRING_TABLES : ENUMERATION_TABLES);

/** The properties whose table is the same on every object type on which they are of this primitive. */
function TablesByProperty(primitive: NamedPrimitive, tables: ReadonlyMap<string, Names>): TableByProperty {
    // Collects for each property number the distinct table names that the object types use.
    const used = new Map<number, Set<string>>();
    for (const properties of Object.values(BACnetObjectsProperties)) {
        for (const [name, { PrimitiveDatatype, ReducedDatatype }] of Object.entries(properties)) {
            const property = enumerationValue('BACnetPropertyIdentifier', name);
            // Skips names without a property number, values of the other primitive, and datatypes
            // that have no name table.
            if (property === undefined || PrimitiveDatatype !== primitive || !tables.has(ReducedDatatype)) continue;
            used.set(property, (used.get(property) ?? new Set<string>()).add(ReducedDatatype));
        }
    }
    // A property with two or more tables is left out, since without the object type the choice
    // would be a guess. Property 85 is such a one: binary types use BACnetBinaryPV, others
    // something else.
    const agreed = [...used].filter(([, names]) => names.size === 1);
    // Each set holds exactly one name here, so the join just takes it out.
    return Object.freeze(Object.fromEntries(agreed.map(([property, names]) => [property, [...names].join()])));
}

export const ENUMERATION_TABLE_BY_PROPERTY = TablesByProperty('Enumerated', ENUMERATION_TABLES);
export const BIT_STRING_TABLE_BY_PROPERTY = TablesByProperty('BitString', BIT_STRING_TABLES);

/**
 * Null means that no table is known. Identifiers may be numbers or numeric text: type 600 with
 * property "36" gives BACnetEventState.
 */
export function ValueTableFor(
    objectType: NumberOrText,
    propertyIdentifier: NumberOrText,
    primitive: NamedPrimitive,
): string | null {
    const property = Number.parseInt(String(propertyIdentifier));
    const record = objectProperties(Number.parseInt(String(objectType)))?.get(property);
    // The object type's own record goes first, as it settles properties that the index leaves out:
    // type 5, property 85 gives BACnetBinaryPV. It counts only if its primitive is the one asked
    // for.
    if (record?.PrimitiveDatatype === primitive && tablesOf(primitive).has(record.ReducedDatatype)) return record.ReducedDatatype;
    return (primitive === 'BitString' ? BIT_STRING_TABLE_BY_PROPERTY : ENUMERATION_TABLE_BY_PROPERTY)[property] ?? null;
}

/** In ascending order of their values. */
export const TableEntries = (table: string, primitive?: string): { value: number; name: string }[] =>
    Object.entries(tablesOf(primitive).get(table) ?? {})
        .map(([value, name]) => ({ value: Number(value), name }))
        .sort((a, b) => a.value - b.value);

export const BitStringTableFor = (propertyIdentifier: NumberOrText): string | null =>
    BIT_STRING_TABLE_BY_PROPERTY[Number(propertyIdentifier)] ?? null;

/** The standard's name of the bit; empty when it has none. */
export const BitName = (propertyIdentifier: NumberOrText, index: number): string =>
    BIT_STRING_TABLES.get(BitStringTableFor(propertyIdentifier) ?? '')?.[index] ?? '';
