import { isSame } from '../Codec/Octets';
import { Reader } from '../Codec/Reader';
import { bvllResults, type BvllContent, type BvllFunction } from '../Frame/Bvll';
import { networkMessages } from '../Frame/NetworkMessages';
import { readNpduHeader } from '../Frame/Npdu';
import { unconfirmedServices } from '../Messages/Services';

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
    distribute(bbmd: Uint8Array, npdu: Uint8Array): void;
    lapsed(bbmd: Uint8Array, why: Lapse): void;
    /** The BBMD had forgotten us: broadcasts that aren't repeated have reached nobody. */
    missed(bbmd: Uint8Array): void;
}

/** A BVLC-Result doesn't say what it is for: a later one is taken for the answer to something else. */
const ANSWER_SECONDS = 30;
/** A longer one between two ticks is a sleep of this computer, which may wake up elsewhere. */
const LONGEST_PAUSE = 10;
/** In the second half of the time to live. */
const RENEWAL_TRIES = 4;
/** A BBMD refuses a broadcast at once, if it does. */
const REFUSAL_SECONDS = 3;
const UNCONFIRMED_REQUEST = 1;
const QUESTIONS: number[] = [unconfirmedServices.whoIs.choice, unconfirmedServices.whoHas.choice];
const ANSWERED_BY_RESULT: BvllFunction[] = [
    'registerForeignDevice',
    'writeBroadcastDistributionTable',
    'deleteForeignDeviceTableEntry',
];

/** Asking twice does no harm. All else may mean another thing later. */
function isQuestion(npdu: Uint8Array): boolean {
    const reader = new Reader(npdu);
    const { messageType } = readNpduHeader(reader);
    if (messageType !== undefined) return messageType === networkMessages.whoIsRouterToNetwork.type;
    const [kind = 0, service = -1] = reader.rest();
    return kind >> 4 === UNCONFIRMED_REQUEST && QUESTIONS.includes(service);
}

const pauseOf = (timeToLive: number) => timeToLive / 2 / RENEWAL_TRIES;

/** Our registration as a foreign device (Annex J.5.2), renewed for as long as the BBMD acknowledges it. */
export class ForeignRegistration {
    /** By the system, of this BBMD or another. */
    private asked: Registration | undefined;
    private acknowledged: Registration | undefined;
    /** The one that waits for its result. */
    private renewal: Registration | undefined;
    private renewAt = 0;
    /** The link didn't take the last renewal: the BBMD is not to blame. */
    private isCutOff = false;
    /** The broadcasts that the BBMD may still refuse, the oldest first. */
    private distributed: { npdu: Uint8Array; at: number }[] = [];
    /** It had forgotten us, and was asked to take us back. */
    private readmission: { askedAt: number; isGranted: boolean } | undefined;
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
        if (this.parts.elapsed() >= sentAt + timeToLive)
            this.end(this.isCutOff ? 'linkChanged' : wasAsked ? 'unanswered' : 'asleep');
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

    /** The BBMD was given this broadcast. */
    noteDistributed(npdu: Uint8Array): void {
        this.distributed = [...this.recent(), { npdu, at: this.parts.elapsed() }];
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
            if (this.readmission && !this.readmission.isGranted) this.repeat(granted.bbmd);
        } else if (isOurs && result === bvllResults.registerForeignDevice) {
            this.end('refused');
        } else if (isOurs && result === bvllResults.distributeBroadcastToNetwork) {
            this.askBack();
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

        this.renew();
        return true;
    }

    private renew(): void {
        const [bbmd, now] = [this.bbmd(), this.parts.elapsed()];
        if (!bbmd || !this.acknowledged) return;
        const { timeToLive } = this.acknowledged;
        if (this.asked && isSame(this.asked.bbmd, bbmd)) this.asked = undefined;
        this.renewal = { ...this.acknowledged, sentAt: now };
        this.renewAt = now + pauseOf(timeToLive);
        // The network may only be away for a moment.
        this.isCutOff = !this.parts.register(bbmd, timeToLive);
    }

    /** It has restarted, or our time ran out there. Once: what it refuses right after that it won't ever take. */
    private askBack(): void {
        const { acknowledged, readmission } = this;
        const now = this.parts.elapsed();
        const isNew = !readmission || now - readmission.askedAt > ANSWER_SECONDS;
        if (!isNew && readmission.isGranted) return this.end('refused');
        const questions = this.recent().filter(({ npdu }) => isQuestion(npdu));
        if (questions.length < this.recent().length) this.parts.missed(acknowledged!.bbmd);
        this.distributed = questions;
        // The others that it refuses were sent before it could take us back.
        if (!isNew) return;
        this.readmission = { askedAt: now, isGranted: false };
        this.renew();
    }

    private repeat(bbmd: Uint8Array): void {
        const questions = this.recent();
        this.readmission!.isGranted = true;
        this.distributed = [];
        for (const { npdu } of questions) this.parts.distribute(bbmd, npdu);
    }

    private recent(): typeof this.distributed {
        const { readmission } = this;
        const from = readmission && !readmission.isGranted ? readmission.askedAt : this.parts.elapsed();
        return this.distributed.filter(({ at }) => at >= from - REFUSAL_SECONDS);
    }

    private isOurs(bbmd: Uint8Array): boolean {
        return !!this.acknowledged && isSame(this.acknowledged.bbmd, bbmd);
    }

    private end(why?: Lapse): void {
        const bbmd = this.acknowledged?.bbmd;
        this.acknowledged = this.renewal = this.readmission = undefined;
        this.distributed = [];
        this.awaitedUntil = 0;
        if (bbmd && why) this.parts.lapsed(bbmd, why);
    }
}
