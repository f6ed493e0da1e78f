import { isRecord } from '../../Common/Unknown';
import { CheckIntrinsic } from '../hosted/objects/IntrinsicReporting';
import { ObjectTypeNumber, PropertyNumber } from '../hosted/objects/Names';
import { CheckObject } from '../hosted/objects/ObjectChecks';
import { IsObjectDatabase, ObjectsOf, type ObjectDatabase, type ObjectEntry } from '../hosted/objects/ObjectDatabase';
import { CONFIGURATION_FILE_INSTANCE } from '../../Common/Records/ObjectsOfEveryDevice';
import { IsHostedObjectType } from '../hosted/objects/ObjectTypes';
import { CheckStructure, IsStackObjectType } from '../hosted/objects/StackObjects';
import { Done, Fail, type ChangeResult } from './ChangeResult';

/** Peers may create them too, and each makes the next start longer. */
export const MAX_DEVICE_OBJECTS = 5000;
const MEBIBYTE = 1024 * 1024;
/** What a peer may write in a restore. */
export const MAX_CONFIGURATION_FILE_BYTES = 4 * MEBIBYTE;
export const MAX_RESTORE_BYTES = 8 * MEBIBYTE;
const HIGHEST_INSTANCE = 4194302;

/** An image that brings them would take them off the device with the next restore, and backups with them. */
const isOfEveryDevice = (objectType: string, instance: string) =>
    objectType === 'network-port' || (objectType === 'file' && Number(instance) === CONFIGURATION_FILE_INSTANCE);

function checkNames(objectType: string, instance: string, entry: ObjectEntry): string | undefined {
    if (!/^\d+$/.test(instance)) return 'the instance must be a number.';
    if (isOfEveryDevice(objectType, instance)) return 'every device has this object by itself.';
    if (Number(instance) > HIGHEST_INSTANCE) return `the instance must be between 0 and ${HIGHEST_INSTANCE}.`;
    const unknown = Object.keys(entry).find(name => name !== 'BrindorOptions' && PropertyNumber(name) === undefined);
    if (unknown !== undefined) return `unknown property ${unknown}.`;
    if (objectType === 'device' || !IsHostedObjectType(objectType)) return undefined;
    return CheckObject(objectType, entry, { requireAll: false }) ?? undefined;
}

/** Puts the checked settings in the place of the given ones: the device is built from them at every start. */
function checkOptions(objectType: string, entry: ObjectEntry): string | undefined {
    const options = entry.BrindorOptions;
    // Null in a file that was edited by hand. What a backup can hold, a restore has to take.
    if (options == null) return undefined;
    if (!isRecord(options)) return 'the BrindorOptions must be an object.';
    if (options.Structure !== undefined && IsStackObjectType(objectType)) {
        const checked = CheckStructure(objectType, options.Structure);
        if (!checked.ok) return checked.error;
        options.Structure = checked.value;
    }
    if (options.Intrinsic === undefined) return undefined;
    // Objects may name others that are gone, or a state that is: they are looked up at each use.
    const checked = CheckIntrinsic(objectType, options.Intrinsic, { notificationClassExists: () => true });
    if (checked.ok) options.Intrinsic = checked.value;
    return checked.ok ? undefined : checked.error;
}

/** Answers a copy of the objects that a peer has written, or why they can't be those of a device. */
export function CheckRestoredObjects(image: unknown): ChangeResult<ObjectDatabase> {
    if (!IsObjectDatabase(image)) return Fail('The restored image has no object table.');
    const unknown = Object.keys(image).find(objectType => ObjectTypeNumber(objectType) === undefined);
    if (unknown !== undefined) return Fail(`The restored image has an unknown object type: ${unknown}.`);
    const objects = structuredClone(image);
    const all = ObjectsOf(objects);
    if (all.length > MAX_DEVICE_OBJECTS) return Fail(`The restored image has more than ${MAX_DEVICE_OBJECTS} objects.`);
    if (Buffer.byteLength(JSON.stringify(image)) > MAX_RESTORE_BYTES)
        return Fail(`The restored image is larger than ${MAX_RESTORE_BYTES / MEBIBYTE} MB.`);
    for (const { objectType, instance, entry } of all) {
        const problem = checkNames(objectType, instance, entry) ?? checkOptions(objectType, entry);
        if (problem) return Fail(`${objectType} ${instance}: ${problem}`);
    }
    return Done(objects);
}
