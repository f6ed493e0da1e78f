import { createHash } from 'node:crypto';
import { maxApduOctets, type ApduHeader, type Segment } from '../Frame/Apdu';
import { confirmedServices as services } from '../Messages/Services';
import type { Address, Answer, HostedNode, RequestServer } from './Contracts';
import type { Links } from './Links';
import { linkLimits, type Outgoing } from './Outgoing';
import { peerKey } from './Routes';
import { abortReasons, SegmentCollector, type SegmentAck } from './SegmentCollector';

type Request = Extract<ApduHeader, { kind: 'confirmedRequest' }>;

/** Seconds in which a request may come again because our answer was lost: APDU_Timeout and all retries, with some room. */
const ANSWER_KEPT = 45;
/**
 * The same for WriteProperty and WritePropertyMultiple, which only the network itself may double. Simple tools use one invoke
 * id for all that they send: a value that they write again has to count, since somebody may have changed it meanwhile.
 */
const WRITE_KEPT = 2;
const writes = choicesOf(services.writeProperty, services.writePropertyMultiple);
/** A peer that has sent so many other requests is not repeating itself: its 256 invoke ids are going round. */
const REQUESTS_KEPT = 128;
const MAX_KEPT_ANSWERS = 4096;
export const MAX_SEGMENTED_REQUESTS = 64;

/**
 * Carried out anew each time, since they change nothing or lead to the same state: the reads, and the subscriptions, whose
 * first notification a restarted subscriber waits for.
 */
const repeatable = choicesOf(
    services.getAlarmSummary,
    services.getEnrollmentSummary,
    services.subscribeCov,
    services.atomicReadFile,
    services.readProperty,
    services.readPropertyMultiple,
    services.readRange,
    services.subscribeCovProperty,
    services.getEventInformation,
    services.subscribeCovPropertyMultiple,
    services.auditLogQuery,
);

