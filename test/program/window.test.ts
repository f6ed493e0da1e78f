/*
 * Drives the main window through Playwright against a simulated site, from the first start to a
 * value, then a scan of one network and the scroll position during a scan. `scan` carries the
 * tests: it opens the dialog, lets the caller fill it in and returns when the scan is over. What
 * the first test changes before its restart (star, tree width, connection) is checked in the
 * second run.
 */
import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { Campus } from '../site';
import { sees } from './Hands';

/**
 * The exact match keeps 'Scan' from finding 'Cancel scan' too.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * Matches the text anywhere in a row, so a device number also finds rows that merely contain it.
 */
const rows = (page: Page, text: string | RegExp) => page.getByRole('treeitem').filter({ hasText: text });

/** `choose` fills the dialog in. */
async function scan(page: Page, choose?: () => Promise<void>): Promise<void> {
    await button(page, 'BACnet/IP').waitFor();
    await button(page, 'Scan').click();
    await choose?.();
    await sees(button(page, 'Cancel scan'), () => page.keyboard.press('Enter'));
    // The button was seen before, so its disappearance means the end of the scan. Waiting for this
    // alone would succeed before the scan had begun.
    await button(page, 'Cancel scan').waitFor({ state: 'detached', timeout: 60_000 });
}

describe.runIf(canIsolate)('the main window', () => {
    it('takes a new user from the first start to a value, and connects by itself the next time', async () => {
        const program = await StartProgram({ firstRun: true });
        const { main } = program;
        // Restricted to the properties, since the tree can show the same text.
        const shown = (text: string) => main.getByRole('region', { name: 'Properties' }).getByText(text).first().waitFor();

        await button(main, 'Suggest a device instance').click();
        await main.getByRole('dialog').getByRole('button', { name: 'Connect', exact: true }).click();
        await main.getByText('Application changes').waitFor();
        await main.keyboard.press('Escape');
        await rows(main, '10.47.0.2').waitFor();
        await shown('Scan for devices');
        await scan(main, () => main.getByText('Full', { exact: true }).click());

        await rows(main, '1001 - AHU-1').first().click();
        await main.keyboard.press('ArrowDown');
        await main.keyboard.press('ArrowDown');
        await shown('Analog Input (1)');

        // Links lead to their object also while the tree has no row for it.
        await button(main, 'Collapse All').click();
        await main.getByText('1001', { exact: true }).click();
        await main.getByText('AI: 2', { exact: true }).click();
        await shown('Return Air Temp');

        await main.keyboard.press('/');
        // Typed without a target, so it reaches the filter just because '/' has moved the focus
        // there.
        await main.keyboard.type('2103');
        await rows(main, '2103').first().click();
        await main.keyboard.press('Shift+F10');
        await main.getByRole('menuitem', { name: 'Star device' }).click();
        await main.getByRole('tree').click({ button: 'right', position: { x: 200, y: 300 } });
        await main.getByRole('menuitem', { name: 'Clear' }).click();
        await button(main, 'Clear network tree').click();
        // The filter must go before the count: with '2103' still in it, other devices would be
        // hidden and prove nothing.
        await button(main, 'Clear Filter').click();
        // Not empty for sure: our own device announces itself some seconds after the start.
        await until('the scanned devices are gone', async () => (await rows(main, / - (AHU|VAV)/).count()) === 0);

        await main.getByRole('separator', { name: 'Resize the device tree' }).press('ArrowRight');
        expect([...program.consoleProblems, ...program.logProblems()]).toEqual([]);
        await program.restart();
        // `main` belongs to the run before the restart, so the new window is taken from `program`.
        await scan(program.main);
        await rows(program.main, '2103').getByRole('img', { name: 'Starred' }).waitFor();
        // The width reached with one key press must have outlived the restart.
        expect(await program.main.getByRole('separator').getAttribute('aria-valuenow')).toBe('466');
    });

    it('finds the devices of one network alone', async () => {
        const { main } = await StartProgram({ settings: { discoveryTimeout: 1 } });
        await scan(main, async () => {
            await button(main, 'Advanced').click();
            await main.getByText('Specific').click();
            await main.getByRole('textbox', { name: 'Network' }).fill('2001');
        });
        await rows(main, '2103').first().waitFor();
        // count() does not wait; it can be trusted here because the scan has ended and a device of
        // the chosen network is present.
        expect(await rows(main, '1001').count()).toBe(0);
    });

    it('keeps the rows in view in their place while a scan fills the tree above them', async () => {
        const { main } = await StartProgram({ devices: Campus({ devices: 30, objects: 20 }), settings: { discoveryTimeout: 1 } });
        const tree = main.getByRole('tree');
        await scan(main);
        await tree.hover();
        await main.mouse.wheel(0, 600);
        // The pinned row lies in an aria-hidden layer, which getByRole skips by default, hence the
        // CSS selector.
        const pinned = tree.locator('[aria-hidden] [role=treeitem]').first();
        await until('the tree has scrolled', async () => (await tree.evaluate(({ scrollTop }) => scrollTop)) === 600);
        await pinned.waitFor();
        const connection = await pinned.innerText();
        await scan(main, () => main.getByText('Full', { exact: true }).click());
        await rows(main, 'Temp').first().waitFor();
        // The locator is resolved again, so this compares the row pinned now with the one before
        // the scan. Had the new rows pushed the view, another text could stand here.
        expect(await pinned.innerText()).toBe(connection);
    });
});
