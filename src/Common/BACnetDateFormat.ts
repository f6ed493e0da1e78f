/**
 * Decoded dates and times as they are shown, with every unspecified and special value (clause 20.2.12) said in words.
 * Months read as names, so that day and month can't be mistaken for each other.
 */

import { ParseHexBuffer } from './taskParameters';
import { isRecord } from './Unknown';

/**
 * Stands for "any" in each date and time octet, the year included, so it must be tested before the
 * year offset is added: 255 would otherwise read as 2155.
 */
export const UNSPECIFIED = 255;
export const WILDCARD = '*';

export const MONTH_NAMES: readonly string[] =
    'January February March April May June July August September October November December'.split(' ');
/**
 * January is at index 0: a BACnet month needs 1 subtracted, a month from getMonth() fits as it is.
 */
export const MONTH_ABBREVIATIONS: readonly string[] = MONTH_NAMES.map(name => name.slice(0, 3));
/** Weekday 1 comes first. */
export const WEEKDAY_NAMES: readonly string[] = 'Monday Tuesday Wednesday Thursday Friday Saturday Sunday'.split(' ');
export const WEEKDAY_ABBREVIATIONS: readonly string[] = WEEKDAY_NAMES.map(name => name.slice(0, 3));

type Words = Readonly<Record<number, string>>;

export const WEEK_OF_MONTH: Words = {
    1: 'days 1-7',
    2: 'days 8-14',
    3: 'days 15-21',
    4: 'days 22-28',
    5: 'days 29-31',
    6: 'last 7 days',
    7: 'the 7 days before the last 7',
    8: 'the 7 days before those',
    9: 'the 7 days before those again',
};

const SPECIAL_MONTHS: Words = { 13: 'Odd months', 14: 'Even months', [UNSPECIFIED]: WILDCARD };
/**
 * The highest special values here and in SPECIAL_MONTHS, 34 and 14, are also the limits that
 * FormatBACnetDate checks against.
 */
const SPECIAL_DAYS: Words = { 32: 'Last day', 33: 'Odd days', 34: 'Even days', [UNSPECIFIED]: WILDCARD };

export const twoDigits = (value: unknown): string => String(value).padStart(2, '0');
/**
 * A missing octet reads as "00", not as the wildcard.
 */
export const twoDigitsOrAny = (octet: unknown = 0): string => (Number(octet) === UNSPECIFIED ? WILDCARD : twoDigits(octet));

const fieldOf = (node: unknown, name: string) => (isRecord(node) ? node[name] : undefined);
const textOf = (node: unknown, name = '_text') => String(fieldOf(node, name) ?? '');
/**
 * 255 passes whatever the limit is; 0 and fractions don't.
 */
const isPart = (value: number, last: number) => value === UNSPECIFIED || (Number.isInteger(value) && value >= 1 && value <= last);

/** The first of the fields that holds a number. */
function numericPart(node: unknown, ...names: string[]): number | undefined {
    // Blank text has to be ruled out first, because Number('') is 0 and an empty field would pass
    // for a real zero.
    const text = names.map(name => textOf(node, name).trim()).find(text => text !== '' && Number.isFinite(Number(text)));
    return text === undefined ? undefined : Number(text);
}

/** The weekday's name, when the date has one. */
function Weekday(node: unknown): string | undefined {
    const weekday = numericPart(node, '_weekday', '_dayOfWeek');
    // A number settles it: 255 finds no name, and the text is then not consulted.
    if (weekday !== undefined) return WEEKDAY_NAMES[weekday - 1];
    // Without a number, the part after the last comma counts, if it is exactly a full weekday
    // name.
    const written = textOf(node).split(',').at(-1)?.trim();
    return WEEKDAY_NAMES.find(name => name === written);
}

/**
 * A full year wins if there is one. Otherwise 117 is taken as an offset and gives 2017, while 2017
 * stays as it is.
 */
const YearText = (node: unknown, year: number) =>
    year === UNSPECIFIED ? WILDCARD : (numericPart(node, '_yearFull') ?? (year >= 1900 ? year : year + 1900));
const MonthText = (month: number) => SPECIAL_MONTHS[month] ?? MONTH_ABBREVIATIONS[month - 1];
const DayText = (day: number) => SPECIAL_DAYS[day] ?? twoDigits(day);

