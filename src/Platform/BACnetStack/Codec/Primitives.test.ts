/*
 * Checks the primitive datatypes against fixed octets. The table of cases drives one test that
 * takes every row through encoding, decoding and the decoded tree; the other tests cover large
 * tags and numbers, character sets, and what must be refused on either side. Values go through the
 * functions for application-tagged values, or through a single type when a context tag or the tree
 * is what matters. Octets are written as hex text throughout, so a failing row can be read
 * directly.
 */
import { describe, expect, it } from 'vitest';
import { findPropertyType } from '../Types/PropertyTypes';
import { decodeApplicationValue, encodeApplicationValue, type ApplicationValue } from './ApplicationValue';
import { utf8 } from './CharacterSets';
import { DecodeError, EncodeError } from './DecodeError';
import * as primitives from './Primitives';
import { tagged } from './Tagged';
import { TreeReader } from './TreeReader';
import { decode, encode, show, type Type } from './Type';

const hex = (octets: Uint8Array) => Buffer.from(octets).toString('hex');
const octets = (text: string) => Uint8Array.from(Buffer.from(text, 'hex'));
/**
 * Shows the whole of the octets through one type and returns the node it filled, so that a test
 * can compare all attributes at once.
 */
const leaf = (type: Type<unknown>, text: string) => {
    const bytes = octets(text);
    const node = {};
    show(type, new TreeReader(bytes, 0, bytes.length, findPropertyType), node);
    return node;
};
/**
 * The numeric leaves have the same text as wording and as value.
 */
const number = (datatype: string, text: string) => ({ _datatype: datatype, _text: text, _value: text });

/** Octets, value, leaf of the decoded tree; the octets are mostly the examples of clause 20.2. */
const cases: [string, ApplicationValue, object][] = [
    ['00', { datatype: 0, value: null }, { _datatype: '0' }],
    ['11', { datatype: 1, value: true }, { _datatype: '1', _text: 'true', _value: true }],
    ['2148', { datatype: 2, value: 72 }, number('2', '72')],
    ['2506ffffffffffff', { datatype: 2, value: 2 ** 48 - 1 }, number('2', '281474976710655')],
    ['3148', { datatype: 3, value: 72 }, number('3', '72')],
    ['32ff7f', { datatype: 3, value: -129 }, number('3', '-129')],
    ['4442900000', { datatype: 4, value: 72 }, number('4', '72.0')],
    ['443dcccccd', { datatype: 4, value: Math.fround(0.1) }, number('4', '0.1')],
    ['4450061c46', { datatype: 4, value: Math.fround(9e9) }, number('4', '9000000000.0')],
    ['44ff800000', { datatype: 4, value: -Infinity }, number('4', '-Infinity')],
    ['447f7fffff', { datatype: 4, value: 3.4028234663852886e38 }, number('4', '3.4028235e+38')],
    ['55084052000000000000', { datatype: 5, value: 72 }, number('5', '72.0')],
    ['631234ff', { datatype: 6, value: octets('1234ff') }, { _datatype: '6', _text: '0x1234FF', _length: '3' }],
    ['60', { datatype: 6, value: octets('') }, { _datatype: '6', _length: '0' }],
    [
        '751900546869732069732061204241436e657420737472696e6721',
        { datatype: 7, value: utf8('This is a BACnet string!') },
        { _datatype: '7', _text: 'This is a BACnet string!', _length: '24', _encoding: '0' },
    ],
    ['7100', { datatype: 7, value: utf8('') }, { _datatype: '7', _length: '0', _encoding: '0' }],
    [
        '8203a8',
        { datatype: 8, value: [true, false, true, false, true] },
        { _datatype: '8', _text: 'b10101', _length: '5', _unusedBits: '3' },
    ],
    ['9102', { datatype: 9, value: 2 }, { _datatype: '9', _text: 'Unknown Enumeration Value (2)', _value: '2' }],
    [
        'a47e091104',
        { datatype: 10, value: { year: 126, month: 9, day: 17, weekday: 4 } },
        {
            _datatype: '10',
            _text: 'September, 17, 2026, Thursday',
            _year: '126',
            _yearFull: '2026',
            _month: '9',
            _day: '17',
            _weekday: '4',
        },
    ],
    [
        'a4ff0e22ff',
        { datatype: 10, value: { year: 255, month: 14, day: 34, weekday: 255 } },
        { _datatype: '10', _text: 'Even months, Even days, Any, Any', _year: '255', _month: '14', _day: '34', _weekday: '255' },
    ],
    [
        'b4071effff',
        { datatype: 11, value: { hour: 7, minute: 30, second: 255, hundredths: 255 } },
        { _datatype: '11', _text: '07:30:**.**', _hour: '7', _minute: '30', _second: '255', _hundredthSeconds: '255' },
    ],
    [
        'c400c0000f',
        { datatype: 12, value: { type: 3, instance: 15 } },
        { _datatype: '12', _text: 'binaryInput, 15', _objectType: '3', _objectInstance: '15' },
    ],
    [
        'c4ffffffff',
        { datatype: 12, value: { type: 1023, instance: 4194303 } },
        { _datatype: '12', _text: '1023, 4194303', _objectType: '1023', _objectInstance: '4194303' },
    ],
];

