/*
 * Checks when a Schedule writes to the objects it refers to, and with which value and priority.
 * The first suite runs a server through a whole year on a clock of its own and compares the writes
 * with a small independent model. The second uses a Site with one Schedule and changes it by setup
 * functions or by writeProperty requests, looking at the writes, at what is handed over for saving
 * and at the errors. In both, the table of hosted objects collects the writes, and nothing happens
 * until the test moves the clock and lets the server work.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { encodeApplicationValue } from '../../Codec/ApplicationValue';
import { encode, type ValueOf } from '../../Codec/Type';
import type { Transport } from '../../Engine/Contracts';
import { dailySchedule, dateRange, specialEvent } from '../../Types/Schedules';
import { judge } from '../../testing/Judge';
import { createServer, type HostedFunctions } from '../index';
import { dateOf, dateRangeOf } from '../Properties/CalendarEntries';
import { HostedTable, type SetterCall } from '../testing/HostedTable';
import { DEVICE_INSTANCE, Site } from '../testing/Site';

const SCHEDULE = 17;
const WEEKLY = 123;
const EXCEPTIONS = 38;
const EFFECTIVE_PERIOD = 32;
/**
 * Wildcard for the month, day and weekday of a date; the year has 0 for this. An hour has no
 * wildcard here: the last test expects a time with it to be refused.
 */
const ANY = 255;
const real = (value: number) => encodeApplicationValue({ datatype: 4, value });
const shown = ({ name, values, object, priority }: SetterCall) =>
    `${object} ${name === 'Null' ? 'null' : String(values[0])} @${priority}`;
/**
 * Builds new objects at each call, down to the 16 slots of property 87, so that no test or object
 * shares a slot with another.
 */
const commandable = () => ({ 85: 0, 87: Array.from({ length: 16 }, () => ({ isNull: true, value: 0 })), 104: 0 });

