/** What the one-line summaries of several services share. */
import { ListOf, Member, type PacketNode } from '../../../Common/Packet';
import { Labelled, ObjectLabel, PropertyLabel, Text, TimestampLabel, Value, type MaybeNode } from './BasicLabels';
import { ValueLabel } from './ValueLabels';
import { Join, LowerWords, Plural, Preview, textOf } from './Words';

/**
 * The text is split into words and put in lower case, so a state such as "highLimit" reads "high
 * limit" in the middle of a line.
 */
export const Words = (node: MaybeNode, ...path: string[]): string => LowerWords(Text(node, ...path));
export const Quoted = (node: MaybeNode, name: string): string => `"${Text(node, name)}"`;
/**
 * Compares with the text 'true', so a text that is anything else, an empty one included, counts as
 * false. Callers that must tell false from absent check for the member themselves, as
 * SubscribeSummary does.
 */
export const IsTrue = (node: MaybeNode, name: string): boolean => Text(node, name) === 'true';
export const ObjectIn = (node: MaybeNode, name = 'ObjectIdentifier'): string => ObjectLabel(Member(node, name));

/** The member's value between two texts, or nothing when it is absent. */
export const Around = (before: string, node: MaybeNode, name: string, after = ''): string =>
    Value(node, name) && `${before}${Value(node, name)}${after}`;

/**
 * The decoded instance number comes first and the member's text only when there is none. Because
 * of `??` a device with instance 0 keeps its number.
 */
export const DeviceIn = (node: MaybeNode, name: string): string =>
    Labelled('device', Member(node, name)?._objectInstance ?? Text(node, name));
/**
 * Puts "from" before the label of DeviceIn, so the sender reads as one piece between the commas of
 * a summary.
 */
export const FromDevice = (node: MaybeNode, name = 'InitiatingDeviceIdentifier'): string =>
    Labelled('from', DeviceIn(node, name));

/**
 * Joined by a space instead of the usual comma, so that object and property read as one name, such
 * as "analog input (3) Present Value".
 */
export const ObjectAndProperty = (node: MaybeNode): string =>
    Join([ObjectIn(node), PropertyLabel(Member(node, 'PropertyIdentifier'))], ' ');
export const ArrayIndexLabel = (node: MaybeNode): string => Around('index ', node, 'PropertyArrayIndex');

/** The only object by its name, several by their number. */
export const ObjectsIn = (nodes: PacketNode[], name?: string): string =>
    nodes.length === 1 ? ObjectIn(nodes[0], name) : Plural(nodes.length, 'object');

/** Nothing for none. */
export const Some = (count: number, singular: string): string => (count ? Plural(count, singular) : '');

/** Of a read that may have been refused for some of its properties. */
export const ValuesLabel = (count: number, refused: number): string =>
    Join([Plural(count, 'value'), refused > 0 ? `${refused} refused` : '']);

/**
 * One limit is enough for a label, and the other then falls back to its end of the range: a low
 * limit of 100 alone gives "devices 100 to 4194303". The limits are texts, so a limit of "0" is
 * not taken for a missing one. With neither limit the label is empty and Join drops it.
 */
export function RangeLabel(body: PacketNode): string {
    const [low, high] = [Value(body, 'DeviceInstanceRangeLowLimit'), Value(body, 'DeviceInstanceRangeHighLimit')];
    return low || high ? `devices ${low || 0} to ${high || 4194303}` : '';
}

/**
 * A request with neither a kind of notification nor a lifetime is worded as a cancellation.
 * Otherwise the pieces line up as in "analog input (3), process 5, 300 s, confirmed".
 */
export function SubscribeSummary(body: PacketNode): string {
    // Tests that the member is there, not what it says: a value of false still means a
    // subscription, to unconfirmed notifications.
    const hasKind = !!Member(body, 'IssueConfirmedNotifications');
    const property = PropertyLabel(Member(body, 'MonitoredPropertyIdentifier', 'PropertyIdentifier'));
    return Join([
        hasKind || Member(body, 'Lifetime') ? '' : 'cancel',
        Join([ObjectIn(body, 'MonitoredObjectIdentifier'), property], ' '),
        Around('process ', body, 'SubscriberProcessIdentifier'),
        Around('', body, 'Lifetime', ' s'),
        hasKind ? (IsTrue(body, 'IssueConfirmedNotifications') ? 'confirmed' : 'unconfirmed') : '',
    ]);
}

/**
 * Both COV summaries end here. They differ in where the notifications sit and in the name of the
 * member that holds a value, which is why both are passed in.
 */
