import type { Outcome } from '../../Common/Outcomes';
import type { Task, TaskMeta } from '../../Common/Tasks';

/** Shared by all attempts at one request. A symbol stays with every copy of a task's meta, and never leaves the process. */
const FATE = Symbol('what has become of the request');
type MetaOfAttempt = TaskMeta & { [FATE]?: { isAnswered: boolean; timeout?: string } };

/** The task that asks the same once more. `timeout` tells of the last attempt, if that has left. */
export function NextAttempt(task: Task, retryCount: number, timeout?: string): Task {
    const meta: MetaOfAttempt = (task.parameters._meta ??= {});
    meta[FATE] ??= { isAnswered: false };
    meta[FATE].timeout = timeout ?? meta[FATE].timeout;
    return { ...task, parameters: { ...task.parameters, _meta: { ...meta, retryCount } } };
}

/** Whether it has been sent before. */
export const IsResend = ({ parameters }: Task): boolean => FATE in (parameters._meta ?? {});

/** An attempt was answered after its timeout: those that were to follow are needless, and their timeouts no news. */
export function NoteLateAnswer({ parameters }: Task): void {
    const { [FATE]: fate }: MetaOfAttempt = parameters._meta ?? {};
    if (fate) fate.isAnswered = true;
}

export function IsAnsweredLate({ parameters }: Task): boolean {
    const { [FATE]: fate }: MetaOfAttempt = parameters._meta ?? {};
    return fate?.isAnswered ?? false;
}

/** Of a request that didn't reach its device. That may have carried out an earlier attempt: "not sent" would be wrong then. */
export function FailureOfUnsent<Unsent extends Outcome>(
    { parameters }: Task,
    outcome: Unsent,
    reason = '',
): { outcome: Unsent | 'unanswered'; reason: string } {
    const { [FATE]: fate }: MetaOfAttempt = parameters._meta ?? {};
    if (!fate?.timeout) return { outcome, reason };
    return { outcome: 'unanswered', reason: `${fate.timeout} The next try failed: ${reason}` };
}
