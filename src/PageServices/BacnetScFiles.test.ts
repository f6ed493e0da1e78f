/*
 * Drives the import, request, package and configuration services through the shell's channel, as a
 * page would, and checks both the answers and the files that they leave on the disk. The tests
 * share one temporary folder, two certificate authorities and one settings file that names the
 * identity in use. Sources lie below the "user" folder, which is registered as chosen. The home
 * folder changes before each test, so what one unpacks isn't there for the next.
 */
import { createPrivateKey, X509Certificate } from 'node:crypto';
import {
    existsSync,
    mkdirSync,
    mkdtempSync,
    readdirSync,
    readFileSync,
    rmSync,
    statSync,
    symlinkSync,
    writeFileSync,
} from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { zipSync } from 'fflate';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { Needs } from '../../test/Machine';
import { ListAllAsLinks } from '../../test/fakes/CloudFolder';
import { FakeProgram } from '../../test/fakes/Program';
import { CertificateAuthority, openssl, type Identity } from '../../test/site/CertificateAuthority';
import { buildBacnetScConfigurationText } from '../Common/BacnetScConfiguration';
import { pruneExtractedPackages } from '../Common/Host/BacnetScPackageFolders';
import { loggerObj } from '../Common/Host/Logger';
import { appPaths } from '../Common/Host/Paths';
import { Settings } from '../Common/Host/Settings';
import { MergeSettings } from '../Common/Settings';
import type {
    BacnetScImportDevice,
    BacnetScImportFindings,
    CertificateRequestFile,
    PendingCertificateRequest,
} from '../Common/Records/BacnetScImport';
import { CreateFile } from './BacnetSc/PrivateFiles';
import { ReadZipEntries, WriteZip } from './BacnetSc/Zip';
import { PageServiceChannel, type BacnetScPackageLoadResult, type PageServiceName } from './Contracts';
import { RegisterPageServices } from './PageServices';

const base = mkdtempSync(join(tmpdir(), 'sc-files-'));
/**
 * Builds a path below the temporary folder; nothing is created by it.
 */
const at = (...parts: string[]) => join(base, ...parts);
afterAll(() => rmSync(base, { recursive: true }));

/**
 * Its certificate is the issuer in the settings below, so what it signs belongs to the site in
 * use. What the stranger signs does not.
 */
const authority = new CertificateAuthority(at('authority'));
const stranger = new CertificateAuthority(at('stranger'), 'Another CA');
/**
 * "other" has the same issuer as "own" but another key, which lets a test tell a wrong key from a
 * wrong issuer.
 */
const [own, rsa, other] = [authority.issue('own'), authority.issue('rsa', { algorithm: 'RSA' }), authority.issue('other')];
const contentOf = (path: string) => readFileSync(path);
const modeOf = (path: string) => {
    Needs('rights of files by mode');
    // The mask drops the bits for the type of file: 0o100600 becomes 0o600.
    return statSync(path).mode & 0o777;
};

const identity = {
    caCertificateFile: authority.certificate,
    clientCertificateFile: own.certificate,
    clientPrivateKeyFile: own.key,
};
/**
 * They differ from HUB below, so a result shows whether a hub came from the settings or from the
 * request.
 */
const hubsInUse = { primaryHub: 'wss://10.0.0.7:4443', secondaryHub: 'wss://10.0.0.8:4443' };
// Settings is given this path a few lines down, so the file has to be there first.
writeFileSync(at('settings.json'), JSON.stringify({ network: { BACnetSC: { ...identity, ...hubsInUse } } }));
const { program, frontend } = FakeProgram();
mkdirSync(at('user'));
// What is read or packed must lie in a chosen folder or be known in another way, such as the
// identity in the settings. That is why the sources of the tests are written below "user".
RegisterPageServices(program.shell, new Settings(loggerObj, at('settings.json')), {
    chosen: new Set([at('user')]),
    findFolders: async () => ({}),
});
/**
 * The type is a plain cast; nothing checks that the answer has that shape.
 */
const ask = <T>(name: PageServiceName, sent?: unknown) =>
    program.shell.ask(frontend, PageServiceChannel(name), sent) as Promise<T>;

const HUB = 'wss://10.0.0.5:4443';
/**
 * The defaults cover two conversions: the name has characters that a folder's name can't keep, and
 * the second hub is a blank that has to end up empty.
 */
const choice = ({ id, defaultDeviceId }: BacnetScImportFindings, name = 'Site A / hub #1') => ({
    candidateId: id,
    deviceId: defaultDeviceId,
    name,
    primaryHub: HUB,
    secondaryHub: ' ',
    validateHubCertificate: true,
});
const saveImport = (findings: BacnetScImportFindings, name?: string) =>
    ask<{ folder: string; configFilePath: string }>('SaveBacnetScImport', choice(findings, name));
const load = (path: string) => ask<BacnetScPackageLoadResult>('LoadBacnetScConfiguration', { path });

