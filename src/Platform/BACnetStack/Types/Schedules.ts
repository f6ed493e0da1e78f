/*
 * Composes the types for calendars, schedules and the destinations of notifications. Daily
 * schedules and special events both hold lists of timeValue, a time followed by one primitive
 * value. That pair has its own show, since both of its parts may be times and would otherwise
 * claim the same name in the tree.
 */
import { choice, inline, listOf, named, sequence } from '../Codec/Constructed';
import { bitString, boolean, date, objectIdentifier, octetString, time, unsigned } from '../Codec/Primitives';
import { tagged } from '../Codec/Tagged';
import type { TreeReader } from '../Codec/TreeReader';
import type { TreeNode } from '../Codec/Type';
import { recipient } from './Common';
import { oneValue, showOne } from './Values';

/**
 * Two dates without context tags; their order alone tells start from end.
 */
export const dateRange = named('DateRange', sequence({ startDate: date, endDate: date }));

export const calendarEntry = named(
    'CalendarEntry',
    choice({
        date: tagged(0, date),
        dateRange: tagged(1, dateRange),
        weekNDay: tagged(2, octetString),
    }),
);

/**
 * Called without constructed alternatives, so none are offered here; the show below passes an
 * empty object to match.
 */
const scheduledValue = oneValue();
/** `value` holds the tagged octets of one primitive value. */
const timeValue = sequence({
    time,
    value: inline({
        ...scheduledValue,
        // Its place in the tree is taken by the time at which the value applies.
        show: (reader: TreeReader, node: TreeNode) =>
            showOne(reader, {}, (name, value) => (node[name === 'Time' ? 'TIME' : name] = value)),
    }),
});

/**
 * Uses the same pairs as a special event, but the elements get another name, BACnetTimeValue in
 * place of TimeValue.
 */
export const dailySchedule = named(
    'BACnetDailySchedule',
    sequence({ daySchedule: tagged(0, inline(listOf(timeValue, { element: 'BACnetTimeValue', uncounted: true }))) }),
);

/**
 * The period is either an entry written out, tag 0, or a reference to a calendar object, tag 1.
 * The sequence therefore goes on with tag 2 for the times and 3 for the priority.
 */
export const specialEvent = named(
    'SpecialEvent',
    sequence({
        period: inline(
            choice({
                calendarEntry: tagged(0, calendarEntry),
                calendarReference: tagged(1, objectIdentifier),
            }),
        ),
        listOfTimeValues: tagged(2, inline(listOf(timeValue, { element: 'TimeValue', uncounted: true }))),
        eventPriority: tagged(3, unsigned),
    }),
);

/**
 * No member is given a context tag here, so order is everything: swapping the two times, or the
 * two bit strings, would still read without complaint but mean something else.
 */
export const destination = named(
    'Destination',
    sequence({
        validDays: bitString,
        fromTime: time,
        toTime: time,
        recipient,
        processIdentifier: unsigned,
        issueConfirmedNotifications: boolean,
        transitions: bitString,
    }),
);
