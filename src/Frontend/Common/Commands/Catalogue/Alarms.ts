import { BOUNDS, MAX_UINT16 } from '../../../../Common/taskParameters';
import { IsChecked, MatchesVisibleWhen, type CommandForm } from '../Conditions';
import { COMMAND_CATEGORIES } from '../Definitions';
import { EVENT_STATE_OPTIONS, IsAbove, ObjectFields, OWN_NAME, ProcessIdentifier } from './Blocks';
import * as F from './Fields';
import { bothForms, Category, confirmed } from './Pages';

const eventState = (key: string, label: string, ...traits: F.Trait[]) =>
    F.choice(key, label, EVENT_STATE_OPTIONS, F.orOther(BOUNDS.uint16), ...traits);
const eventType = (key: string, ...traits: F.Trait[]) =>
    F.enumerated(key, 'Event type', 'BACnetEventType', F.orOther(BOUNDS.uint16), ...traits);
const sender = (key: string) => F.ownDevice(key, 'Send as device', F.orOther(BOUNDS.instance));
const stampAs = (...forms: string[]) => F.when(F.is('eventTimeStampForm', ...forms));
const notAnAcknowledgment = F.isNot('notifyType', 2);
const valuesOf = (...kinds: string[]) => F.when(notAnAcknowledgment, F.is('eventValuesKind', ...kinds));
const byTarget = F.is('queryBy', 'target');

/** The four status flags under the keys `${prefix}InAlarm` and so on. */
export const StatusFlagFields = (prefix: string, shown: F.Trait) =>
    Object.entries({ InAlarm: 'In alarm', Fault: 'Fault', Overridden: 'Overridden', OutOfService: 'Out of service' }).map(
        ([key, label]) => F.tick(prefix + key, label, shown),
    );

