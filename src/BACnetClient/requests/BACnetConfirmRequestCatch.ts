import { loggerObj } from '../../Common/Host/Logger';
import type { Logger } from '../../Common/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { ConfirmedRequestDiagnostics, ConfirmedRequestsUpdate, NumberOrText, Task } from '../../Common/Tasks';
import { IsPoll } from '../../Common/ActionClassification';
import { GetStationKey } from '../scheduling/Stations';
import type { CacheKeys } from './CacheKeys';
import { CacheKeysOf } from './CacheKeys';
import { EndedRequests } from './EndedRequests';
import type { ExpiredRequestEntry, OpenRequest, Reply, ReplyService, RouterRejection, Whereabouts } from './OpenRequest';
import {
    AgeSeconds,
    ExpiredEntryOf,
    HasOwner,
    IsOver,
    IsSilence,
    IsUnsent,
    LoseAnswer,
    MayAnswer,
    MayAnswerDirectly,
    OnlyOne,
    RecallLate,
    Reject,
    RestartTime,
    Stop,
    WithoutLink,
    WithoutRetries,
} from './OpenRequest';
import { RecentRequests } from './RecentRequests';
import { CountByPurpose, CountByTarget } from './RequestCounts';
import type { RetainedRequestRecord } from './RetainedRequests';
import { StationAnswers } from './StationAnswers';
import { TakenSlots } from './TakenSlots';

/** Which of the devices on a connection: the one at an address behind a router, or at a VMAC on network 0. */
export interface StationAddress {
    network: number;
    /** Hexadecimal. */
    address: string;
}

/**
 * The confirmed requests that were sent and not yet answered, found by the router key of their network key and the invoke id. A
 * reply from behind a router may come back through another one: it answers the only request that is open toward its sender under
 * its invoke id.
 */
export class CBACnetConfirmRequestCatch {
    private readonly active = new Map<string, OpenRequest>();
    private readonly slots = new TakenSlots();
    private readonly recent = new RecentRequests();
    private readonly stations = new StationAnswers();
    private readonly ended = new EndedRequests();
    /** Requests whose invoke id another has taken: no reply can be told to be theirs, they only wait for their timeout. */
    private unanswerable: OpenRequest[] = [];
    /** The frame that has left last. It leaves within the protocol layer's send, and its request is recorded right after that. */
    private latest: { cacheKey: string; service?: string; where?: Whereabouts } = { cacheKey: '' };

    constructor(
        /** For how long requests are out, whatever happens to the time of day meanwhile. */
        private readonly now = () => performance.now(),
        private readonly logger: Pick<Logger, 'debug' | 'error'> = loggerObj.child({ label: 'BACnetConfirmReq' }),
    ) {}

    /** The request queue listens, to send what waits for the slot. */
    onSlotFreed(listener: (admissionKey: string) => void): void {
        this.slots.onFreed(listener);
    }

    /** Relies on the request's frame being the last that `noteSent` was told of: only the frame says its service. */
    set(networkKey: string, invokeId: NumberOrText, task: Task): boolean {
        const keys = this.keysOf(networkKey, invokeId);
        const { cacheKey } = keys;
        if (!cacheKey) return false;
        this.ended.forget(keys);
        const earlier = this.active.get(cacheKey);
        if (earlier) {
            this.logger.error(`Key already exists, overwriting it: ${cacheKey}`);
            this.takeOut(earlier);
            this.unanswerable.push(WithoutLink(earlier));
        }
        task.timeStamp = new Date().toISOString();
        const routerNetworkKey = networkKeyDecoder.GetRouterNetworkKey(networkKey) || '';
        const station = GetStationKey(routerNetworkKey);
        const sentAt = this.now();
        const { service, where = { at: 'device' } } = this.latest.cacheKey === cacheKey ? this.latest : {};
        const request = { ...keys, routerNetworkKey, invokeId: Number(invokeId), station, service, task, sentAt, where };
        this.active.set(cacheKey, request);
        this.recent.add(request);
        this.slots.add(request);
        this.logger.debug(`Added key: ${cacheKey}`);
        return true;
    }

    /** The invoke id is in use again, also by a hosted device: what comes under it now answers nothing that has ended. */
    noteSent(networkKey: string, invokeId: NumberOrText, service?: string, awaitsTurn?: boolean): void {
        const where = awaitsTurn ? ({ at: 'link', hindrance: 'noTurn' } as const) : undefined;
        const keys = this.keysOf(networkKey, invokeId);
        this.latest = { cacheKey: keys.cacheKey, service, where };
        this.ended.forget(keys);
    }

    /** Whether a request has this invoke id on this very way. */
    isOpen(networkKey: string, invokeId: NumberOrText): boolean {
        return this.active.has(this.keysOf(networkKey, invokeId).cacheKey);
    }

    /** The request that `get` would take out. */
    peek(networkKey: string, invokeId: NumberOrText): Task | undefined {
        return this.find(this.keysOf(networkKey, invokeId))?.task;
    }

