import { DecodeError, EncodeError } from './DecodeError';
import { APPLICATION, CLOSING, CONTEXT, OPENING, TagReader } from './TagReader';
import { Writer } from './Writer';

/** How one type of clause 21 travels. Types are put together from smaller ones by the functions below. */
export interface Type<T> {
    /** The tags that a value can begin with; undefined where any can stand. */
    readonly keys: readonly number[] | undefined;
    write(writer: Writer, value: T): void;
    read(reader: TagReader): T;
}

export type ValueOf<X> = X extends Type<infer T> ? T : never;

/** The octets of a value; an EncodeError when something in it doesn't fit. */
export function encode<T>(type: Type<T>, value: T): Uint8Array {
    const writer = new Writer();
    type.write(writer, value);
    return writer.finish();
}

/** The value of the octets, which must hold nothing else; throws DecodeError and nothing else. */
export function decode<T>(type: Type<T>, octets: Uint8Array): T {
    const reader = new TagReader(octets);
    const value = type.read(reader);
    if (reader.offset < reader.end) throw new DecodeError('tooManyArguments', 'More octets follow than belong to the value.');
    return value;
}

export function writeTag(writer: Writer, key: number, length = 0): void {
    const number = key & 0xff;
    const form = key >= CLOSING ? 0x0f : key >= OPENING ? 0x0e : (key >= CONTEXT ? 8 : 0) | Math.min(length, 5);
    writer.u8((Math.min(number, 15) << 4) | form);
    if (number > 14) writer.u8(number);
    if (length < 5) return;
    if (length < 254) {
        writer.u8(length);
    } else if (length < 65536) {
        writer.u8(254);
        writer.u16(length);
    } else {
        writer.u8(255);
        writer.u32(length);
    }
}

/** The content of a primitive datatype, without its tag. */
export interface Content<T> {
    /** Octets that the value takes. Throws EncodeError when the value doesn't fit the datatype. */
    size(value: T): number;
    put(writer: Writer, value: T, size: number): void;
    /** The octets are all there; their number may be wrong for the datatype. */
    get(octets: Uint8Array, at: number, length: number): T;
}

export interface Primitive<T> extends Type<T> {
    /** The application tag number. */
    readonly datatype: number;
    readonly content: Content<T>;
}

export function primitive<T>(datatype: number, content: Content<T>): Primitive<T> {
    return { datatype, content, ...withTag(APPLICATION + datatype, content) };
}

function withTag<T>(key: number, content: Content<T>): Type<T> {
    return {
        keys: [key],
        write(writer, value) {
            const size = content.size(value);
            writeTag(writer, key, size);
            content.put(writer, value, size);
        },
        read(reader) {
            reader.expect(key);
            const { length } = reader;
            return content.get(reader.octets, reader.enter(), length);
        },
    };
}

/** `[number] type`: a primitive is tagged in place of its own tag, everything else stands between an opening and a closing tag. */
export function tagged<T>(number: number, type: Type<T>): Type<T> {
    if ('content' in type) return withTag(CONTEXT + number, (type as Primitive<T>).content);
    return {
        keys: [OPENING + number],
        write(writer, value) {
            writeTag(writer, OPENING + number);
            type.write(writer, value);
            writeTag(writer, CLOSING + number);
        },
        read(reader) {
            reader.open(number);
            const value = type.read(reader);
            reader.close(number);
            return value;
        },
    };
}

export interface OptionalType<T> extends Type<T> {
    readonly optional: true;
}

export function optional<T>(type: Type<T>): OptionalType<T> {
    return { ...type, optional: true };
}

function begins(type: Type<unknown>, reader: TagReader): boolean {
    return type.keys === undefined ? !reader.ended : type.keys.includes(reader.key);
}

type Fields = Record<string, Type<unknown>>;
type OptionalKeys<F> = { [K in keyof F]: F[K] extends OptionalType<unknown> ? K : never }[keyof F];
type Flat<T> = { [K in keyof T]: T[K] };
export type SequenceValue<F extends Fields> = Flat<
    { [K in Exclude<keyof F, OptionalKeys<F>>]: ValueOf<F[K]> } & { [K in OptionalKeys<F>]?: ValueOf<F[K]> | undefined }
>;

/** SEQUENCE: the fields in the order in which they travel. */
export function sequence<F extends Fields>(fields: F): Type<SequenceValue<F>> {
    const entries = Object.entries(fields).map(([name, type]) => ({ name, type, isOptional: 'optional' in type }));
    return {
        keys: firstKeys(entries),
        write(writer, value) {
            for (const { name, type, isOptional } of entries) {
                const field = (value as Record<string, unknown>)[name];
                if (field !== undefined) type.write(writer, field);
                else if (!isOptional) throw new EncodeError(`${name} is missing.`);
            }
        },
        read(reader) {
            const value: Record<string, unknown> = {};
            for (const { name, type, isOptional } of entries) {
                if (!isOptional || begins(type, reader)) value[name] = type.read(reader);
            }
            return value as SequenceValue<F>;
        },
    };
}

function firstKeys(entries: { type: Type<unknown>; isOptional: boolean }[]): number[] | undefined {
    const keys: number[] = [];
    for (const { type, isOptional } of entries) {
        if (type.keys === undefined) return undefined;
        keys.push(...type.keys);
        if (!isOptional) break;
    }
    return keys;
}

export type ChoiceValue<F extends Fields> = { [K in keyof F]: { [P in K]: ValueOf<F[K]> } }[keyof F];

/** CHOICE: a record with exactly one of the fields. */
export function choice<F extends Fields>(fields: F): Type<ChoiceValue<F>> {
    const entries = Object.entries(fields).map(([name, type]) => ({ name, type }));
    const keys = entries.flatMap(({ type }) => type.keys ?? []);
    return {
        keys: entries.some(({ type }) => type.keys === undefined) ? undefined : keys,
        write(writer, value) {
            const chosen = entries.filter(({ name }) => (value as Record<string, unknown>)[name] !== undefined);
            if (chosen.length !== 1) throw new EncodeError('Exactly one of the choices must be given.');
            const { name, type } = chosen[0]!;
            type.write(writer, (value as Record<string, unknown>)[name]);
        },
        read(reader) {
            const entry = entries.find(({ type }) => begins(type, reader));
            if (!entry) throw reader.surprise();
            return { [entry.name]: entry.type.read(reader) } as ChoiceValue<F>;
        },
    };
}

/** SEQUENCE OF, up to the closing tag around it or to the end. */
export function listOf<T>(type: Type<T>): Type<T[]> {
    return {
        keys: type.keys,
        write(writer, values) {
            for (const value of values) type.write(writer, value);
        },
        read(reader) {
            const values: T[] = [];
            while (!reader.ended) {
                const start = reader.offset;
                values.push(type.read(reader));
                // An element whose fields are all absent would repeat for ever.
                if (reader.offset === start) throw reader.surprise();
            }
            return values;
        },
    };
}