/** Whether what a configuration names would open a connection. */
function isUsable({ parsedConfiguration: fields }: BacnetScPackageLoadResult): boolean {
    // The paths must lead to files that exist, so this also shows that the configuration names
    // them rightly. Dates of validity aren't looked at.
    const certificate = new X509Certificate(contentOf(fields.clientCertificateFile));
    const issuer = new X509Certificate(contentOf(fields.caCertificateFile));
    // The key must belong to the certificate, and the issuer must have signed it. Either one alone
    // would let a mixed-up set pass.
    return (
        certificate.checkPrivateKey(createPrivateKey(contentOf(fields.clientPrivateKeyFile))) &&
        certificate.verify(issuer.publicKey)
    );
}

async function writeZip(name: string, files: Record<string, string | Uint8Array>): Promise<string> {
    const path = at('user', name);
    writeFileSync(path, await WriteZip(files));
    return path;
}

let number = 0;
// The first test gets home-1, the second home-2. The folder itself isn't made here, so a test can
// tell from its absence that nothing was unpacked.
beforeEach(() => {
    number++;
    for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, at(`home-${number}`)); // where packages are unpacked
});

/** What an authority would send back for the saved request. */
async function answer({ request, zipHex }: CertificateRequestFile, extra: Record<string, Uint8Array> = {}) {
    const entries = await ReadZipEntries(Buffer.from(zipHex, 'hex'));
    const folder = 'cert1/device-1234/port-1/';
    const names = ['cert1/', 'cert1/device-1234/', folder, `${folder}csr-${request.name}.pem`, 'cert1/request-notes.txt'];
    // The order counts, and so do the entries for the folders themselves: the request has to be
    // the fourth one for the index below.
    expect(entries.map(({ name }) => name)).toEqual(names);
    const files = await Promise.all(entries.map(async ({ read }) => (await read()).toString()));
    // Looks through all entries, the notes too, as the archive is meant to be handed to somebody
    // else.
    expect(files.join()).not.toContain('PRIVATE KEY');
    // Entries 0 to 2 are folders, so 3 is the request.
    writeFileSync(at('request.pem'), files[3]!);
    // With "-verify", openssl checks the request's own signature, which shows that the public key
    // in it belongs to the key that signed it.
    expect(openssl('req', '-verify', '-noout', '-subject', '-in', at('request.pem'))).toContain('Brindor 1234');
    authority.sign(at('request.pem'), at('answer.pem'));
    // The answer brings no private key unless "extra" adds one. The import must find the key that
    // was kept with the request.
    return writeZip('response.zip', {
        'set/issuer/iss-1.pem': contentOf(authority.certificate),
        'set/device-1234/port-1/opr-brindor.pem': contentOf(at('answer.pem')),
        ...extra,
    });
}

test('a certificate is requested, signed, imported and renewed, and its key never leaves the computer', async () => {
    // -1 and 4194303 lie just outside the range at either end; the others are no whole number or
    // no number at all.
    for (const instance of [-1, 12.5, 4194303, null, '7'])
        await expect(ask('CreateBacnetScCertificateRequest', { instance })).rejects.toThrow('whole number from 0 to 4194302');
    const made = await ask<CertificateRequestFile>('CreateBacnetScCertificateRequest', { instance: 1234 });
    const { folder, keyFile } = made.request;
    // The folder can be entered by its owner alone, and the key in it has the same protection of
    // its own.
    expect([modeOf(folder), modeOf(keyFile)]).toEqual([0o700, 0o600]);
    expect(await ask('RebuildBacnetScCertificateRequest', { folder })).toMatchObject({ request: made.request });
    // A page can't have a request built from whatever folder it names; it must be one that holds a
    // kept request.
    await expect(ask('RebuildBacnetScCertificateRequest', { folder: '/' })).rejects.toThrow('no longer kept');

    const found = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path: await answer(made) });
    // The note names the request's folder, which tells the user where the key came from, as the
    // archive had none.
    expect(found).toMatchObject({ format: 'cari', problems: [], notes: [expect.stringContaining(folder)] });
    expect(found.devices).toMatchObject([
        {
            label: 'Device 1234 (port 1)',
            key: { encrypted: false },
            checks: { keyMatches: true, chainsToIssuer: true },
            problems: [],
        },
    ]);
    const keyText = contentOf(keyFile).toString().split('\n')[1]!;
    // What goes to the page may describe a key but not contain it, neither as text with its label
    // nor as a field of octets. The next line looks for the bare base64 as well.
    expect(JSON.stringify(found)).not.toMatch(/PRIVATE KEY|"bytes"/);
    expect(JSON.stringify(found)).not.toContain(keyText);

    const saved = await saveImport(found);
    // "Site A / hub #1" loses "/" and "#", which leaves two blanks before "hub". A run of blanks
    // becomes one hyphen, hence "Site-A-hub-1".
    expect(saved.folder).toBe(join(appPaths.PATH_DOCUMENTS_DIR, 'bacnet-sc', 'Site-A-hub-1'));
    expect([modeOf(saved.folder), modeOf(join(saved.folder, 'private-key.pem'))]).toEqual([0o700, 0o600]);
    const loaded = await load(saved.configFilePath);
    // The second hub was sent as a single blank and comes back empty, since saving trims it.
    expect(loaded.parsedConfiguration).toMatchObject({ primaryHub: HUB, secondaryHub: '', role: 'device' });
    expect(isUsable(loaded)).toBe(true);
    const listed = () => ask<PendingCertificateRequest[]>('ListBacnetScCertificateRequests');
    // Saving also marks the kept request as imported and records which configuration it went into.
    expect(await listed()).toMatchObject([{ folder, imported: { configFilePath: saved.configFilePath } }]);

    // Last year's key lies beside the new certificate.
    const renewed = await ask<CertificateRequestFile>('CreateBacnetScCertificateRequest', { instance: 1234 });
    // The newest request comes first, and the earlier one is kept beside it.
    expect(await listed()).toMatchObject([{ folder: renewed.request.folder }, { folder }]);
    // The old key doesn't fit the new certificate. keyMatches can be true below only if the import
    // passes it over for the key kept with the second request.
    const path = await answer(renewed, { 'set/device-1234/port-1/key-brindor.pem': contentOf(keyFile) });
    const again = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path });
    expect(again.devices).toMatchObject([{ checks: { keyMatches: true }, problems: [] }]);
    const second = await saveImport(again);
    // The name is taken by the first import, so the folder gets "-2" and the earlier one stays as
    // it was.
    expect(second.folder).toBe(`${saved.folder}-2`);
    expect(isUsable(await load(second.configFilePath))).toBe(true);

    const third = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path });
    // The dot at the end goes first, which leaves "Aux", and a device's name gets a hyphen behind
    // it.
    expect(basename((await saveImport(third, 'Aux.')).folder)).toBe('Aux-'); // Windows could open neither "Aux" nor "Aux."
});

