/*
 * Holds the queue against a simple model: random entries are added, some are taken back, and a
 * clock moved by hand runs the rest, which must come out sorted by time.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { Due, type Cancel } from './Due';

it('runs what is due in its order, whatever has been taken back meanwhile', () => {
    const step = fc.record({ at: fc.nat(20), isCancelled: fc.boolean() });
    fc.assert(
        fc.property(fc.array(step, { maxLength: 60 }), steps => {
            let now = 0;
            const due = new Due(() => now);
            const ran: number[] = [];
            const cancels = steps.map(({ at }, index): Cancel => due.at(at, () => ran.push(index)));
            steps.forEach(({ isCancelled }, index) => isCancelled && cancels[index]!());
            // One tick runs at most one entry, so the inner loop empties each moment before the
            // clock moves on.
            for (; now <= 20; now++) while (due.tick());
            const left = steps.flatMap(({ at, isCancelled }, index) => (isCancelled ? [] : [{ at, index }]));
            // The sort is stable: entries of the same moment keep the order in which they were
            // added.
            expect(ran).toEqual(left.sort((one, other) => one.at - other.at).map(({ index }) => index));
            // Taking back what has run must not take anything else.
            due.at(21, () => ran.push(-1));
            for (const cancel of cancels) cancel();
            now = 21;
            expect(due.tick()).toBe(true);
        }),
    );
});
