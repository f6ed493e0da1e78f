/*
 * Checks the handlers for file dialogs and the file manager, with fakes for the dialog, the system
 * folders and the call that shows a file. The mock ask plays the user's choice, and an empty text
 * from it means that nothing was picked. Paths lie in a folder of their own below the documents
 * folder, made before each test and removed after it.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { FakeProgram } from '../../../test/fakes/Program';
import { BrokerNames } from '../../Common/BrokerNames';
import { appPaths } from '../../Common/Host/Paths';
import { RegisterFileHandlers } from './RequestHandlersFiles';

const base = join(appPaths.PATH_DOCUMENTS_DIR, 'file-handlers');
const at = (...parts: string[]) => join(base, ...parts);

function setUp() {
    const parts = FakeProgram();
    const { program, frontend } = parts;
    const reveal = vi.fn<(file: string) => Promise<void>>(async () => undefined);
    // Only the downloads folder is known here, so the handlers find no folder for logs or user
    // data.
    RegisterFileHandlers(program, { findFolders: async () => ({ downloads: at('downloads') }), reveal });
    return {
        ...parts,
        reveal,
        send: (channel: string, payload?: unknown) => program.shell.deliver(frontend, channel, payload),
        invoke: (channel: string, payload?: unknown) => program.shell.ask(frontend, channel, payload),
    };
}

beforeEach(() => {
    mkdirSync(at('downloads'), { recursive: true });
});
afterEach(() => rmSync(base, { recursive: true }));

it('shows folders of the program in the file manager, and no others', async () => {
    const { send, reveal } = setUp();
    // The first climbs out of the documents folder, the second names a root that is not on offer,
    // and the third has no fields at all.
    const outside = [{ window: 'documents', folder: '../..' }, { window: 'home' }, null];
    for (const request of [...outside, { window: 'documents', folder: 'reports/today' }])
        send(BrokerNames.EVENT_MAIN_OPEN_DOCUMENTS, request);
    // The permitted request goes last, so once it has been shown the refused ones have had their
    // turn.
    await vi.waitFor(() => expect(reveal).toHaveBeenCalled());
    expect(reveal.mock.calls).toEqual([[join(appPaths.PATH_DOCUMENTS_DIR, 'reports', 'today')]]);
});

it('asks for files with what makes sense of the options', async () => {
    const { invoke, ask } = setUp();
    ask.mockResolvedValueOnce('/picked').mockResolvedValueOnce('');
    const filters = [{ name: 'Captures', extensions: ['pcap'] }];
    // A blank title and a filter whose name is a number both count as not given, so the usual
    // title and "All Files" appear below.
    expect(await invoke(BrokerNames.EVENT_MAIN_SELECT_FILE, { title: ' ', folder: true, filters: [{ name: 7 }] })).toBe(
        '/picked',
    );
    // Without the folder option the dialog asks for a file, and the empty text of a dialog without
    // a choice is passed on as it is.
    expect(await invoke(BrokerNames.EVENT_MAIN_SELECT_FILE, { title: ' Pick ', defaultPath: 'a.pcap', filters })).toBe('');
    expect(ask.mock.calls).toMatchObject([
        [{ kind: 'folder', title: 'Select File', buttonLabel: 'Select', filters: [{ name: 'All Files', extensions: ['*'] }] }],
        [{ kind: 'open', title: 'Pick', folder: appPaths.PATH_DOCUMENTS_DIR, file: 'a.pcap', filters }],
    ]);
});

it('shows only files that were saved in this run', async () => {
    const { invoke, ask, reveal } = setUp();
    ask.mockResolvedValueOnce(at('history.csv'));
    // Nothing has been saved yet, so the path is refused although the very same one works after
    // the save below.
    await expect(invoke(BrokerNames.EVENT_MAIN_REVEAL_SAVED_FILE, at('history.csv'))).rejects.toThrow('saved from here');
    expect(await invoke(BrokerNames.EVENT_MAIN_SAVE_FILE, { defaultPath: 'history.csv' })).toBe(at('history.csv'));
    await invoke(BrokerNames.EVENT_MAIN_REVEAL_SAVED_FILE, at('history.csv'));
    expect(reveal.mock.calls).toEqual([[at('history.csv')]]);
});
