import type { Done, FileProgress, ProcedureEvent, ProcedureStep } from '../../Common/Records/Procedures';
import { TRANSFER_SETTINGS } from '../../Common/Records/Procedures';
import { OBJECT_TYPE, PROPERTY } from '../../Enumerations/Identifiers';
import { MaxUnsegmentedRequestBytes } from '../actions/frame';
import type { ConfirmedReply } from './replies/ConfirmedReplies';
import {
    DescribeReply,
    HasLeft,
    IsBusy,
    IsError,
    MayHaveActed,
    ReadNumberValue,
    ReadTextValue,
} from './replies/ConfirmedReplies';
import type { StackProcedureClient } from './replies/StackProcedureClient';

export const CANCELLED = 'Cancelled.';
export const MIN_CHUNK_BYTES = TRANSFER_SETTINGS.chunkBytes.min;
/** Header and tags around the data, in the longer of request and acknowledgement. */
const APDU_OVERHEAD_BYTES = 32;
const DEFAULT_RECORDS_PER_REQUEST = 8;
/** For a device that is busy, or silent while it erases or stores. */
export const PATIENCE_MS = 60_000;
const WAITS_FOR_LINK = 'No device can be reached on this network just now. This waits until one can, or until you cancel it.';
/** One who sees a run stand still without a reason would cancel it, and leave the device with half its files. */
const UNEXPLAINED_MS = 5000;

/** Ends a run early; the message is for the user. */
export class ProcedureStop extends Error {
    /** Whether it tells what has become of the device, so that a cancel doesn't change it. */
    readonly isVerdict: boolean = false;
}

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

/** How long a request is repeated, and what ends that. Each kind of request names where it differs from the usual. */
export interface Patience {
    /** While the device refuses it as busy. */
    busyMs?: number;
    /** While nobody answers, and at least as often as the page's retries say. Usually only so often, until the run `isUnderWay`. */
    silentMs?: number;
    /** Usually until a cancel. */
    goesOn?(): boolean;
    /**
     * For what a device refuses the second time, or must not do twice. Asked after each silence: "done" counts as the
     * acknowledgement, "not done" lets the request go out again, also where the page has no retries, "unknown" ends it.
     */
    lookForEffect?(): Promise<'done' | 'not done' | 'unknown'>;
}

/** One run against one device: its requests with their resends, its events, and the sizes that the device has turned out to take. */
export class Procedure {
    readonly warnings: string[] = [];
    isCancelled = false;
    /** The device is in its mode, or its file is being replaced: to give up costs it more than to wait. */
    isUnderWay = false;
    done?: Done;
    private cancellation = CANCELLED;
    private step: ProcedureStep = 'check';
    /** The user knows that this waits for the link. */
    private isToldOfWait = false;
    /** Once lowered, these two stay so for the later files of the run. */
    chunkBytes: number;
    recordsPerRequest = DEFAULT_RECORDS_PER_REQUEST;
    /** The most that has got through in one write. */
    takenBytes = 0;
    /** The longest request that reaches the device, known after `FitChunkToDevice`. */
    apduBytes = Infinity;

    constructor(
        readonly client: StackProcedureClient,
        readonly options: ProcedureOptions,
    ) {
        this.chunkBytes = options.chunkBytes;
    }

    Info(step: ProcedureStep, message: string, progress?: FileProgress): void {
        this.step = step;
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
        if (this.isCancelled && !stop.isVerdict) {
            this.Warn('abort', this.cancellation);
            return { status: 'cancelled', reason: this.cancellation };
        }
        this.options.onEvent({ level: 'error', step: 'abort', message: stop.message });
        return { status: 'failed', reason: stop.message };
    }

    /** Stops the run on a cancel. */
    async Request(send: () => Promise<ConfirmedReply>, patience?: Patience): Promise<ConfirmedReply> {
        this.CheckCancelled();
        const reply = await this.Repeat(send, patience);
        this.CheckCancelled();
        return reply;
    }

    /** The one place where a request is sent again because the device was busy or silent. */
    async Repeat(send: () => Promise<ConfirmedReply>, patience: Patience = {}): Promise<ConfirmedReply> {
        const { client, options } = this;
        const { clock } = client;
        const { busyMs = PATIENCE_MS, silentMs = this.isUnderWay ? PATIENCE_MS : 0, lookForEffect } = patience;
        const retries = Math.max(options.requestRetries, lookForEffect ? 1 : 0);
        const goesOn = patience.goesOn ?? (() => !this.isCancelled);
        let startedAt = clock.elapsed();
        let [sentAt, silences, isExplained] = [startedAt, 0, false];
        let reply = await send();
        // Of the last try that the device may have seen: it tells more than a later one that never left.
        let told = reply;
        while ((IsBusy(reply) || reply.kind === 'timeout' || reply.kind === 'cancelled') && goesOn()) {
            const wasWaitingForLink = client.canWaitForLink;
            // A link that is about to go leaves no time to ask.
            if (lookForEffect && MayHaveActed(reply) && !client.isLinkEnding) {
                const effect = await lookForEffect();
                // One that was busy with the request answers it before the look.
                if (reply.kind === 'timeout' && reply.late) {
                    reply = told = reply.late;
                    continue;
                }
                if (effect === 'done') return { kind: 'simpleAck' };
                if (effect === 'unknown' && !client.isLinkEnding) break;
            }
            // Not where the look above has already waited.
            if (client.canWaitForLink && !this.isToldOfWait) this.Info(this.step, WAITS_FOR_LINK);
            this.isToldOfWait = client.canWaitForLink;
            const isBusy = IsBusy(reply);
            // The device has its whole time once it can be reached.
            if (wasWaitingForLink) [startedAt, silences, isExplained] = [clock.elapsed(), 0, false];
            else if (!isBusy) silences++;
            const limitMs = isBusy ? busyMs : silentMs;
            const passedMs = clock.elapsed() - startedAt;
            if (passedMs >= limitMs) {
                if (isBusy || silences > retries) break;
            } else if (passedMs >= UNEXPLAINED_MS && !isExplained) {
                isExplained = true;
                const state = isBusy ? 'is busy' : "doesn't answer";
                this.Info(this.step, `The device ${state}. It is asked again for up to ${limitMs / 1000} seconds.`);
            }
            await client.Sleep(Math.max(0, sentAt + client.repeatMs - clock.elapsed()));
            if (!goesOn()) break;
            sentAt = clock.elapsed();
            reply = await send();
            if (HasLeft(reply)) told = reply;
        }
        this.isToldOfWait = false;
        return told;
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
        const reply = await this.ReadDeviceProperty(PROPERTY.MAX_APDU_LENGTH_ACCEPTED);
        if (IsError(reply, 'unknownObject'))
            Stop(`Another device answers at this address. Scan again to find device ${this.options.deviceInstance}.`);
        const announced = ReadNumberValue(reply);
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
