import { createHash } from 'node:crypto';
import { maxApduOctets, type ApduHeader, type Segment } from '../Frame/Apdu';
import type { NpduHeader } from '../Frame/Npdu';
import type { Address, Answer, RequestServer } from './Contracts';
import type { Links } from './Links';
import { linkLimits, type Outgoing } from './Outgoing';
import { peerKey } from './Routes';
import { abortReasons, SegmentCollector, type SegmentAck } from './SegmentCollector';

/** A hosted device behind us; undefined for the one that has the link's own address. */
type Addressee = NpduHeader['destination'];
type Request = Extract<ApduHeader, { kind: 'confirmedRequest' }>;

/** Seconds in which a request may come again because our answer was lost: APDU_Timeout and all retries, with some room. */
const ANSWER_KEPT = 45;
/**
 * The same for WriteProperty and WritePropertyMultiple, which only the network itself may double. Simple tools use one invoke
 * id for all that they send: a value that they write again has to count, since somebody may have changed it meanwhile.
 */
const WRITE_KEPT = 2;
const writes: ReadonlySet<number> = new Set([15, 16]);
/** A peer that has sent so many other requests is not repeating itself: its 256 invoke ids are going round. */
const REQUESTS_KEPT = 128;
const MAX_KEPT_ANSWERS = 4096;
export const MAX_SEGMENTED_REQUESTS = 64;

/**
 * Carried out anew each time, since they change nothing or lead to the same state: the reads, and the subscriptions, whose
 * first notification a restarted subscriber waits for.
 */
const repeatable: ReadonlySet<number> = new Set([3, 4, 5, 6, 12, 14, 26, 28, 29, 30, 33]);

interface KeptAnswer {
    /** Of the request, when it must not be carried out again. */
    digest: string | undefined;
    answer: Answer;
    since: number;
    /** How many requests its peer had sent with this one. */
    count: number;
    collector?: SegmentCollector | undefined;
}

interface Collecting {
    collector: SegmentCollector;
    first: Uint8Array;
}

/** Confirmed requests of peers, up to our answer. */
export class Responder {
    /** Both by peer, device addressed and invoke id, the oldest first. */
    private readonly kept = new Map<string, KeptAnswer>();
    private readonly collecting = new Map<string, Collecting>();
    /** Requests so far by peer, the peer that has been quiet longest first. */
    private readonly counts = new Map<string, number>();

    constructor(
        private readonly outgoing: Outgoing,
        private readonly links: Links,
        private readonly server: () => RequestServer,
    ) {}

    receive(from: Address, to: Addressee, request: Request, body: Uint8Array): void {
        if (this.server().ignores?.(request.service)) return;
        const key = keyOf(from, to, request.invokeId);
        if (request.segment) this.collect(key, from, request, request.segment, body);
        else this.answer(key, from, request, body);
    }

    /** The peer has given its own request up. */
    abandon(from: Address, to: Addressee, invokeId: number): void {
        this.collecting.delete(keyOf(from, to, invokeId));
    }

    private answer(key: string, from: Address, request: Request, body: Uint8Array, collector?: SegmentCollector): void {
        const count = this.count(from);
        const once = !repeatable.has(request.service);
        const digest = once ? createHash('sha1').update(Uint8Array.of(request.service)).update(body).digest('base64') : undefined;
        const now = this.links.elapsed();
        this.forget(now);
        const known = this.kept.get(key);
        const keptFor = writes.has(request.service) ? WRITE_KEPT : ANSWER_KEPT;
        const isRecent = known && now - known.since < keptFor && count - known.count <= REQUESTS_KEPT;
        if (isRecent && digest !== undefined && known.digest === digest) {
            known.collector = collector;
            return this.reply(from, request, known.answer);
        }
        this.kept.delete(key);
        const answer = this.carryOut(from, request, body);
        if (!answer) return;
        // What was refused may be tried again at once.
        const isDone = once && (answer.kind === 'simple' || answer.kind === 'complex');
        if (isDone || collector)
            this.kept.set(key, { digest: isDone ? digest : undefined, answer, since: now, count, collector });
        this.reply(from, request, answer);
    }

