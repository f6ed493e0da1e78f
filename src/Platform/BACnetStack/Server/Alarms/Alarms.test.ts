/*
 * Drives the alarm and event reporting of a simulated BACnet device through its hosted functions
 * and checks what goes out as text. A new Site with its values, its services and one Notification
 * Class is set up before each test. A test then writes a value into the site's table, announces it
 * with UpdateValue and lets seconds of the site's time pass. The text that comes back is compared
 * whole or cut down to its state transitions. The enrollment algorithms run from a table of steps,
 * while intrinsic reporting, acknowledgments, recipients and life safety objects have tests of
 * their own.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { boolean, enumerated } from '../../Codec/Primitives';
import { encode } from '../../Codec/Type';
import { confirmedServices } from '../../Messages/Services';
import { objectPropertyReference } from '../../Types/Common';
import { frameWith } from '../../testing/Frames';
import { judge } from '../../testing/Judge';
import type { HostedFunctions } from '../index';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const PRESENT_VALUE = 85;
const RELIABILITY = 103;
/** Octets in front of an unconfirmed request's parameters. */
const HEADERS = 8;
const STATUS_FLAGS = 111;
const CLASS = 5;
/**
 * The Event Enrollment object that the algorithm cases configure and the fault tests read. Its
 * type and instance are also taken apart below for the calls that need them as separate arguments.
 */
const enrollment = { type: 9, instance: 3 };
/**
 * Spread into AddRecipientToNotificationClass as the days, the start time and the end time. The
 * seven bits are the weekdays, and the times run from 0:00:00.00 to 23:59:59.99.
 */
const always = [0b1111111, 0, 0, 0, 0, 23, 59, 59, 99] as const;
/**
 * A recipient named by address: the first pair, which could name a device by its instance, is
 * switched off. The last two of the six address octets are the port, 186 × 256 + 192 = 47808, and
 * the 6 is the address length.
 */
const thePeer = [false, 0, true, 0, Buffer.from([192, 0, 2, 2, 186, 192]), 6] as const;
const everyTransition = [true, true, true] as const;
/** Notification class, alarm, detecting. */
const common = [CLASS, 0, true, ...everyTransition] as const;
/** 5 s, and 2 s back to normal. */
const delays = [5, true, 2] as const;

let site: Site;
/**
 * Replaced before each test, so helpers must look it up when they run and not keep a function from
 * it.
 */
let functions: HostedFunctions;
// States, delays and pending notifications outlive a single call, so each test gets a new site.
// The table gives the starting values, and steps further down count from them: the analog input
// and the setpoint both start at 20.
beforeEach(() => {
    site = new Site({
        '0,1': { [PRESENT_VALUE]: 20, [RELIABILITY]: 0, [STATUS_FLAGS]: '0000' },
        '2,1': { [PRESENT_VALUE]: 20 },
        '3,1': { [PRESENT_VALUE]: 0 },
        '13,1': { [PRESENT_VALUE]: 1 },
        '39,1': { [PRESENT_VALUE]: '0000' },
        '48,1': { [PRESENT_VALUE]: 50 },
    });
    ({ functions } = site);
    for (const service of [0, 2, 3, 4, 8, 9, 15, 16, 26, 35, 37, 39]) functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
    // Three priorities and three flags for required acknowledgment, in the order to-offnormal,
    // to-fault, to-normal. An alarm therefore has priority 10 and leaves b011 until it is
    // acknowledged, while a return to normal leaves nothing open.
    functions.AddNotificationClassObject(DEVICE_INSTANCE, CLASS, 10, 20, 30, true, true, false);
    // The 7 is the process identifier that the enrollment filters look for later. The false after
    // it asks for unconfirmed notifications, which is why HEADERS fits what this recipient gets.
    functions.AddRecipientToNotificationClass(DEVICE_INSTANCE, CLASS, ...always, 7, false, ...everyTransition, ...thePeer);
});

/** What is notified within the seconds after a change. */
function change(type: number, value: unknown, seconds: number, property = PRESENT_VALUE): string {
    // The table has to hold the new value first: UpdateValue only names the property that changed
    // and carries no value.
    site.table.table[`${type},1`]![property] = value;
    functions.UpdateValue(DEVICE_INSTANCE, type, 1, property);
    // Several messages come joined by " then ", and silence is an empty string.
    return site.after(seconds);
}

/**
 * Shortens each event notification to "from > to {values}". The values have nested braces, so the
 * lookahead ties their end to the next " then" or to the end of the text. Messages without a
 * FromState, such as a Who-Is or an acknowledgment notification, drop out.
 */
const transitions = (text: string) =>
    [...text.matchAll(/FromState:(\w+),ToState:(\w+),EventValues:(\{.*?\})\}(?= then|$)/g)].map(
        ([, from, to, values]) => `${from} > ${to} ${values}`,
    );

interface Case {
    /**
     * A function and not a finished result, because the table of cases is made before beforeEach
     * has assigned the hosted functions. Each boolean in the result is the success of one
     * configuration call.
     */
    build: () => boolean[];
    /** Object type, its next value, the seconds that pass, and the transitions that are told meanwhile. */
    property?: number;
    /**
     * The steps of a case build on one another: state, running delay and last reported value carry
     * over from one to the next. A step without a fourth element demands silence.
     */
    steps: [type: number, value: unknown, seconds: number, told?: string][];
}

const { type, instance } = enrollment;
/**
 * Creates the enrollment with an event type but without the algorithm's parameters, so a case that
 * uses it goes on to set these on the enrollment object itself. The watched object has instance 1.
 */
