/*
 * Decides when a monitored value changes its event state and describes that change for
 * notifications. Each factory turns its limits or masks into an Algorithm whose next() judges an
 * observation, whose values() fills the notification and whose parameters() gives the
 * configuration back. The algorithms hold no state: the current state, the last reported value and
 * the setpoint come in with each call, and waiting for the time delay is left to the caller. The
 * three range algorithms share one band check, to which they give fixed limits or limits around a
 * setpoint.
 */
import { propertyRecord } from '../../../../Enumerations/Lookup';
import { numberIn, type ApplicationValue } from '../../Codec/ApplicationValue';
import type { ValueOf } from '../../Codec/Type';
import type { deviceObjectPropertyReference } from '../../Types/Common';
import type { eventParameter, eventValues } from '../../Types/Events';
import { propertyStateTag } from '../../Types/PropertyStates';
import { hasMovedBy } from '../Subscriptions/Increments';

/** BACnetEventState. */
export const eventStates = { normal: 0, fault: 1, offnormal: 2, highLimit: 3, lowLimit: 4 } as const;
export type EventState = (typeof eventStates)[keyof typeof eventStates];

/** BACnetEventType. */
export const eventTypes = {
    changeOfState: 1,
    changeOfValue: 2,
    floatingLimit: 4,
    outOfRange: 5,
    unsignedRange: 11,
    changeOfStatusFlags: 18,
    changeOfReliability: 19,
    none: 20,
} as const;

export type PropertyReference = ValueOf<typeof deviceObjectPropertyReference>;

/** What an algorithm looks at. */
export interface Observation {
    readonly value: ApplicationValue;
    /** The monitored value at the last transition, and before the first one that of the first look. */
    readonly last: ApplicationValue;
    /**
     * Read by floatingLimit alone; the other algorithms ignore it.
     */
    readonly setpoint: number;
}

/** What a notification tells beside it. */
export interface Surroundings {
    readonly statusFlags: boolean[];
    /**
     * Needed by changeOfState, which looks up the datatype of this property to label the state.
     */
    readonly monitored: PropertyReference;
    /** Present_Value of the monitored object, where it has a short one. */
    readonly presentValue: Uint8Array | undefined;
}

/**
 * The target may equal the present state: a change of value goes from normal to normal, and other
 * status flags from offnormal to offnormal. Only undefined in its place means that nothing
 * happens.
 */
export interface Transition {
    readonly to: EventState;
    /** Time_Delay doesn't hold it up. */
    readonly isImmediate?: boolean;
}

/** One of the event algorithms of clause 13.3 with its parameters; the delays are the same for all. */
export interface Algorithm {
    readonly eventType: number;
    /** The transition that the observation calls for. */
    next(state: EventState, observed: Observation): Transition | undefined;
    /**
     * Takes both states because a return to normal still has to name the limit that had been
     * exceeded, which only the state it came from can tell.
     */
    values(from: EventState, to: EventState, observed: Observation, around: Surroundings): ValueOf<typeof eventValues>;
    /** As Event_Parameters has them. */
    parameters(timeDelay: number, monitored: PropertyReference): ValueOf<typeof eventParameter>;
}

const { normal, offnormal, highLimit, lowLimit } = eventStates;

/** As a REAL, which is all that most notifications have for it. */
const realIn = (value: ApplicationValue) => Math.fround(numberIn(value) ?? 0);
/**
 * For unsigned fields: 61.9 becomes 61, and a negative value or one that isn't a number becomes 0.
 */
const wholeIn = (value: ApplicationValue) => Math.max(0, Math.trunc(numberIn(value) ?? 0));

interface Band {
    low: number;
    high: number;
    /** Undefined: a value at the limit itself has come back. */
    deadband: number | undefined;
    /**
     * A disabled side raises no alarm, and it ends one that already stands.
     */
    isLowEnabled: boolean;
    isHighEnabled: boolean;
}

/**
 * Limits are exclusive on the way out: with 10 to 30, the value 30 is normal and 30.5 is high. A
 * value that isn't a number leaves the state as it is.
 */
