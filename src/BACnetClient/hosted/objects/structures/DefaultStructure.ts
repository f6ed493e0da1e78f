/*
 * Supplies the starting structure of a new object, picked by its type from a table of functions.
 * Each call builds its structure afresh, so objects created one after the other share no lists or
 * records that an edit could change for both. Small helpers make the recurring pieces: references
 * to a present value, times on the full hour and a week with values on workdays only.
 */
import type {
    EventEnrollmentStructure,
    ObjectPropertyReference,
    StackObjectType,
    Structure,
    Structures,
    TimeValue,
} from '../../../../Common/Records/ObjectStructures';
import { NEW_SCHEDULE_VALUES } from '../../../../Common/Records/ScheduleValues';
import { OBJECT_TYPE, PROPERTY } from '../../../../Enumerations/Identifiers';
import { UNSPECIFIED } from '../ValueChecks';

export const presentValueOf = (objectType: number, objectInstance: number): ObjectPropertyReference => ({
    objectType,
    objectInstance,
    propertyIdentifier: PROPERTY.PRESENT_VALUE,
});

/**
 * Minute, second and hundredths are real zeros, not the unspecified 255, so the time is exactly
 * the full hour.
 */
export const atHour = (hour: number, value: number): TimeValue => ({
    time: { hour, minute: 0, second: 0, hundredthSecond: 0 },
    value,
});

/** From Monday to Friday. */
export const onWorkdays = (values: () => TimeValue[]): TimeValue[][] =>
    Array.from({ length: 7 }, (_, day) => (day < 5 ? values() : []));

const firstInput = () => presentValueOf(OBJECT_TYPE.ANALOG_INPUT, 0);

/**
 * Carries settings for out-of-range and an alarm value only. BuildEventEnrollment reads the parts
 * for floating-limit, unsigned-range, change-of-value and change-of-status-flags without testing
 * for them, so they must be filled in before the algorithm is switched to one of those.
 */
export const defaultEventEnrollment = (): EventEnrollmentStructure => ({
    algorithm: 'out-of-range',
    monitored: firstInput(),
    notificationClass: 0,
    notifyType: 'alarm',
    eventDetectionEnable: true,
    eventEnable: [true, true, true],
    timeDelay: 0,
    timeDelayNormal: null,
    outOfRange: { lowLimit: 0, highLimit: 100, deadband: 1, enableLowLimit: true, enableHighLimit: true },
    alarmValue: true,
});

/**
 * The order matters: the first value is the schedule's default and applies from 17:00, the second
 * from 8:00 on workdays.
 */
const [NIGHT, DAY] = NEW_SCHEDULE_VALUES.real;

const DEFAULTS: { [T in StackObjectType]: () => Structures[T] } = {
    schedule: () => ({
        valueType: 'real',
        default: NIGHT,
        weekly: onWorkdays(() => [atHour(8, DAY), atHour(17, NIGHT)]),
        exceptions: [],
        effectivePeriod: { start: null, end: null },
        priorityForWriting: 16,
        references: [],
    }),
    // 25 December, with no year or weekday fixed.
    calendar: () => ({ dateList: [{ kind: 'date', date: { year: 0, month: 12, day: 25, weekday: UNSPECIFIED } }] }),
    'notification-class': () => ({ priority: [100, 100, 200], ackRequired: [false, false, false], recipients: [] }),
    'trend-log': () => ({
        logged: firstInput(),
        bufferSize: 100,
        loggingType: 'polled',
        logIntervalSeconds: 10,
        enable: true,
        stopWhenFull: false,
    }),
    'event-enrollment': defaultEventEnrollment,
    'event-log': () => ({ bufferSize: 100, enable: true }),
    // 12 samples over 60 seconds come to one every 5 seconds.
    averaging: () => ({ referenced: firstInput(), windowIntervalSeconds: 60, windowSamples: 12 }),
    // Content is kept as base64 text, so it can hold arbitrary bytes.
    file: () => ({ readOnly: false, content: Buffer.from('Hello from a virtual device.\n').toString('base64') }),
    channel: () => ({ valueType: 'real', references: [] }),
    'life-safety-point': () => ({ acceptedModes: [0, 1] }),
    'life-safety-zone': () => ({ acceptedModes: [0, 1], members: [] }),
    'audit-log': () => ({ bufferSize: 100 }),
    group: () => ({ members: [] }),
};

/** What a new object starts with; null for a type that has no structure. */
export function DefaultStructure<T extends StackObjectType>(objectType: T): Structures[T];
/**
 * For a plain string the result may be null; callers that pass a known type get its exact
 * structure from the overload above.
 */
export function DefaultStructure(objectType: string): Structure | null;
export function DefaultStructure(objectType: string): Structure | null {
    // Only own keys count, so a name like 'constructor' gives null rather than an inherited
    // function.
    return Object.hasOwn(DEFAULTS, objectType) ? DEFAULTS[objectType as StackObjectType]() : null;
}
