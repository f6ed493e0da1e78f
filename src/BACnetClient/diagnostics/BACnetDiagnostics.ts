/*
 * Keeps running totals in memory and hands them out as one flat snapshot. Decoded packets and
 * decode results each go to a counter that counts every message but walks only a sample of them
 * for its records. Outbound messages are added up by channel, with a measured size that is reused
 * until the next sample. Nothing here resets a total, so the figures cover the whole life of the
 * instance.
 */
import { loggerObj } from '../../Common/Host/Logger';
import type { Logger } from '../../Common/Logger';
import { messageOf } from '../../Common/Unknown';

/** A deep walk over every packet would slow the receive path: one in so many is enough for averages. */
export const OBJECT_COUNT_SAMPLE_INTERVAL = 32;

/**
 * Read once, when the module loads; any value but exactly "true" leaves it off.
 */
export const VERBOSE_PACKET_LOGGING = process.env.BACNET_VERBOSE_PACKET_LOGS === 'true';

const BYTES_PER_MB = 1_048_576;
const oneDecimal = (value: number) => Math.round(value * 10) / 10;
export const ToMB = (bytes: number) => oneDecimal(bytes / BYTES_PER_MB);

/** The records and lists in a value, each once however often it is reached. */
function countObjectNodes(root: unknown): number {
    const seen = new Set<object>();
    // A list of open values instead of recursion: deep nesting can't exhaust the call stack.
    const open = [root];
    while (open.length > 0) {
        const value = open.pop();
        // Skipping what has been seen is also what ends the walk when a value contains itself.
        if (typeof value !== 'object' || value === null || seen.has(value)) continue;
        seen.add(value);
        for (const inner of Object.values(value)) open.push(inner);
    }
    return seen.size;
}

class SampledCounter {
    messageCount = 0;
    objectCountTotal = 0;
    objectCountMax = 0;
    private sampledMessageCount = 0;

    record(value: unknown): void {
        // Counted before the walk, so a value that can't be walked is still a message.
        this.messageCount++;
        // The remainder 1 picks messages 1, 33, 65 and so on: there is an average from the very
        // first message.
        if (this.messageCount % OBJECT_COUNT_SAMPLE_INTERVAL !== 1) return;
        const objects = countObjectNodes(value);
        // Reached only when the walk has succeeded; a failed one would otherwise pull the average
        // down.
        this.sampledMessageCount++;
        this.objectCountTotal += objects;
        this.objectCountMax = Math.max(this.objectCountMax, objects);
    }

    get objectCountAverage(): number {
        return this.sampledMessageCount === 0 ? 0 : oneDecimal(this.objectCountTotal / this.sampledMessageCount);
    }
}

/** Running counts for the memory log: what the client window decodes and what it sends to the main process. */
export class CBACnetDiagnostics {
    private readonly decoded = new SampledCounter();
    private readonly results = new SampledCounter();
    private readonly outbound = new Map<string, { messages: number; bytes: number }>();
    private readonly lastSizes = new Map<string, number>();

    constructor(private readonly logger: Pick<Logger, 'debug'> = loggerObj.child({ label: 'BACnetDiagnostics' })) {}

    recordDecodedPacket(packet: unknown): void {
        this.record(this.decoded, packet, 'recordDecodedPacket');
    }

    recordDecodeResult(result: unknown): void {
        this.record(this.results, result, 'recordDecodeResult');
    }

    /** Measuring a message costs as much as sending it: one in so many is measured, and stands for those behind it. */
    recordOutboundMessage(channel: string, payload: unknown): void {
        // The count so far is that of this channel, before this message is added: its messages 1,
        // 33, 65 are measured, and a rare channel gets a size of its own at once.
        const isSample = (this.outbound.get(channel)?.messages ?? 0) % OBJECT_COUNT_SAMPLE_INTERVAL === 0;
        // `JSON.stringify` answers undefined for an undefined payload, which counts as 0 bytes
        // here.
        if (isSample) this.lastSizes.set(channel, Buffer.byteLength(JSON.stringify(payload) ?? ''));
        this.recordOutboundIpcPayload(channel, this.lastSizes.get(channel) ?? 0);
    }

    recordOutboundIpcPayload(channel: string, bytes: number): void {
        // One NaN would spoil the sums for good, so such sizes are dropped along with their
        // message.
        if (!channel || !Number.isFinite(bytes) || bytes < 0) return;
        const totals = this.outbound.get(channel) ?? { messages: 0, bytes: 0 };
        this.outbound.set(channel, { messages: totals.messages + 1, bytes: totals.bytes + bytes });
    }

    getSnapshot() {
        let messages = 0;
        let bytes = 0;
        let top = { event: '', bytes: 0 };
        for (const [event, totals] of this.outbound) {
            messages += totals.messages;
            bytes += totals.bytes;
            // Strictly greater: among equals the channel that was heard of first stays, and a
            // channel with 0 bytes is never named.
            if (totals.bytes > top.bytes) top = { event, bytes: totals.bytes };
        }
        return {
            decodeMessageCount: this.decoded.messageCount,
            decodeObjectCountTotal: this.decoded.objectCountTotal,
            decodeObjectCountMax: this.decoded.objectCountMax,
            decodeObjectCountAverage: this.decoded.objectCountAverage,
            resultMessageCount: this.results.messageCount,
            resultObjectCountTotal: this.results.objectCountTotal,
            resultObjectCountMax: this.results.objectCountMax,
            resultObjectCountAverage: this.results.objectCountAverage,
            outboundIpcMessageCount: messages,
            outboundIpcBytesTotal: bytes,
            outboundIpcMBTotal: ToMB(bytes),
            outboundIpcTopEvent: top.event,
            outboundIpcTopEventBytes: top.bytes,
        };
    }

    /** Nothing may fail into the receive path. */
    private record(counter: SampledCounter, value: unknown, operation: string): void {
        try {
            counter.record(value);
        } catch (error) {
            this.logger.debug(`${operation} failed: ${messageOf(error)}`);
        }
    }
}
