/** One object of each common value type: something to read, write, subscribe to and log at once. */
import type { Simulation } from '../../../../Common/Records/Simulations';
import { isRecord } from '../../../../Common/Unknown';
import type { ObjectDatabase, ObjectEntry } from '../ObjectDatabase';
import { SlotsWith } from '../Commanding';
import { simulate } from './Scenario';

const VOLTS = 5;
/**
 * Several entries below refer to this one object, as they do to WRITABLE, so it must not be
 * altered in place.
 */
const STATES = { 'state-text': ['Off', 'On', 'Blinking'], 'number-of-states': 3 };
const WRITABLE = { BrindorOptions: { Writable: true } };
const BY_CLIENTS = 'This value can be written to by BACnet clients';

/**
 * No limits are given, so the value just climbs: a step of 1.02 goes 0, 1.02, 2.04.
 */
const ramp = (step: number) => simulate('ramp', { start: 0, step, intervalSeconds: 1, min: null, max: null, atLimit: 'wrap' });

/**
 * The off value is the complement, which works for 0 and 1 alone. blink(0) and blink(1) are
 * therefore opposites in the same phase.
 */
const blink = (onValue: number) => simulate('square', { onValue, offValue: 1 - onValue, onSeconds: 1, offSeconds: 1 });

/** The higher priority rules until it is relinquished. */
function commanded(at14: number, at15: number, relinquishDefault: number): ObjectEntry {
    // Slot 14 is filled first and its array handed on, so that filling 15 keeps it. For
    // commanded(7891.01, 1234.56, 0) the value is 7891.01; relinquishing 14 uncovers 1234.56, and
    // relinquishing 15 as well leaves the default 0.
    const slots = SlotsWith({}, 14, { isNULL: false, value: at14 });
    return {
        'priority-array': SlotsWith({ 'priority-array': slots }, 15, { isNULL: false, value: at15 }),
        'relinquish-default': relinquishDefault,
        ...WRITABLE,
    };
}

/**
 * An undefined description or value leaves its property out altogether. Commanded outputs pass no
 * value, because their slots decide it.
 */
function point(name: string, description: string | undefined, value: unknown, rest: ObjectEntry = {}): ObjectEntry {
    // The tests are against undefined, so an empty description and a value of 0 are kept. The rest
    // is spread last and wins over the properties before it.
    return {
        'object-name': name,
        ...(description !== undefined && { description }),
        ...(value !== undefined && { 'present-value': value }),
        ...rest,
    };
}

/**
 * SampleSimulation finds an entry by type, instance and object name, so renaming or renumbering a
 * moving point here cuts off the saved devices that rely on it.
 */
export const SAMPLE_POINTS: Readonly<ObjectDatabase> = {
    'analog-input': {
        0: point('AnalogInput Bronze', 'This value updates one every second by 1.02', 0, {
            units: VOLTS,
            BrindorOptions: ramp(1.02),
        }),
    },
    'analog-output': { 1: point('AnalogOutput Chartreuse', '', undefined, commanded(7891.01, 1234.56, 0)) },
    'analog-value': {
        2: point('AnalogValue Diamond', 'This value updates one every second by 1', 0, { BrindorOptions: ramp(1) }),
        102: point('AnalogValue Writable', BY_CLIENTS, 0, WRITABLE),
    },
    'binary-input': {
        3: point('BinaryInput Emerald', 'This value updates flops once one every second', 0, { BrindorOptions: blink(0) }),
    },
    'binary-output': { 4: point('BinaryOutput Fuchsia', '', undefined, commanded(1, 0, 0)) },
    'binary-value': {
        5: point('BinaryValue Gold', 'This value updates flops once one every second', 0, { BrindorOptions: blink(1) }),
        105: point('BinaryValue Writable', BY_CLIENTS, 0, WRITABLE),
    },
    'multi-state-input': { 13: point('MultiStateInput Hot Pink', undefined, 1, STATES) },
    'multi-state-output': {
        14: point('MultiStateOutput Indigo', undefined, undefined, { ...STATES, ...commanded(1, 2, 1) }),
    },
    'multi-state-value': {
        19: point('MultiStateValue Kiwi', undefined, 1, STATES),
        119: point('MultiStateValue Writable', BY_CLIENTS, 1, { ...STATES, ...WRITABLE }),
    },
    'bitstring-value': { 39: point('BitstringValue Nickel', '', '101010') },
    'characterstring-value': { 40: point('CharacterstringValue Onyx', '', 'Hello world') },
    'date-value': {
        42: point('DateValue Purple', 'The date is set to January, 1, 2020, Monday', {
            year: 2020,
            month: 1,
            day: 1,
            weekday: 1,
        }),
    },
    'integer-value': { 45: point('IntegerValue Quartz', '', 123456) },
    'large-analog-value': { 46: point('LargeAnalogValue Red', '', '123.456') },
    'octetstring-value': { 47: point('OctetstringValue Silver', '', '0x112233aabbcc') },
    'positive-integer-value': { 48: point('PositiveIntegerValue Turquoise', '', '1234567890') },
};

/**
 * A deep copy, so that changing a device's objects doesn't change the constant or the next device.
 * structuredClone throws on functions, so the entries must stay plain data.
 */
export const SamplePointsObjects = (): ObjectDatabase => structuredClone(SAMPLE_POINTS);

/** Instances by type; those that the sample points lack are left out. */
export function PickSamplePoints(selection: Readonly<Record<string, readonly string[]>>): ObjectDatabase {
    // One copy serves the whole call; the picked entries are moved out of it without being cloned
    // again.
    const points = SamplePointsObjects();
    const picked: ObjectDatabase = {};
    for (const [objectType, instances] of Object.entries(selection)) {
        for (const instance of instances) {
            const entry = points[objectType]?.[instance];
            // The record for a type is made on its first hit, so a type without a known instance
            // leaves no empty key. Picking { 'analog-value': ['2', '7'], loop: ['1'] } yields
            // analog-value 2 alone, and a repeated instance changes nothing.
            if (entry) (picked[objectType] ??= {})[instance] = entry;
        }
    }
    return picked;
}

/** For devices saved before each object kept its own simulation; null for an object that isn't a moving sample point. */
export function SampleSimulation(objectType: string, instance: string, name: unknown): Simulation | null {
    const entry = SAMPLE_POINTS[objectType]?.[instance];
    // The name must match too, so an object that was renamed, or another one under the same
    // number, doesn't start to move. Analog-value 102 matches but has no simulation and gives
    // null.
    const simulation = entry?.['object-name'] === name ? entry?.BrindorOptions?.Simulation : undefined;
    // Cloned so that the saved device can change its simulation without touching the constant.
    return isRecord(simulation) ? (structuredClone(simulation) as unknown as Simulation) : null;
}
