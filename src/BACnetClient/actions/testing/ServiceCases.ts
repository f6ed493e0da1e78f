/*
 * Holds the rows for subscriptions, notifications, alarms, objects, files, device management,
 * network messages and broadcast tables, in the same tuple form as the property cases. Base
 * objects carry the values that several rows share, and each row spreads them and then adds or
 * overrides what it is about. Many bases hold values that go out only when a matching `use...`
 * switch is set, so the same base serves a row that expects a value and one that forbids it with
 * "!". Spread order matters, since the last key wins.
 */
import type { Case } from './ActionBench';
import { everyone, property } from './PropertyCases';

/** Good tasks for all other services and messages, with what tshark shows of their frames. */

const toAll = { ...everyone, broadcast: true };
/**
 * Also spread into `references` and `cov`, so a new process identifier or instance here changes
 * what the subscription and the notification rows must show.
 */
export const monitored = { subscriberProcessIdentifier: '17', monitoredObjectType: 2, monitoredObjectInstance: '5' };
/**
 * Property 87 must come back as "priority-array" and the index as "Index (Unsigned) 3", for
 * subscribing as well as for cancelling.
 */
const watched = { ...monitored, monitoredPropertyIdentifier: 87, usePropertyArrayIndex: true, propertyArrayIndex: 3 };
/**
 * The cancelling row keeps these references and passes the lifetime "abc". Its object must still
 * be shown and no life time, so an unusable lifetime must not stop a cancellation.
 */
export const references = {
    subscriberProcessIdentifier: 17,
    references: [{ ...monitored, propertyIdentifier: 85, useCovIncrement: true, covIncrement: '0.25', timestamped: true }],
};
/**
 * One property value of an analog value, instance 5 unless another is named. The value stays text,
 * and the same shape serves as an initial value when an object is created.
 */
export const valueRow = (value: string, monitoredObjectInstance = 5) => ({
    monitoredObjectType: 2,
    monitoredObjectInstance,
    propertyIdentifier: 85,
    dataType: 4,
    value,
});
/**
 * Feeds both kinds of notification: the single ones are checked for the value in `propertyValues`,
 * the multiple ones for those in `notifications`. The three rows there name instances 5, 6 and 5
 * again, so the values of one object are not adjacent, yet 21.5, 7.25 and 33.5 must all be shown.
 * The 59 seconds remaining appear as "0.00.59".
 */
export const cov = {
    ...monitored,
    initiatingDeviceInstance: 12,
    timeRemaining: 59,
    propertyValues: [valueRow('21.5')],
    notifications: [valueRow('21.5'), valueRow('7.25', 6), valueRow('33.5')],
};
/**
 * Year 126 is 1900 + 126 = 2026, and 20 hundredths show as ".20". It is nested as `timeStamp` in
 * `event` and `audit`, but spread flat into the time synchronization rows.
 */
const stamp = { year: 126, month: 9, day: 16, weekday: 3, hour: 14, minute: 30, second: 5, hundredthSecond: 20 };
/**
 * Must be changed together with `stamp`, and with the time of acknowledgment in `acknowledgment`,
 * which repeats the same moment under other names.
 */
const STAMP_SHOWN = ['September 16, 2026', '14:30:05.20'];
/**
 * Base of all event rows. States 0 and 3 must read "normal" and "high-limit". The row with
 * `notifyType` 2 keeps `ackRequired` and the out-of-range values but forbids "TRUE", "81.5" and
 * "From State", so for that type these must stay out of the frame, and an empty `fromState` must
 * not be refused.
 */
export const event = {
    processIdentifier: 17,
    initiatingDeviceInstance: 12,
    eventObjectType: 2,
    eventObjectInstance: 5,
    timeStamp: stamp,
    notificationClass: 44,
    priority: 99,
    eventType: 5,
    notifyType: 0,
    ackRequired: '1',
    fromState: 0,
    toState: 3,
};
/**
 * Has to be spread after `event`, because its `eventType` 1 replaces the 5 there. The property
 * state is expected as "active (1)".
 */
const changeOfState = { eventValuesKind: 'changeOfState', eventType: 1, propertyStatesTag: 1, propertyStatesValue: 1 };
/**
 * Brings no `eventType` and relies on the 5 from `event`. The three numbers come in three forms,
 * plain text, a number and text with an exponent, so "8e1" must be shown as "limit: 80".
 */
