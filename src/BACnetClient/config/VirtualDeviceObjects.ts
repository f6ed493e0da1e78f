/*
 * Edits the objects of one saved virtual device at a time: an add, an update or a removal looks up
 * the device, checks the request, changes the record in place and then reports the device's id.
 * Adds and updates build the wanted properties apart from the device and send them through one
 * shared chain of option steps, so a refused request never puts its entry into the device. A
 * removal asks first which other objects depend on the one to go. Refusals come back as a result
 * with a text for the user.
 */
import type { CreatableValueKind, VirtualObjectOptions } from '../../Common/Records/VirtualObjects';
import { OBJECT_TYPE } from '../../Enumerations/Identifiers';
import { CREATABLE_OBJECT_TYPES, ObjectValueKind } from '../hosted/objects/DeviceTemplates';
import { DefaultProperties } from '../hosted/objects/Defaults';
import { NotificationClassOf } from '../hosted/objects/IntrinsicReporting';
import { ObjectTypeNumber } from '../hosted/objects/Names';
import { CheckObject, References } from '../hosted/objects/ObjectChecks';
import { NameTaken, ObjectNameInUse, ObjectsOf, ReplaceContents, type ObjectEntry } from '../hosted/objects/ObjectDatabase';
import { CONFIGURATION_FILE_INSTANCE } from '../../Common/Records/ObjectsOfEveryDevice';
import { IsStackObjectType, IsTableObjectType } from '../hosted/objects/ObjectTypes';
import {
    ApplyIntrinsicOption,
    ApplyObjectOptions,
    ApplyPropertyOptions,
    ApplySimulationOption,
    ApplyStructureOption,
    CheckObjectReferences,
    DefaultReferences,
    DiffObject,
    ObjectOnDevice,
    type ObjectChange,
} from './ObjectOptions';
import { CheckStructure } from '../hosted/objects/StackObjects';
import { Done, Fail, type ChangeResult } from './ChangeResult';
import type { VirtualDeviceConfiguration } from './ConfigurationFile';
import { MAX_DEVICE_OBJECTS } from './RestoreImage';

const HIGHEST_INSTANCE = 4194302;

export interface AddedObject {
    objectType: string;
    objectInstance: number;
    properties: ObjectEntry;
}

/**
 * Own keys only: a type named "constructor" would otherwise find something inherited and pass for
 * creatable.
 */
const creatable = (objectType: string) =>
    Object.hasOwn(CREATABLE_OBJECT_TYPES, objectType) ? CREATABLE_OBJECT_TYPES[objectType] : undefined;
const TypeLabel = (objectType: string) => creatable(objectType)?.label ?? objectType;
const LabelOf = (objectType: string, objectInstance: number) => `${TypeLabel(objectType)} ${objectInstance}`;

/**
 * Fills gaps first: with 0, 1 and 3 in use it answers 2, and 0 when the type has no objects yet.
 * It knows no upper limit, so the caller checks the range.
 */
function lowestFreeInstance(instances: Record<string, ObjectEntry> = {}): number {
    let instance = 0;
    while (instances[instance]) instance++;
    return instance;
}

const textOf = (name: unknown) => (typeof name === 'string' ? name.trim() : '');

/** Adds, changes and removes single objects of the saved virtual devices, for the user and for peers. */
export class VirtualDeviceObjects {
    /**
     * The record that the lookup answers is written to directly, so it has to be the live one and
     * not a copy.
     */
    constructor(
        private readonly FindVirtualDevice: (id: unknown) => VirtualDeviceConfiguration | undefined,
        private readonly changed: (id: string) => void,
    ) {}