const enroll = (eventType: number, watched: number, property = PRESENT_VALUE) =>
    functions.AddEventEnrollmentObject(DEVICE_INSTANCE, instance, eventType, watched, 1, property, ...common);

const cases: Record<string, Case> = {
    OUT_OF_RANGE: {
        // Limits 10 and 30, deadband 1, 5 s to an alarm and 2 s back. 30 is still within the
        // limit; 31 for 4 s is too short, and 2 s more at 32 complete the delay. 29 isn't below 30
        // - 1, so the alarm stands until 28 has lasted 2 s. The dip to 9 for 4 s is forgotten when
        // 20 comes, so the next 9 needs its full 5 s.
        build: () => [
            functions.AddEventEnrollmentObjectWithOutOfRangeAlgorithm(
                ...([DEVICE_INSTANCE, instance, 0, 1, PRESENT_VALUE, ...common, 10, 30, 1, true, true, ...delays] as const),
            ),
        ],
        steps: [
            [0, 30, 9],
            [0, 31, 4],
            // The delay runs on while the value only moves.
            [0, 32, 2, 'normal > highLimit {OutOfRange:{ExceedingValue:32.0,StatusFlags:b0000,Deadband:1.0,ExceededLimit:30.0}}'],
            [0, 29, 9],
            [0, 28, 1],
            [0, 28, 2, 'highLimit > normal {OutOfRange:{ExceedingValue:28.0,StatusFlags:b0000,Deadband:1.0,ExceededLimit:30.0}}'],
            [0, 9, 4],
            [0, 20, 9],
            [0, 9, 6, 'normal > lowLimit {OutOfRange:{ExceedingValue:9.0,StatusFlags:b0000,Deadband:1.0,ExceededLimit:10.0}}'],
        ],
    },
    UNSIGNED_RANGE: {
        // The intrinsic setter is given the enrollment's own type and instance. There is no
        // deadband here: 61 exceeds the limit of 60, and 60 itself already counts as back.
        build: () => [
            enroll(11, 48),
            functions.SetIntrinsicUnsignedRangeAlgorithm(DEVICE_INSTANCE, type, instance, 10, 60, 0, true, true, ...delays, true),
        ],
        steps: [
            [48, 61, 6, 'normal > highLimit {UnsignedRange:{ExceedingValue:61,StatusFlags:b0000,ExceededLimit:60}}'],
            [48, 60, 3, 'highLimit > normal {UnsignedRange:{ExceedingValue:60,StatusFlags:b0000,ExceededLimit:60}}'],
        ],
    },
    FLOATING_LIMIT: {
        // The limits are setpoint - 2 and setpoint + 4, with a deadband of 0.5. At setpoint 20 the
        // value 24 lies just on the limit; at 19 the limit is 23 and 24 exceeds it. Setpoint 20.5
        // needs a value below 24.5 - 0.5 = 24, which 24 isn't; 20.75 needs one below 24.25. The
        // low limit is then 18.75, and 18 falls under it.
        build: () => [
            enroll(4, 0),
            functions.SetEventEnrollmentAlgorithmPropertyReference(DEVICE_INSTANCE, instance, 2, 1, PRESENT_VALUE),
            functions.SetIntrinsicFloatingLimitAlgorithm(
                ...([DEVICE_INSTANCE, type, instance, 0, 2, 4, 0.5, true, true, ...delays, true] as const),
            ),
        ],
        steps: [
            [0, 24, 9],
            // The setpoint moves away from the value.
            [
                2,
                19,
                6,
                'normal > highLimit {FloatingLimit:{ReferenceValue:24.0,StatusFlags:b0000,SetpointValue:19.0,ErrorLimit:4.0}}',
            ],
            [2, 20.5, 3],
            [
                2,
                20.75,
                3,
                'highLimit > normal {FloatingLimit:{ReferenceValue:24.0,StatusFlags:b0000,SetpointValue:20.75,ErrorLimit:4.0}}',
            ],
            [
                0,
                18,
                6,
                'normal > lowLimit {FloatingLimit:{ReferenceValue:18.0,StatusFlags:b0000,SetpointValue:20.75,ErrorLimit:2.0}}',
            ],
        ],
    },
    CHANGE_OF_STATE: {
        // The true after the common arguments is the alarm value, which the enrollment compares as
        // 1. Active has to last 5 s and inactive 2 s before it is told.
        build: () => [
            functions.AddEventEnrollmentObjectWithChangeOfStateAlgorithm(
                ...([DEVICE_INSTANCE, instance, 3, 1, PRESENT_VALUE, ...common, true, ...delays] as const),
            ),
        ],
        steps: [
            [3, 1, 6, 'normal > offnormal {ChangeOfState:{NewState:{BinaryPV:active},StatusFlags:b0000}}'],
            [3, 0, 3, 'offnormal > normal {ChangeOfState:{NewState:{BinaryPV:inactive},StatusFlags:b0000}}'],
        ],
    },
    'CHANGE_OF_VALUE by an increment': {
        // Distance counts from the last value that was told, not from the previous one. 20.05 is
        // only half an increment from 20, 20.1 is a full one; 20.15 is again too near to 20.1, and
        // 20 is a full increment below it. The state stays normal throughout.
        build: () => [
            enroll(2, 0),
            functions.SetIntrinsicChangeOfValueAlgorithm(DEVICE_INSTANCE, type, instance, 0.1, 0, false, 0, true),
        ],
        steps: [
            [0, 20.05, 1],
            [0, 20.1, 1, 'normal > normal {ChangeOfValue:{NewValue:{ChangedValue:20.1},StatusFlags:b0000}}'],
            [0, 20.15, 1],
            [0, 20, 1, 'normal > normal {ChangeOfValue:{NewValue:{ChangedValue:20.0},StatusFlags:b0000}}'],
        ],
    },
    'CHANGE_OF_VALUE by a bitmask': {
        // The mask watches the second bit alone. Going from 0000 to 1000 changes an unwatched bit
        // and is silent; 1100 changes the watched one and is told with the full bit string.
        build: () => [
            functions.AddEventEnrollmentObjectWithChangeOfValueAlgorithm(
                ...([DEVICE_INSTANCE, instance, 39, 1, PRESENT_VALUE, ...common, [false, true], 0, false, 0] as const),
            ),
        ],
        steps: [
            [39, '1000', 1],
            [39, '1100', 1, 'normal > normal {ChangeOfValue:{NewValue:{ChangedBits:b1100},StatusFlags:b0000}}'],
        ],
    },
    CHANGE_OF_STATUS_FLAGS: {
        property: STATUS_FLAGS,
        // The mask selects the two middle flags. 0100 waits for the 5 s delay, 0110 changes the
        // selected set and comes within a second, and 1110 only adds an unselected flag. 1000 has
        // no selected flag left, so it counts as normal after 2 s although a flag is still set.
        build: () => [
            enroll(18, 3, STATUS_FLAGS),
            functions.SetIntrinsicChangeOfStatusFlagsAlgorithm(DEVICE_INSTANCE, type, instance, 0b0110, ...delays, true),
        ],
        steps: [
            [
                3,
                '0100',
                6,
                'normal > offnormal {ChangeOfStatusFlags:{PresentValue:{Enumerated:Unknown Enumeration Value (0)},ReferencedFlags:b0100}}',
            ],
            // Another set of flags is told at once.
            [
                3,
                '0110',
                1,
                'offnormal > offnormal {ChangeOfStatusFlags:{PresentValue:{Enumerated:Unknown Enumeration Value (0)},ReferencedFlags:b0110}}',
            ],
            [3, '1110', 1],
            [
                3,
                '1000',
                3,
                'offnormal > normal {ChangeOfStatusFlags:{PresentValue:{Enumerated:Unknown Enumeration Value (0)},ReferencedFlags:b1000}}',
            ],
        ],
    },
};

