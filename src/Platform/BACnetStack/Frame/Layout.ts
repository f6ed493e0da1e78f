import { DecodeError, EncodeError } from '../Codec/DecodeError';
import { enumerationLeaf, hexText, numberLeaf, octetsLeaf } from '../Codec/Leaves';
import type { Reader } from '../Codec/Reader';
import type { TreeNode } from '../Codec/Type';
import type { Writer } from '../Codec/Writer';

/** One field of a message whose octets carry no tags: how it travels and how the decoded tree shows it. */
export interface Field<T> {
    /** An attribute of its message; else a member. */
    attribute?: boolean;
    read(reader: Reader): T;
    /** What stands before the place where `read` fails; for a field of several parts. */
    salvage?(reader: Reader): { part: unknown; isWhole: boolean };
    write(writer: Writer, value: T): void;
    /** The attribute or member; undefined when it has no place in the tree. */
    show(value: T): unknown;
}

type Fields = Record<string, Field<unknown>>;
type ValueIn<F> = F extends Field<infer T> ? T : never;
type OptionalKeys<F extends Fields> = { [K in keyof F]: undefined extends ValueIn<F[K]> ? K : never }[keyof F];

export type ValuesOf<F extends Fields> = { [K in Exclude<keyof F, OptionalKeys<F>>]: ValueIn<F[K]> } & {
    [K in OptionalKeys<F>]?: ValueIn<F[K]>;
};

/** A record of fields; as a field of another one it is a member. */
export interface Layout<T> extends Field<T> {
    salvage(reader: Reader): { part: unknown; isWhole: boolean };
    show(values: T): TreeNode;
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
        salvage(reader) {
            const part: Record<string, unknown> = {};
            try {
                for (const { name, field } of entries) {
                    const read = field.salvage?.(reader) ?? { part: field.read(reader), isWhole: true };
                    part[name] = read.part;
                    if (!read.isWhole) return { part, isWhole: false };
                }
                return { part, isWhole: true };
            } catch (error) {
                if (!(error instanceof DecodeError)) throw error;
                return { part, isWhole: false };
            }
        },
        write(writer, values) {
            for (const { name, field } of entries) field.write(writer, (values as Record<string, unknown>)[name]);
        },
        show(values) {
            const node: TreeNode = {};
            for (const { name, field, shown } of entries) {
                const value = (values as Record<string, unknown>)[name];
                const member = value === undefined ? undefined : field.show(value);
                if (member !== undefined) node[shown] = member;
            }
            return node;
        },
    };
}

export function upperCamel(name: string): string {
    return name.charAt(0).toUpperCase() + name.slice(1);
}

export function nameOf(names: readonly string[], value: number): string {
    return names[value] ?? `Unknown Enumeration Value (${value})`;
}

/** A number of `width` octets. */
export function unsigned(width: number): Field<number> {
    return {
        read: reader => reader.unsigned(width),
        write: (writer, value) => writer.unsigned(value, width),
        show: value => numberLeaf({}, '2', String(value)),
    };
}

export function enumeration(width: number, table: string): Field<number> {
    return { ...unsigned(width), show: value => enumerationLeaf({}, table, value) };
}

/** A number as an attribute, by its name when there are names. */
export function attribute(width: number, names?: readonly string[]): Field<number> {
    return { ...unsigned(width), attribute: true, show: value => (names ? nameOf(names, value) : String(value)) };
}

/** Left out when the message ends before it. */
export function optional<T>(field: Field<T>): Field<T | undefined> {
    return {
        ...field,
        read: reader => (reader.remaining > 0 ? field.read(reader) : undefined),
        write(writer, value) {
            if (value !== undefined) field.write(writer, value);
        },
        show: value => (value === undefined ? undefined : field.show(value)),
    };
}

/** Travels, but has no place in the decoded tree. */
export function unshown<T>(field: Field<T>): Field<T> {
    return { ...field, show: () => undefined };
}

const showOctets = (value: Uint8Array) => octetsLeaf({}, hexText(value));

/** So many octets; all that are left when no count is given. */
export function octets(count?: number): Field<Uint8Array> {
    return {
        read: reader => reader.take(count ?? reader.remaining),
        write(writer, value) {
            if (count !== undefined && value.length !== count)
                throw new EncodeError(`${value.length} octets in place of ${count}.`);
            writer.take(value);
        },
        show: showOctets,
    };
}

/** Octets with their count in front. */
export const countedOctets: Field<Uint8Array> = {
    read: reader => reader.take(reader.u8()),
    write(writer, value) {
        writer.u8(value.length);
        writer.take(value);
    },
    show: value => (value.length > 0 ? showOctets(value) : undefined),
};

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
            const shown = values.map(value => of.show(value));
            return { _count: String(shown.length), ...(shown.length > 0 && { [element]: shown.length > 1 ? shown : shown[0] }) };
        },
    };
}
