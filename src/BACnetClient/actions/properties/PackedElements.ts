/*
 * Sends property reads and writes whose elements arrive already packed as hex, plus a single read
 * built from named fields. The hex becomes a buffer with a count, and the two must agree: reads
 * have a fixed element size, while writes are walked header by header because their values vary in
 * length. The list then goes out through the same senders that the ordinary read and write actions
 * use. The walk also tells other code which properties a packed write names.
 */
import { HexToOctets, QuotedValue } from '../../../Common/taskParameters';
import type { PropertyElement } from '../../../Common/Tasks';
import { encodeReadPropertyArrays } from '../../../Platform/BACnetStack';
import type { PackedList } from '../../../Platform/BACnetStack';
import type { TaskFields } from '../frame';
import { ConfirmedAction, Refuse } from '../frame';
import { ReadElement } from './elements';
import { SendPackedRead } from './ReadProperty';
import { SERVICE_TYPE_READ_PROPERTY, SERVICE_TYPE_READ_PROPERTY_MULTIPLE } from './serviceMode';
import { SERVICE_TYPE_WRITE_PROPERTY, SERVICE_TYPE_WRITE_PROPERTY_MULTIPLE } from './serviceMode';
import { SendPackedWrite } from './WriteProperty';

/** Reads and writes of elements that the sender has packed, to send a device exactly what was built. Only their shape is checked. */

const READ_PROPERTY_ELEMENT_SIZE = 15;
/**
 * A header ends with the two octets of the value's length, at 17 and 18, and the value follows
 * directly. An element with a 4-byte value thus takes 19 + 4 = 23 bytes.
 */
const WRITE_PROPERTY_ELEMENT_HEADER_SIZE = 19;
const INSTANCE_OFFSET = 2;
const PROPERTY_OFFSET = 6;
const VALUE_LENGTH_OFFSET = 17;

/**
 * Prefixes and separators are dropped: "0x0A, 0x0B" becomes "0A0B". Without the 0x branch only the
 * x would go, and its 0 would stay behind as a digit.
 */
const packedOctets = (hex: unknown) => HexToOctets(String(hex || '').replace(/0x|[^\da-f]/gi, ''));

function givenList(fields: TaskFields): PackedList {
    fields.requireKey();
    const octets = packedOctets(fields.given.propertyArraysHex);
    if (!octets?.length) Refuse('Missing or invalid required parameter: propertyArraysHex.');
    // A count that is missing, empty or the number 0 is taken as 1. Text that is no number becomes
    // NaN, which the integer checks of both callers turn away.
    return { buffer: Buffer.from(octets), count: Number(fields.given.propertyArraysCount || 1) };
}

function readList(fields: TaskFields): PackedList {
    const { buffer, count } = givenList(fields);
    const expectedBytes = count * READ_PROPERTY_ELEMENT_SIZE;
    // Three reads must come as exactly 3 * 15 = 45 bytes. The integer test is needed as well: a
    // count of 1.2 would match a buffer of 18 bytes.
    if (Number.isInteger(count) && buffer.length === expectedBytes) return { buffer, count };
    return Refuse(
        `propertyArraysCount does not match propertyArraysHex length. count=${count}, expectedBytes=${expectedBytes}, actualBytes=${buffer.length}`,
    );
}

/** Undefined when a header or its value runs past the end. */
function writtenElements(buffer: Buffer): PropertyElement[] | undefined {
    const elements = [];
    let offset = 0;
    // Stops as soon as less than a full header is left, so the fixed-offset reads inside never
    // pass the end of the buffer.
    while (offset + WRITE_PROPERTY_ELEMENT_HEADER_SIZE <= buffer.length) {
        elements.push({
            objectType: buffer.readUInt16LE(offset),
            objectInstance: buffer.readUInt32LE(offset + INSTANCE_OFFSET),
            propertyIdentifier: buffer.readUInt32LE(offset + PROPERTY_OFFSET),
        });
        // The declared length isn't compared with what is left, so the offset may jump past the
        // end; the return line catches that.
        offset += WRITE_PROPERTY_ELEMENT_HEADER_SIZE + buffer.readUInt16LE(offset + VALUE_LENGTH_OFFSET);
    }
    // Only an exact landing counts. After one element with a 4-byte value the offset is 23: a
    // buffer of 23 bytes passes, one of 22 has a cut value, and one of 25 has two stray bytes. An
    // empty buffer gives an empty list, not undefined.
    return offset === buffer.length ? elements : undefined;
}

