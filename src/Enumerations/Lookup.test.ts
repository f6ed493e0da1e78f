/*
 * Checks that the hand-kept tables of names, numbers, conformances and datatypes agree with one
 * another, and that the lookups built on them give the expected answers. The first test walks the
 * raw tables, because a name that is misspelt or listed twice there is easier to trace than a
 * wrong lookup result. The later ones go through the lookup functions with sample numbers, among
 * them some that have no name or no agreed datatype. The last compares the numeric constants with
 * the name tables, so that a number written in two places can't drift apart.
 */
import { describe, expect, it } from 'vitest';
import { OBJECT_TYPE, PROPERTY } from './Identifiers';
import { enumerationName, enumerationValue, objectProperties, propertyRecord } from './Lookup';
import { defaultBACnetBitStrings, defaultBACnetEnumerations } from './NameTables';
import { EVERY_OBJECT, OBJECT_TYPE_PROPERTIES } from './ObjectTypeProperties';
import { PROPERTY_DATATYPES } from './PropertyDatatypes';

/**
 * Joining turns undefined into an empty text, so an object type may leave out a conformance list.
 * The filter drops the empty words that line breaks and indents at the ends of a text leave
 * behind.
 */
const words = (...texts: (string | undefined)[]) => texts.join(' ').split(/\s+/).filter(Boolean);
/**
 * Keeps each occurrence after the first: "a b a" gives ["a"]. Comparing the result with an empty
 * array therefore proves that names are unique, and a failure prints the culprits.
 */
const twice = (names: string[]) => names.filter((name, index) => names.indexOf(name) !== index);

it('knows every property that the object types list, each with one conformance and one datatype', () => {
    // All the name lists of PROPERTY_DATATYPES in one array, so a property entered under two
    // datatypes shows up as a duplicate.
    const usual = words(...Object.values(PROPERTY_DATATYPES));
    expect(twice(usual)).toEqual([]);
    // Compared with undefined rather than tested for truth, since 0 is a valid number.
    expect(usual.filter(name => enumerationValue('BACnetPropertyIdentifier', name) === undefined)).toEqual([]);
    // A type without datatypes of its own gets an empty object, which makes the checks on them
    // pass trivially.
    for (const [type, { R, W, O, datatypes = {} }] of Object.entries(OBJECT_TYPE_PROPERTIES)) {
        // The properties that every object has are joined in before the search for duplicates. A
        // type that repeats one of them fails, as does a type that puts one property under two
        // conformances.
        const listed = words(EVERY_OBJECT.R, R, W, O);
        const own = words(...Object.values(datatypes));
        // The type is passed as the message too, so a failure inside the loop tells which object
        // type it concerns.
        expect(enumerationValue('BACnetObjectType', type), type).toBeDefined();
        expect(twice(listed), type).toEqual([]);
        expect(twice(own), type).toEqual([]);
        // A datatype given for one object type must belong to a property which that type lists;
        // otherwise a misspelt name there would go unnoticed.
        expect(
            own.filter(name => !listed.includes(name)),
            type,
        ).toEqual([]);
    }
});

