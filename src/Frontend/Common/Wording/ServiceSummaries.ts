/*
 * Puts the content of a decoded BACnet service into one line of text. BuildServiceSummary takes
 * the body out of the APDU, handles the two shapes of errors first, and otherwise finds a builder
 * by the body's name. A builder gives a finished line or a list of pieces, which are joined at the
 * end. The helpers above the table hold wording that several services share, or that needs a
 * choice between alternative members.
 */
import { BitsOf, HexOf, ListOf, Member, NumberOf, ValueMember, type PacketNode } from '../../../Common/Packet';
import {
    Count,
    DateTimeLabel,
    FormatObjectTypeName,
    Labelled,
    PropertyLabel,
    Text,
    TimestampLabel,
    Value,
    type MaybeNode,
} from './BasicLabels';
import {
    Around,
    ArrayIndexLabel,
    AuditNotificationsSummary,
    CovNotificationMultipleSummary,
    CovNotificationSummary,
    DeviceIn,
    EventNotificationSummary,
    IsTrue,
    ObjectAndProperty,
    ObjectIn,
    ObjectsIn,
    Quoted,
    RangeLabel,
    Some,
    SubscribeSummary,
    TextMessageSummary,
    ValuesLabel,
    Words,
} from './SummaryPieces';
import { ValueLabel } from './ValueLabels';
import { Join, Plural } from './Words';

/** Gives the line, or its pieces. */
type Builder = (body: PacketNode) => string | string[];

/**
 * Who-Am-I and You-Are both describe a device by these three. It has to stay a list, since
 * YouAreRequest spreads it among its own pieces.
 */
const identity = (body: PacketNode) => [
    Around('vendor ', body, 'VendorId'),
    `model ${Quoted(body, 'ModelName')}`,
    `serial ${Quoted(body, 'SerialNumber')}`,
];

/**
 * The identifier goes along with the value, as the label can depend on the property. Only the
 * read's answer passes a text for an empty value.
 */
const propertyValue = (body: PacketNode, whenEmpty = '') =>
    Join(
        [
            ObjectAndProperty(body),
            '=',
            ValueLabel(Member(body, 'PropertyValue'), Member(body, 'PropertyIdentifier')) || whenEmpty,
        ],
        ' ',
    );

/** Of the requests that name properties of several objects. */
const multiple =
    (objectsAt: [string, string], elementsAt: [string, string]): Builder =>
    body => {
        // Both pairs are the path to a list: the member that holds it, then the name of its
        // entries.
        const objects = ListOf(body, ...objectsAt);
        // Counts the elements of all objects together: two objects with 3 and 1 references give 4
        // properties.
        const count = objects.reduce((sum, object) => sum + ListOf(object, ...elementsAt).length, 0);
        return [ObjectsIn(objects), Plural(count, 'property', 'properties')];
    };

const ListElementSummary: Builder = body => [ObjectAndProperty(body), Some(Count(Member(body, 'ListOfElements')), 'element')];

/**
 * A request has at most one kind of reference: a time, a sequence number or a position. The first
 * that gives a text is taken, and a request without a range reads the whole list.
 */
const ReadRangeReferenceLabel = (body: PacketNode) =>
    Labelled('from', DateTimeLabel(Member(body, 'ReferenceTime'))) ||
    Around('from sequence ', body, 'ReferenceSequenceNumber') ||
    Around('from position ', body, 'ReferenceIndex') ||
    'all records';

/**
 * In ReadRange a negative count goes backwards from the reference: -20 becomes "20 records back".
 * A missing count is taken as 0.
 */
const ReadRangeCountLabel = (count = 0) => (count < 0 ? `${-count} records back` : Some(count, 'record'));
/**
 * The flags are first item, last item and more items, in this order, so index 2 tells that records
 * remain.
 */
const ResultFlagsLabel = (flags: MaybeNode) => (BitsOf(flags)?.[2] ? 'more follow' : '');
/**
 * Two hex digits are one octet: 6 digits give 3. A single digit left over counts as a whole octet,
 * and missing data as 0.
 */
const OctetCountLabel = (data: MaybeNode) => Some(Math.ceil((HexOf(data) ?? '').length / 2), 'octet');

/**
 * Serves both reading and writing, by stream or by record. A message has only one of the two
 * access methods, so the pieces of the other find nothing. A read request says how many octets it
 * wants; where that is missing, the length of the data itself is taken.
 */
function FileAccessLabel(body: PacketNode, preposition: 'at' | 'from'): string {
    const stream = Member(body, 'AccessMethod', 'StreamAccess');
    const records = Member(body, 'AccessMethod', 'RecordAccess');
    // Only the answer to a read by records has this count. It is compared with undefined so that a
    // count of 0 is still told.
    const returned = NumberOf(records, 'ReturnedRecordCount');
    return Join([
        Around(`stream ${preposition} `, stream, 'FileStartPosition'),
        Around('', stream, 'RequestedOctetCount', ' octets') || OctetCountLabel(Member(stream, 'FileData')),
        Around(`records ${preposition} `, records, 'FileStartRecord'),
        Around('', records, 'RequestedRecordCount', ' records') || Around('', records, 'RecordCount', ' records'),
        returned === undefined ? '' : Plural(returned, 'record'),
    ]);
}

