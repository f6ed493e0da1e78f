/** Backup, restore, download and upload: what a page starts them with, and what it hears of them. */

import type { FlagOrText, NumberOrText, TaskParameters } from '../Tasks';

export const MAX_PASSWORD_CHARACTERS = 20;
export const MAX_UPLOAD_BYTES = 16 * 1024 * 1024;

/** The settings of a run, each with its range and the value that holds when it is absent or blank. */
export const TRANSFER_SETTINGS = {
    apduTimeoutMs: { min: 1000, max: 60_000, usual: 6000 },
    chunkBytes: { min: 64, max: 1400, usual: 1024 },
    requestRetries: { min: 0, max: 10, usual: 2 },
} as const;

/** A cancel needs no field but the `networkKey` of every task: it stops the one run of its kind. */
export interface ProcedureStartParameters extends TaskParameters, Partial<Record<keyof typeof TRANSFER_SETTINGS, NumberOrText>> {
    deviceInstance: NumberOrText;
    /** Absolute, and given by a file dialog. */
    filePath: string;
}

export type BackupRestoreMode = 'backup' | 'restore';

export interface BackupRestoreParameters extends ProcedureStartParameters {
    mode: BackupRestoreMode;
    allowIdentityMismatch?: FlagOrText;
}

export type ProcedureStep = 'check' | 'start' | 'prepare' | 'files' | 'end' | 'complete' | 'abort';
export type ProcedureStatus = 'running' | 'succeeded' | 'failed' | 'cancelled';

/**
 * What a run that changes its device has done there, as far as is known: a part, or perhaps all of it, which the device hasn't
 * confirmed. Absent as long as nothing has changed.
 */
export type Done = 'partly' | 'perhaps';

export interface FileProgress {
    /** From 0. */
    fileIndex: number;
    fileCount: number;
    fileInstance: number;
    bytesDone: number;
    /** Null when the device tells no size. */
    bytesTotal: number | null;
}

export interface ProcedureEvent {
    level: 'info' | 'warning' | 'error';
    step: ProcedureStep;
    message: string;
    progress?: FileProgress;
}

/** One for each event of a run (so for each chunk), then exactly one whose status isn't "running". */
export interface ProgressMessageBase {
    procedureId: string;
    /** Of the start task, or empty. The first message may arrive before that task's result. */
    requestId: string;
    /** From 1. */
    sequence: number;
    networkKey: string;
    deviceInstance: number;
    filePath: string;
    status: ProcedureStatus;
    /** While running. */
    event?: ProcedureEvent;
    /** Until it has succeeded. */
    done?: Done;
    /** When failed or cancelled. */
    reason?: string;
    /** In the final message. */
    warnings?: string[];
    timeStamp: string;
}

export interface ProcedureProgressMessage extends ProgressMessageBase {
    mode: BackupRestoreMode;
    /** When failed or cancelled: whether the device was told to leave its backup or restore, and what it answered. */
    abortSent?: boolean;
    abortReply?: string;
}

export interface FileDownloadProgressMessage extends ProgressMessageBase {
    mode: 'download';
    fileInstance: number;
    /** When succeeded. */
    bytesWritten?: number;
}

export interface FileUploadProgressMessage extends Omit<FileDownloadProgressMessage, 'mode'> {
    mode: 'upload';
    /** The length of the local file. */
    bytesTotal?: number;
}

/** They share one channel, and are told apart by `mode`. */
export type AnyProgressMessage = ProcedureProgressMessage | FileDownloadProgressMessage | FileUploadProgressMessage;
