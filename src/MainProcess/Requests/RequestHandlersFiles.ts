/*
 * Opens the program's folders in the file manager, asks for files in open and save dialogs, and
 * shows a saved file again. Picked paths go in resolved form into state.chosenPaths, which the
 * rest of the program shares; those from the save dialog also go into a set that belongs to this
 * registration. A file can be shown by its path only after the save dialog has returned that path.
 */
import { resolve } from 'node:path';
import { BrokerNames } from '../../Common/BrokerNames';
import { ResolveOpenDocumentsTarget } from '../../Common/Host/ExternalOpenGuards';
import { appPaths } from '../../Common/Host/Paths';
import { ResolveDialogDefaultPath } from '../../Common/Host/ResolveDialogDefaultPath';
import { FindSystemFolders } from '../../Common/Host/SystemFolders';
import { messageOf } from '../../Common/Unknown';
import { askFile, revealFile, type FileDialogOptions, type FileFilter } from '../../Platform/Shell';
import type { Program } from '../Program';
import { fieldsOf, logger, textOf } from './RequestHandlersShared';

/** What the handlers do outside the program; tests hand in their own. */
export interface FileHandlerOptions {
    findFolders?: typeof FindSystemFolders;
    reveal?: typeof revealFile;
}

/**
 * One wrong extension fails the whole filter; an empty list of extensions passes, since there is
 * nothing in it to object to.
 */
const isFilter = (value: unknown): value is FileFilter => {
    const { name, extensions } = fieldsOf(value);
    return typeof name === 'string' && Array.isArray(extensions) && extensions.every(one => typeof one === 'string');
};

export function RegisterFileHandlers(program: Program, options: FileHandlerOptions = {}): void {
    const { shell, state, dialogs } = program;
    const { findFolders = FindSystemFolders, reveal = revealFile } = options;
    /** Chosen in save dialogs: only these are shown in the file manager by their path. */
    const savedFiles = new Set<string>();

    async function openDocuments(payload: unknown): Promise<void> {
        const { PATH_DOCUMENTS_DIR: documents } = appPaths;
        const folders = await findFolders();
        const { logs, userData } = folders;
        // The payload names a root and a folder below it. With window 'documents' and folder
        // 'reports/today' the target is reports/today in the documents folder, while '../..' is
        // refused.
        const check = ResolveOpenDocumentsTarget(payload, folders, { documents, logs, userData });
        if (check.ok) {
            logger.info(`opening reports folder ${check.target}`);
            await reveal(check.target);
        } else if (check.reason === 'root') {
            logger.warn(`Refusing EVENT_MAIN_OPEN_DOCUMENTS for unknown root: ${check.rootName}`);
        } else {
            logger.warn(`Refusing EVENT_MAIN_OPEN_DOCUMENTS outside the app folder: ${check.target}`);
        }
    }

    function dialogOptions(payload: unknown, usual: { title: string; buttonLabel: string }): FileDialogOptions {
        const { title, buttonLabel, defaultPath, filters } = fieldsOf(payload);
        const { frontend } = state.windows;
        // Texts are trimmed, so " Pick " becomes "Pick" and a blank one falls back to the usual
        // wording. Filters are taken as a whole or not at all: a single malformed one brings back
        // "All Files". The dialog belongs to the main window while that exists, otherwise to the
        // window in focus, if there is one.
        return {
            title: textOf(title).trim() || usual.title,
            buttonLabel: textOf(buttonLabel).trim() || usual.buttonLabel,
            defaultPath: ResolveDialogDefaultPath(defaultPath, appPaths.PATH_DOCUMENTS_DIR),
            filters:
                Array.isArray(filters) && filters.length > 0 && filters.every(isFilter)
                    ? filters
                    : [{ name: 'All Files', extensions: ['*'] }],
            parent: frontend && !frontend.destroyed ? frontend : [...shell.windows].find(({ focused }) => focused),
        };
    }

    shell.listen(BrokerNames.EVENT_MAIN_OPEN_DOCUMENTS, (_, payload) => {
        // Nobody waits for this listener, so a rejection has to end here; it is logged, and the
        // window is not told.
        openDocuments(payload).catch(error => logger.error(`EVENT_MAIN_OPEN_DOCUMENTS failed: ${messageOf(error)}`));
    });
    shell.handle(BrokerNames.EVENT_MAIN_SELECT_FILE, async (_, payload) => {
        const kind = fieldsOf(payload).folder === true ? 'folder' : 'open';
        const path = await askFile(dialogs, kind, dialogOptions(payload, { title: 'Select File', buttonLabel: 'Select' }));
        // An empty path must stay out: resolve('') gives the working directory, which would then
        // count as chosen by the user.
        if (path !== '') state.chosenPaths.add(resolve(path));
        return path;
    });
    shell.handle(BrokerNames.EVENT_MAIN_SAVE_FILE, async (from, payload) => {
        const options = dialogOptions(payload, { title: 'Save File', buttonLabel: 'Save' });
        // A save that the monitor list asks for opens over that window instead of the main one.
        const path = await askFile(dialogs, 'save', from === state.windows.monitorList ? { ...options, parent: from } : options);
        // The first set is what the reveal request below checks, the second is the program's
        // shared record of chosen paths.
        if (path !== '') for (const paths of [savedFiles, state.chosenPaths]) paths.add(resolve(path));
        return path;
    });
    shell.handle(BrokerNames.EVENT_MAIN_REVEAL_SAVED_FILE, async (_, payload) => {
        // Resolved the same way as when it was stored, so that '/x/a/../b.csv' finds the entry
        // '/x/b.csv'.
        const path = resolve(textOf(payload));
        if (!savedFiles.has(path)) {
            logger.warn(`Refusing EVENT_MAIN_REVEAL_SAVED_FILE for a file that was not saved here: ${path}`);
            throw new Error('Only a file that was saved from here can be shown.');
        }
        await reveal(path);
    });
}
