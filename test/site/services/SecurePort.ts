import { createPrivateKey, X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { CertificateAuthority, KeyAlgorithm } from '../CertificateAuthority';
import type { PlayedHub } from '../PlayedHub';
import type { DeviceDescription, DeviceTraits, PlayedDevice } from '../PlayedDevice';
import type { SiteService } from '../Service';
import { propertyNumber } from '../Values';
import { ContentOf, PlayedFile } from './Files';

declare module '../PlayedDevice' {
    interface DeviceTraits {
        /** It has a BACnet/SC port, and makes key pairs for it. The paths of all of them, which no peer can read. */
        securePort?: { authority: CertificateAuthority; keys: string[]; algorithm?: KeyAlgorithm };
    }
}

const FILES = { operational: 1, request: 2, issuers: [3, 4] };
const COMMAND = propertyNumber('command');
const GENERATE_CSR_FILE = 8;
const GENERATION_MS = 1200;
const RESTART_MS = 500;
const PORT = 'network-port 1';

const contentOf = (device: PlayedDevice, file: number) => ContentOf(device.object(`file ${file}`)) as Buffer;

function makeRequest(device: PlayedDevice, { authority, keys, algorithm }: NonNullable<DeviceTraits['securePort']>): void {
    const { request, key } = authority.request(`device ${device.instance} ${keys.length}`, algorithm);
    keys.push(key);
    device.remove(`file ${FILES.request}`);
    device.add(PlayedFile(FILES.request, readFileSync(request)));
}

/**
 * A small controller whose certificates lie in files: 1 the operational one, 2 the signing request, 3 and 4 those of the
 * issuers. Its BACnet/SC port is Network Port 1.
 */
export function SecureController(
    instance: number,
    authority: CertificateAuthority,
    more?: Partial<DeviceDescription>,
    algorithm?: KeyAlgorithm,
) {
    const { certificate, key } = authority.issue(`device ${instance} 0`, { ...(algorithm && { algorithm }) });
    const contents = [certificate, certificate.replace(/pem$/, 'csr'), authority.certificate].map(path => readFileSync(path));
    const port = {
        id: PORT,
        properties: {
            'network-type': 'secure-connect',
            command: 'idle',
            'operational-certificate-file': `file ${FILES.operational}`,
            'certificate-signing-request-file': `file ${FILES.request}`,
            'issuer-certificate-files': FILES.issuers.map(file => `file ${file}`),
        },
    };
    return {
        ...{ instance, maxApdu: 480, segmentation: 'no-segmentation', password: 'geheim' },
        securePort: { authority, keys: [key], ...(algorithm && { algorithm }) },
        ...more,
        objects: [...[...contents, Buffer.alloc(0)].map((content, at) => PlayedFile(at + 1, content)), port],
    } satisfies DeviceDescription;
}

/** With what it would dial its hub now: what its files hold, and the key that goes with it. */
export function CredentialsOf(device: PlayedDevice) {
    const cert = contentOf(device, FILES.operational);
    const keys = (device.traits.securePort?.keys ?? []).map(path => readFileSync(path));
    const key = keys.find(each => new X509Certificate(cert).checkPrivateKey(createPrivateKey(each)));
    const ca = FILES.issuers.map(file => contentOf(device, file)).filter(({ length }) => length > 0);
    return { cert, ca, key };
}

/**
 * Makes that device the hub: it shows what its port holds, and takes a change up when it is reinitialized. From then on the site's
 * devices with such a port are silent unless it admits them.
 */
export async function PutHubOn(device: PlayedDevice, hub: PlayedHub): Promise<void> {
    const others = device.site.devices.filter(({ traits }) => traits.securePort).filter(each => each !== device);
    const join = async (other: PlayedDevice) => {
        other.traits.silent = true;
        other.traits.silent = !(await hub.admits(CredentialsOf(other)));
    };
    const start = async () => {
        hub.die();
        await hub.start(CredentialsOf(device));
        await Promise.all(others.map(join));
    };
    device.object(PORT).set('sc-hub-function-enable', true);
    device.on('restart', () => {
        for (const { traits } of others) traits.silent = true;
        // Its acknowledgement gets out before.
        device.site.after(RESTART_MS, () => void start());
    });
    for (const other of others) other.on('restart', () => void join(other));
    await start();
}

export default {
    setUp(device) {
        const { securePort } = device.traits;
        if (!securePort) return;
        device.on('change', (port, property) => {
            if (property !== COMMAND || port.get(COMMAND) !== GENERATE_CSR_FILE) return;
            device.site.after(GENERATION_MS, () => {
                makeRequest(device, securePort);
                port.set(COMMAND, 'idle');
            });
        });
    },
} satisfies SiteService;
