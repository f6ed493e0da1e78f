/*
 * Runs Trend Logs on a test site whose clock is moved by hand, and compares the records read back
 * with an exact list of times and values. Most cases build their own site with `siteWith`, choose
 * polling or change logging, let seconds pass with `site.after`, and then read the log through
 * `outline`. The wrapped log is the exception: one site is filled while the suite is being set up,
 * and its cases share it, so they may read but must not alter it. The expected times depend on the
 * clock starting at a full hour and on the order in which calls and seconds follow each other.
 */
import { describe, expect, it } from 'vitest';
import { listOf } from '../../Codec/Constructed';
import { boolean, unsigned } from '../../Codec/Primitives';
import { decode, encode } from '../../Codec/Type';
import { logRecord } from '../../Types/Logs';
import { tsharkDecode } from '../../testing/Tshark';
import type { Range } from '../Logs/Ranges';
import { dateTimeOf, secondsOf, type DateTime } from '../Properties/LocalTime';
import { pageOf, recordsOf } from '../testing/LogPages';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const LOG_ENABLE = 133;
const RECORD_COUNT = 141;
const TOTAL_RECORD_COUNT = 145;
const PRESENT_VALUE = 85;
const STATUS_FLAGS = 111;

const trendLog = { type: 20, instance: 1 };
const room = { type: 2, instance: 1 };
const logged = [room.type, room.instance, PRESENT_VALUE, false, 0] as const;

/** A device with a value of 20 that is logged, on the next full hour of its clock. */
function siteWith(bufferSize: number): Site {
    // The logged value lives in this table and can be changed there at any time. The entry 22 is
    // the step of 1 by which the change tests expect a value to have moved before it is logged
    // again.
    const site = new Site({ '2,1': { [PRESENT_VALUE]: 20, 81: false, 22: 1, 28: 'Room' } });
    for (const service of [15, 35, 45]) site.functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
    expect(site.functions.AddTrendLogObject(DEVICE_INSTANCE, 1, ...logged, bufferSize)).toBe(true);
    // Half past the hour moves the clock 1800 seconds on; a clock already at a full hour moves a
    // whole 3600. Either way minutes and seconds start at zero, which the expected outlines rely
    // on.
    site.after(3600 - (site.wire.time % 3600));
    return site;
}

/**
 * Parts are not padded, so a full hour reads `16:0:0`.
 */
const timeOf = ({ timestamp: { time } }: { timestamp: DateTime }) => `${time.hour}:${time.minute}:${time.second}`;

/** The records of the Trend Log in short. */
function outline(site: Site): string[] {
    return recordsOf(site, trendLog, logRecord).map(record => {
        // A datum is a choice with a single key, so its first entry gives both the kind and the
        // value.
        const [[kind, value]] = Object.entries(record.logDatum) as [[string, unknown]];
        // Flags and bit strings are arrays of booleans and become digits: `[true, false, false]`
        // gives `100`. Octets are a `Uint8Array`, which is no array here, so JSON shows them as an
        // object with their positions as keys.
        const shown = Array.isArray(value) ? value.map(Number).join('') : JSON.stringify(value);
        return `${timeOf(record)} ${kind} ${shown}`;
    });
}

const write = (site: Site, objectIdentifier: { type: number; instance: number }, property: number, value: Uint8Array) =>
    site.ask('writeProperty', { objectIdentifier, propertyIdentifier: property, propertyValue: value });

/**
 * The table has to change before `UpdateValue` is called, because the log looks the value up again
 * after the report instead of receiving it with the call.
 */
function setValue(site: Site, value: number, property = PRESENT_VALUE): void {
    site.table.table['2,1']![property] = value;
    site.functions.UpdateValue(DEVICE_INSTANCE, room.type, room.instance, property);
}