describe('an Event Enrollment', () => {
    it.each(Object.entries(cases))('%s', (_name, { build, steps, property }) => {
        // A refused configuration call would otherwise show only as a puzzling silence in the
        // steps.
        expect(build()).not.toContain(false);
        // Gives the enrollment a first look at the starting value before anything moves, and shows
        // that setting it up isn't an event.
        expect(site.after(1)).toBe('');
        // Rebuilds each step from its input and from what was really told. A missing, surplus or
        // wrong transition changes the row, so the comparison with the table shows at which step
        // it happened.
        const told = steps.map(([watched, value, seconds]) => [
            ...[watched, value, seconds],
            ...transitions(change(watched, value, seconds, property)),
        ]);
        expect(told).toEqual(steps);
        expect(judge(site.answers).flat()).toEqual([]);
    });
});

const input = { type: 0, instance: 1 };
/**
 * Gives the answer as text, errors included, so callers match on a value or on an error name
 * alike.
 */
const read = (objectIdentifier: typeof input, propertyIdentifier: number) =>
    site.ask('readProperty', { objectIdentifier, propertyIdentifier });
const eventLog = { type: 25, instance: 1 };
/** Intrinsic reporting of the input between 10 and 30. */
const report = (notifyType = 0) =>
    functions.SetAlarmsAndEventsForObjectEnabled(DEVICE_INSTANCE, 0, 1, CLASS, notifyType, ...everyTransition, true, true) &&
    functions.SetIntrinsicOutOfRangeAlgorithm(DEVICE_INSTANCE, 0, 1, 10, 30, 1, true, true, 0, false, 0, true);

it('an Event Enrollment is in fault while what it watches is gone', () => {
    expect(cases.OUT_OF_RANGE!.build()).toEqual([true]);
    expect(transitions(change(0, 40, 6))).toHaveLength(1);
    // The high limit alarm stands at this point. The fault must replace it within a second,
    // although the enrollment has a time delay of 5 s.
    functions.RemoveObject(DEVICE_INSTANCE, 0, 1);
    expect(transitions(site.after(1))).toEqual([expect.stringMatching(/^highLimit > fault .*Reliability:configurationError/)]);
    expect(read(enrollment, RELIABILITY)).toMatch('configurationError');
    // The table still holds 40 for the object, so its return brings the old excess back with it.
    functions.AddObject(DEVICE_INSTANCE, 0, 1);
    // The enrollment goes through normal first. The high limit is told only after the 5 s delay
    // has run anew, hence the separate wait of 6 s.
    expect(transitions(site.after(1))).toEqual([expect.stringMatching(/^fault > normal/)]);
    expect(transitions(site.after(6))).toEqual([expect.stringMatching(/^normal > highLimit/)]);
    expect(judge(site.answers).flat()).toEqual([]);
});

