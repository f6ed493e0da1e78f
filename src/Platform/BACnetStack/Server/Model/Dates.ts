import type { BACnetDate, BACnetTime } from '../../Codec/Primitives';
import type { ValueOf } from '../../Codec/Type';
import type { calendarEntry, dateRange } from '../../Types/Schedules';

// Whether a day or a time meets a pattern (clauses 20.2.12 and 21). The days and times looked at have every field.

export const ANY = 255;
const ODD_MONTHS = 13;
const EVEN_MONTHS = 14;
const LAST_DAY = 32;
const ODD_DAYS = 33;
const EVEN_DAYS = 34;
/** Weeks of a month: 1 to 5 from its first day on, 6 to 9 from its last day back, 7 days each. */
const LAST_WEEK = 6;

export function daysInMonth({ year, month }: Pick<BACnetDate, 'year' | 'month'>): number {
    return new Date(Date.UTC(year + 1900, month, 0)).getUTCDate();
}

function matchesMonth(pattern: number, month: number): boolean {
    if (pattern === ODD_MONTHS) return month % 2 === 1;
    if (pattern === EVEN_MONTHS) return month % 2 === 0;
    return pattern === ANY || pattern === month;
}

function matchesDay(pattern: number, date: BACnetDate): boolean {
    if (pattern === LAST_DAY) return date.day === daysInMonth(date);
    if (pattern === ODD_DAYS) return date.day % 2 === 1;
    if (pattern === EVEN_DAYS) return date.day % 2 === 0;
    return pattern === ANY || pattern === date.day;
}

const matches = (pattern: number, value: number) => pattern === ANY || pattern === value;

export function matchesDate(pattern: BACnetDate, date: BACnetDate): boolean {
    return (
        matches(pattern.year, date.year) &&
        matchesMonth(pattern.month, date.month) &&
        matchesDay(pattern.day, date) &&
        matches(pattern.weekday, date.weekday)
    );
}

/** Days in their order. What the one leaves open is as in the other: an end without any field is open. */
function dayNumber({ year, month, day }: BACnetDate, other: BACnetDate): number {
    const either = (own: number, others: number) => (own === ANY ? others : own);
    return (either(year, other.year) * 13 + either(month, other.month)) * 33 + either(day, other.day);
}

export function isInRange({ startDate, endDate }: ValueOf<typeof dateRange>, date: BACnetDate): boolean {
    const day = dayNumber(date, date);
    return dayNumber(startDate, date) <= day && day <= dayNumber(endDate, date);
}

function matchesWeek(pattern: number, date: BACnetDate): boolean {
    if (pattern === ANY) return true;
    if (pattern < LAST_WEEK) return Math.ceil(date.day / 7) === pattern;
    return Math.floor((daysInMonth(date) - date.day) / 7) === pattern - LAST_WEEK;
}

export function matchesEntry(entry: ValueOf<typeof calendarEntry>, date: BACnetDate): boolean {
    if ('date' in entry) return matchesDate(entry.date, date);
    if ('dateRange' in entry) return isInRange(entry.dateRange, date);
    const [month, week, weekday] = entry.weekNDay as unknown as [number, number, number];
    return matchesMonth(month, date.month) && matchesWeek(week, date) && matches(weekday, date.weekday);
}

/** For comparing the times of one day. */
export function hundredthsOfDay({ hour, minute, second, hundredths }: BACnetTime): number {
    return ((hour * 60 + minute) * 60 + second) * 100 + hundredths;
}
