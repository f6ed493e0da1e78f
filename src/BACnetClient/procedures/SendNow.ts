import type { SendOutcome, Task } from '../../Common/Tasks';
import { messageOf } from '../../Common/Unknown';
import type { Action, ActionContext, ActionTable } from '../contracts';
import { KeyForSending } from '../requests/BACnetHelpers';

/** The client's runtime, which is whole only after its collaborators have been made. */
export type GetContext = () => ActionContext & { actions: ActionTable };

/** Hands a task to its action at once: the queue would put it off, or take a later one in its place. Never throws. */
export function SendNow(
    task: Task,
    context: ReturnType<GetContext>,
    action: Action | undefined = context.actions[task.action],
): SendOutcome {
    try {
        task.parameters.networkKey = KeyForSending(task.parameters.networkKey, context.helpers);
        const outcome = action?.(task, context) ?? { ok: false, reason: 'Unknown action' };
        if (outcome.ok) context.messenger.NoteSentPastQueue(task);
        return outcome;
    } catch (error) {
        return { ok: false, reason: messageOf(error) || String(error) };
    }
}