export const outOfRange = { eventValuesKind: 'outOfRange', exceedingValue: '81.5', deadband: 2, exceededLimit: '8e1' };
/**
 * The source object goes out only with `useSourceObject`: the confirmed row sets it and expects
 * "analog-value, 5", the broadcast row doesn't and forbids "analog-value". Operation 1 must read
 * "write".
 */
export const audit = { sourceDevice: 12, timeStamp: stamp, operation: 1, sourceObjectType: 2, sourceObjectInstance: 5 };
/**
 * Both query rows add `property`, but differ in what may leave. Without `queryBy`, `useProperty`
 * alone must show "present-value" and no object. With `queryBy` "source" the object is shown, and
 * the property is not, although `useProperty` is set there too.
 */
export const query = { auditLogInstance: 1, deviceInstance: 1234, successFilter: 0, requestedCount: 10 };

/**
 * Puts the prefix in front of each key, so `named('eventTimeStamp', { Hour: 8 })` gives `{
 * eventTimeStampHour: 8 }`. The keys are built at run time, so the compiler can't catch a
 * misspelled suffix.
 */
const named = (prefix: string, values: object) =>
    Object.fromEntries(Object.entries(values).map(([suffix, value]) => [prefix + suffix, value]));
/**
 * Kept apart from the date, because the row with the form "time" sends it alone and expects
 * "08:15:01.50".
 */
const eventTime = named('eventTimeStamp', { Hour: 8, Minute: 15, Second: 1, Hundredths: 50 });
/**
 * One day before the time of acknowledgment, so that the decoded text tells the two stamps apart:
 * September 15 is the event, September 16 the acknowledgment.
 */
const eventDate = named('eventTimeStamp', { Year: 126, Month: 9, Day: 15, Weekday: 2 });
/**
 * Leaves out the time stamp of the event, which each row adds in one of three forms: date and
 * time, time alone, or a sequence number. The time of acknowledgment is the same in all three and
 * must show as `STAMP_SHOWN`.
 */
export const acknowledgment = {
    acknowledgingProcessIdentifier: 17,
    eventObjectType: 2,
    eventObjectInstance: 5,
    eventStateAcknowledged: 3,
    acknowledgmentSource: 'Jörg',
    ...named('timeOfAcknowledgment', {
        Year: 126,
        Month: 9,
        Day: 16,
        Weekday: 3,
        Hour: 14,
        Minute: 30,
        Second: 5,
        Hundredths: 20,
    }),
};
/**
 * Values without their switches. Only the acknowledgment filter goes out as it is, shown as
 * "not-acked". The first row raises `minPriority` to 200, above the maximum of 90, and must still
 * be sent, since a priority range that isn't switched on must not be checked.
 */
const filters = {
    ...named('enrollmentFilter', { DeviceInstance: 12, ProcessIdentifier: 17 }),
    ...{ acknowledgmentFilter: 2, eventStateFilter: 1, eventTypeFilter: 5, minPriority: 30, maxPriority: 90 },
    notificationClassFilter: 44,
};
/**
 * Gives `useEnrollmentFilter: 1` and so on. The switch for the notification class isn't among
 * them; the row that wants all filters adds it as the text "true".
 */
const everyFilter = named('use', { EnrollmentFilter: 1, EventStateFilter: 1, EventTypeFilter: 1, PriorityFilter: 1 });
/**
 * Without `useLastReceivedObjectIdentifier` the object must not appear in the request, even though
 * both of its fields are filled.
 */
const lastReceived = { lastReceivedObjectType: 2, lastReceivedObjectInstance: 5 };
/**
 * Operation 4 must be decoded as "reset". The object is added by the row, together with the switch
 * that makes it count.
 */
export const lifeSafety = { requestingProcessIdentifier: 17, requestingSource: 'Desk', requestOperation: 4 };

/**
 * Parameters for changing a list property, with a single element and the instance fixed at 5.
 * `elementShape` names how the row is to be read; with `undefined` the key is still present, and
 * the row carries a bare `value`.
 */
const list = (objectType: number, propertyIdentifier: number, elementShape: string | undefined, row: object) => ({
    ...{ objectType, objectInstance: 5, propertyIdentifier, elementShape },
    elements: [row],
});
/**
 * Serves two element shapes, the event notification subscription and the destination; both must
 * show "device, 1234". The destination row also expects "23:59:59.99", though no time of day is
 * given here, so a missing end of the time window has to be filled in.
 */
const recipient = { recipientDeviceInstance: 1234, processIdentifier: 7, timeRemaining: 60, toNormal: true };
/**
 * Channel 268 doesn't fit into one octet, so a channel number cut to eight bits would fail the
 * row.
 */
