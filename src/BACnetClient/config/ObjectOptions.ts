/** What the user sets on an object of a virtual device. Each step changes the working entry, or refuses with a sentence. */
import type { ObservingObjectType, StackObjectType, Structure, Structures } from '../../Common/Records/ObjectStructures';
import type { FollowSource } from '../../Common/Records/Simulations';
import type { CreatableValueKind, VirtualObjectOptions } from '../../Common/Records/VirtualObjects';
import { isRecord } from '../../Common/Unknown';
import { OBJECT_TYPE } from '../../Enumerations/Identifiers';
import { CheckIntrinsic } from '../hosted/objects/IntrinsicReporting';
import { ObjectTypeName, ObjectTypeNumber } from '../hosted/objects/Names';
import { CheckReferences } from '../hosted/objects/ObjectChecks';
import {
    ObjectsOf,
    PropertyNamesOf,
    SetBrindorOption,
    WritablePropertiesOf,
    type BrindorOptions,
    type ObjectDatabase,
    type ObjectEntry,
} from '../hosted/objects/ObjectDatabase';
import { IsOfEveryDevice } from '../../Common/Records/ObjectsOfEveryDevice';
import { IsWritableByPeer } from '../hosted/objects/ObjectState';
import { IsHostedObjectType } from '../hosted/objects/ObjectTypes';
import { ApplyPropertyChange } from '../hosted/objects/PropertyChange';
import { CheckStructure, DefaultStructure, IsStackObjectType } from '../hosted/objects/StackObjects';
import { presentValueOf } from '../hosted/objects/structures/DefaultStructure';
import { Accept, CheckScalar, IsWhole, ReadNumber, Refuse, type Checked } from '../hosted/objects/ValueChecks';
import { CheckSimulation, Initial, Shape, SimulationFamilyOf, TargetProperty } from '../hosted/simulation/SimulationEngine';

/** A virtual device as far as its objects' options look at it. */
export interface ObjectOwner {
    /**
     * Compared with the `deviceId` of a followed object. A source without one means this device.
     */
    id: string;
    instance: number;
    /**
     * Keyed by type name, then by instance. Checks for other objects on the device look here, not
     * at the entry being edited.
     */
    objects: ObjectDatabase;
}

/**
 * Null means that the step went through, so a caller can chain the steps with `??` and stop at the
 * first sentence.
 */
type Refusal = string | null;

const MAX_UNITS = 65535;

/**
 * Goes through text, so the boolean true and the number 1 work as well as ' Active ', which is
 * trimmed and lowered before it becomes 1. A word such as 'on' is refused.
 */
function wordFor(raw: unknown): Checked {
    const word = String(raw).trim().toLowerCase();
    if (['1', 'active', 'true'].includes(word)) return Accept(1);
    return ['0', 'inactive', 'false'].includes(word) ? Accept(0) : Refuse('The value must be active or inactive.');
}

/**
 * The limit is the count that the entry holds at this moment: with 3 states, 4 is refused. A count
 * that reads as 0 or NaN is taken as 1.
 */
function stateFor(raw: unknown, entry: ObjectEntry): Checked {
    const states = ReadNumber(entry['number-of-states']) || 1;
    const state = ReadNumber(raw);
    return IsWhole(state, 1, states) ? Accept(state) : Refuse(`The value must be a state from 1 to ${states}.`);
}

/**
 * Tests the number that was read, not the raw input, so the text '21.5' can pass as 21.5.
 * `isRight` has to turn down NaN, as `Number.isFinite` and `Number.isInteger` both do.
 */
function numberFor(raw: unknown, isRight: (value: number) => boolean, problem: string): Checked {
    const value = ReadNumber(raw);
    return isRight(value) ? Accept(value) : Refuse(problem);
}

/**
 * The Record type demands a check for each kind, so a new kind doesn't compile until it has one
 * here. Only the multistate check needs the entry.
 */
const VALUE_CHECKS: Record<CreatableValueKind, (raw: unknown, entry: ObjectEntry) => Checked> = {
    analog: raw => numberFor(raw, Number.isFinite, 'The value must be a number.'),
    binary: wordFor,
    multistate: stateFor,
    integer: raw => numberFor(raw, Number.isInteger, 'The value must be a whole number.'),
    string: raw => Accept(String(raw)),
    none: () => Refuse('This object has no Present_Value.'),
    stack: () => Refuse("This object's value can't be set here."),
    bitstring: raw => CheckScalar('bitstring', undefined, raw),
    octets: raw => CheckScalar('octets', undefined, raw),
    date: raw => CheckScalar('date', undefined, raw),
    time: raw => CheckScalar('time', undefined, raw),
    datetime: raw => CheckScalar('datetime', undefined, raw),
};

