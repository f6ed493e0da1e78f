/** Builds the objects that the stack holds itself, with its own calls. These only add: a changed object is built anew. */
import type {
    DateFields,
    Recipient,
    ScheduleException,
    ScheduleValueType,
    StackObjectType,
    Structures,
    TimeFields,
    TimeValue,
    TrendLogStructure,
} from '../../../../Common/Records/ObjectStructures';
import { MAX_BACNET_OBJECT_INSTANCE } from '../../../../Common/taskParameters';
import { OBJECT_TYPE, PROPERTY } from '../../../../Enumerations/Identifiers';
import type { BACnetStack } from '../../../contracts';
import { ObjectTypeNumber } from '../Names';
import { UNSPECIFIED } from '../ValueChecks';
import { BuildEventEnrollment } from './EventEnrollmentBuild';
import { log, StackBuilder } from './StackBuilder';
import { CheckStructure } from './StructureChecks';

/** References name it and never the device's own instance, which can change. */
const THIS_DEVICE = MAX_BACNET_OBJECT_INSTANCE;
const STREAM_ACCESS = 1;
/** As they stand between the arguments of the stack's calls. */
const NO_ARRAY_INDEX = [false, 0] as const;

/**
 * These are BACnet's application tag numbers. Schedules and channels both take theirs from here,
 * and ValueTypeOfDatatype reads the table backwards.
 */
const DATATYPE: Record<ScheduleValueType, number> = { boolean: 1, unsigned: 2, real: 4, enumerated: 9 };

/**
 * The reverse of DATATYPE: 4 gives 'real', and a number that isn't in the table gives undefined.
 */
export const ValueTypeOfDatatype = (datatype: unknown) =>
    (Object.keys(DATATYPE) as ScheduleValueType[]).find(valueType => DATATYPE[valueType] === datatype);

/** The datatype, then the value as a whole number and as a REAL. */
function ScheduleArguments(valueType: ScheduleValueType, value: TimeValue['value']): [number, number, number] {
    // Null goes out under datatype 0, whatever the schedule's own type is. Otherwise the value
    // fills one slot and the other stays 0: a real 21.5 gives [4, 0, 21.5], a boolean true gives
    // [1, 1, 0].
    if (value === null) return [0, 0, 0];
    return valueType === 'real' ? [DATATYPE.real, 0, Number(value)] : [DATATYPE[valueType], Number(value), 0];
}

const timeArguments = ({ hour, minute, second, hundredthSecond }: TimeFields): [number, number, number, number] => [
    hour,
    minute,
    second,
    hundredthSecond,
];

type DayArguments = [year: number, month: number, day: number];
/**
 * A missing date still has to fill its three places: year 0, with month and day unspecified. An
 * open effective period relies on this.
 */
const dayArguments = (date: DateFields | null): DayArguments =>
    date ? [date.year, date.month, date.day] : [0, UNSPECIFIED, UNSPECIFIED];
const weekdayOf = (date: DateFields | null): number => date?.weekday ?? UNSPECIFIED;
/**
 * Both weekdays follow both dates here, whereas addException puts each weekday right after its own
 * date. The two layouts can't be swapped.
 */
const rangeArguments = (start: DateFields | null, end: DateFields | null) =>
    [...dayArguments(start), ...dayArguments(end), weekdayOf(start), weekdayOf(end)] as const;

/**
 * Adds only the period and returns the call's result, whose exceptionIndex the schedule builder
 * needs for the time values. Apart from calendar references, one call serves all kinds: a number
 * for the kind, two groups of four (year, month, day, weekday), then the priority.
 */
