import { BROADCAST, frameTypes, type Frame } from './Frame';
import { factsOf, mayBeAnsweredAtOnce } from './Npdu';
import type { Parameters } from './Parameters';
import type { Ring } from './Ring';
import type { SendQueue } from './SendQueue';
import { ECHO_LIMIT_MS, type Twin } from './Twin';

/** The standard's limit for a reply: the station that asked may speak again soon after. */
const LATEST_REPLY_MS = 250;
/** Ten requests to slow devices would keep the token from all others for three seconds. With less time, they pile up at 9600 baud. */
const MAX_TURN_MS = 1000;
/** An adapter may hand over so late that another has begun to make a token when our slot comes: ours lies behind all others. */
const LATE_SLOTS = 3;
/** Another copy of this program waits as long: so we draw one of these, each as long as the other needs to hear us. */
const DRAWN_SLOTS = 8;
const DRAWN_SLOT_LENGTH = 6;
/** After a garbled poll. Two that search at the same moment would garble each other's for good without a drawn pause. */
const MAX_PAUSE_MS = 30;
const DRAW_FACTOR = 48_271;
const DRAWS = 2_147_483_647;
/**
 * While we are alone: longer than any station waits for a lost token. So a trunk that is plugged in keeps its token, and a
 * controller that is switched on makes one; with our polls in between, neither would get a turn before we have asked for it.
 */
const QUIET_MS = 2000;
/** However much we have to say, others get their chance so often. */
const LONGEST_TALK_MS = 10_000;
const NOTHING = new Uint8Array();

/** NO_TOKEN of the standard is the end of "idle" here, and DONE_WITH_TOKEN that of "useToken". */
type State = 'idle' | 'answer' | 'useToken' | 'waitForReply' | 'passToken' | 'pollForMaster';

interface ManagerParts {
    address: number;
    parameters: Parameters;
    queue: Pick<SendQueue, 'length' | 'next' | 'isAnswered' | 'answerTo'>;
    ring: Pick<Ring, 'highest' | 'successorBehind'>;
    twin: Pick<Twin, 'leavesToken' | 'leavesPoll'>;
    deliver(frame: Frame): void;
}

/**
 * The manager node state machine of clause 9.5.6. It speaks only when `run` is called, after all that has arrived was heard: a
 * frame that gave us the turn is void when something has followed it.
 */
export class ManagerNode {
    isSoleManager = false;
    /** When we last used the token. One that we take too late goes to another. */
    tokenAt = -Infinity;
    pollStation: number;
    nextStation: number;
    /** Another manager was heard, and we haven't found ourselves alone since. */
    private hasCompany = false;
    private state: State = 'idle';
    private tokenCount: number;
    private frameCount = 0;
    /** Below `DRAWS`, and another one after each frame of ours. */
    private drawn: number;
    private turnSince = -Infinity;
    private retryCount = 0;
    /** Octets since the last frame. */
    private eventCount = 0;
    /** Since our last frame, or the last sound one, and too late for an echo. */
    private unreadable = 0;
    private spokeUntil = -Infinity;
    /** While we are alone: when others last had their chance. */
    private quietAt = -Infinity;
    /** What "answer" replies to. */
    private asked: Frame = { type: frameTypes.pollForMaster, destination: 0, source: 0, data: NOTHING };
    /** The wait of the present state is over, whatever the time. */
    private isDone = false;

    constructor(
        private readonly parts: ManagerParts,
        /** When the last octet was on the bus at the latest, another's or ours. */
        private silentSince: number,
        /** And at the earliest. */
        private silentFrom = silentSince,
    ) {
        this.pollStation = this.nextStation = parts.address;
        this.drawn = parts.address + 1;
        this.tokenCount = parts.parameters.Npoll;
    }

    get hasToken(): boolean {
        return this.state === 'useToken' || this.state === 'waitForReply' || this.state === 'pollForMaster';
    }

    /** We have the token, or have made a new one, and look for others. */
    get isSearching(): boolean {
        return this.state === 'pollForMaster';
    }

    /** When `run` has something to do, if the bus stays silent until then. */
    get dueAt(): number {
        const { Tturnaround, Treply_delay, Treply_timeout, Tusage_timeout } = this.parts.parameters;
        const pause = this.hasMovedOn ? this.draw(MAX_PAUSE_MS) : 0;
        const waits: Record<State, number> = {
            idle: this.lostTokenWait,
            answer: Treply_delay,
            useToken: Tturnaround,
            waitForReply: Treply_timeout,
            passToken: Tusage_timeout,
            pollForMaster: Tusage_timeout + pause,
        };
        const due = this.silentSince + (this.isDone ? Tturnaround : waits[this.state]);
        return this.isQuiet ? Math.max(due, this.spokeUntil + QUIET_MS) : due;
    }

    /** For a decision that is void unless it is carried out at once. */
    copy(): ManagerNode {
        return Object.assign(new ManagerNode(this.parts, this.silentSince), this);
    }

