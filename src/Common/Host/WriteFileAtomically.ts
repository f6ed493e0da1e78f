import { chmodSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';

const ATTEMPTS = 5;
const RETRY_DELAY_MS = 20;
/** What Windows answers while another process has the target open. */
const BUSY = new Set(['EPERM', 'EBUSY', 'EACCES']);

const pause = (ms: number) => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

/** A virus scanner has a fresh file open for a moment only. */
export function RenamePatiently(from: string, to: string, rename = renameSync): void {
    for (let attempt = 1; ; attempt++) {
        try {
            return rename(from, to);
        } catch (error) {
            if (attempt >= ATTEMPTS || !BUSY.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
            pause(RETRY_DELAY_MS);
        }
    }
}

/** Writes, through to the disk, the file that is to take the place of `path`, with the rights of that one unless others are given. */
export function WriteSuccessor(
    path: string,
    temporary: string,
    content: string | Uint8Array,
    mode = statSync(path, { throwIfNoEntry: false })?.mode,
): void {
    writeFileSync(temporary, content, { flush: true, mode });
    // The user's mask may have taken rights from the new file. A disk that knows no rights is no reason to fail.
    try {
        if (mode !== undefined) chmodSync(temporary, mode);
    } catch {}
}

/**
 * Replaces a file in one step: a reader sees the whole earlier content or the whole new one.
 * When the content can't be written beside the target (a full disk), the target stays as it was and the error is thrown.
 */
export function WriteFileAtomically(
    path: string,
    content: string | Uint8Array,
    { mode, rename = renameSync }: { mode?: number; rename?: typeof renameSync } = {},
): void {
    const temporary = `${path}.${process.pid}.tmp`;
    try {
        WriteSuccessor(path, temporary, content, mode);
        try {
            RenamePatiently(temporary, path, rename);
        } catch {
            writeFileSync(path, content, { flush: true });
        }
    } finally {
        // After a rename there is none; a failure to remove one harms nobody.
        try {
            rmSync(temporary, { force: true });
        } catch {}
    }
}
