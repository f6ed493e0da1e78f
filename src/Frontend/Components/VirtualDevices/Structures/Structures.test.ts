/*
 * Checks the plain functions behind the structure editor, with no component mounted. The inputs
 * are small hand-made records, cast where only some fields matter. Several cases run a value
 * through a function and its inverse, such as file contents to base64 and back. Others pin down
 * what must stay untouched: settings and values that the user has chosen, and typed text that
 * can't be read, which is passed on for the client to refuse.
 */
import { describe, expect, it } from 'vitest';
import type { EventEnrollmentStructure, ScheduleStructure, Structure } from '../../../../Common/Records/ObjectStructures';
import { WithValueType } from '../../../../Common/Records/ScheduleValues';
import { OBJECT_TYPE } from '../../../../Enumerations/Identifiers';
import { AlarmFormFrom, ToIntrinsic } from '../AlarmForm';
import { HasImpossibleDate } from '../DateProblem';
import { WithAlgorithm } from './EventEnrollment';
import { BytesOf, ContentWithText, ShownText, TextOf } from './FileContents';
import { PropertiesFromText, PropertiesText } from './GroupProperties';
import { Misfit, WithReferences } from './ValueTypes';

const object = (objectType: string, objectTypeValue: number, objectInstance: number) => ({
    objectType,
    objectTypeValue,
    objectInstance,
    label: '',
});
/**
 * Instance 9 is in none of the object lists below, so finding it in a result proves that the old
 * reference was kept.
 */
const watched = { objectType: 2, objectInstance: 9, propertyIdentifier: 85 };
const enrollment = { algorithm: 'out-of-range', monitored: watched } as EventEnrollmentStructure;

it('moves an Event Enrollment to what its new algorithm can watch, and keeps settings that it had', () => {
    const objects = [object('analog-input', 0, 3), object('analog-value', 2, 1), object('notification-class', 15, 1)];
    const floating = WithAlgorithm(enrollment, objects, 'floating-limit');
    const input = { objectType: 0, objectInstance: 3, propertyIdentifier: 85 };
    expect(floating).toMatchObject({ monitored: input, floatingLimit: { setpoint: input, lowDiffLimit: 5, deadband: 1 } });
    const typed = { ...floating, floatingLimit: { ...floating.floatingLimit!, deadband: 7 } };
    // Goes by way of an algorithm without settings here: the typed deadband must outlast it and
    // not fall back to 1.
    expect(WithAlgorithm(WithAlgorithm(typed, objects, 'out-of-range'), objects, 'floating-limit').floatingLimit?.deadband).toBe(
        7,
    );
    // None of the objects is binary, so there is nothing to move to.
    expect(WithAlgorithm(enrollment, objects, 'change-of-state').monitored).toEqual(watched);

    // Without an analog object the increment can't be used. The Notification Class comes first in
    // the list but is passed over.
    const flags = WithAlgorithm(
        enrollment,
        [object('notification-class', 15, 1), object('binary-value', 5, 2)],
        'change-of-value',
    );
    expect(flags).toMatchObject({
        changeOfValue: { criteria: 'bitmask' },
        monitored: { objectType: 5, objectInstance: 2, propertyIdentifier: 111 },
    });
});

it("keeps a file's line ends and its byte-order mark when a letter changes", () => {
    const before = '\uFEFFa\r\nb\r\n';
    // The typed text has bare LF and no mark. As every line end was CRLF before, both are
    // restored.
    const content = ContentWithText('a\nc\n', before);
    expect(TextOf(BytesOf(content))).toBe('\uFEFFa\r\nc\r\n');
    expect(ShownText(before)).toBe('a\nb\n');
    // Six characters make seven octets, since "å" takes two in UTF-8. The earlier text ended its
    // lines in LF, so no CR is added.
    expect(BytesOf(ContentWithText('hålla\n', 'x\n')).length).toBe(7);
    // The octet 0xff never occurs in UTF-8, and "!" is no base64 letter.
    expect([TextOf(Uint8Array.of(0xff)), BytesOf('no base64!').length]).toEqual([undefined, 0]);
});