it('an Event Enrollment is in fault while what it watches is', () => {
    expect(cases.OUT_OF_RANGE!.build()).toEqual([true]);
    // The input's own Reliability becomes 7, which reads as unreliableOther. The enrollment
    // reports monitoredObjectFault as its own reliability and passes the input's along among the
    // property values.
    const [told] = transitions(change(0, 7, 1, RELIABILITY));
    expect(told).toMatch(/^normal > fault {ChangeOfReliability:{Reliability:monitoredObjectFault,StatusFlags:b1100/);
    expect(told).toMatch('PropertyIdentifier:reliability,Value:{Reliability:unreliableOther}');
    expect(read(enrollment, RELIABILITY)).toMatch('monitoredObjectFault');
    expect(transitions(change(0, 0, 1, RELIABILITY))).toEqual([expect.stringMatching(/^fault > normal/)]);
    expect(judge(site.answers).flat()).toEqual([]);
});

describe('intrinsic reporting', () => {
    it('shows in the object, the summaries and the notifications alike, and nowhere once it is off', () => {
        // The object's properties as they stand before reporting is on. The end of the test
        // compares with this text to show that reporting leaves no property behind.
        const listed = read(input, 371);
        functions.AddEventLogObject(DEVICE_INSTANCE, 1, 10);
        // Has to come before the alarm, since the test expects the alarm's record at position 2 of
        // this log.
        site.ask('writeProperty', { objectIdentifier: eventLog, propertyIdentifier: 133, propertyValue: encode(boolean, true) });
        expect(report()).toBe(true);
        expect(transitions(change(0, 40, 1))).toEqual([
            'normal > highLimit {OutOfRange:{ExceedingValue:40.0,StatusFlags:b1000,Deadband:1.0,ExceededLimit:30.0}}',
        ]);
        // Cut off after the headers, these are the bare parameters of the notification, which the
        // log must give back octet for octet.
        const notification = site.device.sent[0]!.octets.subarray(HEADERS);
        expect(read(input, STATUS_FLAGS)).toMatch('b1000');
        site.ask('readRange', {
            ...{ objectIdentifier: eventLog, propertyIdentifier: 131 },
            range: { byPosition: { referenceIndex: 2, count: 1 } },
        });
        expect(site.device.sent[0]!.octets.includes(notification)).toBe(true);
        // The tree leaves the records of a log to those who ask for them.
        site.answers.pop();
        expect(read(input, 36)).toMatch('EventState:highLimit');
        expect(site.ask('getAlarmSummary', {})).toMatch(/analogInput, 1,AlarmState:highLimit,AcknowledgedTransitions:b011/);
        // The caller's filter is spread last, so it can replace the acknowledgment filter of 0,
        // which lets every enrollment through.
        const summary = (filter: object) => site.ask('getEnrollmentSummary', { acknowledgementFilter: 0, ...filter });
        const inSummary = /analogInput, 1,EventType:outOfRange,EventState:highLimit,Priority:10,NotificationClass:5/;
        const recipient = { address: { networkNumber: 0, macAddress: site.peer.address } };
        // Each of these filters fits the standing alarm: none at all, not yet acknowledged and
        // active with its type and class, or its exact priority and its recipient with process 7.
        for (const filter of [
            {},
            { acknowledgementFilter: 2, eventStateFilter: 4, eventTypeFilter: 5, notificationClassFilter: CLASS },
            { priorityFilter: { minPriority: 10, maxPriority: 10 }, enrollmentFilter: { recipient, processIdentifier: 7 } },
        ]) {
            expect(summary(filter)).toMatch(inSummary);
        }
        // Each of these misses in one point only: acknowledged, state normal, a priority range
        // that starts just above 10, or process 8 instead of 7. No match gives an empty list and
        // not an error.
        for (const filter of [
            { acknowledgementFilter: 1 },
            { eventStateFilter: 2 },
            { priorityFilter: { minPriority: 11, maxPriority: 255 } },
            { enrollmentFilter: { recipient, processIdentifier: 8 } },
        ]) {
            expect(summary(filter)).toBe('ComplexAck GetEnrollmentSummaryAck:{}');
        }
        // State filter 4 was accepted above. 5 lies outside the enumeration and is refused, where
        // a filter that merely finds nothing gets an empty answer.
        expect(summary({ eventStateFilter: 5 })).toMatch('parameterOutOfRange');

        expect(functions.SetAlarmsAndEventsForObjectEnabled(DEVICE_INSTANCE, 0, 1, 0, 0, false, false, false, false, false)).toBe(
            true,
        );
        // Turning reporting off must take back the added properties, the in-alarm flag and the
        // entry in the event information, although the value of 40 is still beyond the limit.
        expect(read(input, 371)).toBe(listed);
        expect(read(input, STATUS_FLAGS)).toMatch('b0000');
        expect(site.ask('getEventInformation', {})).toMatch('{MoreEvents:false}');
        expect(judge(site.answers).flat()).toEqual([]);
    });

    it('leaves the limits that the system lists meanwhile, and keeps those that it takes out', () => {
        const [HIGH_LIMIT, LOW_LIMIT, TIME_DELAY_NORMAL] = [45, 59, 356];
        // The system's own high limit of 35 differs from the algorithm's 30, so an answer shows
        // whose value it is.
        site.table.table['0,1']![HIGH_LIMIT] = 35;
        for (const property of [LOW_LIMIT, TIME_DELAY_NORMAL])
            functions.SetPropertyEnabled(DEVICE_INSTANCE, 0, 1, property, true);
        report();
        // The system listed this property but has no value for it in the table; the 0 comes from
        // the algorithm's parameters.
        expect(read(input, TIME_DELAY_NORMAL)).toMatch('UnsignedInteger:0');
        // While reporting is on, the two lists change in opposite ways: the high limit becomes the
        // system's as well and the low limit stops being so. Both must go on answering with the
        // algorithm's 30 and 10.
        functions.SetPropertyEnabled(DEVICE_INSTANCE, 0, 1, HIGH_LIMIT, true);
        functions.SetPropertyEnabled(DEVICE_INSTANCE, 0, 1, LOW_LIMIT, false);
        expect([read(input, HIGH_LIMIT), read(input, LOW_LIMIT)].join()).toMatch(/Real:30.0.*Real:10.0/);
        functions.SetAlarmsAndEventsForObjectEnabled(DEVICE_INSTANCE, 0, 1, 0, 0, false, false, false, false, false);
        // Once reporting is off, the system's choices made in the meantime count: the high limit
        // stays with the table's 35, and the low limit is gone.
        expect(read(input, HIGH_LIMIT)).toMatch('Real:35.0');
        expect(read(input, LOW_LIMIT)).toMatch('unknownProperty');
    });

    it('tells a fault at once, and takes the value up again when it is over', () => {
        // The 1 makes these notifications events instead of alarms, which the empty alarm summary
        // at the end relies on.
        report(1);
        // The three changes run in order on one state. During the fault the rise to 40 is silent;
        // when the fault ends, the object first returns to normal and then reports 40 at once,
        // since its delay is 0.
        const told = [change(0, 7, 1, RELIABILITY), change(0, 40, 1), change(0, 0, 1, RELIABILITY)].map(transitions);
        const fault = (reliability: string, flags: string, value: string) =>
            `{ChangeOfReliability:{Reliability:${reliability},StatusFlags:${flags},PropertyValues:{_count:1,PropertyValue:{PropertyIdentifier:presentValue,Value:{Real:${value}}}}}}`;
        expect(told).toEqual([
            [`normal > fault ${fault('unreliableOther', 'b1000', '20.0')}`],
            [],
            [
                `fault > normal ${fault('noFaultDetected', 'b0000', '40.0')}`,
                'normal > highLimit {OutOfRange:{ExceedingValue:40.0,StatusFlags:b1000,Deadband:1.0,ExceededLimit:30.0}}',
            ],
        ]);
        // Events are no alarms.
        expect(site.ask('getAlarmSummary', {})).toBe('ComplexAck GetAlarmSummaryAck:{}');
        expect(judge(site.answers).flat()).toEqual([]);
    });

    it('tells subscribers of the in-alarm flag when the delay has passed', () => {
        report();
        // Replaces the delay of 0 that report() has just set with 5 s, so that the value and the
        // flag change at different moments.
        functions.SetIntrinsicOutOfRangeAlgorithm(DEVICE_INSTANCE, 0, 1, 10, 30, 1, true, true, 5, false, 0, true);
        functions.SetPropertySubscribable(DEVICE_INSTANCE, 0, 1, PRESENT_VALUE, true);
        // Picks the flags from the property values of a COV notification, where they follow
        // "BitString:". The StatusFlags of event notifications have no such prefix and are left
        // out.
        const flags = (text: string) => text.match(/(?<=BitString:)b\d+/g);
        const subscription = {
            subscriberProcessIdentifier: 1,
            monitoredObjectIdentifier: input,
            issueConfirmedNotifications: false,
        };
        expect(flags(site.ask('subscribeCov', subscription))).toEqual(['b0000']);
        // The new value is told straight away with the flag still clear. The flag follows between
        // 4 s and 6 s, when the delay of 5 s ends, in a notification of its own.
        expect(flags(change(0, 40, 4))).toEqual(['b0000']);
        expect(flags(site.after(2))).toEqual(['b1000']);
    });

    it('rests while it is inhibited, by the object itself or by the one that it refers to', () => {
        const [INHIBIT, INHIBIT_REF] = [354, 355];
        site.table.table['0,1']![INHIBIT] = false;
        for (const property of [INHIBIT, INHIBIT_REF]) functions.SetPropertyEnabled(DEVICE_INSTANCE, 0, 1, property, true);
        // Only the reference is made writable, as it is set over the network further down; the
        // inhibit flag itself is changed through the table.
        functions.SetPropertyWritable(DEVICE_INSTANCE, 0, 1, INHIBIT_REF, true);
        report();
        const states = (text: string) => transitions(text).map(each => each.split(' {')[0]);
        expect(states(change(0, 40, 1))).toEqual(['normal > highLimit']);
        // Inhibiting doesn't merely hold back new events: the standing alarm goes back to normal,
        // although 40 is still too high.
        expect(states(change(0, true, 1, INHIBIT))).toEqual(['highLimit > normal']);
        expect(states(change(0, 41, 1))).toEqual([]);
        const door = { objectIdentifier: { type: 3, instance: 1 }, propertyIdentifier: PRESENT_VALUE };
        const write = {
            objectIdentifier: input,
            propertyIdentifier: INHIBIT_REF,
            propertyValue: encode(objectPropertyReference, door),
        };
        expect(site.ask('writeProperty', write)).toBe('SimpleAck');
        expect(read(input, INHIBIT_REF)).toMatch('binaryInput, 1');
        // The object's own flag is still true in the table. The alarm comes back because the
        // reference now decides, and binary input 1 is 0.
        expect(states(change(0, 42, 1))).toEqual(['normal > highLimit']);
        // The text of both changes is joined: the input turning to 1 ends the alarm, and the
        // further rise to 43 adds nothing.
        expect(states(change(3, 1, 1) + change(0, 43, 1))).toEqual(['highLimit > normal']);
    });
});

describe('an acknowledgment', () => {
    // Takes a time stamp out of a notification's text to send it back in an acknowledgment. Only
    // the time is read; the date is fixed to the site's day, Sunday 15 June with the year counted
    // from 1900, and has to agree with the site's clock.
    const time = (text: string, index = 0) => {
        const [, hour, minute, second, hundredths] = [...text.matchAll(/Time:(\d+):(\d+):(\d+)\.(\d+)/g)][index]!.map(Number);
        return {
            date: { year: 125, month: 6, day: 15, weekday: 7 },
            time: { hour: hour!, minute: minute!, second: second!, hundredths: hundredths! },
        };
    };
    const acknowledge = (eventStateAcknowledged: number, dateTime: ReturnType<typeof time>, objectIdentifier = input) =>
        site.ask('acknowledgeAlarm', {
            acknowledgeProcessIdentifier: 1,
            eventObjectIdentifier: objectIdentifier,
            eventStateAcknowledged,
            timestamp: { dateTime },
            acknowledgmentSource: { characterSet: 0, octets: Buffer.from('Operator') },
            timeOfAcknowledgment: { dateTime },
        });

    it('is taken for the last transition of its kind alone, and told to the recipients', () => {
        report();
        const high = time(change(0, 40, 5));
        // The same stamp with another second; the remainder keeps 59 + 1 from becoming an invalid
        // 60.
        const later = { ...high, time: { ...high.time, second: (high.time.second + 1) % 60 } };
        expect(acknowledge(3, later)).toMatch('invalidTimeStamp');
        // The time is right, but the transition went to the high limit (3) and not to the low one
        // (4).
        expect(acknowledge(4, high)).toMatch('invalidEventState');
        expect(acknowledge(3, high, { type: 2, instance: 1 })).toMatch('noAlarmConfigured');
        expect(acknowledge(3, high, { type: 2, instance: 2 })).toMatch('unknownObject');
        // None of the four refusals may count as an acknowledgment: the to-offnormal bit is still
        // open.
        expect(read(input, 0)).toMatch('b011');

        change(0, 20, 1);
        // A normal object stays in the event information as long as one of its transitions waits
        // for an acknowledgment.
        expect(site.ask('getEventInformation', {})).toMatch('EventState:normal,AcknowledgedTransitions:b011');
        // The general offnormal (2) is accepted for a transition that went to highLimit, and the
        // recipients are told offnormal too. The stamp is that of the alarm, not that of the later
        // return to normal.
        const told = acknowledge(2, high);
        expect(told).toMatch('SimpleAck');
        expect(told).toMatch(/Priority:10,EventType:outOfRange,NotifyType:ackNotification,ToState:offnormal}$/);
        expect(site.ask('getEventInformation', {})).toMatch('{MoreEvents:false}');

        // A fault is an event of another type than those of the algorithm.
        const fault = time(change(0, 7, 1, RELIABILITY));
        expect(acknowledge(1, fault)).toMatch(/EventType:changeOfReliability,NotifyType:ackNotification,ToState:fault}$/);
        expect(judge(site.answers).flat()).toEqual([]);
    });
});

