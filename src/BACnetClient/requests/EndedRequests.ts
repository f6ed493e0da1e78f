import { NoteLateAnswer } from '../scheduling/Attempts';
import type { CacheKeys } from './CacheKeys';
import type { OpenRequest, Reply } from './OpenRequest';
import { MayAnswer, MayAnswerDirectly, OnlyOne } from './OpenRequest';
import type { RetainedRequestRecord } from './RetainedRequests';
import { NoteReplay, RetainedRequests } from './RetainedRequests';

/** Remembers enough of ended requests to drop a repeated reply and to match, once, a late one. */
export class EndedRequests {
    /** By node: a repeated reply may take any way. */
    private readonly answered = new RetainedRequests();
    /** By the way that they took: two networks may have one number, and a late reply from one is none to a request to the other. */
    private readonly expired = new RetainedRequests();

    addAnswered(request: OpenRequest, now: number): void {
        this.answered.add(request.nodeKey, request, now);
    }

    addExpired(request: OpenRequest, now: number): void {
        this.expired.add(request.cacheKey, request, now);
    }

    getAnswered({ cacheKey, nodeKey }: CacheKeys): RetainedRequestRecord | false {
        return (!this.expired.get(cacheKey) && this.answered.get(nodeKey)) || false;
    }

    /** False when there is none, or when this very reply was repeated before. */
    takeReplay(keys: CacheKeys, signature: string): RetainedRequestRecord | false {
        const record = this.getAnswered(keys);
        return record && NoteReplay(record, signature) && record;
    }

    hasExpired(reply: Reply): boolean {
        const record = this.expired.get(reply.cacheKey);
        return record !== undefined && MayAnswer(reply, record);
    }

    /** Hands out each record once: a late reply is matched, its copies are not, and answer no request on another way either. */
    takeExpired(reply: Reply): RetainedRequestRecord | false {
        const direct = this.expired.get(reply.cacheKey);
        const record = direct && MayAnswerDirectly(reply, direct) ? direct : this.expiredOnAnotherWay(reply);
        if (!record || record.isTaken) return false;
        record.isTaken = true;
        NoteLateAnswer(record.requestData);
        return record;
    }

    forget({ cacheKey, nodeKey }: CacheKeys): void {
        this.answered.delete(nodeKey);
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

    private expiredOnAnotherWay(reply: Reply): RetainedRequestRecord | undefined {
        return OnlyOne(this.expired.all().filter(record => record.nodeKey === reply.nodeKey && MayAnswer(reply, record)));
    }
}
