/*
 * Builds the calls that make analog, binary and multistate objects report on their own
 * Present_Value. Enabling comes first, as it creates the object's `Reporting`; without one the
 * algorithm calls return false. After that each call replaces one half of it and hands the other
 * back unchanged: enabling sets the terms, an algorithm call the detection. An algorithm travels
 * together with the properties that show its parameters, so both come from the same numbers.
 */
import { OBJECT_TYPE } from '../../../../Enumerations/Identifiers';
import { bitString, enumerated, real, unsigned } from '../../Codec/Primitives';
import { encode } from '../../Codec/Type';
import type { HeldProperty } from '../Model/Device';
import { properties } from '../Model/PropertyNumbers';
import { always, fixed } from '../Properties/Held';
import type { Building } from '../Properties/HeldType';
import { changeOfState } from './Algorithms';
import { areUnsigned, delaysOf, outOfRangeOf, termsOf, type Band, type Delays, type Flags } from './Arguments';
import { Reporting, type Detection } from './Reporting';

/** The objects that watch their own Present_Value: inputs, outputs and values. */
const analog: number[] = [OBJECT_TYPE.ANALOG_INPUT, OBJECT_TYPE.ANALOG_OUTPUT, OBJECT_TYPE.ANALOG_VALUE];
const binary: number[] = [OBJECT_TYPE.BINARY_INPUT, OBJECT_TYPE.BINARY_OUTPUT, OBJECT_TYPE.BINARY_VALUE];
const multistate: number[] = [OBJECT_TYPE.MULTI_STATE_INPUT, OBJECT_TYPE.MULTI_STATE_OUTPUT, OBJECT_TYPE.MULTI_STATE_VALUE];
const reporters = [...analog, ...binary, ...multistate];

/** An algorithm, and the properties by which the object tells its parameters. */
type Algorithm = Pick<Detection, 'algorithm' | 'served'>;

export function intrinsicFunctions(building: Building) {
    const { hosting } = building;

    // Makes one call out of a list of object types and a function that checks the algorithm's own
    // parameters. The last four arguments are the same for each algorithm, so they are counted
    // from the end: with the five values of a band, `rest` has nine, of which the first five go to
    // `algorithmOf`, the next three are the delays and the last is the switch.
    function algorithm<P extends unknown[]>(types: readonly number[], algorithmOf: (...parameters: P) => Algorithm | undefined) {
        return (device: number, type: number, instance: number, ...rest: [...P, ...Delays, isOn: boolean]): boolean => {
            const reporting = types.includes(type) && building.find(device, type, instance)?.reporting;
            const parameters = algorithmOf(...(rest.slice(0, -4) as P));
            const delays = delaysOf(rest.slice(-4, -1) as Delays);
            // Parameters and delays have to be valid even when the call switches the algorithm
            // off.
            if (!reporting || !parameters || !delays) return false;
            // The terms stay as they are. Without the switch the detection becomes undefined,
            // which takes the algorithm away but leaves the object's reporting in place.
            reporting.change(reporting.terms, rest.at(-1) ? { ...parameters, ...delays } : undefined);
            return true;
        };
    }

    return {
        /** Switches event reporting on, or with all flags clear off; the algorithm comes with a call of its own. */
        SetAlarmsAndEventsForObjectEnabled(
            device: number,
            type: number,
            instance: number,
            notificationClass: number,
            notifyType: number,
            ...flags: [...Flags, boolean, boolean]
        ): boolean {
            const object = reporters.includes(type) ? building.find(device, type, instance) : undefined;
            // The three transitions come first, and `isOn` takes the two flags behind them. One
            // clear flag among these two is enough to end reporting.
            const [toOffnormal, toFault, toNormal, ...isOn] = flags;
            if (!object) return false;
            if (!isOn.every(Boolean)) {
                // Ending succeeds for an object that never reported, too, and the class number and
                // notify type aren't looked at.
                object.reporting?.end();
                return true;
            }
            const monitored = { objectIdentifier: object.identifier, propertyIdentifier: properties.presentValue };
            const terms = termsOf(monitored, [notificationClass, notifyType, true, toOffnormal, toFault, toNormal]);
            if (!terms) return false;
            // An algorithm that was set earlier survives a change of the terms.
            if (object.reporting) object.reporting.change(terms, object.reporting.detection);
            else object.reporting = new Reporting(object, hosting, terms);
            return true;
        },

        SetIntrinsicOutOfRangeAlgorithm: algorithm(analog, (...band: Band) => {
            // Undefined for a band that doesn't hold, and the `&&` below hands that on, so that
            // the call returns false before anything has changed.
            const algorithm = outOfRangeOf(band);
            const [low, high, deadband, isLowEnabled, isHighEnabled] = band;
            return (
                algorithm && {
                    algorithm,
                    served: new Map<number, HeldProperty>([
                        [properties.lowLimit, always(fixed(real, low))],
                        [properties.highLimit, always(fixed(real, high))],
                        [properties.deadband, always(fixed(real, deadband))],
                        [properties.limitEnable, always(fixed(bitString, [Boolean(isLowEnabled), Boolean(isHighEnabled)]))],
                    ]),
                }
            );
        }),

        SetIntrinsicChangeOfStateAlgorithmBool: algorithm(binary, (alarmValue: boolean) => {
            // True becomes 1 and false 0: the algorithm compares with the same number that
            // Alarm_Value shows.
            const state = Number(Boolean(alarmValue));
            return {
                algorithm: changeOfState(state),
                served: new Map([[properties.alarmValue, always(fixed(enumerated, state))]]),
            };
        }),

        SetIntrinsicChangeOfStateAlgorithmUnsigned: algorithm(multistate, (alarmState: number) => {
            if (!areUnsigned(alarmState)) return undefined;
            // Alarm_Values is a list, here of a single state. It is encoded once, and the function
            // below returns this same array each time.
            const states = [encode(unsigned, alarmState)];
            return { algorithm: changeOfState(alarmState), served: new Map([[properties.alarmValues, always(() => states)]]) };
        }),
    };
}