describe('a polled Trend Log', () => {
    it('takes a record each interval, one after a long gap, and the error while its property is gone', () => {
        const site = siteWith(10);
        // The interval is in hundredths of a second, so 1000 is a record each 10 seconds.
        expect(site.functions.SetTrendLogTypeToPolled(DEVICE_INSTANCE, 20, 1, true, false, 1000)).toBe(true);
        site.after(15);
        // The clock jumps without the seconds between being run. The record planned for 16:0:20 is
        // taken late at 18:0:15, and the next is planned from there for 18:0:25, when the logged
        // object is already gone.
        site.wire.time += 7200;
        site.after(5);
        site.functions.RemoveObject(DEVICE_INSTANCE, room.type, room.instance);
        site.after(10);
        expect(outline(site)).toEqual([
            '16:0:0 realValue 20',
            '16:0:10 realValue 20',
            '18:0:15 realValue 20',
            '18:0:25 failure {"errorClass":1,"errorCode":31}',
        ]);
        // The new log under the same instance gets no logging type. It must stay empty for a
        // minute, which also shows that the timer of the removed log has ended with it.
        site.functions.RemoveObject(DEVICE_INSTANCE, trendLog.type, trendLog.instance);
        expect(site.functions.AddTrendLogObject(DEVICE_INSTANCE, 1, ...logged, 10)).toBe(true);
        site.after(60);
        expect(outline(site)).toEqual([]);
    });

    it('notes when it is switched and cleared, and stops with its last place when it is to stop when full', () => {
        const site = siteWith(5);
        // The log starts disabled, and this first setting must leave no status record behind.
        site.functions.SetTrendLogTypeToPolled(DEVICE_INSTANCE, 20, 1, false, true, 1000);
        site.after(20);
        expect(outline(site)).toEqual([]);
        expect(write(site, trendLog, LOG_ENABLE, encode(boolean, true))).toBe('SimpleAck');
        site.after(60);
        // Of the five places, one goes to the note of switching on and three to values. The last
        // place is kept for the note that the log has stopped, so no fourth value appears at
        // 16:0:50.
        const full = [
            '16:0:20 logStatus 000',
            '16:0:20 realValue 20',
            '16:0:30 realValue 20',
            '16:0:40 realValue 20',
            '16:0:50 logStatus 100',
        ];
        expect(outline(site)).toEqual(full);
        expect(write(site, trendLog, LOG_ENABLE, encode(boolean, true))).toMatch(/object.*logBufferFull/);
        // The record count takes a write of 0, which clears the log, but not 3; the refused write
        // must leave the records alone.
        expect(write(site, trendLog, RECORD_COUNT, encode(unsigned, 3))).toMatch(/valueOutOfRange/);
        expect(outline(site)).toEqual(full);
        // Changing the interval with the enable flag set must not restart a log that stopped
        // because it was full.
        expect(site.functions.SetTrendLogTypeToPolled(DEVICE_INSTANCE, 20, 1, true, true, 500)).toBe(true);
        site.after(60);
        expect(outline(site)).toEqual(full);

        expect(write(site, trendLog, RECORD_COUNT, encode(unsigned, 0))).toBe('SimpleAck');
        expect(write(site, trendLog, LOG_ENABLE, encode(boolean, true))).toBe('SimpleAck');
        // Clearing leaves a note of its own, `110`: still disabled, and now emptied as well.
        // Switching on then adds `000` and the first value, all in the same second because no time
        // passes between.
        expect(outline(site)).toEqual(['16:2:20 logStatus 110', '16:2:20 logStatus 000', '16:2:20 realValue 20']);
        // After the clearing, a read from sequence number 1 must still find all three records.
        expect(pageOf(site, trendLog, { bySequenceNumber: { referenceSequenceNumber: 1, count: 9 } }).itemCount).toBe(3);
    });
});

