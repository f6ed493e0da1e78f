/** The object editor's changes to one object, all or nothing. Each step works on a copy and answers a sentence or null. */
import { ReplaceContents, SetBrindorOption, WritablePropertiesOf, type ObjectEntry } from './ObjectDatabase';
import { CheckObject } from './ObjectChecks';
import { IsCommandable } from './ObjectState';
import { IsMultiStateType } from './ObjectTypes';
import { IsEditable, ObjectTypeProperties, PropertySpecFor } from './PropertySpecs';
import { Accept, CheckPropertyValue, Refuse, type Checked } from './ValueChecks';

/**
 * Removals run before sets, so a name in both lists is taken off and then put back. With remove
 * ['x'] and set { x: 1 }, x ends up as 1 and is reported under both removed and added.
 */
export interface PropertyChange {
    set?: Record<string, unknown>;
    /** Optional properties to take off. */
    remove?: string[];
    /** Replaces the list of what peers may write beside Present_Value. */
    writable?: unknown;
}

export type PropertyChangeResult = Record<'added' | 'removed' | 'changed' | 'writableChanged', string[]>;

/**
 * The working state that the steps share. They write to copy and result as they go, and a step
 * that fails may leave both half done, which is harmless because the caller then drops the draft.
 */
interface Draft {
    objectType: string;
    copy: ObjectEntry;
    result: PropertyChangeResult;
}

function removeProperties({ objectType, copy, result }: Draft, names: readonly string[]): string | null {
    for (const name of names) {
        const spec = PropertySpecFor(objectType, name);
        if (!spec) return `${name} is not a property of ${objectType}.`;
        if (spec.required) return `${name} is required and can't be removed.`;
        if (name === 'state-text' && IsMultiStateType(objectType)) return "state-text names the states and can't be removed.";
        // Taking off a property that the object doesn't have is no error; it just isn't reported.
        if (name in copy) result.removed.push(name);
        delete copy[name];
    }
    return null;
}

function setProperties({ objectType, copy, result }: Draft, values: Record<string, unknown>): string | null {
    for (const [name, raw] of Object.entries(values)) {
        if (name === 'object-name') return "Set the object's name with the name field.";
        const checked = CheckPropertyValue(objectType, name, raw);
        if (!checked.ok) return checked.error;
        // Setting a value equal to the stored one is accepted but not reported. The comparison is
        // on JSON text of the checked value, so an input that the check normalises to what is
        // stored counts as unchanged.
        if (!(name in copy)) result.added.push(name);
        else if (JSON.stringify(copy[name]) !== JSON.stringify(checked.value)) result.changed.push(name);
        copy[name] = checked.value;
    }
    return null;
}

/** With every slot relinquished and no Relinquish_Default, an object has no Present_Value that a peer could read. */
function keepRelinquishDefault(draft: Draft): string | null {
    const { objectType, copy, result } = draft;
    const name = 'relinquish-default';
    // Looks at the copy after removals and sets, so a priority-array or default that arrives in
    // the same change already counts here.
    if (!IsCommandable(copy) || name in copy || !IsEditable(PropertySpecFor(objectType, name))) return null;
    if (result.removed.includes(name)) return `${name} can't be removed while the object has a priority-array.`;
    // A stored Present_Value becomes the default: with 20 stored, relinquish-default is set to 20.
    // Going through setProperties means that it is checked and reported as added like a user's own
    // value.
    return 'present-value' in copy
        ? setProperties(draft, { [name]: copy['present-value'] })
        : `${name} is required for ${objectType}.`;
}

function setWritable({ objectType, copy, result }: Draft, writable: unknown): string | null {
    const current = WritablePropertiesOf(copy);
    // Without a new list the old one stays, less the names that this change has removed from the
    // object.
    let wanted = current.filter(name => name in copy);
    if (writable !== undefined) {
        if (!Array.isArray(writable)) return 'The writable properties must be a list.';
        wanted = [...new Set(writable.map(String))].filter(name => name !== 'present-value').sort();
        for (const name of wanted) {
            if (!IsEditable(PropertySpecFor(objectType, name))) return `${name} can't be made writable.`;
            if (!(name in copy)) return `${name} must be on the object before it can be writable.`;
        }
    }
    // The difference in both directions: from [a, b] to [b, c] this gives [c, a].
    result.writableChanged = [
        ...wanted.filter(name => !current.includes(name)),
        ...current.filter(name => !wanted.includes(name)),
    ];
    SetBrindorOption(copy, 'WritableProperties', wanted.length > 0 ? wanted : undefined);
    return null;
}

/** Changes the entry in place once every check has passed. Its references are the caller's to check. */
export function ApplyPropertyChange(
    objectType: string,
    entry: ObjectEntry,
    change: PropertyChange,
): Checked<PropertyChangeResult> {
    if (!ObjectTypeProperties(objectType)) return Refuse(`Unknown object type ${objectType}.`);
    const draft: Draft = {
        objectType,
        copy: structuredClone(entry),
        result: { added: [], removed: [], changed: [], writableChanged: [] },
    };
    // Each step answers null to let the next one run, and the first sentence ends the chain. The
    // order matters: setWritable needs the final set of properties, and CheckObject judges the
    // finished copy.
    const problem =
        removeProperties(draft, change.remove ?? []) ??
        setProperties(draft, change.set ?? {}) ??
        keepRelinquishDefault(draft) ??
        setWritable(draft, change.writable) ??
        CheckObject(objectType, draft.copy);
    if (problem) return Refuse(problem);
    // Until here the caller's entry is untouched. Its contents are replaced rather than the object
    // itself, so references to the entry stay valid.
    ReplaceContents(entry, draft.copy);
    return Accept(draft.result);
}
