import { loggerObj } from '../../Common/Host/Logger';
import type { Logger } from '../../Common/Logger';
import type { Outcome } from '../../Common/Outcomes';
import {
    ForRuns,
    IsBackgroundOrigin,
    RunsOf,
    type QueueDiagnostics,
    type Task,
    type TaskMeta,
    type TaskOrigin,
} from '../../Common/Tasks';
import { GetActionClassification, IsBulkTask, IsFollowUpTask } from '../../Common/ActionClassification';
import { Tally } from './Tally';
import { GetTaskIdentity } from './TaskIdentity';
import type { WaitingTask } from './WaitingTasks';
import { WaitingTasks } from './WaitingTasks';

const DEFAULT_PRIORITY = 100;
const UNKNOWN_ORIGIN = 'unknown';
const MAX_UNKNOWN_ORIGIN_SAMPLES = 10;

export interface AdmissionDecision {
    allowed: boolean;
    /** Above 0: the task stays, and with it all that wait for the same slots, until `slotFreed`. 0: it will never be sent. */
    retryAfterMs: number;
    /** There may be a free slot, but for other stations. */
    isKeptForOthers?: boolean;
}

/** Of a task that leaves without being sent. */
export type DiscardOutcome = Extract<Outcome, 'replaced' | 'cancelled' | 'notSent'>;

export interface SchedulerOptions {
    /**
     * Asked for the first task of each free connection; without it every task may leave. The other argument answers whether a
     * scan's reads wait for the same slots.
     */
    admission?: (task: Task, isFollowUpWaiting: () => boolean) => AdmissionDecision;
    cleared?: () => void;
    /** Told of every task that leaves without being sent. */
    discarded?: (task: Task, outcome: DiscardOutcome) => void;
    logger?: Pick<Logger, 'silly' | 'debug' | 'warn' | 'error'>;
}

type CompleteMeta = TaskMeta & { priority: number; origin: TaskOrigin };

