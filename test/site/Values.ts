import { enumerationValue, propertyRecord, type PropertyRecord } from '../../src/Enumerations/Lookup';
import { utf8 } from '../../src/Platform/BACnetStack/Codec/CharacterSets';
import * as primitives from '../../src/Platform/BACnetStack/Codec/Primitives';
import { TagReader } from '../../src/Platform/BACnetStack/Codec/TagReader';
import { encode, type Type } from '../../src/Platform/BACnetStack/Codec/Type';
import { datatypeOf } from '../../src/Platform/BACnetStack/Types/PropertyTypes';

export type ObjectIdentifier = primitives.ObjectIdentifier;

/** A name of the standard, such as "present-value", or the number. */
export type Named = string | number;

export function numberOf(table: string, name: Named): number {
    const number = typeof name === 'number' || /^\d+$/.test(name) ? Number(name) : enumerationValue(table, name);
    if (number === undefined) throw new Error(`${table} has no "${name}".`);
    return number;
}

export const propertyNumber = (name: Named) => numberOf('BACnetPropertyIdentifier', name);

/** From "analog-input 1" or "130 1". */
export function objectId(id: string | ObjectIdentifier): ObjectIdentifier {
    if (typeof id !== 'string') return id;
    const [type = '', instance] = id.split(' ');
    return { type: numberOf('BACnetObjectType', type), instance: Number(instance) };
}

/** Thrown by a service, or given as a property's value: the device answers with an Error. */
export class Refusal {
    readonly error: { errorClass: number; errorCode: number };

    /** `more` holds the other fields of a service's own kind of Error. */
    constructor(
        errorClass: Named,
        errorCode: Named,
        readonly more?: object,
    ) {
        this.error = { errorClass: numberOf('BACnetErrorClass', errorClass), errorCode: numberOf('BACnetErrorCode', errorCode) };
    }
}

/** Thrown by a service: the device answers with a Reject or an Abort, or not at all. */
export class Breakdown {
    private constructor(
        readonly kind: 'reject' | 'abort' | 'silence',
        readonly reason = 0,
    ) {}

    static reject = (reason: Named) => new Breakdown('reject', numberOf('BACnetRejectReason', reason));
    static abort = (reason: Named) => new Breakdown('abort', numberOf('BACnetAbortReason', reason));
    static silence = () => new Breakdown('silence');
}

/**
 * A property's value, written as its datatype suggests: a number, a boolean, a text, the name of an enumeration's value,
 * "0100" for bits, "analog-input 1" for an object, the codec's record for what is constructed, a list of those for an array
 * or a list. Octets go on the wire as they are, tags included, whatever the standard says. A function is asked at each read.
 */
export type Given = string | number | boolean | null | object | (() => Given);

/** Tagged octets; a list of them for an array or a list. */
export type Encoded = Uint8Array | Uint8Array[];

const bitsOf = (text: string) => [...text].map(bit => bit === '1');

/** For places where the standard doesn't say the datatype, or where a device is to get it wrong. */
export const Tagged = {
    Null: encode(primitives.nothing, null),
    Boolean: (value: boolean) => encode(primitives.boolean, value),
    Unsigned: (value: number) => encode(primitives.unsigned, value),
    Signed: (value: number) => encode(primitives.signed, value),
    Real: (value: number) => encode(primitives.real, value),
    Double: (value: number) => encode(primitives.double, value),
    Octets: (hex: string) => encode(primitives.octetString, Buffer.from(hex, 'hex')),
    Text: (text: string) => encode(primitives.characterString, utf8(text)),
    Bits: (bits: string) => encode(primitives.bitString, bitsOf(bits)),
    Enumerated: (value: number) => encode(primitives.enumerated, value),
    Date: (value: primitives.BACnetDate) => encode(primitives.date, value),
    Time: (value: primitives.BACnetTime) => encode(primitives.time, value),
    Object: (id: string) => encode(primitives.objectIdentifier, objectId(id)),
    /** Octets as they are, such as "91 01". */
    Raw: (hex: string): Uint8Array => Buffer.from(hex.replaceAll(' ', ''), 'hex'),
};

const fromText: Record<string, (text: string, record: PropertyRecord) => Uint8Array> = {
    CharacterString: Tagged.Text,
    OctetString: Tagged.Octets,
    BitString: Tagged.Bits,
    BACnetObjectIdentifier: Tagged.Object,
    Enumerated: (name, record) => Tagged.Enumerated(numberOf(record.ReducedDatatype, name)),
};

export function encodeElement(record: PropertyRecord | undefined, value: unknown): Uint8Array {
    if (value instanceof Uint8Array) return value;
    if (value === null) return Tagged.Null;
    const type = record && datatypeOf(record);
    if (!record || !type) throw new Error(`The datatype of ${JSON.stringify(value)} is not known here: give it as Tagged.`);
    const convert = typeof value === 'string' && fromText[record.PrimitiveDatatype];
    return convert ? convert(value, record) : encode(type, value);
}

export function encodeValue(objectType: number, property: number, value: Given): Encoded {
    const record = propertyRecord(objectType, property);
    return Array.isArray(value) ? value.map(element => encodeElement(record, element)) : encodeElement(record, value);
}

export const joined = (value: Encoded): Uint8Array => (Array.isArray(value) ? Buffer.concat(value) : value);

/** Cuts octets into values of a datatype; throws the codec's DecodeError when they are of another. */
export function splitElements(type: Type<unknown>, octets: Uint8Array): Uint8Array[] {
    const reader = new TagReader(Uint8Array.from(octets));
    const elements: Uint8Array[] = [];
    while (reader.offset < reader.end) {
        const start = reader.offset;
        type.read(reader);
        if (reader.offset === start) throw reader.surprise();
        elements.push(reader.octets.slice(start, reader.offset));
    }
    return elements;
}

export const dateOf = (at: Date): primitives.BACnetDate => ({
    year: at.getFullYear() - 1900,
    month: at.getMonth() + 1,
    day: at.getDate(),
    weekday: at.getDay() || 7,
});

export const timeOf = (at: Date): primitives.BACnetTime => ({
    hour: at.getHours(),
    minute: at.getMinutes(),
    second: at.getSeconds(),
    hundredths: Math.floor(at.getMilliseconds() / 10),
});

/** A value that swings around its middle as the clock goes, in tenths. */
export const Wave = (middle: number, swing: number, periodSeconds: number) => () =>
    Math.round(10 * (middle + swing * Math.sin((2 * Math.PI * Date.now()) / (1000 * periodSeconds)))) / 10;
