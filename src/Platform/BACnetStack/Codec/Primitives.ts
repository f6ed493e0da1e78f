/*
 * Turns values of the BACnet primitive datatypes into octets and back, and shows them in the
 * decoded tree. Each datatype has a content object: `size` gives the number of octets, `put`
 * writes them, `get` reads them and `show` fills in a leaf. Where a value is checked before
 * writing, `size` does it, so it has to run before `put`. Reading works on a stretch of the frame
 * given by `at` and `length`, and a length that doesn't suit the datatype ends in a DecodeError.
 * The exported types at the end join each content object to its datatype number and name.
 */
import { DecodeError, EncodeError } from './DecodeError';
import { textOf, type CharacterString } from './CharacterSets';
import * as leaves from './Leaves';
import { APPLICATION } from './TagReader';
import { primitive, type Content, type Primitive } from './Tagged';
import type { TreeReader } from './TreeReader';
import { writeTag } from './Type';

export type { CharacterString };

/** Octets as they travel: year - 1900, Monday 1; 255 any, months 13 and 14, days 32 to 34 are patterns. */
export interface BACnetDate {
    year: number;
    month: number;
    day: number;
    weekday: number;
}

/**
 * Here too 255 stands for any, in each of the four fields.
 */
export interface BACnetTime {
    hour: number;
    minute: number;
    second: number;
    hundredths: number;
}

/**
 * Travels as 32 bits: the type in the upper 10, the instance in the lower 22. The two limits below
 * are the largest numbers these fit.
 */
export interface ObjectIdentifier {
    type: number;
    instance: number;
}

export const HIGHEST_OBJECT_TYPE = 1023;
export const HIGHEST_INSTANCE = 4194303;

/**
 * Returns the error and leaves the `throw` to the caller, so that the compiler sees that the path
 * ends there.
 */
function wrongLength(): DecodeError {
    return new DecodeError('invalidParameterDataType', 'A value has the wrong length for its datatype.');
}

function refuse(value: unknown, datatype: string): EncodeError {
    return new EncodeError(`${String(value)} is no ${datatype}.`);
}

/** Standard values have at most 4 octets, an Unsigned64 8; a number keeps its exact value up to 2^53. */
const unsignedContent: Content<number> = {
    size(value) {
        if (!Number.isSafeInteger(value) || value < 0) throw refuse(value, 'Unsigned');
        let size = 1;
        // Divides, because a shift would cut the number to 32 bits. 0 and 255 take 1 octet, 256
        // takes 2, and 2^48 - 1 takes 6.
        for (let rest = Math.floor(value / 256); rest > 0; rest = Math.floor(rest / 256)) size++;
        return size;
    },
    put(writer, value, size) {
        // A safe integer takes at most 7 octets. Such a number is written in two parts, the low 32
        // bits last: 2^48 becomes 65536 in 3 octets and then 0 in 4.
        if (size > 6) {
            writer.unsigned(Math.floor(value / 2 ** 32), size - 4);
            writer.u32(value % 2 ** 32);
        } else {
            writer.unsigned(value, size);
        }
    },
    get(octets, at, length) {
        // Without this, empty content would read as 0.
        if (length === 0) throw wrongLength();
        let value = 0;
        for (const end = at + length; at < end; at++) value = value * 256 + octets[at]!;
        // Past 2^53 the sum may already be rounded, so it is refused. Only the value counts, not
        // the length: 8 octets with leading zeros are read.
        if (!Number.isSafeInteger(value)) throw new DecodeError('parameterOutOfRange', 'A number is too large.');
        return value;
    },
    show: (reader, at, length, node) => leaves.numberLeaf(node, '2', wholeText(reader, at, length, false)),
};

/** The tree has numbers of 8 octets in full. */
function wholeText(reader: TreeReader, at: number, length: number, isSigned: boolean): string {
    // Up to 6 octets fit a number exactly, and `get` also refuses empty content, which would break
    // the `BigInt` call below.
    if (length <= 6) return String((isSigned ? signedContent : unsignedContent).get(reader.octets, at, length));
    if (length > 8) throw wrongLength();
    const value = BigInt(`0x${reader.hex(at, at + length)}`);
    // Reads the same bits as two's complement: `8000000000000000` becomes -9223372036854775808.
    return String(isSigned ? BigInt.asIntN(length * 8, value) : value);
}

