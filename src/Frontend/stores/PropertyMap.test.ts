/*
 * Puts the property map through random runs of writes and reads, then through single cases of
 * packing, entry size and clearing. The random test keeps a plain object beside the map and
 * compares the two after each step and once more through a snapshot. The other tests fix which
 * entry stays unpacked and what a snapshot still holds after a clear. Keys, nodes and unpacking
 * come from the small helpers at the top.
 */
import { serialize } from 'node:v8';
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { computed } from 'vue';
import type { PropertyEntry, PropertyMapRecord, PropertyNode } from '../../Common/Records/Properties';
import { PackedEntry } from './PackedEntry';
import { EntryOf, PropertyMap } from './PropertyMap';

const DEVICE = '/IP/10.0.0.1:47808/0//7';
/**
 * The object part starts with 0, so the pattern for a device's own Device object doesn't match and
 * get looks under the same key twice.
 */
const keyOf = (object: number) => `${DEVICE}/0/${object}`;
const real = (_value: string): PropertyNode => ({
    PropertyIdentifier: 85,
    PropertyValue: { Real: { _value }, lastUpdated: '2026-01-02T03:04:05.000Z' },
});
const contentsOf = (snapshot: ReturnType<PropertyMap['Snapshot']>) =>
    Object.fromEntries(snapshot.map(([key, held]) => [key, EntryOf(held)]));

/**
 * The generator makes no lone surrogates, so one is added by hand: UTF-8 can't carry it. A decoder
 * may swallow the byte order mark, and the last text is 40,000 characters long.
 */
const text = fc.oneof(fc.string({ unit: 'binary' }), fc.constantFrom('\ud800', '\ufeff', '温度'.repeat(20_000)));
const stamped = fc.record(
    { CharacterString: fc.record({ _value: text }), lastUpdated: fc.constantFrom('yesterday', 'today') },
    { requiredKeys: [] },
);
const node = fc.record(
    {
        PropertyIdentifier: fc.constantFrom(0, 85, 'VendorId', { _value: '77' }),
        ObjectIdentifier: fc.constant({ _value: '1' }),
        PropertyValue: stamped,
        PropertyAccessError: stamped,
        _meta: fc.constantFrom({ weight: 1, sticky: true }, { weight: 2, sticky: false }),
    },
    { requiredKeys: ['PropertyIdentifier'] },
) as fc.Arbitrary<PropertyNode>;

it('gives back whatever was written, in any order of writing and looking', () => {
    // Four objects and four properties in up to 30 steps make overwriting common. Looks of 4 or 5
    // name objects that are never written, which must give undefined.
    const step = fc.record({ object: fc.nat(3), property: fc.constantFrom(28, 76, 85, 4194303), node, looks: fc.nat(5) });
    fc.assert(
        fc.property(fc.array(step, { maxLength: 30 }), steps => {
            const map = new PropertyMap();
            const expected: PropertyMapRecord = {};
            for (const { object, property, node, looks } of steps) {
                const key = keyOf(object);
                // Ensure adds the key by itself. The extra call proves that adding a key which has
                // contents leaves them alone.
                map.Add(key);
                map.Ensure(key)[property] = (expected[key] ??= {})[property] = node;
                const other = keyOf(looks);
                // Only object 0 is read with get, which makes its entry reactive for good. The
                // others are peeked at and can be packed again.
                expect(looks === 0 ? map.get(other) : map.Peek(other)).toEqual(expected[other]);
            }
            expect(contentsOf(map.Snapshot())).toEqual(expected);
        }),
        { numRuns: 300 },
    );
});

it('packs what no view follows, and goes on telling a view of its entry', () => {
    const map = new PropertyMap();
    const shown = computed(() => map.get(keyOf(1))?.[85]);
    expect(shown.value).toBeUndefined();
    for (const value of ['1', '2']) {
        // Each Ensure for another key packs the entry before it, unless a view follows that one.
        // In the second round object 1 is already reactive, so the write itself must reach the
        // computed value.
        for (const object of [1, 2, 3]) map.Ensure(keyOf(object))[85] = real(value);
        expect(shown.value).toEqual(real(value));
    }
    // Object 1 is followed, object 2 was packed when 3 was opened, and 3 is still open for
    // writing.
    expect(map.Snapshot().map(([, held]) => held instanceof PackedEntry)).toEqual([false, true, false]);
});

it.each(['Zulufttemperatur', 'Supply – Air', '送风温度'])('takes no more room for an object named "%s"', _value => {
    const entry = Object.fromEntries(Array.from({ length: 50 }, (_, property) => [property, real(`${property}`)]));
    const named = { ...entry, 77: { PropertyIdentifier: 77, PropertyValue: { CharacterString: { _value } } } };
    // The spread hands over the packed entry's own fields, so their serialized length stands for
    // its size.
    const room = (kept: PropertyEntry) => serialize({ ...new PackedEntry(kept) }).length;
    // The named entry has 51 properties against 50. The limit leaves room for that one, but not
    // for all texts doubling because one character needs two bytes.
    expect(room(named)).toBeLessThan(1.1 * room(entry));
});

it('keeps a snapshot whole when the map is cleared, and brings nothing back afterwards', () => {
    const map = new PropertyMap();
    for (const object of [1, 2]) map.Ensure(keyOf(object))[85] = real(`${object}`);
    const snapshot = map.Snapshot();
    map.Clear();
    // The map still remembers object 2 as its open entry here. Packing it must find nothing and
    // put nothing back.
    map.Ensure(keyOf(3));
    expect([...map.keys()]).toEqual([keyOf(3)]);
    expect(contentsOf(snapshot)).toEqual({ [keyOf(1)]: { 85: real('1') }, [keyOf(2)]: { 85: real('2') } });
});
