/*
 * Gives the system its calls for creating Schedules and filling them step by step. Arguments are
 * turned into encoded values, dates or references, then applied by a change function that build
 * runs on the object's state; bad ones are answered with false. Order matters to the caller: a
 * time value is compared with the default of that moment, so the default comes first, and an
 * exception must be added before its time values, which need the index it returned.
 */
import { HIGHEST_INSTANCE } from '../../Codec/Primitives';
import { isObjectIdentifier, isWhole } from '../Model/Device';
import {
    dateOf,
    dateRangeOf,
    isCalendarEntry,
    isDateRange,
    weekNDayOf,
    type CalendarEntry,
    type DateRangeArguments,
} from '../Properties/CalendarEntries';
import type { Building } from '../Properties/HeldType';
import { PRIORITIES } from '../Properties/Reading';
import { referenceOf, type ReferenceArguments } from '../Properties/References';
import { CALENDAR, followSoon, MOST_EXCEPTIONS, schedule, type Schedule, type SpecialEvent } from './Schedule';
import { fits, isTime, MOST_TIME_VALUES, valueOf, type TimeValue, type ValueArguments } from './ScheduleValues';

/**
 * Per schedule; a further reference is refused.
 */
const MOST_REFERENCES = 64;

type TimeValueArguments = [hour: number, minute: number, second: number, hundredths: number, ...ValueArguments];
/** A day or the start of a range, and the end: year, month, day and weekday each. */
type EntryArguments = [number, number, number, number, number, number, number, number];

/**
 * Index 0 is also that of a real first exception, so a caller has to look at success before using
 * it.
 */
const NO_EXCEPTION = { success: false, exceptionIndex: 0 };

/** Kind 0: a date, 1: a range, 2: a week and day. */
function entryOf(kind: number, [year, month, day, weekday, ...end]: EntryArguments): CalendarEntry | undefined {
    if (kind === 0) return { date: dateOf(year, month, day, weekday) };
    // The arguments put each weekday after its own date, while dateRangeOf wants both dates first
    // and then both weekdays: y, m, d, w, Y, M, D, W becomes y, m, d, Y, M, D, w, W.
    if (kind === 1) return { dateRange: dateRangeOf([year, month, day, end[0], end[1], end[2], weekday, end[3]]) };
    // The year and the last four numbers go unused for this kind; any other kind gives undefined.
    return kind === 2 ? weekNDayOf(month, day, weekday) : undefined;
}

