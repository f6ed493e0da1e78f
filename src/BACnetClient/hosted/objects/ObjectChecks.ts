/** The rules between the properties of one object, and between the objects of one device. Each answers a sentence or null. */
import { isRecord } from '../../../Common/Unknown';
import type { ObjectEntry } from './ObjectDatabase';
import { DEVICE_OBJECT_TYPE, ObjectTypeName, ObjectTypeNumber, PropertyLabel } from './Names';
import { IsCommandable, SlotsOf } from './ObjectState';
import { IsMultiStateType } from './ObjectTypes';
import { ObjectTypeProperties, PRIORITY_ARRAY_SIZE, RequiredEditableProperties, type EditorKind } from './PropertySpecs';
import { IsWhole, ReadNumber } from './ValueChecks';

/**
 * Answers the first problem found. The count is checked before the rest because both the names and
 * the states are measured against it.
 */
function stateProblem(entry: ObjectEntry): string | null {
    const count = ReadNumber(entry['number-of-states']);
    if (!IsWhole(count, 1, Infinity)) return 'number-of-states must be at least 1.';
    // Only a list is compared with the count; an absent state-text passes. Two names for three
    // states are refused.
    const names = entry['state-text'];
    if (Array.isArray(names) && names.length !== count) return `state-text must have one entry per state (${count}).`;
    // Gathers the places where the object may hold a state. A relinquished slot is left out
    // because it stores 0, which would fall below state 1, and a hole in the array gives undefined
    // as well.
    const states = [
        ...['present-value', 'relinquish-default'].map(label => ({ label, state: entry[label] })),
        ...(SlotsOf(entry) ?? []).map((slot, at) => ({
            label: `Priority ${at + 1}`,
            state: slot?.isNULL ? undefined : slot?.value,
        })),
    ];
    // An undefined state passes. With three states and a 4 in the eighth slot, the answer is
    // "Priority 8 must be a state from 1 to 3."
    const outside = states.find(({ state }) => state !== undefined && !IsWhole(ReadNumber(state), 1, count));
    return outside ? `${outside.label} must be a state from 1 to ${count}.` : null;
}

function rangeProblem(entry: ObjectEntry): string | null {
    const limits = ['min-pres-value', 'max-pres-value'];
    // Has to come before the comparison below: comparing with NaN is always false, so a limit that
    // is no number would go unnoticed there.
    const wrong = limits.find(name => entry[name] !== undefined && !Number.isFinite(ReadNumber(entry[name])));
    if (wrong) return `${wrong} must be a number.`;
    // Equal limits pass, since only a minimum strictly above the maximum is refused.
    const isReversed = ReadNumber(entry['min-pres-value']) > ReadNumber(entry['max-pres-value']);
    return isReversed ? "min-pres-value can't be above max-pres-value." : null;
}

/**
 * A loop without the property passes here.
 */
function loopProblem({ 'priority-for-writing': priority }: ObjectEntry): string | null {
    const isValid = priority === undefined || IsWhole(ReadNumber(priority), 1, PRIORITY_ARRAY_SIZE);
    return isValid ? null : `Priority_For_Writing must be from 1 to ${PRIORITY_ARRAY_SIZE}.`;
}

/**
 * Goes from the type to missing properties to the rules between values, and stops at the first
 * sentence. With requireAll false an incomplete entry passes, but the values it does hold are
 * still checked against each other.
 */
export function CheckObject(objectType: string, entry: ObjectEntry, { requireAll = true } = {}): string | null {
    if (!ObjectTypeProperties(objectType)) return `Unknown object type ${objectType}.`;
    // What is required depends on whether the entry has a priority array, so the entry is looked
    // at before the list is made.
    const required = requireAll ? RequiredEditableProperties(objectType, IsCommandable(entry)) : [];
    const missing = required.find(({ name }) => entry[name] === undefined);
    if (missing) return `${missing.name} is required for ${objectType}.`;
    return (
        (IsMultiStateType(objectType) ? stateProblem(entry) : null) ??
        rangeProblem(entry) ??
        (objectType === 'loop' ? loopProblem(entry) : null)
    );
}