/**
 * Makes two table entries from one: "TextMessageRequest" gives ConfirmedTextMessageRequest and
 * UnconfirmedTextMessageRequest, which carry the same body.
 */
const bothWays = (name: string, builder: Builder) => ({ [`Confirmed${name}`]: builder, [`Unconfirmed${name}`]: builder });

/** By the name of the service's body. A password is never read. */
const SUMMARY_BUILDERS: Record<string, Builder> = {
    // A Who-Is without limits is meant for every device.
    WhoIsRequest: body => RangeLabel(body) || 'any device',
    IAmRequest: body => [
        DeviceIn(body, 'IAmDeviceIdentifier'),
        Around('vendor ', body, 'VendorId'),
        Around('max APDU ', body, 'MaxApduLengthAccepted'),
        Words(body, 'SegmentationSupported'),
    ],
    // The object is sought either by its name or by its identifier, never by both.
    WhoHasRequest: body => [
        Member(body, 'ObjectName') ? `named ${Quoted(body, 'ObjectName')}` : ObjectIn(body),
        Labelled('from', RangeLabel(body)),
    ],
    IHaveRequest: body => [
        DeviceIn(body, 'DeviceIdentifier'),
        ObjectIn(body),
        Member(body, 'ObjectName') ? `named ${Quoted(body, 'ObjectName')}` : '',
    ],
    WhoAmIRequest: identity,
    YouAreRequest: body => [DeviceIn(body, 'DeviceIdentifier'), Labelled('MAC', Text(body, 'MacAddress')), ...identity(body)],

    ReadPropertyRequest: body => [ObjectAndProperty(body), ArrayIndexLabel(body)],
    ReadPropertyAck: body => [propertyValue(body, '(empty)'), ArrayIndexLabel(body)],
    WritePropertyRequest: body => [propertyValue(body), ArrayIndexLabel(body), Around('priority ', body, 'Priority')],
    ReadPropertyMultipleRequest: multiple(
        ['ListOfReadAccessSpecifications', 'ReadAccessSpecification'],
        ['ListOfPropertyReferences', 'PropertyReference'],
    ),
    // Each result holds either a value or an access error. Of 5 results with 2 errors, 3 count as
    // values and 2 as refused.
    ReadPropertyMultipleAck(body) {
        const objects = ListOf(body, 'ListOfReadAccessResults', 'ReadAccessResult');
        const results = objects.flatMap(object => ListOf(object, 'ListOfResults', 'ReadResult'));
        const refused = results.filter(result => Member(result, 'PropertyAccessError')).length;
        return [ObjectsIn(objects), ValuesLabel(results.length - refused, refused)];
    },
    WritePropertyMultipleRequest: multiple(
        ['ListOfWriteAccessSpecifications', 'WriteAccessSpecification'],
        ['ListOfProperties', 'PropertyValue'],
    ),
    ReadRangeRequest: body => [
        ObjectAndProperty(body),
        ReadRangeReferenceLabel(body),
        ReadRangeCountLabel(NumberOf(body, 'Count')),
    ],
    ReadRangeAck: body => [
        ObjectAndProperty(body),
        Plural(NumberOf(body, 'ItemCount') ?? 0, 'record'),
        ResultFlagsLabel(Member(body, 'ResultFlags')),
    ],
    // The group and the priority are both plain unsigned integers with the same name, so only
    // their order tells them apart: the group comes first.
    WriteGroupRequest(body) {
        const [group, priority] = ListOf(body, 'UnsignedInteger');
        const channels = Some(Count(Member(body, 'ChangeList')), 'channel');
        return [Labelled('group', Value(group)), Labelled('priority', Value(priority)), channels];
    },

    // The specifier is either a whole object identifier or a type alone; with a type alone the
    // device picks the instance.
    CreateObjectRequest(body) {
        const specifier = Member(body, 'ObjectSpecifier');
        return [
            ObjectIn(specifier) || Join([FormatObjectTypeName(Value(specifier, 'ObjectType')), 'instance chosen by the device']),
            Some(Count(Member(body, 'ListOfInitialValues')), 'initial value'),
        ];
    },
    CreateObjectAck: body => ObjectIn(body),
    DeleteObjectRequest: body => ObjectIn(body),
    AddListElementRequest: ListElementSummary,
    RemoveListElementRequest: ListElementSummary,

    SubscribeCovRequest: SubscribeSummary,
    SubscribeCovPropertyRequest: SubscribeSummary,
    // A subscription without a lifetime is a cancellation. The objects stand under
    // MonitoredObjectIdentifier here, so that name is passed along.
    SubscribeCovPropertyMultipleRequest: body => [
        ObjectsIn(
            ListOf(body, 'ListOfCovSubscriptionSpecifications', 'CovSubscriptionSpecification'),
            'MonitoredObjectIdentifier',
        ),
        Around('process ', body, 'SubscriberProcessIdentifier'),
        Around('', body, 'Lifetime', ' s') || 'cancel',
        Around('max delay ', body, 'MaxNotificationDelay', ' s'),
    ],
    ...bothWays('CovNotificationRequest', CovNotificationSummary),
    ...bothWays('CovNotificationMultipleRequest', CovNotificationMultipleSummary),

    TimeSynchronizationRequest: body => DateTimeLabel(Member(body, 'DateTime')),
    UTCTimeSynchronizationRequest: body => DateTimeLabel(Member(body, 'DateTime')),
    ReinitializeDeviceRequest: body => Words(body, 'ReinitializedStateOfDevice'),
    // The duration is in minutes, unlike the lifetimes of subscriptions, which are in seconds.
    DeviceCommunicationControlRequest: body => [Words(body, 'EnableDisable'), Around('', body, 'TimeDuration', ' minutes')],
    ...bothWays('TextMessageRequest', TextMessageSummary),

    ...bothWays('EventNotificationRequest', EventNotificationSummary),
    // A request that continues an earlier answer names the last object received; the first one
    // names none.
    GetEventInformationRequest: body => Labelled('after', ObjectIn(body, 'LastReceivedObjectIdentifier')) || 'all events',
    // No events at all gives a sentence of its own, before the flag for more is looked at.
    GetEventInformationAck(body) {
        const events = ListOf(body, 'EventSummary').map(summary => Join([ObjectIn(summary), Words(summary, 'EventState')], ' '));
        return events.length === 0 ? 'no active events' : [...events, IsTrue(body, 'MoreEvents') ? 'more follow' : ''];
    },
    AcknowledgeAlarmRequest: body => [
        ObjectIn(body, 'EventObjectIdentifier'),
        Words(body, 'EventStateAcknowledged'),
        TimestampLabel(Member(body, 'Timestamp'), 'at'),
        Around('process ', body, 'AcknowledgeProcessIdentifier'),
    ],
    GetEnrollmentSummaryRequest: body => Labelled('acknowledgement filter', Words(body, 'AcknowledgementFilter')),
    // Without an object the operation applies to all life safety objects of the device.
    LifeSafetyOperationRequest: body => [
        Words(body, 'LifeSafetyOperation'),
        ObjectIn(body) || 'every life safety object',
        Member(body, 'RequestingSource') ? `from ${Quoted(body, 'RequestingSource')}` : '',
    ],
    ...bothWays('AuditNotificationRequest', AuditNotificationsSummary),
    // This flag has the opposite sense of MoreEvents above: "more follow" is said when it is not
    // true.
    AuditLogQueryACK: body => [
        ObjectIn(body, 'AuditLog'),
        Plural(ListOf(body, 'Record').length, 'record'),
        IsTrue(body, 'NoMoreItems') ? '' : 'more follow',
    ],

    AtomicReadFileRequest: body => [ObjectIn(body, 'FileIdentifier'), FileAccessLabel(body, 'from')],
    AtomicReadFileAck: body => [FileAccessLabel(body, 'from'), IsTrue(body, 'EndOfFile') ? 'end of file' : ''],
    AtomicWriteFileRequest: body => [ObjectIn(body, 'FileIdentifier'), FileAccessLabel(body, 'at')],
    // The answer gives the start back as an octet position or as a record number, depending on how
    // the file was written.
    AtomicWriteFileAck: body =>
        Around('written at ', body, 'FileStartPosition') || Around('written at record ', body, 'FileStartRecord'),
};

