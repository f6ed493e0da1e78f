import { messageOf } from '../Unknown';

const REASONS: Record<string, string> = {
    ENOSPC: 'the disk is full',
    EDQUOT: 'your share of the disk is used up',
    EROFS: 'the disk is read-only',
    EACCES: 'you have no right to write there',
    EPERM: 'you have no right to write there',
};

/** One sentence for the user, in place of the system's code. */
export const DescribeWriteFailure = (place: string, error: unknown): string =>
    `The program can't write to ${place}: ${REASONS[(error as NodeJS.ErrnoException).code ?? ''] ?? messageOf(error)}.`;
