/*
 * Makes keys and certificates for tests by running `openssl` on files in a folder. The constructor
 * writes the settings and an empty database first, because the later commands read them, and then
 * signs its own root or has an issuer do so. To issue is to make a request with a new key and then
 * sign it; both steps can also be called alone. Results are paths, not contents.
 */
import { X509Certificate } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { RunTool } from '../Machine';

const DAY_MS = 86_400_000;
/**
 * What follows `-newkey`, one array entry for each argument.
 */
const NEW_KEY = { EC: ['ec', '-pkeyopt', 'ec_paramgen_curve:P-256'], RSA: ['rsa:2048'], Ed25519: ['ed25519'] };

export interface Identity {
    /** Paths of PEM files. */
    certificate: string;
    /**
     * Not encrypted: `-nodes` leaves out the passphrase, for which openssl would otherwise ask.
     */
    key: string;
}

export type KeyAlgorithm = keyof typeof NEW_KEY;

interface Wish {
    /** Days from now. */
    from?: number;
    /**
     * May be negative: from -10 to -1 gives a certificate that expired yesterday.
     */
    to?: number;
    /**
     * Without it, a root gets RSA, and whatever is issued, authorities included, gets EC.
     */
    algorithm?: KeyAlgorithm;
    isAuthority?: boolean;
    /** Lines of an extension section, in place of the usual ones. */
    extensions?: readonly string[];
}

export const openssl = (...values: string[]): string => RunTool('openssl', values).toString();

/** "20270101120000Z" */
const dateText = (days: number) => `${new Date(Date.now() + days * DAY_MS).toISOString().replace(/[-:T]/g, '').slice(0, 14)}Z`;

/** An authority for certificates, which `openssl` makes in the folder given: no key lies in the repository. */
export class CertificateAuthority implements Identity {
    readonly certificate: string;
    readonly key: string;

    /** Its own root without an issuer. */
    constructor(
        private readonly folder: string,
        name = 'Test CA',
        issuer?: CertificateAuthority,
        algorithm?: KeyAlgorithm,
    ) {
        mkdirSync(folder, { recursive: true });
        // `openssl ca` needs its database even when empty. Since this clears it, a folder should
        // belong to one authority.
        for (const file of ['index.txt', 'index.txt.attr']) writeFileSync(join(folder, file), '');
        // A backslash would hide the letter behind it.
        const own = folder.replaceAll('\\', '/');
        // `[any]` serves as the policy and as the section for names. Random serials need no serial
        // file, and `unique_subject=no` lets one name have several certificates.
        const settings = [
            ...['[ca]', 'default_ca=own', '[own]', `new_certs_dir=${own}`, `database=${own}/index.txt`],
            ...['rand_serial=yes', 'unique_subject=no', 'default_md=default', 'policy=any', '[any]', 'commonName=supplied'],
            ...['[req]', 'distinguished_name=any', '[leaf]', 'basicConstraints=CA:FALSE'],
            ...['authorityKeyIdentifier=keyid', '[authority]', 'subjectKeyIdentifier=hash'],
            ...['basicConstraints=critical,CA:TRUE', 'keyUsage=critical,keyCertSign,cRLSign'],
        ];
        writeFileSync(this.settings, settings.join('\n'));
        if (issuer) {
            // The key and certificate of an intermediate lie in the issuer's folder, while its
            // settings and database are in its own.
            ({ certificate: this.certificate, key: this.key } = issuer.issue(name, { isAuthority: true, algorithm }));
            return;
        }
        this.certificate = join(folder, 'authority.pem');
        this.key = join(folder, 'authority.key');
        const made = ['-newkey', ...NEW_KEY[algorithm ?? 'RSA'], '-nodes', '-keyout', this.key];
        this.signItself(name, this.certificate, made);
    }

    /** The same root with another certificate for its key. */
    renewed(): CertificateAuthority {
        const certificate = join(this.folder, 'renewed.pem');
        // The subject consists of the common name alone, so without "CN=" the name is left.
        const { subject } = new X509Certificate(readFileSync(this.certificate));
        this.signItself(subject.replace('CN=', ''), certificate, ['-new', '-key', this.key]);
        // Goes round the constructor, which would clear the database and make a new key. The copy
        // shares folder and key with this one; only the certificate differs.
        return Object.assign(Object.create(CertificateAuthority.prototype) as CertificateAuthority, this, { certificate });
    }

    /**
     * `key` either makes a new key or names an existing one.
     */
    private signItself(name: string, certificate: string, key: string[]): void {
        const made = ['-extensions', 'authority', '-subj', `/CN=${name}`, ...key, '-out', certificate, '-days', '30'];
        openssl('req', '-x509', '-config', this.settings, ...made);
    }

    issue(name: string, { algorithm, ...wish }: Wish = {}): Identity {
        const { request, key } = this.request(name, algorithm);
        const certificate = request.replace(/csr$/, 'pem');
        this.sign(request, certificate, wish);
        return { certificate, key };
    }

    /** A new key pair and a request for it, which nobody has signed yet. Answers their paths. */
    request(name: string, algorithm: KeyAlgorithm = 'EC'): { request: string; key: string } {
        // "Hub 1" and "Hub-1" both become Hub-1.key, so the later one overwrites the earlier.
        const file = (extension: string) => join(this.folder, `${name.replace(/\W+/g, '-')}.${extension}`);
        const [request, key] = [file('csr'), file('key')];
        const made = ['-newkey', ...NEW_KEY[algorithm], '-nodes', '-keyout', key, '-out', request, '-subj', `/CN=${name}`];
        openssl('req', '-config', this.settings, ...made);
        return { request, key };
    }

    /** Refuses a request whose signature isn't that of its own key. */
    sign(request: string, certificate: string, { from = -1, to = 30, isAuthority = false, extensions }: Wish = {}): void {
        const span = ['-startdate', dateText(from), '-enddate', dateText(to)];
        // Given here and not in the settings, as an intermediate's files lie elsewhere and a
        // renewed root has another certificate.
        const by = ['-cert', this.certificate, '-keyfile', this.key, '-extensions', isAuthority ? 'authority' : 'leaf'];
        // Suits leaves only, as the file has no `[authority]` section. Each such signing
        // overwrites it.
        if (extensions) {
            const file = join(this.folder, 'extensions.cnf');
            writeFileSync(file, ['[leaf]', ...extensions].join('\n'));
            by.push('-extfile', file);
        }
        const files = ['-in', request, '-out', certificate];
        // `-batch` keeps openssl from asking for confirmation; `-notext` leaves just the PEM block
        // in the file.
        openssl('ca', '-batch', '-notext', '-config', this.settings, ...by, ...span, ...files);
    }

    private get settings(): string {
        return join(this.folder, 'openssl.cnf');
    }
}
