/** For every page that sends one request: what a user types, and what tshark must then read in the frame. */

/** By field key, or "list-row-column". A text is typed or chosen by its first letters; true presses a switch. */
export type Typed = Record<string, string | true>;

/**
 * One request from the page to the wire. The key in COMMAND_CASES is the command's name, `type`
 * fills its page, and `shows` lists what has to turn up in the decoded frame. 'who-Is | Low Limit:
 * 1000 | High Limit: 2200' is three pieces, each looked for after the one before it, so a case may
 * leave out lines between them but may not change their order.
 */
export interface CommandCase {
    /** Without one: the device behind the router. */
    to?: 'local' | 'broadcast' | 'everyone';
    /**
     * Absent where the page can be sent as it opens. The entries are worked in the order they are
     * written, so a choice such as 'Data type' or `elementShape` has to stand before the values
     * that go with it. A key with a capital first letter is taken as a visible label, one with a
     * hyphen as a cell of a list, and the others as field keys; `control` in CommandsWindow.ts
     * tells them apart.
     */
    type?: Typed;
    /** Each is found in tshark's lines, in this order; split by " | ". */
    shows: string;
}

/**
 * Builds the pair of fields by which a page names an object, type first. The stem is the beginning
 * of both field keys: object('Binary Input', 6, 'refObject') gives refObjectType 'Binary Input'
 * and refObjectInstance '6'. The number becomes text because Typed holds only text or true. Spread
 * several calls with different stems into one case; with the same stem the later one would replace
 * the earlier.
 */
const object = (type: string, instance: number, stem = 'object'): Typed => ({
    [`${stem}Type`]: type,
    [`${stem}Instance`]: String(instance),
});
/**
 * Turns field names into keys for the first row of a list: row('timeValues', { time: '06:45' })
 * gives 'timeValues-0-time'. The order of the cells is kept. Only row 0 can be reached this way,
 * so whatever else a list shows comes from the page, such as the 18:00:00 with NULL in the weekly
 * schedule. The hyphens matter, as they make `control` search by the end of the id alone.
 */
const row = (list: string, cells: Typed): Typed =>
    Object.fromEntries(Object.entries(cells).map(([key, value]) => [`${list}-0-${key}`, value]));
/**
 * Serves both kinds of page: spread as it is where the page has one monitored object, or passed
 * through `row` where the object is a column of a list, which makes the key
 * 'references-0-monitoredObjectType'. The frame must then show analog-input, 3 in either case.
 */
const monitored = object('Analog Input', 3, 'monitoredObject');
/**
 * Subscribing, cancelling and notifying all name the same process and object, so one record fills
 * them. A change of 41 or of the object has to be followed in each `shows` that repeats it.
 */
const subscription = { ...monitored, subscriberProcessIdentifier: '41' };
/**
 * The model and the serial number look like numbers on purpose of the check: had anything on the
 * way read them as such, 007 would arrive as 7 and 0012 as 12, and the piece would not be found.
 * Several other cases use texts like 0100 or 0815 with the same effect.
 */
const identity = { vendorId: '260', modelName: '007', serialNumber: '0012' };
/**
 * The type is written out because `true` would otherwise widen to boolean, which Typed does not
 * take. The switch is pressed before the date and time are filled in, and the frame must carry the
 * typed moment: 10:20:30 with 45 hundredths is shown as 10:20:30.45. The weekday in `shows` is
 * typed nowhere; it has to be worked out from the date.
 */
const clock: Typed = { useSystemTime: true, date: '2026-09-20', time: '10:20:30', hundredths: '45' };
/**
 * The element shape decides which list is filled: 'Whole number' goes with `unsignedElements`, as
 * 'Notification Class' goes with `destinationElements` in SendAddListElement. It therefore stands
 * before the row.
 */
const numbers = {
    ...object('Staging', 2),
    propertyIdentifier: 'Present Value',
    elementShape: 'Whole number',
    ...row('unsignedElements', { value: '77' }),
};

