/*
 * Works out the value of a Schedule from its exceptions, its weekly days and its default, and
 * writes it to the referenced properties when it changes. Changes to the lists or the effective
 * period end in followSoon, which replaces the pending run with one that renews the watches and
 * calls follow. Each follow books the next, so a schedule has one run pending at a time. Two
 * remembered values steer it: present decides whether a change is reported, written whether the
 * references are written.
 */
import { unsigned, type BACnetDate } from '../../Codec/Primitives';
import { isSame } from '../../Codec/Octets';
import type { ValueOf } from '../../Codec/Type';
import { deviceObjectPropertyReference } from '../../Types/Common';
import { dailySchedule, dateRange, specialEvent } from '../../Types/Schedules';
import { oneValue } from '../../Types/Values';
import { ANY, hundredthsOfDay, isInRange, matchesEntry } from '../Model/Dates';
import { findObject } from '../Model/Device';
import type { Cancel } from '../Model/Due';
import { properties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal } from '../Model/Refusal';
import { dateRangeOf, isDateRange, requireEntry, savedDate, savedEntry } from '../Properties/CalendarEntries';
import { elements } from '../Properties/ElementLists';
import { heldType, isOutOfService, triedValue, value, values, type At } from '../Properties/HeldType';
import { localTime, type DateTime } from '../Properties/LocalTime';
import { PRIORITIES } from '../Properties/Reading';
import { writeReference, type Reference } from '../Properties/References';
import { calendar, isActiveOn } from './Calendar';
import { checkTimeValues, datatypeOf, NULL, savedTimeValues, valueOf, type TimeValue } from './ScheduleValues';

export type SpecialEvent = ValueOf<typeof specialEvent>;
type DailySchedule = ValueOf<typeof dailySchedule>;

export interface Schedule {
    /**
     * Encoded with its tag. Its datatype binds the time values, Nulls excepted; while it is Null,
     * the datatype is still unsettled.
     */
    scheduleDefault: Uint8Array;
    /** Monday first. */
    readonly weekly: DailySchedule[];
    /**
     * Order matters: of events with equal priority, valueAt takes the first that applies.
     */
    readonly exceptions: SpecialEvent[];
    effectivePeriod: ValueOf<typeof dateRange>;
    /**
     * From 1 to PRIORITIES; it goes along with each write to the references.
     */
    priority: number;
    readonly references: Reference[];
    /** The Present_Value that was worked out last. */
    present: Uint8Array | undefined;
    /** What the references have been given; undefined when they are to be written whatever the value is. */
    written: Uint8Array | undefined;
    /**
     * Cancels the pending run. It must be callable at any time, so it starts as a function that
     * does nothing.
     */
    next: Cancel;
    /** On the Calendars and references that it names. */
    watches: Cancel[];
}

export const MOST_EXCEPTIONS = 1000;
const DAYS = 7;
export const CALENDAR = calendar.type;

/**
 * An encoded Null is the single octet 0x00, so no decoding is needed. A false BOOLEAN is 0x10 and
 * doesn't match.
 */
const isNull = (value: Uint8Array) => value.length === 1 && value[0] === 0;

/** The latest value that has come by now; of two for one time the last. */
function latest(list: readonly TimeValue[], now: number): Uint8Array | undefined {
    let found: Uint8Array | undefined;
    let since = 0;
    for (const { time, value } of list) {
        const at = hundredthsOfDay(time);
        // The list needn't be sorted. With A at 08:00, B at 17:00 and C at 08:00, noon gives C: A
        // is taken, B is still to come, and C passes because only an earlier time is skipped, not
        // an equal one.
        if (at > now || at < since) continue;
        since = at;
        found = value;
    }
    return found;
}

/**
 * An entry is matched against the date directly; a reference is looked up in the schedule's own
 * device. A Calendar that isn't there counts as not in effect, so the event is passed over without
 * an error.
 */
function isInEffect({ period }: SpecialEvent, date: BACnetDate, { object, hosting }: At<Schedule>): boolean {
    if ('calendarEntry' in period) return matchesEntry(period.calendarEntry, date);
    const named = period.calendarReference.type === CALENDAR && findObject(object.device, period.calendarReference);
    return !!named && isActiveOn(calendar.at(named, hosting), date);
}

/** Clause 12.24.4, except that a Null of the day relinquishes in place of giving way to the default. */
function valueAt(at: At<Schedule>, { date, time }: DateTime): Uint8Array {
    const { exceptions, weekly, scheduleDefault } = at.state;
    const now = hundredthsOfDay(time);
    let special: Uint8Array | undefined;
    // One beyond the lowest priority, so that an event of priority PRIORITIES still gets through
    // the comparison below.
    let priority = PRIORITIES + 1;
    for (const event of exceptions) {
        // A lower number wins, and an equal one doesn't displace the event found before it.
        if (event.eventPriority >= priority) continue;
        const value = latest(event.listOfTimeValues, now);
        // An event whose list has nothing yet today, or has come to a Null, leaves the field to
        // the others. With a Null at priority 3 and 21.0 at priority 9, the result is 21.0.
        if (!value || isNull(value) || !isInEffect(event, date, at)) continue;
        special = value;
        priority = event.eventPriority;
    }
    // Weekday 1 is Monday, at index 0. The operator ?? passes over undefined only, so a Null in
    // the day's list is returned as it stands.
    return special ?? latest(weekly[date.weekday - 1]!.daySchedule, now) ?? scheduleDefault;
}

