import { describe, expect, it } from 'vitest';
import { Tag } from './BACnetTagEncoder';
import { WildcardDateForStack, WildcardTimeForStack } from '../../Common/DateTimeText';
import { BACNET_DATATYPE as TYPE, EncodePrimitiveValueBinary } from './primitiveValueBinary';

const hex = (octets: Uint8Array) => Buffer.from(octets).toString('hex');

describe('typed values', () => {
    it.each([
        [TYPE.NULL, [undefined, '', ' NULL '], ''],
        [TYPE.BOOLEAN, ['TRUE', 1, true], '01'],
        [TYPE.BOOLEAN, ['false', '0'], '00'],
        [TYPE.UNSIGNED, ['4294967295'], 'ffffffff'],
        [TYPE.ENUMERATED, ['+7', ' 7 ', 7], '07000000'],
        [TYPE.SIGNED, ['-2147483648'], '00000080'],
        [TYPE.REAL, ['1.5', '15e-1', 1.5], '0000c03f'],
        [TYPE.REAL, ['3.4028235e38'], 'ffff7f7f'],
        [TYPE.DOUBLE, ['.5'], '000000000000e03f'],
        [TYPE.OCTET_STRING, ['x16A034B6', '0X16:a0-34 b6'], '16a034b6'],
        [TYPE.CHARACTER_STRING, [' é '], '20c3a920'],
        [TYPE.BIT_STRING, ['101', 'B101'], '05a0'],
        [TYPE.BIT_STRING, ['b'], '00'],
        [TYPE.DATE, ['2026-09-16', '2026-9-16 (3)'], '7e091003'],
        [TYPE.DATE, ['2026-09-20'], '7e091407'],
        [TYPE.DATE, ['*-02-29'], 'ff021dff'],
        [TYPE.DATE, ['2026-13-32'], '7e0d20ff'],
        [TYPE.TIME, ['16:25:50.9', '16:25:50.909'], '1019325a'],
        [TYPE.TIME, ['12:30'], '0c1e0000'],
        [TYPE.TIME, ['*:30'], 'ff1effff'],
        [TYPE.OBJECT_IDENTIFIER, ['8:99', '8, 99'], '080063000000'],
    ])('datatype %i takes %j', (datatype, values, octets) => {
        for (const value of values) {
            const result = EncodePrimitiveValueBinary(datatype, value);
            expect(result.ok && hex(result.value)).toBe(octets);
        }
    });

    it.each([
        [TYPE.NULL, [0, {}], 'takes no data'],
        [TYPE.BOOLEAN, ['yes', undefined], 'true or false'],
        [TYPE.UNSIGNED, ['4294967296', '-1', '1.0', '', '0x7f'], 'from 0 to 4294967295'],
        [TYPE.REAL, ['3.5e38', '1e-46', '0x7f', 'Infinity', '', true], '32-bit float range'],
        [TYPE.OCTET_STRING, ['abc', '0g'], 'whole bytes of hex'],
        [TYPE.CHARACTER_STRING, [5, undefined], 'must be text'],
        [TYPE.BIT_STRING, ['b12'], '0s and 1s'],
        [TYPE.DATE, ['2026-09-16 (1)'], 'which is weekday 3'],
        [TYPE.DATE, ['*-02-30', '2025-02-29'], "doesn't exist"],
        [TYPE.DATE, ['2155-01-01', '1899-01-01', '2026-15-01', '2026-01-00'], 'out of range'],
        [TYPE.DATE, ['2026-09-16 (8)'], '1 (Monday) to 7'],
        [TYPE.TIME, ['24:00', '12:60'], 'out of range'],
        [TYPE.TIME, ['12:00.5'], 'must look like'],
        [TYPE.OBJECT_IDENTIFIER, ['1024:1', '8:4194304', '8'], 'type:instance'],
        [13, ['1'], 'Unsupported datatype 13'],
    ])('datatype %i refuses %j', (datatype, values, words) => {
        for (const value of values) {
            expect(EncodePrimitiveValueBinary(datatype, value)).toEqual({ ok: false, reason: expect.stringContaining(words) });
        }
    });

    it('writes wildcards as the parser of the stack wants them', () => {
        const dates = ['*-12-25', '2026-*-1 (3)', '2026-12-25'];
        expect(dates.map(WildcardDateForStack)).toEqual(['255-12-25 (255)', '2026-255-1 (3)', null]);
        expect(['*:30', '10:30:*.5', '12:30'].map(WildcardTimeForStack)).toEqual(['255:30:255.255', '10:30:255.50', null]);
    });
});

describe('Tag', () => {
    it('tags values in both classes', () => {
        const cases: [Uint8Array, string][] = [
            [Tag.Boolean(true), '11'],
            [Tag.Context.Boolean(2, true), '2901'],
            [Tag.Context.Null(15), 'f80f'],
            [Tag.Signed(-129), '32ff7f'],
            [Tag.CharacterString('abc'), '7400616263'],
            [Tag.Date({ year: 2154 }), 'a4feffffff'],
            [Tag.Time({ hour: 23, minute: 59 }), 'b4173bffff'],
            [Tag.ObjectIdentifier(8, 4194303), 'c4023fffff'],
            [Tag.Constructed(15, Tag.Unsigned(256)), 'fe0f220100ff0f'],
        ];
        for (const [octets, expected] of cases) expect(hex(octets)).toBe(expected);
    });

    it('narrows nothing', () => {
        expect(() => Tag.Real(1e-46)).toThrow('Real must be a finite number within the 32-bit float range, got 1e-46');
        expect(() => Tag.Date({ year: 2155 })).toThrow('Date year must be a whole number from 1900 to 2154, got 2155');
        expect(() => Tag.Context.Unsigned(255, 2 ** 32)).toThrow(/^Unsigned must/);
        expect(() => Tag.Open(255)).toThrow(/^Tag number must/);
    });
});
