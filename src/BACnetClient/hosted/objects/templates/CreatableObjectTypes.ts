/** The object types that users and peers may add to a virtual device. */
import type { CreatableGroup, CreatableValueKind } from '../../../../Common/Records/VirtualObjects';
import { LocalClock } from '../LocalClock';
import type { ObjectEntry } from '../ObjectDatabase';
import type { HostedObjectType } from '../ObjectTypes';
import { SlotsWith } from '../Commanding';
import { simulate } from './Scenario';

/**
 * One entry of the table below. The properties are a function rather than a record so that arrays
 * and dates are made when an object is added, not once when the module loads.
 */
export interface CreatableObjectType {
    label: string;
    /** How the object's value is edited. */
    kind: CreatableValueKind;
    group: CreatableGroup;
    /** What a new object has beyond the defaults of its type; a new record each time. */
    properties(): ObjectEntry;
}

/**
 * Given to new analog inputs, outputs and values, which have no physical quantity until somebody
 * sets one.
 */
const NO_UNITS = 95;
/**
 * BrindorOptions is set last and replaces one passed in, so an entry that needs other options
 * can't go through here. Outputs pass a relinquish-default instead of a present-value, since their
 * value comes from the priority array. The date and time rows use this function itself as their
 * properties, which yields the option alone.
 */
const writable = (entry: ObjectEntry = {}): ObjectEntry => ({ ...entry, BrindorOptions: { Writable: true } });
/**
 * The number must equal the count of texts. States are numbered from 1, which is why multi-state
 * rows start at 1 and not 0.
 */
const states = () => ({ 'number-of-states': 3, 'state-text': ['One', 'Two', 'Three'] });
/**
 * For types whose own defaults are enough for a new object.
 */
const nothing = () => ({});

/**
 * Counts one pulse a second and wraps at 999999, which it reaches after about 11.6 days.
 */
const pulseCounter = () => simulate('ramp', { start: 0, step: 1, intervalSeconds: 1, min: 0, max: 999999, atLimit: 'wrap' });

/** Its value comes from its slots alone: with all of them relinquished there would be none to read. */
const channel = (): ObjectEntry => ({
    'channel-number': 1,
    'control-groups': [1],
    'priority-array': SlotsWith({}, 16, { isNULL: false, value: 0 }),
    'last-priority': 16,
});

/**
 * The clock is read on the call, so a file carries the moment it was added as its modification
 * date.
 */
const file = (): ObjectEntry => ({
    'file-type': 'text/plain',
    archive: false,
    'modification-date': LocalClock(new Date()),
});

/**
 * The group isn't part of a row: inGroup supplies it for a whole block of rows.
 */
type Row = [label: string, kind: CreatableValueKind, properties: () => ObjectEntry];

/**
 * Turns compact rows into full entries: 'analog-input' with ['Analog Input', 'analog', f] in
 * 'Inputs' becomes { label: 'Analog Input', kind: 'analog', group: 'Inputs', properties: f }. T is
 * inferred from the row keys, and the cast restores those keys after Object.fromEntries widens
 * them to string. That lets the compiler report a hosted type that CREATABLE lacks.
 */
const inGroup = <T extends HostedObjectType>(group: CreatableGroup, rows: Record<T, Row>) =>
    Object.fromEntries(
        Object.entries<Row>(rows).map(([objectType, [label, kind, properties]]) => [
            objectType,
            { label, kind, group, properties },
        ]),
    ) as Record<T, CreatableObjectType>;

/**
 * These two names are constants because their groups are filled in two places below. Channel,
 * Group and the life safety types thus come after File in key order while they still belong to the
 * earlier groups.
 */
const LOGIC = 'Control, metering and views';
const RECORDS = 'Schedules, alarms and logs';

