import { BOUNDS, IsPresent } from '../../Common/taskParameters';
import { OBJECT_TYPE } from '../../Enumerations/Identifiers';
import { codec } from '../../Platform/BACnetStack';
import { ANY } from '../../Common/DateTimeText';
import type { ValueRecord } from './valueChecks';
import { ApplicationPrimitive, Fail, Integer, List, ParseDate, ParseTime } from './valueChecks';

/** The values of Schedule and Calendar objects. */

const OBJECT_TYPE_CALENDAR = OBJECT_TYPE.CALENDAR;
const DAYS = [1, 2, 3, 4, 5, 6, 7];

function rangeLimit(text: unknown, path: string): codec.BACnetDate {
    const date = ParseDate(text, path);
    const isOpen = Object.values(date).every(field => field === ANY);
    const isSpecific = date.year !== ANY && date.month <= 12 && date.day <= 31;
    return isOpen || isSpecific
        ? date
        : Fail(path, "must be a specific date or *-*-*; a pattern like *-01-01 can't be a range limit");
}

function dateRange({ startDate, endDate }: ValueRecord, path: string, limit = rangeLimit) {
    return { startDate: limit(startDate, `${path} start date`), endDate: limit(endDate, `${path} end date`) };
}

function weekNDay({ month, weekOfMonth, dayOfWeek }: ValueRecord, path: string): Uint8Array {
    const octet = (value: unknown, words: string, max: number) =>
        !IsPresent(value) || value === 'any' ? ANY : Integer(value, `${path} ${words}`, { min: 1, max });
    return Uint8Array.of(octet(month, 'month', 14), octet(weekOfMonth, 'week of month', 9), octet(dayOfWeek, 'day of week', 7));
}

function calendarEntry(
    kind: unknown,
    value: ValueRecord,
    path: string,
    limit = rangeLimit,
): codec.ValueOf<typeof codec.calendarEntry> {
    if (kind === 'date') return { date: ParseDate(value.date, `${path} date`) };
    if (kind === 'dateRange') return { dateRange: dateRange(value, path, limit) };
    if (kind === 'weekNDay') return { weekNDay: weekNDay(value, path) };
    return Fail(path, 'kind must be date, dateRange or weekNDay');
}

const hundredthsOfDay = ({ hour, minute, second, hundredths }: codec.BACnetTime) =>
    ((hour * 60 + minute) * 60 + second) * 100 + hundredths;

/** Earliest first; rows with the same time keep their order. */
function timeValues(rows: readonly ValueRecord[], path: string) {
    const entries = rows.map((row, at) => {
        const rowPath = `${path} row ${at + 1}`;
        const time = ParseTime(row.time, `${rowPath} time`);
        if (Object.values(time).includes(ANY)) Fail(`${rowPath} time`, 'must be a specific time, not a pattern');
        return { time, value: ApplicationPrimitive(row.dataType, row.value, `${rowPath} value`) };
    });
    return entries.sort((one, other) => hundredthsOfDay(one.time) - hundredthsOfDay(other.time));
}

export function EncodeDateRange(value: ValueRecord, path = 'Date range'): Uint8Array {
    return codec.encode(codec.dateRange, dateRange(value, path));
}

/** `asHeld` is for a removal: older devices hold ranges between patterns. */
export function EncodeCalendarEntry(value: ValueRecord, path = 'Calendar entry', asHeld = false): Uint8Array {
    return codec.encode(codec.calendarEntry, calendarEntry(value.kind, value, path, asHeld ? ParseDate : rangeLimit));
}

export function EncodeDateList(value: ValueRecord, path = 'Date list'): Uint8Array {
    return Buffer.concat(List(value.entries, path).map((entry, at) => EncodeCalendarEntry(entry, `${path} entry ${at + 1}`)));
}

export function EncodeWeeklySchedule(value: ValueRecord, path = 'Weekly schedule'): Uint8Array {
    const rows = List(value.timeValues, `${path} time values`);
    const dayOfRow = rows.map((row, at) => Integer(row.day, `${path} row ${at + 1} day`, { min: 1, max: DAYS.length }));
    const days = DAYS.map(day => {
        const ownRows = rows.filter((_row, at) => dayOfRow[at] === day);
        return { daySchedule: timeValues(ownRows, `${path} day ${day}`) };
    });
    return codec.encode(codec.listOf(codec.dailySchedule), days);
}

export function EncodeSpecialEvent(value: ValueRecord, path = 'Exception'): Uint8Array {
    const calendar = () => ({
        type: OBJECT_TYPE_CALENDAR,
        instance: Integer(value.calendarInstance, `${path} calendar instance`, BOUNDS.instance),
    });
    return codec.encode(codec.specialEvent, {
        period:
            value.periodKind === 'calendarReference'
                ? { calendarReference: calendar() }
                : { calendarEntry: calendarEntry(value.periodKind, value, `${path} period`) },
        listOfTimeValues: timeValues(List(value.timeValues, `${path} time values`), path),
        eventPriority: Integer(value.eventPriority, `${path} event priority`, BOUNDS.priority),
    });
}
