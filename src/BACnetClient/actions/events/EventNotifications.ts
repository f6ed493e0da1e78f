import { BOUNDS, IsFiniteNumber, IsPresent } from '../../../Common/taskParameters';
import { BACnetConstants } from '../../contracts';
import { Addressed, AddressedOrBroadcast, ConfirmedAction, Counted, UnconfirmedAction } from '../frame';
import type { ActionRun, TaskFields } from '../frame';
import { ResolveTimeStamp, TIMESTAMP_FORM_DATE_TIME } from './timeStamp';

const NOTIFY_TYPE_ACK_NOTIFICATION = 2;
const MAX_MESSAGE_TEXT_BYTES = 255;
const MAX_PROPERTY_STATES_TAG = 254;

/** Clause 13.8.1: the notification of an acknowledgment has no AckRequired, From State or Event Values. */
const isAcknowledgment = (fields: TaskFields) => Number(fields.given.notifyType) === NOTIFY_TYPE_ACK_NOTIFICATION;

function BuildEventNotificationArguments(fields: TaskFields, nowMs: number) {
    const source = [
        fields.number('processIdentifier', BOUNDS.uint32),
        fields.number('initiatingDeviceInstance', BOUNDS.instance),
        ...fields.object('eventObjectType', 'eventObjectInstance'),
    ] as const;
    const classification = [
        fields.number('notificationClass', BOUNDS.uint32),
        fields.number('priority', BOUNDS.uint8),
        fields.number('eventType', BOUNDS.uint16),
    ] as const;
    const isTransition = !isAcknowledgment(fields);
    const transition = [
        fields.number('notifyType', { max: NOTIFY_TYPE_ACK_NOTIFICATION }),
        isTransition,
        isTransition && fields.flag('ackRequired'),
        isTransition,
        isTransition ? fields.number('fromState', BOUNDS.uint16) : 0,
        fields.number('toState', BOUNDS.uint16),
    ] as const;
    const hasText = typeof fields.given.messageText === 'string' && fields.given.messageText !== '';
    const text = hasText ? fields.text('messageText', { min: 0, max: MAX_MESSAGE_TEXT_BYTES }) : new Uint8Array();
    const event = [
        ...ResolveTimeStamp(fields.given.timeStamp, nowMs),
        ...classification,
        hasText,
        ...Counted(text),
        BACnetConstants.CHARACTER_SET_UTF8,
        ...transition,
    ] as const;
    return { source, event };
}

/** The `variant` ends the name of the stack's send that takes these values. */
function readNotification(fields: TaskFields, { context }: ActionRun) {
    const { source, event } = BuildEventNotificationArguments(fields, context.clock.now());
    const kind = fields.given.eventValuesKind;
    if (!IsPresent(kind) || kind === 'none' || isAcknowledgment(fields))
        return { variant: '', args: [...source, ...event] } as const;

    const notification = [...source, ...TIMESTAMP_FORM_DATE_TIME, ...event] as const;
    const statusFlags = [
        fields.flag('statusFlagInAlarm'),
        fields.flag('statusFlagFault'),
        fields.flag('statusFlagOverridden'),
        fields.flag('statusFlagOutOfService'),
    ] as const;
    if (kind === 'changeOfState') {
        const tag = fields.number('propertyStatesTag', { max: MAX_PROPERTY_STATES_TAG });
        const state = fields.number('propertyStatesValue', BOUNDS.uint32);
        return { variant: 'WithEventValues', args: [...notification, tag, state, ...statusFlags] } as const;
    }
    if (kind !== 'outOfRange') return fields.invalid('eventValuesKind must be none, changeOfState or outOfRange');
    const real = (field: string) =>
        IsFiniteNumber(fields.given[field]) ? Number(fields.given[field]) : fields.invalid(`${field} must be a number`);
    const values = [real('exceedingValue'), real('deadband'), real('exceededLimit')] as const;
    return { variant: 'WithOutOfRangeValues', args: [...notification, ...values, ...statusFlags] } as const;
}

export const SendConfirmedEventNotification = ConfirmedAction('SendConfirmedEventNotification', {
    read: readNotification,
    testTool: 'Sending a ConfirmedEventNotification',
    send(stack, { variant, args }, target, invokeId) {
        const to = Addressed(target);
        if (variant === '') return stack.SendConfirmedEventNotification(invokeId, ...args, ...to);
        if (variant === 'WithEventValues') return stack.SendConfirmedEventNotificationWithEventValues(invokeId, ...args, ...to);
        return stack.SendConfirmedEventNotificationWithOutOfRangeValues(invokeId, ...args, ...to);
    },
    failure: ({ variant }) => `SendConfirmedEventNotification${variant} failed.`,
});

export const SendUnconfirmedEventNotification = UnconfirmedAction('SendUnconfirmedEventNotification', {
    read: readNotification,
    testTool: 'Sending an UnconfirmedEventNotification',
    send(stack, { variant, args }, target, broadcast) {
        const to = AddressedOrBroadcast(target, broadcast);
        if (variant === '') return stack.SendUnconfirmedEventNotification(...args, ...to);
        if (variant === 'WithEventValues') return stack.SendUnconfirmedEventNotificationWithEventValues(...args, ...to);
        return stack.SendUnconfirmedEventNotificationWithOutOfRangeValues(...args, ...to);
    },
    failure: ({ variant }) => `SendUnconfirmedEventNotification${variant} failed.`,
});
