/*
 * Holds sample messages for the BACnet services, each next to the one-line outline that its
 * decoded tree should give. Small shared values come first, then larger bodies put together from
 * them, and finally the table of cases, built through helpers that check each value against the
 * type of its service and part. Many cases share the same objects by reference, so whoever uses
 * the table must not change a value in place. A change to a shared value also has to be carried
 * into every outline that shows it. The outlines are written by hand and not derived from the
 * values, which is what makes a comparison meaningful.
 */
import { utf8 } from '../Codec/CharacterSets';
import { encode, type ValueOf } from '../Codec/Type';
import type { confirmedServices, unconfirmedServices } from '../Messages/Services';
import type { eventNotification as notification } from '../Types/Notifications';
import { destination } from '../Types/Schedules';
import { any } from './Frames';

/**
 * The service tables are imported as types only and are used here through typeof, so this module
 * does not load them when it runs. What it does load from Frames is the function any, while Frames
 * takes just a type from here; that keeps the two modules from needing each other at run time.
 */
type Confirmed = typeof confirmedServices;
/**
 * Kept apart from the confirmed ones because the helpers for acks and errors accept confirmed
 * services alone: an unconfirmed request gets no answer, so its name in an ack or a failure does
 * not compile.
 */
type Unconfirmed = typeof unconfirmedServices;
/**
 * An intersection, not a union: keyof of an intersection gives the names of both tables, whereas
 * keyof of a union would leave only names that both have in common. It also lets
 * Services[S]['request'] be looked up for any service name, whichever table it comes from.
 */
type Services = Confirmed & Unconfirmed;

/** One message as a program gives it, and the outline of what the decoded tree shows of it. */
export interface MessageCase {
    /**
     * The name is the key under which messageFrame finds the service's choice number and types. It
     * also settles the kind of request header, since that function looks whether the name is among
     * the unconfirmed services. A misspelt name is therefore a compile error here and not a
     * missing entry later.
     */
    service: keyof Services;
    /**
     * Serves as a key twice in messageFrame: it picks the type that encodes the value and the APDU
     * header in front of it. An ack becomes a complexAck header, so it stands for answers that
     * carry data; a service answered by a plain acknowledgement has nothing to encode and no such
     * case.
     */
    part: 'request' | 'ack' | 'error';
    /**
     * Unknown because one array holds messages of many different types. The check takes place
     * earlier, in the helpers request, ack and failure, where the service's name is still a
     * literal type. A case written as a bare object would skip that check, and a wrong field would
     * show up only when the value is encoded.
     */
    value: unknown;
    /**
     * Must match character for character what outline in Frames makes of the tree. Names are those
     * of the tree and not of the value's keys, enumerations appear by name, and a Real keeps a
     * decimal, so 90 is written 90.0 where the type is Real and 90 where it is an integer. Header
     * fields such as the invoke id are not part of it.
     */
    outline: string;
    /** Why tshark 4.0 can't judge it. */
    unjudged?: string;
}

/**
 * The service's name fixes S, and S fixes the type of the value: with 'iAm' the compiler demands
 * the parameters of that request and rejects those of another. The result is widened to
 * MessageCase, which forgets S again. There is no parameter for unjudged; a case that needs it
 * spreads the result into a new object and adds the reason, as the last one in the table does.
 */
const request = <S extends keyof Services>(service: S, value: ValueOf<Services[S]['request']>, outline: string): MessageCase => ({
    service,
    part: 'request',
    value,
    outline,
});

/**
 * Not every confirmed service has an ack type in the table. For one that lacks it the conditional
 * type yields never, and as no value fits never, such a call does not compile. Where the type
 * exists, infer takes it out and ValueOf turns it into what a program passes, for example an array
 * of summaries for getAlarmSummary or a bare object identifier for createObject.
 */
const ack = <S extends keyof Confirmed>(
    service: S,
    value: Confirmed[S] extends { ack: infer A } ? ValueOf<A> : never,
    outline: string,
): MessageCase => ({ service, part: 'ack', value, outline });

/**
 * Needs no conditional type as ack does: each confirmed service has an error type, or this lookup
 * would not compile. The shapes differ, though. ReadProperty takes the bare class and code, while
 * createObject and others wrap them under the key error and add details such as the number of the
 * element that failed. The name error itself belongs to the shared pair of codes further down.
 */
const failure = <S extends keyof Confirmed>(service: S, value: ValueOf<Confirmed[S]['error']>, outline: string): MessageCase => ({
    service,
    part: 'error',
    value,
    outline,
});

/**
 * Shown as "device, 1001" in the outlines. The constant's name matters as well: { device } is
 * shorthand that picks the device branch of a recipient, the other branch being an address.
 * Renaming the constant without writing out the key would break those cases. It is also passed to
 * any with datatype 12, which gives the tagged octets of an object identifier for the ReadRange
 * list.
 */
const device = { type: 8, instance: 1001 };
/**
 * The usual object of the cases. Its type has a bearing on the outlines: the Present_Value of an
 * analog value is a Real, so an enumerated value reported for it has no enumeration to take names
 * from. That is why the command failure case expects "Unknown Enumeration Value (1)", where a
 * binary object would give "active".
 */
const analogValue = { type: 2, instance: 1 };
/**
 * The target of the file services, and also the object that createObject reports back and the
 * source of the audited write. In the ReadPropertyMultiple ack it comes with no results at all,
 * which covers an empty list: the outline then has ListOfResults with a _count of 0 and no
 * elements.
 */
const file = { type: 10, instance: 4 };
/**
 * Like device, it is used as a shorthand property, so its name has to stay the same as the field
 * auditLog of the query and of its ack. Both queries and the answer name the same log, and each
 * outline begins with "auditLog, 1".
 */
const auditLog = { type: 61, instance: 1 };
/**
 * The year is counted from 1900, as BACnet encodes it, so 126 is 2026. The weekday is stored
 * separately and not worked out from the other fields: 4 is Thursday, with Monday as 1. It has to
 * agree with the date by hand, and the outlines show all four parts as "September, 17, 2026,
 * Thursday".
 */
const date = { year: 126, month: 9, day: 17, weekday: 4 };
/**
 * Appears as 14:30:05.00. The single-digit second and the zero hundredths show that the tree pads
 * both to two digits. Wherever a timestamp may be one of several kinds, { time } is the shorthand
 * that picks the time of day, so here too the constant's name doubles as a field name.
 */
const time = { hour: 14, minute: 30, second: 5, hundredths: 0 };
/**
 * Used in two ways that must not be mixed up. As { dateTime } it picks one branch of a timestamp,
 * and the outline has an extra DateTime level. Passed bare, as for a COV notification or a log
 * record, it is the whole value, and Date and Time sit directly below the field. The time
 * synchronization requests also write { dateTime }, but there it is the name of their only field.
 */
