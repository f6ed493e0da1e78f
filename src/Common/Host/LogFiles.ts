import { closeSync, existsSync, openSync } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { open, rename } from 'node:fs/promises';
import { EOL } from 'node:os';
import { dirname } from 'node:path';
import { Writable } from 'node:stream';
import type { LogOutput, LogRecord } from '../Logger';
import { buildLogLine } from '../LogLine';
import { ConsoleLogOutput } from './Logger';
import { appPaths, CreateFolders } from './Paths';

const MAX_FILE_BYTES = 20 * 1024 * 1024;
const ROTATION_RETRY_MS = 60_000;
const PIECE_BYTES = 64 * 1024;
/** What may wait for a disk slower than the network fills it; further lines are dropped and counted. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

interface LogFileOptions {
    path: string;
    /** How many older files are kept beside the live one: application1.log is the newest of them. */
    rotated: number;
    /** The live file is rotated once it has this many bytes. */
    size: number;
    onFailure?: (error: unknown) => void;
}

/** One log file. A full disk costs lines, a failed rotation (a viewer holds the file) costs none; neither ends the program. */
class LogFile extends Writable {
    private file: FileHandle | undefined;
    /** After a failed rotation the file grows on until then. */
    private nextRotation = 0;

    constructor(private readonly options: LogFileOptions) {
        super();
        closeSync(openSync(options.path, 'a'));
    }

    override _writev(chunks: { chunk: Buffer }[], done: () => void): void {
        void this.append(chunks.map(({ chunk }) => chunk)).then(done);
    }

    override _final(done: () => void): void {
        void this.closeFile().then(done);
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
        const { path, size } = this.options;
        try {
            // The user may have deleted it to start afresh, or put it elsewhere.
            if (this.file && !existsSync(path)) await this.closeFile();
            this.file ??= await open(path, 'a');
            await this.file.appendFile(piece);
            if ((await this.file.stat()).size >= size && Date.now() >= this.nextRotation) await this.rotate();
        } catch (error) {
            this.options.onFailure?.(error);
            await this.closeFile();
        }
    }

    /** Moves the files only up to the first free number: trying again and again must not push the oldest ones out. */
    private async rotate(): Promise<void> {
        const { path, rotated } = this.options;
        const name = (index: number) => (index > 0 ? path.replace(/\.log$/, `${index}.log`) : path);
        await this.closeFile();
        try {
            let free = 1;
            while (free < rotated && existsSync(name(free))) free++;
            for (let index = free; index > 0; index--) await rename(name(index - 1), name(index));
        } catch {
            this.nextRotation = Date.now() + ROTATION_RETRY_MS;
        }
        this.file = await open(path, 'a');
    }

    private async closeFile(): Promise<void> {
        const { file } = this;
        this.file = undefined;
        await file?.close().catch(() => {});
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
export function createLoggerTransports({
    application = appPaths.PATH_LOGGING_FILE,
    memory = appPaths.PATH_MEMORY_LOGGING_FILE,
    size = MAX_FILE_BYTES,
    onFailure,
}: { application?: string; memory?: string } & Partial<Pick<LogFileOptions, 'size' | 'onFailure'>> = {}): LogOutput {
    try {
        CreateFolders([dirname(application), dirname(memory)]);
        return routeToFiles(
            new LogFile({ path: application, rotated: 4, size, onFailure }),
            new LogFile({ path: memory, rotated: 19, size, onFailure }),
        );
    } catch (error) {
        onFailure?.(error);
        ConsoleLogOutput.write({ level: 'error', line: `The log files can't be written: ${String(error)}`, memory: false });
        return ConsoleLogOutput;
    }
}
