import { RenamePatiently } from './WriteFileAtomically';

/** "NAME.REASON-TIME.bak" beside the file. */
export const AsidePath = (path: string, reason: string, now = new Date()) =>
    `${path}.${reason}-${now.toISOString().replaceAll(/[:.]/g, '-')}.bak`;

/**
 * Saves a user's file from being written over by renaming it.
 * Answers the new path, or nothing when there was no file. A file that can't be moved throws: then don't write.
 */
export function MoveAside(path: string, reason = 'unreadable', now = new Date()): string | undefined {
    const aside = AsidePath(path, reason, now);
    try {
        RenamePatiently(path, aside);
        return aside;
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
        throw error;
    }
}
