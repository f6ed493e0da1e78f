import { existsSync } from 'node:fs';
import { mkdir, open, readFile, rename, stat, truncate, type FileHandle } from 'node:fs/promises';
import { dirname, join, parse } from 'node:path';
import { loggerObj } from '../../../Common/Host/Logger';
import { messageOf } from '../../../Common/Unknown';
import { buildPcapGlobalHeader, buildPcapRecord, hasOneSender, PCAP_GLOBAL_HEADER_LENGTH, type LinkType } from './PcapFormat';

const logger = loggerObj.child({ label: 'PcapSessionRecorder' });

const MAX_STREAM_BACKPRESSURE_BYTES = 8 * 1024 * 1024;
/** What the names of earlier runs' captures end with, newest first. */
const EARLIER = ['.previous', '.previous-2', '.previous-3'];
/** An hour alone on an MS/TP trunk, looking for others. A larger capture counts as answered unseen: the next one waits for the look. */
const MOST_LOOKED_AT = 4 * 1024 * 1024;

export class CaptureIsFull extends Error {}

export interface PcapRecorderConfigureOptions {
    enabled?: boolean;
    filePath?: string;
}

export interface RecorderParts {
    /** The capture has ended by itself. */
    onFailure?(error: unknown): void;
    open?: typeof open;
    /** Without it the file may fill the disk. */
    maxFileBytes?: number;
}

/** From one open of the file to its close. */
interface Capture {
    path: string;
    file?: FileHandle;
    /** Up to the end of the last whole record. */
    bytesWritten: number;
    waiting: Buffer[];
    unwrittenBytes: number;
    droppedPackets: number;
    warned: Set<'cap' | 'backpressure'>;
    hasFailed: boolean;
}

const sizeOf = (path: string) =>
    stat(path).then(
        file => file.size,
        () => 0,
    );

/** Nobody but one station speaks in it, as when the program was started where there is no device. */
async function isUnanswered(path: string): Promise<boolean> {
    if ((await sizeOf(path)) > MOST_LOOKED_AT) return false;
    return readFile(path).then(hasOneSender, () => false);
}

/**
 * Moves an earlier run's capture aside, if it holds a packet. Where there is no place left, the oldest that nobody answered in goes,
 * else the oldest. False: it stands where it was.
 */
async function keepEarlier(path: string): Promise<boolean> {
    if ((await sizeOf(path)) <= PCAP_GLOBAL_HEADER_LENGTH) return true;
    const { dir, name, ext } = parse(path);
    const names = [path, ...EARLIER.map(end => join(dir, name + end + ext))];
    let place = names.findIndex(one => !existsSync(one));
    if (place < 0) place = (await Promise.all(names.map(isUnanswered))).lastIndexOf(true);
    try {
        for (let to = place < 0 ? EARLIER.length : place; to > 0; to--) await rename(names[to - 1]!, names[to]!);
        return true;
    } catch (error) {
        logger.warn(`keepEarlier: the capture of an earlier run can't be renamed: ${messageOf(error)}`);
        return false;
    }
}

/** Writes the packets of a session into a capture file. The network never waits for it, and never learns of its failures. */
export class PcapSessionRecorder {
    private capture?: Capture;
    /** The first open of a run begins a new file, the later ones append. */
    private hasInitializedCaptureInThisRun = false;
    /** All work on the file, in order: an open sees the size that the close before it has left. */
    private work: Promise<void> = Promise.resolve();

    constructor(
        private readonly linkType: LinkType,
        private readonly parts: RecorderParts = {},
    ) {}

    get enabled(): boolean {
        return this.capture !== undefined;
    }

    configure({ enabled, filePath: path }: PcapRecorderConfigureOptions = {}): void {
        if (enabled && path === this.capture?.path) return;
        void this.close();
        if (!enabled || !path) return;
        const capture: Capture = {
            path,
            bytesWritten: 0,
            waiting: [],
            unwrittenBytes: 0,
            droppedPackets: 0,
            warned: new Set(),
            hasFailed: false,
        };
        this.capture = capture;
        this.enqueue(capture, 'openStream: failed to initialize pcap capture', () => this.openStream(capture));
    }

