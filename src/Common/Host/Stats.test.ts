/*
 * Checks the in-memory statistics store: how keys are joined, what a missing key gives and what
 * the cap on new keys lets through. Each case makes a store of its own, so no figure carries over.
 */
import { expect, it } from 'vitest';
import { Stats } from './Stats';

it('counts and keeps values under joined keys', () => {
    const stats = new Stats();
    const started = new Date('2025-03-04T05:06:07.089Z');
    expect(stats.Set(['General', 'StartupDate'], started)).toBe(started);
    expect(stats.Set(['x->y->', 'z'], true)).toBe(true);
    // The list and the joined text name the same entry, so the second call finds 5 and adds the
    // default 1.
    expect([stats.Increment(['IP', 'Bytes', 'Recv'], 5), stats.Increment('IP->Bytes->Recv')]).toEqual([5, 6]);
    expect(stats.Get(['General', 'StartupDate'])).toBe(started);
    expect(stats.Get('never')).toBeUndefined();
    expect(stats.GetKeys()).toEqual(['General->StartupDate', 'x--y--->z', 'IP->Bytes->Recv']);
    expect(JSON.stringify(stats)).toBe(
        '{"stats":{"General->StartupDate":"2025-03-04T05:06:07.089Z","x--y--->z":true,"IP->Bytes->Recv":6}}',
    );
    stats.Clear();
    expect(stats.GetKeys()).toEqual([]);
});

it('stores nothing without a key', () => {
    const stats = new Stats();
    expect([stats.Get(), stats.Set('', 1), stats.Increment(undefined), stats.Set([], 1)]).toEqual([false, false, false, false]);
    expect(stats.GetKeys()).toEqual([]);
});

it('stops at a cap that only new keys meet', () => {
    const stats = new Stats();
    // Exactly as many keys as the store takes. A key already there still counts on, so device 7
    // goes from 1 to 2.
    for (let device = 0; device < 100_000; device++) stats.Increment(`NetworkKey:/0/${device}`);
    expect(stats.Increment('one more')).toBe(false);
    expect(stats.Increment('NetworkKey:/0/7')).toBe(2);
});
