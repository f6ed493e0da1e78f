/*
 * Drives the whole program through its windows, with a simulated site on one side and local HTTP
 * services on the other, and judges it by the requests that those services received. The test is
 * one long sequence in which a stage leans on the state left by those before it: scan, monitoring
 * list, registration, sign-in, outage, restart, switching off. Counts of earlier pushes mark where
 * a stage begins, so the record of requests has to keep growing, across the restart as well.
 */
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { canIsolate, StartProgram, until } from '.';
import { ScanEnded, StartFullScan } from './Scanning';
import { REGISTRATION_SECRET } from './Services';

interface Envelope {
    _clientTime: string;
    data: Record<string, Record<string, { value: unknown }>>;
}

it.runIf(canIsolate)(
    'pushes what is switched on, catches up after an outage, goes on after a restart, and keeps its tokens to itself',
    async () => {
        const program = await StartProgram({ services: true, settings: { discoveryTimeout: 1 } });
        const { computer, site } = program;
        const services = program.services!;
        const button = (name: string) => program.main.getByRole('button', { name, exact: true });
        const card = (page: Page, name: string) => page.getByRole('article').filter({ hasText: name });
        // Parses the whole record anew on each call, so an index taken earlier still points at the
        // same push later.
        const pushes = () => services.requestsTo('/api/telemetry').map(({ body }) => JSON.parse(String(body)) as Envelope);
        // Flattens the two levels of data to text: { a: { Occupied: { value: 1 } } } becomes
        // ['Occupied: 1']. Without an envelope the result is an empty list, which lets a poll
        // begin before the first push.
        const values = (envelope?: Envelope) =>
            Object.values(envelope?.data ?? {}).flatMap(objects =>
                Object.entries(objects).map(([name, { value }]) => `${name}: ${String(value)}`),
            );
        services.answer('/api/sites/register', { body: { siteId: 'plant', token: 'site-token' } });
        services.answer('/api/auth/session', { body: { sessionToken: 'session-token' } });
        services.answer('/api/sites', { body: { sites: [{ id: 'other', name: 'Elsewhere' }] } });
        services.answer('/api/telemetry', {});

        await StartFullScan(program);
        await ScanEnded(program);
        // Three objects are monitored but two are switched on below. Duct Pressure is the control:
        // the exact comparison of the pushed values fails if it is sent too.
        for (const name of ['Return Air Temp', 'Occupied', 'Duct Pressure']) {
            await program.main.getByRole('searchbox').first().fill(name);
            await program.main.getByRole('treeitem').filter({ hasText: name }).first().click({ button: 'right' });
            await program.main.getByRole('menuitem', { name: 'Add Object to Monitoring List' }).click();
        }
        const list = await program.page('MonitorList');
        await card(list, 'Duct Pressure').getByText('Cloud off').waitFor();
        await list.getByRole('button', { name: 'Cloud', exact: true }).click();
        await button('Register new site').click();
        await program.main.getByLabel('New site name').fill('Building A');
        await button('Register anonymous').click();
        await program.main.getByText('Building A (anonymous)').waitFor();
        for (const name of ['Return Air Temp', 'Occupied'])
            await card(list, name).getByRole('switch', { name: 'Start pushing to cloud' }).click();
        await expect.poll(() => values(pushes().at(-1)), { timeout: 20_000 }).toEqual(['Return_Air_Temp: 22.5', 'Occupied: 1']);

        await button('Sign in to localhost').click();
        await until('the browser is opened', () => program.opened().length > 0);
        const browse = async (address: string, ...more: string[]) => {
            const navigation = ['--header', 'Sec-Fetch-Mode: navigate', '--header', 'Sec-Fetch-Dest: document'];
            const [command, ...options] = computer.namespace.command('curl', '--silent', ...navigation, ...more, address);
            // It fails where a port of the range is closed.
            return promisify(execFile)(command, options).then(
                ({ stdout }) => stdout,
                ({ stdout }: { stdout: string }) => stdout,
            );
        };
        // A page that wants the values for itself has to try all ports.
        const stranger = browse('http://127.0.0.1:[32768-60999]/callback?token=strange', '--parallel', '--parallel-max', '200');
        expect(await stranger).toBe('Forbidden');
        // The port and the state are known from the address that the program opened in the
        // browser, and a callback that carries both is accepted.
        const { searchParams } = new URL(program.opened()[0]!);
        const callback = `http://127.0.0.1:${searchParams.get('port')}/callback?token=login-token&state=${searchParams.get('state')}`;
        expect(await browse(callback)).toContain('You can close this browser tab');
        await program.main.getByText('Signed in').waitFor();
        await program.main.getByRole('combobox').click();
        await program.main.getByRole('option', { name: 'Elsewhere — not registered on this computer' }).waitFor();
        await program.main.keyboard.press('Escape');

        services.goAway();
        const delivered = pushes().length;
        // Counts the message in the log: two occurrences split the text into three pieces, less
        // one is 2.
        const failures = () => program.log().split('Telemetry push network failure, buffering').length - 1;
        await until('two uploads wait', () => failures() === 2, 40_000);
        await list.getByText("The values can't be delivered, and are kept to be sent later").waitFor();
        // A value that changes during the outage tells the newest upload from the two that wait.
        site.device(1001).object('analog-input 2').set('present-value', 30.5);
        await card(list, 'Return Air Temp').getByText('30.5').waitFor();
        await services.comeBack();
        await until('all have arrived', () => pushes().length >= delivered + 3, 30_000);
        // The newest upload is expected first and the two kept ones after it. Arrivals C, A, B are
        // put back as A, B, C, which must equal their own sorted set: the kept ones come oldest
        // first, and no time occurs twice.
        const [latest, ...waited] = pushes().slice(delivered, delivered + 3);
        expect(values(latest)).toContain('Return_Air_Temp: 30.5');
        const times = [...waited, latest!].map(({ _clientTime }) => _clientTime);
        expect(times).toEqual([...new Set(times)].sort());

        await program.restart();
        const before = pushes().length;
        await button('Monitor List').click();
        await card(await program.page('MonitorList'), 'Return Air Temp')
            .getByText('Pushing')
            .waitFor();
        await until('it is pushed again', () => pushes().length > before, 30_000);
        // The token was issued before the restart, so the program must have kept it, though the
        // check below wants it readable in neither the file nor the log.
        expect(services.requests.at(-1)?.headers.authorization).toBe('Bearer site-token');
        const file = readFileSync(join(program.documents, 'push_to_cloud.json'), 'utf8');
        for (const secret of ['site-token', 'session-token', 'login-token', REGISTRATION_SECRET])
            expect(file + program.log(), secret).not.toContain(secret);

        await button('Settings').click();
        await program.main.locator('.k-nav-item').filter({ hasText: 'Push to Cloud' }).click();
        await program.main.getByRole('switch', { name: 'Enabled' }).click();
        await card(await program.page('MonitorList'), 'Return Air Temp')
            .getByText('Cloud off')
            .waitFor();
        // Compared as text with _clientTime, which works because ISO times in UTC sort in order of
        // time. A push stamped before this moment is not counted.
        const switchedOff = new Date().toISOString();
        await new Promise(resolve => setTimeout(resolve, 11_000));
        // One may have been on its way.
        expect(pushes().filter(({ _clientTime }) => _clientTime > switchedOff)).toEqual([]);
        expect(program.consoleProblems).toEqual([]);
    },
    300_000,
);
