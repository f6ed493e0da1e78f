/*
 * Checks the head of a ComplexACK, then walks the rest once, front to back, with one TagReader
 * that the read functions share and move on. `readAck` picks a LogKind by object type, and that
 * kind decides how the datum of a record is read. The reader's position is the only state, so the
 * calls must stand in the order of the encoding. A DecodeError from any depth gives up the whole
 * answer. What was read can then be turned into a tree of texts for display.
 */
import { twoDigitsOrAny, UNSPECIFIED } from '../../Common/BACnetDateFormat';
import { LogValueText } from '../../Common/LogValueText';
import type { PacketNode } from '../../Common/Packet';
import type { LoggedNotification, LoggedReal, LogRecord, LogValue, ReadRangeRecords } from '../../Common/Records/LogRecords';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { APPLICATION, CONTEXT, DecodeError, OPENING, shortestReal, TagReader } from '../../Platform/BACnetStack';
import { BufferToHexString } from '../requests/Octets';

/** The records of a Log_Buffer (clause 21) from the octets of a ReadRange-ACK (clause 15.8), as plain values for tables. */

const COMPLEX_ACK = 3;
const SEGMENTED = 0x08;
const READ_RANGE = 26;
const DATE = APPLICATION + 10;
const TIME = APPLICATION + 11;
const ENUMERATED = APPLICATION + 9;
/** Application tag 5 with its length, 8. */
const DOUBLE_TAG = 0x5508;
const DOUBLE_OCTETS = 10;

/** The content of the next tag, which must be this one and, where a length is given, that long. */
function content(tags: TagReader, key = tags.key, length = tags.length): Buffer {
    // When left out, `key` and `length` default to those of the current tag, so that both checks
    // pass and a tag of any kind or length is taken.
    tags.expect(key);
    if (tags.length !== length) throw tags.surprise();
    const start = tags.enter();
    return Buffer.from(tags.octets.subarray(start, start + length));
}

/**
 * Big-endian: 01 2C gives 1 * 256 + 44 = 300. Multiplying instead of shifting keeps values of 32
 * bits positive; above 2^53 the number is no longer exact. No octets give 0.
 */
const Unsigned = (tags: TagReader, key?: number) => content(tags, key).reduce((sum, octet) => sum * 256 + octet, 0);

/**
 * Only the first octet carries the sign: FF 38 gives -1, then -1 * 256 + 56 = -200.
 */
const Signed = (tags: TagReader) =>
    content(tags).reduce((sum, octet, index) => sum * 256 + (index === 0 && octet > 127 ? octet - 256 : octet), 0);

function Real(tags: TagReader): LoggedReal {
    const value = content(tags, tags.key, 4).readFloatBE();
    return Number.isFinite(value) ? shortestReal(value) : String(value);
}

function BitString(tags: TagReader, key?: number): boolean[] {
    // The first octet counts the unused bits at the end, and bits run from the highest down: 05 A0
    // has 8 - 5 = 3 bits, true, false, true. Empty content gives an empty list.
    const [unused = 0, ...octets] = content(tags, key);
    return Array.from({ length: octets.length * 8 - unused }, (_, bit) => Boolean((octets[bit >> 3] ?? 0) & (0x80 >> (bit & 7))));
}

function ObjectIdentifier(tags: TagReader, key?: number): [type: number, instance: number] {
    const identifier = content(tags, key, 4).readUInt32BE();
    // Ten bits of type, then 22 of instance: 0x05000007 is type 20, instance 7. The unsigned shift
    // keeps types from 512 up from turning negative.
    return [identifier >>> 22, identifier & 0x3fffff];
}

function within<Value>(tags: TagReader, number: number, read: () => Value): Value {
    tags.open(number);
    const value = read();
    tags.close(number);
    return value;
}

/**
 * `read` must move the reader on, or the loop never ends.
 */
function allOf<Value>(tags: TagReader, read: () => Value): Value[] {
    const values = [];
    while (!tags.ended) values.push(read());
    return values;
}

