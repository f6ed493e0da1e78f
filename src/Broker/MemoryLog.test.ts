/*
 * Checks, with fake timers and a stubbed environment variable, which intervals MemoryLog accepts
 * and when it writes its lines.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { CreateLogger } from '../Common/Logger';
import { MemoryLog } from './MemoryLog';

afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
});

it.each([
    [undefined, 300_000],
    ['60000', 60_000],
    ['5000', 300_000],
    ['often', 300_000],
    ['1e12', 300_000], // as a timer it would fire without a pause
])('with an interval of %s writes a line every %i ms', (setting, intervalMs) => {
    vi.useFakeTimers();
    vi.stubEnv('BROKER_MEMORY_STATS_INTERVAL_MS', setting);
    const lines: string[] = [];
    const log = new MemoryLog(
        () => ({ queueLength: 3 }),
        CreateLogger('info', ({ line }) => void lines.push(line)),
    );
    // The match includes the start of the figures, so a line about failed collection doesn't
    // count.
    const count = (context: string) => lines.filter(line => line.includes(`memory:broker:${context}: {"rssMB":`)).length;
    log.start();
    vi.advanceTimersByTime(2 * intervalMs);
    log.stop();
    // Had stop left the timer running, this would make four periodic lines instead of two.
    vi.advanceTimersByTime(2 * intervalMs);
    expect(['startup', 'periodic', 'shutdown'].map(count)).toEqual([1, 2, 1]);
    expect(lines.at(-1)).toContain('"queueLength":3');
});
