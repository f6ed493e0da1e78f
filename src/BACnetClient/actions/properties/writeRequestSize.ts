/*
 * Estimates how many octets a write request takes, so that one too long for a message can be
 * refused before it is sent. The size of a value comes from its datatype and text, PropertyBytes
 * adds the tags, index and priority around it, and the two request functions add object
 * identifiers and the header. The length check for strings is separate and yields a reason in
 * words, or null.
 */
import type { WritePropertyElement } from '../../../Platform/BACnetStack';
import { BACNET_DATATYPE } from '../../encoding/primitiveValueBinary';
import { CONFIRMED_REQUEST_HEADER_BYTES } from '../frame';
import { NormalizeOctetStringText } from './writeValueText';

/** Upper bounds of the two write requests, worked out from the value texts (clauses 15.9, 15.10 and 20.2). */

export const MAX_CHARACTER_STRING_BYTES = 255;
export const MAX_OCTET_STRING_BYTES = 256;
/**
 * One tag octet and four octets of type and instance.
 */
const OBJECT_IDENTIFIER_BYTES = 5;
const OPENING_AND_CLOSING_TAG = 2;

/** One written property, its value in the stack's text form. */
export type WriteElementSize = Pick<
    WritePropertyElement,
    'propertyIdentifier' | 'propertyArrayIndex' | 'priority' | 'datatype'
> & {
    value: string;
};

/**
 * Bad hex counts as 0 octets, because the fallback "x" has length 1. StringValueTooLongReason
 * therefore tests for bad hex first.
 */
const octetCount = (text: string) => ((NormalizeOctetStringText(text) ?? 'x').length - 1) / 2;

/**
 * NULL and BOOLEAN have no content octets; a Boolean's value sits in its tag.
 */
const contentBytes: Record<number, (text: string) => number> = {
    [BACNET_DATATYPE.NULL]: () => 0,
    [BACNET_DATATYPE.BOOLEAN]: () => 0,
    [BACNET_DATATYPE.DOUBLE]: () => 8,
    [BACNET_DATATYPE.OCTET_STRING]: octetCount,
    // The extra octet names the character set.
    [BACNET_DATATYPE.CHARACTER_STRING]: text => 1 + Buffer.byteLength(text),
    // The extra octet tells how many bits of the last one are unused: "b101010101" has 9 bits and
    // takes 1 + 2 octets.
    [BACNET_DATATYPE.BIT_STRING]: text => 1 + Math.ceil(text.replace(/[^01]/g, '').length / 8),
};

export function ValueContentBytes(datatype: number, valueText: string): number {
    // Four octets is exact for Real, Date, Time and object identifiers, and an upper bound for
    // 32-bit integers.
    return contentBytes[datatype]?.(valueText) ?? 4;
}

const UnsignedContentBytes = (value: number) => (value <= 0xff ? 1 : value <= 0xffff ? 2 : value <= 0xffffff ? 3 : 4);
/** Clause 20.2.1.3.1. */
export const TagBytes = (content: number) => (content <= 4 ? 1 : content <= 253 ? 2 : content <= 0xffff ? 4 : 6);

function PropertyBytes({ propertyIdentifier, propertyArrayIndex, priority, datatype, value }: WriteElementSize): number {
    const property = 1 + UnsignedContentBytes(propertyIdentifier);
    const index = propertyArrayIndex >= 0 ? 1 + UnsignedContentBytes(propertyArrayIndex) : 0;
    const content = ValueContentBytes(datatype, value);
    // A text of 200 letters for property 28 has 201 content octets: 2 + 0 + 2 + 2 + 201 = 207
    // without index or priority.
    return property + index + OPENING_AND_CLOSING_TAG + TagBytes(content) + content + (priority > 0 ? 2 : 0);
}

export function WritePropertyRequestBytes(element: WriteElementSize): number {
    return CONFIRMED_REQUEST_HEADER_BYTES + OBJECT_IDENTIFIER_BYTES + PropertyBytes(element);
}

/** As if no two properties shared an object. */
export function WritePropertyMultipleRequestBytes(elements: readonly WriteElementSize[]): number {
    const specificationBytes = (element: WriteElementSize) =>
        OBJECT_IDENTIFIER_BYTES + OPENING_AND_CLOSING_TAG + PropertyBytes(element);
    // The header counts once, as the starting sum, while each element brings its own object
    // identifier and pair of tags.
    return elements.reduce((sum, element) => sum + specificationBytes(element), CONFIRMED_REQUEST_HEADER_BYTES);
}

export function StringValueTooLongReason(datatype: number, valueText: string): string | null {
    const overLimit = (name: string, bytes: number, limit: number) =>
        bytes > limit ? `The ${name} is ${bytes} bytes; the Brindor can write at most ${limit}.` : null;
    if (datatype === BACNET_DATATYPE.CHARACTER_STRING) {
        return overLimit('CharacterString', Buffer.byteLength(valueText), MAX_CHARACTER_STRING_BYTES);
    }
    if (datatype !== BACNET_DATATYPE.OCTET_STRING) return null;
    if (NormalizeOctetStringText(valueText) === null) return 'The OctetString must be whole bytes of hex, such as 0A1B2C.';
    return overLimit('OctetString', octetCount(valueText), MAX_OCTET_STRING_BYTES);
}
