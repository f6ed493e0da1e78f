/**
 * What is saved of the lists, logs and alarm settings that the protocol layer holds for an object. The field names are keys of the
 * configuration file. Objects that a structure names lie on the same device.
 */

/** Calendar years, 0 for any; 255 for any month, day or weekday. Months 13 and 14 and days 32 to 34 are the standard's patterns. */
export interface DateFields {
    year: number;
    month: number;
    day: number;
    /** 1 Monday to 7 Sunday. The bounds of a range have one only where a peer has written it. */
    weekday?: number;
}

export interface TimeFields {
    hour: number;
    minute: number;
    second: number;
    hundredthSecond: number;
}

export type CalendarEntry =
    | { kind: 'date'; date: DateFields }
    | { kind: 'range'; start: DateFields; end: DateFields }
    | { kind: 'weekNDay'; month: number; weekOfMonth: number; dayOfWeek: number };

export interface TimeValue {
    time: TimeFields;
    /** Null relinquishes. */
    value: number | boolean | null;
}

export interface ObjectIdentity {
    objectType: number;
    objectInstance: number;
}

export interface ObjectPropertyReference extends ObjectIdentity {
    propertyIdentifier: number;
}

/** To-offnormal, to-fault and to-normal, in this order. */
export type ByTransition<T> = [T, T, T];

export interface Recipient {
    /** Seven times "0" or "1", Monday first. */
    validDays: string;
    from: TimeFields;
    to: TimeFields;
    /** A recipient has either a device instance or an address. */
    deviceInstance?: number;
    address?: { networkNumber: number; macAddress: string };
    processIdentifier: number;
    confirmed: boolean;
    transitions: ByTransition<boolean>;
}

export interface GroupMemberProperty {
    propertyIdentifier: number;
    arrayIndex?: number;
}

export interface GroupMember extends ObjectIdentity {
    properties: GroupMemberProperty[];
}

export type ScheduleValueType = 'real' | 'unsigned' | 'boolean' | 'enumerated';

export interface ScheduleException {
    period: CalendarEntry | { kind: 'calendar'; instance: number };
    /** 1 is the highest. */
    priority: number;
    values: TimeValue[];
}

export interface ScheduleStructure {
    valueType: ScheduleValueType;
    default: number | boolean;
    /** Seven days, Monday first, each in ascending time. */
    weekly: TimeValue[][];
    exceptions: ScheduleException[];
    /** Null is an open end. */
    effectivePeriod: { start: DateFields | null; end: DateFields | null };
    priorityForWriting: number;
    references: ObjectPropertyReference[];
}

export interface CalendarStructure {
    dateList: CalendarEntry[];
}

export interface NotificationClassStructure {
    priority: ByTransition<number>;
    ackRequired: ByTransition<boolean>;
    recipients: Recipient[];
}

export interface TrendLogStructure {
    logged: ObjectPropertyReference;
    bufferSize: number;
    loggingType: 'polled' | 'cov';
    logIntervalSeconds: number;
    enable: boolean;
    stopWhenFull: boolean;
}

export type EventEnrollmentAlgorithm =
    'out-of-range' | 'change-of-state' | 'floating-limit' | 'unsigned-range' | 'change-of-value' | 'change-of-status-flags';

export interface OutOfRangeSettings {
    lowLimit: number;
    highLimit: number;
    deadband: number;
    enableLowLimit: boolean;
    enableHighLimit: boolean;
}

/** The algorithms that have a block of their own; a structure holds the one of its algorithm alone. */
export interface EventEnrollmentSettings {
    floatingLimit?: { setpoint: ObjectPropertyReference; lowDiffLimit: number; highDiffLimit: number; deadband: number };
    unsignedRange?: { lowLimit: number; highLimit: number };
    changeOfValue?: { criteria: 'increment' | 'bitmask'; increment: number; bitmask: boolean[] };
    /** In-alarm, fault, overridden, out-of-service. */
    changeOfStatusFlags?: { selectedFlags: boolean[] };
}

/** What intrinsic and enrolled reporting share. */
interface AlarmReporting {
    /** The instance of a Notification Class. */
    notificationClass: number;
    notifyType: 'alarm' | 'event';
    eventEnable: ByTransition<boolean>;
    /** Seconds. */
    timeDelay: number;
    /** Null for the same as `timeDelay`. */
    timeDelayNormal: number | null;
}

export interface EventEnrollmentStructure extends AlarmReporting, EventEnrollmentSettings {
    algorithm: EventEnrollmentAlgorithm;
    monitored: ObjectPropertyReference;
    eventDetectionEnable: boolean;
    /** This and `alarmValue` are there whatever the algorithm. */
    outOfRange: OutOfRangeSettings;
    alarmValue: boolean;
}

export interface LogStructure {
    bufferSize: number;
    /** Where it is absent, an Audit Log logs and an Event Log doesn't. */
    enable?: boolean;
}

export interface AveragingStructure {
    referenced: ObjectPropertyReference;
    windowIntervalSeconds: number;
    windowSamples: number;
}

export interface FileStructure {
    readOnly: boolean;
    /** Base64. */
    content: string;
}

export interface ChannelStructure {
    valueType: ScheduleValueType;
    references: ObjectPropertyReference[];
}

export interface LifeSafetyPointStructure {
    acceptedModes: number[];
    /** As a peer has set it. */
    mode?: number;
}

export interface LifeSafetyZoneStructure extends LifeSafetyPointStructure {
    members: ObjectIdentity[];
}

export interface GroupStructure {
    members: GroupMember[];
}

export interface Structures {
    schedule: ScheduleStructure;
    calendar: CalendarStructure;
    'notification-class': NotificationClassStructure;
    'trend-log': TrendLogStructure;
    'event-enrollment': EventEnrollmentStructure;
    'event-log': LogStructure;
    averaging: AveragingStructure;
    file: FileStructure;
    channel: ChannelStructure;
    'life-safety-point': LifeSafetyPointStructure;
    'life-safety-zone': LifeSafetyZoneStructure;
    'audit-log': LogStructure;
    group: GroupStructure;
}

export type StackObjectType = keyof Structures;
export type Structure = Structures[StackObjectType];

/** The types whose structure can't do without another object's property: a new one takes it from its device. */
export type ObservingObjectType = {
    [T in StackObjectType]: ObjectPropertyReference extends Structures[T][keyof Structures[T]] ? T : never;
}[StackObjectType];

/** How a value object reports its own alarms (clause 13.2). */
export interface IntrinsicReporting extends AlarmReporting {
    /** Of the analog types. */
    outOfRange?: OutOfRangeSettings;
    /** A flag for the binary types, a state for the multi-state ones. */
    alarmValue?: boolean | number;
}

export type IntrinsicAlgorithm = 'out-of-range' | 'change-of-state-boolean' | 'change-of-state-state';

/** Beyond these the saved lists don't go. */
export const MAX_ENTRIES = 64;
export const MAX_GROUP_PROPERTIES = 16;
export const MAX_TRENDLOG_BUFFER = 10000;
export const MAX_AVERAGING_WINDOW_SAMPLES = 1000;
export const MAX_LIFE_SAFETY_MODE = 14;
export const MAX_FILE_BYTES = 65536;
