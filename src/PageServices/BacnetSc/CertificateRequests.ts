/*
 * Keeps the certificate requests made on this computer, from the new key pair to the imported
 * certificate. Each request is a folder with the key, the request and a record, and nothing is
 * held in memory: listing reads the folders again. A certificate that comes back is matched to its
 * folder by a fingerprint of its public key, so its file name doesn't matter. Both marking a
 * request as imported and lending its key to a candidate go through that match.
 */
import { createHash, generateKeyPair } from 'node:crypto';
import { access, readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { ReadCertificates } from '../../Common/Host/BacnetScCertificates';
import { loggerObj } from '../../Common/Host/Logger';
import type { PendingCertificateRequest } from '../../Common/Records/BacnetScImport';
import { isRecord, messageOf } from '../../Common/Unknown';
import { foreignKeyProblem, NO_KEY, type CandidateWithKeys } from './Candidate';
import { PublicKeyOf } from './Classify';
import { CreateFile, FillNewFolder, PRIVATE_FILE, SaveFile } from './PrivateFiles';
import { BuildCsrDer, CsrToPem } from './SigningRequest';
import { WriteZip } from './Zip';

const logger = loggerObj.child({ label: 'BacnetScCertificateRequests' });

/**
 * Requests already on disk are found by these names, so changing one hides them.
 */
const PENDING_REQUESTS_FOLDER = 'bacnet-sc-requests';
const REQUEST_FILE = 'request.json';
const IMPORTED_FILE = 'imported.json';
const REQUEST_NAME = 'brindor';
const PORT_ID = '1';
/**
 * A BACnet instance has 22 bits, and the highest value, 4194303, is reserved for "unspecified".
 */
const MAX_DEVICE_INSTANCE = 4_194_302;

/**
 * Used for writing and for reading back, so the two can't drift apart.
 */
const keyFileOf = (name: string) => `key-${name}.pem`;
const csrFileOf = (name: string) => `csr-${name}.pem`;
/**
 * Hashes the DER form of the public key, which a request and the certificate made from it have in
 * common.
 */
const fingerprintOf = (spki: Buffer) => createHash('sha256').update(spki).digest('hex');
const toJson = (record: object) => JSON.stringify(record, null, 2);

/** Texts that become parts of file names. */
const isValidCariName = (text: unknown): text is string =>
    typeof text === 'string' && /^[^<>:"/\\|?*\0-\x1f\x7f]+$/.test(text) && Buffer.byteLength(text) <= 128;

/** What goes to the authority: the request and a note, never the key. */
export function BuildRequestZip({ instance, portId, name, csrPem }: PendingCertificateRequest): Promise<Buffer> {
    // Device 12 with port 1 and name "brindor" gives "cert1/device-12/port-1/csr-brindor.pem". An
    // import reads the instance and port back from such a path.
    const device = `cert1/device-${instance}/`;
    const port = `${device}port-${portId}/`;
    const request = port + csrFileOf(name);
    const notes = [
        `Certificate request from the Quorvane BACnet Brindor for device ${instance}.`,
        `Please sign ${request} as a BACnet/SC device (client) certificate and return a CARI response with opr-${name}.pem beside the request and the issuer in cert1/issuer/.`,
        'The private key stays on the computer that made this request; import the response there.',
        '',
    ];
    // The names that end in a slash are the folders, with no content, listed before what lies in
    // them.
    return WriteZip({
        'cert1/': '',
        [device]: '',
        [port]: '',
        [request]: csrPem,
        'cert1/request-notes.txt': notes.join('\n'),
    });
}

/** Makes a key pair and a request for the device's certificate. Both are kept in a folder of their own. */
export async function CreateCertificateRequest(
    rootDirectory: string,
    instance: unknown,
    now = new Date(),
): Promise<PendingCertificateRequest> {
    // `Number.isInteger` doesn't convert, so the text "12" is refused too. From here on the
    // instance can go into folder and file names as plain digits.
    if (!Number.isInteger(instance) || Number(instance) < 0 || Number(instance) > MAX_DEVICE_INSTANCE)
        throw new Error(`The Brindor's device instance must be a whole number from 0 to ${MAX_DEVICE_INSTANCE}.`);
    const { publicKey, privateKey } = await promisify(generateKeyPair)('ec', { namedCurve: 'P-256' });
    // Goes into the request and into the fingerprint, which is how the answer is recognised later.
    const spki = publicKey.export({ format: 'der', type: 'spki' });
    const csrPem = CsrToPem(await BuildCsrDer(privateKey, spki, `Quorvane BACnet Brindor ${String(instance)}`));

    const createdAt = now.toISOString();
    // 2026-01-06T07:58:02.000Z becomes "20260106-075802", in UTC and without colons, which Windows
    // doesn't allow in file names.
    const stamp = createdAt.slice(0, 19).replace(/[-:]/g, '').replace('T', '-');
    const folderName = `device-${String(instance)}-${stamp}`;
    return FillNewFolder(join(rootDirectory, PENDING_REQUESTS_FOLDER), folderName, async folder => {
        const record = {
            folder,
            instance: Number(instance),
            portId: PORT_ID,
            name: REQUEST_NAME,
            createdAt,
            zipFileName: `cari-request-device-${String(instance)}.zip`,
            keyFile: join(folder, keyFileOf(REQUEST_NAME)),
            publicKeyFingerprint: fingerprintOf(spki),
        };
        // The key has no password, so `AttachPendingKeys` can hand it on as not encrypted.
        await CreateFile(record.keyFile, privateKey.export({ format: 'pem', type: 'pkcs8' }), PRIVATE_FILE);
        await CreateFile(join(folder, csrFileOf(REQUEST_NAME)), csrPem);
        // Written last: `readRequest` starts with this file, so a folder whose making broke off
        // earlier isn't listed. The record leaves out the request's text, which is read from its
        // own file.
        await CreateFile(join(folder, REQUEST_FILE), toJson(record));
        logger.info(
            `Made a certificate request for device ${record.instance} (port ${PORT_ID}, name ${REQUEST_NAME}) in ${folder}`,
        );
        return { ...record, csrPem };
    });
}

async function readImported(folder: string): Promise<PendingCertificateRequest['imported']> {
    try {
        const { importedAt, configFilePath, notAfter } = JSON.parse(
            await readFile(join(folder, IMPORTED_FILE), 'utf8'),
        ) as Record<string, unknown>;
        // The time is what makes it a mark; the other two fields may be missing and then read as
        // empty.
        if (typeof importedAt !== 'string') return undefined;
        return { importedAt, configFilePath: String(configFilePath ?? ''), notAfter: String(notAfter ?? '') };
    } catch {
        return undefined; // not answered yet
    }
}

/** Undefined for a folder that isn't ours or was left half written. */
async function readRequest(folder: string): Promise<PendingCertificateRequest | undefined> {
    try {
        const record: unknown = JSON.parse(await readFile(join(folder, REQUEST_FILE), 'utf8'));
        // These texts become parts of paths below, so they are checked first: a name such as
        // "../x" fails because of its slash.
        if (!isRecord(record) || !isValidCariName(record.name) || !isValidCariName(record.portId)) return undefined;
        if (!Number.isInteger(record.instance) || typeof record.createdAt !== 'string') return undefined;
        // Built from the folder just read and not from the path in the record, so requests still
        // work after the root directory has moved.
        const keyFile = join(folder, keyFileOf(record.name));
        // Throws when the key is gone, and the request is then left out: a certificate made from
        // it couldn't be used.
        await access(keyFile);
        const csrPem = await readFile(join(folder, csrFileOf(record.name)), 'utf8');
        const imported = await readImported(folder);
        // The fresh values come after the record, so they replace the folder and key path stored
        // in it.
        return { ...(record as unknown as PendingCertificateRequest), folder, keyFile, csrPem, ...(imported && { imported }) };
    } catch {
        return undefined;
    }
}

/** The newest first. */
export async function ListPendingRequests(rootDirectory: string): Promise<PendingCertificateRequest[]> {
    const parent = join(rootDirectory, PENDING_REQUESTS_FOLDER);
    // Before the first request there is no such folder, which reads as an empty list.
    const names = await readdir(parent).catch(() => []);
    const requests = await Promise.all(names.map(name => readRequest(join(parent, name))));
    // ISO times in UTC sort as text in the order of time.
    return requests.filter(request => request !== undefined).sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1));
}

