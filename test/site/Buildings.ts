/*
 * Describes simulated BACnet devices as plain data; PlayedDevice later builds a live object from
 * each description. Small helpers write single objects, and the device functions gather them into
 * the lists that tests ask for: a small building, a set of awkward devices, one sample of each
 * object type, or a large campus. The functions build their descriptions afresh on each call, but
 * constants such as the workday and the campus point are reused by reference, so nobody may change
 * them in place. Devices refer to each other by number alone: a network number must match the one
 * that a router lists.
 */
import { BACnetObjectsProperties } from '../../src/Enumerations/ObjectProperties';
import type { DeviceDescription, DeviceTraits } from './PlayedDevice';
import type { ObjectDescription, Properties } from './PlayedObject';
import { Restorable } from './services/Backup';
import { PlayedFile, Scrambled } from './services/Files';
import { sampleOf } from './Samples';
import { objectId, Tagged, Wave, type Given } from './Values';

/**
 * The id is the type's name and the instance, as in "analog-input 3". `more` is spread last, so it
 * can also replace the value or the units.
 */
export const Analog = (id: string, name: string, value: Given, units: string, more?: Properties): ObjectDescription => ({
    id,
    name,
    properties: { 'present-value': value, units, ...more },
});

/**
 * `texts` holds the inactive text first, so `isActive` as 0 or 1 is also the index of the text
 * that applies. Pass undefined to keep Off and On while giving `more`.
 */
export const Binary = (
    id: string,
    name: string,
    isActive: boolean,
    texts = ['Off', 'On'],
    more?: Properties,
): ObjectDescription => ({
    id,
    name,
    properties: { 'present-value': Number(isActive), 'inactive-text': texts[0], 'active-text': texts[1], ...more },
});

/**
 * States count from 1, not 0: state 2 of Off, Auto, Heat, Cool is Auto. The number of states
 * follows from the texts, but nobody checks `state` against it.
 */
export const MultiState = (id: string, name: string, state: number, states: string[], more?: Properties): ObjectDescription => ({
    id,
    name,
    properties: { 'present-value': state, 'number-of-states': states.length, 'state-text': states, ...more },
});

const CELSIUS = 'degrees-celsius';
const percentRange = { 'min-pres-value': 0, 'max-pres-value': 100 };
/**
 * An entry on the full hour. The value comes with its tag, since a schedule may hold any primitive
 * type and the reader can't infer it.
 */
const at = (hour: number, value: Uint8Array) => ({ time: { hour, minute: 0, second: 0, hundredths: 0 }, value });
/**
 * Active from 6:00, inactive from 19:00.
 */
const workday = { daySchedule: [at(6, Tagged.Enumerated(1)), at(19, Tagged.Enumerated(0))] };
/**
 * In BACnet 255 means "unspecified" in each of these fields. As both ends of a period it sets no
 * limit; with month 12 and day 25 put over it, it matches that day in every year.
 */
const anyDate = { year: 255, month: 255, day: 255, weekday: 255 };
const presentValueOf = (id: string) => ({ objectIdentifier: objectId(id), propertyIdentifier: 85 });

/**
 * Shows the states a point can be in. Duct pressure 412 exceeds its limit of 400, so the first
 * status flag (in alarm) is set; the mixed air sensor sets the second (fault). In the fan's
 * priority array, index 7 is priority 8 and index 15 is priority 16, the other slots being null.
 * The week starts on Monday: five workdays, which are one shared object, then two empty days. On
 * the calendar's dates the exception gives 0 from midnight. The schedule names binary-value 1 as
 * its target, with priority 12.
 */
