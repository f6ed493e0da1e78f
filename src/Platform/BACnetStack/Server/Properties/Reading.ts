/*
 * Turns a property of a hosted object into its octets on the wire, taken from the system's
 * callbacks, called the table, or from what the layer holds itself. A read first checks that the
 * object has the property, then asks the table unless a held value takes precedence, and falls
 * back to the held value when the table has none. Priority slots, commanded values and arrays have
 * paths of their own within the table. Absence travels as undefined until `read` turns it into a
 * refusal, which `find` turns back into undefined. The reader keeps no values between calls, so
 * each read asks the callbacks again.
 */
import { propertyRecord } from '../../../../Enumerations/Lookup';
import { EncodeError } from '../../Codec/DecodeError';
import { bitString, nothing, unsigned } from '../../Codec/Primitives';
import { decode, encode, type Type } from '../../Codec/Type';
import { dateTime } from '../../Types/Common';
import type { HostedObject, PropertyContent, PropertySource } from '../Model/Device';
import { properties, unlistedProperties } from '../Model/PropertyNumbers';
import { errorCodes, Refusal, TooLong } from '../Model/Refusal';
import type { ArrayIndex, Callbacks } from './Callbacks';
import { callbackDatatypes, type DatatypeName } from './Datatypes';
import { heldProperty } from './Held';

/** The callbacks by which a value passes; a BACnetDateTime goes as a date and a time. */
export type TableDatatype = DatatypeName | 'DateTime';

/**
 * Keyed by the name of the primitive datatype in the property's record. This map is asked before
 * the constructed one.
 */
const byPrimitive: Readonly<Record<string, TableDatatype>> = {
    BOOLEAN: 'Bool',
    Unsigned: 'UnsignedInteger',
    INTEGER: 'SignedInteger',
    REAL: 'Real',
    Double: 'Double',
    OctetString: 'OctetString',
    CharacterString: 'CharacterString',
    BitString: 'BitString',
    Enumerated: 'Enumerated',
    Date: 'Date',
    Time: 'Time',
};

/**
 * The constructed values that a callback can carry. One that is missing here makes `tableDatatype`
 * undefined, and `readTable` then leaves the property to what the layer holds.
 */
const byConstructed: Readonly<Record<string, TableDatatype>> = {
    BACnetDateTime: 'DateTime',
    BACnetObjectPropertyReference: 'ObjectPropertyReference',
    BACnetSetpointReference: 'SetpointReference',
    BACnetScale: 'Scale',
    BACnetDeviceObjectReference: 'DeviceObjectReference',
};

/** Undefined for what no callback can carry: lists, other constructed values, and properties without a known datatype. */
export function tableDatatype(objectType: number, property: number): TableDatatype | undefined {
    const record = propertyRecord(objectType, property);
    if (!record || record.IsList) return undefined;
    const datatype = byPrimitive[record.PrimitiveDatatype] ?? byConstructed[record.ReducedDatatype];
    // The two halves of a date and time come without an index.
    return datatype === 'DateTime' && record.IsArray ? undefined : datatype;
}

/**
 * Unlisted properties count for any object, enabled or not. True doesn't promise a value: `read`
 * may still refuse when neither the table nor the layer has one.
 */
export function hasProperty(object: HostedObject, property: number): boolean {
    return object.enabled.has(property) || unlistedProperties.includes(property);
}

/**
 * Slots are numbered from 1, the strongest, to 16.
 */
export const PRIORITIES = 16;
/** A whole array is read and written back in one go: a table that claims more has gone wrong. */
const MOST_ELEMENTS = 65536;
/**
 * Encoded once and handed out for each empty slot, so whoever receives it must not change its
 * octets.
 */
const NULL = encode(nothing, null);

/** Reads what peers and notifications see of the hosted objects, wherever the value is kept. */
export class PropertyReader implements PropertySource {
    constructor(readonly callbacks: Callbacks) {}