function readPriority(value: unknown): number | undefined {
    const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
    return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

/** A record of the task's own: senders may share one among their tasks. */
function completeMeta(task: Task): CompleteMeta {
    const given = task.parameters._meta;
    const { kind, defaultOrigin } = GetActionClassification(task.action);
    // A spread with these behind it would make a record of four times the size.
    return Object.assign({}, given, {
        priority: readPriority(given?.priority) ?? DEFAULT_PRIORITY,
        kind: given?.kind || kind,
        origin: given?.origin || defaultOrigin,
    });
}

function summarize(task: Task): string {
    const { networkKey, properties, _meta } = task.parameters ?? {};
    return JSON.stringify({
        action: task.action ?? 'unknown',
        networkKey,
        priority: _meta?.priority ?? DEFAULT_PRIORITY,
        reference: _meta?.reference,
        origin: _meta?.origin,
        kind: _meta?.kind,
        propertyCount: properties?.length ?? 0,
    });
}

/**
 * The queue of requests. A task leaves by its priority, then by its arrival, as soon as its connection has a free slot; a write
 * never overtakes an earlier one to the same station. Of equal tasks only the newest waits.
 */
export class BACnetRequestScheduler {
    private readonly options: SchedulerOptions;
    private readonly logger: NonNullable<SchedulerOptions['logger']>;
    private waiting = new WaitingTasks();
    private readonly admitted = new Tally();
    private readonly deferred = new Tally();
    private readonly unknownOriginSamples: string[] = [];

    constructor(options: SchedulerOptions = {}) {
        this.options = options;
        this.logger = options.logger ?? loggerObj.child({ label: 'BACnetRequestScheduler' });
    }

    push(task: Task): boolean {
        if (task.action == null || task.parameters?.networkKey == null) {
            this.logger.debug(`push: Task is missing action or parameters, not adding to queue: ${summarize(task)}`);
            return false;
        }
        const meta = completeMeta(task);
        task.parameters._meta = meta;
        if (meta.origin === UNKNOWN_ORIGIN) this.noteUnknownOrigin(task);

        const identity = GetTaskIdentity(task);
        const equal = this.waiting.find(identity);
        if (equal) this.replace(equal, task, meta);
        else this.waiting.add(task, identity, meta.priority, IsFollowUpTask(task));
        return true;
    }

    /** The next task to send, or nothing when none has a free slot. The reads that only a scan waits for can be held back. */
    pop(isHeldBack = false): Task | undefined {
        for (let next = this.waiting.next(isHeldBack); next; next = this.waiting.next(isHeldBack)) {
            const { task, origin, list } = next;
            const decision = this.options.admission?.(task, () => this.waiting.hasFollowUps(list.admissionKey));
            if (!decision || decision.allowed) {
                this.waiting.remove(next);
                this.admitted.add(origin);
                this.logger[IsBulkTask(task) ? 'silly' : 'debug'](() => `pop: Task may be sent: ${summarize(task)}`);
                return task;
            }
            if (decision.retryAfterMs > 0) {
                this.waiting.block(list, decision.isKeptForOthers);
                this.deferred.add(origin);
            } else {
                this.waiting.remove(next);
                this.logger.warn(`dropping task rejected by scheduler admission with no retry. ${summarize(task)}`);
                this.discard(task, 'notSent');
            }
        }
        return undefined;
    }

    /** The next task that needs no link. */
    popHere(): Task | undefined {
        const next = this.waiting.nextHere();
        if (next) this.waiting.remove(next);
        return next?.task;
    }

    /** Lets the tasks that were held back under this key ask for admission again. */
    slotFreed(admissionKey: string): void {
        this.waiting.unblock(admissionKey);
    }

    empty(): void {
        this.logger.debug('empty: Clearing the BACnet request scheduler');
        const tasks = this.waiting.all();
        this.waiting = new WaitingTasks();
        this.admitted.clear();
        this.deferred.clear();
        this.unknownOriginSamples.length = 0;
        this.options.cleared?.();
        for (const { task } of tasks) this.discard(task, 'cancelled');
    }

    /** Takes out the waiting task that equals this one; one with another reference is another sender's and stays. */
    remove(task: Task): boolean {
        const referenceOf = ({ parameters }: Task) => parameters._meta?.reference || '';
        const waiting = task.parameters && this.waiting.find(GetTaskIdentity(task));
        if (!waiting || referenceOf(waiting.task) !== referenceOf(task)) return false;
        this.waiting.remove(waiting);
        return true;
    }

    /** Drops what a discovery run alone wants, and says how many tasks that were. */
    removeRun(discoveryRunId: string): number {
        const dropped: WaitingTask[] = [];
        for (const waiting of this.waiting.all()) {
            const runs = RunsOf(waiting.task.parameters._meta);
            const others = runs.filter(run => run !== discoveryRunId);
            if (others.length === 0) dropped.push(waiting);
            else if (others.length < runs.length) this.waiting.reassign(waiting, others);
        }
        // The last to come stand at the ends of their lists, where leaving moves nobody.
        for (const waiting of dropped.toReversed()) this.waiting.remove(waiting);
        for (const { task } of dropped) this.discard(task, 'cancelled');
        return dropped.length;
    }

    /**
     * Takes out what scans and announcements want of a station, and nobody else: others may wait for an answer, and keep theirs.
     * Their owners hear nothing of it.
     */
    takeFollowUps(station: string): Task[] {
        const taken: WaitingTask[] = [];
        for (const waiting of this.waiting.all()) {
            const { list, task } = waiting;
            if (list.station !== station) continue;
            const { _meta } = task.parameters;
            if (list.canWait && !_meta?.requestId) taken.push(waiting);
            else if (RunsOf(_meta).some(Boolean)) this.waiting.reassign(waiting, ['']);
        }
        for (const waiting of taken.toReversed()) this.waiting.remove(waiting);
        return taken.map(({ task }) => task);
    }

    /** Takes out all that are meant. Their owners hear nothing of it. */
    take(isMeant: (task: Task) => boolean): Task[] {
        const taken = this.waiting.all().filter(({ task }) => isMeant(task));
        for (const waiting of taken) this.waiting.remove(waiting);
        return taken.map(({ task }) => task);
    }

    size(): number {
        return this.waiting.size;
    }

    diagnostics(): QueueDiagnostics {
        const ready = { tasks: 0, byOrigin: new Tally(), byDiscoveryRunId: new Tally() };
        const blocked = { tasks: 0, byOrigin: new Tally(), byDiscoveryRunId: new Tally() };
        const all = { byOrigin: new Tally(), byDiscoveryRunId: new Tally() };
        const blockedByConnection = new Tally();
        for (const list of this.waiting.allLists()) {
            const part = list.blocked ? blocked : ready;
            part.tasks += list.tasks.size;
            for (const sum of [part, all]) {
                sum.byOrigin.addAll(list.byOrigin);
                sum.byDiscoveryRunId.addAll(list.byDiscoveryRunId);
            }
            if (list.blocked) blockedByConnection.add(list.admissionKey, list.tasks.size);
        }
        return {
            readyCount: ready.tasks,
            blockedCount: blocked.tasks,
            totalPendingCount: this.size(),
            readyByOrigin: ready.byOrigin.toRecord(),
            blockedByOrigin: blocked.byOrigin.toRecord(),
            blockedByConnection: blockedByConnection.toRecord(),
            totalPendingByOrigin: all.byOrigin.toRecord(),
            readyByDiscoveryRunId: ready.byDiscoveryRunId.toRecord(),
            blockedByDiscoveryRunId: blocked.byDiscoveryRunId.toRecord(),
            totalPendingByDiscoveryRunId: all.byDiscoveryRunId.toRecord(),
            admittedByOrigin: this.admitted.toRecord(),
            deferredByOrigin: this.deferred.toRecord(),
            unknownOriginCount: all.byOrigin.get(UNKNOWN_ORIGIN),
            unknownOriginSamples: [...this.unknownOriginSamples],
        };
    }

    /** The newer task takes the better priority of the two and is for both, and a read takes the earlier one's place too. */
    private replace(earlier: WaitingTask, task: Task, meta: CompleteMeta): void {
        const isRead = GetActionClassification(task.action).kind === 'confirmed-read';
        // A read that is repeated after a write is there to show what the write left, so it goes behind it.
        const writeBetween = isRead
            ? this.waiting.writesTo(earlier.list.station).findLast(write => write.arrival > earlier.arrival)
            : undefined;
        meta.priority = Math.max(Math.min(meta.priority, earlier.priority), writeBetween?.priority ?? -Infinity);
        const arrival = isRead && !writeBetween ? earlier.arrival : undefined;

        const runs = [...RunsOf(meta), ...RunsOf(earlier.task.parameters._meta)];
        if (new Set(runs).size > 1) Object.assign(meta, ForRuns(runs));
        // A scan's read stays one when a poll joins it, or it would stand behind all polls. The user's can't wait as long.
        const canWait = IsFollowUpTask(task)
            ? earlier.list.canWait || IsBackgroundOrigin(earlier.origin)
            : earlier.list.canWait && IsBackgroundOrigin(meta.origin);
        this.waiting.remove(earlier);
        this.waiting.add(task, earlier.identity, meta.priority, canWait, arrival);
        this.discard(earlier.task, 'replaced');
    }

    private discard(task: Task, outcome: DiscardOutcome): void {
        try {
            this.options.discarded?.(task, outcome);
        } catch (error) {
            this.logger.error(`discard: could not tell the owner a task was thrown away: ${String(error)}. ${summarize(task)}`);
        }
    }

    private noteUnknownOrigin(task: Task): void {
        const sample = summarize(task);
        if (this.unknownOriginSamples.includes(sample)) return;
        this.unknownOriginSamples.push(sample);
        if (this.unknownOriginSamples.length > MAX_UNKNOWN_ORIGIN_SAMPLES) this.unknownOriginSamples.shift();
        this.logger.warn(`Task entered scheduler with unknown origin: ${sample}`);
    }
}
