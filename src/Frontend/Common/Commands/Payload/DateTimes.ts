/** The payloads that carry a date or a time. */
import { twoDigits } from '../../../../Common/BACnetDateFormat';
import { Capitalise } from '../../../../Common/TextTransforms';
import { isRecord } from '../../../../Common/Unknown';
import { ReadClock, wireDate, type ClockReading, type WireDate, type WireTime } from '../../../../Common/WireDateTime';
import { DescribeClockDateProblem, DescribeClockTimeProblem } from '../../Validators/TypedValue';
import type { CommandForm } from '../Conditions';
import type { ActionConstant } from '../Definitions';
import { BuildDirectParametersPayload } from './Direct';
import { Flags, ToNumberOrClean, Without, type Form } from './Values';

export const GetCurrentBACnetDateTime = (utc = false): ClockReading => ReadClock(new Date(), utc);

const textOf = (value: unknown) => String(value ?? '').trim();

export function WireTimeFromInput(text: unknown): WireTime | undefined {
    const [, hour, minute, second = 0] = /^(\d\d?):(\d\d)(?::(\d\d))?/.exec(textOf(text)) ?? [];
    return hour ? { hour: Number(hour), minute: Number(minute), second: Number(second) } : undefined;
}

/** Taken as it is written: the device's clock may show an hour that this computer's time zone skips. */
export function WireDateTimeFromInput(text: unknown): (WireDate & WireTime) | undefined {
    const [, year, month, day, rest] = /^(\d{4})-(\d\d?)-(\d\d?)(?:T|\s+)(.*)/.exec(textOf(text)) ?? [];
    const time = WireTimeFromInput(rest);
    return time && { ...wireDate(Number(year), Number(month), Number(day)), ...time };
}

export function BuildDateTimeFromInputs(form: Form, utc: boolean): CommandForm {
    if (form.useSystemTime) return { ...GetCurrentBACnetDateTime(utc) };
    return {
        ...WireDateTimeFromInput(`${textOf(form.date)} ${textOf(form.time)}`),
        hundredthSecond: ToNumberOrClean(form.hundredths) ?? 0,
    };
}

/** Also of a saved step, which no page has checked. */
export function DescribeMissingTypedDateTime(form: Form): string {
    if (form.useSystemTime) return '';
    if (!textOf(form.date) || !textOf(form.time)) return "Enter a date and a time, or tick Use this computer's clock.";
    return DescribeClockDateProblem(textOf(form.date)) || DescribeClockTimeProblem(textOf(form.time));
}

export const BuildTimeSynchronizationPayload = (form: Form, utc: boolean): CommandForm => ({
    ...Flags(form, 'broadcast'),
    ...BuildDateTimeFromInputs(form, utc),
    ...(Boolean(form.useSystemTime) && { clockReadAt: Date.now() }),
});

const prefixed = (prefix: string, fields: object): CommandForm =>
    Object.fromEntries(Object.entries(fields).map(([key, value]) => [prefix + Capitalise(key), value]));

const RANGES = new Map<unknown, { action: ActionConstant; keeps: string[] }>([
    ['By Position', { action: 'EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_POSITION', keeps: ['count', 'referenceIndex'] }],
    [
        'By Sequence Number',
        { action: 'EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_SEQUENCE_NUMBER', keeps: ['count', 'referenceSequenceNumber'] },
    ],
    ['By Time', { action: 'EVENT_BACNET_CLIENT_SEND_READ_RANGE_WITH_TIME', keeps: ['count'] }],
]);
const RANGE_KEYS = ['rangeMode', 'count', 'referenceIndex', 'referenceSequenceNumber', 'referenceDateTime'];
const rangeOf = (form: Form) => RANGES.get(form.rangeMode || 'By Position');

export const GetReadRangeEventNameConstant = (form: Form): ActionConstant =>
    rangeOf(form)?.action ?? 'EVENT_BACNET_CLIENT_SEND_READ_RANGE';

export function BuildReadRangePayload(form: Form): CommandForm {
    const reference = form.rangeMode === 'By Time' ? WireDateTimeFromInput(form.referenceDateTime) : undefined;
    const hundredthSecond = Number((/\.(\d\d?)/.exec(textOf(form.referenceDateTime))?.[1] ?? '').padEnd(2, '0'));
    const unused = RANGE_KEYS.filter(key => !rangeOf(form)?.keeps.includes(key));
    return {
        ...Without(BuildDirectParametersPayload(form), ...unused, ...(form.usePropertyArrayIndex ? [] : ['propertyArrayIndex'])),
        ...(reference && prefixed('reference', { ...reference, hundredthSecond })),
    };
}

/** An event's time stamp in the octets that the device sent, 255 where it left a part open. Without a date it is a time. */
export type ReportedStamp = Partial<WireDate> & WireTime & { hundredths: number };

/**
 * The fields of the acknowledgment page for a reported stamp. The controls can't show an open part or a weekday, and a device may
 * refuse any stamp but its own, so the octets travel along and are sent while the fields stay as they are.
 */
export function EventTimeStampFields(stamp: ReportedStamp): CommandForm {
    const shown = (value: number | undefined, min: number, max: number) =>
        value !== undefined && value >= min && value <= max ? value : min;
    const two = (value: number | undefined, min: number, max: number) => twoDigits(shown(value, min, max));
    const time = `${two(stamp.hour, 0, 23)}:${two(stamp.minute, 0, 59)}:${two(stamp.second, 0, 59)}`;
    const date = `${1900 + shown(stamp.year, 0, 254)}-${two(stamp.month, 1, 12)}-${two(stamp.day, 1, 31)}`;
    return {
        ...(stamp.year === undefined
            ? { eventTimeStampForm: 'time', eventTimeStampTime: time }
            : { eventTimeStampForm: 'dateTime', eventTimeStampDateTime: `${date} ${time}` }),
        eventTimeStampHundredths: shown(stamp.hundredths, 0, 99),
        reportedEventTimeStamp: { ...stamp },
    };
}

export const EventTimeStampParameters = (stamp: object): CommandForm => prefixed('eventTimeStamp', stamp);

function typedStamp(form: Form): object | undefined {
    const kind = form.eventTimeStampForm || 'dateTime';
    if (kind !== 'dateTime' && kind !== 'time') return undefined;
    const stamp =
        kind === 'time' ? WireTimeFromInput(form.eventTimeStampTime) : WireDateTimeFromInput(form.eventTimeStampDateTime);
    return stamp ? { ...stamp, hundredths: ToNumberOrClean(form.eventTimeStampHundredths) ?? 0 } : {};
}

export function BuildAcknowledgeAlarmPayload(form: Form): CommandForm {
    const typed = typedStamp(form);
    const reported = isRecord(form.reportedEventTimeStamp)
        ? (form.reportedEventTimeStamp as unknown as ReportedStamp)
        : undefined;
    const isUnedited = reported && JSON.stringify(typed) === JSON.stringify(typedStamp(EventTimeStampFields(reported)));
    const { hundredthSecond, ...now } = GetCurrentBACnetDateTime();
    const unsent = ['eventTimeStampDateTime', 'eventTimeStampTime', 'eventTimeStampHundredths', 'reportedEventTimeStamp'];
    return {
        ...Without(BuildDirectParametersPayload(form), ...unsent, ...(typed ? ['eventTimeStampSequenceNumber'] : [])),
        ...EventTimeStampParameters((isUnedited ? reported : typed) ?? {}),
        ...prefixed('timeOfAcknowledgment', { ...now, hundredths: hundredthSecond }),
    };
}
