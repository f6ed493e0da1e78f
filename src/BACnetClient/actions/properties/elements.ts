/*
 * Checks the property list of a task and turns its elements into the numbers that a stack read
 * takes. GivenElements settles that the identifying fields are there, and ReadElement parses them
 * and has their ranges checked. A failed check ends in a refusal, so code after it can rely on
 * what was checked. TaskFor narrows a task to some of its elements by copying it, which leaves the
 * task it was given unchanged.
 */
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { IsFlagSet } from '../../../Common/taskParameters';
import type { PropertyElement, Task, TaskMeta } from '../../../Common/Tasks';
import { isRecord } from '../../../Common/Unknown';
import type { ReadPropertyElement } from '../../../Platform/BACnetStack';
import type { ActionRun } from '../frame';
import { MISSING_KEY_OR_PROPERTIES, Refuse, RefuseIf, validatePropertyArrayIndex, validatePropertyIdentity } from '../frame';

/** The `properties` of a read or write task. */

export const NO_ARRAY_INDEX = -1;
const IDENTITY_FIELDS = ['objectType', 'objectInstance', 'propertyIdentifier'];

export function GivenElements({ task, fields }: ActionRun): PropertyElement[] {
    if (!fields.given.networkKey) Refuse(MISSING_KEY_OR_PROPERTIES);
    const { properties } = task.parameters;
    // Text, or an object without a length, gets past this test, so the array test below has to
    // come before `every` is called.
    if (!properties || properties.length === 0) Refuse('Missing required parameters: properties.');
    if (!Array.isArray(properties)) Refuse('task.parameters.properties is not an array.');
    // Undefined alone counts as missing here. A null or an empty text passes and becomes NaN in
    // ReadElement.
    const isComplete = (element: unknown) => isRecord(element) && IDENTITY_FIELDS.every(field => element[field] !== undefined);
    if (!properties.every(isComplete)) Refuse('Missing required parameters: objectType, objectInstance, propertyIdentifier.');
    return properties;
}

/** The integer that a value's text begins with; NaN when there is none. */
const leadingInteger = (value: unknown) => Number.parseInt(String(value));

/** `worded` makes the sentence of a refusal. */
export function ReadElement(
    given: Readonly<Record<string, unknown>>,
    worded: (reason: string, isAboutIndex: boolean) => string,
): ReadPropertyElement {
    // Text after the leading digits is dropped: "5abc" gives 5 and "2.7" gives 2.
    const objectType = leadingInteger(given.objectType);
    const objectInstance = leadingInteger(given.objectInstance);
    const propertyIdentifier = leadingInteger(given.propertyIdentifier);
    const useIndex = IsFlagSet(given.usePropertyArrayIndex);
    // While the flag is off, an index left in the element is ignored and -1 stands for no index.
    const propertyArrayIndex = useIndex ? leadingInteger(given.propertyArrayIndex) : NO_ARRAY_INDEX;
    RefuseIf(validatePropertyIdentity(objectType, objectInstance, propertyIdentifier), reason => worded(reason, false));
    RefuseIf(validatePropertyArrayIndex(useIndex, propertyArrayIndex), reason => worded(reason, true));
    return { objectType, objectInstance, propertyIdentifier, propertyArrayIndex };
}

/** A task for some of its elements, so that an Error is put down to the right property and a resend repeats no other. */
export function TaskFor(task: Task, properties: PropertyElement[], meta?: TaskMeta): Task {
    // Entries of `meta` win over those already in `_meta`. Either may be undefined, since
    // spreading undefined adds nothing.
    return { ...task, parameters: { ...task.parameters, properties, _meta: { ...task.parameters._meta, ...meta } } };
}

export function CountSent({ task, context }: ActionRun, service: 'ReadProperty' | 'WriteProperty'): void {
    const { networkKey } = task.parameters;
    // Without a device key from the decoder, the full network key becomes the label, so the
    // request is still counted.
    const device = networkKeyDecoder.GetDeviceNetworkKey(networkKey) || networkKey;
    context.messenger.StatsIncrement([`NetworkKey:${device}`, 'BACnetService', service, 'Sent']);
}