/**
 * Outside its period or out of service, the schedule neither works out values nor writes them.
 */
const isActive = (at: At<Schedule>, date: BACnetDate) => isInRange(at.state.effectivePeriod, date) && !isOutOfService(at);

const now = ({ object, hosting }: At<Schedule>) => localTime(hosting.callbacks, object.device, hosting.transport.now());

/**
 * Works the value out at the time of reading, so a reader needn't wait for the next run. An
 * inactive schedule shows the last value kept, or its default if there has been none.
 */
function presentValue(at: At<Schedule>): Uint8Array {
    const local = now(at);
    return isActive(at, local.date) ? valueAt(at, local) : (at.state.present ?? at.state.scheduleDefault);
}

/** Seconds to the next time value, but no more than to the next minute: the clock may be set, and summer time begins and ends. */
function secondsToNext({ weekly, exceptions }: Schedule, { date, time }: DateTime): number {
    const since = hundredthsOfDay(time);
    // In hundredths of a second, 6000 to the minute. At 08:00:30 since is 2883000 and next starts
    // at 2886000; a time value at 08:00:45 brings it down to 2884500, which makes 15 seconds. The
    // last minute of a day ends at midnight, so the new weekday is picked up as well.
    let next = since - (since % 6000) + 6000;
    // Exceptions count whether they are in effect or not; at worst that costs a run that changes
    // nothing.
    for (const list of [weekly[date.weekday - 1]!.daySchedule, ...exceptions.map(event => event.listOfTimeValues)]) {
        for (const { time: each } of list) {
            const at = hundredthsOfDay(each);
            // A time equal to the present one has already been counted by latest; taking it here
            // would give a wait of zero.
            if (at > since && at < next) next = at;
        }
    }
    return (next - since) / 100;
}

function writeReferences({ object, state, hosting }: At<Schedule>, value: Uint8Array): void {
    // Kept even without references, or when a referenced object doesn't exist yet: the watch on a
    // reference hands this value over when the object appears.
    state.written = value;
    for (const reference of state.references) writeReference(object.device, reference, value, state.priority, hosting);
}

/** Works the value out, and hands it to the references when it is another one. */
function follow(at: At<Schedule>): void {
    const { object, state, hosting } = at;
    const local = now(at);
    // Booked before the check below, so an inactive schedule keeps waking and notices when its
    // period begins.
    state.next = hosting.due.in(secondsToNext(state, local), () => follow(at));
    if (!isActive(at, local.date)) {
        // Forces a write once the schedule is active again, even if the value is the same as
        // before.
        state.written = undefined;
        return;
    }
    const value = valueAt(at, local);
    // Compared apart from written: after a pause the value may equal present, so no change is
    // reported, while the references still have to be written.
    if (!isSame(value, state.present)) {
        state.present = value;
        hosting.changes.changed(object, properties.presentValue);
    }
    if (!isSame(value, state.written)) writeReferences(at, value);
}

/** What the references are given follows a test value as it would any other (clause 12.24.14). */
function tryValue(at: At<Schedule>, value: Uint8Array): void {
    // Wrapped as a time value at midnight to pass the same checks as a list entry. A refusal is
    // thrown before any state changes.
    checkTimeValues([{ time: { hour: 0, minute: 0, second: 0, hundredths: 0 }, value }], at.state.scheduleDefault);
    at.state.present = value;
    writeReferences(at, value);
}

/** With the next tick: by then the system has made all its calls that build the object. */
export function followSoon(at: At<Schedule>): void {
    // Cancelling first folds a series of changes into one run.
    at.state.next();
    at.state.next = at.hosting.due.in(0, () => {
        // Before follow, so that the watches already match the current exceptions and references
        // when values are written.
        watch(at);
        follow(at);
    });
}

function watch(at: At<Schedule>): void {
    const { object, state, hosting } = at;
    const { device } = object;
    // The old watches must end first, or each change to the schedule would add another set beside
    // them.
    for (const stop of state.watches) stop();
    // A set, because several exceptions may name the same Calendar and one watch on it is enough.
    const calendars = new Set(
        state.exceptions.flatMap(({ period }) => ('calendarReference' in period ? [period.calendarReference.instance] : [])),
    );
    state.watches = [
        hosting.changes.watch(device, { ...object.identifier, property: properties.outOfService }, () => followSoon(at)),
        ...[...calendars].map(instance =>
            hosting.changes.watch(device, { type: CALENDAR, instance, property: properties.presentValue }, () => followSoon(at)),
        ),
        ...state.references.map(reference => {
            // Only an object's appearance matters here, not changes to its property. While written
            // is undefined nothing is handed over.
            const place = { ...reference.objectIdentifier, property: reference.propertyIdentifier };
            return hosting.changes.watch(device, place, what => {
                if (what !== 'appeared' || !state.written) return;
                writeReference(device, reference, state.written, state.priority, hosting);
            });
        }),
    ];
}

