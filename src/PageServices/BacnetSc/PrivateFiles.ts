import { randomBytes } from 'node:crypto';
import { chmod, lstat, mkdir, open, readFile, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { DescribeWriteFailure } from '../../Common/Host/WriteFailure';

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

/** What Windows answers while another process has the target open. */
const BUSY = new Set(['EPERM', 'EBUSY', 'EACCES']);

export async function RenamePatiently(from: string, to: string, attempts = 5): Promise<void> {
    try {
        await rename(from, to);
    } catch (error) {
        if (attempts <= 1 || !BUSY.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
        await pause(20);
        await RenamePatiently(from, to, attempts - 1);
    }
}

interface Replacing {
    mode?: number;
    /** Sees what the disk now holds. When it throws, the file stays as it was. */
    check?: (written: Buffer) => unknown;
}

/** Puts a new file into the place of the old one in one step, so that a failure, a full disk among them, leaves the old one whole. */
export async function ReplaceFile(path: string, content: string | Uint8Array, { mode, check }: Replacing = {}): Promise<void> {
    const temporary = `${path}.${randomBytes(6).toString('hex')}.tmp`;
    const earlier = await stat(path).catch(() => undefined);
    try {
        const file = await open(temporary, 'wx', mode ?? earlier?.mode).catch(failWith(path));
        try {
            // The user's mask may have taken rights that others had in the old file. A disk that knows no rights is no reason to fail.
            if (mode === undefined && earlier) await file.chmod(earlier.mode).catch(() => undefined);
            await file.writeFile(content);
            await file.sync();
        } catch (error) {
            failWith(path)(error);
        } finally {
            await file.close();
        }
        await check?.(await readFile(temporary));
        await RenamePatiently(temporary, path).catch(failWith(path));
    } finally {
        await rm(temporary, { force: true }).catch(() => undefined);
    }
}

const failWith =
    (path: string) =>
    (error: unknown): never => {
        throw new Error(DescribeWriteFailure(path, error), { cause: error });
    };

/** Creates a file that isn't there yet. Nothing stays of one that can't be written whole: it would pass for a key. */
export async function CreateFile(path: string, content: string | Uint8Array, mode?: number): Promise<void> {
    const file = await open(path, 'wx', mode).catch(failWith(path));
    try {
        await file.writeFile(content);
    } catch (error) {
        await rm(path, { force: true }).catch(() => undefined);
        failWith(path)(error);
    } finally {
        await file.close();
    }
}

async function createFreeFolder(parent: string, name: string): Promise<string> {
    await mkdir(parent, { recursive: true, mode: PRIVATE_FOLDER }).catch(failWith(parent));
    for (let number = 1; ; number++) {
        const folder = join(parent, number === 1 ? name : `${name}-${number}`);
        try {
            await mkdir(folder, { mode: PRIVATE_FOLDER });
            return folder;
        } catch (error) {
            if ((error as NodeJS.ErrnoException).code !== 'EEXIST') failWith(folder)(error);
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
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') failWith(folder)(error);
    });
    const found = await lstat(folder);
    const refusal = 'so a BACnet/SC package will not be extracted into it.';
    if (!found.isDirectory()) throw new Error(`${folder} is not a plain folder, ${refusal}`);
    if (!process.getuid) return;
    if (found.uid !== process.getuid()) throw new Error(`${folder} belongs to another user, ${refusal}`);
    if ((found.mode & 0o077) !== 0) await chmod(folder, PRIVATE_FOLDER);
}
