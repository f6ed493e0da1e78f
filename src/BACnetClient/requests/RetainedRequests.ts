import { hash } from 'node:crypto';
import type { Task } from '../../Common/Tasks';
import type { OpenRequest } from './OpenRequest';
import { AgeSeconds } from './OpenRequest';

const RETAINED_FOR_MS = 5 * 60_000;
const MAX_RETAINED_REQUESTS = 1000;
const MAX_REPLAY_SIGNATURES = 16;

export interface RetainedRequestRecord {
    requestData: Task;
    /** ISO 8601. */
    retainedAt: string;
    /** How long the request had been out by then. */
    retainedAgeSeconds: number;
    service?: string;
    nodeKey: string;
    /** Its late reply has come. */
    isTaken?: boolean;
    /** When each repeated reply was first seen, by its digest: a reply can be long, and a faulty device can send many. */
    replayedPacketSignatures?: Map<string, string>;
}

/** Remembers for a while the requests that ended, so that a repeated or late reply is still recognised. */
export class RetainedRequests {
    /** The oldest first. */
    private readonly records = new Map<string, RetainedRequestRecord>();

    get size(): number {
        return this.records.size;
    }

    add(key: string, request: OpenRequest, now: number): void {
        const { task: requestData, service, nodeKey } = request;
        const retainedAgeSeconds = AgeSeconds(request, now);
        this.records.delete(key);
        this.records.set(key, { requestData, retainedAt: new Date().toISOString(), retainedAgeSeconds, service, nodeKey });
        this.prune();
    }

    get(key: string): RetainedRequestRecord | undefined {
        this.prune();
        return this.records.get(key);
    }

    all(): RetainedRequestRecord[] {
        this.prune();
        return [...this.records.values()];
    }

    delete(key: string): void {
        this.records.delete(key);
    }

    clear(): void {
        this.records.clear();
    }

    prune(): void {
        const oldestKept = Date.now() - RETAINED_FOR_MS;
        for (const [key, { retainedAt }] of this.records) {
            if (this.records.size <= MAX_RETAINED_REQUESTS && Date.parse(retainedAt) >= oldestKept) return;
            this.records.delete(key);
        }
    }
}

/** False when the record holds this reply already. */
export function NoteReplay(record: RetainedRequestRecord, signature: string): boolean {
    const digest = hash('sha1', signature || '__empty__', 'base64');
    const seen = (record.replayedPacketSignatures ??= new Map<string, string>());
    if (seen.has(digest)) return false;
    seen.set(digest, new Date().toISOString());
    const [oldest] = seen.keys();
    if (seen.size > MAX_REPLAY_SIGNATURES && oldest !== undefined) seen.delete(oldest);
    return true;
}
