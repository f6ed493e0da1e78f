/*
 * Serves as the client's end of an MS/TP link: it forks a process that works the bus, sends it
 * orders over IPC, and gathers its reports until the caller polls for them. `Configure` ends the
 * running process before `join` forks the next. Messages given to `SendMessage` go out as orders;
 * reports come back through `take`, which feeds the counts, the status and two bounded lists that
 * `RecvMessage` and `RecvRawFrame` empty from the front. `running` ties this together, and its
 * `state` decides whether orders and reports still count.
 */
import { fork, type ChildProcess } from 'node:child_process';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { BROADCAST, MAX_DATA, type Frame } from './Frame';
import type { KeptFrame, LineSettings } from './Line';
import type { Order, Outcome, Report } from './Messages';
import { MAX_WAITING, type Request } from './SendQueue';
import { openErrorCode } from './SerialPort';

const VERSION = '1.0.0';
const MAX_APDU = 480;
const MAX_RECEIVED = 5000;
const MAX_KEPT = 20_000;
const NETWORK_TYPE_MSTP = 1;
const refusalCodes = { taken: -7, unreadable: -8 };
/** It passes the token on first. */
const END_LIMIT_MS = 1000;
/**
 * Runs from the same moment as `END_LIMIT_MS`, so it has to be the longer one: the difference is
 * what a killed process gets to disappear.
 */
const KILL_LIMIT_MS = 2000;

export interface MSTPListener {
    frameWaiting?(): void;
    /** A confirmed request has gone on the bus; told again when the token follows it. */
    requestLeft?(request: Request): void;
    /** The port has failed, or another station has our address: `GetLastConfigureError` tells. The port is free. */
    lost?(reason: string): void;
    log?(text: string): void;
}

/**
 * One forked process. `state` only moves forward, and "released" may follow "joining" directly;
 * from then on orders are refused and reports ignored.
 */
interface Running {
    child: ChildProcess;
    address: number;
    hasEnded: Promise<true>;
    state: 'joining' | 'connected' | 'released';
    /** Ends the `Configure` that has started it. */
    answer?(hasJoined: boolean): void;
    /** Messages given to the process since it started. */
    given: number;
    withdrawals: number;
    /**
     * Missing until the first report, and read as zeros until then.
     */
    counts?: Pick<Report, 'taken' | 'waiting' | 'withdrawals'>;
}

const reasonOf = (outcome: Outcome) =>
    'lost' in outcome ? outcome.lost : 'refused' in outcome ? outcome.refused : 'the process of the line has ended';
const codeOf = (outcome: Outcome) =>
    'refused' in outcome ? refusalCodes[outcome.refused] : 'notOpened' in outcome ? openErrorCode(outcome.notOpened) : 0;

/** The MS/TP link. All calls but `Configure` answer at once: the bus is served by a process of its own. */
export class MSTPThread {
    /**
     * Still set while a released process is ending; it is cleared once that has ended.
     */
    private running?: Running;
    /** Of `Configure`. */
    private calls = 0;
    private lastError = 0;
    private listener: MSTPListener = {};
    private keepsFrames = false;
    private received: Frame[] = [];
    private kept: KeptFrame[] = [];
    /**
     * Sums what the process dropped, what found `kept` full, and what didn't fit a reader's area;
     * `join` sets it back to 0.
     */
    private droppedFrames = 0;
    /** Of the last connect, also when that was refused. */
    private status?: Report['status'];

    constructor(private readonly script = () => join(dirname(process.argv[1] ?? ''), 'MSTPLine.js')) {}

    GetVersion = () => VERSION;
    GetLastConfigureError = () => this.lastError;
    Listen = (listener: MSTPListener) => void (this.listener = listener);
    /**
     * Takes effect with the next `join`, since it travels in the open order.
     */
    KeepRawFrames = (keeps: boolean) => void (this.keepsFrames = keeps);

    /** True when we may send, or when the port is free after a release. */
    async Configure(enabled: boolean, port: string, baudRate: number, address: number, maxMaster: number): Promise<boolean> {
        // If a second call arrives while the first waits for the release, `calls` is 2 and the
        // first, holding 1, answers false without forking.
        const call = ++this.calls;
        const isFree = !this.running || (await this.release());
        // A later call has the last word.
        if (!enabled || !isFree || call !== this.calls) return isFree && !enabled;
        return this.join(port, { baudRate, address, maxMaster });
    }

