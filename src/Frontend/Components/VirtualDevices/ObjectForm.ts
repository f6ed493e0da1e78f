/** The record of the object dialog: how it is filled, and the request that comes of it. */
import type { VirtualDeviceRequest } from '../../../Common/Records/BrindorState';
import type { ObservingObjectType, Structure } from '../../../Common/Records/ObjectStructures';
import type { ObjectTypeOffer, PropertyDescription } from '../../../Common/Records/ObjectTypes';
import type { Simulation } from '../../../Common/Records/Simulations';
import { isRecord } from '../../../Common/Unknown';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { AlarmAlgorithmFor, AlarmFormFrom, ToIntrinsic, type AlarmForm } from './AlarmForm';
import { IsEqual, Merged, MergedByPlace, MergedFields } from './Merging';
import type { HostedDevice, HostedObject } from './useVirtualDevices';
import { FromEditable, ObjectKeyOf, ToEditable, type ReferenceContext, type Slot } from './VirtualObjectValues';

/** An empty algorithm means none. */
export type SimulationForm = Omit<Simulation, 'algorithm'> & { algorithm: string };

/**
 * One shape serves both new and stored objects. FormOfNewObject or FormOfObject fills it, the
 * dialog changes it, and ObjectRequest compares it with earlier copies of the same shape to find
 * what to send.
 */
export interface ObjectForm {
    objectType: string;
    /** As typed. Blank lets the client take the lowest free one. */
    objectInstance: string;
    /**
     * Sent only when it differs from the earlier form, as are the other fields that aren't
     * property values.
     */
    name: string;
    description: string;
    /** Peers may write Present_Value. */
    writable: boolean;
    /** Form values by property name: of the required properties and of the optional ones on the object. */
    values: Record<string, unknown>;
    /**
     * May still name properties that have since been taken off the object. They are dropped when
     * the request is made, not here.
     */
    writableProperties: readonly string[];
    /**
     * Never null, unlike the stored one: a blank algorithm stands for none, and ObjectRequest
     * turns that into null.
     */
    simulation: SimulationForm;
    structure: Structure | null;
    alarms: AlarmForm;
}

/**
 * Each call makes a new record, so that two forms never share one parameters object.
 */
export const EmptySimulation = (): SimulationForm => ({
    algorithm: '',
    parameters: {},
    pauseWhenCommanded: true,
    pauseWhenOutOfService: true,
});

/** Its Present_Value then follows from the Priority_Array, whatever the type requires. */
export const IsCommandable = ({ values }: Pick<ObjectForm, 'values'>): boolean => 'priority-array' in values;

/** The properties that the form shows and a request carries, in the order of the description. */
export function ObjectRows(form: Pick<ObjectForm, 'values'>, { required, optional }: ObjectTypeOffer): PropertyDescription[] {
    // Present_Value stays in the values of a commandable object and is only left out of the rows,
    // so it comes back when the Priority_Array is removed. Without a row it isn't sent either.
    const isShown = ({ name }: PropertyDescription) => name in form.values && !(name === 'present-value' && IsCommandable(form));
    return [...required, ...optional].filter(isShown);
}

function filledValues({ required, optional }: ObjectTypeOffer, stored: Record<string, unknown>, context: ReferenceContext) {
    // A required property gets an entry even when nothing is stored, an optional one only when it
    // is. Having a key therefore means that the object has the property, which IsCommandable and
    // the removals in ObjectRequest rely on.
    const rows = [...required, ...optional.filter(({ name }) => stored[name] !== undefined)];
    // A stored null takes the default as well, while 0, false and the empty text are kept.
    return Object.fromEntries(rows.map(spec => [spec.name, ToEditable(spec, stored[spec.name] ?? spec.default, context)]));
}

/** The form of an object as the client has told it. */
export function FormOfObject(object: HostedObject, description: ObjectTypeOffer): ObjectForm {
    const { objectInstance, properties } = object;
    return {
        objectType: object.objectType,
        objectInstance: String(objectInstance),
        name: object.name,
        description: object.description,
        writable: object.writable,
        values: filledValues(description, properties, { objectTypeValue: description.objectTypeValue, objectInstance }),
        writableProperties: object.writableProperties,
        simulation: object.simulation ?? EmptySimulation(),
        structure: object.structure,
        alarms: AlarmFormFrom(object.intrinsic),
    };
}

export function NextFreeInstance({ objects }: HostedDevice, objectType: string): string {
    // Only objects of the same type count, as types number their instances separately. With 0, 1
    // and 3 taken, the result is "2".
    const taken = new Set(objects.filter(object => object.objectType === objectType).map(object => object.objectInstance));
    let instance = 0;
    while (taken.has(instance)) instance++;
    return String(instance);
}

