/*
 * Keeps the exchanges of a device that take more than one message: segmented requests coming in,
 * segmented answers going out, and requests the device makes itself. Each direction has its own
 * map, keyed by peer and invoke ID. `collect` gathers a request, `acknowledge` sends its answer
 * whole or in segments, and `ask` repeats a request until something comes back. `take` hands later
 * messages to the function waiting under their key, and timers from `after` drive the repeats.
 */
import { Writer } from '../../src/Platform/BACnetStack/Codec/Writer';
import { abortReasons, SegmentCollector } from '../../src/Platform/BACnetStack/Engine/SegmentCollector';
import { maxApduOctets, maxSegmentCounts, writeApduHeader, type ApduHeader } from '../../src/Platform/BACnetStack/Frame/Apdu';
import type { DeviceTraits } from './PlayedDevice';
import type { Peer } from './Service';

type Header<Kind> = Extract<ApduHeader, { kind: Kind }>;
export type Request = Header<'confirmedRequest'>;
export type Answer = Header<'simpleAck' | 'complexAck' | 'error' | 'reject' | 'abort'>['kind'] | 'timeout';

const WINDOW = 4;
const SEGMENT_TIMEOUT_MS = 1000;
const APDU_TIMEOUT_MS = 3000;
/**
 * Repeats after the first sending, so a message goes out up to four times.
 */
const RETRIES = 3;
const ACK_HEADER = 3;
/**
 * Two octets more than an unsegmented answer, for the sequence number and the window size.
 */
const SEGMENT_HEADER = 5;
export const MAX_SEGMENTS = 64;

export function apduOf(header: ApduHeader, body?: Uint8Array): Uint8Array {
    const writer = new Writer();
    writeApduHeader(writer, header);
    if (body) writer.take(body);
    return writer.finish();
}

export interface Surroundings {
    traits: DeviceTraits;
    send(peer: Peer, apdu: Uint8Array, expectingReply?: boolean): void;
    /** Answers the function that cancels it. */
    after(ms: number, run: () => void): () => void;
}

/**
 * The network and address behind a router belong to the key, because devices behind one router
 * share its address and may use the same invoke ID.
 */
const keyOf = ({ address, behind }: Peer, invokeId: number) =>
    `${address}/${behind?.network}/${behind?.address.join()}/${invokeId}`;

/** A device's side of clause 5: segments in both directions, and the requests that it makes itself. */
export class Transactions {
    private readonly incoming = new Map<string, SegmentCollector>();
    /**
     * Called with an acknowledgement it moves the sending on; called without one it ends it.
     */
    private readonly outgoing = new Map<string, (ack?: Header<'segmentAck'>) => void>();
    private readonly asking = new Map<string, (answer: Answer) => void>();
    private lastInvokeId = 0;

    constructor(private readonly device: Surroundings) {}

    /** The request's parameters, once they are whole. */
    collect(peer: Peer, request: Request, body: Uint8Array): Uint8Array | undefined {
        const { invokeId, segment } = request;
        const key = keyOf(peer, invokeId);
        if (!segment) return body;
        if (!this.can('segmented-receive')) return void this.abort(peer, invokeId, abortReasons.segmentationNotSupported);
        // Segment 0 starts afresh and replaces an unfinished collection under the same key. A
        // later segment without a collector finds nothing below, so it gets no reply and the
        // result is undefined.
        if (segment.sequenceNumber === 0)
            this.incoming.set(
                key,
                new SegmentCollector({ maxSegments: MAX_SEGMENTS, windowSize: WINDOW, timeoutMs: this.segmentTimeout }),
            );
        const { ack, whole, abort } = this.incoming.get(key)?.add(segment, body, Date.now() / 1000) ?? {};
        if (ack) this.device.send(peer, apduOf({ kind: 'segmentAck', server: true, invokeId, ...ack }));
        if (abort !== undefined) this.abort(peer, invokeId, abort);
        return whole;
    }

    abort(peer: Peer, invokeId: number, reason: number): void {
        this.device.send(peer, apduOf({ kind: 'abort', server: true, invokeId, reason }));
    }

