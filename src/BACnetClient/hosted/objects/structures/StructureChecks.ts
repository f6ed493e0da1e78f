/** What users, restored images and hand-edited files bring for the lists, logs and alarms that the stack holds. */
import { MAX_DEVICE_INSTANCE } from '../../../../Common/Records/BrindorState';
import {
    MAX_AVERAGING_WINDOW_SAMPLES,
    MAX_ENTRIES,
    MAX_FILE_BYTES,
    MAX_GROUP_PROPERTIES,
    MAX_LIFE_SAFETY_MODE,
    MAX_TRENDLOG_BUFFER,
    type ByTransition,
    type CalendarEntry,
    type DateFields,
    type GroupMember,
    type ObjectIdentity,
    type ObjectPropertyReference,
    type Recipient,
    type ScheduleException,
    type ScheduleValueType,
    type StackObjectType,
    type Structure,
    type Structures,
    type TimeFields,
    type TimeValue,
} from '../../../../Common/Records/ObjectStructures';
import { isRecord } from '../../../../Common/Unknown';
import { OBJECT_TYPE, PROPERTY } from '../../../../Enumerations/Identifiers';
import { PRIORITY_ARRAY_SIZE } from '../PropertySpecs';
import { IsWhole, MAX_UNSIGNED, Refuse, UNSPECIFIED, type Checked } from '../ValueChecks';
import { CheckEventEnrollmentAlgorithm, EVENT_ENROLLMENT_ALGORITHMS } from './EventEnrollmentChecks';
import {
    Bool,
    Checking,
    Choice,
    fail,
    fieldsOf,
    FiniteNumber,
    Integer,
    isEmpty,
    listOf,
    MAX_ARRAY_INDEX,
    MAX_OBJECT_INSTANCE,
    MAX_OBJECT_TYPE,
    MAX_PROPERTY,
    ToNumber,
} from './FieldChecks';

/**
 * Some checks take objectExists out of the context and call it on its own, so an implementation
 * can't rely on `this`.
 */
export interface StructureContext {
    /** On the device that holds the structure. */
    objectExists(objectType: number, objectInstance: number): boolean;
}

/** For structures that come together with the objects they name. */
const ALL_EXIST: StructureContext = { objectExists: () => true };

export const SCHEDULE_VALUE_TYPES: readonly ScheduleValueType[] = ['real', 'unsigned', 'boolean', 'enumerated'];
/** As many dates and exceptions as the stack takes. */
const MAX_DATES = 1000;
const LOWEST_EVENT_PRIORITY = 255;
const MAX_MAC_OCTETS = 7;
/**
 * Keeps the interval times 100 within MAX_UNSIGNED.
 */
const MAX_LOG_INTERVAL_SECONDS = Math.floor(MAX_UNSIGNED / 100);

/**
 * What is no list counts as an empty one, while a list that is too long is refused as a whole and
 * never cut short.
 */
function limited(raw: unknown, most: number, sentence: string): unknown[] {
    const list = listOf(raw);
    return list.length > most ? fail(sentence) : list;
}

/**
 * A blank year is saved as 0, the value for any year. Months above 12 and days above 31 are
 * patterns, which are allowed here and sorted out by CheckRange. The weekday is left out of the
 * answer when it is unspecified, so callers that need the field have to add it.
 */
function CheckDate(raw: unknown, label: string): DateFields {
    if (!isRecord(raw)) return fail(`${label} needs a year, month and day.`);
    const isAnyYear = typeof raw.year === 'string' && raw.year.trim() === '';
    const weekday = Integer(raw.weekday ?? UNSPECIFIED, `${label}: the weekday`, 1, 7, UNSPECIFIED);
    return {
        year: isAnyYear ? 0 : Integer(raw.year, `${label}: the year`, 1900, 2154, 0),
        month: Integer(raw.month, `${label}: the month`, 1, 14, UNSPECIFIED),
        day: Integer(raw.day, `${label}: the day`, 1, 34, UNSPECIFIED),
        ...(weekday !== UNSPECIFIED && { weekday }),
    };
}

/**
 * Hour and minute are required, while second and hundredths become 0 when they are undefined or
 * null. No field takes UNSPECIFIED, so the result is a definite time that timeOfDay can turn into
 * a number.
 */
