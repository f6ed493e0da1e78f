import { lstat, readdir, readFile, stat } from 'node:fs/promises';
import systemPaths, { basename, join } from 'node:path';
import {
    BACNET_SC_CONFIGURATION_FILE_NAME,
    BACNET_SC_FILE_MEMBERS,
    isPkcs12FilePath,
    parseBacnetScConfigurationText,
    PlacesOfReference,
} from '../../Common/BacnetScConfiguration';
import type { BacnetScImportFormat } from '../../Common/Records/BacnetScImport';
import { messageOf } from '../../Common/Unknown';
import type { AcceptPath } from '../Files';
import { BuildCandidate, type CandidateWithKeys, type InUse } from './Candidate';
import { IsConfigText, type SourceFile } from './Classify';
import { RefuseFilesElsewhere } from './OtherComputers';
import { ReadNamedFile } from './PrivateFiles';
import { IsZip, MAX_FILE_BYTES, MAX_FILES, ReadZipEntries } from './Zip';

/** Levels of folders below the one chosen. */
const MAX_DEPTH = 8;
/** Somebody may choose a whole drive. */
const MAX_FOLDERS = 2000;

/** What is taken of a folder or an archive, and how much its limits left out. */
class Taken {
    readonly files: SourceFile[] = [];
    private folders = 0;
    private skipped = 0;
    private readonly closed: string[] = [];

    async add(name: string, size: number, read: () => Promise<Buffer>): Promise<void> {
        if (/(^|\/)(__MACOSX\/|\._)/.test(name)) return; // what a Mac adds holds no certificates
        if (this.files.length >= MAX_FILES || size > MAX_FILE_BYTES) this.skipped++;
        else this.files.push({ name, bytes: await read() });
    }

    /** Whether one more folder may be searched. */
    enterFolder(): boolean {
        return ++this.folders <= MAX_FOLDERS;
    }

    /** The root of a drive always has folders that only the system may open. */
    passOver(name: string): void {
        this.closed.push(name);
    }

    /** One of them may have been the user's own certificate. */
    get problems(): string[] {
        const { skipped, closed, folders } = this;
        const limits = `At most ${MAX_FILES} files of up to ${MAX_FILE_BYTES / 1024} KiB are read`;
        const others = closed.length > 1 ? ` and ${closed.length - 1} more` : '';
        return [
            ...(skipped === 0 ? [] : [`${limits}; ${skipped} more ${skipped === 1 ? 'was' : 'were'} left out.`]),
            ...(folders <= MAX_FOLDERS
                ? []
                : [`Only the first ${MAX_FOLDERS} folders were searched. Choose the one that holds the certificates.`]),
            ...(closed.length === 0 ? [] : [`${closed[0]}${others} couldn't be opened.`]),
        ];
    }
}

/** Links are passed over: they may lead anywhere. Each is asked by itself: a cloud service's folder can list what it holds as links. */
async function readFolder(root: string): Promise<Taken> {
    const taken = new Taken();
    const walk = async (path: string, depth: number): Promise<void> => {
        if (!taken.enterFolder()) return;
        for (const entry of await readdir(join(root, path))) {
            const name = `${path}${entry}`;
            await take(name, depth).catch(() => taken.passOver(name));
        }
    };
    const take = async (name: string, depth: number): Promise<void> => {
        const found = await lstat(join(root, name));
        if (found.isDirectory() && depth < MAX_DEPTH) await walk(`${name}/`, depth + 1);
        else if (found.isFile()) await taken.add(name, found.size, () => readFile(join(root, name)));
    };
    await walk('', 0);
    return taken;
}

const leadsOutside = (name: string) => /^(\/|[a-z]:)/i.test(name) || name.split('/').includes('..');

