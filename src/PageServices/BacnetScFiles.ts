/*
 * Answers what a page asks about BACnet/SC configurations, certificate imports and certificate
 * requests. File paths sent by a page go through an accept function first, and the modules under
 * BacnetSc then do the reading and writing. An import takes two calls: a read puts the candidate,
 * private keys included, into `shown` and gives the page a copy without them plus a fresh id, and
 * the save must send that id back. So a later read makes an earlier id useless, and a finished
 * save forgets the candidate.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { createSecureContext } from 'node:tls';
import {
    BACNET_SC_FILE_MEMBERS,
    isBacnetScPackagePath,
    isPkcs12FilePath,
    type LooseConfigurationFields,
} from '../Common/BacnetScConfiguration';
import { ResolveRouteToHub } from '../Common/Host/BacnetScRoute';
import { loggerObj } from '../Common/Host/Logger';
import { TakesTooManyRounds } from '../Common/Host/PasswordRounds';
import { appPaths } from '../Common/Host/Paths';
import type { BacnetScImportFindings, CertificateRequestFile, PendingCertificateRequest } from '../Common/Records/BacnetScImport';
import type { BACnetSCSettings } from '../Common/Settings';
import { messageOf } from '../Common/Unknown';
import type { CandidateWithKeys, InUse } from './BacnetSc/Candidate';
import {
    AttachPendingKeys,
    BuildRequestZip,
    CreateCertificateRequest,
    ListPendingRequests,
    MarkRequestImported,
} from './BacnetSc/CertificateRequests';
import { LoadConfigurationFile, WriteConfigurationFile } from './BacnetSc/ConfigurationFile';
import { ReadBacnetScImportFiles, ReadBacnetScImportSource } from './BacnetSc/ImportSources';
import { extractBacnetScPackage, saveBacnetScPackage } from './BacnetSc/Package';
import { SaveBacnetScImport } from './BacnetSc/SaveImport';
import type { BacnetScPackageLoadResult } from './Contracts';
import { fieldsOf, isPath, type AcceptPath } from './Files';

const logger = loggerObj.child({ label: 'BacnetScFiles' });

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** The full paths of the files that the settings name, which may lie anywhere. */
export function FilesOfSettings(settings: Partial<BACnetSCSettings> | undefined): string[] {
    // Relative names count from the folder of the configuration: with `/site/a.config`, a member
    // `ca.pem` becomes `/site/ca.pem`, while an absolute name stays as it is. Without a
    // configuration path, `dirname` gives `.`, the working directory.
    const folder = dirname(textOf(settings?.configFilePath));
    // Empty names are dropped before `resolve`, which would turn them into the folder itself.
    return (['configFilePath', ...BACNET_SC_FILE_MEMBERS] as const)
        .map(member => textOf(settings?.[member]))
        .filter(Boolean)
        .map(file => resolve(folder, file));
}

interface Places {
    accepted: AcceptPath;
    acceptedNamed: AcceptPath;
    acceptedChosen: AcceptPath;
    /** The configuration names these files. */
    noteNamed(configuration: string, files: readonly string[]): void;
    settings(): Partial<BACnetSCSettings> | undefined;
}

async function asFile(request: PendingCertificateRequest): Promise<CertificateRequestFile> {
    return { request, zipHex: (await BuildRequestZip(request)).toString('hex') };
}