function nextOfBand(state: EventState, observed: ApplicationValue, band: Band): Transition | undefined {
    const { low, high, deadband, isLowEnabled, isHighEnabled } = band;
    const value = numberIn(observed);
    if (value === undefined) return undefined;
    if (state === normal) {
        if (isHighEnabled && value > high) return { to: highLimit };
        return isLowEnabled && value < low ? { to: lowLimit } : undefined;
    }
    // States other than normal and highLimit are treated as low. An alarm can't jump to the
    // opposite side: from highLimit a value of 5 first gives normal, and only a later call gives
    // lowLimit.
    const isHigh = state === highLimit;
    // The side was disabled while its alarm stood, so the alarm ends without waiting, wherever the
    // value is.
    if (!(isHigh ? isHighEnabled : isLowEnabled)) return { to: normal, isImmediate: true };
    // With a high limit of 30 and a deadband of 1 the value must fall below 29, so 29 itself keeps
    // the alarm. Without a deadband, 30 is enough.
    const isBack =
        deadband === undefined
            ? isHigh
                ? value <= high
                : value >= low
            : isHigh
              ? value < Math.fround(high - deadband)
              : value > Math.fround(low + deadband);
    return isBack ? { to: normal } : undefined;
}

const isHighSide = (from: EventState, to: EventState) => from === highLimit || to === highLimit;

/** Limits are REAL on the wire, so they are compared as such. */
export function outOfRange(
    lowLimit: number,
    highLimit: number,
    deadband: number,
    isLowEnabled = true,
    isHighEnabled = true,
): Algorithm {
    // 30.1 becomes the nearest REAL, about 30.1000004. Compared with the unrounded 30.1, a value
    // that arrives as REAL 30.1 would already seem to exceed it.
    const [low, high, band] = [lowLimit, highLimit, deadband].map(Math.fround) as [number, number, number];
    return {
        eventType: eventTypes.outOfRange,
        next: (state, { value }) => nextOfBand(state, value, { low, high, deadband: band, isLowEnabled, isHighEnabled }),
        values: (from, to, { value }, { statusFlags }) => ({
            outOfRange: {
                exceedingValue: realIn(value),
                statusFlags,
                deadband: band,
                exceededLimit: isHighSide(from, to) ? high : low,
            },
        }),
        parameters: timeDelay => ({ outOfRange: { timeDelay, lowLimit: low, highLimit: high, deadband: band } }),
    };
}

/**
 * The limits aren't rounded to REAL, which can't hold each whole number above 16777216.
 */
export function unsignedRange(low: number, high: number): Algorithm {
    const band = { low, high, deadband: undefined, isLowEnabled: true, isHighEnabled: true };
    return {
        eventType: eventTypes.unsignedRange,
        next: (state, { value }) => nextOfBand(state, value, band),
        values: (from, to, { value }, { statusFlags }) => ({
            unsignedRange: {
                exceedingValue: wholeIn(value),
                statusFlags,
                exceededLimit: isHighSide(from, to) ? high : low,
            },
        }),
        parameters: timeDelay => ({ unsignedRange: { timeDelay, lowLimit: low, highLimit: high } }),
    };
}

/** The limits lie around a setpoint that may move. */
export function floatingLimit(
    lowDiffLimit: number,
    highDiffLimit: number,
    deadband: number,
    setpointReference: PropertyReference,
): Algorithm {
    const [lowDiff, highDiff, band] = [lowDiffLimit, highDiffLimit, deadband].map(Math.fround) as [number, number, number];
    return {
        eventType: eventTypes.floatingLimit,
        // The band is worked out anew at each look, so a moving setpoint alone can raise or end an
        // alarm: with 4 above it, going from 20 to 19 lowers the limit from 24 to 23. The result
        // is rounded again because the sum of two REALs need not be one.
        next: (state, { value, setpoint }) =>
            nextOfBand(state, value, {
                low: Math.fround(setpoint - lowDiff),
                high: Math.fround(setpoint + highDiff),
                deadband: band,
                isLowEnabled: true,
                isHighEnabled: true,
            }),
        // errorLimit is the permitted distance from the setpoint, not the limit that results from
        // it.
        values: (from, to, { value, setpoint }, { statusFlags }) => ({
            floatingLimit: {
                referenceValue: realIn(value),
                statusFlags,
                setpointValue: Math.fround(setpoint),
                errorLimit: isHighSide(from, to) ? highDiff : lowDiff,
            },
        }),
        parameters: timeDelay => ({
            floatingLimit: { timeDelay, setpointReference, lowDiffLimit: lowDiff, highDiffLimit: highDiff, deadband: band },
        }),
    };
}

