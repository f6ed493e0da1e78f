/*
 * Takes a first run from a failed connection to a working one. A second process holds UDP port
 * 47808, the program tells why it can't connect, and port 47809 then succeeds with a capture
 * running.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, it, onTestFinished } from 'vitest';
import { canIsolate, StartProgram } from '.';
import { sees } from './Hands';

it.runIf(canIsolate)('a first run meets a port in use, reads why above everything else, and connects on another', async () => {
    const program = await StartProgram({ firstRun: true });
    const page = program.main;
    const connect = page.getByRole('dialog', { name: 'Connect to a BACnet network' });
    await connect.getByRole('row', { name: /Selected eth0/ }).waitFor();

    const hold = "require('dgram').createSocket('udp4').bind(47808, () => console.log('bound'))";
    // Runs in the same namespace as the program, since a port taken elsewhere would not be in its
    // way.
    const [command, ...rest] = program.computer.namespace.command(process.execPath, '-e', hold);
    const other = spawn(command, rest);
    onTestFinished(() => void other.kill());
    // The child prints once its socket is bound. Connecting earlier could let the program take the
    // port first.
    await once(other.stdout, 'data');

    await connect.getByRole('button', { name: 'Suggest a device instance' }).click();
    await connect.getByLabel('Device instance').press('Enter');
    const failure = page.getByRole('alertdialog');
    await sees(failure.getByText('Copied'), () => failure.getByRole('button', { name: 'Copy' }).click());
    await page.keyboard.press('Escape');
    await failure.waitFor({ state: 'detached' });
    // The reason also stands in the connect dialog and must still be there after the alert above
    // it is gone.
    expect(await connect.getByRole('alert').innerText()).toMatch(/Couldn't connect through BACnet\/IP\..*47808/);

    await connect.getByLabel('UDP port').fill('47809');
    await connect.getByLabel('Wireshark capture').click();
    await connect.getByRole('button', { name: 'Connect', exact: true }).click();
    await connect.waitFor({ state: 'detached' });
    await page.getByRole('button', { name: 'Recording a capture' }).waitFor();
    await page.getByRole('button', { name: 'Open notifications (0)' }).waitFor();
    expect(program.consoleProblems).toEqual([]);
});
