import { inject, type InjectionKey } from 'vue';
import type { TaskAction } from '../../../Common/TaskActions';
import type { TaskParameters } from '../../../Common/Tasks';
import type { CommandForm } from '../../Common/Commands';
import type { DialogContext } from '../../stores/DialogRegistry';
import type { CommandResultEntry } from './Results/CommandResultEntry';
import type { SendableStep } from './Sending/CommandSending';

/** What the window hands to a page with a view of its own. */
export interface CommandPageProps {
    commandName: string;
    /** The values of the sections above the view, which only they edit. */
    parameterState: CommandForm;
    context: DialogContext;
    actions: { close(): void; send(): boolean };
    /** Why those sections aren't ready. The view shows it, and sends nothing while it isn't empty. */
    envelopeProblem: string;
    generateRequestId: () => string;
    /** Called right after each push, it gives the request its card. */
    registerSentRequest: (commandName: string, requestId: string, action: TaskAction, parameters: TaskParameters) => void;
}

/** What a run of a test sequence needs of the window. */
export interface CommandWindow {
    /** Answers the request id. */
    SendTestStep(step: SendableStep): string;
    FindEntry(requestId: string): CommandResultEntry | undefined;
}

export const COMMAND_WINDOW: InjectionKey<CommandWindow> = Symbol('commands window');

export function useCommandWindow(): CommandWindow {
    const window = inject(COMMAND_WINDOW);
    if (!window) throw new Error('A command page stands inside the commands window');
    return window;
}