describe('a property', () => {
    // Columns: object type, property, then the expected Datatype, Conformance, ReducedDatatype and
    // PrimitiveDatatype. The reduced form drops the array or list wrapper but keeps a range:
    // "BACnetARRAY[N] of BACnetPropertyIdentifier" becomes BACnetPropertyIdentifier, while
    // "Unsigned(1..16)" stays as it is. The primitive form goes down to the basic datatype, here
    // Enumerated and Unsigned, and is "N/A" for datatypes such as BACnetPriorityArray that don't
    // come down to a single one.
    it.each([
        [0, 85, 'REAL', 'R', 'REAL', 'REAL'],
        [4, 85, 'BACnetBinaryPV', 'W', 'BACnetBinaryPV', 'Enumerated'],
        [2, 87, 'BACnetPriorityArray', 'O', 'BACnetPriorityArray', 'N/A'],
        [8, 97, 'BACnetServicesSupported', 'R', 'BACnetServicesSupported', 'BitString'],
        [8, 371, 'BACnetARRAY[N] of BACnetPropertyIdentifier', 'R', 'BACnetPropertyIdentifier', 'Enumerated'],
        [8, 120, 'Unsigned16', 'R', 'Unsigned16', 'Unsigned'],
        [17, 88, 'Unsigned(1..16)', 'R', 'Unsigned(1..16)', 'Unsigned'],
        [22, 158, 'BOOLEAN', 'O', 'BOOLEAN', 'BOOLEAN'],
        [33, 307, 'BACnetAccessThreatLevel', 'O', 'BACnetAccessThreatLevel', 'Unsigned'],
        [46, 25, 'Double', 'O', 'Double', 'Double'],
        [56, 4194321, 'BACnetLIST of BACnetSCHubFunctionConnection', 'O', 'BACnetSCHubFunctionConnection', 'N/A'],
    ])('of type %i, number %i, is a %s', (type, property, Datatype, Conformance, ReducedDatatype, PrimitiveDatatype) => {
        // The two flags are worked out from the start of the Datatype text, so BACnetPriorityArray
        // counts as neither list nor array despite its name.
        expect(propertyRecord(type, property)).toEqual({
            Datatype,
            Conformance,
            IsList: Datatype.startsWith('BACnetLIST'),
            IsArray: Datatype.startsWith('BACnetARRAY'),
            ReducedDatatype,
            PrimitiveDatatype,
        });
    });

    it('has the datatype on which all types agree where the standard does not have it', () => {
        // Type 600 lies beyond the named object types, so the answer can come only from what the
        // known types say about property 36.
        expect(propertyRecord(600, 36)?.ReducedDatatype).toBe('BACnetEventState');
        // Type 6, calendar, is a known type, yet it falls back in the same way for a property that
        // it doesn't list.
        expect(propertyRecord(6, 130)?.ReducedDatatype).toBe('BACnetTimeStamp');
        // No fallback for property 85: the rows above show it as REAL for type 0 and
        // BACnetBinaryPV for type 4, so the types don't agree. A known type, 15, gets no guess
        // either.
        expect(propertyRecord(600, 85)).toBeUndefined();
        expect(propertyRecord(15, 85)).toBeUndefined();
        // 38 is a gap in the object type numbers, between credential-data-input at 37 and
        // bitstring-value at 39.
        expect(objectProperties(38)).toBeUndefined();
    });
});

it('names values and bits', () => {
    // Tests counting on from a marker: the text has "92:" before degrees-celsius-per-minute, and
    // no-units is the third name after that one, hence 95.
    expect(enumerationName('BACnetEngineeringUnits', 95)).toBe('no-units');
    expect(enumerationName('BACnetPropertyIdentifier', 4194318)).toBe('sc-hub-connector-state');
    // A number in a gap gives undefined, not the name of a neighbour.
    expect(enumerationName('BACnetObjectType', 38)).toBeUndefined();
    const [enumerations, bitStrings] = [defaultBACnetEnumerations.en!, defaultBACnetBitStrings.en!];
    // Index 7 is the bit, which stands for priority 8.
    expect(bitStrings.BACnetPriorityFilter?.[7]).toBe('manual-operator');
    // Only these two are asked for under both kinds of table.
    const inBoth = Object.keys(bitStrings).filter(table => table in enumerations);
    // Sorted so that the order in which the tables were built doesn't matter. A further table that
    // turns up under both kinds fails here until it is added on purpose.
    expect(inBoth.toSorted()).toEqual(['BACnetPriorityFilter', 'BACnetServicesSupported']);
    // The copies must match name for name, or the same number would read differently depending on
    // which kind of table was asked.
    for (const table of inBoth) expect(enumerations[table]).toEqual(bitStrings[table]);
});

// Runs one way only: each constant must have its name in the table, but a name in the table needs
// no constant.
it.each([
    ['BACnetObjectType', OBJECT_TYPE],
    ['BACnetPropertyIdentifier', PROPERTY],
])('gives each constant the number that its name has in %s', (table, constants) => {
    // The constant's name is turned into the spelling of the table, so ANALOG_INPUT would be
    // looked up as analog-input and have to be 0. A constant whose name isn't in the table yields
    // undefined and fails, with its own name as the message.
    for (const [name, value] of Object.entries(constants))
        expect(enumerationValue(table, name.toLowerCase().replaceAll('_', '-')), name).toBe(value);
});
