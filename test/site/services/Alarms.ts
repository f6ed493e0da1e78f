import { isDeepStrictEqual } from 'node:util';
import { utf8 } from '../../../src/Platform/BACnetStack/Codec/CharacterSets';
import type { PlayedDevice } from '../PlayedDevice';
import type { PlayedObject } from '../PlayedObject';
import { perDevice, type Peer, type RequestOf, type SiteService } from '../Service';
import { dateOf, numberOf, Refusal, timeOf } from '../Values';

declare module '../PlayedDevice' {
    interface DeviceTraits {
        /** In one answer to GetEventInformation; 10 when absent. */
        eventsPerPage?: number;
    }
}

type Notification = RequestOf<'confirmedEventNotification'>;
type Stamp = Notification['timestamp'];

const [NORMAL, FAULT, OFFNORMAL] = [0, 1, 2];
const [ALARM, ACK_NOTIFICATION] = [0, 2];
const OUT_OF_RANGE = 5;
const PRIORITY = 50;
const NEVER: Stamp = {
    dateTime: {
        date: { ...dateOf(new Date()), year: 255, month: 255, day: 255, weekday: 255 },
        time: { hour: 255, minute: 255, second: 255, hundredths: 255 },
    },
};

interface Transition {
    notification: Notification;
    acknowledged: boolean;
    tell?(notification: Notification): void;
}

/** Of each object the last transition to off-normal, to fault and to normal. */
const transitionsOf = perDevice(() => new Map<PlayedObject, (Transition | undefined)[]>());
const slotOf = (state: number) => (state === NORMAL ? 2 : state === FAULT ? 1 : 0);
const stateOf = (object: PlayedObject) => Number(object.get('event-state'));

export interface EventOptions {
    /** The recipient; without one nobody is told. */
    to?: Peer;
    processIdentifier?: number;
    priority?: number;
    unconfirmed?: boolean;
    /** The device that passes its notifications on, as a Notification Forwarder does. */
    through?: PlayedDevice;
    /** The present date and time when absent. */
    timestamp?: Stamp;
    message?: string;
    /** Unless told otherwise, all but the return to normal must be acknowledged. */
    ackRequired?: boolean;
    /** Sends no ack notification, as some devices don't. */
    quietAck?: boolean;
}

/** Takes an object to an event state, such as "high-limit". */
export function RaiseEvent(device: PlayedDevice, id: string, state: string, options: EventOptions = {}): void {
    const object = device.object(id);
    const toState = numberOf('BACnetEventState', state);
    const now = new Date();
    const {
        to,
        message,
        processIdentifier = 1,
        priority = PRIORITY,
        ackRequired = toState !== NORMAL,
        timestamp = { dateTime: { date: dateOf(now), time: timeOf(now) } },
    } = options;
    const statusFlags = [toState !== NORMAL, toState === FAULT, false, false];
    const notification: Notification = {
        processIdentifier,
        initiatingDeviceIdentifier: device.self.id,
        eventObjectIdentifier: object.id,
        timestamp,
        notificationClass: 1,
        priority,
        eventType: OUT_OF_RANGE,
        messageText: message === undefined ? undefined : utf8(message),
        notifyType: ALARM,
        ackRequired,
        fromState: stateOf(object),
        toState,
        eventValues: {
            outOfRange: { exceedingValue: Number(object.get('present-value')), statusFlags, deadband: 1, exceededLimit: 30 },
        },
    };
    function tell(told: Notification): void {
        const sender = options.through ?? device;
        if (to && options.unconfirmed) sender.tell('unconfirmedEventNotification', told, to);
        else if (to) void sender.ask('confirmedEventNotification', told, to);
    }
    const transitions = transitionsOf(device).get(object) ?? [];
    transitions[slotOf(toState)] = { notification, acknowledged: !ackRequired, tell: options.quietAck ? undefined : tell };
    transitionsOf(device).set(object, transitions);
    object.set('event-state', state);
    tell(notification);
}

/** Whether a transition of the object still waits for its acknowledgement. */
export const AwaitsAcknowledgement = (device: PlayedDevice, id: string): boolean =>
    !!transitionsOf(device)
        .get(device.object(id))
        ?.some(transition => transition && !transition.acknowledged);

function summariesOf(device: PlayedDevice) {
    return [...transitionsOf(device)]
        .map(([object, [offNormal, fault, normal]]) => ({
            objectIdentifier: object.id,
            eventState: stateOf(object),
            acknowledgedTransitions: [offNormal, fault, normal].map(transition => transition?.acknowledged ?? true),
            eventTimestamps: {
                eventTimestampToOffNormal: offNormal?.notification.timestamp ?? NEVER,
                eventTimestampToFault: fault?.notification.timestamp ?? NEVER,
                eventTimestampToNormal: normal?.notification.timestamp ?? NEVER,
            },
            notifyType: ALARM,
            eventEnable: [true, true, true],
            eventPriorities: {
                eventPriorityToOffNormal: PRIORITY,
                eventPriorityToFault: PRIORITY,
                eventPriorityToNormal: PRIORITY,
            },
        }))
        .filter(summary => summary.eventState !== NORMAL || summary.acknowledgedTransitions.includes(false));
}

export default {
    confirmed: {
        getEventInformation(device, { lastReceivedObjectIdentifier: last }) {
            const all = summariesOf(device);
            const start =
                all.findIndex(({ objectIdentifier: id }) => id.type === last?.type && id.instance === last.instance) + 1;
            const end = start + (device.traits.eventsPerPage ?? 10);
            return { eventSummaries: all.slice(start, end), moreEvents: end < all.length };
        },
        getAlarmSummary: device =>
            summariesOf(device)
                .filter(({ eventState }) => eventState >= OFFNORMAL)
                .map(summary => ({ ...summary, alarmState: summary.eventState })),
        // As strict as a device may be: "offnormal" doesn't stand for a limit.
        acknowledgeAlarm(device, { eventObjectIdentifier, eventStateAcknowledged, timestamp }) {
            const transition = transitionsOf(device).get(device.object(eventObjectIdentifier))?.[slotOf(eventStateAcknowledged)];
            if (transition?.notification.toState !== eventStateAcknowledged) throw new Refusal('services', 'invalid-event-state');
            if (!isDeepStrictEqual(transition.notification.timestamp, timestamp))
                throw new Refusal('services', 'invalid-time-stamp');
            transition.acknowledged = true;
            const absent = { ackRequired: undefined, fromState: undefined, eventValues: undefined };
            transition.tell?.({ ...transition.notification, ...absent, notifyType: ACK_NOTIFICATION });
        },
    },
} satisfies SiteService;