/**
 * Makes the two cases of a service that exists confirmed and unconfirmed, with the same input and
 * the same contents expected. `name` goes into the command's key and `service` into tshark's
 * spelling; they differ for COVNotificationMultiple, which tshark writes with Cov. The leading
 * colon and space are needed because 'unconfirmedTextMessage' contains 'confirmedTextMessage':
 * without them a frame of the wrong kind would match. Spread the result into the map; a key that
 * is there already is replaced without a complaint.
 */
function both(name: string, service: string, type: Typed, shows: string): Record<string, CommandCase> {
    return {
        [`SendConfirmed${name}`]: { type, shows: `: confirmed${service} | ${shows}` },
        [`SendUnconfirmed${name}`]: { type, shows: `: unconfirmed${service} | ${shows}` },
    };
}

export const COMMAND_CASES: Record<string, CommandCase> = {
    SendWhoIs: {
        to: 'everyone',
        type: { deviceInstanceRangeLowLimit: '1000', deviceInstanceRangeHighLimit: '2200' },
        shows: 'who-Is | Low Limit: 1000 | High Limit: 2200',
    },
    SendIAm: { to: 'everyone', shows: 'i-Am | device, 4001' },
    SendWhoHas: { type: { objectName: '0123' }, shows: 'who-Has | Object Name: 0123' },
    SendIHave: {
        type: { ...object('Analog Value', 4), objectName: 'Lobby' },
        shows: 'i-Have | device, 4001 | analog-value, 4 | Lobby',
    },
    SendWhoAmI: { to: 'everyone', type: identity, shows: 'who-am-I | 260 | 007 | 0012' },
    SendYouAre: { to: 'everyone', type: { ...identity, deviceInstance: '88' }, shows: 'you-are | 260 | 007 | 0012 | device, 88' },

    SendReadProperty: {
        type: { 'Object type': 'Analog Input', 'Object instance': '7', Property: 'Description' },
        shows: 'readProperty | analog-input, 7 | description',
    },
    SendWriteProperty: {
        type: {
            'Object type': 'Analog Value',
            'Object instance': '7',
            Property: 'Present Value',
            'Data type': 'Real',
            Value: '0x10',
            Priority: '9',
        },
        shows: 'writeProperty | analog-value, 7 | present-value | (real): 16 | Priority: (Unsigned) 9',
    },
    SendReadRange: {
        type: { objectInstance: '5', rangeMode: 'By Time', referenceDateTime: '2026-09-16 10:20:30', count: '-9' },
        shows: 'readRange | trend-log, 5 | log-buffer | September 16, 2026 | Wednesday | 10:20:30 | -9',
    },
    SendAddListElement: {
        type: {
            ...object('Notification Class', 2),
            propertyIdentifier: 'Recipient List',
            elementShape: 'Notification Class',
            ...row('destinationElements', { processIdentifier: '19', fromTime: '06:30' }),
        },
        shows: 'addListElement | notification-class, 2 | recipient-list | 06:30:00 | device, 4001 | 19',
    },
    SendRemoveListElement: { type: numbers, shows: 'removeListElement | staging, 2 | 77' },
    SendWriteDateTimeValue: {
        type: { objectInstance: '1', date: '2026-12-24', time: '18:05' },
        shows: 'datetime-value, 1 | December 24, 2026 | 18:05:00',
    },
    SendWriteObjectPropertyReference: {
        type: {
            ...object('Trend Log', 1),
            propertyIdentifier: 'Log Device Object',
            ...object('Binary Input', 6, 'refObject'),
            refDeviceInstance: '1002',
        },
        shows: 'trend-log, 1 | log-device-object-property | binary-input, 6 | present-value | device, 1002',
    },
    SendWriteHostNPort: {
        type: { objectInstance: '1', ipAddress: '10.20.0.5', port: '47809' },
        shows: 'network-port, 1 | fd-bbmd-address | 0a140005 | 47809',
    },
    SendWriteTimerStateChangeValue: {
        type: { objectInstance: '2', propertyArrayIndex: '4', dataType: 'Real', value: '21.5' },
        shows: 'timer, 2 | state-change-values | 4 | 21.5',
    },

    SendSubscribeCOV: {
        type: { ...subscription, lifetime: '90' },
        shows: 'subscribeCOV | 41 | analog-input, 3 | FALSE | 0.01.30',
    },
    SendSubscribeCOVProperty: {
        type: { ...subscription, issueConfirmedNotifications: true, useCovIncrement: true, covIncrement: '0.5' },
        shows: 'subscribeCOVProperty | 41 | analog-input, 3 | TRUE | 0.05.00 | present-value | 0.5',
    },
    SendSubscribeCOVPropertyMultiple: {
        type: { ...row('references', monitored), maxNotificationDelay: '7' },
        shows: 'subscribeCovPropertyMultiple | 0.05.00 | 0.00.07 | analog-input, 3 | present-value',
    },
    SendCancelSubscribeCOV: { type: subscription, shows: 'subscribeCOV | 41 | analog-input, 3' },
    SendCancelSubscribeCOVProperty: { type: subscription, shows: 'subscribeCOVProperty | 41 | analog-input, 3 | present-value' },
    ...both(
        'COVNotification',
        'COVNotification',
        { ...subscription, ...row('propertyValues', { value: '72.5' }) },
        '41 | device, 4001 | analog-input, 3 | 72.5 | status-flags',
    ),
    ...both(
        'COVNotificationMultiple',
        'CovNotificationMultiple',
        row('notifications', { ...monitored, value: '-3.25' }),
        'device, 4001 | analog-input, 3 | -3.25',
    ),
    SendUnsubscribedUnconfirmedCOVNotification: {
        type: { ...object('Device', 4001), propertyIdentifier: 'Vendor Name' },
        shows: 'unconfirmedCOVNotification | device, 4001 | vendor-name | Quorvane',
    },

    SendCreateObject: {
        type: { createMode: 'Object Identifier', ...object('Analog Value', 31) },
        shows: 'createObject | analog-value, 31',
    },
    SendDeleteObject: { type: object('Analog Value', 31), shows: 'deleteObject | analog-value, 31' },

    SendAcknowledgeAlarm: {
        type: {
            ...object('Analog Input', 3, 'eventObject'),
            eventStateAcknowledged: 'High limit',
            eventTimeStampDateTime: '2026-09-20 10:20:30',
            eventTimeStampHundredths: '7',
            acknowledgmentSource: '007',
        },
        shows: 'acknowledgeAlarm | analog-input, 3 | high-limit | September 20, 2026 | Sunday | 10:20:30.7 | 007',
    },
    SendGetAlarmSummary: { shows: 'getAlarmSummary' },
    SendGetEnrollmentSummary: {
        type: { acknowledgmentFilter: 'Not acknowledged', usePriorityFilter: true, minPriority: '11', maxPriority: '99' },
        shows: 'getEnrollmentSummary | not-acked | 11 | 99',
    },
    SendGetEventInformation: {
        type: { useLastReceivedObjectIdentifier: true, ...object('Binary Input', 8, 'lastReceivedObject') },
        shows: 'getEventInformation | binary-input, 8',
    },
    ...both(
        'EventNotification',
        'EventNotification',
        {
            ...object('Analog Input', 3, 'eventObject'),
            messageText: '0100',
            eventValuesKind: 'Out of range',
            exceedingValue: '31.5',
            deadband: '0.5',
            exceededLimit: '30',
        },
        'device, 4001 | analog-input, 3 | out-of-range | 0100 | high-limit | 31.5 | 0.5 | 30',
    ),
    SendLifeSafetyOperation: {
        type: { requestOperation: 'Silence Audible', objectInstance: '2' },
        shows: 'lifeSafetyOperation | BACnet Brindor | silence-audible | life-safety-point, 2',
    },
    SendAuditLogQuery: {
        type: { auditLogInstance: '1', deviceInstance: '1002', requestedCount: '25' },
        shows: 'auditLogQuery | audit-log, 1 | device, 1002 | 25',
    },
    ...both('AuditNotification', 'AuditNotification', { operation: 'Device Reset' }, 'device, 4001 | device-reset'),
    SendWriteEventParameters: {
        type: { objectInstance: '4', timeDelay: '15', lowLimit: '-2.5', highLimit: '28', deadband: '1.5' },
        shows: 'event-enrollment, 4 | event-parameters | 15 | -2.5 | 28 | 1.5',
    },
    SendWriteFaultParameters: {
        type: { objectInstance: '4', algorithm: 'Character string', faultValues: '007' },
        shows: 'event-enrollment, 4 | fault-parameters | 007',
    },

    SendAtomicReadFile: {
        type: { 'File, other value': '3', fileStart: '16', requestedCount: '200' },
        shows: 'atomicReadFile | file, 3 | 16 | 200',
    },
    SendAtomicWriteFile: {
        type: { 'File, other value': '3', fileAccessMethod: 'Record', recordsHex: '0012' },
        shows: 'atomicWriteFile | file, 3 | 0012',
    },

    SendWriteGroup: {
        type: { groupNumber: '23', writePriority: '8', ...row('changeList', { channel: '268', value: '66.5' }) },
        shows: 'writeGroup | 23 | 8 | 268 | 66.5',
    },
    SendWriteLightingCommand: {
        type: { objectInstance: '1', targetLevel: '42.5', fadeTime: '1500', commandPriority: '9' },
        shows: 'lighting-output, 1 | lighting-command | fade-to | 42.5 | 1500 | 9',
    },
    SendWriteColorCommand: {
        type: { objectInstance: '1', targetColorX: '0.25', targetColorY: '0.5' },
        shows: 'color, 1 | color-command | 0.25 | 0.5',
    },
    SendWriteXyColor: { type: { objectInstance: '1', x: '0.25', y: '0.5' }, shows: 'color, 1 | present-value | 0.25 | 0.5' },

    SendWriteWeeklySchedule: {
        type: { objectInstance: '1', ...row('timeValues', { time: '06:45', value: '19.5' }) },
        shows: 'schedule, 1 | weekly-schedule | Monday | 06:45:00 | 19.5 | 18:00:00 | NULL | Tuesday',
    },
    SendWriteExceptionSchedule: {
        type: { objectInstance: '1', propertyArrayIndex: '2', date: '2026-12-25', eventPriority: '5' },
        shows: 'schedule, 1 | exception-schedule | 2 | December 25, 2026 | 08:00:00 | 21 | 5',
    },
    SendWriteEffectivePeriod: {
        type: { objectInstance: '1', startDate: '2026-04-01' },
        shows: 'schedule, 1 | effective-period | April 1, 2026 | any',
    },
    SendWriteDateList: {
        type: { objectInstance: '1', ...row('entries', { kind: 'Week and day', month: 'May', dayOfWeek: 'Monday' }) },
        shows: 'calendar, 1 | datelist | May | Monday',
    },

    SendTimeSynchronization: {
        to: 'everyone',
        type: clock,
        shows: ': timeSynchronization | September 20, 2026 | Sunday | 10:20:30.45',
    },
    SendUTCTimeSynchronization: {
        to: 'everyone',
        type: clock,
        shows: 'utcTimeSynchronization | September 20, 2026 | 10:20:30.45',
    },
    SendReinitializeDevice: {
        type: { reinitializedStateOfDevice: 'Activate changes', password: '0042' },
        shows: 'reinitializeDevice | (7) | 0042',
    },
    SendDeviceCommunicationControl: {
        type: { enableDisable: 'Disable initiation', useTimeDuration: true, timeDuration: '12' },
        shows: 'deviceCommunicationControl | 12 | disable-initiation',
    },
    ...both(
        'TextMessage',
        'TextMessage',
        { messageClass: 'boiler', messagePriority: 'Urgent', message: '0815' },
        'device, 4001 | boiler | urgent | 0815',
    ),

    SendRawConfirmedRequest: {
        type: { serviceChoice: '11', serviceBytesHex: 'c4 00 80 00 09' },
        shows: 'deleteObject | analog-value, 9',
    },
    SendRawUnconfirmedRequest: {
        type: { serviceChoice: '8', serviceBytesHex: '09 05 19 06' },
        shows: 'who-Is | Low Limit: 5 | High Limit: 6',
    },
    SendRawNetworkMessage: {
        to: 'local',
        type: { messageType: '1', messageDataHex: '0012' },
        shows: 'I-Am-Router-To-Network | 18',
    },
    ...both(
        'PrivateTransfer',
        'PrivateTransfer',
        { vendorId: '999', serviceNumber: '4', serviceParametersHex: '2112' },
        '999 | 4 | 18',
    ),

    SendWhoIsRouterToNetwork: {
        to: 'local',
        type: { useNetworkNumber: true, network: '301' },
        shows: 'Who-Is-Router-To-Network | 301',
    },
    SendICouldBeRouterToNetwork: {
        to: 'local',
        type: { networkNumber: '302', performanceIndex: '9' },
        shows: 'I-Could-Be-Router-To-Network | 302 | 9',
    },
    SendRejectMessageToNetwork: {
        to: 'local',
        type: { rejectionReason: 'Router busy', dnet: '303' },
        shows: 'Reject-Message-To-Network | busy | 303',
    },
    SendRouterBusyToNetwork: { to: 'broadcast', type: { networks: '304, 305' }, shows: 'Router-Busy-To-Network | 304 | 305' },
    SendRouterAvailableToNetwork: { to: 'broadcast', type: { networks: '306' }, shows: 'Router-Available-To-Network | 306' },
    SendInitializeRoutingTable: {
        to: 'local',
        type: row('entries', { dnet: '307', portId: '2', portInfo: '0012' }),
        shows: 'Initialize-Routing-Table | 307 | 0x02 | Length: 2 | 0012',
    },
    SendInitializeRoutingTableQuery: { to: 'local', shows: 'Initialize-Routing-Table | Mappings: 0' },
    SendEstablishConnectionToNetwork: {
        to: 'local',
        type: { dnet: '308', terminationTime: '45' },
        shows: 'Establish-Connection-To-Network | 308 | 45',
    },
    SendDisconnectConnectionToNetwork: { to: 'local', type: { dnet: '309' }, shows: 'Disconnect-Connection-To-Network | 309' },
    SendWhatIsNetworkNumber: { to: 'broadcast', shows: 'What-Is-Network' },
    SendReadBroadcastDistributionTable: { to: 'local', shows: 'Read-Broadcast-Distribution-Table' },
    SendReadForeignDeviceTable: { to: 'local', shows: 'Read-Foreign-Device-Table' },
    SendWriteBroadcastDistributionTable: {
        to: 'local',
        type: row('entries', { address: '10.20.0.5:47809' }),
        shows: 'Write-Broadcast-Distribution-Table | 10.20.0.5 | 47809 | ffffffff',
    },
    SendDeleteForeignDeviceTableEntry: {
        to: 'local',
        type: { foreignDeviceAddress: '10.20.0.6' },
        shows: 'Delete-Foreign-Device-Table-Entry | 10.20.0.6 | 47808',
    },
    SendRegisterForeignDevice: { to: 'local', type: { timeToLive: '120' }, shows: 'Register-Foreign-Device | 120' },
};
