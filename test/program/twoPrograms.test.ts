import { expect, it } from 'vitest';
import { canIsolate, StartProgram } from '.';

it.runIf(canIsolate)('two programs find each other with a scan, and read each other', async () => {
    const settings = { discoveryTimeout: 1 };
    const first = await StartProgram({ settings, devices: [], instance: 71 });
    const second = await StartProgram({ settings, beside: first, instance: 72 });
    for (const { main } of [first, second]) await main.getByRole('button', { name: 'BACnet/IP' }).waitFor();

    for (const [program, other] of [
        [first, 72],
        [second, 71],
    ] as const) {
        const { main } = program;
        await main.getByRole('button', { name: 'Scan', exact: true }).click();
        await main.getByText('Full', { exact: true }).click();
        await main.keyboard.press('Enter');
        await main
            .getByRole('treeitem')
            .filter({ hasText: `${other} - ` })
            .first()
            .click();
        // A value of its Device object, and the name of its Network Port.
        for (const value of ['Operational', 'BACNet IP']) {
            await main.getByRole('region', { name: 'Properties' }).getByText(value).first().waitFor();
        }
        await main.getByRole('button', { name: 'Cancel scan' }).waitFor({ state: 'detached' });
        expect([...program.consoleProblems, ...program.logProblems()]).toEqual([]);
    }
});