/**
 * The number in the folder's name is what a device's instance is read from.
 */
const pem = ({ certificate, key }: Identity, device: number) => ({
    [`a/device-${device}/port-1/opr-x.pem`]: contentOf(certificate),
    [`a/device-${device}/port-1/key-x.pem`]: contentOf(key),
});

function fill(folder: string, files: Record<string, string | Uint8Array>): string {
    for (const [name, content] of Object.entries(files)) {
        // Names such as "deep/er/k.der" need their folders first. A folder that is there already
        // is kept, so repeated calls with one name add to it.
        mkdirSync(dirname(at('user', folder, name)), { recursive: true });
        writeFileSync(at('user', folder, name), content);
    }
    return at('user', folder);
}

/**
 * Read anew at each call, so no two cases share a buffer.
 */
const ca = () => contentOf(authority.certificate);
/**
 * A name left out becomes an empty entry, which is how a configuration without that file looks.
 */
const configuration = (names: Partial<Record<'ca' | 'certificate' | 'key', string>>) =>
    buildBacnetScConfigurationText(
        {
            primaryHub: HUB,
            caCertificateFile: names.ca ?? '',
            clientCertificateFile: names.certificate ?? '',
            clientPrivateKeyFile: names.key ?? '',
        },
        String,
    );
/**
 * The paths are those of another computer. The files are laid beside the XML file instead, where
 * the import has to find them by the last part of the name.
 */
const channelFile = `<BACnetSCConfigChannel>
<primaryHubURI>${HUB}</primaryHubURI><OwnCertificateFile>C:\\certs\\me.p12</OwnCertificateFile>
<HubCertificateFile>C:\\certs\\hub.cer</HubCertificateFile></BACnetSCConfigChannel>`;
/**
 * The raw octets of the certificate, without the PEM text around them.
 */
const der = (file: string) => Buffer.from(new X509Certificate(contentOf(file)).raw);

// Three outcomes are compared: same issuer, another issuer, and files picked one by one.
test('a certificate that the authority in use has renewed keeps both hubs, unless the user types them or it is for another site', async () => {
    const hubsOf = async (name: PageServiceName, sent: object) => {
        const { primaryHub, secondaryHub } = await ask<BacnetScImportFindings>(name, sent);
        return { primaryHub, secondaryHub };
    };
    // Signed by the authority in the settings, for another key than the one in use, as after a
    // renewal.
    const alone = fill('renewed', { 'own.pem': contentOf(other.certificate) });
    const withIssuer = fill('renewed-set', { 'own.pem': contentOf(other.certificate), 'ca.pem': ca() });
    // It makes no difference whether the issuer's certificate lies beside the new one or has to be
    // taken from the settings.
    for (const path of [alone, withIssuer]) expect(await hubsOf('ReadBacnetScImportSource', { path })).toEqual(hubsInUse);
    const none = { primaryHub: '', secondaryHub: '' };
    // Another issuer means another site, so hubs of this one would be wrong there.
    const elsewhere = fill('elsewhere', { 'own.pem': contentOf(stranger.issue('elsewhere').certificate) });
    expect(await hubsOf('ReadBacnetScImportSource', { path: elsewhere })).toEqual(none);
    // The very certificate that kept the hubs when read as a folder gives none here, since with
    // picked files the user enters the hubs. The list may hold an empty path.
    expect(await hubsOf('ReadBacnetScImportFiles', { paths: ['', join(alone, 'own.pem')] })).toEqual(none);
});

/**
 * Without a passphrase the spread adds nothing and the key is plain PKCS#8. With one, the cipher
 * has to be named too, and the result is encrypted.
 */
const keyAsDer = (path: string, passphrase?: string) =>
    createPrivateKey(contentOf(path)).export({
        format: 'der',
        type: 'pkcs8',
        ...(passphrase && { cipher: 'aes-256-cbc', passphrase }),
    });

