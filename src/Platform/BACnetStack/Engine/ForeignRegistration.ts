import { bvllResults } from '../Frame/Bvll';
import { isSame } from './BipAddress';

interface Registration {
    bbmd: Uint8Array;
    /** Our own B/IP address at the time: the BBMD knows us by no other. */
    as: Uint8Array;
    sentAt: number;
    timeToLive: number;
}

/** A BVLC-Result doesn't say what it is for: a later one is taken for the answer to something else. */
const ANSWER_SECONDS = 30;

/** Our registration as a foreign device (Annex J.5.2). It is not renewed. */
export class ForeignRegistration {
    private asked: Registration | undefined;
    private acknowledged: Registration | undefined;

    constructor(
        private readonly elapsed: () => number,
        private readonly ownAddress: () => Uint8Array,
    ) {}

    /** Who distributes our broadcasts now. */
    bbmd(): Uint8Array | undefined {
        if (!this.acknowledged) return undefined;
        const { bbmd, as, sentAt, timeToLive } = this.acknowledged;
        return this.elapsed() < sentAt + timeToLive && isSame(as, this.ownAddress()) ? bbmd : undefined;
    }

    sent(bbmd: Uint8Array, timeToLive: number): void {
        this.asked = { bbmd: Uint8Array.from(bbmd), as: this.ownAddress(), sentAt: this.elapsed(), timeToLive };
        // The way out, which must work with a BBMD that has gone silent too.
        if (timeToLive === 0) this.endAt(bbmd);
    }

    takeResult(from: Uint8Array, result: number): void {
        const asked = this.asked && isSame(this.asked.bbmd, from) ? this.asked : undefined;
        if (result === bvllResults.success) {
            if (!asked) return;
            if (asked.timeToLive > 0 && this.elapsed() - asked.sentAt <= ANSWER_SECONDS) this.acknowledged = asked;
            this.asked = undefined;
        } else if (result === bvllResults.registerForeignDevice) {
            if (asked) this.asked = undefined;
            this.endAt(from);
        } else if (result === bvllResults.distributeBroadcastToNetwork) {
            this.endAt(from);
        }
    }

    private endAt(bbmd: Uint8Array): void {
        if (this.acknowledged && isSame(this.acknowledged.bbmd, bbmd)) this.acknowledged = undefined;
    }
}
