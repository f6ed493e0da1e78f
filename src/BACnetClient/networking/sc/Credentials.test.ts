/*
 * Runs ReadCredentials on real files that openssl writes to a temporary folder while the module
 * loads. The fixtures build on one another, from an authority to its certificates and then to
 * bundles and re-encoded keys, so their order matters, and the tests share them read-only. The
 * tests go from what is accepted or refused, and in which words, to the digest and at last to real
 * TLS handshakes on the loopback address that show which hubs the credentials trust.
 */
import { X509Certificate } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { connect, createServer, type ConnectionOptions, type DetailedPeerCertificate } from 'node:tls';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { CertificateAuthority, openssl } from '../../../../test/site/CertificateAuthority';
import { ReadCredentials, type CredentialFiles } from './Credentials';

const folder = mkdtempSync(join(tmpdir(), 'credentials-'));
afterAll(() => rmSync(folder, { recursive: true }));
const at = (name: string) => join(folder, name);

const authority = new CertificateAuthority(folder);
const [ec, rsa] = [authority.issue('ec'), authority.issue('rsa', { algorithm: 'RSA' })];
/**
 * The letter outside ASCII makes the fixtures also cover how a password becomes octets, which
 * openssl and ReadCredentials must do alike.
 */
const PASSWORD = 'gehäim';

/**
 * Returns the path of what it wrote, so a call can stand wherever a file name is wanted.
 */
function make(name: string, ...command: string[]): string {
    openssl(...command, '-out', at(name));
    return at(name);
}
/**
 * The authority's certificate goes in through -certfile. The trust tests below rely on this, as
 * ReadCredentials takes its enclosed CAs from there.
 */
const bundle = (name: string, { certificate, key }: typeof ec, password: string, ...options: string[]) =>
    make(
        name,
        'pkcs12',
        '-export',
        ...options,
        '-in',
        certificate,
        '-inkey',
        key,
        '-certfile',
        authority.certificate,
        '-passout',
        `pass:${password}`,
    );
const p12 = bundle('new.p12', ec, PASSWORD);
/**
 * With -legacy the contents are encrypted by algorithms that OpenSSL 3 reports as unsupported by
 * default, which sends ReadCredentials past createSecureContext to OpenPkcs12.
 */
const oldEc = bundle('old-ec.pfx', ec, 'old', '-legacy');
const oldRsa = bundle('old-rsa.p12', rsa, 'old', '-legacy');
const toPkcs8 = ['pkcs8', '-topk8', '-in', ec.key, '-passout', `pass:${PASSWORD}`];
const encrypted = make('encrypted.key', ...toPkcs8);
const traditional = make('traditional.key', 'rsa', '-in', rsa.key, '-aes128', '-traditional', '-passout', `pass:${PASSWORD}`);
const derKey = make('der.key', 'pkcs8', '-topk8', '-nocrypt', '-in', ec.key, '-outform', 'der');
const der = make('der.cer', 'x509', '-in', ec.certificate, '-outform', 'der');
const derCa = make('ca.cer', 'x509', '-in', authority.certificate, '-outform', 'der');
writeFileSync(at('text'), 'hello');
const slow = (name: string, file: string) => {
    if (!existsSync(file)) return file; // no openssl here, and the tests are skipped
    // Raises the iteration count in place: 02 03 is a DER integer of three octets, 00ffff is 65535
    // and 7fffff is 8388607. As the length stays the same, the lengths around it still hold, and
    // openssl need not run millions of rounds. The file would no longer decrypt, but it is refused
    // before that is tried.
    const octets = readFileSync(file).toString('hex').replaceAll('020300ffff', '02037fffff');
    writeFileSync(at(name), Buffer.from(octets, 'hex'));
    return at(name);
};
/**
 * Many rounds, yet still accepted: a trust test below opens this file, so the limit has to lie
 * above 600000.
 */
const manyRounds = bundle('many.p12', ec, '', '-iter', '600000');
/**
 * NONE leaves the key inside unencrypted, though the file still has a password.
 */
const openEc = bundle('open-ec.p12', ec, 'x', '-keypbe', 'NONE');
const openRsa = bundle('open-rsa.p12', rsa, 'x', '-keypbe', 'NONE');
/**
 * 65535 is chosen because slow() searches for exactly that count.
 */
