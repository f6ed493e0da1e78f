/*
 * Tests the property model of hosted objects without a stack: plain entries are built, changed and
 * read back. Default entries are run through the same value, object and reference checks that
 * guard edits, so the two can't drift apart. Further groups cover the reading of raw editor input,
 * commanding by priority, and changes made by the editor. Several tests call functions that alter
 * the entry in place, so the order of steps within a test matters, and each test builds its own
 * entry.
 */
import { describe, expect, it } from 'vitest';
import type { ObjectEntry } from './ObjectDatabase';
import { Command, Relinquish } from './Commanding';
import { DefaultProperties, FillRequiredProperties } from './Defaults';
import { DescribeObjectTypes } from './Descriptions';
import { CheckObject, CheckReferences } from './ObjectChecks';
import { ActivePriority, EffectivePresentValue, StatusFlags } from './ObjectState';
import { STACK_OBJECT_TYPES, STACK_TABLE_PROPERTIES, TABLE_OBJECT_TYPES } from './ObjectTypes';
import { ApplyPropertyChange, type PropertyChange } from './PropertyChange';
import { IsEditable, PropertySpecFor, type EditorKind } from './PropertySpecs';
import { CheckPropertyValue, CheckScalar } from './ValueChecks';

/**
 * Sixteen holes: the array alone makes an object commandable, while no slot counts as active.
 */
const noSlots = Array.from({ length: 16 }, () => null);

describe('defaults', () => {
    it('pass the checks, for every hosted type', () => {
        // Each default must come back from its check unchanged, which shows that defaults are
        // already in stored form and not merely convertible to it.
        for (const type of [...TABLE_OBJECT_TYPES, ...STACK_OBJECT_TYPES]) {
            const entry = DefaultProperties(type, 7);
            for (const [name, value] of Object.entries(entry))
                expect(CheckPropertyValue(type, name, value), type).toEqual({ ok: true, value });
            // The reference check runs only if the object check finds nothing. As the lookup
            // always answers false, a default may refer only to the object itself or to Device 1.
            expect(CheckObject(type, entry) ?? CheckReferences(type, 7, entry, 1, () => false)).toBeNull();
        }
        // The filter keeps the names that can't be edited, so a failure lists the culprits and not
        // just a count.
        for (const type of STACK_OBJECT_TYPES)
            expect(
                STACK_TABLE_PROPERTIES[type].filter(name => !IsEditable(PropertySpecFor(type, name))),
                type,
            ).toEqual([]);
    });

    // The last column is what the call returns, the names it added. An analog-output that already
    // has a present-value gets no priority array, and a number-of-states of 0 is left standing,
    // since filling only adds what is absent.
    it.each<[string, ObjectEntry, string[]]>([
        ['analog-output', {}, ['out-of-service', 'priority-array', 'relinquish-default', 'units']],
        ['analog-output', { 'present-value': 3, units: 62 }, ['out-of-service']],
        ['multi-state-value', { 'number-of-states': 0 }, ['out-of-service', 'present-value']],
        ['device', {}, []],
    ])('complete a %s that holds %j', (type, entry, added) => expect(FillRequiredProperties(type, entry)).toEqual(added));

    it('name as many states as the object has', () => {
        const entry: ObjectEntry = { 'number-of-states': 2 };
        // The return value is ignored: the call fills the entry itself, and the names must follow
        // its count of 2.
        FillRequiredProperties('multi-state-input', entry);
        expect(entry['state-text']).toEqual(['State 1', 'State 2']);
    });

    it('reach the editor with labels and tables', () => {
        // The unknown type 'nothing' is left out of the answer instead of causing an error.
        const { types, tables } = DescribeObjectTypes(['binary-output', 'nothing']);
        expect(Object.keys(types)).toEqual(['binary-output']);
        const { brindor, required, commandable } = types['binary-output']!;
        // If commandable were false, the expression would be false and not a list, so this one
        // line checks both.
        expect(commandable && brindor).toEqual(expect.arrayContaining(['object-identifier', 'status-flags', 'present-value']));
        expect(required.map(({ label }) => label)).toEqual([
            'Out_Of_Service',
            'Polarity',
            'Priority_Array',
            'Relinquish_Default',
        ]);
        expect(tables.enumerations.BACnetBinaryPV).toEqual([
            { value: 0, label: 'inactive' },
            { value: 1, label: 'active' },
        ]);
    });

    it('offer the editor to let peers write a Present_Value only where that is up to the user', () => {
        const { types } = DescribeObjectTypes(['analog-value', 'channel', 'schedule', 'life-safety-zone', 'structured-view']);
        // The results stand in the order of the types asked for, so only analog-value may answer
        // true.
        expect(Object.values(types).map(({ hasPresentValue }) => hasPresentValue)).toEqual([true, false, false, false, false]);
    });
});

