import { Echo } from './Echo';
import { encodeFrame, frameTypes, type Frame } from './Frame';
import { KeptTokens } from './KeptTokens';
import { Lately } from './Lately';
import { Listener } from './Listener';
import { ManagerNode } from './ManagerNode';
import { MAX_INFO_FRAMES, octetsTime, parametersFor, type Parameters } from './Parameters';
import { Receiver, type HeardFrame } from './Receiver';
import { Ring } from './Ring';
import { requestIn, SendQueue, type Request } from './SendQueue';
import { SharedAddresses } from './SharedAddresses';
import { Twin } from './Twin';

export interface LineSettings {
    baudRate: number;
    address: number;
    maxMaster: number;
}

/** A frame as a capture keeps it. */
export interface KeptFrame {
    octets: Uint8Array;
    isOurs: boolean;
    /** When its first octet was on the bus. */
    at: number;
}

export interface LineReports {
    received(frame: Frame): void;
    /** A confirmed request has gone on the bus; told again when the token follows it. */
    requestLeft(request: Request): void;
    /** We may send, or wait for our turn among others. Told once. */
    joined(): void;
    /** We must not speak here: another station has our address, or nothing can be read. */
    refused(reason: 'taken' | 'unreadable'): void;
    kept(frame: KeptFrame): void;
}

/** Others speak, and nobody lets us in. */
const JOIN_LIMIT_MS = 30_000;
/** Longer than a token needs around a full bus at 9600 baud. */
const IN_RING_MS = 5000;

/** Our end of the bus, without the port: it is given octets and the time, and answers what is to be written. */
export class Line {
    readonly queue: SendQueue;
    private readonly parameters: Parameters;
    private readonly receiver: Receiver;
    private readonly echo = new Echo();
    private readonly ring: Ring;
    private readonly listener: Listener;
    private readonly twin: Twin;
    private manager?: ManagerNode;
    /** A frame that is not written yet, and what we are once it is. */
    private decided?: { frame: Frame; manager: ManagerNode; octets: Uint8Array };
    private outcome?: 'joined' | 'refused';
    /** Until when our own frame is on the bus. */
    private busyUntil = -Infinity;
    /** What is heard next began later, however late it is handed over: a capture keeps the order of the bus. */
    private lastOctetAt = -Infinity;
    /** By then the last octet was through, ours too. */
    private silentSince = -Infinity;
    private readonly observed = new Set<number>();
    private shared: SharedAddresses;
    private keptTokens: KeptTokens;
    private brokenOctets = 0;
    private readonly brokenFrames = new Lately();
    private previousStation: number;
    /** Requests that have left in this turn. */
    private left: Request[] = [];
    private readonly stats = {
        sentFrames: 0,
        sentBytes: 0,
        sentAPDU: 0,
        sentLastFrameType: 0,
        sentFramePollForMaster: 0,
        sentFrameToken: 0,
        sentFrameReplyPollForMaster: 0,
        recvFrames: 0,
        recvBytes: 0,
        recvAPDU: 0,
        recvInvalidFrame: 0,
        recvLastFrameType: 0,
    };

    constructor(
        private readonly settings: LineSettings,
        private readonly reports: LineReports,
        private readonly startedAt: number,
    ) {
        const { address, baudRate, maxMaster } = settings;
        this.previousStation = address;
        this.parameters = parametersFor(baudRate, maxMaster);
        this.receiver = new Receiver(address, this.parameters.Tframe_abort);
        this.queue = new SendQueue(address);
        this.ring = new Ring(address);
        this.twin = new Twin(address);
        this.shared = new SharedAddresses(this.parameters.Nmin_octets);
        this.keptTokens = new KeptTokens(address, this.parameters.Nmin_octets);
        this.listener = new Listener(address, this.parameters, startedAt, this.ring);
    }