it('GetEventInformation goes on after the last object, in answers of any length', () => {
    for (let instance = 10; instance < 20; instance++) {
        functions.AddObject(DEVICE_INSTANCE, 0, instance);
        // The value of 50 is beyond the limit of 30 before reporting starts, so each of the ten
        // objects goes into alarm without an UpdateValue.
        site.table.table[`0,${instance}`] = { [PRESENT_VALUE]: 50 };
        functions.SetAlarmsAndEventsForObjectEnabled(DEVICE_INSTANCE, 0, instance, CLASS, 0, ...everyTransition, true, true);
        functions.SetIntrinsicOutOfRangeAlgorithm(DEVICE_INSTANCE, 0, instance, 10, 30, 1, true, true, 0, false, 0, true);
    }
    site.after(5);
    const seen: number[] = [];
    // Asks page by page, each time naming the last object seen, until an answer says that there
    // are no more events.
    for (let isLast = false; !isLast;) {
        const last = seen.length > 0 ? { type: 0, instance: seen.at(-1)! } : undefined;
        // Segmentation is refused and size code 2 stands for at most 206 octets, so an answer has
        // to fit into one small message. The number of objects seen serves as invoke ID, which
        // differs from request to request because each page adds some.
        const header = { service: 29, invokeId: seen.length, segmentedResponseAccepted: false, maxSegments: 0, maxApdu: 2 };
        const body = encode(confirmedServices.getEventInformation.request, { lastReceivedObjectIdentifier: last });
        site.wire.inject(site.device, frameWith({ kind: 'confirmedRequest', ...header }, body).octets, site.peer.address);
        const answer = site.after(0.1);
        const instances = [...answer.matchAll(/analogInput, (\d+)/g)].map(([, instance]) => Number(instance));
        // An empty page with more events announced would repeat the same request forever, so the
        // loop insists on progress.
        expect(instances.length).toBeGreaterThan(0);
        seen.push(...instances);
        isLast = answer.includes('MoreEvents:false');
    }
    // Neither a gap nor a repetition at the page borders, and the order of the instances is kept.
    expect(seen).toEqual([10, 11, 12, 13, 14, 15, 16, 17, 18, 19]);
});

