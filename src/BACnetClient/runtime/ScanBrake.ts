import type { RepliesApplied } from '../../Common/Records/Replies';

/** The answer to a user's read waits behind these, and behind the replies to the outstanding requests. */
const MAX_UNAPPLIED_REPLIES = 256;
/** Their replies can all come at once, and must fit the socket's receive buffer. */
const MAX_RECENT_REQUESTS = 256;

/** Holds a scan's reads back while the main window or the socket could not take their replies. */
export class ScanBrake {
    private published = 0;
    /** Unknown until a page has reported: one that doesn't listen is not waited for. */
    private applied?: number;

    /** Answers the reply's number. */
    notePublished(): number {
        return ++this.published;
    }

    noteApplied({ sequence }: RepliesApplied): void {
        this.applied = Math.max(this.applied ?? 0, typeof sequence === 'number' ? sequence : this.published);
    }

    isHeld(recentRequests: number): boolean {
        const unapplied = this.published - (this.applied ?? this.published);
        return unapplied >= MAX_UNAPPLIED_REPLIES || recentRequests >= MAX_RECENT_REQUESTS;
    }
}
