/*
 * Builds a new object's entry from its type's defaults, runs the option steps over it and compares
 * the outcome, which is either the first refusal or part of the finished entry. References are
 * resolved against a small device with instance 7 and a neighbour with instance 8, so each case
 * shows what the surrounding objects make possible. Separate cases cover types that are refused
 * when their device has nothing for them to observe. The last one compares two states of an entry
 * directly, without the option steps.
 */
import { describe, expect, it } from 'vitest';
import type { VirtualObjectOptions } from '../../Common/Records/VirtualObjects';
import { DefaultProperties } from '../hosted/objects/Defaults';
import { CREATABLE_OBJECT_TYPES } from '../hosted/objects/DeviceTemplates';
import type { ObjectDatabase, ObjectEntry } from '../hosted/objects/ObjectDatabase';
import {
    ApplyIntrinsicOption,
    ApplyObjectOptions,
    ApplyPropertyOptions,
    ApplySimulationOption,
    ApplyStructureOption,
    CheckObjectReferences,
    DefaultReferences,
    DiffObject,
} from './ObjectOptions';

/**
 * The object under test isn't put into this table: the steps get its entry separately and see only
 * the surrounding objects here.
 */
const deviceWith = (objects: ObjectDatabase) => ({ id: 'own', instance: 7, objects });
/**
 * Has the same type and number as the object that the follow cases set up, so following it passes
 * only because the device ids differ.
 */
const neighbour = { id: 'other', instance: 8, objects: { 'analog-value': { 1: {} } } };

/** Sets the options on a new object, in the order in which an edit does. */
function set(objectType: string, options: VirtualObjectOptions, objects: ObjectDatabase = {}, more: ObjectEntry = {}) {
    const device = deviceWith(objects);
    const { kind, properties } = CREATABLE_OBJECT_TYPES[objectType]!;
    // Later spreads win: the type's creation properties override the general defaults, and `more`
    // overrides both.
    const entry: ObjectEntry = { 'object-name': 'x', ...DefaultProperties(objectType, 1), ...properties(), ...more };
    const find = (id: string) => [device, neighbour].find(each => each.id === id);
    // Refuses nothing by itself. It has to come before the final reference check, which looks at
    // what was filled in here.
    DefaultReferences(device, objectType, entry, options);
    // Null means that a step went through, so `??` goes on to the next one and stops at the first
    // sentence. Properties come before simulation and intrinsic reporting because both look at the
    // entry's number of states.
    const problem =
        ApplyObjectOptions(kind, 'It', entry, options) ??
        ApplyPropertyOptions(objectType, entry, options) ??
        ApplySimulationOption(device, objectType, 1, entry, options, find) ??
        ApplyIntrinsicOption(device, objectType, entry, options) ??
        ApplyStructureOption(device, objectType, entry, options, true) ??
        CheckObjectReferences(device, objectType, 1, entry);
    return problem ?? entry;
}

const follow = (source: object) => ({ simulation: { algorithm: 'follow', parameters: { source } } });
/**
 * The type and number that `set` gives the new object. The table has an analog-value 1 too, so the
 * source exists and the refusal comes from the comparison with itself.
 */
const itself = { objectType: 'analog-value', objectInstance: 1 };
/**
 * Count and texts agree in length: `states(5)` gives five texts, "State 0" to "State 4".
 */
const states = (count: number) => ({
    'number-of-states': count,
    'state-text': Array.from({ length: count }, (_, state) => `State ${state}`),
});
/**
 * Class 2 is in the table below. The case that replaces it with 3 is refused for that reason
 * alone.
 */
const limits = { notificationClass: 2, outOfRange: { lowLimit: 1, highLimit: 2 } };