/** One request of a peer to one device. */
interface Exchange {
    /** Of peer, device and invoke id. */
    key: string;
    from: Address;
    node: HostedNode;
    request: Request;
}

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
    /** Both by the key of their exchange, the oldest first. */
    private readonly kept = new Map<string, KeptAnswer>();
    private readonly collecting = new Map<string, Collecting>();
    /** Requests so far by peer, the peer that has been quiet longest first. */
    private readonly counts = new Map<string, number>();

    constructor(
        private readonly outgoing: Outgoing,
        private readonly links: Links,
        private readonly server: () => RequestServer,
    ) {}

    receive(from: Address, node: HostedNode, request: Request, body: Uint8Array): void {
        if (this.server().ignores(node, request.service)) return;
        const exchange = { key: keyOf(from, node, request.invokeId), from, node, request };
        if (request.segment) this.collect(exchange, request.segment, body);
        else this.answer(exchange, body);
    }

    /** The peer has given its own request up. */
    abandon(from: Address, node: HostedNode, invokeId: number): void {
        this.collecting.delete(keyOf(from, node, invokeId));
    }

    private answer(exchange: Exchange, body: Uint8Array, collector?: SegmentCollector): void {
        const { key, from, request } = exchange;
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
            return this.reply(exchange, known.answer);
        }
        this.kept.delete(key);
        const answer = this.carryOut(exchange, body);
        if (!answer) return;
        // What was refused may be tried again at once.
        const isDone = once && (answer.kind === 'simple' || answer.kind === 'complex');
        if (isDone || collector)
            this.kept.set(key, { digest: isDone ? digest : undefined, answer, since: now, count, collector });
        this.reply(exchange, answer);
    }

    private count(from: Address): number {
        const peer = peerKey(from);
        const count = (this.counts.get(peer) ?? 0) + 1;
        this.counts.delete(peer);
        this.counts.set(peer, count);
        if (this.counts.size > MAX_KEPT_ANSWERS) this.counts.delete(this.counts.keys().next().value!);
        return count;
    }

    private carryOut({ from, node, request: { service, maxApdu } }: Exchange, body: Uint8Array): Answer | undefined {
        const limit = linkLimits[from.port].apdu;
        const longest = Math.min(limit, maxApduOctets[maxApdu] ?? limit);
        return this.server().answer(node, { service, body, from, maxApdu: longest });
    }

    private collect(exchange: Exchange, segment: Segment, part: Uint8Array): void {
        const { key } = exchange;
        const { segmentation } = exchange.node;
        const now = this.links.elapsed();
        if (!segmentation) return this.abort(exchange, abortReasons.segmentationNotSupported);
        for (const [other, { collector }] of this.collecting) {
            if (now > collector.givenUp) this.collecting.delete(other);
        }
        let known = this.collecting.get(key);
        if (segment.sequenceNumber === 0) {
            // Another first segment is another request, unless the network has doubled it.
            if (known && Buffer.compare(known.first, part) !== 0) known = undefined;
            known ??= { collector: new SegmentCollector(segmentation), first: part };
        }
        if (!known) return this.repeat(exchange, segment, part);
        if (!this.collecting.has(key) && this.collecting.size >= MAX_SEGMENTED_REQUESTS) {
            return this.abort(exchange, abortReasons.outOfResources);
        }
        this.collecting.set(key, known);
        const { ack, whole, abort } = known.collector.add(segment, part, now);
        if (ack) this.acknowledge(exchange, ack);
        if (whole || abort !== undefined) this.collecting.delete(key);
        if (whole) this.answer(exchange, whole, known.collector);
        else if (abort !== undefined) this.abort(exchange, abort);
    }

    /** The last segments of a request that is answered already: our Segment-ACK and the answer were lost. */
    private repeat(exchange: Exchange, segment: Segment, part: Uint8Array): void {
        const known = this.kept.get(exchange.key);
        const { ack } = known?.collector?.add(segment, part, this.links.elapsed()) ?? {};
        if (!known || !ack) return;
        this.acknowledge(exchange, ack);
        this.reply(exchange, known.answer);
    }

    private forget(now: number): void {
        for (const [key, { since }] of this.kept) {
            if (now - since < ANSWER_KEPT && this.kept.size < MAX_KEPT_ANSWERS) break;
            this.kept.delete(key);
        }
    }

    private acknowledge(exchange: Exchange, ack: SegmentAck): void {
        this.send(exchange, { kind: 'segmentAck', invokeId: exchange.request.invokeId, server: true, ...ack });
    }

    private abort(exchange: Exchange, reason: number): void {
        this.send(exchange, { kind: 'abort', server: true, invokeId: exchange.request.invokeId, reason });
    }

    private reply(exchange: Exchange, answer: Answer): void {
        const { invokeId, service } = exchange.request;
        switch (answer.kind) {
            case 'simple':
                return this.send(exchange, { kind: 'simpleAck', invokeId, service });
            case 'complex':
                return this.send(exchange, { kind: 'complexAck', invokeId, service }, answer.body);
            case 'error':
                return this.send(exchange, { kind: 'error', invokeId, service }, answer.body);
            case 'reject':
                return this.send(exchange, { kind: 'reject', invokeId, reason: answer.reason });
            case 'abort':
                return this.abort(exchange, answer.reason);
        }
    }

    private send({ from, node }: Exchange, header: ApduHeader, body: Uint8Array = nothing): void {
        this.outgoing.sendApdu(from, header, body, { source: node.behind });
    }
}

const nothing = new Uint8Array();

function choicesOf(...services: readonly { choice: number }[]): ReadonlySet<number> {
    return new Set(services.map(({ choice }) => choice));
}

function keyOf(peer: Address, { behind }: HostedNode, invokeId: number): string {
    return `${peerKey(peer)}>${behind?.address.join() ?? ''}#${invokeId}`;
}