const signedContent: Content<number> = {
    size(value) {
        if (!Number.isInteger(value) || value < -(2 ** 31) || value >= 2 ** 31) throw refuse(value, 'INTEGER');
        let size = 1;
        // One octet holds -128 to 127, so -129 and 128 both take 2.
        while (value < -(2 ** (8 * size - 1)) || value >= 2 ** (8 * size - 1)) size++;
        return size;
    },
    put(writer, value, size) {
        // Two's complement by adding the range of the octets: -129 in 2 octets is 65536 - 129 =
        // 65407, or `ff7f`.
        writer.unsigned(value < 0 ? value + 256 ** size : value, size);
    },
    get(octets, at, length) {
        // Writing stops at 4 octets, but reading takes up to 6, where the unsigned value and the
        // subtraction below are still exact.
        if (length > 6) throw new DecodeError('parameterOutOfRange', 'A number is too large.');
        const value = unsignedContent.get(octets, at, length);
        // The top bit of the first octet is the sign: `ff7f` reads as 65407, less 65536 gives
        // -129. Empty content has already been refused by the call above.
        return octets[at]! >= 128 ? value - 256 ** length : value;
    },
    show: (reader, at, length, node) => leaves.numberLeaf(node, '3', wholeText(reader, at, length, true)),
};

function floatContent(width: 4 | 8): Content<number> {
    const view = new DataView(new ArrayBuffer(8));
    // Looks at the same memory as `view`, so a number set there appears here as octets, highest
    // first, and the other way round. Each call overwrites it, so the octets handed to a writer
    // hold good only until the next `put` or `get`.
    const octetsOfView = new Uint8Array(view.buffer, 0, width);
    const content: Content<number> = {
        size(value) {
            // A REAL may lose precision but not its magnitude: 0.1 is rounded, 1e39 would become
            // Infinity and is refused. Infinity and NaN themselves pass.
            if (typeof value !== 'number' || (width === 4 && Number.isFinite(value) && !Number.isFinite(Math.fround(value)))) {
                throw refuse(value, width === 4 ? 'REAL' : 'Double');
            }
            return width;
        },
        put(writer, value) {
            if (width === 4) view.setFloat32(0, value);
            else view.setFloat64(0, value);
            writer.take(octetsOfView);
        },
        get(octets, at, length) {
            if (length !== width) throw wrongLength();
            for (let index = 0; index < width; index++) octetsOfView[index] = octets[at + index]!;
            return width === 4 ? view.getFloat32(0) : view.getFloat64(0);
        },
        show(reader, at, length, node) {
            const value = content.get(reader.octets, at, length);
            if (width === 4) leaves.numberLeaf(node, '4', leaves.realText(value));
            else leaves.numberLeaf(node, '5', leaves.doubleText(value));
        },
    };
    return content;
}

/**
 * The form with a content octet. The application-tagged form is made by `boolean` below, which
 * takes only the check from `size`.
 */
const booleanContent: Content<boolean> = {
    size(value) {
        if (typeof value !== 'boolean') throw refuse(value, 'BOOLEAN');
        return 1;
    },
    put(writer, value) {
        writer.u8(value ? 1 : 0);
    },
    get(octets, at, length) {
        if (length !== 1 || octets[at]! > 1) throw wrongLength();
        return octets[at] === 1;
    },
    show: (reader, at, length, node) => leaves.booleanLeaf(node, booleanContent.get(reader.octets, at, length)),
};

/**
 * Checks at run time, since a string or an array also has a `length` and would pass for octets in
 * `size`.
 */
function checkedOctets(value: Uint8Array): Uint8Array {
    if (!(value instanceof Uint8Array)) throw refuse(value, 'octets');
    return value;
}

const octetStringContent: Content<Uint8Array> = {
    size: value => checkedOctets(value).length,
    put(writer, value) {
        writer.take(value);
    },
    get: (octets, at, length) => octets.slice(at, at + length),
    show: (reader, at, length, node) => leaves.octetsLeaf(node, reader.hex(at, at + length)),
};

