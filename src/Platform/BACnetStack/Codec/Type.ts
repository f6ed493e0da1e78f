import { DecodeError } from './DecodeError';
import { CLOSING, CONTEXT, OPENING, TagReader } from './TagReader';
import type { TreeReader } from './TreeReader';
import { LONGEST_MESSAGE, Writer } from './Writer';

/** A node of the decoded tree. */
export type TreeNode = Record<string, unknown>;

/** How one type of clause 21 travels and how the decoded tree shows it. */
export interface Type<T> {
    /** The tags that a value can begin with; undefined where any can stand. */
    readonly keys: readonly number[] | undefined;
    write(writer: Writer, value: T): void;
    read(reader: TagReader): T;
    /**
     * Adds the value's members to its node in the decoded tree. Where a DecodeError stops it, the node has either what could be
     * read, marked so (`isShown`), or nothing.
     */
    show(reader: TreeReader, node: TreeNode): void;
    /** How the tree names the value where no field does: in a list, or as a property's value. */
    readonly name?: string;
    /** How the tree names the field, where that isn't the field's own name. */
    readonly member?: string;
    /** The tree has the value's members in place of the field. */
    readonly inline?: boolean;
    /** What it is made of, for who describes it. A primitive datatype has none. */
    readonly form?: Form;
}

type Members = Readonly<Record<string, Type<unknown>>>;
export type Form =
    | { readonly kind: 'sequence' | 'choice'; readonly members: Members }
    | { readonly kind: 'list'; readonly element: Type<unknown> }
    | { readonly kind: 'tagged'; readonly number: number; readonly type: Type<unknown> }
    /** A value of any primitive datatype, or one of these; without them a value of any datatype at all. */
    | { readonly kind: 'value'; readonly others?: Members };

export type ValueOf<X> = X extends Type<infer T> ? T : never;

/** The octets of a value; an EncodeError when something in it doesn't fit. */
export function encode<T>(type: Type<T>, value: T): Uint8Array {
    const writer = new Writer();
    type.write(writer, value);
    return writer.finish();
}

/** The value of the octets, which must hold nothing else; throws DecodeError and nothing else. */
export function decode<T>(type: Type<T>, octets: Uint8Array): T {
    if (octets.length > LONGEST_MESSAGE) throw new DecodeError('bufferOverflow', 'The value is too long.');
    // What a Buffer hands out of itself is no copy.
    const reader = new TagReader(new Uint8Array(octets.buffer, octets.byteOffset, octets.length));
    const value = type.read(reader);
    if (reader.offset < reader.end) throw new DecodeError('tooManyArguments', 'More octets follow than belong to the value.');
    return value;
}

/** Stands for what can't be read. */
export function mark(node: TreeNode): void {
    node.UnknownAPDU ??= {};
}

/** Marks the unread rest, unless a member of the node has the mark already. Other errors are faults of ours and go on. */
export function markUnread(error: unknown, node: TreeNode): void {
    if (!(error instanceof DecodeError)) throw error;
    if (!error.isShown) mark(node);
    error.isShown = true;
}

/** The members of whatever the octets hold, with the mark for the unread rest when they are odd or cut off. */
export function show(type: Type<unknown>, reader: TreeReader, node: TreeNode): void {
    try {
        type.show(reader, node);
        if (reader.offset < reader.end) mark(node);
    } catch (error) {
        markUnread(error, node);
    }
}

/** A node for the value, which `add` gets; also when reading stops inside the value and something of it is known. */
export function showInto(type: Type<unknown>, reader: TreeReader, add: (node: TreeNode) => void): void {
    const node: TreeNode = {};
    try {
        type.show(reader, node);
    } catch (error) {
        if (error instanceof DecodeError && error.isShown) add(node);
        throw error;
    }
    add(node);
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