/**
 * An empty text leaves the present value or units as they are. 0, false and null count as given
 * and go on to the check.
 */
const isGiven = (raw: unknown) => raw !== undefined && raw !== '';

/**
 * Works directly on the entry and undoes nothing: when the units are refused, a new description
 * and value are already in. The caller has to pass a working copy and drop it after a refusal.
 */
export function ApplyObjectOptions(
    kind: CreatableValueKind,
    label: string,
    entry: ObjectEntry,
    { description, presentValue, units, writable }: VirtualObjectOptions,
): Refusal {
    // Undefined keeps the description, while null or nothing but blanks removes it.
    if (description !== undefined) {
        const text = String(description ?? '').trim();
        if (text) entry.description = text;
        else delete entry.description;
    }
    if (isGiven(presentValue)) {
        const checked = VALUE_CHECKS[kind](presentValue, entry);
        if (!checked.ok) return `${label}: ${checked.error}`;
        // The value doesn't always land in Present_Value: '21.5' for an analog-output is stored as
        // 21.5 in `relinquish-default`.
        entry[TargetProperty(entry)] = checked.value;
    }
    // Units sent for another kind are passed over without a refusal.
    if (isGiven(units) && kind === 'analog') {
        const unit = ReadNumber(units);
        // Both ends are allowed: 65535 passes, 65536 is refused.
        if (!IsWhole(unit, 0, MAX_UNITS)) return `${label}: Choose the units from the list.`;
        entry.units = unit;
    }
    // Anything but true is handed on as undefined, so this step never stores a `Writable: false`.
    if (writable !== undefined) SetBrindorOption(entry, 'Writable', writable === true || undefined);
    return null;
}

/**
 * Anything that isn't a list counts as no names at all, not as a mistake.
 */
const namesIn = (raw: unknown): string[] => (Array.isArray(raw) ? raw.map(String) : []);

export function ApplyPropertyOptions(
    objectType: string,
    entry: ObjectEntry,
    { properties, removeProperties, writableProperties }: VirtualObjectOptions,
): Refusal {
    // Comes before the type check, so a type whose properties can't be edited here is refused only
    // when the request tries to.
    if (properties === undefined && removeProperties === undefined && writableProperties === undefined) return null;
    if (!IsHostedObjectType(objectType)) return `The properties of a ${objectType} can't be edited here.`;
    if (properties !== undefined && !isRecord(properties)) return 'The properties must be a map of names to values.';
    // The three parts go into one change, so that they are applied and judged together.
    const change = { set: properties ?? {}, remove: namesIn(removeProperties), writable: writableProperties };
    const applied = ApplyPropertyChange(objectType, entry, change);
    return applied.ok ? null : applied.error;
}

/** One on a discovered device can only be read once the simulation runs. */
function FollowSourceExists(
    device: ObjectOwner,
    { networkKey, deviceId, objectType, objectInstance }: FollowSource,
    findDevice: (id: string) => ObjectOwner | undefined,
): boolean {
    // An unknown `deviceId` gives no owner, so the source counts as missing unless it has a
    // `networkKey`, which is accepted without a look.
    const owner = deviceId === undefined ? device : findDevice(deviceId);
    return networkKey !== undefined || owner?.objects[objectType]?.[objectInstance] !== undefined;
}

/**
 * Undefined keeps the simulation, null takes it off, anything else is checked, stored and started.
 * It has to run after the property options: a request for 5 states with a constant value of 5
 * passes only once the entry has the new count.
 */
export function ApplySimulationOption(
    device: ObjectOwner,
    objectType: string,
    objectInstance: number,
    entry: ObjectEntry,
    { simulation }: VirtualObjectOptions,
    findDevice: (id: string) => ObjectOwner | undefined,
): Refusal {
    if (simulation === undefined) return null;
    if (simulation === null) {
        SetBrindorOption(entry, 'Simulation', undefined);
        return null;
    }
    const checked = CheckSimulation(objectType, simulation, source => FollowSourceExists(device, source, findDevice));
    if (!checked.ok) return checked.error;
    const source = checked.value.parameters.source as FollowSource | undefined;
    // Also true when the simulation has no source at all. That does no harm, because the type
    // comparison in the next condition then fails.
    const isOnThisDevice = source?.networkKey === undefined && (source?.deviceId ?? device.id) === device.id;
    if (isOnThisDevice && source?.objectType === objectType && source.objectInstance === objectInstance)
        return "An object can't follow itself.";
    SetBrindorOption(entry, 'Simulation', checked.value);
    // Null means that the simulation has no starting value of its own. The entry then keeps its
    // value, as with an object that follows a neighbour and stays at 0.
    const start = Initial(checked.value);
    const family = SimulationFamilyOf(objectType);
    // Makes the entry show the starting value right away: a constant of 5 gives a
    // multi-state-value the present value 5.
    if (start !== null && family) entry[TargetProperty(entry)] = Shape(family, start, entry, objectType);
    return null;
}