type Named = Pick<HostedObject, 'objectType' | 'objectTypeValue' | 'objectInstance'>;
/**
 * Matches the start of the name, so "large-analog" and "positive-integer" need alternatives of
 * their own. Binary and multi-state types don't match.
 */
const NUMBERS = /^(analog-|large-analog|integer-|positive-integer)/;

/** What a new object most likely logs, samples or watches. */
function NewStructure(
    { objectType, structure }: ObjectTypeOffer,
    objects: readonly Named[],
    isSimulated: (type: string) => boolean,
) {
    // Refers to the Present_Value of the first match in the device's order. The result carries the
    // type's number under objectType, where the objects have its name.
    const first = (isWanted: (type: string) => boolean) => {
        const found = objects.find(object => isWanted(object.objectType));
        if (!found) return undefined;
        const { objectTypeValue: objectType, objectInstance } = found;
        return { objectType, objectInstance, propertyIdentifier: PROPERTY.PRESENT_VALUE };
    };
    const number = first(type => NUMBERS.test(type));
    const notificationClass = first(type => type === 'notification-class')?.objectInstance;
    // All three are worked out whatever the type is, and at most one is read below.
    const choices: Record<ObservingObjectType, Record<string, unknown>> = {
        'trend-log': { logged: first(isSimulated) },
        averaging: { referenced: number },
        'event-enrollment': { monitored: number, notificationClass },
    };
    // An undefined entry would overwrite the offered structure's own value when spread, so it is
    // dropped. Types outside the table choose nothing.
    const chosen = Object.entries(choices[objectType as ObservingObjectType] ?? {}).filter(([, value]) => value !== undefined);
    return structure && ({ ...structure, ...Object.fromEntries(chosen) } as Structure);
}

/** Which property of a new object names the device's first object of a type. */
const NEW_REFERENCES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
    loop: { 'controlled-variable-reference': 'analog-input', 'manipulated-variable-reference': 'analog-output' },
    'pulse-converter': { 'input-reference': 'accumulator' },
};

function NewReferences(objectType: string, values: Record<string, unknown>, objects: readonly Named[]): Record<string, unknown> {
    const named = Object.entries(NEW_REFERENCES[objectType] ?? {}).flatMap(([property, type]) => {
        const found = objects.find(object => object.objectType === type);
        // Without an object of the wanted type the property gets no entry, and the starting value
        // stands.
        if (!found) return [];
        const object = ObjectKeyOf(found.objectTypeValue, found.objectInstance);
        const propertyIdentifier = String(PROPERTY.PRESENT_VALUE);
        const usual = { use: true, arrayIndex: '' };
        // The order matters: the starting value may replace the usual use and arrayIndex, but the
        // object found and its Present_Value replace whatever it named.
        return [[property, { ...usual, ...(values[property] as object | undefined), object, propertyIdentifier }]];
    });
    return Object.fromEntries(named);
}

/** A new object of a type, with its starting values. They name the object itself as instance 0. */
export function FormOfNewObject(
    device: HostedDevice,
    offer: ObjectTypeOffer,
    isSimulated: (objectType: string) => boolean,
): ObjectForm {
    const { objectType, objectTypeValue, start } = offer;
    const options = isRecord(start.BrindorOptions) ? start.BrindorOptions : {};
    // The offer's start plays the part of stored properties, so optional ones that it names are on
    // the form from the beginning.
    const values = filledValues(offer, start, { objectTypeValue, objectInstance: 0 });
    return {
        objectType,
        objectInstance: NextFreeInstance(device, objectType),
        name: '',
        description: '',
        writable: Boolean(options.Writable),
        values: { ...values, ...NewReferences(objectType, values, device.objects) },
        writableProperties: (options.WritableProperties ?? []) as string[],
        simulation: (options.Simulation as SimulationForm | undefined) ?? EmptySimulation(),
        structure: NewStructure(offer, device.objects, isSimulated),
        alarms: AlarmFormFrom(),
    };
}

/** Without marks on properties that the object hasn't got. */
function WritableProperties(form: ObjectForm, description: ObjectTypeOffer): string[] {
    const rows = ObjectRows(form, description);
    // Present_Value is let through by name, because a commandable object has no row for it
    // although it can be marked.
    return form.writableProperties.filter(name => name === 'present-value' || rows.some(row => row.name === name));
}