const ErrorSummary = (error: MaybeNode) => Join([Words(error, 'ErrorClass'), Words(error, 'ErrorCode')]);

/**
 * Finds what the error is about, by the member that the failed service adds to it: an element's
 * number, a write attempt or a subscription. An element number of 0 names no element and is passed
 * over like a missing one.
 */
function ComplexErrorDetail(body: PacketNode): string {
    const element = NumberOf(body, 'FirstFailedElementNumber');
    if (element) return `element ${element}`;
    const write = Member(body, 'FirstFailedWriteAttempt');
    if (write) return Join([ObjectIn(write), PropertyLabel(Member(write, 'PropertyIdentifier'))]);
    return ObjectIn(Member(body, 'FirstFailedSubscription'), 'MonitoredObjectIdentifier');
}

/** What an APDU carries, as one line; nothing for one without parameters. */
export function BuildServiceSummary(pdu: MaybeNode): string {
    // The name of the body picks the builder, and its node is what the builder reads.
    const body = ValueMember(pdu);
    if (!body) return '';
    const { name, node } = body;
    if (name === 'Error') return ErrorSummary(node);
    // Some services wrap the class and the code in an Error member and add where they failed. This
    // is found by its shape, so these bodies need no entries in the table.
    if (Member(node, 'Error', 'ErrorClass')) return Join([ErrorSummary(Member(node, 'Error')), ComplexErrorDetail(node)]);
    // flat makes one list of either form, a single line or its pieces. A name that the table lacks
    // calls no builder.
    return Join([SUMMARY_BUILDERS[name]?.(node)].flat());
}
