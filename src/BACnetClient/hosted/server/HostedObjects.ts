/** Tells the stack of a device's objects: which there are, what they list, what peers may write and subscribe to. */
import { SETTING_SERVER_DEBUG_MESSAGES_ENABLED } from '../../../Common/BuildSettings';
import type { Structure, TrendLogStructure } from '../../../Common/Records/ObjectStructures';
import { isRecord, messageOf } from '../../../Common/Unknown';
import * as IntrinsicReporting from '../objects/IntrinsicReporting';
import {
    ObjectsOf,
    PropertyNamesOf,
    WritablePropertiesOf,
    type BrindorOptions,
    type ObjectDatabase,
    type ObjectEntry,
} from '../objects/ObjectDatabase';
import type { BACnetStack } from '../../contracts';
import { DEVICE_OBJECT_TYPE, ObjectTypeNumber, PropertyNumber } from '../objects/Names';
import { IsCommandable, IsWritableByPeer } from '../objects/ObjectState';
import { IsStackObjectType } from '../objects/ObjectTypes';
import * as StackObjects from '../objects/StackObjects';
import { LOCAL_TIME_PROPERTIES } from './LocalTime';
import { log } from './ServerLog';
import { AddSimulatedTrendLogMultiple } from './SimulatedLogs';

/** Logs every name that the enumeration tables lack, and changes nothing. */
export function ValidateObjectDatabase(objects: ObjectDatabase, label: string): boolean {
    // Both kinds of problem are gathered before the first is logged, so one run names them all.
    // Only names are checked here, not values.
    const problems = [
        ...Object.keys(objects)
            .filter(objectType => ObjectTypeNumber(objectType) === undefined)
            .map(objectType => `object type not found in BACnetObjectType enumeration. objectType: ${objectType}`),
        ...ObjectsOf(objects)
            .flatMap(({ entry }) => PropertyNamesOf(entry))
            .filter(name => PropertyNumber(name) === undefined)
            .map(name => `property not found in BACnetPropertyIdentifier enumeration. property: ${name}`),
    ];
    for (const problem of problems) log.error(`${label}: ${problem}`);
    return problems.length === 0;
}

export interface ObjectInStack {
    deviceInstance: number;
    objectType: string;
    objectInstance: number;
}

/** Whether the stack has the object with all that it was saved with. */
function createObject(
    stack: BACnetStack,
    { deviceInstance, objectType, objectInstance }: ObjectInStack,
    type: number,
    { Structure: structure, TrendLogMultiple: records }: BrindorOptions,
): boolean {
    // The Device object isn't added here and counts as whole. addObject goes on to enable its
    // properties like those of other objects.
    if (type === DEVICE_OBJECT_TYPE) return true;
    // This has to come before the structure, so that a Trend Log Multiple with saved records is
    // built with them. The routes exclude each other: the first that applies decides the result.
    if (objectType === 'trend-log-multiple' && isRecord(records))
        return AddSimulatedTrendLogMultiple(stack, deviceInstance, objectInstance, records);
    // Build answers a list of what failed, so an empty one means that the object has its whole
    // structure.
    if (structure && IsStackObjectType(objectType))
        return StackObjects.Build(stack, deviceInstance, objectType, objectInstance, structure).length === 0;
    if (stack.AddObject(deviceInstance, type, objectInstance)) return true;
    log.error(`Failed to add object. ${textOf({ deviceInstance, objectType, objectInstance })}`);
    return false;
}

const textOf = ({ deviceInstance, objectType, objectInstance }: ObjectInStack) =>
    `device: ${deviceInstance}, object-type: ${objectType} (${ObjectTypeNumber(objectType)}), object-instance: ${objectInstance}`;

/**
 * The answer tells only whether the object itself was created whole. A property that the stack
 * refuses is logged and doesn't change it.
 */
