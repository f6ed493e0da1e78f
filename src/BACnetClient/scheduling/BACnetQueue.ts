import type { Outcome } from '../../Common/Outcomes';
import type { CommandResult, Task } from '../../Common/Tasks';
import { ConsumesConfirmedRequestSlot } from '../../Common/ActionClassification';
import { FailureOfUnsent, IsAnsweredLate } from './Attempts';
import { BACnetRequestScheduler, type DiscardOutcome } from './BACnetRequestScheduler';
import type { OutstandingRequests } from './ConnectionRateLimiter';
import { ConnectionRateLimiter, CreateDefaultConnectionRateLimiterConfig } from './ConnectionRateLimiter';

/** These sentences reach the user. */
export const DISCARD_REASONS: Record<DiscardOutcome, string> = {
    replaced: 'It was replaced in the queue by a newer identical request, which was sent instead.',
    cancelled: 'The queue was cleared before it was sent.',
    notSent: 'The scheduler refused it and will not retry it, so it was not sent.',
};

/** The confirmed requests that wait for a reply. */
export interface InFlightRequests extends OutstandingRequests {
    onSlotFreed(listener: (admissionKey: string) => void): void;
}

/** Those who wait for what the queue throws away. Called then, never while the queue is built. */
export interface DiscardListeners {
    CommandResult(result: CommandResult): void;
    DeliverNotSent(procedureReplyId: string, reason: string): void;
}

export function TellOwner(task: Task, what: Outcome, why: string, listeners: DiscardListeners): void {
    if (IsAnsweredLate(task)) return;
    const { action, parameters } = task;
    const { outcome, reason } = FailureOfUnsent(task, what, why);
    const { requestId, procedureReplyId } = parameters._meta ?? {};
    try {
        const timeStamp = new Date().toISOString();
        if (requestId) listeners.CommandResult({ requestId, ok: false, outcome, reason, action, timeStamp });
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
        discarded: (task, outcome) => listeners && TellOwner(task, outcome, DISCARD_REASONS[outcome], listeners),
    });
    inFlight?.onSlotFreed(admissionKey => queue.slotFreed(admissionKey));
    return queue;
}