function CheckTime(raw: unknown, label: string): TimeFields {
    if (!isRecord(raw)) return fail(`${label} needs an hour and a minute.`);
    return {
        hour: Integer(raw.hour, `${label}: the hour`, 0, 23),
        minute: Integer(raw.minute, `${label}: the minute`, 0, 59),
        second: Integer(raw.second ?? 0, `${label}: the second`, 0, 59),
        hundredthSecond: Integer(raw.hundredthSecond ?? 0, `${label}: the hundredths`, 0, 99),
    };
}

function CheckRange(from: unknown, to: unknown, label: string) {
    const start = CheckDate(from, `${label} (from)`);
    const end = CheckDate(to, `${label} (to)`);
    // Dates with year 0 are exempt, which lets the open ends that CheckEffectivePeriod fills in
    // pass. With the year 2024, month 13 or day 32 is refused.
    const hasPattern = ({ year, month, day }: DateFields) => year !== 0 && (month > 12 || day > 31);
    if (hasPattern(start) || hasPattern(end)) fail(`${label}: a date range can't use month or day patterns.`);
    return { start, end };
}

function CheckEntry(raw: unknown, label: string): CalendarEntry {
    const entry = fieldsOf(raw);
    switch (entry.kind) {
        case 'date': {
            const date = CheckDate(entry.date, label);
            // CheckDate leaves out an unspecified weekday, but a single date is saved with the
            // field present. The ends of a range stay without it.
            return { kind: 'date', date: { ...date, weekday: date.weekday ?? UNSPECIFIED } };
        }
        case 'range':
            return { kind: 'range', ...CheckRange(entry.start, entry.end, label) };
        case 'weekNDay':
            return {
                kind: 'weekNDay',
                month: Integer(entry.month, `${label}: the month`, 1, 14, UNSPECIFIED),
                weekOfMonth: Integer(entry.weekOfMonth, `${label}: the week of the month`, 1, 9, UNSPECIFIED),
                dayOfWeek: Integer(entry.dayOfWeek, `${label}: the day of the week`, 1, 7, UNSPECIFIED),
            };
        default:
            return fail(`${label}: choose a date, a date range or a week and day.`);
    }
}

/**
 * The test for an empty value has to come before Bool, which would turn an empty field into false
 * instead of refusing it. For the boolean type, what is left counts as true only if it is true,
 * 'true' or 1.
 */
function CheckScheduleValue(raw: unknown, valueType: ScheduleValueType, label: string): number | boolean {
    if (isEmpty(raw)) return fail(`${label} needs a value.`);
    if (valueType === 'boolean') return Bool(raw);
    return valueType === 'real' ? FiniteNumber(raw, label) : Integer(raw, label, 0, MAX_UNSIGNED);
}

/**
 * Hundredths of a second since midnight, as the sort key of a day's times. 08:30:00.00 gives (8 *
 * 60 + 30) * 60 * 100 = 3060000, and the highest, 23:59:59.99, gives 8639999.
 */
const timeOfDay = ({ time: { hour, minute, second, hundredthSecond } }: TimeValue) =>
    ((hour * 60 + minute) * 60 + second) * 100 + hundredthSecond;

/**
 * Unlike limited, this refuses a missing list. An empty value is saved as null, whereas
 * Schedule_Default must have one. Names are numbered before sorting, so a refusal points to the
 * position in which the user entered the time. The sort works on the mapped copy, leaves the
 * caller's list as it was, and keeps entries with equal times in their given order.
 */
function CheckTimeValues(raw: unknown, valueType: ScheduleValueType, label: string): TimeValue[] {
    if (!Array.isArray(raw) || raw.length > MAX_ENTRIES) return fail(`${label} is a list of up to ${MAX_ENTRIES} times.`);
    return listOf(raw)
        .map((each, at) => {
            const { time, value } = fieldsOf(each);
            const name = `${label} ${at + 1}`;
            return {
                time: CheckTime(time, name),
                value: isEmpty(value) ? null : CheckScheduleValue(value, valueType, name),
            };
        })
        .sort((one, other) => timeOfDay(one) - timeOfDay(other));
}

function CheckObjectIdentity(raw: unknown, label: string): ObjectIdentity {
    const { objectType, objectInstance } = fieldsOf(raw);
    return {
        objectType: Integer(objectType, `${label}: the object type`, 0, MAX_OBJECT_TYPE),
        objectInstance: Integer(objectInstance, `${label}: the instance`, 0, MAX_OBJECT_INSTANCE),
    };
}

/**
 * Takes numbers that have already passed CheckObjectIdentity, so a malformed identity is refused
 * with its own sentence before the device is asked.
 */