function addObject(stack: BACnetStack, at: ObjectInStack, entry: ObjectEntry): boolean {
    const { deviceInstance: device, objectType, objectInstance: instance } = at;
    const type = ObjectTypeNumber(objectType);
    const text = textOf(at);
    if (type === undefined) {
        log.error(`Skipped an object of an unknown type. ${text}`);
        // True keeps the object out of the list of those that aren't whole. The error in the log
        // is all that tells of it.
        return true;
    }
    if (SETTING_SERVER_DEBUG_MESSAGES_ENABLED) log.debug(`Adding object: ${text}`);
    // The steps below also run when this is false, so an object that was built in part still gets
    // its properties.
    const isWhole = createObject(stack, at, type, entry.BrindorOptions ?? {});
    // The stack's function is passed without its object and called without a receiver, so these
    // functions must not depend on `this`. A name without a number gives false, as a refusal does.
    const mark = (call: BACnetStack['SetPropertyEnabled'], name: string) => {
        const property = PropertyNumber(name);
        return property !== undefined && call(device, type, instance, property, true);
    };

    for (const name of PropertyNamesOf(entry)) {
        // A Channel is commanded through slots, but lists no Priority_Array (clause 12.53).
        if (objectType === 'channel' && name === 'priority-array') continue;
        const property = PropertyNumber(name);
        // Asked separately because mark answers false both for an unknown name and for a refusal,
        // and the log should tell them apart.
        if (property === undefined) log.error(`Skipped an unknown property. ${text}, property-identifier: ${name}`);
        else if (!mark(stack.SetPropertyEnabled, name))
            log.error(`Failed to enable property. ${text}, property-identifier: ${name} (${property})`);
    }
    // Whether peers may write Present_Value follows from the object's state, while the other names
    // come from its entry's list. A name found in both is marked twice, with the same result.
    for (const name of [...(IsWritableByPeer(entry, 'present-value') ? ['present-value'] : []), ...WritablePropertiesOf(entry)]) {
        if (!mark(stack.SetPropertyWritable, name))
            log.error(`Failed to enable property as writable. property: ${name}, ${text}`);
    }
    const tried = entry.BrindorOptions?.TriedPriorities;
    if (Array.isArray(tried) && !stack.SetTriedPriorities(device, type, instance, tried))
        log.error(`Failed to set the priorities that peers have tried. ${text}`);
    // Peers subscribe to an object's value and its status, so both are marked together. A
    // commandable object counts even when its entry holds no present-value. A refusal is only
    // worth a debug line.
    for (const name of 'present-value' in entry || IsCommandable(entry) ? ['present-value', 'status-flags'] : []) {
        if (!mark(stack.SetPropertySubscribable, name)) log.debug(`Could not make ${name} subscribable. ${text}`);
    }
    return isWhole;
}

/** Alarms are judged at once, by the value that the object starts with. */
function startReporting(stack: BACnetStack, at: ObjectInStack, setting: unknown): boolean {
    const { deviceInstance, objectType, objectInstance } = at;
    // Never undefined here: the caller passes only types for which IntrinsicReporting knows an
    // algorithm.
    const type = ObjectTypeNumber(objectType)!;
    const problems = IntrinsicReporting.Apply(stack, deviceInstance, type, objectType, objectInstance, setting);
    // Comes after Apply, so that the stack already has the limits when it looks at the value. It
    // is sent at once and not deferred, so this must not run inside a stack callback.
    NotifyValueChanged(stack, at, ['present-value']);
    return problems.length === 0;
}

/**
 * A whole table, or one that holds a single new object. What the stack refuses is logged, and the rest goes on. Answers the
 * objects that aren't whole.
 */
export function AddHostedDeviceObjects(stack: BACnetStack, deviceInstance: number, objects: ObjectDatabase): string[] {
    // The types are put in the order that StackObjects asks for, and the table is rebuilt in it,
    // since an object keeps its text keys in the order of insertion.
    const order = StackObjects.BuildOrder(Object.keys(objects));
    const inOrder = ObjectsOf(Object.fromEntries(order.map(objectType => [objectType, objects[objectType]!])))
        // A port is added when its link connects.
        .filter(({ objectType }) => objectType !== 'network-port')
        .map(({ objectType, instance, entry }) => ({
            entry,
            at: { deviceInstance, objectType, objectInstance: Number(instance) },
        }));
    // A set, because an object can fail twice, in being created and in its reporting, and should
    // be listed once, for instance as "analog-input 3".
    const failed = new Set<string>();
    const note = ({ objectType, objectInstance }: ObjectInStack, isWhole: boolean) =>
        isWhole || failed.add(`${objectType} ${objectInstance}`);
    for (const { at, entry } of inOrder) note(at, addObject(stack, at, entry));
    // Last, when every Notification Class is there.
    for (const { at, entry } of inOrder) {
        // A setting on a type without an algorithm is passed over and doesn't count as a failure.
        const setting = entry.BrindorOptions?.Intrinsic;
        if (setting && IntrinsicReporting.AlgorithmFor(at.objectType)) note(at, startReporting(stack, at, setting));
    }
    return [...failed];
}