export const sections = F.DefineSections({
    ACKNOWLEDGE_ALARM: [
        'Alarm',
        'State and time stamp must be those that the device reported.',
        [
            ...ObjectFields('eventObject'),
            eventState('eventStateAcknowledged', 'State acknowledged', F.preset(2)),
            F.choice(
                'eventTimeStampForm',
                'Time stamp is a',
                F.named({ dateTime: 'Date and time', time: 'Time', sequenceNumber: 'Sequence number' }),
                F.preset('dateTime'),
            ),
            F.dateTime('eventTimeStampDateTime', 'Time stamp', stampAs('dateTime')),
            F.time('eventTimeStampTime', 'Time stamp', stampAs('time')),
            F.number(
                'eventTimeStampHundredths',
                'Hundredths',
                F.range(0, 99),
                F.optional,
                F.preset(0),
                stampAs('dateTime', 'time'),
            ),
            F.number('eventTimeStampSequenceNumber', 'Sequence number', BOUNDS.uint16, stampAs('sequenceNumber')),
            F.text('acknowledgmentSource', 'Acknowledged by', F.preset(OWN_NAME), 'The device may record this name.'),
            ProcessIdentifier('acknowledgingProcessIdentifier'),
        ],
    ],
    ENROLLMENT_SUMMARY: [
        'Filters',
        'An object is listed when it passes all that are on.',
        [
            F.choice(
                'acknowledgmentFilter',
                'Acknowledgment',
                F.numbered(['All', 'Acknowledged', 'Not acknowledged']),
                F.preset(0),
            ),
            F.flag('useEnrollmentFilter', 'By recipient'),
            F.instance('enrollmentFilterDeviceInstance', 'Recipient device', F.withFlag('useEnrollmentFilter')),
            ProcessIdentifier('enrollmentFilterProcessIdentifier', F.withFlag('useEnrollmentFilter')),
            F.flag('useEventStateFilter', 'By state'),
            F.choice(
                'eventStateFilter',
                'State',
                F.numbered(['Off-normal', 'Fault', 'Normal', 'All', 'Active']),
                F.preset(3),
                F.withFlag('useEventStateFilter'),
            ),
            F.flag('useEventTypeFilter', 'By event type'),
            eventType('eventTypeFilter', F.withFlag('useEventTypeFilter')),
            F.flag('usePriorityFilter', 'By priority'),
            F.number('minPriority', 'Priority from', BOUNDS.uint8, F.preset(0), F.withFlag('usePriorityFilter')),
            F.number('maxPriority', 'Priority to', BOUNDS.uint8, F.preset(255), F.withFlag('usePriorityFilter')),
            F.flag('useNotificationClassFilter', 'By notification class'),
            F.number('notificationClassFilter', 'Notification class', BOUNDS.uint32, F.withFlag('useNotificationClassFilter')),
        ],
    ],
    EVENT_INFORMATION_CURSOR: [
        'Where to start',
        '',
        [
            F.flag(
                'useLastReceivedObjectIdentifier',
                'Continue after an object',
                'When an answer says that there are more events, name its last object here.',
            ),
            ...ObjectFields('lastReceivedObject', 'Last object', F.withFlag('useLastReceivedObjectIdentifier')),
        ],
    ],
    EVENT_NOTIFICATION: [
        'Event',
        "It is stamped with this computer's clock.",
        [
            sender('initiatingDeviceInstance'),
            ...ObjectFields('eventObject'),
            ProcessIdentifier('processIdentifier'),
            F.number('notificationClass', 'Notification class', BOUNDS.uint32, F.preset(0)),
            F.number('priority', 'Priority', BOUNDS.uint8, F.preset(100), 'The lower, the more urgent.'),
            eventType('eventType', F.preset(5)),
            F.text('messageText', 'Message', F.optional),
            F.choice('notifyType', 'Notify type', F.numbered(['Alarm', 'Event', 'Acknowledgment notification']), F.preset(0)),
            F.flag('ackRequired', 'Must be acknowledged', F.when(notAnAcknowledgment)),
            eventState('fromState', 'From state', F.preset(0), F.when(notAnAcknowledgment)),
            eventState('toState', 'To state', F.preset(3)),
        ],
    ],
    EVENT_VALUES: [
        'Event values',
        'The readings that go with the event. Their kind must suit the event type.',
        [
            F.choice(
                'eventValuesKind',
                'Values',
                F.named({ none: 'None', changeOfState: 'Change of state', outOfRange: 'Out of range' }),
                F.optional,
                F.preset('none'),
                F.when(notAnAcknowledgment),
            ),
            F.number(
                'propertyStatesTag',
                'Kind of state',
                F.range(0, 254),
                valuesOf('changeOfState'),
                '0 is a Boolean, 1 a binary value, 11 a multi-state value.',
            ),
            F.number('propertyStatesValue', 'New state', BOUNDS.uint32, valuesOf('changeOfState')),
            F.real('exceedingValue', 'Exceeding value', F.ANY_REAL, valuesOf('outOfRange')),
            F.real('deadband', 'Deadband', F.ANY_REAL, valuesOf('outOfRange')),
            F.real('exceededLimit', 'Exceeded limit', F.ANY_REAL, valuesOf('outOfRange')),
            ...StatusFlagFields('statusFlag', valuesOf('changeOfState', 'outOfRange')),
        ],
    ],
    LIFE_SAFETY_OPERATION: [
        'Operation',
        '',
        [
            F.enumerated('requestOperation', 'Operation', 'BACnetLifeSafetyOperation', F.orOther(BOUNDS.uint8)),
            F.flag('useObjectIdentifier', 'One object only', F.preset(true), 'Off: every life safety object of the device.'),
            F.objectType('objectType', 'Object type', F.preset(21), F.withFlag('useObjectIdentifier')),
            F.instance('objectInstance', 'Object instance', F.withFlag('useObjectIdentifier')),
            F.text('requestingSource', 'Requested by', F.preset(OWN_NAME)),
            ProcessIdentifier('requestingProcessIdentifier'),
        ],
    ],
    AUDIT_LOG_QUERY: [
        'Query',
        '',
        [
            F.instance('auditLogInstance', 'Audit Log instance'),
            F.choice(
                'queryBy',
                'Find operations',
                F.named({ target: 'Done to a device', source: 'Done by a device' }),
                F.preset('target'),
            ),
            F.instance('deviceInstance', 'Device instance'),
            F.flag('useObject', 'One object only'),
            ...ObjectFields('object', 'Object', F.withFlag('useObject')),
            F.flag('useProperty', 'One property only', F.when(byTarget)),
            F.property('propertyIdentifier', 'Property', F.when(byTarget, F.ticked('useProperty'))),
            F.choice('successFilter', 'Outcome', F.numbered(['All', 'Successes', 'Failures']), F.preset(0)),
            F.flag('useStartSequence', 'Start at a sequence number'),
            F.number(
                'startAtSequenceNumber',
                'Sequence number',
                F.range(0, Number.MAX_SAFE_INTEGER),
                F.withFlag('useStartSequence'),
            ),
            F.number('requestedCount', 'Count', F.range(1, MAX_UINT16), F.preset(50)),
        ],
    ],
    AUDIT_NOTIFICATION: [
        'Audit record',
        "It is stamped with this computer's clock.",
        [
            sender('sourceDevice'),
            F.flag('useSourceObject', 'Name the object that acted'),
            ...ObjectFields('sourceObject', 'Source object', F.withFlag('useSourceObject')),
            F.enumerated('operation', 'Operation', 'BACnetAuditOperation', F.orOther(F.range(0, 63))),
        ],
    ],
});