test('identities are found in whatever the user was given', async () => {
    const foreign = stranger.issue('foreign');
    const p12 = at('own.p12');
    // The password keeps the content closed to the import, which can then go by the file's name
    // alone.
    openssl('pkcs12', '-export', '-in', own.certificate, '-inkey', own.key, '-passout', 'pass:x', '-out', p12);
    // Each case lists the path, the format, the devices and the problems, which are none if left
    // out. In the first archive device 12 is packed before device 3, yet 3 is expected first, so
    // the order goes by instance and not by entry. The copy of the issuer below "__MACOSX" must
    // cause no problem.
    const cases: [path: string, format: string, devices: object[], problems?: string[]][] = [
        [
            await writeZip('several.zip', { '__MACOSX/a/._iss.pem': ca(), 'a/iss.pem': ca(), ...pem(rsa, 12), ...pem(own, 3) }),
            'cari',
            [
                { id: 'device-1', instance: 3, problems: [], checks: { keyMatches: true } },
                { id: 'device-2', instance: 12, problems: [], checks: { keyMatches: true } },
            ],
        ],
        [
            fill('folder', {
                'ca.cer': der(authority.certificate),
                'cert_7.der': der(own.certificate),
                'deep/er/k.der': keyAsDer(own.key),
            }),
            'folder',
            [{ label: 'Device 7', problems: [], checks: { keyMatches: true, chainsToIssuer: true } }],
        ],
        [
            join(fill('channel', { 'site.xml': channelFile, 'me.p12': contentOf(p12), 'hub.cer': ca() }), 'site.xml'),
            'yabe',
            [{ label: 'me.p12', p12: { name: 'me.p12' } }],
        ],
        [
            join(
                fill('plain', {
                    'site.config': configuration({ ca: 'gone.pem', certificate: own.certificate, key: own.key }),
                }),
                'site.config',
            ),
            'brindor-config',
            [{ problems: [], checks: { keyMatches: true, chainsToIssuer: true } }], // by the CA in use
            [expect.stringContaining('names gone.pem')] as string[],
        ],
        [
            fill('foreign', { 'own.pem': contentOf(foreign.certificate), 'key.pem': contentOf(foreign.key) }),
            'folder',
            [{ problems: [], checks: { keyMatches: true, chainsToIssuer: null } }],
            [expect.stringContaining('No issuer')] as string[],
        ],
        [
            fill('both', {
                'own.pem': contentOf(foreign.certificate),
                'key.pem': contentOf(foreign.key),
                'own.p12': contentOf(p12),
            }),
            'folder',
            [{ certificate: { name: 'own.pem' } }, { p12: { name: 'own.p12' } }],
            [expect.stringContaining('Only the PKCS#12 file')] as string[],
        ],
    ];
    for (const [path, format, devices, problems = []] of cases) {
        const found = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path });
        // toMatchObject lets a device have more fields than listed, but an array must have the
        // same length. A device too many or an unexpected problem therefore fails the case.
        expect(found).toMatchObject({ format, sourcePath: path, devices, problems });
    }
    // A file that can't be parsed is told as a problem and doesn't make the whole import fail.
    expect(await ask('ReadBacnetScImportSource', { path: fill('bundle', { 'certs.p7b': 'x' }) })).toMatchObject({
        problems: expect.arrayContaining([expect.stringContaining("certs.p7b can't be read")]) as string[],
    });
    // A hub may be known by its own certificate, which is no CA's.
    const hub = at('hub.pem');
    const request = ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=hub', '-addext', 'basicConstraints=CA:FALSE'];
    // Signs itself and states that it is no authority, so an import that asked for the CA flag
    // would drop it.
    openssl(...request, '-keyout', at('hub.key'), '-out', hub);
    // The last seven characters serve as the name, "hub.pem" for the first. All three go into one
    // folder, but they are handed over as single paths.
    const paths = [hub, rsa.certificate, rsa.key].map(path =>
        join(fill('picked', { [path.slice(-7)]: contentOf(path) }), path.slice(-7)),
    );
    // The hub's certificate is listed as an issuer because of its place among the picked files.
    // There is no one source, so its path is empty.
    expect(await ask('ReadBacnetScImportFiles', { paths })).toMatchObject({
        format: 'files',
        sourcePath: '',
        issuers: [{ subject: 'CN=hub' }],
        devices: [{ label: 'CN=rsa', problems: [], checks: { keyMatches: true } }],
    });
});

test.each([undefined, 'x'])(
    'a private key in DER is saved as the PEM that its file name promises, password: %s',
    async passphrase => {
        // Both files are binary, whatever their names suggest. In the second run the key is
        // encrypted as well.
        const files = { 'own.cer': der(own.certificate), 'own.key': keyAsDer(own.key, passphrase) };
        const found = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path: await writeZip('der.zip', files) });
        const { folder } = await saveImport(found, 'der');
        // Naming the format makes this throw if the octets were copied as they came. An encrypted
        // key needs the same password as before.
        const key = createPrivateKey({ key: contentOf(join(folder, 'private-key.pem')), format: 'pem', passphrase });
        // Compares the keys and not the text, which may differ in its wrapping.
        expect(key.equals(createPrivateKey(contentOf(own.key)))).toBe(true);
    },
);

