/*
 * Takes in what becomes of BACnet requests and hands each event to the collaborator that knows
 * what to read next. They share one `core`, and those that queue follow-ups share one view of the
 * runs, so a cancel holds for all of them at once. A run begins with `startOrResetRun` or with a
 * task seen to carry a new id, and is over by `endRun`, by `clear` or by age. There is no timer:
 * age is checked when an I-Am comes and when `diagnostics` is called.
 */
import { loggerObj } from '../../Common/Host/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { PacketNode } from '../../Common/Packet';
import type { DiscoverySchedulerDiagnostics } from '../../Common/Records/Discovery';
import type { RequestData } from '../../Common/Records/Replies';
import { RunsOf, type TaskMeta } from '../../Common/Tasks';
import { TimeStampOf } from '../contracts';
import type { Clock, DiscoveryScheduler as Contract, InFlightTable, Messenger } from '../contracts';
import { Announcements } from './Announcements';
import { AnswersToAll } from './AnswersToAll';
import { DISCOVERY_RUN_MAX_DURATION_MS, DiscoveryRuns } from './DiscoveryRuns';
import { FollowUps } from './FollowUps';
import { ListedReads } from './ListedReads';
import type { Reader } from './PropertyReads';
import { RefusedReads } from './RefusedReads';

const logger = loggerObj.child({ label: 'DiscoveryScheduler' });

interface Core extends Reader {
    clock: Clock;
    inFlight: Pick<InFlightTable, 'isVacant' | 'noteScan' | 'mayLoseLong'>;
    messenger: Pick<
        Messenger,
        'BACnetQueueLength' | 'BACnetQueuePush' | 'SendBACnetError' | 'SendReadProperty' | 'TakeFollowUps'
    >;
}

/**
 * Owns the discovery run, and queues the reads that follow from what the network has answered. It keeps no list of them: within
 * a run the messenger asks for nothing twice, and outside one a refresh is meant to read everything again.
 */
export class DiscoveryScheduler implements Contract {
    private readonly runs: DiscoveryRuns;
    private readonly announcements: Announcements;
    private readonly listedReads: ListedReads;
    private readonly answersToAll: AnswersToAll;
    private readonly refusedReads: RefusedReads;

    constructor(private readonly core: Core) {
        this.runs = new DiscoveryRuns(core.clock, logger);
        const followUps = new FollowUps(this.runs);
        this.announcements = new Announcements(core);
        this.listedReads = new ListedReads(core, followUps);
        this.answersToAll = new AnswersToAll(core, followUps);
        this.refusedReads = new RefusedReads(core, followUps);
    }

    /**
     * An id that isn't over becomes the active run, even in place of another. Unlike
     * `startOrResetRun`, this forgets no pending reads.
     */
    observeRun(meta: TaskMeta | undefined): void {
        this.runs.observe(meta?.discoveryRunId);
    }

    /**
     * Also revives an id that was ended or cancelled before, and lets I-Ams count at once even
     * within a pause.
     */
    startOrResetRun(meta: TaskMeta | undefined): void {
        this.runs.start(meta?.discoveryRunId);
        this.forget();
        this.announcements.endPause();
        this.core.inFlight.noteScan();
        logger.debug(`Discovery scheduler reset. discoveryRunId=${this.runs.activeId ?? ''}`);
    }

