/*
 * Builds the object database of a heated room that regulates itself. The Loop compares the zone
 * temperature with the setpoint, the valve follows the Loop, and the temperature responds to the
 * valve, the outdoor air and the window, which closes the circle. Two schedules command the
 * setpoint and the operating mode; the mode drives the fan, and the fan drives its status. The
 * objects find one another by type and instance, so renumbering one means changing the references
 * to it. The caller's instance becomes the alarm recipient, and its time becomes the first event
 * day.
 */
import type { ScheduleStructure, ScheduleValueType } from '../../../../Common/Records/ObjectStructures';
import { OBJECT_TYPE } from '../../../../Enumerations/Identifiers';
import { LocalClock } from '../LocalClock';
import type { ObjectDatabase, ObjectEntry } from '../ObjectDatabase';
import { atHour, onWorkdays, presentValueOf } from '../structures/DefaultStructure';
import {
    alarm,
    alarmClass,
    FOLLOWING,
    from,
    halfHourLog,
    named,
    RelinquishedPriorityArray,
    simulate,
    structured,
    WATCHED_BY_EVENT_ENROLLMENT,
} from './Scenario';

/**
 * In BACnet a lower number wins, so this must stay above the manual priority for an override to
 * work. If the schedule holds 21 here and a person writes 23 at 8, then 23 rules; relinquishing 8
 * brings back 21.
 */
export const HVAC_SCHEDULE_PRIORITY = 12;
/** Manual Operator: where a person overrides the schedules. */
export const HVAC_MANUAL_PRIORITY = 8;

/**
 * These codes label values for clients. The simulation parameters carry bare numbers, so changing
 * a code converts nothing.
 */
const DEGREES_CELSIUS = 62;
const PERCENT = 98;
/**
 * With an integral constant of 0.2, a lasting error of 1 K adds 0.2 % a second, or 12 % in a
 * minute.
 */
const PERCENT_PER_SECOND = 99;
/**
 * The window's loss is a difference, not a temperature: 18 means 18 K less, not 18 °C.
 */
const DELTA_DEGREES_KELVIN = 121;
/**
 * Reverse action raises the output as the temperature falls, as heating needs. It must agree with
 * the action 'reverse' given to the simulation. At 20 °C with a setpoint of 21 the error is 1, so
 * the output is 50 + 10 x 1 = 60 % before the integral part.
 */
const REVERSE = 1;

/** Of the Loop's properties and of the simulation that moves it. */
const CONTROL = { proportional: 10, integral: 0.2, bias: 50, min: 0, max: 100 };

/**
 * What differs between the two schedules; hours, calendar and write priority are common to both.
 */
interface Occupancy {
    /**
     * Must suit the commanded object: 'real' for the analog setpoint, 'unsigned' for the
     * multi-state mode.
     */
    valueType: ScheduleValueType;
    occupied: number;
    /**
     * Doubles as the schedule's default, so it also rules at weekends and before 07:00 on a
     * workday.
     */
    unoccupied: number;
    /**
     * Holds from midnight to midnight on a calendar day, in place of the weekly entries.
     */
    eventDay: number;
    commandedType: number;
}

/**
 * An exception outranks the weekly schedule: on an event day the setpoint is 22 from 00:00, and
 * the weekly 21 at 07:00 and 18 at 19:00 don't apply. The exception's priority 10 ranks it among
 * exceptions and has nothing to do with the priority 12 used for writing. Calendar instance 1 must
 * exist in the same device. Null at both ends leaves the effective period open.
 */
const occupancySchedule = ({ valueType, occupied, unoccupied, eventDay, commandedType }: Occupancy): ScheduleStructure => ({
    valueType,
    default: unoccupied,
    weekly: onWorkdays(() => [atHour(7, occupied), atHour(19, unoccupied)]),
    exceptions: [{ period: { kind: 'calendar', instance: 1 }, priority: 10, values: [atHour(0, eventDay)] }],
    effectivePeriod: { start: null, end: null },
    priorityForWriting: HVAC_SCHEDULE_PRIORITY,
    references: [presentValueOf(commandedType, 1)],
});

/**
 * The same wiring is stated twice: as references for clients to read and as sources for the
 * simulation, so a change must be made in both. The starting figures match the objects they refer
 * to, 20 for the temperature and 21 for the setpoint, and the initial output of 50 equals the
 * bias. In the simulation the valve picks up the Loop's value by following it.
 */
