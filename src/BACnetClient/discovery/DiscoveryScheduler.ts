import { loggerObj } from '../../Common/Host/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { PacketNode } from '../../Common/Packet';
import type { DiscoverySchedulerDiagnostics } from '../../Common/Records/Discovery';
import type { RequestData } from '../../Common/Records/Replies';
import { TASK_PRIORITY } from '../../Common/TaskPriorities';
import type { TaskMeta } from '../../Common/Tasks';
import type { Clock, DiscoveryScheduler as Contract, Messenger } from '../contracts';
import { AnswersToAll } from './AnswersToAll';
import { BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION } from './DiscoveryCapabilities';
import { BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED } from './DiscoveryCapabilities';
import { DISCOVERY_RUN_MAX_DURATION_MS, DiscoveryRuns } from './DiscoveryRuns';
import { FollowUps, MetaOfRun } from './FollowUps';
import { ListedReads } from './ListedReads';
import { ObjectOfKey, type Reader } from './PropertyReads';
import { RefusedReads } from './RefusedReads';

export const I_AM_BOOTSTRAP_SUPPRESS_AFTER_CLEAR_MS = 5000;
const I_AM_BOOTSTRAP_PENDING_TTL_MS = 15000;
const MAX_PENDING_I_AM_BOOTSTRAP_READS = 20000;
/** The marks run out, the tasks don't. A device that is not asked at once is read all the same. */
const MAX_QUEUE_LENGTH_FOR_I_AM_BOOTSTRAP = 50000;

const BOOTSTRAP_PHASE = 'i-am-bootstrap';

/** How the device's objects are read depends on these two, so they are asked for as soon as it is heard. */
const I_AM_BOOTSTRAP_READS = [
    {
        propertyIdentifier: BACNET_PROPERTY_IDENTIFIER_PROTOCOL_SERVICES_SUPPORTED,
        backendNotes: 'On IAm - automatically requested protocol services supported',
        referenceSuffix: 'protocol-services-supported',
    },
    {
        propertyIdentifier: BACNET_PROPERTY_IDENTIFIER_PROTOCOL_REVISION,
        backendNotes: 'On IAm - automatically requested protocol revision',
        referenceSuffix: 'protocol-revision',
    },
];

const logger = loggerObj.child({ label: 'DiscoveryScheduler' });

const GetIAmBootstrapPendingKey = (deviceKey: string, propertyIdentifier: number) => `${deviceKey}::${propertyIdentifier}`;

/**
 * Owns the discovery run, and queues the reads that follow from what the network has answered. It keeps no list of them: within
 * a run the messenger asks for nothing twice, and outside one a refresh is meant to read everything again.
 */
export class DiscoveryScheduler implements Contract {
    private readonly runs: DiscoveryRuns;
    private readonly followUps: FollowUps;
    /** When each was queued, oldest first. Any of them keeps a scan from ending. */
    private readonly iAmBootstrapPendingRequests = new Map<string, number>();
    private readonly listedReads: ListedReads;
    private readonly answersToAll: AnswersToAll;
    private readonly refusedReads: RefusedReads;
    private suppressIAmBootstrapUntilMs = 0;
    private suppressedIAmBootstrapCount = 0;

    constructor(
        private readonly core: Reader & { clock: Clock; messenger: Pick<Messenger, 'BACnetQueueLength' | 'BACnetQueuePush'> },
    ) {
        this.runs = new DiscoveryRuns(core.clock, logger);
        this.followUps = new FollowUps(this.runs);
        this.listedReads = new ListedReads(core, this.followUps);
        this.answersToAll = new AnswersToAll(core, this.followUps);
        this.refusedReads = new RefusedReads(core, this.followUps);
    }

    observeRun(meta: TaskMeta | undefined): void {
        this.runs.observe(meta?.discoveryRunId);
    }

