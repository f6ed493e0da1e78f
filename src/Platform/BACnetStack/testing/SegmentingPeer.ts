/*
 * Plays the remote device in a test: it cuts a request or a reply into parts, sends them a window
 * at a time and waits for acknowledgements. Sending, receiving and the clock all go through
 * registered callbacks, so these must be in place before `request` or `Tick` is called. A transfer
 * starts from `request` or from a confirmed request that `Tick` reads. After that, incoming
 * acknowledgements and expired deadlines drive it, and its outcome stays readable in `transfers`.
 */
import { Writer } from '../Codec/Writer';
import { writeApduHeader, type ApduHeader, type Segment } from '../Frame/Apdu';
import { writeBvll } from '../Frame/Bvll';
import { readFrame } from '../Frame/Frame';
import { writeNpduHeader } from '../Frame/Npdu';
import type { Joined } from './Wire';

/**
 * Counted in whatever unit the time callback returns.
 */
const SEGMENT_TIMEOUT = 2;
const RETRIES = 5;

type Callback = (...values: unknown[]) => unknown;
type Outcome = 'sending' | 'sent' | 'given up' | 'aborted';

interface Transfer {
    to: Buffer;
    /**
     * Called anew for each segment, resends included, so the rest of the header stays the same
     * across a transfer.
     */
    header: (segment: Segment) => ApduHeader;
    parts: Uint8Array[];
    server: boolean;
    invokeId: number;
    /**
     * Index of the oldest unacknowledged part, which is also its sequence number.
     */
    first: number;
    windowSize: number;
    due: number;
    retriesLeft: number;
    outcome: Outcome;
}

/** A BACnet/IP device that sends in segments, as clauses 5.4.4 and 5.4.5 have it: our own layer only receives them. */
export class SegmentingPeer implements Joined {
    private readonly callbacks: Record<string, Callback> = {};
    readonly transfers: Transfer[] = [];
    /**
     * Holds whatever arrives that is neither a confirmed request nor a segment acknowledgement,
     * even when no transfer matches it.
     */
    readonly answers: ApduHeader[] = [];
    RegisterCallbackSendMessage = this.registration('send');
    RegisterCallbackRecvMessage = this.registration('receive');
    RegisterCallbackSystemTime = this.registration('time');
    RegisterCallbackDebugLog = this.registration('log');

    constructor(
        /** Answers every confirmed request. */
        private readonly reply: Uint8Array,
        private readonly partLength: number,
        private readonly proposedWindowSize: number,
    ) {}

    /** Sends a confirmed request in segments. */
    request(to: Uint8Array, invokeId: number, service: number, body: Uint8Array): void {
        this.start(Buffer.from(to), invokeId, false, body, segment => ({
            kind: 'confirmedRequest',
            invokeId,
            service,
            segmentedResponseAccepted: false,
            maxSegments: 0,
            maxApdu: 5,
            segment,
        }));
    }

    /**
     * Does at most one piece of work per call, with expired transfers ahead of incoming frames.
     * False means there was nothing to do, so a caller can loop until then.
     */
    Tick(): boolean {
        const now = this.callbacks.time!() as number;
        for (const transfer of this.transfers) {
            if (transfer.outcome !== 'sending' || transfer.due > now) continue;
            // The check reads the count before lowering it: 5 retries give five resends, and the
            // sixth expiry without progress gives up.
            if (transfer.retriesLeft-- > 0) this.fillWindow(transfer);
            else transfer.outcome = 'given up';
            return true;
        }
        const frame = Buffer.alloc(2048);
        const source = Buffer.alloc(255);
        const length = this.callbacks.receive!(
            frame,
            2048,
            source,
            Buffer.alloc(1),
            Buffer.alloc(255),
            Buffer.alloc(1),
            255,
            Buffer.alloc(4),
        );
        if (length === 0) return false;
        const received = readFrame(0, frame.subarray(0, length as number));
        if (received?.apdu && !received.bvll?.cut) this.receive(source.subarray(0, 6), received.apdu);
        return true;
    }

