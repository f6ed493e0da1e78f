/*
 * Turns the loose positional arguments of a send call into checked, named fields. Small readers
 * each take a fixed number of neighbouring arguments, and combining functions join them into
 * larger readers whose counts and types add up. Values pass from the outer reader to its parts in
 * slices, and the parts' fields are merged into one object on the way back. Whatever isn't as
 * declared ends in an EncodeError. The last part does the same for destinations, bringing several
 * argument orders into the one that the address groups read.
 */
import { utf8, type CharacterString } from '../Codec/CharacterSets';
import { EncodeError } from '../Codec/DecodeError';
import type { ObjectIdentifier } from '../Codec/Primitives';
import { addressGroups } from '../Engine/AddressGroups';
import type { Address } from '../Engine/Contracts';

/** Some neighbouring arguments of a call, and what they say together: fields of a message, or where it goes. */
export interface Argument<Given extends readonly unknown[], Meaning extends object> {
    /**
     * How many call arguments the reader takes, which is not how many fields it yields. Combined
     * readers cut their slices by it, so it must match what read expects.
     */
    readonly count: number;
    /** Callers can pass anything: an EncodeError tells what isn't as declared. */
    read(...given: Given): Meaning;
}

export type Arguments = readonly Argument<readonly unknown[], object>[];
/** The arguments as a caller passes them. */
export type GivenBy<A extends Arguments> = A extends readonly [Argument<infer Given, object>, ...infer Rest extends Arguments]
    ? [...Given, ...GivenBy<Rest>]
    : [];
/**
 * Joins the meanings of all parts. The empty row gives unknown, which changes nothing in an
 * intersection, whereas never would wipe out the rest.
 */
export type MeaningOf<A extends Arguments> = A extends readonly [
    Argument<readonly unknown[], infer Meaning>,
    ...infer Rest extends Arguments,
]
    ? Meaning & MeaningOf<Rest>
    : unknown;

/** Arguments in a row, with a meaning of their own. */
export function made<const A extends Arguments, Meaning extends object>(
    parts: A,
    make: (values: MeaningOf<A>) => Meaning,
): Argument<GivenBy<A>, Meaning> {
    const count = parts.reduce((sum, part) => sum + part.count, 0);
    return {
        count,
        read(...given) {
            // Left-out arguments are refused like surplus ones, because one missing in the middle
            // would shift those after it into the wrong fields.
            if (given.length !== count) throw new EncodeError(`${given.length} arguments in place of ${count}.`);
            const values = {};
            let at = 0;
            // The start of the slice is evaluated before at moves on. Parts with counts 1 and 2
            // get places 0 to 1 and 1 to 3, ends excluded. If two parts yield the same name, the
            // later one wins.
            for (const part of parts) Object.assign(values, part.read(...(given as unknown[]).slice(at, (at += part.count))));
            return make(values as MeaningOf<A>);
        },
    };
}

/** One field that holds the others. */
export function record<const N extends string, const A extends Arguments>(
    name: N,
    parts: A,
): Argument<GivenBy<A>, Record<N, MeaningOf<A>>> {
    return made(parts, values => ({ [name]: values }) as Record<N, MeaningOf<A>>);
}

/** A flag, and arguments that only count when it is set. */
export function when<const A extends Arguments>(parts: A): Argument<[use: boolean, ...GivenBy<A>], Partial<MeaningOf<A>>> {
    const used = made(parts, values => values as Partial<MeaningOf<A>>);
    return {
        count: used.count + 1,
        // With the flag unset the others aren't looked at, so they may hold anything, yet their
        // places must still be filled. The field is then absent, not undefined.
        read: (use, ...given) => (isSet(use) ? used.read(...given) : {}),
    };
}

/** One argument that is one field. */
type Field<Given, Value = Given> = <const N extends string>(name: N) => Argument<[value: Given], Record<N, Value>>;

/**
 * The check comes first and the name later, so one check such as u8 can serve many fields.
 */
function field<Given, Value = Given>(read: (value: unknown) => Value): Field<Given, Value> {
    return name => ({ count: 1, read: value => ({ [name]: read(value) }) as Record<typeof name, Value> });
}

/**
 * Returns never, so it can stand where a value is expected. Numbers are quoted, as in "300 is not
 * a whole number from 0 to 255.", while other values are described by their type alone.
 */
