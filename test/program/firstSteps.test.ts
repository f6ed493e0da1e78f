import { expect, it } from 'vitest';
import { canIsolate, StartProgram } from '.';
import { ScanBar, ScanEnded } from './Scanning';

const shots = process.env.SHOTS;

it.runIf(canIsolate)('a newcomer without a network builds a device to practise on, and scans it', async () => {
    const program = await StartProgram({ firstRun: true, offline: true, devices: [] });
    const page = program.main;
    let clicks = 0;
    const press = async (name: string | RegExp, role: 'button' | 'option' | 'combobox' = 'button') => {
        clicks++;
        await page
            .getByRole(role, { name, exact: typeof name === 'string' })
            .last()
            .click();
    };
    const look = async (name: string) => {
        if (!shots) return;
        for (const theme of ['dark', 'light'] as const)
            await program.screenshot(`${shots}/${name}-${theme}.png`, { size: [1366, 650], theme });
    };
    await page.getByRole('row', { name: /Selected unbound/ }).waitFor();
    await press('Suggest a device instance');
    await look('1-connect');
    await press('Connect');
    await page.getByRole('region', { name: 'Changelog' }).waitFor();
    await press('Close');
    await press('Add a virtual device to practise on');
    await look('2-empty');
    await press('Add a virtual device');
    await press('Template', 'combobox');
    await press('HVAC control', 'option');
    await look('3-add');
    await press('Add device');
    await page.getByRole('button', { name: 'Hide the objects of HVAC control' }).waitFor();
    await look('4-list');
    await press('Close');
    await press('Scan');
    await look('5-scan');
    await press('Start scan');
    await ScanBar(program).waitFor();
    await ScanEnded(program);
    await look('6-scanned');
    console.log(clicks, program.consoleProblems, program.logProblems());
    expect(clicks).toBeLessThanOrEqual(12);
});
