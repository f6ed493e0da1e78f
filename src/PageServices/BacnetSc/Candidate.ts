/*
 * Turns the files of an import source into one candidate: the identities found, their issuers, the
 * hubs and a default choice. `BuildCandidate` has the files sorted by kind, may add the CA in use
 * to the issuers found, and only then builds the devices, since their signature check reads that
 * same list. What speaks against an identity is gathered as text beside it instead of being
 * thrown. While the devices are built they share one set of keys already given out, so the order
 * of the certificates can affect which key a later one gets.
 */
import { setImmediate as letOthersIn } from 'node:timers/promises';
import {
    normalizeBooleanText,
    parseBacnetScConfigurationText,
    sanitizeBacnetScConfigurationReference,
} from '../../Common/BacnetScConfiguration';
import { flattened, isSignedBy } from '../../Common/Host/BacnetScCertificates';
import type {
    BacnetScImportCandidate,
    BacnetScImportDevice,
    BacnetScImportFormat,
    BacnetScImportIssuer,
} from '../../Common/Records/BacnetScImport';
import { Classify, type Classified, type FoundCertificate, type FoundKey, type SourceFile } from './Classify';

/** With the octets that no page gets. */
export interface DeviceWithKey extends BacnetScImportDevice {
    /**
     * May be a key that was only guessed from names; `checks.keyMatches` tells whether it was
     * proved.
     */
    key?: { name: string; bytes: Buffer; encrypted: boolean };
    /**
     * Stands in place of `certificate`: a device is built with one or the other, and the search
     * for the default device relies on that.
     */
    p12?: { name: string; bytes: Buffer };
}

export type CandidateWithKeys = BacnetScImportCandidate<DeviceWithKey>;

/** What the settings name now. */
export interface InUse {
    ca: SourceFile;
    hubs?: { primaryHub: string; secondaryHub: string };
}

/**
 * The notes and problems given here come before those that `BuildCandidate` adds. Without `inUse`,
 * nothing is taken over from the settings.
 */
export interface Source {
    format: BacnetScImportFormat;
    sourcePath: string;
    files: SourceFile[];
    inUse?: InUse;
    notes: string[];
    problems: string[];
}

/**
 * `AttachPendingKeys` finds this problem again by comparing the whole text, so both places must
 * use this constant.
 */
export const NO_KEY = 'No private key was found for this certificate.';
export const foreignKeyProblem = (name: string) => `The private key ${name} does not belong to this certificate.`;

/**
 * Keeps the closing slash: "a/b.pem" gives "a/". A name without a slash gives an empty folder, and
 * `baseNameOf` then gives the whole name.
 */
const folderOf = (name: string) => name.slice(0, name.lastIndexOf('/') + 1);
const baseNameOf = (name: string) => name.slice(name.lastIndexOf('/') + 1);
/**
 * Null means no number. Device 0 is a real instance, so callers must test for null and not for a
 * falsy value.
 */
const numberIn = (text: string, pattern: RegExp) => {
    const digits = pattern.exec(text)?.[1];
    return digits === undefined ? null : Number(digits);
};

/** "device-12" anywhere in the path, or a file such as "cert_12.crt". */
const instanceFromName = (name: string) =>
    numberIn(name, /device-(\d+)/i) ?? numberIn(name, /(?:^|[/_-])(?:opr|key|csr|cert|crt|device)[-_]?(\d+)\.[a-z\d]+$/i);

/** By its public key, or else the one that its name or folder speaks for. */
function findKey(leaf: FoundCertificate, instance: number | null, { leaves, keys }: Classified, taken: Set<FoundKey>) {
    // Equal public keys are proof. A key without `spki` can't be compared and is reached only by
    // the guesses below.
    const own = keys.find(({ spki }) => spki?.equals(leaf.spki));
    // If an earlier certificate took one of two keys in this folder, the other is now the only one
    // left and can be matched by folder.
    const inFolder = keys.filter(key => folderOf(key.name) === folderOf(leaf.name) && !taken.has(key));
    // From proof to the weakest guess: public key, instance number in the name, sole free key in
    // the folder, sole key beside a sole certificate.
    const key =
        own ??
        (instance === null ? undefined : keys.find(({ name }) => instanceFromName(name) === instance)) ??
        (inFolder.length === 1 ? inFolder[0] : undefined) ??
        (leaves.length === 1 && keys.length === 1 ? keys[0] : undefined);
    if (key) taken.add(key);
    // Null means that nobody can tell: there is no key, or it is encrypted. A readable key that
    // was merely guessed counts as a mismatch.
    return { key, keyMatches: own ? true : key && !key.encrypted ? false : null };
}