/**
 * Undefined keeps the alarm settings and null removes them. The entry must already have its final
 * number of states, because alarm states are checked against it: with 3 states, alarm state 4 is
 * refused.
 */
export function ApplyIntrinsicOption(
    { objects }: ObjectOwner,
    objectType: string,
    entry: ObjectEntry,
    { intrinsic }: VirtualObjectOptions,
): Refusal {
    if (intrinsic === undefined) return null;
    if (intrinsic === null) {
        SetBrindorOption(entry, 'Intrinsic', undefined);
        return null;
    }
    const checked = CheckIntrinsic(objectType, intrinsic, {
        // Only classes on the same device count, and they must exist beforehand.
        notificationClassExists: instance => objects['notification-class']?.[instance] !== undefined,
        numberOfStates: ReadNumber(entry['number-of-states']),
    });
    if (!checked.ok) return checked.error;
    SetBrindorOption(entry, 'Intrinsic', checked.value);
    return null;
}

/**
 * Takes the type as a number, while the table is keyed by name. Objects that every device has
 * count as present even when the table lacks them.
 */
export function ObjectOnDevice({ objects }: ObjectOwner, objectType: number, objectInstance: number): boolean {
    return IsOfEveryDevice(objectType, objectInstance) || objects[ObjectTypeName(objectType)]?.[objectInstance] !== undefined;
}

/** The Present_Value of the device's first object whose value can be logged, or averaged and watched. */
function firstValue({ objects }: ObjectOwner, families: readonly string[]) {
    // A type without a simulation family becomes '', which is in none of the lists passed here, so
    // it is skipped.
    const found = ObjectsOf(objects).find(({ objectType }) => families.includes(SimulationFamilyOf(objectType) ?? ''));
    const type = found && ObjectTypeNumber(found.objectType);
    // Undefined tells the caller that the device has nothing suitable. Table keys are text, so the
    // instance is turned into a number.
    return type === undefined ? undefined : presentValueOf(type, Number(found!.instance));
}

/**
 * Families that can be averaged or watched. A trend log takes binary and multistate values as
 * well.
 */
const NUMBERS = ['analog', 'integer'];

interface Observed<T extends ObservingObjectType> {
    /** Undefined for what the device lacks. */
    members(device: ObjectOwner): { [M in keyof Structures[T]]?: Structures[T][M] | undefined };
    /**
     * The sentence for the user when at least one member comes back undefined.
     */
    problem: string;
}

/** What a new object observes, taken from its device. */
const OBSERVED: { [T in ObservingObjectType]: Observed<T> } = {
    'trend-log': {
        members: device => ({ logged: firstValue(device, [...NUMBERS, 'binary', 'multistate']) }),
        problem: 'A Trend Log logs another object on this device: add one with a value first.',
    },
    averaging: {
        members: device => ({ referenced: firstValue(device, NUMBERS) }),
        problem: 'An Averaging object samples a number on this device: add an analog or integer object first.',
    },
    'event-enrollment': {
        members(device) {
            // Integer keys of an object come in ascending order, so with classes 2 and 9 this
            // picks 2, whichever was added first.
            const [first] = Object.keys(device.objects['notification-class'] ?? {});
            const notificationClass = first === undefined ? undefined : Number(first);
            return { monitored: firstValue(device, NUMBERS), notificationClass };
        },
        problem: 'An Event Enrollment watches a value and reports through a Notification Class: add both to this device first.',
    },
};

/**
 * Starts from the type's default structure and, for a type that observes others, puts the objects
 * found over it.
 */
function newStructure(device: ObjectOwner, objectType: StackObjectType): Checked<Structure> {
    const structure = DefaultStructure(objectType);
    if (!(objectType in OBSERVED)) return Accept(structure);
    const { members, problem } = OBSERVED[objectType as ObservingObjectType];
    const observed = members(device);
    // One gap is enough to refuse: an event-enrollment on a device with an analog-value but no
    // Notification Class isn't made.
    return Object.values(observed).includes(undefined) ? Refuse(problem) : Accept({ ...structure, ...observed } as Structure);
}

/**
 * Null means the same as undefined here and doesn't remove anything, unlike in the simulation and
 * intrinsic steps. An existing object then keeps its structure, and a new one gets a default. For
 * a type without a structure even an empty one is refused.
 */
