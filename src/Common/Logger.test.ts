/*
 * Checks the text of log lines, the threshold, the mark for the memory log, and what becomes of a
 * line that a window forwards. Loggers write into plain arrays here, so no file or channel is
 * involved. The clock stands still during a test, which lets the expected lines hold a literal
 * time.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { LogRecord } from './Logger';
import { CreateLogger, IpcLogTransport } from './Logger';
import { NormalizeForwardedLogLine } from './LogLine';

// buildLogLine takes the current time when an entry has none, and CreateLogger passes none.
beforeEach(() => void vi.useFakeTimers({ now: new Date('2025-03-04T05:06:07.089Z') }));
afterEach(() => void vi.useRealTimers());

/**
 * Hands back what the logger wrote, in order. Without a threshold, "debug" applies.
 */
function logged(log: (logger: ReturnType<typeof CreateLogger>) => void, threshold?: string): LogRecord[] {
    const records: LogRecord[] = [];
    log(CreateLogger(threshold, record => void records.push(record)));
    return records;
}

const circular: Record<string, unknown> = { name: 'loop' };
// JSON.stringify throws at a loop, which leads toJson to its fallback, String(value).
circular.self = circular;

describe('a log line', () => {
    // In the last case the bigint makes JSON.stringify refuse the fields as a whole. They are then
    // turned into text one by one, which is why port comes out as "1" in quotes and not as the
    // number 1.
    it.each<[string, unknown, Record<string, unknown> | undefined, string]>([
        ['a text', 'Loaded Settings (unchanged)', undefined, 'Loaded Settings (unchanged)'],
        ['fields', 'Sent 50%d', { port: 47808, to: 'a' }, 'Sent 50%d {"port":47808,"to":"a"}'],
        ['trailing white space', 'done \r\n', undefined, 'done'],
        ['a record', { a: 1 }, undefined, '{"a":1}'],
        ['nothing', undefined, undefined, 'undefined'],
        ['what JSON refuses', circular, { big: 5n, port: 1 }, '[object Object] {"big":"5","port":"1"}'],
    ])('carries %s', (_what, message, fields, text) => {
        const [record] = logged(logger => logger.child({ label: 'Settings' }).debug(message, fields));
        expect(record).toEqual({ level: 'debug', line: `2025-03-04T05:06:07.089Z DEBUG [Settings] ${text}`, memory: false });
    });

    it('holds no second entry, whatever a device has sent', () => {
        const lines: string[] = [];
        CreateLogger('debug', ({ line }) => void lines.push(line)).info('text: "x\n2025-03-04T05:06:07.089Z ERROR forged\rmore"');
        // The message breaks at \n and at \r, giving three pieces. The first starts with the time;
        // the other two must start with four blanks, so the forged time stamp doesn't stand at the
        // start of a line.
        expect(lines[0]!.split(/[\r\n]/).map(line => line.startsWith('    '))).toEqual([false, true, true]);
    });

    it('has the stack of an error behind its message, and no blank for a missing label', () => {
        const error = new Error('no link');
        const [record] = logged(logger => logger.error(error, { port: 1 }));
        // Compared as text, so the order counts: the given fields come first, then the stack.
        expect(record!.line).toBe(`2025-03-04T05:06:07.089Z ERROR no link ${JSON.stringify({ port: 1, stack: error.stack })}`);
    });

    it('goes to the memory log by its message, not by its fields', () => {
        const records = logged(logger => {
            logger.info('memory:Broker:start: {}');
            logger.info('Writing memory stats', { note: 'memory:' });
        });
        expect(records.map(record => record.memory)).toEqual([true, false]);
    });

    // Every case also logs at "silly", which none lets through. An unknown threshold such as
    // "loud" works like a missing one.
    it.each([
        [undefined, ['error', 'info', 'debug']],
        ['info', ['error', 'info']],
        ['loud', ['error', 'info', 'debug']],
    ])('passes the threshold %s', (threshold, expected) => {
        const records = logged(logger => {
            logger.error('');
            logger.info('');
            logger.debug('');
            logger.silly('');
        }, threshold);
        expect(records.map(record => record.level)).toEqual(expected);
    });
});

describe('a forwarded line', () => {
    it('never fails into the code that logs', () => {
        // The transport doesn't catch this error itself; the try block in CreateLogger does,
        // around its call of write.
        const transport = IpcLogTransport(() => {
            throw new Error('The window is closing');
        });
        expect(() => CreateLogger('debug', record => transport.write(record)).info('late')).not.toThrow();
    });

    // Exactly MAX_FORWARDED_LINE_LENGTH, written out as a number: this length passes whole, and
    // one character more is cut off and counted.
    const whole = 'x'.repeat(16384);
    // Levels are matched exactly, so "WARN" falls back to "info", and so does "toString", a name
    // that every plain object inherits. A further line that already has its four blanks gets no
    // more. Without a text in line there is nothing to write, and the answer is undefined.
    it.each<[unknown, unknown]>([
        [
            { level: 'warn', line: whole },
            { level: 'warn', line: whole },
        ],
        [
            { level: 'WARN', line: `${whole}y` },
            { level: 'info', line: `${whole} ...[cut, 1 more characters]` },
        ],
        [
            { level: 'toString', line: 'a' },
            { level: 'info', line: 'a' },
        ],
        [
            { level: 'info', line: 'a\n2026 ERROR b\r\n    c\u2028d' },
            { level: 'info', line: 'a\n    2026 ERROR b\r\n    c\u2028    d' },
        ],
        [{ level: 'warn', line: 5 }, undefined],
        [null, undefined],
        ['a text', undefined],
    ])('is checked (case %#)', (sent, accepted) => {
        expect(NormalizeForwardedLogLine(sent)).toEqual(accepted);
    });
});
