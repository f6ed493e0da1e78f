/*
 * Answers the alarm services of a hosted device from the reporting state that its objects carry.
 * The three listing services all start from `reportingObjects`, drop what the request doesn't ask
 * for and shape the rest into their own entries, looking up the notification class where
 * priorities or recipients are needed. Acknowledging goes to the object's `reporting` after its
 * time stamp and state have been checked, and life safety operations are passed on to `operate`.
 * `keyOf` gives both the order of the objects and the point where a peer resumes a long list.
 */
import { encode, type Type, type ValueOf } from '../../Codec/Type';
import { confirmedServices } from '../../Messages/Services';
import { recipient, timeStamp } from '../../Types/Common';
import { eventStates } from '../Alarms/Algorithms';
import { notificationClassOf, type NotificationClass } from '../Alarms/NotificationClass';
import { transitionTo, type Reporting } from '../Alarms/Reporting';
import { objectKey, requireObject, type HostedDevice } from '../Model/Device';
import { errorCodes, Refusal, TooLong } from '../Model/Refusal';
import { operate } from '../Objects/LifeSafety';
import { confirmed, type ConfirmedService } from './Service';

const { acknowledgeAlarm, getAlarmSummary, getEnrollmentSummary, getEventInformation, lifeSafetyOperation } = confirmedServices;

const ALARM = 0;
/** BACnetAcknowledgmentFilter and BACnetEventStateFilter. */
const acknowledgments: readonly ((isAcked: boolean) => boolean)[] = [() => true, isAcked => isAcked, isAcked => !isAcked];
const { normal, fault } = eventStates;
/**
 * The filter's number is the index, so the order of the entries must not change. The first entry
 * leaves out faults, while the last takes everything that isn't normal.
 */
const states: readonly ((state: number) => boolean)[] = [
    state => state !== normal && state !== fault,
    state => state === fault,
    state => state === normal,
    () => true,
    state => state !== normal,
];
/**
 * Index of the entry that accepts every state, used when the request has no state filter.
 */
const ALL_STATES = 3;

/** The objects with event detection, in the order of their identifiers: a peer that asks for the rest names the last one. */
function reportingObjects({ objects }: HostedDevice): Reporting[] {
    // Objects without reporting, or with detection switched off, drop out here, so the services
    // below needn't ask again.
    return [...objects.values()]
        .flatMap(({ reporting }) => (reporting?.terms.isDetecting ? [reporting] : []))
        .sort((one, other) => keyOf(one) - keyOf(other));
}

/**
 * Must stay the same key that `getEventInformation` makes from the last identifier, or a resumed
 * list would skip or repeat objects.
 */
function keyOf({ object: { identifier } }: Reporting): number {
    return objectKey(identifier.type, identifier.instance);
}

/**
 * The index comes from the request. With three acknowledgment filters, 0 to 2 are found and 3 is
 * refused.
 */
function entryOf<T>(table: readonly T[], index: number): T {
    const entry = table[index];
    if (entry === undefined) throw new Refusal(errorCodes.parameterOutOfRange);
    return entry;
}

/**
 * Values count as the same when they encode to the same octets, which spares a deep comparison of
 * nested choices and optional fields.
 */
const isSame = <T>(type: Type<T>, one: T, other: T) => Buffer.compare(encode(type, one), encode(type, other)) === 0;

type EnrollmentFilter = ValueOf<typeof getEnrollmentSummary.request>['enrollmentFilter'];

/**
 * Without a filter every class matches. With one, a single entry of the list must match in both
 * process and recipient; a match spread over two entries doesn't count.
 */
function isEnrolled({ recipients }: NotificationClass, filter: EnrollmentFilter): boolean {
    return (
        filter === undefined ||
        recipients.some(
            ({ recipient: to, processIdentifier }) =>
                processIdentifier === filter.processIdentifier && isSame(recipient, to, filter.recipient),
        )
    );
}

function summaryOf({ object, state, acked, timeStamps, terms }: Reporting, { priority }: NotificationClass) {
    // Time stamps and priorities share one order: to offnormal, to fault, to normal. The
    // assertions below rely on all three being there.
    const [toOffnormal, toFault, toNormal] = timeStamps;
    return {
        objectIdentifier: object.identifier,
        eventState: state,
        acknowledgedTransitions: acked,
        eventTimestamps: {
            eventTimestampToOffNormal: { dateTime: toOffnormal! },
            eventTimestampToFault: { dateTime: toFault! },
            eventTimestampToNormal: { dateTime: toNormal! },
        },
        notifyType: terms.notifyType,
        eventEnable: terms.eventEnable,
        eventPriorities: {
            eventPriorityToOffNormal: priority[0]!,
            eventPriorityToFault: priority[1]!,
            eventPriorityToNormal: priority[2]!,
        },
    };
}