/**
 * The kinds whose values name another object. References finds the properties to follow by these,
 * so a new kind of reference goes unchecked until it is added here.
 */
const REFERENCE_KINDS: readonly EditorKind[] = ['object-property-reference', 'setpoint-reference', 'device-object-reference'];

export interface StoredReferenceValue {
    objectType: number;
    objectInstance: number;
    propertyIdentifier?: number;
    arrayIndex?: number;
    deviceInstance?: number;
}

/** The whole numbers of a stored reference; none for a value that is no reference. */
export function StoredReference(value: unknown): StoredReferenceValue | undefined {
    if (!isRecord(value)) return undefined;
    // A field that is no whole number becomes undefined. For the type and the instance this voids
    // the reference; the other three are merely left unset.
    const whole = (field: unknown) => (IsWhole(field, -Infinity, Infinity) ? field : undefined);
    const [objectType, objectInstance] = [whole(value.objectType), whole(value.objectInstance)];
    if (objectType === undefined || objectInstance === undefined) return undefined;
    return {
        objectType,
        objectInstance,
        propertyIdentifier: whole(value.propertyIdentifier),
        arrayIndex: whole(value.arrayIndex),
        deviceInstance: whole(value.deviceInstance),
    };
}

/**
 * Carries the property along so that CheckReferences can filter by it and name it in its answer.
 */
export interface ObjectReference extends StoredReferenceValue {
    /** The property that names the object. */
    property: string;
}

/**
 * Follows the type's property specs, not the keys of the entry, so a property unknown to the type
 * is passed over. An unknown type gives an empty list.
 */
export function References(objectType: string, entry: ObjectEntry): ObjectReference[] {
    const { required = [], optional = [] } = ObjectTypeProperties(objectType) ?? {};
    return [...required, ...optional]
        .filter(({ kind }) => REFERENCE_KINDS.includes(kind))
        .flatMap(({ name, array }) => {
            // A single value is wrapped in a list so that both shapes take the same path. Values
            // that are no reference drop out through the empty list and raise no error here.
            const values = array ? entry[name] : [entry[name]];
            const references = Array.isArray(values) ? values.flatMap(value => StoredReference(value) ?? []) : [];
            return references.map(reference => ({ property: name, ...reference }));
        });
}

/**
 * Answers the first reference that leads nowhere, or null. With onlyProperty, references held by
 * other properties are skipped, even broken ones.
 */
export function CheckReferences(
    objectType: string,
    objectInstance: number,
    entry: ObjectEntry,
    deviceInstance: number,
    objectExists: (objectType: number, objectInstance: number) => boolean,
    onlyProperty?: string,
): string | null {
    for (const reference of References(objectType, entry)) {
        if (onlyProperty !== undefined && reference.property !== onlyProperty) continue;
        // A reference without a device means this one, so it passes the device check below.
        const { objectType: type, objectInstance: instance, deviceInstance: device = deviceInstance } = reference;
        const label = PropertyLabel(reference.property);
        if (device !== deviceInstance) {
            return `${label}: device ${device} isn't this device (${deviceInstance}). A virtual device's references name its own objects.`;
        }
        // The object itself and its own Device object pass without asking objectExists, so a
        // self-reference holds even if the lookup doesn't know the object.
        const isItself = type === ObjectTypeNumber(objectType) && instance === objectInstance;
        const isOwnDevice = type === DEVICE_OBJECT_TYPE && instance === deviceInstance;
        if (!isItself && !isOwnDevice && !objectExists(type, instance)) {
            // ObjectTypeName gives an empty name for a number it doesn't know, and the number is
            // shown instead.
            return `${label}: ${ObjectTypeName(type) || `object type ${type}`} ${instance} isn't on this device.`;
        }
    }
    return null;
}
