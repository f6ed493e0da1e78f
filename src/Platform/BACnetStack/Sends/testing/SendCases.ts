import type { Sends } from '../index';
import {
    encodeCovPropertyMultipleReferences,
    encodeCreateObjectInitialValues,
    encodeReadPropertyArrays,
    encodeWriteGroupChangeList,
    encodeWritePropertyArrays,
    type PackedList,
} from '../Packers';

type SendName = keyof Sends;

/** A call as the system makes it, and in one line what our decoder shows of its frame. */
export interface SendCase {
    name: SendName;
    given: readonly unknown[];
    shows: string;
}

const row = <N extends SendName>(name: N, given: Parameters<Sends[N]>, shows: string): SendCase => ({ name, given, shows });

export const UNTOUCHED = 0xee;
/** The area for the invoke id. */
export const id1 = Buffer.of(UNTOUCHED);
const none = Buffer.alloc(0);
const node = Buffer.from('c0000202bac0', 'hex');
const A6 = [node, 6, 56, 0, none, 0] as const;
const A7 = [node, 6, 56, false, 0, none, 0] as const;
const remote = [node, 6, 56, 5, Buffer.of(7), 1] as const;
const everywhere = [none, 0, 56, true, 65535, none, 0] as const;
const T8 = [126, 9, 17, 4, 14, 30, 5, 0] as const;
/** Octets and their count. */
const oct = (text: string, encoding: BufferEncoding = 'utf8') => {
    const octets = Buffer.from(text, encoding);
    return [octets, octets.length] as const;
};
const inFront = ({ buffer, count }: PackedList) => [count, buffer, buffer.length] as const;
const behind = ({ buffer, count }: PackedList) => [buffer, count] as const;

const analogValue = { objectType: 2, objectInstance: 1 };
const presentValue = { ...analogValue, propertyIdentifier: 85, propertyArrayIndex: -1 };
const slot = { ...analogValue, propertyIdentifier: 87, propertyArrayIndex: 16 };
const stateText = { objectType: 19, objectInstance: 3, propertyIdentifier: 110, propertyArrayIndex: 2 };
const setpoint = { ...presentValue, priority: 8, datatype: 4, value: '72.5' };
const values = encodeCreateObjectInitialValues([
    { ...presentValue, priority: 0, datatype: 4, value: Buffer.from('00009142', 'hex') },
    { propertyIdentifier: 111, propertyArrayIndex: -1, priority: 0, datatype: 8, value: Buffer.from('0440', 'hex') },
]);
const initialValue = encodeCreateObjectInitialValues([
    { propertyIdentifier: 77, propertyArrayIndex: -1, priority: 0, datatype: 7, value: Buffer.from('Süd') },
]);
const twoObjects = Buffer.concat([
    Buffer.from('02000100000002', 'hex'),
    values.buffer,
    Buffer.from('02000200000001', 'hex'),
    values.buffer.subarray(0, 17),
]);
const references = encodeCovPropertyMultipleReferences(
    [85, 111].map(propertyIdentifier => ({
        monitoredObjectType: 2,
        monitoredObjectInstance: 1,
        propertyIdentifier,
        usePropertyArrayIndex: false,
        propertyArrayIndex: 0,
        useCovIncrement: propertyIdentifier === 85,
        covIncrement: 0.5,
        timestamped: true,
    })),
);
const changes = encodeWriteGroupChangeList([
    { channel: 268, overridingPriority: 10, valueDatatype: 2, value: Buffer.from('57040000', 'hex') },
    { channel: 269, overridingPriority: 0, valueDatatype: 0, value: none },
]);
const specification = {
    ...analogValue,
    propertyIdentifier: 87,
    usePropertyArrayIndex: true,
    propertyArrayIndex: 16,
};
const subscriptions = [
    { processIdentifier: 9, issueConfirmedNotifications: true, timeRemaining: 60, recipientDeviceInstance: 1001 },
    {
        processIdentifier: 9,
        issueConfirmedNotifications: false,
        timeRemaining: 60,
        recipientNetworkNumber: 5,
        recipientMacAddress: Buffer.of(7),
    },
];