describe('a Notification Class', () => {
    // Bit 6 of the mask is Sunday, the day on which the site's alarm falls.
    const DAYS_BUT_SUNDAY = 0b0111111;
    const [everyDay, ...allDay] = always;
    type Hours = [...from: Time, ...to: Time];
    type Time = [number, number, number, number];
    const [NOT_TO_OFFNORMAL, ALL] = [[false, true, true] as const, everyTransition];
    // The first alarm comes on a Sunday, shortly after 15:06.
    it.each<[string, number, Readonly<Hours>, readonly [boolean, boolean, boolean], number]>([
        ['whoever wants all', everyDay, allDay, ALL, 1],
        ['nobody on other days', DAYS_BUT_SUNDAY, allDay, ALL, 0],
        ['nobody before his time', everyDay, [15, 8, 0, 0, 23, 59, 59, 99], ALL, 0],
        ['nobody after his time', everyDay, [0, 0, 0, 0, 15, 6, 0, 0], ALL, 0],
        ['nobody of another transition', everyDay, allDay, NOT_TO_OFFNORMAL, 0],
    ])('tells %s', (_who, days, hours, wanted, count) => {
        // The class from beforeEach already has a recipient for all times, which would be told in
        // each of these cases.
        functions.RemoveObject(DEVICE_INSTANCE, 15, CLASS);
        report();
        // A class that comes later serves as well.
        functions.AddNotificationClassObject(DEVICE_INSTANCE, CLASS, 10, 20, 30, true, true, false);
        functions.AddRecipientToNotificationClass(DEVICE_INSTANCE, CLASS, days, ...hours, 7, true, ...wanted, ...thePeer);
        expect(transitions(change(0, 40, 1))).toHaveLength(count);
    });

    // Both addresses end in the usual port, bac0. The first is the general broadcast and the
    // second that of the peer's own network. The recipient wants confirmed notifications, but a
    // broadcast can't be confirmed, so it goes out unconfirmed.
    it.each(['ffffffffbac0', 'c00002ffbac0'])('asks nobody to acknowledge what it broadcasts to %s', broadcast => {
        functions.RemoveObject(DEVICE_INSTANCE, 15, CLASS);
        functions.AddNotificationClassObject(DEVICE_INSTANCE, CLASS, 10, 20, 30, true, true, false);
        const everybody = [false, 0, true, 0, Buffer.from(broadcast, 'hex'), 6] as const;
        functions.AddRecipientToNotificationClass(DEVICE_INSTANCE, CLASS, ...always, 7, true, ...everyTransition, ...everybody);
        report();
        expect(change(0, 40, 1)).toMatch(/^UnconfirmedRequest/);
    });

    it('asks for a device that nobody has heard of, and tells it once it has answered in time', () => {
        functions.RemoveObject(DEVICE_INSTANCE, 15, CLASS);
        functions.AddNotificationClassObject(DEVICE_INSTANCE, CLASS, 10, 20, 30, true, true, false);
        // Here the recipient is a device instance, 77, and the address fields stay empty: the
        // device has to be found before it can be told.
        functions.AddRecipientToNotificationClass(
            ...([
                DEVICE_INSTANCE,
                CLASS,
                ...always,
                7,
                true,
                ...everyTransition,
                true,
                77,
                false,
                0,
                Buffer.alloc(0),
                0,
            ] as const),
        );
        report();
        // Lets device 77 announce itself and returns what is sent in response, which includes
        // notifications that were waiting for it.
        const here = () =>
            site.tell('iAm', {
                iAmDeviceIdentifier: { type: 8, instance: 77 },
                maxApduLengthAccepted: 1476,
                segmentationSupported: 3,
                vendorId: 0,
            });
        const search = 'UnconfirmedRequest WhoIsRequest:{DeviceInstanceRangeLowLimit:77,DeviceInstanceRangeHighLimit:77}';
        expect(change(0, 40, 12)).toBe(`${search} then ${search}`);
        // The return to normal joins the search that is already running and doesn't start one of
        // its own.
        expect(change(0, 20, 1)).toBe('');
        expect(site.after(20)).toBe(`${search} then ${search}`);
        // The first one has waited for too long.
        expect(transitions(here())).toEqual([expect.stringMatching(/^highLimit > normal/)]);
        // The address is known from here on, so the notification goes out without a search.
        expect(transitions(change(0, 40, 1))).toHaveLength(1);

        // It may have moved: after four attempts it is looked for again.
        site.isAcknowledging = false;
        // The four transitions are one confirmed notification, sent four times for want of an
        // acknowledgment.
        expect(transitions(change(0, 20, 50))).toHaveLength(4);
        expect(change(0, 40, 1)).toBe(search);

        // And when we have left its network for another.
        site.isAcknowledging = true;
        here();
        site.leaveNetwork();
        expect(change(0, 20, 1)).toBe(search);

        // What was under way then goes to it alone, and not to whoever has its address now.
        here();
        site.isAcknowledging = false;
        // One attempt has gone out and waits for its acknowledgment when the network changes
        // underneath it.
        expect(transitions(change(0, 40, 1))).toHaveLength(1);
        site.leaveNetwork();
        // The pending notification isn't repeated to the old address: only searches go out until
        // the device answers again.
        expect(site.after(12)).toBe(`${search} then ${search}`);
        site.isAcknowledging = true;
        // The waiting notification is delivered once, and the quiet minute after it shows that
        // neither retries nor searches are left over.
        expect(transitions(here())).toHaveLength(1);
        expect(site.after(60)).toBe('');
    });
});

