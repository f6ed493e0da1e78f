/*
 * Moves two made-up clocks by hand to see when WallClock keeps its origin and when it shifts it.
 */
import { expect, it } from 'vitest';
import { WallClock } from './WallClock';

it('dates frames exactly, and rightly also after the computer has slept', () => {
    let [running, date] = [100.25, 1_700_000_000_000];
    const clock = new WallClock(
        () => running,
        () => date,
    );
    running += 2.5;
    date += 3; // whole milliseconds
    expect(clock.dateOf(running) - clock.dateOf(100.25)).toBe(2.5);
    // An hour is far beyond the 500 ms tolerated, unlike the half millisecond before.
    date += 3_600_000;
    expect(Math.abs(clock.dateOf(running) - date)).toBeLessThan(1);
});