/** An Audit Log comes with a restored device only. */
const CREATABLE: Record<Exclude<HostedObjectType, 'audit-log'>, CreatableObjectType> = {
    ...inGroup('Inputs', {
        'analog-input': ['Analog Input', 'analog', () => ({ 'present-value': 0, units: NO_UNITS })],
        'binary-input': ['Binary Input', 'binary', () => ({ 'present-value': 0 })],
        'multi-state-input': ['Multi-state Input', 'multistate', () => ({ 'present-value': 1, ...states() })],
    }),
    ...inGroup('Outputs', {
        'analog-output': ['Analog Output', 'analog', () => writable({ 'relinquish-default': 0, units: NO_UNITS })],
        'binary-output': ['Binary Output', 'binary', () => writable({ 'relinquish-default': 0 })],
        'multi-state-output': ['Multi-state Output', 'multistate', () => writable({ 'relinquish-default': 1, ...states() })],
    }),
    ...inGroup('Values', {
        'analog-value': ['Analog Value', 'analog', () => writable({ 'present-value': 0, units: NO_UNITS })],
        'binary-value': ['Binary Value', 'binary', () => writable({ 'present-value': 0 })],
        'multi-state-value': ['Multi-state Value', 'multistate', () => writable({ 'present-value': 1, ...states() })],
    }),
    ...inGroup('Other values', {
        'characterstring-value': ['CharacterString Value', 'string', () => writable({ 'present-value': '' })],
        'integer-value': ['Integer Value', 'integer', () => writable({ 'present-value': 0 })],
        'positive-integer-value': ['Positive Integer Value', 'integer', () => writable({ 'present-value': 0 })],
        'large-analog-value': ['Large Analog Value', 'analog', () => writable({ 'present-value': 0 })],
        'bitstring-value': ['BitString Value', 'bitstring', () => writable({ 'present-value': '0000' })],
        'octetstring-value': ['OctetString Value', 'octets', () => writable({ 'present-value': [] })],
        'date-value': ['Date Value', 'date', writable],
        'time-value': ['Time Value', 'time', writable],
        'datetime-value': ['DateTime Value', 'datetime', writable],
    }),
    ...inGroup(LOGIC, {
        loop: ['Loop', 'analog', () => ({ BrindorOptions: { WritableProperties: ['setpoint'] } })],
        accumulator: ['Accumulator', 'integer', () => ({ BrindorOptions: pulseCounter() })],
        'pulse-converter': ['Pulse Converter', 'analog', () => ({ BrindorOptions: { WritableProperties: ['adjust-value'] } })],
        'structured-view': ['Structured View', 'none', nothing],
    }),
    ...inGroup(RECORDS, {
        schedule: ['Schedule', 'stack', nothing],
        calendar: ['Calendar', 'stack', nothing],
        'notification-class': ['Notification Class', 'stack', nothing],
        'trend-log': ['Trend Log', 'stack', nothing],
        'event-log': ['Event Log', 'stack', nothing],
        'event-enrollment': ['Event Enrollment', 'stack', nothing],
        averaging: ['Averaging', 'stack', nothing],
    }),
    ...inGroup('Files', { file: ['File', 'stack', file] }),
    ...inGroup(LOGIC, { channel: ['Channel', 'stack', channel], group: ['Group', 'stack', nothing] }),
    ...inGroup(RECORDS, {
        'life-safety-point': ['Life Safety Point', 'stack', nothing],
        'life-safety-zone': ['Life Safety Zone', 'stack', nothing],
    }),
};

/**
 * Widened to string keys so that a type name from outside can be looked up. ObjectValueKind tests
 * for an own key first, so 'audit-log' gives null, and so does an inherited name such as
 * 'toString'.
 */
export const CREATABLE_OBJECT_TYPES: Readonly<Record<string, CreatableObjectType>> = CREATABLE;

/** Null for a type that can't be added. */
export const ObjectValueKind = (objectType: string): CreatableValueKind | null =>
    Object.hasOwn(CREATABLE_OBJECT_TYPES, objectType) ? CREATABLE_OBJECT_TYPES[objectType]!.kind : null;