describe('a Schedule over a year', () => {
    const YEAR = 2025;
    // Midnight on 1 January in a zone one hour ahead of UTC, which matches the offset of -60 that
    // the device gets below.
    const START = Date.UTC(YEAR, 0, 1) / 1000 - 3600;
    // Summer time begins and ends at 01:00 UTC on the last Sunday of March and of October; the end
    // is exclusive.
    const SUMMER = [Date.UTC(YEAR, 2, 30, 1) / 1000, Date.UTC(YEAR, 9, 26, 1) / 1000] as const;
    type Entry = [minute: number, value: number | null];
    interface Period {
        build: unknown[];
        includes(day: Date): boolean;
    }

    /** mulberry32 */
    function randomly(seed: number): (below: number) => number {
        // A fixed seed gives the same schedule in each run, so a failure can be repeated.
        let state = seed;
        return below => {
            state = (state + 0x6d2b79f5) | 0;
            let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
            mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
            // The unsigned shift and the division give a fraction from 0 up to but not including
            // 1, so the result lies between 0 and below - 1.
            return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32) * below);
        };
    }

    // Sunday is 0 in JavaScript and 7 in the schedule's dates; Monday is 1 in both.
    const weekday = (day: Date) => day.getUTCDay() || 7;

    /** Each kind of period that an exception can have, with what it means in plain words. */
    function randomPeriod(below: (limit: number) => number): Period {
        // A day of at most 28 exists in all months, so Date.UTC never rolls over into the next
        // one.
        const [month, date] = [1 + below(12), 1 + below(28)];
        const day = 1 + below(7);
        const first = new Date(Date.UTC(YEAR, month - 1, date));
        // From 0 to 19 days later: the range may be a single day, and one that begins in late
        // December may end in the next year.
        const last = new Date(first.getTime() + below(20) * 86400_000);
        const periods: Period[] = [
            {
                build: [0, 0, month, ANY, day, 0, ANY, ANY, ANY],
                includes: each => each.getUTCMonth() + 1 === month && weekday(each) === day,
            },
            {
                build: [0, YEAR, month, date, ANY, 0, ANY, ANY, ANY],
                includes: each => each.getTime() === first.getTime(),
            },
            {
                build: [
                    ...[1, YEAR, month, date, ANY],
                    ...[last.getUTCFullYear(), last.getUTCMonth() + 1, last.getUTCDate(), ANY],
                ],
                // Both ends belong to the range.
                includes: each => first <= each && each <= last,
            },
            {
                build: [2, ANY, ANY, 6, day, ANY, ANY, ANY, ANY],
                // The 6 selects the last seven days of a month. A day is one of them if a week
                // later falls in another month: 25 March leads to 1 April and counts, 24 March
                // leads to 31 March and doesn't.
                includes: each =>
                    weekday(each) === day && new Date(each.getTime() + 7 * 86400_000).getUTCMonth() !== each.getUTCMonth(),
            },
        ];
        return periods[below(periods.length)]!;
    }

    it('equals a plain model minute by minute, and writes only what is new', () => {
        const below = randomly(1);
        // Gives 0 to most entries in order of time, about a fifth of them null. Two may fall on
        // the same minute; the stable sort keeps their order, and the model then takes the later
        // one.
        const randomDay = (most: number): Entry[] =>
            Array.from({ length: below(most + 1) }, (): Entry => [below(1440), below(5) === 0 ? null : below(4)]).sort(
                ([one], [other]) => one - other,
            );
        const weekly = Array.from({ length: 7 }, () => randomDay(5));
        // With 25 exceptions and 16 priorities some must share a priority, so the rule for ties is
        // tested too.
        const exceptions = Array.from({ length: 25 }, () => ({
            period: randomPeriod(below),
            priority: 1 + below(16),
            entries: randomDay(3),
        }));
        const [from, to] = [new Date(Date.UTC(YEAR, 0, 5)), new Date(Date.UTC(YEAR, 11, 20))];

        // The transport reads this variable through its closures, so the loop below moves the
        // server's clock just by changing it.
        let time = START;
        const transport = { now: () => time, elapsed: () => time, log: () => {} } as Partial<Transport> as Transport;
        const { functions, requests } = createServer(transport);
        // Kept in a variable because the loop switches property 24, the summer time flag, while
        // the server runs.
        const device: Record<number, unknown> = { 119: -60, 24: false };
        const table = new HostedTable({ [`8,${DEVICE_INSTANCE}`]: device, '2,1': commandable() }, functions);
        functions.AddDevice(DEVICE_INSTANCE);
        buildSchedule(functions, weekly, exceptions);
        functions.SetScheduleEffectivePeriod(DEVICE_INSTANCE, 1, YEAR, 1, 5, YEAR, 12, 20);
        // The referenced object is added after the Schedule, which has to cope with a target that
        // isn't there yet.
        functions.AddObject(DEVICE_INSTANCE, 2, 1);
        for (const property of [85, 87, 104]) functions.SetPropertyEnabled(DEVICE_INSTANCE, 2, 1, property, true);
        functions.SetPropertyWritable(DEVICE_INSTANCE, 2, 1, 85, true);

        // The result has three cases: undefined before the first entry of the day, null when the
        // latest entry releases, and otherwise a number.
        const latest = (entries: readonly Entry[], minute: number) => entries.filter(([at]) => at <= minute).at(-1)?.[1];
        // A lower number takes precedence. The sort is stable, so among equal priorities the
        // exception that was added first wins.
        const exceptionsOf = (day: Date) =>
            exceptions.filter(({ period }) => period.includes(day)).sort((one, other) => one.priority - other.priority);
        // An exception counts only while its latest entry is a number; before its first entry or
        // after a null the next one is asked, and finally the weekly schedule. There a null stays
        // null, while no entry yet means the default of 16. For example, an exception with 3 at
        // 10:00 and null at 12:00 gives 3 at 11:00 and the usual value at 12:30.
        const model = (day: Date, today: typeof exceptions, minute: number): number | null => {
            const special = today.map(({ entries }) => latest(entries, minute)).find(value => typeof value === 'number');
            const usual = latest(weekly[weekday(day) - 1]!, minute);
            return special ?? (usual === undefined ? 16 : usual);
        };

        const expected: string[] = [];
        const written: string[] = [];
        let last: number | null | undefined;
        // A placeholder outside the effective period. It has the same day of the month as 1
        // January, so the first refresh comes on 2 January, still before the period begins on the
        // 5th.
        let [day, today] = [new Date(0), exceptionsOf(new Date(0))];
        for (; time < START + 366 * 86400; time += 60) {
            const isSummer = SUMMER[0] <= time && time < SUMMER[1];
            device[24] = isSummer;
            // Runs the server until it has no more work for this minute; the clock and the summer
            // time flag must be set before.
            while (requests.tick());
            for (const call of table.written.splice(0)) written.push(`${time} ${shown(call)}`);

            // Shifted by the offset so that the UTC getters return local time. When summer time
            // ends, local time goes back from 03:00 to 02:00 and the model passes through that
            // hour twice, as the server must.
            const local = new Date((time + (isSummer ? 7200 : 3600)) * 1000);
            if (local.getUTCDate() !== day.getUTCDate()) {
                // Cut to midnight, since the periods compare whole days and a time of day would
                // miss the single dates and the last day of a range.
                day = new Date(Math.floor(local.getTime() / 86400_000) * 86400_000);
                today = exceptionsOf(day);
            }
            const value =
                from <= day && day <= to ? model(day, today, local.getUTCHours() * 60 + local.getUTCMinutes()) : undefined;
            // Only a change to a defined value calls for a write. Leaving the effective period
            // writes nothing, but it makes last undefined, so entering it would write even an
            // unchanged value.
            if (value !== last && value !== undefined) expected.push(`${time} 2,1 ${value} @9`);
            last = value;
        }
        // Guards against a random schedule with so few changes that the comparison would prove
        // little.
        expect(expected.length).toBeGreaterThan(500);
        expect(written).toEqual(expected);
    });

    function buildSchedule(
        functions: HostedFunctions,
        weekly: Entry[][],
        exceptions: { period: Period; priority: number; entries: Entry[] }[],
    ): void {
        // Without the parameter types, arguments can be spread from arrays of any length.
        const build = functions as unknown as Record<string, (...values: unknown[]) => unknown>;
        // Splits the minute into hour, minute, second and hundredths, then adds the datatype and
        // value: [605, 3] becomes 10, 5, 0, 0, 4, 0, 3. A null has datatype 0 and no value.
        const at = ([minute, value]: Entry) => [
            ...[Math.floor(minute / 60), minute % 60, 0, 0],
            ...(value === null ? [0, 0, 0] : [4, 0, value]),
        ];
        const place = [DEVICE_INSTANCE, 1];
        build.AddObject!(DEVICE_INSTANCE, SCHEDULE, 1);
        // The array is evaluated from top to bottom, so the calls run in this order. Weekly days
        // count from 0 for Monday, one less than in the model's weekday.
        const answers = [
            build.SetScheduleDefault!(...place, 4, 0, 16),
            build.SetSchedulePriorityForWriting!(...place, 9),
            build.AddScheduleObjectPropertyReference!(...place, 4194303, 2, 1, 85, false, 0),
            ...weekly.flatMap((entries, day) =>
                entries.map(entry => build.AddScheduleWeeklyTimeValue!(...place, day, ...at(entry))),
            ),
            ...exceptions.flatMap(({ period, priority, entries }) => {
                // The returned index is needed to add the entries, so they can't be built before
                // the exception exists.
                const answer = build.AddScheduleExceptionEventWithCalendarEntry!(...place, ...period.build, priority);
                const { success, exceptionIndex } = answer as { success: boolean; exceptionIndex: number };
                return [
                    success,
                    ...entries.map(entry => build.AddScheduleExceptionTimeValue!(...place, exceptionIndex, ...at(entry))),
                ];
            }),
        ];
        // A set of all the answers equals the set of true only if no call failed; otherwise the
        // comparison of the year would be between different schedules.
        expect(new Set(answers)).toEqual(new Set([true]));
    }
});

