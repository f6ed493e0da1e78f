/**
 * The one path by which what is written over BACnet enters an object table. The stack knows who writes, and has refused peers what
 * they may not. A refused write changes nothing.
 */
import { NameTaken, ObjectNameInUse, type ObjectDatabase, type ObjectEntry } from '../objects/ObjectDatabase';
import { Command, IsPriority, Relinquish, SlotsWith } from '../objects/Commanding';
import { StateTextFor } from '../objects/Defaults';
import { ObjectTypeName, ObjectTypeNumber } from '../objects/Names';
import { CheckObject, CheckReferences } from '../objects/ObjectChecks';
import { IsCommandable } from '../objects/ObjectState';
import { MAX_ARRAY_LENGTH, IsEditable, PRIORITY_ARRAY_SIZE, PropertySpecFor } from '../objects/PropertySpecs';
import { CheckPropertyValue, IsWhole, ReadNumber } from '../objects/ValueChecks';
import { IdentifierText, type HostedProperty } from './HostedProperty';
import { log } from './ServerLog';

/** The properties that have changed, or the name of the BACnetErrorCode that the peer gets. */
export type WriteOutcome = { changed: readonly string[] } | { errorCode: string };

/**
 * Reported after a command or a relinquish on anything but a Channel, since a change in one slot
 * can alter which slot wins and so all three.
 */
const COMMANDED = ['present-value', 'priority-array', 'current-command-priority'];
const CHANNEL_COMMANDED = ['present-value', 'priority-array', 'last-priority'];

/**
 * Logs at debug level and builds the outcome without touching the entry, so callers must come here
 * before they assign anything.
 */
function refuse(at: HostedProperty, errorCode: string, reason: string): WriteOutcome {
    log.debug(`${reason} ${IdentifierText(at)}`);
    return { errorCode };
}

/**
 * Most bad values share the default code; refuseName overrides it with 'duplicate-name' for a name
 * that is taken.
 */
const refuseValue = (at: HostedProperty, reason: string, errorCode = 'value-out-of-range') =>
    refuse(at, errorCode, `Value refused: ${reason}`);

/** The stack has checked the value against the Channel's datatype, and writes the Channel's members afterwards. */
function commandChannel(at: HostedProperty, entry: ObjectEntry, raw: unknown, priority: number): WriteOutcome {
    const value = ReadNumber(raw);
    // NaN and the infinities stop here, before either property of the entry is assigned.
    if (!Number.isFinite(value)) return { errorCode: 'value-out-of-range' };
    // A priority that IsPriority rejects falls back to the last slot, which is the lowest priority
    // in BACnet.
    const slot = IsPriority(priority) ? priority : PRIORITY_ARRAY_SIZE;
    entry['priority-array'] = SlotsWith(entry, slot, { isNULL: false, value });
    entry['last-priority'] = slot;
    log.debug(`Channel commanded. ${IdentifierText(at)}, priority: ${slot}, value: ${value}`);
    return { changed: CHANNEL_COMMANDED };
}

function command(at: HostedProperty, entry: ObjectEntry, value: unknown, priority: number): WriteOutcome {
    // Unlike commandChannel, this passes the priority on as given. Command judges both it and the
    // value, and its errorCode goes back to the peer unchanged.
    const result = Command(at.objectType, entry, priority, value);
    if (!result.ok) return refuse(at, result.errorCode, `Command refused: ${result.error} priority: ${priority},`);
    log.debug(`Commanded. ${IdentifierText(at)}, priority: ${priority}, value: ${JSON.stringify(value)}`);
    return { changed: COMMANDED };
}

/** The stack writes each element next; until then the new ones name the object itself. */
function resizeReferences(at: HostedProperty, entry: ObjectEntry, list: unknown[], length: unknown): WriteOutcome {
    // Checked before the array is built, so a huge length from a peer never reaches Array.from,
    // and the old array stays in place.
    if (!IsWhole(length, 0, MAX_ARRAY_LENGTH)) return refuse(at, 'invalid-array-size', `Array size refused: ${length}.`);
    const itself = { objectType: ObjectTypeNumber(at.objectType), objectInstance: at.objectInstance };
    // Elements within the new length are kept. A list of two resized to 4 keeps both and gains two
    // references to this object; resized to 1, it loses the second. The spread gives each new
    // element its own copy, so changing one in place can't alter its neighbours.
    entry[at.property] = Array.from({ length }, (_, position) => list[position] ?? { ...itself });
    log.debug(`Array resized to ${length}. ${IdentifierText(at)}`);
    // Nothing is reported as changed yet; each element written afterwards goes through store,
    // which names the property.
    return { changed: [] };
}

function refuseName(objects: ObjectDatabase, at: HostedProperty, name: string): WriteOutcome | undefined {
    // A name of nothing but white space counts as empty too.
    if (name.trim() === '') return refuseValue(at, "The name can't be empty.");
    if (!ObjectNameInUse({ objects }, name, at.objectType, at.objectInstance)) return undefined;
    return refuseValue(at, NameTaken(name), 'duplicate-name');
}

