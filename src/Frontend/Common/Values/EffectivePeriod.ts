import { FormatBACnetDate, UNSPECIFIED } from '../../../Common/BACnetDateFormat';
import { Member } from '../../../Common/Packet';
import { LaterBy, ReadClock, type ClockReading } from '../../../Common/WireDateTime';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import type { MaybeNode } from '../Wording/BasicLabels';
import { AnsweredAt, FirstLeaf, type ObjectProperties } from './PropertyNodes';

export const ANY_DATE = 'Any date';

/** What the device's clock shows by now; undefined where the device hasn't told, or doesn't know. */
function clockOf(device: ObjectProperties): ClockReading | undefined {
    const [date, time] = [device?.[PROPERTY.LOCAL_DATE], device?.[PROPERTY.LOCAL_TIME]].map(FirstLeaf);
    const reading = {
        year: Number(date?._year),
        month: Number(date?._month),
        day: Number(date?._day),
        weekday: 0,
        hour: Number(time?._hour),
        minute: Number(time?._minute),
        second: Number(time?._second),
        hundredthSecond: 0,
    };
    const age = Date.now() - Date.parse(AnsweredAt(device?.[PROPERTY.LOCAL_DATE]) ?? '');
    return [age, ...Object.values(reading)].some(Number.isNaN) || Object.values(reading).includes(UNSPECIFIED)
        ? undefined
        : LaterBy(age, reading);
}

const dayNumber = (year: number, month: number, day: number) => (year * 13 + month) * 32 + day;

/** An end that is a pattern, such as one without a year, is no number: devices differ in what they make of it. */
function endOf(date: MaybeNode, open: number): number {
    if (FormatBACnetDate(date) === ANY_DATE) return open;
    const [year = NaN, month = NaN, day = NaN] = [date?._year, date?._month, date?._day].map(Number);
    const isDay = year !== UNSPECIFIED && month >= 1 && month <= 12 && day >= 1 && day <= 31;
    return isDay ? dayNumber(year, month, day) : NaN;
}

/** Says so where today lies outside a Schedule's period. The device's clock decides, the computer's only while that isn't known. */
export function OutsidePeriodText(value: MaybeNode, device: ObjectProperties): string {
    const clock = clockOf(device);
    const { year, month, day } = clock ?? ReadClock(new Date());
    const today = dayNumber(year, month, day);
    const isBefore = today < endOf(Member(value, 'DateRange', 'StartDate'), -Infinity);
    if (!isBefore && !(today > endOf(Member(value, 'DateRange', 'EndDate'), Infinity))) return '';
    const date = FormatBACnetDate({ _year: year, _month: month, _day: day });
    return clock ? `Not in effect: the device's clock says ${date}` : `Not in effect today, ${date}`;
}
