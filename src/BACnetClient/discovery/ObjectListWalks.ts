import type { RequestData } from '../../Common/Records/Replies';
import { ForRuns, RunsOf, type TaskMeta } from '../../Common/Tasks';
import type { Clock, Messenger } from '../contracts';
import { BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST } from './DiscoveryCapabilities';
import type { NetworkObject } from './PropertyReads';

export const OBJECT_LIST_INDEX_PHASE = 'object-list-index';

/** As many as a slow bus takes at once. All that a device can cost us beyond the end of a list whose length it has misstated. */
export const WALK_READS_AT_A_TIME = 5;

/** A read may leave the queue without a word, for an equal one of the user's: a walk that stands so long has lost its reads. */
const STALLED_MS = 60_000;

interface Walk {
    object: NetworkObject;
    /** The length that the device claims. */
    size: number;
    /** The last index to be read. */
    last: number;
    next: number;
    waiting: Set<number>;
    failuresInARow: number;
    movedAt: number;
    meta: TaskMeta;
}

/** Reads the lists that devices can't send whole, index by index: the end of one read queues the next. */
export class ObjectListWalks {
    /** By device key. */
    private readonly walks = new Map<string, Walk>();

    constructor(private readonly core: { clock: Clock; messenger: Pick<Messenger, 'SendReadProperty'> }) {}

    /** Answers how many reads were queued. A walk that is under way goes on, for those who now want it too. */
    start(object: NetworkObject, size: number, last: number, meta: TaskMeta): number {
        const running = this.walks.get(object.networkKey);
        const now = this.core.clock.elapsed();
        if (running && now - running.movedAt < STALLED_MS) {
            this.share(running, meta);
            return 0;
        }
        const walk = { object, size, last, next: 1, waiting: new Set<number>(), failuresInARow: 0, movedAt: now, meta };
        this.walks.set(object.networkKey, walk);
        return this.readOn(walk);
    }

    /** For every read that has ended, however it did. */
    noteEnded(request: RequestData, isAnswered: boolean): number {
        const { walk, index } = this.walkOf(request) ?? {};
        if (!walk || !walk.waiting.delete(index!)) return 0;
        walk.movedAt = this.core.clock.elapsed();
        walk.failuresInARow = isAnswered ? 0 : walk.failuresInARow + 1;
        if (walk.failuresInARow < WALK_READS_AT_A_TIME) return this.readOn(walk);
        this.walks.delete(walk.object.networkKey);
        return 0;
    }

    /** The device has no entry at this index. Answers what to tell the user, once for a walk. */
    end(request: RequestData): string | undefined {
        const { walk, index } = this.walkOf(request) ?? {};
        if (!walk) return undefined;
        this.walks.delete(walk.object.networkKey);
        return `The device says that its Object_List has ${walk.size} entries, but it has no entry ${index}. The list was read up to there.`;
    }

    /** What waited for this scan alone has left the queue. Without one: everything. */
    drop(discoveryRunId?: string): void {
        for (const [key, walk] of this.walks) {
            const left = discoveryRunId === undefined ? [] : RunsOf(walk.meta).filter(run => run !== discoveryRunId);
            if (left.length === 0) this.walks.delete(key);
            else walk.meta = { ...walk.meta, ...ForRuns(left) };
        }
    }

    private share(walk: Walk, meta: TaskMeta): void {
        const priority = Math.min(Number(walk.meta.priority), Number(meta.priority));
        const [main, other] = meta.discoveryRunId ? [meta, walk.meta] : [walk.meta, meta];
        walk.meta = { ...main, priority, ...ForRuns([...RunsOf(main), ...RunsOf(other)]) };
        // The reads that wait in the queue are then for all of them too.
        for (const index of walk.waiting) this.read(walk, index);
    }

    private walkOf({ parameters }: RequestData): { walk: Walk; index: number } | undefined {
        const walk = parameters?._meta?.discoveryPhase === OBJECT_LIST_INDEX_PHASE && this.walks.get(parameters.networkKey);
        return walk ? { walk, index: Number(parameters?.properties?.[0]?.propertyArrayIndex) } : undefined;
    }

    private readOn(walk: Walk): number {
        const { object, waiting, last } = walk;
        let queued = 0;
        for (; waiting.size < WALK_READS_AT_A_TIME && walk.next <= last; walk.next++) {
            if (!this.read(walk, walk.next)) continue;
            waiting.add(walk.next);
            queued++;
        }
        if (waiting.size === 0) this.walks.delete(object.networkKey);
        return queued;
    }

    /** Within a scan an index that has been read is not read again. */
    private read({ object, meta }: Walk, index: number): boolean {
        const target = object.target(BACNET_PROPERTY_IDENTIFIER_OBJECT_LIST, index);
        return this.core.messenger.SendReadProperty(object.networkKey, [target], meta);
    }
}
