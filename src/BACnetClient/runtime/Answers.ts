/*
 * Registers handlers with the messenger that answer questions about the queue, the progress of
 * discovery and this client's environment, and one that resets the observed MACs. The first two
 * build a fresh snapshot of queue, open requests and discovery for each question; progress is
 * derived from that snapshot alone. Apart from the reset, whose result goes out through Send, the
 * answers leave as messages on the messenger's BACnet queue. No state is kept here: everything is
 * read from the runtime when asked.
 */
import { Attempt } from '../../Common/Attempt';
import { BrokerNames } from '../../Common/BrokerNames';
import { ListAdapters } from '../../Common/Host/GetAdapters';
import { loggerObj } from '../../Common/Host/Logger';
import type { BACnetInfo } from '../../Common/Records/BACnetInfo';
import type { DiscoveryProgress, QueueDiagnosticsSnapshot } from '../../Common/Records/Discovery';
import { messageOf } from '../../Common/Unknown';
import { PROGRESS_MARKER, QUEUE_MARKER } from '../diagnostics/DiscoveryFieldLog';
import type { Runtime } from './Runtime';
import { GetStackCapabilitiesInfo, StackVersionOf } from './StackInformation';

/** What the other processes can ask about the client window. */

const logger = loggerObj.child({ label: 'BACnetWindowMessenger' });

/**
 * Queue and open requests are read one after the other without an await, so a request can't move
 * from one to the other between the two readings and be missed or counted twice.
 */
function BACnetQueueDiagnostics({ messenger, inFlight, discovery }: Runtime): QueueDiagnosticsSnapshot {
    const queue = messenger.BACnetQueue.diagnostics();
    const confirmedRequests = inFlight.diagnostics();
    // Discovery doesn't know by itself which runs still have work, so it gets this test. A missing
    // entry and a count of 0 both mean none.
    const hasRequests = (run: string) =>
        Boolean(queue.totalPendingByDiscoveryRunId[run] || confirmedRequests.activeByDiscoveryRunId[run]);
    return { ...queue, confirmedRequests, discovery: discovery.diagnostics(hasRequests) };
}

/**
 * Condenses the snapshot into the state of one run. It reads nothing but its argument, so its
 * figures agree with the diagnostics they came from.
 */