    /** It was on the bus at some time after `since`. */
    octet(now: number, since: number): void {
        this.silentSince = now;
        this.silentFrom = since;
        this.eventCount++;
        if (since - this.spokeUntil > ECHO_LIMIT_MS) this.unreadable++;
        if (this.hasMovedOn && this.state === 'passToken') this.enter('idle');
    }

    hear(frame: Frame): void {
        const { type, destination, source } = frame;
        const isForUs = destination === this.parts.address;
        this.eventCount = this.unreadable = 0;
        if (this.state === 'waitForReply' && isForUs && type === frameTypes.replyPostponed) return this.enter('useToken');
        if (this.state === 'waitForReply' && isForUs && type === frameTypes.dataNotExpectingReply) {
            this.enter('useToken');
            return this.parts.deliver(frame);
        }
        if (this.state === 'pollForMaster' && isForUs && type === frameTypes.replyToPollForMaster) {
            // After a search, look at once for those in between: a lost successor may only have missed a moment.
            this.tokenCount = this.nextStation === this.parts.address ? this.parts.parameters.Npoll : 0;
            this.isSoleManager = false;
            this.hasCompany = true;
            this.nextStation = source;
            this.pollStation = this.parts.address;
            // A second station with our address is no successor: we look for one anew, and ask it again.
            return this.enter(source === this.parts.address ? 'useToken' : 'pollForMaster', true);
        }
        // Whatever we were about to do: another station has the token.
        this.enter('idle');
        // Whoever looks for managers is one, though he may not let us in.
        if (type === frameTypes.token || type === frameTypes.pollForMaster) {
            this.isSoleManager = false;
            this.hasCompany = true;
        }
        if (isForUs) this.take(frame);
        else if (destination === BROADCAST && type === frameTypes.dataNotExpectingReply) this.parts.deliver(frame);
    }

    hearBroken(): void {
        if (this.state === 'pollForMaster') return;
        this.eventCount = 0;
        if (this.state === 'waitForReply') this.enter('useToken');
    }

    /** A message has been queued: it may be the answer that a station is waiting for. */
    noteQueued(): void {
        if (this.state === 'answer' && this.parts.queue.isAnswered(this.asked)) this.isDone = true;
    }

    /** The frame that is to be written now. */
    run(now: number): Frame | undefined {
        if (now < this.dueAt) return undefined;
        const age = now - this.silentFrom;
        switch (this.state) {
            case 'idle':
                return this.makeToken(now, age);
            case 'answer':
                return this.answer(age);
            case 'useToken':
                if (!this.hasMissedTurn(age)) return this.useToken(now);
                this.enter('idle');
                return undefined;
            case 'waitForReply':
                this.frameCount = this.parts.parameters.Nmax_info_frames;
                return this.useToken(now);
            case 'passToken':
                if (this.retryCount < this.parts.parameters.Nretry_token) return this.passToken(this.retryCount + 1);
                this.pollStation = this.nextStation;
                this.nextStation = this.parts.address;
                this.tokenCount = 0;
                return this.endPoll(now);
            case 'pollForMaster':
                if (!this.isSoleManager || this.unreadable <= this.parts.parameters.Nmin_octets) return this.endPoll(now);
                if (age >= this.lostTokenWait) return this.endPoll(now);
                // We aren't alone, as on a trunk of another baud rate that was plugged in late: leave it in peace until it is silent.
                this.enter('idle');
                return undefined;
        }
    }

    /** All timers run from the end of what we send. */
    sent(endsAt: number): void {
        this.silentSince = this.silentFrom = this.spokeUntil = endsAt;
        this.eventCount = this.unreadable = 0;
        this.drawn = (this.drawn * DRAW_FACTOR) % DRAWS;
    }

    private enter(state: State, isDone = false): void {
        this.state = state;
        this.isDone = isDone;
    }

    /** While there is nobody to wait for, we don't: a noisy bus may never be silent for so long. */
    private get slot(): number {
        const { address, ring } = this.parts;
        if (!this.hasCompany) return address;
        return Math.max(ring.highest, address) + LATE_SLOTS + DRAWN_SLOT_LENGTH * Math.floor(this.draw(DRAWN_SLOTS));
    }

    private get lostTokenWait(): number {
        const { Tno_token, Tslot } = this.parts.parameters;
        return Tno_token + Tslot * this.slot;
    }

    /** We ask on at once only for those whom we have heard before. */
    private get isQuiet(): boolean {
        if (!this.isSoleManager || this.state !== 'pollForMaster') return false;
        const { queue, ring } = this.parts;
        return (queue.length === 0 && this.pollStation >= ring.highest) || this.owesSilence(this.spokeUntil);
    }

    private owesSilence(now: number): boolean {
        return now - this.quietAt >= LONGEST_TALK_MS;
    }

    private draw(below: number): number {
        return (this.drawn / DRAWS) * below;
    }

    private get hasMovedOn(): boolean {
        return this.eventCount > this.parts.parameters.Nmin_octets;
    }

    /** The station that gave us the token takes it back when we are late. */
    private hasMissedTurn(age: number): boolean {
        const isFresh = this.frameCount === 0 && !this.isSoleManager;
        return this.hasMovedOn || (isFresh && age > this.parts.parameters.Tusage_delay);
    }

