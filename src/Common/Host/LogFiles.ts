import { once } from 'node:events';
import { closeSync, openSync } from 'node:fs';
import { EOL } from 'node:os';
import { dirname } from 'node:path';
import { Writable } from 'node:stream';
import type { RotatingFileStream } from 'rotating-file-stream';
import { createStream } from 'rotating-file-stream';
import type { LogOutput, LogRecord } from '../Logger';
import { buildLogLine } from '../LogLine';
import { ConsoleLogOutput } from './Logger';
import { appPaths, CreateFolders } from './Paths';

const ROTATION_RETRY_MS = 60_000;
const PIECE_BYTES = 64 * 1024;
/** What may wait for a disk slower than the network fills it; further lines are dropped and counted. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

interface LogFileOptions {
    path: string;
    /** How many older files are kept beside the live one: application1.log is the newest of them. */
    rotated: number;
    /** The live file is rotated once it has this size, such as "20M". */
    size: string;
}

/** One log file. A full disk costs lines, a failed rotation (a viewer holds the file) costs none; neither ends the program. */
class LogFile extends Writable {
    private stream: RotatingFileStream | undefined;
    /** After a failed rotation the file grows on until the next try; 0 while rotation works. */
    private plainUntil = 0;

    constructor(private readonly options: LogFileOptions) {
        super();
        closeSync(openSync(options.path, 'a'));
    }

    override _writev(chunks: { chunk: Buffer }[], done: () => void): void {
        void this.append(chunks.map(({ chunk }) => chunk)).then(done);
    }

    override _final(done: () => void): void {
        void this.closeStream().then(done);
    }

    /** Few writes for a burst, and yet small ones, so that a file ends near its size. */
    private async append(lines: Buffer[]): Promise<void> {
        let from = 0;
        let bytes = 0;
        for (const [index, line] of lines.entries()) {
            bytes += line.length;
            if (bytes < PIECE_BYTES && index < lines.length - 1) continue;
            await this.appendPiece(Buffer.concat(lines.slice(from, index + 1)));
            from = index + 1;
            bytes = 0;
        }
    }

    private async appendPiece(piece: Buffer): Promise<void> {
        try {
            const stream = await this.currentStream();
            await new Promise<void>((resolve, reject) => stream.write(piece, error => (error ? reject(error) : resolve())));
        } catch {
            // When it was the rotation that failed, the lines are in the file: it comes after the write.
            this.stream = undefined;
            this.plainUntil = Date.now() + ROTATION_RETRY_MS;
        }
    }

    private async currentStream(): Promise<RotatingFileStream> {
        if (this.plainUntil > 0 && Date.now() >= this.plainUntil) {
            await this.closeStream();
            this.plainUntil = 0;
        }
        if (!this.stream && this.plainUntil === 0) {
            this.stream = await this.open(true).catch(() => undefined);
            if (!this.stream) this.plainUntil = Date.now() + ROTATION_RETRY_MS;
        }
        return (this.stream ??= await this.open(false));
    }

    private async open(rotating: boolean): Promise<RotatingFileStream> {
        const { path, rotated, size } = this.options;
        const name = (index: number | Date | null) => (index ? path.replace(/\.log$/, `${String(index)}.log`) : path);
        const stream = createStream(name, rotating ? { size, rotate: rotated } : {});
        stream.on('error', () => {});
        await once(stream, 'open');
        return stream;
    }

    private async closeStream(): Promise<void> {
        const { stream } = this;
        this.stream = undefined;
        if (stream) await new Promise<void>(resolve => stream.end(() => resolve()));
    }
}

/** Hands each line to its file; its level has been looked at before. */
function routeToFiles(application: LogFile, memory: LogFile): LogOutput {
    let dropped = 0;
    return {
        write({ line, memory: isMemory }: LogRecord) {
            if (application.writableLength + memory.writableLength > MAX_WAITING_BYTES) {
                dropped++;
                return;
            }
            if (dropped > 0) {
                const message = `${dropped} log lines were dropped: the disk could not keep up`;
                application.write(`${buildLogLine({ level: 'warn', message })}${EOL}`);
                dropped = 0;
            }
            (isMemory ? memory : application).write(`${line}${EOL}`);
        },
        async close() {
            await Promise.all([application, memory].map(file => new Promise<void>(resolve => file.end(resolve))));
        },
    };
}

/** The log files of the main process, their only writer; the console alone when they can't be set up. */
export function createLoggerTransports(
    application = appPaths.PATH_LOGGING_FILE,
    memory = appPaths.PATH_MEMORY_LOGGING_FILE,
    size = '20M',
): LogOutput {
    try {
        CreateFolders([dirname(application), dirname(memory)]);
        return routeToFiles(
            new LogFile({ path: application, rotated: 4, size }),
            new LogFile({ path: memory, rotated: 19, size }),
        );
    } catch (error) {
        ConsoleLogOutput.write({ level: 'error', line: `The log files can't be written: ${String(error)}`, memory: false });
        return ConsoleLogOutput;
    }
}
