/*
 * Changes the certificates of a site whose hub runs on one of its own devices, so that the program
 * works through the very connection it is changing. openCertificates bundles the steps on the page
 * for both tests, and its begin() waits until the program is back at the hub before a procedure
 * starts. The first test moves hub, controller and program to another authority without losing the
 * controller. The second starts with an expired hub certificate and renews it while the program's
 * check is turned off.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { CertificateAuthority, CredentialsOf, PlayedFile, PutHubOn, SecureController } from '../site';
import { canIsolate, StartProgram, until, type Driver } from '.';
import { OpenCommands } from './CommandsWindow';

const [HUB, CONTROLLER] = [1, 7] as const;
const DONE = 'Done. The device was reinitialized with the change.';
/**
 * The hub accepts connections as a server, so its certificate needs serverAuth besides clientAuth.
 * With clientAuth alone the page refuses it.
 */
const FOR_BOTH = 'clientAuth,serverAuth';

function temporaryFolder(): string {
    const folder = mkdtempSync(join(tmpdir(), 'certified-hub-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    return folder;
}

/**
 * Without LOOK in the environment no screenshot is taken, so the calls between the steps have no
 * effect on the test.
 */
const lookAt = (program: Driver) => async (name: string) => {
    if (process.env.LOOK) await program.screenshot(`${process.env.LOOK}/${name}.png`, { size: [1366, 900] });
};

/** The certificates of a site whose hub is one of its devices, as their owner changes them. */
async function openCertificates(program: Driver, folder: string) {
    const { dialogs, site } = program;
    const { primary } = program.hubs!;
    const look = lookAt(program);
    const { page, open, press, type, chooseDevice, send } = await OpenCommands(program);
    const sees = (text: string | RegExp) => page.getByText(text).first().waitFor({ timeout: 60_000 });
    const file = (name: string, path: string) => program.file(name, readFileSync(path));
    // The controller counts as admitted once it is no longer silent. This is polled for up to 10
    // seconds, since a change at the hub or at the device may interrupt it.
    const isAdmitted = () => until('the hub admits the controller', () => !site.device(CONTROLLER).traits.silent, 10_000);
    /** The hub has taken it up too, where it is the hub's. */
    const isDone = async () => {
        await sees(DONE);
        await isAdmitted();
    };
    // The played devices are not counted among the nodes of the primary hub, so exactly one node
    // means that the program itself is there.
    const isJoined = () => until('the program is at the hub', () => primary.nodes.size === 1, 60_000);
    async function begin(instance: number, procedure: string): Promise<void> {
        // The procedure before may have reinitialized the hub, which cuts the program off. A
        // Who-Is sent before it is back would reach nobody.
        await isJoined();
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
    // The purposes are tried in order on one and the same request, and all but the last must be
    // refused. With 'clientAuth' and then FOR_BOTH, the first is turned down as not for servers
    // and the second finishes the run. At least one purpose is needed, or the run would wait for a
    // certificate that doesn't come.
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
        await isDone();
        await look(`done-${instance}`);
    }
    return { press, sees, file, isAdmitted, isDone, isJoined, begin, choose, replace };
}

it.runIf(canIsolate)(
    'renews the hub that it works through, and takes the whole site to another authority in the order of the help',
    async () => {
        const folder = temporaryFolder();
        const program = await StartProgram({ hubs: true, devices: [] });
        const { main, dialogs, site } = program;
        const { primary, failover, authority } = program.hubs!;
        const next = new CertificateAuthority(folder, 'Next CA');
        const look = lookAt(program);
        // With the failover hub gone, the program and the controller depend on the primary one,
        // whose certificate is about to be changed.
        failover.die();
        for (const instance of [HUB, CONTROLLER]) await site.add(SecureController(instance, authority));
        // From here on the primary hub goes by the credentials of device 1, so a procedure on that
        // device changes the hub itself.
        await PutHubOn(site.device(HUB), primary);

        const { press, sees, file, isAdmitted, isDone, isJoined, begin, choose, replace } = await openCertificates(
            program,
            folder,
        );
        const [old, fresh] = [file('old.pem', authority.certificate), file('new.pem', next.certificate)];

        await replace(HUB, authority, 'clientAuth', FOR_BOTH);
        // Both devices learn the new issuer before either gets a certificate from it. Otherwise
        // hub and controller would stop trusting each other as soon as the first of them changed.
        for (const instance of [HUB, CONTROLLER]) {
            await begin(instance, 'Add issuer');
            await choose('Current issuer certificate', old);
            await choose('New issuer certificate', fresh);
            await press('Start');
            await isDone();
        }
        await replace(CONTROLLER, next, FOR_BOTH);
        await begin(CONTROLLER, 'Remove issuer');
        // The chosen certificate is the one that stays, so this would remove Test CA. The hub
        // still shows a certificate from Test CA, and the controller would no longer accept it, so
        // the run must refuse.
        await choose('Current issuer certificate', fresh);
        await press('Start');
        await sees("The hub's certificate comes from the issuer that would be removed (CN=Test CA)");
        await look('hub-first');
        // The refusal must have left the controller as it was, still admitted by the hub.
        await isAdmitted();
        // The hub now shows a certificate from Next CA, which the program does not trust yet. The
        // page has to say that the Connect page comes next.
        await replace(HUB, next, FOR_BOTH);
        await sees("choose the certificate of the hub's new authority (CN=Next CA) under Connect");
        await look('hub-lost');

        // The program gets a certificate from Next CA as well, not just the issuer. It needs one
        // that the hub still accepts when Test CA is removed below.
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
        // Test CA can go now, because hub, controller and program have all moved to certificates
        // from Next CA.
        for (const instance of [CONTROLLER, HUB]) {
            await begin(instance, 'Remove issuer');
            await choose('Current issuer certificate', fresh);
            await press('Start');
            await isDone();
        }
        await isJoined();
        await look('all-done');
        // Both devices must end with exactly one issuer, and it must be Next CA byte for byte.
        expect([HUB, CONTROLLER].map(instance => CredentialsOf(site.device(instance)).ca)).toEqual(
            Array(2).fill([readFileSync(next.certificate)]),
        );
        expect(program.consoleProblems).toEqual([]);
    },
    400_000,
);

it.runIf(canIsolate)(
    'renews the certificate of a hub that has expired, by what the Connect page says',
    async () => {
        const folder = temporaryFolder();
        const program = await StartProgram({ hubs: true, devices: [] });
        const { main, site } = program;
        const { primary, failover, authority, certificates } = program.hubs!;
        const look = lookAt(program);
        await until('the program has joined', () => primary.nodes.size === 1); // or the Connect page opens by itself
        for (const instance of [HUB, CONTROLLER]) await site.add(SecureController(instance, authority));
        const hub = site.device(HUB);
        const [key] = hub.traits.securePort!.keys;
        const old = join(folder, 'old.pem');
        // The request lying beside the device's key is signed again, with a validity that ended in
        // the past. The expired certificate thus still belongs to the key on the device.
        authority.sign(key!.replace(/key$/, 'csr'), old, { from: -9, to: -2 });
        hub.remove('file 1');
        hub.add(PlayedFile(1, readFileSync(old)));
        failover.die();
        // The failover hub gets an expired certificate too, so the program can't get round the
        // problem by going there. The issued certificate and key are spread last and replace those
        // in certificates.
        await failover.start({ ...certificates, ...authority.issue('Old', { from: -9, to: -2 }) });
        await PutHubOn(hub, primary);

        const dialog = main.getByRole('dialog', { name: 'Connect to a BACnet network' });
        const openConnect = () => main.getByRole('toolbar').getByRole('button', { name: 'Connect' }).click();
        // The click flips the setting, so the same helper turns the check off before the renewal
        // and on again after it.
        const turnCheck = async () => {
            await dialog.getByRole('button', { name: /^Advanced/ }).click();
            await dialog.getByLabel("Check the hub's certificate").click();
        };
        const connect = async () => {
            await dialog.locator('button[type=submit]').click();
            await dialog.waitFor({ state: 'detached' });
        };
        await openConnect();
        await dialog.getByText('turn the check of the hub').first().waitFor({ timeout: 60_000 });
        await look('expired');
        await turnCheck();
        await look('unchecked');
        await connect();
        // The page is opened once the program is connected without the check, because the renewal
        // has to travel through the hub whose certificate has expired.
        const { replace, isJoined } = await openCertificates(program, folder);
        await replace(HUB, authority, FOR_BOTH);
        await openConnect();
        await turnCheck();
        await connect();
        // Joining with the check turned on again shows that the renewed certificate holds, and not
        // just that the check was skipped.
        await isJoined();
        await look('checked-again');
    },
    300_000,
);
