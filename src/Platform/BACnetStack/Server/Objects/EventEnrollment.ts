/*
 * Holds Event Enrollment objects, which watch a property by an algorithm, and gives the functions
 * that set them up. There are two ways: a call that brings its algorithm along creates the whole
 * object at once, while AddEventEnrollmentObject creates it with an event type only and a
 * SetIntrinsic call supplies the algorithm later. For a floating limit, the setpoint has to be set
 * between the two. Both ways end in the change method of the object's Reporting, and the rows read
 * their values back from it.
 */
import { enumerated, HIGHEST_INSTANCE } from '../../Codec/Primitives';
import { deviceObjectPropertyReference } from '../../Types/Common';
import { eventParameter } from '../../Types/Events';
import {
    changeOfBits,
    changeOfState,
    changeOfStatusFlags,
    changeOfValue,
    eventTypes,
    floatingLimit,
    unsignedRange,
    type Algorithm,
    type PropertyReference,
} from '../Alarms/Algorithms';
import {
    areReal,
    areUnsigned,
    delaysOf,
    outOfRangeOf,
    placeOf,
    termsOf,
    type Band,
    type Common,
    type Delays,
    type Place,
} from '../Alarms/Arguments';
import { Reporting, type Terms } from '../Alarms/Reporting';
import { EVENT_ENROLLMENT, isWhole } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { heldType, value, type Building } from '../Properties/HeldType';

interface EventEnrollment {
    /**
     * Holds the terms and, once there is an algorithm, the detection; both are replaced through
     * its change method.
     */
    readonly reporting: Reporting;
    /** Its algorithm may still have to come. */
    eventType: number;
    /** Of a floating limit. */
    setpoint: PropertyReference | undefined;
}

const MOST_BITS = 32;
/**
 * The highest number that four flags make, 15; larger ones are refused. Bit 0 is the first flag,
 * so 5 selects the first and the third.
 */
const ALL_FLAGS = 0b1111;
/** Event types that `AddEventEnrollmentObject` makes without their algorithm. */
const separateAlgorithms: readonly number[] = [
    eventTypes.changeOfValue,
    eventTypes.floatingLimit,
    eventTypes.unsignedRange,
    eventTypes.changeOfStatusFlags,
];

/** What an object has that nobody has set up yet. */
const unset: Terms = {
    monitored: { objectIdentifier: { type: 0, instance: HIGHEST_INSTANCE }, propertyIdentifier: properties.presentValue },
    notificationClass: 0,
    notifyType: 0,
    isDetecting: false,
    eventEnable: [false, false, false],
};

/** Clause 12.12. */
export const eventEnrollment = heldType<EventEnrollment>({
    type: EVENT_ENROLLMENT,
    begin(object, hosting) {
        const reporting = new Reporting(object, hosting, unset);
        // The object and its state share one Reporting, so what the functions here change is also
        // seen by code that knows only the object.
        object.reporting = reporting;
        return { reporting, eventType: eventTypes.none, setpoint: undefined };
    },
    rows: {
        [properties.eventType]: value(enumerated, ({ state }) => state.eventType),
        [properties.objectPropertyReference]: value(
            deviceObjectPropertyReference,
            ({ state }) => state.reporting.terms.monitored,
        ),
        [properties.eventParameters]: value(eventParameter, ({ state: { reporting } }) => {
            // Without an algorithm there is no detection, and the parameters read as none, even
            // though eventType may already name a type.
            const { detection, terms } = reporting;
            return detection?.algorithm.parameters(detection.timeDelay, terms.monitored) ?? { none: null };
        }),
        [properties.reliability]: value(enumerated, ({ state }) => state.reporting.ownReliability),
    },
});

