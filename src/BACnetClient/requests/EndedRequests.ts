import { NoteLateAnswer } from '../scheduling/Attempts';
import type { OpenRequest } from './OpenRequest';
import { AgeSeconds, MayAnswer } from './OpenRequest';
import type { RetainedRequestRecord } from './RetainedRequests';
import { NoteReplay, RetainedRequests } from './RetainedRequests';

/** Remembers enough of ended requests to drop a repeated reply and to match, once, a late one. */
export class EndedRequests {
    private readonly answered = new RetainedRequests();
    private readonly expired = new RetainedRequests();

    addAnswered(request: OpenRequest, now: number): void {
        this.answered.add(request.cacheKey, request.task, AgeSeconds(request, now));
    }

    addExpired(request: OpenRequest, now: number): void {
        this.expired.add(request.cacheKey, request.task, AgeSeconds(request, now), request.service);
    }

    getAnswered(cacheKey: string): RetainedRequestRecord | false {
        return this.answered.get(cacheKey) || false;
    }

    /** False when there is none, or when this very reply was repeated before. */
    takeReplay(cacheKey: string, signature: string): RetainedRequestRecord | false {
        const record = this.getAnswered(cacheKey);
        return record && NoteReplay(record, signature) && record;
    }

    /** Hands out each record once: a late reply is matched, its copies are not. */
    takeExpired(cacheKey: string, acknowledged?: string): RetainedRequestRecord | false {
        const record = this.expired.get(cacheKey);
        if (!record || !MayAnswer(acknowledged, record)) return false;
        this.expired.delete(cacheKey);
        NoteLateAnswer(record.requestData);
        return record;
    }

    forget(cacheKey: string): void {
        this.answered.delete(cacheKey);
        this.expired.delete(cacheKey);
    }

    prune(): void {
        this.answered.prune();
        this.expired.prune();
    }

    clear(): void {
        this.answered.clear();
        this.expired.clear();
    }

    counts() {
        return { expiredRetainedCount: this.expired.size, consumedRetainedCount: this.answered.size };
    }
}