const slowP12 = slow('slow.p12', bundle('65535.p12', ec, '', '-iter', '65535'));
/**
 * DER, since in PEM the base64 would hide the octets that slow() replaces.
 */
const slowKey = slow('slow.key', make('65535.key', ...toPkcs8, '-iter', '65535', '-outform', 'der'));

const files = (certificate: string, key = '', password = ''): CredentialFiles => ({
    caCertificateFile: authority.certificate,
    clientCertificateFile: certificate,
    clientPrivateKeyFile: key,
    clientPrivateKeyPassword: password,
});

// The PKCS#12 row names a key file that does not exist: beside a bundle the key path is not read.
// The last row shows that no files at all is valid too, and that the hub's certificate is checked
// by default.
test.each([
    ['PEM', files(ec.certificate, ec.key)],
    ['DER', { ...files(der, derKey), caCertificateFile: derCa }],
    ['an encrypted key', files(ec.certificate, encrypted, PASSWORD)],
    ['an encrypted key of the older kind', files(rsa.certificate, traditional, PASSWORD)],
    ['PKCS#12', files(p12, at('ignored'), PASSWORD)],
    ['PKCS#12 with RC2 and an EC key', files(oldEc, '', 'old')],
    ['PKCS#12 with RC2 and an RSA key', files(oldRsa, '', 'old')],
    ['nothing', {}],
])('%s is taken', async (_, given) => {
    expect(await ReadCredentials(given)).toMatchObject({ rejectUnauthorized: true });
});

// Each reason is a part of the message, not the whole. Some of these words matter beyond the
// tests, as the pages recognise a request for the password by them.
test.each([
    ['a key without its password', files(ec.certificate, encrypted), 'requires a private-key password'],
    [
        'a key with another password',
        files(ec.certificate, encrypted, 'x'),
        'password was rejected (BAD_DECRYPT): it does not decrypt key=',
    ],
    ['PKCS#12 without its password', files(p12), 'appears to require a password'],
    ['PKCS#12 with another password', files(p12, '', 'x'), 'password was rejected (BAD_DECRYPT): it does not decrypt P12='],
    ['old PKCS#12 with another password', files(oldEc, '', 'x'), 'password was rejected'],
    ['PKCS#12 with millions of iterations', files(slowP12), 'so many iterations'],
    ['a key with millions of iterations', files(ec.certificate, slowKey, PASSWORD), 'so many iterations'],
    ['no key', files(ec.certificate), 'requires a matching private key file'],
    ['no certificate', files('', ec.key), 'requires a matching client certificate file'],
    ['a request', files(ec.certificate.replace('.pem', '.csr'), ec.key), 'not a certificate signing request (CSR)'],
    ["another certificate's key", files(rsa.certificate, ec.key), 'the key belongs to another certificate'],
    ['a text as key', files(ec.certificate, at('text')), 'text holds no private key that can be read'],
    ['a certificate as key', files(ec.certificate, ec.certificate), 'holds no private key that can be read'],
    ['a text as CA', { caCertificateFile: at('text') }, 'text holds no certificate'],
    ['no file', { caCertificateFile: at('none') }, 'ENOENT'],
])('%s is refused with its reason', async (_, given, reason) => {
    await expect(ReadCredentials(given)).rejects.toThrow(reason);
});

// About one wrong password in 256 leaves what looks like a key's end, and OpenSSL speaks of another fault.
test('no wrong password passes for another fault', async () => {
    // At odds of 1 in 256, 300 attempts meet such a password at least once in about two runs of
    // three. The key is of the traditional kind, whose PEM header says ENCRYPTED; by that readKey
    // blames the password whatever OpenSSL reports.
    for (let attempt = 0; attempt < 300; attempt++)
        await expect(ReadCredentials(files(rsa.certificate, traditional, `x${attempt}`))).rejects.toThrow(
            'password was rejected',
        );
});