    private receive(from: Buffer, apdu: ApduHeader): void {
        // An APDU with a `server` flag must come from the opposite role, which keeps apart two
        // transfers that share a peer and invoke id but run in opposite directions.
        const isOurs = ({ to, invokeId, server }: Transfer) =>
            'invokeId' in apdu && apdu.invokeId === invokeId && from.equals(to) && !('server' in apdu && apdu.server === server);
        // Finished transfers stay in the list and invoke ids can recur, so the latest match
        // counts.
        const transfer = this.transfers.findLast(isOurs);
        if (apdu.kind === 'confirmedRequest') {
            const { invokeId, service } = apdu;
            // A repeated request must not start a second reply while the first is still going out.
            if (transfer?.outcome === 'sending') return;
            this.start(from, invokeId, true, this.reply, segment => ({ kind: 'complexAck', invokeId, service, segment }));
        } else if (apdu.kind === 'segmentAck') {
            if (transfer?.outcome === 'sending') this.acknowledge(transfer, apdu.sequenceNumber, apdu.windowSize);
        } else {
            this.answers.push(apdu);
            if (transfer?.outcome === 'sending') transfer.outcome = apdu.kind === 'abort' ? 'aborted' : 'sent';
        }
    }

    private start(to: Buffer, invokeId: number, server: boolean, body: Uint8Array, header: Transfer['header']): void {
        const parts: Uint8Array[] = [];
        // The parts are views into `body`, which must stay unchanged until the transfer ends.
        // `partLength` must be above zero or the loop would not advance.
        for (let at = 0; at < body.length; at += this.partLength) parts.push(body.subarray(at, at + this.partLength));
        const transfer: Transfer = {
            to: Buffer.from(to),
            header,
            parts,
            server,
            invokeId,
            first: 0,
            windowSize: 1,
            due: 0,
            retriesLeft: RETRIES,
            outcome: 'sending',
        };
        this.transfers.push(transfer);
        this.fillWindow(transfer);
    }

    private acknowledge(transfer: Transfer, sequenceNumber: number, windowSize: number): void {
        transfer.due = this.now() + SEGMENT_TIMEOUT;
        // A late or duplicate acknowledgement only postpones the deadline; it neither moves the
        // window nor restores the retries.
        if (sequenceNumber < transfer.first) return;
        // An acknowledgement covers everything up to its number. With three parts, acknowledging 0
        // with window 4 sends 1 and 2; acknowledging 2 makes `first` 3 and ends the transfer. If
        // only 1 is acknowledged, sending resumes at 2.
        transfer.first = sequenceNumber + 1;
        transfer.windowSize = windowSize;
        transfer.retriesLeft = RETRIES;
        if (transfer.first >= transfer.parts.length) transfer.outcome = 'sent';
        else this.fillWindow(transfer);
    }

    private fillWindow(transfer: Transfer): void {
        const { to, first, windowSize, parts, header } = transfer;
        transfer.due = this.now() + SEGMENT_TIMEOUT;
        // `slice` stops at the last part, so the final window may be shorter. Since `first` moves
        // only on acknowledgement, calling this again after a timeout resends the same window.
        parts.slice(first, first + windowSize).forEach((part, offset) => {
            const sequenceNumber = first + offset;
            const writer = new Writer();
            writeNpduHeader(writer, { expectingReply: true, priority: 0 });
            writeApduHeader(
                writer,
                header({
                    sequenceNumber,
                    moreFollows: sequenceNumber < parts.length - 1,
                    proposedWindowSize: this.proposedWindowSize,
                }),
            );
            writer.take(part);
            const frame = Buffer.from(writeBvll('originalUnicastNPDU', {}, writer.finish()));
            this.callbacks.send!(frame, frame.length, to, to.length, 56, false);
        });
    }

    private now(): number {
        return this.callbacks.time!() as number;
    }

    private registration(name: string): (callback: unknown) => boolean {
        return callback => {
            this.callbacks[name] = callback as Callback;
            return true;
        };
    }
}