describe('a Trend Log of changes', () => {
    it('takes what a subscriber would be told: the first value, a new state, and a value that has moved far enough', () => {
        const site = siteWith(10);
        expect(site.functions.SetTrendLogTypeToCOV(DEVICE_INSTANCE, 20, 1, true, false, false, 0)).toBe(true);
        site.after(1);
        // Comparison is with the last value logged, not the last one seen. From 20, the values 20
        // and 20.5 are too near and 21 is logged; from 21, 21.9 is too near and 22.5 is logged.
        for (const value of [20, 20.5, 21, 21.9, 22.5]) {
            setValue(site, value);
            site.after(1);
        }
        // The value stays at 22.5 here, so the fourth record can only come from the changed state.
        site.table.table['2,1']![81] = true;
        setValue(site, 0b0001, STATUS_FLAGS);
        site.after(1);
        expect(outline(site)).toEqual([
            '16:0:0 realValue 20',
            '16:0:3 realValue 21',
            '16:0:5 realValue 22.5',
            '16:0:6 realValue 22.5',
        ]);
        expect(recordsOf(site, trendLog, logRecord).map(({ statusFlags }) => statusFlags![3])).toEqual([
            false,
            false,
            false,
            true,
        ]);
    });

    it('keeps values of every datatype, and the error for one that no record holds', () => {
        const site = siteWith(10);
        // A text has no choice of its own in a record and is kept as encoded octets: for `On`, 115
        // is 0x73, a character string of three octets, followed by 0 for the character set and the
        // two letters. The text of 300 characters is too long for that and leaves an error in its
        // place.
        const kept: [type: number, value: unknown, outline: string][] = [
            [3, 1, 'enumeratedValue 1'],
            [19, 2, 'unsignedValue 2'],
            [45, -7, 'signedValue -7'],
            [39, '101', 'bitstringValue 101'],
            [40, 'On', 'anyValue {"0":115,"1":0,"2":79,"3":110}'],
            [40, 'x'.repeat(300), 'failure {"errorClass":2,"errorCode":134}'],
        ];
        const shown = kept.map(([type, value], at) => {
            site.table.table[`${type},${at}`] = { [PRESENT_VALUE]: value };
            site.functions.AddObject(DEVICE_INSTANCE, type, at);
            // The log keeps instance 1 throughout, so the one from the previous round has to go
            // before a new reference can be given.
            site.functions.RemoveObject(DEVICE_INSTANCE, trendLog.type, trendLog.instance);
            site.functions.AddTrendLogObject(DEVICE_INSTANCE, 1, type, at, PRESENT_VALUE, false, 0, 10);
            site.functions.SetTrendLogTypeToPolled(DEVICE_INSTANCE, 20, 1, true, false, 1000);
            site.after(1);
            // Dropping the first word removes the time, which moves on with each round.
            return outline(site)[0]!.split(' ').slice(1).join(' ');
        });
        expect(shown).toEqual(kept.map(([, , outline]) => outline));
    });
});

describe('a log that has wrapped', () => {
    // This runs while the suite is collected, before any of its cases, because the expected times
    // below are read from the finished log.
    const site = siteWith(300);
    site.functions.SetTrendLogTypeToPolled(DEVICE_INSTANCE, 20, 1, true, false, 100);
    // At one record a second, 400 seconds overfill the 300 places, so the oldest records have been
    // overwritten.
    site.after(400);
    // With collection ended, positions and sequence numbers stay put while the pages are read.
    site.functions.SetTrendLogTypeToPolled(DEVICE_INSTANCE, 20, 1, false, false, 100);
    const all = Array.from({ length: 300 }, (_, at) => {
        const { itemData } = pageOf(site, trendLog, { byPosition: { referenceIndex: at + 1, count: 1 } });
        return secondsOf(decode(logRecord, itemData).timestamp)!;
    });
    const total = site.ask('readProperty', { objectIdentifier: trendLog, propertyIdentifier: TOTAL_RECORD_COUNT });
    // Sequence numbers go on counting over overwritten records, so a record's number is its
    // position plus this. With a total of 401, for instance, 101 are gone and position 1 has
    // number 102.
    const dropped = Number(/UnsignedInteger:(\d+)/.exec(total)![1]) - all.length;

    const ways: Record<string, (next: { position: number; sequence: number; time: DateTime }, count: number) => Range> = {
        position: ({ position }, count) => ({ byPosition: { referenceIndex: position, count } }),
        'sequence number': ({ sequence }, count) => ({ bySequenceNumber: { referenceSequenceNumber: sequence, count } }),
        time: ({ time }, count) => ({ byTime: { referenceTime: time, count } }),
    };
    // The longest answer in octets that each APDU code permits. Small answers force many short
    // pages, large ones few long pages.
    const longest: Record<number, number> = { 0: 50, 3: 480, 5: 1476 };

    it.each(
        Object.keys(ways).flatMap(way =>
            Object.keys(longest).flatMap(code => [1, -1].map(step => [way, Number(code), step] as const)),
        ),
    )('gives each record once, read by %s in APDUs of code %i in steps of %i', (way, code, step) => {
        const read: number[] = [];
        const isForward = step > 0;
        let position = isForward ? 1 : 300;
        // A read by time leaves out the reference time itself, so the start lies one second
        // outside the log: before the first record going forward, after the last going backward.
        let time = dateTimeOf(all[position - 1]! - step);
        while (position >= 1 && position <= 300) {
            const page = pageOf(site, trendLog, ways[way]!({ position, sequence: position + dropped, time }, 100 * step), code);
            // The request asks for 100 records, but the page holds as many as fit the APDU, so
            // progress is counted by what came back.
            const records = decode(listOf(logRecord), page.itemData);
            const times = records.map(({ timestamp }) => secondsOf(timestamp)!);
            // Records within a page run from old to new in both directions. Going backward, whole
            // pages are therefore put in front, without reversing them.
            if (isForward) read.push(...times);
            else read.unshift(...times);
            expect(page.apduLength).toBeLessThanOrEqual(longest[code]!);
            position += step * page.itemCount;
            // The next page continues from the newest record of this one going forward, or from
            // the oldest going backward. An empty page has neither and throws here, instead of
            // repeating the same request forever.
            time = records.at(isForward ? -1 : 0)!.timestamp;
        }
        expect(read).toEqual(all);
    });

    it('reads the same to another decoder', () => {
        const { itemCount } = pageOf(site, trendLog);
        const [judgement] = tsharkDecode(site.answers.slice(-1));
        expect(judgement!.complaints).toEqual([]);
        // One such line per item also means that the page holds no status record, which would make
        // the counts differ.
        expect(judgement!.lines.filter(line => line === 'real value: 20.000000 (Real)').length).toBe(itemCount);
    });
});

