import { readFileSync } from 'node:fs';

/** The text of a file, or nothing when there is none. A file that can't be read throws. */
export function ReadTextFile(path: string): string | undefined {
    try {
        // Some editors put a byte-order mark in front, which JSON refuses.
        return readFileSync(path, 'utf8').replace(/^\uFEFF/, '');
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
        throw error;
    }
}
