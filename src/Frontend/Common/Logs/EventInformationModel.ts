/** A GetEventInformation-ACK (clause 13.12) as the rows of a table. */
import { UNSPECIFIED } from '../../../Common/BACnetDateFormat';
import {
    BitsOf,
    BooleanOf,
    ListOf,
    Member,
    NumberOf,
    ObjectIdOf,
    type BACnetPacket,
    type ObjectId,
    type PacketNode,
} from '../../../Common/Packet';
import { Text } from '../Wording/BasicLabels';
import {
    BuildAcknowledgeAlarmOverrides,
    NOTIFY_TYPE_ACK_NOTIFICATION,
    ParseTimeStamp,
    type EventNotification,
    type EventTimeStamp,
} from './EventNotification';

/** A device may report more events for ever. */
export const MAX_EVENT_INFORMATION_PAGES = 50;

const [NORMAL, FAULT, OFFNORMAL] = [0, 1, 2];

/** In the order of the reply's bits. */
export const TRANSITIONS = [
    { key: 'toOffNormal', label: 'To off-normal', field: 'ToOffNormal' },
    { key: 'toFault', label: 'To fault', field: 'ToFault' },
    { key: 'toNormal', label: 'To normal', field: 'ToNormal' },
] as const;
type TransitionKey = (typeof TRANSITIONS)[number]['key'];

export interface ActiveEventTransition {
    key: TransitionKey;
    acknowledged: boolean;
    /** None when it never happened. */
    timeStamp?: EventTimeStamp;
    priority?: number;
    stateEntered: number;
}

export interface ActiveEventRow {
    objectType: number;
    objectInstance: number;
    eventStateText: string;
    notifyTypeText: string;
    transitions: ActiveEventTransition[];
}

export interface ActiveEventsPage {
    rows: ActiveEventRow[];
    moreEvents: boolean;
    last?: ObjectId;
}

export const FindGetEventInformationAck = (packet: BACnetPacket | undefined) =>
    Member(packet?.ComplexAckPDU, 'GetEventInformationAck');

/** The reply has only the present state: of an alarm that is over, it no longer says which limit was passed. */
function StateEnteredBy(key: TransitionKey, currentState = NORMAL): number {
    return key === 'toOffNormal' ? Math.max(currentState, OFFNORMAL) : key === 'toFault' ? FAULT : NORMAL;
}

/** So are the stamps of what never happened, and all stamps of a device whose clock isn't set. */
const isBlank = ({ form, octets }: EventTimeStamp): boolean =>
    !form || (octets?.month === UNSPECIFIED && octets.day === UNSPECIFIED);

export function ParseEventInformation(ack: PacketNode): ActiveEventsPage {
    let last: ObjectId | undefined;
    const rows = ListOf(ack, 'EventSummary').flatMap(summary => {
        const object = ObjectIdOf(summary, 'ObjectIdentifier');
        if (!object) return [];
        last = object;
        const eventState = NumberOf(summary, 'EventState');
        return {
            objectType: object.type,
            objectInstance: object.instance,
            eventStateText: Text(summary, 'EventState'),
            notifyTypeText: Text(summary, 'NotifyType'),
            transitions: TRANSITIONS.map(({ key, field }, bit) => {
                const acknowledged = BitsOf(summary, 'AcknowledgedTransitions')?.[bit] ?? false;
                const stateEntered = StateEnteredBy(key, eventState);
                const timeStamp = ParseTimeStamp(Member(summary, `EventTimestamp${field}`));
                // What waits has happened, and so has what led to the present state.
                const isNever = isBlank(timeStamp) && acknowledged && stateEntered !== eventState;
                return {
                    key,
                    acknowledged,
                    timeStamp: isNever ? undefined : timeStamp,
                    priority: NumberOf(summary, `EventPriority${field}`),
                    stateEntered,
                };
            }),
        };
    });
    return { rows, moreEvents: BooleanOf(ack, 'MoreEvents') ?? false, last };
}

export const IsUnacknowledged = ({ acknowledged }: ActiveEventTransition): boolean => !acknowledged;

/** Devices compare the state, so that of the transition's notification counts, where one is among those `received` from the device. */
export function AcknowledgeOverrides(
    { objectType, objectInstance }: ActiveEventRow,
    { key, stateEntered, timeStamp = { form: '', text: '' } }: ActiveEventTransition,
    received: readonly EventNotification[] = [],
): Record<string, unknown> {
    const notified = received.find(
        event =>
            key === 'toOffNormal' &&
            event.objectType === objectType &&
            event.objectInstance === objectInstance &&
            event.timeStamp.text === timeStamp.text &&
            event.notifyType !== NOTIFY_TYPE_ACK_NOTIFICATION &&
            (event.toStateValue ?? NORMAL) >= OFFNORMAL,
    );
    return BuildAcknowledgeAlarmOverrides({
        objectType,
        objectInstance,
        timeStamp,
        toStateValue: notified?.toStateValue ?? stateEntered,
    });
}
