/*
 * Drives the program's windows through Playwright to prove that watched objects are polled,
 * graphed, exported and kept on disk. In both tests a full scan has to end first, because it fills
 * the tree in the main window from which objects are put on the list. The list is a page of its
 * own with a card per object, and the outcome is checked in the cards, in the log and in
 * monitor_list.json, which carries the list across a restart. The steps build on one another, so
 * the expected counts hold only in this order.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { ScanEnded, StartFullScan } from './Scanning';
import { asking } from './VirtualDevices';

/**
 * Without `exact` Playwright matches part of a name, ignoring case: 'Add' would then also find
 * 'Add all objects to monitoring list'. The narrow type lets a single card be passed as well as a
 * page.
 */
const button = (within: Pick<Page, 'getByRole'>, name: string) => within.getByRole('button', { name, exact: true });
const card = (page: Page, name: string) => page.getByRole('article').filter({ hasText: name });

describe.runIf(canIsolate)('the monitor list', () => {
    it('watches, graphs and saves what is added in the main window, and has it again after a restart', async () => {
        const program = await StartProgram({ settings: { discoveryTimeout: 1, apduTimeout: 2 } });
        const { main, site } = program;
        await StartFullScan(program);
        await ScanEnded(program);

        // Narrows the tree by search, takes the first match and adds it through its context menu.
        // `fill` replaces the former search, so calls need no clearing in between.
        async function addFromTree(name: string): Promise<void> {
            await main.getByRole('searchbox').first().fill(name);
            await main.getByRole('treeitem').filter({ hasText: name }).first().click({ button: 'right' });
            await main.getByRole('menuitem', { name: 'Add Object to Monitoring List' }).click();
        }
        await addFromTree('Return Air Temp');
        let list = await program.page('MonitorList');
        await card(list, 'Return Air Temp').getByText('22.5').waitFor();
        await addFromTree('Duct Pressure');
        await card(list, 'Duct Pressure').getByText('In alarm').waitFor();
        await main.getByRole('searchbox').first().fill('Boiler');
        await main.getByRole('treeitem').filter({ hasText: 'Boiler' }).first().click();
        await button(main, 'Add all objects to monitoring list').click();
        await list.getByText('7 objects').waitFor();

        await button(list, 'Settings').click();
        await button(list, 'Change rate and properties…').click();
        // The dialog is opened from the list but appears in the main window. The 1 entered here
        // shows up as 'Poll 1s' on the card and as 1000 in the saved file.
        await main.getByLabel('Refresh interval:').fill('1');
        await main.getByRole('listbox', { name: 'All Properties' }).selectOption('36');
        await button(main, 'Add').click();
        await main.keyboard.press('Escape');
        await card(list, 'Return Air Temp').getByText('Poll 1s').waitFor();

        for (const name of ['Return Air Temp', 'Flow Temp'])
            await card(list, name).getByRole('switch', { name: 'Add to graph' }).click();
        await list.getByText('7 objects · 2 graphed').waitFor();
        site.device(1001).object('analog-input 2').set('present-value', -3.25);
        await card(list, 'Return Air Temp').getByText('-3.25').waitFor();

        site.device(1002).traits.silent = true;
        // `and` wants both on the same element, so the card itself has to bear the mark. The other
        // card must stay fresh meanwhile: one silent device may not hold up the polling of the
        // rest.
        await card(list, 'Flow Temp').and(list.locator('[data-stale]')).waitFor();
        await card(list, 'Return Air Temp')
            .getByText(/^[01]s ago$/)
            .waitFor();
        await button(list, '1 min').click();
        await list.getByRole('img', { name: 'Degrees Celsius over time' }).hover({ position: { x: 480, y: 60 } });
        await list.getByRole('tooltip').getByText('Flow Temp (Device 1002 · AI:1)').waitFor();
        site.device(1002).traits.silent = false;

        const path = program.file('history.csv');
        program.dialogs.answer(path);
        await button(card(list, 'Return Air Temp'), 'Expand').click();
        await card(list, 'Return Air Temp').getByText('Event State').waitFor();
        await card(list, 'Return Air Temp').getByText('Normal', { exact: true }).waitFor();
        await button(list, 'Save history as CSV').click();
        // Saving may run on after the click, so the file is read again until it fits; a read that
        // fails because it isn't there yet counts as one more try. `[^]*` also crosses line ends,
        // and the pattern allows no line break after the last value.
        await expect
            .poll(() => readFileSync(path, 'utf8'), { timeout: 20_000 })
            .toMatch(/^timestamp,value\n\d{13},22\.5\n[^]*,-3\.25$/);
        await button(list, 'Remove').click();
        await list.getByText('6 objects · 1 graphed').waitFor();
        // Moves the page's clock a minute on instead of waiting for it. The key that follows must
        // only bring the hint: had it pressed the switch, Flow Temp would leave the graph and the
        // count would be 0.
        await list.evaluate('{ const now = Date.now; Date.now = () => now() + 60_000; }');
        await card(list, 'Flow Temp').getByRole('switch', { checked: true }).press('Space');
        await list.getByText('The first key after a minute presses nothing').waitFor();
        await list.getByText('6 objects · 1 graphed').waitFor();
        await button(card(list, 'Duct Pressure'), 'AI:4').click();
        await main.getByRole('region', { name: 'Properties' }).getByText('Analog Input (4)').first().waitFor();

        await button(list, 'Close').click();
        // The window has to be gone before the main window warns: the 6 points in the warning show
        // that watching goes on without it.
        await program.logged('monitorList:close:window');
        await button(main, 'Connect').click();
        await main.getByText('Reconnecting interrupts 6 monitored points.').waitFor();
        expect(program.consoleProblems).toEqual([]);
        expect(program.log()).not.toMatch(/DEBUG.*monitorList-refresh/);
        const saved = JSON.parse(readFileSync(join(program.documents, 'monitor_list.json'), 'utf8')) as object;
        expect(saved).toMatchObject({ pollingRate: 1000, monitoredNetworkKeys: { length: 6 } });

        // Without a scan nothing is known of the boiler, which has no ReadPropertyMultiple.
        await program.restart();
        await button(program.main, 'Monitor List').click();
        list = await program.page('MonitorList');
        await card(list, 'Burner Stage').getByText('Low').waitFor();
        await card(list, 'Burner Stage').getByText('state 2 of 3').waitFor();
        await button(list, 'Settings').click();
        await button(list, 'Clear monitoring list').click();
        await button(list, 'Yes, clear all').click();
        await list.getByText('No objects monitored.').waitFor();
        await until('the list is saved', () => program.log().includes('"watched":0'));
    });

    it('keeps a virtual device watched and graphed under its next instance and address, and clears no other network', async () => {
        // A key of another network, first in the file, so the virtual device's own key is found at
        // index 1.
        const elsewhere = '/MSTP/4/0//9/0/1';
        const program = await StartProgram({
            devices: [],
            documents: { 'monitor_list.json': { pollingRate: 1000, monitoredNetworkKeys: [elsewhere] } },
            // The new device speaks up once nobody else has answered to its instance.
            settings: { discoveryTimeout: 5 },
        });
        const watched = () => {
            const text = readFileSync(join(program.documents, 'monitor_list.json'), 'utf8');
            return (JSON.parse(text) as { monitoredNetworkKeys: string[] }).monitoredNetworkKeys;
        };
        /** It counts, one a second. */
        const isAlive = async (list: Page) => {
            const value = () => card(list, 'AnalogInput Bronze').innerText();
            const before = await value();
            await expect.poll(value).not.toBe(before);
            // A changed text alone could come from the age shown on the card, so a fresh age is
            // asked for too.
            await card(list, 'AnalogInput Bronze')
                .getByText(/^[01]s ago$/)
                .waitFor();
        };
        await program.logged('BACnet network connected');
        const { ask } = await asking(program);
        const { simulation } = await ask({ action: 'add', instance: 5000, template: 'sample-points' });
        await StartFullScan(program);
        await ScanEnded(program);
        await program.main.getByRole('searchbox').first().fill('Bronze');
        await program.main.getByRole('treeitem').filter({ hasText: 'Bronze' }).first().click({ button: 'right' });
        await program.main.getByRole('menuitem', { name: 'Add Object to Monitoring List' }).click();
        let list = await program.page('MonitorList');
        await card(list, 'AnalogInput Bronze').getByRole('switch', { name: 'Add to graph' }).click();

        await ask({ action: 'update', id: simulation.devices[0]!.id, instance: 6000 });
        // The key is rewritten in its place: still at index 1, now ending in the new instance.
        await expect.poll(() => watched()[1]).toMatch(/\/6000\/0\/0$/);
        await isAlive(list);
        // The file holds two keys, yet the page counts one, as the other belongs to a different
        // network.
        await list.getByText('1 object · 1 graphed').waitFor();

        await program.quit();
        // Done while the program is down, so the saved key still has the former address when it
        // starts again.
        program.computer.changeAddress('10.47.0.77');
        await program.restart();
        await program.logged('BACnet network connected');
        await button(program.main, 'Monitor List').click();
        list = await program.page('MonitorList');
        await isAlive(list);
        expect(watched()[1]).toMatch(/^\/IP\/10\.47\.0\.77:47808\/.*\/6000\/0\/0$/);

        await button(list, 'Settings').click();
        await button(list, 'Clear monitoring list').click();
        await button(list, 'Yes, clear all').click();
        await expect.poll(watched).toEqual([elsewhere]);
        expect(program.consoleProblems).toEqual([]);
    });
});