const group = {
    groupNumber: 23,
    writePriority: 8,
    changeList: [{ channel: 268, dataType: 2, value: '1111' }],
    inhibitDelay: true,
};
/**
 * The start of -1 is used by the write rows only; both read rows override it, with 480 and with 2.
 */
export const file = { fileInstance: 3, fileStart: '-1' };
/**
 * The class goes out only with `useMessageClass`. If a row adds `messageClassString`, the text
 * must win: "Notice" is shown and 55 is not.
 */
const message = { sourceDeviceInstance: 12, messageClassUnsigned: 55, messagePriority: 1, message: 'Fire drill' };
/**
 * The hex text carries a prefix and a colon, which must both be dropped. The bytes 21 2A are a
 * BACnet unsigned number of one octet, 0x2A, hence the expected "42".
 */
const transfer = { vendorId: 999, serviceNumber: '8', serviceParametersHex: '0x21:2A' };

export const serviceCases: Case[] = [
    [
        'SendSubscribeCOV',
        { ...monitored, issueConfirmedNotifications: 'false', lifetime: '300' },
        'analog-value, 5',
        'FALSE',
        '0.05.00',
    ],
    ['SendCancelSubscribeCOV', { ...monitored, lifetime: 300 }, 'subscribeCOV', '(Unsigned) 17', 'analog-value, 5', '!life time'],
    [
        'SendSubscribeCOVProperty',
        { ...watched, useCovIncrement: true, covIncrement: '0.5', issueConfirmedNotifications: true, lifetime: 300 },
        ...['priority-array', 'Index (Unsigned) 3', '0.5', 'TRUE', '0.05.00'],
    ],
    ['SendCancelSubscribeCOVProperty', { ...watched, lifetime: 300 }, 'subscribeCOVProperty', 'Index (Unsigned) 3', '!life time'],
    [
        'SendSubscribeCOVPropertyMultiple',
        { ...references, lifetime: 300, maxNotificationDelay: 20 },
        '0.05.00',
        '0.00.20',
        '0.25',
    ],
    [
        'SendSubscribeCOVPropertyMultiple',
        { ...references, cancelSubscription: true, lifetime: 'abc' },
        'analog-value, 5',
        '!life time',
    ],
    ['SendConfirmedCOVNotification', cov, 'ProcessIdentifier: 17', 'device, 12', 'analog-value, 5', '0.00.59', '21.5'],
    ['SendUnconfirmedCOVNotification', { ...cov, ...toAll, subscriberProcessIdentifier: 0 }, 'Original-Broadcast', '21.5'],
    ['SendConfirmedCOVNotificationMultiple', cov, 'device, 12', 'analog-value, 6', '21.5', '7.25', '33.5'],
    ['SendUnconfirmedCOVNotificationMultiple', { ...cov, broadcast: 'false' }, 'Original-Unicast', 'analog-value, 6', '33.5'],

    [
        'SendConfirmedEventNotification',
        { ...event, messageText: 'Too warm' },
        ...[
            'device, 12',
            'analog-value, 5',
            ...STAMP_SHOWN,
            ') 44',
            ') 99',
            'Too warm',
            'TRUE',
            'From State: normal',
            'To State: high-limit',
        ],
    ],
    ['SendConfirmedEventNotification', { ...event, ...changeOfState, statusFlagFault: true }, 'active (1)', 'fault = TRUE'],
    [
        'SendConfirmedEventNotification',
        { ...event, ...outOfRange },
        ...STAMP_SHOWN,
        'exceeding-value: 81.5',
        'deadband: 2',
        'limit: 80',
    ],
    [
        'SendUnconfirmedEventNotification',
        { ...event, ...outOfRange, notifyType: 2, fromState: '' },
        '!From State',
        '!81.5',
        '!TRUE',
    ],
    ['SendUnconfirmedEventNotification', { ...event, ...changeOfState, ...toAll }, 'Original-Broadcast', 'active (1)'],
    ['SendUnconfirmedEventNotification', { ...event, ...outOfRange, statusFlagInAlarm: 1 }, 'deadband: 2', 'in-alarm = TRUE'],
    [
        'SendConfirmedAuditNotification',
        { ...audit, useSourceObject: true },
        'device, 12',
        'analog-value, 5',
        ...STAMP_SHOWN,
        'write',
    ],
    ['SendUnconfirmedAuditNotification', { ...audit, ...toAll }, 'Original-Broadcast', 'device, 12', '!analog-value'],
    [
        'SendAuditLogQuery',
        { ...query, ...property, useProperty: true },
        'audit-log, 1',
        'device, 1234',
        'present-value',
        '!analog-value',
    ],
    [
        'SendAuditLogQuery',
        {
            ...query,
            ...property,
            queryBy: 'source',
            useObject: true,
            useProperty: true,
            useStartSequence: 1,
            startAtSequenceNumber: 300,
        },
        ...['analog-value, 5', '300', '!present-value'],
    ],
    [
        'SendAcknowledgeAlarm',
        { ...acknowledgment, ...eventDate, ...eventTime },
        ...['(Unsigned) 17', 'analog-value, 5', 'high-limit', 'September 15, 2026', '08:15:01.50', 'Jörg', ...STAMP_SHOWN],
    ],
    ['SendAcknowledgeAlarm', { ...acknowledgment, ...eventTime, eventTimeStampForm: 'time' }, '08:15:01.50', ...STAMP_SHOWN],
    [
        'SendAcknowledgeAlarm',
        { ...acknowledgment, eventTimeStampForm: 'sequenceNumber', eventTimeStampSequenceNumber: 4711 },
        ...['4711', ...STAMP_SHOWN],
    ],
    ['SendGetAlarmSummary', {}, 'getAlarmSummary'],
    ['SendGetEnrollmentSummary', { ...filters, minPriority: 200 }, 'not-acked', '!device, 12', '!Priority: (', '!) 44'],
    [
        'SendGetEnrollmentSummary',
        { ...filters, ...everyFilter, useNotificationClassFilter: 'true' },
        ...['device, 12', 'fault', 'out-of-range', 'min Priority: (Unsigned) 30', 'max Priority: (Unsigned) 90', ') 44'],
    ],
    ['SendGetEventInformation', lastReceived, 'getEventInformation', '!analog-value'],
    ['SendGetEventInformation', { ...lastReceived, useLastReceivedObjectIdentifier: true }, 'analog-value, 5'],
    [
        'SendLifeSafetyOperation',
        { ...lifeSafety, useObjectIdentifier: true, objectType: 21, objectInstance: 5 },
        'Desk',
        'reset',
        'point, 5',
    ],

    ['SendCreateObjectByType', property, 'analog-value', '!analog-value, 5'],
    ['SendCreateObjectByIdentifier', { ...property, initialValues: [valueRow('21.5')] }, 'analog-value, 5', '21.5'],
    ['SendDeleteObject', property, 'deleteObject', 'analog-value, 5'],
    ['SendAddListElement', list(53, 367, undefined, { value: 4711 }), 'addListElement', 'channel, 5', '4711'],
    ['SendRemoveListElement', list(11, 53, 'readAccessSpecification', property), 'removeListElement', 'analog-value, 5'],
    ['SendAddListElement', list(51, 362, 'eventNotificationSubscription', recipient), 'device, 1234'],
    ['SendAddListElement', list(15, 102, 'destination', recipient), 'addListElement', 'device, 1234', '23:59:59.99'],
    [
        'SendRemoveListElement',
        list(6, 23, 'calendarEntry', { kind: 'date', date: '2026-12-25' }),
        'removeList',
        'December 25, 2026',
    ],
    ['SendWriteGroup', { ...group, ...toAll }, 'Original-Broadcast', ') 23', ') 8', '268', '1111', '!TRUE'],
    [
        'SendAtomicReadFile',
        { ...file, fileAccessMethod: 0, fileStart: 480, requestedCount: 200 },
        'file, 3',
        'stream access',
        '480',
        '200',
    ],
    [
        'SendAtomicReadFile',
        { ...file, fileAccessMethod: '1', fileStart: 2, requestedCount: 9 },
        'record access',
        '(Signed) 2',
        ') 9',
    ],
    ['SendAtomicWriteFile', { ...file, fileDataHex: '48:69' }, 'file, 3', 'stream access', '(Signed) -1', '4869'],
    [
        'SendAtomicWriteFile',
        { ...file, fileAccessMethod: 1, recordsHex: '4869\r\n\n0a 0b\n' },
        'record access',
        ') 2',
        '4869',
        '0a0b',
    ],

    ['SendReinitializeDevice', { reinitializedStateOfDevice: '1', password: 'Käse' }, 'warmstart', 'Käse'],
    [
        'SendDeviceCommunicationControl',
        { enableDisable: 2, useTimeDuration: true, timeDuration: '45' },
        'disable-initiation',
        'Duration: (Unsigned) 45',
    ],
    ['SendDeviceCommunicationControl', { enableDisable: 1, useTimeDuration: true, timeDuration: '' }, 'disable (1)', '!Duration'],
    ['SendTimeSynchronization', { ...stamp, ...toAll }, 'Original-Broadcast', 'timeSynchronization', ...STAMP_SHOWN],
    ['SendUTCTimeSynchronization', { ...stamp, broadcast: '0' }, 'Original-Unicast', 'utcTimeSynchronization', ...STAMP_SHOWN],
    ['SendConfirmedTextMessage', { ...message, useMessageClass: true }, 'device, 12', ') 55', 'urgent', 'Fire drill'],
    [
        'SendUnconfirmedTextMessage',
        { ...message, useMessageClass: 1, messageClassString: 'Notice' },
        'Notice',
        '!) 55',
        'Fire drill',
    ],
    ['SendConfirmedPrivateTransfer', transfer, 'confirmedPrivateTransfer', '999', ') 8', '42'],
    ['SendUnconfirmedPrivateTransfer', { ...transfer, ...toAll, serviceParametersHex: null }, 'Original-Broadcast', '999'],
    ['SendRawConfirmedRequest', { serviceChoice: 12, serviceBytesHex: '0c 00800005 1955' }, 'readProperty', 'analog-value, 5'],
    [
        'SendRawUnconfirmedRequest',
        { ...toAll, serviceChoice: 8, hopCount: 3, npduPriority: 'lifeSafety' },
        'Hop Count: 3',
        'Life Safety',
    ],

    ['SendRawNetworkMessage', { messageType: 0, messageDataHex: '0BB9' }, 'Who-Is-Router-To-Network', '3001'],
    ['SendWhoIsRouterToNetwork', { useNetworkNumber: '1', network: 3001 }, 'Who-Is-Router-To-Network', '3001'],
    ['SendWhoIsRouterToNetwork', { network: 3001, broadcast: true }, 'Original-Broadcast', 'Who-Is-Router-To-Network', '!3001'],
    ['SendICouldBeRouterToNetwork', { networkNumber: 3001, performanceIndex: 77 }, '3001', 'Index: 77'],
    ['SendRejectMessageToNetwork', { rejectionReason: 2, dnet: 3001 }, 'Reject-Message-To-Network', '3001', '(2)'],
    [
        'SendRouterBusyToNetwork',
        { networks: '5, 7;3001' },
        'Original-Broadcast',
        'Router-Busy',
        'Address: 5',
        'Address: 7',
        '3001',
    ],
    ['SendRouterAvailableToNetwork', { networks: [3001] }, 'Router-Available', '3001'],
    [
        'SendInitializeRoutingTable',
        {
            entries: [
                { dnet: 3001, portId: 1, portInfo: '0A:0B' },
                { dnet: '7', portId: 0 },
            ],
        },
        ...['Mappings: 2', '3001', 'Port ID: 0x01', '0a0b', 'Address: 7'],
    ],
    ['SendInitializeRoutingTableQuery', { entries: [{ dnet: 7, portId: 0 }] }, 'Initialize-Routing-Table', 'Mappings: 0'],
    ['SendEstablishConnectionToNetwork', { dnet: 3001, terminationTime: 90 }, 'Establish-Connection', '3001', ': 90'],
    ['SendDisconnectConnectionToNetwork', { dnet: 3001 }, 'Disconnect-Connection', '3001'],
    ['SendWhatIsNetworkNumber', { broadcast: true }, 'Original-Broadcast', 'What-Is-Network'],

    ['SendRegisterForeignDevice', { timeToLive: '300' }, 'Register-Foreign-Device', 'TTL: 300'],
    ['SendReadBroadcastDistributionTable', {}, 'Read-Broadcast-Distribution-Table'],
    ['SendReadForeignDeviceTable', {}, 'Read-Foreign-Device-Table'],
    [
        'SendWriteBroadcastDistributionTable',
        { entries: [{ address: '010.020.000.005:47809' }, { address: ' 10.30.0.5 ', mask: '255.255.255.0' }] },
        ...['10.20.0.5', '47809', 'ffffffff', '10.30.0.5', '47808', 'ffffff00'],
    ],
    ['SendDeleteForeignDeviceTableEntry', { foreignDeviceAddress: '10.20.0.5' }, 'Delete-Foreign-Device', '10.20.0.5', '47808'],
];