it('an alarm that stands long before its device has a network still reaches whoever is named by his instance', () => {
    functions.RemoveObject(DEVICE_INSTANCE, 15, CLASS);
    functions.AddNotificationClassObject(DEVICE_INSTANCE, CLASS, 10, 20, 30, true, true, false);
    functions.AddRecipientToNotificationClass(
        ...([DEVICE_INSTANCE, CLASS, ...always, 7, true, ...everyTransition] as const),
        ...([true, 77, false, 0, Buffer.alloc(0), 0] as const),
    );
    report();
    site.device.isDown = true;
    // The alarm arises while the device is down, and ten minutes pass. That is far longer than the
    // wait after which the previous test sees a notification given up.
    change(0, 40, 600);
    site.device.isDown = false;
    expect(site.after(11)).toMatch(/^UnconfirmedRequest WhoIs/);
    const iAmDeviceIdentifier = { type: 8, instance: 77 };
    const told = site.tell('iAm', { iAmDeviceIdentifier, maxApduLengthAccepted: 1476, segmentationSupported: 3, vendorId: 0 });
    // The time without a network hasn't used up the notification's waiting time, so the original
    // transition is still told.
    expect(transitions(told)).toEqual([expect.stringMatching(/^normal > highLimit/)]);
});

it("a notification leaves under the number that its device has by then, and isn't repeated once the device is gone", () => {
    functions.RemoveObject(DEVICE_INSTANCE, 15, CLASS);
    functions.AddNotificationClassObject(DEVICE_INSTANCE, CLASS, 10, 20, 30, true, true, false);
    functions.AddRecipientToNotificationClass(
        ...([DEVICE_INSTANCE, CLASS, ...always, 7, true, ...everyTransition] as const),
        ...([true, 77, false, 0, Buffer.alloc(0), 0] as const),
    );
    report();
    expect(change(0, 40, 1)).toMatch(/^UnconfirmedRequest WhoIs/);
    const renumbered = DEVICE_INSTANCE + 1;
    // Renumbered while the notification still waits for its recipient, so the number must be
    // filled in when it is sent and not when the event occurs.
    expect(functions.UpdateDeviceInstance(DEVICE_INSTANCE, renumbered)).toBe(true);
    site.isAcknowledging = false;
    const iAmDeviceIdentifier = { type: 8, instance: 77 };
    const told = site.tell('iAm', { iAmDeviceIdentifier, maxApduLengthAccepted: 1476, segmentationSupported: 3, vendorId: 0 });
    expect(told).toMatch(`InitiatingDeviceIdentifier:device, ${renumbered},`);
    // A repetition appears while the device exists, which gives the silence after its removal a
    // meaning.
    expect(site.after(11)).toMatch(/^ConfirmedRequest/);
    expect(functions.RemoveDevice(renumbered)).toBe(true);
    expect(site.after(60)).toBe('');
});

