/*
 * Puts days through matchesEntry against calendar entries of three forms: a date pattern, a date
 * range, and a month, week and weekday. Each case pairs an entry with the days that must match and
 * those that must not. The builders turn numbers and ISO texts into entries and days.
 */
import { expect, it } from 'vitest';
import { dateOf, dateRangeOf, type CalendarEntry } from '../Properties/CalendarEntries';
import { matchesEntry } from './Dates';

const day = (text: string) => {
    const date = new Date(`${text}T00:00:00Z`);
    // getUTCDay gives 0 for Sunday, where the patterns expect 7. Reading in UTC keeps the
    // machine's time zone from shifting the day.
    return dateOf(date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate(), date.getUTCDay() || 7);
};
const date = (...fields: [number, number, number, number]): CalendarEntry => ({ date: dateOf(...fields) });
const range = (...fields: [number, number, number, number, number, number]): CalendarEntry => ({
    dateRange: dateRangeOf(fields),
});
/**
 * Weeks from 6 up count back from the month's end: for week 7, 16 February 2024 gives floor((29 -
 * 16) / 7) = 1 = 7 - 6 and matches, while the 23rd gives 0.
 */
const weekNDay = (...octets: [number, number, number]): CalendarEntry => ({ weekNDay: Uint8Array.from(octets) });

it('days meet the patterns of dates, ranges and weeks', () => {
    const cases: [string, CalendarEntry, string, string][] = [
        ['a date', date(2024, 2, 29, 255), '2024-02-29', '2023-02-28 2024-03-01'],
        ['every Christmas', date(0, 12, 25, 255), '2024-12-25 2031-12-25', '2024-12-24'],
        ['the wrong weekday', date(2024, 2, 29, 1), '', '2024-02-29'],
        ['the last day of a month', date(0, 255, 32, 255), '2024-02-29 2023-02-28 2024-04-30', '2024-02-28 2024-05-30'],
        ['odd days of even months', date(0, 14, 33, 255), '2024-02-01 2024-12-31', '2024-02-02 2024-01-01'],
        ['even days of odd months', date(0, 13, 34, 255), '2024-01-02', '2024-01-01 2024-02-02'],
        ['a range', range(2024, 12, 30, 2025, 1, 2), '2024-12-30 2025-01-02', '2024-12-29 2025-01-03 2024-01-01'],
        ['an open end', range(2024, 12, 30, 0, 255, 255), '2024-12-30 2099-01-01', '2024-12-29'],
        ['an open start', range(0, 255, 255, 2024, 12, 30), '1999-12-31 2024-12-30', '2024-12-31'],
        ['every summer', range(0, 6, 1, 0, 8, 31), '2024-06-01 2030-08-31', '2024-05-31 2030-09-01'],
        ['the second Tuesday', weekNDay(255, 2, 2), '2024-10-08 2024-11-12', '2024-10-01 2024-10-15 2024-10-09'],
        ['the last Sunday of March', weekNDay(3, 6, 7), '2024-03-31 2025-03-30', '2024-03-24 2024-04-28'],
        ['days 29 and on', weekNDay(255, 5, 255), '2024-02-29 2024-01-31', '2024-02-28'],
        ['the week before the last', weekNDay(255, 7, 255), '2024-02-16 2024-02-22 2024-01-18', '2024-02-23 2024-02-15'],
    ];
    for (const [what, entry, inside, outside] of cases) {
        // An empty column leaves an empty text after the split, which is no day. The filter keeps
        // the order, so the joined days can be compared with the inside column as text.
        const matching = `${inside} ${outside}`.split(' ').filter(text => text !== '' && matchesEntry(entry, day(text)));
        expect([what, matching.join(' ')]).toEqual([what, inside]);
    }
});
