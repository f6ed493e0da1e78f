import type { Segment } from '../Frame/Apdu';
import type { Segmentation } from './Contracts';

export const abortReasons = {
    other: 0,
    bufferOverflow: 1,
    preemptedByHigherPriorityTask: 3,
    segmentationNotSupported: 4,
    windowSizeOutOfRange: 7,
    outOfResources: 9,
} as const;

const LARGEST_WINDOW = 127;

export interface SegmentAck {
    negative: boolean;
    sequenceNumber: number;
    windowSize: number;
}

interface Progress {
    /** What the sender must hear now. */
    ack?: SegmentAck;
    /** The whole message, once its last segment is in. */
    whole?: Uint8Array;
    /** The message can't be put together: the reason to abort it with. */
    abort?: number;
}

/**
 * Puts one segmented message together and says when its sender waits for a Segment-ACK (clauses 5.2 and 5.4.4.4). It goes
 * on answering for a message that is whole already, since its last Segment-ACK may have been lost.
 */
export class SegmentCollector {
    /** When its sender has given up, unless another segment comes (clause 5.4.4.4). */
    givenUp = Infinity;
    /** By sequence number; the limit on segments is far below 256, so the numbers never wrap. */
    private parts: (Uint8Array | undefined)[] = [];
    /** All segments below have come. */
    private next = 0;
    private last = Infinity;
    private windowSize = 1;
    /** The segment behind which the sender waits, when it has heard our latest Segment-ACK. */
    private windowEnd = 0;
    private acknowledged = -1;
    private gapTold = -1;
    private repeats = 0;

    constructor(private readonly limits: Segmentation) {}

    add({ sequenceNumber, moreFollows, proposedWindowSize }: Segment, part: Uint8Array, now: number): Progress {
        this.givenUp = now + (4 * this.limits.timeoutMs) / 1000;
        if (sequenceNumber >= this.limits.maxSegments) return { abort: abortReasons.bufferOverflow };
        if (sequenceNumber < this.next || this.next > this.last) return this.repeat(sequenceNumber);
        if (sequenceNumber === 0) {
            if (proposedWindowSize < 1 || proposedWindowSize > LARGEST_WINDOW) {
                return { abort: abortReasons.windowSizeOutOfRange };
            }
            this.windowSize = Math.min(proposedWindowSize, this.limits.windowSize);
        }
        this.repeats = 0;
        this.parts[sequenceNumber] ??= part;
        if (!moreFollows) this.last = Math.min(this.last, sequenceNumber);
        while (this.next <= this.last && this.parts[this.next]) this.next++;
        if (this.next > this.last) {
            const whole = joined(this.parts.slice(0, this.next));
            this.parts = [];
            return { ack: this.acknowledge(), whole };
        }
        if (this.next > this.windowEnd) return { ack: this.acknowledge() };
        if (sequenceNumber < this.next || this.next === 0 || this.gapTold === this.next) return {};
        this.gapTold = this.next;
        return { ack: { negative: true, sequenceNumber: this.next - 1, windowSize: this.windowSize } };
    }

    /** A sender that has missed our Segment-ACK sends its window again, up to the segment that came last. */
    private repeat(sequenceNumber: number): Progress {
        this.repeats++;
        const latest = this.next - 1;
        const waits = sequenceNumber === latest && (latest === this.acknowledged || this.repeats > 1);
        return waits ? { ack: this.acknowledge() } : {};
    }

    private acknowledge(): SegmentAck {
        this.acknowledged = this.next - 1;
        this.windowEnd = this.acknowledged + this.windowSize;
        return { negative: false, sequenceNumber: this.acknowledged, windowSize: this.windowSize };
    }
}

function joined(parts: readonly (Uint8Array | undefined)[]): Uint8Array {
    const whole = new Uint8Array(parts.reduce((length, part) => length + (part?.length ?? 0), 0));
    let at = 0;
    for (const part of parts) {
        if (!part) continue;
        whole.set(part, at);
        at += part.length;
    }
    return whole;
}
