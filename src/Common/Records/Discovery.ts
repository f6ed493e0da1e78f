/*
 * Gives shapes to the figures by which the client window's waiting work can be followed; nothing
 * here runs. The scheduler's figures are one record that both larger shapes embed under
 * `discovery`: the snapshot adds it to the queue's own diagnostics, the progress answer sets it
 * beside flags and counts for a scan.
 */
import type { ConfirmedRequestDiagnostics, Counts, QueueDiagnostics } from '../Tasks';

export interface DiscoverySchedulerDiagnostics {
    activeDiscoveryRunId: string | null;
    hasActiveDiscoveryRun: boolean;
    pendingIAmBootstrapCount: number;
    suppressIAmBootstrapUntilMs: number;
    suppressedIAmBootstrapCount: number;
    segmentationFallbackCount: number;
    objectListFollowUpCount: number;
    propertyListFollowUpCount: number;
}

/** All that waits in the client window: to be sent, for a reply, or for discovery. */
export interface QueueDiagnosticsSnapshot extends QueueDiagnostics {
    confirmedRequests: ConfirmedRequestDiagnostics;
    discovery: DiscoverySchedulerDiagnostics;
}

/**
 * Several can hold at once, as the progress answer carries them in a list.
 */
export type DiscoveryCompletionBlocker = 'pending-scheduler-work' | 'active-confirmed-requests' | 'pending-i-am-bootstrap';

/** What a scan asks to learn whether its run has ended. */
export interface DiscoveryProgress {
    /**
     * Can be null, so check it before using it to look up a count by run.
     */
    discoveryRunId: string | null;
    hasActiveDiscoveryRun: boolean;
    isBackendIdle: boolean;
    isDiscoveryRunIdle: boolean;
    isBackendDiscoveryCompleteCandidate: boolean;
    discoveryCompletionBlockers: DiscoveryCompletionBlocker[];
    discoveryRunPendingCount: number;
    discoveryRunActiveConfirmedCount: number;
    totalPendingCount: number;
    readyCount: number;
    blockedCount: number;
    activeConfirmedCount: number;
    /**
     * Also stands inside `discovery`, as does `hasActiveDiscoveryRun`; the types don't tie the
     * copies together, so fill both from the same reading.
     */
    pendingIAmBootstrapCount: number;
    pendingDiscoveryPlannerCount: number;
    blockedByConnection: Counts;
    totalPendingByOrigin: Counts;
    readyByDiscoveryRunId: Counts;
    blockedByDiscoveryRunId: Counts;
    totalPendingByDiscoveryRunId: Counts;
    activeConfirmedByConnection: Counts;
    activeConfirmedByOrigin: Counts;
    activeConfirmedByDiscoveryRunId: Counts;
    discovery: DiscoverySchedulerDiagnostics;
}