const dateTime = { date, time };
/**
 * Four bits in the order of transmission, so the outlines read b0100. Just one is set, and not in
 * the middle of a symmetrical pattern: reading the bits in reverse would give b0010 and be
 * noticed. The same array serves as status flags, as a referenced bit string and, through any with
 * datatype 8, as a property's value.
 */
const flags = [false, true, false, false];
/**
 * Class 2 and code 32 appear as "property" and "unknownProperty". Most failures share this pair,
 * as do the results inside successful acks and audit records. The vtClose failure brings its own
 * pair, because its error belongs to another class, and so proves that the names follow the
 * numbers.
 */
const error = { errorClass: 2, errorCode: 32 };
/**
 * Shown as 0x0102AB. The leading 1 and 2 need their zeros to keep two digits for each octet, and
 * the last octet has letters, which fixes the capitals in the outline. It stands for file data,
 * terminal data, a MAC address and an authentication factor alike. The record access ack lists
 * this very array twice, which the tree shows as an array of two equal texts.
 */
const octets = Uint8Array.of(1, 2, 0xab);
/**
 * Complete as a property reference, since the array index is optional and is simply left out here.
 * Where a value belongs to the property, the cases spread it and add the value, for example {
 * ...presentValue, value: any(4, 1) }. Number 85 is shown as presentValue.
 */
const presentValue = { propertyIdentifier: 85 };
/**
 * Between them the two entries have each optional field once: the first has a priority and no
 * array index, the second an index and no priority. The values are tagged octets from any, so
 * their datatype is free. WritePropertyMultiple sends them to a multi-state output, whose
 * Present_Value is an unsigned number, and the outline still shows Real:72.5 since a value of
 * another datatype appears as what it is. The complex event type reuses the same list.
 */
const written = [
    { ...presentValue, value: any(4, 72.5), priority: 8 },
    { propertyIdentifier: 110, propertyArrayIndex: 2, value: any(7, utf8('On')) },
];
/**
 * Sent both confirmed and unconfirmed; the two outlines differ only in the name of the message.
 * The monitored object is of type 3, a binary input, and that decides how the first value reads:
 * any(9, 1) is merely an enumerated 1, and becomes BinaryPV:active through the object type and the
 * property named before it. With another object type the outline would have to change. Two values
 * make PropertyValue an array, and _count tells their number.
 */
const covNotification = {
    subscriberProcessIdentifier: 1,
    initiatingDeviceIdentifier: device,
    monitoredObjectIdentifier: { type: 3, instance: 1 },
    timeRemaining: 300,
    listOfValues: [
        { ...presentValue, value: any(9, 1) },
        { propertyIdentifier: 111, value: any(8, flags) },
    ],
};
/**
 * Also used confirmed and unconfirmed. In contrast to covNotification, both lists have a single
 * element, so the outlines show CovNotification and CovValue as plain objects and not as arrays,
 * while _count is 1. The timestamp is a bare date and time and not a choice. The time of change
 * belongs to each value and is a time of day alone.
 */
const covNotificationMultiple = {
    subscriberProcessIdentifier: 1,
    initiatingDeviceIdentifier: device,
    timeRemaining: 300,
    timestamp: dateTime,
    listOfCovNotifications: [
        { monitoredObjectIdentifier: analogValue, listOfValues: [{ ...presentValue, value: any(4, 1), timeOfChange: time }] },
    ],
};
/**
 * The full form, with the optional text, acknowledgement flag and former state. The confirmed case
 * takes it as it stands; the unconfirmed one replaces the timestamp with a sequence number, so
 * that two kinds of timestamp are covered. The numbers tell one consistent story: a value of 90 is
 * above the limit of 80, event type 5 is outOfRange, and the state goes from 0, normal, to 3,
 * highLimit. The deadband of 1.5 can only be a Real.
 */
const eventNotification = {
    processIdentifier: 1,
    initiatingDeviceIdentifier: device,
    eventObjectIdentifier: analogValue,
    timestamp: { dateTime },
    notificationClass: 3,
    priority: 100,
    eventType: 5,
    messageText: utf8('High'),
    notifyType: 0,
    ackRequired: true,
    fromState: 0,
    toState: 3,
    eventValues: { outOfRange: { exceedingValue: 90, statusFlags: flags, deadband: 1.5, exceededLimit: 80 } },
};
/**
 * Names two objects on purpose of the outline: the source is a file, the target a binary output.
 * The target value and the current value must be read by the target's type, giving active and
 * inactive, so the decoder may not hold on to the source object. The source device is given by
 * identifier and the target device by address, which covers both branches of a recipient. The
 * auditLogQuery ack takes the first notification out of this list as a log record, so the list
 * must not become empty.
 */
const auditNotifications = {
    notifications: [
        {
            sourceTimestamp: { dateTime },
            sourceDevice: { device },
            sourceObject: file,
            auditOperation: 1,
            invokeId: 9,
            targetDevice: { address: { networkNumber: 5, macAddress: octets } },
            targetObject: { type: 4, instance: 2 },
            targetProperty: presentValue,
            targetPriority: 8,
            targetValue: any(9, 1),
            currentValue: any(9, 0),
            result: error,
        },
    ],
};
/**
 * The confirmed case has the message class as text, while the unconfirmed one overrides it with {
 * numeric: 5 }, so both branches occur. In the outlines the source device and the message go by
 * their datatypes, ObjectIdentifier and CharacterString, and not by the names of these fields.
 * Priority 1 is shown as urgent.
 */
const textMessage = {
    textMessageSourceDevice: device,
    messageClass: { character: utf8('Service') },
    messagePriority: 1,
    message: utf8('Filter'),
};
/**
 * The parameters are any tagged octets, as their meaning is up to the vendor. The tree can
 * therefore name only the datatype, which gives UnsignedInteger:5 below ServiceParameters. The
 * unconfirmed case does not use this constant: it sends just the two numbers and so covers the
 * form without parameters.
 */
const privateTransfer = { vendorId: 343, serviceNumber: 7, serviceParameters: any(2, 5) };
/**
 * SubscribeCOV sends it whole, and SubscribeCOVProperty spreads it and adds the property and the
 * increment. A second SubscribeCOV case has only the first two fields; leaving out both the
 * confirmation flag and the lifetime is how BACnet cancels a subscription, so these two belong
 * together.
 */
