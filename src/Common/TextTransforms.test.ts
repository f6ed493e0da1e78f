/*
 * Runs `Transform` over a table of texts, each with a list of transformations and the exact
 * result. The lists show that steps are applied in order, each to the output of the one before. A
 * second test covers entries that can't be applied and texts with nothing to transform.
 */
import { describe, expect, it } from 'vitest';
import { Transform } from './TextTransforms';
import type { Transformation } from './TextTransforms';

/**
 * The replacement runs first, so "---" reaches the title case as three blanks, holds no word and
 * ends as the empty text.
 */
const display: Transformation[] = [{ transform: 'replace', toReplace: '-', replaceWith: ' ' }, { transform: 'titleCase' }];
const titleCase: Transformation[] = [{ transform: 'titleCase' }];
const camelCase: Transformation[] = [{ transform: 'camelCase' }];

describe('Transform', () => {
    // Title case goes through camel case, which explains some rows: "a b c" becomes "aBC", where
    // "BC" is a single run of capitals, hence "A BC". Truncating starts at the limit itself: 39
    // characters stay, while 40 become 37 and three dots. "$&" comes out literally, which a plain
    // string `replace` would expand to the matched text.
    it.each<[string, Transformation[], string]>([
        ['kilowatt-hours', display, 'Kilowatt Hours'],
        ['value-out-of-range', display, 'Value Out Of Range'],
        ['---', display, ''],
        ['PRESENT_VALUE', camelCase, 'presentValue'],
        ['present-value', camelCase, 'presentValue'],
        ['level2alarm', camelCase, 'level2Alarm'],
        ['HVACUnit', titleCase, 'Hvac Unit'],
        ['fd-bbmd-address', display, 'FD BBMD Address'],
        ['bacnet-ipv6-mode', titleCase, 'BACnet IPv6 Mode'],
        ['mstp-4', titleCase, 'MS/TP 4'],
        ['a b c', titleCase, 'A BC'],
        ['the 2nd floor’s 4th 2Stage', titleCase, 'The 2nd Floors 4th 2 Stage'],
        ['Straße Ærø Łódź', titleCase, 'Strasse Aero Lodz'],
        ['x'.repeat(39), [{ transform: 'truncate' }], 'x'.repeat(39)],
        ['x'.repeat(40), [{ transform: 'truncate' }], `${'x'.repeat(37)}...`],
        ['123456789012', [{ transform: 'truncate', replacement: '…', maxLength: 10 }], '123456789…'],
        ['a.b.c', [{ transform: 'replace', toReplace: '.', replaceWith: '$&' }], 'a$&b$&c'],
    ])('%s, %j', (text, transformations, result) => expect(Transform(text, transformations)).toBe(result));

    it('skips what it does not know and leaves the text where there is nothing to do', () => {
        // The cast lets in entries that the type forbids. Only the last one has an effect, so the
        // result also proves that the run goes on after null and unknown names.
        const unknown = [null, {}, { transform: 'toString' }, { transform: 'camelCase' }] as Transformation[];
        expect(Transform('present-value', unknown)).toBe('presentValue');
        expect([Transform('a-b'), Transform('a-b', []), Transform('', display), Transform(null, display)]).toEqual([
            'a-b',
            'a-b',
            '',
            '',
        ]);
    });
});
