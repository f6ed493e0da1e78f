/*
 * Brings a program that is not yet connected to a secure hub by way of its Connect page, and
 * checks at the hub which certificate it really arrived with. The first test saves a request, lets
 * a test authority sign it, imports the response and repeats this for a renewal. The second feeds
 * the import with packages, folders, configurations and single files, then with faulty sets, and
 * finally hands the identity to a second program. The steps share one running program, so the
 * certificate must change from one import to the next for the check at the hub to mean anything.
 */
import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { buildBacnetScConfigurationText } from '../../src/Common/BacnetScConfiguration';
import { ReadZipEntries, WriteZip } from '../../src/PageServices/BacnetSc/Zip';
import { CertificateAuthority, type PlayedHub } from '../site';
import { canIsolate, StartProgram, until, type Driver } from '.';

/**
 * The same number is the program's own device instance and part of the paths in the packages. A
 * set filed under another number, such as 77, is reported as meant for another device.
 */
const INSTANCE = 1234;
const PASSWORD = 'kein Wort davon';
const Openssl = (...values: string[]) => execFileSync('openssl', values, { stdio: 'pipe' });
const NOT_CONNECTED = {
    hubs: true,
    instance: INSTANCE,
    settings: { network: { BACnetIP: { enabled: false }, BACnetSC: { enabled: true } } },
    environment: { LOG_LEVEL: 'silly' },
};

/**
 * Nodes are compared by the SHA-256 fingerprint of their certificate, not by name or address. This
 * shows that somebody is at the hub with this certificate, but not which program it is. The wait
 * lasts up to 30 seconds.
 */
function IsAtHub(hub: PlayedHub, certificate: string): Promise<true> {
    const { fingerprint256 } = new X509Certificate(readFileSync(certificate));
    const isThere = () => [...hub.nodes.values()].some(({ fingerprint }) => fingerprint === fingerprint256);
    return until(`${certificate} is at the hub`, isThere, 30_000) as Promise<true>;
}

/** The Connect page of a program at the hubs, worked as its user does. */
function AtHub(program: Driver) {
    const { dialogs, hubs } = program;
    const connect = () => program.main.getByRole('dialog', { name: 'Connect to a BACnet network' });
    const importing = () => program.main.getByRole('dialog', { name: 'Import BACnet/SC certificates' });
    // Several dialogs can hold a button of the same name, and the last match is taken. The exact
    // option matters for strings; a regular expression matches as it is written.
    const press = (name: string | RegExp) => program.main.getByRole('button', { name, exact: true }).last().click();
    return {
        connect,
        importing,
        press,
        async open(): Promise<void> {
            // An open dialog is left as it is, so that open() can be called without knowing
            // whether the page is showing.
            if (!(await connect().isVisible())) await program.main.getByRole('button', { name: 'Connect', exact: true }).click();
            await connect().waitFor();
        },
        async choose(path: string, button = 'Choose a file…'): Promise<void> {
            // The path must be waiting before the button opens the file dialog.
            dialogs.answer(path);
            await press(button);
        },
        async passesTest(): Promise<void> {
            await connect().getByText('The test has passed.').waitFor({ timeout: 30_000 });
        },
        async joinsWith(certificate: string): Promise<void> {
            // The button carries one of two names, depending on whether there is a connection
            // already. The arrival at the hub is awaited first, then the closing of the dialog.
            await press(/^(Connect|Apply and reconnect)$/);
            await IsAtHub(hubs!.primary, certificate);
            await connect().waitFor({ state: 'detached' });
        },
    };
}

