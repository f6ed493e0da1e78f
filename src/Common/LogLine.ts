/** How a log entry reads and travels; the same in every process, pages included. */

/** From the most to the least severe. */
export const LOG_LEVELS = ['error', 'warn', 'info', 'http', 'verbose', 'debug', 'silly'] as const;
export type LogLevel = (typeof LOG_LEVELS)[number];

export interface LogEntry {
    level: LogLevel;
    message: unknown;
    label?: string;
    time?: Date;
    fields?: Record<string, unknown>;
}

/** What a window sends for each of its lines: only the main process writes the log files. */
export interface ForwardedLogLine {
    level: LogLevel;
    line: string;
}

export const LOG_FORWARD_CHANNEL = 'logging:forward-line';
/** Long enough for a stack trace, too short for one window to fill the file with a single line. */
export const MAX_FORWARDED_LINE_LENGTH = 16384;

export const isLogLevel = (level: unknown): level is LogLevel => LOG_LEVELS.includes(level as LogLevel);

function toJson(value: unknown): string {
    try {
        return JSON.stringify(value) ?? String(value);
    } catch {
        return String(value);
    }
}

export function LogMessageText(message: unknown): string {
    if (typeof message === 'string') return message;
    return message instanceof Error ? message.message : toJson(message);
}

function fieldsText(fields: Record<string, unknown>): string {
    try {
        return JSON.stringify(fields);
    } catch {
        return JSON.stringify(Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, toJson(value)])));
    }
}

/** Many a text comes from the network: a line of its own in the file must never pass for an entry. */
const IndentFurtherLines = (text: string): string =>
    text.replace(/(\r\n|\r(?!\n)|[\n\v\f\u0085\u2028\u2029])(?! {4})/g, '$1    ');

export function buildLogLine({ level, message, label, time = new Date(), fields }: LogEntry): string {
    const all = message instanceof Error ? { ...fields, stack: message.stack } : (fields ?? {});
    const parts = [time.toISOString(), level.toUpperCase()];
    if (label) parts.push(`[${label}]`);
    parts.push(LogMessageText(message));
    if (Object.keys(all).length > 0) parts.push(fieldsText(all));
    return IndentFurtherLines(parts.join(' ').trimEnd());
}

/** What a window sent, made safe to write; nothing when it is no log line. */
export function NormalizeForwardedLogLine(sent: unknown): ForwardedLogLine | undefined {
    const { level, line } = (sent ?? {}) as Partial<Record<keyof ForwardedLogLine, unknown>>;
    if (typeof line !== 'string') return undefined;
    const excess = line.length - MAX_FORWARDED_LINE_LENGTH;
    const kept = IndentFurtherLines(line.slice(0, MAX_FORWARDED_LINE_LENGTH));
    return {
        level: isLogLevel(level) ? level : 'info',
        line: excess > 0 ? `${kept} ...[cut, ${excess} more characters]` : kept,
    };
}