    startOrResetRun(meta: TaskMeta | undefined): void {
        this.runs.start(meta?.discoveryRunId);
        this.forget();
        this.suppressUntil(0);
        logger.debug(`Discovery scheduler reset. discoveryRunId=${this.runs.activeId ?? ''}`);
    }

    endRun(reason = 'completed'): void {
        const { activeId } = this.runs;
        if (!activeId) return;
        this.runs.finish('ended');
        this.forget();
        logger.debug(`Discovery scheduler ended run. discoveryRunId=${activeId}, reason=${reason}`);
    }

    isCancelled(discoveryRunId: string): boolean {
        return this.runs.isCancelled(discoveryRunId);
    }

    /** The user has cancelled a scan. The I-Ams that its Who-Is still brings start nothing. */
    clear(discoveryRunId = this.runs.activeId): void {
        if (discoveryRunId) this.listedReads.drop(discoveryRunId);
        this.runs.finish('cancelled', discoveryRunId);
        // The reading of one device may go on beside it, and is active again with its next task.
        this.runs.start(undefined);
        this.forget();
        this.suppressUntil(this.core.clock.now() + I_AM_BOOTSTRAP_SUPPRESS_AFTER_CLEAR_MS);
        logger.debug('Discovery scheduler cleared.');
    }

    handleIAm(networkKey: string): void {
        if (!this.shouldAcceptIAmBootstrap()) {
            this.suppressedIAmBootstrapCount++;
            logger.debug(`Ignoring I-Am bootstrap during post-clear suppression window. networkKey=${networkKey}`);
            return;
        }
        const device = ObjectOfKey(networkKeyDecoder.GetDeviceNetworkKey(networkKey) || '');
        if (!device) return logger.error(`Invalid Network Key. networkKey: ${networkKey}`);
        this.pruneExpiredIAmBootstrapRequests();
        for (const { propertyIdentifier, backendNotes, referenceSuffix } of I_AM_BOOTSTRAP_READS) {
            if (!this.shouldRequestIAmBootstrapProperty(device.networkKey, propertyIdentifier)) continue;
            const isQueued = this.core.messenger.SendReadProperty(device.networkKey, [device.target(propertyIdentifier)], {
                ...MetaOfRun(this.runs.activeId),
                priority: TASK_PRIORITY.BOOTSTRAP,
                discoveryPhase: BOOTSTRAP_PHASE,
                reference: `discover-bootstrap-${referenceSuffix}-${device.networkKey}`,
                backendNotes,
                objectRead: 'standard-property',
            });
            // A read that failed before is dropped as a duplicate, and no answer would ever take its mark away.
            if (!isQueued) continue;
            const pendingKey = GetIAmBootstrapPendingKey(device.networkKey, propertyIdentifier);
            this.iAmBootstrapPendingRequests.set(pendingKey, this.core.clock.elapsed());
        }
    }

    resolveIAmBootstrapPropertyRequest(deviceNetworkKey: string, propertyIdentifier: number): void {
        const deviceKey = networkKeyDecoder.GetDeviceNetworkKey(deviceNetworkKey);
        if (deviceKey) this.iAmBootstrapPendingRequests.delete(GetIAmBootstrapPendingKey(deviceKey, propertyIdentifier));
    }

    handleObjectListCountResponse(objectNetworkKey: string, value: PacketNode, answered?: TaskMeta): number {
        return this.listedReads.readObjectList(objectNetworkKey, value, answered);
    }

    handleReadEnded(request: RequestData, isAnswered: boolean): void {
        this.listedReads.noteEnded(request, isAnswered);
        const { _meta, networkKey = '', properties = [] } = request.parameters ?? {};
        // No scan need wait any longer for a device that has just let it time out.
        if (_meta?.discoveryPhase !== BOOTSTRAP_PHASE) return;
        for (const { propertyIdentifier } of properties)
            this.resolveIAmBootstrapPropertyRequest(networkKey, Number(propertyIdentifier));
    }

    handleEndOfObjectList(request: RequestData): string | undefined {
        return this.listedReads.endObjectList(request);
    }