/** What the authority makes of a request as it was saved. Both zips pass the eyes of another program. */
async function answer(program: Driver, authority: CertificateAuthority, zip: string, extra: Record<string, Uint8Array> = {}) {
    execFileSync('unzip', ['-t', zip]);
    const entries = await ReadZipEntries(readFileSync(zip));
    const files = await Promise.all(entries.map(async ({ read }) => (await read()).toString()));
    // What leaves for the authority must contain the request but no private key, in whatever entry
    // of the zip it might lie.
    expect(files.join()).not.toContain('PRIVATE KEY');
    const request = program.file(
        'request.pem',
        files.find(text => text.includes('BEGIN CERTIFICATE REQUEST')),
    );
    Openssl('req', '-verify', '-noout', '-in', request);
    // The file signed.pem is overwritten at each request. After a renewal, its path therefore
    // stands for the newest certificate, which is the one the callers look for at the hub.
    authority.sign(request, program.file('signed.pem'));
    // The response holds the issuer in one folder and the device's certificate under its instance
    // and port. The extra entries are spread last, so they can add a file or replace one of these
    // two.
    const response = await WriteZip({
        'set/issuer/iss-1.pem': readFileSync(authority.certificate),
        [`set/device-${INSTANCE}/port-1/opr-1.pem`]: readFileSync(program.file('signed.pem')),
        ...extra,
    });
    return program.file('response.zip', response);
}

