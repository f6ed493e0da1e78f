/*
 * Backs up and restores a simulated device through the running program, and checks that the device
 * is idle again however the program ends. Commands go into the broker's queue, and their fate is
 * read from the lists that the listeners fill. The file has to be chosen in a dialog before a
 * backup may use it. To interrupt a restore, `traits.before` makes the device slow at its first
 * file write, and the same delay tells the test that writing has begun.
 */
import { existsSync } from 'node:fs';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { BrokerNames as Names } from '../../src/Common/BrokerNames';
import type { Task } from '../../src/Common/Tasks';
import { isRunning } from '../shell/Processes';
import { Analog, ContentOf, Restorable, SubscriptionsOf } from '../site';

const [IDLE, PERFORMING_A_RESTORE] = [0, 4];

it.runIf(canIsolate)('backs up, restores through a crash of its page, and leaves nothing on the device when closed', async () => {
    const program = await StartProgram({ devices: [Restorable(7)] });
    const device = program.site.device(7);
    device.add(Analog('analog-input 1', 'Temp', 20, 'percent'));
    const state = () => device.self.get('backup-and-restore-state');
    const [progress, results, lists, failures] = await Promise.all([
        program.listen(Names.EVENT_FRONTEND_PROCEDURE_PROGRESS),
        program.listen(Names.EVENT_FRONTEND_COMMAND_RESULT),
        program.listen(Names.EVENT_FRONTEND_COV_SUBSCRIPTIONS),
        program.listen(Names.EVENT_FRONTEND_SEND_BACNET_ERROR),
    ]);
    // The request id travels with the task and returns in its progress, which is how `end` tells
    // one procedure from another.
    const push = (action: Task['action'], requestId: string, fields: object) =>
        program.send(Names.EVENT_BROKER_BACNET_QUEUE_PUSH, {
            action,
            parameters: { networkKey: `/IP/${device.address}/0//7`, ...fields, _meta: { requestId } },
        });
    const filePath = program.file('device-7.json');
    const start = (mode: string, id: string) =>
        push(Names.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE, id, { mode, deviceInstance: 7, filePath });
    // Any status but 'running' ends the wait, so a failure is returned as well and the caller has
    // to check the status.
    const end = (id: string) =>
        until(
            `${id} has ended`,
            () => progress.find(({ requestId, status }) => requestId === id && status !== 'running'),
            60_000,
        );
    await until('the program is on the wire', () => program.site.heard.length > 0, 60_000);

    // No dialog has offered this path yet, so the program must refuse it, with a reason that says
    // so.
    await start('backup', 'unchosen');
    expect(await until('it is answered', () => results[0])).toMatchObject({
        ok: false,
        reason: expect.stringContaining('file dialog'),
    });
    // The answer is queued before the dialog opens. Once chosen, the path also serves the restores
    // below.
    program.dialogs.answer(filePath);
    await program.main.evaluate(`MessageChannels.invoke('${Names.EVENT_MAIN_SAVE_FILE}', {})`);
    await start('backup', 'backup');
    expect([(await end('backup')).status, existsSync(filePath)]).toEqual(['succeeded', true]);

    // Kept for comparison, because the file is then removed and only the restore can bring it
    // back.
    const records = ContentOf(device.object('file 2'));
    device.remove('file 2');
    await start('restore', 'restore');
    expect([(await end('restore')).status, ContentOf(device.object('file 2'))]).toEqual(['succeeded', records]);
    expect(failures).toEqual([]);

    // A lifetime of 0 never runs out. If the subscription is gone at the end, the program has
    // cancelled it.
    await push(Names.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, 'subscribe', {
        monitoredObjectType: 0,
        monitoredObjectInstance: 1,
        lifetime: 0,
    });
    await until('a notification is counted', () => lists.at(-1)?.[0]?.notifications);
    // From the first write on, each answer takes three seconds, which keeps the restore running
    // through all that follows.
    device.traits.before = ({ service }) => {
        if (service === 'atomicWriteFile') device.traits.delayMs = 3000;
    };
    await start('restore', 'interrupted');
    await until('files are being written', () => device.traits.delayMs, 60_000);

    const { main } = program;
    await main.keyboard.press('Control+q');
    const question = main.getByRole('dialog', { name: 'Exit now?' });
    await question.getByText('The restore of device 7 is still running.').waitFor();
    await question.getByRole('button', { name: 'Keep open' }).click();
    // Kills the processes that draw the pages and leaves the others alone. The restore must go on
    // without them.
    for (const { id, command } of program.process.processes) if (command.includes('--type=renderer')) process.kill(id, 'SIGKILL');
    const boxes = () => program.dialogs.asked.filter(({ kind }) => kind === 'message');
    await until('both pages are reported', () => boxes().length === 2);
    expect(boxes()).toContainEqual(expect.objectContaining({ text: expect.stringContaining('The restore of device 7') }));
    // One answer for each of the two boxes, after which the pages are loaded anew.
    program.dialogs.answer(0);
    program.dialogs.answer(0);
    await program.process.logged('The page was loaded anew');
    // The earlier page objects belong to the killed processes and can't be used any more.
    await program.findPagesAgain();
    await program.main.getByRole('button', { name: 'BACnet/IP', exact: true }).waitFor();
    expect(state()).toBe(PERFORMING_A_RESTORE);

    expect(await program.quit()).toBe(0);
    // Quitting ended the restore on the device and cancelled the subscription, not just the
    // program.
    expect([state(), SubscriptionsOf(device)]).toEqual([IDLE, []]);
});

it.runIf(canIsolate)('takes the device out of its restore when the main process is killed', async () => {
    const program = await StartProgram({ devices: [Restorable(7)] });
    const device = program.site.device(7);
    const state = () => device.self.get('backup-and-restore-state');
    const progress = await program.listen(Names.EVENT_FRONTEND_PROCEDURE_PROGRESS);
    const filePath = program.file('device-7.json');
    const start = (mode: string) =>
        program.send(Names.EVENT_BROKER_BACNET_QUEUE_PUSH, {
            action: Names.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE,
            parameters: { networkKey: `/IP/${device.address}/0//7`, mode, deviceInstance: 7, filePath },
        });
    await until('the program is on the wire', () => program.site.heard.length > 0, 60_000);
    program.dialogs.answer(filePath);
    await program.main.evaluate(`MessageChannels.invoke('${Names.EVENT_MAIN_SAVE_FILE}', {})`);
    await start('backup');
    // No other procedure has run yet, so any success is that of the backup.
    await until('the backup is there', () => progress.some(({ status }) => status === 'succeeded'), 60_000);

    device.traits.before = ({ service }) => {
        if (service === 'atomicWriteFile') device.traits.delayMs = 1000;
    };
    await start('restore');
    await until('files are being written', () => device.traits.delayMs, 60_000);
    expect(state()).toBe(PERFORMING_A_RESTORE);
    const { processes } = program.process;
    // SIGKILL can't be caught, so the main process has no chance to clean up. The processes that
    // outlive it have to release the device.
    process.kill(program.process.id, 'SIGKILL');
    await until('the others have ended with the main process', () => !processes.some(isRunning));
    // Not polled: once the last process has ended, nobody is left who could still release the
    // device.
    expect(state()).toBe(IDLE);
});
