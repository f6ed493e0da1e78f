/** What the stack answers by itself, worded for the history of the devices that it was for. */
import {
    BodyOf,
    ListOf,
    Member,
    MembersOf,
    NumberOf,
    ObjectIdOf,
    ServiceOf,
    TextOf,
    type BACnetPacket,
} from '../../../Common/Packet';
import { PropertyLabel, ObjectTypeName, PropertyName } from '../objects/Names';
import { HELD_LISTS } from './HeldLists';

type Body = NonNullable<ReturnType<typeof BodyOf>>['node'];

const countOf = (count: number, what: string) => `${count} ${what}${count === 1 ? '' : 's'}`;
const textOf = (body: Body, name: string) => TextOf(body, name) ?? NumberOf(body, name) ?? '?';
const deviceOf = (body: Body, name: string) => ObjectIdOf(body, name)?.instance ?? '?';
const sender = (body: Body) => `from device ${deviceOf(body, 'InitiatingDeviceIdentifier')}`;
const process = (body: Body) => `, process ${textOf(body, 'SubscriberProcessIdentifier')}`;

const covNotification = (body: Body) =>
    `${sender(body)}: ${textOf(body, 'MonitoredObjectIdentifier')}, ` +
    countOf(ListOf(body, 'ListOfValues', 'PropertyValue').length, 'value') +
    process(body);

const covNotificationMultiple = (body: Body) => {
    const objects = MembersOf(Member(body, 'ListOfCovNotifications')).flatMap(({ nodes }) => nodes).length;
    return sender(body) + (objects ? `: ${countOf(objects, 'object')}` : '') + process(body);
};

const eventNotification = (body: Body) =>
    `${sender(body)}: ${textOf(body, 'EventObjectIdentifier')}, ${textOf(body, 'EventType')}, ` +
    `${textOf(body, 'FromState')} to ${textOf(body, 'ToState')} (${textOf(body, 'NotifyType')})`;

const HEARD_SERVICES = new Map<string | undefined, [name: string, describe: (body: Body) => string]>([
    ['confirmedCovNotification', ['ConfirmedCOVNotification', covNotification]],
    ['unconfirmedCovNotification', ['UnconfirmedCOVNotification', covNotification]],
    ['confirmedCovNotificationMultiple', ['ConfirmedCOVNotificationMultiple', covNotificationMultiple]],
    ['unconfirmedCovNotificationMultiple', ['UnconfirmedCOVNotificationMultiple', covNotificationMultiple]],
    ['confirmedEventNotification', ['ConfirmedEventNotification', eventNotification]],
    ['unconfirmedEventNotification', ['UnconfirmedEventNotification', eventNotification]],
    ['confirmedAuditNotification', ['ConfirmedAuditNotification', sender]],
    ['unconfirmedAuditNotification', ['UnconfirmedAuditNotification', sender]],
    [
        'iHave',
        [
            'I-Have',
            body =>
                `device ${deviceOf(body, 'DeviceIdentifier')} has ${textOf(body, 'ObjectIdentifier')} "${textOf(body, 'ObjectName')}"`,
        ],
    ],
]);

export interface Heard {
    service: string;
    detail: string;
}

export function HeardRequest(packet: BACnetPacket): Heard | undefined {
    const heard = HEARD_SERVICES.get(ServiceOf(packet));
    return heard && { service: heard[0], detail: heard[1](BodyOf(packet)?.node ?? {}) };
}

const LIST_REQUESTS = new Map<string | undefined, [service: string, done: string, to: string, elements: string]>([
    ['addListElement', ['AddListElement', 'added', 'to', 'ListOfElements']],
    ['removeListElement', ['RemoveListElement', 'removed', 'from', 'ListOfElements']],
    ['writeProperty', ['WriteProperty', 'wrote', 'as', 'PropertyValue']],
]);

/** A peer's request to change a list that the stack keeps. The change itself comes through `ListChanged`. */
export function ListRequest(packet: BACnetPacket): Heard | undefined {
    const [service, done, to, elements] = LIST_REQUESTS.get(packet.ConfirmedRequestPDU && ServiceOf(packet)) ?? [];
    const body = BodyOf(packet)?.node;
    const object = ObjectIdOf(body, 'ObjectIdentifier');
    const property = NumberOf(body, 'PropertyIdentifier');
    if (!service || !object || !HELD_LISTS.has(property)) return undefined;
    const count = MembersOf(Member(body, elements!)).flatMap(({ nodes }) => nodes).length;
    const list = `${ObjectTypeName(object.type)} ${object.instance} ${PropertyLabel(PropertyName(property!))}`;
    const index = NumberOf(body, 'PropertyArrayIndex');
    const what = index === undefined ? `${countOf(count, 'element')} ${to}` : `element ${index} of`;
    return { service, detail: `${done} ${what} ${list}` };
}
