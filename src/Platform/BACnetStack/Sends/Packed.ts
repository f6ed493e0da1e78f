import { EncodeError } from '../Codec/DecodeError';
import { Reader } from '../Codec/Reader';
import type { Writer } from '../Codec/Writer';
import { layout, type Field } from '../Frame/Layout';

// Lists that the system hands over as one buffer: little-endian, without gaps.

/** The highest datatype that an element can carry: ObjectIdentifier. */
export const WRITABLE_TAG_MAX = 12;

function packed<T>(read: (reader: Reader) => T, write: (writer: Writer, value: T) => void): Field<T> {
    return { read, write, show: () => undefined };
}

function unsigned(width: number, highest = 256 ** width - 1): Field<number> {
    const check = (value: number) => {
        if (Number.isInteger(value) && value >= 0 && value <= highest) return value;
        throw new EncodeError(`${value} is not a whole number from 0 to ${highest}.`);
    };
    return packed(
        reader => check(reader.take(width).reduceRight((value, octet) => value * 256 + octet, 0)),
        (writer, value) => {
            check(value);
            for (let at = 0; at < width; at++) writer.u8(Math.floor(value / 256 ** at) % 256);
        },
    );
}

const [u8, u16, u32] = [unsigned(1), unsigned(2), unsigned(4)];
const oneBit = unsigned(1, 1);
const flag = packed(
    reader => oneBit.read(reader) === 1,
    (writer, value: boolean) => oneBit.write(writer, value ? 1 : 0),
);
const f32 = packed(
    reader => Buffer.from(reader.take(4)).readFloatLE(),
    (writer, value: number) => {
        if (!Number.isFinite(Math.fround(value))) throw new EncodeError(`${value} is not a number of single precision.`);
        const octets = Buffer.alloc(4);
        octets.writeFloatLE(value);
        writer.take(octets);
    },
);
const countedOctets = packed(
    reader => reader.take(u16.read(reader)),
    (writer, value: Uint8Array) => {
        u16.write(writer, value.length);
        writer.take(value);
    },
);

const object = { objectType: u16, objectInstance: u32 };
const property = { propertyIdentifier: u32, propertyArrayIndex: u32, usePropertyArrayIndex: flag };
const value = { priority: u8, datatype: unsigned(1, WRITABLE_TAG_MAX), value: countedOctets };

export const readElement = layout({ ...object, ...property });
export const writeElement = layout({ ...object, ...property, ...value });
export const valueElement = layout({ ...property, ...value });
export const changeListEntry = layout({
    channel: u16,
    overridingPriority: u8,
    datatype: value.datatype,
    value: countedOctets,
});
export const covReference = layout({
    monitoredObjectType: u16,
    monitoredObjectInstance: u32,
    propertyIdentifier: u32,
    usePropertyArrayIndex: flag,
    propertyArrayIndex: u32,
    useCovIncrement: flag,
    covIncrement: f32,
    timestamped: flag,
});
export const propertyEntry = layout({ usePropertyArrayIndex: flag, propertyIdentifier: u32, propertyArrayIndex: u32 });

const objectHead = layout({ ...object, valueCount: u8 });
/** An object with the values of its properties. */
export const objectValues = {
    read(reader: Reader) {
        const head = objectHead.read(reader);
        return { ...head, values: Array.from({ length: head.valueCount }, () => valueElement.read(reader)) };
    },
};

/** So many elements, which must fill the buffer. */
export function unpack<T>(element: { read(reader: Reader): T }, octets: Uint8Array, count: number): T[] {
    const reader = new Reader(octets);
    const elements: T[] = [];
    while (elements.length < count) elements.push(element.read(reader));
    if (reader.remaining > 0) throw new EncodeError(`The buffer holds more than ${count} elements.`);
    return elements;
}