    /** Takes out the request that a reply answers. */
    get(networkKey: string, invokeId: NumberOrText, reply?: ReplyService): Task | false {
        const request = this.find({ ...this.keysOf(networkKey, invokeId), ...reply });
        return request ? this.consume(request) : false;
    }

    /** The same for a frame of which only the link's addresses are known. */
    takeByConnection(connectionString: string, invokeId: NumberOrText, station?: StationAddress): Task | false {
        const [request] = this.onConnection(connectionString, invokeId, station);
        return request ? this.consume(request) : false;
    }

    /** While the segments of a long reply come in, and when a request has waited for its turn on a bus. */
    restartTimeout(connectionString: string, invokeId: NumberOrText, station?: StationAddress): number {
        const requests = this.onConnection(connectionString, invokeId, station);
        for (const request of requests) {
            RestartTime(request, this.now());
            this.recent.add(request);
        }
        return requests.length;
    }

    /** Hands out each record once: a late reply is matched, its copies are not. */
    getRecentlyExpired(networkKey: string, invokeId: NumberOrText, reply?: ReplyService): RetainedRequestRecord | false {
        const record = this.ended.takeExpired({ ...this.keysOf(networkKey, invokeId), ...reply });
        if (record) this.stations.noteLateAnswer(GetStationKey(record.requestData.parameters.networkKey));
        return record;
    }

    getRecentlyConsumed(networkKey: string, invokeId: NumberOrText): RetainedRequestRecord | false {
        return this.ended.getAnswered(this.keysOf(networkKey, invokeId));
    }

    /** The answered request that a reply repeats; false when there is none, or when this very reply was repeated before. */
    consumeRecentlyConsumedReplay(networkKey: string, invokeId: NumberOrText, signature: string): RetainedRequestRecord | false {
        return this.ended.takeReplay(this.keysOf(networkKey, invokeId), signature);
    }

    /** How many requests are out that share the limit of this key: those to its station, on its MS/TP bus or behind its router. */
    count(networkKey: string): number {
        return this.slots.sharedWith(networkKey).size;
    }

    /** How many of them went to its very station. */
    countToStation(networkKey: string): number {
        const own = GetStationKey(networkKey);
        return [...this.slots.sharedWith(networkKey)].filter(({ station }) => station === own).length;
    }

    /** How many of them went to silent stations. */
    countSilent(networkKey: string): number {
        return [...this.slots.sharedWith(networkKey)].filter(({ station }) => this.stations.isSilent(station)).length;
    }

    /** How many of them are polls. */
    countPolls(networkKey: string): number {
        return [...this.slots.sharedWith(networkKey)].filter(({ task }) => IsPoll(task)).length;
    }

    /** Whether the station of this key let the last request that ended time out. */
    isSilent(networkKey: string): boolean {
        return this.stations.isSilent(GetStationKey(networkKey));
    }

    /** Whether nobody seems to be at the station of this key: it has never answered, however long it had. */
    isVacant(networkKey: string): boolean {
        return this.stations.isVacant(GetStationKey(networkKey));
    }

    /** Who was switched off may be there by now. */
    noteScan(): void {
        this.stations.noteScan();
    }

    /** Whether the station of this key has answered in that run, and has not fallen silent for good since. */
    answersIn(networkKey: string, discoveryRunId: string): boolean {
        return this.stations.answersIn(GetStationKey(networkKey), discoveryRunId);
    }

    mayLoseLong(networkKey: string, discoveryRunId: string): boolean {
        return this.stations.mayLoseLong(GetStationKey(networkKey), discoveryRunId);
    }

    /** A router did not pass on what was sent to a network behind it. */
    noteRejection(rejection: RouterRejection): void {
        for (const request of this.active.values()) {
            const { routerNetworkKey: key } = request;
            const isMeant =
                networkKeyDecoder.GetConnectionString(key) === rejection.connectionString &&
                networkKeyDecoder.GetDestinationNetwork(key) === rejection.network;
            if (isMeant) Reject(request, rejection);
        }
    }

    /** The link has changed its way, or this computer has slept, while they were out. */
    noteLostAnswers(): void {
        for (const request of this.active.values()) LoseAnswer(request);
    }

    /** Has the link drop those that have waited too long for our turn on the bus. */
    takeBack(
        getsTurns: boolean,
        defaultTimeoutSeconds: number,
        withdraw: (request: Pick<OpenRequest, 'routerNetworkKey' | 'invokeId'>) => () => boolean,
    ): void {
        const now = this.now();
        for (const request of this.active.values()) RecallLate(request, now, getsTurns, defaultTimeoutSeconds, withdraw);
    }