/** The configurations and credentials of BACnet/SC, read and written for a page. */
export function CreateBacnetScServices({ accepted, acceptedNamed, acceptedChosen, noteNamed, settings }: Places) {
    const documents = () => appPaths.PATH_DOCUMENTS_DIR;
    /** The last one that a page was shown, with the keys that no page gets. */
    let shown: { id: string; candidate: CandidateWithKeys } | undefined;

    // Gives an import the CA file and hubs of the present settings. If no CA file is named or it
    // can't be read, the answer is undefined and the import goes on without them; an empty file
    // still counts, since a Buffer is truthy at any length.
    async function inUse(): Promise<InUse | undefined> {
        const { configFilePath, caCertificateFile, primaryHub, secondaryHub } = settings() ?? {};
        if (!caCertificateFile) return undefined;
        const path = resolve(dirname(textOf(configFilePath)), caCertificateFile);
        const bytes = await readFile(path).catch(() => undefined);
        const hubs = { primaryHub: textOf(primaryHub), secondaryHub: textOf(secondaryHub) };
        return bytes && { ca: { name: basename(path), bytes }, hubs };
    }

    // Both awaits come before `shown` is replaced, so a failed read leaves the earlier candidate
    // and its id usable. When two reads overlap, the one that finishes last can be saved.
    async function show(read: Promise<CandidateWithKeys>): Promise<BacnetScImportFindings> {
        const candidate = await AttachPendingKeys(await read, documents());
        shown = { id: randomUUID(), candidate };
        // Takes the key and the PKCS#12 content out of each device and puts back just the name
        // and, for a key, whether it is encrypted. Spreading an undefined `key` or `p12` adds
        // nothing.
        const devices = candidate.devices.map(({ key, p12, ...device }) => ({
            ...device,
            ...(key && { key: { name: key.name, encrypted: key.encrypted } }),
            ...(p12 && { p12: { name: p12.name } }),
        }));
        // `devices` must follow the spread of the candidate: in the other order, the devices with
        // their keys would overwrite the stripped ones.
        return { ...candidate, devices, id: shown.id };
    }

    /** Each file that is to be copied must be the user's choice or named already. */
    async function configurationFields(sent: unknown): Promise<LooseConfigurationFields> {
        const fields: Record<string, unknown> = { ...fieldsOf(sent) };
        for (const member of BACNET_SC_FILE_MEMBERS)
            if (isPath(fields[member])) fields[member] = await acceptedNamed(fields[member]);
        return fields;
    }

    return {
        async LoadBacnetScConfiguration(sent: unknown): Promise<BacnetScPackageLoadResult> {
            const { path: named } = fieldsOf(sent);
            if (!isPath(named)) throw new Error('A BACnet/SC configuration path is required.');
            const file = await acceptedNamed(named);
            const loaded = await (isBacnetScPackagePath(file)
                ? extractBacnetScPackage(file)
                : LoadConfigurationFile(file, acceptedNamed));
            // Comes after the load, so a configuration that was refused or couldn't be read adds
            // no names.
            noteNamed(
                file,
                BACNET_SC_FILE_MEMBERS.map(member => loaded.parsedConfiguration[member]),
            );
            return loaded;
        },

        async WriteBacnetScConfiguration(sent: unknown) {
            const { path, fields } = fieldsOf(sent);
            if (!isPath(path)) throw new Error('A BACnet/SC configuration file path is required.');
            return WriteConfigurationFile(await accepted(path), await configurationFields(fields));
        },

        async WriteBacnetScPackage(sent: unknown) {
            const { path, fields } = fieldsOf(sent);
            if (!isPath(path) || path.trim() === '') throw new Error('A BACnet/SC package output path is required.');
            return saveBacnetScPackage(await accepted(path.trim()), await configurationFields(fields));
        },

        async ReadBacnetScImportSource(sent: unknown) {
            const { path } = fieldsOf(sent);
            if (!isPath(path)) throw new Error('Choose a file or a folder.');
            return show(ReadBacnetScImportSource(await acceptedChosen(path), acceptedNamed, await inUse()));
        },

        async ReadBacnetScImportFiles(sent: unknown) {
            const { paths } = fieldsOf(sent);
            // A blank or non-string entry becomes an empty string instead of being dropped, so the
            // others keep their positions: `['a.pem', ' ', 'b.pem']` gives three entries, the
            // middle one empty. `Promise.all` keeps this order too.
            const files = (Array.isArray(paths) ? paths : []).map(path =>
                isPath(path) && path.trim() ? acceptedChosen(path) : '',
            );
            // The hubs are typed beside the files.
            const { ca } = (await inUse()) ?? {};
            return show(ReadBacnetScImportFiles(await Promise.all(files), ca && { ca }));
        },

        async SaveBacnetScImport(sent: unknown) {
            const { candidateId, deviceId, name, primaryHub, secondaryHub, validateHubCertificate } = fieldsOf(sent);
            // Fails before any read, after a finished save, and when a later read has replaced the
            // candidate that the page still displays.
            if (!shown || shown.id !== candidateId) throw new Error('Choose the certificates again: others were read since.');
            const { candidate } = shown;
            const choice = {
                deviceId: textOf(deviceId),
                name: textOf(name),
                primaryHub: textOf(primaryHub),
                secondaryHub: textOf(secondaryHub),
                validateHubCertificate: validateHubCertificate !== false,
            };
            // If this throws, `shown` stays, and the page can save again with the same id.
            const saved = await SaveBacnetScImport(candidate, choice, documents());
            shown = undefined; // with its keys
            const device = candidate.devices.find(({ id }) => id === deviceId);
            // The configuration is already saved here, so a failure to mark the request is only
            // logged and the page still gets its result.
            if (device?.certificate)
                await MarkRequestImported(documents(), device.certificate.pem, {
                    configFilePath: saved.configFilePath,
                    notAfter: device.notAfter,
                }).catch(error => logger.warn(`Could not mark the certificate request as imported: ${messageOf(error)}`));
            return saved;
        },

        CreateBacnetScCertificateRequest: async (sent: unknown) =>
            asFile(await CreateCertificateRequest(documents(), fieldsOf(sent).instance)),

        ListBacnetScCertificateRequests: () => ListPendingRequests(documents()),

        async RebuildBacnetScCertificateRequest(sent: unknown) {
            const requests = await ListPendingRequests(documents());
            // The sent folder is only compared with the listed ones, never used as a path.
            const request = requests.find(({ folder }) => folder === fieldsOf(sent).folder);
            if (!request) throw new Error('That request is no longer kept on this computer.');
            return asFile(request);
        },

        /** The key itself never reaches a page. A file that can't be read is for the connect to report. */
        async NeedsKeyPassword(sent: unknown): Promise<boolean> {
            const { certificate, key } = fieldsOf(sent);
            // A PKCS#12 file takes the certificate's place and carries the key itself, so the
            // `key` field is then ignored.
            const isBundle = isPkcs12FilePath(certificate);
            const named = isBundle ? certificate : key;
            const file =
                isPath(named) &&
                (await acceptedNamed(named)
                    .then(path => readFile(path))
                    .catch(() => undefined));
            // Must precede the trial below, which opens the bundle synchronously and holds up the
            // process while the key is derived.
            if (!file || TakesTooManyRounds(file)) return false;
            // An encrypted PEM key says so in its text, as in `BEGIN ENCRYPTED PRIVATE KEY`.
            // Decoding as latin1 gives one character per byte, so binary content can't fail here.
            if (!isBundle) return /ENCRYPTED|DEK-Info:/i.test(file.toString('latin1'));
            try {
                createSecureContext({ pfx: file });
                return false;
            } catch (error) {
                // The trial used no password, so a failed MAC check means that one is needed.
                // Other errors, such as a damaged file, answer false.
                return /mac verify failure/i.test(messageOf(error));
            }
        },

        ResolveRouteToHub(sent: unknown) {
            const { hubUri, adapterName } = fieldsOf(sent);
            return ResolveRouteToHub(String(hubUri ?? ''), String(adapterName ?? ''));
        },
    };
}
