/*
 * Pins how single cells are defused and quoted, and how rows become a file.
 */
import { expect, it } from 'vitest';
import { CsvCell, CsvText } from './Csv';

// "-3.5" stays as it is because the whole text is a number; "-3+cmd|A1" only begins like one.
it.each([
    ['-3.5', '-3.5'],
    [-1e-7, '-1e-7'],
    ['-3+cmd|A1', "'-3+cmd|A1"],
    ['-3\n=A1', `"'-3\n'=A1"`],
    ['x;=1+1', "x;'=1+1"],
    ['x,=1+1;-5;+2,-b', `"x,'=1+1;-5;+2,'-b"`],
    ['x;"=1+1"', `"x;""'=1+1"""`],
    ['=SUM(A1,A2)', `"'=SUM(A1,A2)"`],
    ['@room', "'@room"],
    ['\t=1', "'\t'=1"],
    ['x\t=1+1\t-5', "x\t'=1+1\t-5"],
    ['the "old" boiler', '"the ""old"" boiler"'],
    [null, ''],
    [0, '0'],
])('writes the cell %j as %j', (value, cell) => expect(CsvCell(value)).toBe(cell));

it('ends every line of a file', () => expect(CsvText([['a', undefined, 1], ['b']])).toBe('a,,1\r\nb\r\n'));
