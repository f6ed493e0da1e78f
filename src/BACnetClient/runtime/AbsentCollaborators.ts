import type { Collaborators } from '../contracts';

const nothing = () => undefined;
const no = () => false;
const done = () => Promise.resolve();

/** For a client that is put together without some of its parts: nothing runs, and nobody waits. */
export const absentCollaborators: Collaborators = {
    ownDevice: {
        StartDB: nothing,
        Register: nothing,
        BuildState: () => null,
        Flush: () => ({ state: 'saved' }),
        GetLocalDeviceInstances: () => [],
        GetDatabaseDiagnostics: nothing,
    },
    connections: { registerNetworkConnectCallback: nothing, disconnectAllNetworks: done },
    discovery: {
        observeRun: nothing,
        startOrResetRun: nothing,
        clear: nothing,
        handleIAm: nothing,
        resolveIAmBootstrapPropertyRequest: nothing,
        handleObjectListCountResponse: () => 0,
        handlePropertyListResponse: () => 0,
        handleSegmentationNotSupportedAbort: () => 0,
        diagnostics: () => ({
            activeDiscoveryRunId: null,
            hasActiveDiscoveryRun: false,
            pendingIAmBootstrapCount: 0,
            suppressIAmBootstrapUntilMs: 0,
            suppressedIAmBootstrapCount: 0,
            segmentationFallbackCount: 0,
            objectListFollowUpCount: 0,
            propertyListFollowUpCount: 0,
        }),
    },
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