it('a Life Safety Zone is silenced with its members, and takes the modes that it accepts', () => {
    const [point, zone] = [
        { type: 21, instance: 1 },
        { type: 22, instance: 1 },
    ];
    for (const { type } of [point, zone]) {
        functions.AddObject(DEVICE_INSTANCE, type, 1);
        expect(functions.SetLifeSafetyAcceptedModes(DEVICE_INSTANCE, type, 1, [5, 3])).toBe(true);
        functions.SetPropertyWritable(DEVICE_INSTANCE, type, 1, 160, true);
    }
    // Types and instances are parallel lists. The zone contains point 1, itself and a point 9 that
    // was not added here, so passing an operation on must neither go round in circles nor fail on
    // the absent member.
    expect(functions.SetLifeSafetyZoneMembers(DEVICE_INSTANCE, 1, [21, 22, 21], [1, 1, 9])).toBe(true);
    const operate = (operation: number, objectIdentifier?: typeof input) =>
        site.ask('lifeSafetyOperation', {
            requestingProcessIdentifier: 1,
            requestingSource: { characterSet: 0, octets: Buffer.from('Operator') },
            lifeSafetyOperation: operation,
            objectIdentifier,
        });
    // The operation on the zone reaches its member point as well.
    expect(operate(1, zone)).toBe('SimpleAck');
    expect(read(point, 163)).toMatch('allSilenced');
    // An operation on the point stays with the point: the zone keeps its earlier state.
    expect(operate(8, point)).toBe('SimpleAck');
    expect(read(point, 163)).toMatch('visibleSilenced');
    expect(read(zone, 163)).toMatch('allSilenced');
    // Without an object the operation applies to the whole device, so the zone is unsilenced too.
    expect(operate(7)).toBe('SimpleAck');
    expect(read(zone, 163)).toMatch('unsilenced');
    // An analog input is no life safety object, and 10 is no operation that is accepted; each has
    // an error of its own.
    expect(operate(1, input)).toMatch('optionalFunctionalityNotSupported');
    expect(operate(10)).toMatch('parameterOutOfRange');

    const write = (mode: number) =>
        site.ask('writeProperty', {
            ...{ objectIdentifier: zone, propertyIdentifier: 160 },
            propertyValue: encode(enumerated, mode),
        });
    expect(read(zone, 160)).toMatch('manned');
    // The accepted modes are 5 and 3. Mode 4 lies between them but isn't listed, so it is refused,
    // while 5 is taken and reads back as armed.
    expect(write(4)).toMatch('valueOutOfRange');
    expect(write(5)).toBe('SimpleAck');
    expect(read(zone, 160)).toMatch('armed');
    expect(judge(site.answers).flat()).toEqual([]);
});
