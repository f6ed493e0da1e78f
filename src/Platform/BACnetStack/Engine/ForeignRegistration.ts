import { bvllResults, type BvllContent, type BvllFunction } from '../Frame/Bvll';
import { isSame } from '../Codec/Octets';

interface Registration {
    bbmd: Uint8Array;
    /** Our own B/IP address at the time: the BBMD knows us by no other. */
    as: Uint8Array;
    sentAt: number;
    timeToLive: number;
}

/** Why a registration has ended that the system had not given up. */
export type Lapse = 'unanswered' | 'asleep' | 'refused' | 'linkChanged';

interface RegistrationParts {
    elapsed(): number;
    /** Empty on a port that is bound to all adapters: only the system knows the addresses of that. */
    ownAddress(): Uint8Array;
    isOwnAddress(address: Uint8Array): boolean;
    /** Whether the link has taken the Register-Foreign-Device. */
    register(bbmd: Uint8Array, timeToLive: number): boolean;
    lapsed(bbmd: Uint8Array, why: Lapse): void;
}

/** A BVLC-Result doesn't say what it is for: a later one is taken for the answer to something else. */
const ANSWER_SECONDS = 30;
/** A longer one between two ticks is a sleep of this computer, which may wake up elsewhere. */
const LONGEST_PAUSE = 10;
/** In the second half of the time to live. */
const RENEWAL_TRIES = 4;
const ANSWERED_BY_RESULT: BvllFunction[] = [
    'registerForeignDevice',
    'writeBroadcastDistributionTable',
    'deleteForeignDeviceTableEntry',
];

const pauseOf = (timeToLive: number) => timeToLive / 2 / RENEWAL_TRIES;

/** Our registration as a foreign device (Annex J.5.2), renewed for as long as the BBMD acknowledges it. */
export class ForeignRegistration {
    /** By the system, of this BBMD or another. */
    private asked: Registration | undefined;
    private acknowledged: Registration | undefined;
    /** The one that waits for its result. */
    private renewal: Registration | undefined;
    private renewAt = 0;
    /** While a request of the system waits for our BBMD's result, that of a renewal would pass for it. */
    private awaitedUntil = 0;
    /** We may be on another network since the last acknowledgement, with the same address: then the BBMD is none of ours. */
    isInDoubt = false;
    private tickedAt = 0;

    constructor(private readonly parts: RegistrationParts) {}

    /** Who distributes our broadcasts now. */
    bbmd(): Uint8Array | undefined {
        if (!this.acknowledged) return undefined;
        const { bbmd, as, sentAt, timeToLive } = this.acknowledged;
        // Awake, we try twice in the last quarter of the time: a BBMD that wasn't asked then is not to blame.
        const wasAsked = this.renewal && this.renewal.sentAt >= sentAt + timeToLive - 2 * pauseOf(timeToLive);
        if (this.parts.elapsed() >= sentAt + timeToLive) this.end(wasAsked ? 'unanswered' : 'asleep');
        else if (!isSame(as, this.parts.ownAddress())) this.end('linkChanged');
        else return bbmd;
        return undefined;
    }

    /** While we are in doubt, each broadcast goes out twice: the BBMD is asked now, not when the renewal is due. */
    endDoubtSoon(): void {
        if (!this.renewal) this.renewAt = 0;
    }

    /** Told of each BVLL message that the system has sent. */
    sent(to: Uint8Array, name: BvllFunction, content: unknown): void {
        if (!ANSWERED_BY_RESULT.includes(name)) return;
        const [bbmd, as, sentAt] = [Uint8Array.from(to), this.parts.ownAddress(), this.parts.elapsed()];
        let isWayOut = false;
        if (name === 'registerForeignDevice') {
            const { timeToLive } = content as BvllContent<typeof name>;
            this.asked = { bbmd, as, sentAt, timeToLive };
            isWayOut = timeToLive === 0;
        } else if (name === 'deleteForeignDeviceTableEntry') {
            const { foreignDeviceAddress } = content as BvllContent<typeof name>;
            isWayOut = as.length > 0 ? isSame(foreignDeviceAddress, as) : this.parts.isOwnAddress(foreignDeviceAddress);
            if (isWayOut && this.asked && isSame(this.asked.bbmd, bbmd)) this.asked = undefined;
        }
        if (!this.isOurs(bbmd)) return;
        // A way out must work with a BBMD that has gone silent too.
        if (isWayOut) this.end();
        else this.awaitedUntil = sentAt + ANSWER_SECONDS;
    }

    takeResult(from: Uint8Array, result: number): void {
        const isOurs = this.isOurs(from);
        if (isOurs) this.awaitedUntil = 0;
        const asked = this.asked && isSame(this.asked.bbmd, from) ? this.asked : undefined;
        if (asked && (result === bvllResults.success || result === bvllResults.registerForeignDevice)) this.asked = undefined;

        if (result === bvllResults.success) {
            const granted = asked ?? (isOurs ? this.renewal : undefined);
            if (!granted || granted.timeToLive === 0 || this.parts.elapsed() - granted.sentAt > ANSWER_SECONDS) return;
            [this.acknowledged, this.renewal, this.isInDoubt] = [granted, undefined, false];
            this.renewAt = granted.sentAt + granted.timeToLive / 2;
        } else if (result === bvllResults.registerForeignDevice || result === bvllResults.distributeBroadcastToNetwork) {
            if (isOurs) this.end('refused');
        }
    }

    /** False when there was nothing to do. */
    tick(): boolean {
        const now = this.parts.elapsed();
        if (now - this.tickedAt > LONGEST_PAUSE) this.isInDoubt = true;
        this.tickedAt = now;
        if (!this.acknowledged) return false;
        const { sentAt, timeToLive } = this.acknowledged;
        const pause = pauseOf(timeToLive);
        // The last try waits for nothing.
        const due = Math.max(this.renewAt, Math.min(this.awaitedUntil, sentAt + timeToLive - pause));
        if (now < Math.min(due, sentAt + timeToLive)) return false;

        const bbmd = this.bbmd();
        if (!bbmd) return true;
        if (this.asked && isSame(this.asked.bbmd, bbmd)) this.asked = undefined;
        this.renewal = { ...this.acknowledged, sentAt: now };
        this.renewAt = now + pause;
        if (!this.parts.register(bbmd, timeToLive)) this.end('linkChanged');
        return true;
    }

    private isOurs(bbmd: Uint8Array): boolean {
        return !!this.acknowledged && isSame(this.acknowledged.bbmd, bbmd);
    }

    private end(why?: Lapse): void {
        const bbmd = this.acknowledged?.bbmd;
        this.acknowledged = this.renewal = undefined;
        this.awaitedUntil = 0;
        if (bbmd && why) this.parts.lapsed(bbmd, why);
    }
}
