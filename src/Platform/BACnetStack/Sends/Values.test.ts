import { describe, expect, it } from 'vitest';
import { EncodeError } from '../Codec/DecodeError';
import { rawValue, writtenValue } from './Values';

const hex = (octets: Uint8Array) => Buffer.from(octets).toString('hex');

describe('the text of a written value', () => {
    it.each<[number, string, string]>([
        [0, '', '00'],
        [0, 'NULL', '00'],
        [1, '1', '11'],
        [1, '0', '10'],
        [2, '70000', '23011170'],
        [3, '-129', '32ff7f'],
        [4, '99.0', '4442c60000'],
        [5, '-1e-7', '5508be7ad7f29abcaf48'],
        [6, 'x16A034b6', '6416a034b6'],
        [6, 'x', '60'],
        [7, ' Süd ', '7507002053c3bc6420'],
        [8, 'b11110000', '8200f0'],
        [8, 'b1', '820780'],
        [9, '3', '9103'],
        [10, '2022-04-05 (2)', 'a47a040502'],
        [10, '2022-4-5 (1)', 'a47a040501'],
        [10, '255-2-29 (255)', 'a4ff021dff'],
        [10, '2154-12-31 (255)', 'a4fe0c1fff'],
        [11, '16:25:50.90', 'b41019325a'],
        [11, '255:30:255.255', 'b4ff1effff'],
        [12, '8,4194303', 'c4023fffff'],
    ])('of datatype %i: "%s"', (datatype, text, octets) => {
        expect(hex(writtenValue(datatype, Buffer.from(text)))).toBe(octets);
    });

    it.each<[number, string]>([
        [0, '0'],
        [1, 'yes'],
        [1, 'true'],
        [2, '-1'],
        [2, ''],
        [2, '99999999999999999999'],
        [3, '2147483648'],
        [4, '0x10'],
        [4, ''],
        [4, '1e39'],
        [5, '1e999'],
        [5, 'Infinity'],
        [6, 'x123'],
        [6, '1234'],
        [8, '1111'],
        [9, '1.0'],
        [10, '2022-04-05'],
        [10, '2023-02-29 (3)'],
        [10, '255-04-31 (255)'],
        [10, '2022-13-01 (255)'],
        [10, '2022-01-32 (255)'],
        [10, '2155-01-01 (255)'],
        [10, '22-01-01 (255)'],
        [10, '2022-01-01 (8)'],
        [11, '24:00:00.00'],
        [11, '16:25:50'],
        [11, '16:25:50.9'],
        [12, '8:1'],
        [12, '1024,1'],
        [12, '8,4194304'],
        [13, '1'],
    ])('is refused for datatype %i: "%s"', (datatype, text) => {
        expect(() => writtenValue(datatype, Buffer.from(text))).toThrow(EncodeError);
    });
});

describe('the raw octets of a value', () => {
    it.each<[number, string, string]>([
        [0, '', '00'],
        [1, '01', '11'],
        [2, '70110100', '23011170'],
        [3, '7fffffff', '32ff7f'],
        [4, '0000c642', '4442c60000'],
        [5, '0000000000c05840', '55084058c00000000000'],
        [6, '0102', '620102'],
        [7, '4f6e', '73004f6e'],
        [8, '0440', '820440'],
        [9, '03000000', '9103'],
        [10, '7a0d20ff', 'a47a0d20ff'],
        [11, '10ffffff', 'b410ffffff'],
        [12, '0800ffff3f00', 'c4023fffff'],
    ])('of datatype %i: %s', (datatype, raw, octets) => {
        expect(hex(rawValue(datatype, Buffer.from(raw, 'hex')))).toBe(octets);
    });

    it.each<[number, string]>([
        [0, '00'],
        [1, ''],
        [1, '02'],
        [2, '01'],
        [4, '0000c64200'],
        [8, ''],
        [8, '0840'],
        [10, '7a0d20'],
        [12, '00040100000000'],
        [12, '000401000000'],
        [13, ''],
    ])('are refused for datatype %i: "%s"', (datatype, raw) => {
        const refusal = { name: expect.stringMatching(/^(En|De)codeError$/) as string };
        expect(() => rawValue(datatype, Buffer.from(raw, 'hex'))).toThrow(expect.objectContaining(refusal));
    });
});
