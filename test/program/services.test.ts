/*
 * Drives the whole program end to end, once with played web services and once with none. With
 * services it is offered an update, scans, sends feedback and quits, and the requests the services
 * received are then inspected. Without them it is restarted under a packet capture while a test
 * presses what would reach outside, and the capture has to stay empty until the test sends a
 * question of its own. The capture is bound to the program's network namespace, so the program has
 * to be started before the watcher.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { gunzipSync } from 'node:zlib';
import { expect, it, onTestFinished } from 'vitest';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { ScanEnded, StartFullScan } from './Scanning';
import { isSigned, SIGNING_KEY } from './Services';

/** Questions for names and connections to other computers, one line each. */
async function watchInternet({ computer }: Driver): Promise<() => string> {
    // The ports are those of DNS, mDNS and LLMNR, counted on loopback too. TCP counts only beyond
    // loopback, so the program's connections within its own computer don't show up.
    const filter = 'port 53 or port 5353 or port 5355 or (tcp and not net 127.0.0.0/8 and not host ::1)';
    // `-l` flushes after each packet; without it a line could sit in tshark's buffer while a test
    // looks at an empty text.
    const [file, ...options] = computer.namespace.command('tshark', '-l', '-i', 'any', '-f', filter);
    const watcher = spawn(file, options);
    onTestFinished(() => void watcher.kill());
    let seen = '';
    watcher.stdout.on('data', text => (seen += String(text)));
    // Nothing may go on before the capture is announced, as packets sent earlier would be missed.
    await once(watcher.stderr, 'data'); // "Capturing on 'any'"
    // A function, because `seen` goes on growing after the return; the string itself would stay as
    // it is now.
    return () => seen;
}

async function openPage({ main }: Driver, name: string) {
    const dialog = main.getByRole('dialog', { name: 'Settings' });
    // The dialog may still be open from an earlier call, so calls can follow one another without
    // closing it.
    if (!(await dialog.isVisible())) await main.getByRole('button', { name: 'Settings', exact: true }).click();
    await dialog.locator('.k-nav-item').filter({ hasText: name }).click();
    return dialog;
}

it.runIf(canIsolate)(
    'tells of a newer version once, takes feedback as it was typed, and leaves a record of the session without addresses',
    async () => {
        const program = await StartProgram({
            services: played => {
                const url = `${played.address}/brindor.AppImage`;
                played.answer('/releases/latest', { body: { version: '99.1.0', url } });
                played.answer('/telemetry', { body: { ok: true } });
            },
        });
        const services = program.services!;
        await program.main.getByRole('button', { name: 'Open notifications (1)' }).click();
        await program.main.getByText('Quorvane BACnet Brindor 99.1.0 is available.').first().waitFor();
        await program.main.getByRole('button', { name: 'Download' }).click();
        await until('the link is handed on', () => program.opened().length > 0);
        expect(program.opened()).toEqual([`${services.address}/brindor.AppImage`]);
        await program.main.getByRole('button', { name: 'Open notifications (0)' }).waitFor();

        await StartFullScan(program);
        await ScanEnded(program);
        // Umlauts, markup, a line break and quotes would each come out changed if the text were
        // escaped or encoded wrongly on its way.
        const comments = 'Größe <b>5</b>\n"quoted"';
        const page = await openPage(program, 'Contact us');
        await page.getByLabel('Comments', { exact: true }).fill(comments);
        // The failing answer isn't even JSON. The comments are filled in only once, so the second
        // submit also shows that the form kept them.
        services.answer('/feedback', { status: 503, body: '<html>later</html>' });
        await page.getByRole('button', { name: 'Submit Feedback' }).click();
        await page.getByText('Feedback submission failed. Please retry or email').waitFor();
        services.answer('/feedback', { body: { ok: true } });
        await page.getByRole('button', { name: 'Submit Feedback' }).click();
        await page.getByText('Feedback submitted successfully. Thank you.').waitFor();
        await program.main.keyboard.press('Control+q');
        await program.main.getByRole('button', { name: 'Skip and Exit' }).click();
        expect(await program.process.ended).toBe(0);

        // The first request is the one answered with 503, so the second is examined. The process
        // has ended by now, and nothing can be added to either list.
        const [, feedback] = services.requestsTo('/feedback');
        const [session, ...others] = services.requestsTo('/telemetry');
        expect([isSigned(feedback!), isSigned(session!), others]).toEqual([true, true, []]);
        expect((JSON.parse(String(feedback!.body)) as { message: string }).message).toContain(`Comments:\n${comments}\n`);
        // The addresses are searched for in the whole unpacked text, and so in fields that the
        // parsed type doesn't mention.
        const record = gunzipSync(session!.body).toString();
        const { event, devices } = JSON.parse(record) as { event: string; devices: Record<string, unknown>[] };
        expect(event).toBe('session_close');
        // The window tells what it knows from time to time: the record may lack what was read last.
        expect(devices.length).toBeGreaterThan(0);
        expect(record).not.toContain('10.47.');
        expect(program.log()).not.toContain(SIGNING_KEY);
    },
    240_000,
);

const UNNAMED = 'this build names no such service';

it.runIf(canIsolate)(
    'asks nobody on the internet for anything, whatever is pressed, unless the build names services',
    async () => {
        const program = await StartProgram();
        const seen = await watchInternet(program);
        // The watcher needs the namespace of a running program, but the start itself must be
        // watched as well, hence the restart.
        await program.restart();
        const press = async (page: string, role: 'button' | 'link', name: string) =>
            (await openPage(program, page)).getByRole(role, { name }).click();
        const reads = (text: string) => program.main.getByText(text).filter({ visible: true }).first().waitFor();
        await press('About', 'button', 'Check for Updates');
        await reads('Update check failed');
        await press('Contact us', 'button', 'Submit Feedback');
        await reads(`Please retry or email support@quorvane.invalid. Error: ${UNNAMED}`);
        await press('Push to Cloud', 'button', 'Sign in to cloud.quorvane.invalid');
        await reads(UNNAMED);
        // Each link leaves one notification, which makes the two counted below.
        for (const link of ['support@quorvane.invalid', 'Contact support']) await press('Contact us', 'link', link);
        await program.main.keyboard.press('Escape');
        await program.main.getByRole('button', { name: 'Open notifications (2)' }).click();
        await reads(`The address can't be opened: ${UNNAMED}`);
        expect([await program.quit(), program.opened()]).toEqual([0, []]);

        // A counter-check: the one line in the capture has to be this datagram. Without it, a
        // watcher that sees nothing at all would pass for a silent program.
        (await program.computer.namespace.bind('0.0.0.0', 0)).send('a question', 53, '10.47.0.1');
        await until('the watcher sees a question', () => seen().includes(' DNS '));
        expect(seen().trim().split('\n')).toHaveLength(1);
    },
    240_000,
);