const characterStringContent: Content<CharacterString> = {
    size: value => 1 + checkedOctets(value.octets).length,
    put(writer, value) {
        writer.u8(value.characterSet);
        writer.take(value.octets);
    },
    get(octets, at, length) {
        if (length === 0) throw wrongLength();
        return { characterSet: octets[at]!, octets: octets.slice(at + 1, at + length) };
    },
    show(reader, at, length, node) {
        // Most direct way for set 0: decodes from the frame without making a value first. A U+FFFD
        // in the result may mean invalid UTF-8, so the text is then worked out again by `textOf`.
        // Empty content falls through to `get`, which refuses it.
        const plain = reader.octets[at] === 0 && length > 0 ? reader.utf8(at + 1, at + length) : undefined;
        if (plain !== undefined && !plain.includes('\ufffd')) return leaves.textLeaf(node, plain, 0);
        const value = characterStringContent.get(reader.octets, at, length);
        return leaves.textLeaf(node, textOf(value), value.characterSet);
    },
};

const bitStringContent: Content<boolean[]> = {
    size: value => 1 + Math.ceil(value.length / 8),
    put(writer, value) {
        writer.u8((8 - (value.length % 8)) % 8);
        for (let start = 0; start < value.length; start += 8) {
            let octet = 0;
            // The first bit goes to the highest place. Places past the end of the array are
            // undefined and stay 0, so five bits 10101 give `a8` after an unused count of 3.
            for (let bit = 0; bit < 8; bit++) if (value[start + bit]) octet |= 0x80 >> bit;
            writer.u8(octet);
        }
    },
    get(octets, at, length) {
        const bits: boolean[] = [];
        const count = bitCount(octets, at, length);
        // `bit >> 3` picks the octet after the count, and the shift by `bit & 7` brings the wanted
        // bit to the top, where the mask tests it.
        for (let bit = 0; bit < count; bit++) bits.push(((octets[at + 1 + (bit >> 3)]! << (bit & 7)) & 0x80) !== 0);
        return bits;
    },
    show({ octets }, at, length, node) {
        const count = bitCount(octets, at, length);
        let bits = '';
        for (let bit = 0; bit < count; bit++) bits += (octets[at + 1 + (bit >> 3)]! << (bit & 7)) & 0x80 ? '1' : '0';
        leaves.bitsLeaf(node, bits);
    },
};

/** The first octet says how many bits of the last one are unused. */
function bitCount(octets: Uint8Array, at: number, length: number): number {
    const unused = octets[at]!;
    // A count without any octet behind it must be 0, or the number of bits would be negative.
    // `03a8` gives 8 - 3 = 5 bits.
    if (length === 0 || unused > 7 || (length === 1 && unused > 0)) throw wrongLength();
    return (length - 1) * 8 - unused;
}

/**
 * Reading checks the length alone: patterns and odd numbers come through as they are, and the leaf
 * finds the wording.
 */
const dateContent: Content<BACnetDate> = {
    size: () => 4,
    put(writer, { year, month, day, weekday }) {
        for (const octet of [year, month, day, weekday]) writer.u8(octet);
    },
    get(octets, at, length) {
        if (length !== 4) throw wrongLength();
        return { year: octets[at]!, month: octets[at + 1]!, day: octets[at + 2]!, weekday: octets[at + 3]! };
    },
    show({ octets }, at, length, node) {
        if (length !== 4) throw wrongLength();
        leaves.dateLeaf(node, octets[at]!, octets[at + 1]!, octets[at + 2]!, octets[at + 3]!);
    },
};

const timeContent: Content<BACnetTime> = {
    size: () => 4,
    put(writer, { hour, minute, second, hundredths }) {
        for (const octet of [hour, minute, second, hundredths]) writer.u8(octet);
    },
    get(octets, at, length) {
        if (length !== 4) throw wrongLength();
        return { hour: octets[at]!, minute: octets[at + 1]!, second: octets[at + 2]!, hundredths: octets[at + 3]! };
    },
    show({ octets }, at, length, node) {
        if (length !== 4) throw wrongLength();
        leaves.timeLeaf(node, octets[at]!, octets[at + 1]!, octets[at + 2]!, octets[at + 3]!);
    },
};

