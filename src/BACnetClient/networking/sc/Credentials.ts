import { createHash, X509Certificate, type KeyObject } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import {
    checkServerIdentity,
    createSecureContext,
    rootCertificates,
    type DetailedPeerCertificate,
    type SecureContext,
} from 'node:tls';
import { isPkcs12FilePath } from '../../../Common/BacnetScConfiguration';
import { CertificateToPem, EndsAtTrustedCa, ReadCertificates } from '../../../Common/Host/BacnetScCertificates';
import { TakesTooManyRounds } from '../../../Common/Host/PasswordRounds';
import { ReadPrivateKey } from '../../../Common/Host/ReadPrivateKey';
import type { BACnetSCSettings } from '../../../Common/Settings';
import { messageOf } from '../../../Common/Unknown';
import { OpenPkcs12 } from './OpenPkcs12';

export type CredentialFiles = Partial<
    Pick<
        BACnetSCSettings,
        | 'caCertificateFile'
        | 'clientCertificateFile'
        | 'clientPrivateKeyFile'
        | 'clientPrivateKeyPassword'
        | 'validateHubCertificate'
    >
>;

/** What a dial shows to the hub, and what it asks of the hub's certificate. */
export interface Credentials {
    secureContext: SecureContext;
    rejectUnauthorized: boolean;
    checkServerIdentity(host: string, certificate: DetailedPeerCertificate): Error | undefined;
    /** Without one most hubs refuse us. */
    hasIdentity: boolean;
    /** For the summaries: PEM. A PKCS#12 file shows no certificate of its own. */
    trustedCa?: Uint8Array;
    ownCertificate?: Uint8Array;
    /** Those in a PKCS#12 file, as PEM: TLS sends them behind our certificate. */
    enclosedCas: string;
    /** Tells other contents, or another password, from these without keeping them. */
    digest: string;
}

interface Paths {
    ca: string;
    certificate: string;
    key: string;
}

/** The pages ask for the password by the words of the first three. */
const failures = {
    needsPkcs12Password: ({ certificate }: Paths) =>
        `BACnet/SC device P12 file appears to require a password before it can be used. Configured P12=${certificate}`,
    needsKeyPassword: ({ key }: Paths) =>
        `BACnet/SC client private key appears to be encrypted and requires a private-key password, or an unencrypted private key file. Configured key=${key}`,
    rejectsPassword: (file: string, report: string) =>
        `BACnet/SC private-key password was rejected (BAD_DECRYPT): it does not decrypt ${file}. OpenSSL reported: ${report}`,
    unusable: ({ ca, certificate, key }: Paths, report: string) =>
        `BACnet/SC TLS credential validation failed for the configured certificate/key files. CA=${ca || '(none)'}, clientCertificate=${certificate || '(none)'}, clientPrivateKey=${key || '(none)'}. OpenSSL reported: ${report}`,
};

