/** What a new virtual device can start with. */
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import type { ObjectDatabase } from './ObjectDatabase';
import { presentValueOf } from './structures/DefaultStructure';
import { AlarmsAndEventsObjects } from './templates/AlarmsAndEvents';
import { HvacControlObjects } from './templates/HvacControl';
import { PickSamplePoints, SamplePointsObjects } from './templates/SamplePoints';
import { UtilityMeterObjects } from './templates/UtilityMeter';

export { CREATABLE_OBJECT_TYPES, ObjectValueKind, type CreatableObjectType } from './templates/CreatableObjectTypes';
export { SampleSimulation } from './templates/SamplePoints';

/**
 * What a template may take into account. Those without alarms ignore it, and it may be left out
 * altogether.
 */
export interface TemplateContext {
    /** To which the alarms of the new device go; none before the user has chosen one. */
    brindorInstance?: number | null;
    /**
     * Read by the HVAC template, which takes the current time when it is absent.
     */
    now?: Date;
}

export interface DeviceTemplate {
    /**
     * Must be unique: FindDeviceTemplate answers the first match, so a second template with the
     * same key could not be reached.
     */
    key: string;
    label: string;
    description: string;
    /** A new table each time, without the Device object. */
    objects(context?: TemplateContext): ObjectDatabase;
}

/**
 * Used for both the records and the description of the template, so the two agree.
 */
export const TREND_LOG_MULTIPLE_TEMPLATE_RECORDS = 150;

/**
 * The log refers to Analog Input 0, so that sample point is picked along with it; otherwise the
 * reference would name an object the device doesn't have. The literal sits inside a function,
 * which gives each call its own nested records.
 */
const trendLogMultiple = (): ObjectDatabase => ({
    ...PickSamplePoints({ 'analog-input': ['0'] }),
    'trend-log-multiple': {
        1: {
            'object-name': 'TrendLogMultiple Simulated',
            description: 'Records of Analog Input 0, filled when the device starts',
            BrindorOptions: {
                TrendLogMultiple: {
                    records: TREND_LOG_MULTIPLE_TEMPLATE_RECORDS,
                    logged: [presentValueOf(OBJECT_TYPE.ANALOG_INPUT, 0)],
                },
            },
        },
    },
});

/**
 * Each template holds a function instead of finished objects, so nothing is built until one is
 * chosen and two devices from the same template don't share entries. The descriptions quote
 * figures that the object builders set, so a change there has to be followed here.
 */
export const DEVICE_TEMPLATES: readonly DeviceTemplate[] = [
    {
        key: 'empty',
        label: 'Empty device',
        description: 'Only the Device object. Add objects yourself, or with Create Object from any BACnet client.',
        // A new empty table at each call, since the caller may add objects to what it gets.
        objects: () => ({}),
    },
    {
        key: 'sample-points',
        label: 'Sample points',
        description:
            'One object of each common type. Some values change every second; the ones named Writable take WriteProperty.',
        objects: SamplePointsObjects,
    },
    {
        key: 'writable-outputs',
        label: 'Writable outputs',
        description: 'Analog, binary and multi-state outputs and values that take WriteProperty to Present_Value.',
        // Object types with the instances to take from the sample points. If a sample point gets
        // another instance there, its number here has to change as well.
        objects: () =>
            PickSamplePoints({
                'analog-output': ['1'],
                'binary-output': ['4'],
                'multi-state-output': ['14'],
                'analog-value': ['102'],
                'binary-value': ['105'],
                'multi-state-value': ['119'],
            }),
    },
    {
        key: 'alarms-and-events',
        label: 'Alarms and events',
        description:
            'A room temperature that crosses its alarm limits every minute and a door that opens every 15 seconds, each watched by an Event Enrollment that reports to this Brindor, with Trend Logs and an Event Log.',
        // Without a context the instance is undefined, which is passed on just like a Brindor that
        // hasn't been chosen.
        objects: context => AlarmsAndEventsObjects(context?.brindorInstance),
    },
    {
        key: 'utility-meter',
        label: 'Utility meter',
        description:
            'A pulse meter: Pulse rate (10/s, with a 30/s peak for 20 s each minute) counted by an Accumulator that rolls over at 999, a Pulse Converter adding up kWh (0.001 kWh a pulse), Demand in kW with a one-minute Averaging and a high-demand alarm (above 90 kW) to this Brindor, Trend Logs and an Event Log. Write Out_Of_Service TRUE on Pulse rate to set your own rate.',
        // By the figures in the description, 10 pulses a second at 0.001 kWh make 0.01 kWh a
        // second, or 36 kW; the peak of 30 a second makes 108 kW and so passes the alarm limit of
        // 90 kW. Changing the pulse rate, the energy of a pulse or the limit alone can keep the
        // alarm from going off.
        objects: context => UtilityMeterObjects(context?.brindorInstance),
    },
    {
        key: 'hvac-control',
        label: 'HVAC control',
        description:
            'A heated room: a PI Loop drives the Heating valve to hold Zone temperature at a scheduled setpoint against a slow outdoor swing and a window that opens for a minute every 5 minutes (from 2:00), setting off a low temperature alarm to this Brindor and recovering. An Occupancy schedule sets the Operating mode and the Supply fan follows it; a Calendar makes today an event day (22 °C, occupied) until you remove its date. Schedules write at priority 12; override the setpoint, valve or fan at priority 8 and relinquish to hand them back. Trend Logs of temperature, setpoint and demand.',
        // The current time is read at the call, not when the module loads, so a device created
        // days after the start gets its own day as the event day.
        objects: context => HvacControlObjects(context?.brindorInstance, context?.now ?? new Date()),
    },
    {
        key: 'trend-log-multiple',
        label: 'Trend Log Multiple',
        description: `A Trend Log Multiple with ${TREND_LOG_MULTIPLE_TEMPLATE_RECORDS} records of a changing Analog Input, to test ReadRange and paging.`,
        objects: trendLogMultiple,
    },
];

/**
 * Keys are compared exactly, including case. An unknown key gives undefined, which the caller has
 * to handle.
 */
export const FindDeviceTemplate = (key: string): DeviceTemplate | undefined =>
    DEVICE_TEMPLATES.find(template => template.key === key);
