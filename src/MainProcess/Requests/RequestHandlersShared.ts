import { loggerObj } from '../../Common/Host/Logger';
import type { ToMain } from '../../Common/Link';
import { messageOf } from '../../Common/Unknown';
import type { AppWindow } from '../../Platform/Shell';
import { NotifyUser } from '../Notify';
import type { Program } from '../Program';

export const logger = loggerObj.child({ label: 'Main' });

/** The fields of what a window sent, each to be checked; none when it is no record. */
export const fieldsOf = (sent: unknown): Record<string, unknown> => Object(sent) as Record<string, unknown>;

export const textOf = (sent: unknown): string => (typeof sent === 'string' ? sent : '');

/** Takes messages that get no answer: when the work fails, the user reads why in the main window. */
export function ListenOrTell(
    program: Program,
    channel: ToMain,
    failure: string,
    work: (payload: unknown, from: AppWindow) => unknown,
): void {
    program.shell.listen(channel, (from, payload) => {
        const run = async () => void (await work(payload, from));
        run().catch(error => {
            logger.error(`${failure}: ${messageOf(error)}`);
            NotifyUser(program.state, channel, { type: 'danger', message: messageOf(error) });
        });
    });
}

/** Brings the main window before the user's eyes, wherever it was. Never fails. */
export async function BringMainWindowForward({ state }: Program): Promise<void> {
    const { frontend } = state.windows;
    try {
        if (frontend?.minimized) await frontend.restore();
        await frontend?.show();
        await frontend?.focus();
    } catch (error) {
        logger.warn(`Could not bring the main window forward: ${messageOf(error)}`);
    }
}