const BOOLEAN_STATE = [notAnAcknowledgment, F.is('eventValuesKind', 'changeOfState'), F.is('propertyStatesTag', 0)];
const checkEventValues = (form: Readonly<CommandForm>) =>
    MatchesVisibleWhen(BOOLEAN_STATE, form) && IsAbove(form.propertyStatesValue, 1) ? 'A Boolean state is 0 or 1.' : '';

export const pages = Category(COMMAND_CATEGORIES.ALARM, [
    confirmed(
        ['SendAcknowledgeAlarm', 'Acknowledge Alarm', 'AcknowledgeAlarm'],
        'Tells a device that an operator has seen an alarm.',
        [sections.ACKNOWLEDGE_ALARM],
        { payloadAdapter: 'acknowledgeAlarm' },
    ),
    confirmed(
        ['SendGetAlarmSummary', 'Get Alarm Summary', 'GetAlarmSummary'],
        'Lists the objects that are in alarm. For older devices; newer ones take Get Event Information.',
        [],
        { reply: 'The objects in alarm' },
    ),
    confirmed(
        ['SendGetEnrollmentSummary', 'Get Enrollment Summary', 'GetEnrollmentSummary'],
        'Lists the objects that can raise events.',
        [sections.ENROLLMENT_SUMMARY],
        {
            reply: 'The objects with their states',
            crossFieldCheck: form =>
                IsChecked(form.usePriorityFilter) && IsAbove(form.minPriority, form.maxPriority)
                    ? 'The first priority of the range is above the last.'
                    : '',
        },
    ),
    confirmed(
        ['SendGetEventInformation', 'Get Event Information', 'GetEventInformation'],
        "Lists a device's active and unacknowledged events.",
        [sections.EVENT_INFORMATION_CURSOR],
        { reply: 'The events with their time stamps' },
    ),
    ...bothForms(
        ['EventNotification', 'Event Notification'],
        'Raises an alarm or event as a device would, to try a workstation.',
        [sections.EVENT_NOTIFICATION, sections.EVENT_VALUES],
        {
            payloadAdapter: 'eventNotification',
            crossFieldCheck: checkEventValues,
            sendWarning: 'The receiver takes this for a real event, and may call someone out.',
        },
    ),
    confirmed(
        ['SendLifeSafetyOperation', 'Life Safety Operation', 'LifeSafetyOperation'],
        'Silences, unsilences or resets a fire or security system.',
        [sections.LIFE_SAFETY_OPERATION],
        {
            sendWarning: 'This acts on life safety equipment: it can silence or reset a real alarm.',
            isDestructive: true,
        },
    ),
    confirmed(
        ['SendAuditLogQuery', 'Audit Log Query', 'AuditLogQuery'],
        'Searches an Audit Log for who changed what.',
        [sections.AUDIT_LOG_QUERY],
        { reply: 'The records found' },
    ),
    ...bothForms(
        ['AuditNotification', 'Audit Notification'],
        'Reports an operation to an audit logger.',
        [sections.AUDIT_NOTIFICATION],
        { payloadAdapter: 'eventNotification' },
    ),
]);
