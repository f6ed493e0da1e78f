/*
 * Looks typed texts up in fixed lists of entries and compares the values of what is found. The
 * first test asks `NamedOption`, which answers only where a text names exactly one enabled entry;
 * the other two ask `FittingOptions` for its order of rows and for its best one.
 */
import { expect, it } from 'vitest';
import { FittingOptions, NamedOption } from './OptionNames';

/**
 * Each entry's value is its place here, so a new one belongs at the end, or the numbers expected
 * below shift.
 */
const options = [
    { label: '5 - Pump (2)', note: '10.91.0.12:47808' },
    { label: '12 - Boiler  [east]', note: '7 / 10.91.0.13:47808' },
    { label: '120', note: '10.91.0.14:47808' },
    { label: '7 - Fan', note: '10.91.0.15:47808' },
    { label: '7 - Fan', note: 'wss://10.91.0.16:4443' },
    { label: '4001 (this Brindor)' },
    { label: 'Present Value (85)' },
    { label: 'Priority (86)', disabled: true },
    { label: 'Analog Input 3 (Supply)' },
    { label: 'Analog Input 4 (Zone temperature) on device 8, read every 10 s' },
    { label: 'Analog Value (19)', names: ['AV'] },
].map((option, value) => ({ ...option, value }));

// A leading number is the entry's own: "5" finds "5 - Pump (2)", but "2" doesn't. "7" fits two
// entries, and "86" a disabled one.
it.each([
    [
        'whole labels',
        { '5 - pump (2)': 0, ' 12 - Boiler [East] ': 1, '120': 2, 'present value (85)': 6, 'analog input 3 (supply)': 8 },
    ],
    ['names', { 'pump (2)': 0, 'boiler [east]': 1, 'present value': 6, supply: 8, 'zone temperature': 9 }],
    ['numbers', { '5': 0, '12': 1, '4001': 5, '85': 6 }],
    ['further names', { av: 10, ' AV ': 10 }],
    ['IP addresses', { '10.91.0.12': 0, '10.91.0.12:47808': 0, '10.91.0.13': 1 }],
    [
        'no single entry',
        ['', '1', '2', '3', '47808', '.*', 'pump', 'present', '7', 'fan', '7 - fan', '10.91.0', '10.91.0.1', '86', 'a', 'ave'],
    ],
])('knows entries by %s', (_, named) => {
    const expected = Array.isArray(named) ? Object.fromEntries(named.map(text => [text, undefined])) : named;
    const found = Object.keys(expected).map(text => [text, NamedOption(options, text)?.value]);
    expect(Object.fromEntries(found)).toEqual(expected);
});

it('lists first what a text names, then what has it in the label, and last what has it in the address', () => {
    const found = (text: string) => FittingOptions(options, text).rows.map(({ value }) => value);
    // Entries 3 and 4 are named by their number; the other three have a 7 only in the port 47808.
    expect(found('7')).toEqual([3, 4, 0, 1, 2]);
    expect(found('12')).toEqual([1, 2, 0]);
    // The pieces may be split: "fan" is in the label, "0.91" in the address.
    expect(found('0.91 fan')).toEqual([3, 4]);
    expect(found(' ')).toHaveLength(options.length);
});

it('takes the one that fits best, and none where several do or that one is disabled', () => {
    const listed = [
        { value: '', label: 'None: no fan' },
        { value: 'custom', label: 'Other fan…', isOtherWay: true },
        { value: 1, label: 'Fan speed (1)' },
        { value: 2, label: 'Fan state (2)', isLikely: true },
        { value: 3, label: 'Supply fan (3)', isLikely: true },
        { value: 4, label: 'Heater (4)', disabled: true },
        { value: 5, label: 'Preheater (5)' },
        { value: 6, label: 'Pump' },
        { value: 7, label: 'Pump' },
        { value: 8, label: 'Pump state', isLikely: true },
    ];
    const taken = { fan: 2, 'fan s': 2, 'fan sp': 1, supply: 3, 'speed fan': 1, 'other fan': 'custom', 'none: no fan': '' };
    // "heat" begins the disabled "Heater (4)", and "Preheater (5)" doesn't step in for it. "pump"
    // names two entries, so the likely "Pump state", which it merely begins, isn't taken either.
    const none = ['', 'heat', 'heater', 'pump', 'no', 'other', 'fan 2', 'nothing'];
    const expected = { ...taken, ...Object.fromEntries(none.map(text => [text, undefined])) };
    const found = Object.keys(expected).map(text => [text, FittingOptions<unknown>(listed, text).best?.value]);
    expect(Object.fromEntries(found)).toEqual(expected);
});