const airHandler = (): DeviceDescription => ({
    instance: 1001,
    name: 'AHU-1',
    properties: { description: 'Air handler, offices north', location: 'Roof plant room', 'model-name': 'PC-400' },
    objects: [
        Analog('analog-input 1', 'Supply Air Temp', Wave(18, 1.5, 120), CELSIUS, {
            description: 'After the cooling coil',
            'cov-increment': 0.2,
        }),
        Analog('analog-input 2', 'Return Air Temp', 22.5, CELSIUS),
        Analog('analog-input 3', 'Outside Air Temp', Wave(9, 4, 900), CELSIUS),
        Analog('analog-input 4', 'Duct Pressure', 412, 'pascals', {
            'status-flags': '1000',
            'event-state': 'high-limit',
            'high-limit': 400,
        }),
        Analog('analog-input 5', 'Mixed Air Temp', -40, CELSIUS, { 'status-flags': '0100', reliability: 'open-loop' }),
        Analog('analog-output 1', 'Cooling Valve', 35, 'percent', percentRange),
        Analog('analog-output 2', 'Supply Fan Speed', 0, 'percent', {
            ...percentRange,
            'priority-array': Array.from(
                { length: 16 },
                (_, slot) => ({ 7: Tagged.Real(80), 15: Tagged.Real(62) })[slot] ?? null,
            ),
        }),
        Analog('analog-value 1', 'Supply Air Setpoint', 18, CELSIUS, { 'relinquish-default': 18 }),
        Binary('binary-input 1', 'Supply Fan Status', true, ['Stopped', 'Running']),
        Binary('binary-input 2', 'Filter', false, ['Clean', 'Dirty']),
        Binary('binary-output 1', 'Supply Fan Command', true, ['Stop', 'Start']),
        Binary('binary-value 1', 'Occupied', true, ['Unoccupied', 'Occupied'], { 'relinquish-default': 'active' }),
        MultiState('multi-state-value 1', 'Operating Mode', 2, ['Off', 'Auto', 'Heat', 'Cool'], { 'relinquish-default': 2 }),
        {
            id: 'schedule 1',
            name: 'Office Hours',
            properties: {
                'present-value': Tagged.Enumerated(1),
                'schedule-default': Tagged.Enumerated(0),
                'effective-period': { startDate: anyDate, endDate: anyDate },
                'weekly-schedule': [...Array<object>(5).fill(workday), { daySchedule: [] }, { daySchedule: [] }],
                'exception-schedule': [
                    {
                        period: { calendarReference: objectId('calendar 1') },
                        listOfTimeValues: [at(0, Tagged.Enumerated(0))],
                        eventPriority: 5,
                    },
                ],
                'list-of-object-property-references': [presentValueOf('binary-value 1')],
                'priority-for-writing': 12,
            },
        },
        { id: 'calendar 1', name: 'Holidays', properties: { 'date-list': [{ date: { ...anyDate, month: 12, day: 25 } }] } },
        {
            id: 'notification-class 1',
            name: 'Plant Alarms',
            properties: { 'notification-class': 1, priority: [50, 50, 150], 'ack-required': '110' },
        },
    ],
});

/**
 * Floor 1, room 3 becomes instance 2103 with the name VAV-1.03; room numbers must stay below 100
 * or they run into the next floor's instances. `traits` can replace the network, APDU size and
 * delay above it, but not the properties and objects below. Network 2001 is the one that the Floor
 * Router routes.
 */
const roomController = (floor: number, room: number, traits?: Partial<DeviceTraits>): DeviceDescription => ({
    instance: 2000 + 100 * floor + room,
    name: `VAV-${floor}.0${room}`,
    network: 2001,
    maxApdu: 480,
    delayMs: 20,
    ...traits,
    properties: { location: `Floor ${floor}, room ${room}`, 'model-name': 'PC-20' },
    objects: [
        Analog('analog-input 1', 'Zone Temp', Wave(21 + room / 2, 0.6, 200 + 30 * room), CELSIUS),
        Analog('analog-input 2', 'Air Flow', 90 + 10 * room, 'liters-per-second'),
        Analog('analog-output 1', 'Damper', 40, 'percent', percentRange),
        Analog('analog-value 1', 'Zone Setpoint', 21.5, CELSIUS, { 'relinquish-default': 21.5 }),
        Binary('binary-input 1', 'Window', room === 2, ['Closed', 'Open']),
    ],
});