export function refuse(value: unknown, expected: string): never {
    throw new EncodeError(`${typeof value === 'number' ? value : `A value of type ${typeof value}`} is not ${expected}.`);
}

export function whole(lowest: number, highest: number): Field<number> {
    return field(value => {
        // Both bounds are included. Number.isInteger turns away fractions, NaN and the infinities.
        if (typeof value === 'number' && Number.isInteger(value) && value >= lowest && value <= highest) return value;
        return refuse(value, `a whole number from ${lowest} to ${highest}`);
    });
}

export const u8 = whole(0, 0xff);
export const u16 = whole(0, 0xffff);
export const u32 = whole(0, 0xffffffff);
export const i16 = whole(-0x8000, 0x7fff);
export const i32 = whole(-0x80000000, 0x7fffffff);
/**
 * Judged after rounding to single precision: 1e39 is finite as a double but becomes Infinity, so
 * it is refused. The value itself is passed on unrounded.
 */
export const f32 = field<number>(value =>
    typeof value === 'number' && Number.isFinite(Math.fround(value)) ? value : refuse(value, 'a number of single precision'),
);
export const flag = field<boolean>(isSet);

/**
 * Takes true and false alone. 0, 1 and undefined are refused instead of being read as a flag.
 */
function isSet(value: unknown): boolean {
    return typeof value === 'boolean' ? value : refuse(value, 'true or false');
}

/** A place that always has the same number. */
export function always(expected: number): Argument<[value: number], object> {
    return {
        count: 1,
        // Checks its place but yields no field, so nothing of it reaches the message.
        read: value => (value === expected ? {} : refuse(value, `${expected}`)),
    };
}
/** Text goes out as UTF-8. */
export const characterSet = always(0);
/**
 * Fills a place in the call that may hold anything and has no effect on the message.
 */
export const unread: Argument<[value: unknown], object> = { count: 1, read: () => ({}) };

/** Octets and their count. */
export function octets<const N extends string>(
    name: N,
    fewest = 0,
    most = Infinity,
): Argument<[octets: Uint8Array, count: number], Record<N, Uint8Array>> {
    return {
        count: 2,
        read(value, count) {
            // The count must be the full length, so a part of a larger array has to be passed as a
            // subarray. A Buffer will do, being a Uint8Array.
            if (!(value instanceof Uint8Array) || value.length !== count) return refuse(count, 'the count of the octets');
            // The count equals a length by now, so it is a whole number from 0 up, and just the
            // bounds remain to be checked. By default an empty array passes.
            if (count < fewest || count > most) return refuse(count, `a count from ${fewest} to ${most}`);
            return { [name]: value } as Record<N, Uint8Array>;
        },
    };
}

export const uncountedOctets = field<Uint8Array>(value =>
    value instanceof Uint8Array ? value : refuse(value, 'an octet string'),
);

/** UTF-8 octets and their count. */
export function text<const N extends string>(name: N, fewest?: number, most?: number) {
    return made(
        [octets('octets', fewest, most)],
        ({ octets }) => ({ [name]: { characterSet: 0, octets } }) as Record<N, CharacterString>,
    );
}

/** Left out of the message when it has no octets. */
export function textIfAny<const N extends string>(name: N) {
    // Still takes two arguments. An empty text yields an object without the name, so the field is
    // missing and not an empty string.
    return made([text(name)], value => (value[name].octets.length > 0 ? value : {}) as Partial<typeof value>);
}

/**
 * Takes a JavaScript string in one argument, where text takes octets that are already encoded and
 * their count.
 */
export const string = field<string, CharacterString>(value =>
    typeof value === 'string' ? utf8(value) : refuse(value, 'a text'),
);

/** Object type and instance. */
export function object<const N extends string>(name: N) {
    return made([u16('type'), u32('instance')], identifier => ({ [name]: identifier }) as Record<N, ObjectIdentifier>);
}

const DEVICE = 8;
export function device<const N extends string>(name: N) {
    // The caller gives the instance alone: 7 becomes type 8, instance 7.
    return made([u32('instance')], ({ instance }) => ({ [name]: { type: DEVICE, instance } }) as Record<N, ObjectIdentifier>);
}

/**
 * Three arguments: 85, true, 2 gives both fields, and 85, false, 2 gives the identifier alone.
 */
