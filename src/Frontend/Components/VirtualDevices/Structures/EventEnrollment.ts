/** What each algorithm of an Event Enrollment can watch, and how a change of algorithm carries over. */
import type {
    EventEnrollmentAlgorithm,
    EventEnrollmentSettings,
    EventEnrollmentStructure,
} from '../../../../Common/Records/ObjectStructures';
import { OBJECT_TYPE, PROPERTY } from '../../../../Enumerations/Identifiers';
import { firstProperty, ofTypes, type StructureObject } from './Edits';

type Criteria = NonNullable<EventEnrollmentSettings['changeOfValue']>['criteria'];

/**
 * Builds the settings of all four algorithms anew at each call, of which WithAlgorithm takes one.
 * The setpoint is the first analog object's Present_Value, or that of Analog Value 0 when there is
 * none.
 */
export const EventEnrollmentDefaults = (reals: readonly StructureObject[] = []): Required<EventEnrollmentSettings> => ({
    floatingLimit: {
        setpoint: firstProperty(reals) ?? {
            objectType: OBJECT_TYPE.ANALOG_VALUE,
            objectInstance: 0,
            propertyIdentifier: PROPERTY.PRESENT_VALUE,
        },
        lowDiffLimit: 5,
        highDiffLimit: 5,
        deadband: 1,
    },
    unsignedRange: { lowLimit: 0, highLimit: 100 },
    changeOfValue: { criteria: 'increment', increment: 1, bitmask: [false, false, false, true] },
    changeOfStatusFlags: { selectedFlags: [true, true, false, true] },
});

/** Where the settings of an algorithm stand; the other two have theirs always. */
const SETTINGS: Partial<Record<EventEnrollmentAlgorithm, keyof EventEnrollmentSettings>> = {
    'floating-limit': 'floatingLimit',
    'unsigned-range': 'unsignedRange',
    'change-of-value': 'changeOfValue',
    'change-of-status-flags': 'changeOfStatusFlags',
};

export const RealsOf = (objects: readonly StructureObject[]) => ofTypes(objects, 'analog-input', 'analog-output', 'analog-value');

/**
 * The criteria count only under change-of-value. A bitmask left from earlier has no effect on the
 * other algorithms.
 */
export const WatchesStatusFlags = (algorithm: EventEnrollmentAlgorithm, criteria: Criteria): boolean =>
    algorithm === 'change-of-status-flags' || (algorithm === 'change-of-value' && criteria === 'bitmask');

export function WatchableFor(
    objects: readonly StructureObject[],
    algorithm: EventEnrollmentAlgorithm,
    criteria: Criteria,
): StructureObject[] {
    // In BACnet, Notification Class and Device objects have no Status_Flags to watch.
    if (WatchesStatusFlags(algorithm, criteria))
        return objects.filter(({ objectType }) => !['notification-class', 'device'].includes(objectType));
    if (algorithm === 'change-of-state') return ofTypes(objects, 'binary-input', 'binary-output', 'binary-value');
    if (algorithm === 'unsigned-range') return ofTypes(objects, 'positive-integer-value');
    // Floating-limit and change-of-value by increment end here.
    if (algorithm !== 'out-of-range') return RealsOf(objects);
    const others = ['large-analog-value', 'integer-value', 'positive-integer-value'];
    // The result keeps the order of the device's objects, not of the types named here, and that
    // order decides which one FirstWatchable picks.
    return ofTypes(objects, 'analog-input', 'analog-output', 'analog-value', ...others);
}

/** The first object that can be watched; without one it stays as it is. */
export const FirstWatchable = (
    { monitored }: EventEnrollmentStructure,
    objects: readonly StructureObject[],
    algorithm: EventEnrollmentAlgorithm,
    criteria: Criteria,
) => firstProperty(WatchableFor(objects, algorithm, criteria), WatchesStatusFlags(algorithm, criteria)) ?? monitored;

/** The settings that an algorithm had before stay; a first time starts from the defaults. */
export function WithAlgorithm(
    structure: EventEnrollmentStructure,
    objects: readonly StructureObject[],
    algorithm: EventEnrollmentAlgorithm,
): EventEnrollmentStructure {
    const name = SETTINGS[algorithm];
    const reals = RealsOf(objects);
    const next: EventEnrollmentStructure = { ...structure, algorithm };
    // Fills in only missing settings, so a deadband of 7 survives a change to out-of-range and
    // back. It writes to the copy and leaves the structure passed in as it was.
    if (name && !structure[name]) Object.assign(next, { [name]: EventEnrollmentDefaults(reals)[name] });
    // Without a number to watch, the flags are left.
    if (algorithm === 'change-of-value' && next.changeOfValue?.criteria === 'increment' && reals.length === 0)
        next.changeOfValue = { ...next.changeOfValue, criteria: 'bitmask' };
    // Must come after the criteria are settled, as they decide between value and flags. With
    // Binary Value 2 as the only object, the criteria become bitmask and its Status_Flags are
    // watched. The choice is made anew even if the former object would still do.
    next.monitored = FirstWatchable(structure, objects, algorithm, next.changeOfValue?.criteria ?? 'increment');
    return next;
}
