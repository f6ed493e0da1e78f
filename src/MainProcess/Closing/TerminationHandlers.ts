import { setTimeout as pause } from 'node:timers/promises';
import { loggerObj } from '../../Common/Host/Logger';
import { askMessage, type AppWindow } from '../../Platform/Shell';
import type { Program } from '../Program';
import type { Shutdown } from './Shutdown';

const logger = loggerObj.child({ label: 'Main' });
const ASK_AGAIN_MS = 60_000;
/** A Windows console tells of its own close as SIGHUP, and of Ctrl+Break as SIGBREAK. */
const END_SIGNALS = ['SIGTERM', 'SIGINT', 'SIGHUP', 'SIGBREAK'] as const;
const TITLE = 'Quorvane BACnet Brindor';

const failed = (error: Error) => logger.error(`Could not tell the user: ${error.message}`);

/** What ends the program besides its own windows: signals, the system, and the loss of the browser that shows them. */
export function InstallTerminationHandlers({ shell, state, dialogs }: Program, shutdown: Shutdown): void {
    if (process.platform === 'win32')
        process.on('message', message => {
            if (message !== 'graceful-exit') return;
            logger.debug(`process.message. data=${message}`);
            void shutdown.QuitBySystem();
        });
    for (const signal of END_SIGNALS) process.on(signal, () => void shutdown.QuitFromSignal(signal));

    shell.on('browserGone', async () => {
        if (!state.startupMainShown || state.isApplicationClosing) return; // the start reports its own failures
        state.hasFailed = true;
        logger.error('The browser that shows the windows has ended.');
        const text = 'The browser that shows the windows has stopped. The application will now close.';
        await askMessage(dialogs, { kind: 'error', title: TITLE, text }).catch(failed);
        await shutdown.QuitFromSignal('the end of the browser');
    });
}

/** The browser closes no window whose page hangs: the user can do it here, and is asked again as long as it does. */
export function OfferToCloseHungWindow({ state, dialogs }: Program, window: AppWindow, shutdown: Shutdown): void {
    let isHanging = false;
    for (const event of ['responsive', 'pageGone', 'closed'] as const) window.on(event, () => (isHanging = false));
    window.on('unresponsive', async () => {
        isHanging = true;
        logger.warn(`The page of ${window.name} doesn't answer.`);
        while (isHanging && !state.isApplicationClosing) {
            const text = `The main window isn't responding. Close the application?${shutdown.DescribeCut()}`;
            const buttons = ['Close', 'Wait']; // "OK" and "Cancel" on Windows
            const box = { kind: 'warning', title: TITLE, text, buttons, defaultButton: 1 } as const; // the user may be typing
            const choice = await askMessage(dialogs, box).catch(failed);
            if (choice === 0) return shutdown.QuitFromSignal('the choice to close a window that hangs');
            await pause(ASK_AGAIN_MS);
        }
    });
}
