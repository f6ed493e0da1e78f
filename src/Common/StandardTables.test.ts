/*
 * Checks the lookups over the standard's tables and the ordering of nodes by weight. The tables
 * are built from the default enumerations, and names and numbers are then looked up in both
 * directions. The property tests reduce each result to its keys, so a filter is judged by which
 * properties it lets through. No test changes anything that another one uses.
 */
import { expect, it } from 'vitest';
import { defaultBACnetEnumerations } from '../Enumerations/NameTables';
import { CreateEnumerations } from './BACnetEnumerations';
import { GetPropertyIdentifierByObjectType } from './ObjectsProperties';
import { OrderPropertiesViaWeight } from './PropertyOrdering';

it('enumeration lookups answer false to everything that is not there', () => {
    const tables = CreateEnumerations(() => defaultBACnetEnumerations);
    expect(tables.GetValueByName('analog-input', 'BACnetObjectType')).toBe(0);
    // Each row spoils one part of the lookup that has just succeeded: letter case, name, table or
    // language. "constructor" is a key that plain objects inherit, so a bare index into the tables
    // would find something.
    for (const [name, type, language] of [
        ['Analog-Input', 'BACnetObjectType'],
        ['', 'BACnetObjectType'],
        ['analog-input', 'NoSuchTable'],
        ['analog-input', 'constructor'],
        ['analog-input', 'BACnetObjectType', 'fr'],
    ] as const) {
        // `toBe(false)` is strict because 0 is a real answer, that of "analog-input"; a check for
        // any falsy value would confuse the two.
        expect(tables.GetValueByName(name, type, language), `${name} ${type}`).toBe(false);
    }
    expect([9999, 'toString', ''].map(value => tables.GetNameByValue(value, 'BACnetObjectType'))).toEqual([false, false, false]);
    expect(tables.GetAllEnumerationKeysByLanguage('fr')).toEqual([]);
});

it('a filter selects the properties that meet one of its criteria', () => {
    // A falsy result becomes the key "none", which tells an unknown object type apart from a known
    // one where nothing matches: that gives an empty list.
    const names = (...filter: Parameters<typeof GetPropertyIdentifierByObjectType>) =>
        Object.keys(GetPropertyIdentifierByObjectType(...filter) || { none: 0 });
    expect(names('calendar', { IsList: true })).toEqual(['date-list']);
    expect(names('calendar', { IsList: false })).toEqual([]);
    expect(names('calendar', {})).toEqual([]);
    // Criteria are joined by "or": "date-list" and "tags" need to meet only one of the two.
    // Sorting keeps the order of the table out of the comparison.
    expect(names('calendar', { Conformance: 'R', IsArray: true }).toSorted()).toEqual([
        'date-list',
        'object-identifier',
        'object-name',
        'object-type',
        'present-value',
        'property-list',
        'tags',
    ]);
    expect(names('analog-output', { Conformance: 'W' })).toEqual(['present-value']);
    expect([names(''), names('network-security'), names('toString')]).toEqual([['none'], ['none'], ['none']]);
});

it('nodes stand in the order of their weight, those without one last', () => {
    const nodes = [
        { n: 1 },
        { n: 2, _meta: { weight: 0 } },
        { n: 3, _meta: { weight: 20 } },
        { n: 4, _meta: { weight: 5 } },
        { n: 5 },
    ];
    // Nodes 4 and 6 share weight 5 and keep the order they came in. Weight 0 counts as none, so
    // node 2 stays between 1 and 5 instead of going first.
    expect(OrderPropertiesViaWeight([...nodes, { n: 6, _meta: { weight: 5 } }]).map(node => node.n)).toEqual([4, 6, 3, 1, 2, 5]);
});