function addException(on: StackBuilder, { period, priority }: ScheduleException) {
    const { device, instance } = on;
    if (period.kind === 'calendar')
        return on.call('AddScheduleExceptionEventWithCalendarReference', device, instance, period.instance, priority);
    const withEntry = 'AddScheduleExceptionEventWithCalendarEntry';
    const any = UNSPECIFIED;
    switch (period.kind) {
        case 'date': {
            const day = [...dayArguments(period.date), weekdayOf(period.date)] as const;
            // A single date fills the first group; the second is padded so that the priority stays
            // in its place.
            return on.call(withEntry, device, instance, 0, ...day, 0, any, any, any, priority);
        }
        case 'range': {
            const start = [...dayArguments(period.start), weekdayOf(period.start)] as const;
            const end = [...dayArguments(period.end), weekdayOf(period.end)] as const;
            return on.call(withEntry, device, instance, 1, ...start, ...end, priority);
        }
        case 'weekNDay': {
            const { month, weekOfMonth, dayOfWeek } = period;
            // The week of the month takes the place of the day, and the day of the week that of
            // the weekday. For month 5, week 2, day 1 the first group is 255, 5, 2, 1 and the
            // second is all 255.
            return on.call(withEntry, device, instance, 2, any, month, weekOfMonth, dayOfWeek, any, any, any, any, priority);
        }
    }
}

type RecipientChoice = [boolean, number, boolean, number, Uint8Array, number];

/**
 * The stack takes both forms of recipient side by side, each behind a flag, and exactly one flag
 * is true. An address wins over a device instance if both are given; with neither, the device
 * instance is 0.
 */
function RecipientChoice({ address, deviceInstance = 0 }: Recipient): RecipientChoice {
    if (!address) return [true, deviceInstance, false, 0, new Uint8Array(), 0];
    // Two hex digits make one octet, so the length passed on counts octets, not characters: '0A1B'
    // gives 2.
    const mac = Buffer.from(address.macAddress, 'hex');
    return [false, 0, true, address.networkNumber, mac, mac.length];
}

/**
 * Needs a trend log that already exists. The polled interval goes out in hundredths of a second,
 * so 10 seconds becomes 1000; the COV form doesn't use the interval.
 */
export function setTrendLogType(on: StackBuilder, { loggingType, enable, stopWhenFull, logIntervalSeconds }: TrendLogStructure) {
    const { device, type, instance } = on;
    if (loggingType === 'cov') on.call('SetTrendLogTypeToCOV', device, type, instance, enable, stopWhenFull, false, 0);
    else on.call('SetTrendLogTypeToPolled', device, type, instance, enable, stopWhenFull, logIntervalSeconds * 100);
}

/**
 * Shared by points and zones: the object type held by the builder picks the Add call, and the
 * accepted modes follow once the object is there.
 */
function buildLifeSafety(on: StackBuilder, { acceptedModes, mode }: Structures['life-safety-point']): void {
    const { device, type, instance } = on;
    on.addObject();
    on.call(type === OBJECT_TYPE.LIFE_SAFETY_ZONE ? 'AddLifeSafetyZoneObject' : 'AddLifeSafetyPointObject', device, instance);
    on.call('SetLifeSafetyAcceptedModes', device, type, instance, acceptedModes, mode);
    on.letPeersWrite(PROPERTY.MODE);
}

/**
 * The mapped type demands a builder for each StackObjectType, so a new type won't compile without
 * one. An object must be added before the calls that fill it. Notification classes, trend logs,
 * event logs, event enrollments and files go straight to their own Add call, while the others call
 * addObject first.
 */