/** Of a key or a PKCS#12 file, before OpenSSL has a go at it: nothing could stop it then. */
async function readProtected(path: string): Promise<Buffer> {
    const file = await readFile(path);
    if (!TakesTooManyRounds(file)) return file;
    throw new Error(`${path} asks for so many iterations that the program would stand still. Export it again with fewer.`);
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** What the hub has sent, its own certificate first, as a PEM file would hold it. */
export function ChainOf(certificate: DetailedPeerCertificate): string {
    const chain = new Set<Buffer>();
    for (let next = certificate; next?.raw && !chain.has(next.raw); next = next.issuerCertificate) chain.add(next.raw);
    return [...chain].map(raw => new X509Certificate(raw)).join('');
}

function readKey(octets: Uint8Array, passphrase: string, paths: Paths): KeyObject {
    const key = Buffer.from(octets);
    const text = key.toString('latin1');
    try {
        return ReadPrivateKey(key, passphrase);
    } catch (error) {
        // With a wrong password OpenSSL reports whatever the garbage looks like.
        const isEncrypted = /ENCRYPTED/.test(text) || (error as NodeJS.ErrnoException).code === 'ERR_OSSL_BAD_DECRYPT';
        if (!isEncrypted)
            throw new Error(failures.unusable(paths, `${paths.key} holds no private key that can be read`), { cause: error });
        if (!passphrase) throw new Error(failures.needsKeyPassword(paths), { cause: error });
        throw new Error(failures.rejectsPassword(`key=${paths.key}`, messageOf(error)), { cause: error });
    }
}

type Identity = Pick<NonNullable<Parameters<typeof createSecureContext>[0]>, 'cert' | 'key' | 'pfx' | 'passphrase'>;

async function openPkcs12(pfx: Buffer, passphrase: string, paths: Paths): Promise<Identity> {
    try {
        createSecureContext({ pfx, passphrase });
        return { pfx, passphrase };
    } catch (error) {
        const report = messageOf(error);
        if (/mac verify failure|password/i.test(report)) {
            if (!passphrase) throw new Error(failures.needsPkcs12Password(paths), { cause: error });
            throw new Error(failures.rejectsPassword(`P12=${paths.certificate}`, report), { cause: error });
        }
        const opened = /unsupported/i.test(report) && (await OpenPkcs12(pfx, passphrase));
        if (opened) return opened;
        throw new Error(failures.unusable(paths, report), { cause: error });
    }
}

async function readIdentity(paths: Paths, passphrase: string): Promise<Identity> {
    const { certificate, key } = paths;
    if (isPkcs12FilePath(certificate)) return openPkcs12(await readProtected(certificate), passphrase, paths);
    if (certificate && !key) throw new Error('BACnet/SC client certificate requires a matching private key file');
    if (key && !certificate) throw new Error('BACnet/SC client private key requires a matching client certificate file');
    if (!certificate) return {};

    const file = await readFile(certificate);
    if (/BEGIN (NEW )?CERTIFICATE REQUEST/.test(file.toString('latin1')))
        throw new Error(
            `BACnet/SC client certificate file must be an issued certificate, not a certificate signing request (CSR): ${certificate}`,
        );
    const [own] = ReadCertificates(file);
    if (!own) throw new Error(failures.unusable(paths, `${certificate} holds no certificate`));
    const privateKey = readKey(await readProtected(key), passphrase, paths);
    if (!own.checkPrivateKey(privateKey)) throw new Error(failures.unusable(paths, 'the key belongs to another certificate'));
    return {
        cert: Buffer.from(CertificateToPem(file, 'certificate')),
        key: privateKey.export({ format: 'pem', type: 'pkcs8' }),
    };
}

async function readTrustedCa(paths: Paths): Promise<Buffer | undefined> {
    if (!paths.ca) return undefined;
    const file = await readFile(paths.ca);
    // TLS takes any text for a CA file, and then trusts nobody.
    if (ReadCertificates(file).length === 0) throw new Error(failures.unusable(paths, `${paths.ca} holds no certificate`));
    return Buffer.from(CertificateToPem(file, 'certificate'));
}

/** The CAs that came with our own certificate: the usual export of an IT department is one PKCS#12 file with all in it. */
async function authoritiesIn({ cert, pfx, passphrase = '' }: Identity): Promise<string> {
    const certificates = pfx ? (await OpenPkcs12(pfx as Buffer, passphrase))?.cert : (cert as string);
    return ReadCertificates(certificates ?? '')
        .filter(({ ca }) => ca)
        .join('');
}

/** Reads the files and proves them usable. Fails with a sentence for the user, before anything is dialled. */
export async function ReadCredentials(files: CredentialFiles): Promise<Credentials> {
    const paths: Paths = {
        ca: textOf(files.caCertificateFile).trim(),
        certificate: textOf(files.clientCertificateFile).trim(),
        key: textOf(files.clientPrivateKeyFile).trim(),
    };
    const identity = await readIdentity(paths, textOf(files.clientPrivateKeyPassword));
    const trustedCa = await readTrustedCa(paths);
    const enclosedCas = isPkcs12FilePath(paths.certificate) ? await authoritiesIn(identity) : '';
    const rejectUnauthorized =
        String(files.validateHubCertificate ?? true)
            .trim()
            .toLowerCase() !== 'false';
    const digest = createHash('sha256');
    for (const part of [trustedCa, identity.cert, identity.key, identity.pfx, identity.passphrase, rejectUnauthorized])
        digest.update('|').update(Buffer.isBuffer(part) ? part : String(part));
    try {
        return {
            // A package often names the issuing CA and not the root above it.
            secureContext: createSecureContext({
                ...identity,
                // OpenSSL trusts by itself the CAs in a PKCS#12 file that it reads itself.
                ca: trustedCa ?? (enclosedCas && !identity.pfx ? [...rootCertificates, enclosedCas] : undefined),
                allowPartialTrustChain: trustedCa !== undefined || enclosedCas !== '',
            }),
            rejectUnauthorized,
            checkServerIdentity: (host, certificate) => {
                // A BACnet/SC certificate need not name the hub's address. A CA file counts alone, though TLS trusts those in a PKCS#12
                // file beside it.
                if (EndsAtTrustedCa(ChainOf(certificate), trustedCa ?? enclosedCas)) return undefined;
                // Any public authority's certificate would do otherwise.
                return trustedCa ? new Error('unable to get local issuer certificate') : checkServerIdentity(host, certificate);
            },
            hasIdentity: paths.certificate !== '',
            ...(trustedCa && { trustedCa }),
            ...(identity.cert && { ownCertificate: identity.cert as Buffer }),
            enclosedCas,
            digest: digest.digest('hex'),
        };
    } catch (error) {
        throw new Error(failures.unusable(paths, messageOf(error)), { cause: error });
    }
}
