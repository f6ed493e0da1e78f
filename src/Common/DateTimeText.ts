/** Dates and times as they are typed on every page, with "*" for any field. */
import { twoDigits } from './BACnetDateFormat';
import { DATE_FORM, TIME_FORM } from './WireDateTime';

/** The octet for "any", clauses 20.2.12 and 20.2.13. */
export const ANY = 0xff;
export const FIRST_YEAR = 1900;
export const LAST_YEAR = 2154;

/** The digits behind the point, read as a decimal: ".5" is 50 and ".999" is 99. */
export function FractionToHundredths(digits: string): number {
    return Math.floor(Number(digits.slice(0, 3).padEnd(3, '0')) / 10);
}

/** Monday 1 to Sunday 7; undefined for a day that the calendar doesn't have. */
export function WeekdayOf(year: number, month: number, day: number): number | undefined {
    const date = new Date(Date.UTC(year, month - 1, day));
    return date.getUTCMonth() === month - 1 && date.getUTCDate() === day ? date.getUTCDay() || 7 : undefined;
}

const isAnyOrWithin = (field: string, min: number, max: number) =>
    field === '*' || (Number(field) >= min && Number(field) <= max);
const octetOf = (field: string, offset = 0) => (field === '*' ? ANY : Number(field) - offset);

/** The four octets of a date, or the sentence that says why the text is none. */
export function DateOctets(text: string): Uint8Array | string {
    const [, year, month, day, typedWeekday] = DATE_FORM.exec(text) ?? [];
    if (!year || !month || !day) return 'Date must look like 2026-09-16 or 2026-09-16 (3); use * for any.';
    if (!isAnyOrWithin(year, FIRST_YEAR, LAST_YEAR) || !isAnyOrWithin(month, 1, 14) || !isAnyOrWithin(day, 1, 34)) {
        return `Date has a year, month or day out of range: ${text}`;
    }
    let actual: number | undefined;
    // Months above 12 and days above 31 are the patterns for odd, even and last.
    if (octetOf(month) <= 12 && octetOf(day) <= 31) {
        const leapYear = 2000;
        const weekday = WeekdayOf(year === '*' ? leapYear : Number(year), Number(month), Number(day));
        if (weekday === undefined) return `Date doesn't exist: ${text}`;
        if (year !== '*') actual = weekday;
    }
    if (typedWeekday && !isAnyOrWithin(typedWeekday, 1, 7)) return `Date weekday must be 1 (Monday) to 7 (Sunday) or *: ${text}`;
    const weekday = typedWeekday ? octetOf(typedWeekday) : (actual ?? ANY);
    if (actual !== undefined && weekday !== ANY && weekday !== actual) {
        return `Date weekday ${weekday} doesn't match the date, which is weekday ${actual}: ${text}`;
    }
    return Uint8Array.of(octetOf(year, FIRST_YEAR), octetOf(month), octetOf(day), weekday);
}

/** Hour, minute, second and hundredths. What is left out is "any" behind a field that is, and else 0. */
function timeFields(text: string): [string, string, string, string] | undefined {
    const [, hour, minute, typedSecond, fraction] = TIME_FORM.exec(text) ?? [];
    if (!hour || !minute) return undefined;
    const omitted = text.includes('*') ? '*' : '00';
    const hundredths = fraction && fraction !== '*' ? twoDigits(FractionToHundredths(fraction)) : fraction;
    return [hour, minute, typedSecond ?? omitted, hundredths ?? omitted];
}

/** The four octets of a time, or the sentence that says why the text is none. */
export function TimeOctets(text: string): Uint8Array | string {
    const fields = timeFields(text);
    if (!fields) return 'Time must look like 16:25:50.90; use * for any.';
    const [hour, minute, second] = fields;
    const fits = isAnyOrWithin(hour, 0, 23) && isAnyOrWithin(minute, 0, 59) && isAnyOrWithin(second, 0, 59);
    return fits ? Uint8Array.from(fields, field => octetOf(field)) : `Time has a field out of range: ${text}`;
}

// The stack's own parser of written values takes digits only, with 255 for any.
const STACK_ANY = String(ANY);

export function WildcardDateForStack(text: string): string | null {
    const [, year, month, day, weekday = '*'] = DATE_FORM.exec(text.trim()) ?? [];
    return year && text.includes('*') ? `${year}-${month}-${day} (${weekday})`.replaceAll('*', STACK_ANY) : null;
}

/** With all four fields, as the stack's parser wants them; null when the text is no time. */
export function TimeForStack(text: string): string | null {
    const fields = timeFields(text.trim());
    return fields ? `${fields.slice(0, 3).join(':')}.${fields[3]}`.replaceAll('*', STACK_ANY) : null;
}

export function WildcardTimeForStack(text: string): string | null {
    return text.includes('*') ? TimeForStack(text) : null;
}
