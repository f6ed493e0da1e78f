/*
 * Builds the object through which callers start, watch and end the procedures, and creates the
 * single set of reply waiters that most of them share. A request goes out with a reply id; the
 * Deliver members pass its packet, its timeout or its failure to be sent to the waiter with that
 * id, and the procedure that waits there resumes. The members that end work differ in which
 * procedures they reach.
 */
import type { Procedures } from '../contracts';
import { BackupRestoreRunner } from './backup/BackupRestoreRunner';
import { CertificateProcedures } from './certificates/CertificateProcedures';
import { FileDownloadRunner, FileUploadRunner } from './files/FileRunners';
import { RunTrendLogSelfTest } from './logs/TrendLogSelfTest';
import { CreatePresentValueReader } from './PresentValues';
import { ProcedureReplyWaiters } from './replies/ProcedureReplyWaiters';
import { StackProcedureClient } from './replies/StackProcedureClient';
import { Runner } from './Runner';
import type { GetContext } from './SendNow';

export { CreateCovSubscriptions } from './cov/CovSubscriptions';

const SELF_TEST_TIMEOUT_MS = 5000;

/** One backup or restore, one download, one upload and a certificate procedure for each device can run side by side. */
export function CreateProcedures(context: GetContext): Procedures {
    // Must be the same instance for the deliveries below and for those who wait: an id is found
    // only in the map it was put in, and a request waiting in another one would last until its
    // fallback. The Deliver members are arrow functions, so they keep their `this` when handed
    // out.
    const waiters = new ProcedureReplyWaiters();
    const backup = new Runner(BackupRestoreRunner, waiters, context);
    const download = new Runner(FileDownloadRunner, waiters, context);
    const upload = new Runner(FileUploadRunner, waiters, context);
    const certificates = new CertificateProcedures(context);
    const presentValues = CreatePresentValueReader(waiters, context);
    return {
        DeliverPacket: waiters.DeliverPacket,
        DeliverTimeout: waiters.DeliverTimeout,
        DeliverNotSent: waiters.DeliverNotSent,

        StartBackupRestore: backup.Start,
        IsBackupRestoreRunning: backup.IsRunning,
        CancelBackupRestore: backup.Cancel,
        // No names here, unlike at a network change: only the time to wait is passed on.
        CancelBackupRestoreForShutdown: waitMs => backup.End(undefined, waitMs),
        StartFileDownload: download.Start,
        IsFileDownloadRunning: download.IsRunning,
        CancelFileDownload: download.Cancel,
        StartFileUpload: upload.Start,
        IsFileUploadRunning: upload.IsRunning,
        CancelFileUpload: upload.Cancel,

        RegisterScCertificateCallbacks: certificates.Register,
        StartScCertificateProcedure: certificates.Start,
        ProvideScCertificateSignature: certificates.ProvideSignature,
        CancelScCertificateProcedure: certificates.Cancel,
        CancelScCertificateProceduresForShutdown: certificates.End,

        /** A virtual device answers from inside the program: a short time is enough. */
        RunTrendLogSelfTest: (networkKey, target) =>
            RunTrendLogSelfTest(
                new StackProcedureClient(networkKey, SELF_TEST_TIMEOUT_MS, waiters, context, 'self-test'),
                target,
            ),
        ReadPresentValue: presentValues.ReadPresentValue,

        // Resolves once all four have ended.
        CancelProceduresForNetworkChange: names =>
            Promise.all([backup, download, upload, certificates].map(runner => runner.End(names))),
        /** A download only reads, and begins anew by itself. */
        EndChanges(why) {
            for (const runner of [backup, upload]) runner.Abandon(why);
            certificates.Abandon(why);
        },
        // Certificates are not among these, but the present-value reader is.
        LeaveNetwork: () => [backup, download, upload, presentValues].forEach(work => work.LeaveNetwork()),
    };
}
