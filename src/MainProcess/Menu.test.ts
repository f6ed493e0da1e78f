/*
 * Clicks the entries of the main window's menu and checks what reaches the window, the dialogs and
 * the shutdown. `setUp` builds the menu on a fake program, and `choose` finds an entry by its
 * label and clicks it as the menu would. Clicks return before their work is done, so the tests
 * wait for the effects to appear.
 */
import { join, resolve } from 'node:path';
import { expect, it, vi } from 'vitest';
import { FakeProgram } from '../../test/fakes/Program';
import { BrokerNames } from '../Common/BrokerNames';
import { appPaths } from '../Common/Host/Paths';
import { CreateFrontendWindowMenu } from './Menu';
import type { Shutdown } from './Closing/Shutdown';

function setUp(runsFromSources = false) {
    const parts = FakeProgram();
    const CloseApplication = vi.fn();
    // The menu calls nothing else of the shutdown, so one mocked method is enough.
    const menu = CreateFrontendWindowMenu(parts.program, { CloseApplication } as Partial<Shutdown> as Shutdown, runsFromSources);
    const entries = menu.flatMap(({ items = [] }) => items);
    // Compares only the end, since many labels begin with a picture. A label that isn't found
    // fails the test at once instead of clicking nothing.
    const entry = (label: string) => entries.find(item => item.label?.endsWith(label)) ?? expect.fail(`No entry "${label}"`);
    return { ...parts, CloseApplication, entry, choose: (label: string) => entry(label).click?.(parts.frontend) };
}

it('asks the main window for what its pages do, and brings it forward', async () => {
    const { frontend, choose, CloseApplication } = setUp();
    for (const label of ['Settings', 'About', 'Show Changelog', 'Clear Network Tree', 'Generate Snapshot Report']) {
        // Put back before each entry, so that every one of them has to bring the window forward
        // itself.
        Object.assign(frontend, { minimized: true, focused: false });
        choose(label);
        await vi.waitFor(() => expect([frontend.minimized, frontend.focused]).toEqual([false, true]));
    }
    choose('Quit');
    // The whole list is compared in order, which also shows that "Quit" sends the window nothing.
    expect(frontend.sent).toEqual([
        ...['#settings', '#about', '#changelog'].map(payload => ({ channel: BrokerNames.EVENT_FRONTEND_OPEN_DIALOG, payload })),
        { channel: BrokerNames.EVENT_FRONTEND_CLEAR_NETWORK_TREE, payload: undefined },
        { channel: BrokerNames.EVENT_FRONTEND_GENERATE_REPORTS, payload: { state: 'loading' } },
    ]);
    expect(CloseApplication).toHaveBeenCalledOnce();
});

it('exports to the file that the user has chosen, wherever it lies', async () => {
    const { program, frontend, ask, choose } = setUp();
    // The empty answer is a cancelled dialog, the second one a file outside the documents folder.
    ask.mockResolvedValueOnce('').mockResolvedValueOnce('/mnt/stick/site.json');
    choose('Export Database');
    await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce());
    expect(ask.mock.calls[0]?.[0]).toMatchObject({ kind: 'save', folder: appPaths.PATH_DOCUMENTS_DIR, file: 'database.json' });
    choose('Export Database');
    await vi.waitFor(() => expect(frontend.sent).toHaveLength(1)); // none for the cancelled one
    expect(frontend.sent[0]).toEqual({ channel: BrokerNames.EVENT_FRONTEND_EXPORT, payload: '/mnt/stick/site.json' });
    // The set holds the resolved path, while the page gets it as chosen. Building the expected
    // value with resolve and join lets the test hold on Windows too, where a drive and backslashes
    // are added.
    expect(program.state.exportDialogPaths).toEqual(new Set([resolve(join('/mnt', 'stick', 'site.json'))]));
});

it.each([true, false])('keeps the key of the developer tools, and their entry only among the sources: %s', runsFromSources => {
    // The key is expected in both cases; only `hidden` turns with the parameter.
    expect(setUp(runsFromSources).entry('Open Dev Tools')).toMatchObject({ accelerator: 'F12', hidden: !runsFromSources });
});
