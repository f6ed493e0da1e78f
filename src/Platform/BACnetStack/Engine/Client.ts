import { maxApduOctets, maxSegmentCounts, type ApduHeader, type Segment } from '../Frame/Apdu';
import type { Address, Answer, HostedNode, Transport, Withdraw } from './Contracts';
import { InvokeIds } from './InvokeIds';
import { linkLimits, sent, type Outgoing } from './Outgoing';
import { peerKey } from './Routes';
import { abortReasons, SegmentCollector } from './SegmentCollector';

/** APDU_Timeout and Number_Of_APDU_Retries of what the layer starts by itself. */
const APDU_TIMEOUT = 10;
const RETRIES = 3;
/** A longer one between two looks at the clock is a sleep of this computer, or a change of its clock. */
const LONGEST_PAUSE = 10;
/** Replies put together lately, whose sender may have missed our last Segment-ACK. */
const MAX_FINISHED_REPLIES = 256;

const nothing = new Uint8Array();

type Reply = Extract<ApduHeader, { kind: 'simpleAck' | 'complexAck' | 'error' | 'reject' | 'abort' }>;
type Done = Parameters<Transport['startConfirmed']>[4];

interface OpenRequest {
    to: Address;
    /** Undefined: the system itself. */
    sender: HostedNode | undefined;
    invokeId: number;
    service: number;
    collector?: SegmentCollector;
    /** Only what the layer started by itself is repeated. */
    own?: { body: Uint8Array; retriesLeft: number; due: number; done: Done };
}

/** Confirmed requests toward peers, the system's and the layer's own, up to their replies. */
export class Client {
    private readonly ids = new InvokeIds<OpenRequest>();
    private readonly own = new Set<OpenRequest>();
    private readonly finished = new Map<string, SegmentCollector>();
    private awake = 0;
    private seenAt = 0;

    constructor(
        private readonly outgoing: Outgoing,
        /** The device at the links' own addresses, whose segmentation is the system's too. */
        private readonly linkNode: () => HostedNode | undefined,
        private readonly elapsed: () => number,
    ) {}

    /** The invoke id; undefined when nothing has gone out. */
    send(to: Address, service: number, body: Uint8Array): number | undefined {
        return this.open(to, service, body)?.invokeId;
    }

    start(to: Address, service: number, body: Uint8Array, sender: HostedNode, done: Done): Withdraw | undefined {
        const request = this.open(to, service, body, sender);
        if (!request) return undefined;
        request.own = { body, retriesLeft: RETRIES, due: this.elapsed() + APDU_TIMEOUT, done };
        this.own.add(request);
        return () => {
            if (this.own.delete(request)) this.ids.free(peerKey(to), request.invokeId);
        };
    }

    /** `to` is the device that the reply is addressed to. */
    receive(from: Address, to: HostedNode | undefined, header: Reply, body: Uint8Array): void {
        const request = this.ids.find(peerKey(from), header.invokeId);
        if (request && request.sender?.behind !== to?.behind) return;
        if (header.kind === 'complexAck' && header.segment) {
            this.collect(from, to, header.invokeId, header.service, header.segment, body, request);
        } else if (request && (!('service' in header) || header.service === request.service)) {
            this.finish(from, request, outcomeOf(header, body));
        }
    }

    /** Repeats or gives up one request of the layer's own. */
    tick(): boolean {
        const now = this.elapsed();
        this.ids.expire(this.timeAwake());
        for (const request of this.own) {
            const { own, collector } = request;
            if (!own || own.due > now) continue;
            if (collector && now < collector.givenUp) {
                own.due = collector.givenUp;
                continue;
            }
            delete request.collector;
            own.due = now + APDU_TIMEOUT;
            if (own.retriesLeft-- > 0) {
                this.ids.renew(peerKey(request.to), request.invokeId, this.timeAwake());
                this.transmit(request, own.body);
            } else {
                // A late reply still has its invoke id.
                delete request.own;
                this.own.delete(request);
                own.done({ kind: 'timeout' }, true);
            }
            return true;
        }
        return false;
    }