    /** When `run` has something to do, if nothing arrives until then. */
    get dueAt(): number {
        if (this.outcome === 'refused') return Infinity;
        const { receiver, manager } = this;
        const next = manager ? Math.max(manager.dueAt, this.busyUntil) : this.listener.dueAt;
        const limit = this.outcome ? Infinity : this.startedAt + JOIN_LIMIT_MS;
        return Math.min(limit, receiver.isInFrame ? receiver.lapsesAt : next);
    }

    /** Octets as the port hands them over: in heaps, and some time after they were on the bus, though not before `since`. */
    take(octets: Uint8Array, since: number, now: number): void {
        const others = this.echo.remove(octets);
        if (others.length === 0) return;
        this.stats.recvBytes += others.length;
        this.keptTokens.noteSilence(since - this.silentSince);
        let endedBy = this.silentSince;
        for (const [index, octet] of others.entries()) {
            const startedAt = now - octetsTime(others.length - index, this.settings.baudRate);
            this.lastOctetAt = Math.max(this.lastOctetAt, startedAt);
            // Within a frame octets follow each other soon, however late an adapter hands over the rest of it.
            const next = endedBy + this.parameters.Tframe_gap + octetsTime(1, this.settings.baudRate);
            endedBy = this.receiver.isInFrame ? Math.min(now, next) : now;
            (this.manager ?? this.listener).octet(endedBy, since);
            this.hear(this.receiver.take(octet, this.lastOctetAt, now), now, since);
        }
        this.silentSince = now;
    }

    /** Call it when all that had arrived at this time was taken. Answers the frame that has to be written at once. */
    run(now: number): Uint8Array | undefined {
        if (now < this.dueAt) return undefined;
        this.hear(this.receiver.lapse(now), now);
        if (!this.manager) this.endListening(now);
        const manager = this.receiver.isInFrame || now < this.busyUntil ? undefined : this.manager?.copy();
        const frame = manager?.run(now);
        this.decided = frame && manager && { frame, manager, octets: encodeFrame(frame) };
        if (!frame) this.manager = manager ?? this.manager;
        this.noteJoined(now);
        return this.decided?.octets;
    }

    /** The frame from `run` is on its way. Without this call nothing has been said, and `run` decides anew. */
    written(now: number): void {
        if (!this.decided) return;
        const { frame, manager, octets } = this.decided;
        this.decided = undefined;
        this.manager = manager;
        this.queue.remove(frame);
        this.noteSent(frame, octets, now);
        this.noteJoined(now);
    }

    send(npdu: Uint8Array, destination: number, now: number): boolean {
        const isTaken = this.queue.add(npdu, destination, now);
        this.manager?.noteQueued();
        return isTaken;
    }

    /** Whether the bus can do without us: it is not our turn, and our last frame is through. */
    mayLeave(now: number): boolean {
        const { manager } = this;
        return now >= this.busyUntil && (!manager?.hasToken || manager.isSoleManager);
    }

    forgetObserved(): void {
        this.observed.clear();
        this.shared = new SharedAddresses(this.parameters.Nmin_octets);
        this.keptTokens = new KeptTokens(this.settings.address, this.parameters.Nmin_octets);
    }

    status(now: number) {
        const { manager, stats, parameters } = this;
        const isInRing = manager && (manager.isSearching || now - manager.tokenAt < IN_RING_MS);
        const list = [...this.observed].sort((a, b) => a - b);
        return {
            observedSourceMacs: { count: list.length, list, shared: this.shared.list, keepingToken: this.keptTokens.list(now) },
            stats: {
                ...stats,
                recvInvalidFrameLately: this.brokenFrames.count(now),
                eatAnOctet: this.receiver.eaten,
                hasToken: Number(manager?.hasToken ?? false),
            },
            runningVariables: {
                hasToken: Number(isInRing ?? false),
                SoleMaster: Number(manager?.isSoleManager ?? false),
                PrevStation: this.previousStation,
                PollStation: manager?.pollStation ?? this.settings.address,
                NextStation: manager?.nextStation ?? this.settings.address,
                ThisStation: this.settings.address,
            },
            settings: parameters,
        };
    }