/** "2017-Jan-06 (Fri)", "*-Dec-25", "Any Monday". */
export function FormatBACnetDate(node: unknown): string {
    const year = numericPart(node, '_year', '_yearFull');
    const month = numericPart(node, '_month');
    const day = numericPart(node, '_day');
    if (year === undefined || month === undefined || day === undefined) return textOf(node);
    if (!isPart(month, 14) || !isPart(day, 34)) return `Invalid date (month ${month}, day ${day})`;

    const weekday = Weekday(node);
    // With no year, month or day, only the weekday is left to tell: "Any Monday", or "Any date"
    // without one.
    if ([year, month, day].every(part => part === UNSPECIFIED)) return `Any ${weekday ?? 'date'}`;
    // Year 117, month 1, day 6 and weekday 5 give "2017-Jan-06 (Fri)".
    return `${YearText(node, year)}-${MonthText(month)}-${DayText(day)}${weekday ? ` (${weekday.slice(0, 3)})` : ''}`;
}

export const FormatBACnetDateRange = (startDate: unknown, endDate: unknown): string =>
    `${FormatBACnetDate(startDate)} to ${FormatBACnetDate(endDate)}`;

/**
 * The hundredths may come under either of two names.
 */
const TIME_PARTS = [['_hour'], ['_minute'], ['_second'], ['_hundredthSeconds', '_hundredthSecond']];

/** "07:30:**.**", "Any time". */
export function FormatBACnetTime(node: unknown): string {
    // Missing parts drop out, so a short list means an incomplete time, and its own text is shown
    // instead.
    const parts = TIME_PARTS.flatMap(names => numericPart(node, ...names) ?? []);
    if (parts.length < TIME_PARTS.length) return textOf(node);
    if (parts.every(part => part === UNSPECIFIED)) return 'Any time';
    // A fully specified time keeps the text it came with; only wildcards or a lack of text make it
    // be put together here.
    if (!parts.includes(UNSPECIFIED) && textOf(node)) return textOf(node);
    const [hour, minute, second, hundredths] = parts.map(part => (part === UNSPECIFIED ? '**' : twoDigits(part)));
    return `${hour}:${minute}:${second}.${hundredths}`;
}

export const FormatBACnetDateTime = (node: unknown): string =>
    [FormatBACnetDate(fieldOf(node, 'Date')), FormatBACnetTime(fieldOf(node, 'Time'))].filter(Boolean).join(' ');

/** "Monday, last 7 days, any month". */
export function FormatWeekNDay(node: unknown): string {
    const text = textOf(node) || textOf(node, '_value');
    // Three octets in the order month, week, weekday: 255, 6, 1 gives "Monday, last 7 days, any
    // month".
    const [month, week, day] = ParseHexBuffer(text, 3) ?? [];
    if (month === undefined || week === undefined || day === undefined) return text || 'Unknown';

    // 13 lies past the twelve names and becomes "odd months", in lower case because it stands
    // mid-sentence.
    const monthName = MONTH_NAMES[month - 1] ?? SPECIAL_MONTHS[month]?.toLowerCase();
    return [
        day === UNSPECIFIED ? 'Any weekday' : (WEEKDAY_NAMES[day - 1] ?? `Weekday ${day}`),
        week === UNSPECIFIED ? 'any week' : (WEEK_OF_MONTH[week] ?? `week ${week}`),
        month === UNSPECIFIED ? 'any month' : (monthName ?? `month ${month}`),
    ].join(', ');
}

/** "07:58:32" in local time. */
export const ClockText = (time: Date): string => time.toTimeString().slice(0, 8);

/** As the user's locale writes it; empty for what is no time. */
export function LocalTimeOfDay(timestamp: number | string): string {
    const time = new Date(timestamp);
    return Number.isNaN(time.getTime()) ? '' : time.toLocaleTimeString();
}

/** "2026-Sep-30 07:58:32" in local time; empty for what is no time. */
export function FormatJsTimestamp(timestamp: number | string | Date | null | undefined): string {
    // NaN makes the date invalid. A bare null would turn into the start of 1970.
    const time = new Date(timestamp ?? Number.NaN);
    if (Number.isNaN(time.getTime())) return '';
    return `${time.getFullYear()}-${MONTH_ABBREVIATIONS[time.getMonth()]}-${twoDigits(time.getDate())} ${ClockText(time)}`;
}