const source = [1, 1001, 2, 1] as const;
const event = [3, 100, 5, true, ...oct('High'), 0, 0, true, true, true, 0, 3] as const;
const acknowledgment = [3, 100, 5, false, ...oct(''), 0, 2, false, false, false, 0, 3] as const;
const flags = [true, false, false, false] as const;
const audit = [1001, ...T8, true, 2, 1, 1] as const;
const numericClass = [1001, true, true, 5, ...oct(''), 1, ...oct('Filter')] as const;
const textClass = [1001, true, false, 0, ...oct('Service'), 1, ...oct('Filter')] as const;
const identity = [343, 'M1', '0007'] as const;
const alarm = [1, 2, 1, 3] as const;
const acknowledger = [...oct('Operator'), 0] as const;
const networks = Buffer.from('0500b90b', 'hex');

// What several calls show alike.
const stamp = 'DateTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00}';
const shownValues =
    'ListOfValues:{_count:2,PropertyValue:[{PropertyIdentifier:presentValue,Value:{Real:72.5}},{PropertyIdentifier:statusFlags,Value:{BitString:b0100}}]}';
const shownReferences =
    'ListOfCovSubscriptionSpecifications:{_count:1,CovSubscriptionSpecification:{MonitoredObjectIdentifier:analogValue, 1,ListOfCovReferences:{_count:2,CovReference:[{MonitoredProperty:{PropertyIdentifier:presentValue},CovIncrement:0.5,Timestamped:true},{MonitoredProperty:{PropertyIdentifier:statusFlags},Timestamped:true}]}}}';
const shownObjects =
    'ListOfCovNotifications:{_count:2,CovNotification:[{MonitoredObjectIdentifier:analogValue, 1,ListOfValues:{_count:2,CovValue:[{PropertyIdentifier:presentValue,Value:{Real:72.5}},{PropertyIdentifier:statusFlags,Value:{BitString:b0100}}]}},{MonitoredObjectIdentifier:analogValue, 2,ListOfValues:{_count:1,CovValue:{PropertyIdentifier:presentValue,Value:{Real:72.5}}}}]}';
const shownAudit = `{Notifications:{_count:1,AuditNotification:{SourceTimestamp:{${stamp}},SourceDevice:{Device:device, 1001},SourceObject:analogValue, 1,AuditOperation:write,TargetDevice:{Device:device, 1001}}}}`;
const shownSource = `ProcessIdentifier:1,InitiatingDeviceIdentifier:device, 1001,EventObjectIdentifier:analogValue, 1,Timestamp:{${stamp}},NotificationClass:3,Priority:100,EventType:outOfRange`;
const shownEvent = `${shownSource},MessageText:High,NotifyType:alarm,AckRequired:true,FromState:normal,ToState:highLimit`;
const shownState = 'EventValues:{ChangeOfState:{NewState:{EventState:highLimit},StatusFlags:b1000}}';
const shownLimit = 'EventValues:{OutOfRange:{ExceedingValue:90.0,StatusFlags:b1000,Deadband:1.5,ExceededLimit:80.0}}';
const shownSlot =
    'ReadAccessSpecification:[{ObjectIdentifier:analogValue, 1,ListOfPropertyReferences:{_count:1,PropertyReference:{PropertyIdentifier:priorityArray,PropertyArrayIndex:16}}}]';