    AddObjectToVirtualDevice(
        id: unknown,
        request: { objectType: string; objectInstance?: number | undefined } & VirtualObjectOptions,
    ): ChangeResult<AddedObject> {
        const device = this.FindVirtualDevice(id);
        if (!device) return Fail('No such virtual device.');
        const { objectType } = request;
        const type = creatable(objectType);
        if (!type) return Fail(`Objects of type ${objectType} can't be added.`);
        // Counted before the new object is in: with 4999 there is room for one more, with 5000
        // there is none.
        if (ObjectsOf(device.objects).length >= MAX_DEVICE_OBJECTS)
            return Fail(`A virtual device has room for ${MAX_DEVICE_OBJECTS} objects. Remove some first.`);
        // Instance 0 is a valid request, so only a missing one is replaced by a free one.
        const objectInstance = request.objectInstance ?? lowestFreeInstance(device.objects[objectType]);
        if (!Number.isInteger(objectInstance) || objectInstance < 0 || objectInstance > HIGHEST_INSTANCE)
            return Fail(`The object instance must be between 0 and ${HIGHEST_INSTANCE}.`);
        const label = LabelOf(objectType, objectInstance);
        if (device.objects[objectType]?.[objectInstance]) return Fail(`${label} already exists.`);
        if (objectType === 'file' && objectInstance === CONFIGURATION_FILE_INSTANCE) {
            return Fail(
                `File ${objectInstance} is the device's configuration file, used by backup and restore. Choose another instance.`,
            );
        }
        // A blank name falls back to the label. The label is tested like any other name, since
        // another object may carry it already.
        const name = textOf(request.name) || label;
        if (ObjectNameInUse(device, name)) return Fail(NameTaken(name));

        // Later spreads win, so what the type brings replaces the general defaults. A Notification
        // Class gets its own instance as its class number: instance 7 is class 7.
        const properties: ObjectEntry = {
            'object-name': name,
            ...DefaultProperties(objectType, objectInstance),
            ...type.properties(),
            ...(objectType === 'notification-class' && { 'notification-class': objectInstance }),
        };
        DefaultReferences(device, objectType, properties, request);
        const draft = { device, objectType, objectInstance, properties };
        // The entry as a whole is checked last, with the options already in it, and only if none
        // of them was refused.
        const problem =
            this.applyOptions(draft, label, type.kind, request, true) ?? labelled(label, CheckObject(objectType, properties));
        if (problem) return Fail(problem);
        // The first object of a type creates the table for that type. Nothing may fail after this
        // line, because the device now holds the object.
        (device.objects[objectType] ??= {})[objectInstance] = properties;
        this.changed(device.id);
        // These are the very properties that the device now holds, not a copy.
        return Done({ objectType, objectInstance, properties });
    }

    UpdateObjectOnVirtualDevice(
        id: unknown,
        objectType: string,
        objectInstance: number,
        options: VirtualObjectOptions,
    ): ChangeResult<{ properties: ObjectEntry; change: ObjectChange }> {
        const device = this.FindVirtualDevice(id);
        if (!device) return Fail('No such virtual device.');
        // The Device object counts as missing here: its name and instance belong to the device's
        // identity and are changed with it.
        const entry = objectType === 'device' ? undefined : device.objects[objectType]?.[objectInstance];
        if (!entry) return Fail('No such object.');
        // The value kind decides first. Table types are then edited as strings and stack types as
        // "stack"; whatever is left has no kind and is refused.
        const kind =
            ObjectValueKind(objectType) ??
            (IsTableObjectType(objectType) ? 'string' : IsStackObjectType(objectType) ? 'stack' : undefined);
        if (!kind) return Fail(`${TypeLabel(objectType)} objects can't be edited here.`);
        const label = LabelOf(objectType, objectInstance);
        // The options write to a copy, because a later one may fail when earlier ones have already
        // written.
        const properties = structuredClone(entry);
        // No name leaves the old one. A blank one is refused here, whereas adding an object falls
        // back to the label.
        if (typeof options.name === 'string') {
            const name = options.name.trim();
            if (name === '') return Fail(`${label}: The object name can't be empty.`);
            if (ObjectNameInUse(device, name, objectType, objectInstance)) return Fail(NameTaken(name));
            properties['object-name'] = name;
        }
        const problem = this.applyOptions({ device, objectType, objectInstance, properties }, label, kind, options, false);
        if (problem) return Fail(problem);
        // Has to come before the contents are replaced: afterwards both sides would be equal and
        // the change would be lost.
        const change = DiffObject(entry, properties);
        // The entry itself stays and only its contents change, so whoever holds it sees the new
        // values.
        ReplaceContents(entry, properties);
        this.changed(device.id);
        return Done({ properties: entry, change });
    }

    /** `rollback` is for an object that the stack has dropped already, whatever depends on it. */
    RemoveObjectFromVirtualDevice(
        id: unknown,
        objectType: string,
        objectInstance: number,
        { rollback = false } = {},
    ): ChangeResult {
        const device = this.FindVirtualDevice(id);
        if (!device) return Fail('No such virtual device.');
        if (objectType === 'device') return Fail("A device's Device object can't be deleted.");
        const instances = device.objects[objectType];
        if (!instances?.[objectInstance]) return Fail('No such object.');
        const dependents = rollback ? [] : DependentsOf(device, objectType, objectInstance);
        if (dependents.length > 0) {
            const [uses, those] = dependents.length === 1 ? ['uses', 'that object'] : ['use', 'those objects'];
            const label = LabelOf(objectType, objectInstance);
            return Fail(`${label} can't be deleted: ${dependents.join(', ')} ${uses} it. Change or delete ${those} first.`);
        }
        delete instances[objectInstance];
        // A type whose last object is gone loses its table too, so no empty one stays in the saved
        // record.
        if (Object.keys(instances).length === 0) delete device.objects[objectType];
        this.changed(device.id);
        return Done(undefined);
    }

