import { DecodeError } from './DecodeError';
import { APPLICATION, CLOSING, CONTEXT, OPENING } from './TagReader';
import type { TreeReader } from './TreeReader';
import { markUnread, writeTag, type TreeNode, type Type } from './Type';
import type { Writer } from './Writer';

/** The content of a primitive datatype, without its tag. */
export interface Content<T> {
    /** Octets that the value takes. Throws EncodeError when the value doesn't fit the datatype. */
    size(value: T): number;
    put(writer: Writer, value: T, size: number): void;
    /** The octets are all there; their number may be wrong for the datatype. */
    get(octets: Uint8Array, at: number, length: number): T;
    /** Adds the attributes of the leaf. */
    show(reader: TreeReader, at: number, length: number, node: TreeNode): void;
}

export interface Primitive<T> extends Type<T> {
    /** The application tag number. */
    readonly datatype: number;
    readonly content: Content<T>;
}

export function primitive<T>(datatype: number, name: string, content: Content<T>): Primitive<T> {
    return { datatype, name, content, ...withTag(APPLICATION + datatype, content) };
}

function withTag<T>(key: number, content: Content<T>, context?: string): Type<T> {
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
        show(reader, node) {
            reader.expect(key);
            const { length } = reader;
            if (context !== undefined) node._context = context;
            content.show(reader, reader.enter(), length, node);
        },
    };
}

/** `[number] type`: a primitive is tagged in place of its own tag, everything else stands between an opening and a closing tag. */
export function tagged<T>(number: number, type: Type<T>): Type<T> {
    const { name, member, inline } = type;
    const naming = { name, member, inline, form: { kind: 'tagged', number, type } as const };
    const context = String(number);
    if ('content' in type) return { ...naming, ...withTag(CONTEXT + number, (type as Primitive<T>).content, context) };
    return {
        ...naming,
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
        show(reader, node) {
            reader.open(number);
            const { offset, level } = reader;
            if (!inline) node._context = context;
            try {
                type.show(reader, node);
                reader.close(number);
            } catch (error) {
                // What is odd must not hide what follows, as long as the tags show where it ends.
                markUnread(error, node);
                reader.faults++;
                reader.goBack(offset, level);
                try {
                    reader.skipTagged();
                    reader.close(number);
                } catch (end) {
                    if (end instanceof DecodeError) end.isShown = true;
                    throw end;
                }
            }
        },
    };
}
