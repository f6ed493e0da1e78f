/*
 * Describes the pages that read and write properties, ranges and lists, along with a few
 * constructed values. The sections hold the fields, and a mode or kind chosen in the form decides
 * which of them show. Functions that take the whole form then look at it across fields: checks
 * such as checkTransitions and checkHoldsOne return an objection, while warnOfAdded supplies a
 * warning. In all of them an empty text means there's nothing to say. The pages at the end join
 * sections, checks and starting targets.
 */
import { BOUNDS, MAX_UINT32 } from '../../../../Common/taskParameters';
import { PROPERTY } from '../../../../Enumerations/Identifiers';
import { objectProperties } from '../../../../Enumerations/Lookup';
import { IsChecked, IsValueIn, type CommandForm } from '../Conditions';
import { COMMAND_CATEGORIES, Frozen, type FieldDefinition } from '../Definitions';
import { LIST_ELEMENT_KEYS } from '../Payload/Lists';
import * as B from './Blocks';
import * as F from './Fields';
import { Category, confirmed, constructedWrite, target, type More } from './Pages';
import { OfFirstRow, WarnOfCalendarEntry, WarnOfTimes } from './Periods';
import { SHARED } from './Shared';

/** The index into a Timer's State_Change_Values, which has no element for transition 0. */
export const TIMER_TRANSITION_OPTIONS = Frozen(
    F.numbered(
        [
            '1 - Idle to running',
            '2 - Running to idle',
            '3 - Running to running',
            '4 - Running to expired',
            '5 - Forced to expired',
            '6 - Expired to idle',
            '7 - Expired to running',
        ],
        1,
    ),
);

/**
 * Ties a field to one or more ways of reading. The texts must equal the options of rangeMode,
 * since these serve as both value and label.
 */
const byRange = (...modes: string[]) => F.when(F.is('rangeMode', ...modes));
/**
 * The modes that start somewhere and therefore need a count. 'Whole List' is added only in the
 * choice itself, so picking it hides the count and every starting point.
 */
const RANGE_MODES = ['By Position', 'By Sequence Number', 'By Time'];

/**
 * For the fields of a recipient given by network and MAC address in place of a device instance.
 */
const toAddress = F.when(F.is('recipientForm', 'address'));
/**
 * Columns common to alarm recipients and subscriptions, which each add their own after them. The
 * instance and the address exclude each other through recipientForm. The MAC address is optional
 * even when it's shown, because an empty one has a meaning: a broadcast on the network entered
 * above it.
 */
const recipient = [
    F.choice('recipientForm', 'Recipient', F.named({ device: 'Device', address: 'Address' }), F.preset('device')),
    F.instance(
        'recipientDeviceInstance',
        'Device instance',
        F.preset(F.DEFAULT_LOCAL_DEVICE_INSTANCE),
        F.when(F.isNot('recipientForm', 'address')),
    ),
    F.number('recipientNetworkNumber', 'Network', BOUNDS.uint16, toAddress),
    F.hex('recipientMacAddress', 'MAC address (hex)', 7, F.optional, toAddress, 'Empty for a broadcast on that network.'),
    B.ProcessIdentifier('processIdentifier'),
    F.flag('issueConfirmedNotifications', 'Confirmed notifications'),
];
/**
 * The keys serve twice, as the tick boxes of a recipient row and as what checkTransitions looks
 * for, so an entry added here reaches both.
 */
const TRANSITIONS = { toOffnormal: 'To off-normal', toFault: 'To fault', toNormal: 'To normal' };

/**
 * One list for each kind of element, shown only while that kind is chosen. The form key comes from
 * LIST_ELEMENT_KEYS, the table kept with the payload code, so both sides agree on it. The
 * condition stands before the caller's traits: passing another F.when would replace it and show
 * the list for the wrong kind.
 */
const elements = (
    shape: keyof typeof LIST_ELEMENT_KEYS,
    label: string,
    columns: readonly FieldDefinition[],
    ...traits: F.Trait[]
) => F.list(LIST_ELEMENT_KEYS[shape], label, columns, F.when(F.is('elementShape', shape)), ...traits);

const timerDateTime = F.when(F.is('stateChangeKind', 'dateTime'));

