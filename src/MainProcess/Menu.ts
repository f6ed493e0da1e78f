/*
 * Builds the menu of the main window as plain data, with a handler for each entry that does
 * something. Most handlers bring the main window forward and send its page a message, and the page
 * does the work; others open a file or folder, or start the shutdown. Handlers read the window
 * from the shared state when they are clicked, so the menu stays valid if that window is replaced.
 * None of them is awaited by the menu, so those that can fail in a known way catch their own
 * errors.
 */
import { join, resolve } from 'node:path';
import { BrokerNames } from '../Common/BrokerNames';
import { SendToWindow } from '../Common/Link';
import { loggerObj } from '../Common/Host/Logger';
import { appPaths } from '../Common/Host/Paths';
import { askFile, type MenuItem } from '../Platform/Shell';
import { OpenWorkingDirectory } from './Requests/OpenElsewhere';
import { BringMainWindowForward } from './Requests/RequestHandlersShared';
import type { Program } from './Program';
import type { Shutdown } from './Closing/Shutdown';

const logger = loggerObj.child({ label: 'Main' });

/**
 * Whichever window has the focus, the entries act on the main window. "Open Dev Tools" is shown to developers only; its key
 * works in any case, for support.
 */
export function CreateFrontendWindowMenu(program: Program, shutdown: Shutdown, runsFromSources: boolean): MenuItem[] {
    const { state, services } = program;
    /** It may be minimised, and the key pressed in another window. */
    const showMainWindow = () => void BringMainWindowForward(program);
    // Answers a handler and does nothing yet: the address is fixed when the menu is built, the
    // window is looked up at the click.
    const openPage = (address: string) => () => {
        showMainWindow();
        SendToWindow(state.windows.frontend, BrokerNames.EVENT_FRONTEND_OPEN_DIALOG, address);
    };

    // The export itself is left to the page: this only asks for the file and passes the path on.
    async function exportDatabase(): Promise<void> {
        logger.debug('Saving database');
        showMainWindow();
        const path = await askFile(program.dialogs, 'save', {
            title: 'Save Database as JSON file',
            defaultPath: join(appPaths.PATH_DOCUMENTS_DIR, 'database.json'),
            filters: [{ name: 'JSON', extensions: ['json'] }],
            parent: state.windows.frontend,
        });
        logger.debug(`Save file path: ${path}`);
        // An empty path means that the user has cancelled; nothing is noted or sent.
        if (path === '') return;
        // Noted before the page hears of the path, so the set already holds it when the page acts
        // on the message. Resolving gives one spelling: "/mnt/stick/../stick/site.json" is entered
        // as "/mnt/stick/site.json" on a POSIX system.
        state.exportDialogPaths.add(resolve(path));
        // The window is read again here, as it may have changed while the dialog was open.
        SendToWindow(state.windows.frontend, BrokerNames.EVENT_FRONTEND_EXPORT, path);
    }

    // Turns asynchronous work into a click handler. A rejection is logged with the name of the
    // action; without the catch it would surface as an unhandled one that doesn't tell which entry
    // failed.
    const trying = (failure: string, run: () => Promise<unknown>) => () =>
        void run().catch((error: Error) => logger.error(`${failure}: ${error.message}`));

    return [
        {
            label: 'File',
            items: [
                { label: '💾 Export Database', click: trying('Failed to export the database', exportDatabase) },
                { separator: true },
                {
                    label: '📖 Generate Snapshot Report',
                    click: () => {
                        logger.debug('Generating Reports');
                        showMainWindow();
                        // Sent without waiting for the window to come forward, so a delay there
                        // doesn't hold up the report.
                        SendToWindow(state.windows.frontend, BrokerNames.EVENT_FRONTEND_GENERATE_REPORTS, { state: 'loading' });
                    },
                },
                { separator: true },
                {
                    label: '📂 Open working directory',
                    accelerator: 'F3',
                    click: () => void OpenWorkingDirectory(program.dialogs),
                },
                {
                    label: '🧹 Clear Network Tree',
                    click: () => {
                        logger.debug('Clearing network tree');
                        showMainWindow();
                        SendToWindow(state.windows.frontend, BrokerNames.EVENT_FRONTEND_CLEAR_NETWORK_TREE);
                    },
                },
                { separator: true },
                { label: '⚙ Settings', click: openPage('#settings') },
                { separator: true },
                {
                    label: 'Quit',
                    accelerator: 'CommandOrControl+Q',
                    click: () => {
                        logger.debug('Quitting the application via the menu or shortcut key');
                        // Goes through the shutdown instead of closing the window here, so the
                        // order of the closing stays in one place.
                        void shutdown.CloseApplication();
                    },
                },
            ],
        },
        {
            label: 'Help',
            items: [
                { label: 'ℹ️ About', accelerator: 'F1', click: openPage('#about') },
                { label: 'Show Changelog', click: openPage('#changelog') },
                {
                    label: '📚 BACnet Reference',
                    click: trying('Failed to open the Reference Guide', () => services.referenceGuide.Open(null)),
                },
                { separator: true, hidden: !runsFromSources },
                {
                    label: 'Open Dev Tools',
                    accelerator: 'F12',
                    hidden: !runsFromSources,
                    // The one entry that uses the window handed over with the click, so F12 opens
                    // the tools of the window that has the focus, and a second press closes them.
                    click: focused => void focused.toggleDevTools().catch(() => undefined), // the window may be closing
                },
            ],
        },
    ];
}
