import type { ForwardedLogLine, LogLevel } from './LogLine';
import { buildLogLine, isLogLevel, LOG_FORWARD_CHANNEL, LOG_LEVELS, LogMessageText } from './LogLine';

/** A message that is costly to word can be given as a function: it is called only for a line that is written. */
type Log = (message: unknown, fields?: Record<string, unknown>) => void;

export interface Logger extends Record<LogLevel, Log> {
    /** A logger whose lines carry the component's name; made once, when the component loads. */
    child(options: { label: string }): Logger;
}

export interface LogRecord extends ForwardedLogLine {
    /** Belongs in the memory log. */
    memory: boolean;
}

export interface LogOutput {
    write(record: LogRecord): void;
    /** Ends when every line is where it belongs. */
    close(): Promise<void>;
}

export const isMemoryText = (text: string) => text.includes('memory:');

/** Whether an entry passes the threshold; an unknown one counts as "debug". */
export function IsLogged(level: LogLevel, threshold: string | undefined): boolean {
    return LOG_LEVELS.indexOf(level) <= LOG_LEVELS.indexOf(isLogLevel(threshold) ? threshold : 'debug');
}

export function CreateLogger(
    threshold: string | undefined,
    write: LogOutput['write'],
    levelOf = (level: LogLevel) => level,
): Logger {
    const withLabel = (label?: string): Logger => {
        const methods = LOG_LEVELS.map((asked): [LogLevel, Log] => [
            asked,
            (given, fields) => {
                const level = levelOf(asked);
                if (!IsLogged(level, threshold)) return;
                try {
                    const message: unknown = typeof given === 'function' ? given() : given;
                    const line = buildLogLine({ level, message, label, fields });
                    write({ level, line, memory: isMemoryText(LogMessageText(message)) });
                } catch {
                    // Logging never fails into the code that logs.
                }
            },
        ]);
        return { ...(Object.fromEntries(methods) as Record<LogLevel, Log>), child: options => withLabel(options.label) };
    };
    return withLabel();
}

/** The output of every window: the main process writes the line. */
export function IpcLogTransport(send: (channel: typeof LOG_FORWARD_CHANNEL, payload: ForwardedLogLine) => unknown): LogOutput {
    return {
        write: ({ level, line }) => void send(LOG_FORWARD_CHANNEL, { level, line }),
        close: () => Promise.resolve(),
    };
}