/**
 * Each starting point of a range has its own section with a single field, and the mode shows one
 * at most. A new alarm recipient is ready to use: all transitions are ticked, all seven days are
 * set, and the times run from 00:00:00.00 to 23:59:59.99, so neither the check nor the warning
 * below has anything to report. The value of a Timer has no preset on its date and time, which
 * appear together and are both required.
 */
export const sections = F.DefineSections({
    READ_RANGE: [
        'Range',
        'Which part of the list or log to read.',
        [
            F.choice('rangeMode', 'Read', [...RANGE_MODES, 'Whole List'], F.preset('By Position')),
            F.number(
                'count',
                'Count',
                BOUNDS.int16,
                F.preset(50),
                byRange(...RANGE_MODES),
                'How many records. A negative count reads backwards from the starting point.',
            ),
        ],
    ],
    READ_RANGE_POSITION: [
        'Starting position',
        '',
        [F.number('referenceIndex', 'Position', BOUNDS.uint32, F.preset(1), byRange('By Position'), 'The oldest record is 1.')],
    ],
    READ_RANGE_SEQUENCE: [
        'Starting sequence number',
        '',
        [
            F.number(
                'referenceSequenceNumber',
                'Sequence number',
                BOUNDS.uint32,
                byRange('By Sequence Number'),
                "The newest record's number is the log's Total_Record_Count.",
            ),
        ],
    ],
    READ_RANGE_TIME: [
        'Starting time',
        '',
        [F.dateTime('referenceDateTime', 'Date and time', byRange('By Time'), "By the device's own clock.")],
    ],
    LIST_ELEMENTS: [
        'Elements',
        '',
        [
            F.choice(
                'elementShape',
                'Kind of element',
                F.named({
                    readAccessSpecification: 'Group member',
                    eventNotificationSubscription: 'Subscribed recipient',
                    unsigned: 'Whole number',
                    destination: 'Notification Class recipient',
                    calendarEntry: 'Calendar entry',
                }),
                F.preset('readAccessSpecification'),
                'It must be what the list holds.',
            ),
            elements('readAccessSpecification', 'Members', [
                ...B.ObjectFields(),
                F.property('propertyIdentifier', 'Property', F.preset(PROPERTY.PRESENT_VALUE)),
                ...B.ArrayIndexFields(),
            ]),
            elements('eventNotificationSubscription', 'Subscriptions', [
                ...recipient,
                F.number('timeRemaining', 'Lifetime (minutes)', F.range(1, MAX_UINT32), F.preset(60)),
            ]),
            elements('unsigned', 'Numbers', [F.number('value', 'Value', BOUNDS.uint32)]),
            elements(
                'destination',
                'Recipients',
                [
                    ...recipient,
                    ...Object.entries(TRANSITIONS).map(([key, label]) => F.tick(key, label, F.preset(true))),
                    F.code(
                        'validDays',
                        'Days',
                        F.preset('b1111111'),
                        'Seven digits after the b, Monday first: b1111100 is Monday to Friday.',
                    ),
                    F.timePattern('fromTime', 'From', F.preset('00:00:00.00')),
                    F.timePattern('toTime', 'To', F.preset('23:59:59.99')),
                ],
                { addBrindorRow: true },
            ),
            elements('calendarEntry', 'Calendar entries', B.CALENDAR_ENTRY_ITEM_FIELDS),
        ],
    ],
    OBJECT_PROPERTY_REFERENCE: ['Reference', 'The property that the object is to watch, log or control.', B.ReferenceFields()],
    HOST_N_PORT: [
        'Host and port',
        '',
        [
            F.choice(
                'hostKind',
                'Host',
                F.named({ none: 'None', ipAddress: 'IP address', name: 'Host name' }),
                F.preset('ipAddress'),
            ),
            F.code('ipAddress', 'IP address', F.example('e.g. 10.20.0.5'), F.when(F.is('hostKind', 'ipAddress'))),
            F.text('hostName', 'Host name', F.when(F.is('hostKind', 'name'))),
            F.number('port', 'UDP port', BOUNDS.uint16, F.preset(47808)),
        ],
    ],
    TIMER_STATE_CHANGE_VALUE: [
        'Value',
        'What the Timer writes at this transition.',
        [
            F.choice(
                'stateChangeKind',
                'Kind',
                F.named({ noValue: 'Nothing', dateTime: 'Date and time', primitive: 'Simple value' }),
                F.preset('primitive'),
            ),
            // A preset would change what the Timer writes, or when.
            ...B.ValueFields(null, F.is('stateChangeKind', 'primitive')),
            F.datePattern('date', 'Date', timerDateTime),
            F.timePattern('time', 'Time', timerDateTime),
        ],
    ],
});

