import { BOUNDS } from '../../../Common/taskParameters';
import { LaterBy, type ClockReading } from '../../../Common/WireDateTime';
import { BACnetConstants } from '../../contracts';
import {
    Addressed,
    AddressedOrBroadcast,
    ConfirmedAction,
    Counted,
    MISSING_KEY_OR_PROPERTIES,
    UnconfirmedAction,
} from '../frame';
import type { TaskFields } from '../frame';

/** What changes a whole device. Only the widths are checked: trying a value that the standard doesn't define is a test. */

const { CHARACTER_SET_UTF8 } = BACnetConstants;
const DATE_TIME_FIELDS = ['year', 'month', 'day', 'weekday', 'hour', 'minute', 'second', 'hundredthSecond'] as const;

const passwordOf = (fields: TaskFields) => Counted(fields.buffer('password', 'password parameter'));

export const SendReinitializeDevice = ConfirmedAction('SendReinitializeDevice', {
    read(fields) {
        fields.requireKey(MISSING_KEY_OR_PROPERTIES);
        // The state 0 is a cold start: it is never assumed.
        fields.require(['reinitializedStateOfDevice'], 'Missing required parameter: reinitializedStateOfDevice.');
        return [fields.number('reinitializedStateOfDevice', BOUNDS.uint8), ...passwordOf(fields)];
    },
    send: (stack, values, to, invokeId) =>
        stack.SendReinitializeDevice(invokeId, ...values, ...Addressed(to), CHARACTER_SET_UTF8),
});

export const SendDeviceCommunicationControl = ConfirmedAction('SendDeviceCommunicationControl', {
    read(fields) {
        fields.requireKey(MISSING_KEY_OR_PROPERTIES);
        const enableDisable = fields.optional('enableDisable', BOUNDS.uint8) ?? 0;
        // Left empty it means "until enabled again", not 0 minutes.
        const minutes = fields.optional('timeDuration', BOUNDS.uint16);
        return [enableDisable, fields.isSet('useTimeDuration') && minutes !== undefined, minutes ?? 0, ...passwordOf(fields)];
    },
    send: (stack, values, to, invokeId) =>
        stack.SendDeviceCommunicationControl(invokeId, ...values, ...Addressed(to), CHARACTER_SET_UTF8),
});

/** A clock that was read for a request goes on while that waits for its network. */
function asOfNow<Given extends readonly number[]>(given: Given, waitedMs: number): Given {
    const clock = Object.fromEntries(DATE_TIME_FIELDS.map((field, at) => [field, given[at]])) as unknown as ClockReading;
    const now = LaterBy(waitedMs, clock);
    return DATE_TIME_FIELDS.map(field => now[field]) as unknown as Given;
}

/** The fields are those of the wire: the year counts from 1900, so that one of four digits is refused. */
function timeSynchronization(name: 'SendTimeSynchronization' | 'SendUTCTimeSynchronization') {
    return UnconfirmedAction(name, {
        read(fields, { context }) {
            fields.require(DATE_TIME_FIELDS, `Missing required parameters: ${DATE_TIME_FIELDS.join(', ')}.`);
            const given = fields.octetNumbers(DATE_TIME_FIELDS);
            const readAt = fields.optional('clockReadAt', { min: 0, max: Number.MAX_SAFE_INTEGER });
            return {
                dateTime: readAt ? asOfNow(given, context.clock.now() - readAt) : given,
                broadcast: fields.isSet('broadcast'),
            };
        },
        send: (stack, { dateTime, broadcast }, to) => stack[name](...dateTime, ...AddressedOrBroadcast(to, broadcast)),
    });
}

export const SendTimeSynchronization = timeSynchronization('SendTimeSynchronization');
export const SendUTCTimeSynchronization = timeSynchronization('SendUTCTimeSynchronization');
