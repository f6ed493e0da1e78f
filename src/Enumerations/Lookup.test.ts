import { describe, expect, it } from 'vitest';
import { enumerationName, objectProperties } from './Lookup';

describe('the tables of the standard', () => {
    it('give a datatype and a number to everything that an object type lists', () => {
        for (let type = 0; type <= 64; type++) {
            if (type === 38) continue;
            const properties = objectProperties(type);
            expect(properties?.has(-1), enumerationName('BACnetObjectType', type)).toBe(false);
            expect(properties?.get(75)?.PrimitiveDatatype).toBe('BACnetObjectIdentifier');
        }
        expect(objectProperties(-1)).toBeUndefined();
        expect(objectProperties(38)).toBeUndefined();
    });
});