/** The stack's calls only add: a changed object is built anew. A Trend Log with another size keeps the records that fit. */
export function RebuildStackObject(stack: BACnetStack, at: ObjectInStack, entry: ObjectEntry, before?: Structure): void {
    const { deviceInstance, objectType, objectInstance } = at;
    const structure = entry.BrindorOptions?.Structure as Structure | undefined;
    const keepsRecords = StackObjects.KeepsTrendLogRecords(objectType, before, structure);
    // Copied before the removal, since the records go with the object. Where none are to be kept,
    // nothing is read.
    const records = keepsRecords ? StackObjects.CopyTrendLogRecords(stack, deviceInstance, objectInstance) : [];
    // A removal that finds nothing isn't an error, and the object is built all the same.
    if (!stack.RemoveObject(deviceInstance, ObjectTypeNumber(objectType)!, objectInstance))
        log.debug(`RemoveObject before a rebuild found nothing. device: ${deviceInstance}, ${objectType} ${objectInstance}`);
    // Wrapping the entry in a table of its own sends it down the same path as at the start, so
    // properties, write access and reporting are set again too.
    AddHostedDeviceObjects(stack, deviceInstance, { [objectType]: { [objectInstance]: entry } });
    if (!keepsRecords) return;
    const { bufferSize } = structure as TrendLogStructure;
    const kept = StackObjects.RestoreTrendLogRecords(stack, deviceInstance, objectInstance, records, bufferSize);
    log.info(
        `Trend Log ${objectInstance} on device ${deviceInstance} rebuilt for a new buffer size: kept ${kept} of ${records.length} records.`,
    );
}

/** False for an object that has to be rebuilt. */
export function UpdateStackObjectInPlace(
    stack: BACnetStack,
    { deviceInstance, objectType, objectInstance }: ObjectInStack,
    before: Structure | undefined,
    after: Structure | undefined,
): boolean {
    // Null means that the change can't be made in place. A list means that it was tried, with the
    // names of what failed, and an empty one that all of it worked.
    const failed = StackObjects.UpdateInPlace(stack, deviceInstance, objectType, objectInstance, before, after);
    if (failed?.length)
        log.warn(`Updating ${objectType} ${objectInstance} on device ${deviceInstance} in place: ${failed.join(', ')} failed.`);
    // A change that failed in part still answers true: it leaves a warning and doesn't lead to a
    // rebuild.
    return failed !== null;
}

export function EnableLocalTime(stack: BACnetStack, deviceInstance: number): void {
    for (const property of LOCAL_TIME_PROPERTIES) {
        // The Device object has the instance of its device, hence the same number twice. A refused
        // property is logged and the others are still tried.
        if (stack.SetPropertyEnabled(deviceInstance, DEVICE_OBJECT_TYPE, deviceInstance, property, true)) continue;
        log.debug(`Could not enable local-time property ${property} on device ${deviceInstance}.`);
    }
}

/**
 * Status_Flags is derived from these three, so a change to one of them can change it without
 * anyone writing it.
 */
const STATUS_FLAGS_SOURCES = ['out-of-service', 'reliability', 'event-state'];

/** Has the stack notify its subscribers. Inside one of its callbacks that must be `deferred`: the stack is not re-entrant. */
export function NotifyValueChanged(
    stack: BACnetStack,
    { deviceInstance, objectType, objectInstance }: ObjectInStack,
    properties: readonly string[],
    { deferred = false } = {},
): void {
    const type = ObjectTypeNumber(objectType);
    // A copy without duplicates: each property is sent once, and adding status-flags doesn't touch
    // the caller's list. A change to reliability alone thus sends two updates.
    const names = new Set(properties);
    if (type === undefined || names.size === 0) return;
    if (STATUS_FLAGS_SOURCES.some(name => names.has(name))) names.add('status-flags');
    const send = () => {
        for (const name of names) {
            const property = PropertyNumber(name);
            // Each name has its own try, so one that throws doesn't stop the rest. It matters most
            // when deferred, as nobody is left to catch an error from setImmediate.
            try {
                if (property !== undefined) stack.UpdateValue(deviceInstance, type, objectInstance, property);
            } catch (error) {
                log.debug(
                    `UpdateValue failed. device: ${deviceInstance}, ${objectType} ${objectInstance}, ${name}: ${messageOf(error)}`,
                );
            }
        }
    };
    // setImmediate runs the updates after the current callback has returned to the stack. No value
    // is passed along, so the entry should hold the new one before this is called.
    if (deferred) setImmediate(send);
    else send();
}