test('what speaks against an identity is said', async () => {
    // Both ends of its validity lie in the past.
    const expired = authority.issue('expired', { from: -9, to: -1 });
    const foreign = stranger.issue('foreign');
    const encrypted = at('encrypted.key');
    // An encrypted key as PEM; the same in DER is made by keyAsDer further down.
    openssl('pkcs8', '-topk8', '-in', own.key, '-passout', 'pass:x', '-out', encrypted);
    // An issuer and a certificate without a key. The cases add one thing at a time to it.
    const one = { 'd/iss.pem': ca(), 'd/opr-1.pem': contentOf(own.certificate) };
    // keyMatches has three values: true, false, and null where it can't be told. A missing key
    // gives null with a problem. An encrypted one gives null without a problem, as nothing speaks
    // against it until the password is known.
    const cases: [files: Record<string, Uint8Array>, problems: RegExp[], checks?: Partial<BacnetScImportDevice['checks']>][] = [
        [one, [/^No private key/], { keyMatches: null }],
        [{ ...one, 'd/key-1.pem': contentOf(other.key) }, [/key-1.pem does not belong/], { keyMatches: false }],
        [{ ...one, 'd/key-1.pem': contentOf(encrypted) }, [], { keyMatches: null, keyEncrypted: true }],
        [{ ...one, 'd/key-1.der': keyAsDer(own.key, 'x') }, [], { keyMatches: null, keyEncrypted: true }],
        [
            { ...one, 'd/key.pem': contentOf(own.key), 'd/csr-1.pem': contentOf(at('authority', 'other.csr')) },
            [/signing request \(d\/csr-1.pem\) is for a different key/],
            { csrMatches: false },
        ],
        [{ 'd/iss.pem': ca(), ...pem(foreign, 1) }, [/not signed by CN=Test CA/], { chainsToIssuer: false }],
        [{ 'd/iss.pem': ca(), ...pem(expired, 1) }, [/^This certificate expired on/], { expired: true }],
    ];
    for (const [files, problems, checks = {}] of cases) {
        const path = await writeZip('case.zip', files);
        const { devices } = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path });
        // A key or request that doesn't fit must not turn into a device of its own.
        expect(devices).toHaveLength(1);
        expect(devices[0]!.checks).toMatchObject(checks);
        // Compares the whole list, so a case with no patterns demands that nothing is said.
        expect(devices[0]!.problems).toEqual(problems.map(pattern => expect.stringMatching(pattern) as string));
    }
    const found = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path: await writeZip('none.zip', one) });
    // The page may show such a device, but saving it is refused before a folder is made.
    await expect(saveImport(found)).rejects.toThrow("Device 1 has no private key, so it can't be used.");
    // An identity is saved by the id of an earlier reading, so an unknown id asks the user to
    // choose again.
    await expect(ask('SaveBacnetScImport', { ...choice(found), candidateId: 'x' })).rejects.toThrow(
        'Choose the certificates again',
    );
});

test('what the limits of an import leave out is told', async () => {
    // 501 small files and one large one make 502, and at most 500 are taken, so 2 are left out.
    const many = Object.fromEntries(Array.from({ length: 501 }, (_, index) => [`${index}.txt`, 'x']));
    // One octet more than MAX_FILE_BYTES.
    const large = { 'large.pem': Buffer.alloc(262_145) };
    // An archive and a folder go through different readers but must give the same count.
    for (const path of [await writeZip('many.zip', { ...many, ...large }), fill('many', { ...many, ...large })])
        expect(await ask('ReadBacnetScImportSource', { path })).toMatchObject({
            problems: expect.arrayContaining([expect.stringContaining('2 more were left out')]) as string[],
        });
    // With the chosen folder itself that makes 2001, one over the limit. This "number" is a local
    // one and leaves the test counter alone.
    for (let number = 0; number < 2000; number++) mkdirSync(at('user', 'drive', String(number)), { recursive: true });
    expect(await ask('ReadBacnetScImportSource', { path: at('user', 'drive') })).toMatchObject({
        problems: expect.arrayContaining([expect.stringContaining('Only the first 2000 folders')]) as string[],
    });
});

test('a folder that only the system may open hides no other', async () => {
    const stick = at('user', 'stick');
    mkdirSync(join(stick, 'System Volume Information'), { recursive: true });
    writeFileSync(join(stick, 'own.pem'), contentOf(own.certificate));
    // Kept before the spy replaces it, since the spy passes other paths on to it.
    const { readdir } = promises;
    // Rejects for the system's folder alone, which a test can't make unreadable in the same way on
    // each platform.
    const closed = vi
        .spyOn(promises, 'readdir')
        .mockImplementation(((path: string, options: object) =>
            path.includes('System') ? Promise.reject(new Error('EPERM')) : readdir(path, options as never)) as never);
    // Named imports of a built-in module keep the old function until they are synchronised.
    // Without this call the code under test would not see the spy.
    syncBuiltinESMExports();
    try {
        const found = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path: stick });
        expect(found.devices).toHaveLength(1);
        // The folder is named to the user, while the certificate beside it is still found.
        expect(found.problems).toContain("System Volume Information couldn't be opened.");
    } finally {
        closed.mockRestore();
        // Needed a second time, or named imports would go on pointing to the spy after the test.
        syncBuiltinESMExports();
    }
});