const BUILDERS: { [T in StackObjectType]: (on: StackBuilder, structure: Structures[T]) => void } = {
    calendar(on, { dateList }) {
        const { device, instance } = on;
        on.addObject();
        on.call('AddCalendarObject', device, instance);
        on.letPeersWrite(PROPERTY.DATE_LIST);
        for (const entry of dateList) {
            if (entry.kind === 'date') {
                const { date } = entry;
                on.call('AddCalendarDateEntry', device, instance, ...dayArguments(date), weekdayOf(date));
            } else if (entry.kind === 'range') {
                on.call('AddCalendarDateRangeEntry', device, instance, ...rangeArguments(entry.start, entry.end));
            } else {
                on.call('AddCalendarWeekNDayEntry', device, instance, entry.month, entry.weekOfMonth, entry.dayOfWeek);
            }
        }
    },
    schedule(on, structure) {
        const { device, type, instance } = on;
        const { start, end } = structure.effectivePeriod;
        // Ties the schedule's one value type to its default, weekly and exception values, so that
        // they can't be sent with differing datatypes.
        const valueArguments = (value: TimeValue['value']) => ScheduleArguments(structure.valueType, value);
        on.addObject();
        on.call('AddScheduleObject', device, instance);
        on.call('SetScheduleDefault', device, instance, ...valueArguments(structure.default));
        // The position in the list is the day sent to the stack, with Monday at 0 as in the
        // default week. A day with an empty list adds nothing.
        structure.weekly.forEach((values, day) => {
            for (const { time, value } of values)
                on.call('AddScheduleWeeklyTimeValue', device, instance, day, ...timeArguments(time), ...valueArguments(value));
        });
        for (const exception of structure.exceptions) {
            // The index comes from the stack and not from the position in the list, because an
            // exception that failed would shift the ones after it.
            const { success, exceptionIndex } = addException(on, exception);
            // If the exception was not added there is no index to attach times to, so its values
            // are skipped and the loop goes on with the next one.
            for (const { time, value } of success ? exception.values : []) {
                const given = [...timeArguments(time), ...valueArguments(value)] as const;
                on.call('AddScheduleExceptionTimeValue', device, instance, exceptionIndex, ...given);
            }
        }
        on.call('SetScheduleEffectivePeriod', device, instance, ...rangeArguments(start, end));
        on.call('SetSchedulePriorityForWriting', device, instance, structure.priorityForWriting);
        for (const { objectType, objectInstance, propertyIdentifier } of structure.references) {
            const reference = [objectType, objectInstance, propertyIdentifier, ...NO_ARRAY_INDEX] as const;
            on.call('AddScheduleObjectPropertyReference', device, instance, THIS_DEVICE, ...reference);
        }
        on.call('SetPropertyEnabled', device, type, instance, PROPERTY.WEEKLY_SCHEDULE, true);
        on.call('SetPropertyEnabled', device, type, instance, PROPERTY.EXCEPTION_SCHEDULE, true);
    },
    'notification-class'(on, { priority, ackRequired, recipients }) {
        const { device, instance } = on;
        on.call('AddNotificationClassObject', device, instance, ...priority, ...ackRequired);
        on.letPeersWrite(PROPERTY.RECIPIENT_LIST);
        for (const recipient of recipients) {
            // Packs the days into one number, the first day in the lowest bit. Five true days
            // followed by two false ones give 1 + 2 + 4 + 8 + 16 = 31; all seven give 127.
            const validDays = Array.from(recipient.validDays, (day, bit) => Number(day) << bit).reduce(
                (all, day) => all | day,
                0,
            );
            on.call(
                'AddRecipientToNotificationClass',
                device,
                instance,
                validDays,
                ...timeArguments(recipient.from),
                ...timeArguments(recipient.to),
                recipient.processIdentifier,
                recipient.confirmed,
                ...recipient.transitions,
                ...RecipientChoice(recipient),
            );
        }
    },
    'trend-log'(on, structure) {
        const { objectType, objectInstance, propertyIdentifier } = structure.logged;
        const logged = [objectType, objectInstance, propertyIdentifier, ...NO_ARRAY_INDEX] as const;
        on.call('AddTrendLogObject', on.device, on.instance, ...logged, structure.bufferSize, false, 0);
        // Has to follow the Add call, since it sets the logging type on the object just created.
        setTrendLogType(on, structure);
    },
    'event-enrollment': BuildEventEnrollment,
    'event-log': (on, { bufferSize, enable }) => on.call('AddEventLogObject', on.device, on.instance, bufferSize, enable),
    averaging(on, { referenced, windowIntervalSeconds, windowSamples }) {
        const { objectType, objectInstance, propertyIdentifier } = referenced;
        on.addObject();
        on.call(
            'AddAveragingObject',
            on.device,
            on.instance,
            objectType,
            objectInstance,
            propertyIdentifier,
            windowIntervalSeconds,
            windowSamples,
            false,
            0,
        );
    },
    // The structure says read-only where the call takes the opposite, hence the negation. The
    // file's content isn't part of this call.
    file: (on, { readOnly }) => on.call('AddFileObject', on.device, on.instance, !readOnly, false, STREAM_ACCESS),
    channel(on, { valueType, references }) {
        const { device, instance } = on;
        on.addObject();
        on.call('AddChannelObject', device, instance, DATATYPE[valueType]);
        on.letPeersWrite(PROPERTY.PRESENT_VALUE);
        for (const { objectType, objectInstance, propertyIdentifier } of references) {
            const reference = [objectType, objectInstance, propertyIdentifier, ...NO_ARRAY_INDEX] as const;
            on.call('AddObjectPropertyReferenceToChannel', device, instance, ...reference);
        }
    },
    'life-safety-point': buildLifeSafety,
    'life-safety-zone'(on, structure) {
        // Two parallel lists: the same position in both describes one member, so they must keep
        // the same order and length.
        const types = structure.members.map(({ objectType }) => objectType);
        const instances = structure.members.map(({ objectInstance }) => objectInstance);
        buildLifeSafety(on, structure);
        // Comes after buildLifeSafety, which adds the zone that the members belong to.
        on.call('SetLifeSafetyZoneMembers', on.device, on.instance, types, instances);
    },
    'audit-log'(on, { bufferSize, enable }) {
        on.addObject();
        on.call('AddAuditLog', on.device, on.instance, bufferSize, enable);
    },
    group(on, { members }) {
        const { device, instance } = on;
        on.addObject();
        on.call('AddGroupObject', device, instance);
        on.letPeersWrite(PROPERTY.LIST_OF_GROUP_MEMBERS);
        for (const { objectType, objectInstance, properties } of members) {
            // One call for each property, not for each member, so a member with an empty property
            // list adds nothing.
            for (const { propertyIdentifier, arrayIndex } of properties) {
                // Index 0 is a real array index and must stay apart from a missing one: 0 gives
                // [true, 0], undefined gives [false, 0].
                const index: [boolean, number] = arrayIndex === undefined ? [false, 0] : [true, arrayIndex];
                on.call('AddGroupMember', device, instance, objectType, objectInstance, propertyIdentifier, ...index);
            }
        }
    },
};

