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
/**
 * For a line in real time: on a busy machine its process is late now and then, and whoever is dropped from the ring may wait for
 * many seconds until he is let in again. Twice this is less than the silence after which a new token is made.
 */
export const PATIENT_MS = 200;

/** A controller that passes the token: simple, and strict with those that are late. */
export class PlayedManager extends PlayedStation {
    /** The station that gets the token from us; undefined while we know of none. */
    successor?: number;
    tokens = 0;
    private polled: number;
    private sent = 0;
    /** Tokens since it has asked all addresses up to its successor. */
    private sincePolls = 0;
    private isAsking = false;
    private stopWaiting?: () => void;

    constructor(
        bus: Bus,
        address: number,
        override readonly traits: ManagerTraits = {},
    ) {
        super(bus, address, traits);
        this.polled = address;
        this.watch();
    }

    override plugIn(): void {
        super.plugIn();
        this.successor = undefined;
    }

    private get limits() {
        return { maxMaster: 127, maxInfoFrames: 5, pollEvery: 50, patienceMs: USAGE_TIMEOUT_MS, ...this.traits };
    }

    protected override beginHearing(): void {
        this.stopWaiting?.();
    }

    protected override hearNoise(): void {
        this.watch();
    }

    protected override hearOthers(): void {
        this.watch();
    }

    protected override take(type: number, from: number, data: Uint8Array): void {
        this.watch();
        if (type === frameTypes.token) {
            this.sent = 0;
            this.turn(() => this.useToken());
        } else if (type === frameTypes.pollForMaster) this.reply(from, frameTypes.replyToPollForMaster);
        else if (type === frameTypes.replyToPollForMaster) {
            this.successor = from;
            this.polled = this.address;
            this.turn(() => this.passToken());
        } else {
            super.take(type, from, data);
            const isAnswer = type === frameTypes.replyPostponed || (type === frameTypes.dataNotExpectingReply && this.isAsking);
            if (isAnswer) this.turn(() => this.useToken());
        }
        this.isAsking = false;
    }

    /** A silent bus has lost its token. */
    private watch(): void {
        this.wait(NO_TOKEN_MS + SLOT_MS * this.address, () => {
            this.successor = undefined;
            this.poll(this.following(this.address));
        });
    }

    /** Whoever begins to speak meanwhile has another token: then ours is void. */
    private turn(run: () => void): void {
        this.wait(this.traits.delayMs ?? 2, run);
    }

    private wait(ms: number, run: () => void): void {
        this.stopWaiting?.();
        this.stopWaiting = this.after(ms, run);
    }

    private sayAndWait(type: number, to: number, data: Uint8Array | undefined, ms: number, run: () => void): void {
        const endsAt = this.send(type, to, data);
        this.wait(endsAt - this.bus.clock.now() + ms, run);
    }

    private following(station: number): number {
        return (station + 1) % (this.limits.maxMaster + 1);
    }

    private useToken(): void {
        const message = this.sent < this.limits.maxInfoFrames ? this.waiting.shift() : undefined;
        if (!message) return this.passOn();
        this.sent++;
        const { npdu, to, expectsReply } = message;
        this.isAsking = expectsReply;
        const type = expectsReply ? frameTypes.dataExpectingReply : frameTypes.dataNotExpectingReply;
        this.sayAndWait(type, to, npdu, expectsReply ? REPLY_TIMEOUT_MS : (this.traits.delayMs ?? 2), () => this.useToken());
    }

    private passOn(): void {
        this.tokens++;
        const next = this.following(this.polled);
        if (this.successor === undefined) return this.poll(next === this.address ? this.following(next) : next);
        if (++this.sincePolls < this.limits.pollEvery) return this.passToken();
        if (next !== this.successor) return this.poll(next);
        this.polled = this.address;
        this.sincePolls = 0;
        this.passToken();
    }

    private poll(station: number): void {
        this.polled = station;
        this.sayAndWait(frameTypes.pollForMaster, station, undefined, USAGE_TIMEOUT_MS, () => {
            if (this.successor !== undefined) return this.passToken();
            this.sent = 0;
            this.useToken();
        });
    }

    private passToken(isRepeated = false): void {
        this.sayAndWait(frameTypes.token, this.successor!, undefined, this.limits.patienceMs, () => {
            if (!isRepeated) return this.passToken(true);
            const lost = this.successor!;
            this.successor = undefined;
            this.poll(this.following(lost) === this.address ? this.following(this.address) : this.following(lost));
        });
    }
}
