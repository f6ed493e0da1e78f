/** The values of Schedules and Calendars as the write pages take them, so that a change starts from what the device holds. */
import {
    Datatype,
    DatatypeOf,
    HexOf,
    ListOf,
    Member,
    MembersOf,
    NumberOf,
    ObjectIdOf,
    type PacketNode,
} from '../../../Common/Packet';
import { twoDigitsOrAny, UNSPECIFIED, WILDCARD } from '../../../Common/BACnetDateFormat';
import { wireDate } from '../../../Common/WireDateTime';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import { Value, type MaybeNode } from '../Wording/BasicLabels';

const ANY = String(UNSPECIFIED);
const LOWEST_PRIORITY = 16;

/** Without the weekday. */
export function DateParameter(node: MaybeNode): string {
    if (!node?._year || !node._month || !node._day) return '*-*-*';
    return `${node._year === ANY ? WILDCARD : Number(node._year) + 1900}-${twoDigitsOrAny(node._month)}-${twoDigitsOrAny(node._day)}`;
}

/** With the weekday, wherever the text alone would be sent with another: "2026-11-11 (*)". */
export function CalendarDateParameter(node: MaybeNode): string {
    const text = DateParameter(node);
    if (!node?._weekday) return text;
    const [year = NaN, month = NaN, day = NaN] = text.split('-').map(Number);
    const implied = year && month <= 12 && day <= 31 ? wireDate(year, month, day).weekday : UNSPECIFIED;
    return Number(node._weekday) === implied ? text : `${text} (${node._weekday === ANY ? WILDCARD : String(node._weekday)})`;
}

export function TimeParameter(node: MaybeNode): string {
    const parts = [node?._hour, node?._minute, node?._second, node?._hundredthSeconds];
    if (parts.includes(undefined)) return node?._text || '00:00';
    return `${parts.slice(0, 3).map(twoDigitsOrAny).join(':')}.${twoDigitsOrAny(parts[3])}`;
}

/** Of a day of the week or of a special event. */
export const TimeValuesOf = (node: MaybeNode): PacketNode[] => [...ListOf(node, 'BACnetTimeValue'), ...ListOf(node, 'TimeValue')];

export const ScheduledValueOf = (timeValue: MaybeNode) => MembersOf(timeValue).find(({ name }) => name !== 'Time');

/** A row of a write page holds one primitive value; any other would be lost. */
export const HasOnlyPrimitiveValues = (node: MaybeNode): boolean =>
    TimeValuesOf(node).every(timeValue => DatatypeOf(ScheduledValueOf(timeValue)?.node) !== undefined);

const VALUE_TEXTS: Partial<Record<number, (leaf: MaybeNode) => string>> = {
    [Datatype.Date]: CalendarDateParameter,
    [Datatype.Time]: TimeParameter,
    [Datatype.ObjectIdentifier]: leaf => `${leaf?._objectType},${leaf?._objectInstance}`,
};

/** A primitive value as it is typed on every page, which for dates, times and object identifiers is not how the decoder words it. */
export const ValueParameter = (leaf: MaybeNode): string => (VALUE_TEXTS[DatatypeOf(leaf) ?? Datatype.Null] ?? Value)(leaf);

export function TimeValueParameter(timeValue: MaybeNode) {
    const leaf = ScheduledValueOf(timeValue)?.node;
    const dataType = DatatypeOf(leaf) ?? Datatype.Null;
    // Many controllers leave the hundredths open, which a write would have to call a pattern.
    const time = TimeParameter(Member(timeValue, 'Time')).replace(/(\d\d)\.\*$/, '$1.00');
    return { time, dataType, value: ValueParameter(leaf) };
}

/** Monday first. */
export const DaysOf = (value: MaybeNode): PacketNode[] => ListOf(value, 'BACnetDailySchedule');

export const WeeklyScheduleParameters = (value: MaybeNode) => ({
    timeValues: DaysOf(value).flatMap((day, index) =>
        TimeValuesOf(day).map(row => ({ day: index + 1, ...TimeValueParameter(row) })),
    ),
});

const rangeParameters = (range: MaybeNode) => ({
    startDate: CalendarDateParameter(Member(range, 'StartDate')),
    endDate: CalendarDateParameter(Member(range, 'EndDate')),
});

export const EffectivePeriodParameters = (value: MaybeNode) => rangeParameters(Member(value, 'DateRange'));

const weekNDayOctets = (entry: MaybeNode) => /^(..)(..)(..)$/.exec(HexOf(entry, 'WeekNDay') ?? '')?.slice(1);

/** A pattern of other than three octets has no form on the pages, where it would stand as "every day". */
export const IsEditableCalendarEntry = (entry: MaybeNode): boolean => !Member(entry, 'WeekNDay') || !!weekNDayOctets(entry);

function WeekNDayParameters(entry: MaybeNode) {
    const octets = weekNDayOctets(entry) ?? [];
    const [month = 'any', weekOfMonth = 'any', dayOfWeek = 'any'] = octets.map(hex =>
        hex === 'FF' ? 'any' : Number.parseInt(hex, 16),
    );
    return { month, weekOfMonth, dayOfWeek };
}

export function CalendarEntryParameters(entry: MaybeNode) {
    if (Member(entry, 'DateRange')) return { kind: 'dateRange', ...rangeParameters(Member(entry, 'DateRange')) };
    if (Member(entry, 'WeekNDay')) return { kind: 'weekNDay', ...WeekNDayParameters(entry) };
    return { kind: 'date', date: CalendarDateParameter(Member(entry, 'Date')) };
}

export const SpecialEvents = (value: MaybeNode): PacketNode[] => ListOf(value, 'SpecialEvent');

export const IsEditableSpecialEvent = (event: MaybeNode): boolean =>
    HasOnlyPrimitiveValues(event) &&
    IsEditableCalendarEntry(Member(event, 'CalendarEntry')) &&
    (ObjectIdOf(event, 'CalendarReference')?.type ?? OBJECT_TYPE.CALENDAR) === OBJECT_TYPE.CALENDAR;

export function SpecialEventParameters(event: MaybeNode) {
    const calendar = ObjectIdOf(event, 'CalendarReference');
    const { kind, ...period } = calendar
        ? { kind: 'calendarReference', calendarInstance: calendar.instance }
        : CalendarEntryParameters(Member(event, 'CalendarEntry'));
    return {
        timeValues: TimeValuesOf(event).map(TimeValueParameter),
        eventPriority: NumberOf(event, 'EventPriority') ?? LOWEST_PRIORITY,
        periodKind: kind,
        ...period,
    };
}