test('in a folder that a cloud service keeps all is found but what a real link leads to', async () => {
    Needs('links to folders');
    const folder = fill('cloud', { 'ca.pem': ca(), 'deep/own.pem': contentOf(own.certificate) });
    // Leads out of the chosen folder to a second certificate. Were the link followed, other.pem
    // would turn up as another device below.
    symlinkSync(fill('elsewhere', { 'other.pem': contentOf(other.certificate) }), join(folder, 'link'), 'junction');
    ListAllAsLinks();
    const found = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path: folder });
    // The file in the subfolder is found, and the list holds nothing else.
    expect(found.devices).toMatchObject([{ certificate: { name: 'deep/own.pem' } }]);
});

test('a package carries an identity to another home, and a configuration saved from it outlives it', async () => {
    const path = at('user', 'site.bacnetsc');
    // Nobody chose this key. That a page names it, in whatever way, makes it no more the user's choice.
    const foreign = { ...identity, clientPrivateKeyFile: other.key };
    // Puts the path of a key that the user didn't choose into the settings. They stay that way for
    // the tests below, which therefore name their own files.
    await ask('SaveSettings', MergeSettings({ network: { BACnetSC: foreign } }));
    const planted = join(appPaths.PATH_DOCUMENTS_DIR, 'planted.config');
    await ask('WriteTextFile', { path: planted, content: buildBacnetScConfigurationText(foreign, String) });
    // Loading the file is a second way in which the key's path might come to count as chosen. Both
    // refusals below come after it.
    await load(planted);
    await expect(ask('ReadBacnetScImportSource', { path: planted })).rejects.toThrow("isn't a place");
    await expect(ask('WriteBacnetScPackage', { path, fields: foreign })).rejects.toThrow("isn't a place");
    // Leaves out one file at a time and expects the refusal to say which one is needed.
    for (const [member, needed] of [
        ['caCertificateFile', 'hub certificate'],
        ['clientCertificateFile', 'device certificate or P12'],
        ['clientPrivateKeyFile', 'device private key'],
    ] as const)
        await expect(ask('WriteBacnetScPackage', { path, fields: { ...identity, [member]: '' } })).rejects.toThrow(needed);
    await ask('WriteBacnetScPackage', { path, fields: { ...identity, primaryHub: HUB } });
    // The package holds the private key, so it gets the rights of a key file.
    expect(modeOf(path)).toBe(0o600);

    const loaded = await load(path);
    expect(isUsable(loaded)).toBe(true);
    // Unpacked below the home of this test, and not beside the package.
    expect(loaded.extractedDirectory).toContain(at(`home-${number}`));
    expect(modeOf(loaded.extractedDirectory)).toBe(0o700);
    for (const name of readdirSync(loaded.extractedDirectory)) expect(modeOf(join(loaded.extractedDirectory, name))).toBe(0o600);
    // The same package goes to the same folder again, with the same names. The count below shows
    // that nothing was added by the second load.
    expect(await load(path)).toEqual(loaded);
    expect(readdirSync(loaded.extractedDirectory)).toHaveLength(6);

    const target = at('user', 'outlives.config');
    // The user has a file of that name where the configuration is about to be saved. It must be
    // kept, so the copied key has to take another name.
    writeFileSync(at('user', 'private-key.pem'), 'mine');
    const { copied } = await ask<{ copied: string[] }>('WriteBacnetScConfiguration', {
        path: target,
        fields: loaded.parsedConfiguration,
    });
    // Removes the unpacked folder, as no package is named as still in use. From here on the saved
    // configuration can rely on nothing but the copies beside it.
    expect(pruneExtractedPackages([])).toEqual([loaded.extractedDirectory]);
    expect(isUsable(await load(target))).toBe(true);
    expect(contentOf(at('user', 'private-key.pem')).toString()).toBe('mine');
    expect(copied).toHaveLength(3);
    // All three copies are private, the certificates among them.
    expect(copied.map(modeOf)).toEqual([0o600, 0o600, 0o600]);
});

/**
 * The configuration writes "HUB-cert.pem" and "device-cert.pem", the entries are "hub-cert.pem"
 * and "Device-Cert.pem". Only the key has the same letters in both.
 */
const parts = () => ({
    'bacnetsc.config': configuration({ ca: 'HUB-cert.pem', certificate: 'device-cert.pem', key: 'device-key.pem' }),
    'hub-cert.pem': ca(),
    'Device-Cert.pem': contentOf(own.certificate),
    'device-key.pem': contentOf(own.key),
});

test('the files of a package are named as they lie on the disk', async () => {
    // isUsable opens the files by the names in the result. Where a disk tells capitals from small
    // letters, this fails unless those names were adapted to the entries.
    expect(isUsable(await load(await writeZip('case.bacnetsc', parts())))).toBe(true);
});

