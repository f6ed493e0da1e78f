/*
 * Runs the whole program once and walks through its Settings dialog, judging the outcome by what
 * `settings.json` in the program's documents folder holds. The helpers `dialog`, `go` and
 * `toolbar` look elements up anew at each call, so they go on working after a dialog has been
 * replaced. The steps build on each other: the changelog must be dismissed before F1 and the
 * toolbar can be tried, and the restart comes last because it ends an edit that is still open.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { FULL_VERSION } from '../../src/Common/BuildSettings';
import { canIsolate, StartProgram } from '.';
import { sees } from './Hands';

it.runIf(canIsolate)(
    'shows a new version its changelog once, and keeps changed settings however the dialog goes',
    async () => {
        // With no version acknowledged, the dialog opens by itself; the first wait below relies on
        // that.
        const program = await StartProgram({ settings: { acknowledgementsDismissed: [] } });
        const stored = () => JSON.parse(readFileSync(join(program.documents, 'settings.json'), 'utf8')) as object;
        const dialog = () => program.main.getByRole('dialog', { name: 'Settings' });
        const go = (page: string) =>
            dialog()
                .locator('.k-nav-item')
                .filter({ hasText: new RegExp(`^${page}`) })
                .click();
        const toolbar = (name: string) => program.main.getByRole('toolbar').getByRole('button', { name, exact: true }).click();

        await dialog().getByText('What you can do in this version').waitFor();
        await go('EULA');
        await dialog().getByText('Whoever ships the build').waitFor();
        await go('About');
        const copy = dialog().getByRole('button', { name: 'Copy Information' });
        await sees(dialog().getByText('Version information copied.'), () => copy.click());
        await dialog().getByRole('button', { name: 'Show the services' }).click();
        await dialog().getByText('Commands window pages can send in this edition.').waitFor();
        await go('Stats');
        await dialog().getByRole('table', { name: 'Transport counters' }).getByText('Disabled').first().waitFor();
        await program.main.keyboard.press('Escape');
        await expect.poll(stored).toMatchObject({ acknowledgementsDismissed: [FULL_VERSION] });

        const { keyboard } = program.main;
        const filter = program.main.getByPlaceholder(/^Filter device tree/);
        await filter.click();
        await keyboard.press('F1');
        // A handle stays with this one element, while `dialog()` would match its successor too.
        // Only the handle can show that the second F1 replaced the first dialog.
        const first = await dialog().elementHandle();
        // The menu opens the page anew, some time after its key.
        await keyboard.press('F1');
        await first!.waitForElementState('hidden');
        await dialog().waitFor();
        await keyboard.press('Escape');
        await filter.and(program.main.locator(':focus')).waitFor();
        // Under the Connect dialog, which is closed first.
        await toolbar('Connect');
        await keyboard.press('F1');
        await dialog().waitFor();
        await keyboard.press('Escape');
        // The second Escape must wait until the upper dialog is gone, or both keys could reach the
        // same one.
        await program.main.locator('[aria-modal]').waitFor({ state: 'detached' });
        await keyboard.press('Escape');
        await dialog().waitFor({ state: 'detached' });

        await toolbar('Settings');
        await dialog().getByLabel('APDU Timeout (s)').fill('7');
        // A refused value must not hold back its neighbour: 7 is stored, while -1 leaves the
        // polling rate at 3.
        await dialog().getByLabel('Polling Rate (s)').fill('-1');
        await toolbar('Activity Log');
        await expect.poll(stored).toMatchObject({ apduTimeout: 7, pollingRate: 3 });

        await toolbar('Settings');
        await dialog().getByLabel('Max record count').fill('500');
        // Nothing confirms the 500 before the restart, and the check after it doesn't poll: the
        // value must be on disk by then.
        await program.restart();
        expect(stored()).toMatchObject({ activityLogMaxRecordCount: 500 });
        const memory = readFileSync(join(program.documents, 'memory.log'), 'utf8');
        expect(memory).toMatch(/memory:frontend:body:startup: \{"jsHeapSizeLimitMB":[1-9]/);
        expect(program.consoleProblems).toEqual([]);
    },
    180_000,
);
