/*
 * Checks how a watched object's properties become what the page shows: the card's value, flags and
 * age, the graph's labels, samples and scale, and the exported file. Items and keys come from
 * shared helpers that take an object type and values by property number, so the tests run the real
 * formatting without a device. Times are passed in as fixed numbers or dates, which keeps the
 * results independent of the clock.
 */
import { expect, it } from 'vitest';
import { Tagged } from '../../../test/site';
import { BuildFrame, ReadingsAt, Thinned, ValueRange } from '../Graph/Traces';
import { ItemOf, KeyOf } from '../testing';
import { HeroOf } from './Hero';
import { BuildHistoryCsv, BuildHistoryCsvFileName } from './HistoryCsv';
import { BuildAxisTitle, BuildGraphLabel, GetUnitsText } from './Labels';
import { AgeText, extractNumericValue, LastUpdatedOf, StatusFlagsOf } from './Readings';

/**
 * The year counts from 1900, so 126 is 2026, and weekday 4 is Thursday, as the expected text below
 * shows.
 */
const moment = { date: { year: 126, month: 9, day: 17, weekday: 4 }, time: { hour: 14, minute: 30, second: 5, hundredths: 0 } };

// Each row holds a title, the object type, the values by property number, the expected part of the
// Hero and the expected graph sample. Card and graph may differ: NaN is shown as a word but
// sampled as null, while the text "On" is sampled as 1.
it.each([
    ['a number with its units', 0, { 85: 1234.456, 117: 62 }, { text: '1,234.46', note: 'degrees celsius' }, 1234.456],
    ['no units', 0, { 85: -1e-9, 117: 95 }, { text: '0', note: '' }, 0],
    ['a number that two decimals would show as nothing', 0, { 85: -0.00426 }, { text: '-0.0043' }, -0.00426],
    ['a number that two decimals would nearly double', 0, { 85: 0.006 }, { text: '0.006' }, 0.006],
    ['an unread number', 0, {}, { text: undefined }, null],
    ['no number', 0, { 85: NaN }, { text: 'NaN' }, null],
    ['a number without end', 0, { 85: -Infinity }, { text: '-Infinity' }, null],
    ['the largest number', 0, { 85: 3.4028235e38 }, { text: '3.4E38' }, 3.4028235e38],
    ['a count, which has no unit', 23, { 85: 123456, 117: 80 }, { text: '123,456', note: '' }, 123456],
    ['what was last sent to a channel', 53, { 85: Tagged.Real(50) }, { text: '50' }, 50],
    ['a date and time', 44, { 85: moment }, { text: '2026-Sep-17 (Thu) 14:30:05.00' }, null],
    ['a state without a name', 17, { 85: Tagged.Enumerated(1) }, { text: '1' }, 1],
    ['an active input', 3, { 85: 1 }, { text: 'Active', lamp: 'on' }, 1],
    ['an inactive one', 3, { 85: 0 }, { text: 'Inactive', lamp: 'off' }, 0],
    ['an unread one', 3, {}, { text: undefined }, null],
    ['a state', 19, { 85: 2, 74: 3, 110: ['Off', 'Low', 'High'] }, { text: 'Low', note: 'state 2 of 3' }, 2],
    ['a state beyond its texts', 19, { 85: 0, 110: ['Off'] }, { text: '0', note: undefined }, 0],
    ['a text', 40, { 85: 'On' }, { text: 'On' }, 1],
    ['a text of digits', 40, { 85: '12' }, { text: '12' }, null],
    ['a device', 8, {}, { form: 'none' }, null],
])('shows and samples %s', (_, type, values, hero, sample) => {
    const item = ItemOf(type, values);
    // Compares only the fields that a row names, so a row may leave out the form or the note.
    expect(HeroOf(item, KeyOf(type))).toMatchObject(hero);
    // Within 0.0005, so -1e-9 passes for 0. Null is compared on its own because closeTo takes only
    // numbers.
    expect(extractNumericValue(item)).toEqual(sample === null ? null : expect.closeTo(sample, 3));
});

it('takes no unread or refused flags for all clear', () => {
    const flags = [false, true, false, true];
    expect(StatusFlagsOf(ItemOf(0, { 111: flags }))).toMatchObject({
        inAlarm: false,
        fault: true,
        outOfService: true,
        activeCount: 2,
    });
    expect(StatusFlagsOf(ItemOf(0, { 111: [false, false, false, false] }))).toMatchObject({ anyActive: false, unknown: false });
    // An item not yet read and a refused one both give no bits; only `unknown` tells them from
    // four flags that are all false.
    for (const node of [null, { PropertyIdentifier: 111, PropertyAccessError: {} }])
        expect(StatusFlagsOf({ 111: node })).toMatchObject({ anyActive: false, unknown: true });
});