    /**
     * Late answers of an ended run still lead to reads, unlike those of a cancelled one, and I-Ams
     * aren't paused.
     */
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
        this.announcements.pauseAfterCancel();
        logger.debug('Discovery scheduler cleared.');
    }

    handleIAm(networkKey: string): void {
        // This comes first, so that the reads aren't queued for a run that has gone ten minutes
        // without renewal. With no run they go out as `decode-follow-up`.
        this.expireStaleRun();
        this.announcements.take(networkKey, this.runs.activeId);
    }

    resolveIAmBootstrapPropertyRequest(deviceNetworkKey: string, propertyIdentifier: number): void {
        this.announcements.resolve(deviceNetworkKey, propertyIdentifier);
    }

    /**
     * Returns how many reads were queued at once, which for a long list is fewer than its length.
     */
    handleObjectListCountResponse(objectNetworkKey: string, value: PacketNode, answered?: TaskMeta): number {
        return this.listedReads.readObjectList(objectNetworkKey, value, answered);
    }

    handleReadEnded(request: RequestData, isAnswered: boolean): void {
        // The bookkeeping is done first, whatever the outcome. Then an unanswered read at an
        // address held to be vacant takes the other reads waiting there with it.
        this.noteEnded(request, isAnswered);
        const { networkKey } = request.parameters ?? {};
        if (!isAnswered && networkKey && this.core.inFlight.isVacant(networkKey)) this.endReadsOf(networkKey);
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

    /**
     * Works together with `handleAnswerToAll`: a value for a left-out property marks the device,
     * and from then on its other objects are completed too, until its Device object answers ALL
     * with an Object_List.
     */
    handleValue(objectNetworkKey: string, answered: TaskMeta): void {
        this.answersToAll.noteValue(objectNetworkKey, answered);
    }

    handleSegmentationNotSupportedAbort(request: RequestData, meta: TaskMeta | undefined): number {
        return this.refusedReads.replace(request, meta);
    }

    handleSilence(request: RequestData): number {
        return this.refusedReads.replaceUnanswered(request);
    }

    /**
     * More than a report: it can renew the run, end it, and drop first reads that are 15 s old.
     * The renewal must precede the check for age, else a scan with requests still waiting after
     * ten minutes would be ended. Called without an argument, it renews nothing.
     */
    diagnostics(hasRequests: (runId: string) => boolean = () => false): DiscoverySchedulerDiagnostics {
        this.runs.renew(hasRequests);
        this.expireStaleRun();
        return {
            activeDiscoveryRunId: this.runs.activeId ?? null,
            hasActiveDiscoveryRun: this.runs.activeId !== undefined,
            ...this.announcements.diagnostics(),
            ...this.refusedReads.diagnostics(),
            ...this.listedReads.diagnostics(),
        };
    }

    /**
     * Kept apart from `handleReadEnded` so that `endReadsOf` can settle each task without asking
     * about vacancy again.
     */
    private noteEnded(request: RequestData, isAnswered: boolean): void {
        if (isAnswered) this.refusedReads.noteAnswer(request);
        this.listedReads.noteEnded(request, isAnswered);
        this.announcements.noteEnded(request);
    }

    /**
     * Anybody can announce thousands of devices that aren't there, at one address: the reads of each would take their turn to time
     * out. They end as if they had, but each scan hears once of a device.
     */
    private endReadsOf(vacant: string): void {
        const { clock, messenger } = this.core;
        const timeStamp = TimeStampOf(clock);
        const told = new Set<string>();
        for (const task of messenger.TakeFollowUps(vacant)) {
            const { networkKey, _meta } = task.parameters;
            // One notice for each device and set of runs: two reads for run `a` give one, a third
            // for run `b` gives another.
            const news = [networkKeyDecoder.GetDeviceNetworkKey(networkKey), ...RunsOf(_meta)].join(' ');
            const notice = { _synthetic: 'timeout', outcome: 'unanswered', networkKey, requestData: task, timeStamp } as const;
            if (!told.has(news)) messenger.SendBACnetError(notice);
            told.add(news);
            // Done for those without a notice too, since whatever waits for them would otherwise
            // go on waiting.
            this.noteEnded(task, false);
        }
    }

    private expireStaleRun(): void {
        if (!this.runs.isStale) return;
        // Logged before `endRun`, which clears the id that the message names.
        logger.warn(
            `Discovery run exceeded the maximum run duration and was ended. discoveryRunId=${this.runs.activeId}, maxDurationMs=${DISCOVERY_RUN_MAX_DURATION_MS}`,
        );
        this.endRun('max-duration-exceeded');
    }

    /**
     * Which runs are over stays known, and a pause is left alone: `clear` sets it after this call,
     * and `startOrResetRun` ends it separately.
     */
    private forget(): void {
        this.announcements.forget();
        this.listedReads.forget();
        this.refusedReads.forget();
    }
}