const loop = (): ObjectEntry => ({
    'present-value': 50,
    action: REVERSE,
    'controlled-variable-reference': presentValueOf(OBJECT_TYPE.ANALOG_INPUT, 1),
    'controlled-variable-value': 20,
    'controlled-variable-units': DEGREES_CELSIUS,
    'setpoint-reference': presentValueOf(OBJECT_TYPE.ANALOG_VALUE, 1),
    setpoint: 21,
    'manipulated-variable-reference': presentValueOf(OBJECT_TYPE.ANALOG_OUTPUT, 1),
    'output-units': PERCENT,
    'proportional-constant': CONTROL.proportional,
    'proportional-constant-units': PERCENT,
    'integral-constant': CONTROL.integral,
    'integral-constant-units': PERCENT_PER_SECOND,
    bias: CONTROL.bias,
    'minimum-output': CONTROL.min,
    'maximum-output': CONTROL.max,
    'priority-for-writing': 16,
    'update-interval': 1000,
    BrindorOptions: simulate('control', {
        measured: from('analog-input'),
        setpoint: from('analog-value'),
        action: 'reverse',
        ...CONTROL,
    }),
});

/** A heated room. The order of the types is that in which the values are stepped. */
export function HvacControlObjects(brindorInstance: number | null | undefined, now: Date): ObjectDatabase {
    // One round lasts 120 + 60 + 120 = 300 seconds. The closed steps at the end and the start join
    // on repeat, so the window is shut for four minutes between openings.
    const windowSteps = [
        { value: 0, seconds: 120 },
        { value: 18, seconds: 60 },
        { value: 0, seconds: 120 },
    ];
    // The Loop comes after its two inputs and the valve after the Loop, so a change passes down in
    // one round; the room sees the valve's value from the round before. At 4 °C outdoors, holding
    // 21 °C takes (21 - 4) / 0.25 = 68 % valve. With the window open even 100 % heads for only 25
    // + 4 - 18 = 11 °C, hence the low alarm. The fan's offset of -1 turns mode 2 into 1 (on) and
    // mode 1 into 0 (off).
    return {
        'analog-input': {
            1: named(
                'Zone temperature',
                'The room: heads for Heating valve x 0.25 + Outdoor air temperature - Window heat loss, about 63 % of the way in a minute',
                {
                    'present-value': 20,
                    units: DEGREES_CELSIUS,
                    ...WATCHED_BY_EVENT_ENROLLMENT,
                    BrindorOptions: simulate('respond', {
                        source: from('analog-output'),
                        scale: 0.25,
                        offset: 0,
                        add: from('analog-input', 2),
                        subtract: from('analog-value', 2),
                        timeConstantSeconds: 60,
                        start: 20,
                    }),
                },
            ),
            2: named('Outdoor air temperature', 'A slow disturbance: 2 to 6 °C and back every 20 minutes', {
                'present-value': 4,
                units: DEGREES_CELSIUS,
                BrindorOptions: simulate('sine', { min: 2, max: 6, periodSeconds: 1200, phaseSeconds: 0 }),
            }),
        },
        'analog-value': {
            1: named(
                'Zone setpoint',
                `Commanded by the Setpoint schedule at priority ${HVAC_SCHEDULE_PRIORITY}. Override it at priority ${HVAC_MANUAL_PRIORITY}, then relinquish (write NULL) to hand it back.`,
                {
                    'priority-array': RelinquishedPriorityArray(21),
                    'relinquish-default': 21,
                    units: DEGREES_CELSIUS,
                    BrindorOptions: { Writable: true },
                },
            ),
            2: named(
                'Window heat loss',
                'The window opens for a minute every 5 minutes (from 2:00): 18 K of heat loss pulls the room through its low alarm limit. To set your own loss, write Out_Of_Service TRUE, then Present_Value.',
                {
                    'present-value': 0,
                    units: DELTA_DEGREES_KELVIN,
                    BrindorOptions: {
                        Writable: true,
                        WritableProperties: ['out-of-service'],
                        ...simulate('sequence', { steps: windowSteps, repeat: true }),
                    },
                },
            ),
        },
        loop: {
            1: named(
                'Zone temperature loop',
                "PI heating loop: reads Zone temperature and Zone setpoint, drives Heating valve (0 to 100 %). Output = 50 + 10 x error + 0.2 x the error's integral over seconds.",
                loop(),
            ),
        },
        'analog-output': {
            1: named(
                'Heating valve',
                `The heating demand: follows the Zone temperature loop underneath every priority. Override it at priority ${HVAC_MANUAL_PRIORITY} (0 % to shut it), then relinquish to hand it back to the loop.`,
                {
                    'priority-array': RelinquishedPriorityArray(0),
                    'relinquish-default': 50,
                    units: PERCENT,
                    BrindorOptions: {
                        Writable: true,
                        ...simulate('follow', { source: from('loop'), scale: 1, offset: 0 }, FOLLOWING),
                    },
                },
            ),
        },
        'multi-state-value': {
            1: named(
                'Operating mode',
                `Commanded by the Occupancy schedule at priority ${HVAC_SCHEDULE_PRIORITY}: Occupied from 07:00 to 19:00 Monday to Friday, and all day on an event day`,
                {
                    'state-text': ['Unoccupied', 'Occupied'],
                    'number-of-states': 2,
                    'priority-array': RelinquishedPriorityArray(1),
                    'relinquish-default': 1,
                    BrindorOptions: { Writable: true },
                },
            ),
        },
        'binary-output': {
            1: named(
                'Supply fan command',
                `Runs while the Operating mode is Occupied (its Relinquish_Default follows the mode). Start or stop it by hand at priority ${HVAC_MANUAL_PRIORITY}, then relinquish.`,
                {
                    'priority-array': RelinquishedPriorityArray(0),
                    'relinquish-default': 0,
                    BrindorOptions: {
                        Writable: true,
                        ...simulate('follow', { source: from('multi-state-value'), scale: 1, offset: -1 }, FOLLOWING),
                    },
                },
            ),
        },
        'binary-input': {
            1: named('Supply fan status', 'Proves the fan: follows the Supply fan command', {
                'present-value': 0,
                BrindorOptions: simulate('follow', { source: from('binary-output'), scale: 1, offset: 0 }),
            }),
        },
        calendar: {
            1: structured(
                'Event days',
                'Days the room is occupied all day at 22 °C. Holds the day this device was made, so the exception shows at once: remove that date to see the weekly schedule.',
                { dateList: [{ kind: 'date', date: LocalClock(now).date }] },
            ),
        },
        schedule: {
            1: structured(
                'Setpoint schedule',
                `Zone setpoint at priority ${HVAC_SCHEDULE_PRIORITY}: 21 °C from 07:00 and 18 °C from 19:00 Monday to Friday, 18 °C at the weekend, 22 °C all day on an Event day`,
                occupancySchedule({
                    valueType: 'real',
                    occupied: 21,
                    unoccupied: 18,
                    eventDay: 22,
                    commandedType: OBJECT_TYPE.ANALOG_VALUE,
                }),
            ),
            2: structured(
                'Occupancy schedule',
                `Operating mode at priority ${HVAC_SCHEDULE_PRIORITY}: Occupied (2) from 07:00 to 19:00 Monday to Friday and all day on an Event day, else Unoccupied (1)`,
                occupancySchedule({
                    valueType: 'unsigned',
                    occupied: 2,
                    unoccupied: 1,
                    eventDay: 2,
                    commandedType: OBJECT_TYPE.MULTI_STATE_VALUE,
                }),
            ),
        },
        'notification-class': { 1: alarmClass('Zone alarms to this Brindor', brindorInstance) },
        'event-enrollment': {
            1: structured(
                'Zone temperature alarm',
                'Out of range: below 17 or above 26 °C for 5 seconds; normal again 0.5 °C inside. The open window sets it off every 5 minutes.',
                alarm(OBJECT_TYPE.ANALOG_INPUT, { lowLimit: 17, highLimit: 26, deadband: 0.5 }, { timeDelay: 5 }),
            ),
        },
        'trend-log': {
            1: halfHourLog('Zone temperature log', 'Zone temperature every 5 seconds', OBJECT_TYPE.ANALOG_INPUT),
            2: halfHourLog('Zone setpoint log', 'Zone setpoint every 5 seconds', OBJECT_TYPE.ANALOG_VALUE),
            3: halfHourLog('Heating demand log', 'Heating valve (%) every 5 seconds', OBJECT_TYPE.ANALOG_OUTPUT),
        },
    };
}