function buildDevice(leaf: FoundCertificate, found: Classified, taken: Set<FoundKey>): Omit<DeviceWithKey, 'id'> {
    const { name, certificate } = leaf;
    const sanInstance = numberIn(certificate.subjectAltName ?? '', /bacnet:\/\/(\d+)/i);
    const nameInstance = instanceFromName(name);
    const instance = sanInstance ?? nameInstance;
    const ownCsr = found.csrs.find(({ spki }) => spki?.equals(leaf.spki));
    const isNear = (other: string) =>
        folderOf(other) === folderOf(name) || (instance !== null && instanceFromName(other) === instance);
    // A request for the same key wins. One that is merely near is still shown, with the problem
    // that its key differs.
    const csr = ownCsr ?? found.csrs.find(request => isNear(request.name));
    const { key, keyMatches } = findKey(leaf, instance, found, taken);
    // What a hub shows for itself has signed nobody.
    const issuers = found.issuers.filter(issuer => issuer.certificate.ca);
    // Null is "not checked" and must stay apart from false, which accuses the certificate of a
    // wrong signer.
    const chainsToIssuer = issuers.length === 0 ? null : issuers.some(issuer => isSignedBy(certificate, issuer.certificate));
    const subject = flattened(certificate.subject);
    const notAfter = certificate.validTo;
    // A date that can't be parsed gives NaN, which compares as false and so counts as not expired.
    const expired = Date.parse(notAfter) < Date.now();
    // "device-12/port-1/opr.pem" gives "1", and the label then reads "Device 12 (port 1)".
    const port = /port-([^/]*)/i.exec(name)?.[1] ?? '';

    // An entry whose condition fails leaves false, null or another value that isn't text; the
    // filter at the end keeps only the strings.
    const problems = [
        !key && NO_KEY,
        key && keyMatches === false && foreignKeyProblem(key.name),
        chainsToIssuer === false &&
            `This certificate is not signed by ${issuers.map(issuer => flattened(issuer.certificate.subject)).join(' or ')}.`,
        csr && !ownCsr && `Its certificate signing request (${csr.name}) is for a different key.`,
        expired && `This certificate expired on ${notAfter}.`,
        sanInstance !== null &&
            nameInstance !== null &&
            sanInstance !== nameInstance &&
            `The certificate is for device ${sanInstance}, but its file or folder says ${nameInstance}.`,
    ];
    return {
        label: instance === null ? subject : `Device ${instance}${port && ` (port ${port})`}`,
        instance,
        port,
        subject,
        notAfter,
        certificate: { name, pem: certificate.toString() },
        ...(key && { key: { name: key.name, bytes: key.bytes, encrypted: key.encrypted } }),
        ...(csr && { csr: { name: csr.name } }),
        checks: {
            chainsToIssuer,
            csrMatches: csr ? csr === ownCsr : null,
            keyMatches,
            keyEncrypted: key?.encrypted ?? null,
            sanInstance,
            expired,
        },
        problems: problems.filter(problem => typeof problem === 'string'),
    };
}

/** Opened with its password when connecting, never here. */
function buildP12Device({ name, bytes }: SourceFile): Omit<DeviceWithKey, 'id'> {
    // The name is all there is to go by, so subject and expiry stay empty, and checks that need
    // the contents are null.
    const instance = instanceFromName(name);
    return {
        label: instance === null ? baseNameOf(name) : `Device ${instance} (${baseNameOf(name)})`,
        instance,
        port: '',
        subject: '',
        notAfter: '',
        p12: { name, bytes },
        checks: {
            chainsToIssuer: null,
            csrMatches: null,
            keyMatches: null,
            keyEncrypted: null,
            sanInstance: null,
            expired: false,
        },
        problems: [],
    };
}

async function buildDevices(found: Classified): Promise<DeviceWithKey[]> {
    // Lives for one build only, so a second import starts with no key given out.
    const taken = new Set<FoundKey>();
    const devices: Omit<DeviceWithKey, 'id'>[] = [];
    for (const leaf of found.leaves) {
        // Checking signatures holds up the whole process, so before the first certificate and
        // after each eight the event loop gets a turn.
        if (devices.length % 8 === 0) await letOthersIn();
        devices.push(buildDevice(leaf, found, taken));
    }
    devices.push(...found.p12s.map(buildP12Device));
    // Devices without a number go last. Equal orders are compared by label first, because Infinity
    // minus Infinity is NaN and no order for a sort. The ids are numbered after sorting, so they
    // follow the shown order and mean nothing in another candidate.
    const orderOf = ({ instance }: { instance: number | null }) => instance ?? Infinity;
    return devices
        .sort((a, b) => (orderOf(a) === orderOf(b) ? a.label.localeCompare(b.label) : orderOf(a) - orderOf(b)))
        .map((device, index) => ({ id: `device-${index + 1}`, ...device }));
}