    acknowledge(peer: Peer, request: Request, body: Uint8Array): void {
        const { invokeId, service } = request;
        // The smaller limit of the two sides counts. A code that the table lacks leaves the
        // device's own limit.
        const largest = Math.min(this.device.traits.maxApdu, maxApduOctets[request.maxApdu] ?? Infinity);
        // With a limit of 50 a body of 47 octets still goes out whole, and one of 48 needs
        // segments.
        if (ACK_HEADER + body.length <= largest)
            return this.device.send(peer, apduOf({ kind: 'complexAck', invokeId, service }, body));
        if (!this.can('segmented-transmit') || !request.segmentedResponseAccepted)
            return this.abort(peer, invokeId, abortReasons.segmentationNotSupported);
        // With a limit of 50 each segment carries 45 octets, so a body of 100 makes three segments
        // of 45, 45 and 10.
        const size = largest - SEGMENT_HEADER;
        const count = Math.ceil(body.length / size);
        // A count that is zero or lacking in the table becomes 256, as many segments as a
        // one-octet sequence number can tell apart.
        if (count > (maxSegmentCounts[request.maxSegments] || 256))
            return this.abort(peer, invokeId, abortReasons.bufferOverflow);
        const segments = Array.from({ length: count }, (_, sequenceNumber) => {
            const segment = { sequenceNumber, moreFollows: sequenceNumber < count - 1, proposedWindowSize: WINDOW };
            return apduOf(
                { kind: 'complexAck', invokeId, service, segment },
                body.subarray(sequenceNumber * size).subarray(0, size),
            );
        });
        this.sendSegments(peer, keyOf(peer, invokeId), segments);
    }

    /** Unsegmented, and repeated while nothing comes back. */
    ask(peer: Peer, service: number, body: Uint8Array): Promise<Answer> {
        // Starts at 1 and returns to 0 after 255, since the invoke ID is a single octet.
        const invokeId = (this.lastInvokeId = (this.lastInvokeId + 1) % 256);
        const key = keyOf(peer, invokeId);
        const header = { invokeId, service, segmentedResponseAccepted: false, maxSegments: 0, maxApdu: 5 };
        return new Promise(resolve => {
            let cancel: () => void;
            // Cancels the timer of the latest attempt; without that the request would be repeated
            // after its answer.
            const end = (answer: Answer) => {
                cancel();
                this.asking.delete(key);
                resolve(answer);
            };
            const attempt = (left: number) => {
                this.device.send(peer, apduOf({ kind: 'confirmedRequest', ...header }, body), true);
                // Without an answer the request goes out at 0, 3000, 6000 and 9000 ms, and the
                // promise resolves to `timeout` at 12000 ms. It does not reject.
                cancel = this.device.after(APDU_TIMEOUT_MS, () => (left > 0 ? attempt(left - 1) : end('timeout')));
            };
            // Registered before the first sending, so that an answer arriving during `send` finds
            // its function.
            this.asking.set(key, end);
            attempt(RETRIES);
        });
    }

    /** Whatever is no request. */
    take(peer: Peer, header: Exclude<ApduHeader, { kind: 'confirmedRequest' | 'unconfirmedRequest' }>): void {
        const key = keyOf(peer, header.invokeId);
        // An abort from the client side ends an answer being sent, while one from the server side
        // settles a request of this device. A message whose key is unknown has no effect.
        if (header.kind === 'segmentAck') this.outgoing.get(key)?.(header);
        else if (header.kind === 'abort' && !header.server) this.outgoing.get(key)?.();
        else this.asking.get(key)?.(header.kind);
    }

    private get segmentTimeout(): number {
        return this.device.traits.segmentTimeoutMs ?? SEGMENT_TIMEOUT_MS;
    }

    private can(direction: 'segmented-receive' | 'segmented-transmit'): boolean {
        return [direction, 'segmented-both'].includes(this.device.traits.segmentation);
    }

    private sendSegments(peer: Peer, key: string, segments: Uint8Array[]): void {
        // `next` is the first segment not yet acknowledged. The first window is a single segment,
        // because the peer names its window size only in its acknowledgement.
        let [next, window] = [0, 1];
        let cancel: () => void;
        const sendWindow = (left: number) => {
            for (const segment of segments.slice(next, next + window)) this.device.send(peer, segment, true);
            // Silence repeats the same window. After the fourth sending the answer is given up
            // without telling the peer.
            cancel = this.device.after(this.segmentTimeout, () => (left > 0 ? sendWindow(left - 1) : this.outgoing.delete(key)));
        };
        // Ends an earlier answer under this key and its timer. It must run before the new function
        // takes its place.
        this.outgoing.get(key)?.();
        this.outgoing.set(key, ack => {
            // With `next` at 4, a positive acknowledgement of 3 has already been dealt with, and
            // acting on it would send the window twice. A negative one passes, as it asks for a
            // repeat.
            if (ack && ack.sequenceNumber < next && !ack.negative) return; // a double
            cancel();
            if (!ack || ack.sequenceNumber === segments.length - 1) return void this.outgoing.delete(key);
            // An acknowledgement of 2 with a window of 4 sends segments 3 to 6, as far as they
            // exist. Each new window gets the full number of repeats.
            [next, window] = [ack.sequenceNumber + 1, ack.windowSize];
            sendWindow(RETRIES);
        });
        sendWindow(RETRIES);
    }
}
