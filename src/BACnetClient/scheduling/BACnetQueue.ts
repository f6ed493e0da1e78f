import type { CommandResult, Task } from '../../Common/Tasks';
import { ConsumesConfirmedRequestSlot } from './ActionClassification';
import { ReasonOfUnsent } from './Attempts';
import { BACnetRequestScheduler } from './BACnetRequestScheduler';
import type { OutstandingRequests } from './ConnectionRateLimiter';
import { ConnectionRateLimiter, CreateDefaultConnectionRateLimiterConfig } from './ConnectionRateLimiter';

/** The confirmed requests that wait for a reply. */
export interface InFlightRequests extends OutstandingRequests {
    onSlotFreed(listener: (admissionKey: string) => void): void;
}

/** Those who wait for what the queue throws away. Called then, never while the queue is built. */
export interface DiscardListeners {
    CommandResult(result: CommandResult): void;
    DeliverNotSent(procedureReplyId: string, reason: string): void;
}

export function TellOwner(task: Task, why: string, listeners: DiscardListeners): void {
    const { action, parameters } = task;
    const reason = ReasonOfUnsent(task, why);
    const { requestId, procedureReplyId } = parameters._meta ?? {};
    try {
        if (requestId) listeners.CommandResult({ requestId, ok: false, reason, action, timeStamp: new Date().toISOString() });
    } finally {
        if (procedureReplyId) listeners.DeliverNotSent(procedureReplyId, reason);
    }
}

/**
 * The request queue as the client window uses it. The broker's mirror is the same without arguments: it is never popped, and
 * nobody waits for what it throws away.
 */
export function CreateBACnetQueue(inFlight?: InFlightRequests, listeners?: DiscardListeners): BACnetRequestScheduler {
    const limiter = inFlight && new ConnectionRateLimiter(CreateDefaultConnectionRateLimiterConfig(), inFlight);
    const queue = new BACnetRequestScheduler({
        admission: (task, isFollowUpWaiting) =>
            limiter && ConsumesConfirmedRequestSlot(task.action)
                ? limiter.evaluate(task, isFollowUpWaiting)
                : { allowed: true, retryAfterMs: 0 },
        cleared: () => limiter?.clear(),
        discarded: (task, reason) => listeners && TellOwner(task, reason, listeners),
    });
    inFlight?.onSlotFreed(admissionKey => queue.slotFreed(admissionKey));
    return queue;
}