    /** Copies the octets. */
    recordPacket(packet: Uint8Array, timeMs = Date.now()): void {
        const { capture } = this;
        if (!capture) return;
        const record = buildPcapRecord(packet, timeMs);
        if (capture.unwrittenBytes > MAX_STREAM_BACKPRESSURE_BYTES) {
            const figures = `bufferedBytes=${capture.unwrittenBytes} maxBufferedBytes=${MAX_STREAM_BACKPRESSURE_BYTES}`;
            return this.drop(
                capture,
                'backpressure',
                `pcap stream is behind; dropping capture packets. filePath=${capture.path} ${figures}`,
            );
        }
        capture.unwrittenBytes += record.length;
        if (capture.waiting.push(record) === 1) this.enqueue(capture, 'pcap stream error', () => this.writeWaiting(capture));
    }

    /** Ends when all that was recorded is in the file. */
    close(): Promise<void> {
        const { capture } = this;
        this.capture = undefined;
        if (capture) {
            this.enqueue(capture, 'close: failed to close pcap stream', async () => {
                if (capture.droppedPackets > 0)
                    logger.warn(`close: pcap capture dropped ${capture.droppedPackets} packet(s) for ${capture.path}`);
                await capture.file?.close();
            });
        }
        return this.work;
    }

    private enqueue(capture: Capture, failure: string, step: () => Promise<void>): void {
        this.work = this.work
            .then(() => (capture.hasFailed ? undefined : step()))
            .catch(error => this.fail(capture, failure, error));
    }

    private async openStream(capture: Capture): Promise<void> {
        await mkdir(dirname(capture.path), { recursive: true });
        const appends = this.hasInitializedCaptureInThisRun || !(await keepEarlier(capture.path));
        capture.file = await (this.parts.open ?? open)(capture.path, appends ? 'a' : 'w');
        this.hasInitializedCaptureInThisRun = true;
        capture.bytesWritten = (await capture.file.stat()).size;
        if (capture.bytesWritten === 0) await this.writeBuffer(capture, buildPcapGlobalHeader(this.linkType));
        logger.info(`PCAP capture enabled at: ${capture.path}`);
    }

    private async writeWaiting(capture: Capture): Promise<void> {
        const { maxFileBytes = Infinity } = this.parts;
        const records = capture.waiting.splice(0);
        let size = capture.bytesWritten;
        const fitting = records.filter(record => {
            const fits = size + record.length <= maxFileBytes;
            if (fits) size += record.length;
            else
                this.drop(
                    capture,
                    'cap',
                    `pcap capture reached its size limit and stopped recording. filePath=${capture.path} maxBytes=${maxFileBytes}`,
                );
            return fits;
        });
        await this.writeBuffer(capture, Buffer.concat(fitting));
        for (const record of records) capture.unwrittenBytes -= record.length;
        // Left open, it would be shown as recording while it drops everything.
        if (fitting.length === records.length || this.capture !== capture) return;
        void this.close();
        this.parts.onFailure?.(new CaptureIsFull(`its file has reached ${Math.round(maxFileBytes / 2 ** 20)} MB`));
    }

    private async writeBuffer(capture: Capture, octets: Buffer): Promise<void> {
        try {
            await capture.file?.writeFile(octets);
        } catch (error) {
            // A full disk takes a part. Behind half a record, nothing that is appended later could be read.
            await truncate(capture.path, capture.bytesWritten).catch(() => undefined);
            throw error;
        }
        capture.bytesWritten += octets.length;
    }

    private drop(capture: Capture, cause: 'cap' | 'backpressure', warning: string): void {
        capture.droppedPackets++;
        if (!capture.warned.has(cause)) logger.warn(`writeBuffer: ${warning}`);
        capture.warned.add(cause);
    }

    private async fail(capture: Capture, failure: string, error: unknown): Promise<void> {
        capture.hasFailed = true;
        if (this.capture === capture) this.capture = undefined;
        logger.error(`${failure}: ${messageOf(error)}`);
        this.parts.onFailure?.(error);
        await capture.file?.close().catch(() => undefined);
    }
}
