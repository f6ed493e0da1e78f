import { renameSync } from 'node:fs';

/**
 * Saves a user's file from being written over: renames it to "NAME.REASON-TIME.bak" beside itself.
 * Answers the new path, or nothing when there was no file. A file that can't be moved throws: then don't write.
 */
export function MoveAside(path: string, reason = 'unreadable', now = new Date()): string | undefined {
    const aside = `${path}.${reason}-${now.toISOString().replaceAll(/[:.]/g, '-')}.bak`;
    try {
        renameSync(path, aside);
        return aside;
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
        throw error;
    }
}
