/*
 * Keeps a list of dates and is active on the days that one of them matches. Reading the present
 * value works it out from the device's local date, whereas subscribers depend on report, which
 * runs every minute and after each change of the list. Entries arrive from peers through the
 * element list and from the system through the functions at the end, and both ways have the same
 * limit.
 */
import { boolean, type BACnetDate } from '../../Codec/Primitives';
import { calendarEntry } from '../../Types/Schedules';
import { matchesEntry } from '../Model/Dates';
import { properties } from '../Model/PropertyNumbers';
import {
    dateOf,
    dateRangeOf,
    isCalendarEntry,
    requireEntry,
    savedEntry,
    weekNDayOf,
    type CalendarEntry,
    type DateRangeArguments,
} from '../Properties/CalendarEntries';
import { elements } from '../Properties/ElementLists';
import { heldType, value, type At, type Building } from '../Properties/HeldType';
import { everyMinute, localTime } from '../Properties/LocalTime';

interface Calendar {
    readonly dateList: CalendarEntry[];
    /** The Present_Value that was reported last. */
    reported: boolean;
}

const MOST_DATES = 1000;

/**
 * Takes any date, not just today's. An empty list is active on no day.
 */
export function isActiveOn({ state }: At<Calendar>, date: BACnetDate): boolean {
    return state.dateList.some(entry => matchesEntry(entry, date));
}

/**
 * Worked out on each read, so just after midnight a reader can see the new value before the next
 * minute's report.
 */
function isToday(at: At<Calendar>): boolean {
    const { object, hosting } = at;
    return isActiveOn(at, localTime(hosting.callbacks, object.device, hosting.transport.now()).date);
}

function report(at: At<Calendar>): void {
    const now = isToday(at);
    // Stays quiet unless the value turns: a first entry for today is reported, a second one for
    // the same day is not.
    if (now === at.state.reported) return;
    at.state.reported = now;
    at.hosting.changes.changed(at.object, properties.presentValue);
}

/** Clause 12.9. */
export const calendar = heldType<Calendar>({
    type: 6,
    // False fits the empty list, so a new calendar has nothing to report until a date matches.
    begin(object, hosting) {
        const state = { dateList: [], reported: false };
        // The timer is cancelled with the object; otherwise it would go on reporting for one that
        // is gone.
        object.endings.push(everyMinute(hosting, () => report({ object, state, hosting })));
        return state;
    },
    rows: {
        [properties.presentValue]: value(boolean, isToday),
        [properties.dateList]: elements({
            type: calendarEntry,
            of: ({ dateList }) => dateList,
            most: MOST_DATES,
            check: requireEntry,
            saved: savedEntry,
            changed: report,
        }),
    },
});

export function calendarFunctions(building: Building) {
    const add = (device: number, instance: number, entry: CalendarEntry | undefined) =>
        building.change(calendar, device, instance, at => {
            // Refuses an entry that couldn't be made or isn't valid, and any beyond the
            // thousandth, before the list is touched.
            if (!entry || !isCalendarEntry(entry) || at.state.dateList.length >= MOST_DATES) return false;
            at.state.dateList.push(entry);
            // An entry that covers today must show at once and not wait for the minute to pass.
            report(at);
            return true;
        });
    return {
        AddCalendarObject: (device: number, instance: number): boolean => building.change(calendar, device, instance, () => true),

        AddCalendarDateEntry: (
            device: number,
            instance: number,
            year: number,
            month: number,
            day: number,
            weekday: number,
        ): boolean => add(device, instance, { date: dateOf(year, month, day, weekday) }),

        AddCalendarDateRangeEntry: (device: number, instance: number, ...range: DateRangeArguments): boolean =>
            add(device, instance, { dateRange: dateRangeOf(range) }),

        AddCalendarWeekNDayEntry: (
            device: number,
            instance: number,
            month: number,
            weekOfMonth: number,
            dayOfWeek: number,
        ): boolean => add(device, instance, weekNDayOf(month, weekOfMonth, dayOfWeek)),
    };
}