function findRequestFor(requests: readonly PendingCertificateRequest[], pem: string): PendingCertificateRequest | undefined {
    // Only the first certificate in the text is looked at, so the device's own must come before
    // any issuer.
    const [certificate] = ReadCertificates(pem);
    const fingerprint = certificate && fingerprintOf(PublicKeyOf(certificate));
    return requests.find(({ publicKeyFingerprint }) => publicKeyFingerprint === fingerprint);
}

/** The request that the certificate answers, if one was made here, awaits nothing any more. */
export async function MarkRequestImported(
    rootDirectory: string,
    certificatePem: string,
    { configFilePath, notAfter }: { configFilePath: string; notAfter: string },
): Promise<void> {
    // Requests that are already marked are in this list too, so importing a certificate again
    // gives its request a new mark.
    const request = findRequestFor(await ListPendingRequests(rootDirectory), certificatePem);
    if (!request) return;
    const mark = { importedAt: new Date().toISOString(), configFilePath, notAfter };
    await SaveFile(join(request.folder, IMPORTED_FILE), toJson(mark));
    logger.info(`The certificate for the request in ${request.folder} was imported to ${configFilePath}.`);
}

/**
 * Gives the certificates that were made from a request of this computer the key kept with it. At a renewal last year's key may
 * lie beside the new certificate: that one gives way.
 */
export async function AttachPendingKeys(candidate: CandidateWithKeys, rootDirectory: string): Promise<CandidateWithKeys> {
    // Read once for the whole candidate, whose devices are then changed in place.
    const requests = await ListPendingRequests(rootDirectory);
    for (const device of candidate.devices) {
        // A PKCS#12 identity has no certificate to compare, and a key proved to match stays. Both
        // a wrong key and an undecided one go on to the search.
        if (!device.certificate || device.checks.keyMatches) continue;
        const request = findRequestFor(requests, device.certificate.pem);
        if (!request) continue;
        try {
            // Read before anything is changed, so that a failure leaves the device with its former
            // key and problems.
            const bytes = await readFile(request.keyFile);
            // Must come before `device.key` is replaced, because the problem to remove names the
            // old key.
            const settled = [NO_KEY, ...(device.key ? [foreignKeyProblem(device.key.name)] : [])];
            device.problems = device.problems.filter(problem => !settled.includes(problem));
            device.key = { name: basename(request.keyFile), bytes, encrypted: false };
            Object.assign(device.checks, { keyMatches: true, keyEncrypted: false });
            device.pendingRequest = { folder: request.folder, createdAt: request.createdAt };
            candidate.notes.push(`The certificate was made from the request kept in ${request.folder}; its private key is used.`);
        } catch (error) {
            // The device keeps its problems, which tell the user that the key is missing or wrong,
            // and the remaining devices still get their turn.
            logger.warn(`The key for the pending request in ${request.folder} could not be read: ${messageOf(error)}`);
        }
    }
    return candidate;
}