/**
 * Applies only while recipients are the chosen kind, so rows left behind in that list can't block
 * another kind. OfFirstRow puts the row number in front, which is why the message begins in lower
 * case: if the second row is the first without a tick, it reads 'Row 2: tick at least one
 * transition' and so on. One ticked transition is enough.
 */
const checkTransitions = ({ elementShape, destinationElements }: Readonly<CommandForm>): string =>
    elementShape === 'destination'
        ? OfFirstRow(destinationElements, row =>
              Object.keys(TRANSITIONS).some(key => IsChecked(row[key]))
                  ? ''
                  : 'tick at least one transition, or the recipient is told nothing.',
          )
        : '';

/**
 * Gives advice on what is about to be added, as the page's sendWarning and not as its check.
 */
function warnOfAdded({ elementShape, destinationElements, calendarElements }: Readonly<CommandForm>): string {
    // A row from 22:00 to 06:00 is reported, because its end comes before its start within one
    // day. Only the first such row is named.
    if (elementShape === 'destination') return OfFirstRow(destinationElements, WarnOfTimes);
    // OfFirstRow passes the row alone, so WarnOfCalendarEntry takes its second argument from the
    // row's own kind and looks at date ranges only. Kinds of element other than these two give no
    // warning.
    return elementShape === 'calendarEntry' ? OfFirstRow(calendarElements, WarnOfCalendarEntry) : '';
}

/** One reference, sent as the whole property, would be all that stays of several. */
function checkHoldsOne({ objectType, propertyIdentifier, usePropertyArrayIndex }: Readonly<CommandForm>): string {
    // Form values may be texts, hence Number. If the object type or the property isn't in the
    // tables, record is undefined and both tests below let it pass: a proprietary property is not
    // held back merely because nothing is known of it.
    const record = objectProperties(Number(objectType))?.get(Number(propertyIdentifier));
    // Comes before the array test and ignores the index, as turning on an array element is no
    // remedy for a list.
    if (record?.IsList) return 'This property is a list: one reference would replace all that it holds.';
    // An array is fine once the index box is ticked, since then one element is written and the
    // rest stays. Without it the reference would go out as the whole array.
    return record?.IsArray && !IsChecked(usePropertyArrayIndex)
        ? 'This property is an array: one reference would replace all that it holds. Turn on "One array element" and enter its index.'
        : '';
}

/**
 * Feeds both the warning and the destructive mark of the reference page, so the two can't
 * disagree.
 */
const clearsLog = (form: Readonly<CommandForm>) => IsValueIn(form.objectType, B.TREND_LOG_OBJECT_TYPES);
const ofProperty = [SHARED.OBJECT_IDENTIFIER, SHARED.PROPERTY_REFERENCE];
/**
 * Common to adding and removing. Both send through the same adapter, but the check suits only
 * adding, so the remove page sets it back to null.
 */
const listPage: More = { payloadAdapter: 'listElement', crossFieldCheck: checkTransitions };
/**
 * Turns a date or time field into plain text, as a * in place of a part has to be typed. The as
 * const keeps 'text' and the pattern as literal types, which a field override needs in place of a
 * general string.
 */
const asText = (pattern: 'date' | 'time', placeholder: string) =>
    ({ inputType: 'text', pattern, mono: true, placeholder, helpText: 'A * in place of a part means any.' }) as const;

/**
 * Removing an element drops the transition check because the entry must match the device's in
 * every part, even one that has no transition ticked. The reference page sets no target, since
 * several object types hold such a property, and leans on checkHoldsOne instead. On the Timer page
 * the array index becomes the list of transitions; its values 1 to 7 are used as the index
 * directly. Its index settings come after the spread overrides, so that they win over any for the
 * same fields.
 */