function ReadDateTime(tags: TagReader): string {
    // The year octet counts from 1900, so 124 is 2024. The fourth octet of the date is required by
    // the length but not used.
    const [year = 0, month, day] = content(tags, DATE, 4);
    const [hour, minute, second, hundredths] = Array.from(content(tags, TIME, 4), twoDigitsOrAny);
    const date = [year === UNSPECIFIED ? '*' : 1900 + year, twoDigitsOrAny(month), twoDigitsOrAny(day)].join('-');
    return `${date} ${hour}:${minute}:${second}.${hundredths}`;
}

function ReadLogStatus(tags: TagReader): LogValue {
    // Flags go by position, and a bit string that is too short leaves the rest false.
    const [logDisabled = false, bufferPurged = false, logInterrupted = false] = BitString(tags);
    return { kind: 'log-status', logDisabled, bufferPurged, logInterrupted };
}

/**
 * The position in this list is the choice's number less the base, so entries can't be reordered or
 * left out.
 */
const primitiveChoices: ((tags: TagReader) => LogValue)[] = [
    tags => ({ kind: 'boolean', value: Unsigned(tags) !== 0 }),
    tags => ({ kind: 'real', value: Real(tags) }),
    tags => ({ kind: 'enumerated', value: Unsigned(tags) }),
    tags => ({ kind: 'unsigned', value: Unsigned(tags) }),
    tags => ({ kind: 'integer', value: Signed(tags) }),
    tags => ({ kind: 'bitstring', bits: BitString(tags) }),
    tags => {
        // A null has no content to read, but the reader must still step past its tag.
        tags.enter();
        return { kind: 'null' };
    },
];
const FAILURE_CHOICE = 7;

/** A datum of a log has no choice for a Double: counters that need one log it as any value. */
function ReadAnyValue(tags: TagReader): LogValue {
    // Taken with its tag, so that a Double can be told by its first two octets: 55 08 and eight
    // octets of value make 10. Anything else is kept as hex.
    const octets = Buffer.from(tags.takeTagged());
    if (octets.length !== DOUBLE_OCTETS || octets.readUInt16BE() !== DOUBLE_TAG)
        return { kind: 'any', hex: BufferToHexString(octets) };
    const value = octets.readDoubleBE(2);
    return { kind: 'real', value: Number.isFinite(value) ? value : String(value) };
}

/** `base` is the tag number of the first choice. */
function ReadChoiceValue(tags: TagReader, base: number): LogValue {
    // For a Trend Log the base is 1, so context tag 2 gives index 1, a real. An index outside the
    // list gives undefined and leads on to the constructed choices.
    const primitive = primitiveChoices[tags.key - CONTEXT - base];
    if (primitive) return primitive(tags);
    const number = tags.key - OPENING;
    if (number < 0 || tags.ended) throw tags.surprise();
    return within(tags, number, () =>
        number === base + FAILURE_CHOICE
            ? { kind: 'failure', errorClass: Unsigned(tags, ENUMERATED), errorCode: Unsigned(tags, ENUMERATED) }
            : ReadAnyValue(tags),
    );
}

const notificationNumbers: Partial<Record<number, 'eventType' | 'notifyType' | 'fromState' | 'toState'>> = {
    6: 'eventType',
    8: 'notifyType',
    10: 'fromState',
    11: 'toState',
};

function ReadNotification(tags: TagReader): LoggedNotification {
    const value: LoggedNotification = { kind: 'notification' };
    while (!tags.ended) {
        // Fields may come in any order or be absent; elements without a use here are skipped
        // whole.
        const number = tags.key - CONTEXT;
        const field = notificationNumbers[number];
        if (field) value[field] = Unsigned(tags);
        else if (number === 1) [, value.initiatingDevice] = ObjectIdentifier(tags);
        else if (number === 2) [value.eventObjectType, value.eventObjectInstance] = ObjectIdentifier(tags);
        else tags.takeElement();
    }
    return value;
}

interface LogKind {
    recordType: ReadRangeRecords['recordType'];
    /**
     * Context tag of a time change within the datum; it differs between the kinds.
     */
    timeChangeTag: number;
    /** Any datum but the log's status and a change of time. */
    readValue(tags: TagReader): LogValue;
}

