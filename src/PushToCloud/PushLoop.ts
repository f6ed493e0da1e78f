import { deflateSync, inflateSync } from 'node:zlib';
import type { Logger } from '../Common/Logger';
import { messageOf } from '../Common/Unknown';
import { IsSuccess } from './CloudApi';
import type { CloudData } from './PushedPoints';

export const PUSH_INTERVAL_MS = 10_000;
export const MAX_BUFFER = 1000;

/** An upload as it was first sent, so that it reaches the site it was meant for, with the values and the time of then. */
interface BufferItem {
    /** Compressed: a thousand uploads of a thousand values would take 100 MB. */
    snapshot: Buffer;
    token: string;
}

export interface PushSource {
    IsEnabled(): boolean;
    /** Of the active site. */
    GetToken(): string | null | undefined;
    /** Nothing while there is none. */
    GetData(): CloudData | undefined;
    /** Answers the status; fails without one. */
    Upload(token: string, envelope: string): Promise<number>;
    /** Hears after each push what the user should know; an empty text when it has arrived. */
    NoteProblem(problem: string): void;
}

/** Such an upload would be refused again and again. */
const isRefusedForGood = (status: number) => status >= 400 && status < 500 && status !== 408 && status !== 429;

/** Uploads the values every 10 seconds, and what could not be delivered as soon as that works again. */
export class PushLoop {
    private readonly buffer: BufferItem[] = [];
    private running?: { timer: NodeJS.Timeout };
    private draining?: Promise<void>;

    constructor(
        private readonly source: PushSource,
        private readonly logger: Logger,
    ) {}

    Start(): void {
        if (this.running || !this.source.IsEnabled()) return;
        const tick = async () => {
            await this.PushOnce().catch((error: unknown) => this.logger.error(`Push interval failure: ${messageOf(error)}`));
            // Else it was stopped meanwhile, and perhaps another run has begun.
            if (this.running === run) run.timer = setTimeout(tick, PUSH_INTERVAL_MS);
        };
        const run = (this.running = { timer: setTimeout(tick, 0) });
        this.logger.info('Push-to-Cloud timer started');
    }

    /** A push under way finishes. */
    Stop(): void {
        clearTimeout(this.running?.timer);
        this.running = undefined;
    }

    async PushOnce(): Promise<void> {
        const token = this.source.IsEnabled() && this.source.GetToken();
        const data = token && this.source.GetData();
        if (!data) return;
        const envelope = JSON.stringify({ _clientTime: new Date().toISOString(), _version: 1, data });
        let reason: string;
        try {
            const status = await this.source.Upload(token, envelope);
            if (IsSuccess(status)) {
                this.source.NoteProblem('');
                return await this.DrainBuffer();
            }
            if (status === 401 || status === 404) {
                this.source.NoteProblem('The cloud service no longer takes values for this site. Register it again.');
                return this.logger.warn(`Telemetry push rejected (${status}). Site needs re-registration.`);
            }
            if (isRefusedForGood(status)) {
                this.source.NoteProblem(`The cloud service refuses these values (HTTP ${status}).`);
                return this.logger.warn(`Telemetry push refused for good (${status}), and dropped.`);
            }
            reason = `HTTP ${status}`;
            this.logger.warn(`Telemetry push got ${reason}, buffering snapshot`);
        } catch (error) {
            reason = messageOf(error);
            this.logger.warn(`Telemetry push network failure, buffering: ${reason}`);
        }
        this.source.NoteProblem(`The values can't be delivered, and are kept to be sent later (${reason}).`);
        this.EnqueueBuffer({ snapshot: deflateSync(envelope), token });
    }

    private EnqueueBuffer(item: BufferItem): void {
        this.buffer.push(item);
        if (this.buffer.length > MAX_BUFFER) this.buffer.shift();
    }

    /** One at a time, so that nothing is sent twice. */
    private DrainBuffer(): Promise<void> {
        return (this.draining ??= this.drain().finally(() => (this.draining = undefined)));
    }

    private async drain(): Promise<void> {
        for (let item = this.buffer[0]; item && this.source.IsEnabled(); item = this.buffer[0]) {
            const status = await this.source.Upload(item.token, inflateSync(item.snapshot).toString()).catch(() => 0);
            if (isRefusedForGood(status)) this.logger.warn(`A buffered upload was refused for good (${status}) and is dropped.`);
            else if (!IsSuccess(status)) return;
            // The cap may have dropped it meanwhile.
            if (this.buffer[0] === item) this.buffer.shift();
        }
    }
}
