import { BOUNDS, ParseTextBuffer, QuotedValue } from '../../../Common/taskParameters';
import { BACnetConstants } from '../../contracts';
import { Addressed, ConfirmedAction, Counted } from '../frame';
import type { TaskFields } from '../frame';
import { TIMESTAMP_FORM_DATE_TIME } from './timeStamp';

const { CHARACTER_SET_UTF8 } = BACnetConstants;
const MAX_SOURCE_BYTES = 255;
const MAX_ACKNOWLEDGMENT_FILTER = 2;
const MAX_EVENT_STATE_FILTER = 4;
const FIRST_RESERVED_OPERATION = 10;
const LAST_RESERVED_OPERATION = 63;

const EVENT_TIME_STAMP_FORMS = ['dateTime', 'time', 'sequenceNumber'] as const;
const TIME_FIELDS = ['Hour', 'Minute', 'Second', 'Hundredths'] as const;
const DATE_TIME_FIELDS = ['Year', 'Month', 'Day', 'Weekday', ...TIME_FIELDS] as const;

/** Who is asking: the device keeps it in its records, so it can't be empty. */
function sourceOf(fields: TaskFields, field: string) {
    const octets = ParseTextBuffer(fields.given[field], MAX_SOURCE_BYTES);
    return Counted(octets?.length ? octets : fields.invalid(`${field} must be 1 to ${MAX_SOURCE_BYTES} bytes of text`));
}

/** A device finds the transition by its time stamp, so that goes back in the form in which it came. */
function eventTimeStamp(fields: TaskFields, form: (typeof EVENT_TIME_STAMP_FORMS)[number]) {
    if (form === 'dateTime') return { form, stamp: fields.octetNumbers(DATE_TIME_FIELDS, 'eventTimeStamp') };
    if (form === 'time') return { form, stamp: fields.octetNumbers(TIME_FIELDS, 'eventTimeStamp') };
    return { form, stamp: fields.number('eventTimeStampSequenceNumber', BOUNDS.uint16) };
}

export const SendAcknowledgeAlarm = ConfirmedAction('SendAcknowledgeAlarm', {
    read(fields) {
        const named = fields.given.eventTimeStampForm ?? 'dateTime';
        const form =
            EVENT_TIME_STAMP_FORMS.find(each => each === named) ?? fields.invalid(`eventTimeStampForm=${QuotedValue(named)}`);
        return {
            alarm: [
                fields.number('acknowledgingProcessIdentifier', BOUNDS.uint32),
                ...fields.object('eventObjectType', 'eventObjectInstance'),
                fields.number('eventStateAcknowledged', BOUNDS.uint16),
            ],
            acknowledgedAt: fields.octetNumbers(DATE_TIME_FIELDS, 'timeOfAcknowledgment'),
            event: eventTimeStamp(fields, form),
            source: [...sourceOf(fields, 'acknowledgmentSource'), CHARACTER_SET_UTF8],
        };
    },
    send(stack, { alarm, acknowledgedAt, event: { form, stamp }, source }, to, invokeId) {
        if (form === 'dateTime')
            return stack.SendAcknowledgeAlarm(...alarm, ...stamp, ...source, ...acknowledgedAt, ...Addressed(to));
        const rest = [...source, ...TIMESTAMP_FORM_DATE_TIME, ...acknowledgedAt, ...Addressed(to)] as const;
        return form === 'time'
            ? stack.SendAcknowledgeAlarmTime(invokeId, ...alarm, ...stamp, ...rest)
            : stack.SendAcknowledgeAlarmUnsigned(invokeId, ...alarm, stamp, ...rest);
    },
});

export const SendGetAlarmSummary = ConfirmedAction('SendGetAlarmSummary', {
    read() {},
    testTool: 'Get Alarm Summary',
    send: (stack, _nothing, to, invokeId) => stack.SendGetAlarmSummary(invokeId, ...Addressed(to)),
});

export const SendGetEnrollmentSummary = ConfirmedAction('SendGetEnrollmentSummary', {
    read(fields) {
        const filters = [
            fields.number('acknowledgmentFilter', { max: MAX_ACKNOWLEDGMENT_FILTER }),
            ...fields.part(
                'useEnrollmentFilter',
                ['enrollmentFilterDeviceInstance', BOUNDS.instance],
                ['enrollmentFilterProcessIdentifier', BOUNDS.uint32],
            ),
            ...fields.part('useEventStateFilter', ['eventStateFilter', { max: MAX_EVENT_STATE_FILTER }]),
            ...fields.part('useEventTypeFilter', ['eventTypeFilter', BOUNDS.uint16]),
        ] as const;
        const [usePriority, min, max] = fields.part(
            'usePriorityFilter',
            ['minPriority', BOUNDS.uint8],
            ['maxPriority', BOUNDS.uint8],
        );
        const notificationClass = fields.part('useNotificationClassFilter', ['notificationClassFilter', BOUNDS.uint32]);
        if (min > max) fields.invalid('minPriority is greater than maxPriority');
        return [...filters, usePriority, min, max, ...notificationClass];
    },
    testTool: 'Get Enrollment Summary',
    send: (stack, filters, to, invokeId) => stack.SendGetEnrollmentSummary(invokeId, ...filters, ...Addressed(to)),
});

/** Asks for one page: the next begins behind the last object of this one. */
export const SendGetEventInformation = ConfirmedAction('SendGetEventInformation', {
    read: fields => fields.objectPart('useLastReceivedObjectIdentifier', 'lastReceivedObjectType', 'lastReceivedObjectInstance'),
    send: (stack, lastReceived, to) => stack.SendGetEventInformation(...lastReceived, ...Addressed(to)),
});

/** Without an object it is for every life safety object of the device. */
export const SendLifeSafetyOperation = ConfirmedAction('SendLifeSafetyOperation', {
    read(fields) {
        const process = fields.number('requestingProcessIdentifier', BOUNDS.uint32);
        const operation = fields.number('requestOperation', BOUNDS.uint8);
        const object = fields.objectPart('useObjectIdentifier');
        if (operation >= FIRST_RESERVED_OPERATION && operation <= LAST_RESERVED_OPERATION) {
            fields.invalid(
                `requestOperation ${operation} is in the reserved range ${FIRST_RESERVED_OPERATION}..${LAST_RESERVED_OPERATION}`,
            );
        }
        return [process, ...sourceOf(fields, 'requestingSource'), operation, ...object];
    },
    send: (stack, values, to, invokeId) =>
        stack.SendLifeSafetyOperation(invokeId, ...values, ...Addressed(to), CHARACTER_SET_UTF8),
});
