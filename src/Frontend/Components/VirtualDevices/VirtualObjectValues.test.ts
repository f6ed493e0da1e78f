/*
 * Checks the functions that turn stored values into form values and back, and those that tell what
 * is wrong with a form value. Nothing is mounted: values go in, and texts or new values come out.
 * In the first table the expected form of a row is also the input for the way back, so a row
 * proves both directions, and what is sent may differ from what was stored.
 */
import { describe, expect, it } from 'vitest';
import type { EditorKind } from '../../../Common/Records/ObjectTypes';
import {
    CheckEditable,
    CheckObjectValues,
    FromEditable,
    ResizeStateText,
    SELF,
    ToEditable,
    WithWeekday,
} from './VirtualObjectValues';

/**
 * One property that isn't a list; `more` adds or overrides fields.
 */
const spec = (kind: EditorKind, more: object = {}) => ({ name: 'x', kind, array: false, ...more });
const priorities = spec('priority-array', { elementKind: 'real' });
/**
 * The instance is text, as a form holds it, and still has to match a stored 4.
 */
const self = { objectTypeValue: 12, objectInstance: '4' };

// A row holds kind, stored value, form and what is sent. Missing time fields are filled with 0,
// octets are sent as their text, and a `deviceInstance` is dropped. Object 12:5 keeps its key,
// while 12:4 is the object being edited and becomes `SELF`.
it.each([
    ['octets', [10, 27], '0A1B', '0A1B'],
    ['bitstring', [true, 0], '10', '10'],
    ['boolean', 1, true, true],
    [
        'time',
        { hour: 7 },
        { hour: 7, minute: 0, second: 0, hundredthSecond: 0 },
        { hour: 7, minute: 0, second: 0, hundredthSecond: 0 },
    ],
    ['scale', { integer: 3 }, { choice: 'integer', value: '3' }, { integer: 3 }],
    ['setpoint-reference', null, { use: false, object: SELF, propertyIdentifier: '85', arrayIndex: '' }, null],
    [
        'device-object-reference',
        { objectType: 12, objectInstance: 5, deviceInstance: 9 },
        { object: '12:5' },
        { objectType: 12, objectInstance: 5 },
    ],
    ['device-object-reference', { objectType: 12, objectInstance: 4 }, { object: SELF }, { objectType: 12, objectInstance: 4 }],
] as const)('turns a stored %s into its form and back', (kind, stored, form, sent) => {
    expect(ToEditable(spec(kind), stored, self)).toEqual(form);
    expect(FromEditable(spec(kind), form, self)).toEqual(sent);
});

// Only an explicit `isNULL: false` fills a slot, so the third entry counts as empty although it
// has a value. The result is null, "5" and fourteen more nulls.
it('gives a Priority_Array sixteen slots, whatever is stored', () => {
    const form = ToEditable(priorities, [{ isNULL: true, value: 7 }, { isNULL: false, value: 5 }, { value: 1 }]);
    expect(form).toHaveLength(16);
    expect(FromEditable(priorities, form)).toEqual([null, '5', ...Array<null>(14).fill(null)]);
    // Index 8 is the ninth slot: the message counts from 1.
    expect(CheckEditable(priorities, (form as object[]).with(8, { empty: false, value: 'warm' }))).toBe(
        'Priority 9: Enter a number.',
    );
});

describe('what is wrong with a value is told in one sentence', () => {
    // A Thursday, so the date is right until a row changes one of its fields.
    const date = { year: 2026, month: 1, day: 1, weekday: 4 };
    // The first problem found is the one that is told: the datetime row has an empty time as well,
    // but its weekday comes first. 29 February passes with any year, since some years have one,
    // while no year has a 31 April.
    it.each<[EditorKind, unknown, string]>([
        ['real', ' 1.5e3 ', ''],
        ['real', '', 'Enter a value.'],
        ['unsigned', '-1', 'Enter a whole number from 0 to 4294967295.'],
        ['unsigned', '10.000', 'Enter a whole number from 0 to 4294967295.'],
        ['octets', '0x0a:1b-2C', ''],
        ['octets', '0A1', 'Hexadecimal, two digits per octet (for example 0A1B2C).'],
        ['date', { ...date, month: 13, day: 34, weekday: 255 }, ''],
        ['date', { ...date, month: 15 }, 'The month must be from 1 to 12, or 255 for any.'],
        ['date', { ...date, year: '' }, 'The year must be from 1900 to 2154, or 255 for any.'],
        ['date', { ...date, month: '2', day: '30' }, 'There is no 30 February 2026.'],
        ['date', { year: 255, month: 2, day: 29, weekday: 1 }, ''],
        ['date', { year: 255, month: 4, day: 31, weekday: 255 }, 'There is no 31 April.'],
        ['datetime', { date: { ...date, weekday: 5 }, time: {} }, '1 January 2026 is a Thursday.'],
        [
            'time',
            { hour: '', minute: 0, second: 0, hundredthSecond: 100 },
            'The hundredths must be from 0 to 99, or 255 for any.',
        ],
        ['setpoint-reference', { use: false }, ''],
        [
            'object-property-reference',
            { use: true, object: '2:1', propertyIdentifier: '' },
            "Enter the property's number (85 is Present_Value).",
        ],
    ])('%s %j', (kind, value, problem) => expect(CheckEditable(spec(kind), value)).toBe(problem));

    it('between properties', () => {
        // The minimum 2 lies above the maximum 1. They are texts here and have to be compared as
        // numbers.
        expect(CheckObjectValues('analog-value', { 'min-pres-value': '2', 'max-pres-value': '1' })).not.toBe('');
        expect(CheckObjectValues('multi-state-value', { 'number-of-states': '2', 'state-text': ['a', 'b', 'c'] })).toContain(
            '(2)',
        );
        expect(CheckObjectValues('multi-state-value', { 'number-of-states': '2', 'relinquish-default': '3' })).toContain('to 2.');
    });
});

// 2 January 2026 is a Friday, so 4 becomes 5, and the typed day stays text. A pattern has to come
// back as the very same object, not as an equal copy.
it('keeps the weekday of a whole date right, and leaves patterns alone', () => {
    const date = { year: 2026, month: 1, day: '2', weekday: 4 };
    expect(WithWeekday(date)).toEqual({ ...date, weekday: 5 });
    for (const pattern of [
        { ...date, weekday: 255 },
        { ...date, month: 13 },
        { ...date, day: '' },
    ])
        expect(WithWeekday(pattern)).toBe(pattern);
});

// On the way from 12 to 13 the field reads "1" or is empty for a moment. The cut to one text is
// undone with the longest list so far, and only the thirteenth gets a new name.
it('brings state texts back that a number on its way from 12 to 13 has cut off', () => {
    const texts = Array.from({ length: 12 }, (_, index) => `Mode ${index}`);
    const cut = ResizeStateText(texts, '1', texts);
    expect(cut).toEqual(['Mode 0']);
    expect(ResizeStateText(cut, '', texts)).toEqual(cut);
    expect(ResizeStateText(cut, '13', texts)).toEqual([...texts, 'State 13']);
});