describe('a Trend Log that is rebuilt', () => {
    /** What the system reads and hands back, area by area. */
    function copyOf({ functions }: Site): [timestamp: bigint, type: number, datum: Buffer, flags: Buffer][] {
        const copies: [bigint, number, Buffer, Buffer][] = [];
        for (let offset = 0, more = true; more; offset++) {
            // The buffers are made anew for each offset because the copies keep views into them;
            // shared ones would be overwritten by the next record.
            const [timestamp, type, datum, datumLength] = [8, 1, 256, 4].map(size => Buffer.alloc(size)) as Buffer[];
            const [flags, flagsLength, moreArea] = [4, 4, 1].map(size => Buffer.alloc(size)) as Buffer[];
            // A read without a record leaves the type untouched, so a value still at 0xff marks
            // the end, even for an empty log.
            type!.writeUInt8(0xff);
            functions.ReadTrendLogRecord(
                DEVICE_INSTANCE,
                1,
                offset,
                timestamp!,
                type!,
                datum!,
                datumLength!,
                256,
                flags!,
                flagsLength!,
                4,
                moreArea!,
            );
            if (type![0] === 0xff) break;
            copies.push([
                timestamp!.readBigInt64LE(),
                type![0]!,
                datum!.subarray(0, datumLength!.readUInt32LE()),
                flags!.subarray(0, flagsLength!.readUInt32LE()),
            ]);
            more = moreArea![0] === 1;
        }
        return copies;
    }

    it('takes its newest records back as they were, before those that it collects from then on', () => {
        const site = siteWith(10);
        const { functions, table } = site;
        functions.SetTrendLogTypeToPolled(DEVICE_INSTANCE, 20, 1, true, false, 1000);
        site.after(15);
        // Switching off and on puts status records among the values, and the undefined value that
        // follows adds a reading without a usable value, so that more than plain numbers has to
        // survive the copying.
        write(site, trendLog, LOG_ENABLE, encode(boolean, false));
        write(site, trendLog, LOG_ENABLE, encode(boolean, true));
        table.table['2,1']![PRESENT_VALUE] = undefined;
        site.after(10);
        table.table['2,1']![PRESENT_VALUE] = 23.5;
        site.after(10);
        const before = outline(site);
        const copies = copyOf(site);
        expect(copies.length).toBe(before.length);

        functions.RemoveObject(DEVICE_INSTANCE, trendLog.type, 1);
        functions.AddTrendLogObject(DEVICE_INSTANCE, 1, ...logged, 5);
        functions.SetTrendLogTypeToPolled(DEVICE_INSTANCE, 20, 1, true, false, 1000);
        expect(copyOf(site)).toEqual([]);
        // The copies go in before the clock moves: setting the type has merely planned the first
        // poll, so they come before it. Four of them and that one new record exactly fill the five
        // places.
        for (const [timestamp, type, datum, flags] of copies.slice(-4)) {
            expect(
                functions.InsertTrendLogRecord(DEVICE_INSTANCE, 1, timestamp, type, datum, datum.length, flags, flags.length),
            ).toBe(true);
        }
        site.after(1);
        expect(outline(site)).toEqual([...before.slice(-4), expect.stringMatching(/realValue 23.5/)]);
    });
});
