import type { FileProgress, ProcedureEvent, ProcedureStep } from '../../Common/Records/Procedures';
import { TRANSFER_SETTINGS } from '../../Common/Records/Procedures';
import { OBJECT_TYPE, PROPERTY } from '../../Enumerations/Identifiers';
import { MaxUnsegmentedRequestBytes } from '../actions/frame';
import type { ConfirmedReply } from './replies/ConfirmedReplies';
import { DescribeReply, MayHaveActed, ReadNumberValue, ReadTextValue } from './replies/ConfirmedReplies';
import type { StackProcedureClient } from './replies/StackProcedureClient';

export const CANCELLED = 'Cancelled.';
const MIN_CHUNK_BYTES = TRANSFER_SETTINGS.chunkBytes.min;
/** Header and tags around the data, in the longer of request and acknowledgement. */
const APDU_OVERHEAD_BYTES = 32;
const DEFAULT_RECORDS_PER_REQUEST = 8;

/** Ends a run early; the message is for the user. */
export class ProcedureStop extends Error {}

/** With a reply, its sentence follows. */
export function Stop(message: string, reply?: ConfirmedReply): never {
    throw new ProcedureStop(reply ? `${message} ${DescribeReply(reply)}` : message);
}

export interface ProcedureOptions {
    deviceInstance: number;
    chunkBytes: number;
    requestRetries: number;
    onEvent(event: ProcedureEvent): void;
}

export interface ProcedureFailure {
    status: 'failed' | 'cancelled';
    reason: string;
}

/** One run against one device: its requests with their resends, its events, and the sizes that the device has turned out to take. */
export class Procedure {
    readonly warnings: string[] = [];
    isCancelled = false;
    private cancellation = CANCELLED;
    /** Once lowered, these two stay so for the later files of the run. */
    chunkBytes: number;
    recordsPerRequest = DEFAULT_RECORDS_PER_REQUEST;
    /** The longest request that reaches the device, known after `FitChunkToDevice`. */
    apduBytes = Infinity;

    constructor(
        readonly client: StackProcedureClient,
        readonly options: ProcedureOptions,
    ) {
        this.chunkBytes = options.chunkBytes;
    }

    Info(step: ProcedureStep, message: string, progress?: FileProgress): void {
        this.options.onEvent({ level: 'info', step, message, progress });
    }

    Warn(step: ProcedureStep, message: string): void {
        this.warnings.push(message);
        this.options.onEvent({ level: 'warning', step, message });
    }

    /** The run stops at its next step, without waiting for a reply or a pause. `why`, where it isn't the user's wish. */
    Cancel(why?: string): void {
        if (why && !this.isCancelled) this.cancellation = `Cancelled: ${why}`;
        this.isCancelled = true;
        this.client.CancelPending();
    }

    CheckCancelled(): void {
        if (this.isCancelled) Stop(this.cancellation);
    }

    /** Tells why the run ends. What is no stop is a fault of ours, and is thrown on. */
    Fail(stop: unknown): ProcedureFailure {
        if (!(stop instanceof ProcedureStop)) throw stop;
        if (this.isCancelled) {
            this.Warn('abort', this.cancellation);
            return { status: 'cancelled', reason: this.cancellation };
        }
        this.options.onEvent({ level: 'error', step: 'abort', message: stop.message });
        return { status: 'failed', reason: stop.message };
    }

    /** For what does no harm twice: sent again while it times out. Stops the run on a cancel. */
    async Request(send: () => Promise<ConfirmedReply>): Promise<ConfirmedReply> {
        this.CheckCancelled();
        const reply = await this.Repeat(send, () => !this.isCancelled);
        this.CheckCancelled();
        return reply;
    }

    /** The same without regard to a cancel. */
    async Repeat(send: () => Promise<ConfirmedReply>, goesOn = () => true): Promise<ConfirmedReply> {
        let reply = await send();
        for (let left = this.options.requestRetries; reply.kind === 'timeout' && left > 0 && goesOn(); left--)
            reply = await send();
        return reply;
    }

    /**
     * For what a device refuses the second time. After a timeout it is asked whether the request has taken effect: if so, that
     * counts as its acknowledgement; only if it plainly hasn't does the request go out again.
     */
    async RequestOnce(
        send: () => Promise<ConfirmedReply>,
        hasTakenEffect: () => Promise<boolean | undefined>,
    ): Promise<ConfirmedReply> {
        for (let left = this.options.requestRetries; ; left--) {
            const reply = await send();
            if (reply.kind !== 'timeout') return reply;
            const effect = MayHaveActed(reply) && (await hasTakenEffect());
            if (effect) return { kind: 'simpleAck' };
            if (effect === undefined || left === 0) return reply;
        }
    }

    ReadDeviceProperty(property: number): Promise<ConfirmedReply> {
        return this.Request(() => this.client.ReadProperty(OBJECT_TYPE.DEVICE, this.options.deviceInstance, property));
    }

    ReadFileProperty(fileInstance: number, property: number): Promise<ConfirmedReply> {
        return this.Request(() => this.client.ReadProperty(OBJECT_TYPE.FILE, fileInstance, property));
    }

    async ReadOptionalNumber(property: number): Promise<number | null> {
        return ReadNumberValue(await this.ReadDeviceProperty(property));
    }

    async ReadOptionalText(property: number): Promise<string | null> {
        return ReadTextValue(await this.ReadDeviceProperty(property));
    }

    /** The link counts too: a device on MS/TP may announce more than the bus carries. */
    async FitChunkToDevice(): Promise<void> {
        const announced = await this.ReadOptionalNumber(PROPERTY.MAX_APDU_LENGTH_ACCEPTED);
        this.apduBytes = Math.min(this.client.MaxRequestBytes(), MaxUnsegmentedRequestBytes(undefined, announced));
        this.chunkBytes = Math.min(this.chunkBytes, this.apduBytes - APDU_OVERHEAD_BYTES);
    }

    /** To half of what was too much. False: it can't get smaller. */
    HalveChunk(tried = this.chunkBytes): boolean {
        if (tried <= MIN_CHUNK_BYTES) return false;
        this.chunkBytes = Math.max(MIN_CHUNK_BYTES, Math.floor(tried / 2));
        return true;
    }

    HalveRecords(): boolean {
        if (this.recordsPerRequest === 1) return false;
        this.recordsPerRequest = Math.floor(this.recordsPerRequest / 2);
        return true;
    }
}
