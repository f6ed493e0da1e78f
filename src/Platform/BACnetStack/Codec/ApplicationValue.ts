import { DecodeError, EncodeError } from './DecodeError';
import * as primitives from './Primitives';
import { TagReader } from './TagReader';
import { decode, encode, type Type, type ValueOf } from './Type';

/** The primitive datatypes by their application tag number. */
export const datatypes = [
    primitives.nothing,
    primitives.boolean,
    primitives.unsigned,
    primitives.signed,
    primitives.real,
    primitives.double,
    primitives.octetString,
    primitives.characterString,
    primitives.bitString,
    primitives.enumerated,
    primitives.date,
    primitives.time,
    primitives.objectIdentifier,
] as const;

type Datatypes = typeof datatypes;
/** Every pair of a datatype's number and a value of it. */
export type ApplicationValue = {
    [N in Extract<keyof Datatypes, `${number}`>]: N extends `${infer D extends number}`
        ? { datatype: D; value: ValueOf<Datatypes[N]> }
        : never;
}[Extract<keyof Datatypes, `${number}`>];

export function encodeApplicationValue({ datatype, value }: ApplicationValue): Uint8Array {
    const type: Type<unknown> | undefined = datatypes[datatype];
    if (!type) throw new EncodeError(`There is no datatype ${String(datatype)}.`);
    return encode(type, value);
}

/** The one primitive value that the octets hold. */
export function decodeApplicationValue(octets: Uint8Array): ApplicationValue {
    const datatype = new TagReader(octets).key;
    const type: Type<unknown> | undefined = datatypes[datatype];
    if (!type) throw new DecodeError('invalidParameterDataType', 'The value is not of one primitive datatype.');
    return { datatype, value: decode(type, octets) } as ApplicationValue;
}

/** Undefined when the octets hold anything but one primitive value. */
export function findApplicationValue(octets: Uint8Array): ApplicationValue | undefined {
    try {
        return decodeApplicationValue(octets);
    } catch (error) {
        if (error instanceof DecodeError) return undefined;
        throw error;
    }
}

/** The number that a value is or stands for. */
export function numberIn({ datatype, value }: ApplicationValue): number | undefined {
    switch (datatype) {
        case 1:
            return Number(value);
        case 2:
        case 3:
        case 4:
        case 5:
        case 9:
            return value;
        default:
            return undefined;
    }
}
