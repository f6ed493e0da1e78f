/*
 * Drives the BACnet/SC Certificates page against a played controller through adding an issuer,
 * replacing the operational certificate and removing an issuer. The first test moves one device
 * from Earlier CA to Next CA and asks a played hub after the steps whether it admits the
 * credentials that the device then holds. Its steps build on each other: the new issuer must be on
 * the device before a certificate from it, and the old one can go only afterwards. The second test
 * interrupts a replacement with a restart and finishes it with the certificate signed before.
 */
import { X509Certificate } from 'node:crypto';
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { tsharkDecode } from '../../src/Platform/BACnetStack/testing/Tshark';
import { CertificateAuthority, CredentialsOf, PlayedFile, PlayedHub, SecureController } from '../site';
import { canIsolate, StartProgram } from '.';
import { OpenCommands } from './CommandsWindow';

/**
 * The end of the first test looks for this text in the program's files and in what the page
 * showed. It has to be a text that would not occur there for another reason.
 */
const PASSWORD = 'kein Wort davon';

it.runIf(canIsolate)(
    'takes a small controller to another authority, and it comes back to its hub after each step of the way',
    async () => {
        const folder = mkdtempSync(join(tmpdir(), 'authorities-'));
        const [earlier, next] = ['Earlier CA', 'Next CA'].map(name => new CertificateAuthority(join(folder, name), name)) as [
            CertificateAuthority,
            CertificateAuthority,
        ];
        const trusted = join(folder, 'trusted.pem');
        // Both authorities go into one PEM file. A hub that is given this file as its authority
        // accepts the device under its earlier certificate as well as under the next one.
        for (const { certificate } of [earlier, next]) appendFileSync(trusted, readFileSync(certificate));
        const hub = new PlayedHub({ host: '127.0.0.1' }, { ...earlier.issue('Hub'), authority: trusted });
        await hub.start();
        onTestFinished(() => {
            hub.die();
            rmSync(folder, { recursive: true });
        });

        // The log is set to its most talkative level, so that the search for the password at the
        // end covers as much output as possible.
        const program = await StartProgram({
            devices: [SecureController(7, earlier, { password: PASSWORD })],
            environment: { LOG_LEVEL: 'silly' },
        });
        const { main, dialogs, site } = program;
        const device = site.device(7);
        const { page, open, press, type, chooseDevice, send } = await OpenCommands(program);
        const sees = (text: string | RegExp) => page.getByText(text).first().waitFor({ timeout: 60_000 });
        // The credentials are read from the device at each call, so the answer reflects what the
        // last procedure left there.
        const isAdmitted = () => hub.admits(CredentialsOf(device));
        const [earlierFile, nextFile] = [earlier, next].map(({ certificate }, index) =>
            program.file(`ca-${index}.pem`, readFileSync(certificate)),
        ) as [string, string];
        // The answer must be set before the click, because the click opens the file dialog that
        // takes it. Waiting for the path to appear makes sure the choice has reached the page
        // before the next step.
        const choose = async (label: string, path: string) => {
            dialogs.answer(path);
            await page.getByLabel(label, { exact: true }).click();
            await sees(path);
        };
        const onPage = async () => {
            await open('BACnet/SC Certificates');
            await chooseDevice(7);
        };
        const shown: string[] = [];
        // The raw view is collected at the end of each run, since the final search for the
        // password covers the screen as well as the files.
        const end = async (text: string) => {
            await sees(text);
            await press('View raw');
            shown.push(await main.locator('body').innerText());
            await press('Hide raw');
        };
        /** The password comes last: by then the certificate is written, or taken away. */
        const endHalfway = async () => {
            await page.locator('.news').getByText('Not all written').waitFor({ timeout: 60_000 });
            await end('The device holds the change');
        };
        const DONE = 'Done. The device was reinitialized with the change.';

        await send(); // a Who-Is
        await onPage();
        // Losses are switched on for this first procedure alone. It has to reach Done in spite of
        // them, and the setting is cleared before the replacement begins.
        device.traits.loseEvery = 12;
        await type({ 'Target Network Port': '1', Password: PASSWORD });
        // One issuer is given as DER and the other as PEM, so the page has to read both forms.
        await choose('Current issuer certificate', program.file('ca.der', new X509Certificate(readFileSync(earlierFile)).raw));
        await choose('New issuer certificate', nextFile);
        await press('Start');
        await end(DONE);
        device.traits.loseEvery = undefined;
        // Adding an issuer leaves the earlier one in place. The device now holds two, and its old
        // certificate still gets it into the hub.
        expect([CredentialsOf(device).ca.length, await isAdmitted()]).toEqual([2, true]);

        await page.getByText('Replace operational certificate', { exact: true }).click();
        // The wrong password does not stop the run at the start. It shows after the signed
        // certificate has been written, which is why this run ends halfway further down.
        await type({ Password: 'wrong' });
        await press('Start');
        await sees('Waiting for the signed certificate.');
        await open('Who-Is');
        await onPage();
        await sees('Waiting for the signed certificate.');
        const request = await page.getByText('BEGIN CERTIFICATE REQUEST').innerText();
        next.sign(program.file('request.csr', request), join(folder, 'signed.pem'));
        // Next CA's own certificate comes from a trusted issuer but holds another key than the
        // request, so it must be turned down for the key.
        dialogs.answer(nextFile);
        await press('Choose signed certificate');
        await sees("This certificate wasn't made from the device's signing request");
        // Here the key is right and the issuer is wrong: a third authority signs the device's real
        // request. The run keeps waiting after both refusals, and the proper certificate can still
        // be chosen.
        new CertificateAuthority(join(folder, 'Stranger')).sign(program.file('request.csr'), join(folder, 'foreign.pem'));
        dialogs.answer(program.file('foreign.pem', readFileSync(join(folder, 'foreign.pem'))));
        await press('Choose signed certificate');
        await sees('This certificate leads to no issuer that the device trusts (CN=Earlier CA; CN=Next CA).');
        dialogs.answer(program.file('signed.pem', readFileSync(join(folder, 'signed.pem'))));
        await press('Choose signed certificate');
        await endHalfway();
        // The same certificate again: the device has kept its key.
        await type({ 'Target Network Port': '1', Password: PASSWORD });
        await press('Start');
        await sees('Waiting for the signed certificate.');
        dialogs.answer(program.file('signed.pem'));
        await press('Choose signed certificate');
        await end(DONE);
        expect(await isAdmitted()).toBe(true);

        hub.die();
        // The hub now trusts Next CA alone and shows a certificate from it. Admission therefore
        // requires that the device's new certificate is in use.
        await hub.start({ ...next.issue('Hub'), authority: next.certificate });
        expect(await isAdmitted()).toBe(true);
        await page.getByText('Remove issuer', { exact: true }).click();
        await type({ 'Target Network Port': '1', Password: 'wrong' });
        // The certificate chosen here names the issuer that stays. With Next CA chosen, it is
        // Earlier CA that gets removed.
        await choose('Current issuer certificate', nextFile);
        await press('Start');
        await endHalfway();
        await sees(/password-failure/i);
        await type({ Password: PASSWORD });
        await press('Start');
        await end(DONE);
        expect([CredentialsOf(device).ca.length, await isAdmitted()]).toEqual([1, true]);
        hub.die();
        // This hub trusts both authorities but shows a certificate from Earlier CA. A refusal can
        // thus come only from the device, which no longer holds that issuer.
        await hub.start({ ...earlier.issue('Hub'), authority: trusted });
        expect(await isAdmitted()).toBe(false);

        await page.getByText('Replace operational certificate', { exact: true }).click();
        await press('Start');
        await sees('Waiting for the signed certificate.');
        await press('Cancel');
        await end('Cancelled. No certificate on the device was changed.');

        // The recorded frames are decoded a second time by tshark, so that malformed traffic is
        // noticed even where the played device coped with it.
        const frames = site.heard.map(({ octets }) => ({ networkType: 0 as const, octets }));
        expect(tsharkDecode(frames).flatMap(({ complaints }) => complaints)).toEqual([]);
        // The program is quit before its documents are read, so that the search sees them in their
        // final state.
        await program.quit();
        // The capture holds what was on the wire.
        const files = readdirSync(program.documents, { recursive: true, withFileTypes: true })
            .filter(entry => entry.isFile() && !entry.name.endsWith('.pcap'))
            .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'));
        expect([...files, ...shown].join()).not.toContain(PASSWORD);
        expect(program.consoleProblems).toEqual([]);
    },
    300_000,
);