it("reads the properties of a Group's member, and leaves what it can't read to be refused", () => {
    // Spaces are accepted around and within the brackets, and the empty part after the last comma
    // is dropped.
    const properties = PropertiesFromText('85,87[16], 77 [ 2 ],');
    expect(PropertiesText(properties as never)).toBe('85, 87[16], 77[2]');
    expect(PropertiesFromText('85, abc')).toEqual([{ propertyIdentifier: 85 }, { propertyIdentifier: 'abc' }]);
});

it('hands on a limit or delay that is no number, to be refused', () => {
    // Blank fields differ: an empty deadband becomes 0, while an empty lowLimit stays empty text.
    const form = { ...AlarmFormFrom(), enabled: true, timeDelay: '5s', highLimit: '30', deadband: '' };
    expect(ToIntrinsic(form, 'out-of-range')).toMatchObject({
        timeDelay: '5s',
        outOfRange: { highLimit: 30, lowLimit: '', deadband: 0 },
    });
    // Number would read this as 10, yet it has to stay as typed.
    expect(ToIntrinsic({ ...form, timeDelay: '10.000' }, 'out-of-range')).toMatchObject({ timeDelay: '10.000' });
});

describe('a schedule', () => {
    const at = (hour: number, value: number | null) => ({ time: { hour, minute: 0, second: 0, hundredthSecond: 0 }, value });
    // A value's place in the list is its hour: 21 and null stand at 0:00 and 1:00.
    const schedule = (...values: (number | null)[]) =>
        ({
            valueType: 'real',
            default: 16,
            weekly: [values.map((value, hour) => at(hour, value))],
            exceptions: [],
            references: [],
        }) as unknown as ScheduleStructure;
    const target = (objectType: number) => ({ objectType, objectInstance: 1, propertyIdentifier: 85 });
    const gist = ({ valueType, default: usual, weekly }: ScheduleStructure) => [
        valueType,
        usual,
        ...weekly[0]!.map(each => each.value),
    ];
    const { ANALOG_OUTPUT, BINARY_OUTPUT, MULTI_STATE_OUTPUT, CHARACTERSTRING_VALUE: TEXT } = OBJECT_TYPE;

    // A first target changes the type, and with it the default and the values: for a binary output
    // 16 and 21 become 0 and 1. Null stays null under each type, and a text target leaves the
    // schedule as it was.
    it.each([
        [ANALOG_OUTPUT, ['real', 16, 21, null]],
        [BINARY_OUTPUT, ['enumerated', 0, 1, null]],
        [MULTI_STATE_OUTPUT, ['unsigned', 1, 2, null]],
        [TEXT, ['real', 16, 21, null]],
    ])('begins with the type of what it drives: object type %i', (type, expected) =>
        expect(gist(WithReferences(schedule(21, null), [target(type)]))).toEqual(expected),
    );

    it('keeps the values that the user has chosen, and tells what takes none of them', () => {
        // With 22.5 in it the schedule no longer holds just its starting values, so a new target
        // changes neither type nor values.
        const chosen = schedule(22.5, 16);
        expect(gist(WithReferences(chosen, [target(BINARY_OUTPUT)]))).toEqual(['real', 16, 22.5, 16]);
        // Choosing a type by hand changes only the type: 22.5 stays, even under unsigned.
        expect(gist(WithValueType(chosen, 'unsigned'))).toEqual(['unsigned', 16, 22.5, 16]);
        expect([ANALOG_OUTPUT, BINARY_OUTPUT, TEXT].map(type => Misfit(target(type), 'real'))).toEqual([
            '',
            expect.stringContaining('takes Enumerated values, not REAL'),
            expect.stringContaining('takes CharacterString values, not REAL'),
        ]);
    });
});

it("finds the new exception that never comes, and lets patterns and a Calendar's dates be", () => {
    const on = (day: number, month = 2) => ({ kind: 'date', date: { year: 0, month, day, weekday: 255 } });
    const schedule = (...periods: object[]) => ({ exceptions: periods.map(period => ({ period })) }) as unknown as Structure;
    expect(HasImpossibleDate(schedule(on(29), on(34, 13), { kind: 'calendar', instance: 1 }))).toBe(false);
    // 29 February comes in leap years and passes without a year, but 30 February never comes.
    expect(HasImpossibleDate(schedule(on(29), on(30)))).toBe(true);
    // The second structure is the earlier one. An impossible date that already stood there isn't
    // reported again.
    expect(HasImpossibleDate(schedule(on(29), on(30)), schedule(on(30)))).toBe(false);
});