function RequireObject({ objectType, objectInstance }: ObjectIdentity, label: string, { objectExists }: StructureContext): void {
    if (!objectExists(objectType, objectInstance)) fail(`${label}: that object isn't on this device.`);
}

function CheckObject(raw: unknown, label: string, context: StructureContext): ObjectIdentity {
    const object = CheckObjectIdentity(raw, label);
    RequireObject(object, label, context);
    return object;
}

/**
 * A reference without a property means Present_Value. Only the object's existence is looked up;
 * the property just has to be within range.
 */
function CheckPropertyReference(raw: unknown, label: string, context: StructureContext): ObjectPropertyReference {
    const { objectType, objectInstance } = CheckObjectIdentity(raw, label);
    const property = fieldsOf(raw).propertyIdentifier ?? PROPERTY.PRESENT_VALUE;
    const propertyIdentifier = Integer(property, `${label}: the property`, 0, MAX_PROPERTY);
    RequireObject({ objectType, objectInstance }, label, context);
    return { objectType, objectInstance, propertyIdentifier };
}

function CheckPropertyReferences(raw: unknown, context: StructureContext): ObjectPropertyReference[] {
    return limited(raw, MAX_ENTRIES, `At most ${MAX_ENTRIES} references.`).map((each, at) =>
        CheckPropertyReference(each, `Reference ${at + 1}`, context),
    );
}

/**
 * Answers the modes without duplicates and in ascending order, so [3, 1, 3] is saved as [1, 3]. An
 * empty list passes. The current mode isn't refused when it doesn't fit but left out: with those
 * modes, 3 is kept and 2 is dropped. The comparison is strict, so a mode given as the text '3' is
 * dropped as well.
 */
function CheckModes({ acceptedModes: raw, mode }: Record<string, unknown>): Structures['life-safety-point'] {
    const sentence = `Accepted_Modes are BACnetLifeSafetyMode values, 0 to ${MAX_LIFE_SAFETY_MODE}.`;
    const modes = listOf(raw).map(ToNumber);
    if (!modes.every(mode => IsWhole(mode, 0, MAX_LIFE_SAFETY_MODE))) fail(sentence);
    // The comparison function is needed because sort would otherwise order numbers as text, with
    // 10 before 2.
    const acceptedModes = [...new Set(modes)].sort((one, other) => one - other);
    return acceptedModes.includes(mode as number) ? { acceptedModes, mode: mode as number } : { acceptedModes };
}

function CheckGroupMember(raw: unknown, label: string, context: StructureContext): GroupMember {
    const member = CheckObject(raw, label, context);
    // Both kinds of group count, since the refusal of Present_Value below also applies to a
    // property that was left out and became Present_Value by default.
    const isGroup = member.objectType === OBJECT_TYPE.GROUP || member.objectType === OBJECT_TYPE.GLOBAL_GROUP;
    const properties = listOf(fieldsOf(raw).properties);
    if (properties.length < 1 || properties.length > MAX_GROUP_PROPERTIES)
        fail(`${label}: choose at least one property (at most ${MAX_GROUP_PROPERTIES}).`);
    return {
        ...member,
        properties: properties.map(each => {
            const { propertyIdentifier: given, arrayIndex } = fieldsOf(each);
            const propertyIdentifier = Integer(given ?? PROPERTY.PRESENT_VALUE, `${label}: the property`, 0, MAX_PROPERTY);
            if (isGroup && propertyIdentifier === PROPERTY.PRESENT_VALUE)
                fail(`${label}: a Group can't read another Group's Present_Value.`);
            // Leaves the field out instead of saving it empty. Index 0 isn't empty and is kept.
            if (isEmpty(arrayIndex)) return { propertyIdentifier };
            return { propertyIdentifier, arrayIndex: Integer(arrayIndex, `${label}: the array index`, 0, MAX_ARRAY_INDEX) };
        }),
    };
}

/**
 * The position decides the transition: off-normal, fault, normal. Items beyond the third are
 * ignored, and a missing one reaches the check as undefined, which Bool turns into false. The
 * second argument is there for checks that name the transition in their sentence; Bool ignores it.
 */
export function ByTransitions<T>(raw: unknown, check: (each: unknown, transition: string) => T): ByTransition<T> {
    const [toOffnormal, toFault, toNormal] = listOf(raw);
    return [check(toOffnormal, 'to-offnormal'), check(toFault, 'to-fault'), check(toNormal, 'to-normal')];
}

