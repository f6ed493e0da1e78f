import { createHash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import {
    BACNET_SC_CONFIGURATION_FILE_NAME,
    buildBacnetScConfigurationText,
    createBacnetScConfigurationFields,
    isPkcs12FilePath,
    parseBacnetScConfigurationText,
    sanitizeBacnetScConfigurationReference,
    type BacnetScConfigurationFields,
    type LooseConfigurationFields,
} from '../../Common/BacnetScConfiguration';
import { defaultPackageBaseDirectory, PackageUsersFile, ReadPackageUsers } from '../../Common/Host/BacnetScPackageFolders';
import { appPaths } from '../../Common/Host/Paths';
import type { BacnetScPackageLoadResult } from '../Contracts';
import { EnsurePrivateFolder, PRIVATE_FILE, ReadNamedFile, SaveFile } from './PrivateFiles';
import { MAX_FILE_BYTES, MAX_FILES, ReadZipEntries, WriteZip, type ZipEntry } from './Zip';

/** The first of each is written; packages of earlier versions have the others. */
const NAMES = {
    ca: ['issuer-certificate.pem', 'hub-cert.pem'],
    p12: ['device.p12'],
    certificate: ['operational-certificate.pem', 'device-cert.pem'],
    key: ['private-key.pem', 'device-key.pem'],
} as const;

const README = [
    'Quorvane BACnet Brindor BACnet/SC package',
    '',
    'This .bacnetsc archive contains a portable BACnet/SC configuration and its certificate files.',
    'Use the bacnetsc.config file together with the root-level certificate files in this archive.',
    'The configuration file omits the runtime password and BACnet/SC UUID by design.',
    'If device.p12 is present, it is the preferred device identity file and PEM identity files are ignored.',
].join('\n');

function checkEntries(entries: readonly ZipEntry[]): void {
    if (entries.length === 0) throw new Error('BACnet/SC package is empty.');
    if (entries.length > MAX_FILES || entries.some(({ size }) => size > MAX_FILE_BYTES))
        throw new Error(`BACnet/SC package is too large: it may hold ${MAX_FILES} files of up to ${MAX_FILE_BYTES / 1024} KiB.`);
    const seen = new Set<string>();
    for (const { name } of entries) {
        const plain = name.trim().toLowerCase();
        if (plain === '') throw new Error('BACnet/SC package contains an empty entry name.');
        if (name.includes('/') || plain === '.' || plain === '..')
            throw new Error('BACnet/SC package files must be stored in the ZIP root with no subfolders.');
        if (seen.has(plain)) throw new Error(`BACnet/SC package contains duplicate file entries for ${name}.`);
        seen.add(plain);
    }
}

/** Named without regard to case: the answer is the name as the archive has it, which the disk will need. */
function findEntry(entries: readonly ZipEntry[], wanted: string): ZipEntry {
    const entry = entries.find(({ name }) => name.toLowerCase() === wanted.toLowerCase());
    if (!entry) throw new Error(`BACnet/SC package is missing required file ${wanted}.`);
    return entry;
}

function checkReference(reference: string, kind: keyof typeof NAMES, condition = ''): string {
    const name = sanitizeBacnetScConfigurationReference(reference);
    const [written, ...others] = NAMES[kind];
    if ([written, ...others].some(accepted => accepted === name.toLowerCase())) return name;
    const described = others.length > 0 ? `${written} (or ${others.join(', ')})` : written;
    throw new Error(`BACnet/SC package config must reference ${described}${condition}.`);
}

type Files = Pick<BacnetScConfigurationFields, 'clientCertificateFile' | 'clientPrivateKeyFile' | 'caCertificateFile'>;

function findFiles(entries: readonly ZipEntry[], fields: BacnetScConfigurationFields): Files {
    const nameOf = (reference: string) => findEntry(entries, reference).name;
    const ca = checkReference(fields.caCertificateFile, 'ca');
    if (isPkcs12FilePath(fields.clientCertificateFile)) {
        const p12 = checkReference(fields.clientCertificateFile, 'p12', ' when using a PKCS#12 identity file');
        return { caCertificateFile: nameOf(ca), clientCertificateFile: nameOf(p12), clientPrivateKeyFile: '' };
    }
    const certificate = checkReference(fields.clientCertificateFile, 'certificate', ' when using PEM identity files');
    const key = checkReference(fields.clientPrivateKeyFile, 'key', ' when using PEM identity files');
    return { caCertificateFile: nameOf(ca), clientCertificateFile: nameOf(certificate), clientPrivateKeyFile: nameOf(key) };
}

async function checkPackage(octets: Buffer) {
    const entries = (await ReadZipEntries(octets)).filter(({ isFolder }) => !isFolder);
    checkEntries(entries);
    const configuration = findEntry(entries, BACNET_SC_CONFIGURATION_FILE_NAME);
    const configText = (await configuration.read()).toString('utf8');
    const fields = parseBacnetScConfigurationText(configText);
    return { entries, configText, fields, files: findFiles(entries, fields), configurationName: configuration.name };
}

/** Unpacks a package into a private folder that is named after its content. */
export async function extractBacnetScPackage(
    packagePath: string,
    baseDirectory = defaultPackageBaseDirectory(),
): Promise<BacnetScPackageLoadResult> {
    const octets = await ReadNamedFile(packagePath);
    const { entries, configText, fields, files, configurationName } = await checkPackage(octets);
    const digest = createHash('sha256').update(octets).digest('hex').slice(0, 16);
    const extractedDirectory = join(baseDirectory, `quorvane-bacnetsc-${digest}`);
    const at = (name: string) => name && join(extractedDirectory, name);
    await EnsurePrivateFolder(baseDirectory);
    await EnsurePrivateFolder(extractedDirectory);
    const users = new Set([...ReadPackageUsers(extractedDirectory), resolve(appPaths.PATH_DOCUMENTS_DIR)]);
    for (const { name, read } of entries) {
        const target = at(name);
        const found = await lstat(target).catch(() => undefined);
        if (found && !found.isFile())
            throw new Error(`${target} is not a plain file, so a BACnet/SC package will not be extracted over it.`);
        // A connect may be reading the files of an earlier load.
        await SaveFile(target, await read(), PRIVATE_FILE);
    }
    await SaveFile(PackageUsersFile(extractedDirectory), [...users].join('\n'), PRIVATE_FILE);
    const { clientCertificateFile, clientPrivateKeyFile, caCertificateFile } = files;
    return {
        configText,
        configFilePath: at(configurationName),
        extractedDirectory,
        parsedConfiguration: createBacnetScConfigurationFields({
            ...fields,
            clientCertificateFile: at(clientCertificateFile),
            clientPrivateKeyFile: at(clientPrivateKeyFile),
            caCertificateFile: at(caCertificateFile),
        }),
    };
}

async function readPart(path: string, missing: string): Promise<Buffer> {
    if (!path) throw new Error(missing);
    try {
        return await ReadNamedFile(path);
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
        throw new Error(missing, { cause: error });
    }
}

/** Packs a configuration and the files that it names by full path, the key among them. */
export async function saveBacnetScPackage(outputPath: string, sent: LooseConfigurationFields): Promise<{ configText: string }> {
    const fields = createBacnetScConfigurationFields(sent);
    const needs = 'BACnet/SC package export requires a';
    const isP12 = isPkcs12FilePath(fields.clientCertificateFile);
    const certificateName = isP12 ? NAMES.p12[0] : NAMES.certificate[0];
    const ca = await readPart(fields.caCertificateFile, `${needs} hub certificate file.`);
    const certificate = await readPart(fields.clientCertificateFile, `${needs} device certificate or P12 file.`);
    const key = isP12
        ? undefined
        : await readPart(fields.clientPrivateKeyFile, `${needs} device private key file when the identity is not a P12 file.`);
    const configText = buildBacnetScConfigurationText({
        ...fields,
        clientCertificateFile: certificateName,
        clientPrivateKeyFile: key ? NAMES.key[0] : '',
        caCertificateFile: NAMES.ca[0],
    });
    const octets = await WriteZip({
        [BACNET_SC_CONFIGURATION_FILE_NAME]: configText,
        'readme.txt': README,
        [NAMES.ca[0]]: ca,
        [certificateName]: certificate,
        ...(key && { [NAMES.key[0]]: key }),
    });
    await checkPackage(octets);
    await SaveFile(outputPath, octets, PRIVATE_FILE);
    return { configText };
}