    /** The value as on the wire; throws its refusal, or TooLong once an array has outgrown the room. */
    read(object: HostedObject, property: number, index?: ArrayIndex, room = Infinity): Uint8Array {
        // Comes first, so that no callback is asked for a property the object doesn't have.
        if (!hasProperty(object, property)) throw new Refusal(errorCodes.unknownProperty);
        const held = heldProperty(object, property);
        try {
            // Undefined here means either that the table was passed over or that it has no value.
            // A refusal thrown by the table's path, such as a bad index, ends the read without a
            // look at the held value.
            const table = !held || held.tableFirst ? this.readTable(object, property, index, room) : undefined;
            // Only held content goes through `pick`, since the table's path has already dealt with
            // the index.
            const value = reported(table ?? (held && pick(held.read(object, this), object, property, index)), object, property);
            if (value === undefined) throw new Refusal(errorCodes.unknownProperty);
            // A value that exactly fills the room still passes. Arrays from the table are stopped
            // earlier, while they are gathered; this catches single texts and held values.
            if (value.length > room) throw new TooLong();
            return value;
        } catch (error) {
            // A value that can't be encoded costs only this property: as a refusal it becomes an
            // ordinary error in the answer.
            if (error instanceof EncodeError) throw Refusal.ofProperty(errorCodes.other);
            throw error;
        }
    }

    /** As `read`, for values that may be missing. */
    find(object: HostedObject, property: number, index?: ArrayIndex): Uint8Array | undefined {
        // Alarms look at each value with properties beside it that few objects have: an exception takes 10 µs.
        if (!hasProperty(object, property)) return undefined;
        try {
            return this.read(object, property, index);
        } catch (error) {
            // A bad index or an encoding failure also arrives as a refusal and so counts as
            // missing. Other errors go on to the caller.
            if (error instanceof Refusal) return undefined;
            throw error;
        }
    }

    /** The size of an array that the system's table holds. */
    tableSize(object: HostedObject, property: number): number | undefined {
        // Index 0 of an array is its size. A size of 65536 is still taken; one more makes the
        // array count as missing, so that no loop starts on it.
        const size = this.callbacks.get('UnsignedInteger', object, property, 0);
        return size !== undefined && size <= MOST_ELEMENTS ? size : undefined;
    }

    /** One value or element of the system's table. */
    tableValue(object: HostedObject, property: number, datatype: TableDatatype, index?: ArrayIndex): Uint8Array | undefined {
        // The time is asked for only once there is a date, and a missing half makes the whole
        // value missing.
        if (datatype === 'DateTime') {
            const date = this.callbacks.get('Date', object, property, index);
            const time = date && this.callbacks.get('Time', object, property, index);
            return time && encode(dateTime, { date, time });
        }
        const value = this.callbacks.get(datatype, object, property, index);
        // Compared with undefined because 0, false and an empty text are values too.
        return value === undefined ? undefined : encode(callbackDatatypes[datatype].type as Type<unknown>, value);
    }

    private readTable(object: HostedObject, property: number, index: ArrayIndex, room: number): Uint8Array | undefined {
        const { type } = object.identifier;
        // The slots go first because they check the index against their fixed count, not against a
        // size read from the table.
        if (property === properties.priorityArray) return this.readSlots(object, index);
        if (property === properties.vendorIdentifier) {
            // The callback hands the vendor over as an enumeration, but the wire wants an unsigned
            // number: 999 goes out as Unsigned 999.
            const vendor = this.callbacks.get('Enumerated', object, property);
            return vendor === undefined ? undefined : encode(unsigned, vendor);
        }
        const isArray = propertyRecord(type, property)?.IsArray === true;
        // Stands before the commanded value, so Present_Value with index 1 is refused without a
        // look at the slots.
        if (!isArray && index !== undefined) throw new Refusal(errorCodes.propertyIsNotAnArray);
        // Must precede the plain read below, or a commandable object would answer with the table's
        // own Present_Value instead of the slot in force. Undefined means that the property isn't
        // governed by slots.
        const commanded = this.readCommanded(object, property);
        if (commanded) return commanded;

        const datatype = tableDatatype(type, property);
        if (!datatype) return undefined;
        if (!isArray) return this.tableValue(object, property, datatype);
        const size = this.tableSize(object, property);
        if (size === undefined) return undefined;
        if (index === 0) return encode(unsigned, size);
        // For an array of three, 0 has been answered with the size above, 3 gives the last element
        // and 4 is refused.
        if (index !== undefined && index > size) throw new Refusal(errorCodes.invalidArrayIndex);
        if (index !== undefined) return this.tableValue(object, property, datatype, index);
        return gather(size, element => this.tableValue(object, property, datatype, element), room);
    }

