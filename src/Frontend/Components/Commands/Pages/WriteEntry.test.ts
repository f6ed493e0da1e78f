/*
 * Checks how a typed write becomes the text and the tasks that are sent, and what holds it back.
 * Most entries come from `PrefilledEntry`, as when the page opens on a property, and then pass
 * through the validators, `ToRow` and `BuildWriteTasks`. Where a test means text typed by hand, it
 * sets `value` afterwards, so that the prefill can't rewrite it.
 */
import { beforeEach, expect, it } from 'vitest';
import { FakeBridge } from '../../../bridge/testing';
import { BuildWriteTasks, IsEntryReady, PrefilledEntry, ToggleBit, ToRow, ValidateValue } from './WriteEntry';

beforeEach(() => void FakeBridge());

/**
 * Property 85 of object 1 of type 1 unless `more` says otherwise. Octet strings need another
 * property there, since the notation goes by the property identifier.
 */
const entry = (dataType: number | string, value: string, more = {}) =>
    PrefilledEntry({ objectType: 1, objectInstance: 1, propertyIdentifier: 85, dataType, value, ...more });
const IP_ADDRESS = { objectType: 56, propertyIdentifier: 400 };
const MAC_ADDRESS = { objectType: 56, propertyIdentifier: 423 };
const SUBNET_MASK = { objectType: 56, propertyIdentifier: 411 };

// A typed MAC of 14 is a decimal station number and goes out as 0x0E, while 0x14 is taken as hex.
// Blanks are kept in a character string alone.
it.each([
    [entry(4, '0x10'), '16'],
    [entry(4, ' 21.5 '), '21.5'],
    [entry(7, ' 007 '), ' 007 '],
    [entry(3, '-60 '), '-60'],
    [entry(0, ''), 'null'],
    [entry(12, '8:4194303'), '8,4194303'],
    [entry(6, '192.168.1.10', IP_ADDRESS), '0xC0A8010A'],
    [entry(6, '255.255.254.0', SUBNET_MASK), '0xFFFFFE00'],
    [{ ...entry(6, '', MAC_ADDRESS), value: '14' }, '0x0E'],
    [{ ...entry(6, '', MAC_ADDRESS), value: ' 0x14 ' }, '0x14'],
    [{ ...entry(6, '', MAC_ADDRESS), value: 'c0:a8:01:0a:ba:c0' }, '0xC0A8010ABAC0'],
])('sends %# as it was meant', (typed, sent) => {
    expect(IsEntryReady(typed)).toBe(true);
    expect(ToRow(typed).value).toBe(sent);
});

// The last three have no message because their value is fine: what holds them back is priority 17,
// the wildcard instance of a Device, or an array index that is switched on but empty.
it.each([
    [entry(4, '21,5'), 'Must be a number, with a point as in 21.5'],
    [entry(4, '1e39'), 'Too large for a Real, which ends at 3.4e38'],
    [entry(11, '25:00'), 'Time has a field out of range: 25:00'],
    [entry(10, '2026-02-30'), "Date doesn't exist: 2026-02-30"],
    [entry('dateTime', '2026-01-01 24:00'), 'Time has a field out of range: 24:00'],
    [entry(4, ' '), 'Must be a number'],
    [entry(2, '-5'), 'Must be a non-negative integer'],
    [entry(6, '300.1.1.1', IP_ADDRESS), 'Must be an IP address like 192.168.1.10, or hex octets'],
    [entry(6, '255.255.225.0', SUBNET_MASK), 'Must be a subnet mask like 255.255.255.0: ones, then zeros'],
    [entry(6, '80', SUBNET_MASK), 'Must be a subnet mask like 255.255.255.0: ones, then zeros'],
    [entry(6, '0xFFFFE100', SUBNET_MASK), 'Must be a subnet mask like 255.255.255.0: ones, then zeros'],
    [{ ...entry(6, '', MAC_ADDRESS), value: '256' }, 'Must be a station number up to 255, or hex octets'],
    [entry(6, '1 2 3 4'), 'Must be whole bytes of hex, as in 0A1B2C'],
    [entry(10, '16.9.2026'), 'Date must be YYYY-MM-DD, with * for any part'],
    [entry(4, '1', { priority: 17 }), ''],
    [entry(4, '1', { objectType: 8, objectInstance: 4194303 }), ''],
    [{ ...entry(4, '1'), usePropertyArrayIndex: true }, ''],
])('holds %# back', (typed, message) => {
    expect([IsEntryReady(typed), ValidateValue(typed)]).toEqual([false, message]);
});

it('begins with an address as people write it', () => {
    const texts = [entry(6, '0x10', MAC_ADDRESS), entry(6, '0xC0A8010ABAC0', MAC_ADDRESS), entry(6, '0xFFFFFF00', SUBNET_MASK)];
    expect(texts.map(({ value }) => value)).toEqual(['16', '0xC0A8010ABAC0', '255.255.255.0']);
    // The label adds the octets in brackets where the written form differs from them; the
    // six-octet address has no other form and stands alone.
    expect(texts.map(typed => ToRow(typed).valueLabel)).toEqual(['16 (0x10)', '0xC0A8010ABAC0', '255.255.255.0 (0xFFFFFF00)']);
});

it('sends primitive values together, and each value that the stack has no text for by itself', () => {
    // Mixed on purpose: rows 3 and 4 share one task, although a special date and a date-time come
    // before them. Day 32 makes a date special; a wildcard day doesn't.
    const rows = [
        entry(10, '*-*-32'),
        entry('dateTime', '2026-09-16 10:20'),
        { ...entry(4, '1', { priority: 8 }), usePropertyArrayIndex: true, propertyArrayIndex: '3' },
        entry(10, '2026-12-*'),
    ];
    expect(BuildWriteTasks(rows.map(ToRow), () => '/key', {}).map(({ parameters }) => parameters)).toMatchObject([
        {
            properties: [
                { dataType: 4, usePriority: true, priority: 8, usePropertyArrayIndex: true, propertyArrayIndex: 3 },
                { value: '2026-12-*', usePriority: false },
            ],
        },
        { valueType: 'dateTime', value: { date: '2026-09-16', time: '10:20' } },
        { valueType: 'applicationPrimitive', value: { dataType: 10, value: '*-*-32' } },
    ]);
});

it('sets one bit and keeps the others', () => {
    // The empty text grows to the 4 named bits; the six typed bits stay six, though only 4 are
    // named.
    expect([ToggleBit('', 4, 3, true), ToggleBit('b110011', 4, 0, false)]).toEqual(['b0001', 'b010011']);
});
