/*
 * Finds calendar and schedule dates that can never occur, such as 30 February or a date given with
 * the wrong weekday. DateProblem words the reason for one date, EntryProblem applies it to entries
 * of kind date, and HasImpossibleDate searches a whole structure, passing over entries that were
 * already there.
 */
import { MONTH_NAMES, WEEKDAY_NAMES } from '../../../Common/BACnetDateFormat';
import type { CalendarEntry, ScheduleException, Structure } from '../../../Common/Records/ObjectStructures';
import { wireDate } from '../../../Common/WireDateTime';
import { IsEqual } from './Merging';

const ANY = 255;
/**
 * With any year allowed, 29 February has to pass, so the month is measured in a leap year.
 */
const LEAP_YEAR = 2000;

/** Why such a day never comes; the empty text for one that does, patterns included. */
export function DateProblem(date: Partial<Record<'year' | 'month' | 'day' | 'weekday', unknown>>): string {
    const [year, month, day, weekday] = [date.year, date.month, date.day, date.weekday ?? ANY].map(Number);
    const name = MONTH_NAMES[month! - 1];
    // A month without a name or a day above 31 is a pattern, not a single day, and is let through.
    if (!name || day! > 31) return '';
    const isAnyYear = year === 0 || year === ANY;
    const text = `${day} ${name}${isAnyYear ? '' : ` ${year}`}`;
    // Date.UTC counts months from 0, so day 0 of index `month` is the last day of the month meant:
    // 2023 and 2 give 28.
    const days = new Date(Date.UTC(isAnyYear ? LEAP_YEAR : year!, month!, 0)).getUTCDate();
    if (day! > days) return `There is no ${text}.`;
    const real = wireDate(year!, month!, day!).weekday;
    return isAnyYear || weekday === ANY || weekday === real ? '' : `${text} is a ${WEEKDAY_NAMES[real - 1]}.`;
}

export const EntryProblem = (entry: CalendarEntry | ScheduleException['period']): string =>
    entry.kind === 'date' ? DateProblem(entry.date) : '';

function periodsOf(structure: Structure | null = null) {
    const dates = structure && 'dateList' in structure ? structure.dateList : [];
    const exceptions = structure && 'exceptions' in structure ? structure.exceptions : [];
    return [...dates, ...exceptions.map(({ period }) => period)];
}

/** Whether one of a Calendar's or a schedule's dates never comes, of those that it didn't have before. */
export function HasImpossibleDate(structure: Structure | null, before?: Structure | null): boolean {
    const held = periodsOf(before);
    return periodsOf(structure).some(entry => EntryProblem(entry) !== '' && !held.some(each => IsEqual(each, entry)));
}
