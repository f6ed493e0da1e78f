/*
 * Walks a first-time user from the first window to a scanned virtual device, and then through
 * reading, writing, scheduling and logs on it. takeFirstSteps covers the way up to the end of the
 * scan and counts its clicks; both tests begin with it, one without a network and one plugged into
 * a building that must receive nothing. After a restart, editByKeys expects the device built
 * before to be running again and edits it with the keyboard. Later steps use objects of that
 * device, so the order can't be changed freely.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { Keys, Mouse, sees } from './Hands';
import { ScanBar, ScanEnded } from './Scanning';

/**
 * Eleven calls of press and the choice of Full make exactly 12, so one more click on the way
 * breaks the limit. Typing the port isn't counted.
 */
const MOST_CLICKS = 12;

/** From the first window to a scanned device, with nothing to type but the port. Answers the number of clicks. */
async function takeFirstSteps(program: Driver): Promise<number> {
    const { main } = program;
    let clicks = 0;
    async function press(name: string, role: 'button' | 'option' | 'combobox' = 'button'): Promise<void> {
        clicks++;
        // Several elements can carry the same name while a dialog lies over the window; the last
        // one in the document is taken.
        await main.getByRole(role, { name, exact: true }).last().click();
    }
    await main.getByRole('row', { name: /Selected/ }).waitFor();
    await press('Suggest a device instance');
    await Mouse.type(main.getByLabel('UDP port', { exact: true }), '47899');
    await press('Connect');
    await main.getByRole('region', { name: 'Changelog' }).waitFor();
    await press('Close');
    await press('Add a virtual device to practise on');
    await press('Add a virtual device');
    await press('Template', 'combobox');
    await press('HVAC control', 'option');
    await press('Add device');
    await main.getByRole('button', { name: /^Hide the objects of HVAC control/ }).waitFor();
    await press('Close');
    await press('Scan');
    // Full is picked by its text and not through press, so it is counted by hand.
    clicks++;
    await main.getByRole('dialog').getByText('Full', { exact: true }).click();
    await sees(ScanBar(program), () => press('Start scan'));
    await ScanEnded(program);
    return clicks;
}

/** The virtual devices are there again, and are changed without a mouse. */
async function editByKeys(main: Page): Promise<void> {
    // A locator is looked up anew at each use, so this means whichever dialog is last at that
    // moment: first the form of the new object, later the question about its removal.
    const form = main.getByRole('dialog').last();
    const press = (name: string | RegExp, within: typeof form | typeof main = main) =>
        Keys.press(within.getByRole('button', { name, exact: true }).first());
    await press('Settings');
    await press(/^Virtual devices/);
    await main.getByText('Running', { exact: true }).waitFor();
    await press(/^Show the objects of/);
    await press(/^Add an object to/);
    await Keys.type(form.getByRole('combobox', { name: 'Object type' }), 'Multi-state Value');
    await main.keyboard.press('Enter');
    await Keys.type(form.getByLabel('Object_Name'), 'Fan speed');
    // The 4 given here is why a fourth State_Text entry can be expected when the object is edited
    // below.
    await Keys.type(form.getByLabel('Number_Of_States', { exact: true }), '4');
    await main.keyboard.press('Enter');
    await press('Edit Fan speed');
    await form.getByLabel('State_Text, entry 4').waitFor();
    await main.keyboard.press('Escape');
    await press('Remove Fan speed');
    await press('Remove object', form);
    await main.getByRole('button', { name: 'Edit Fan speed' }).waitFor({ state: 'detached' });
}

it.runIf(canIsolate)(
    'a newcomer without a network builds a device to practise on, scans it and tries everything on it',
    async () => {
        const program = await StartProgram({ firstRun: true, offline: true, devices: [] });
        const { main } = program;
        const pane = main.getByRole('region', { name: 'Properties', exact: true });
        const dialog = main.getByRole('dialog');
        const button = (name: string | RegExp, within: typeof pane | typeof main = main) =>
            within.getByRole('button', { name, exact: true }).first();
        expect(await takeFirstSteps(program)).toBeLessThanOrEqual(MOST_CLICKS);
        const notices = main.getByRole('complementary', { name: 'Notifications' });
        await notices.getByText('only virtual devices answered').first().waitFor();
        await notices.getByText('Errors (0)').waitFor();
        await notices.getByText('Warnings (0)').waitFor();
        await Mouse.leave(notices);

        await Mouse.select(main, 'Zone temperature');
        await button('Add Object to Monitoring List', pane).click();
        const list = await program.page('MonitorList');
        const value = list.getByRole('article').filter({ hasText: 'Zone temperature' }).locator('.k-readout');
        const first = await value.innerText();
        // The test writes nothing to the object meanwhile, so a changed reading shows that the
        // virtual device moves it by itself.
        await until('the temperature moves', async () => (await value.innerText()) !== first, 60_000);

        await Mouse.select(main, 'Zone setpoint');
        await pane.locator('[data-tip="Write Present Value at priority 8"]').click();
        await Mouse.type(dialog.getByRole('textbox', { name: /^Value/ }), '25');
        await button('Send request').click();
        await dialog
            .getByText(/The device says.*= 25/)
            .first()
            .waitFor();
        await Mouse.leave(dialog);
        // Takes back the 25 that was written at priority 8; the release button for that priority
        // has to vanish afterwards.
        await pane.locator('[data-release="8"]').click();
        await button('Release', pane.getByRole('alertdialog')).click();
        await pane.locator('[data-release="8"]').waitFor({ state: 'detached' });

        await button('Settings').click();
        await button(/^Virtual devices/).click();
        await button(/^Show the objects of/).click();
        await button('Edit Setpoint schedule').click();
        // The value is changed in the settings and looked for in the properties pane below, so
        // 23.5 has to get from this form into what the schedule object shows.
        await Mouse.type(dialog.getByRole('group', { name: 'Monday' }).getByLabel('Value').first(), '23.5');
        await button('Save', dialog.last()).click();
        await dialog.filter({ hasText: 'Edit Schedule' }).waitFor({ state: 'detached' });
        await button('Close').click();
        await Mouse.select(main, 'Setpoint schedule');
        await pane.getByText(/23\.5/).first().waitFor();

        await Mouse.select(main, 'Zone temperature log');
        await button('View log').click();
        await dialog
            .getByRole('row', { name: / Normal$/ })
            .first()
            .waitFor();
        expect(program.consoleProblems).toEqual([]);

        await program.restart();
        await program.main.getByText('No network adapters were found on this computer.').waitFor();
        await Keys.press(button('Connect', program.main.getByRole('dialog')));
        // The log still holds the connection made before the restart; a second one cuts it into
        // three pieces, hence more than 2.
        await until('it is connected', () => program.log().split('BACnet network connected').length > 2);
        await editByKeys(program.main);
        expect(program.consoleProblems).toEqual([]);
    },
    240_000,
);

it.runIf(canIsolate)(
    'a newcomer whose computer is plugged into a building reaches none of its devices',
    async () => {
        const program = await StartProgram({ firstRun: true });
        await takeFirstSteps(program);
        await program.main.getByText('only virtual devices answered').first().waitFor();
        // Without a service name the list isn't narrowed to one kind of request, so the scan too
        // must have sent the building nothing.
        expect(program.site.asked()).toEqual([]);
    },
    240_000,
);
