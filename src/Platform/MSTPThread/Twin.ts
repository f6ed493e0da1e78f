import { frameTypes, HEADER_LENGTH, isDataSound, type Frame } from './Frame';
import type { HeardFrame } from './Receiver';

const MINUTE_MS = 60_000;
/** Of our frames: an adapter may still hand them back. */
const REMEMBERED = 20;
/** Longer than an adapter holds octets back, and shorter than a station waits before it speaks again. */
export const ECHO_LIMIT_MS = 20;

/** What the next frame from our address can be, unless a second station sends it. */
type Expected =
    /** An echo, whole or not: we have spoken last. */
    | 'echo'
    /** A late echo of one of our last frames: others have spoken since, or nobody has for long. */
    | 'lateEcho'
    /** Nothing: we have left a token unused. */
    | 'nothing';

/** One may be lost, and two of our copies whose adapters are late need a second try to meet. */
const REPLIES_IN_VAIN = 2;

/**
 * A second station with our address. Whoever of the two answers first silences the other, so it doesn't show by itself. Hence we
 * poll our own address while we are alone, and in a ring leave a token unused now and then: whoever passed it sends it again.
 * And when replies to polls bring us no token, we leave a poll unanswered: both may have replied, so that nobody has a turn.
 */
export class Twin {
    private expected: Expected = 'echo';
    private spokeUntil = -Infinity;
    private said: Uint8Array[] = [];
    private signAt = -Infinity;
    private leavesFrom = -Infinity;
    /** To polls, since the last token for us. */
    private replies = 0;
    /** Octets that belonged to no sound frame, until the last one. */
    private noise = 0;
    private isBehindNoise = false;

    constructor(private readonly address: number) {}

    /** A frame of ours is on the bus. */
    note({ type, destination }: Frame, octets: Uint8Array, endsAt: number): void {
        if (type === frameTypes.replyToPollForMaster) this.replies++;
        this.expected = 'echo';
        this.spokeUntil = endsAt;
        this.said = [...this.said, octets].slice(-REMEMBERED);
        // We are alone: the first token that we are given may be another's.
        if (destination === this.address) this.leavesFrom = -Infinity;
    }

    /** A sound frame that has come after `since`, and how much noise there was so far. True when there is a second station. */
    hear(frame: HeardFrame, noise: number, since: number, now: number): boolean {
        this.isBehindNoise = noise > this.noise;
        this.noise = noise;
        if (frame.source !== this.address) {
            this.expected = 'lateEcho';
            return false;
        }
        if (this.expected === 'echo' && since - this.spokeUntil > ECHO_LIMIT_MS) this.expected = 'lateEcho';
        if (!this.isSign(frame)) return false;
        const isSecond = now - this.signAt < MINUTE_MS;
        this.signAt = now;
        this.leavesFrom = -Infinity;
        // What it says in the same turn is no further sign.
        this.expected = 'echo';
        this.spokeUntil = now;
        return isSecond;
    }

    /** Whether we leave the poll unanswered that was just heard. */
    leavesPoll(): boolean {
        if (this.replies < REPLIES_IN_VAIN) return false;
        this.replies = 0;
        this.expected = 'nothing';
        return true;
    }

    /** Whether we leave the token unused that was just heard. */
    leavesToken(now: number): boolean {
        this.replies = 0;
        // Behind noise it may have been sent again already, and would go to another next.
        if (now < this.leavesFrom || this.isBehindNoise) return false;
        this.leavesFrom = now + MINUTE_MS;
        this.expected = 'nothing';
        return true;
    }

    /** To our poll for our own address. */
    isReply({ type, source, destination }: Frame): boolean {
        return type === frameTypes.replyToPollForMaster && source === this.address && destination === this.address;
    }

    private isSign(frame: HeardFrame): boolean {
        const { octets } = frame;
        // The receiver passes over the data of frames for others.
        if (octets.length > HEADER_LENGTH && !isDataSound(octets)) return false;
        if (this.isReply(frame) || this.expected === 'nothing') return true;
        return this.expected === 'lateEcho' && !this.said.some(own => Buffer.compare(own, octets) === 0);
    }
}
