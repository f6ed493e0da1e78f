/*
 * Lets a plain object in memory play the system behind a server's property callbacks. For each
 * datatype one getter and one setter are registered, and they all end in the same two methods,
 * which pick the object and property out of a flat argument list. Reads go from the table through
 * a converter into the buffers that the caller passed. Writes are checked, stored and logged,
 * whether taken or refused. The table is the caller's own object, so a test sees the writes in it
 * and can change it between reads.
 */
import type { HostedFunctions } from '../index';

/** A slot of a Priority_Array. */
interface Slot {
    isNull: boolean;
    value: Stored;
}

type Stored = unknown;

/** What a system behind the callbacks holds: values by object ("2,1") and property, as its own tables would. */
export type Table = Record<string, Record<number, Stored>>;

export interface SetterCall {
    name: string;
    device: number;
    object: string;
    property: number;
    /**
     * The arguments between the property and the last four; empty for a write of Null.
     */
    values: unknown[];
    /**
     * Undefined for a write of the whole property, while 0 is a write of the array's length.
     */
    index: number | undefined;
    priority: number;
    isTaken: boolean;
}

/**
 * Limit for a write to index 0: a length of 256 is taken, 257 is refused. Growing an array leaves
 * holes, which read as missing until they are written.
 */
const LONGEST_ARRAY = 256;
const INVALID_DATA_TYPE = 9;
const VALUE_OUT_OF_RANGE = 37;
const WRITE_ACCESS_DENIED = 40;
const PRESENT_VALUE = 85;
const PRIORITY_ARRAY = 87;

/**
 * The keys are endings of callback names, so each must match a registration function of the
 * server, or the constructor throws. A converter gets the buffers in the order of the arguments
 * and fills them, numbers in little-endian order.
 */
const toArea: Record<string, (areas: Buffer[], value: never) => void> = {
    Real: ([area], value: number) => area!.writeFloatLE(value),
    Double: ([area], value: number) => area!.writeDoubleLE(value),
    Bool: ([area], value: boolean) => area!.writeUInt8(Number(value)),
    Enumerated: ([area], value: number) => area!.writeUInt32LE(value),
    UnsignedInteger: ([area], value: number) => area!.writeUInt32LE(value),
    SignedInteger: ([area], value: number) => area!.writeInt32LE(value),
    // The text is cut at the size of the area, and the count is of octets, not characters: "é"
    // counts as 2 in UTF-8.
    CharacterString: ([area, count], value: string) => count!.writeUInt32LE(area!.write(value)),
    OctetString: ([area, count], value: number[]) => count!.writeUInt32LE(Buffer.from(value).copy(area!)),
    // One octet per bit, not packed: "101" becomes 1, 0, 1 with a count of 3.
    BitString: ([area, count], value: string) => count!.writeUInt32LE(Buffer.from([...value].map(Number)).copy(area!)),
    // Each octet goes to an area of its own, so the value may not have more octets than the
    // callback has buffers.
    Date: (areas, value: number[]) => value.forEach((octet, at) => areas[at]!.writeUInt8(octet)),
    Time: (areas, value: number[]) => value.forEach((octet, at) => areas[at]!.writeUInt8(octet)),
    ObjectPropertyReference: ([type, instance, property], value: number[]) => {
        type!.writeUInt16LE(value[0]!);
        instance!.writeUInt32LE(value[1]!);
        property!.writeUInt32LE(value[2]!);
    },
    Scale: ([choice, float], value: number) => {
        choice!.writeUInt8(0);
        float!.writeFloatLE(value);
    },
    DeviceObjectReference: ([, , type, instance], value: number[]) => {
        type!.writeUInt16LE(value[0]!);
        instance!.writeUInt32LE(value[1]!);
    },
    // The stored value is not looked at, but it has to be there, because a read of an undefined
    // property ends before this.
    SetpointReference: ([use]) => use!.writeUInt8(0),
};
/**
 * A date with a time is stored as a pair, date octets first, and each of the two getters takes its
 * half.
 */
const halves: Record<string, number> = { Date: 0, Time: 1 };

/** Serves a table through the typed callbacks and notes each call of a setter. */
export class HostedTable {
    readonly written: SetterCall[] = [];
    /** Property to the code with which its setters refuse; an element as "property/index". */
    readonly refusals = new Map<number | string, number>();

