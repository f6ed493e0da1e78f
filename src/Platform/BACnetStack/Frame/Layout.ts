import { EncodeError } from '../Codec/DecodeError';
import type { Reader } from '../Codec/Reader';
import type { Writer } from '../Codec/Writer';

/** A node of the decoded frame. Names that begin with "_" are attributes, all others members. */
export interface Tree {
    [name: string]: string | boolean | Tree | Tree[];
}

/** One field of a message whose octets carry no tags: how it travels and how the decoded frame shows it. */
export interface Field<T> {
    /** An attribute of its message; else a member. */
    attribute?: boolean;
    read(reader: Reader): T;
    write(writer: Writer, value: T): void;
    /** Undefined: not shown. */
    show(value: T): string | Tree | undefined;
}

type Fields = Record<string, Field<unknown>>;
type ValueIn<F> = F extends Field<infer T> ? T : never;
type OptionalKeys<F extends Fields> = { [K in keyof F]: undefined extends ValueIn<F[K]> ? K : never }[keyof F];

export type ValuesOf<F extends Fields> = { [K in Exclude<keyof F, OptionalKeys<F>>]: ValueIn<F[K]> } & {
    [K in OptionalKeys<F>]?: ValueIn<F[K]>;
};

export interface Layout<T> {
    read(reader: Reader): T;
    write(writer: Writer, values: T): void;
    show(values: T): Tree;
}

/** The fields in the order in which they travel. */
export function layout<F extends Fields>(fields: F): Layout<ValuesOf<F>> {
    const entries = Object.entries(fields).map(([name, field]) => ({
        name,
        field,
        shown: field.attribute ? `_${name}` : upperCamel(name),
    }));
    return {
        read(reader) {
            const values: Record<string, unknown> = {};
            for (const { name, field } of entries) values[name] = field.read(reader);
            return values as ValuesOf<F>;
        },
        write(writer, values) {
            for (const { name, field } of entries) field.write(writer, (values as Record<string, unknown>)[name]);
        },
        show(values) {
            const tree: Tree = {};
            for (const { name, field, shown } of entries) {
                const value = (values as Record<string, unknown>)[name];
                const node = value === undefined ? undefined : field.show(value);
                if (node !== undefined) tree[shown] = node;
            }
            return tree;
        },
    };
}

export function upperCamel(name: string): string {
    return name.charAt(0).toUpperCase() + name.slice(1);
}

/** Addresses read as upper-case hex without "0x": they go into keys as they are. */
export function hex(octets: Uint8Array): string {
    return Buffer.from(octets.buffer, octets.byteOffset, octets.length).toString('hex').toUpperCase();
}

export function numberLeaf(value: number): Tree {
    return { _datatype: '2', _text: String(value), _value: String(value) };
}

export function octetsLeaf(octets: Uint8Array): Tree {
    return octets.length === 0
        ? { _datatype: '6', _length: '0' }
        : { _datatype: '6', _text: `0x${hex(octets)}`, _length: String(octets.length) };
}

/** A number of `width` octets, as a member. */
export function unsigned(width: number): Field<number> {
    return {
        read: reader => reader.unsigned(width),
        write: (writer, value) => writer.unsigned(value, width),
        show: numberLeaf,
    };
}

/** A number as an attribute, by its name when there are names. */
export function attribute(width: number, names?: readonly string[]): Field<number> {
    return { ...unsigned(width), attribute: true, show: value => (names ? nameOf(names, value) : String(value)) };
}

export function nameOf(names: readonly string[], value: number): string {
    return names[value] ?? `Unknown Enumeration Value (${value})`;
}

/** Left out when the message ends before it. */
export function optional<T>(field: Field<T>): Field<T | undefined> {
    return {
        ...field,
        read: reader => (reader.remaining > 0 ? field.read(reader) : undefined),
        write(writer, value) {
            if (value !== undefined) field.write(writer, value);
        },
        show: value => field.show(value as T),
    };
}

/** So many octets; all that are left when no count is given. */
export function octets(count?: number): Field<Uint8Array> {
    return {
        read: reader => reader.take(count ?? reader.remaining),
        write(writer, value) {
            if (count !== undefined && value.length !== count)
                throw new EncodeError(`${value.length} octets in place of ${count}.`);
            writer.take(value);
        },
        show: octetsLeaf,
    };
}

/** Octets with their count in front. */
export const countedOctets: Field<Uint8Array> = {
    read: reader => reader.take(reader.u8()),
    write(writer, value) {
        writer.u8(value.length);
        writer.take(value);
    },
    show: value => (value.length > 0 ? octetsLeaf(value) : undefined),
};

/** Travels, but has no place in the decoded frame. */
export function unshown<T>(field: Field<T>): Field<T> {
    return { ...field, show: () => undefined };
}

/** A list holder, `{_count, <element>*}`: up to the end, or with the number of elements in one octet in front. */
export function list<T>(element: string, of: Field<T>, counted = false): Field<T[]> {
    return {
        read(reader) {
            const values: T[] = [];
            const count = counted && reader.remaining > 0 ? reader.u8() : 0;
            while (counted ? values.length < count : reader.remaining > 0) values.push(of.read(reader));
            return values;
        },
        write(writer, values) {
            if (counted) writer.u8(values.length);
            for (const value of values) of.write(writer, value);
        },
        show(values) {
            const shown = values.map(value => of.show(value) as Tree);
            return {
                _count: String(shown.length),
                ...(shown.length > 0 && { [element]: shown.length === 1 ? shown[0]! : shown }),
            };
        },
    };
}
