/*
 * Checks the guards that decide whether loosely typed task fields can be used as numbers, flags or
 * octets. The numeric rules are tried on lists of passing and failing values through
 * `FindInvalidNumericParameter`, where null means that all is well. The octet parsers are checked
 * for their limits and for refusing a text as a whole when one part of it is wrong.
 */
import { describe, expect, it } from 'vitest';
import type { NumericRule } from './taskParameters';
import { FindInvalidNumericParameter, IsFlagSet, ParseHexBuffer, ParseTextBuffer, ToBufferParameter } from './taskParameters';

describe('the guards of task parameters', () => {
    // Each row holds a rule, the values it lets through and those it refuses. With uint8 and -5 to
    // 300, the narrower bound wins at both ends, leaving 0 to 255. An optional field may be empty,
    // but a blank is no empty text and fails.
    it.each<[NumericRule, unknown[], unknown[]]>([
        [
            { max: 100 },
            [' 42 ', '+7', '007', '-0', 100],
            ['0x7f', '1e2', '12.0', '', ' ', 12.5, true, null, undefined, [1], NaN, '-1', 101],
        ],
        [{ cWidth: 'uint8', min: -5, max: 300 }, [0, 255], [-1, 256]],
        [{ cWidth: 'int16' }, [-32768], [32768]],
        [{ min: 1, max: 16, optional: true }, [undefined, null, '', 1], [' ', 0]],
        [{ max: Number.MAX_VALUE, real: true }, ['0.5', 1e300, '1e3'], [-0.1, 'Infinity', '12px', '', false]],
    ])('%j', (rule, passing, failing) => {
        const passes = (value: unknown) => FindInvalidNumericParameter({ value }, [{ field: 'value', ...rule }]) === null;
        // Both lists go through the same filter, so a refused good value and an accepted bad one
        // both break the equality.
        expect([...passing, ...failing].filter(passes)).toEqual(passing);
    });

    it('names the first field that fails', () => {
        const specs = ['a', 'b', 'c'].map(field => ({ field, max: 1 }));
        // "c" is out of range too, but the search ends at "b".
        expect(FindInvalidNumericParameter({ a: 1, b: '2', c: 3 }, specs)).toBe('b=2');
    });

    it('takes a flag given as the text "false" or "0" as clear', () => {
        expect(['false', '0', '', 0, null, 'true', 'yes', 2].filter(IsFlagSet)).toEqual(['true', 'yes', 2]);
    });

    it('reads octets whole or not at all', () => {
        expect(ParseHexBuffer(' 0xc0:a8-01 0A ', 4)).toEqual(Uint8Array.of(0xc0, 0xa8, 1, 10));
        // An odd digit, a fifth octet, a second "0x", lone digits and a number that isn't text:
        // each gives null, never a shortened result.
        for (const text of ['C0A', 'C0A8010A00', '0xC0 0xA8', '1 2 3 4', '12 3-4', 12])
            expect(ParseHexBuffer(text, 4)).toBeNull();
        // "é" takes two octets in UTF-8, so a limit of 1 refuses it although it is one character.
        expect([1, 2].map(limit => ParseTextBuffer('é', limit)?.length)).toEqual([undefined, 2]);
        expect([[0, 255], [256], ['1'], 5].map(value => ToBufferParameter(value)?.length)).toEqual([
            2,
            undefined,
            undefined,
            undefined,
        ]);
    });
});
