/*
 * Runs several instances of the program against each other. In one test two programs on the same
 * network scan and read each other; in the other, further starts on the documents of a running
 * program either hand over to its window and end, or take its place while it closes.
 */
import { expect, it, onTestFinished } from 'vitest';
import { canIsolate, StartProgram, until } from '.';

it.runIf(canIsolate)('two programs find each other with a scan, and read each other', async () => {
    // Each program is a BACnet device itself, with the given instance, and that is what the other
    // has to find.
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
        // The tree already shows the device while the scan goes on. Waiting for its end brings
        // late problems into the check, and keeps the two scans from overlapping.
        await main.getByRole('button', { name: 'Cancel scan' }).waitFor({ state: 'detached' });
        expect([...program.consoleProblems, ...program.logProblems()]).toEqual([]);
    }
});

it.runIf(canIsolate)(
    'a second start on the same documents shows the open window and ends; one during the close takes over',
    async () => {
        const program = await StartProgram({ devices: [] });
        const { dialogs, main } = program;
        // The page can't tell whether its window is minimized; the browser's own protocol can.
        const session = await main.context().newCDPSession(main);
        const { windowId } = await session.send('Browser.getWindowForTarget');
        const state = async () => (await session.send('Browser.getWindowBounds', { windowId })).bounds.windowState;
        await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
        await expect.poll(state).toBe('minimized');

        // Two at once, so that the further starts also have to cope with each other.
        const starts = [program.startAgain(), program.startAgain()];
        await until('both say so', () => dialogs.asked.length === 2);
        await expect.poll(state).toBe('normal');
        for (const _ of starts) dialogs.answer(0);
        expect(await Promise.all(starts.map(({ ended }) => ended))).toEqual([0, 0]);
        expect(dialogs.asked).toMatchObject(starts.map(() => ({ text: expect.stringContaining('already open') })));

        // Deliberately not awaited: the next start has to come while the first program is still
        // closing.
        const closed = program.quit();
        const next = program.startAgain();
        onTestFinished(() => next.kill());
        expect(await closed).toBe(0);
        // Splitting gives one piece more than there are matches, so three pieces mean two
        // completed starts: the first program's and this one's. The two that were turned away add
        // none.
        await until('the next one has started', () => program.log().split('Startup complete').length === 3, 60_000);
        expect(program.log()).not.toContain('already in use');
        // Still the two dialogs from before, so the start during the close was not turned away.
        expect(dialogs.asked).toHaveLength(2);
    },
);