test('other contents, another password or switch are told apart', async () => {
    const { digest } = await ReadCredentials(files(ec.certificate, ec.key));
    expect((await ReadCredentials(files(ec.certificate, ec.key))).digest).toBe(digest);
    for (const other of [files(rsa.certificate, rsa.key), { ...files(ec.certificate, ec.key), validateHubCertificate: false }])
        expect((await ReadCredentials(other)).digest).not.toBe(digest);
});

/**
 * No -certfile here, so the bundle brings no CA and trust falls back to the public roots.
 */
const alone = make('alone.p12', 'pkcs12', '-export', '-in', ec.certificate, '-inkey', ec.key, '-passout', 'pass:x');
/**
 * A folder of its own, because both authorities issue a certificate under the name hub.
 */
const stranger = new CertificateAuthority(at('stranger'), 'Another CA');
const [ourHub, foreignHub] = [authority.issue('hub'), stranger.issue('hub')];
// The rule behind the table: a CA file decides alone, and the CAs in a bundle count when there is
// none. In the row with p12 beside the stranger's CA, OpenSSL itself accepts our hub through the
// enclosed CA, and it is checkServerIdentity that turns it down.
test.each([
    ['whose CA came with our certificate', { ca: '', p12, password: PASSWORD, hub: ourHub }, true],
    ['whose CA came with our certificate in an old file', { ca: '', p12: oldEc, password: 'old', hub: ourHub }, true],
    ['whose CA came with our certificate behind many iterations', { ca: '', p12: manyRounds, password: '', hub: ourHub }, true],
    ['whose CA came with our certificate and an open EC key', { ca: '', p12: openEc, password: 'x', hub: ourHub }, true],
    ['whose CA came with our certificate and an open RSA key', { ca: '', p12: openRsa, password: 'x', hub: ourHub }, true],
    ['of another CA', { ca: '', p12, password: PASSWORD, hub: foreignHub }, false],
    ['when our certificate came without a CA', { ca: '', p12: alone, password: 'x', hub: ourHub }, false],
    ['of the CA file', { ca: stranger.certificate, p12, password: PASSWORD, hub: foreignHub }, true],
    [
        'whose CA came with our certificate, beside another CA file',
        { ca: stranger.certificate, p12, password: PASSWORD, hub: ourHub },
        false,
    ],
    [
        'whose CA came in an old file, beside another CA file',
        { ca: stranger.certificate, p12: oldEc, password: 'old', hub: ourHub },
        false,
    ],
])('a hub %s', async (_, { ca, hub, ...own }, isTrusted) => {
    // An empty ca replaces the authority's file that files() fills in; otherwise each hub of ours
    // would be trusted through it.
    const credentials = await ReadCredentials({ ...files(own.p12, '', own.password), caCertificateFile: ca });
    // The server asks for no client certificate, so the outcome depends on the trust in the hub
    // alone.
    const server = createServer({ cert: readFileSync(hub.certificate), key: readFileSync(hub.key) }, () => undefined);
    // Port 0 lets the system pick a free one, which can be read once the server listens.
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
    onTestFinished(() => void server.close());
    const { port } = server.address() as AddressInfo;
    const joined = new Promise<boolean>(resolve => {
        const checkServerIdentity = credentials.checkServerIdentity as ConnectionOptions['checkServerIdentity'];
        // The callback runs after both the chain and checkServerIdentity have passed; a refusal
        // arrives as an error instead. The host is an IP address, which shows that a hub under a
        // trusted CA need not be named by its certificate.
        const socket = connect({ host: '127.0.0.1', port, ...credentials, checkServerIdentity }, () => resolve(true));
        socket.once('error', () => resolve(false)).once('secureConnect', () => socket.destroy());
    });
    expect(await joined).toBe(isTrusted);
});

// Calls the check directly, without a dial. With neither a CA file nor enclosed CAs it ends at
// Node's own comparison of names, so the stranger's certificate serves as well as a public one.
test("without a CA of our own, a public authority's certificate is the hub's only if it names the hub", async () => {
    const { checkServerIdentity } = await ReadCredentials({});
    const certificate = new X509Certificate(readFileSync(foreignHub.certificate)).toLegacyObject();
    const check = (host: string) => checkServerIdentity(host, certificate as DetailedPeerCertificate);
    expect([check('hub'), check('other')]).toEqual([undefined, expect.any(Error)]);
});