/** By object type: Trend Log, Event Log, Trend Log Multiple. */
const logKinds: Partial<Record<number, LogKind>> = {
    20: { recordType: 'log', timeChangeTag: 9, readValue: tags => ReadChoiceValue(tags, 1) },
    25: { recordType: 'event-log', timeChangeTag: 2, readValue: tags => within(tags, 1, () => ReadNotification(tags)) },
    27: {
        recordType: 'log-multiple',
        timeChangeTag: 2,
        // Here the choices count from 0, as the log's status stands outside the list of values; in
        // a Trend Log it takes number 0 itself and moves the others up by one.
        readValue: tags => ({ kind: 'values', values: within(tags, 1, () => allOf(tags, () => ReadChoiceValue(tags, 0))) }),
    },
};

function ReadLogRecord(tags: TagReader, { recordType, timeChangeTag, readValue }: LogKind): LogRecord {
    const timestamp = within(tags, 0, () => ReadDateTime(tags));
    const datum = within(tags, 1, (): LogValue => {
        // Status and time change are tested before `readValue`, which has no case for either.
        if (tags.key === CONTEXT) return ReadLogStatus(tags);
        return tags.key === CONTEXT + timeChangeTag ? { kind: 'time-change', value: Real(tags) } : readValue(tags);
    });
    // Only a Trend Log's record goes on with status flags, and they are optional.
    if (recordType !== 'log' || tags.key !== CONTEXT + 2) return { timestamp, datum };
    const [inAlarm = false, fault = false, overridden = false, outOfService = false] = BitString(tags);
    return { timestamp, datum, statusFlags: { inAlarm, fault, overridden, outOfService } };
}

function readAck(tags: TagReader): ReadRangeRecords | null {
    const [objectType, objectInstance] = ObjectIdentifier(tags, CONTEXT);
    const kind = logKinds[objectType];
    if (!kind || Unsigned(tags, CONTEXT + 1) !== PROPERTY.LOG_BUFFER) return null;
    // The array index is optional; its value is passed over.
    if (tags.key === CONTEXT + 2) tags.enter();
    const flags = BitString(tags, CONTEXT + 3);
    const [firstItem = false, lastItem = false, moreItems = false] = flags;
    // The properties below are evaluated from top to bottom and each moves the reader, so item
    // count, records and sequence number must keep this order.
    return {
        recordType: kind.recordType,
        objectType,
        objectInstance,
        itemCount: Unsigned(tags, CONTEXT + 4),
        records: within(tags, 5, () => allOf(tags, () => ReadLogRecord(tags, kind))),
        ...(flags.length > 0 && { resultFlags: { firstItem, lastItem, moreItems } }),
        ...(tags.key === CONTEXT + 6 && { firstSequenceNumber: Unsigned(tags) }),
    };
}

/** Null for all but the ReadRange-ACK of a log, and for one with a record that can't be read: never a part of it. */
export function DecodeReadRangeRecords(apdu: Uint8Array): ReadRangeRecords | null {
    const [first = 0] = apdu;
    // A segmented ACK has two more octets, sequence number and window size, before the service:
    // 0x30 puts it at 2, 0x38 at 4.
    const serviceAt = first & SEGMENTED ? 4 : 2;
    if (first >> 4 !== COMPLEX_ACK || apdu[serviceAt] !== READ_RANGE) return null;
    try {
        return readAck(new TagReader(apdu, serviceAt + 1));
    } catch (error) {
        // Only malformed data means null; any other error is a fault in the program and goes on to
        // the caller.
        if (error instanceof DecodeError) return null;
        throw error;
    }
}

export function ReadRangeRecordsAsDecodeTree({ records }: ReadRangeRecords): PacketNode {
    const setFlags = (flags: object) => Object.entries(flags).flatMap(([name, isSet]) => (isSet ? name : []));
    return {
        Record: records.map(({ timestamp, datum, statusFlags }) => ({
            Timestamp: { _text: timestamp },
            Value: { _text: LogValueText(datum) },
            ...(statusFlags && { StatusFlags: { _text: setFlags(statusFlags).join(', ') || 'normal' } }),
        })),
    };
}

/**
 * Looks for the name anywhere in the data, however deep. `null` also counts as an object here, but
 * its text "null" doesn't match.
 */
export function StackLeftItemDataUndecoded(itemData: unknown): boolean {
    return typeof itemData === 'object' && JSON.stringify(itemData).includes('UnknownAPDU');
}
