import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { checkSignedService, postSigned } from './SignedPost';

export interface TelemetrySettings {
    name: string;
    appVersion: string;
    url: string;
    hmacSecret: string;
    /** Of the records that wait, the newest so many are kept. */
    maxQueuedFiles: number;
    /** After so many milliseconds what couldn't be delivered is tried again, for as long as the program runs; 0 for never. */
    autoSendInterval: number;
    /** In milliseconds, for each record. */
    timeout: number;
}

export interface Delivery {
    /** Nothing is left, and nothing was refused. */
    ok: boolean;
    uploaded: number;
    queued: number;
    /** Refused for good, and deleted. */
    dropped: number;
    errors: string[];
}

export const QUEUED_RECORD_ENDING = '.json.gz';

/** Where records wait. "Documents" is the literal name, as for the program's own folder. */
export const ResolveTelemetrySessionDirectory = (name: string, { USERPROFILE, HOME } = process.env): string =>
    join(USERPROFILE || HOME || process.cwd(), 'Documents', name, 'sessions');

/** A service that is busy or that waited too long may take the same record later. */
const isFinal = (status: number) => status >= 400 && status < 500 && ![408, 429].includes(status);

export class Telemetry {
    private settings?: TelemetrySettings;
    private record: Record<string, unknown> = {};
    private retry?: NodeJS.Timeout;

    /** Fails where nothing could be sent, so that no record is made for nobody. */
    config(settings: TelemetrySettings): void {
        checkSignedService(settings.url, settings.hmacSecret);
        this.settings = settings;
    }

    setMultiple(fields: Record<string, unknown>): void {
        Object.assign(this.record, fields);
    }

    /** The record is a file before it is sent: the program may end meanwhile. */
    async send(): Promise<Delivery> {
        if (!this.settings) throw new Error('The telemetry client was not configured');
        const folder = ResolveTelemetrySessionDirectory(this.settings.name);
        const packed = await promisify(gzip)(JSON.stringify(this.record));
        this.record = {};
        await mkdir(folder, { recursive: true });
        const name = `${new Date().toISOString().replaceAll(':', '-')}-${process.pid}${QUEUED_RECORD_ENDING}`;
        await writeFile(join(folder, name), packed, { mode: 0o600 });
        return this.deliver(this.settings, folder);
    }

    /** Oldest first; after the first failure the others wait too. */
    private async deliver(settings: TelemetrySettings, folder: string): Promise<Delivery> {
        clearTimeout(this.retry);
        const files = (await readdir(folder)).filter(name => name.endsWith(QUEUED_RECORD_ENDING)).sort();
        const surplus = files.splice(0, Math.max(0, files.length - settings.maxQueuedFiles));
        for (const name of surplus) await rm(join(folder, name), { force: true });

        const delivery: Delivery = { ok: false, uploaded: 0, queued: files.length, dropped: 0, errors: [] };
        for (const name of files) {
            const outcome = await this.upload(settings, join(folder, name));
            if (outcome.error) delivery.errors.push(outcome.error);
            if (outcome.result === 'queued') break;
            delivery[outcome.result]++;
            delivery.queued--;
            await rm(join(folder, name), { force: true });
        }
        delivery.ok = delivery.errors.length === 0;
        if (delivery.queued > 0 && settings.autoSendInterval > 0) {
            const tryAgain = () => void this.deliver(settings, folder).catch(() => undefined); // the files are there for the next run
            this.retry = setTimeout(tryAgain, settings.autoSendInterval).unref();
        }
        return delivery;
    }

    private async upload(
        { name, appVersion, ...service }: TelemetrySettings,
        path: string,
    ): Promise<{ result: 'uploaded' | 'dropped' | 'queued'; error?: string }> {
        try {
            const headers = { 'Content-Encoding': 'gzip', 'User-Agent': `${name}/${appVersion}` };
            const { ok, status, error } = await postSigned({ ...service, headers, body: await readFile(path) });
            if (ok) return { result: 'uploaded' };
            return { result: isFinal(status) ? 'dropped' : 'queued', error: `HTTP status ${status} ${error}`.trim() };
        } catch (error) {
            return { result: 'queued', error: (error as Error).message };
        }
    }
}