    /**
     * Answers `length` when the message is accepted, which doesn't mean that it has been sent, and
     * 0 when it is refused.
     */
    SendMessage(
        message: Uint8Array,
        length: number,
        connection: Uint8Array,
        _connectionLength = 1,
        _type = 1,
        broadcast = false,
    ) {
        const { running } = this;
        const to = broadcast ? BROADCAST : connection[0];
        if (running?.state !== 'connected' || to === undefined || length < 1 || length > MAX_DATA) return 0;
        // A copy, since a message to ourselves stays in `received` after the caller has got his
        // array back.
        const npdu = Uint8Array.from(message.subarray(0, length));
        // A message to our own address never reaches the bus, so it isn't counted in `given`
        // either.
        if (to === running.address) {
            this.receive([{ type: 0, destination: to, source: to, data: npdu }]);
            return length;
        }
        if (this.waiting() >= MAX_WAITING) return 0;
        running.given++;
        this.order({ send: npdu, to });
        return length;
    }

    /** Answers how to ask whether all messages given until now have had their turn. */
    NoteGiven(): () => boolean {
        // What was given less what still waits is what had its turn. Noted at 10 given: with 12
        // given later and 2 waiting, 12 - 2 reaches 10, and the answer is true.
        const { running } = this;
        const given = running?.given ?? 0;
        return () => running?.state !== 'connected' || running.given - this.waiting() >= given;
    }

    /** Takes a confirmed request back that has not left yet. Answers how to ask whether that is done: one that had left is told of by then. */
    Withdraw(request: Request): () => boolean {
        // Withdrawals are numbered: the third is done when a report counts 3.
        const { running } = this;
        const withdrawal = running ? ++running.withdrawals : 0;
        this.order({ withdraw: request });
        return () => running?.state !== 'connected' || (running.counts?.withdrawals ?? 0) >= withdrawal;
    }

    RecvMessage(
        message: Uint8Array,
        maxMessageLength: number,
        source: Uint8Array,
        sourceLength: Uint8Array,
        destination: Uint8Array,
        destinationLength: Uint8Array,
        maxConnectionStringLength: number,
        networkType: Uint8Array,
    ): number {
        // Goes on past a message that is too long, which would otherwise block those behind it. 0
        // means that nothing is left.
        for (let frame; (frame = this.received.shift());) {
            const { length } = frame.data;
            if (length > Math.min(maxMessageLength, message.length) || maxConnectionStringLength < 1) {
                this.listener.log?.(`A message of ${length} octets from station ${frame.source} doesn't fit, and is dropped.`);
                continue;
            }
            message.set(frame.data);
            source[0] = frame.source;
            destination[0] = frame.destination;
            sourceLength[0] = destinationLength[0] = 1;
            networkType[0] = NETWORK_TYPE_MSTP;
            return length;
        }
        return 0;
    }

    RecvRawFrame(area: Uint8Array, size: number, direction: Uint8Array, time: Float64Array): number {
        for (let frame; (frame = this.kept.shift());) {
            const { octets, isOurs, at } = frame;
            if (octets.length > Math.min(size, area.length)) {
                this.droppedFrames++;
                continue;
            }
            area.set(octets);
            direction[0] = Number(isOurs);
            time[0] = at;
            return octets.length;
        }
        return 0;
    }

    GetStatus(area: Uint8Array, size: number): number {
        const status = {
            'serial.ISOpen': Number(this.running?.state === 'connected'),
            'recivedAPDUMessages.size': this.received.length,
            'rawMstpFrames.size': this.kept.length,
            'rawMstpFrames.dropped': this.droppedFrames,
            VERSION,
            MAX_FRAMES_TO_SEND: MAX_WAITING,
            MAX_PACKET_OCTETS: MAX_APDU,
            ...this.status,
        };
        // Measured in octets after encoding; a text that doesn't fit is left out whole, as half of
        // it would be no JSON.
        const text = Buffer.from(JSON.stringify(status));
        if (text.length > Math.min(size, area.length)) return 0;
        area.set(text);
        return text.length;
    }

    ResetObservedMacMap(): boolean {
        return this.order({ forgetObserved: true });
    }

