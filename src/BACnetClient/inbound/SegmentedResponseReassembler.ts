import type { NetworkTypeNumber } from '../../Common/NetworkKey';
import { readFrame } from '../../Platform/BACnetStack';
import type { ReceivedFrame } from '../../Platform/BACnetStack';
import type { StationAddress } from '../requests/BACnetConfirmRequestCatch';
import { BufferToHexString } from '../requests/Octets';

/** The stack has given a reply up by then. */
const PENDING_REPLY_TIMEOUT_MILLISECONDS = 60_000;
/** These two bound the memory to 64 MB. */
const MAX_PENDING_REPLIES = 1024;
const MAX_FRAME_LENGTH = 65_535;
const MAX_COMPLETED_REPLIES = 4096;

const UNSEGMENTED_COMPLEX_ACK = 0x30;
const BVLC_LENGTH_OFFSET = 2;

export type ReassemblyResult =
    | { kind: 'not-segmented' }
    | { kind: 'pending'; invokeId: number; sequenceNumber: number; segmentsHeld: number; station?: StationAddress }
    /** Its sender has missed our acknowledgement. */
    | { kind: 'repeated'; invokeId: number; sequenceNumber: number }
    | { kind: 'complete'; message: Uint8Array; invokeId: number; segmentCount: number };

interface PendingReply {
    /** The link's and the network's header, and that of an unsegmented ComplexACK. */
    header: Buffer;
    segments: Map<number, Buffer>;
    octets: number;
    lastSequenceNumber?: number;
    updatedAtMilliseconds: number;
}

function senderOf({ npdu, sc }: ReceivedFrame): StationAddress | undefined {
    if (npdu?.source) return { network: npdu.source.network, address: BufferToHexString(npdu.source.address) };
    return sc?.originating && { network: 0, address: BufferToHexString(sc.originating) };
}

/** The map stands in the order of its updates. */
function prune(replies: Map<string, { updatedAtMilliseconds: number }>, cap: number, now: number): void {
    for (const [key, { updatedAtMilliseconds }] of replies) {
        if (replies.size <= cap && now - updatedAtMilliseconds <= PENDING_REPLY_TIMEOUT_MILLISECONDS) return;
        replies.delete(key);
    }
}

/**
 * The stack acknowledges the segments of a reply but does not hand the whole out, and a segment alone can't be decoded. This
 * joins them, beside the stack, into the frame that the reply would have been in one piece.
 */
export class SegmentedResponseReassembler {
    private readonly pending = new Map<string, PendingReply>();
    private readonly completed = new Map<string, { updatedAtMilliseconds: number }>();

    get pendingCount(): number {
        return this.pending.size;
    }

    /** `sourceKey` names the connection. Throws for a reply that grows too long for a frame, and forgets it. */
    Accept(frame: Uint8Array, networkType: NetworkTypeNumber, sourceKey: string, now: number): ReassemblyResult {
        prune(this.pending, MAX_PENDING_REPLIES, now);
        prune(this.completed, MAX_COMPLETED_REPLIES, now);
        const received = readFrame(networkType, frame);
        const { apdu, apduOffset, body } = received ?? {};
        if (!received || !body || apdu?.kind !== 'complexAck' || !apdu.segment) return { kind: 'not-segmented' };

        const { invokeId, service } = apdu;
        const { sequenceNumber, moreFollows } = apdu.segment;
        const station = senderOf(received);
        // Its segments may come back through several routers.
        const sender = station?.network ? [station.network, station.address] : [sourceKey, station?.address];
        const key = [networkType, ...sender, invokeId].join('|');
        if (sequenceNumber === 0) this.completed.delete(key);
        if (this.completed.has(key)) return { kind: 'repeated', invokeId, sequenceNumber };

        const isRepeated = this.pending.get(key)?.segments.has(sequenceNumber);
        const data = Buffer.from(body.rest());
        const reply: PendingReply = this.takeOut(key, sequenceNumber, data) ?? {
            header: Buffer.concat([frame.subarray(0, apduOffset), Uint8Array.of(UNSEGMENTED_COMPLEX_ACK, invokeId, service)]),
            segments: new Map(),
            octets: 0,
            updatedAtMilliseconds: now,
        };
        reply.octets += data.length - (reply.segments.get(sequenceNumber)?.length ?? 0);
        if (reply.header.length + reply.octets > MAX_FRAME_LENGTH) {
            throw new RangeError(`The segmented reply for invoke ID ${invokeId} is longer than ${MAX_FRAME_LENGTH} octets.`);
        }
        reply.segments.set(sequenceNumber, data);
        reply.updatedAtMilliseconds = now;
        if (!moreFollows) reply.lastSequenceNumber = sequenceNumber;

        const parts = Array.from({ length: (reply.lastSequenceNumber ?? -1) + 1 }, (_, number) => reply.segments.get(number));
        if (parts.length === 0 || !parts.every(part => part !== undefined)) {
            prune(this.pending.set(key, reply), MAX_PENDING_REPLIES, now);
            if (isRepeated) return { kind: 'repeated', invokeId, sequenceNumber };
            return { kind: 'pending', invokeId, sequenceNumber, segmentsHeld: reply.segments.size, station };
        }
        this.completed.set(key, { updatedAtMilliseconds: now });
        const message = Buffer.concat([reply.header, ...parts]);
        if (received.bvll) message.writeUInt16BE(message.length, BVLC_LENGTH_OFFSET);
        return { kind: 'complete', message, invokeId, segmentCount: parts.length };
    }

    /** The reply that this segment belongs to. None when its sender starts over, or with another reply. */
    private takeOut(key: string, sequenceNumber: number, data: Buffer): PendingReply | undefined {
        const reply = this.pending.get(key);
        this.pending.delete(key);
        const first = sequenceNumber === 0 && reply?.segments.get(0);
        return first && (reply?.lastSequenceNumber !== undefined || !first.equals(data)) ? undefined : reply;
    }
}

/** Where the APDU begins in a frame of any link; undefined when it carries none. */
export function LocateApdu(frame: Uint8Array, networkType: NetworkTypeNumber): number | undefined {
    return readFrame(networkType, frame)?.apduOffset;
}
