/** Who hasn't answered by then is slow, or gone: its reply won't come in one burst with the others. */
const BURST_MS = 500;

interface Sent {
    readonly sentAt: number;
}

/** The open requests that were sent last, in that order: their replies may come at once. */
export class RecentRequests {
    private readonly requests = new Set<Sent>();

    /** Also when it was sent anew. */
    add(request: Sent): void {
        this.requests.delete(request);
        this.requests.add(request);
    }

    delete(request: Sent): void {
        this.requests.delete(request);
    }

    clear(): void {
        this.requests.clear();
    }

    count(now: number): number {
        for (const request of this.requests) {
            if (request.sentAt > now - BURST_MS) break;
            this.requests.delete(request);
        }
        return this.requests.size;
    }
}