function BACnetDiscoveryProgress({
    confirmedRequests: active,
    discovery,
    ...queue
}: QueueDiagnosticsSnapshot): DiscoveryProgress {
    // The first run that has anything pending, else the first with an open request, else null. It
    // serves as a fallback when discovery names no active run, so that work left over from a run
    // is still reported under its id.
    const [runWithWork = null] = [queue.totalPendingByDiscoveryRunId, active.activeByDiscoveryRunId].flatMap(Object.keys);
    const discoveryRunId = discovery.activeDiscoveryRunId || runWithWork;
    // Runs without work have no entry in these records, hence the 0.
    const discoveryRunPendingCount = queue.totalPendingByDiscoveryRunId[discoveryRunId ?? ''] ?? 0;
    const discoveryRunActiveConfirmedCount = active.activeByDiscoveryRunId[discoveryRunId ?? ''] ?? 0;
    const { pendingIAmBootstrapCount } = discovery;
    // The first two counts belong to the chosen run. The bootstrap count isn't kept by run, so it
    // holds back whichever run is reported.
    const counts = [
        ['pending-scheduler-work', discoveryRunPendingCount],
        ['active-confirmed-requests', discoveryRunActiveConfirmedCount],
        ['pending-i-am-bootstrap', pendingIAmBootstrapCount],
    ] as const;
    // With 0 pending, 2 open requests and 1 bootstrap, the blockers are
    // "active-confirmed-requests" and "pending-i-am-bootstrap", and the run isn't idle. With three
    // zeros the list is empty and it is.
    const discoveryCompletionBlockers = counts.filter(([, count]) => count > 0).map(([blocker]) => blocker);
    const isDiscoveryRunIdle = discoveryCompletionBlockers.length === 0;
    // Two kinds of idle are told apart: the backend is idle when nothing at all is pending or
    // open, the run when it has no blockers. Polling can thus keep the backend busy after a run
    // has finished. Without a run the blockers may be empty too, so the candidate for completion
    // also needs a run id.
    return {
        discoveryRunId,
        hasActiveDiscoveryRun: discovery.hasActiveDiscoveryRun || discoveryRunId !== null,
        isBackendIdle: queue.totalPendingCount === 0 && active.activeCount === 0,
        isDiscoveryRunIdle,
        isBackendDiscoveryCompleteCandidate: discoveryRunId !== null && isDiscoveryRunIdle,
        discoveryCompletionBlockers,
        discoveryRunPendingCount,
        discoveryRunActiveConfirmedCount,
        totalPendingCount: queue.totalPendingCount,
        readyCount: queue.readyCount,
        blockedCount: queue.blockedCount,
        activeConfirmedCount: active.activeCount,
        pendingIAmBootstrapCount,
        pendingDiscoveryPlannerCount: pendingIAmBootstrapCount,
        blockedByConnection: queue.blockedByConnection,
        totalPendingByOrigin: queue.totalPendingByOrigin,
        readyByDiscoveryRunId: queue.readyByDiscoveryRunId,
        blockedByDiscoveryRunId: queue.blockedByDiscoveryRunId,
        totalPendingByDiscoveryRunId: queue.totalPendingByDiscoveryRunId,
        activeConfirmedByConnection: active.activeByRouterNetworkKey,
        activeConfirmedByOrigin: active.activeByOrigin,
        activeConfirmedByDiscoveryRunId: active.activeByDiscoveryRunId,
        discovery,
    };
}

/**
 * Only a digest is logged: blocked connections shrink to their number, and of the samples of
 * unknown origin at most three are kept.
 */
function logQueue(diagnostics: QueueDiagnosticsSnapshot): void {
    const summary = {
        totalPendingCount: diagnostics.totalPendingCount,
        readyCount: diagnostics.readyCount,
        blockedCount: diagnostics.blockedCount,
        blockedConnectionCount: Object.keys(diagnostics.blockedByConnection).length,
        totalPendingByOrigin: diagnostics.totalPendingByOrigin,
        unknownOriginCount: diagnostics.unknownOriginCount,
        unknownOriginSamples: diagnostics.unknownOriginSamples.slice(0, 3),
    };
    logger.debug(`${QUEUE_MARKER} ${JSON.stringify(summary)}`);
}

function SendFrontendBACnetQueueDiagnostics(runtime: Runtime): void {
    const diagnostics = BACnetQueueDiagnostics(runtime);
    logQueue(diagnostics);
    runtime.messenger.SendBACnetMessageQueue({
        action: BrokerNames.EVENT_FRONTEND_BACNET_QUEUE_DIAGNOSTICS,
        parameters: { diagnostics },
    });
}

function logProgress(progress: DiscoveryProgress): void {
    const summary = {
        discoveryRunId: progress.discoveryRunId,
        isBackendDiscoveryCompleteCandidate: progress.isBackendDiscoveryCompleteCandidate,
        discoveryCompletionBlockers: progress.discoveryCompletionBlockers,
        discoveryRunPendingCount: progress.discoveryRunPendingCount,
        discoveryRunActiveConfirmedCount: progress.discoveryRunActiveConfirmedCount,
        pendingIAmBootstrapCount: progress.pendingIAmBootstrapCount,
        blockedConnectionCount: Object.keys(progress.blockedByConnection).length,
    };
    logger.debug(`${PROGRESS_MARKER} ${JSON.stringify(summary)}`);
}

/**
 * "asked" comes from the request and goes back unchanged, so that the asker can match the answer
 * to its question. It is undefined when the request brought none.
 */