    private count(from: Address): number {
        const peer = peerKey(from);
        const count = (this.counts.get(peer) ?? 0) + 1;
        this.counts.delete(peer);
        this.counts.set(peer, count);
        if (this.counts.size > MAX_KEPT_ANSWERS) this.counts.delete(this.counts.keys().next().value!);
        return count;
    }

    private carryOut(from: Address, { service, maxApdu }: Request, body: Uint8Array): Answer | undefined {
        const limit = linkLimits[from.port].apdu;
        const longest = Math.min(limit, maxApduOctets[maxApdu] ?? limit);
        return this.server().answer({ service, body, from, maxApdu: longest });
    }

    private collect(key: string, from: Address, request: Request, segment: Segment, part: Uint8Array): void {
        const { invokeId } = request;
        const segmentation = this.server().segmentation();
        const now = this.links.elapsed();
        if (!segmentation) return this.abort(from, invokeId, abortReasons.segmentationNotSupported);
        for (const [other, { collector }] of this.collecting) {
            if (now > collector.givenUp) this.collecting.delete(other);
        }
        let known = this.collecting.get(key);
        if (segment.sequenceNumber === 0) {
            // Another first segment is another request, unless the network has doubled it.
            if (known && Buffer.compare(known.first, part) !== 0) known = undefined;
            known ??= { collector: new SegmentCollector(segmentation), first: part };
        }
        if (!known) return this.repeat(key, from, request, segment, part);
        if (!this.collecting.has(key) && this.collecting.size >= MAX_SEGMENTED_REQUESTS) {
            return this.abort(from, invokeId, abortReasons.outOfResources);
        }
        this.collecting.set(key, known);
        const { ack, whole, abort } = known.collector.add(segment, part, now);
        if (ack) this.acknowledge(from, invokeId, ack);
        if (whole || abort !== undefined) this.collecting.delete(key);
        if (whole) this.answer(key, from, request, whole, known.collector);
        else if (abort !== undefined) this.abort(from, invokeId, abort);
    }

    /** The last segments of a request that is answered already: our Segment-ACK and the answer were lost. */
    private repeat(key: string, from: Address, request: Request, segment: Segment, part: Uint8Array): void {
        const known = this.kept.get(key);
        const { ack } = known?.collector?.add(segment, part, this.links.elapsed()) ?? {};
        if (!known || !ack) return;
        this.acknowledge(from, request.invokeId, ack);
        this.reply(from, request, known.answer);
    }

    private forget(now: number): void {
        for (const [key, { since }] of this.kept) {
            if (now - since < ANSWER_KEPT && this.kept.size < MAX_KEPT_ANSWERS) break;
            this.kept.delete(key);
        }
    }

    private acknowledge(to: Address, invokeId: number, ack: SegmentAck): void {
        this.outgoing.sendApdu(to, { kind: 'segmentAck', invokeId, server: true, ...ack }, nothing);
    }

    private abort(to: Address, invokeId: number, reason: number): void {
        this.outgoing.sendApdu(to, { kind: 'abort', server: true, invokeId, reason }, nothing);
    }

    private reply(to: Address, { invokeId, service }: Request, answer: Answer): void {
        switch (answer.kind) {
            case 'simple':
                this.outgoing.sendApdu(to, { kind: 'simpleAck', invokeId, service }, nothing);
                break;
            case 'complex':
                this.outgoing.sendApdu(to, { kind: 'complexAck', invokeId, service }, answer.body);
                break;
            case 'error':
                this.outgoing.sendApdu(to, { kind: 'error', invokeId, service }, answer.body);
                break;
            case 'reject':
                this.outgoing.sendApdu(to, { kind: 'reject', invokeId, reason: answer.reason }, nothing);
                break;
            case 'abort':
                this.abort(to, invokeId, answer.reason);
                break;
        }
    }
}

const nothing = new Uint8Array();

function keyOf(peer: Address, to: Addressee, invokeId: number): string {
    return `${peerKey(peer)}>${to ? `${to.network}/${to.address.join()}` : ''}#${invokeId}`;
}
