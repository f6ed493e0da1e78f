import { describe, expect, it } from 'vitest';
import {
    encodeCovPropertyMultipleReferences,
    encodeCreateObjectInitialValues,
    encodeReadPropertyArrays,
    encodeWriteGroupChangeList,
    encodeWritePropertyArrays,
    type PackedList,
} from './Packers';

const element = { objectType: 2, objectInstance: 1, propertyIdentifier: 87, propertyArrayIndex: 16 };
const reference = {
    monitoredObjectType: 2,
    monitoredObjectInstance: 1,
    propertyIdentifier: 85,
    usePropertyArrayIndex: false,
    propertyArrayIndex: 0,
    useCovIncrement: true,
    covIncrement: 0.5,
    timestamped: true,
};

describe('the packers', () => {
    it.each<[string, number, () => PackedList, string]>([
        [
            'elements to read',
            2,
            () => encodeReadPropertyArrays([element, { ...element, propertyArrayIndex: -1 }]),
            '0200 01000000 57000000 10000000 01 0200 01000000 57000000 00000000 00',
        ],
        [
            'elements to write',
            2,
            () =>
                encodeWritePropertyArrays([
                    { ...element, priority: 8, datatype: 7, value: 'Süd' },
                    { ...element, priority: 0, datatype: 4, value: 7.5 },
                ]),
            '0200 01000000 57000000 10000000 01 08 07 0400 53c3bc64 0200 01000000 57000000 10000000 01 00 04 0300 372e35',
        ],
        [
            'initial values',
            1,
            () =>
                encodeCreateObjectInitialValues([
                    { propertyIdentifier: 85, propertyArrayIndex: -1, priority: 0, datatype: 1, value: Buffer.of(1) },
                ]),
            '55000000 00000000 00 00 01 0100 01',
        ],
        [
            'changes of a group',
            1,
            () => encodeWriteGroupChangeList([{ channel: 268, overridingPriority: 10, valueDatatype: 0, value: Buffer.of() }]),
            '0c01 0a 00 0000',
        ],
        [
            'references to subscribe to',
            1,
            () => encodeCovPropertyMultipleReferences([reference]),
            '0200 01000000 55000000 00 00000000 01 0000003f 01',
        ],
    ])('lay out %s as the sends take them', (_what, elements, pack, octets) => {
        expect(pack()).toEqual({ buffer: Buffer.from(octets.replaceAll(' ', ''), 'hex'), count: elements });
    });

    it('throw when a value does not fit its field', () => {
        const write = { ...element, priority: 8, datatype: 4, value: '1' };
        for (const pack of [
            () => encodeReadPropertyArrays([{ ...element, objectType: 65536 }]),
            () => encodeReadPropertyArrays([{ ...element, propertyIdentifier: 1.5 }]),
            () => encodeReadPropertyArrays([{ ...element, propertyArrayIndex: NaN }]),
            () => encodeWritePropertyArrays([{ ...write, priority: 256 }]),
            () => encodeWritePropertyArrays([{ ...write, datatype: 13 }]),
            () => encodeWritePropertyArrays([{ ...write, value: 'x'.repeat(65536) }]),
            () => encodeCovPropertyMultipleReferences([{ ...reference, covIncrement: 1e39 }]),
        ]) {
            expect(pack).toThrow();
        }
    });
});