export const CountWritePropertyElements = (buffer: Buffer): number | undefined => writtenElements(buffer)?.length;

/** The properties that a packed write names; none when it would be refused for its shape. */
export const PackedWriteTargets = (hex: unknown): PropertyElement[] =>
    writtenElements(Buffer.from(packedOctets(hex) ?? [])) ?? [];

/**
 * A byte total can't prove the count of a write, as it does for a read, so the elements found by
 * the walk are compared with it. Truncation is reported apart from a wrong count.
 */
function writeList(fields: TaskFields): PackedList {
    const { buffer, count } = givenList(fields);
    if (!Number.isInteger(count) || count < 1) {
        Refuse(`Invalid propertyArraysCount: must be a positive integer, got ${QuotedValue(fields.given.propertyArraysCount)}`);
    }
    const length = `propertyArraysHex length=${buffer.length}`;
    const walked =
        CountWritePropertyElements(buffer) ??
        Refuse(
            `Invalid propertyArraysHex: buffer is truncated -- a header or its declared value bytes run past the end of the buffer. ${length}`,
        );
    if (walked === count) return { buffer, count };
    return Refuse(
        `propertyArraysCount does not match the number of elements found by walking propertyArraysHex. count=${count}, walkedElementCount=${walked}, ${length}`,
    );
}

/**
 * A list of one goes out as the plain service; more than one element needs the Multiple form.
 */
const readService = ({ count }: PackedList) => (count === 1 ? SERVICE_TYPE_READ_PROPERTY : SERVICE_TYPE_READ_PROPERTY_MULTIPLE);
const writeService = ({ count }: PackedList) =>
    count === 1 ? SERVICE_TYPE_WRITE_PROPERTY : SERVICE_TYPE_WRITE_PROPERTY_MULTIPLE;

export const SendReadPropertyAsync = ConfirmedAction('SendReadPropertyAsync', {
    read: readList,
    oversized: 'The ReadPropertyMultiple request',
    send: (stack, list, to, invokeId) => SendPackedRead(stack, invokeId, readService(list), to, list),
    failure: list =>
        `SendReadProperty (v6, from raw propertyArrays) failed. serviceType=${readService(list)}, count=${list.count}`,
});

/**
 * Keeps to ReadPropertyMultiple even for a list of one, where SendReadPropertyAsync would switch
 * to ReadProperty.
 */
export const SendReadPropertyMultipleAsync = ConfirmedAction('SendReadPropertyMultipleAsync', {
    read: readList,
    oversized: 'The ReadPropertyMultiple request',
    send: (stack, list, to, invokeId) => SendPackedRead(stack, invokeId, SERVICE_TYPE_READ_PROPERTY_MULTIPLE, to, list),
    failure: list => `SendReadProperty (v6, ReadPropertyMultiple, from raw propertyArrays) failed. count=${list.count}`,
});

export const SendWritePropertyAsync = ConfirmedAction('SendWritePropertyAsync', {
    read: writeList,
    oversized: 'The write request',
    send: (stack, list, to, invokeId) => SendPackedWrite(stack, invokeId, writeService(list), to, list),
    failure: list =>
        `SendWriteProperty (v6, from raw propertyArrays) failed. serviceType=${writeService(list)}, count=${list.count}`,
});

export const SendReadPropertySingleAsync = ConfirmedAction('SendReadPropertySingleAsync', {
    read(fields) {
        fields.requireKey();
        fields.require(
            ['objectType', 'objectInstance', 'propertyIdentifier'],
            'Missing required parameters: objectType, objectInstance, or propertyIdentifier.',
        );
        // ReadElement finds the fault and says whether it concerns the index; this only puts it
        // into words for the user.
        const worded = (reason: string, isAboutIndex: boolean) =>
            `Invalid ${isAboutIndex ? 'propertyArrayIndex' : 'property'}: ${reason}.`;
        // Packs the one element into a list with a count, so that the sender of the hex actions
        // can take it unchanged.
        return encodeReadPropertyArrays([ReadElement(fields.given, worded)]);
    },
    send: (stack, list, to, invokeId) => SendPackedRead(stack, invokeId, SERVICE_TYPE_READ_PROPERTY, to, list),
    failure: 'SendReadProperty (v6, single property) failed.',
});