const subscription = {
    subscriberProcessIdentifier: 18,
    monitoredObjectIdentifier: analogValue,
    issueConfirmedNotifications: true,
    lifetime: 600,
};
/**
 * An entry of a notification class's recipient list. AddListElement takes its elements as octets,
 * so the case first encodes this with the destination type; the decoder then has to find that type
 * again from the object and the property. Seven days and three transitions, all set, become
 * b1111111 and b111, and the times span the day from 00:00:00.00 to 23:59:59.99. The outline has
 * Destination as an array even for this one entry, unlike the lists elsewhere.
 */
const everyDay = {
    validDays: new Array<boolean>(7).fill(true),
    fromTime: { hour: 0, minute: 0, second: 0, hundredths: 0 },
    toTime: { hour: 23, minute: 59, second: 59, hundredths: 99 },
    recipient: { device },
    processIdentifier: 1,
    issueConfirmedNotifications: false,
    transitions: [true, true, true],
};
/**
 * Common to the three records of the auditLogQuery ack, each of which spreads it and adds its own
 * datum: a log status, an audit notification and a time change. The timestamp is a bare date and
 * time, so no DateTime level appears above Date and Time in these outlines.
 */
const logDate = { timestamp: dateTime };

/**
 * Whole numbers throughout, so that the same values suit the Double, the signed and the unsigned
 * form of an out-of-range event. The outlines tell the forms apart: 90 is shown as 90.0 for a
 * Double and as 90 for an unsigned number. The signed case sets the exceeding value to -90, which
 * an unsigned number could not hold. A deadband of 1.5, as in eventNotification, would not do for
 * the integer forms.
 */
const passed = { exceedingValue: 90, statusFlags: flags, deadband: 1, exceededLimit: 80 };
/**
 * The rest pattern drops the three optional fields, and the underscored names merely take up what
 * is left out. So the cases made by eventValues also cover a notification without them, and the
 * outline in that helper lacks them too. Everything else is kept, including event type 5 and state
 * 3: the helper's fixed text says outOfRange and highLimit for whatever values it is given, so
 * changing either number in eventNotification means changing that text.
 */
const { fromState: _fromState, messageText: _messageText, ackRequired: _ackRequired, ...shortNotification } = eventNotification;

/** A notification with other values; the outline is that of the values alone. */
const eventValues = (values: NonNullable<ValueOf<typeof notification>['eventValues']>, outline: string) =>
    request(
        'unconfirmedEventNotification',
        { ...shortNotification, timestamp: { sequenceNumber: 1 }, eventValues: values },
        `{UnconfirmedEventNotificationRequest:{ProcessIdentifier:1,InitiatingDeviceIdentifier:device, 1001,EventObjectIdentifier:analogValue, 1,Timestamp:{SequenceNumber:1},NotificationClass:3,Priority:100,EventType:outOfRange,NotifyType:alarm,ToState:highLimit,EventValues:${outline}}}`,
    );

/**
 * Roughly in three groups: unconfirmed requests, then confirmed services with their acks and
 * failures, then the kinds of event values. Some outlines follow rules that are easy to miss. A
 * repeated element is an array only from two on, as in UnsignedInteger:[29,30] against
 * UnsignedInteger:30. Passwords appear as eight asterisks whatever was sent. The largest sequence
 * number is 2 ** 53 - 1, the last integer up to which a JavaScript number is exact. A request
 * without parameters can leave an empty object under its name, as WhoIs does, or nothing at all,
 * as GetAlarmSummary does.
 */
