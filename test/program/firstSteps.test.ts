import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { Mouse } from './Hands';
import { ScanBar, ScanEnded } from './Scanning';

const MOST_CLICKS = 12;

/** From the first window to a scanned device, with nothing to type. Answers the number of clicks. */
async function takeFirstSteps(program: Driver): Promise<number> {
    const { main } = program;
    let clicks = 0;
    async function press(name: string, role: 'button' | 'option' | 'combobox' = 'button'): Promise<void> {
        clicks++;
        await main.getByRole(role, { name, exact: true }).last().click();
    }
    await main.getByRole('row', { name: /Selected unbound/ }).waitFor();
    await press('Suggest a device instance');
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
    clicks++;
    await main.getByRole('dialog').getByText('Full', { exact: true }).click();
    await press('Start scan');
    await ScanBar(program).waitFor();
    await ScanEnded(program);
    return clicks;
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
        await until('the temperature moves', async () => (await value.innerText()) !== first, 60_000);

        await Mouse.select(main, 'Zone setpoint');
        await pane.locator('[data-tip="Write Present Value at priority 8"]').click();
        await Mouse.type(dialog.getByRole('textbox', { name: /^Value/ }), '25');
        await button('Send request').click();
        await dialog
            .getByText(/Read back.*= 25/)
            .first()
            .waitFor();
        await Mouse.leave(dialog);
        await pane.locator('[data-release="8"]').click();
        await button('Release', pane.getByRole('alertdialog')).click();
        await pane.locator('[data-release="8"]').waitFor({ state: 'detached' });

        await button('Settings').click();
        await button(/^Virtual devices/).click();
        await button(/^Show the objects of/).click();
        await button('Edit Setpoint schedule').click();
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
        await button('Connect', program.main.getByRole('dialog')).click();
        await button('Settings', program.main).click();
        await button(/^Virtual devices/, program.main).click();
        await program.main.getByText('Running', { exact: true }).waitFor();
    },
    240_000,
);