describe('value checks', () => {
    // Month 14 and day 34 lie beyond the calendar and must still be accepted, so a check by real
    // dates would break this.
    const date = { year: 255, month: 14, day: 34, weekday: 255 };
    const reference = { objectType: 2, objectInstance: 1, propertyIdentifier: 85 };

    // The columns are kind, raw input, stored value, inputs to refuse, and the enumeration table
    // where one is needed. The real row sits at the edge of single precision:
    // 3.4028234663852886e38 fits, 3.4028235e38 doesn't. In the bit string row true and '1' set
    // their bits, the text 'true' doesn't, and the missing fourth bit is filled with 0, which
    // gives '1010'.
    it.each<[EditorKind, unknown, unknown, unknown[], string?]>([
        ['unsigned', ' 42 ', 42, ['', ' ', 7.5, -1, 2 ** 32, [], undefined]],
        ['real', -3.4028234663852886e38, -3.4028234663852886e38, [3.4028235e38, NaN, 'x']],
        ['boolean', 'false', false, ['True', ' true', 2, null]],
        ['enumerated', ' active ', 1, ['on', '', 2], 'BACnetBinaryPV'],
        ['bitstring', [true, 'true', '1'], '1010', ['10101', '2', 1], 'BACnetStatusFlags'],
        ['string', 1.5, '1.5', [null, true, 'x'.repeat(1025)]],
        ['octets', '0x0A:1b-2C', [10, 27, 44], ['ABC', ['12'], [256]]],
        ['date', { ...date, more: 1 }, date, [{ ...date, year: 1899 }, { ...date, month: 0 }, 'today']],
        [
            'time',
            { hour: 0, minute: 1, second: 2 },
            { hour: 0, minute: 1, second: 2, hundredthSecond: 0 },
            [{ hour: 24, minute: 0, second: 0 }],
        ],
        ['object-property-reference', { ...reference, arrayIndex: '' }, reference, [{ ...reference, objectType: 1024 }]],
        ['setpoint-reference', {}, null, [5]],
        ['scale', { integer: '2' }, { integer: 2 }, [{ integer: 2.5 }, { integer: 1, float: 1 }, {}]],
    ])('of a %s', (kind, raw, value, refused, table) => {
        // The strict comparison also counts keys that hold undefined, so the empty arrayIndex and
        // the extra field of the date must be gone altogether.
        expect(CheckScalar(kind, table, raw)).toStrictEqual({ ok: true, value });
        // Collects the bad inputs that were accepted, so a failure shows which ones got through.
        expect(refused.filter(bad => CheckScalar(kind, table, bad).ok)).toEqual([]);
    });
});