    /** Each step sees what the earlier ones wrote: a state is checked against the number of states of the same request. */
    private applyOptions(
        { device, objectType, objectInstance, properties }: Draft,
        label: string,
        kind: CreatableValueKind,
        options: VirtualObjectOptions,
        isNew: boolean,
    ): string | undefined {
        // The first problem ends the chain and the remaining steps don't run. By then the
        // properties may be half changed, so callers must pass some that they can throw away.
        return labelled(
            label,
            ApplyObjectOptions(kind, label, properties, options) ??
                ApplyPropertyOptions(objectType, properties, options) ??
                ApplySimulationOption(device, objectType, objectInstance, properties, options, this.FindVirtualDevice) ??
                ApplyIntrinsicOption(device, objectType, properties, options) ??
                ApplyStructureOption(device, objectType, properties, options, isNew) ??
                CheckObjectReferences(device, objectType, objectInstance, properties),
        );
    }
}

/**
 * Some problems begin with the label already and stay as they are; others get it in front, so that
 * it doesn't appear twice.
 */
function labelled(label: string, problem: string | null): string | undefined {
    if (problem === null) return undefined;
    return problem.startsWith(label) ? problem : `${label}: ${problem}`;
}

/**
 * An object on its way into the device. During an update the device still holds the old entry,
 * while `properties` has the new values.
 */
interface Draft {
    device: VirtualDeviceConfiguration;
    objectType: string;
    objectInstance: number;
    properties: ObjectEntry;
}

/** The objects that would break without this one, as the user knows them. */
function DependentsOf(device: VirtualDeviceConfiguration, objectType: string, objectInstance: number): string[] {
    // References name types by number, the tables by text, so the comparison needs the number.
    const type = ObjectTypeNumber(objectType);
    const isRemoved = (otherType: number, otherInstance: number) => otherType === type && otherInstance === objectInstance;
    const exists = (otherType: number, otherInstance: number) => ObjectOnDevice(device, otherType, otherInstance);
    // Describes the device as it would be after the removal, without removing anything.
    const staysThere = (otherType: number, otherInstance: number) =>
        !isRemoved(otherType, otherInstance) && exists(otherType, otherInstance);

    // A reference without a device means this one. On device 100, a reference to the same type and
    // instance on device 200 doesn't hold up the removal.
    const refersToIt = (otherType: string, entry: ObjectEntry) =>
        References(otherType, entry).some(
            reference =>
                isRemoved(reference.objectType, reference.objectInstance) &&
                (reference.deviceInstance === undefined || reference.deviceInstance === device.instance),
        );
    // Alarms name their class by number only, so this applies just when the object to go is a
    // Notification Class.
    const reportsThroughIt = (entry: ObjectEntry) =>
        type === OBJECT_TYPE.NOTIFICATION_CLASS && NotificationClassOf(entry.BrindorOptions?.Intrinsic) === objectInstance;
    // The structure is checked with the object and again without it. Only one that passes first
    // and fails then depends on it: a structure that is broken anyway must not block the removal.
    const isBuiltOnIt = (otherType: string, { BrindorOptions }: ObjectEntry) => {
        const structure = IsStackObjectType(otherType) && BrindorOptions?.Structure;
        if (!structure) return false;
        return (
            CheckStructure(otherType, structure, { objectExists: exists }).ok &&
            !CheckStructure(otherType, structure, { objectExists: staysThere }).ok
        );
    };

    // The object itself is left out, so one that refers to itself can still be deleted. Instances
    // are keys and thus text, hence the conversion.
    return ObjectsOf(device.objects)
        .filter(({ objectType: other, instance }) => other !== objectType || Number(instance) !== objectInstance)
        .filter(
            ({ objectType: other, entry }) => refersToIt(other, entry) || reportsThroughIt(entry) || isBuiltOnIt(other, entry),
        )
        .map(({ objectType: other, instance, entry }) => {
            const name = entry['object-name'];
            return LabelOf(other, Number(instance)) + (typeof name === 'string' && name !== '' ? ` (${name})` : '');
        });
}