export const alarmServices: ConfirmedService[] = [
    confirmed(acknowledgeAlarm, 0, ({ eventObjectIdentifier, eventStateAcknowledged: state, timestamp }, { device }) => {
        const { reporting } = requireObject(device, eventObjectIdentifier);
        if (!reporting?.terms.isDetecting) throw new Refusal(errorCodes.noAlarmConfigured);
        // The peer must return the time stamp of the last transition of this kind. It has to be in
        // the date and time form, because any other choice encodes differently.
        const last = { dateTime: reporting.timeStamps[transitionTo(state)]! };
        if (!isSame(timeStamp, timestamp, last)) throw new Refusal(errorCodes.invalidTimeStamp);
        // Checked after the time stamp, so a request that is wrong in both gets
        // `invalidTimeStamp`.
        if (!reporting.isLast(state)) throw new Refusal(errorCodes.invalidEventState);
        reporting.acknowledge(state);
    }),

    confirmed(getAlarmSummary, 3, (_request, { device }) =>
        reportingObjects(device)
            .filter(({ state, terms }) => state !== normal && terms.notifyType === ALARM)
            .map(({ object, state, acked }) => ({
                objectIdentifier: object.identifier,
                alarmState: state,
                acknowledgedTransitions: acked,
            })),
    ),

    confirmed(getEnrollmentSummary, 4, (request, { device }, hosting) => {
        const { acknowledgementFilter, eventStateFilter, eventTypeFilter, priorityFilter, notificationClassFilter } = request;
        // Both filters are looked up before the objects, so a bad number is refused even on a
        // device with nothing to report.
        const isAckWanted = entryOf(acknowledgments, acknowledgementFilter);
        const isStateWanted = entryOf(states, eventStateFilter ?? ALL_STATES);
        return reportingObjects(device).flatMap(reporting => {
            const { object, state, acked, terms, eventType } = reporting;
            const { notificationClass } = terms;
            const toWhom = notificationClassOf(device, notificationClass, hosting);
            // The class has a priority for each transition; the one that led to the current state
            // counts.
            const priority = toWhom.priority[transitionTo(state)]!;
            // An absent filter is replaced by the object's own value, which always matches. A
            // priority of 100 passes a minimum of 50 but fails a maximum of 90.
            const isWanted =
                isAckWanted(acked.every(Boolean)) &&
                isStateWanted(state) &&
                isEnrolled(toWhom, request.enrollmentFilter) &&
                eventType === (eventTypeFilter ?? eventType) &&
                notificationClass === (notificationClassFilter ?? notificationClass) &&
                priority >= (priorityFilter?.minPriority ?? 0) &&
                priority <= (priorityFilter?.maxPriority ?? priority);
            return isWanted
                ? [{ objectIdentifier: object.identifier, eventType, eventState: state, priority, notificationClass }]
                : [];
        });
    }),

    confirmed(lifeSafetyOperation, 37, ({ lifeSafetyOperation: operation, objectIdentifier }, { device }, hosting) => {
        operate(device, operation, objectIdentifier, hosting);
    }),

    /** As many as fit; the next request names the last one. */
    confirmed(getEventInformation, 39, ({ lastReceivedObjectIdentifier: last }, { device, room }, hosting) => {
        // Only the key is compared, so the list resumes in the right place even if the last object
        // has been deleted meanwhile. Without one, -1 lies before the first key.
        const after = last ? objectKey(last.type, last.instance) : -1;
        const answer: ValueOf<typeof getEventInformation.ack> = { eventSummaries: [], moreEvents: false };
        // The frame around the list is counted once here and subtracted from each summary's size
        // below.
        const empty = encode(getEventInformation.ack, answer).length;
        let left = room - empty;
        for (const reporting of reportingObjects(device)) {
            // An object back to normal stays in the list until all its transitions are
            // acknowledged.
            if (keyOf(reporting) <= after || (reporting.state === normal && reporting.acked.every(Boolean))) continue;
            const summary = summaryOf(reporting, notificationClassOf(device, reporting.terms.notificationClass, hosting));
            // With room for 200 octets, an empty answer of 4 and summaries of 70, `left` goes 196,
            // 126, 56, -14: two summaries are sent and `moreEvents` is set.
            left -= encode(getEventInformation.ack, { ...answer, eventSummaries: [summary] }).length - empty;
            if (left < 0) {
                // An empty list that promises more would give the peer no last object to go on
                // from, so this ends as `TooLong`.
                if (answer.eventSummaries.length === 0) throw new TooLong();
                return { ...answer, moreEvents: true };
            }
            answer.eventSummaries.push(summary);
        }
        return answer;
    }),
];
