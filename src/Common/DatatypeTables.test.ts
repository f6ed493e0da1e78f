/*
 * Checks which standard table is chosen for a property, how bits and entries are named, and what
 * is answered for object types outside the standard.
 */
import { expect, test } from 'vitest';
import { BitName, TableEntries, ValueTableFor } from './DatatypeTables';
import { IsListOrArrayProperty, ObjectTypeDefinesProperty } from './ObjectTypeProperties';

// Type 600 has no record of its own, so 36 and 111 resolve by property alone, while 85 gives null
// because its table differs between object types.
test.each([
    [5, 85, 'Enumerated', 'BACnetBinaryPV'],
    [600, '36', 'Enumerated', 'BACnetEventState'],
    [600, 85, 'Enumerated', null],
    ['0', 36, 'BitString', null],
    [600, 111, 'BitString', 'BACnetStatusFlags'],
] as const)('the table of object type %s, property %s as %s is %s', (type, property, primitive, table) => {
    expect(ValueTableFor(type, property, primitive)).toBe(table);
});

test('names of bits and entries', () => {
    expect([BitName(35, 0), BitName(35, 9), BitName(85, 0)]).toEqual(['to-offnormal', '', '']);
    expect(TableEntries('BACnetLimitEnable', 'BitString').map(({ value }) => value)).toEqual([0, 1]);
    // The tables sit in a Map, so an inherited name such as "constructor" finds nothing.
    expect(TableEntries('constructor')).toEqual([]);
});

test('only the standard can deny a property to an object type', () => {
    const asked = [ObjectTypeDefinesProperty(15, 85), ObjectTypeDefinesProperty(600, 85), ObjectTypeDefinesProperty(15, 9000)];
    expect(asked).toEqual([false, true, true]);
    expect([IsListOrArrayProperty(600, 4194315), IsListOrArrayProperty(8, 76), IsListOrArrayProperty(600, 76)]).toEqual([
        true,
        true,
        false,
    ]);
});