/** The system's calls that build a Schedule. */
export function scheduleFunctions(building: Building) {
    /** Each call that changes the object lets it begin anew. */
    const build = (device: number, instance: number, change: (state: Schedule) => boolean): boolean =>
        building.change(schedule, device, instance, at => {
            // A refused change leaves the last written value and the pending run alone.
            if (!change(at.state)) return false;
            // Makes the coming run write the references even if the value is unchanged; a
            // reference just added would otherwise get nothing.
            at.state.written = undefined;
            followSoon(at);
            return true;
        });
    const addTimeValue = (
        { scheduleDefault }: Schedule,
        list: TimeValue[] | undefined,
        [hour, minute, second, hundredths, ...given]: TimeValueArguments,
    ): boolean => {
        const time = { hour, minute, second, hundredths };
        const value = valueOf(given);
        // The list is undefined when the day or exception index doesn't exist. A Null fits any
        // default; an Unsigned doesn't fit a REAL one. All is checked before the push, so a
        // refusal adds nothing.
        if (!list || !value || !isTime(time) || list.length >= MOST_TIME_VALUES || !fits(value, scheduleDefault)) return false;
        list.push({ time, value });
        return true;
    };
    const addException = (device: number, instance: number, period: SpecialEvent['period'], eventPriority: number) => {
        let exceptionIndex = 0;
        // The index leaves the change function through the outer variable, because build returns
        // only a boolean; after a refusal it is still 0.
        const success = build(device, instance, ({ exceptions }) => {
            if (!isWhole(eventPriority, PRIORITIES) || eventPriority < 1 || exceptions.length >= MOST_EXCEPTIONS) return false;
            // push returns the new length: for the third exception 3, hence index 2.
            exceptionIndex = exceptions.push({ period, listOfTimeValues: [], eventPriority }) - 1;
            return true;
        });
        return { success, exceptionIndex };
    };
    return {
        AddScheduleObject: (device: number, instance: number): boolean => build(device, instance, () => true),

        SetScheduleDefault: (device: number, instance: number, ...given: ValueArguments): boolean =>
            build(device, instance, state => {
                // Undefined for a datatype that can't be saved or a number out of its range; the
                // old default then stays.
                const scheduleDefault = valueOf(given);
                if (!scheduleDefault) return false;
                state.scheduleDefault = scheduleDefault;
                return true;
            }),

        // The day is an index, 0 for Monday to 6 for Sunday, one less than the weekday that
        // valueAt starts from.
        AddScheduleWeeklyTimeValue: (device: number, instance: number, day: number, ...given: TimeValueArguments): boolean =>
            build(device, instance, state => addTimeValue(state, state.weekly[day]?.daySchedule, given)),

        // Only the form of the identifier is checked, so the Calendar may be added later. Until
        // then isInEffect treats the event as not in effect.
        AddScheduleExceptionEventWithCalendarReference: (
            device: number,
            instance: number,
            calendarInstance: number,
            priority: number,
        ) =>
            isObjectIdentifier(CALENDAR, calendarInstance)
                ? addException(device, instance, { calendarReference: { type: CALENDAR, instance: calendarInstance } }, priority)
                : NO_EXCEPTION,

        AddScheduleExceptionEventWithCalendarEntry: (
            device: number,
            instance: number,
            kind: number,
            ...given: [...EntryArguments, priority: number]
        ) => {
            // The priority comes last; popping it leaves exactly the eight numbers that entryOf
            // takes.
            const priority = given.pop()!;
            const calendarEntry = entryOf(kind, given as unknown as EntryArguments);
            return calendarEntry && isCalendarEntry(calendarEntry)
                ? addException(device, instance, { calendarEntry }, priority)
                : NO_EXCEPTION;
        },

        // The index is the zero-based one returned when the exception was added.
        AddScheduleExceptionTimeValue: (
            device: number,
            instance: number,
            exceptionIndex: number,
            ...given: TimeValueArguments
        ): boolean =>
            build(device, instance, state => addTimeValue(state, state.exceptions[exceptionIndex]?.listOfTimeValues, given)),

        SetScheduleEffectivePeriod: (device: number, instance: number, ...range: DateRangeArguments): boolean =>
            build(device, instance, state => {
                const period = dateRangeOf(range);
                // Tested before it is assigned, so a bad range leaves the old period in place.
                if (!isDateRange(period)) return false;
                state.effectivePeriod = period;
                return true;
            }),

        SetSchedulePriorityForWriting: (device: number, instance: number, priority: number): boolean =>
            build(device, instance, state => {
                // isWhole sets the upper bound; 0 has to be ruled out separately.
                if (!isWhole(priority, PRIORITIES) || priority < 1) return false;
                state.priority = priority;
                return true;
            }),

        AddScheduleObjectPropertyReference: (
            device: number,
            instance: number,
            ofDevice: number,
            ...given: ReferenceArguments
        ): boolean =>
            build(device, instance, ({ references }) => {
                // Only HIGHEST_INSTANCE is accepted as the device, so even the schedule's own
                // device number is refused. References are written within the device that holds
                // the schedule.
                const reference = ofDevice === HIGHEST_INSTANCE ? referenceOf(given) : undefined;
                if (!reference || references.length >= MOST_REFERENCES) return false;
                references.push(reference);
                return true;
            }),
    };
}
