import { DecodeError } from './DecodeError';
import { CLOSING, CONTEXT, OPENING, TagReader } from './TagReader';
import type { TreeReader } from './TreeReader';
import { LONGEST_MESSAGE, Writer } from './Writer';

/** How one type of clause 21 travels and how the decoded tree shows it. */
export interface Type<T> {
    /** The tags that a value can begin with; undefined where any can stand. */
    readonly keys: readonly number[] | undefined;
    write(writer: Writer, value: T): void;
    read(reader: TagReader): T;
    /** The value's node in the decoded tree, as JSON without its braces. */
    show(reader: TreeReader): string;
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
export const UNREAD = '"UnknownAPDU":{}';

/** The node of whatever the octets hold; it ends with the mark for the unread rest when they are odd or cut off. */
export function show(type: Type<unknown>, reader: TreeReader): string {
    let text = '';
    try {
        text = type.show(reader);
        return reader.offset < reader.end ? marked(text) : text;
    } catch (error) {
        return partOf(error, text);
    }
}

export function join(text: string, more: string): string {
    return text === '' ? more : more === '' ? text : `${text},${more}`;
}

/** With the mark for an unread rest, once. */
export function marked(text: string): string {
    return text.endsWith(UNREAD) ? text : join(text, UNREAD);
}

/** What could be read before the octets turned out to be odd, marked so. Other errors are faults of ours and go on. */
export function partOf(error: unknown, text: string): string {
    if (!(error instanceof DecodeError)) throw error;
    return error.shown ?? marked(text);
}

/** The same error, with what the type around the odd spot has read; undefined stands for nothing. */
export function stopped(error: unknown, wrap: (shown: string | undefined) => string | undefined): unknown {
    if (error instanceof DecodeError) error.shown = wrap(error.shown);
    return error;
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
