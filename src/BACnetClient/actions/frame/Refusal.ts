import type { Logger } from '../../../Common/Logger';
import type { SendOutcome, Task } from '../../../Common/Tasks';
import { TaskForLog } from '../../requests/maskPassword';

type RefusalLevel = 'error' | 'warn' | 'info';

/** Ends an action from any depth; its message is the one sentence that the user reads. */
export class Refusal extends Error {
    override readonly name = 'Refusal';

    constructor(
        reason: string,
        readonly level: RefusalLevel,
        readonly outcome?: SendOutcome['outcome'],
    ) {
        super(reason);
    }
}

export function Refuse(reason: string, level: RefusalLevel = 'error'): never {
    throw new Refusal(reason, level);
}

/** Ends the reason where a request speaks for one of our own devices: the stack doesn't tell why it has refused. */
export const SILENT_SENDS_NOTHING =
    'A virtual device that stays silent on this network sends nothing: see Settings, Virtual devices.';

/** For a request that was in order, and that the stack or its link has not taken. */
export function RefuseUntaken(reason: string): never {
    throw new Refusal(reason, 'error', 'notTaken');
}

/** For the checks that answer a reason, or nothing when all is well. */
export function RefuseIf(reason: string | null | undefined, worded = (text: string) => text): void {
    if (reason) Refuse(worded(reason));
}

export function FailTask(logger: Logger, { message: reason, level, outcome }: Refusal, task: Task): SendOutcome {
    logger[level](`${reason} Task: ${TaskForLog(task)}`);
    return { ok: false, reason, ...(outcome && { outcome }) };
}
