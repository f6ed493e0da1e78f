import { ConsumesConfirmedRequestSlot } from '../BACnetClient/scheduling/ActionClassification';
import { CreateBACnetQueue } from '../BACnetClient/scheduling/BACnetQueue';
import { GetStationKey } from '../BACnetClient/scheduling/Stations';
import type { QueueDiagnostics, Task } from '../Common/Tasks';
import { isRecord } from '../Common/Unknown';

const UPDATE_INTERVAL_MS = 1000;

export function isTask(value: unknown): value is Task {
    return (
        isRecord(value) &&
        typeof value.action === 'string' &&
        isRecord(value.parameters) &&
        typeof value.parameters.networkKey === 'string'
    );
}

/** Such a task leaves the client window's queue without a report. */
function isNeverSent({ action, parameters }: Task): boolean {
    return ConsumesConfirmedRequestSlot(action) && !GetStationKey(parameters.networkKey);
}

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
        // the queue completes the record that it is given; the sender's goes on as it came
        this.queue.push({ ...task, parameters: { ...task.parameters } });
        this.throttledBACnetQueueStatUpdate();
    }

    remove(task: unknown): void {
        if (isTask(task) && this.queue.remove(task)) this.throttledBACnetQueueStatUpdate();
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