/**
 * Answers the names of the calls that failed. The structure is as the file has it, which a user may have edited: one that can't be
 * built costs a line in the log, and the object is served with empty lists.
 */
export function Build(
    stack: BACnetStack,
    deviceInstance: number,
    objectType: string,
    objectInstance: number,
    structure: unknown,
): string[] {
    const type = ObjectTypeNumber(objectType);
    // A type without a builder gives an empty list, with nothing added or logged. Testing own keys
    // keeps inherited names such as 'toString' from being found as builders.
    if (type === undefined || !Object.hasOwn(BUILDERS, objectType)) return [];
    const on = new StackBuilder(stack, deviceInstance, type, objectInstance);
    const checked = CheckStructure(objectType, structure);
    if (!checked.ok) {
        log.warn(`${objectType} ${objectInstance} on device ${deviceInstance} is served without its structure. ${checked.error}`);
        // The bare object is still added, so that it exists on the device. The answer names the
        // check in place of a stack call, which lets the caller see that the structure is missing.
        on.addObject();
        return ['CheckStructure'];
    }
    // The builder gets the checked value, not the raw structure. The cast is needed because
    // TypeScript can't link the key looked up to the structure type that belongs to it.
    (BUILDERS[objectType as StackObjectType] as (on: StackBuilder, structure: unknown) => void)(on, checked.value);
    return on.finish(objectType);
}