test('a package that is damaged, too large or leads elsewhere writes nothing', async () => {
    const good = await WriteZip(parts());
    // Drops the key by destructuring; the rest is the package without it.
    const { 'device-key.pem': _, ...withoutKey } = parts();
    // An object can't hold one name twice, so the second key is packed under a name of the same
    // length and renamed in the octets. Its name stands both before its content and in the
    // directory at the end, so the loop goes on until none is left.
    const twice = Buffer.from(await WriteZip({ ...parts(), 'Xevice-key.pem': 'x' }));
    for (let found = twice.indexOf('Xevice'); found >= 0; found = twice.indexOf('Xevice')) twice.write('d', found);
    // Stored, so that a changed octet shows in the checksum alone.
    const stored = Buffer.from(
        zipSync(Object.fromEntries(Object.entries(parts()).map(([k, v]) => [k, Uint8Array.from(Buffer.from(v))])), { level: 0 }),
    );
    // Changes one character inside the configuration, while the checksum in the archive stays that
    // of the old text.
    stored.write('X', stored.indexOf('<BACnetSC') + 30);
    const lying = Buffer.from(good);
    // These four octets begin an entry of the directory, and the unpacked size stands 24 octets
    // into it. Setting it to 10 makes each entry hold more than it states, so a limit that trusted
    // the stated size would be passed by.
    for (let header = lying.indexOf('PK\x01\x02'); header >= 0; header = lying.indexOf('PK\x01\x02', header + 1))
        lying.writeUInt32LE(10, header + 24);
    // Each package has one thing wrong with it, and the pattern shows that it was refused for that
    // and not by chance. The name with capitals and a blank at the end counts as a duplicate,
    // since some disks would open the same file for both. For the archive that is cut short,
    // whatever the reader says will do.
    const cases: [content: Buffer, refusal: RegExp][] = [
        [await WriteZip({ ...parts(), '../evil.pem': 'x' }), /no subfolders/],
        [await WriteZip({ ...parts(), '..': 'x' }), /no subfolders/],
        [await WriteZip({ ...parts(), '/etc/evil': 'x' }), /no subfolders/],
        [await WriteZip({ ...parts(), 'DEVICE-key.pem ': 'x' }), /duplicate file entries for DEVICE-key.pem/],
        [twice, /duplicate file entries for device-key.pem/],
        [await WriteZip(withoutKey), /missing required file device-key.pem/],
        [await WriteZip({ 'folder/': '' }), /is empty/],
        [await WriteZip({ ...parts(), 'bacnetsc.config': 'x' }), /must contain/],
        [
            await WriteZip({ ...parts(), 'bacnetsc.config': configuration({ ca: 'other.pem' }) }),
            /issuer-certificate.pem \(or hub-cert.pem\)/,
        ],
        [await WriteZip({ ...parts(), big: Buffer.alloc(300_000) }), /too large/],
        [stored, /checksum/],
        [lying, /too many bytes/],
        [good.subarray(0, 900), /./],
    ];
    for (const [content, refusal] of cases) {
        writeFileSync(at('user', 'bad.bacnetsc'), content);
        await expect(load(at('user', 'bad.bacnetsc'))).rejects.toThrow(refusal);
    }
    // The home was never made, so none of the refused packages got as far as creating a folder.
    // One file written too early would make this readable.
    expect(() => readdirSync(at(`home-${number}`))).toThrow('ENOENT');
    // An import refuses an archive with such a name as a whole, even though its entries are empty.
    // The backslash and the drive count on each platform, not just on Windows.
    for (const [name, refusal] of [
        ['../evil.pem', /points outside/],
        ['C:\\evil.pem', /points outside/],
        ['/evil/', /points outside/],
    ] as const)
        await expect(ask('ReadBacnetScImportSource', { path: await writeZip('bad.zip', { [name]: '' }) })).rejects.toThrow(
            refusal,
        );
});

test('nothing is unpacked through a link, and a save that fails leaves the earlier package whole', async () => {
    // The first load has to succeed, as it makes the folder in which a file is then replaced.
    const path = await writeZip('linked.bacnetsc', parts());
    const { extractedDirectory } = await load(path);
    const key = join(extractedDirectory, 'device-key.pem');
    Needs('links to folders');
    rmSync(key);
    // The target doesn't exist. A write that followed the link would create it there, with the key
    // in it.
    symlinkSync(at('stolen.pem'), key, 'junction');
    await expect(load(path)).rejects.toThrow('is not a plain file');
    // Second case: now the folder itself is the link, and the files in it would be plain ones.
    rmSync(extractedDirectory, { recursive: true });
    mkdirSync(at('elsewhere'));
    symlinkSync(at('elsewhere'), extractedDirectory, 'junction');
    await expect(load(path)).rejects.toThrow('is not a plain folder');
    // The refusal has to come before the first write, or a file would already lie here.
    expect(readdirSync(at('elsewhere'))).toEqual([]);

    const before = contentOf(path);
    // Above MAX_FILE_BYTES, so packing fails while the earlier package is still in place.
    writeFileSync(at('user', 'huge.pem'), Buffer.alloc(300_000));
    const fields = { ...identity, caCertificateFile: at('user', 'huge.pem') };
    await expect(ask('WriteBacnetScPackage', { path, fields })).rejects.toThrow('too large');
    expect(contentOf(path)).toEqual(before);
    // The new content goes to a temporary file first; a failed save must not leave that behind.
    expect(readdirSync(at('user')).filter(name => name.endsWith('.tmp'))).toEqual([]);

    // A number is no content that a file can be written with. The file is opened and created
    // first, then the write fails, and so the removal in CreateFile is what is tested.
    await expect(CreateFile(at('half.pem'), 12 as never)).rejects.toThrow();
    expect(existsSync(at('half.pem'))).toBe(false);
});