/** An office building with the kinds of devices that one meets: each is harder to read in a way of its own. */
export const SmallBuilding = (): DeviceDescription[] => [
    airHandler(),
    {
        instance: 1002,
        name: 'Boiler',
        without: ['readPropertyMultiple', 'writePropertyMultiple'],
        segmentation: 'no-segmentation',
        maxApdu: 480,
        objects: [
            Analog('analog-input 1', 'Flow Temp', Wave(68, 3, 300), CELSIUS),
            Analog('analog-input 2', 'Return Temp', 52, CELSIUS),
            Binary('binary-output 1', 'Burner Enable', true),
            MultiState('multi-state-input 1', 'Burner Stage', 2, ['Off', 'Low', 'High']),
        ],
    },
    {
        instance: 1003,
        name: 'Main Meter',
        refusesAll: true,
        objects: [
            Analog('analog-input 1', 'Active Power', Wave(84, 12, 60), 'kilowatts'),
            Analog('analog-input 2', 'Energy', 482113, 'kilowatt-hours'),
        ],
    },
    { instance: 2000, name: 'Floor Router', routes: [2001] },
    roomController(1, 1),
    roomController(1, 2),
    roomController(1, 3, { segmentation: 'no-segmentation', maxApdu: 206 }),
];

/** The instance of two fan coils behind one router, and those of other devices that break what is easily relied upon. */
export const PITFALLS = { TWINS: 2205, FALSE_LIST: 2206, APDU_50: 2207, APDU_128: 2208, RECORD_FILE: 2209 };

/**
 * The devices on network 2002 have the addresses 3 to 6, which must stay distinct. No device in
 * this list routes that network, so it lies behind a router that is no device.
 */
export function Pitfalls(): DeviceDescription[] {
    // Both coils claim the same instance, so only the address tells them apart. The temperature
    // shows which one answered: 23 for East at address 3, 24 for West at 4.
    const fanCoil = (side: string, mac: number): DeviceDescription => ({
        instance: PITFALLS.TWINS,
        name: `Fan Coil ${side}`,
        network: 2002,
        mac: [mac],
        maxApdu: 480,
        objects: [
            Analog('analog-input 1', `${side} Temp`, 20 + mac, CELSIUS),
            Binary('binary-value 1', `${side} Enable`, false, undefined, { 'relinquish-default': 'inactive' }),
        ],
    });
    // Without segmentation an answer must fit into one APDU. The three state texts have 57
    // characters together, so with 50 octets the array can't be read whole, only by element. Here
    // `at` is an index, which hides the helper of that name.
    const small = (instance: number, maxApdu: number, name: string, mac: number): DeviceDescription => ({
        ...{ instance, maxApdu, name, network: 2002, mac: [mac], segmentation: 'no-segmentation' },
        objects: [
            ...Array.from({ length: 12 }, (_, at) => Analog(`analog-value ${at + 1}`, `${name} ${at + 1}`, at, 'percent')),
            MultiState('multi-state-value 1', 'Mode', 2, ['Off and locked by hand', 'Heating from the main boiler', 'Cooling']),
        ],
    });
    const readOnlySize = PlayedFile(1, [40, 7, 300].map(Scrambled), { name: 'points.db', readOnly: ['file-size'] });
    return [
        fanCoil('East', 3),
        fanCoil('West', 4),
        {
            instance: PITFALLS.FALSE_LIST,
            name: 'Gateway',
            claimedObjects: 4_000_000,
            objects: Array.from({ length: 6 }, (_, at) => Analog(`analog-input ${at + 1}`, `Point ${at + 1}`, at, 'percent')),
        },
        small(PITFALLS.APDU_50, 50, 'Damper', 5),
        small(PITFALLS.APDU_128, 128, 'Valve', 6),
        Restorable(PITFALLS.RECORD_FILE, { name: 'Lift Panel', objects: [readOnlySize] }),
    ];
}

/** The device answers for these itself. */
const ownFacts = ['object-identifier', 'object-name', 'object-type', 'property-list'];

/** What samples by datatype alone would make senseless. */
const sensible: Properties = {
    'status-flags': '0000',
    'event-state': 'normal',
    reliability: 'no-fault-detected',
    'out-of-service': false,
};

