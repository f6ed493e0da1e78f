/*
 * Implements two collaborators with three shared functions that ignore their arguments and keep no
 * state. Questions and deliveries are answered with false, commands do nothing, and the
 * cancellations that are asynchronous return a promise.
 */
import type { Collaborators } from '../contracts';

const nothing = () => undefined;
const no = () => false;
/**
 * The promise is already resolved, so that a caller can await or chain it without being held up.
 */
const done = () => Promise.resolve();

/** In the place of the parts that this version lacks: nothing runs, and nobody waits. */
export const absentCollaborators: Pick<Collaborators, 'procedures' | 'covSubscriptions'> = {
    procedures: {
        DeliverPacket: no,
        DeliverTimeout: no,
        DeliverNotSent: no,
        IsFileDownloadRunning: no,
        CancelFileDownload: nothing,
        IsFileUploadRunning: no,
        CancelFileUpload: nothing,
        CancelScCertificateProceduresForShutdown: nothing,
        IsBackupRestoreRunning: no,
        CancelBackupRestoreForShutdown: done,
    },
    covSubscriptions: {
        RegisterCovSubscriptionsControl: nothing,
        RecordCovTaskOutcome: nothing,
        RecordCovReply: nothing,
        RecordCovNotification: nothing,
        RecordCovTimeout: nothing,
        HasLiveCovSubscriptions: no,
        CancelCovSubscriptionsForShutdown: done,
    },
};
