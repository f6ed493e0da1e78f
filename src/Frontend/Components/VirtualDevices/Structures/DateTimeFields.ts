/** Dates and times of a structure as they are typed, and back. */
import { twoDigits } from '../../../../Common/BACnetDateFormat';
import type { DateFields, TimeFields } from '../../../../Common/Records/ObjectStructures';

export const TimeText = ({ hour, minute, second }: TimeFields): string => [hour, minute, second].map(twoDigits).join(':');

/** An emptied field leaves the time as it was. */
export function WithTime(time: TimeFields, text: string): TimeFields {
    const [hour, minute, second = 0] = text.split(':').map(Number);
    return hour === undefined || minute === undefined ? time : { ...time, hour, minute, second };
}

/** The empty text for a date that isn't a whole one. */
export function DateText(date: DateFields | null): string {
    if (!date || date.year === 0 || date.month > 12 || date.day > 31) return '';
    return `${String(date.year).padStart(4, '0')}-${twoDigits(date.month)}-${twoDigits(date.day)}`;
}

export function DateFrom(text: string): DateFields | null {
    const [year = NaN, month = NaN, day = NaN] = text.split('-').map(Number);
    return Number.isInteger(year + month + day) ? { year, month, day } : null;
}
