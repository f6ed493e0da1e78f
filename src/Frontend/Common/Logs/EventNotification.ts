/** Event notifications as they are listed, and what an acknowledgement needs of them. */
import {
    BitsOf,
    BodyOf,
    Member,
    MembersOf,
    NumberOf,
    ObjectIdOf,
    ToNumber,
    ValueMember,
    type PacketNode,
} from '../../../Common/Packet';
import { STATUS_FLAGS } from '../../../Common/StatusFlags';
import type { TaskParameters } from '../../../Common/Tasks';
import { UNSPECIFIED } from '../../../Common/BACnetDateFormat';
import { EventTimeStampFields, EventTimeStampParameters, type ReportedStamp } from '../Commands/Payload/DateTimes';
import { DateText, TimeText } from '../Wording/BACnetDateTimeText';
import { Text, type MaybeNode } from '../Wording/BasicLabels';
import { DescribeValue, Sentence } from '../Wording/DecodedValueText';
import { IsTrue, ObjectIn } from '../Wording/SummaryPieces';
import { Join } from '../Wording/Words';
import { PacketOf, type AnyPacket } from './PacketInfo';

export const NOTIFY_TYPE_ALARM = 0;
/**
 * AcknowledgeOverrides passes over notifications of this type when it looks for the state that a
 * transition entered.
 */
export const NOTIFY_TYPE_ACK_NOTIFICATION = 2;

/**
 * Compared with the name of a packet's body: ParseEventNotification gives null for a body under
 * any other name.
 */
const SERVICE_KEYS = ['ConfirmedEventNotificationRequest', 'UnconfirmedEventNotificationRequest'];
/**
 * The index of a name is the number of its bit, so the order of STATUS_FLAGS must stay that of the
 * bits in the message.
 */
const STATUS_FLAG_NAMES = STATUS_FLAGS.map(([, name]) => name.toLowerCase());

/** In the form that the device used: an acknowledgement must name the same form and value. */
export interface EventTimeStamp {
    /**
     * Empty when the message held none of the three forms; the text is then empty too.
     */
    form: 'dateTime' | 'time' | 'sequenceNumber' | '';
    /**
     * More than wording: AcknowledgeOverrides pairs a reported transition with a received
     * notification by this text, so both must come from ParseTimeStamp.
     */
    text: string;
    /** Of a time, or a date and time. */
    octets?: ReportedStamp;
    sequenceNumber?: number;
}

/**
 * A part that gives no number counts as unspecified, so that every octet of a parsed stamp has a
 * value.
 */
const octet = (text: unknown) => ToNumber(text) ?? UNSPECIFIED;

/**
 * True for an object without any octets as well, which IsUnspecified relies on for a stamp of no
 * form.
 */
const areUnspecified = (octets: object): boolean => Object.values(octets).every(octet => octet === UNSPECIFIED);

/**
 * Only the wording changes for a stamp that is wholly unspecified. Its octets are kept, because an
 * acknowledgement must send back the same ones.
 */
const clockStamp = (form: EventTimeStamp['form'], octets: ReportedStamp, text: string): EventTimeStamp => ({
    form,
    text: areUnspecified(octets) ? 'Time unknown' : text,
    octets,
});

export function ParseTimeStamp(node: MaybeNode): EventTimeStamp {
    const date = Member(node, 'DateTime', 'Date');
    // With a date, only the time beside it will do. A bare time is looked for only when there is
    // no date, and that decides the form.
    const time = date ? Member(node, 'DateTime', 'Time') : Member(node, 'Time');
    if (time) {
        const clock = {
            hour: octet(time._hour),
            minute: octet(time._minute),
            second: octet(time._second),
            hundredths: octet(time._hundredthSeconds),
        };
        if (!date) return clockStamp('time', clock, TimeText(time));
        const day = { year: octet(date._year), month: octet(date._month), day: octet(date._day), weekday: octet(date._weekday) };
        return clockStamp('dateTime', { ...day, ...clock }, `${DateText(date)} ${TimeText(time)}`);
    }
    const sequenceNumber = NumberOf(node, 'SequenceNumber');
    // Compared with undefined, as 0 is a sequence number too.
    return sequenceNumber === undefined
        ? { form: '', text: '' }
        : { form: 'sequenceNumber', text: `sequence ${sequenceNumber}`, sequenceNumber };
}

/** A device without a set clock stamps all its notifications alike. */
export const IsUnspecified = ({ octets, sequenceNumber }: EventTimeStamp): boolean =>
    sequenceNumber === undefined && areUnspecified(octets ?? {});

/**
 * The heaviest part comes first, because IsLaterStamp decides by the first one that differs. The
 * weekday is left out: it follows from the date and says nothing of the order.
 */
const BY_WEIGHT = ['year', 'month', 'day', 'hour', 'minute', 'second', 'hundredths'] as const;

/** Only stamps with a date tell: times of day and sequence numbers start again. */
export function IsLaterStamp(stamp: EventTimeStamp, than: EventTimeStamp): boolean {
    if (stamp.form !== 'dateTime' || than.form !== 'dateTime') return false;
    // Lighter parts don't count once a heavier one differs: in the same year, 1 May 10:00 against
    // 30 April 23:00 is decided by month 5 against 4, and day 1 against 30 is never compared.
    // Equal stamps find no part, so both sides become UNSPECIFIED and the answer is false.
    const [one = UNSPECIFIED, other = UNSPECIFIED] =
        BY_WEIGHT.map(part => [stamp.octets?.[part], than.octets?.[part]]).find(([a, b]) => a !== b) ?? [];
    // An unspecified part must not be compared as if it were a real month or hour, so a stamp that
    // lacks the deciding part is never the later one.
    return one !== UNSPECIFIED && one > other;
}

