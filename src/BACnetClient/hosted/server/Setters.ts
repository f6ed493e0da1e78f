/** The callbacks through which the stack hands over what peers write. None of them calls the stack. */
import { isRecord } from '../../../Common/Unknown';
import { NumberIn } from '../objects/Names';
import { PropertySpecFor } from '../objects/PropertySpecs';
import { UNSPECIFIED } from '../objects/ValueChecks';
import type { DeviceStore } from '../store/DeviceStore';
import type { Datatype } from './Getters';
import { FindProperty, TraceCallback, type HostedProperty, type PropertyNumbers } from './HostedProperty';
import { RelinquishDatabaseValue, SetDatabaseValue, type WriteOutcome } from './PeerWrites';

const CHARACTER_SET_ISO_8859_1 = 5;

const asGiven = (value: unknown) => value;

type ReferenceValues = [objectType: number, objectInstance: number, property: number, useIndex: boolean, index: number];

/**
 * When useIndex is false the spread adds nothing, so the stored reference has no arrayIndex key at
 * all and the index argument is ignored.
 */
const reference = (...[objectType, objectInstance, propertyIdentifier, useIndex, arrayIndex]: ReferenceValues) => ({
    objectType,
    objectInstance,
    propertyIdentifier,
    ...(useIndex && { arrayIndex }),
});

/** From a setter's value arguments to the shape that the table stores. */
const INPUTS: Record<Datatype, (...values: never[]) => unknown> = {
    // Only the first `length` bytes are text. Every character set other than ISO 8859-1 is decoded
    // as UTF-8.
    CharacterString: (area: Buffer, length: number, characterSet: number) =>
        area.toString(characterSet === CHARACTER_SET_ISO_8859_1 ? 'latin1' : 'utf8', 0, length),
    Real: asGiven,
    Bool: asGiven,
    Enumerated: asGiven,
    // The year arrives counted from 1900, so 124 is stored as 2024. The marker for an unspecified
    // year must pass unaltered, or it would turn into a real year.
    Date: (year: number, month: number, day: number, weekday: number) => ({
        year: year === UNSPECIFIED ? year : year + 1900,
        month,
        day,
        weekday,
    }),
    Double: asGiven,
    // Spreading copies the bytes into a plain array, so the stored value keeps no view of the
    // stack's buffer.
    OctetString: (area: Buffer, length: number) => [...area.subarray(0, length)],
    SignedInteger: asGiven,
    Time: (hour: number, minute: number, second: number, hundredthSecond: number) => ({ hour, minute, second, hundredthSecond }),
    UnsignedInteger: asGiven,
    // Each bit takes a whole byte, and any byte but 0 counts as set: the bytes 1, 0, 1 become
    // '101'.
    BitString: (area: Buffer, length: number) =>
        area
            .subarray(0, length)
            .map(bit => Number(bit !== 0))
            .join(''),
    ObjectPropertyReference: reference,
    // An unused reference is stored as null, whatever the other arguments hold.
    SetpointReference: (use: boolean, ...values: ReferenceValues) => (use ? reference(...values) : null),
    // Choice 1 picks the integer; any other choice picks the float. Just one of the two keys is
    // stored.
    Scale: (choice: number, float: number, integer: number) => (choice === 1 ? { integer } : { float }),
    DeviceObjectReference: (useDevice: boolean, deviceInstance: number, objectType: number, objectInstance: number) => ({
        objectType,
        objectInstance,
        ...(useDevice && { deviceInstance }),
    }),
};

/** The arguments that every setter ends with. */
type Ending = [useArrayIndex: boolean, propertyArrayIndex: number, priority: number, errorCode: Buffer];

/**
 * An indexed write isn't joined from halves; its date or time goes on as a value of its own.
 */
const IsDateTimeProperty = ({ objectType, property, index }: HostedProperty) =>
    index === undefined && PropertySpecFor(objectType, property)?.kind === 'datetime';

/**
 * Names one property of one object on one device, so halves for different properties can wait side
 * by side.
 */
