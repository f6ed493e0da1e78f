/*
 * Joins the name tables with the table of object properties into the lists from which pages,
 * addresses and links are made. All of it is computed once when the module loads, and the order
 * matters: the number maps feed OBJECT_TYPES, which feeds PROPERTIES and the used datatypes, and
 * ENUMERATIONS must exist before DATATYPES can leave its names out. TYPE_PAGES joins the last two,
 * and datatypeText uses it to turn a datatype into links.
 */
import { defaultBACnetBitStrings, defaultBACnetEnumerations, numbersByName, type Names } from '../../src/Enumerations/NameTables';
import { BACnetObjectsProperties, type PropertyRecord } from '../../src/Enumerations/ObjectProperties';
import { REMOVED_PROPERTIES, SPECIAL_PROPERTIES, SplitDatatype } from '../../src/PageCommon/BACnetReference/ResolveHelp';
import { FormatBACnetName } from '../../src/Frontend/Common/Wording/BACnetName';
import { PropertyTitle } from './Names';

/** What the standard's tables say, joined for the pages. */

const enumerations = defaultBACnetEnumerations.en!;
const bitStrings = defaultBACnetBitStrings.en!;
const OBJECT_NUMBERS = numbersByName(enumerations.BACnetObjectType!);
const PROPERTY_NUMBERS = numbersByName(enumerations.BACnetPropertyIdentifier!);

export interface PropertyOnObject {
    name: string;
    identifier: number;
    title: string;
    record: PropertyRecord;
}
export interface ObjectTypeFacts {
    name: string;
    number: number;
    title: string;
    properties: PropertyOnObject[];
}

/**
 * Each name in the table must also stand in the enumerations: the "!" just quiets the type
 * checker, and a name without a number would carry undefined into the keys and the sorting. Types
 * are ordered by number, their properties by title.
 */
export const OBJECT_TYPES: readonly ObjectTypeFacts[] = Object.entries(BACnetObjectsProperties)
    .map(([name, properties]) => ({
        name,
        number: OBJECT_NUMBERS.get(name)!,
        title: FormatBACnetName(name),
        properties: Object.entries(properties)
            .map(([property, record]) => ({
                name: property,
                identifier: PROPERTY_NUMBERS.get(property)!,
                title: PropertyTitle(property),
                record,
            }))
            .sort((a, b) => a.title.localeCompare(b.title, 'en')),
    }))
    .sort((a, b) => a.number - b.number);

/** The properties of the Network Security object, which went with it. */
const isNetworkSecurity = (identifier: number) => identifier >= 327 && identifier <= 337;

/**
 * Each property with the object types that have it and its record there, as the record can differ
 * from type to type. A property that no object type has stays in the list with no users. The
 * filter removes those that are explained on shared pages.
 */
export const PROPERTIES = [...PROPERTY_NUMBERS]
    .map(([name, identifier]) => ({
        name,
        identifier,
        title: PropertyTitle(name),
        users: OBJECT_TYPES.flatMap(type => {
            const record = type.properties.find(property => property.name === name)?.record;
            return record ? { type, record } : [];
        }),
    }))
    .filter(
        ({ identifier }) => !SPECIAL_PROPERTIES[identifier] && !REMOVED_PROPERTIES[identifier] && !isNetworkSecurity(identifier),
    );

export const NETWORK_SECURITY_PROPERTIES = [...PROPERTY_NUMBERS.values()].filter(isNetworkSecurity);

interface ValueTable {
    names: Names;
    isBitString: boolean;
}
/**
 * Should a name stand in both tables, the bit string wins: the sort is stable, and a Map keeps the
 * last value for a key.
 */
export const ENUMERATIONS: ReadonlyMap<string, ValueTable> = new Map<string, ValueTable>(
    [
        ...Object.entries(enumerations).map(([name, names]) => [name, { names, isBitString: false }] as const),
        ...Object.entries(bitStrings).map(([name, names]) => [name, { names, isBitString: true }] as const),
    ].sort(([a], [b]) => a.localeCompare(b, 'en')),
);

/**
 * Cuts from the first bracket on: "Unsigned (1..16)" becomes "Unsigned".
 */
const withoutConstraint = (datatype: string) => datatype.replace(/\s*\(.*$/s, '');
const usedDatatypes = OBJECT_TYPES.flatMap(({ properties }) =>
    properties.map(({ record }) => withoutConstraint(record.ReducedDatatype)),
);

/**
 * The two collection types are named by hand, so they have a page whatever the tables hold. Names
 * with an enumeration page are left out, which gives each datatype a single address.
 */
export const DATATYPES: readonly string[] = [...new Set(['BACnetARRAY', 'BACnetLIST', ...usedDatatypes])]
    .filter(name => !ENUMERATIONS.has(name))
    .sort((a, b) => a.localeCompare(b, 'en'));

/** Datatype to the address of its page. */
export const TYPE_PAGES: Readonly<Record<string, string>> = Object.fromEntries([
    ...[...ENUMERATIONS.keys()].map(name => [name, `enumerations/${name}.md`]),
    ...DATATYPES.map(name => [name, `datatypes/${name}.md`]),
]);

/** With a link for each part that has a page. */
export const datatypeText = (datatype: string): string =>
    SplitDatatype(datatype, TYPE_PAGES)
        .map(({ text, path }) => (path ? `[[${path.slice(0, -3)}|${text}]]` : text))
        .join('');

export const CONFORMANCE = { R: 'Required', W: 'Required, writable', O: 'Optional' };

/** The properties that have a datatype, each with the object types on which it does. */
export function propertiesOf(datatype: string): { name: string; title: string }[] {
    // "BACnetARRAY[N] of X" belongs to BACnetARRAY by the "[" test and "BACnetLIST of X" to
    // BACnetLIST by the "of" test; other datatypes match through the reduced form.
    const isOf = ({ Datatype, ReducedDatatype }: PropertyRecord) =>
        withoutConstraint(ReducedDatatype) === datatype ||
        Datatype.startsWith(`${datatype}[`) ||
        Datatype.startsWith(`${datatype} of`);
    return PROPERTIES.filter(({ users }) => users.some(({ record }) => isOf(record)));
}
