import { randomBytes } from 'node:crypto';
import { chmodSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { copyFile, open, rename, stat } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';

/**
 * Replaces files in one step: a reader sees the whole earlier content or the whole new one.
 * When the new content can't be written (a full disk), the earlier file stays as it was and the system's error is thrown.
 */

interface Replacing {
    /** In place of the rights of the earlier file. */
    mode?: number;
    /** False: a target that another program never lets go is not written into, since a kill in between would leave half of it. */
    orInPlace?: boolean;
}

const ATTEMPTS = 5;
const RETRY_DELAY_MS = 20;
/** What Windows answers while another process has the target open; a virus scanner has a fresh file open for a moment only. */
const BUSY = new Set(['EPERM', 'EBUSY', 'EACCES']);

function checkRetry(error: unknown, attempt: number): void {
    if (attempt >= ATTEMPTS || !BUSY.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
}

export function Patiently<Result>(run: () => Result): Result {
    for (let attempt = 1; ; attempt++) {
        try {
            return run();
        } catch (error) {
            checkRetry(error, attempt);
            Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RETRY_DELAY_MS);
        }
    }
}

export const RenamePatiently = (from: string, to: string): void => Patiently(() => renameSync(from, to));

async function renameLater(from: string, to: string): Promise<void> {
    for (let attempt = 1; ; attempt++) {
        try {
            return await rename(from, to);
        } catch (error) {
            checkRetry(error, attempt);
            await pause(RETRY_DELAY_MS);
        }
    }
}

/** Another run over the same folder must not write into it, and the next start tells by it what a killed run has left. */
const temporaryOf = (path: string) => `${path}.${process.pid}.tmp`;

const unfinished = new Set<string>();
process.once('exit', () => unfinished.forEach(discard));

function discard(temporary: string): void {
    unfinished.delete(temporary);
    try {
        rmSync(temporary, { force: true });
    } catch {} // it harms nobody
}

/** For small files: the process waits. */
export function WriteFileAtomically(
    path: string,
    content: string | Uint8Array,
    { mode = statSync(path, { throwIfNoEntry: false })?.mode, orInPlace = true }: Replacing = {},
): void {
    const temporary = temporaryOf(path);
    try {
        writeFileSync(temporary, content, { flush: true, mode });
        // The user's mask may have taken rights from the new file. A disk that knows no rights is no reason to fail.
        try {
            if (mode !== undefined) chmodSync(temporary, mode);
        } catch {}
        try {
            RenamePatiently(temporary, path);
        } catch (error) {
            if (!orInPlace) throw error;
            writeFileSync(path, content, { flush: true });
        }
    } finally {
        discard(temporary);
    }
}

interface ReplacingLater extends Replacing {
    /** A file that comes in parts takes its place with the last one. */
    isFirst?: boolean;
    isLast?: boolean;
    /** Whether it has to outlast a power cut. */
    flush?: boolean;
}

/** For files of any size, and those on drives that may be slow. */
export async function ReplaceFile(
    path: string,
    content: string | Uint8Array | Iterable<string>,
    { mode, orInPlace = true, isFirst = true, isLast = true, flush = true }: ReplacingLater = {},
): Promise<void> {
    // Two at once must not mix, and no link that another account has put there may lead a key elsewhere.
    const isWhole = isFirst && isLast;
    const temporary = isWhole ? `${path}.${randomBytes(6).toString('hex')}.tmp` : temporaryOf(path);
    let isOver = true;
    unfinished.add(temporary);
    try {
        const rights = mode ?? (await stat(path).catch(() => undefined))?.mode;
        const file = await open(temporary, isWhole ? 'wx' : isFirst ? 'w' : 'a', isWhole ? rights : undefined);
        try {
            await file.writeFile(content as string); // its type knows no pieces yet
            if (isLast && rights !== undefined) await file.chmod(rights).catch(() => undefined); // as above
            if (isLast && flush) await file.sync();
        } finally {
            await file.close();
        }
        isOver = isLast;
        if (!isLast) return;
        await renameLater(temporary, path).catch(error => {
            if (!orInPlace) throw error;
            return copyFile(temporary, path);
        });
    } finally {
        if (isOver) discard(temporary);
    }
}

/** For a file whose last part won't come. */
export const DiscardParts = (path: string) => discard(temporaryOf(path));