function CheckAddress(raw: unknown, label: string): Recipient['address'] {
    const { networkNumber, macAddress } = fieldsOf(raw);
    // Upper case comes first because the pattern knows only A to F, and so the same address is
    // saved in one spelling.
    const mac = typeof macAddress === 'string' ? macAddress.toUpperCase() : '';
    // The pattern takes digits in pairs, hence the limit of twice the octets: '0a1b' is saved as
    // '0A1B', two octets, while '0a1' is refused for its odd digit.
    if (!/^([0-9A-F]{2})*$/.test(mac) || mac.length > 2 * MAX_MAC_OCTETS)
        fail(`${label}: the MAC address is up to ${MAX_MAC_OCTETS} octets in hexadecimal.`);
    return { networkNumber: Integer(networkNumber, `${label}: the network number`, 0, 65535), macAddress: mac };
}

/**
 * A recipient is either an address or a device. If an address is given it wins, and the device
 * instance is neither checked nor saved. With no address, a missing instance becomes NaN, which
 * lies in no range and is therefore refused. A missing process identifier becomes 0.
 */
function CheckRecipient(raw: unknown, label: string): Recipient {
    const recipient = fieldsOf(raw);
    const { validDays, address, deviceInstance } = recipient;
    if (typeof validDays !== 'string' || !/^[01]{7}$/.test(validDays))
        return fail(`${label}: the valid days are seven times 0 or 1, Monday first.`);
    return {
        validDays,
        from: CheckTime(recipient.from, `${label} (from)`),
        to: CheckTime(recipient.to, `${label} (to)`),
        ...(isEmpty(address)
            ? { deviceInstance: Integer(deviceInstance ?? NaN, `${label}: the device instance`, 0, MAX_DEVICE_INSTANCE) }
            : { address: CheckAddress(address, label) }),
        processIdentifier: Integer(recipient.processIdentifier ?? 0, `${label}: the process identifier`, 0, MAX_UNSIGNED),
        confirmed: Bool(recipient.confirmed),
        transitions: ByTransitions(recipient.transitions, Bool),
    };
}

function CheckException(
    raw: unknown,
    label: string,
    valueType: ScheduleValueType,
    { objectExists }: StructureContext,
): ScheduleException {
    const { period, priority, values } = fieldsOf(raw);
    const { kind, instance } = fieldsOf(period);
    // A function, so that the Calendar's instance is read and looked up only when the period is of
    // that kind. The other kinds go to CheckEntry, which doesn't know calendars and would refuse
    // this one.
    const checkCalendar = () => {
        const calendar = Integer(instance ?? NaN, `${label}: the Calendar`, 0, MAX_OBJECT_INSTANCE);
        if (!objectExists(OBJECT_TYPE.CALENDAR, calendar)) fail(`${label}: Calendar ${calendar} isn't on this device.`);
        return { kind: 'calendar' as const, instance: calendar };
    };
    return {
        period: kind === 'calendar' ? checkCalendar() : CheckEntry(period, label),
        priority: Integer(priority, `${label}: the priority`, 1, PRIORITY_ARRAY_SIZE),
        values: CheckTimeValues(values, valueType, `${label}: time`),
    };
}

/**
 * The order is that of the saved week, and the names label the refusals, as in "Monday 2" for that
 * day's second time.
 */
const DAYS = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'];

function CheckWeekly(raw: unknown, valueType: ScheduleValueType): TimeValue[][] {
    if (!Array.isArray(raw) || raw.length !== DAYS.length) return fail('Weekly_Schedule has seven days, Monday first.');
    // Goes through the names and not the raw list, so a gap in the list reaches CheckTimeValues as
    // undefined and is refused instead of being skipped.
    return DAYS.map((day, at) => CheckTimeValues(raw[at], valueType, day));
}

function CheckEffectivePeriod(raw: unknown): Structures['schedule']['effectivePeriod'] {
    const { start, end } = fieldsOf(raw);
    // Stands in for a missing end, so that CheckRange can check both ends in one go. It is never
    // saved: the answer below has null in its place.
    const open = { year: 0, month: UNSPECIFIED, day: UNSPECIFIED };
    const period = CheckRange(start ?? open, end ?? open, 'Effective_Period');
    return { start: isEmpty(start) ? null : period.start, end: isEmpty(end) ? null : period.end };
}

