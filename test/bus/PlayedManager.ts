import { frameTypes } from '../../src/Platform/MSTPThread/Frame';
import type { Bus } from './Bus';
import { PlayedStation, type StationTraits } from './PlayedStation';

export interface ManagerTraits extends StationTraits {
    maxMaster?: number;
    maxInfoFrames?: number;
    /** It looks for newcomers after so many tokens. */
    pollEvery?: number;
    /** Until it takes the token that it has passed on for unused. */
    patienceMs?: number;
}

const NO_TOKEN_MS = 500;
const SLOT_MS = 10;
const REPLY_TIMEOUT_MS = 275;
const USAGE_TIMEOUT_MS = 25;
/** Fewer octets are noise, and no sign that the token is in use. */
const MIN_OCTETS = 4;
/**
 * For a line in real time: on a busy machine its process is late now and then, and whoever is dropped from the ring may wait for
 * many seconds until he is let in again. Twice this is less than the silence after which a new token is made.
 */
export const PATIENT_MS = 200;

type State = 'idle' | 'useToken' | 'waitForReply' | 'passToken' | 'pollForMaster';

/** A controller that passes the token as clause 9.5.6 has it, and is strict with those that are late. */
export class PlayedManager extends PlayedStation {
    /** The station that gets the token from us; undefined while we know of none. */
    successor?: number;
    /** Turns that it had. */
    tokens = 0;
    private state: State = 'idle';
    private isAlone = false;
    private polled: number;
    private sent = 0;
    /** Tokens since it has asked all addresses up to its successor. */
    private sincePolls = 0;
    private isRepeated = false;
    private stopWaiting?: () => void;

    constructor(
        bus: Bus,
        address: number,
        override readonly traits: ManagerTraits = {},
    ) {
        super(bus, address, traits);
        this.polled = address;
        this.wait('idle');
    }

    override plugIn(): void {
        super.plugIn();
        this.successor = undefined;
        this.isAlone = false;
        this.wait('idle');
    }

    private get limits() {
        return { maxMaster: 127, maxInfoFrames: 5, pollEvery: 50, patienceMs: USAGE_TIMEOUT_MS, ...this.traits };
    }

    protected override beginHearing(): void {
        super.beginHearing();
        this.stopWaiting?.();
    }

    protected override hearNoise(octets: number): void {
        if (this.state === 'waitForReply') this.wait('useToken');
        else if (this.state === 'passToken' && octets > MIN_OCTETS) this.wait('idle');
        else this.wait(this.state);
    }

    /** Whatever it was about to do: another has the token. */
    protected override hearOthers(): void {
        this.wait('idle');
    }

    protected override take(type: number, from: number, data: Uint8Array): void {
        const { token, pollForMaster, replyToPollForMaster, dataNotExpectingReply, testResponse, replyPostponed } = frameTypes;
        const { state } = this;
        this.wait('idle');
        if (type === token) {
            this.beginTurn();
            this.wait('useToken');
        } else if (type === pollForMaster) this.reply(from, replyToPollForMaster);
        else if (type === replyToPollForMaster) {
            if (state !== 'pollForMaster') return;
            this.successor = from;
            this.polled = this.address;
            this.isAlone = false;
            this.sincePolls = 0;
            this.sent = Infinity;
            this.wait('useToken');
        } else {
            const isAnswer = [dataNotExpectingReply, testResponse, replyPostponed].some(answer => answer === type);
            if (state === 'waitForReply' && isAnswer) this.wait('useToken');
            super.take(type, from, data);
        }
    }

    /** Whoever begins to speak meanwhile ends it. */
    private wait(state: State): void {
        const { clock } = this.bus;
        const ends: Record<State, [number, () => void]> = {
            idle: [NO_TOKEN_MS + SLOT_MS * this.address, () => this.makeToken()],
            useToken: [this.traits.delayMs ?? 2, () => this.useToken()],
            waitForReply: [REPLY_TIMEOUT_MS, () => this.passOn()],
            passToken: [this.limits.patienceMs, () => this.missSuccessor()],
            pollForMaster: [USAGE_TIMEOUT_MS, () => this.endPoll()],
        };
        const [ms, run] = ends[state];
        this.state = state;
        this.stopWaiting?.();
        this.stopWaiting = this.after(Math.max(0, this.sendsUntil - clock.now()) + ms, run);
    }

    private following(station: number): number {
        const next = (station + 1) % (this.limits.maxMaster + 1);
        return next === this.address ? this.following(next) : next;
    }

    private beginTurn(): void {
        this.tokens++;
        this.sent = 0;
    }

    private useToken(): void {
        const message = this.sent < this.limits.maxInfoFrames ? this.waiting.shift() : undefined;
        if (!message) return this.passOn();
        this.sent++;
        const { npdu, to, expectsReply } = message;
        this.send(expectsReply ? frameTypes.dataExpectingReply : frameTypes.dataNotExpectingReply, to, npdu);
        this.wait(expectsReply ? 'waitForReply' : 'useToken');
    }

    private passOn(): void {
        const isPollDue = ++this.sincePolls >= this.limits.pollEvery;
        if (this.isAlone && this.waiting.length > 0 && !isPollDue) {
            this.beginTurn();
            return this.useToken();
        }
        const next = this.following(this.polled);
        if (this.successor === undefined) return this.poll(next);
        if (isPollDue && next !== this.successor) return this.poll(next);
        if (isPollDue) {
            this.polled = this.address;
            this.sincePolls = 0;
        }
        this.passToken();
    }

    private poll(station: number): void {
        this.polled = station;
        this.send(frameTypes.pollForMaster, station);
        this.wait('pollForMaster');
    }

    private endPoll(): void {
        if (this.successor !== undefined) return this.passToken();
        const next = this.following(this.polled);
        if (!this.isAlone && next !== this.following(this.address)) return this.poll(next);
        this.isAlone = true;
        this.sincePolls = 0;
        this.beginTurn();
        this.useToken();
    }

    private passToken(isRepeated = false): void {
        this.isRepeated = isRepeated;
        this.send(frameTypes.token, this.successor!);
        this.wait('passToken');
    }

    private missSuccessor(): void {
        if (!this.isRepeated) return this.passToken(true);
        const lost = this.successor!;
        this.successor = undefined;
        this.poll(this.following(lost));
    }

    /** A silent bus has lost its token. */
    private makeToken(): void {
        this.successor = undefined;
        this.isAlone = false;
        this.poll(this.following(this.address));
    }
}
