import type { RunningProcedure } from '../../../Common/ProcedureWords';
import type { FileProgress } from '../../../Common/Records/Procedures';
import { DescribeScCertificateFailure } from './SCCertificateFailure';
import { Join } from './Words';

export function PercentOfFiles({ fileIndex, fileCount, bytesDone, bytesTotal }: FileProgress): number {
    const ofThisFile = bytesTotal ? Math.min(1, bytesDone / bytesTotal) : 0;
    return Math.round(((fileIndex + ofThisFile) / fileCount) * 100);
}

/** How far a procedure has got, in a few words. */
export function ProgressText({ progress, step = '' }: { progress?: FileProgress; step?: string }): string {
    const files = progress && `File ${progress.fileIndex + 1} of ${progress.fileCount}, ${PercentOfFiles(progress)}%`;
    return Join([files, step], '. ');
}

/** What a procedure does just now, or has just done. */
export function StepText(message: RunningProcedure): string {
    if (!('procedure' in message)) return message.event?.progress ? '' : (message.event?.message ?? '');
    if (message.status === 'waiting-for-signature') return 'The request below waits for its signed certificate.';
    return message.reason ?? (message.stepName ? `Done: ${message.stepName}` : '');
}

/** All that there is to know of a procedure that has ended. Its reason and its warnings may repeat each other: each sentence stands once. */
export function EndText(message: RunningProcedure): string {
    if ('procedure' in message)
        return message.status === 'failed' ? DescribeScCertificateFailure(message) : (message.reason ?? '');
    const sentences = Join([message.reason, ...(message.warnings ?? [])], ' ').split(/(?<=\.) /);
    return [...new Set(sentences)].join(' ');
}