async function readArchive(octets: Buffer): Promise<Taken> {
    const entries = await ReadZipEntries(octets).catch((error: unknown) => {
        throw new Error(`This file is not a zip archive that can be read: ${messageOf(error)}`, { cause: error });
    });
    const stray = entries.find(({ name }) => leadsOutside(name));
    if (stray) throw new Error(`The archive entry "${stray.name}" points outside the archive; it was not imported.`);
    const taken = new Taken();
    for (const { name, size, isFolder, read } of entries) if (!isFolder) await taken.add(name, size, read);
    return taken;
}

function archiveFormat(files: readonly SourceFile[]): BacnetScImportFormat {
    if (files.some(({ name }) => name.toLowerCase() === BACNET_SC_CONFIGURATION_FILE_NAME)) return 'brindor-package';
    return files.some(({ name }) => /(^|\/)device-\d+\//i.test(name)) ? 'cari' : 'archive';
}

const isFile = (path: string) =>
    stat(path).then(
        found => found.isFile(),
        () => false,
    );

/** The configuration and the files that it names: where it says, or else beside it. */
async function readConfiguration(path: string, bytes: Buffer, accepted: AcceptPath) {
    const text = bytes.toString('utf8');
    const fields = parseBacnetScConfigurationText(text);
    const references = BACNET_SC_FILE_MEMBERS.map(member => fields[member]);
    await RefuseFilesElsewhere(path, references, accepted);
    const files: SourceFile[] = [{ name: basename(path), bytes }];
    const notes: string[] = [];
    const problems: string[] = [];
    const [certificate, key, ca] = BACNET_SC_FILE_MEMBERS;
    for (const member of [ca, certificate, key]) {
        const reference = fields[member].trim();
        if (!reference) continue;
        const places = PlacesOfReference(path, reference, systemPaths);
        const exist = await Promise.all(places.map(isFile));
        const found = places[exist.indexOf(true)];
        if (!found) {
            problems.push(`The configuration names ${reference}, which doesn't exist (nor beside the configuration).`);
            continue;
        }
        if (!exist[0] && !exist[1])
            notes.push(`${reference} doesn't exist; used ${basename(found)} from beside the configuration.`);
        files.push({ name: basename(found), bytes: await ReadNamedFile(found), isIssuer: member === ca });
    }
    const format: BacnetScImportFormat = /<(OwnCertificateFile|HubCertificateFile)>/i.test(text) ? 'yabe' : 'brindor-config';
    return { format, files, notes, problems };
}

async function readSource(path: string, accepted: AcceptPath) {
    const nothing = { notes: [], problems: [] };
    if ((await stat(path)).isDirectory()) {
        const { files, problems } = await readFolder(path);
        return { ...nothing, format: 'folder' as const, files, problems };
    }
    const bytes = await ReadNamedFile(path);
    if (IsZip(bytes)) {
        const { files, problems } = await readArchive(bytes);
        return { ...nothing, format: archiveFormat(files), files, problems };
    }
    if (IsConfigText(bytes)) return readConfiguration(path, bytes, accepted);
    const format: BacnetScImportFormat = isPkcs12FilePath(path) ? 'p12' : 'files';
    return { ...nothing, format, files: [{ name: basename(path), bytes }] };
}

/** Reads a folder, an archive, a configuration with its files, or a single file. Writes nothing. */
export const ReadBacnetScImportSource = async (path: string, accepted: AcceptPath, inUse?: InUse): Promise<CandidateWithKeys> =>
    BuildCandidate({ ...(await readSource(path, accepted)), sourcePath: path, inUse });

/** Reads files that were chosen one by one, the issuer's first; '' where none was. A configuration among them gives its hubs alone. */
export async function ReadBacnetScImportFiles(paths: readonly string[], inUse?: InUse): Promise<CandidateWithKeys> {
    const files: SourceFile[] = [];
    for (const [index, path] of paths.entries())
        if (path) files.push({ name: basename(path), bytes: await ReadNamedFile(path), isIssuer: index === 0 });
    return BuildCandidate({ format: 'files', sourcePath: '', files, inUse, notes: [], problems: [] });
}
