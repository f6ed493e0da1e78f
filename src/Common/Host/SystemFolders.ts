/*
 * Finds the user's documents, downloads and desktop, and adds the program's own log and data
 * folders. Windows is asked through its shell functions; elsewhere "user-dirs.dirs" is read, and a
 * folder it doesn't name gets its usual name below the home folder. One of the three that can't be
 * found, or that the user doesn't want, is missing from the result, so a caller must not count on
 * it.
 */
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { PROGRAM_FOLDER, type FoldersByRoot } from './ExternalOpenGuards';
import { appPaths } from './Paths';
import { ReadTextFile } from './ReadTextFile';

type DesktopFolder = 'documents' | 'downloads' | 'desktop';
const usualNames: Record<DesktopFolder, string> = { documents: 'Documents', downloads: 'Downloads', desktop: 'Desktop' };
const folderNames = Object.keys(usualNames) as DesktopFolder[];

/** Variables of "user-dirs.dirs", which holds translated and moved folders. */
const variables: Record<DesktopFolder, string> = {
    documents: 'XDG_DOCUMENTS_DIR',
    downloads: 'XDG_DOWNLOAD_DIR',
    desktop: 'XDG_DESKTOP_DIR',
};

/**
 * A quoted value is read up to the first quote without a backslash, then each backslash is dropped
 * and a leading $HOME filled in: "$HOME/Mes \"Documents\"" becomes Mes "Documents" in the home
 * folder. A relative path is left out.
 */
function findXdgFolders(home: string, configFolder: string): FoldersByRoot {
    const text = ReadTextFile(join(configFolder, 'user-dirs.dirs')) ?? '';
    const found: FoldersByRoot = {};
    for (const name of folderNames) {
        const value = new RegExp(`^\\s*${variables[name]}="((?:[^"\\\\]|\\\\.)*)"`, 'm').exec(text)?.[1];
        const written = value?.replaceAll(/\\(.)/g, '$1') ?? `$HOME/${usualNames[name]}`;
        const folder = written.replace(/^\$HOME(?=\/|$)/, () => home);
        // The home folder itself stands for "none of this kind".
        if (folder.startsWith('/') && resolve(folder) !== resolve(home)) found[name] = resolve(folder);
    }
    return found;
}

/** The system's identifiers of its known folders, as GUID structures. */
const knownFolders: Record<DesktopFolder, string> = {
    documents: 'd09ad3fd8f23af46adb46c85480369c7',
    downloads: '90e24d373f126545916439c4925e467b',
    desktop: '3accbfb42cdb4c42b0297fe99a87c641',
};

/**
 * koffi is imported in here, so systems other than Windows never load it.
 */
async function findKnownFolders(): Promise<FoldersByRoot> {
    const { default: koffi } = await import('koffi');
    const find = koffi
        .load('shell32.dll')
        .func('int32_t __stdcall SHGetKnownFolderPath(const void *, uint32_t, intptr_t, _Out_ void **)');
    const free = koffi.load('ole32.dll').func('void __stdcall CoTaskMemFree(void *)');
    const found: FoldersByRoot = {};
    for (const name of folderNames) {
        const answer: unknown[] = [null];
        if (find(Buffer.from(knownFolders[name], 'hex'), 0, 0, answer) === 0)
            found[name] = koffi.decode(answer[0], 'char16_t', -1) as string;
        // The shell allocates the path and leaves freeing it to the caller, even after a failure.
        // It must come after the decoding, which reads that memory.
        free(answer[0]);
    }
    return found;
}

const configFolderOf = (home: string, { XDG_CONFIG_HOME }: NodeJS.ProcessEnv) => XDG_CONFIG_HOME || join(home, '.config');

/** Where the program keeps data that isn't the user's to look at. */
export function UserDataFolder(home = homedir(), environment = process.env): string {
    const windows = () => environment.APPDATA || join(home, 'AppData', 'Roaming');
    return join(process.platform === 'win32' ? windows() : configFolderOf(home, environment), PROGRAM_FOLDER);
}

/** Where the user's documents, downloads and desktop lie, and the program's own logs and data. */
export async function FindSystemFolders(home = homedir(), environment = process.env): Promise<FoldersByRoot> {
    const logs = dirname(appPaths.PATH_LOGGING_FILE);
    // On Windows `home` and `environment` have no say in these three folders, only in the data
    // folder.
    const found =
        process.platform === 'win32' ? await findKnownFolders() : findXdgFolders(home, configFolderOf(home, environment));
    return { ...found, logs, userData: UserDataFolder(home, environment) };
}