it.runIf(canIsolate)(
    'makes no other key pair while a certificate is on its way, also after a restart',
    async () => {
        const folder = mkdtempSync(join(tmpdir(), 'authority-'));
        onTestFinished(() => rmSync(folder, { recursive: true }));
        const [authority, next] = ['Site CA', 'Next CA'].map(name => new CertificateAuthority(join(folder, name), name)) as [
            CertificateAuthority,
            CertificateAuthority,
        ];
        const program = await StartProgram({ devices: [SecureController(7, authority)] });
        // Screenshots are taken only when LOOK names a folder. Without it the call does nothing,
        // and the test runs the same.
        const look = async (name: string) => {
            if (process.env.LOOK) await program.screenshot(`${process.env.LOOK}/${name}.png`, { size: [1366, 900] });
        };
        // The steps are bundled because the page must be opened again after the restart. The
        // Who-Is comes before the device is chosen.
        const openPage = async () => {
            const commands = await OpenCommands(program);
            await commands.send(); // a Who-Is
            await commands.open('BACnet/SC Certificates');
            await commands.chooseDevice(7);
            const choose = (text: string) => commands.page.getByText(text, { exact: true }).click();
            const sees = (text: string) => commands.page.getByText(text).first().waitFor({ timeout: 60_000 });
            return { ...commands, choose, sees };
        };
        const first = await openPage();
        await first.choose('Replace operational certificate');
        await first.type({ 'Target Network Port': '1', Password: 'geheim' });
        await first.sees('Generate a new key pair first');
        await first.press('Start');
        await first.sees('Waiting for the signed certificate.');
        const request = await first.page.getByText('BEGIN CERTIFICATE REQUEST').innerText();
        authority.sign(program.file('request.csr', request), join(folder, 'signed.pem'));
        // Both certificates come from the same request and the same authority. This one differs in
        // being limited to servers, so its refusal later can be due to the purpose alone.
        authority.sign(program.file('request.csr'), join(folder, 'web.pem'), { extensions: ['extendedKeyUsage=serverAuth'] });
        await program.restart();

        const second = await openPage();
        await second.choose('Replace operational certificate');
        await second.sees("The last run wasn't finished.");
        await look('request-waits');
        await second.type({ 'Target Network Port': '1', Password: 'geheim' });
        await second.press('Start');
        await second.sees('Waiting for the signed certificate.');
        program.dialogs.answer(program.file('web.pem', readFileSync(join(folder, 'web.pem'))));
        await second.press('Choose signed certificate');
        await second.sees("This certificate isn't for clients");
        await look('for-servers');
        // This certificate was signed before the restart. It fits only if the second run has kept
        // the device's key pair, because a new pair would make it foreign to the device.
        program.dialogs.answer(program.file('signed.pem', readFileSync(join(folder, 'signed.pem'))));
        await second.press('Choose signed certificate');
        await second.sees('Done. The device was reinitialized with the change.');
        await second.sees('Generate a new key pair first');
        const device = program.site.device(7);
        expect(CredentialsOf(device)).toMatchObject({ cert: readFileSync(join(folder, 'signed.pem')), key: expect.anything() });

        device.remove('file 4');
        // Next CA is put straight onto the device as file 4, without the procedure for adding an
        // issuer.
        device.add(PlayedFile(4, readFileSync(next.certificate)));
        await second.choose('Remove issuer');
        await second.type({ 'Target Network Port': '1', Password: 'geheim' });
        // Keeping Next CA would remove Site CA, from which the device's own certificate comes. The
        // run has to refuse, or the device would be left without the issuer of its own
        // certificate.
        program.dialogs.answer(program.file('next.pem', readFileSync(next.certificate)));
        await second.page.getByLabel('Current issuer certificate', { exact: true }).click();
        await second.sees('next.pem');
        await second.press('Start');
        await second.sees("The device's own certificate comes from the issuer that would be removed (CN=Site CA).");
        await look('issuer-stays');
        expect(program.consoleProblems).toEqual([]);
    },
    300_000,
);