function uniqueIssuers({ issuers }: Classified): BacnetScImportIssuer[] {
    const byFingerprint = new Map<string, BacnetScImportIssuer>();
    for (const { name, certificate } of issuers) {
        // The fingerprint covers the whole certificate: copies of one CA in several files become
        // one entry under the first name, while a renewed CA with the same subject stays separate.
        const fingerprint = certificate.fingerprint256;
        if (byFingerprint.has(fingerprint)) continue;
        byFingerprint.set(fingerprint, {
            name,
            pem: certificate.toString(),
            subject: flattened(certificate.subject),
            fingerprint,
        });
    }
    return [...byFingerprint.values()];
}

/** A renewed certificate often comes back alone, signed again by the authority in use: all else stays as it is. */
async function keepWhatIsInUse(found: Classified, { ca, hubs }: InUse): Promise<{ notes: string[]; hubs?: InUse['hubs'] }> {
    const { issuers } = await Classify([ca]);
    // One certificate signed by the CA in use is enough. If there is none, the source belongs to
    // another authority, and neither CA nor hubs are carried over.
    if (!found.leaves.some(leaf => issuers.some(issuer => isSignedBy(leaf.certificate, issuer.certificate))))
        return { notes: [] };
    // The source brings its own issuers, so only the hubs are kept.
    if (found.issuers.length > 0) return { notes: [], hubs };
    // Changes the caller's `found`, so that the device checks and the issuer list see this CA as
    // well.
    found.issuers.push(...issuers);
    return { notes: ['The CA certificate in use has signed this one too, and is kept.'], hubs };
}

/**
 * Called only when no issuer is known. A PKCS#12 file alone gets a note, as it may hold its CA;
 * once a plain certificate is there too, it is a problem.
 */
function describeMissingIssuer({ p12s, leaves }: Classified): Pick<Source, 'notes' | 'problems'> {
    const missing = 'No issuer (CA) certificate was found';
    if (p12s.length > 0 && leaves.length > 0)
        return {
            notes: [],
            problems: [`${missing}. Only the PKCS#12 file can bring its own: choose that identity, or add the CA certificate.`],
        };
    if (p12s.length > 0)
        return { notes: [`${missing} beside the PKCS#12 file, so the hub is checked with the CA inside it.`], problems: [] };
    const remedy = 'Add the CA certificate, or turn off "Check the hub\'s certificate".';
    return { notes: [], problems: [`${missing}, so the hub's certificate can't be checked. ${remedy}`] };
}

/** Finds the identities in a source, with all that speaks against each. Fails only at a configuration that can't be read. */
export async function BuildCandidate(source: Source): Promise<CandidateWithKeys> {
    const { format, sourcePath, files, inUse } = source;
    const found = await Classify(files);
    const kept = inUse ? await keepWhatIsInUse(found, inUse) : { notes: [] };
    // Reads the issuers after `keepWhatIsInUse` may have added some; asked earlier, it would
    // report a CA as missing that was kept.
    const { notes, problems } = found.issuers.length > 0 ? { notes: kept.notes, problems: [] } : describeMissingIssuer(found);
    const devices = await buildDevices(found);
    const issuers = uniqueIssuers(found);
    // The first configuration that names a primary hub counts; its hubs go before those in use.
    const configuration = found.configs
        .map(({ text }) => parseBacnetScConfigurationText(text))
        .find(({ primaryHub }) => primaryHub);
    const hubs = configuration ?? kept.hubs;
    const preferred = sanitizeBacnetScConfigurationReference(configuration?.clientCertificateFile ?? '');
    // Only base names are compared, so the folder in which the certificate lies doesn't matter.
    const named = preferred && devices.find(({ certificate, p12 }) => baseNameOf((certificate ?? p12)!.name) === preferred);
    // Among several devices with none named by the configuration, none is preselected and the
    // default id is empty.
    const chosen = named || (devices.length === 1 ? devices[0] : undefined);
    return {
        format,
        sourcePath,
        primaryHub: hubs?.primaryHub ?? '',
        secondaryHub: hubs?.secondaryHub ?? '',
        validateHubCertificate: normalizeBooleanText(configuration?.validateHubCertificate) !== 'false',
        issuers,
        devices,
        defaultDeviceId: chosen?.id ?? '',
        problems: [
            ...source.problems,
            ...problems,
            ...found.p7bs.map(name => `${name} can't be read. Ask for its certificates as .pem, .crt or .cer files.`),
            ...(devices.length > 0 ? [] : ['No device certificate or .p12 identity was found.']),
        ],
        notes: [...source.notes, ...notes],
    };
}
