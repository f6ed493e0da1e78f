import type { BACnetDate, BACnetTime } from '../../Codec/Primitives';
import type { ValueOf } from '../../Codec/Type';
import type { calendarEntry, dateRange } from '../../Types/Schedules';
import { ANY } from '../Model/Dates';
import { isWhole } from '../Model/Device';
import { errorCodes, Refusal } from '../Model/Refusal';

// Days and times as the system's calls give them and as it saves what peers have written: calendar years, 0 for any.

export type CalendarEntry = ValueOf<typeof calendarEntry>;
type DateRange = ValueOf<typeof dateRange>;

const FIRST_YEAR = 1900;
const LAST_YEAR = FIRST_YEAR + ANY - 1;
const LAST_MONTH_PATTERN = 14;
const LAST_DAY_PATTERN = 34;

const isFrom1 = (value: number, highest: number) => value === ANY || (isWhole(value, highest) && value > 0);

function isDate({ year, month, day, weekday }: BACnetDate): boolean {
    return isWhole(year, ANY) && isFrom1(month, LAST_MONTH_PATTERN) && isFrom1(day, LAST_DAY_PATTERN) && isFrom1(weekday, 7);
}

/** Either end is a day without patterns, unless its year is open. */
export function isDateRange({ startDate, endDate }: DateRange): boolean {
    return [startDate, endDate].every(date => isDate(date) && (date.year === ANY || (date.month <= 12 && date.day <= 31)));
}

export function isCalendarEntry(entry: CalendarEntry): boolean {
    if ('date' in entry) return isDate(entry.date);
    if ('dateRange' in entry) return isDateRange(entry.dateRange);
    const [month = 0, week = 0, weekday = 0] = entry.weekNDay;
    return entry.weekNDay.length === 3 && isFrom1(month, LAST_MONTH_PATTERN) && isFrom1(week, 9) && isFrom1(weekday, 7);
}

export function requireEntry(entry: CalendarEntry): void {
    if (!isCalendarEntry(entry)) throw new Refusal(errorCodes.valueOutOfRange);
}

/** A day of the system's calls. One that can't be a date has a year that none of the checks lets through. */
export function dateOf(year: number, month: number, day: number, weekday = ANY): BACnetDate {
    const isYear = isWhole(year, LAST_YEAR) && (year === 0 || year >= FIRST_YEAR);
    return { year: year === 0 ? ANY : isYear ? year - FIRST_YEAR : NaN, month, day, weekday };
}

/** Start year, month and day, end year, month and day, then the weekday of either: it only goes with the date. */
export type DateRangeArguments = [number, number, number, number, number, number, startWeekday?: number, endWeekday?: number];

export function dateRangeOf([
    startYear,
    startMonth,
    startDay,
    endYear,
    endMonth,
    endDay,
    ...weekdays
]: DateRangeArguments): DateRange {
    const [startWeekday, endWeekday] = weekdays;
    return {
        startDate: dateOf(startYear, startMonth, startDay, startWeekday),
        endDate: dateOf(endYear, endMonth, endDay, endWeekday),
    };
}

/** Undefined when a number is no octet. */
export function weekNDayOf(...pattern: [month: number, week: number, weekday: number]): CalendarEntry | undefined {
    return pattern.every(octet => isWhole(octet, ANY)) ? { weekNDay: Uint8Array.from(pattern) } : undefined;
}

export function savedDate({ year, month, day, weekday }: BACnetDate) {
    return { year: year === ANY ? 0 : year + FIRST_YEAR, month, day, ...(weekday !== ANY && { weekday }) };
}

export function savedTime({ hour, minute, second, hundredths }: BACnetTime) {
    return { hour, minute, second, hundredthSecond: hundredths };
}

export function savedEntry(entry: CalendarEntry) {
    if ('date' in entry) return { kind: 'date', date: { ...savedDate(entry.date), weekday: entry.date.weekday } };
    if ('dateRange' in entry) {
        return { kind: 'range', start: savedDate(entry.dateRange.startDate), end: savedDate(entry.dateRange.endDate) };
    }
    const [month, weekOfMonth, dayOfWeek] = entry.weekNDay;
    return { kind: 'weekNDay', month, weekOfMonth, dayOfWeek };
}
