import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { DateTime } from '../Properties/LocalTime';
import { secondsOf } from '../Properties/LocalTime';
import { selectItems, type Range } from './Ranges';
import { RecordBuffer } from './RecordBuffer';

const SIZE = 600;

/** Each record is a second after the one before it. */
function momentOf(sequence: number): DateTime {
    return {
        date: { year: 126, month: 9, day: 17, weekday: 4 },
        time: { hour: 10, minute: Math.floor(sequence / 60), second: sequence % 60, hundredths: 0 },
    };
}

/** Holds its sequence number in the first two octets, and up to 30 more. */
function recordOf(sequence: number): Uint8Array {
    const octets = new Uint8Array(2 + ((sequence * 7) % 31));
    new DataView(octets.buffer).setUint16(0, sequence);
    return octets;
}

function logOf(records: number): RecordBuffer {
    const log = new RecordBuffer(SIZE);
    for (let sequence = 1; sequence <= records; sequence++) log.append(recordOf(sequence), secondsOf(momentOf(sequence))!);
    return log;
}

/** What a reply holds, told by its octets alone. */
function sequencesOf(itemData: Uint8Array): number[] {
    const view = new DataView(itemData.buffer, itemData.byteOffset);
    const sequences: number[] = [];
    for (let at = 0; at < itemData.length; at += recordOf(sequences.at(-1)!).length) sequences.push(view.getUint16(at));
    return sequences;
}

type Way = 'byPosition' | 'bySequenceNumber' | 'byTime';

function rangeFrom(way: Way, log: RecordBuffer, sequence: number, count: number): Range {
    if (way === 'byPosition') return { byPosition: { referenceIndex: sequence - log.firstSequenceNumber + 1, count } };
    if (way === 'bySequenceNumber') return { bySequenceNumber: { referenceSequenceNumber: sequence, count } };
    // The reference itself is not among the records newer or older than it.
    return { byTime: { referenceTime: momentOf(sequence - Math.sign(count)), count } };
}

describe('a range of a log', () => {
    it('gives each record once to whoever pages through it, in any way and with any room', () => {
        fc.assert(
            fc.property(
                fc.constantFrom<Way>('byPosition', 'bySequenceNumber', 'byTime'),
                fc.integer({ min: 1, max: 3 * SIZE }),
                fc.integer({ min: 32, max: 1400 }),
                fc.integer({ min: 1, max: 100 }),
                fc.boolean(),
                (way, records, room, size, isForward) => {
                    const log = logOf(records);
                    const oldest = Math.max(1, records - SIZE + 1);
                    const read: number[] = [];
                    let flags: boolean[] = [];
                    for (let next = isForward ? oldest : records; next >= oldest && next <= records;) {
                        const page = selectItems(rangeFrom(way, log, next, isForward ? size : -size), log, room);
                        const sequences = sequencesOf(page.itemData);
                        flags = page.resultFlags;
                        expect(page.itemCount).toBe(sequences.length);
                        expect(page.itemData.length).toBeLessThanOrEqual(room);
                        if (way !== 'byPosition') expect(page.firstSequenceNumber).toBe(sequences[0]);
                        if (isForward) read.push(...sequences);
                        else read.unshift(...sequences);
                        next = isForward ? sequences.at(-1)! + 1 : sequences[0]! - 1;
                    }
                    expect(read).toEqual(Array.from({ length: records - oldest + 1 }, (_, at) => oldest + at));
                    expect(flags[isForward ? 1 : 0]).toBe(true);
                },
            ),
        );
    });

    it('tells whether it reaches an end of the log and whether the reply held all of it', () => {
        const log = logOf(1000);
        const asked = (range: Range, room = 1400) => {
            const { resultFlags, itemData, firstSequenceNumber } = selectItems(range, log, room);
            const sequences = sequencesOf(itemData);
            return [resultFlags.map(Number).join(''), sequences[0], sequences.at(-1), firstSequenceNumber];
        };
        expect(asked(undefined)).toEqual(['101', 401, 482, undefined]);
        expect(asked({ byPosition: { referenceIndex: 600, count: 5 } })).toEqual(['010', 1000, 1000, undefined]);
        expect(asked({ bySequenceNumber: { referenceSequenceNumber: 399, count: 5 } })).toEqual(['100', 401, 403, 401]);
        expect(asked({ bySequenceNumber: { referenceSequenceNumber: 500, count: -50 } }, 100)).toEqual(['001', 496, 500, 496]);
        expect(asked({ bySequenceNumber: { referenceSequenceNumber: 1, count: 5 } })).toEqual([
            '000',
            undefined,
            undefined,
            undefined,
        ]);
    });
});
