import { bvllResults, type BvllContent, type BvllFunction } from '../Frame/Bvll';
import { isSame } from './BipAddress';

interface Registration {
    bbmd: Uint8Array;
    /** Our own B/IP address at the time: the BBMD knows us by no other. */
    as: Uint8Array;
    sentAt: number;
    timeToLive: number;
    isRenewal?: boolean;
}

/** Why a registration has ended that the system had not given up. */
export type Lapse = 'unanswered' | 'refused' | 'linkChanged';

interface RegistrationParts {
    elapsed(): number;
    ownAddress(): Uint8Array;
    /** Whether the link has taken the Register-Foreign-Device. */
    register(bbmd: Uint8Array, timeToLive: number): boolean;
    lapsed(bbmd: Uint8Array, why: Lapse): void;
}

/** A BVLC-Result doesn't say what it is for: a later one is taken for the answer to something else. */
const ANSWER_SECONDS = 30;
/** In the second half of the time to live. */
const RENEWAL_TRIES = 4;
const ANSWERED_BY_RESULT: BvllFunction[] = [
    'registerForeignDevice',
    'writeBroadcastDistributionTable',
    'deleteForeignDeviceTableEntry',
];

/** Our registration as a foreign device (Annex J.5.2), renewed for as long as the BBMD acknowledges it. */
export class ForeignRegistration {
    private asked: Registration | undefined;
    private acknowledged: Registration | undefined;
    private renewAt = 0;
    /** While a request of the system waits for its result, that of a renewal would pass for it. */
    private awaited: { from: Uint8Array; until: number } | undefined;

    constructor(private readonly parts: RegistrationParts) {}

    /** Who distributes our broadcasts now. */
    bbmd(): Uint8Array | undefined {
        if (!this.acknowledged) return undefined;
        const { bbmd, as, sentAt, timeToLive } = this.acknowledged;
        return this.parts.elapsed() < sentAt + timeToLive && isSame(as, this.parts.ownAddress()) ? bbmd : undefined;
    }

    /** Told of each BVLL message that the system has sent. */
    sent(to: Uint8Array, name: BvllFunction, content: unknown): void {
        if (!ANSWERED_BY_RESULT.includes(name)) return;
        const [bbmd, as, sentAt] = [Uint8Array.from(to), this.parts.ownAddress(), this.parts.elapsed()];
        this.awaited = { from: bbmd, until: sentAt + ANSWER_SECONDS };
        // The two ways out, which must work with a BBMD that has gone silent too.
        if (name === 'registerForeignDevice') {
            const { timeToLive } = content as BvllContent<typeof name>;
            this.asked = { bbmd, as, sentAt, timeToLive };
            if (timeToLive === 0) this.endAt(bbmd);
        } else if (name === 'deleteForeignDeviceTableEntry') {
            if (isSame((content as BvllContent<typeof name>).foreignDeviceAddress, as)) this.endAt(bbmd);
        }
    }

    takeResult(from: Uint8Array, result: number): void {
        if (result === bvllResults.distributeBroadcastToNetwork) return this.endAt(from, 'refused');
        if (this.awaited && isSame(this.awaited.from, from)) this.awaited = undefined;
        const asked = this.asked && isSame(this.asked.bbmd, from) ? this.asked : undefined;
        if (result === bvllResults.success) {
            if (!asked) return;
            this.asked = undefined;
            if (asked.timeToLive === 0 || this.parts.elapsed() - asked.sentAt > ANSWER_SECONDS) return;
            this.acknowledged = asked;
            this.renewAt = asked.sentAt + asked.timeToLive / 2;
        } else if (result === bvllResults.registerForeignDevice) {
            if (asked) this.asked = undefined;
            this.endAt(from, 'refused');
        }
    }

    /** False when there was nothing to do. */
    tick(): boolean {
        if (!this.acknowledged) return false;
        const { bbmd, as, sentAt, timeToLive } = this.acknowledged;
        const now = this.parts.elapsed();
        if (now >= sentAt + timeToLive) this.endAt(bbmd, 'unanswered');
        else if (now < Math.max(this.renewAt, this.awaited?.until ?? 0)) return false;
        else if (isSame(as, this.parts.ownAddress()) && this.parts.register(bbmd, timeToLive)) {
            this.asked = { bbmd, as, sentAt: now, timeToLive, isRenewal: true };
            this.renewAt = now + timeToLive / 2 / RENEWAL_TRIES;
        } else this.endAt(bbmd, 'linkChanged');
        return true;
    }

    private endAt(bbmd: Uint8Array, why?: Lapse): void {
        if (!this.acknowledged || !isSame(this.acknowledged.bbmd, bbmd)) return;
        this.acknowledged = undefined;
        if (this.asked?.isRenewal) this.asked = undefined;
        if (why) this.parts.lapsed(bbmd, why);
    }
}