/** One object of every standard type, each with every property that the standard gives it, and a maker's own object. */
export function EveryType(instance = 9000): DeviceDescription {
    const objects = Object.entries(BACnetObjectsProperties).map(([type, records]) => {
        const properties: Record<string, Given | undefined> = {};
        for (const [name, record] of Object.entries(records)) {
            // With `??` the false for 'out-of-service' stands; `||` would replace it by a sample.
            if (!ownFacts.includes(name)) properties[name] = sensible[name] ?? sampleOf(record, true);
        }
        // Comes after the loop, to replace the sample that this put there.
        if ('state-text' in records) properties['state-text'] = ['Off', 'Low', 'High'];
        // a range of one sample would refuse every write
        if ('min-pres-value' in records)
            Object.assign(properties, {
                'min-pres-value': records['min-pres-value']?.PrimitiveDatatype === 'Unsigned' ? 0 : -1e6,
                'max-pres-value': 1e7,
            });
        return { id: `${type} 1`, name: `Sample ${type}`, properties };
    });
    // Required properties are left to PlayedDevice. What a description gives wins over what the
    // device works out, so a sample of 'object-list' would hide the real list.
    const isOptional = ([name]: [string, unknown]) => BACnetObjectsProperties.device?.[name]?.Conformance === 'O';
    // The enumeration must contain the device type, or there is nothing to find. This sample only
    // lends its optional properties: PlayedDevice adds a Device object of its own, and a second
    // one would stand beside it.
    const own = objects.find(({ id }) => id === 'device 1')!;
    // Object types from 128 and properties from 512 on are free for makers, so these have numbers
    // in place of names.
    const proprietary = {
        id: '130 1',
        name: 'Sample proprietary',
        properties: {
            512: Tagged.Real(1.5),
            513: [Tagged.Unsigned(1), Tagged.Text('two')],
            514: Tagged.Raw('0e 09 01 1a 0203 0f'),
        },
    };
    return {
        instance,
        name: 'Every Type',
        properties: Object.fromEntries(Object.entries(own.properties).filter(isOptional)),
        objects: [...objects.filter(object => object !== own), proprietary],
    };
}

/**
 * A time stamp with each field unspecified stands for an event that hasn't happened. An object
 * holds three, for the transitions to off-normal, fault and normal.
 */
const never = { dateTime: { date: anyDate, time: { hour: 255, minute: 255, second: 255, hundredths: 255 } } };

/** With what an Analog Input must have, these make 30 in an answer to ALL. */
const campusPoint: Properties = {
    ...{
        description: 'Zone temperature sensor',
        'device-type': '10k thermistor',
        units: CELSIUS,
        reliability: 'no-fault-detected',
    },
    ...{ 'update-interval': 100, 'min-pres-value': -40, 'max-pres-value': 120, resolution: 0.1, 'cov-increment': 0.5 },
    ...{ 'time-delay': 30, 'time-delay-normal': 30, 'notification-class': 1, 'high-limit': 30, 'low-limit': 10, deadband: 1 },
    ...{ 'limit-enable': '11', 'event-enable': '111', 'acked-transitions': '111', 'notify-type': 'alarm' },
    ...{ 'event-time-stamps': [never, never, never], 'event-detection-enable': true, 'event-algorithm-inhibit': false },
    'reliability-evaluation-inhibit': false,
};

/**
 * Whatever isn't one of the three settings below goes to each device as a trait: { devices: 20,
 * delayMs: 50 } makes 20 devices that wait 50 ms before each frame.
 */
export interface CampusSize extends Partial<DeviceTraits> {
    devices?: number;
    /** In each device, beside its Device object. */
    objects?: number;
    /** The Present_Value of an object; a function makes it change. */
    value?(device: number, object: number): Given;
}

/** Many like devices, from instance 100000 on, with Analog Inputs from 1 on. */
export function Campus({ devices = 1000, objects = 50, value, ...traits }: CampusSize = {}): DeviceDescription[] {
    // Devices count from 0 and objects from 1, while `value` gets the full instance, such as
    // (100003, 16). Without it that object reads 3 + 16/64 = 3.25. Steps of 1/64 are exact in a
    // 32-bit REAL, so a test can compare for equality, and values differ across the site up to 64
    // objects per device. A `value` that returns 0 or false is kept; null or undefined gives way
    // to the default.
    return Array.from({ length: devices }, (_, device) => ({
        instance: 100_000 + device,
        name: `Controller ${device}`,
        ...traits,
        objects: Array.from({ length: objects }, (_, index) => ({
            id: `analog-input ${index + 1}`,
            name: `Zone ${device}.${index + 1} Temp`,
            shared: campusPoint,
            properties: { 'present-value': value?.(100_000 + device, index + 1) ?? device + (index + 1) / 64 },
        })),
    }));
}