function CheckContent(raw: unknown): string {
    const content = typeof raw === 'string' ? raw : fail("The file's contents are missing.");
    // Decoding alone refuses nothing, so the octets are encoded again and compared with the text.
    // That demands the exact standard form: 'QQ==' passes, but 'QQ' decodes to the same octet,
    // comes back as 'QQ==' and is refused. The size limit counts decoded octets, not characters.
    const octets = Buffer.from(content, 'base64');
    // Node passes over what isn't base64.
    if (octets.toString('base64') !== content) fail("The file's contents must be base64.");
    return octets.length > MAX_FILE_BYTES ? fail(`A file can have at most ${MAX_FILE_BYTES} octets.`) : content;
}

const CheckBuffer = (raw: unknown) => Integer(raw, 'Buffer_Size', 1, MAX_TRENDLOG_BUFFER);
const CheckLog = ({ bufferSize }: Record<string, unknown>) => ({ bufferSize: CheckBuffer(bufferSize) });

type StructureCheck<T extends StackObjectType> = (raw: Record<string, unknown>, context: StructureContext) => Structures[T];

/**
 * The mapped type asks for one check for each StackObjectType, so a new type doesn't compile until
 * it has an entry here. The checks refuse by throwing through fail and have to run inside
 * Checking, as CheckStructure does.
 */
