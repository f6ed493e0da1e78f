import { NoteLateAnswer } from '../scheduling/Attempts';
import { AnyWay } from './CacheKeys';
import type { OpenRequest } from './OpenRequest';
import { AgeSeconds, MayAnswer, OnlyOne } from './OpenRequest';
import type { RetainedRequestRecord } from './RetainedRequests';
import { NoteReplay, RetainedRequests } from './RetainedRequests';

/** Remembers enough of ended requests to drop a repeated reply and to match, once, a late one. */
export class EndedRequests {
    /** By node: a repeated reply may take any way. */
    private readonly answered = new RetainedRequests();
    /** By the way that they took: two networks may have one number, and a late reply from one is none to a request to the other. */
    private readonly expired = new RetainedRequests();

    addAnswered(request: OpenRequest, now: number): void {
        this.answered.add(AnyWay(request.cacheKey), request.task, AgeSeconds(request, now));
    }

    addExpired(request: OpenRequest, now: number): void {
        this.expired.add(request.cacheKey, request.task, AgeSeconds(request, now), request.service);
    }

    getAnswered(cacheKey: string): RetainedRequestRecord | false {
        return (!this.hasExpired(cacheKey) && this.answered.get(AnyWay(cacheKey))) || false;
    }

    /** False when there is none, or when this very reply was repeated before. */
    takeReplay(cacheKey: string, signature: string): RetainedRequestRecord | false {
        const record = this.getAnswered(cacheKey);
        return record && NoteReplay(record, signature) && record;
    }

    hasExpired(cacheKey: string, service?: string): boolean {
        const record = this.expired.get(cacheKey);
        return record !== undefined && MayAnswer(service, record);
    }

    /** Hands out each record once: a late reply is matched, its copies are not, and answer no request on another way either. */
    takeExpired(cacheKey: string, acknowledged?: string, service = acknowledged): RetainedRequestRecord | false {
        const key = this.hasExpired(cacheKey, acknowledged) ? cacheKey : this.expiredOnAnotherWay(cacheKey, service);
        const record = key !== undefined && this.expired.get(key);
        if (!record || record.isTaken) return false;
        record.isTaken = true;
        NoteLateAnswer(record.requestData);
        return record;
    }

    forget(cacheKey: string): void {
        this.answered.delete(AnyWay(cacheKey));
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

    private expiredOnAnotherWay(cacheKey: string, service?: string): string | undefined {
        const node = AnyWay(cacheKey);
        return OnlyOne(this.expired.keys().filter(key => AnyWay(key) === node && this.hasExpired(key, service)));
    }
}
