import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { RunTool } from '../Machine';

const DAY_MS = 86_400_000;

export interface Identity {
    /** Paths of PEM files. */
    certificate: string;
    key: string;
}

interface Wish {
    /** Days from now. */
    from?: number;
    to?: number;
    algorithm?: 'EC' | 'RSA';
    isAuthority?: boolean;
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
    ) {
        mkdirSync(folder, { recursive: true });
        for (const file of ['index.txt', 'index.txt.attr']) writeFileSync(join(folder, file), '');
        // A backslash would hide the letter behind it.
        const own = folder.replaceAll('\\', '/');
        const settings = [
            ...['[ca]', 'default_ca=own', '[own]', `new_certs_dir=${own}`, `database=${own}/index.txt`],
            ...['rand_serial=yes', 'unique_subject=no', 'default_md=sha256', 'policy=any', '[any]', 'commonName=supplied'],
            ...['[req]', 'distinguished_name=any', '[leaf]', 'basicConstraints=CA:FALSE'],
            ...['authorityKeyIdentifier=keyid', '[authority]', 'subjectKeyIdentifier=hash'],
            ...['basicConstraints=critical,CA:TRUE', 'keyUsage=critical,keyCertSign,cRLSign'],
        ];
        writeFileSync(this.settings, settings.join('\n'));
        if (issuer) {
            ({ certificate: this.certificate, key: this.key } = issuer.issue(name, { isAuthority: true }));
            return;
        }
        this.certificate = join(folder, 'authority.pem');
        this.key = join(folder, 'authority.key');
        const made = ['-newkey', 'rsa:2048', '-nodes', '-keyout', this.key, '-out', this.certificate, '-days', '30'];
        openssl('req', '-x509', '-config', this.settings, '-extensions', 'authority', '-subj', `/CN=${name}`, ...made);
    }

    issue(name: string, { algorithm, ...wish }: Wish = {}): Identity {
        const { request, key } = this.request(name, algorithm);
        const certificate = request.replace(/csr$/, 'pem');
        this.sign(request, certificate, wish);
        return { certificate, key };
    }

    /** A new key pair and a request for it, which nobody has signed yet. Answers their paths. */
    request(name: string, algorithm: Wish['algorithm'] = 'EC'): { request: string; key: string } {
        const file = (extension: string) => join(this.folder, `${name.replace(/\W+/g, '-')}.${extension}`);
        const [request, key] = [file('csr'), file('key')];
        const kind = algorithm === 'EC' ? ['ec', '-pkeyopt', 'ec_paramgen_curve:P-256'] : ['rsa:2048'];
        const made = ['-newkey', ...kind, '-nodes', '-keyout', key, '-out', request, '-subj', `/CN=${name}`];
        openssl('req', '-config', this.settings, ...made);
        return { request, key };
    }

    /** Refuses a request whose signature isn't that of its own key. */
    sign(request: string, certificate: string, { from = -1, to = 30, isAuthority = false }: Wish = {}): void {
        const span = ['-startdate', dateText(from), '-enddate', dateText(to)];
        const by = ['-cert', this.certificate, '-keyfile', this.key, '-extensions', isAuthority ? 'authority' : 'leaf'];
        const files = ['-in', request, '-out', certificate];
        openssl('ca', '-batch', '-notext', '-config', this.settings, ...by, ...span, ...files);
    }

    private get settings(): string {
        return join(this.folder, 'openssl.cnf');
    }
}
