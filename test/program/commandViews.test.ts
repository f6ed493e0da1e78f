/*
 * Works the command pages that have a view of their own (backup and restore, subscriptions, test
 * sequences), then a write's read-back and the map of networks, in the running program against
 * simulated devices. Most tests begin with onPage, which fills the device tree and picks a device.
 * They then steer that device through its traits (password, delay, silence, a hook before each
 * request) and compare what the windows show with what the device holds or was asked. A trait
 * stays in force until it is changed, so the order of those assignments matters.
 */
import { existsSync, readFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { ContentOf, Refusal, Restorable, SmallBuilding } from '../site';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { OpenCommands } from './CommandsWindow';

/** With the site's devices in the tree, and one of them chosen on that page. */
async function onPage(program: Driver, title: string, instance: number) {
    // The first send goes out from the page that is open at the start. It has to come before
    // chooseDevice, which needs the device to be in the tree.
    const window = await OpenCommands(program);
    await window.send();
    await window.open(title);
    await window.chooseDevice(instance);
    return { ...window, sees: (text: string | RegExp) => window.page.getByText(text).first().waitFor() };
}

describe.runIf(canIsolate)('the pages with a view of their own', () => {
    it('back a device up, follow it across a change of page, and restore it', async () => {
        const program = await StartProgram({ devices: [Restorable(77)] });
        const { traits } = program.site.device(77);
        // The device wants a password that has not been typed yet, so the first backup below is
        // bound to fail on it.
        traits.password = 'open sesame';
        const { page, open, press, type, sees } = await onPage(program, 'Backup and Restore', 77);
        const file = program.file('backup.json');
        // The answer is laid ready before the button is pressed, because the dialog asks for it as
        // soon as it opens.
        const choose = async () => {
            program.dialogs.answer(file);
            await press('Choose…');
        };
        /** Beside Start, wherever the page is scrolled to. */
        const tells = (text: string | RegExp) => page.locator('.news').getByText(text).first().waitFor();
        await sees('Still needed: where to save the backup.');
        await choose();
        await press('Start backup');
        await tells('Failed');
        await tells(/the password is wrong/);

        // Slow enough to outlast the change of page.
        traits.delayMs = 200;
        // At 64 octets a chunk, the 20000 octets of the first file take 313 reads, enough to
        // cancel or to change the page while they run.
        await type({ Password: 'open sesame', 'Chunk size (bytes)': '64' });
        await press('Start backup');
        await tells(/^File 1 of 3, \d+%$/);
        await press('Cancel');
        await tells('Cancelled');
        // Cancelling still has to end the backup on the device, and must leave no partial file
        // behind.
        await sees('End backup was sent to the device.');
        expect(existsSync(file)).toBe(false);

        await press('Start backup');
        await tells('Running…');
        await open('Who-Is');
        await open('Backup and Restore');
        await tells(/^File 1 of 3, \d+%$/);
        await sees(/File 1 of 3 \(File 1\): \d+ of 20000 octets/);
        // Coming back must not leave the page scrolled down to the progress.
        expect(await page.evaluate(({ scrollTop }) => scrollTop)).toBe(0);
        traits.delayMs = 0;
        await sees(`Saved the backup to ${file}.`);
        await sees('100%');
        expect(await page.getByRole('button', { name: 'Send again' }).count()).toBe(0);
        await press('View in Activity Log');
        const log = program.main.getByRole('dialog', { name: 'Activity Log' });
        await log
            .getByRole('row', { name: /Atomic Read File/ })
            .first()
            .waitFor();
        await log.getByRole('button', { name: 'Close' }).click();

        // Buffer.from copies, so saved keeps the octets while the device's own content is
        // overwritten with zeros. The comparison at the end can then succeed only if the restore
        // wrote them back.
        const stream = ContentOf(program.site.device(77).object('file 1')) as Buffer;
        const saved = Buffer.from(stream);
        stream.fill(0);
        await page.getByText('Restore', { exact: true }).click();
        await choose();
        await type({ Password: 'open sesame' });
        await sees('Still needed: confirmation that the configuration will be replaced.');
        await page.getByText('I understand this replaces').click();
        traits.delayMs = 200;
        await press('Start restore');
        // Waits for a percentage that does not begin with 0. Something has been written by then,
        // which is why cancelling ends in 'Not all written' and not in 'Cancelled' as it did for
        // the backup.
        await tells(/^File 1 of 3, [1-9]/);
        await press('Cancel');
        await tells('Not all written');
        await tells(/^The device's files may be partly written/);

        traits.delayMs = 0;
        // The confirmation is given anew for the second restore.
        await page.getByText('I understand this replaces').click();
        await press('Start restore');
        await tells('Succeeded');
        expect(saved.equals(ContentOf(program.site.device(77).object('file 1')) as Buffer)).toBe(true);
        expect(program.log() + readFileSync(file, 'utf8')).not.toContain('open sesame');
        expect(program.consoleProblems).toEqual([]);
    });

    it('list a subscription with its time left, and cancel it on the device', async () => {
        const program = await StartProgram();
        const { page, press, type, send, sees } = await onPage(program, 'Subscribe COV', 1001);
        await type({ monitoredObjectType: 'Analog Input', monitoredObjectInstance: '1', lifetime: '600' });
        await send();
        // Enter opens the page, and presses nothing on it.
        await program.main.getByLabel('Filter commands').fill('COV Subscriptions');
        await program.main.keyboard.press('Enter');
        // A lifetime of 600 seconds shows as 9:59 down to 9:00 during its first minute. The
        // locator is evaluated again at each use, so the steps on this row have to be done within
        // that minute.
        const row = page.getByRole('row', { name: /Device 1001 at .* analog-input \(0\), 1 .* Active .* 9:\d\d 1, last/ });
        await row.waitFor();
        expect(await program.main.getByRole('complementary', { name: 'Command help' }).count()).toBe(0);
        await press('Help');
        await program.main.getByRole('complementary', { name: 'Command help' }).waitFor();
        // A row this low shows that the object's text is not broken over many lines.
        expect((await row.getByText('analog-input (0), 1').boundingBox())!.height).toBeLessThan(60);
        await row.getByRole('switch').click();
        await row.getByRole('switch', { checked: true }).waitFor();
        await press('Renew now');
        await sees('Renewed 1×');
        // The first press only changes the button into a question that names the number of
        // subscriptions; the second one cancels.
        await press('Cancel all');
        await press('Cancel 1 subscription(s)?');
        await sees('No subscriptions yet.');
        // The first subscription, the renewal and the cancellation make three. The switch in the
        // row sends nothing by itself.
        expect(program.site.asked('subscribeCov', 1001)).toHaveLength(3);
    });

    it('keep sent requests as a sequence, run it with its negative variants, and keep no password', async () => {
        const program = await StartProgram({ devices: [...SmallBuilding(), Restorable(77)] });
        program.site.device(77).traits.password = 'open sesame';
        const { main, dialogs } = program;
        const { page, open, press, type, send, sees, chooseDevice } = await onPage(program, 'Read Property', 1001);
        // Waits for the reply before adding, so that the step is kept together with an answer. The
        // first call creates the sequence, and the second adds to it under the name it was given,
        // 'Test sequence 1'.
        const keep = async (reply: string, sequence: string) => {
            await send();
            await page.locator('[data-status=sent]').getByText(reply).first().waitFor();
            await press('Add to sequence');
            await main.getByRole('menuitem', { name: sequence }).click();
        };
        await type({ 'Object type': 'Analog Input', 'Object instance': '1', Property: 'Present Value' });
        await press('Add to list');
        await keep('Present', 'New sequence');
        await open('Reinitialize Device');
        await chooseDevice(77);
        await type({ reinitializedStateOfDevice: 'Warm start', password: 'open sesame' });
        await keep('ACK', 'Test sequence 1');

        await open('Test Sequences');
        await press('Add negative variants');
        await press('Run');
        // The password was not kept with the step, so the run asks for it again.
        await main.getByLabel(/^Device 77 at/).fill('open sesame');
        await main.keyboard.press('Enter');
        // Two kept steps and three negative variants make the five.
        await sees('Last run: 5 passed, 0 failed');

        const [report, exported] = [program.file('report.md'), program.file('sequence.json')];
        // The order matters: the import reads the file that the export has just written.
        for (const [button, path, done] of [
            ['Save report…', report, `Saved to ${report}`],
            ['Export…', exported, `Saved to ${exported}`],
            ['Import…', exported, 'Imported 5 steps'],
        ] as const) {
            dialogs.answer(path);
            await press(button);
            await sees(done);
        }
        // The silent device holds the run at its first step, so Stop finds one of five steps begun
        // and four not run.
        program.site.device(1001).traits.silent = true;
        await press('Run');
        await main.getByLabel(/^Device 77 at/).press('Enter');
        await press('Stop');
        await sees('4 not run');

        // A negative variant passes when the device answers with the expected error, so this row
        // reads PASS although the request was refused.
        expect(readFileSync(report, 'utf8')).toContain('| error (unknownObject) | PASS | Got Error (object / unknownObject) |');
        expect(readFileSync(exported, 'utf8') + program.log()).not.toContain('open sesame');
        expect(program.consoleProblems).toEqual([]);
    });
});

it.runIf(canIsolate)("leaves a refusal to its card, and tells nothing of one of a write's read-back", async () => {
    const program = await StartProgram();
    const { type, send, sees, page } = await onPage(program, 'Write Property', 1001);
    const device = program.site.device(1001);
    await type({
        'Object type': 'Analog Value',
        'Object instance': '1',
        Property: 'Present Value',
        'Data type': 'Real',
        Value: '1',
    });
    // Resolves when the device is asked for property 85 and then refuses that read. Other requests
    // return early and are answered as usual. Resolving before the throw lets the test wait for
    // the read-back itself, and not for something on the screen.
    const read = new Promise<void>(resolve => {
        device.traits.before = ({ service, request }) => {
            if (service !== 'readProperty' || request.propertyIdentifier !== 85) return;
            resolve();
            throw new Refusal('property', 'read-access-denied');
        };
    });
    await send();
    await read;
    await sees('Sent');
    // The answer to a later request comes after that refusal.
    await type({ 'Object instance': '998' });
    await send();
    await page.getByText('Refused', { exact: true }).first().waitFor();
    // count does not wait, so an early look would find no drawer in any case. The refusal on the
    // card has to be seen first: by then a notice about the read-back would have had its chance to
    // appear.
    expect(await program.main.locator('.k-drawer').count()).toBe(0);
});

it.runIf(canIsolate)('maps the routers, and asks for the number of the local network from there', async () => {
    const { main, site, logged } = await StartProgram();
    await logged('BACnet network connected');
    await main.getByRole('button', { name: 'Networks', exact: true }).click();
    await main.getByRole('row', { name: `${site.device(2000).address} 2001` }).waitFor();
    await main.getByText('1 router, 1 network reached').waitFor();
    await main.getByRole('button', { name: "What is this network's number?" }).click();
    await main.getByRole('button', { name: 'Send request' }).click();
    // One matching frame is enough, since the program broadcasts others too, but that one must be
    // equal octet for octet, with nothing after it.
    await until('the question is broadcast', () =>
        site.heard.some(({ octets }) => Buffer.from(octets).toString('hex') === '810b0007018012'),
    );
});
