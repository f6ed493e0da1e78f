import { createPublicKey, X509Certificate, type KeyObject } from 'node:crypto';
import { setImmediate as letOthersIn } from 'node:timers/promises';
import { BACNET_SC_CONFIGURATION_ROOT_TAG } from '../../Common/BacnetScConfiguration';
import { ReadPrivateKey } from '../../Common/Host/ReadPrivateKey';
import { CsrPublicKey, PemBlocks, PemOctets } from '../../Common/Host/SigningRequestKey';
import { MAX_FILE_BYTES } from './Zip';

/** One file of what the user was given, named by its path within that, with "/" between the levels. */
export interface SourceFile {
    name: string;
    bytes: Buffer;
    /** Named as what the hub is checked by: a hub's own certificate needn't be that of a CA. */
    isIssuer?: boolean;
}

export interface FoundCertificate {
    name: string;
    certificate: X509Certificate;
    /** The public key, by which keys and requests are matched. */
    spki: Buffer;
}

export interface FoundKey extends SourceFile {
    encrypted: boolean;
    /** Undefined when it can't be read. */
    spki?: Buffer;
}

export interface Classified {
    issuers: FoundCertificate[];
    leaves: FoundCertificate[];
    keys: FoundKey[];
    csrs: { name: string; spki?: Buffer }[];
    p12s: SourceFile[];
    configs: { name: string; text: string }[];
    /** Names of PKCS#7 files, which hold certificates that we don't read. */
    p7bs: string[];
}

/** So many files are looked at before other work has its turn. */
const FILES_AT_A_TIME = 8;

const exportSpki = (key: KeyObject) => key.export({ format: 'der', type: 'spki' });

export const PublicKeyOf = (certificate: X509Certificate): Buffer => exportSpki(certificate.publicKey);

const attempt = <T>(work: () => T): T | undefined => {
    try {
        return work();
    } catch {
        return undefined; // what can't be read holds nothing for us
    }
};

export const IsConfigText = (bytes: Buffer): boolean =>
    bytes.length < MAX_FILE_BYTES && bytes.includes(BACNET_SC_CONFIGURATION_ROOT_TAG);

/** Answers whether it is one. */
function addCertificate(found: Classified, { name, isIssuer }: SourceFile, octets: Buffer): boolean {
    const read = attempt(() => {
        const certificate = new X509Certificate(octets);
        return { name, certificate, spki: PublicKeyOf(certificate) };
    });
    if (read) (isIssuer || read.certificate.ca ? found.issuers : found.leaves).push(read);
    return !!read;
}

const spkiOfPrivate = (key: KeyObject) => exportSpki(createPublicKey(key));

const encryptedKeyAsPem = (der: Buffer) =>
    Buffer.from(`-----BEGIN ENCRYPTED PRIVATE KEY-----
${der.toString('base64').replace(/.{64}(?=.)/g, '$&\n')}
-----END ENCRYPTED PRIVATE KEY-----
`);

/** Nothing but being read shows that DER holds a key. It goes on as PEM, which the name of its copy promises to other programs. */
function addDerKey(found: Classified, { name, bytes }: SourceFile): void {
    try {
        const key = ReadPrivateKey(bytes);
        const pem = Buffer.from(key.export({ format: 'pem', type: 'pkcs8' }));
        found.keys.push({ name, bytes: pem, encrypted: false, spki: spkiOfPrivate(key) });
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ERR_MISSING_PASSPHRASE')
            found.keys.push({ name, bytes: encryptedKeyAsPem(bytes), encrypted: true });
    }
}

function addPem(found: Classified, file: SourceFile, text: string): void {
    const { name, bytes } = file;
    for (const { label, body } of PemBlocks(text)) {
        if (label === 'CERTIFICATE') addCertificate(found, file, PemOctets(body));
        else if (label.endsWith('CERTIFICATE REQUEST')) found.csrs.push({ name, spki: CsrPublicKey(PemOctets(body)) });
        else if (label.endsWith('PRIVATE KEY')) {
            const encrypted = label.includes('ENCRYPTED') || /Proc-Type:\s*4,\s*ENCRYPTED/.test(body);
            const spki = encrypted ? undefined : attempt(() => spkiOfPrivate(ReadPrivateKey(bytes)));
            found.keys.push({ name, bytes, encrypted, spki });
        }
    }
}

/** Sorts files by what they hold; a PKCS#12 file alone is known by its name. What holds no credentials is passed over. */
export async function Classify(files: readonly SourceFile[]): Promise<Classified> {
    const found: Classified = { issuers: [], leaves: [], keys: [], csrs: [], p12s: [], configs: [], p7bs: [] };
    for (const [index, file] of files.entries()) {
        if (index % FILES_AT_A_TIME === 0) await letOthersIn();
        const { name, bytes } = file;
        if (/\.p7[bc]$/i.test(name)) found.p7bs.push(name);
        else if (bytes.includes('-----BEGIN')) addPem(found, file, bytes.toString('latin1'));
        else if (IsConfigText(bytes)) found.configs.push({ name, text: bytes.toString('utf8') });
        else if (/\.(p12|pfx)$/i.test(name)) found.p12s.push(file);
        else if (!addCertificate(found, file, bytes)) addDerKey(found, file);
    }
    return found;
}
