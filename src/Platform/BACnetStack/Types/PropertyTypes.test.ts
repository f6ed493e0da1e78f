/*
 * Checks that datatypeOf finds a type for each property known for object types 0 to 127.
 */
import { expect, it } from 'vitest';
import { enumerationName, enumerationValue, objectProperties } from '../../../Enumerations/Lookup';
import { datatypeOf } from './PropertyTypes';

it('there is a type for every property of the standard object types', () => {
    const missing = new Set<string>();
    for (let objectType = 0; objectType <= 127; objectType++) {
        for (const [property, record] of objectProperties(objectType) ?? []) {
            if (datatypeOf(record)) continue;
            missing.add(`${record.Datatype} of ${enumerationName('BACnetPropertyIdentifier', property)}`);
        }
    }
    // Comparing lists, not sizes, puts the missing datatypes into the failure message.
    expect([...missing]).toEqual([]);
    // Without properties the loop would pass with nothing checked, so one known object type must
    // have some.
    expect(objectProperties(enumerationValue('BACnetObjectType', 'device')!)!.size).toBeGreaterThan(0);
});
