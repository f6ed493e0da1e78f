/*
 * Turns the error of a failed write into one sentence that a user can act on. A code without a
 * reason of its own falls back to the error's message.
 */
import { messageOf } from '../Unknown';

const REASONS: Record<string, string> = {
    ENOSPC: 'the disk is full',
    EDQUOT: 'your share of the disk is used up',
    EROFS: 'the disk is read-only',
    EACCES: 'you have no right to write there',
    EPERM: 'you have no right to write there',
    EBUSY: 'another program has it open',
    ENOENT: "its folder isn't there",
    ENOTDIR: 'a file stands where its folder should be',
    EEXIST: 'something else has that name',
    EISDIR: 'a folder has that name',
    ENAMETOOLONG: 'the name is too long',
};
const REFUSED = new Set(['EACCES', 'EPERM']);

/** One sentence for the user, in place of the system's code. */
export function DescribeWriteFailure(place: string, error: unknown, platform = process.platform): string {
    const code = (error as NodeJS.ErrnoException).code ?? '';
    // Windows answers so for a file that a spreadsheet shows, too.
    const alternative = platform === 'win32' && REFUSED.has(code) ? `${REASONS.EBUSY}, or ` : '';
    // On Windows, EPERM gives "another program has it open, or you have no right to write there";
    // elsewhere only the second half.
    return `The program can't write to ${place}: ${alternative}${REASONS[code] ?? messageOf(error)}.`;
}

/**
 * Takes the path first, so the result can serve as a rejection handler; the system's error stays
 * reachable as the cause.
 */
export const FailWith =
    (path: string) =>
    (error: unknown): never => {
        throw new Error(DescribeWriteFailure(path, error), { cause: error });
    };