    private join(port: string, settings: LineSettings): Promise<boolean> {
        this.lastError = this.droppedFrames = 0;
        this.status = undefined;
        // Advanced serialization keeps a `Uint8Array` what it is; JSON would turn it into a plain
        // object.
        const child = fork(this.script(), [], {
            execArgv: ['--max-old-space-size=64'],
            stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
            serialization: 'advanced',
        });
        const hasEnded = new Promise<true>(resolve => {
            child.once('exit', () => resolve(true));
            // A process that couldn't be started has no pid and may never tell "exit". With a pid,
            // the error says nothing about its end, and it may still hold the port.
            child.on('error', () => child.pid === undefined && resolve(true));
        });
        const running: Running = { child, address: settings.address, hasEnded, state: 'joining', given: 0, withdrawals: 0 };
        this.running = running;
        let outcome: Outcome | undefined;
        return new Promise(resolve => {
            running.answer = resolve;
            child.on('message', message => {
                const report = message as Report;
                outcome = report.outcome ?? outcome;
                if (running.state === 'released') return;
                // Set before `take`, so that a listener called from there can already send.
                if (outcome && 'joined' in outcome) running.state = 'connected';
                this.take(running, report);
                // Asked anew, since a listener may have called `Configure` during `take` and so
                // released this process.
                if (running.state === 'connected') resolve(true);
            });
            void hasEnded.then(() => {
                // Without effect when the join has already been answered.
                resolve(false);
                if (this.running === running) this.running = undefined;
                if (running.state === 'released' || !outcome) return;
                this.lastError = codeOf(outcome);
                // A failure before joining is told by the false of `Configure` and the error code,
                // not by `lost`.
                if (running.state !== 'connected') return;
                // Told before `clear`, so the listener can still read what has come in.
                this.listener.lost?.(reasonOf(outcome));
                this.clear();
            });
            this.order({ open: { port, keepsFrames: this.keepsFrames, ...settings } });
        });
    }

    /** False when the port may still be held. */
    private async release(): Promise<boolean> {
        const { running } = this;
        if (!running) return true;
        // Has to precede the change of state, because `order` refuses everything once that is
        // "released". A second release just waits along.
        if (running.state !== 'released') this.order({ close: true });
        running.state = 'released';
        this.clear();
        const end = setTimeout(() => running.child.kill('SIGKILL'), END_LIMIT_MS);
        // Asked to close at 0 ms, killed at 1000 ms, given up at 2000 ms: then the answer is
        // false, and `Configure` forks no second process.
        const isFree = await Promise.race([running.hasEnded, wait(KILL_LIMIT_MS, false, { ref: false })]);
        clearTimeout(end);
        // Frees a `Configure` that was still waiting to join.
        running.answer?.(false);
        return isFree;
    }

    /**
     * Messages on their way to the process plus those in its queue: 10 given, 7 taken and 2 of
     * these waiting make 3 + 2 = 5.
     */
    private waiting(): number {
        const { given = 0, counts } = this.running ?? {};
        return given - (counts?.taken ?? 0) + (counts?.waiting ?? 0);
    }

    private order(order: Order): boolean {
        const { child, state } = this.running ?? {};
        if (!child?.connected || state === 'released') return false;
        child.send(order, () => undefined); // it has ended, which is told elsewhere
        return true;
    }

    private take(running: Running, report: Report): void {
        // Replaced and not added up, since these counts run from the start of the process;
        // `droppedFrames` covers one report only and is added.
        running.counts = report;
        this.status = report.status ?? this.status;
        this.droppedFrames += report.droppedFrames;
        // Comes before the received messages, so that a request is known to have left when its
        // answer is announced.
        for (const request of report.requestsLeft) this.listener.requestLeft?.(request);
        for (const frame of report.kept) {
            // A full list refuses the newest frames, whereas `receive` gives up the oldest.
            if (this.kept.length >= MAX_KEPT) this.droppedFrames++;
            else this.kept.push(frame);
        }
        this.receive(report.received);
    }

    private receive(frames: Frame[]): void {
        const tooMany = this.received.length + frames.length - MAX_RECEIVED;
        if (tooMany > 0) this.listener.log?.(`The oldest ${tooMany} messages were dropped: too many wait to be read.`);
        // With 4998 waiting and 5 arriving, `tooMany` is 3, and the last 5000 remain.
        this.received = [...this.received, ...frames].slice(-MAX_RECEIVED);
        // Called once for the whole batch: the listener has to read until `RecvMessage` answers 0.
        if (frames.length > 0) this.listener.frameWaiting?.();
    }

    /**
     * Status and drop count stay, so `GetStatus` can still tell them after the end.
     */
    private clear(): void {
        this.received = [];
        this.kept = [];
    }
}