it.each<[string, VirtualObjectOptions, string | object]>([
    ['analog-output', { presentValue: '21.5', units: 62 }, { 'relinquish-default': 21.5, units: 62 }],
    ['analog-value', { presentValue: 'warm' }, 'It: The value must be a number.'],
    ['analog-value', { units: 65536 }, 'It: Choose the units from the list.'],
    ['binary-value', { presentValue: ' Active ', units: 1 }, { 'present-value': 1 }],
    ['binary-value', { presentValue: 'on' }, 'It: The value must be active or inactive.'],
    ['multi-state-value', { presentValue: 4 }, 'It: The value must be a state from 1 to 3.'],
    ['integer-value', { presentValue: 7.5 }, 'It: The value must be a whole number.'],
    ['structured-view', { presentValue: 1 }, 'It: This object has no Present_Value.'],
    ['analog-value', { properties: [] }, 'The properties must be a map of names to values.'],
    ['analog-value', { description: ' ', writable: false }, { 'present-value': 0 }],
    // The number of states of the same request counts.
    [
        'multi-state-value',
        { properties: states(5), simulation: { algorithm: 'constant', parameters: { value: 5 } } },
        { 'present-value': 5 },
    ],
    ['analog-value', { simulation: { algorithm: 'sine' } }, { 'present-value': 50 }],
    ['analog-value', follow(itself), "An object can't follow itself."],
    ['analog-value', follow({ ...itself, deviceId: 'own' }), "An object can't follow itself."],
    ['analog-value', follow({ ...itself, deviceId: 'other' }), { 'present-value': 0 }],
    ['analog-value', follow({ ...itself, deviceId: 'gone' }), "The object to follow isn't on this Brindor's virtual devices."],
    ['analog-value', { intrinsic: limits }, { BrindorOptions: { Intrinsic: { eventEnable: [true, true, true] } } }],
    [
        'analog-value',
        { intrinsic: { ...limits, notificationClass: 3 } },
        "Notification Class 3 isn't on this device. Add it first.",
    ],
    [
        'multi-state-value',
        { intrinsic: { notificationClass: 2, alarmValue: 4 } },
        'The alarm state must be a whole number from 1 to 3.',
    ],
    ['analog-value', { structure: {} }, 'A analog-value has no structure.'],
    [
        'trend-log',
        {},
        { BrindorOptions: { Structure: { logged: { objectType: 5, objectInstance: 0, propertyIdentifier: 85 } } } },
    ],
    [
        'event-enrollment',
        {},
        { BrindorOptions: { Structure: { monitored: { objectType: 2, objectInstance: 1 }, notificationClass: 2 } } },
    ],
    ['loop', {}, { 'controlled-variable-reference': { objectType: 0, objectInstance: 2 } }],
])('%s %j', (objectType, options, expected) => {
    // These objects decide what the defaults pick. A trend-log may take the binary-value 0, while
    // an event-enrollment needs a number and takes analog-value 1. Of the classes 2 and 9 the
    // first is named, and a loop finds analog-input 2.
    const objects = {
        device: { 7: {} },
        'binary-value': { 0: {} },
        'analog-value': { 1: {} },
        'notification-class': { 2: {}, 9: {} },
        'analog-input': { 2: {} },
    };
    const result = set(objectType, options, objects);
    // A refusal must match word for word. An entry only has to contain the expected part, as it
    // also carries the defaults.
    if (typeof expected === 'string') expect(result).toBe(expected);
    else expect(result).toMatchObject(expected);
});

describe('an object that needs others', () => {
    it.each([
        ['trend-log', 'A Trend Log logs another object on this device: add one with a value first.'],
        ['averaging', 'An Averaging object samples a number on this device: add an analog or integer object first.'],
        [
            'event-enrollment',
            'An Event Enrollment watches a value and reports through a Notification Class: add both to this device first.',
        ],
    ])('%s is refused without them', (objectType, sentence) => {
        // The table isn't empty: the schedule shows that not just any object will do as something
        // to observe.
        expect(set(objectType, {}, { device: { 7: {} }, schedule: { 1: {} } })).toBe(sentence);
    });
});

it('tells a running device what an edit has changed', () => {
    const structure = { dateList: [] };
    const before: ObjectEntry = { a: 1, b: 1, c: [1], BrindorOptions: { Structure: structure, WritableProperties: ['a'] } };
    const after: ObjectEntry = { b: 1, c: [2], d: 1, BrindorOptions: { Writable: true, Simulation: {} } };
    const change = DiffObject(before, after);
    // `b` is equal on both sides and appears nowhere. `a` loses its write permission and
    // `present-value` gains one through `Writable`, so both are listed. The new Simulation option
    // shows up in no field.
    expect(change).toEqual({
        added: ['d'],
        removed: ['a'],
        changed: ['c'],
        writableChanged: ['a', 'present-value'],
        structureChanged: true,
        structureBefore: structure,
        intrinsicChanged: false,
    });
    // Equal in content but a copy, so later changes to the old entry can't reach it.
    expect(change.structureBefore).not.toBe(structure);
});
