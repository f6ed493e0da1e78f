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
import type { TaskParameters } from '../../../Common/Tasks';
import { DateText, TimeText } from '../Wording/BACnetDateTimeText';
import { Text, type MaybeNode } from '../Wording/BasicLabels';
import { DescribeValue, Sentence } from '../Wording/DecodedValueText';
import { IsTrue, ObjectIn } from '../Wording/SummaryPieces';
import { Join } from '../Wording/Words';
import { PacketOf, type AnyPacket } from './PacketInfo';

export const NOTIFY_TYPE_ALARM = 0;
export const NOTIFY_TYPE_ACK_NOTIFICATION = 2;

const SERVICE_KEYS = ['ConfirmedEventNotificationRequest', 'UnconfirmedEventNotificationRequest'];
const STATUS_FLAG_NAMES = ['in alarm', 'fault', 'overridden', 'out of service'];

/** In the form that the device used: an acknowledgement must name the same form and value. */
export interface EventTimeStamp {
    form: 'dateTime' | 'time' | 'sequenceNumber' | '';
    text: string;
    dateTimeInput?: string;
    timeInput?: string;
    hundredths?: number;
    sequenceNumber?: number;
}

const twoDigits = (parts: unknown[], separator: string) => parts.map(part => String(part).padStart(2, '0')).join(separator);

export function ParseTimeStamp(node: MaybeNode): EventTimeStamp {
    const date = Member(node, 'DateTime', 'Date');
    const time = date ? Member(node, 'DateTime', 'Time') : Member(node, 'Time');
    if (time) {
        const timeInput = twoDigits([time._hour, time._minute, time._second], ':');
        const hundredths = ToNumber(time._hundredthSeconds) ?? 0;
        if (!date) return { form: 'time', text: TimeText(time), timeInput, hundredths };
        const day = twoDigits([Number(date._year) + 1900, date._month, date._day], '-');
        return {
            form: 'dateTime',
            text: `${DateText(date)} ${TimeText(time)}`,
            dateTimeInput: `${day}T${timeInput}`,
            hundredths,
        };
    }
    const sequenceNumber = NumberOf(node, 'SequenceNumber');
    return sequenceNumber === undefined
        ? { form: '', text: '' }
        : { form: 'sequenceNumber', text: `sequence ${sequenceNumber}`, sequenceNumber };
}

function EventValuesText(values: MaybeNode): string {
    const parts = MembersOf(ValueMember(values)?.node).map(({ name, node, nodes }) =>
        name === 'StatusFlags'
            ? `Status flags: ${Join(STATUS_FLAG_NAMES.filter((_, bit) => BitsOf(node)?.[bit])) || 'none'}`
            : `${Sentence(name)}: ${DescribeValue(nodes)}`,
    );
    return Join(parts, '; ');
}

function notificationOf(body: PacketNode, confirmed: boolean) {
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

export type EventNotification = ReturnType<typeof notificationOf>;

/** Null for any other message. */
export function ParseEventNotification(payload: AnyPacket): EventNotification | null {
    const packet = PacketOf(payload);
    const body = BodyOf(packet);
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
    const fields = {
        eventObjectType: objectType,
        eventObjectInstance: objectInstance,
        eventStateAcknowledged: toStateValue,
        eventTimeStampForm: timeStamp.form || 'dateTime',
        eventTimeStampDateTime: timeStamp.dateTimeInput,
        eventTimeStampTime: timeStamp.timeInput,
        eventTimeStampHundredths: timeStamp.hundredths,
        eventTimeStampSequenceNumber: timeStamp.sequenceNumber,
    };
    return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

/** Whether the parameters of an AcknowledgeAlarm task name this transition. They hold the octets of the wire. */
export function IsAcknowledgedBy(
    { objectType, objectInstance, toStateValue, timeStamp }: Transition,
    task: TaskParameters,
): boolean {
    const stamp = (...fields: string[]) => fields.map(field => Number(task[`eventTimeStamp${field}`]));
    const time = twoDigits(stamp('Hour', 'Minute', 'Second'), ':');
    const day = twoDigits([Number(task.eventTimeStampYear) + 1900, ...stamp('Month', 'Day')], '-');
    const isSameStamp =
        timeStamp.form === 'sequenceNumber'
            ? timeStamp.sequenceNumber === Number(task.eventTimeStampSequenceNumber)
            : timeStamp.hundredths === Number(task.eventTimeStampHundredths) &&
              (timeStamp.timeInput === time || timeStamp.dateTimeInput === `${day}T${time}`);
    return (
        isSameStamp &&
        timeStamp.form === (task.eventTimeStampForm ?? 'dateTime') &&
        objectType === Number(task.eventObjectType) &&
        objectInstance === Number(task.eventObjectInstance) &&
        toStateValue === Number(task.eventStateAcknowledged)
    );
}