    /** Takes out the requests whose timeout is over, of one router key or, with an empty one, of all. */
    removeOldEntries(networkKey: string, defaultTimeoutSeconds: number): ExpiredRequestEntry[] {
        const now = this.now();
        const routerNetworkKey = networkKey && networkKeyDecoder.GetRouterNetworkKey(networkKey);
        const isOver = (request: OpenRequest) =>
            (routerNetworkKey === '' || request.routerNetworkKey === routerNetworkKey) &&
            IsOver(request, now, defaultTimeoutSeconds);

        const unanswerable = this.unanswerable.filter(isOver);
        this.unanswerable = this.unanswerable.filter(request => !isOver(request));
        const unanswered = [...this.active.values()].filter(isOver);
        for (const request of unanswered) {
            this.takeOut(request);
            if (IsUnsent(request.where)) continue;
            if (IsSilence(request.where)) this.stations.noteTimeout(request.station);
            this.ended.addExpired(request, now);
        }
        const entries = [...unanswerable, ...unanswered].map(request => ExpiredEntryOf(request, now));
        for (const { cacheKey, ageSeconds } of entries) {
            this.logger.debug(`RemoveOldEntries Deleted key: ${cacheKey} age: ${ageSeconds} seconds`);
        }
        if (entries.length > 0) {
            this.logger.debug(
                `RemoveOldEntries Deleted ${entries.length} keys, searchKey: ${routerNetworkKey} defaultTimeoutSeconds: ${defaultTimeoutSeconds}`,
            );
        }
        return entries;
    }

    getInFlightCounts(): ConfirmedRequestsUpdate {
        return CountByTarget(this.active.values());
    }

    diagnostics(): ConfirmedRequestDiagnostics {
        this.pruneRetainedHistoryNow();
        return { activeCount: this.active.size, ...this.ended.counts(), ...CountByPurpose(this.active.values()) };
    }

    pruneRetainedHistoryNow(): void {
        this.ended.prune();
    }

    /** All that is out for one request of the user's. */
    stop(requestId: string): void {
        for (const request of this.active.values()) if (request.task.parameters._meta?.requestId === requestId) Stop(request);
    }

    /** The connection that the replies would come by is gone. Who waits for one still hears of the timeout. */
    clear(): void {
        this.unanswerable = [...this.unanswerable, ...this.active.values()].filter(HasOwner).map(WithoutRetries);
        this.active.clear();
        this.recent.clear();
        this.stations.clear();
        this.ended.clear();
        // Last, for it lets the queue go on.
        this.slots.clear();
    }

    size(): number {
        return this.active.size;
    }

    /** How many replies may come at once. */
    countRecent(): number {
        return this.recent.count(this.now());
    }

    private keysOf(networkKey: string, invokeId: NumberOrText): CacheKeys {
        const routerNetworkKey = networkKeyDecoder.IsValid(networkKey) && networkKeyDecoder.GetRouterNetworkKey(networkKey);
        if (routerNetworkKey) return CacheKeysOf(routerNetworkKey, invokeId);
        this.logger.error(`Invalid network key: ${networkKey}`);
        return { cacheKey: '', nodeKey: '' };
    }

    private withInvokeId(invokeId: NumberOrText): OpenRequest[] {
        return [...this.active.values()].filter(request => request.invokeId === Number(invokeId));
    }

    private find(reply: Reply): OpenRequest | undefined {
        const { cacheKey, nodeKey } = reply;
        const request = this.active.get(cacheKey);
        if (request && MayAnswerDirectly(reply, request)) return request;
        if (nodeKey === cacheKey || this.ended.hasExpired(reply)) return undefined;
        return OnlyOne([...this.active.values()].filter(other => other.nodeKey === nodeKey && MayAnswer(reply, other)));
    }

    /** A frame that names no station is that of the device at the connection itself, if one is asked. */
    private onConnection(connectionString: string, invokeId: NumberOrText, station?: StationAddress): OpenRequest[] {
        const requests = this.withInvokeId(invokeId);
        const onIt = requests.filter(
            ({ routerNetworkKey }) => networkKeyDecoder.GetConnectionString(routerNetworkKey) === connectionString,
        );
        const ending = `/${station?.network ?? 0}/${station?.address.toUpperCase() ?? ''}`;
        const isOfStation = ({ routerNetworkKey }: OpenRequest) => routerNetworkKey.endsWith(ending);
        const ofStation = onIt.filter(isOfStation);
        if (ofStation.length > 0) return ofStation;
        if (!station) return onIt;
        const onAnotherWay = station.network > 0 && OnlyOne(requests.filter(isOfStation));
        return onAnotherWay ? [onAnotherWay] : [];
    }

    private consume(request: OpenRequest): Task {
        const now = this.now();
        this.takeOut(request);
        this.stations.noteAnswer(request.station, request.task.parameters?._meta?.discoveryRunId);
        this.ended.addAnswered(request, now);
        this.logger.debug(`Deleted key: ${request.cacheKey} age: ${AgeSeconds(request, now)} seconds`);
        return request.task;
    }

    private takeOut(request: OpenRequest): void {
        this.active.delete(request.cacheKey);
        this.recent.delete(request);
        this.slots.delete(request);
    }
}