export function eventEnrollmentFunctions(building: Building) {
    /** The whole object in one call; between what all enrollments have and the delays stand the algorithm's parameters. */
    function withAlgorithm<P extends unknown[]>(algorithmOf: (...parameters: P) => Algorithm | undefined) {
        // The arguments are taken apart by count: 3 for the place, 6 for what all enrollments
        // have, then the algorithm's own, and 3 delays at the end. The casts hide a mismatch, so a
        // change to the length of Place, Common or Delays needs the same change in the slices.
        return (device: number, instance: number, ...rest: [...Place, ...Common, ...P, ...Delays]): boolean => {
            const terms = termsOf(placeOf(rest.slice(0, 3) as Place), rest.slice(3, 9) as Common);
            // With one parameter this is rest[9] alone, with five it is rest[9] to rest[13]. The
            // delays are counted from the end, so an argument left out would push a parameter of
            // the algorithm into them.
            const algorithm = algorithmOf(...(rest.slice(9, -3) as P));
            const delays = delaysOf(rest.slice(-3) as Delays);
            // All parts are checked before create is called, so a refused call leaves no object
            // behind.
            if (!terms || !algorithm || !delays) return false;
            return building.create(eventEnrollment, device, instance, ({ state }) => {
                state.eventType = algorithm.eventType;
                state.reporting.change(terms, { algorithm, ...delays });
            });
        };
    }

    /** What `AddEventEnrollmentObject` has left open. The same calls name other types for intrinsic reporting. */
    function algorithm<P extends unknown[]>(algorithmOf: (state: EventEnrollment, ...parameters: P) => Algorithm | undefined) {
        // Here the on/off flag comes last and the delays before it: for a change of value, rest is
        // the increment, three delays and the flag, which leaves the increment alone for the
        // algorithm.
        return (device: number, type: number, instance: number, ...rest: [...P, ...Delays, isOn: boolean]): boolean => {
            const delays = delaysOf(rest.slice(-4, -1) as Delays);
            if (!delays || type !== EVENT_ENROLLMENT) return false;
            return building.change(eventEnrollment, device, instance, ({ state }) => {
                // Made inside the change and not before it, because a floating limit takes its
                // setpoint from the state.
                const algorithm = algorithmOf(state, ...(rest.slice(0, -4) as P));
                // Catches two cases: parameters that made no algorithm, since undefined equals no
                // event type, and an algorithm of another type than the object was created with.
                if (algorithm?.eventType !== state.eventType) return false;
                const { reporting, setpoint } = state;
                // The terms stay as they are and only the detection is replaced, or removed when
                // the flag is false. Switching off still needs valid parameters, as they have been
                // checked by now.
                reporting.change(reporting.terms, rest.at(-1) ? { algorithm, setpoint, ...delays } : undefined);
                return true;
            });
        };
    }

    return {
        AddEventEnrollmentObjectWithOutOfRangeAlgorithm: withAlgorithm((...band: Band) => outOfRangeOf(band)),
        AddEventEnrollmentObjectWithChangeOfStateAlgorithm: withAlgorithm((alarmValue: boolean) =>
            changeOfState(Number(Boolean(alarmValue))),
        ),
        AddEventEnrollmentObjectWithChangeOfValueAlgorithm: withAlgorithm((bitmask: readonly boolean[]) => {
            // An empty mask or one of more than 32 bits makes no algorithm, and withAlgorithm then
            // returns false.
            const isMask = Array.isArray(bitmask) && bitmask.length > 0 && bitmask.length <= MOST_BITS;
            return isMask ? changeOfBits(bitmask.map(Boolean)) : undefined;
        }),

        /** For the event types whose algorithm comes with a call of its own. */
        AddEventEnrollmentObject(device: number, instance: number, eventType: number, ...rest: [...Place, ...Common]): boolean {
            // No algorithm or delays follow here, so the second slice runs to the end.
            const terms = termsOf(placeOf(rest.slice(0, 3) as Place), rest.slice(3) as Common);
            // Another event type would be left without detection, because no SetIntrinsic call
            // here makes an algorithm for it.
            if (!terms || !separateAlgorithms.includes(eventType)) return false;
            return building.create(eventEnrollment, device, instance, ({ state }) => {
                state.eventType = eventType;
                // Leaves the object without detection until a SetIntrinsic call brings the
                // algorithm and its delays.
                state.reporting.change(terms, undefined);
            });
        },

        SetIntrinsicFloatingLimitAlgorithm: algorithm(
            (
                { setpoint },
                _start: number,
                lowDiff: number,
                highDiff: number,
                deadband: number,
                _isLow: boolean,
                _isHigh: boolean,
            ) =>
                setpoint && areReal(lowDiff, highDiff, deadband) && Math.min(lowDiff, highDiff, deadband) >= 0
                    ? floatingLimit(lowDiff, highDiff, deadband, setpoint)
                    : undefined,
        ),
        SetIntrinsicUnsignedRangeAlgorithm: algorithm(
            (_state, low: number, high: number, _deadband: number, _isLow: boolean, _isHigh: boolean) =>
                areUnsigned(low, high) ? unsignedRange(low, high) : undefined,
        ),
        SetIntrinsicChangeOfValueAlgorithm: algorithm((_state, increment: number) =>
            areReal(increment) && increment >= 0 ? changeOfValue(increment) : undefined,
        ),
        SetIntrinsicChangeOfStatusFlagsAlgorithm: algorithm((_state, flags: number) =>
            isWhole(flags, ALL_FLAGS) ? changeOfStatusFlags([0, 1, 2, 3].map(bit => ((flags >> bit) & 1) === 1)) : undefined,
        ),

        /** Where the setpoint of a floating limit is read; it comes before its algorithm. */
        SetEventEnrollmentAlgorithmPropertyReference(device: number, instance: number, ...place: Place): boolean {
            const setpoint = placeOf(place);
            return building.change(eventEnrollment, device, instance, ({ state }) => {
                if (!setpoint || state.eventType !== eventTypes.floatingLimit) return false;
                // Only the state takes the setpoint. A detection that is already in place keeps
                // the one it was made with until the floating limit algorithm is set again.
                state.setpoint = setpoint;
                return true;
            });
        },
    };
}