const CHECKS: { [T in StackObjectType]: StructureCheck<T> } = {
    schedule(raw, context) {
        // Comes first because the default, the weekly times and the exceptions are all checked
        // against this type.
        const valueType = Choice(raw.valueType, 'The value type', SCHEDULE_VALUE_TYPES);
        return {
            valueType,
            default: CheckScheduleValue(raw.default, valueType, 'Schedule_Default'),
            weekly: CheckWeekly(raw.weekly, valueType),
            exceptions: limited(raw.exceptions, MAX_DATES, `At most ${MAX_DATES} exceptions.`).map((each, at) =>
                CheckException(each, `Exception ${at + 1}`, valueType, context),
            ),
            effectivePeriod: CheckEffectivePeriod(raw.effectivePeriod),
            priorityForWriting: Integer(raw.priorityForWriting, 'Priority_For_Writing', 1, PRIORITY_ARRAY_SIZE),
            references: CheckPropertyReferences(raw.references, context),
        };
    },
    calendar: ({ dateList }) => ({
        dateList: limited(dateList, MAX_DATES, `At most ${MAX_DATES} dates.`).map((entry, at) =>
            CheckEntry(entry, `Date ${at + 1}`),
        ),
    }),
    'notification-class': ({ priority, ackRequired, recipients }) => ({
        priority: ByTransitions(priority, (each, transition) =>
            Integer(each, `The ${transition} priority`, 0, LOWEST_EVENT_PRIORITY),
        ),
        ackRequired: ByTransitions(ackRequired, Bool),
        recipients: limited(recipients, MAX_ENTRIES, `At most ${MAX_ENTRIES} recipients.`).map((recipient, at) =>
            CheckRecipient(recipient, `Recipient ${at + 1}`),
        ),
    }),
    'trend-log': (raw, context) => ({
        logged: CheckPropertyReference(raw.logged, 'The logged object', context),
        bufferSize: CheckBuffer(raw.bufferSize),
        loggingType: Choice(raw.loggingType, 'Logging_Type', ['polled', 'cov'] as const),
        logIntervalSeconds: Integer(raw.logIntervalSeconds, 'Log_Interval', 1, MAX_LOG_INTERVAL_SECONDS),
        enable: Bool(raw.enable),
        stopWhenFull: Bool(raw.stopWhenFull),
    }),
    'event-enrollment'(raw, context) {
        // Has to come before CheckEventEnrollmentAlgorithm, which uses the name as a key without
        // testing it.
        const algorithm = Choice(raw.algorithm, 'The algorithm', EVENT_ENROLLMENT_ALGORITHMS);
        // Also handed to the algorithm's check, since Change_Of_Status_Flags depends on the
        // monitored property.
        const monitored = CheckPropertyReference(raw.monitored, 'The monitored object', context);
        const notificationClass = Integer(raw.notificationClass, 'The Notification Class', 0, MAX_OBJECT_INSTANCE);
        if (!context.objectExists(OBJECT_TYPE.NOTIFICATION_CLASS, notificationClass))
            fail(`Notification Class ${notificationClass} isn't on this device.`);
        const limits = fieldsOf(raw.outOfRange);
        const settings = CheckEventEnrollmentAlgorithm(algorithm, raw, monitored, context);
        // That check has already turned its refusal into a result. Failing again with the same
        // sentence passes it on to the Checking around this one.
        if (!settings.ok) return fail(settings.error);
        // Checked and saved whatever the algorithm is, so both limits have to be numbers
        // throughout. Only their order is left to out-of-range, for which 20 and 20 is refused
        // because the low limit must be strictly lower.
        const outOfRange = {
            lowLimit: FiniteNumber(limits.lowLimit, 'Low_Limit'),
            highLimit: FiniteNumber(limits.highLimit, 'High_Limit'),
            deadband: FiniteNumber(limits.deadband, 'Deadband', 0),
            enableLowLimit: Bool(limits.enableLowLimit),
            enableHighLimit: Bool(limits.enableHighLimit),
        };
        if (outOfRange.deadband < 0) fail("Deadband can't be negative.");
        if (algorithm === 'out-of-range' && outOfRange.lowLimit >= outOfRange.highLimit)
            fail('Low_Limit must be below High_Limit.');
        return {
            algorithm,
            monitored,
            notificationClass,
            notifyType: Choice(raw.notifyType, 'Notify_Type', ['alarm', 'event'] as const),
            eventDetectionEnable: Bool(raw.eventDetectionEnable),
            eventEnable: ByTransitions(raw.eventEnable, Bool),
            timeDelay: Integer(raw.timeDelay, 'Time_Delay', 0, MAX_UNSIGNED),
            timeDelayNormal: isEmpty(raw.timeDelayNormal)
                ? null
                : Integer(raw.timeDelayNormal, 'Time_Delay_Normal', 0, MAX_UNSIGNED),
            outOfRange,
            alarmValue: Bool(raw.alarmValue),
            ...settings.value,
        };
    },
    'event-log': raw => ({ ...CheckLog(raw), ...(Bool(raw.enable) && { enable: true }) }),
    averaging: (raw, context) => ({
        referenced: CheckPropertyReference(raw.referenced, 'The averaged object', context),
        windowIntervalSeconds: Integer(raw.windowIntervalSeconds, 'Window_Interval', 1, MAX_UNSIGNED),
        windowSamples: Integer(raw.windowSamples, 'Window_Samples', 1, MAX_AVERAGING_WINDOW_SAMPLES),
    }),
    file: ({ readOnly, content }) => ({ readOnly: Bool(readOnly), content: CheckContent(content) }),
    channel: ({ valueType, references }, context) => ({
        valueType: Choice(valueType, 'The value type', SCHEDULE_VALUE_TYPES),
        references: CheckPropertyReferences(references, context),
    }),
    'life-safety-point': CheckModes,
    'life-safety-zone': ({ members, ...modes }, context) => ({
        ...CheckModes(modes),
        members: limited(members, MAX_DATES, `At most ${MAX_DATES} members.`).map((member, at) =>
            CheckObject(member, `Member ${at + 1}`, context),
        ),
    }),
    // Enabled unless a peer has switched it off.
    'audit-log': raw => ({ ...CheckLog(raw), ...(raw.enable === false && { enable: false }) }),
    // The limit here is MAX_ENTRIES, not the MAX_DATES that the members of a life safety zone
    // have.
    group: ({ members }, context) => ({
        members: limited(members, MAX_ENTRIES, `List_Of_Group_Members has at most ${MAX_ENTRIES} members.`).map((member, at) =>
            CheckGroupMember(member, `Member ${at + 1}`, context),
        ),
    }),
};

/** Without a context every object that the structure names counts as there. */
export function CheckStructure<T extends StackObjectType>(
    objectType: T,
    raw: unknown,
    context?: StructureContext,
): Checked<Structures[T]>;
/**
 * For callers that know the type only as text at run time; the result is then any of the
 * structures.
 */
export function CheckStructure(objectType: string, raw: unknown, context?: StructureContext): Checked<Structure>;
export function CheckStructure(objectType: string, raw: unknown, context = ALL_EXIST): Checked<Structure> {
    // Looks at own keys only, so a name such as 'constructor', which each object inherits, is
    // refused and not taken for a check.
    if (!Object.hasOwn(CHECKS, objectType)) return Refuse(`A ${objectType} has no structure.`);
    if (!isRecord(raw)) return Refuse('The structure must be an object.');
    return Checking<Structure>(() => CHECKS[objectType as StackObjectType](raw, context));
}