    /** For the invoke ids: when time leaps, the replies to what was sent before it may still be on their way. */
    private timeAwake(): number {
        const now = this.elapsed();
        this.awake += Math.min(now - this.seenAt, LONGEST_PAUSE);
        this.seenAt = now;
        return this.awake;
    }

    private open(to: Address, service: number, body: Uint8Array, sender?: HostedNode): OpenRequest | undefined {
        const peer = peerKey(to);
        const request: OpenRequest = { to, sender, service, invokeId: 0 };
        const invokeId = this.ids.take(peer, request, this.timeAwake());
        if (invokeId === undefined) return undefined;
        request.invokeId = invokeId;
        if (!this.transmit(request, body)) {
            this.ids.giveBack(peer, invokeId);
            return undefined;
        }
        this.finished.delete(`${peer}#${invokeId}`);
        return request;
    }

    private transmit({ to, sender, invokeId, service }: OpenRequest, body: Uint8Array): boolean {
        const { segmentation } = sender ?? this.linkNode() ?? {};
        const header: ApduHeader = {
            kind: 'confirmedRequest',
            invokeId,
            service,
            segmentedResponseAccepted: segmentation !== undefined,
            maxSegments: segmentation ? maxSegmentCounts.findLastIndex(count => count <= segmentation.maxSegments) : 0,
            maxApdu: maxApduOctets.indexOf(linkLimits[to.port].apdu),
        };
        return sent(() => this.outgoing.sendApdu(to, header, body, { expectingReply: true, source: sender?.behind }));
    }

    private collect(
        from: Address,
        to: HostedNode | undefined,
        invokeId: number,
        service: number,
        segment: Segment,
        part: Uint8Array,
        request?: OpenRequest,
    ): void {
        const key = `${peerKey(from)}#${invokeId}`;
        const now = this.elapsed();
        if (request) {
            if (request.service !== service) return;
            const { segmentation } = to ?? {};
            if (!segmentation) return this.abort(from, request, abortReasons.segmentationNotSupported);
            if (request.collector && now > request.collector.givenUp) delete request.collector;
            request.collector ??= new SegmentCollector(segmentation);
        }
        const collector = request?.collector ?? this.finished.get(key);
        if (!collector) return;
        const { ack, whole, abort } = collector.add(segment, part, now);
        const source = to?.behind;
        if (ack) this.outgoing.sendApdu(from, { kind: 'segmentAck', invokeId, server: false, ...ack }, nothing, { source });
        if (!request) return;
        if (abort !== undefined) return this.abort(from, request, abort);
        if (!whole) return;
        this.finished.set(key, collector);
        if (this.finished.size > MAX_FINISHED_REPLIES) this.finished.delete(this.finished.keys().next().value!);
        this.finish(from, request, { kind: 'complex', body: whole });
    }

    private finish(from: Address, request: OpenRequest, outcome: Answer): void {
        this.ids.free(peerKey(from), request.invokeId);
        this.own.delete(request);
        // The system has read the replies to its own requests by now, as far as they can be read.
        request.own?.done(outcome, request.own.retriesLeft < RETRIES);
    }

    private abort(from: Address, request: OpenRequest, reason: number): void {
        const { invokeId, sender } = request;
        this.outgoing.sendApdu(from, { kind: 'abort', server: false, invokeId, reason }, nothing, { source: sender?.behind });
        this.finish(from, request, { kind: 'abort', reason });
    }
}

function outcomeOf(header: Reply, body: Uint8Array): Answer {
    switch (header.kind) {
        case 'simpleAck':
            return { kind: 'simple' };
        case 'complexAck':
            return { kind: 'complex', body };
        case 'error':
            return { kind: 'error', body };
        default:
            return { kind: header.kind, reason: header.reason };
    }
}