    constructor(
        readonly table: Table,
        functions: HostedFunctions,
    ) {
        const register = functions as unknown as Record<string, (callback: unknown) => boolean>;
        for (const name of Object.keys(toArea)) {
            register[`RegisterCallbackGetProperty${name}`]!((...values: unknown[]) => this.get(name, values));
            register[`RegisterCallbackSetProperty${name}`]!((...values: unknown[]) => this.set(name, values));
        }
        // Null has a setter but no getter: whether a slot is null is read through the Bool getter.
        functions.RegisterCallbackSetPropertyNull((...values: unknown[]) => this.set('Null', values));
    }

    private get(name: string, values: unknown[]): boolean {
        const [, type, instance, property, ...rest] = values as [number, number, number, number];
        // Buffers and index are found by their type, as the number of buffers differs by datatype.
        // The index is the argument right after the first boolean.
        const areas = (rest as unknown[]).filter((value): value is Buffer => value instanceof Buffer);
        const useIndex = (rest as unknown[]).find(value => typeof value === 'boolean');
        const index = (rest as unknown[])[(rest as unknown[]).indexOf(useIndex as boolean) + 1] as number;
        let stored = this.table[`${type},${instance}`]?.[property];
        if (stored === undefined) return false;
        if (useIndex) {
            if (!Array.isArray(stored)) return false;
            // Index 0 asks for the length, which only the UnsignedInteger getter gives. Elements
            // count from 1, so index 3 reads stored[2].
            if (index === 0) return name === 'UnsignedInteger' && this.write(name, areas, stored.length);
            stored = stored[index - 1];
            if (stored === undefined) return false;
            if (property === PRIORITY_ARRAY) {
                const { isNull, value } = stored as Slot;
                // A slot answers two getters: Bool tells whether it is null, the one of the
                // datatype gives the value.
                stored = name === 'Bool' ? isNull : value;
            }
        }
        // Needs an array within the array, so that a plain date, whose first item is a number, is
        // written whole.
        const isDateTime = Array.isArray(stored) && Array.isArray(stored[0]) && name in halves;
        return this.write(name, areas, isDateTime ? (stored as unknown[])[halves[name]!] : stored);
    }

    private write(name: string, areas: Buffer[], value: unknown): boolean {
        toArea[name]!(areas, value as never);
        return true;
    }

    private set(name: string, values: unknown[]): boolean {
        const [device, type, instance, property, ...rest] = values as number[];
        // The last four arguments are the same for every setter. Taking them off the end leaves
        // just the values in rest, however many the datatype has.
        const [useIndex, index, priority, code] = rest.splice(-4) as unknown as [boolean, number, number, Buffer];
        const call = {
            name,
            device: device!,
            object: `${type},${instance}`,
            property: property!,
            values: rest,
            index: useIndex ? index : undefined,
            priority,
        };
        // A refusal of the element goes before one of the whole property, and either keeps store
        // from running, so the table stays as it was.
        const refusal = this.refusals.get(`${property}/${index}`) ?? this.refusals.get(property!) ?? this.store(call);
        this.written.push({ ...call, isTaken: refusal === undefined });
        // The caller's buffer for the code is touched only on a refusal.
        if (refusal !== undefined) code.writeUInt32LE(refusal);
        return refusal === undefined;
    }

    /** The code of a refusal, or nothing once the value is in the table. */
    private store({ name, object, property, values, index, priority }: Omit<SetterCall, 'isTaken'>): number | undefined {
        // An unknown object counts as one without properties, so the write is refused and no
        // object is made.
        const properties = this.table[object] ?? {};
        const slots = properties[PRIORITY_ARRAY] as Slot[] | undefined;
        const stored = properties[property];
        const [value] = values as [number];
        // A commandable object takes the value into its slot and not into the property itself:
        // priority 8 fills slots[7]. Null brings no value, hence the 0.
        if (property === PRESENT_VALUE && slots) slots[priority - 1] = { isNull: name === 'Null', value: value ?? 0 };
        else if (name === 'Null') return INVALID_DATA_TYPE;
        else if (stored === undefined) return WRITE_ACCESS_DENIED;
        else if (index === undefined) properties[property] = value;
        else if (index > 0) (stored as unknown[])[index - 1] = name === 'CharacterString' ? String(value) : value;
        else if (value > LONGEST_ARRAY) return VALUE_OUT_OF_RANGE;
        else (stored as unknown[]).length = value;
        return undefined;
    }
}