    private after(station: number): number {
        const { parameters, ring } = this.parts;
        return (station + 1) % (Math.max(parameters.Nmax_master, ring.highest) + 1);
    }

    private to(destination: number, type: number, data: Uint8Array = NOTHING): Frame {
        return { type, destination, source: this.parts.address, data };
    }

    private take(frame: Frame): void {
        const { pollForMaster, testRequest, dataExpectingReply, dataNotExpectingReply, token } = frameTypes;
        const { type } = frame;
        this.asked = frame;
        if (type === token) {
            this.frameCount = 0;
            if (!this.parts.twin.leavesToken(this.silentSince)) this.enter('useToken');
        } else if (type === pollForMaster) {
            if (!this.parts.twin.leavesPoll()) this.enter('answer', true);
        } else if (type === testRequest) {
            this.enter('answer', true);
        } else if (type === dataExpectingReply) {
            this.enter('answer', !mayBeAnsweredAtOnce(factsOf(frame.data)));
            this.parts.deliver(frame);
        } else if (type === dataNotExpectingReply) {
            this.parts.deliver(frame);
        }
    }

    private answer(age: number): Frame | undefined {
        const { asked } = this;
        const isPoll = asked.type === frameTypes.pollForMaster;
        this.enter('idle');
        if (this.hasMovedOn || age > (isPoll ? this.parts.parameters.Tusage_delay : LATEST_REPLY_MS)) return undefined;
        if (isPoll) {
            this.nextStation = this.parts.ring.successorBehind(asked.source) ?? this.nextStation;
            if (this.nextStation === this.parts.address) {
                // It has its turns while we look for those in between.
                this.nextStation = asked.source;
                this.tokenCount = this.parts.parameters.Npoll;
            }
            // Where we stopped may lie behind the new successor: whoever answered there would take its place.
            this.pollStation = this.parts.address;
            return this.to(asked.source, frameTypes.replyToPollForMaster);
        }
        if (asked.type === frameTypes.testRequest) return this.to(asked.source, frameTypes.testResponse, asked.data);
        return this.parts.queue.answerTo(asked) ?? this.to(asked.source, frameTypes.replyPostponed);
    }

    private useToken(now: number): Frame | undefined {
        const { queue, parameters } = this.parts;
        const { Nmax_info_frames, Npoll } = parameters;
        this.tokenAt = now;
        this.enter('useToken');
        for (;;) {
            if (this.frameCount === 0) this.turnSince = now;
            const maySend = this.frameCount < Nmax_info_frames && now - this.turnSince < MAX_TURN_MS;
            const frame = maySend ? queue.next(now) : undefined;
            if (frame) {
                this.frameCount++;
                if (frame.type === frameTypes.dataExpectingReply) this.enter('waitForReply');
                return frame;
            }
            if (this.isSoleManager && this.owesSilence(now)) this.tokenCount = Npoll;
            if (!this.isSoleManager || this.tokenCount >= Npoll - 1) return this.passOn();
            this.tokenCount++;
            this.frameCount = 0;
        }
    }

    /** The token goes to our successor; every Npoll-th time we look for stations in between. */
    private passOn(): Frame | undefined {
        const { address, parameters } = this.parts;
        if (!this.isSoleManager && this.nextStation === address) return this.poll(this.after(address));
        if (this.tokenCount < parameters.Npoll - 1) {
            this.tokenCount++;
            return this.passToken();
        }
        const following = this.after(this.pollStation);
        if (following !== this.nextStation) return this.poll(following);
        this.tokenCount = 1;
        // Alone, we are our own successor: only a second station with our address replies.
        if (this.isSoleManager) return this.poll(address);
        this.pollStation = address;
        return this.passToken();
    }

    private passToken(retryCount = 0): Frame {
        this.retryCount = retryCount;
        this.enter('passToken');
        return this.to(this.nextStation, frameTypes.token);
    }

    private poll(station: number): Frame {
        this.pollStation = station;
        this.enter('pollForMaster');
        return this.to(station, frameTypes.pollForMaster);
    }

    /** The polled station has answered or stays silent. */
    private endPoll(now: number): Frame | undefined {
        const { address } = this.parts;
        if (!this.isSoleManager && this.nextStation !== address) return this.passToken();
        if (!this.isSoleManager && this.pollStation !== address) return this.poll(this.after(this.pollStation));
        if (!this.isSoleManager || now - this.spokeUntil >= QUIET_MS) this.quietAt = now;
        this.isSoleManager = true;
        this.hasCompany = false;
        this.frameCount = 0;
        return this.useToken(now);
    }

    /** The token is lost, and no other station has made a new one. */
    private makeToken(now: number, age: number): Frame | undefined {
        const { address, parameters } = this.parts;
        if (age >= this.lostTokenWait + parameters.Tslot) {
            // Another station may be speaking already, and be heard too late.
            this.silentSince = this.silentFrom = now;
            return undefined;
        }
        // While we are alone, noise had kept us from speaking, and no other station.
        if (this.isSoleManager) this.tokenAt = this.quietAt = now;
        this.nextStation = address;
        this.tokenCount = 0;
        return this.poll(this.after(address));
    }
}