const objectIdentifierContent: Content<ObjectIdentifier> = {
    size({ type, instance }) {
        // An instance above 22 bits would run into the type's bits and name another object, so
        // both parts are checked before they are joined.
        const fits = Number.isInteger(type) && type >= 0 && type <= HIGHEST_OBJECT_TYPE;
        if (!fits || !Number.isInteger(instance) || instance < 0 || instance > HIGHEST_INSTANCE) {
            throw refuse(`${type}, ${instance}`, 'BACnetObjectIdentifier');
        }
        return 4;
    },
    put(writer, { type, instance }) {
        // Multiplies, because a shift gives a negative number from type 512 on. Type 3 with
        // instance 15 is 12582927, or `00c0000f`; `get` takes it apart with division and remainder
        // for the same reason.
        writer.u32(type * 2 ** 22 + instance);
    },
    get(octets, at, length) {
        if (length !== 4) throw wrongLength();
        const value = unsignedContent.get(octets, at, 4);
        return { type: Math.floor(value / 2 ** 22), instance: value % 2 ** 22 };
    },
    show(reader, at, length, node) {
        const { type, instance } = objectIdentifierContent.get(reader.octets, at, length);
        leaves.objectLeaf(node, type, instance);
    },
};

/**
 * The tag says everything, so there is no content to write, and any content on reading is an
 * error.
 */
const nullContent: Content<null> = {
    size: () => 0,
    put() {},
    get(_octets, _at, length) {
        if (length !== 0) throw wrongLength();
        return null;
    },
    show(_reader, _at, length, node) {
        if (length !== 0) throw wrongLength();
        leaves.nullLeaf(node);
    },
};

export const nothing = primitive(0, 'Null', nullContent);
/** An application-tagged Boolean has its value in the length field of the tag (clause 20.2.3). */
export const boolean: Primitive<boolean> = {
    ...primitive(1, 'Boolean', booleanContent),
    write(writer, value) {
        // Called for its check only; the size it returns has no use here.
        booleanContent.size(value);
        writeTag(writer, APPLICATION + 1, value ? 1 : 0);
    },
    read(reader) {
        reader.expect(APPLICATION + 1);
        // The length field is the value itself, so it is kept before `enter` moves the reader on.
        const { length } = reader;
        reader.enter();
        return length === 1;
    },
    show(reader, node) {
        leaves.booleanLeaf(node, boolean.read(reader));
    },
};
export const unsigned = primitive(2, 'UnsignedInteger', unsignedContent);
export const signed = primitive(3, 'SignedInteger', signedContent);
export const real = primitive(4, 'Real', floatContent(4));
export const double = primitive(5, 'Double', floatContent(8));
export const octetString = primitive(6, 'OctetString', octetStringContent);
export const characterString = primitive(7, 'CharacterString', characterStringContent);
export const bitString = primitive(8, 'BitString', bitStringContent);
/**
 * `enumeration` stands further down but is hoisted; `unsignedContent`, which it spreads, is not
 * and has to stay above this line.
 */
export const enumerated = enumeration();
export const date = primitive(10, 'Date', dateContent);
export const time = primitive(11, 'Time', timeContent);
export const objectIdentifier = primitive(12, 'ObjectIdentifier', objectIdentifierContent);

/** An Enumerated whose numbers are named by a table; its type's name is the table's without "BACnet". */
export function enumeration(table?: string): Primitive<number> {
    return primitive(9, table?.replace('BACnet', '') ?? 'Enumerated', {
        ...unsignedContent,
        // Only the leaf differs from an Unsigned. The number comes through `get`, so one beyond
        // 2^53 is an error here, where `unsigned` shows it in full.
        show: (reader, at, length, node) => leaves.enumerationLeaf(node, table, unsignedContent.get(reader.octets, at, length)),
    });
}

/** A password travels as CharacterString and stays out of the tree, which is shown and logged. */
export const password = primitive(7, 'CharacterString', {
    ...characterStringContent,
    // Doesn't look at the content, so even a malformed password gives the mask and no error.
    // Encoding and decoding remain those of any CharacterString.
    show: (_reader, _at, _length, node) => leaves.passwordLeaf(node),
});
