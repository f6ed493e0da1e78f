import { EncodeError } from './DecodeError';
import type { TagReader } from './TagReader';
import type { TreeReader } from './TreeReader';
import { markUnread, showInto, type TreeNode, type Type, type ValueOf } from './Type';

export interface OptionalType<T> extends Type<T> {
    readonly optional: true;
}

export function optional<T>(type: Type<T>): OptionalType<T> {
    return { ...type, optional: true };
}

/** Names a type as its production, without "BACnet". */
export function named<X extends Type<unknown>>(name: string, type: X): X {
    return { ...type, name };
}

/** Names a field in the tree where its own name won't do. */
export function shownAs<X extends Type<unknown>>(member: string, type: X): X {
    return { ...type, member };
}

/** The tree has the members of the value in place of the field. Stands inside `tagged`, not around it. */
export function inline<X extends Type<unknown>>(type: X): X {
    return { ...type, inline: true };
}

type Fields = Record<string, Type<unknown>>;
type OptionalKeys<F> = { [K in keyof F]: F[K] extends OptionalType<unknown> ? K : never }[keyof F];
type Flat<T> = { [K in keyof T]: T[K] };
export type SequenceValue<F extends Fields> = Flat<
    { [K in Exclude<keyof F, OptionalKeys<F>>]: ValueOf<F[K]> } & { [K in OptionalKeys<F>]?: ValueOf<F[K]> | undefined }
>;
export type ChoiceValue<F extends Fields> = { [K in keyof F]: { [P in K]: ValueOf<F[K]> } }[keyof F];

interface Entry {
    name: string;
    type: Type<unknown>;
    isOptional: boolean;
    /** Its name in the tree; without one its members stand in place of the field. */
    member: string | undefined;
}

function entriesOf(fields: Fields): Entry[] {
    return Object.entries(fields).map(([name, type]) => ({
        name,
        type,
        isOptional: 'optional' in type,
        member: type.inline ? undefined : (type.member ?? name.charAt(0).toUpperCase() + name.slice(1)),
    }));
}

function showEntry({ type, member }: Entry, reader: TreeReader, node: TreeNode): void {
    if (member === undefined) type.show(reader, node);
    else showInto(type, reader, child => (node[member] = child));
}

/** Whether the next tag can begin a value of the type. */
export function begins(type: Type<unknown>, reader: TagReader): boolean {
    const { keys } = type;
    if (keys === undefined) return !reader.ended;
    return keys.length === 1 ? keys[0] === reader.key : keys.includes(reader.key);
}

/** SEQUENCE: the fields in the order in which they travel. */
export function sequence<F extends Fields>(fields: F): Type<SequenceValue<F>> {
    const entries = entriesOf(fields);
    return {
        form: { kind: 'sequence', members: fields },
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
        show(reader, node) {
            let isEmpty = true;
            for (const entry of entries) {
                if (entry.isOptional && !begins(entry.type, reader)) continue;
                try {
                    showEntry(entry, reader, node);
                } catch (error) {
                    if (!isEmpty) markUnread(error, node);
                    throw error;
                }
                isEmpty = false;
            }
        },
    };
}

function firstKeys(entries: Entry[]): number[] | undefined {
    const keys: number[] = [];
    for (const { type, isOptional } of entries) {
        if (type.keys === undefined) return undefined;
        keys.push(...type.keys);
        if (!isOptional) break;
    }
    return keys;
}

/** CHOICE: a record with exactly one of the fields. */
export function choice<F extends Fields>(fields: F): Type<ChoiceValue<F>> {
    const entries = entriesOf(fields);
    const keys = entries.flatMap(({ type }) => type.keys ?? []);
    const choose = (reader: TagReader) => {
        const entry = entries.find(({ type }) => begins(type, reader));
        if (!entry) throw reader.surprise();
        return entry;
    };
    return {
        form: { kind: 'choice', members: fields },
        keys: entries.some(({ type }) => type.keys === undefined) ? undefined : keys,
        write(writer, value) {
            const chosen = entries.filter(({ name }) => (value as Record<string, unknown>)[name] !== undefined);
            if (chosen.length !== 1) throw new EncodeError('Exactly one of the choices must be given.');
            const { name, type } = chosen[0]!;
            type.write(writer, (value as Record<string, unknown>)[name]);
        },
        read(reader) {
            const { name, type } = choose(reader);
            return { [name]: type.read(reader) } as ChoiceValue<F>;
        },
        show: (reader, node) => showEntry(choose(reader), reader, node),
    };
}

/** The value is a member of its node in the tree, not the node itself. */
export function asMember<T>(member: string, type: Type<T>): Type<T> {
    const field = sequence({ value: shownAs(member, type) });
    return { ...type, show: (reader, node) => field.show(reader, node) };
}

interface ListForm {
    /** Name of an element in the tree, where it isn't its type's. */
    element?: string;
    /** The tree has an array also for one element. */
    alwaysArray?: boolean;
    /** The tree has no count. */
    uncounted?: boolean;
}

/** SEQUENCE OF, up to the closing tag around it or to the end. */
export function listOf<T>(
    type: Type<T>,
    { element = type.name, alwaysArray = false, uncounted = false }: ListForm = {},
): Type<T[]> {
    if (element === undefined) throw new Error('The elements of a list need a name.');
    const pack = (nodes: TreeNode[], node: TreeNode) => {
        if (!uncounted) node._count = String(nodes.length);
        if (nodes.length > 1 || (alwaysArray && nodes.length > 0)) node[element] = nodes;
        else if (nodes.length > 0) node[element] = nodes[0];
    };
    return {
        form: { kind: 'list', element: type },
        keys: type.keys,
        write(writer, values) {
            for (const value of values) type.write(writer, value);
        },
        read(reader) {
            const values: T[] = [];
            while (!reader.ended) {
                const start = reader.offset;
                values.push(type.read(reader));
                expectProgress(reader, start);
            }
            return values;
        },
        show(reader, node) {
            const nodes: TreeNode[] = [];
            try {
                while (!reader.ended) {
                    const start = reader.offset;
                    showInto(type, reader, child => nodes.push(child));
                    expectProgress(reader, start);
                }
            } catch (error) {
                pack(nodes, node);
                markUnread(error, node);
                throw error;
            }
            reader.count = nodes.length;
            pack(nodes, node);
        },
    };
}

/** An element whose fields are all absent would repeat for ever. */
function expectProgress(reader: TagReader, start: number): void {
    if (reader.offset === start) throw reader.surprise();
}
