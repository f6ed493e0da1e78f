/*
 * Answers ranges of list properties and of logs, whose records are kept here beside the object.
 * `RecordValue` fills a log and updates its counters, from which the sequence numbers are later
 * derived. A read finds the reference item, cuts out what was asked for, and then drops what
 * exceeds the device's APDU size. Writing 0 to the record count empties the log.
 */
import { encode } from '../../../src/Platform/BACnetStack/Codec/Type';
import { logRecord } from '../../../src/Platform/BACnetStack/Types/Logs';
import type { PlayedDevice } from '../PlayedDevice';
import type { PlayedObject } from '../PlayedObject';
import type { RequestOf, SiteService } from '../Service';
import { dateOf, joined, propertyNumber, Refusal, timeOf } from '../Values';

const LOG_BUFFER = propertyNumber('log-buffer');
/** What an answer needs beside its items. */
const HEADER_OCTETS = 32;

interface Item {
    octets: Uint8Array;
    /**
     * Set for log records; plain list elements have none, so they can't be found by time.
     */
    at?: Date;
}
type Range = RequestOf<'readRange'>['range'];

/** Oldest first. They outlast a restart, as on a real device. */
const buffers = new WeakMap<PlayedObject, Item[]>();

/** Adds a Real to a Trend Log. One that holds its "buffer-size" drops its oldest record. */
export function RecordValue(log: PlayedObject, value: number, at = new Date()): void {
    const record = {
        timestamp: { date: dateOf(at), time: timeOf(at) },
        logDatum: { realValue: value },
        statusFlags: [false, false, false, false],
    };
    const before = buffers.get(log);
    // With a "buffer-size" of 3, the fourth record pushes out the first: 3 items remain while the
    // total below becomes 4.
    const items = [...(before ?? []), { octets: encode(logRecord, record), at }].slice(-Number(log.get('buffer-size')));
    buffers.set(log, items);
    log.set('record-count', items.length);
    log.set('total-record-count', (before ? Number(log.get('total-record-count')) : 0) + 1);
}

/** A peer empties a log by writing 0 to its Record_Count. */
function clearLog(object: PlayedObject): void {
    // The total stays as it is, so the numbering goes on after the log is emptied.
    if (buffers.has(object) && object.get('record-count') === 0) buffers.set(object, []);
}

/** The index of the item that the range starts or ends at, and its count. */
function referenceOf(range: Range, items: Item[], firstSequenceNumber: number): [index: number, count: number] {
    if (!range) return [0, items.length];
    // Positions count from 1, indexes from 0.
    if ('byPosition' in range) return [range.byPosition.referenceIndex - 1, range.byPosition.count];
    if ('bySequenceNumber' in range)
        return [range.bySequenceNumber.referenceSequenceNumber - firstSequenceNumber, range.bySequenceNumber.count];
    const { referenceTime, count } = range.byTime;
    const { date, time } = referenceTime;
    const moment = new Date(
        date.year + 1900,
        date.month - 1,
        date.day,
        time.hour,
        time.minute,
        time.second,
        time.hundredths * 10,
    );
    // Both comparisons are strict, so a record at the very moment is not included. If none
    // matches, the index is -1 and the answer is empty.
    return [
        count < 0 ? items.findLastIndex(({ at }) => at && at < moment) : items.findIndex(({ at }) => at && at > moment),
        count,
    ];
}

function readRange(device: PlayedDevice, { range, ...property }: RequestOf<'readRange'>) {
    const object = device.object(property.objectIdentifier);
    const isLog = property.propertyIdentifier === LOG_BUFFER && object.has('total-record-count');
    if (!isLog && range && !('byPosition' in range)) throw new Refusal('property', 'datatype-not-supported');
    const items: Item[] = isLog
        ? (buffers.get(object) ?? [])
        : object.elements(property.propertyIdentifier).map(octets => ({ octets }));
    const { sequenceNumbersAhead = 0, keepsOldestRecords = false } = device.traits;
    // The newest record bears the total as its number: with a total of 10 and 4 items they are 7
    // to 10, before the trait shifts them.
    const firstSequenceNumber = isLog ? Number(object.get('total-record-count')) - items.length + 1 + sequenceNumbersAhead : 1;

    const [index, count] = referenceOf(range, items, firstSequenceNumber);
    // A negative count ends at the reference: index 5 with -3 takes items 3 to 5. `Math.max` keeps
    // a start before the first item from counting from the end.
    const asked = !items[index]
        ? []
        : count < 0
          ? items.slice(Math.max(0, index + count + 1), index + 1)
          : items.slice(index, index + count);
    // What doesn't fit is left out at the end far from the reference.
    const fromEnd = count < 0 && !keepsOldestRecords;
    // Lets the filter begin at the reference; `asked` is a copy, so the log keeps its order.
    if (fromEnd) asked.reverse();
    let room = device.traits.maxApdu - HEADER_OCTETS;
    // Once below zero, `room` never recovers, so no smaller item slips in after a gap: room 10
    // with items of 6, 5 and 2 octets sends only the first.
    const sent = asked.filter(({ octets }) => (room -= octets.length) >= 0);
    if (fromEnd) sent.reverse();

    const [first] = sent;
    // First item, last item, more items. The first two compare identity, so equal octets elsewhere
    // in the list don't count.
    return {
        ...property,
        resultFlags: [!!first && first === items[0], !!first && sent.at(-1) === items.at(-1), sent.length < asked.length],
        itemCount: sent.length,
        itemData: joined(sent.map(({ octets }) => octets)),
        firstSequenceNumber: first && range && !('byPosition' in range) ? firstSequenceNumber + items.indexOf(first) : undefined,
    };
}

export default {
    confirmed: { readRange },
    setUp: device => void device.on('change', clearLog),
} satisfies SiteService;
