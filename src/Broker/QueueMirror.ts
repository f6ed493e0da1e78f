import { ConsumesConfirmedRequestSlot } from '../Common/ActionClassification';
import { CreateBACnetQueue } from '../BACnetClient/scheduling/BACnetQueue';
import { GetStationKey } from '../BACnetClient/scheduling/Stations';
import type { QueueDiagnostics, Task } from '../Common/Tasks';
import { isTask } from './SentTasks';

const UPDATE_INTERVAL_MS = 1000;

/** Such a task leaves the client window's queue without a report. */
function isNeverSent({ action, parameters }: Task): boolean {
    return ConsumesConfirmedRequestSlot(action) && !GetStationKey(parameters.networkKey);
}

/** A copy, since the queue completes what it is given. The client window reports a password masked, so it can't count here. */
const mirrored = (task: Task): Task => ({ ...task, parameters: { ...task.parameters, password: undefined } });

/** Counts what waits in the client window's queue, by what the broker forwards and the client window reports. */
export class QueueMirror {
    private readonly queue = CreateBACnetQueue();
    private timer?: NodeJS.Timeout;
    private publishedLength?: number;

    constructor(private readonly publishLength: (length: number) => void) {}

    get length(): number {
        return this.queue.size();
    }

    push(task: unknown): void {
        if (!isTask(task) || isNeverSent(task)) return;
        this.queue.push(mirrored(task));
        this.throttledBACnetQueueStatUpdate();
    }

    remove(task: unknown): void {
        if (isTask(task) && this.queue.remove(mirrored(task))) this.throttledBACnetQueueStatUpdate();
    }

    clear(): void {
        this.queue.empty();
        this.throttledBACnetQueueStatUpdate();
    }

    removeRun(discoveryRunId: string): void {
        this.queue.removeRun(discoveryRunId);
        this.throttledBACnetQueueStatUpdate();
    }

    diagnostics(): QueueDiagnostics {
        return this.queue.diagnostics();
    }

    stop(): void {
        clearTimeout(this.timer);
    }

    /** At once, then once a second while the length changes: the last figure is always the true one. */
    private throttledBACnetQueueStatUpdate(): void {
        if (this.timer || this.length === this.publishedLength) return;
        this.publishedLength = this.length;
        this.publishLength(this.length);
        this.timer = setTimeout(() => {
            this.timer = undefined;
            this.throttledBACnetQueueStatUpdate();
        }, UPDATE_INTERVAL_MS);
    }
}
