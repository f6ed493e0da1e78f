/** What keeps us from the devices of the trunk, though the port is open. */
export type Trouble =
    /** Data arrives, and none of it is a frame. */
    | 'unreadable'
    /** We had turns among others until a moment ago. */
    | 'leftOut'
    /** The others never give us one. */
    | 'notLetIn'
    /** We may speak, and nobody is there any more. */
    | 'unheard';

interface Counts {
    stats?: Record<string, number>;
    runningVariables?: Record<string, number>;
}

/** Looks, one each second. Others ask for newcomers more seldom than that. */
const LET_IN_AGAIN = 60;
const UNREADABLE_AFTER = 3;
/** Longer than the line waits for an answer. */
const UNANSWERED_AFTER = 2;

/** Tells from the line's counters, once a second, how we stand with the other stations. */
export class TrunkWatch {
    private looks = 0;
    private frames = 0;
    private octets = 0;
    private tokens = 0;
    /** The looks at which there were new ones. */
    private frameAt = 0;
    private octetAt = -Infinity;
    private tokenAt = -Infinity;
    private isAlone = false;
    private hasHeardSince = false;
    /** The first request since we are alone. */
    private askedAt = Infinity;

    /** A connect to the same trunk doesn't make one forget that there were others. */
    constructor(public hasMetManagers = false) {}

    /** A request has left. */
    noteRequest(): void {
        if (this.isAlone) this.askedAt = Math.min(this.askedAt, this.looks);
    }

    look({ stats = {}, runningVariables = {} }: Counts): Trouble | undefined {
        const { recvFrames = 0, recvBytes = 0, sentFrameToken = 0 } = stats;
        const { frames, octets, tokens, looks } = this;
        Object.assign(this, { frames: recvFrames, octets: recvBytes, tokens: sentFrameToken, looks: looks + 1 });
        if (recvFrames !== frames) this.frameAt = this.looks;
        if (recvBytes !== octets) this.octetAt = this.looks;
        // We pass it on only to another manager.
        if (sentFrameToken !== tokens) this.tokenAt = this.looks;
        this.meet(runningVariables.SoleMaster === 1, recvFrames !== frames);
        if (runningVariables.hasToken !== 0) return this.isUnheard ? 'unheard' : undefined;
        if (this.looks - this.octetAt < UNREADABLE_AFTER && this.looks - this.frameAt >= UNREADABLE_AFTER) return 'unreadable';
        return this.looks - this.tokenAt < LET_IN_AGAIN ? 'leftOut' : 'notLetIn';
    }

    private meet(isAlone: boolean, hasHeard: boolean): void {
        if (isAlone && this.isAlone) this.hasHeardSince ||= hasHeard;
        else {
            this.hasHeardSince = false;
            this.askedAt = Infinity;
        }
        this.isAlone = isAlone;
        this.hasMetManagers ||= !isAlone && this.frames > 0;
    }

    /** Where there were only subordinates from the start, one that is silent says nothing of the cable. */
    private get isUnheard(): boolean {
        return this.hasMetManagers && !this.hasHeardSince && this.looks - this.askedAt >= UNANSWERED_AFTER;
    }
}
