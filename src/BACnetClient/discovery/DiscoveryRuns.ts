import type { Logger } from '../../Common/Logger';
import { RunsOf, type TaskMeta } from '../../Common/Tasks';
import type { Clock } from '../contracts';

export const DISCOVERY_RUN_MAX_DURATION_MS = 10 * 60 * 1000;
const CANCELLED_DISCOVERY_RUN_ID_HISTORY = 16;

/** Which discovery run is active, and which are over: a late task of theirs must not start them again. */
export class DiscoveryRuns {
    private active: { id: string; busyAt: number } | undefined;
    private readonly over = new Map<string, 'ended' | 'cancelled'>();

    constructor(
        private readonly clock: Clock,
        private readonly logger: Logger,
    ) {}

    get activeId(): string | undefined {
        return this.active?.id;
    }

    get isStale(): boolean {
        return this.active !== undefined && this.clock.elapsed() - this.active.busyAt >= DISCOVERY_RUN_MAX_DURATION_MS;
    }

    /** A run grows old only from its last waiting or outstanding request: a large site takes longer than any fixed limit. */
    renew(hasRequests: (id: string) => boolean): void {
        if (this.active && hasRequests(this.active.id)) this.active.busyAt = this.clock.elapsed();
    }

    isCancelled(id: string | undefined): boolean {
        return id !== undefined && this.over.get(id) === 'cancelled';
    }

    /** The runs that want a task and haven't been cancelled, as `RunsOf` names them. */
    left(meta: TaskMeta | undefined): string[] {
        return RunsOf(meta).filter(id => !this.isCancelled(id));
    }

    observe(id: string | undefined): void {
        if (!id || id === this.activeId) return;
        if (this.over.has(id)) {
            this.logger.silly(`Ignoring observed run that was already ended/cancelled. discoveryRunId=${id}`);
        } else {
            this.start(id);
            this.logger.debug(`Discovery scheduler observed active run. discoveryRunId=${id}`);
        }
    }

    /** Without an id there is no active run afterwards. */
    start(id: string | undefined): void {
        this.active = id ? { id, busyAt: this.clock.elapsed() } : undefined;
        if (id) this.over.delete(id);
    }

    finish(how: 'ended' | 'cancelled', id = this.activeId): void {
        if (id === this.activeId) this.active = undefined;
        if (!id) return;
        this.over.set(id, how);
        const [oldest = id] = this.over.keys();
        if (this.over.size > CANCELLED_DISCOVERY_RUN_ID_HISTORY) this.over.delete(oldest);
    }
}