function EventValuesText(values: MaybeNode): string {
    // Status flags are worded by the names of the set bits, or "none"; every other member goes
    // through DescribeValue with all its nodes.
    const parts = MembersOf(ValueMember(values)?.node).map(({ name, node, nodes }) =>
        name === 'StatusFlags'
            ? `Status flags: ${Join(STATUS_FLAG_NAMES.filter((_, bit) => BitsOf(node)?.[bit])) || 'none'}`
            : `${Sentence(name)}: ${DescribeValue(nodes)}`,
    );
    return Join(parts, '; ');
}

function notificationOf(body: PacketNode, confirmed: boolean) {
    // A missing number becomes null, not undefined. BuildAcknowledgeAlarmOverrides drops only
    // undefined, so a null state stays among its fields, and IsAcknowledgedBy matches it with no
    // task, since Number() never gives null.
    const number = (name: string) => NumberOf(body, name) ?? null;
    const words = (name: string) => Sentence(Text(body, name));
    const object = ObjectIdOf(body, 'EventObjectIdentifier');
    return {
        confirmed,
        processIdentifier: number('ProcessIdentifier'),
        deviceInstance: ObjectIdOf(body, 'InitiatingDeviceIdentifier')?.instance ?? null,
        objectType: object?.type ?? null,
        objectInstance: object?.instance ?? null,
        objectLabel: ObjectIn(body, 'EventObjectIdentifier'),
        timeStamp: ParseTimeStamp(Member(body, 'Timestamp')),
        notificationClass: number('NotificationClass'),
        priority: number('Priority'),
        eventType: words('EventType'),
        notifyType: number('NotifyType'),
        notifyTypeText: words('NotifyType'),
        messageText: Text(body, 'MessageText'),
        ackRequired: IsTrue(body, 'AckRequired'),
        fromState: words('FromState'),
        toState: words('ToState'),
        toStateValue: number('ToState'),
        eventValuesText: EventValuesText(Member(body, 'EventValues')),
        body,
    };
}

/**
 * Derived from the function, so a field added there is part of the type at once.
 */
export type EventNotification = ReturnType<typeof notificationOf>;

/**
 * The device counts as well, since two devices may each have an object of the same type and
 * instance.
 */
export const SameObject = (a: EventNotification, b: EventNotification): boolean =>
    (['deviceInstance', 'objectType', 'objectInstance'] as const).every(field => a[field] === b[field]);

/** Null for any other message. */
export function ParseEventNotification(payload: AnyPacket): EventNotification | null {
    const packet = PacketOf(payload);
    const body = BodyOf(packet);
    // The kind of request is told by the PDU that the packet has, not by the name of the service.
    return body && SERVICE_KEYS.includes(body.name) ? notificationOf(body.node, !!packet.ConfirmedRequestPDU) : null;
}

/** What a device finds a transition by. */
export type Transition = Pick<EventNotification, 'objectType' | 'objectInstance' | 'toStateValue' | 'timeStamp'>;

/** The fields of the Acknowledge Alarm page. Its process identifier names who acknowledges, so that keeps its default. */
export function BuildAcknowledgeAlarmOverrides({
    objectType,
    objectInstance,
    toStateValue,
    timeStamp,
}: Transition): Record<string, unknown> {
    // Octets and sequence number exclude each other in a parsed stamp, so the fields of one form
    // only are filled. A stamp of no form is given as a date and time without octets.
    const fields = {
        eventObjectType: objectType,
        eventObjectInstance: objectInstance,
        eventStateAcknowledged: toStateValue,
        eventTimeStampForm: timeStamp.form || 'dateTime',
        ...(timeStamp.octets && EventTimeStampFields(timeStamp.octets)),
        eventTimeStampSequenceNumber: timeStamp.sequenceNumber,
    };
    // Removes what the stamp doesn't have, such as the sequence number of a date and time. Zero
    // and null stay.
    return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

/** Whether the parameters of an AcknowledgeAlarm task name this transition. They hold the octets of the wire. */
export function IsAcknowledgedBy(
    { objectType, objectInstance, toStateValue, timeStamp }: Transition,
    task: TaskParameters,
): boolean {
    const { octets, sequenceNumber } = timeStamp;
    // A stamp without octets is compared by its sequence number.
    const sent = EventTimeStampParameters(octets ?? { sequenceNumber });
    // Task values may be texts, hence Number(). A missing one becomes NaN, which equals nothing,
    // so a task that lacks a part of the stamp doesn't match.
    const isSameStamp = Object.entries(sent).every(([key, value]) => value === Number(task[key]));
    // The form must agree too: a time of day could have the same octets as the time in a date and
    // time. A task that names no form means a date and time, the form that
    // BuildAcknowledgeAlarmOverrides falls back to.
    return (
        isSameStamp &&
        timeStamp.form === (task.eventTimeStampForm ?? 'dateTime') &&
        objectType === Number(task.eventObjectType) &&
        objectInstance === Number(task.eventObjectInstance) &&
        toStateValue === Number(task.eventStateAcknowledged)
    );
}