export const messageCases: MessageCase[] = [
    request(
        'iAm',
        { iAmDeviceIdentifier: device, maxApduLengthAccepted: 1476, segmentationSupported: 3, vendorId: 343 },
        `{IAmRequest:{IAmDeviceIdentifier:device, 1001,MaxApduLengthAccepted:1476,SegmentationSupported:noSegmentation,VendorId:343}}`,
    ),
    request(
        'iHave',
        { deviceIdentifier: device, objectIdentifier: analogValue, objectName: utf8('Zone "4" Süd') },
        `{IHaveRequest:{DeviceIdentifier:device, 1001,ObjectIdentifier:analogValue, 1,ObjectName:Zone \\4\\ Süd}}`,
    ),
    request(
        'unconfirmedCovNotification',
        covNotification,
        `{UnconfirmedCovNotificationRequest:{SubscriberProcessIdentifier:1,InitiatingDeviceIdentifier:device, 1001,MonitoredObjectIdentifier:binaryInput, 1,TimeRemaining:300,ListOfValues:{_count:2,PropertyValue:[{PropertyIdentifier:presentValue,Value:{BinaryPV:active}},{PropertyIdentifier:statusFlags,Value:{BitString:b0100}}]}}}`,
    ),
    request(
        'unconfirmedEventNotification',
        { ...eventNotification, timestamp: { sequenceNumber: 77 } },
        `{UnconfirmedEventNotificationRequest:{ProcessIdentifier:1,InitiatingDeviceIdentifier:device, 1001,EventObjectIdentifier:analogValue, 1,Timestamp:{SequenceNumber:77},NotificationClass:3,Priority:100,EventType:outOfRange,MessageText:High,NotifyType:alarm,AckRequired:true,FromState:normal,ToState:highLimit,EventValues:{OutOfRange:{ExceedingValue:90.0,StatusFlags:b0100,Deadband:1.5,ExceededLimit:80.0}}}}`,
    ),
    request(
        'unconfirmedPrivateTransfer',
        { vendorId: 343, serviceNumber: 7 },
        `{UnconfirmedPrivateTransferRequest:{VendorId:343,ServiceNumber:7}}`,
    ),
    request(
        'unconfirmedTextMessage',
        { ...textMessage, messageClass: { numeric: 5 } },
        `{UnconfirmedTextMessageRequest:{ObjectIdentifier:device, 1001,MessageClass:{UnsignedInteger:5},MessagePriority:urgent,CharacterString:Filter}}`,
    ),
    request(
        'timeSynchronization',
        { dateTime },
        `{TimeSynchronizationRequest:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}}}`,
    ),
    request('whoHas', { object: { objectIdentifier: analogValue } }, `{WhoHasRequest:{ObjectIdentifier:analogValue, 1}}`),
    request(
        'whoHas',
        { deviceInstanceRangeLowLimit: 5, deviceInstanceRangeHighLimit: 9, object: { objectName: utf8('AHU') } },
        `{WhoHasRequest:{DeviceInstanceRangeLowLimit:5,DeviceInstanceRangeHighLimit:9,ObjectName:AHU}}`,
    ),
    request('whoIs', {}, `{WhoIsRequest:{}}`),
    request(
        'whoIs',
        { deviceInstanceRangeLowLimit: 0, deviceInstanceRangeHighLimit: 4194303 },
        `{WhoIsRequest:{DeviceInstanceRangeLowLimit:0,DeviceInstanceRangeHighLimit:4194303}}`,
    ),
    request(
        'utcTimeSynchronization',
        { dateTime },
        `{UTCTimeSynchronizationRequest:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}}}`,
    ),
    request(
        'writeGroup',
        {
            groupNumber: 23,
            writePriority: 8,
            changeList: [
                { channel: 268, overridingPriority: 10, value: any(2, 1111) },
                { channel: 269, value: any(0, null) },
            ],
            inhibitDelay: true,
        },
        `{WriteGroupRequest:{UnsignedInteger:[23,8],ChangeList:{_count:2,GroupChannelValue:[{Channel:268,OverridingPriority:10,Value:{UnsignedInteger:1111}},{Channel:269,Value:{Null:}}]},InhibitDelay:true}}`,
    ),
    request(
        'unconfirmedCovNotificationMultiple',
        covNotificationMultiple,
        `{UnconfirmedCovNotificationMultipleRequest:{SubscriberProcessIdentifier:1,InitiatingDeviceIdentifier:device, 1001,TimeRemaining:300,Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},ListOfCovNotifications:{_count:1,CovNotification:{MonitoredObjectIdentifier:analogValue, 1,ListOfValues:{_count:1,CovValue:{PropertyIdentifier:presentValue,Value:{Real:1.0},TimeOfChange:14:30:05.00}}}}}}`,
    ),
    request(
        'unconfirmedAuditNotification',
        auditNotifications,
        `{UnconfirmedAuditNotificationRequest:{Notifications:{_count:1,AuditNotification:{SourceTimestamp:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}},SourceDevice:{Device:device, 1001},SourceObject:file, 4,AuditOperation:write,InvokeId:9,TargetDevice:{Address:{NetworkNumber:5,MacAddress:0x0102AB}},TargetObject:binaryOutput, 2,TargetProperty:{PropertyIdentifier:presentValue},TargetPriority:8,TargetValue:{BinaryPV:active},CurrentValue:{BinaryPV:inactive},Result:{ErrorClass:property,ErrorCode:unknownProperty}}}}}`,
    ),
    request(
        'whoAmI',
        { vendorId: 343, modelName: utf8('M1'), serialNumber: utf8('0007') },
        `{WhoAmIRequest:{VendorId:343,ModelName:M1,SerialNumber:0007}}`,
    ),
    request(
        'youAre',
        {
            vendorId: 343,
            modelName: utf8('M1'),
            serialNumber: utf8('0007'),
            deviceIdentifier: device,
            macAddress: Uint8Array.of(7),
        },
        `{YouAreRequest:{VendorId:343,ModelName:M1,SerialNumber:0007,DeviceIdentifier:device, 1001,MacAddress:0x07}}`,
    ),

    request(
        'acknowledgeAlarm',
        {
            acknowledgeProcessIdentifier: 1,
            eventObjectIdentifier: analogValue,
            eventStateAcknowledged: 3,
            timestamp: { time },
            acknowledgmentSource: utf8('Operator'),
            timeOfAcknowledgment: { dateTime },
        },
        `{AcknowledgeAlarmRequest:{AcknowledgeProcessIdentifier:1,EventObjectIdentifier:analogValue, 1,EventStateAcknowledged:highLimit,Timestamp:{Time:14:30:05.00},AcknowledgmentSource:Operator,TimeOfAcknowledgment:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}}}}`,
    ),
    request(
        'confirmedCovNotification',
        covNotification,
        `{ConfirmedCovNotificationRequest:{SubscriberProcessIdentifier:1,InitiatingDeviceIdentifier:device, 1001,MonitoredObjectIdentifier:binaryInput, 1,TimeRemaining:300,ListOfValues:{_count:2,PropertyValue:[{PropertyIdentifier:presentValue,Value:{BinaryPV:active}},{PropertyIdentifier:statusFlags,Value:{BitString:b0100}}]}}}`,
    ),
    request(
        'confirmedEventNotification',
        eventNotification,
        `{ConfirmedEventNotificationRequest:{ProcessIdentifier:1,InitiatingDeviceIdentifier:device, 1001,EventObjectIdentifier:analogValue, 1,Timestamp:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}},NotificationClass:3,Priority:100,EventType:outOfRange,MessageText:High,NotifyType:alarm,AckRequired:true,FromState:normal,ToState:highLimit,EventValues:{OutOfRange:{ExceedingValue:90.0,StatusFlags:b0100,Deadband:1.5,ExceededLimit:80.0}}}}`,
    ),
    request('getAlarmSummary', {}, `{}`),
    ack(
        'getAlarmSummary',
        [{ objectIdentifier: analogValue, alarmState: 3, acknowledgedTransitions: [true, false, true] }],
        `{GetAlarmSummaryAck:{AlarmSummary:{ObjectIdentifier:analogValue, 1,AlarmState:highLimit,AcknowledgedTransitions:b101}}}`,
    ),
    request(
        'getEnrollmentSummary',
        {
            acknowledgementFilter: 0,
            enrollmentFilter: { recipient: { device }, processIdentifier: 9 },
            eventStateFilter: 3,
            eventTypeFilter: 5,
            priorityFilter: { minPriority: 6, maxPriority: 10 },
            notificationClassFilter: 2,
        },
        `{GetEnrollmentSummaryRequest:{AcknowledgementFilter:all,EnrollmentFilter:{Recipient:{Device:device, 1001},ProcessIdentifier:9},EventStateFilter:all,EventTypeFilter:outOfRange,PriorityFilter:{MinPriority:6,MaxPriority:10},NotificationClassFilter:2}}`,
    ),
    ack(
        'getEnrollmentSummary',
        [
            { objectIdentifier: analogValue, eventType: 5, eventState: 3, priority: 100, notificationClass: 4 },
            { objectIdentifier: file, eventType: 1, eventState: 0, priority: 50 },
        ],
        `{GetEnrollmentSummaryAck:{EnrollmentSummary:[{ObjectIdentifier:analogValue, 1,EventType:outOfRange,EventState:highLimit,Priority:100,NotificationClass:4},{ObjectIdentifier:file, 4,EventType:changeOfState,EventState:normal,Priority:50}]}}`,
    ),
    request(
        'subscribeCov',
        subscription,
        `{SubscribeCovRequest:{SubscriberProcessIdentifier:18,MonitoredObjectIdentifier:analogValue, 1,IssueConfirmedNotifications:true,Lifetime:600}}`,
    ),
    request(
        'subscribeCov',
        { subscriberProcessIdentifier: 18, monitoredObjectIdentifier: analogValue },
        `{SubscribeCovRequest:{SubscriberProcessIdentifier:18,MonitoredObjectIdentifier:analogValue, 1}}`,
    ),
    request(
        'atomicReadFile',
        { fileIdentifier: file, accessMethod: { streamAccess: { fileStartPosition: 0, requestedOctetCount: 27 } } },
        `{AtomicReadFileRequest:{FileIdentifier:file, 4,AccessMethod:{StreamAccess:{FileStartPosition:0,RequestedOctetCount:27}}}}`,
    ),
    ack(
        'atomicReadFile',
        {
            endOfFile: true,
            accessMethod: { recordAccess: { fileStartRecord: 14, returnedRecordCount: 2, fileRecordData: [octets, octets] } },
        },
        `{AtomicReadFileAck:{EndOfFile:true,AccessMethod:{RecordAccess:{FileStartRecord:14,ReturnedRecordCount:2,FileRecordData:{OctetString:[0x0102AB,0x0102AB]}}}}}`,
    ),
    request(
        'atomicWriteFile',
        { fileIdentifier: file, accessMethod: { streamAccess: { fileStartPosition: -1, fileData: octets } } },
        `{AtomicWriteFileRequest:{FileIdentifier:file, 4,AccessMethod:{StreamAccess:{FileStartPosition:-1,FileData:0x0102AB}}}}`,
    ),
    request(
        'atomicWriteFile',
        {
            fileIdentifier: file,
            accessMethod: { recordAccess: { fileStartRecord: -1, recordCount: 1, fileRecordData: [octets] } },
        },
        `{AtomicWriteFileRequest:{FileIdentifier:file, 4,AccessMethod:{RecordAccess:{FileStartRecord:-1,RecordCount:1,FileRecordData:{OctetString:0x0102AB}}}}}`,
    ),
    ack('atomicWriteFile', { fileStartPosition: 30 }, `{AtomicWriteFileAck:{FileStartPosition:30}}`),
    request(
        'addListElement',
        { objectIdentifier: { type: 15, instance: 1 }, propertyIdentifier: 102, listOfElements: encode(destination, everyDay) },
        `{AddListElementRequest:{ObjectIdentifier:notificationClass, 1,PropertyIdentifier:recipientList,ListOfElements:{_count:1,Destination:[{ValidDays:b1111111,FromTime:00:00:00.00,ToTime:23:59:59.99,Recipient:{Device:device, 1001},ProcessIdentifier:1,IssueConfirmedNotifications:false,Transitions:b111}]}}}`,
    ),
    failure(
        'addListElement',
        { error, firstFailedElementNumber: 2 },
        `{AddListElementError:{Error:{ErrorClass:property,ErrorCode:unknownProperty},FirstFailedElementNumber:2}}`,
    ),
    request(
        'removeListElement',
        {
            objectIdentifier: { type: 14, instance: 1 },
            propertyIdentifier: 7,
            listOfElements: Uint8Array.of(...any(2, 3), ...any(2, 4)),
        },
        `{RemoveListElementRequest:{ObjectIdentifier:multiStateOutput, 1,PropertyIdentifier:alarmValues,ListOfElements:{_count:2,UnsignedInteger:[3,4]}}}`,
    ),
    request(
        'createObject',
        { objectSpecifier: { objectType: 10 }, listOfInitialValues: [{ propertyIdentifier: 77, value: any(7, utf8('Trend')) }] },
        `{CreateObjectRequest:{ObjectSpecifier:{ObjectType:file},ListOfInitialValues:{_count:1,PropertyValue:{PropertyIdentifier:objectName,Value:{CharacterString:Trend}}}}}`,
    ),
    request(
        'createObject',
        { objectSpecifier: { objectIdentifier: analogValue } },
        `{CreateObjectRequest:{ObjectSpecifier:{ObjectIdentifier:analogValue, 1}}}`,
    ),
    ack('createObject', file, `{CreateObjectAck:{ObjectIdentifier:file, 4}}`),
    failure(
        'createObject',
        { error, firstFailedElementNumber: 0 },
        `{CreateObjectError:{Error:{ErrorClass:property,ErrorCode:unknownProperty},FirstFailedElementNumber:0}}`,
    ),
    request('deleteObject', { objectIdentifier: analogValue }, `{DeleteObjectRequest:{ObjectIdentifier:analogValue, 1}}`),
    request(
        'readProperty',
        { objectIdentifier: analogValue, ...presentValue },
        `{ReadPropertyRequest:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}}`,
    ),
    request(
        'readProperty',
        { objectIdentifier: device, propertyIdentifier: 76, propertyArrayIndex: 0 },
        `{ReadPropertyRequest:{ObjectIdentifier:device, 1001,PropertyIdentifier:objectList,PropertyArrayIndex:0}}`,
    ),
    ack(
        'readProperty',
        { objectIdentifier: analogValue, ...presentValue, propertyValue: any(4, 72.5) },
        `{ReadPropertyAck:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue,PropertyValue:{Real:72.5}}}`,
    ),
    failure('readProperty', error, `{Error:{ErrorClass:property,ErrorCode:unknownProperty}}`),
    request(
        'readPropertyMultiple',
        [
            {
                objectIdentifier: analogValue,
                listOfPropertyReferences: [presentValue, { propertyIdentifier: 87, propertyArrayIndex: 16 }],
            },
            { objectIdentifier: device, listOfPropertyReferences: [{ propertyIdentifier: 8 }] },
        ],
        `{ReadPropertyMultipleRequest:{ListOfReadAccessSpecifications:{_count:2,ReadAccessSpecification:[{ObjectIdentifier:analogValue, 1,ListOfPropertyReferences:{_count:2,PropertyReference:[{PropertyIdentifier:presentValue},{PropertyIdentifier:priorityArray,PropertyArrayIndex:16}]}},{ObjectIdentifier:device, 1001,ListOfPropertyReferences:{_count:1,PropertyReference:{PropertyIdentifier:all}}}]}}}`,
    ),
    ack(
        'readPropertyMultiple',
        [
            {
                objectIdentifier: analogValue,
                listOfResults: [
                    { ...presentValue, result: { propertyValue: any(4, 72.3) } },
                    { propertyIdentifier: 28, result: { propertyAccessError: error } },
                ],
            },
            { objectIdentifier: file, listOfResults: [] },
        ],
        `{ReadPropertyMultipleAck:{ListOfReadAccessResults:{_count:2,ReadAccessResult:[{ObjectIdentifier:analogValue, 1,ListOfResults:{_count:2,ReadResult:[{PropertyIdentifier:presentValue,PropertyValue:{Real:72.3}},{PropertyIdentifier:description,PropertyAccessError:{ErrorClass:property,ErrorCode:unknownProperty}}]}},{ObjectIdentifier:file, 4,ListOfResults:{_count:0}}]}}}`,
    ),
    request(
        'writeProperty',
        { objectIdentifier: { type: 4, instance: 1 }, ...presentValue, propertyValue: any(9, 1), priority: 16 },
        `{WritePropertyRequest:{ObjectIdentifier:binaryOutput, 1,PropertyIdentifier:presentValue,PropertyValue:{BinaryPV:active},Priority:16}}`,
    ),
    request(
        'writePropertyMultiple',
        [{ objectIdentifier: { type: 14, instance: 5 }, listOfProperties: written }],
        `{WritePropertyMultipleRequest:{ListOfWriteAccessSpecifications:{_count:1,WriteAccessSpecification:{ObjectIdentifier:multiStateOutput, 5,ListOfProperties:{_count:2,PropertyValue:[{PropertyIdentifier:presentValue,Value:{Real:72.5},Priority:8},{PropertyIdentifier:stateText,PropertyArrayIndex:2,Value:{CharacterString:On}}]}}}}}`,
    ),
    failure(
        'writePropertyMultiple',
        { error, firstFailedWriteAttempt: { objectIdentifier: analogValue, propertyIdentifier: 87, propertyArrayIndex: 3 } },
        `{WritePropertyMultipleError:{Error:{ErrorClass:property,ErrorCode:unknownProperty},FirstFailedWriteAttempt:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:priorityArray,PropertyArrayIndex:3}},FirstFailedWriteAttempt:{ObjectIdentifier:analogValue, 1,PropertyIdentifier:priorityArray,PropertyArrayIndex:3}}`,
    ),
    request(
        'deviceCommunicationControl',
        { timeDuration: 5, enableDisable: 2, password: utf8('secret') },
        `{DeviceCommunicationControlRequest:{TimeDuration:5,EnableDisable:disableInitiation,Password:********}}`,
    ),
    request(
        'confirmedPrivateTransfer',
        privateTransfer,
        `{ConfirmedPrivateTransferRequest:{VendorId:343,ServiceNumber:7,ServiceParameters:{UnsignedInteger:5}}}`,
    ),
    ack(
        'confirmedPrivateTransfer',
        { vendorId: 343, serviceNumber: 7, resultBlock: any(4, 1) },
        `{ConfirmedPrivateTransferAck:{VendorId:343,ServiceNumber:7,ResultBlock:{Real:1.0}}}`,
    ),
    failure(
        'confirmedPrivateTransfer',
        { error, vendorId: 343, serviceNumber: 7, errorParameters: any(2, 9) },
        `{ConfirmedPrivateTransferError:{Error:{ErrorClass:property,ErrorCode:unknownProperty},VendorId:343,ServiceNumber:7,ErrorParameters:{UnsignedInteger:9}}}`,
    ),
    request(
        'confirmedTextMessage',
        textMessage,
        `{ConfirmedTextMessageRequest:{ObjectIdentifier:device, 1001,MessageClass:{CharacterString:Service},MessagePriority:urgent,CharacterString:Filter}}`,
    ),
    request(
        'reinitializeDevice',
        { reinitializedStateOfDevice: 7, password: utf8('secret') },
        `{ReinitializeDeviceRequest:{ReinitializedStateOfDevice:activateChanges,Password:********}}`,
    ),
    request(
        'vtOpen',
        { vtClass: 1, localVtSessionIdentifier: 5 },
        `{VtOpenRequest:{VtClass:ansiX364,LocalVtSessionIdentifier:5}}`,
    ),
    ack('vtOpen', { remoteVtSessionIdentifier: 29 }, `{VtOpenAck:{RemoteVtSessionIdentifier:29}}`),
    request(
        'vtClose',
        { listOfRemoteVtSessionIdentifiers: [29, 30] },
        `{VtCloseRequest:{ListOfRemoteVtSessionIdentifiers:{_count:2,UnsignedInteger:[29,30]}}}`,
    ),
    failure(
        'vtClose',
        { error: { errorClass: 6, errorCode: 35 }, listOfVtSessionIdentifiers: [30] },
        `{VtCloseError:{Error:{ErrorClass:vt,ErrorCode:unknownVtSession},ListOfVtSessionIdentifiers:{_count:1,UnsignedInteger:30}}}`,
    ),
    request(
        'vtData',
        { vtSessionIdentifier: 5, vtNewData: octets, vtDataFlag: 0 },
        `{VtDataRequest:{VtSessionIdentifier:5,VtNewData:0x0102AB,VtDataFlag:0}}`,
    ),
    ack(
        'vtData',
        { allNewDataAccepted: true, acceptedOctetCount: 3 },
        `{VtDataAck:{AllNewDataAccepted:true,AcceptedOctetCount:3}}`,
    ),
    request(
        'readRange',
        { objectIdentifier: { type: 20, instance: 1 }, propertyIdentifier: 131 },
        `{ReadRangeRequest:{ObjectIdentifier:trendLog, 1,PropertyIdentifier:logBuffer}}`,
    ),
    request(
        'readRange',
        {
            objectIdentifier: { type: 20, instance: 1 },
            propertyIdentifier: 131,
            range: { bySequenceNumber: { referenceSequenceNumber: 79201, count: -10 } },
        },
        `{ReadRangeRequest:{ObjectIdentifier:trendLog, 1,PropertyIdentifier:logBuffer,ReferenceSequenceNumber:79201,Count:-10}}`,
    ),
    request(
        'readRange',
        {
            objectIdentifier: { type: 20, instance: 1 },
            propertyIdentifier: 131,
            range: { byTime: { referenceTime: dateTime, count: 4 } },
        },
        `{ReadRangeRequest:{ObjectIdentifier:trendLog, 1,PropertyIdentifier:logBuffer,ReferenceTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},Count:4}}`,
    ),
    ack(
        'readRange',
        {
            objectIdentifier: device,
            propertyIdentifier: 76,
            resultFlags: [true, true, false],
            itemCount: 2,
            itemData: Uint8Array.of(...any(12, device), ...any(12, analogValue)),
            firstSequenceNumber: 1,
        },
        `{ReadRangeAck:{ObjectIdentifier:device, 1001,PropertyIdentifier:objectList,ResultFlags:b110,ItemCount:2,ItemData:{ObjectIdentifier:[device, 1001,analogValue, 1]},FirstSequenceNumber:1}}`,
    ),
    request(
        'lifeSafetyOperation',
        {
            requestingProcessIdentifier: 18,
            requestingSource: utf8('MDL'),
            lifeSafetyOperation: 4,
            objectIdentifier: { type: 21, instance: 1 },
        },
        `{LifeSafetyOperationRequest:{RequestingProcessIdentifier:18,RequestingSource:MDL,LifeSafetyOperation:reset,ObjectIdentifier:lifeSafetyPoint, 1}}`,
    ),
    request(
        'subscribeCovProperty',
        { ...subscription, monitoredPropertyIdentifier: presentValue, covIncrement: 1 },
        `{SubscribeCovPropertyRequest:{SubscriberProcessIdentifier:18,MonitoredObjectIdentifier:analogValue, 1,IssueConfirmedNotifications:true,Lifetime:600,MonitoredPropertyIdentifier:{PropertyIdentifier:presentValue},CovIncrement:1.0}}`,
    ),
    request(
        'getEventInformation',
        { lastReceivedObjectIdentifier: analogValue },
        `{GetEventInformationRequest:{LastReceivedObjectIdentifier:analogValue, 1}}`,
    ),
    ack(
        'getEventInformation',
        {
            eventSummaries: [
                {
                    objectIdentifier: analogValue,
                    eventState: 3,
                    acknowledgedTransitions: [false, true, true],
                    eventTimestamps: {
                        eventTimestampToOffNormal: { time },
                        eventTimestampToFault: { sequenceNumber: 0 },
                        eventTimestampToNormal: { dateTime },
                    },
                    notifyType: 0,
                    eventEnable: [true, true, true],
                    eventPriorities: { eventPriorityToOffNormal: 15, eventPriorityToFault: 16, eventPriorityToNormal: 20 },
                },
            ],
            moreEvents: false,
        },
        `{GetEventInformationAck:{EventSummary:{ObjectIdentifier:analogValue, 1,EventState:highLimit,AcknowledgedTransitions:b011,EventTimestampToOffNormal:{Time:14:30:05.00},EventTimestampToFault:{SequenceNumber:0},EventTimestampToNormal:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}},NotifyType:alarm,EventEnable:b111,EventPriorityToOffNormal:15,EventPriorityToFault:16,EventPriorityToNormal:20},MoreEvents:false}}`,
    ),
    request(
        'subscribeCovPropertyMultiple',
        {
            subscriberProcessIdentifier: 18,
            issueConfirmedNotifications: true,
            lifetime: 600,
            maxNotificationDelay: 5,
            listOfCovSubscriptionSpecifications: [
                {
                    monitoredObjectIdentifier: analogValue,
                    listOfCovReferences: [{ monitoredProperty: presentValue, covIncrement: 1, timestamped: true }],
                },
            ],
        },
        `{SubscribeCovPropertyMultipleRequest:{SubscriberProcessIdentifier:18,IssueConfirmedNotifications:true,Lifetime:600,MaxNotificationDelay:5,ListOfCovSubscriptionSpecifications:{_count:1,CovSubscriptionSpecification:{MonitoredObjectIdentifier:analogValue, 1,ListOfCovReferences:{_count:1,CovReference:{MonitoredProperty:{PropertyIdentifier:presentValue},CovIncrement:1.0,Timestamped:true}}}}}}`,
    ),
    failure(
        'subscribeCovPropertyMultiple',
        { error },
        `{SubscribeCovPropertyMultipleError:{Error:{ErrorClass:property,ErrorCode:unknownProperty}}}`,
    ),
    failure(
        'subscribeCovPropertyMultiple',
        {
            firstFailedSubscription: {
                monitoredObjectIdentifier: analogValue,
                monitoredPropertyReference: presentValue,
                error,
            },
        },
        `{SubscribeCovPropertyMultipleError:{Error:{ErrorClass:property,ErrorCode:unknownProperty},FirstFailedSubscription:{MonitoredObjectIdentifier:analogValue, 1,MonitoredPropertyReference:{PropertyIdentifier:presentValue}}}}`,
    ),
    request(
        'confirmedCovNotificationMultiple',
        covNotificationMultiple,
        `{ConfirmedCovNotificationMultipleRequest:{SubscriberProcessIdentifier:1,InitiatingDeviceIdentifier:device, 1001,TimeRemaining:300,Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},ListOfCovNotifications:{_count:1,CovNotification:{MonitoredObjectIdentifier:analogValue, 1,ListOfValues:{_count:1,CovValue:{PropertyIdentifier:presentValue,Value:{Real:1.0},TimeOfChange:14:30:05.00}}}}}}`,
    ),
    request(
        'confirmedAuditNotification',
        auditNotifications,
        `{ConfirmedAuditNotificationRequest:{Notifications:{_count:1,AuditNotification:{SourceTimestamp:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}},SourceDevice:{Device:device, 1001},SourceObject:file, 4,AuditOperation:write,InvokeId:9,TargetDevice:{Address:{NetworkNumber:5,MacAddress:0x0102AB}},TargetObject:binaryOutput, 2,TargetProperty:{PropertyIdentifier:presentValue},TargetPriority:8,TargetValue:{BinaryPV:active},CurrentValue:{BinaryPV:inactive},Result:{ErrorClass:property,ErrorCode:unknownProperty}}}}}`,
    ),
    request(
        'auditLogQuery',
        {
            auditLog,
            queryParameters: { byTarget: { targetDeviceIdentifier: device, targetPropertyIdentifier: 85, successFilter: 0 } },
            startAtSequenceNumber: 2 ** 53 - 1,
            requestedCount: 20,
        },
        `{AuditLogQueryRequest:{AuditLog:auditLog, 1,QueryParameters:{ByTarget:{TargetDeviceIdentifier:device, 1001,TargetPropertyIdentifier:presentValue,SuccessFilter:all}},StartAtSequenceNumber:9007199254740991,RequestedCount:20}}`,
    ),
    request(
        'auditLogQuery',
        {
            auditLog,
            queryParameters: {
                bySource: { sourceDeviceIdentifier: device, operations: [true, false, false, true], successFilter: 1 },
            },
            requestedCount: 20,
        },
        `{AuditLogQueryRequest:{AuditLog:auditLog, 1,QueryParameters:{BySource:{SourceDeviceIdentifier:device, 1001,Operations:b1001,SuccessFilter:successesOnly}},RequestedCount:20}}`,
    ),
    ack(
        'auditLogQuery',
        {
            auditLog,
            records: [
                { sequenceNumber: 1, logRecord: { ...logDate, logDatum: { logStatus: [false, true, false] } } },
                {
                    sequenceNumber: 2,
                    logRecord: { ...logDate, logDatum: { auditNotification: auditNotifications.notifications[0]! } },
                },
                { sequenceNumber: 3, logRecord: { ...logDate, logDatum: { timeChange: -2.5 } } },
            ],
            noMoreItems: true,
        },
        `{AuditLogQueryACK:{AuditLog:auditLog, 1,Record:[{SequenceNumber:1,LogRecord:{Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},LogStatus:b010}},{SequenceNumber:2,LogRecord:{Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},AuditNotification:{SourceTimestamp:{DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}},SourceDevice:{Device:device, 1001},SourceObject:file, 4,AuditOperation:write,InvokeId:9,TargetDevice:{Address:{NetworkNumber:5,MacAddress:0x0102AB}},TargetObject:binaryOutput, 2,TargetProperty:{PropertyIdentifier:presentValue},TargetPriority:8,TargetValue:{BinaryPV:active},CurrentValue:{BinaryPV:inactive},Result:{ErrorClass:property,ErrorCode:unknownProperty}}}},{SequenceNumber:3,LogRecord:{Timestamp:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},TimeChange:-2.5}}],NoMoreItems:true}}`,
    ),

    eventValues(
        { changeOfBitstring: { referencedBitstring: flags, statusFlags: flags } },
        `{ChangeOfBitstring:{ReferencedBitstring:b0100,StatusFlags:b0100}}`,
    ),
    eventValues(
        { changeOfState: { newState: { tag: 7, value: 1 }, statusFlags: flags } },
        `{ChangeOfState:{NewState:{Reliability:noSensor},StatusFlags:b0100}}`,
    ),
    eventValues(
        { changeOfValue: { newValue: { changedValue: 5 }, statusFlags: flags } },
        `{ChangeOfValue:{NewValue:{ChangedValue:5.0},StatusFlags:b0100}}`,
    ),
    eventValues(
        { commandFailure: { commandValue: any(9, 1), statusFlags: flags, feedbackValue: any(9, 0) } },
        `{CommandFailure:{CommandValue:{Enumerated:Unknown Enumeration Value (1)},StatusFlags:b0100,FeedbackValue:{Enumerated:Unknown Enumeration Value (0)}}}`,
    ),
    eventValues(
        { floatingLimit: { referenceValue: 1, statusFlags: flags, setpointValue: 2, errorLimit: 3 } },
        `{FloatingLimit:{ReferenceValue:1.0,StatusFlags:b0100,SetpointValue:2.0,ErrorLimit:3.0}}`,
    ),
    eventValues(
        { complexEventType: written },
        `{ComplexEventType:{PropertyValue:[{PropertyIdentifier:presentValue,Value:{Real:72.5},Priority:8},{PropertyIdentifier:stateText,PropertyArrayIndex:2,Value:{CharacterString:On}}]}}`,
    ),
    eventValues(
        { changeOfLifeSafety: { newState: 2, newMode: 1, statusFlags: flags, operationExpected: 4 } },
        `{ChangeOfLifeSafety:{NewState:alarm,NewMode:on,StatusFlags:b0100,OperationExpected:reset}}`,
    ),
    eventValues(
        { extended: { vendorId: 343, extendedEventType: 1, parameters: any(4, 1) } },
        `{Extended:{VendorId:343,ExtendedEventType:1,Parameters:{Real:1.0}}}`,
    ),
    eventValues(
        {
            bufferReady: {
                bufferProperty: { objectIdentifier: { type: 20, instance: 1 }, propertyIdentifier: 131 },
                previousNotification: 1,
                currentNotification: 50,
            },
        },
        `{BufferReady:{BufferProperty:{ObjectIdentifier:trendLog, 1,PropertyIdentifier:logBuffer},PreviousNotification:1,CurrentNotification:50}}`,
    ),
    eventValues(
        { unsignedRange: { exceedingValue: 9, statusFlags: flags, exceededLimit: 8 } },
        `{UnsignedRange:{ExceedingValue:9,StatusFlags:b0100,ExceededLimit:8}}`,
    ),
    eventValues(
        {
            accessEvent: {
                accessEvent: 1,
                statusFlags: flags,
                accessEventTag: 3,
                accessEventTime: { time },
                accessCredential: { objectIdentifier: { type: 32, instance: 1 } },
                authenticationFactor: { formatType: 3, formatClass: 0, value: octets },
            },
        },
        `{AccessEvent:{AccessEvent:granted,StatusFlags:b0100,AccessEventTag:3,AccessEventTime:{Time:14:30:05.00},AccessCredential:{ObjectIdentifier:accessCredential, 1},AuthenticationFactor:{FormatType:simpleNumber16,FormatClass:0,Value:0x0102AB}}}`,
    ),
    eventValues(
        { doubleOutOfRange: passed },
        `{DoubleOutOfRange:{ExceedingValue:90.0,StatusFlags:b0100,Deadband:1.0,ExceededLimit:80.0}}`,
    ),
    eventValues(
        { signedOutOfRange: { ...passed, exceedingValue: -90 } },
        `{SignedOutOfRange:{ExceedingValue:-90,StatusFlags:b0100,Deadband:1,ExceededLimit:80}}`,
    ),
    eventValues(
        { unsignedOutOfRange: passed },
        `{UnsignedOutOfRange:{ExceedingValue:90,StatusFlags:b0100,Deadband:1,ExceededLimit:80}}`,
    ),
    eventValues(
        { changeOfCharacterstring: { changedValue: utf8('Fire'), statusFlags: flags, alarmValue: utf8('Fi') } },
        `{ChangeOfCharacterstring:{ChangedValue:Fire,StatusFlags:b0100,AlarmValue:Fi}}`,
    ),
    eventValues(
        { changeOfStatusFlags: { presentValue: any(9, 1), referencedFlags: flags } },
        `{ChangeOfStatusFlags:{PresentValue:{Enumerated:Unknown Enumeration Value (1)},ReferencedFlags:b0100}}`,
    ),
    eventValues(
        { changeOfReliability: { reliability: 1, statusFlags: flags, propertyValues: [{ ...presentValue, value: any(4, 1) }] } },
        `{ChangeOfReliability:{Reliability:noSensor,StatusFlags:b0100,PropertyValues:{_count:1,PropertyValue:{PropertyIdentifier:presentValue,Value:{Real:1.0}}}}}`,
    ),
    eventValues(
        { changeOfDiscreteValue: { newValue: any(2, 5), statusFlags: flags } },
        `{ChangeOfDiscreteValue:{NewValue:{UnsignedInteger:5},StatusFlags:b0100}}`,
    ),
    eventValues(
        { changeOfTimer: { newState: 1, statusFlags: flags, updateTime: dateTime, lastStateChange: 2, initialTimeout: 60 } },
        `{ChangeOfTimer:{NewState:running,StatusFlags:b0100,UpdateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},LastStateChange:runningToIdle,InitialTimeout:60}}`,
    ),
    {
        ...eventValues(
            { changeOfTimer: { newState: 1, statusFlags: flags, updateTime: dateTime, expirationTime: dateTime } },
            `{ChangeOfTimer:{NewState:running,StatusFlags:b0100,UpdateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},ExpirationTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}}}`,
        ),
        unjudged: 'tshark loses its place at the expiration time.',
    },
];
