/*
 * Follows records from before the set-up, and lines forwarded by a window, to one recording
 * output. The early one must come first, and closing must close that output once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { LogOutput, LogRecord } from '../Logger';

// The threshold, the early records and the current output are set when the module loads, so each
// test imports it afresh after LOG_LEVEL is in place.
beforeEach(() => {
    vi.resetModules();
    vi.stubEnv('LOG_LEVEL', 'info');
});
afterEach(() => void vi.unstubAllEnvs());

it("keeps what is logged before the set-up, and holds the windows' lines to its own threshold", async () => {
    const { CloseLogger, loggerObj, SetUpLogger, WriteForwardedLogLine } = await import('./Logger');
    const records: LogRecord[] = [];
    const output: LogOutput = { write: record => void records.push(record), close: vi.fn(() => Promise.resolve()) };

    loggerObj.child({ label: 'Tables' }).warn('early');
    SetUpLogger(output);
    WriteForwardedLogLine({ level: 'info', line: 'a window\'s line {"note":"memory:"}' });
    WriteForwardedLogLine({ level: 'debug', line: 'below the threshold' });
    await CloseLogger();

    // Time stamps and paths differ between runs and are cut off. The window's line is marked as
    // memory by its text alone.
    expect(records.map(({ line, memory }) => [line.replace(/^\S+Z /, '').replace(/ to .*/, ''), memory])).toEqual([
        ['WARN [Tables] early', false],
        ['INFO Logger initialized. Writing', false],
        ['INFO Logger initialized. Writing memory stats', false],
        ['a window\'s line {"note":"memory:"}', true],
    ]);
    expect(output.close).toHaveBeenCalledOnce();
});
