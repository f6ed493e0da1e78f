/** Value objects that report their own alarms (clause 13.2): which can, their checked settings, and the stack's calls for them. */
import type {
    ByTransition,
    IntrinsicAlgorithm,
    IntrinsicReporting,
    OutOfRangeSettings,
} from '../../../Common/Records/ObjectStructures';
import { isRecord } from '../../../Common/Unknown';
import type { BACnetStack } from '../../contracts';
import { Checking, fail, fieldsOf, FiniteNumber, Integer, isEmpty, listOf, MAX_OBJECT_INSTANCE } from './structures/FieldChecks';
import { NOTIFY_TYPE } from './structures/EventEnrollmentBuild';
import { log, StackBuilder } from './structures/StackBuilder';
import { IsWhole, Refuse, type Checked } from './ValueChecks';

/**
 * Upper bound for both Time_Delay and Time_Delay_Normal; either may be 0.
 */
const MAX_TIME_DELAY = 3600;
/**
 * Stands in for the state count when the context gives none, or 0, as happens when Apply checks a
 * stored setting.
 */
const MAX_STATES = 65535;

/**
 * The algorithm found here also picks the reader in SETTINGS, so a new kind of algorithm needs an
 * entry there too.
 */
const ALGORITHMS: Readonly<Record<string, IntrinsicAlgorithm>> = {
    'analog-input': 'out-of-range',
    'analog-output': 'out-of-range',
    'analog-value': 'out-of-range',
    'binary-input': 'change-of-state-boolean',
    'binary-output': 'change-of-state-boolean',
    'binary-value': 'change-of-state-boolean',
    'multi-state-input': 'change-of-state-state',
    'multi-state-output': 'change-of-state-state',
    'multi-state-value': 'change-of-state-state',
};

/** Null for a type that can't report its own alarms. */
export const AlgorithmFor = (objectType: string): IntrinsicAlgorithm | null =>
    Object.hasOwn(ALGORITHMS, objectType) ? ALGORITHMS[objectType]! : null;

/**
 * What the check has to know of the device around the object. An interactive caller can look the
 * class up, while Apply answers yes for any class.
 */
export interface IntrinsicContext {
    notificationClassExists(instance: number): boolean;
    /** The object's Number_Of_States. */
    numberOfStates?: number | undefined;
}

/**
 * Only the boolean true and the exact text 'true' count as set. 1 and 'True' come out false.
 */
const flag = (raw: unknown) => raw === true || raw === 'true';
/**
 * An absent flag counts as set, but null doesn't: undefined gives true, null gives false.
 */
const flagOrSet = (raw: unknown) => raw === undefined || flag(raw);

/**
 * Reads both limits even when one of them is turned off, so the result holds two finite numbers in
 * either case. It reports through fail, and so belongs inside the Checking call of CheckIntrinsic.
 */
function CheckLimits(raw: unknown): OutOfRangeSettings {
    const limits = fieldsOf(raw);
    const lowLimit = FiniteNumber(limits.lowLimit, 'Low_Limit');
    const highLimit = FiniteNumber(limits.highLimit, 'High_Limit');
    const deadband = FiniteNumber(limits.deadband ?? 0, 'Deadband');
    if (deadband < 0) fail("Deadband can't be negative.");
    const [enableLowLimit, enableHighLimit] = [flagOrSet(limits.enableLowLimit), flagOrSet(limits.enableHighLimit)];
    // The order matters only while both limits are on. Low 80 with high 20 passes if one of them
    // is off, and 20 with 20 is refused if both are on.
    if (enableLowLimit && enableHighLimit && lowLimit >= highLimit) fail('Low_Limit must be below High_Limit.');
    if (!enableLowLimit && !enableHighLimit) fail('Turn on the high limit, the low limit, or both.');
    return { lowLimit, highLimit, deadband, enableLowLimit, enableHighLimit };
}

/**
 * One reader per algorithm, each returning just one of outOfRange and alarmValue. Apply tells from
 * the one that is present which stack call to make, so a reader must not fill both.
 */
const SETTINGS: Record<
    IntrinsicAlgorithm,
    (raw: Record<string, unknown>, numberOfStates: number) => Pick<IntrinsicReporting, 'outOfRange' | 'alarmValue'>
> = {
    'out-of-range': ({ outOfRange }) => ({ outOfRange: CheckLimits(outOfRange) }),
    'change-of-state-boolean': ({ alarmValue }) => ({ alarmValue: flag(alarmValue) }),
    'change-of-state-state': ({ alarmValue }, states) => ({ alarmValue: Integer(alarmValue, 'The alarm state', 1, states) }),
};