describe('a Schedule', () => {
    const place = [DEVICE_INSTANCE, 1] as const;
    const objectIdentifier = { type: SCHEDULE, instance: 1 };
    const time = (hour: number, minute = 0) => ({ hour, minute, second: 0, hundredths: 0 });
    const savedOpen = { year: 0, month: ANY, day: ANY };
    // What is handed over for saving names its fields differently from a time on the wire:
    // hundredthSecond here, hundredths in time above.
    const savedTime = (hour: number) => ({ hour, minute: 0, second: 0, hundredthSecond: 0 });
    const day = (...entries: [hour: number, value: Uint8Array][]) =>
        encode(dailySchedule, { daySchedule: entries.map(([hour, value]) => ({ time: time(hour), value })) });
    const always = { calendarEntry: { date: dateOf(0, ANY, ANY) } };
    // One value from midnight on, so the exception is in force for the whole of a day that its
    // period includes.
    const event = (period: ValueOf<typeof specialEvent>['period'], value: number, eventPriority = 5) =>
        encode(specialEvent, { period, listOfTimeValues: [{ time: time(0), value: real(value) }], eventPriority });

    let site: Site;
    let saved: unknown[][];
    beforeEach(() => {
        site = new Site({ '2,1': commandable(), '2,2': commandable() });
        saved = [];
        const { functions } = site;
        for (const service of [15, 16]) functions.SetServiceEnabled(DEVICE_INSTANCE, service, true);
        for (const instance of [1, 2]) functions.SetPropertyWritable(DEVICE_INSTANCE, 2, instance, 85, true);
        // Drops the first three arguments and keeps the property number and its new list, which is
        // what the tests compare.
        functions.RegisterCallbackListChanged((...values: unknown[]) => saved.push(values.slice(3)));
        functions.AddObject(DEVICE_INSTANCE, SCHEDULE, 1);
        functions.SetScheduleDefault(...place, 4, 0, 16);
        // Instance 3 doesn't exist yet, so the Schedule starts with a reference that it can't
        // write; the first test adds the object later.
        for (const instance of [1, 2, 3]) {
            functions.AddScheduleObjectPropertyReference(...place, 4194303, 2, instance, 85, false, 0);
        }
        for (const property of [WEEKLY, EXCEPTIONS]) {
            functions.SetPropertyEnabled(DEVICE_INSTANCE, SCHEDULE, 1, property, true);
        }
    });

    // Lets a second pass, then returns the writes and clears them. A bare call at the start of a
    // test thus discards the initial writes of the default.
    const written = () => {
        site.after(1);
        return site.table.written.splice(0).map(shown);
    };
    // Without an index the whole property is replaced; with one, a single element.
    const write = (propertyIdentifier: number, propertyValue: Uint8Array, propertyArrayIndex?: number) =>
        site.ask('writeProperty', { objectIdentifier, propertyIdentifier, propertyArrayIndex, propertyValue });

    it('writes its references when it is built, when one appears and when its value changes', () => {
        expect(written()).toEqual(['2,1 16 @16', '2,2 16 @16']);
        site.table.table['2,3'] = commandable();
        site.functions.AddObject(DEVICE_INSTANCE, 2, 3);
        for (const property of [85, 87]) site.functions.SetPropertyEnabled(DEVICE_INSTANCE, 2, 3, property, true);
        site.functions.SetPropertyWritable(DEVICE_INSTANCE, 2, 3, 85, true);
        // The new object gets the current value, and the two that already have it are left alone.
        expect(written()).toEqual(['2,3 16 @16']);
        expect(write(EXCEPTIONS, event(always, 21))).toBe('SimpleAck');
        expect(written()).toEqual(['2,1 21 @16', '2,2 21 @16', '2,3 21 @16']);
        // Index 2 is one past the end and appends. The new exception has precedence, but its value
        // is also 21, so nothing is written.
        expect(write(EXCEPTIONS, event(always, 21, 1), 2)).toBe('SimpleAck');
        expect(written()).toEqual([]);

        site.functions.RemoveObject(DEVICE_INSTANCE, SCHEDULE, 1);
        // Three days include several midnights, at which a Schedule that was still at work would
        // evaluate itself again.
        site.after(3 * 86400);
        expect(written()).toEqual([]);
    });

    it('keeps the seconds of its times', () => {
        const start = new Date(site.wire.time * 1000);
        written();
        // Sets the entry 10.5 seconds after start, between two whole seconds.
        const time = [start.getUTCHours(), start.getUTCMinutes(), start.getUTCSeconds() + 10, 50] as const;
        site.functions.AddScheduleWeeklyTimeValue(...place, 6, ...time, 4, 0, 21);
        // Clears whatever adding the entry brings, so that the later checks see only the effect of
        // the time.
        written();
        // Goes to 10.4 seconds after start, just before the entry, and then to 10.8. The table is
        // read directly because written() would let another second pass.
        site.after(start.getTime() / 1000 + 10.4 - site.wire.time);
        expect(site.table.written).toEqual([]);
        site.after(0.4);
        expect(site.table.written.map(shown)).toEqual(['2,1 21 @16', '2,2 21 @16']);
    });

    it('writes nothing outside its Effective_Period and while it is out of service, and catches up afterwards', () => {
        written();
        const past = dateRangeOf([2000, 1, 1, 2001, 1, 1]);
        expect(write(EFFECTIVE_PERIOD, encode(dateRange, past))).toBe('SimpleAck');
        // The exception is stored although the period is over; its value shows up once the period
        // is open again.
        write(EXCEPTIONS, event(always, 21));
        expect(written()).toEqual([]);
        // A year of 0 with wildcards leaves the end open, which is saved as null.
        expect(write(EFFECTIVE_PERIOD, encode(dateRange, dateRangeOf([2000, 1, 1, 0, ANY, ANY])))).toBe('SimpleAck');
        expect(written()).toEqual(['2,1 21 @16', '2,2 21 @16']);
        expect(saved.filter(([property]) => property === EFFECTIVE_PERIOD)).toEqual([
            [EFFECTIVE_PERIOD, [{ start: { year: 2000, month: 1, day: 1 }, end: { year: 2001, month: 1, day: 1 } }]],
            [EFFECTIVE_PERIOD, [{ start: { year: 2000, month: 1, day: 1 }, end: null }]],
        ]);

        // The flag belongs to the hosted system, so the server has to be told by UpdateValue that
        // it changed.
        const isOut = (outOfService: boolean) => {
            site.table.table['17,1'] = { 81: outOfService };
            site.functions.UpdateValue(DEVICE_INSTANCE, SCHEDULE, 1, 81);
        };
        isOut(true);
        write(EXCEPTIONS, event(always, 22));
        expect(written()).toEqual([]);
        // Out of service the present value stays at 21, although the exception now says 22.
        expect(site.ask('readProperty', { objectIdentifier, propertyIdentifier: 85 })).toMatch(/Real:21\b/);
        isOut(false);
        expect(written()).toEqual(['2,1 22 @16', '2,2 22 @16']);
    });

    it('follows a Calendar that comes after it, and each change of its dates', () => {
        const { functions } = site;
        written();
        // Refers to Calendar 7 before it is added; the setup function accepts that, whereas a
        // peer's write with such a reference is refused in the last test.
        const exception = functions.AddScheduleExceptionEventWithCalendarReference(...place, 7, 3);
        expect(exception.success).toBe(true);
        functions.AddScheduleExceptionTimeValue(...place, exception.exceptionIndex, 0, 0, 0, 0, 4, 0, 30);
        functions.AddObject(DEVICE_INSTANCE, 6, 7);
        // The default is written again, not 30: a Calendar without dates doesn't bring the
        // exception into force.
        expect(written()).toEqual(['2,1 16 @16', '2,2 16 @16']);
        // The wire's clock begins on a Sunday afternoon.
        functions.AddCalendarDateEntry(DEVICE_INSTANCE, 7, 0, ANY, ANY, 7);
        expect(written()).toEqual(['2,1 30 @16', '2,2 30 @16']);
        // Nine hours later it is Monday, the Calendar's Sunday pattern no longer matches and the
        // default returns.
        site.after(9 * 3600);
        expect(written()).toEqual(['2,1 16 @16', '2,2 16 @16']);
    });

    it('hands what peers write over as it is saved, and refuses what could not be saved', () => {
        // The values are out of order on purpose: the saved day lists them by time. 16.1 has no
        // exact form as a 32-bit real, yet it must be saved as 16.1 and not with the digits of the
        // rounding.
        const sunday = day([17, real(16.1)], [8, real(21)], [20, encodeApplicationValue({ datatype: 0, value: null })]);
        expect(write(WEEKLY, sunday, 7)).toBe('SimpleAck');
        const week = [
            [],
            [],
            [],
            [],
            [],
            [],
            [
                { time: savedTime(8), value: 21 },
                { time: savedTime(17), value: 16.1 },
                { time: savedTime(20), value: null },
            ],
        ];
        // A write to one day hands over all seven, with empty lists for the days without values.
        expect(saved.splice(0)).toEqual([[WEEKLY, week]]);
        expect(write(EXCEPTIONS, event(always, 5), 1)).toBe('SimpleAck');
        const exception = {
            period: { kind: 'date', date: { year: 0, month: ANY, day: ANY, weekday: ANY } },
            priority: 5,
            values: [{ time: savedTime(0), value: 5 }],
        };
        expect(saved.splice(0)).toEqual([[EXCEPTIONS, [exception]]]);

        // Our own page makes room first.
        expect(write(EXCEPTIONS, encodeApplicationValue({ datatype: 2, value: 2 }), 0)).toBe('SimpleAck');
        // Growing the array by its size, at index 0, fills the new place with an exception that is
        // open at both ends, has the lowest priority and holds no values. Shrinking it drops the
        // last one.
        const blank = { period: { kind: 'range', start: savedOpen, end: savedOpen }, priority: 16, values: [] };
        expect(saved.splice(0)).toEqual([[EXCEPTIONS, [exception, blank]]]);
        expect(write(EXCEPTIONS, encodeApplicationValue({ datatype: 2, value: 1 }), 0)).toBe('SimpleAck');
        expect(saved.splice(0)).toEqual([[EXCEPTIONS, [exception]]]);

        const many = Array.from({ length: 65 }, (): [number, Uint8Array] => [1, real(1)]);
        // Each row has a description, the property, the value, the array index and the expected
        // error. One exception is stored at this point, so index 2 would append, which lets the
        // value itself be judged, while index 3 would leave a gap.
        const refused: [string, number, Uint8Array, number | undefined, RegExp][] = [
            [
                'a value of another datatype',
                WEEKLY,
                day([1, encodeApplicationValue({ datatype: 2, value: 1 })]),
                1,
                /invalidDataType/,
            ],
            ['a value without an end', WEEKLY, day([1, real(Infinity)]), 1, /valueOutOfRange/],
            ['too many values', WEEKLY, day(...many), 1, /noSpaceToWriteProperty/],
            ['no hour', WEEKLY, day([ANY, real(1)]), 1, /valueOutOfRange/],
            ['a week of six days', WEEKLY, Buffer.concat(Array.from({ length: 6 }, () => day())), undefined, /writeAccessDenied/],
            ['an eighth day', WEEKLY, day(), 8, /invalidArrayIndex/],
            ['a gap', EXCEPTIONS, event(always, 5), 3, /invalidArrayIndex/],
            ['another number of days', WEEKLY, encodeApplicationValue({ datatype: 2, value: 6 }), 0, /writeAccessDenied/],
            [
                'a size beyond all bounds',
                EXCEPTIONS,
                encodeApplicationValue({ datatype: 2, value: 1001 }),
                0,
                /noSpaceToWriteProperty/,
            ],
            [
                'a Calendar that is not there',
                EXCEPTIONS,
                event({ calendarReference: { type: 6, instance: 9 } }, 5),
                2,
                /valueOutOfRange/,
            ],
            ['priority 17', EXCEPTIONS, event(always, 5, 17), 2, /valueOutOfRange/],
            [
                'a pattern in a range',
                EFFECTIVE_PERIOD,
                encode(dateRange, dateRangeOf([2025, 13, 1, 2025, 12, 1])),
                undefined,
                /valueOutOfRange/,
            ],
        ];
        // The description is compared along with the answer so that a failure names its case.
        for (const [what, property, value, index, code] of refused) {
            expect([what, write(property, value, index)]).toEqual([what, expect.stringMatching(code)]);
        }
        // The list was emptied after the last accepted write, so anything in it would come from a
        // refused one.
        expect(saved).toEqual([]);
        // The properties are read once more so that the judge also sees how the Schedule's stored
        // lists are encoded, not just acknowledgements and errors.
        for (const propertyIdentifier of [WEEKLY, EXCEPTIONS, EFFECTIVE_PERIOD, 54]) {
            site.ask('readProperty', { objectIdentifier, propertyIdentifier });
        }
        expect(judge(site.answers).flat()).toEqual([]);
    });
});
