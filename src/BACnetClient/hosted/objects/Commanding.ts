/** Changes the slots of a commandable object (clause 19.2). Whether a peer may do so is the caller's question. */
import type { ObjectEntry } from './ObjectDatabase';
import { CheckObject } from './ObjectChecks';
import { IsCommandable, RelinquishedSlot, SlotsOf, type PrioritySlot } from './ObjectState';
import { PRIORITY_ARRAY_SIZE, PropertySpecFor } from './PropertySpecs';
import { CheckScalar, IsWhole } from './ValueChecks';

/** `errorCode` is a name of BACnetErrorCode. */
export type PriorityCommandResult = { ok: true } | { ok: false; error: string; errorCode: string };

const refusal = (errorCode: string, error: string): PriorityCommandResult => ({ ok: false, error, errorCode });

const BAD_PRIORITY = refusal('parameter-out-of-range', `The priority must be from 1 to ${PRIORITY_ARRAY_SIZE}.`);

export const IsPriority = (priority: unknown) => IsWhole(priority, 1, PRIORITY_ARRAY_SIZE);

/** A new list, so that whoever holds the old one keeps it as it was. Slots that a file left out are relinquished. */
export function SlotsWith(entry: ObjectEntry, priority: number, slot: PrioritySlot): PrioritySlot[] {
    const slots = SlotsOf(entry);
    return Array.from({ length: PRIORITY_ARRAY_SIZE }, (_, at) =>
        at === priority - 1 ? slot : { ...(slots?.[at] ?? RelinquishedSlot()) },
    );
}

export function Command(objectType: string, entry: ObjectEntry, priority: number, raw: unknown): PriorityCommandResult {
    if (!IsPriority(priority)) return BAD_PRIORITY;
    const spec = PropertySpecFor(objectType, 'priority-array');
    if (spec?.kind !== 'priority-array' || !IsCommandable(entry))
        return refusal('write-access-denied', `${objectType} is not commandable.`);
    const checked = CheckScalar(spec.elementKind ?? 'unsupported', spec.table, raw);
    if (!checked.ok) return refusal('value-out-of-range', checked.error);
    const slots = SlotsWith(entry, priority, { isNULL: false, value: checked.value });
    const problem = CheckObject(objectType, { ...entry, 'priority-array': slots }, { requireAll: false });
    if (problem) return refusal('value-out-of-range', problem);
    entry['priority-array'] = slots;
    return { ok: true };
}

export function Relinquish(entry: ObjectEntry, priority: number): PriorityCommandResult {
    if (!IsPriority(priority)) return BAD_PRIORITY;
    if (!IsCommandable(entry)) return refusal('invalid-data-type', 'The object is not commandable.');
    entry['priority-array'] = SlotsWith(entry, priority, RelinquishedSlot());
    return { ok: true };
}
