import { existsSync, lstatSync, readdirSync, realpathSync, rmSync, utimesSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve, sep } from 'node:path';
import { ReadTextFile } from './ReadTextFile';

/** Where BACnet/SC packages are unpacked, each into a folder named after its content. */
export const defaultPackageBaseDirectory = () => join(homedir(), '.quorvane-bacnet-brindor', 'sc-packages');

/** In each such folder: the documents folders of the runs that have unpacked it, one a line. */
const USERS_FILE = 'used-by.txt';
export const PackageUsersFile = (folder: string) => join(folder, USERS_FILE);
export const ReadPackageUsers = (folder: string): string[] =>
    (ReadTextFile(PackageUsersFile(folder)) ?? '').split('\n').filter(Boolean);

const packageFolder = /^quorvane-bacnetsc-[0-9a-f]{16}$/;

function packageFolders(baseDirectory: string): string[] {
    try {
        if (!lstatSync(baseDirectory).isDirectory()) return []; // nothing is ever unpacked through a link
        return readdirSync(baseDirectory, { withFileTypes: true })
            .filter(entry => entry.isDirectory() && packageFolder.test(entry.name))
            .map(({ name }) => join(baseDirectory, name));
    } catch {
        return [];
    }
}

/** The documents folders whose settings may name an unpacked package. */
export const UsersOfPackages = (baseDirectory = defaultPackageBaseDirectory()): string[] => [
    ...new Set(packageFolders(baseDirectory).flatMap(ReadPackageUsers)),
];

/** Its user's documents folder may lie on a drive that isn't there just now: so long after its last use, a package is kept for it. */
const ABSENCE_MS = 90 * 24 * 3600 * 1000;

function awaitsItsUser(folder: string, isThere: (documents: string) => boolean): boolean {
    const isAbsent = ReadPackageUsers(folder).some(documents => !isThere(documents));
    return isAbsent && Date.now() - lstatSync(PackageUsersFile(folder)).mtimeMs < ABSENCE_MS;
}

function withoutLinks(path: string): string {
    try {
        return realpathSync(path);
    } catch {
        return path;
    }
}

function noteUse(folder: string): void {
    try {
        utimesSync(PackageUsersFile(folder), new Date(), new Date());
    } catch {
        // those of earlier versions name no user
    }
}

/** Removes the unpacked packages that hold none of the given files, and answers their folders. Never fails. */
export function pruneExtractedPackages(
    keepPaths: readonly string[],
    baseDirectory = defaultPackageBaseDirectory(),
    isThere: (documents: string) => boolean = existsSync,
): string[] {
    // A file may be named through a link to the home folder, or without it.
    const spellings = (path: string) => [resolve(path), withoutLinks(path)].map(spelling => spelling.toLowerCase());
    const kept = keepPaths.filter(Boolean).flatMap(spellings);
    const isKept = (folder: string) => spellings(folder).some(spelling => kept.some(path => path.startsWith(spelling + sep)));
    return packageFolders(baseDirectory).filter(folder => {
        if (isKept(folder)) {
            noteUse(folder);
            return false;
        }
        try {
            if (awaitsItsUser(folder, isThere)) return false;
            rmSync(folder, { recursive: true });
            return true;
        } catch {
            return false; // met again at the next start
        }
    });
}