it('counts the age from the value, and from any answer only where there is no value to have', () => {
    const named = ItemOf(0, { 77: 'Name' }, 9000);
    // The value's time of 2000 wins although the name was read later, at 9000.
    expect(LastUpdatedOf({ ...named, 85: ItemOf(0, { 85: 1 }, 2000)[85]! }, KeyOf(0))).toBe(2000);
    // An analog object should have a value, so its name's time does not stand in for it; a device
    // has none, so the name's 9000 counts.
    expect([LastUpdatedOf(named, KeyOf(0)), LastUpdatedOf(named, KeyOf(8, 1234))]).toEqual([null, 9000]);
    // Counts from 1 because AgeText takes 0 for no time. The pairs sit on the borders: 89 s rounds
    // to 1 minute and 90 s to 2, while 3570 s rounds to 60 minutes and so becomes 1 hour.
    const ages = [-6, -5, 59, 89, 90, 3569, 3570, 172_800].map(seconds => AgeText(1, 1 + seconds * 1000));
    expect(ages).toEqual(['age unknown', '0s ago', '59s ago', '1m ago', '2m ago', '59m ago', '1h ago', '48h ago']);
});

it('labels traces and their axis', () => {
    const room = ItemOf(0, { 77: 'Room', 117: 62 });
    expect([
        BuildGraphLabel(room, KeyOf(0, 0)),
        ...[KeyOf(20, 12), KeyOf(130), 'x'].map(key => BuildGraphLabel({}, key)),
    ]).toEqual(['Room (Device 1234 · AI:0)', 'Device 1234 · Trend Log:12', 'Device 1234 · 130:1', 'x']);
    const units = GetUnitsText(room, KeyOf(0));
    // Equal units collapse into one; a trace without units counts as different, and no traces give
    // the plain title.
    expect([[units, units], [units, ''], []].map(BuildAxisTitle)).toEqual(['Degrees Celsius', 'Value', 'Value']);
});

const samplesOf = (...pairs: [number, number | null][]) => pairs.map(([ts, value]) => ({ ts, value }));

it('pairs the traces by time, among the samples in view', () => {
    const buffers = {
        a: samplesOf([0, 0], [50_000, 1], [70_000, 2], [90_000, 3]),
        b: samplesOf([91_000, 7]),
        c: samplesOf([0, 9]),
    };
    const legend = Object.keys(buffers).map(key => ({ key, label: key, color: '' }));
    // The view spans 60 seconds up to 100,000, so it starts at 40,000 and the samples at 0 fall
    // outside.
    const frame = BuildFrame(legend, key => buffers[key as 'a'], 60, 100_000);
    // The nearest time is 91,000, from the second trace; the first gives its latest value by then,
    // and the third has nothing in view.
    expect(ReadingsAt(frame, 92_000)).toMatchObject({ ts: 91_000, readings: [{ value: 3 }, { value: 7 }] });
    expect(ReadingsAt(frame, 0)?.ts).toBe(50_000);
});

it('scales to the values that a sensor can have', () => {
    const rangeOf = (...values: (number | null)[]) =>
        ValueRange({
            from: 0,
            to: 9,
            traces: [
                {
                    key: '',
                    label: '',
                    color: '',
                    samples: samplesOf(...values.map((value, ts): [number, number | null] => [ts, value])),
                },
            ],
        });
    // The null and the huge reading are left out; 20 to 30 then gets a margin of 1 on both sides.
    expect(rangeOf(20, null, 3.4e38, 30)).toEqual([19, 31]);
    // Without a usable value the scale is 0 to 1, and a single value gets room on both sides, so
    // the range never has zero height.
    expect([rangeOf(), rangeOf(5), rangeOf(-3.4e38)]).toEqual([
        [0, 1],
        [4.5, 5.5],
        [0, 1],
    ]);
});

it('loses no spike and no gap where many samples share a column', () => {
    const values = [5, 5, 9, 5, null, 1, 5, 5, 5, 5, 6];
    const thinned = Thinned(
        values.map((value, ts) => ({ ts, value })),
        10,
    );
    // The peak 9, the gap, the low 1 and the last value survive, while repeated fives are dropped.
    expect(thinned.map(({ value }) => value)).toEqual([5, 9, null, 1, 5, 6]);
});

it('writes the history', () => {
    // A gap becomes an empty field, which a reader cannot mistake for zero.
    expect(BuildHistoryCsv(samplesOf([1, 21.5], [2, null], [3, -3.25]))).toBe('timestamp,value\n1,21.5\n2,\n3,-3.25');
    expect(BuildHistoryCsv([])).toBe('');
    // The second key has no word characters, so the name falls back to "history".
    const names = [KeyOf(0), '//'].map(key => BuildHistoryCsvFileName(key, new Date('2025-03-14T09:05:07.5Z')));
    expect(names).toEqual(['IP-192-168-1-20-47808-0-1234-0-1-2025-03-14-09-05-07.csv', 'history-2025-03-14-09-05-07.csv']);
});
