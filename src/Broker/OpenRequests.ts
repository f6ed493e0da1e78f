import { BrokerNames } from '../Common/BrokerNames';
import type { Outcome } from '../Common/Outcomes';
import type { CommandResult, Task } from '../Common/Tasks';
import { isRecord } from '../Common/Unknown';

const MAX_OPEN_REQUESTS = 10_000;

/** These go on after the client window has accepted them, until a progress message tells their end. */
export const procedureStarts = new Set<string>([
    BrokerNames.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE,
    BrokerNames.EVENT_BACNET_CLIENT_START_FILE_DOWNLOAD,
    BrokerNames.EVENT_BACNET_CLIENT_START_FILE_UPLOAD,
    BrokerNames.EVENT_BACNET_CLIENT_START_SC_CERTIFICATE_PROCEDURE,
]);
export const ongoing = new Set<unknown>(['running', 'waiting-for-signature']);

/** Of whatever a window sent; only a task has one. */
export function requestIdOf(payload: unknown): string | undefined {
    return (payload as Partial<Task> | null | undefined)?.parameters?._meta?.requestId;
}

export function FailedResult(requestId: string, action: string, outcome: Outcome, reason: string): CommandResult {
    return { requestId, ok: false, outcome, reason, action, timeStamp: new Date().toISOString() };
}

/** The requests whose senders wait to hear how they end: should the client window end first, somebody has to tell them. */
export class OpenRequests {
    private readonly actions = new Map<string, string>();

    add(task: Task): void {
        const requestId = requestIdOf(task);
        if (!requestId) return;
        this.actions.set(requestId, task.action);
        const [oldest = ''] = this.actions.keys();
        if (this.actions.size > MAX_OPEN_REQUESTS) this.actions.delete(oldest);
    }

    takeResult(result: unknown): void {
        if (!isRecord(result)) return;
        const { requestId, ok, invokeId } = result as unknown as CommandResult;
        // a confirmed request that went out still waits for its reply
        const goesOn = ok && (invokeId != null || procedureStarts.has(this.actions.get(requestId) ?? ''));
        if (!goesOn) this.actions.delete(requestId);
    }

    /** A reply from the network. */
    takePacket(packet: unknown): void {
        if (isRecord(packet)) this.actions.delete(packet.requestId as string);
    }

    takeProgress(message: unknown): void {
        if (isRecord(message) && !ongoing.has(message.status)) this.actions.delete(message.requestId as string);
    }

    /** Gives up all of them. */
    failAll(outcome: Outcome, reason: string): CommandResult[] {
        const results = [...this.actions].map(([requestId, action]) => FailedResult(requestId, action, outcome, reason));
        this.actions.clear();
        return results;
    }
}