/** While there is no default, as in an object that a peer is creating, the first value says of which datatype all are. */
function requireTimeValues(list: readonly TimeValue[], at: At<Schedule>): void {
    const { state, hosting } = at;
    // With a Null default, the list [Null, REAL 21.5] yields datatype 4, and REAL 0 becomes the
    // default. A datatype that can't be saved makes valueOf return undefined; the default then
    // stays Null and the check below refuses the value.
    const first = isNull(state.scheduleDefault) ? list.find(({ value }) => !isNull(value)) : undefined;
    const datatype = first && datatypeOf(first.value);
    const usual = (datatype && valueOf([datatype, 0, 0])) || state.scheduleDefault;
    // Checked before the default is replaced, so a list refused here leaves it as it was.
    checkTimeValues(list, usual);
    if (usual === state.scheduleDefault) return;
    state.scheduleDefault = usual;
    hosting.changedLists.note(at, properties.scheduleDefault, () => [datatype]);
}

function requireEvent({ period, listOfTimeValues, eventPriority }: SpecialEvent, at: At<Schedule>): void {
    const { object } = at;
    requireTimeValues(listOfTimeValues, at);
    if ('calendarEntry' in period) requireEntry(period.calendarEntry);
    else if (period.calendarReference.type !== CALENDAR || !findObject(object.device, period.calendarReference)) {
        throw new Refusal(errorCodes.valueOutOfRange);
    }
    if (eventPriority < 1 || eventPriority > PRIORITIES) throw new Refusal(errorCodes.valueOutOfRange);
}

/**
 * The weekday isn't looked at. An open end is saved as null.
 */
const isOpen = ({ year, month, day }: BACnetDate) => year === ANY && month === ANY && day === ANY;
const savedEnd = (date: BACnetDate) => (isOpen(date) ? null : savedDate(date));

const ALWAYS = dateRangeOf([0, ANY, ANY, 0, ANY, ANY]);

/** Clause 12.24. Our own schedule pages write what peers may write here, so it needs no leave of the system. */
export const schedule = heldType<Schedule>({
    type: 17,
    writable: [properties.weeklySchedule, properties.exceptionSchedule, properties.effectivePeriod],
    begin(object, hosting) {
        const state: Schedule = {
            scheduleDefault: NULL,
            weekly: Array.from({ length: DAYS }, () => ({ daySchedule: [] })),
            exceptions: [],
            effectivePeriod: ALWAYS,
            priority: PRIORITIES,
            references: [],
            present: undefined,
            written: undefined,
            next: () => {},
            watches: [],
        };
        // Without this, the timer and the watches would keep a removed schedule at work.
        object.endings.push(() => {
            state.next();
            for (const stop of state.watches) stop();
        });
        followSoon({ object, state, hosting });
        return state;
    },
    rows: {
        [properties.presentValue]: triedValue(oneValue(), presentValue, tryValue),
        [properties.scheduleDefault]: value(oneValue(), ({ state }) => state.scheduleDefault),
        [properties.priorityForWriting]: value(unsigned, ({ state }) => state.priority),
        [properties.listOfObjectPropertyReferences]: values(deviceObjectPropertyReference, ({ state }) => state.references),
        [properties.effectivePeriod]: value(
            dateRange,
            ({ state }) => state.effectivePeriod,
            (at, period) => {
                // Refused before the state is touched, so the former period stays in force.
                if (!isDateRange(period)) throw new Refusal(errorCodes.valueOutOfRange);
                at.state.effectivePeriod = period;
                const saved = { start: savedEnd(period.startDate), end: savedEnd(period.endDate) };
                at.hosting.changedLists.note(at, properties.effectivePeriod, () => [saved]);
                followSoon(at);
            },
        ),
        [properties.weeklySchedule]: elements({
            type: dailySchedule,
            of: ({ weekly }) => weekly,
            most: DAYS,
            isFixed: true,
            check: ({ daySchedule }, at) => requireTimeValues(daySchedule, at),
            saved: ({ daySchedule }) => savedTimeValues(daySchedule),
            changed: followSoon,
        }),
        [properties.exceptionSchedule]: elements({
            type: specialEvent,
            of: ({ exceptions }) => exceptions,
            most: MOST_EXCEPTIONS,
            // Whatever its dates, an event without time values is passed over by valueAt, so a
            // blank one doesn't alter the result.
            blank: () => ({ period: { calendarEntry: { dateRange: ALWAYS } }, listOfTimeValues: [], eventPriority: PRIORITIES }),
            check: requireEvent,
            // The instance is enough for a reference, since requireEvent admits no type but
            // CALENDAR.
            saved: ({ period, listOfTimeValues, eventPriority }) => ({
                period:
                    'calendarEntry' in period
                        ? savedEntry(period.calendarEntry)
                        : { kind: 'calendar', instance: period.calendarReference.instance },
                priority: eventPriority,
                values: savedTimeValues(listOfTimeValues),
            }),
            changed: followSoon,
        }),
    },
});