    /** Present_Value and Current_Command_Priority follow from the slots (clause 19.2). */
    private readCommanded(object: HostedObject, property: number): Uint8Array | undefined {
        const isPriority = property === properties.currentCommandPriority;
        if (!(isPriority || property === properties.presentValue) || !object.enabled.has(properties.priorityArray))
            return undefined;
        // Goes from the strongest slot down, and the first held one decides. With 8 and 10 held,
        // seven rounds pass over null slots and the eighth returns.
        for (let priority = 1; priority <= PRIORITIES; priority++) {
            // For a slot, the Bool callback tells whether it is null, not what it holds.
            const relinquished = this.callbacks.get('Bool', object, properties.priorityArray, priority);
            // Without slots the object isn't commandable, whatever its type.
            if (relinquished === undefined) return undefined;
            if (relinquished) continue;
            if (isPriority) return encode(unsigned, priority);
            const value = this.slotValue(object, priority);
            // The table's own Present_Value is not in force.
            if (!value) throw new Refusal(errorCodes.unknownProperty);
            return value;
        }
        // All sixteen slots are null. The default goes through `read` again, so it may be held by
        // the layer and is refused when it is missing. The room isn't passed on, but the outer
        // `read` still checks the length of what comes back.
        return isPriority ? NULL : this.read(object, properties.relinquishDefault);
    }

    private readSlots(object: HostedObject, index: ArrayIndex): Uint8Array | undefined {
        if (index !== undefined && index > PRIORITIES) throw new Refusal(errorCodes.invalidArrayIndex);
        // Slot 1 serves as a probe: no answer for it means that the object has no slots, which
        // differs from having sixteen empty ones.
        if (this.callbacks.get('Bool', object, properties.priorityArray, 1) === undefined) return undefined;
        if (index === 0) return encode(unsigned, PRIORITIES);
        return index === undefined ? gather(PRIORITIES, priority => this.slot(object, priority)) : this.slot(object, index);
    }

    private slot(object: HostedObject, priority: number): Uint8Array | undefined {
        return this.callbacks.get('Bool', object, properties.priorityArray, priority) ? NULL : this.slotValue(object, priority);
    }

    private slotValue(object: HostedObject, priority: number): Uint8Array | undefined {
        // A slot holds the datatype of Present_Value, so the getter is chosen by that property
        // while the priority array is the one asked.
        const datatype = tableDatatype(object.identifier.type, properties.presentValue);
        return datatype && this.tableValue(object, properties.priorityArray, datatype, priority);
    }
}

/** The in-alarm flag follows the Event_State that the layer keeps; the other flags may be the system's. */
function reported(value: Uint8Array | undefined, { reporting }: HostedObject, property: number): Uint8Array | undefined {
    // Without reporting the layer keeps no Event_State for the object, and the flags stay as they
    // were read.
    if (!value || !reporting || property !== properties.statusFlags) return value;
    const [, ...others] = decode(bitString, value);
    // Only the first flag is replaced: b0001 becomes b1001 while the object is in alarm.
    return encode(bitString, [reporting.isInAlarm, ...others]);
}

/**
 * Joins elements 1 to `count`. One missing element makes the whole array missing rather than
 * shorter, since a gap would shift the later ones. A count of 0 gives empty octets, which are a
 * value and not an absence.
 */
function gather(count: number, element: (index: number) => Uint8Array | undefined, room = Infinity): Uint8Array | undefined {
    const elements: Uint8Array[] = [];
    for (let index = 1, length = 0; index <= count; index++) {
        const value = element(index);
        if (!value) return undefined;
        length += value.length;
        // Checked before the next element is asked for: with room for 10 and elements of 4 octets,
        // the third one throws and the rest are never fetched.
        if (length > room) throw new TooLong();
        elements.push(value);
    }
    return Buffer.concat(elements);
}

/**
 * Applies the index to what the layer holds: nothing, a finished value, or a sequence of encoded
 * elements.
 */
function pick(
    content: PropertyContent | undefined,
    { identifier }: HostedObject,
    property: number,
    index: ArrayIndex,
): Uint8Array | undefined {
    // A list is also kept as separate elements, but can't be indexed as an array can, so the
    // record has to tell the two apart.
    const isList = propertyRecord(identifier.type, property)?.IsList === true;
    const isArray = Array.isArray(content) && !isList;
    if (!isArray && index !== undefined) throw new Refusal(errorCodes.propertyIsNotAnArray);
    if (!content || content instanceof Uint8Array) return content;
    if (index === undefined) return Buffer.concat(content);
    if (index === 0) return encode(unsigned, content.length);
    // Indexes count from 1: for three elements, index 3 takes the last, and index 4 finds nothing
    // and is refused.
    const element = content[index - 1];
    if (!element) throw new Refusal(errorCodes.invalidArrayIndex);
    return element;
}