/** Equal settings come out with equal texts. */
export function CheckIntrinsic(objectType: string, raw: unknown, context: IntrinsicContext): Checked<IntrinsicReporting> {
    const algorithm = AlgorithmFor(objectType);
    if (!algorithm) return Refuse("This object type can't report its own alarms.");
    if (!isRecord(raw)) return Refuse('The alarm reporting settings are missing.');
    return Checking(() => {
        const notificationClass = Integer(raw.notificationClass, 'The Notification Class', 0, MAX_OBJECT_INSTANCE);
        // Asked only once the instance is a whole number in range, so the callback never gets raw
        // input.
        if (!context.notificationClassExists(notificationClass))
            fail(`Notification Class ${notificationClass} isn't on this device. Add it first.`);
        const timeDelay = Integer(raw.timeDelay ?? 0, 'Time_Delay', 0, MAX_TIME_DELAY);
        // Null is kept apart from 0: it means that no separate delay was given, whereas 0 is a
        // delay of its own. Apply passes the difference on as a flag.
        const timeDelayNormal = isEmpty(raw.timeDelayNormal)
            ? null
            : Integer(raw.timeDelayNormal, 'Time_Delay_Normal', 0, MAX_TIME_DELAY);
        // Entries missing from the list count as enabled through flagOrSet. If it holds only
        // false, the three transitions become false, true, true.
        const enabled = listOf(raw.eventEnable);
        // A notifyType other than 'event' becomes 'alarm' without an error. Building the record
        // afresh, in fixed key order, drops unknown fields of the input and is what makes equal
        // settings give equal texts.
        return {
            notificationClass,
            notifyType: raw.notifyType === 'event' ? 'event' : 'alarm',
            eventEnable: [0, 1, 2].map(transition => flagOrSet(enabled[transition])) as ByTransition<boolean>,
            timeDelay,
            timeDelayNormal,
            ...SETTINGS[algorithm](raw, context.numberOfStates || MAX_STATES),
        };
    });
}

/** Null for a setting that names none. */
export function NotificationClassOf(setting: unknown): number | null {
    const { notificationClass } = fieldsOf(setting);
    // Number('') and Number(null) are 0, which is a valid class instance, so an empty value is
    // turned into NaN first and ends as null. No range is applied here; CheckIntrinsic does that.
    const instance = isEmpty(notificationClass) ? NaN : Number(notificationClass);
    return IsWhole(instance, -Infinity, Infinity) ? instance : null;
}

/**
 * Sets an object's reporting, or with null switches it off, and answers the names of the calls that failed. The setting is as the
 * file has it, which a user may have edited.
 */
export function Apply(
    stack: BACnetStack,
    deviceInstance: number,
    type: number,
    objectType: string,
    objectInstance: number,
    setting: unknown,
): string[] {
    const on = new StackBuilder(stack, deviceInstance, type, objectInstance);
    const object = [deviceInstance, type, objectInstance] as const;
    // Switching off uses the same call and argument order as switching on: the two zeros fill the
    // places of the class and the notify type, and the first three falses those of the
    // transitions.
    if (setting === null || setting === undefined) {
        on.call('SetAlarmsAndEventsForObjectEnabled', ...object, 0, 0, false, false, false, false, false);
        return on.problems;
    }
    // Whether the class exists isn't asked here, and no state count is passed, so an alarm state
    // up to MAX_STATES gets through. Shape and ranges are still checked, as the setting may have
    // been edited by hand.
    const checked = CheckIntrinsic(objectType, setting, { notificationClassExists: () => true });
    // A refused setting reaches no stack call. The name returned stands among those of failed
    // calls, and the reason goes to the log.
    if (!checked.ok) {
        log.warn(`${objectType} ${objectInstance} on device ${deviceInstance} reports no alarms. ${checked.error}`);
        return ['CheckIntrinsic'];
    }
    const { notificationClass, notifyType, eventEnable, timeDelay, timeDelayNormal, outOfRange, alarmValue } = checked.value;
    // The stack takes Time_Delay_Normal as a flag and a number. A delay of 10 with none for normal
    // becomes 10, false, 0, true.
    const delays = [timeDelay, timeDelayNormal !== null, timeDelayNormal ?? 0, true] as const;
    const common = [notificationClass, NOTIFY_TYPE[notifyType], ...eventEnable] as const;
    on.call('SetAlarmsAndEventsForObjectEnabled', ...object, ...common, true, true);
    // The boolean case is told by typeof, not by truth, because false is a valid alarm value for a
    // binary object. A number is the alarm state of a multi-state object.
    if (outOfRange) {
        const { lowLimit, highLimit, deadband, enableLowLimit, enableHighLimit } = outOfRange;
        const limits = [lowLimit, highLimit, deadband, enableLowLimit, enableHighLimit] as const;
        on.call('SetIntrinsicOutOfRangeAlgorithm', ...object, ...limits, ...delays);
    } else if (typeof alarmValue === 'boolean') {
        on.call('SetIntrinsicChangeOfStateAlgorithmBool', ...object, alarmValue, ...delays);
    } else if (alarmValue !== undefined) {
        on.call('SetIntrinsicChangeOfStateAlgorithmUnsigned', ...object, alarmValue, ...delays);
    }
    return on.finish(objectType);
}
