import type { Task, TaskMeta } from '../../Common/Tasks';

/** Shared by all attempts at one request. A symbol stays with every copy of a task's meta, and never leaves the process. */
const FATE = Symbol('what has become of the request');
type MetaOfAttempt = TaskMeta & { [FATE]?: { isAnswered: boolean } };

/** The task that asks the same once more. */
export function NextAttempt(task: Task, retryCount: number): Task {
    const meta: MetaOfAttempt = (task.parameters._meta ??= {});
    meta[FATE] ??= { isAnswered: false };
    return { ...task, parameters: { ...task.parameters, _meta: { ...meta, retryCount } } };
}

/** An attempt was answered after its timeout: those that were to follow are needless, and their timeouts no news. */
export function NoteLateAnswer({ parameters }: Task): void {
    const { [FATE]: fate }: MetaOfAttempt = parameters._meta ?? {};
    if (fate) fate.isAnswered = true;
}

export function IsAnsweredLate({ parameters }: Task): boolean {
    const { [FATE]: fate }: MetaOfAttempt = parameters._meta ?? {};
    return fate?.isAnswered ?? false;
}
