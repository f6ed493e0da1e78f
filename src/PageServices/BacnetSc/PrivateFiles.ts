import { chmod, lstat, mkdir, open, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { FailWith } from '../../Common/Host/WriteFailure';
import { ReplaceFile } from '../../Common/Host/WriteFileAtomically';

export const PRIVATE_FILE = 0o600;
export const PRIVATE_FOLDER = 0o700;
/** Of a file that the user or a configuration names. */
const MAX_NAMED_FILE_BYTES = 16 * 1024 * 1024;

export async function ReadNamedFile(path: string): Promise<Buffer> {
    const found = await stat(path);
    if (!found.isFile()) throw new Error(`${path} isn't a file.`);
    if (found.size > MAX_NAMED_FILE_BYTES) throw new Error(`${path} is over 16 MiB, too large for certificates.`);
    return readFile(path);
}

/** A failure, a full disk among them, leaves an earlier file whole. */
export const SaveFile = (path: string, content: string | Uint8Array, mode?: number) =>
    ReplaceFile(path, content, { mode, orInPlace: false }).catch(FailWith(path));

/** Creates a file that isn't there yet. Nothing stays of one that can't be written whole: it would pass for a key. */
export async function CreateFile(path: string, content: string | Uint8Array, mode?: number): Promise<void> {
    const file = await open(path, 'wx', mode).catch(FailWith(path));
    try {
        await file.writeFile(content);
    } catch (error) {
        await rm(path, { force: true }).catch(() => undefined);
        FailWith(path)(error);
    } finally {
        await file.close();
    }
}

async function createFreeFolder(parent: string, name: string): Promise<string> {
    await mkdir(parent, { recursive: true, mode: PRIVATE_FOLDER }).catch(FailWith(parent));
    for (let number = 1; ; number++) {
        const folder = join(parent, number === 1 ? name : `${name}-${number}`);
        try {
            await mkdir(folder, { mode: PRIVATE_FOLDER });
            return folder;
        } catch (error) {
            if ((error as NodeJS.ErrnoException).code !== 'EEXIST') FailWith(folder)(error);
        }
    }
}

/** Fills a new folder of that name, or with "-2", "-3" and so on behind it. When the work fails, nothing of it stays. */
export async function FillNewFolder<T>(parent: string, name: string, fill: (folder: string) => Promise<T>): Promise<T> {
    const folder = await createFreeFolder(parent, name);
    try {
        return await fill(folder);
    } catch (error) {
        await rm(folder, { recursive: true, force: true }).catch(() => undefined);
        throw error;
    }
}

/** Another account must neither read the keys in a folder nor lead them elsewhere. */
export async function EnsurePrivateFolder(folder: string): Promise<void> {
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER }).catch(error => {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') FailWith(folder)(error);
    });
    const found = await lstat(folder);
    const refusal = 'so a BACnet/SC package will not be extracted into it.';
    if (!found.isDirectory()) throw new Error(`${folder} is not a plain folder, ${refusal}`);
    if (!process.getuid) return;
    if (found.uid !== process.getuid()) throw new Error(`${folder} belongs to another user, ${refusal}`);
    if ((found.mode & 0o077) !== 0) await chmod(folder, PRIVATE_FOLDER);
}