/** Whether the object's value changes by itself. */
function isMoving({ simulation, values }: ObjectForm): boolean {
    const { algorithm, pauseWhenCommanded, pauseWhenOutOfService } = simulation;
    // Without a Priority_Array there are no slots, so pauseWhenCommanded has no effect on such an
    // object.
    const slots = (values['priority-array'] ?? []) as Slot[];
    const isPaused =
        (pauseWhenCommanded && slots.some(({ empty }) => !empty)) || (pauseWhenOutOfService && values['out-of-service'] === true);
    return algorithm !== '' && !isPaused;
}

/** The property that a simulation moves. Once it stands, the value that the form shows must be the object's. */
function broughtToRest(form: ObjectForm, before: ObjectForm): string | undefined {
    // Only the step from moving to standing counts, such as a first filled slot, Out_Of_Service
    // switched on or the algorithm cleared. A new object never gets here.
    if (!isMoving(before) || isMoving(form)) return undefined;
    // A commandable object has no row for Present_Value, so naming that would send nothing.
    return IsCommandable(form) ? 'relinquish-default' : 'present-value';
}

/** Without an earlier form the object is new, and the request carries everything. Else it carries what the user has changed. */
export function ObjectRequest(
    id: string,
    form: ObjectForm,
    description: ObjectTypeOffer,
    editing?: { before: ObjectForm; latest: ObjectForm },
): VirtualDeviceRequest {
    const { objectType, objectInstance, alarms, simulation, structure } = form;
    const { before, latest } = editing ?? {};
    const context = { objectTypeValue: description.objectTypeValue, objectInstance };
    const rows = ObjectRows(form, description);
    // What the form began with. For a new object that is the offer's start, so an optional
    // property that the user took off again is still listed for removal.
    const had = before?.values ?? description.start;

    const resting = before && broughtToRest(form, before);
    // The property brought to rest goes along even if its value equals the earlier one, since the
    // simulation may have moved the object's value meanwhile.
    const properties = rows
        .filter(({ name }) => !before || name === resting || !IsEqual(form.values[name], before.values[name]))
        .map(spec => {
            const { name, kind } = spec;
            // Sent as the form shows it, without merging in the latest value, which the simulation
            // may have moved.
            if (name === resting) return [name, FromEditable(spec, form.values[name], context)];
            const values = [before?.values[name], form.values[name], latest?.values[name]] as const;
            // A new object has no earlier or latest array, nor has one whose Priority_Array was
            // just added. Those go through Merged as a whole.
            const isByPlace = kind === 'priority-array' && values.every(Array.isArray);
            const value = isByPlace ? MergedByPlace(...(values as [Slot[], Slot[], Slot[]])) : Merged(...values);
            return [name, FromEditable(spec, value, context)];
        });
    const algorithm = AlarmAlgorithmFor(objectType);
    // Each pair is compared as it would be sent. For a new object the name is compared with
    // undefined and so is sent, whereas a missing simulation, alarm or structure is null on both
    // sides and left out.
    const parts: Record<string, [now: unknown, before: unknown]> = {
        name: [form.name, before?.name],
        description: [form.description, before?.description],
        writable: [description.hasPresentValue && form.writable, before && description.hasPresentValue && before.writable],
        writableProperties: [WritableProperties(form, description), before && WritableProperties(before, description)],
        simulation: [simulation.algorithm ? simulation : null, before?.simulation.algorithm ? before.simulation : null],
        intrinsic: [
            algorithm && alarms.enabled ? ToIntrinsic(alarms, algorithm) : null,
            algorithm && before?.alarms.enabled ? ToIntrinsic(before.alarms, algorithm) : null,
        ],
        structure: [structure, before?.structure ?? null],
    };
    // A null that differs from before is kept: it says that the simulation, the alarms or the
    // structure is gone.
    const changed = Object.fromEntries(
        Object.entries(parts).flatMap(([name, [now, earlier]]) => (IsEqual(now, earlier) ? [] : [[name, now]])),
    );
    // Merges only when all three structures exist. One that was just removed stays null.
    if (changed.structure && before?.structure && latest?.structure)
        changed.structure = MergedFields(before.structure, structure!, latest.structure);
    // The form records are merged, not the finished alarm settings, and then converted once. A
    // changed value that isn't null implies an algorithm, hence the assertion.
    if (changed.intrinsic && editing)
        changed.intrinsic = ToIntrinsic(MergedFields(editing.before.alarms, alarms, editing.latest.alarms), algorithm!);
    // Without changed properties the field is left out, but removeProperties is there even when
    // empty.
    return {
        action: editing ? 'updateObject' : 'addObject',
        id,
        objectType,
        objectInstance,
        ...(properties.length > 0 && { properties: Object.fromEntries(properties) }),
        removeProperties: description.optional.flatMap(({ name }) => (name in had && !(name in form.values) ? name : [])),
        ...changed,
    };
}