const DateTimeKey = (at: HostedProperty) => [at.deviceInstance, at.objectType, at.objectInstance, at.property].join('/');

/** `stored` hears of every write that was taken, still inside the stack's callback. */
export function CreateSetters(
    store: DeviceStore,
    stored: (at: HostedProperty, changed: readonly string[]) => void,
    /** Empties a File. False for one that can't be written. */
    truncate: (device: number, file: number) => boolean,
) {
    /** A BACnetDateTime comes as a date and then a time, and is checked and stored as one value. */
    const pendingDateHalves = new Map<string, unknown>();

    function withDateHalf(at: HostedProperty, time: unknown) {
        const before = at.entry?.[at.property];
        // The date just received comes first, then the one already stored. With neither, date is
        // undefined and the checks behind SetDatabaseValue get to judge it.
        const date = pendingDateHalves.get(DateTimeKey(at)) ?? (isRecord(before) ? before.date : undefined);
        // A waiting date serves one time only. Left in the map, it would override the stored date
        // at a later write of the time alone. It is gone even if the joined value is then refused.
        pendingDateHalves.delete(DateTimeKey(at));
        return { date, time };
    }

    /** Undefined: taken, but nothing is stored yet. */
    function write(datatype: Datatype, at: HostedProperty, value: unknown, priority: number): WriteOutcome | undefined {
        // The stack is told that the date was taken, although nothing has been checked. A second
        // date before the time replaces the first.
        if (datatype === 'Date' && IsDateTimeProperty(at)) return void pendingDateHalves.set(DateTimeKey(at), value);
        // A refusal with code 0 means "not ours" here: the stack holds some references itself.
        if (datatype === 'ObjectPropertyReference' && at.entry?.[at.property] === undefined) return { errorCode: 'other' };
        if (at.objectType === 'file' && at.property === 'file-size') {
            // Zero is the only size that can be written, and truncate isn't called for any other
            // value.
            const isDone = value === 0 && truncate(at.deviceInstance, at.objectInstance);
            return isDone ? { changed: [] } : { errorCode: 'write-access-denied' };
        }
        const whole = datatype === 'Time' && IsDateTimeProperty(at) ? withDateHalf(at, value) : value;
        // While the store lists the entry as being created, SetDatabaseValue also takes editable
        // properties that the entry doesn't hold yet.
        const isNew = at.entry !== undefined && store.beingCreated.has(at.entry);
        return SetDatabaseValue(store.Objects(at.deviceInstance), at, whole, priority, isNew);
    }

    // Makes one callback per datatype. The first four arguments identify the property, the last
    // four are the Ending, and what lies between is the value: one argument for a Real, four for a
    // Date, none for a Null.
    return (datatype: Datatype | 'Null') =>
        (...values: unknown[]): boolean => {
            const numbers = values.slice(0, 4) as PropertyNumbers;
            const [useArrayIndex, index, priority, errorCode] = values.slice(-4) as Ending;
            const at = FindProperty(store, numbers, useArrayIndex, index);
            const value = datatype === 'Null' ? null : INPUTS[datatype](...(values.slice(4, -4) as never[]));
            TraceCallback(
                `SetProperty${datatype}`,
                numbers,
                at,
                () => `, value: ${JSON.stringify(value)}, priority: ${priority}`,
            );
            const outcome = datatype === 'Null' ? RelinquishDatabaseValue(at, priority) : write(datatype, at, value, priority);
            const isRefused = outcome !== undefined && 'errorCode' in outcome;
            // Written for every outcome, so a successful write clears the code. A name that
            // NumberIn can't resolve also gives 0; the returned false still marks the refusal.
            errorCode.writeUInt32LE(isRefused ? (NumberIn('BACnetErrorCode', outcome.errorCode) ?? 0) : 0);
            // A date that waits for its time has no outcome and isn't announced; the write of the
            // time announces both.
            if (outcome && !isRefused) stored(at, outcome.changed);
            return !isRefused;
        };
}