    handleQueueCleared(): void {
        this.listedReads.drop();
    }

    handlePropertyListResponse(objectNetworkKey: string, value: PacketNode, answered?: TaskMeta): number {
        return this.listedReads.readPropertyList(objectNetworkKey, value, answered);
    }

    handleAnswerToAll(objectNetworkKey: string, given: readonly number[], answered: TaskMeta): void {
        this.answersToAll.complete(objectNetworkKey, given, answered);
    }

    handleValue(objectNetworkKey: string, answered: TaskMeta): void {
        this.answersToAll.noteValue(objectNetworkKey, answered);
    }

    abridges(objectNetworkKey: string): boolean {
        return this.answersToAll.areAbridged(objectNetworkKey);
    }

    handleSegmentationNotSupportedAbort(request: RequestData, meta: TaskMeta | undefined): number {
        return this.refusedReads.replace(request, meta);
    }

    diagnostics(hasRequests: (runId: string) => boolean = () => false): DiscoverySchedulerDiagnostics {
        this.runs.renew(hasRequests);
        this.expireStaleRun();
        this.pruneExpiredIAmBootstrapRequests();
        return {
            activeDiscoveryRunId: this.runs.activeId ?? null,
            hasActiveDiscoveryRun: this.runs.activeId !== undefined,
            pendingIAmBootstrapCount: this.iAmBootstrapPendingRequests.size,
            suppressIAmBootstrapUntilMs: this.suppressIAmBootstrapUntilMs,
            suppressedIAmBootstrapCount: this.suppressedIAmBootstrapCount,
            ...this.refusedReads.diagnostics(),
            ...this.listedReads.diagnostics(),
        };
    }

    private shouldAcceptIAmBootstrap(): boolean {
        this.expireStaleRun();
        const remainingMs = this.suppressIAmBootstrapUntilMs - this.core.clock.now();
        // The upper bound keeps a clock that was set back from prolonging it.
        const isSuppressed = remainingMs > 0 && remainingMs <= I_AM_BOOTSTRAP_SUPPRESS_AFTER_CLEAR_MS;
        return this.runs.activeId !== undefined || !isSuppressed;
    }

    private shouldRequestIAmBootstrapProperty(deviceKey: string, propertyIdentifier: number): boolean {
        const pending = this.iAmBootstrapPendingRequests;
        return (
            this.core.networkCatch.get(deviceKey, propertyIdentifier) == null &&
            !pending.has(GetIAmBootstrapPendingKey(deviceKey, propertyIdentifier)) &&
            pending.size < MAX_PENDING_I_AM_BOOTSTRAP_READS &&
            this.core.messenger.BACnetQueueLength() < MAX_QUEUE_LENGTH_FOR_I_AM_BOOTSTRAP
        );
    }

    /** A device that has announced itself and then falls silent must not hold up the scan for ever. */
    private pruneExpiredIAmBootstrapRequests(): void {
        const now = this.core.clock.elapsed();
        for (const [pendingKey, queuedAt] of this.iAmBootstrapPendingRequests) {
            if (now - queuedAt < I_AM_BOOTSTRAP_PENDING_TTL_MS) return;
            this.iAmBootstrapPendingRequests.delete(pendingKey);
        }
    }

    private expireStaleRun(): void {
        if (!this.runs.isStale) return;
        logger.warn(
            `Discovery run exceeded the maximum run duration and was ended. discoveryRunId=${this.runs.activeId}, maxDurationMs=${DISCOVERY_RUN_MAX_DURATION_MS}`,
        );
        this.endRun('max-duration-exceeded');
    }

    private forget(): void {
        this.iAmBootstrapPendingRequests.clear();
        this.refusedReads.forget();
        this.listedReads.forget();
    }

    private suppressUntil(timeMs: number): void {
        this.suppressIAmBootstrapUntilMs = timeMs;
        this.suppressedIAmBootstrapCount = 0;
    }
}