function SendFrontendDiscoveryProgress(runtime: Runtime, asked?: number): void {
    const diagnostics = BACnetQueueDiagnostics(runtime);
    const progress = BACnetDiscoveryProgress(diagnostics);
    // The key joins the run and its idleness, so it differs as soon as another run is reported or
    // the run turns idle or busy. This decides only about the log: the answer below goes out
    // either way.
    if (runtime.scanLog.isSnapshotDue(`${progress.discoveryRunId} ${progress.isDiscoveryRunIdle}`)) {
        // No window asks for the queue's figures, and support needs them beside those of the scan.
        logQueue(diagnostics);
        // Both log entries stem from the same snapshot and can be compared figure by figure.
        logProgress(progress);
    }
    runtime.messenger.SendBACnetMessageQueue({
        action: BrokerNames.EVENT_FRONTEND_DISCOVERY_PROGRESS,
        parameters: { progress, asked },
    });
}

/** The answer goes out whichever of its sources fails: the main window waits for it. */
async function sendInformation({ stack, ownDevice, connections, messenger }: Runtime): Promise<void> {
    // The only step that waits. Everything after it is read once the adapters are listed, so the
    // other values are those of the moment of sending. If the listing yields nothing, an empty
    // record takes its place.
    const networkInterface = (await Attempt(() => ListAdapters(), logger.warn, 'ListAdapters failed: ')) ?? {};
    const { protocolRevision, capabilities, macros, isTestToolBuild } = GetStackCapabilitiesInfo(stack);
    const info: BACnetInfo = {
        QRVBACnetStackVersion: StackVersionOf(stack),
        nodeVersion: process.versions.node,
        networkInterface,
        bacnetProtocolRevision: protocolRevision,
        bacnetStackCapabilities: capabilities,
        bacnetStackMacros: macros,
        isTestToolBuild,
        localDeviceInstances:
            Attempt(() => ownDevice.GetLocalDeviceInstances(), logger.warn, 'GetLocalDeviceInstances failed: ') ?? [],
        brindorState: Attempt(() => ownDevice.BuildState(), logger.warn, 'BrindorControl.BuildState failed: ') ?? null,
        requestInUse: connections.GetRequestInUse(),
    };
    messenger.SendBACnetMessageQueue({ action: BrokerNames.EVENT_FRONTEND_SET_BACNET_INFO, parameters: { info } });
    connections.TellStates();
}

/**
 * An adapter that is missing and one that can't reset give the same refusal. An error thrown by
 * the reset becomes the message of the result, so the asker learns of it instead of getting no
 * reply.
 */
function resetObservedMacs({ registry }: Runtime): { success: boolean; message?: string } {
    const adapter = registry.getNetworkAdapter('BACnetMSTP');
    if (!adapter?.ResetObservedMacs) return { success: false, message: 'BACnetMSTP is not implemented' };
    try {
        adapter.ResetObservedMacs();
        return { success: true };
    } catch (error) {
        return { success: false, message: messageOf(error) };
    }
}

export function RegisterAnswers(runtime: Runtime): void {
    // Both are called without the messenger in front of them, so they must work without "this".
    const { On, Send } = runtime.messenger;
    On(BrokerNames.EVENT_BACNET_CLIENT_BACNET_QUEUE_GET_DIAGNOSTICS, () => SendFrontendBACnetQueueDiagnostics(runtime));
    // The request may come without a body, hence the optional access.
    On(BrokerNames.EVENT_BACNET_CLIENT_DISCOVERY_PROGRESS_GET, request => SendFrontendDiscoveryProgress(runtime, request?.asked));
    On(BrokerNames.EVENT_BACNET_CLIENT_GET_BACNET_INFO, () => sendInformation(runtime));
    On(BrokerNames.EVENT_BACNET_CLIENT_MSTP_RESET_OBSERVED_MACS, () =>
        Send(BrokerNames.EVENT_BROKER_MSTP_RESET_OBSERVED_MACS_RESULT, resetObservedMacs(runtime)),
    );
}
