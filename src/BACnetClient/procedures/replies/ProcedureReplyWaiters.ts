import type { BACnetJSONPacket } from '../../../Common/Packet';
import type { RequestData, TimeoutNotice } from '../../../Common/Records/Replies';
import { AgedMap } from '../../requests/AgedMap';
import type { ConfirmedReply } from './ConfirmedReplies';
import { ToConfirmedReply } from './ConfirmedReplies';

const MAX_OVERDUE = 100;

const replyIdOf = (request: RequestData) => request.parameters?._meta?.procedureReplyId;

/**
 * Those who wait for the end of a confirmed request, by the id in its `_meta`, which every copy of the task carries. The first
 * delivery settles a waiter and answers true. It resumes only after the delivering call, so never inside the stack.
 */
export class ProcedureReplyWaiters {
    private readonly waiters = new Map<string | undefined, (reply: ConfirmedReply) => void>();
    /** Those that have timed out last: an answer may still come. */
    private readonly overdue = new AgedMap<string | undefined, Extract<ConfirmedReply, { kind: 'timeout' }>>(MAX_OVERDUE);
    private counter = 1;

    NewReplyId(): string {
        return `procedure-${Date.now().toString(36)}-${(this.counter++).toString(36)}`;
    }

    /** The fallback ends the wait for a request that has left the in-flight table with neither reply nor timeout. */
    WaitForReply(id: string, fallbackMs: number): Promise<ConfirmedReply> {
        return new Promise(resolve => {
            const fallback = setTimeout(() => this.DeliverLost(id), fallbackMs);
            this.waiters.set(id, reply => {
                clearTimeout(fallback);
                resolve(reply);
            });
        });
    }

    readonly DeliverPacket = (request: RequestData, packet: BACnetJSONPacket): boolean => {
        const id = replyIdOf(request);
        const overdue = this.overdue.get(id);
        const reply = (overdue || this.waiters.has(id)) && ToConfirmedReply(packet);
        if (reply && overdue) overdue.late = reply;
        return reply ? this.settle(id, reply) : false;
    };

    readonly DeliverTimeout = (request: RequestData, outcome: TimeoutNotice['outcome'], explanation?: string): boolean =>
        this.settle(replyIdOf(request), { kind: 'timeout', outcome, explanation });
    /** Neither a reply nor the timeout sweep will end the wait. */
    readonly DeliverLost = (id: string): boolean => this.settle(id, { kind: 'timeout', outcome: 'unanswered' });

    readonly DeliverCancelled = (id: string): boolean => this.settle(id, { kind: 'cancelled' });
    readonly DeliverNotSent = (id: string, reason?: string): boolean =>
        this.settle(id, { kind: 'notSent', reason: reason || "The request wasn't sent." });

    private settle(id: string | undefined, reply: ConfirmedReply): boolean {
        if (reply.kind === 'timeout' && this.waiters.has(id)) this.overdue.set(id, reply);
        this.waiters.get(id)?.(reply);
        return this.waiters.delete(id);
    }
}