    private hear(frame: HeardFrame | undefined, now: number, since = now): void {
        if (!frame) return;
        const { stats, settings, manager } = this;
        const { octets, isSound, startedAt: at, type, source, destination, data } = frame;
        this.reports.kept({ octets, isOurs: false, at });
        if (!isSound) {
            this.brokenOctets += octets.length;
            // Else the port was opened in the middle of some frame.
            if (stats.recvFrames > 0) {
                stats.recvInvalidFrame++;
                this.brokenFrames.note(now);
            }
            return manager?.hearBroken();
        }
        stats.recvFrames++;
        stats.recvLastFrameType = type;
        this.observed.add(source);
        this.ring.hear(frame);
        this.noteTurn(frame, now);
        if (!manager) return this.listener.hear(frame, now);
        if (type === frameTypes.token && destination === settings.address) this.previousStation = source;
        if (this.twin.hear(frame, this.noise, since, now)) return this.refuse('taken');
        // An echo that came in pieces is no reply.
        if (source !== settings.address || this.twin.isReply(frame)) manager.hear({ type, source, destination, data });
    }

    private endListening(now: number): void {
        const verdict = this.listener.verdict(now);
        if (verdict === 'join') {
            const { address } = this.settings;
            const deliver = (frame: Frame) => {
                this.stats.recvAPDU++;
                this.reports.received(frame);
            };
            const { parameters, queue, ring, twin } = this;
            const parts = { address, parameters, queue, ring, twin, deliver };
            this.manager = new ManagerNode(parts, this.listener.silentSince);
        } else if (verdict) this.refuse(verdict);
    }

    private refuse(reason: 'taken' | 'unreadable'): void {
        this.outcome = 'refused';
        this.manager = this.decided = undefined;
        this.reports.refused(reason);
    }

    private noteJoined(now: number): void {
        const { manager, stats } = this;
        if (this.outcome) return;
        const maySend = manager && (manager.isSoleManager || manager.tokenAt > -Infinity);
        const hasWaited = now - this.startedAt >= JOIN_LIMIT_MS;
        if (!maySend && !hasWaited) return;
        if (!maySend && stats.recvFrames === 0) return this.refuse('unreadable');
        this.outcome = 'joined';
        this.reports.joined();
    }

    private noteSent(frame: Frame, octets: Uint8Array, now: number): void {
        const { stats, reports, settings } = this;
        const { type } = frame;
        this.lastOctetAt = now;
        this.busyUntil = now + octetsTime(octets.length, settings.baudRate);
        this.manager?.sent(this.busyUntil);
        this.echo.expect(octets);
        this.twin.note(frame, octets, this.busyUntil);
        this.keptTokens.noteSilence(now - this.silentSince);
        this.silentSince = this.busyUntil;
        this.noteTurn(frame, now);
        reports.kept({ octets, isOurs: true, at: now });
        stats.sentFrames++;
        stats.sentBytes += octets.length;
        stats.sentLastFrameType = type;
        if (type === frameTypes.token) {
            stats.sentFrameToken++;
            this.left.forEach(request => reports.requestLeft(request));
            this.left = [];
        } else if (type === frameTypes.pollForMaster) stats.sentFramePollForMaster++;
        else if (type === frameTypes.replyToPollForMaster) stats.sentFrameReplyPollForMaster++;
        else if (frame.data.length > 0) this.noteMessage(frame);
    }

    private noteTurn(frame: Frame, now: number): void {
        this.shared.hear(frame, this.noise);
        this.keptTokens.hear(frame, this.noise, now);
    }

    private get noise(): number {
        return this.receiver.eaten + this.brokenOctets;
    }

    private noteMessage(frame: Frame): void {
        this.stats.sentAPDU++;
        const request = requestIn(frame);
        if (!request) return;
        this.left = [...this.left, request].slice(-MAX_INFO_FRAMES);
        this.reports.requestLeft(request);
    }
}
