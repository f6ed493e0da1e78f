/*
 * Looks up object types by name and checks the family of their number; a type that is listed in no
 * family must come out as "unknown".
 */
import { expect, it } from 'vitest';
import { enumerationValue } from '../../../Enumerations/Lookup';
import { GetObjectFamily } from './ObjectTypeFamilies';

it.each([
    ['date-pattern-value', 'value'],
    ['datetime-pattern-value', 'value'],
    ['time-pattern-value', 'value'],
    ['timer', 'infrastructure'],
    ['access-door', 'unknown'],
])('a %s belongs to the family "%s"', (type, family) => {
    expect(GetObjectFamily(enumerationValue('BACnetObjectType', type))).toBe(family);
});