export function ApplyStructureOption(
    device: ObjectOwner,
    objectType: string,
    entry: ObjectEntry,
    { structure }: VirtualObjectOptions,
    isNew: boolean,
): Refusal {
    const isAbsent = structure === undefined || structure === null;
    if (!IsStackObjectType(objectType)) return isAbsent ? null : `A ${objectType} has no structure.`;
    if (isAbsent && !isNew) return null;
    const given = isAbsent ? newStructure(device, objectType) : Accept(structure);
    if (!given.ok) return given.error;
    // A default structure goes through the same check as one from the user, and what is stored is
    // the checked value.
    const checked = CheckStructure(objectType, given.value, {
        objectExists: (type, instance) => ObjectOnDevice(device, type, instance),
    });
    if (!checked.ok) return checked.error;
    SetBrindorOption(entry, 'Structure', checked.value);
    return null;
}

/** What a new object most likely serves: a property, and the type whose first object it then names. */
const DEFAULT_REFERENCES: Readonly<Record<string, readonly [property: string, objectType: string, type: number][]>> = {
    loop: [
        ['controlled-variable-reference', 'analog-input', OBJECT_TYPE.ANALOG_INPUT],
        ['manipulated-variable-reference', 'analog-output', OBJECT_TYPE.ANALOG_OUTPUT],
    ],
    'pulse-converter': [['input-reference', 'accumulator', OBJECT_TYPE.ACCUMULATOR]],
};

/**
 * Fills references only for the types listed above and never refuses. If the device has no fitting
 * object, the entry keeps what it had.
 */
export function DefaultReferences(
    { objects }: ObjectOwner,
    objectType: string,
    entry: ObjectEntry,
    { properties }: VirtualObjectOptions,
): void {
    for (const [property, namedType, type] of DEFAULT_REFERENCES[objectType] ?? []) {
        const [first] = Object.keys(objects[namedType] ?? {});
        // A reference that the request sets itself is left alone. Otherwise a loop on a device
        // with analog-input 2 gets type 0, instance 2 as its controlled variable.
        if (first !== undefined && !(isRecord(properties) && property in properties))
            entry[property] = presentValueOf(type, Number(first));
    }
}

/**
 * Looks at the entry as it stands, so it belongs after the steps that write properties. Otherwise
 * a reference set later would go unchecked.
 */
export function CheckObjectReferences(
    device: ObjectOwner,
    objectType: string,
    objectInstance: number,
    entry: ObjectEntry,
): Refusal {
    return CheckReferences(objectType, objectInstance, entry, device.instance, (type, instance) =>
        ObjectOnDevice(device, type, instance),
    );
}

/** What an edit has changed on an object, so that a running device can follow. */
export interface ObjectChange {
    added: string[];
    removed: string[];
    /**
     * Names present before and after whose values differ. New and removed ones are only in the
     * other two lists.
     */
    changed: string[];
    /** Present_Value included. */
    writableChanged: string[];
    structureChanged: boolean;
    /**
     * Set only when the structure has changed and there was one before. It is a copy, independent
     * of the old entry.
     */
    structureBefore?: Structure;
    intrinsicChanged: boolean;
}

/**
 * Compares JSON text, so lists and records are compared by content and undefined equals null. The
 * order of keys counts: the same members in another order are a difference.
 */
const differ = (one: unknown, other: unknown) => JSON.stringify(one ?? null) !== JSON.stringify(other ?? null);

/**
 * Changes neither entry. Of the options, only Structure, Intrinsic and the write permissions are
 * compared, so an edit to the simulation alone isn't reported unless it also changes a property.
 */
export function DiffObject(before: ObjectEntry, after: ObjectEntry): ObjectChange {
    const [earlier, later] = [PropertyNamesOf(before), PropertyNamesOf(after)];
    const optionChanged = (name: keyof BrindorOptions) => differ(before.BrindorOptions?.[name], after.BrindorOptions?.[name]);
    // The write permission of Present_Value is asked for separately from the list of other
    // writable properties, so both are joined under one set of names.
    const writable = (entry: ObjectEntry) => [
        ...(IsWritableByPeer(entry, 'present-value') ? ['present-value'] : []),
        ...WritablePropertiesOf(entry),
    ];
    // The result lists names found on just one side, lost ones first: going from ['a'] to
    // ['present-value'] gives ['a', 'present-value'].
    const [wasWritable, isWritable] = [writable(before), writable(after)];
    const structureChanged = optionChanged('Structure');
    const structureBefore = before.BrindorOptions?.Structure;
    return {
        added: later.filter(name => !(name in before)),
        removed: earlier.filter(name => !(name in after)),
        changed: later.filter(name => name in before && differ(before[name], after[name])),
        writableChanged: [
            ...wasWritable.filter(name => !isWritable.includes(name)),
            ...isWritable.filter(name => !wasWritable.includes(name)),
        ],
        structureChanged,
        ...(structureChanged && isRecord(structureBefore)
            ? { structureBefore: structuredClone(structureBefore) as unknown as Structure }
            : {}),
        intrinsicChanged: optionChanged('Intrinsic'),
    };
}
