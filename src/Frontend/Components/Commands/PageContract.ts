import { watch } from 'vue';
import type { TaskAction } from '../../../Common/TaskActions';
import type { Task, TaskParameters } from '../../../Common/Tasks';
import type { CommandForm } from '../../Common/Commands';
import type { DialogContext } from '../../stores/DialogRegistry';

/** What the window hands to a page with a view of its own. */
export interface CommandPageProps {
    commandName: string;
    /** The values of the sections above the view, which only they edit. */
    parameterState: CommandForm;
    context: DialogContext;
    actions: { close(): void; send(): boolean };
    /** Why those sections aren't ready. The view shows it, and sends nothing while it isn't empty. */
    envelopeProblem: string;
    /** Whether the view holds anything of its user's. Its page then keeps its target. */
    tellInUse: (isInUse: boolean) => void;
    /** As Ctrl+Enter does, with all that may hold the button back. */
    pressSend: () => void;
    /** The requests of one press, for a page that builds its own. False: not all of them were taken. */
    sendTasks: (tasks: readonly Task[]) => boolean;
    generateRequestId: () => string;
    /** Called right after each push, it gives the request its card. */
    registerSentRequest: (commandName: string, requestId: string, action: TaskAction, parameters: TaskParameters) => void;
}

/** What is in these is there again when their user has been to another page. Any other view begins anew. */
export const KEPT_VIEWS = ['ReadPropertyMulti', 'WritePropertyMulti'];

/** Called by a view in its setup. `contents`: all that its user can put into it. */
export function TellWhileInUse({ tellInUse }: CommandPageProps, contents: () => unknown): void {
    const asText = () => JSON.stringify(contents());
    const untouched = asText();
    watch(() => asText() !== untouched, tellInUse, { flush: 'sync', immediate: true });
}
