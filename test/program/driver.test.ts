/*
 * Takes a program once through start, screenshot, restart and quit; the second wait for the main
 * window shows that its page is usable again after the restart, and quitting must answer exit code
 * 0.
 */
import { existsSync } from 'node:fs';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram } from '.';

it.runIf(canIsolate)('starts on the played site, shows its main window, and does so again after a restart', async () => {
    const program = await StartProgram();
    await program.main.getByText('Brindor').first().waitFor();
    await program.screenshot(program.file('main.png'), { size: [1366, 768], theme: 'dark' });
    expect(existsSync(program.file('main.png'))).toBe(true);
    await program.restart();
    await program.main.getByText('Brindor').first().waitFor();
    expect(program.consoleProblems).toEqual([]);
    expect(await program.quit()).toBe(0);
});
