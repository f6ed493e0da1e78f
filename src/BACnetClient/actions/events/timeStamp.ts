import { IsIntegerInRange } from '../../../Common/taskParameters';
import { isRecord } from '../../../Common/Unknown';
import { ReadClock } from '../../../Common/WireDateTime';

/** As on the wire: years since 1900, and Monday is 1. */
export type TimeStamp = readonly [
    year: number,
    month: number,
    day: number,
    weekday: number,
    hour: number,
    minute: number,
    second: number,
    hundredths: number,
];

/** Where a send takes any form of BACnetTimeStamp: the date and time, and the place of the sequence number that it doesn't use. */
export const TIMESTAMP_FORM_DATE_TIME = [2, 0] as const;

const FIELDS = [
    ['year', 0, 254],
    ['month', 1, 12],
    ['day', 1, 31],
    ['weekday', 1, 7],
    ['hour', 0, 23],
    ['minute', 0, 59],
    ['second', 0, 59],
    ['hundredthSecond', 0, 99],
] as const;

const IsTimeStamp = (value: unknown): value is Record<string, unknown> =>
    isRecord(value) && FIELDS.every(([field, min, max]) => IsIntegerInRange(value[field], min, max));

/** A page stamps a notification when Send is pressed, as its task may wait long. Without a good stamp it is the local time now. */
export function ResolveTimeStamp(value: unknown, nowMs: number): TimeStamp {
    const { year, month, day, weekday, hour, minute, second, hundredthSecond } = IsTimeStamp(value)
        ? value
        : ReadClock(new Date(nowMs));
    return [
        Number(year),
        Number(month),
        Number(day),
        Number(weekday),
        Number(hour),
        Number(minute),
        Number(second),
        Number(hundredthSecond),
    ];
}
