/** What the templates that play a piece of a building have in common: their alarms go to the device that made them. */
import type {
    EventEnrollmentStructure,
    NotificationClassStructure,
    OutOfRangeSettings,
    Recipient,
} from '../../../../Common/Records/ObjectStructures';
import type { FollowSource, Simulation, SimulationAlgorithm } from '../../../../Common/Records/Simulations';
import type { ObjectEntry } from '../ObjectDatabase';
import type { PrioritySlot } from '../ObjectState';
import { PRIORITY_ARRAY_SIZE } from '../PropertySpecs';
import { defaultEventEnrollment, presentValueOf } from '../structures/DefaultStructure';

/** The value stands still while somebody else sets it. */
export const HELD = { pauseWhenCommanded: true, pauseWhenOutOfService: true };
/** A commanded output goes on following underneath its priorities, so that relinquishing hands it back at once. */
export const FOLLOWING = { pauseWhenCommanded: false, pauseWhenOutOfService: true };

export const simulate = (
    algorithm: SimulationAlgorithm,
    parameters: Simulation['parameters'],
    pauses = HELD,
): { Simulation: Simulation } => ({ Simulation: { algorithm, parameters, ...pauses } });

export const from = (objectType: string, objectInstance = 1): FollowSource => ({ objectType, objectInstance });

export const named = (name: string, description: string, entry: ObjectEntry = {}): ObjectEntry => ({
    'object-name': name,
    description,
    ...entry,
});

export const structured = (name: string, description: string, structure: object): ObjectEntry =>
    named(name, description, { BrindorOptions: { Structure: structure } });

/** A commandable object that nothing commands yet. */
export const RelinquishedPriorityArray = (value: number): PrioritySlot[] =>
    Array.from({ length: PRIORITY_ARRAY_SIZE }, () => ({ isNULL: true, value }));

/** Nobody, before the user has chosen an instance. */
export function BrindorRecipients(brindorInstance: unknown): Recipient[] {
    if (typeof brindorInstance !== 'number' || !Number.isInteger(brindorInstance)) return [];
    return [
        {
            validDays: '1111111',
            from: { hour: 0, minute: 0, second: 0, hundredthSecond: 0 },
            to: { hour: 23, minute: 59, second: 59, hundredthSecond: 99 },
            deviceInstance: brindorInstance,
            processIdentifier: 1,
            confirmed: false,
            transitions: [true, true, true],
        },
    ];
}

export function alarmClass(name: string, brindorInstance: unknown): ObjectEntry {
    const structure: NotificationClassStructure = {
        priority: [100, 100, 200],
        ackRequired: [true, false, false],
        recipients: BrindorRecipients(brindorInstance),
    };
    return structured(name, 'Sends every transition to the Brindor that made this device', structure);
}

/** The stack reads the Reliability of what an alarm watches. */
export const WATCHED_BY_EVENT_ENROLLMENT = { reliability: 0 };

/** Watches the first object of the type, through the first Notification Class. */
export const alarm = (
    monitoredType: number,
    outOfRange: Omit<OutOfRangeSettings, 'enableLowLimit' | 'enableHighLimit'>,
    rest: Partial<EventEnrollmentStructure>,
): EventEnrollmentStructure => ({
    ...defaultEventEnrollment(),
    monitored: presentValueOf(monitoredType, 1),
    notificationClass: 1,
    outOfRange: { ...outOfRange, enableLowLimit: true, enableHighLimit: true },
    ...rest,
});

/** Half an hour of the first object of the type. */
export const halfHourLog = (name: string, description: string, loggedType: number): ObjectEntry =>
    structured(name, description, {
        logged: presentValueOf(loggedType, 1),
        bufferSize: 360,
        loggingType: 'polled',
        logIntervalSeconds: 5,
        enable: true,
        stopWhenFull: false,
    });

export const eventHistory = (name: string, description: string): ObjectEntry =>
    structured(name, description, { bufferSize: 200, enable: true });
