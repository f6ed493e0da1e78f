/** Devices take a period that ends before it begins, and it never holds. Its page warns of that, and sends it all the same. */
import { ANY, DateOctets, TimeOctets } from '../../../../Common/DateTimeText';
import { isRecord } from '../../../../Common/Unknown';
import { textOf } from '../../Wording/Words';
import type { CommandForm } from '../Conditions';

type Row = Readonly<CommandForm>;
/** By octet, what a pattern may stand for. */
type Patterns = Readonly<Record<number, readonly [least: number, most: number]>>;

/** Months above 12 and days above 31 are the odd, even and last ones. */
const YEAR_MONTH_DAY: readonly Patterns[] = [
    {},
    { [ANY]: [1, 12], 13: [1, 11], 14: [2, 12] },
    { [ANY]: [1, 31], 32: [28, 31], 33: [1, 31], 34: [2, 30] },
];
const TIME: readonly Patterns[] = [{}, { [ANY]: [0, 59] }, { [ANY]: [0, 59] }, { [ANY]: [0, 99] }];

/** The first and the last moment that the octets may stand for. An open one, as a text that is wrong, compares with nothing. */
const momentsOf = (octets: Uint8Array | string, patterns: readonly Patterns[]): [first: number, last: number] => {
    if (typeof octets === 'string' || octets[0] === ANY) return [NaN, NaN];
    const moment = (end: 0 | 1) => patterns.reduce((sum, each, at) => sum * 256 + (each[octets[at]!]?.[end] ?? octets[at]!), 0);
    return [moment(0), moment(1)];
};
const datesOf = (text: unknown) => momentsOf(DateOctets(textOf(text).trim()), YEAR_MONTH_DAY);
const timesOf = (text: unknown) => momentsOf(TimeOctets(textOf(text).trim()), TIME);

export const WarnOfDates = ({ startDate, endDate }: Row): string =>
    datesOf(endDate)[1] < datesOf(startDate)[0] ? 'The last day is before the first, so this holds on no day.' : '';

export const WarnOfCalendarEntry = (entry: Row, kind = entry.kind): string => (kind === 'dateRange' ? WarnOfDates(entry) : '');

/** A recipient's times are those of one day. */
export function WarnOfTimes({ fromTime, toTime }: Row): string {
    const [earliestEnd, end] = timesOf(toTime);
    if (!(end <= timesOf(fromTime)[0])) return '';
    if (earliestEnd === 0) return 'This recipient gets no alarms: a day begins at 00:00, and ends at 23:59:59.99.';
    return "This recipient gets no alarms, since its time ends before it begins. A night needs two rows: one until 23:59:59.99, and one from 00:00 with the next day's Days.";
}

/** Of the first row that there is something to say of. */
export function OfFirstRow(rows: unknown, describe: (row: Row) => string): string {
    for (const [at, row] of (Array.isArray(rows) ? rows : []).entries()) {
        const text = isRecord(row) && describe(row);
        if (text) return `Row ${at + 1}: ${text}`;
    }
    return '';
}