describe.runIf(canIsolate)('certificates for the hub', () => {
    it('are requested, signed, imported and renewed, and lead to the hub now and after a restart', async () => {
        const program = await StartProgram(NOT_CONNECTED);
        const { primary, authority } = program.hubs!;
        const { connect, importing, press, open, choose, passesTest, joinsWith } = AtHub(program);
        // Each kept request has a folder with its private key. The renewal reads keys()[0] as an
        // argument, before the second request is made, so it gets the key of the first one.
        const keys = () => {
            const kept = join(program.documents, 'bacnet-sc-requests');
            return readdirSync(kept).map(folder => readFileSync(join(kept, folder, 'key-brindor.pem')));
        };
        // The text of the button also serves as the name of the zip, which keeps the first request
        // and the renewal in separate files.
        const request = async (button: string, extra?: Record<string, Uint8Array>) => {
            const zip = program.file(`${button}.zip`);
            await choose(zip, button);
            await connect().getByText(`Saved ${zip}`).waitFor();
            await press('Import the signed certificate');
            await choose(await answer(program, authority, zip, extra));
            await importing().getByLabel('Hub address', { exact: true }).fill(primary.uri);
            await press('Import and test');
            await passesTest();
            await connect().getByText('Certificate installed.').waitFor();
        };
        const panel = () => connect().getByText('Certificate from the Quorvane BACnet SC Certificate Authority').click();

        await panel();
        await request('Request a certificate');
        await joinsWith(program.file('signed.pem'));
        // After the restart nobody touches the Connect page. The program has to come back to the
        // hub with the installed certificate by itself.
        await program.restart();
        await IsAtHub(primary, program.file('signed.pem'));

        await open();
        await panel();
        // Last year's key lies beside the new certificate.
        await request('Request another certificate', { [`set/device-${INSTANCE}/port-1/key-1.pem`]: keys()[0]! });
        await joinsWith(program.file('signed.pem'));

        // The second line of a PEM file is the first line of the encoded key, below the header.
        // Searching for that one line finds the key even where a log breaks or indents the text.
        for (const key of keys()) expect(program.log()).not.toContain(key.toString().split('\n')[1]);
        expect(program.consoleProblems).toEqual([]);
    }, 300_000);

    it('are taken from whatever the user was given, and what speaks against them is said', async () => {
        const program = await StartProgram(NOT_CONNECTED);
        const { primary, authority } = program.hubs!;
        const { connect, importing, press, open, choose, passesTest, joinsWith } = AtHub(program);
        // An issued identity comes both as paths, which OpenSSL and the check at the hub need, and
        // as contents under the names that the packages use.
        const issue = (name: string, wish?: Parameters<CertificateAuthority['issue']>[1], by = authority) => {
            const { certificate, key } = by.issue(name, wish);
            return { certificate, key, files: { 'opr.pem': readFileSync(certificate), 'key.pem': readFileSync(key) } };
        };
        type Issued = ReturnType<typeof issue>;
        const zip = async (name: string, files: Record<string, Uint8Array>) => program.file(name, await WriteZip(files));
        const folder = (name: string, files: Record<string, string | Uint8Array>) => {
            mkdirSync(program.file(name));
            for (const [file, content] of Object.entries(files)) program.file(join(name, file), content);
            return program.file(name);
        };
        const der = (file: string) => new X509Certificate(readFileSync(file)).raw;
        // The container is written beside the certificate under the same name, with the ending
        // p12. It holds the certificate and its key but no issuer.
        const p12 = ({ certificate, key }: Issued, password: string) => {
            const path = certificate.replace(/pem$/, 'p12');
            Openssl('pkcs12', '-export', '-in', certificate, '-inkey', key, '-passout', `pass:${password}`, '-out', path);
            return readFileSync(path);
        };
        const encrypted = ({ key }: Issued) => {
            Openssl('pkcs8', '-topk8', '-in', key, '-passout', `pass:${PASSWORD}`, '-out', `${key}.encrypted`);
            return readFileSync(`${key}.encrypted`);
        };
        const ca = { 'ca.pem': readFileSync(authority.certificate) };
        // The instance is told by the path alone, for example a/device-12/port-1/opr.pem.
        const port = (instance: number, { files }: Issued) =>
            Object.fromEntries(Object.entries(files).map(([name, file]) => [`a/device-${instance}/port-1/${name}`, file]));
        const configuration = buildBacnetScConfigurationText({
            ...{ primaryHub: primary.uri, caCertificateFile: 'ca.pem' },
            ...{ clientCertificateFile: 'opr.pem', clientPrivateKeyFile: 'key.pem' },
        });
        // The channel names files under C:\certs, while the test puts them beside the XML. The
        // import has to find them there by their file names.
        const channel = `<BACnetSCConfigChannel><primaryHubURI>${primary.uri}</primaryHubURI>
            <OwnCertificateFile>C:\\certs\\me.p12</OwnCertificateFile>
            <HubCertificateFile>C:\\certs\\hub.cer</HubCertificateFile></BACnetSCConfigChannel>`;

        /** From the review of what was read to the hub. */
        const finish = async ({ certificate }: Pick<Issued, 'certificate'>, password?: string) => {
            const hub = importing().getByLabel('Hub address', { exact: true });
            await importing().getByLabel('Save as').waitFor();
            // The address is filled in only where the source gave none. An address that was read
            // from a configuration stays, so that the test of the connection uses it.
            if ((await hub.inputValue()) === '') await hub.fill(primary.uri);
            await press('Import and test');
            // The question for the password comes after the button for the test, so it can't be
            // answered earlier. Callers pass a password just for sources whose key is encrypted.
            if (password) {
                const prompt = program.main.getByRole('dialog', { name: 'Password of the private key' });
                await prompt.locator('input').fill(password);
                await prompt.getByRole('button', { name: 'Test', exact: true }).click();
            }
            await passesTest();
            await joinsWith(certificate);
        };
        const start = async () => {
            await open();
            await press('Import certificates');
        };

        const [one, two, three, four, five, six] = [
            issue('one', { algorithm: 'RSA' }),
            ...['two', 'three', 'four', 'five', 'six'].map(name => issue(name)),
        ] as [Issued, Issued, Issued, Issued, Issued, Issued];
        // The package holds sets for two devices, and the one for device 12 comes first. The
        // import must pick the set of its own instance, as the hub is then asked for the
        // certificate of 'one'.
        const several = { ...ca, ...port(12, two), ...port(INSTANCE, one) };
        // The folder mixes DER and PEM, and its names differ from those in the packages, so the
        // files have to be recognized by more than the usual names.
        const loose = { 'ca.cer': der(authority.certificate), 'own.der': der(two.certificate), 'k.pem': two.files['key.pem'] };
        const sources: [identity: Issued, path: string, password?: string][] = [
            [one, await zip('response.zip', several)],
            [two, folder('loose', loose)],
            [three, await zip('encrypted.zip', { ...ca, ...three.files, 'key.pem': encrypted(three) }), PASSWORD],
            [four, join(folder('plain', { ...ca, ...four.files, 'site.config': configuration }), 'site.config')],
            [
                five,
                join(
                    folder('channel', { 'site.xml': channel, 'me.p12': p12(five, PASSWORD), 'hub.cer': ca['ca.pem'] }),
                    'site.xml',
                ),
                PASSWORD,
            ],
        ];
        // Every source has an identity of its own. A connection left over from the round before
        // would show another fingerprint and could not pass for the new one.
        for (const [identity, path, password] of sources) {
            await start();
            await choose(path, path.endsWith('loose') ? 'Choose a folder…' : 'Choose a file…');
            await finish(identity, password);
        }

        await start();
        // The container has no issuer in it, so the import says so and needs the switch turned
        // before it goes on.
        await choose(program.file('alone.p12', p12(six, '')));
        await importing().getByText('No issuer (CA) certificate was found').waitFor();
        await importing().getByRole('switch').click();
        await finish(six);

        await start();
        await press('Start from scratch');
        await importing().getByLabel('Hub address', { exact: true }).fill(primary.uri);
        // This is the identity 'one' again, but the hub last saw 'six', so the arrival still
        // proves the change. The certificates are given as DER and the key as PEM.
        for (const [label, file] of [
            ['Issuer (CA) certificate', program.file('ca.der', der(authority.certificate))],
            ["This Brindor's certificate", program.file('own.der', der(one.certificate))],
            ['Private key', program.file('own.key', one.files['key.pem'])],
        ] as const) {
            program.dialogs.answer(file);
            await importing().getByLabel(label).click();
            await importing().getByText(basename(file), { exact: true }).waitFor();
        }
        await press('Continue');
        await finish(one);

        const stranger = new CertificateAuthority(program.file('stranger'), 'Another CA');
        // Both ends of the validity lie in the past, so the certificate is right in its key and
        // issuer and wrong in its time alone.
        const expired = issue('expired', { from: -9, to: -1 });
        // Each set has one fault. Test CA is added to all of them in the loop, so the missing
        // issuer does not hide the problem that is expected.
        const problems: [files: Record<string, Uint8Array>, problem: string][] = [
            [{ 'opr.pem': one.files['opr.pem'] }, 'No private key was found for this certificate.'],
            [{ ...one.files, 'key.pem': two.files['key.pem'] }, 'key.pem does not belong to this certificate.'],
            [issue('foreign', {}, stranger).files, 'This certificate is not signed by CN=Test CA.'],
            [expired.files, 'This certificate expired on'],
            [port(77, two), `The certificate is for device 77, but this Brindor is device ${INSTANCE}.`],
        ];
        await start();
        for (const [files, problem] of problems) {
            await choose(await zip('doubtful.zip', { ...ca, ...files }));
            await importing().getByText(problem).waitFor();
            // Going back returns to the choice of a file, so the sets are tried within one opening
            // of the import. Nothing is installed, and 'one' remains the identity that is packed
            // below.
            await press('Back');
        }
        await press('Cancel');

        // The identity goes to a colleague, whose own configuration then outlives the package.
        await press('Edit');
        const carried = program.file('carried.bacnetsc');
        await choose(carried, 'Save as a package…');
        await connect().getByText('carried.bacnetsc', { exact: true }).waitFor();
        execFileSync('unzip', ['-t', carried]);
        const colleague = await StartProgram({ ...NOT_CONNECTED, hubs: false, beside: program, instance: 1235 });
        const there = AtHub(colleague);
        const received = colleague.file('received.bacnetsc', readFileSync(carried));
        // The first program must be gone before the second connects. Both use the same
        // certificate, and IsAtHub compares fingerprints, so the first one's presence would
        // satisfy the check for the colleague.
        await program.quit();
        await there.choose(received, 'Choose a configuration');
        await there.joinsWith(one.certificate);
        const unpacked = () => readdirSync(join(colleague.home.folder, '.quorvane-bacnet-brindor', 'sc-packages'));
        // The received package is unpacked into a folder of its own, which stays as long as the
        // configuration inside it is in use.
        expect(unpacked()).toHaveLength(1);
        await there.open();
        await there.press('Edit');
        await there.choose(colleague.file('mine.config'), 'Save as…');
        await there.connect().getByText('The files of the package were copied beside the configuration').waitFor();
        await there.joinsWith(one.certificate);
        await colleague.restart();
        // The saved configuration has its files beside it. After the restart the unpacked package
        // is gone, and the program still reaches the hub.
        expect(unpacked()).toEqual([]);
        await IsAtHub(primary, one.certificate);

        for (const { log, consoleProblems } of [program, colleague]) {
            for (const secret of [PASSWORD, one.files['key.pem'].toString().split('\n')[1]!]) expect(log()).not.toContain(secret);
            expect(consoleProblems).toEqual([]);
        }
    }, 400_000);
});