export const sendCases: SendCase[] = [
    row(
        'SendReadProperty',
        [id1, 12, ...A6, ...inFront(encodeReadPropertyArrays([slot]))],
        'readProperty {ObjectIdentifier:analogValue, 1,PropertyIdentifier:priorityArray,PropertyArrayIndex:16}',
    ),
    row(
        'SendReadProperty',
        [id1, 14, ...remote, ...inFront(encodeReadPropertyArrays([presentValue, slot, stateText]))],
        'readPropertyMultiple {ListOfReadAccessSpecifications:{_count:2,ReadAccessSpecification:[{ObjectIdentifier:analogValue, 1,ListOfPropertyReferences:{_count:2,PropertyReference:[{PropertyIdentifier:presentValue},{PropertyIdentifier:priorityArray,PropertyArrayIndex:16}]}},{ObjectIdentifier:multiStateValue, 3,ListOfPropertyReferences:{_count:1,PropertyReference:{PropertyIdentifier:stateText,PropertyArrayIndex:2}}}]}} DestinationNetwork:5,DestinationAddress:{_text:07}',
    ),
    row(
        'SendWriteProperty',
        [id1, 15, ...A6, ...inFront(encodeWritePropertyArrays([setpoint]))],
        'writeProperty {ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue,PropertyValue:{Real:72.5},Priority:8}',
    ),
    row(
        'SendWriteProperty',
        [
            id1,
            16,
            ...A6,
            ...inFront(
                encodeWritePropertyArrays([
                    setpoint,
                    { ...stateText, priority: 0, datatype: 7, value: 'On' },
                    { ...setpoint, datatype: 0, value: '' },
                ]),
            ),
        ],
        'writePropertyMultiple {ListOfWriteAccessSpecifications:{_count:3,WriteAccessSpecification:[{ObjectIdentifier:analogValue, 1,ListOfProperties:{_count:1,PropertyValue:{PropertyIdentifier:presentValue,Value:{Real:72.5},Priority:8}}},{ObjectIdentifier:multiStateValue, 3,ListOfProperties:{_count:1,PropertyValue:{PropertyIdentifier:stateText,PropertyArrayIndex:2,Value:{CharacterString:On}}}},{ObjectIdentifier:analogValue, 1,ListOfProperties:{_count:1,PropertyValue:{PropertyIdentifier:presentValue,Value:{Null:},Priority:8}}}]}}',
    ),
    row(
        'SendReadRange',
        [id1, 20, 1, 131, false, 0, ...A6],
        'readRange {ObjectIdentifier:trendLog, 1,PropertyIdentifier:logBuffer}',
    ),
    row(
        'SendReadRangeWithPosition',
        [id1, 20, 1, 131, true, 2, 1, -10, ...A6],
        'readRange {ObjectIdentifier:trendLog, 1,PropertyIdentifier:logBuffer,PropertyArrayIndex:2,ReferenceIndex:1,Count:-10}',
    ),
    row(
        'SendReadRangeWithSequenceNumber',
        [id1, 20, 1, 131, false, 0, 77, 10, ...A6],
        'readRange {ObjectIdentifier:trendLog, 1,PropertyIdentifier:logBuffer,ReferenceSequenceNumber:77,Count:10}',
    ),
    row(
        'SendReadRangeWithTime',
        [id1, 20, 1, 131, false, 0, ...T8, 10, ...A6],
        'readRange {ObjectIdentifier:trendLog, 1,PropertyIdentifier:logBuffer,ReferenceTime:{Date:September, 17, 2026, Thursday,Time:14:30:05.00},Count:10}',
    ),
    row(
        'SendAddListElement',
        [id1, 53, 1, 367, [4, 5], ...A6],
        'addListElement {ObjectIdentifier:channel, 1,PropertyIdentifier:controlGroups,ListOfElements:{_count:2,UnsignedInteger:[4,5]}}',
    ),
    row(
        'SendRemoveListElement',
        [id1, 53, 1, 367, [4], ...A6],
        'removeListElement {ObjectIdentifier:channel, 1,PropertyIdentifier:controlGroups,ListOfElements:{_count:1,UnsignedInteger:[4]}}',
    ),
    row(
        'SendAddListElementReadAccessSpecifications',
        [id1, 11, 1, 53, [specification], ...A6],
        `addListElement {ObjectIdentifier:group, 1,PropertyIdentifier:listOfGroupMembers,ListOfElements:{_count:1,${shownSlot}}}`,
    ),
    row(
        'SendRemoveListElementReadAccessSpecifications',
        [id1, 11, 1, 53, [specification], ...A6],
        `removeListElement {ObjectIdentifier:group, 1,PropertyIdentifier:listOfGroupMembers,ListOfElements:{_count:1,${shownSlot}}}`,
    ),
    row(
        'SendAddListElementEventNotificationSubscriptions',
        [id1, 51, 1, 362, subscriptions, ...A6],
        'addListElement {ObjectIdentifier:notificationForwarder, 1,PropertyIdentifier:subscribedRecipients,ListOfElements:{_count:2,EventNotificationSubscription:[{Recipient:{Device:device, 1001},ProcessIdentifier:9,IssueConfirmedNotifications:true,TimeRemaining:60},{Recipient:{Address:{NetworkNumber:5,MacAddress:0x07}},ProcessIdentifier:9,IssueConfirmedNotifications:false,TimeRemaining:60}]}}',
    ),
    row(
        'SendRemoveListElementEventNotificationSubscriptions',
        [id1, 51, 1, 362, subscriptions.slice(0, 1), ...A6],
        'removeListElement {ObjectIdentifier:notificationForwarder, 1,PropertyIdentifier:subscribedRecipients,ListOfElements:{_count:1,EventNotificationSubscription:[{Recipient:{Device:device, 1001},ProcessIdentifier:9,IssueConfirmedNotifications:true,TimeRemaining:60}]}}',
    ),
    row('SendCreateObject', [id1, 2, 0, 0, ...A6, 0, none, 0], 'createObject {ObjectSpecifier:{ObjectType:analogValue}}'),
    row(
        'SendCreateObject',
        [id1, 2, 1, 7, ...A6, ...inFront(initialValue)],
        'createObject {ObjectSpecifier:{ObjectIdentifier:analogValue, 7},ListOfInitialValues:{_count:1,PropertyValue:{PropertyIdentifier:objectName,Value:{CharacterString:Süd}}}}',
    ),
    row('SendDeleteObject', [id1, 2, 7, ...A6], 'deleteObject {ObjectIdentifier:analogValue, 7}'),
    row(
        'SendConfirmedRequestRaw',
        [id1, 12, ...oct('0c008000011955', 'hex'), ...A6],
        'readProperty {ObjectIdentifier:analogValue, 1,PropertyIdentifier:presentValue}',
    ),

    row(
        'SendSubscribeCOV',
        [id1, 18, 2, 1, true, 600, ...A6],
        'subscribeCov {SubscriberProcessIdentifier:18,MonitoredObjectIdentifier:analogValue, 1,IssueConfirmedNotifications:true,Lifetime:600}',
    ),
    row(
        'SendCancelSubscribeCOV',
        [id1, 18, 2, 1, ...A6],
        'subscribeCov {SubscriberProcessIdentifier:18,MonitoredObjectIdentifier:analogValue, 1}',
    ),
    row(
        'SendSubscribeCOVProperty',
        [id1, 18, 2, 1, 87, true, 16, true, 0.5, false, 600, ...A6],
        'subscribeCovProperty {SubscriberProcessIdentifier:18,MonitoredObjectIdentifier:analogValue, 1,IssueConfirmedNotifications:false,Lifetime:600,MonitoredPropertyIdentifier:{PropertyIdentifier:priorityArray,PropertyArrayIndex:16},CovIncrement:0.5}',
    ),
    row(
        'SendCancelSubscribeCOVProperty',
        [id1, 18, 2, 1, 85, false, 0, ...A6],
        'subscribeCovProperty {SubscriberProcessIdentifier:18,MonitoredObjectIdentifier:analogValue, 1,MonitoredPropertyIdentifier:{PropertyIdentifier:presentValue}}',
    ),
    row(
        'SendSubscribeCOVPropertyMultiple',
        [18, false, true, 600, true, 10, ...behind(references), ...A6],
        `subscribeCovPropertyMultiple {SubscriberProcessIdentifier:18,IssueConfirmedNotifications:false,Lifetime:600,MaxNotificationDelay:10,${shownReferences}}`,
    ),
    row(
        'SendSubscribeCOVPropertyMultiple',
        [18, false, false, 0, false, 0, ...behind(references), ...A6],
        `subscribeCovPropertyMultiple {SubscriberProcessIdentifier:18,${shownReferences}}`,
    ),
    row(
        'SendConfirmedCOVNotification',
        [id1, 1001, 18, 2, 1, 300, ...inFront(values), ...A6],
        `confirmedCovNotification {SubscriberProcessIdentifier:18,InitiatingDeviceIdentifier:device, 1001,MonitoredObjectIdentifier:analogValue, 1,TimeRemaining:300,${shownValues}}`,
    ),
    row(
        'SendConfirmedCOVNotificationMultiple',
        [id1, 1001, 18, 300, 2, twoObjects, twoObjects.length, ...A6],
        `confirmedCovNotificationMultiple {SubscriberProcessIdentifier:18,InitiatingDeviceIdentifier:device, 1001,TimeRemaining:300,${shownObjects}}`,
    ),
    row('SendConfirmedEventNotification', [id1, ...source, ...T8, ...event, ...A6], `confirmedEventNotification {${shownEvent}}`),
    row(
        'SendConfirmedEventNotificationWithEventValues',
        [id1, ...source, 2, 0, ...T8, ...event, 8, 3, ...flags, ...A6],
        `confirmedEventNotification {${shownEvent},${shownState}}`,
    ),
    row(
        'SendConfirmedEventNotificationWithOutOfRangeValues',
        [id1, ...source, 2, 0, ...T8, ...event, 90, 1.5, 80, ...flags, ...A6],
        `confirmedEventNotification {${shownEvent},${shownLimit}}`,
    ),
    row('SendConfirmedAuditNotification', [...audit, node, 56, 0, none, 0], `confirmedAuditNotification ${shownAudit}`),
    row(
        'SendAcknowledgeAlarm',
        [...alarm, ...T8, ...acknowledger, ...T8, ...A6],
        `acknowledgeAlarm {AcknowledgeProcessIdentifier:1,EventObjectIdentifier:analogValue, 1,EventStateAcknowledged:highLimit,Timestamp:{${stamp}},AcknowledgmentSource:Operator,TimeOfAcknowledgment:{${stamp}}}`,
    ),
    row(
        'SendAcknowledgeAlarmTime',
        [id1, ...alarm, 14, 30, 5, 0, ...acknowledger, 2, 0, ...T8, ...A6],
        `acknowledgeAlarm {AcknowledgeProcessIdentifier:1,EventObjectIdentifier:analogValue, 1,EventStateAcknowledged:highLimit,Timestamp:{Time:14:30:05.00},AcknowledgmentSource:Operator,TimeOfAcknowledgment:{${stamp}}}`,
    ),
    row(
        'SendAcknowledgeAlarmUnsigned',
        [id1, ...alarm, 77, ...acknowledger, 2, 0, ...T8, ...A6],
        `acknowledgeAlarm {AcknowledgeProcessIdentifier:1,EventObjectIdentifier:analogValue, 1,EventStateAcknowledged:highLimit,Timestamp:{SequenceNumber:77},AcknowledgmentSource:Operator,TimeOfAcknowledgment:{${stamp}}}`,
    ),
    row('SendGetAlarmSummary', [id1, ...A6], 'getAlarmSummary'),
    row(
        'SendGetEnrollmentSummary',
        [id1, 0, false, 0, 0, false, 0, false, 0, false, 0, 0, false, 0, ...A6],
        'getEnrollmentSummary {AcknowledgementFilter:all}',
    ),
    row(
        'SendGetEnrollmentSummary',
        [id1, 1, true, 1001, 9, true, 3, true, 5, true, 6, 10, true, 2, ...A6],
        'getEnrollmentSummary {AcknowledgementFilter:acked,EnrollmentFilter:{Recipient:{Device:device, 1001},ProcessIdentifier:9},EventStateFilter:all,EventTypeFilter:outOfRange,PriorityFilter:{MinPriority:6,MaxPriority:10},NotificationClassFilter:2}',
    ),
    row('SendGetEventInformation', [false, 0, 0, ...A6], 'getEventInformation {}'),
    row('SendGetEventInformation', [true, 2, 1, ...A6], 'getEventInformation {LastReceivedObjectIdentifier:analogValue, 1}'),
    row(
        'SendLifeSafetyOperation',
        [id1, 1, ...oct('Operator'), 4, true, 21, 1, ...A6, 0],
        'lifeSafetyOperation {RequestingProcessIdentifier:1,RequestingSource:Operator,LifeSafetyOperation:reset,ObjectIdentifier:lifeSafetyPoint, 1}',
    ),
    row(
        'SendAtomicReadFile',
        [id1, 4, 0, 100, 1400, ...A6],
        'atomicReadFile {FileIdentifier:file, 4,AccessMethod:{StreamAccess:{FileStartPosition:100,RequestedOctetCount:1400}}}',
    ),
    row(
        'SendAtomicReadFile',
        [id1, 4, 1, 0, 5, ...A6],
        'atomicReadFile {FileIdentifier:file, 4,AccessMethod:{RecordAccess:{FileStartRecord:0,RequestedRecordCount:5}}}',
    ),
    row(
        'SendAtomicWriteFile',
        [id1, 4, 0, -1, ...oct('0102ab', 'hex'), ...A6],
        'atomicWriteFile {FileIdentifier:file, 4,AccessMethod:{StreamAccess:{FileStartPosition:-1,FileData:0x0102AB}}}',
    ),
    row(
        'SendReinitializeDevice',
        [id1, 1, ...oct('secret'), ...A6, 0],
        'reinitializeDevice {ReinitializedStateOfDevice:warmstart,Password:********}',
    ),
    row(
        'SendDeviceCommunicationControl',
        [id1, 2, true, 5, ...oct(''), ...A6, 0],
        'deviceCommunicationControl {TimeDuration:5,EnableDisable:disableInitiation}',
    ),
    row(
        'SendConfirmedTextMessage',
        [id1, ...numericClass, ...A6, 0, 0],
        'confirmedTextMessage {ObjectIdentifier:device, 1001,MessageClass:{UnsignedInteger:5},MessagePriority:urgent,CharacterString:Filter}',
    ),
    row(
        'SendConfirmedPrivateTransfer',
        [id1, 343, 7, ...oct('2105', 'hex'), ...A6],
        'confirmedPrivateTransfer {VendorId:343,ServiceNumber:7,ServiceParameters:{UnsignedInteger:5}}',
    ),

    row('SendWhoIs', [...everywhere], 'whoIs {} DestinationNetwork:65535 to all'),
    row('SendWhoIsWithLimits', [0, 4194303, ...A7], 'whoIs {DeviceInstanceRangeLowLimit:0,DeviceInstanceRangeHighLimit:4194303}'),
    row(
        'SendIAm',
        [1234, ...everywhere],
        'iAm {IAmDeviceIdentifier:device, 1234,MaxApduLengthAccepted:1476,SegmentationSupported:noSegmentation,VendorId:343} DestinationNetwork:65535 to all',
    ),
    row(
        'SendIHave',
        [1001, 2, 1, ...oct('Zone 4'), ...A7],
        'iHave {DeviceIdentifier:device, 1001,ObjectIdentifier:analogValue, 1,ObjectName:Zone 4}',
    ),
    row('SendWhoHasWithObjectIdentifier', [2, 1, ...A7], 'whoHas {ObjectIdentifier:analogValue, 1}'),
    row(
        'SendWhoHasWithObjectIdentifierAndLimits',
        [5, 9, 2, 1, ...A7],
        'whoHas {DeviceInstanceRangeLowLimit:5,DeviceInstanceRangeHighLimit:9,ObjectIdentifier:analogValue, 1}',
    ),
    row('SendWhoHasWithObjectName', [...oct('AHU'), ...A7, 0], 'whoHas {ObjectName:AHU}'),
    row(
        'SendWhoHasWithObjectNameAndLimits',
        [5, 9, ...oct('AHU'), ...A7, 0],
        'whoHas {DeviceInstanceRangeLowLimit:5,DeviceInstanceRangeHighLimit:9,ObjectName:AHU}',
    ),
    row('SendWhoAmI', [...identity, node, 56, false, 0, none, 0, 0], 'whoAmI {VendorId:343,ModelName:M1,SerialNumber:0007}'),
    row(
        'SendYouAre',
        [...identity, true, 8, 4194303, false, none, node, 56, false, 0, none, 0, 0],
        'youAre {VendorId:343,ModelName:M1,SerialNumber:0007,DeviceIdentifier:device, 4194303}',
    ),
    row(
        'SendYouAre',
        [...identity, false, 8, 0, true, Buffer.of(9), Buffer.of(127), 58, false, 0, none, 0, 0],
        'youAre {VendorId:343,ModelName:M1,SerialNumber:0007,MacAddress:0x09}',
    ),
    row(
        'SendUnconfirmedCOVNotification',
        [1001, 18, 2, 1, 300, ...inFront(values), ...A7],
        `unconfirmedCovNotification {SubscriberProcessIdentifier:18,InitiatingDeviceIdentifier:device, 1001,MonitoredObjectIdentifier:analogValue, 1,TimeRemaining:300,${shownValues}}`,
    ),
    row(
        'SendUnconfirmedCOVNotificationMultiple',
        [1001, 18, 300, 2, twoObjects, twoObjects.length, ...A7],
        `unconfirmedCovNotificationMultiple {SubscriberProcessIdentifier:18,InitiatingDeviceIdentifier:device, 1001,TimeRemaining:300,${shownObjects}}`,
    ),
    row(
        'SendUnsubscribedUnconfirmedCOVNotification',
        [1234, 0, 2, 1, 0, Buffer.from('005500000000000000', 'hex'), 1, ...A6, true],
        'unconfirmedCovNotification {SubscriberProcessIdentifier:0,InitiatingDeviceIdentifier:device, 1234,MonitoredObjectIdentifier:analogValue, 1,TimeRemaining:0,ListOfValues:{_count:1,PropertyValue:{PropertyIdentifier:presentValue,Value:{Real:72.5}}}} to all',
    ),
    row(
        'SendUnconfirmedEventNotification',
        [...source, ...T8, ...acknowledgment, ...A7],
        `unconfirmedEventNotification {${shownSource},NotifyType:ackNotification,ToState:highLimit}`,
    ),
    row(
        'SendUnconfirmedEventNotificationWithEventValues',
        [...source, 2, 0, ...T8, ...event, 8, 3, ...flags, ...A7],
        `unconfirmedEventNotification {${shownEvent},${shownState}}`,
    ),
    row(
        'SendUnconfirmedEventNotificationWithOutOfRangeValues',
        [...source, 2, 0, ...T8, ...event, 90, 1.5, 80, ...flags, ...A7],
        `unconfirmedEventNotification {${shownEvent},${shownLimit}}`,
    ),
    row(
        'SendUnconfirmedAuditNotification',
        [...audit, node, 56, false, 0, none, 0],
        `unconfirmedAuditNotification ${shownAudit}`,
    ),
    row(
        'SendWriteGroup',
        [23, 8, ...behind(changes), true, false, ...A7],
        'writeGroup {UnsignedInteger:[23,8],ChangeList:{_count:2,GroupChannelValue:[{Channel:268,OverridingPriority:10,Value:{UnsignedInteger:1111}},{Channel:269,Value:{Null:}}]},InhibitDelay:false}',
    ),
    row('SendTimeSynchronization', [...T8, node, 6, 56, undefined, 0, none, 0], `timeSynchronization {${stamp}}`),
    row('SendUTCTimeSynchronization', [...T8, ...A7], `utcTimeSynchronization {${stamp}}`),
    row(
        'SendUnconfirmedTextMessage',
        [...textClass, ...A7, 0, 0],
        'unconfirmedTextMessage {ObjectIdentifier:device, 1001,MessageClass:{CharacterString:Service},MessagePriority:urgent,CharacterString:Filter}',
    ),
    row(
        'SendUnconfirmedPrivateTransfer',
        [343, 7, ...oct(''), ...A7],
        'unconfirmedPrivateTransfer {VendorId:343,ServiceNumber:7}',
    ),
    row(
        'SendUnconfirmedRequestRaw',
        [8, ...oct('09051909', 'hex'), ...everywhere, 3, 9],
        'whoIs {DeviceInstanceRangeLowLimit:5,DeviceInstanceRangeHighLimit:9} DestinationNetwork:65535 to all',
    ),

    row('SendWhoIsRouterToNetwork', [0, false, ...A7], 'WhoIsRouterToNetwork:{}'),
    row('SendWhoIsRouterToNetwork', [5, true, ...A7], 'WhoIsRouterToNetwork:{_networkNumber:5}'),
    row(
        'SendIAmRouterToNetwork',
        [Buffer.from('00050bb9', 'hex'), 2, ...A7],
        'IAmRouterToNetwork:{NetworkNumbers:{_count:2,NetworkNumber:[5,3001]}}',
    ),
    row(
        'SendIAmRouterToNetwork',
        [none, 0, ...everywhere],
        'IAmRouterToNetwork:{NetworkNumbers:{_count:1,NetworkNumber:7}} DestinationNetwork:65535 to all',
    ),
    row('SendICouldBeRouterToNetwork', [5, 200, ...A7], 'ICouldBeRouterToNetwork:{_networkNumber:5,_performanceIndex:200}'),
    row(
        'SendRejectMessageToNetwork',
        [1, 5, ...A7],
        'RejectMessageToNetwork:{_rejectReason:notDirectlyConnected,_networkNumber:5}',
    ),
    row(
        'SendRouterBusyToNetwork',
        [networks, 2, node, 6, 56],
        'RouterBusyToNetwork:{NetworkNumbers:{_count:2,NetworkNumber:[5,3001]}} to all',
    ),
    row('SendRouterAvailableToNetwork', [none, 0, ...A6], 'RouterAvailableToNetwork:{NetworkNumbers:{_count:0}}'),
    row('SendInitializeRoutingTable', [none, none, none, none, 0, 0, ...A7], 'InitializeRoutingTable:{PortMappings:{_count:0}}'),
    row(
        'SendInitializeRoutingTable',
        [networks, Buffer.of(1, 0), Buffer.of(2, 0), ...oct('0a0b', 'hex'), 2, ...A7],
        'InitializeRoutingTable:{PortMappings:{_count:2,PortMapping:[{ConnectedNetwork:5,PortId:1,PortInfo:0x0A0B},{ConnectedNetwork:3001,PortId:0}]}}',
    ),
    row(
        'SendEstablishConnectionToNetwork',
        [5, 30, ...A7],
        'EstablishConnectionToNetwork:{_networkNumber:5,_terminationTime:30}',
    ),
    row('SendDisconnectConnectionToNetwork', [5, ...A7], 'DisconnectConnectionToNetwork:{_networkNumber:5}'),
    row('SendWhatIsNetworkNumber', [...A7], 'WhatIsNetworkNumber:{}'),
    row('SendNetworkNumberIs', [5, 3, ...A7], 'NetworkNumberIs:{_networkNumber:5,_flag:configured}'),
    row('SendUnknownNetworkLayerMessage', [0, false, 0, ...oct('0005', 'hex'), ...A7], 'WhoIsRouterToNetwork:{_networkNumber:5}'),
    row('SendUnknownNetworkLayerMessage', [0x80, true, 343, ...oct(''), ...A7], 'UnknownNetworkMessage:{}'),

    row('SendRegisterForeignDevice', [56, 300, node, 6], 'registerForeignDevice TimeToLive:300'),
    row('SendReadBroadcastDistributionTable', [56, node, 6], 'readBroadcastDistributionTable'),
    row('SendReadForeignDeviceTable', [56, node, 6], 'readForeignDeviceTable'),
    row('BuildWriteBroadcastDistributionTable', [node, 6, Buffer.alloc(4, 255), 4], 'nothing'),
    row('SendWriteBroadcastDistributionTable', [56, node, 6], 'writeBroadcastDistributionTable'),
    row(
        'SendDeleteForeignDeviceTableEntry',
        [56, node, 6, node, 6],
        'deleteForeignDeviceTableEntry ForeignDeviceAddress:0xC0000202BAC0',
    ),
];