function covSummary(body: PacketNode, notifications: PacketNode[], valueName: string): string {
    // The values of all notifications go into one list, so the count below covers every object
    // together.
    const values = notifications.flatMap(notification => ListOf(notification, 'ListOfValues', valueName));
    const objects = ObjectsIn(notifications, 'MonitoredObjectIdentifier');
    const property = Member(values[0], 'PropertyIdentifier');
    // Only a single value of a single object is spelled out, with "=" between property and value.
    // Two notifications with three values in total give "2 objects, 3 values", and one
    // notification with three values gives the object's name and "3 values".
    const changed =
        notifications.length === 1 && values.length === 1
            ? Join([objects, PropertyLabel(property), '=', ValueLabel(Member(values[0], 'Value'), property)], ' ')
            : Join([objects, Plural(values.length, 'value')]);
    return Join([FromDevice(body), changed, Around('process ', body, 'SubscriberProcessIdentifier')]);
}

/**
 * The body is itself the one notification, so it is passed both as the sender's node and as the
 * only entry of the list.
 */
export const CovNotificationSummary = (body: PacketNode): string => covSummary(body, [body], 'PropertyValue');
export const CovNotificationMultipleSummary = (body: PacketNode): string =>
    covSummary(body, ListOf(body, 'ListOfCovNotifications', 'CovNotification'), 'CovValue');

/**
 * An absent state leaves the other one standing without " to ", since Join puts its separator only
 * between pieces that have text.
 */
export const EventNotificationSummary = (body: PacketNode): string =>
    Join([
        FromDevice(body),
        ObjectIn(body, 'EventObjectIdentifier'),
        Words(body, 'EventType'),
        Join([Words(body, 'FromState'), Words(body, 'ToState')], ' to '),
        Words(body, 'NotifyType'),
        Around('priority ', body, 'Priority'),
        IsTrue(body, 'AckRequired') ? 'acknowledgement required' : '',
        TimestampLabel(Member(body, 'Timestamp'), 'at'),
    ]);

/**
 * Takes an absent node too, because its caller passes the first entry of a list that may be empty.
 */
function AuditNotificationSummary(notification: MaybeNode): string {
    const property = PropertyLabel(Member(notification, 'TargetProperty', 'PropertyIdentifier'));
    return Join([
        Words(notification, 'AuditOperation'),
        Labelled('by', DeviceIn(Member(notification, 'SourceDevice'), 'Device')),
        Labelled('on', DeviceIn(Member(notification, 'TargetDevice'), 'Device')),
        Join([ObjectIn(notification, 'TargetObject'), property], ' '),
        Labelled('=', ValueLabel(Member(notification, 'TargetValue'))),
    ]);
}

/**
 * Only the first notification is spelled out. The count stands before it unless there is exactly
 * one, so three of them read "3 audit notifications" and then the details of the first.
 */
export function AuditNotificationsSummary(body: PacketNode): string {
    const all = ListOf(body, 'Notifications', 'AuditNotification');
    return Join([all.length === 1 ? '' : Plural(all.length, 'audit notification'), AuditNotificationSummary(all[0])]);
}

/**
 * The sender is read from ObjectIdentifier here, not from the default member of FromDevice. The
 * message keeps its quotes even when its text is empty, so its piece never drops out of the line.
 */
export const TextMessageSummary = (body: PacketNode): string =>
    Join([
        FromDevice(body, 'ObjectIdentifier'),
        Words(body, 'MessagePriority'),
        Labelled('class', ValueLabel(Member(body, 'MessageClass'))),
        Quoted(body, 'CharacterString'),
    ]);

/**
 * Fields with an underscore are read straight from the body, the lists through ListOf. Preview
 * cuts the networks after four: 1 to 6 read "networks 1, 2, 3, 4 and 2 more". The termination time
 * is tested for undefined because its unit would otherwise be left standing alone, while a time of
 * 0 still reads "0 s".
 */
export function NetworkMessageSummary(body: PacketNode): string {
    const networks = ListOf(body, 'NetworkNumbers', 'NetworkNumber').map(number => Value(number));
    return Join([
        Labelled('network', textOf(body._networkNumber)),
        Labelled(networks.length === 1 ? 'network' : 'networks', Preview(networks)),
        Some(ListOf(body, 'PortMappings', 'PortMapping').length, 'port mapping'),
        LowerWords(body._rejectReason),
        LowerWords(body._flag),
        Labelled('performance index', textOf(body._performanceIndex)),
        body._terminationTime === undefined ? '' : `${textOf(body._terminationTime)} s`,
    ]);
}
