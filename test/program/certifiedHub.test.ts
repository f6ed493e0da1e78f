import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { CertificateAuthority, CredentialsOf, PutHubOn, SecureController } from '../site';
import { canIsolate, StartProgram, until } from '.';
import { OpenCommands } from './CommandsWindow';

const [HUB, CONTROLLER] = [1, 7] as const;
const DONE = 'Done. The device was reinitialized with the change.';

it.runIf(canIsolate)(
    'renews the hub that it works through, and takes the whole site to another authority in the order of the help',
    async () => {
        const folder = mkdtempSync(join(tmpdir(), 'next-authority-'));
        onTestFinished(() => rmSync(folder, { recursive: true }));
        const program = await StartProgram({ hubs: true, devices: [] });
        const { main, dialogs, site } = program;
        const { primary, failover, authority } = program.hubs!;
        const next = new CertificateAuthority(folder, 'Next CA');
        const look = async (name: string) => {
            if (process.env.LOOK) await program.screenshot(`${process.env.LOOK}/${name}.png`, { size: [1366, 900] });
        };
        failover.die();
        for (const instance of [HUB, CONTROLLER]) await site.add(SecureController(instance, authority));
        await PutHubOn(site.device(HUB), primary);

        const commands = await OpenCommands(program);
        const { page, open, press, type, chooseDevice, send } = commands;
        const sees = (text: string | RegExp) => page.getByText(text).first().waitFor({ timeout: 60_000 });
        const file = (name: string, path: string) => program.file(name, readFileSync(path));
        const [old, fresh] = [file('old.pem', authority.certificate), file('new.pem', next.certificate)];
        const isAdmitted = () => until('the hub admits the controller', () => !site.device(CONTROLLER).traits.silent, 10_000);
        const allJoin = async () => {
            await isAdmitted();
            await until('the program is at the hub', () => primary.nodes.size === 1, 60_000);
        };
        async function begin(instance: number, procedure: string): Promise<void> {
            await allJoin();
            await open('Who-Is');
            await send();
            await open('BACnet/SC Certificates');
            await chooseDevice(instance);
            await page.getByText(procedure, { exact: true }).click();
            await type({ 'Target Network Port': '1', Password: 'geheim' });
        }
        async function choose(label: string, path: string): Promise<void> {
            dialogs.answer(path);
            await page.getByLabel(label, { exact: true }).click();
            await sees(path);
        }
        async function replace(instance: number, by: CertificateAuthority, ...purposes: string[]): Promise<void> {
            await begin(instance, 'Replace operational certificate');
            await press('Start');
            await sees('Waiting for the signed certificate.');
            await look(`waiting-${instance}`);
            const request = await page.getByText('BEGIN CERTIFICATE REQUEST').innerText();
            for (const purpose of purposes) {
                by.sign(program.file('request.csr', request), join(folder, 'own.pem'), {
                    extensions: [`extendedKeyUsage=${purpose}`],
                });
                dialogs.answer(file('signed.pem', join(folder, 'own.pem')));
                await press('Choose signed certificate');
                if (purpose !== purposes.at(-1)) await sees("This device is a hub, and the certificate isn't for servers");
                await look(`chosen-${instance}-${purpose}`);
            }
            await sees(DONE);
            await isAdmitted();
            await look(`done-${instance}`);
        }

        await replace(HUB, authority, 'clientAuth', 'clientAuth,serverAuth');
        for (const instance of [HUB, CONTROLLER]) {
            await begin(instance, 'Add issuer');
            await choose('Current issuer certificate', old);
            await choose('New issuer certificate', fresh);
            await press('Start');
            await sees(DONE);
        }
        await replace(CONTROLLER, next, 'clientAuth,serverAuth');
        await replace(HUB, next, 'clientAuth,serverAuth');
        await sees('this computer now needs the certificate of its new authority too (CN=Next CA)');
        await look('hub-lost');

        const own = next.issue('Brindor');
        await main.getByRole('toolbar').getByRole('button', { name: 'Connect' }).click();
        const dialog = main.getByRole('dialog', { name: 'Connect to a BACnet network' });
        for (const [label, path] of Object.entries({
            'Issuer (CA) certificate': next.certificate,
            "This Brindor's certificate": own.certificate,
            'Private key': own.key,
        })) {
            dialogs.answer(file(`own-${basename(path)}`, path));
            await dialog.getByRole('button', { name: label }).click();
            await dialog.getByText(`own-${basename(path)}`).waitFor();
        }
        await look('connect-page');
        await dialog.locator('button[type=submit]').click();
        await dialog.waitFor({ state: 'detached' });
        for (const instance of [CONTROLLER, HUB]) {
            await begin(instance, 'Remove issuer');
            await choose('Current issuer certificate', fresh);
            await press('Start');
            await sees(DONE);
        }
        await allJoin();
        await look('all-done');
        expect([HUB, CONTROLLER].map(instance => CredentialsOf(site.device(instance)).ca)).toEqual(
            Array(2).fill([readFileSync(next.certificate)]),
        );
        expect(program.consoleProblems).toEqual([]);
    },
    400_000,
);