export const property = [u32('propertyIdentifier'), when([u32('propertyArrayIndex')])] as const;
export const time = record('time', [u8('hour'), u8('minute'), u8('second'), u8('hundredths')]);
/**
 * Eight arguments in a row, four for the date and four for the time, which end up in two records
 * inside dateTime.
 */
export const dateTime = record('dateTime', [record('date', [u8('year'), u8('month'), u8('day'), u8('weekday')]), time]);

/** A time stamp in the form that its first argument names. */
export function timeStamp<const N extends string>(name: N) {
    // Takes ten arguments whatever the form, and checks them all, so those that the form doesn't
    // use must be in range as well.
    return made([whole(0, 2)('form'), u16('sequenceNumber'), dateTime], ({ form, sequenceNumber, dateTime }) => {
        // The form is the index: 0 takes the time out of the date and time, 1 the sequence number,
        // 2 both date and time. The range check before it keeps the index inside the list.
        const stamp = [{ time: dateTime.time }, { sequenceNumber }, { dateTime }][form]!;
        return { [name]: stamp } as Record<N, typeof stamp>;
    });
}

/** A one-octet area for the invoke id. */
export const id1: Argument<[invokeId: Uint8Array], { invokeIdArea: Uint8Array }> = {
    count: 1,
    // Passes on the caller's own array and not a copy, so an id written into it later is seen by
    // the caller.
    read: area =>
        area instanceof Uint8Array && area.length > 0 ? { invokeIdArea: area } : refuse(area, 'an area for the invoke id'),
};

type Connection = [connection: Uint8Array, connectionCount: number];
type Node = [network: number, address: Uint8Array, addressCount: number];
type Broadcast = boolean | undefined;
export interface Target {
    to: Address;
}

interface AddressGroup {
    count: number;
    read(given: readonly unknown[]): Address | undefined;
}

/**
 * Wraps an address group as a reader. The group says undefined when it finds no destination, and
 * here that becomes an EncodeError like other bad arguments.
 */
function destination<Given extends readonly unknown[]>({ count, read }: AddressGroup): Argument<Given, Target> {
    return {
        count,
        read(...given) {
            const to = read(given);
            if (!to) throw new EncodeError('The address names no destination.');
            return { to };
        },
    };
}

export const A6 = destination<[...Connection, port: number, ...Node]>(addressGroups.A6);
export const A7 = destination<[...Connection, port: number, broadcast: Broadcast, ...Node]>(addressGroups.A7);
export const A5 = destination<[connection: Uint8Array, port: number, broadcast: Broadcast, network: number, address: Uint8Array]>(
    addressGroups.A5,
);

/**
 * The remaining forms rearrange their arguments into the order of A7: connection, its count, port,
 * broadcast, network, address, its count.
 */
const { read } = addressGroups.A7;
const none = new Uint8Array();
export const A6ThenBroadcast = destination<[...Connection, port: number, ...Node, broadcast: Broadcast]>({
    count: 7,
    // Moves the broadcast flag from the last place, index 6, to the fourth, between the port and
    // the network.
    read: given => read([...given.slice(0, 3), given[6], ...given.slice(3, 6)]),
});
/** As A6 and A7, without the count of the connection string. */
export const A6Uncounted = destination<[connection: Uint8Array, port: number, ...Node]>({
    count: 5,
    // Undefined holds the place of the count that the caller doesn't give, and false that of the
    // broadcast flag, which this form lacks.
    read: ([connection, port, ...node]) => read([connection, undefined, port, false, ...node]),
});
export const A7Uncounted = destination<[connection: Uint8Array, port: number, broadcast: Broadcast, ...Node]>({
    count: 6,
    read: ([connection, ...others]) => read([connection, undefined, ...others]),
});
export const localBroadcast = destination<[...Connection, port: number]>({
    count: 3,
    // The caller names just the link. Broadcast is set, and network 0 with an empty address adds
    // no remote destination.
    read: link => read([...link, true, 0, none, 0]),
});
/** For messages that no router passes on. */
export const A7Local = made([A7], ({ to }) => {
    // Takes the same arguments as A7, but any network other than 0 is refused before a message is
    // made.
    if (to.network !== 0) throw new EncodeError('The message is never routed.');
    return { to };
});
