/*
 * Builds the object database of a simulated electricity meter in which one pulse rate feeds
 * everything else. Demand scales the rate to kilowatts, the Accumulator adds it up as a count that
 * rolls over, and the Pulse Converter turns that count into energy that keeps climbing. An alarm,
 * an average and a log work on the demand, while two more logs show the rolling count beside the
 * steady energy. The exported constants tie the figures together: 0.001 kWh a pulse times 3600
 * seconds is the 3.6 kW of one pulse a second, so the first and last must change together.
 */
import { OBJECT_TYPE } from '../../../../Enumerations/Identifiers';
import type { ObjectDatabase } from '../ObjectDatabase';
import { presentValueOf } from '../structures/DefaultStructure';
import {
    alarm,
    alarmClass,
    eventHistory,
    from,
    halfHourLog,
    named,
    simulate,
    structured,
    WATCHED_BY_EVENT_ENROLLMENT,
} from './Scenario';

/** 1000 pulses a kWh. */
export const UTILITY_METER_KWH_PER_PULSE = 0.001;
/** The Accumulator rolls over past it. */
export const UTILITY_METER_MAX_PRES_VALUE = 999;
/** 0.001 kWh a second is 3.6 kWh an hour. */
export const UTILITY_METER_KW_PER_PULSE_PER_SECOND = 3.6;

/**
 * On the Accumulator this unit holds after scaling: a count of 999 stands for 0.999 kWh. The Pulse
 * Converter's value is in kWh already.
 */
const KILOWATT_HOURS = 19;
/**
 * Demand is power, so it rises and falls with the pulse rate, unlike the energy.
 */
const KILOWATTS = 48;
/**
 * Labels the pulse rate, the one value here that a user can set by hand.
 */
const PER_SECOND = 101;

/** An electricity meter's pulses, counted and turned into energy. The order of the types is that in which the values are stepped. */
export function UtilityMeterObjects(brindorInstance?: number | null): ObjectDatabase {
    // A round is (10 + 30 + 10) x 20 = 1000 pulses in 60 seconds, or 1 kWh. The peak of 108 kW
    // lasts 20 seconds, well past the alarm's 2-second delay, and the 36 kW after it is below the
    // 85 kW at which the alarm clears.
    const steps = [10, 30, 10].map(value => ({ value, seconds: 20 }));
    // The rate is stepped before the demand and the Accumulator, and the Accumulator before the
    // converter, so that each works on fresh input. The converter reads a counter, not a rate, and
    // must see through the rollover: from 995, ten pulses lead to 5, which counts as 10 pulses or
    // 0.01 kWh. At no more than 30 pulses a second the scripted rates can't roll over twice
    // between readings. The averaging window equals one round: four samples each at 36, 108 and 36
    // kW average 60 kW.
    return {
        'analog-value': {
            1: named(
                'Pulse rate',
                "The meter's pulses per second: 10 for 20 s, 30 for 20 s (the peak), 10 for 20 s, repeating (1000 pulses a minute). To set your own rate, write Out_Of_Service TRUE, then Present_Value.",
                {
                    'present-value': 10,
                    units: PER_SECOND,
                    BrindorOptions: {
                        Writable: true,
                        WritableProperties: ['out-of-service'],
                        ...simulate('sequence', { steps, repeat: true }),
                    },
                },
            ),
        },
        'analog-input': {
            1: named(
                'Demand',
                'A rate: Pulse rate x 3.6 kW (a pulse is 0.001 kWh, so 1 pulse/s is 3.6 kW). 36 kW, 108 kW in the peak; the alarm is above 90 kW.',
                {
                    'present-value': 36,
                    units: KILOWATTS,
                    ...WATCHED_BY_EVENT_ENROLLMENT,
                    BrindorOptions: simulate('follow', {
                        source: from('analog-value'),
                        scale: UTILITY_METER_KW_PER_PULSE_PER_SECOND,
                        offset: 0,
                    }),
                },
            ),
        },
        accumulator: {
            1: named(
                'Energy pulses',
                'Counts the pulses: adds Pulse rate every second. kWh = Present_Value x Scale (0.001). Max_Pres_Value 999: rolls over to 0 every 1000 pulses, about once a minute.',
                {
                    'present-value': 0,
                    scale: { float: UTILITY_METER_KWH_PER_PULSE },
                    units: KILOWATT_HOURS,
                    'max-pres-value': UTILITY_METER_MAX_PRES_VALUE,
                    BrindorOptions: simulate('totalize', {
                        source: from('analog-value'),
                        input: 'rate',
                        scale: 1,
                        start: 0,
                        intervalSeconds: 1,
                        max: UTILITY_METER_MAX_PRES_VALUE,
                    }),
                },
            ),
        },
        'pulse-converter': {
            1: named(
                'Energy',
                "Cumulative consumption: kWh = the Accumulator's pulses x Scale_Factor 0.001 (1000 pulses per kWh), counted through its rollovers. About 1 kWh a minute; starts at 0 when the device starts.",
                {
                    'present-value': 0,
                    units: KILOWATT_HOURS,
                    'scale-factor': UTILITY_METER_KWH_PER_PULSE,
                    'input-reference': presentValueOf(OBJECT_TYPE.ACCUMULATOR, 1),
                    BrindorOptions: simulate('totalize', {
                        source: from('accumulator'),
                        input: 'counter',
                        scale: UTILITY_METER_KWH_PER_PULSE,
                        start: 0,
                        intervalSeconds: 1,
                        max: null,
                    }),
                },
            ),
        },
        'notification-class': { 1: alarmClass('Meter alarms to this Brindor', brindorInstance) },
        'event-enrollment': {
            1: structured(
                'High demand alarm',
                'Out of range: Demand above 90 kW for 2 seconds; normal again below 85 kW (Deadband 5). Low_Limit 0: Demand never goes below it',
                alarm(OBJECT_TYPE.ANALOG_INPUT, { lowLimit: 0, highLimit: 90, deadband: 5 }, { timeDelay: 2 }),
            ),
        },
        'trend-log': {
            1: halfHourLog(
                'Pulse count log',
                "The Accumulator's count every 5 seconds: a sawtooth that rolls over at 999",
                OBJECT_TYPE.ACCUMULATOR,
            ),
            2: halfHourLog(
                'Energy log',
                "The Pulse Converter's kWh every 5 seconds: it only climbs",
                OBJECT_TYPE.PULSE_CONVERTER,
            ),
            3: halfHourLog('Demand log', 'Demand (kW) every 5 seconds', OBJECT_TYPE.ANALOG_INPUT),
        },
        averaging: {
            1: structured(
                'Demand average',
                'Minimum, average and maximum Demand (kW) over the last minute: 12 samples, one every 5 s. A rate, not the cumulative kWh.',
                { referenced: presentValueOf(OBJECT_TYPE.ANALOG_INPUT, 1), windowIntervalSeconds: 60, windowSamples: 12 },
            ),
        },
        'event-log': { 1: eventHistory('Meter event history', 'The alarm notifications, for ReadRange') },
    };
}