export const pages = Category(COMMAND_CATEGORIES.PROPERTY, [
    confirmed(
        ['SendReadProperty', 'Read Property', 'ReadProperty, ReadPropertyMultiple'],
        'Reads one or more properties of a device.',
        [],
        {
            customPageComponent: 'ReadPropertyMulti',
            reply: 'The values',
        },
    ),
    confirmed(
        ['SendWriteProperty', 'Write Property', 'WriteProperty, WritePropertyMultiple'],
        'Writes one or more properties of a device, or releases a priority.',
        [],
        {
            customPageComponent: 'WritePropertyMulti',
        },
    ),
    confirmed(
        ['SendReadRange', 'Read Range', 'ReadRange'],
        "Reads part of a long list, such as a Trend Log's records.",
        [
            ...ofProperty,
            SHARED.ARRAY_INDEX,
            sections.READ_RANGE,
            sections.READ_RANGE_POSITION,
            sections.READ_RANGE_SEQUENCE,
            sections.READ_RANGE_TIME,
        ],
        { ...target(20, 131), payloadAdapter: 'readRange', reply: 'The records' },
    ),
    confirmed(
        ['SendAddListElement', 'Add List Element', 'AddListElement'],
        'Adds to a list, such as the recipients of alarms, and leaves the rest of it alone.',
        [...ofProperty, sections.LIST_ELEMENTS],
        { ...listPage, sendWarning: warnOfAdded },
    ),
    confirmed(
        ['SendRemoveListElement', 'Remove List Element', 'RemoveListElement'],
        "Takes elements out of a list. Each must match the device's in every part.",
        [...ofProperty, sections.LIST_ELEMENTS],
        {
            ...listPage,
            crossFieldCheck: null,
            isDestructive: true,
        },
    ),
    constructedWrite(
        ['SendWriteDateTimeValue', 'Write Date and Time', 'dateTime'],
        'Writes a property that holds a date with a time.',
        SHARED.DATE_TIME,
        {
            ...target(44, PROPERTY.PRESENT_VALUE),
            fieldOverrides: {
                ...B.Hidden('useSystemTime', 'hundredths'),
                date: asText('date', 'YYYY-MM-DD'),
                time: asText('time', 'HH:MM:SS'),
            },
        },
    ),
    constructedWrite(
        ['SendWriteObjectPropertyReference', 'Write Object Property Reference', 'deviceObjectPropertyReference'],
        'Points a Trend Log, Event Enrollment, Loop or the like at another property.',
        sections.OBJECT_PROPERTY_REFERENCE,
        {
            fieldOverrides: B.NO_PRIORITY,
            crossFieldCheck: checkHoldsOne,
            // Worked out from the form each time, so the warning follows the chosen object type;
            // for types that aren't trend logs the text is empty.
            sendWarning: form => (clearsLog(form) ? 'Changing what a Trend Log records clears the records it holds.' : ''),
            isDestructive: clearsLog,
        },
    ),
    constructedWrite(
        ['SendWriteHostNPort', 'Write Host and Port', 'hostNPort'],
        'Writes an address with a port, such as the BBMD that a Network Port registers with.',
        sections.HOST_N_PORT,
        {
            ...target(56, 418),
            fieldOverrides: B.NO_INDEX_OR_PRIORITY,
        },
    ),
    constructedWrite(
        ['SendWriteTimerStateChangeValue', 'Write Timer State Change Value', 'timerStateChangeValue'],
        'Sets the value that a Timer writes when it starts, stops or runs out.',
        sections.TIMER_STATE_CHANGE_VALUE,
        {
            ...target(31, 396),
            fieldOverrides: {
                ...B.LockedWriteTarget('Timer', 'State_Change_Values'),
                ...B.NO_PRIORITY,
                usePropertyArrayIndex: { defaultValue: true, readOnlyReason: 'This page writes one transition at a time.' },
                propertyArrayIndex: {
                    label: 'Transition',
                    inputType: 'select',
                    options: TIMER_TRANSITION_OPTIONS,
                    min: 1,
                    max: 7,
                    helpText: '',
                },
            },
        },
    ),
]);