test('a full disk, at whichever file, harms no old one and leaves nothing half written', async () => {
    // Lies below "user", so that one listing of it covers the package, the saved configuration and
    // what is unpacked. It replaces the home set before the test.
    const home = at('user', 'full');
    mkdirSync(home);
    for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, home);
    const packed = join(home, 'site.bacnetsc');
    writeFileSync(packed, await WriteZip(parts()));
    // The fields name the unpacked files, which the last two actions below read.
    const { parsedConfiguration: fields } = await load(packed);
    const target = join(home, 'site.config');
    // An earlier file at the target, whose content shows up in the state if a failed save touches
    // it.
    writeFileSync(target, 'earlier');
    const source = await writeZip('whole.zip', { 'ca.pem': ca(), ...pem(own, 3) });
    // Lists the files below a folder with their content, sorted so that two listings can be
    // compared. In latin1 each octet becomes one character, so no difference is lost, as it could
    // be in UTF-8.
    const holds = (folder: string) =>
        readdirSync(folder, { recursive: true, withFileTypes: true })
            .filter(entry => entry.isFile())
            .map(entry => join(entry.parentPath, entry.name))
            .sort()
            .map(path => [path, contentOf(path).toString('latin1')]);
    const state = () => [holds(home), holds(appPaths.PATH_DOCUMENTS_DIR)];

    // Node doesn't export the class of its file handles, so its prototype is taken from an open
    // one. A spy there reaches the handles that the code under test opens.
    const file = await promises.open(target);
    const prototype = Object.getPrototypeOf(file) as typeof file;
    await file.close();
    const { writeFile } = prototype;
    const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
    // Without a limit until an action sets one, so that the spy does no harm before.
    let room = Infinity;
    // A plain function, as it needs the handle as "this". With room for 2, two writes pass and the
    // third puts "half" into its file before it fails, so there is something to clean up.
    const disk = vi.spyOn(prototype, 'writeFile').mockImplementation(async function (this: typeof file, ...content) {
        if (room-- > 0) return writeFile.apply(this, content);
        await this.write('half');
        throw full;
    });
    // The number is how many files the action writes. One too high and its last round would not
    // fail; one too low and the final run would.
    const actions: [files: number, work: () => Promise<unknown>][] = [
        [5, () => load(packed)],
        [3, () => ask('CreateBacnetScCertificateRequest', { instance: 7 })],
        [4, async () => saveImport(await ask('ReadBacnetScImportSource', { path: source }))],
        [1, () => ask('WriteBacnetScPackage', { path: packed, fields })],
        [4, () => ask('WriteBacnetScConfiguration', { path: target, fields })],
    ];
    try {
        for (const [files, work] of actions) {
            // Lets the disk fill up at the first file, then at the second, and so on: an action
            // with 4 files fails 4 times, with room for 0, 1, 2 and 3.
            for (let written = 0; written < files; written++) {
                const before = state();
                room = written;
                await expect(work()).rejects.toThrow('the disk is full');
                // Same files with the same content as before: no new one, no half one, and no old
                // one changed or gone.
                expect(state()).toEqual(before);
            }
            // Just enough room, so the action succeeds. What it leaves is the starting point of
            // the next one.
            room = files;
            await work();
        }
    } finally {
        // The spy sits on a prototype that later tests use too.
        disk.mockRestore();
    }
});

test('mutated archives, certificates and requests end in an answer or a sentence', async () => {
    const request = contentOf(at('authority', 'own.csr'));
    const source = Buffer.from(
        await WriteZip({ 'opr-1.pem': contentOf(own.certificate), 'csr-1.pem': request, 'key-1.pem': contentOf(own.key) }),
    );
    // A fixed seed gives the same changes in each run, so a failure can be repeated. The first
    // call makes it 7 × 48271 = 337897. The products stay far below 2^53, so they are exact.
    let seed = 7;
    const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
    for (let round = 0; round < 200; round++) {
        // The four kinds take turns, 50 rounds each. Buffer.from copies, so changes don't pile up
        // in the source from round to round.
        const octets = Buffer.from([source, request, der(own.certificate), contentOf(own.certificate)][round % 4]!);
        // The place is drawn before the value. Two of the three changes may hit the same octet.
        for (let change = 0; change < 3; change++) octets[random(octets.length)] = random(256);
        // In three rounds of four there is no archive behind this name, so the reader can't rely
        // on the ending.
        writeFileSync(at('user', 'mutated.zip'), octets);
        const path = at('user', 'mutated.zip');
        // A rejection becomes a value here, because both outcomes are fine.
        const outcome = await ask<BacnetScImportFindings>('ReadBacnetScImportSource', { path }).catch((error: Error) => error);
        // A failure needs words that can be shown, and a success needs a format. A reader that
        // hangs would end in the test's time limit instead.
        expect(outcome instanceof Error ? outcome.message : outcome.format).not.toBe('');
    }
});
