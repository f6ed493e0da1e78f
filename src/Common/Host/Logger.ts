import type { LogOutput, LogRecord } from '../Logger';
import { CreateLogger, IsLogged, isMemoryText } from '../Logger';
import { NormalizeForwardedLogLine } from '../LogLine';
import { resolve } from 'node:path';
import { appPaths } from './Paths';

/** Modules log while they load, before the process has said where its lines go. */
const MAX_EARLY_RECORDS = 1000;
const CLOSE_LIMIT_MS = 2000;

const early: LogRecord[] = [];
let output: LogOutput = {
    write: record => void (early.length < MAX_EARLY_RECORDS && early.push(record)),
    close: () => Promise.resolve(),
};

const threshold = process.env.LOG_LEVEL;

let isDebugLowered = false;

/** The process's logger. Components log through `loggerObj.child({ label })`. */
export const loggerObj = CreateLogger(
    threshold,
    record => output.write(record),
    level => (level === 'debug' && isDebugLowered ? 'silly' : level),
);

/** Whoever logs at "debug" during this work does so at "silly": for work that comes by the thousand. */
export function WithDebugLowered<Result>(work: () => Result): Result {
    const before = isDebugLowered;
    isDebugLowered = true;
    try {
        return work();
    } finally {
        isDebugLowered = before;
    }
}

/** `console` swallows the errors of a terminal that is gone; the plain streams would end the program. */
export const ConsoleLogOutput: LogOutput = {
    // eslint-disable-next-line no-console
    write: ({ line }) => console.error(line),
    close: () => Promise.resolve(),
};

/**
 * Says once, first thing in a process, where its lines go: `createLoggerTransports()` in the main process,
 * `IpcLogTransport(send)` in the client window.
 */
export function SetUpLogger(chosen: LogOutput): void {
    output = chosen;
    for (const record of early.splice(0)) output.write(record);
    if (output === ConsoleLogOutput) return;
    loggerObj.info(`Logger initialized. Writing to ${resolve(appPaths.PATH_LOGGING_FILE)}`);
    loggerObj.info(`Logger initialized. Writing memory stats to ${resolve(appPaths.PATH_MEMORY_LOGGING_FILE)}`);
}

/** For every message on LOG_FORWARD_CHANNEL. No window is trusted: what is no log line is dropped. */
export function WriteForwardedLogLine(sent: unknown): void {
    const accepted = NormalizeForwardedLogLine(sent);
    if (accepted && IsLogged(accepted.level, threshold)) output.write({ ...accepted, memory: isMemoryText(accepted.line) });
}

/** The last step before the process ends: waits until every line is written, but never long on a dead disk. */
export async function CloseLogger(): Promise<void> {
    const closing = output;
    output = ConsoleLogOutput;
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise<void>(done => (timer = setTimeout(done, CLOSE_LIMIT_MS)));
    await Promise.race([closing.close(), limit]);
    clearTimeout(timer);
}