describe('primitive datatypes', () => {
    it.each(cases)('%s', (text, value, shown) => {
        // The row has to hold in both directions: the value gives exactly these octets, and these
        // octets give the value back.
        expect(hex(encodeApplicationValue(value))).toBe(text);
        expect(decodeApplicationValue(octets(text))).toEqual(value);
        // Finds the type by its datatype number. `enumeration` is a function and the highest
        // numbers are no objects, so the `typeof` check passes over them. For 7 both
        // `characterString` and `password` match; the first one is found, and the rows need that,
        // since `password` would show only its mask.
        const type = Object.values(primitives).find(each => typeof each === 'object' && each.datatype === value.datatype)!;
        expect(leaf(type as Type<unknown>, text)).toEqual(shown);
    });

    it('carries tag numbers above 14 and long contents', () => {
        const text = utf8('x'.repeat(70_000));
        const whole = encode(tagged(200, primitives.characterString), text);
        // `fd` says that the tag number and the length both follow, `c8` is tag 200, `ff`
        // announces a length of 4 octets, and `00011171` is 70001: the 70000 letters and the octet
        // `00` for the character set in front of them.
        expect(hex(whole.subarray(0, 8))).toBe('fdc8ff0001117100');
        expect(decode(tagged(200, primitives.characterString), whole)).toEqual(text);
        // Tag 15 is the first that needs an octet of its own. Under a context tag a Boolean has a
        // content octet, here `01`, where the application tag would hold the value in its length.
        expect(hex(encode(tagged(15, primitives.boolean), true))).toBe('f90f01');
    });

    // The extremes of 8 octets lie far beyond 2^53. The tree must still have every digit, although
    // `get` refuses such numbers.
    it('reads numbers that a program can not hold exactly', () => {
        expect(leaf(primitives.unsigned, '2508ffffffffffffffff')).toEqual(number('2', '18446744073709551615'));
        expect(leaf(primitives.signed, '35088000000000000000')).toEqual(number('3', '-9223372036854775808'));
    });

    // The first octet of each content names the character set. With set 1, two more octets hold
    // the code page, as `0352` for 850 and `04e3` for 1251. For an unknown page ASCII survives and
    // the rest becomes U+FFFD. In the last row `b0` is no valid UTF-8, so the text is read as ISO
    // 8859-1 instead.
    it.each([
        ['01035241825f', 'Aé_', 'code page 850'],
        ['0104e3f9', 'щ', 'code page 1251'],
        ['01000141e9', 'A\ufffd', 'an unknown code page'],
        ['023021', '亜', 'JIS C 6226'],
        ['030001f600', '😀', 'UCS-4'],
        ['0400e90041', 'éA', 'UCS-2'],
        ['05e9', 'é', 'ISO 8859-1'],
        ['0054b043', 'T°C', 'ISO 8859-1 that calls itself UTF-8'],
    ])('reads the text %s as %s: %s', (content, text) => {
        // The `5` in `75` says that the length follows in an octet: `05e9` becomes `750205e9`.
        const size = (content.length / 2).toString(16).padStart(2, '0');
        expect(leaf(primitives.characterString, `75${size}${content}`)).toMatchObject({ _text: text });
    });

    it('refuses what does not fit, in place of narrowing it', () => {
        // Pairs of datatype and value. Several lie just past a limit: 2^31 for the signed number,
        // 1024 and 4194304 for the object identifier, 256 for an octet of a date. 1e39 is finite
        // but overflows single precision, and 13 is no datatype that has a value here.
        const refused: [number, unknown][] = [
            [2, -1],
            [2, 1.5],
            [3, 2 ** 31],
            [4, 1e39],
            [4, '21.5'],
            [9, NaN],
            [12, { type: 1024, instance: 0 }],
            [12, { type: 0, instance: 4194304 }],
            [10, { year: 256, month: 1, day: 1, weekday: 1 }],
            [13, 0],
        ];
        for (const [datatype, value] of refused) {
            // The message names the pair, since one loop covers them all.
            expect(() => encodeApplicationValue({ datatype, value } as ApplicationValue), `${datatype} ${String(value)}`).toThrow(
                EncodeError,
            );
        }
    });

    it('refuses octets of another form', () => {
        // Among these, `20`, `70` and `80` have no content where at least one octet is needed,
        // `8209ff` claims 9 unused bits, `a3010101` is a date of 3 octets, `2148ff` has an octet
        // left over, `0c00` has a context tag, and `25ff80000000` and `61` announce more content
        // than there is.
        for (const text of [
            '',
            '12',
            '20',
            '430000',
            '70',
            '80',
            '8209ff',
            'a3010101',
            '2148ff',
            '0c00',
            'fffe',
            '25ff80000000',
            '61',
        ]) {
            expect(() => decodeApplicationValue(octets(text)), text).toThrow(DecodeError);
        }
    });
});