function store(objects: ObjectDatabase, at: HostedProperty, entry: ObjectEntry, value: unknown): WriteOutcome {
    const { objectType, objectInstance, deviceInstance, property } = at;
    // Changes are gathered apart from the entry, so that each refusal below can return with the
    // entry as it was.
    const changes: ObjectEntry = { [property]: value };
    // A property without a spec skips this block and is stored as it came, apart from the name
    // check further down.
    if (PropertySpecFor(objectType, property)) {
        const checked = CheckPropertyValue(objectType, property, value);
        if (!checked.ok) return refuseValue(at, checked.error);
        // From here on the checked value counts, which need not be the raw one.
        changes[property] = checked.value;
        // State_Text has one entry for each state, and no write could change the two in turn.
        const names = entry['state-text'];
        // If StateTextFor has no list to give, the present names stay, and CheckObject judges them
        // together with the new count.
        if (property === 'number-of-states' && Array.isArray(names))
            changes['state-text'] = StateTextFor(checked.value, names) ?? names;
        // A merged copy shows the checks the object as it would be after the write, so rules that
        // span several properties see the new value beside the old ones.
        const changed = { ...entry, ...changes };
        // References carry numeric types while the tables are keyed by type name, hence the
        // conversion. A type without a table counts as not existing.
        const exists = (type: number, instance: number) => objects[ObjectTypeName(type)]?.[instance] !== undefined;
        const problem =
            CheckObject(objectType, changed, { requireAll: false }) ??
            CheckReferences(objectType, objectInstance, changed, deviceInstance, exists, property);
        if (problem) return refuseValue(at, problem);
    }
    // For any other property this is false and falls through. The name is read from `changes`, so
    // it is the checked text that gets compared.
    const refusal = property === 'object-name' && refuseName(objects, at, String(changes[property]));
    if (refusal) return refusal;
    // The only assignment to the entry in this function. It has to stay after the last check, or a
    // refused write would leave a trace.
    Object.assign(entry, changes);
    log.debug(`Property updated. ${IdentifierText(at)}, value: ${JSON.stringify(entry[property])}`);
    // While nothing commands the object, Present_Value follows.
    const followers = property === 'relinquish-default' && IsCommandable(entry) ? ['present-value'] : [];
    // Writing number-of-states on an object with state names reports both 'number-of-states' and
    // 'state-text'. Writing relinquish-default on a commandable object adds 'present-value'.
    return { changed: [...Object.keys(changes), ...followers] };
}

/** `isNew`: the initial values of an object may be all that the editor could set, and nothing else. */
export function SetDatabaseValue(
    objects: ObjectDatabase,
    at: HostedProperty,
    value: unknown,
    priority: number,
    isNew = false,
): WriteOutcome {
    const { objectType, property, index, entry } = at;
    const isCommand = property === 'present-value' && IsCommandable(entry);
    // Once an object exists, a peer can only write properties that its entry already holds. During
    // creation the spec decides instead, because the entry may not hold the property yet.
    const canBeSet = entry && (isNew ? IsEditable(PropertySpecFor(objectType, property)) : property in entry);
    if (!entry || !(isCommand || canBeSet)) return refuse(at, 'write-access-denied', 'Property not found in database.');
    if (isCommand && objectType === 'channel' && index === undefined) return commandChannel(at, entry, value, priority);
    if (isCommand) return command(at, entry, value, priority);
    // Without an index the value replaces the whole property.
    if (index === undefined) return store(objects, at, entry, value);

    const list = entry[property];
    const spec = PropertySpecFor(objectType, property);
    // Index 0 of a BACnet array is its length. Only arrays of device object references can be
    // resized this way; the length of others is refused just below.
    if (Array.isArray(list) && index === 0 && spec?.array && spec.kind === 'device-object-reference') {
        return resizeReferences(at, entry, list, value);
    }
    if (!Array.isArray(list) || index === 0)
        return refuse(at, 'write-access-denied', 'Only an existing array element can be written.');
    // BACnet counts elements from 1: in a list of three, index 3 replaces position 2 and index 4
    // is refused. `with` returns a copy, so the stored array stays as it is while store checks the
    // complete new list.
    return index > list.length ? { errorCode: 'invalid-array-index' } : store(objects, at, entry, list.with(index - 1, value));
}

/** A NULL: only the Present_Value of a commandable object takes one. */
export function RelinquishDatabaseValue(at: HostedProperty, priority: number): WriteOutcome {
    const { entry, property, index } = at;
    if (!entry || index !== undefined || property !== 'present-value' || !IsCommandable(entry)) {
        // The peer hears 'unknown-object' only if there is no entry; a wrong property, an index or
        // an object that can't be commanded gives 'invalid-data-type'.
        return refuse(at, entry ? 'invalid-data-type' : 'unknown-object', "A NULL can't be written here.");
    }
    const result = Relinquish(entry, priority);
    if (!result.ok) return refuse(at, result.errorCode, `Relinquish refused: ${result.error}`);
    log.debug(`Relinquished. ${IdentifierText(at)}, priority: ${priority}`);
    if (at.objectType !== 'channel') return { changed: COMMANDED };
    // Set only after Relinquish has succeeded, so a refused NULL leaves the last priority alone.
    entry['last-priority'] = priority;
    return { changed: CHANNEL_COMMANDED };
}