/** With one value that is off-normal; a flag counts as 0 or 1. */
export function changeOfState(alarmValue: number): Algorithm {
    // The tag says which kind of state the number is, such as BinaryPV, and comes from the
    // datatype of the monitored property. A property without a record is looked up under an empty
    // name.
    const stateOf = ({ objectIdentifier, propertyIdentifier }: PropertyReference, value: number) => ({
        tag: propertyStateTag(propertyRecord(objectIdentifier.type, propertyIdentifier)?.ReducedDatatype ?? ''),
        value,
    });
    return {
        eventType: eventTypes.changeOfState,
        next(state, { value }) {
            const isAlarm = numberIn(value) === alarmValue;
            // The two sides agree in just two cases: alarm value while normal, or another value
            // while not normal. A value that isn't a number never equals the alarm value, so it
            // ends a standing alarm.
            return isAlarm === (state === normal) ? { to: isAlarm ? offnormal : normal } : undefined;
        },
        values: (_from, _to, { value }, { statusFlags, monitored }) => ({
            changeOfState: { newState: stateOf(monitored, wholeIn(value)), statusFlags },
        }),
        parameters: (timeDelay, monitored) => ({
            changeOfState: { timeDelay, listOfValues: [stateOf(monitored, alarmValue)] },
        }),
    };
}

/** Normal at all times: each change by the increment is an event. */
export function changeOfValue(increment: number): Algorithm {
    const step = Math.fround(increment);
    return {
        eventType: eventTypes.changeOfValue,
        // Since last moves only with a transition, small steps add up: with an increment of 0.1,
        // 20 to 20.05 is silent, and 20.1 is then told.
        next(_state, { value, last }) {
            const [now, before] = [numberIn(value), numberIn(last)];
            // An unmoved value is no event, whatever the increment is, 0 included.
            if (now === undefined || before === undefined || now === before) return undefined;
            return hasMovedBy(step, before, now) ? { to: normal } : undefined;
        },
        values: (_from, _to, { value }, { statusFlags }) => ({
            changeOfValue: { newValue: { changedValue: realIn(value) }, statusFlags },
        }),
        parameters: timeDelay => ({
            changeOfValue: { timeDelay, covCriteria: { referencedPropertyIncrement: step } },
        }),
    };
}

/**
 * Datatype 8 is the BACnet bit string; other values have no bits to compare.
 */
const bitsIn = ({ datatype, value }: ApplicationValue) => (datatype === 8 ? value : undefined);

export function changeOfBits(bitmask: boolean[]): Algorithm {
    return {
        eventType: eventTypes.changeOfValue,
        next(_state, { value, last }) {
            const [now, before] = [bitsIn(value), bitsIn(last)];
            // Only positions set in the mask count, so a bit beyond the mask's end can change
            // unnoticed. Both values must be bit strings, or there is no event.
            const hasChanged = now && before && bitmask.some((isWatched, bit) => isWatched && now[bit] !== before[bit]);
            return hasChanged ? { to: normal } : undefined;
        },
        // The assertion relies on next(), which calls for a transition only after it has found
        // bits in this value.
        values: (_from, _to, { value }, { statusFlags }) => ({
            changeOfValue: { newValue: { changedBits: bitsIn(value)! }, statusFlags },
        }),
        parameters: timeDelay => ({ changeOfValue: { timeDelay, covCriteria: { bitmask } } }),
    };
}

export function changeOfStatusFlags(selectedFlags: boolean[]): Algorithm {
    // As long as the mask, with unselected and absent bits as false. A value that isn't a bit
    // string therefore looks like one without flags and counts as normal.
    const selected = (value: ApplicationValue) => selectedFlags.map((isSelected, bit) => isSelected && !!bitsIn(value)?.[bit]);
    return {
        eventType: eventTypes.changeOfStatusFlags,
        next(state, { value, last }) {
            const flags = selected(value);
            // Alarm means at least one selected flag. With 0110 selected, 0100 leaves normal, and
            // 1000 returns to it because its only flag isn't selected.
            if (flags.includes(true) === (state === normal)) return { to: state === normal ? offnormal : normal };
            const before = selected(last);
            // Other flags than those that were reported are an event of their own.
            const hasChanged = state !== normal && flags.some((flag, bit) => flag !== before[bit]);
            return hasChanged ? { to: offnormal, isImmediate: true } : undefined;
        },
        // Gives the flags as they are, unselected ones included, where next() compares only the
        // selected ones.
        values: (_from, _to, { value }, { presentValue }) => ({
            changeOfStatusFlags: { presentValue, referencedFlags: bitsIn(value) ?? [] },
        }),
        parameters: timeDelay => ({ changeOfStatusFlags: { timeDelay, selectedFlags } }),
    };
}