it('commands by priority, within the rules of the object', () => {
    const entry = DefaultProperties('multi-state-output');
    // Kept to compare by identity later: a refused command must not replace the array.
    const before = entry['priority-array'];
    expect(Command('multi-state-output', entry, 8, 4)).toEqual({
        ok: false,
        errorCode: 'value-out-of-range',
        error: 'Priority 8 must be a state from 1 to 3.',
    });
    // 17 lies past the last priority, which is a fault of the parameter and has its own code,
    // unlike the state 4 above, a fault of the value.
    expect(Command('multi-state-output', entry, 17, 1)).toMatchObject({ errorCode: 'parameter-out-of-range' });
    expect(entry['priority-array']).toBe(before);
    Command('multi-state-output', entry, 5, 2);
    Command('multi-state-output', entry, 3, 3);
    // Each round reads first and relinquishes afterwards. Priority 3 wins with state 3; once it is
    // released, 5 takes over with state 2; with both free, relinquish-default gives 1. The last
    // round releases a slot that is already free.
    const seen = [3, 5, 5].map(priority => {
        const now = [ActivePriority(entry), EffectivePresentValue(entry)];
        Relinquish(entry, priority);
        return now;
    });
    expect(seen).toEqual([
        [3, 3],
        [5, 2],
        [undefined, 1],
    ]);
    // No event state gives 0, reliability 7 gives 1, overridden is fixed at 0, and the text 'true'
    // counts as out of service: 0101.
    expect(StatusFlags({ ...entry, reliability: 7, 'out-of-service': 'true' })).toBe('0101');
});

describe("the editor's changes", () => {
    // Builds a fresh entry per call, so a changed one can be compared with an untouched one.
    const room = (): ObjectEntry => ({
        ...DefaultProperties('analog-value'),
        'present-value': 21.5,
        description: 'Room',
        BrindorOptions: { WritableProperties: ['description'] },
    });

    // Some rows pair a valid step with a bad one. In the first, removing description is fine but
    // the units aren't, so the removal must not remain either.
    it.each<[PropertyChange, string]>([
        [{ remove: ['description'], set: { units: 'furlongs' } }, 'units: "furlongs" is not a BACnetEngineeringUnits value.'],
        [{ remove: ['units'] }, "units is required and can't be removed."],
        [{ set: { 'min-pres-value': 2, 'max-pres-value': 1 } }, "min-pres-value can't be above max-pres-value."],
        [{ set: { 'status-flags': '0000' } }, "status-flags can't be set here."],
        [{ writable: ['cov-increment'] }, 'cov-increment must be on the object before it can be writable.'],
    ])('leave the object as it was when one is refused: %j', (change, error) => {
        const entry = room();
        expect(ApplyPropertyChange('analog-value', entry, change)).toEqual({ ok: false, error });
        expect(entry).toEqual(room());
    });

    it('take the permission to write along with a removed property', () => {
        const entry = room();
        // The text '21.5' is read as the number already stored, so present-value isn't reported as
        // changed. The lost permission is reported although the change never mentions it.
        const value = { added: [], removed: ['description'], changed: ['units'], writableChanged: ['description'] };
        const change = { remove: ['description'], set: { units: 62, 'present-value': '21.5' } };
        expect(ApplyPropertyChange('analog-value', entry, change)).toEqual({ ok: true, value });
        // The permission was the only option, so the whole record goes with it.
        expect(entry).not.toHaveProperty('BrindorOptions');
    });

    it('keep the value readable when an object becomes commandable', () => {
        const entry = room();
        const apply = (change: PropertyChange) => ApplyPropertyChange('analog-value', entry, change);
        // Only the array is set, yet relinquish-default must come along, because an object without
        // an active slot reads its value from there.
        expect(apply({ set: { 'priority-array': noSlots } })).toMatchObject({
            value: { added: ['priority-array', 'relinquish-default'] },
        });
        // With the slots empty this reads relinquish-default, so the old present-value must have
        // been carried over to it.
        expect(EffectivePresentValue(entry)).toBe(21.5);
        // While the array stays, relinquish-default can't go; the next change removes both at once
        // and is accepted.
        expect(apply({ remove: ['relinquish-default'] }).ok).toBe(false);
        expect(apply({ remove: ['relinquish-default', 'priority-array'] }).ok).toBe(true);
    });
});
