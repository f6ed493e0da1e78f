import { loggerObj } from '../../Common/Host/Logger';
import type { Logger } from '../../Common/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { IsBackgroundOrigin, RunsOf } from '../../Common/Tasks';
import type { ConfirmedRequestDiagnostics, ConfirmedRequestsUpdate, NumberOrText, Task } from '../../Common/Tasks';
import type { RetainedRequestRecord } from './RetainedRequests';
import { AgedMap } from './AgedMap';
import { NoteLateAnswer } from './Attempts';
import { NoteReplay, RetainedRequests } from './RetainedRequests';
import { IsPoll } from '../scheduling/ActionClassification';
import { GetAdmissionKey, GetStationKey } from '../scheduling/Stations';
import { Tally } from '../scheduling/Tally';

const INVOKE_ID_SEPARATOR = '/-inokeID:';
/** A station that lets more requests than these time out in a row doesn't lose frames: it is gone. */
const MAX_LOST_IN_A_ROW = 16;
/** Whoever announces devices that aren't there makes stations. A forgotten one costs a resend at most. */
const MAX_STATIONS = 50_000;

/** Who hasn't answered by then is slow, or gone: its reply won't come in one burst with the others. */
const BURST_MS = 500;
/** A bus that gives us turns has sent it by then. */
export const LONGEST_WAIT_FOR_TURN_MS = 30_000;

interface ActiveRequest {
    readonly cacheKey: string;
    readonly routerNetworkKey: string;
    readonly invokeId: number;
    readonly station: string;
    /** As the packet names it. */
    readonly service?: string;
    /** The sender's own record, its password included: a retry sends it again. */
    readonly task: Task;
    sentAt: number;
    /** The link holds it until our turn on the bus: no device owes an answer yet. */
    awaitsTurn?: boolean;
    /** The link was told to drop it. One that was leaving just then is known to have left before the next sweep. */
    isTakenBack?: boolean;
    rejection?: RouterRejection;
}

export interface RouterRejection {
    connectionString: string;
    network: number;
    /** For the user. */
    sentence: string;
    /** No reply will come, and none to a resend. */
    isFinal: boolean;
}

/** A request that stayed without a reply for longer than its timeout. */
export interface ExpiredRequestEntry {
    cacheKey: string;
    invokeId: number;
    routerNetworkKey: string;
    requestData: Task;
    ageSeconds: number;
    /** It has waited in vain for our turn on the bus: no device has seen it. */
    hasNotLeft?: boolean;
    rejection?: RouterRejection;
    /** ISO 8601. */
    expiredAt: string;
}

/** Which of the devices on a connection: the one at an address behind a router, or at a VMAC on network 0. */
export interface StationAddress {
    network: number;
    /** Hexadecimal. */
    address: string;
}

function timeoutOf(task: Task, defaultTimeoutSeconds: number): number {
    const own = Number(task.parameters?._meta?.timeoutMs);
    return Number.isFinite(own) && own > 0 ? own : defaultTimeoutSeconds * 1000;
}

/** An acknowledgement of another service than was asked for is none to that request. */
function mayAnswer(acknowledged: string | undefined, { service }: { service?: string }): boolean {
    return !acknowledged || !service || acknowledged === service;
}

/** Nobody waits for a poll, and its timeout would blame the device for our own lost link. */
function hasOwner({ task }: ActiveRequest): boolean {
    const { requestId, procedureReplyId, origin } = task.parameters?._meta ?? {};
    return Boolean(requestId || procedureReplyId) && !IsBackgroundOrigin(origin);
}

/** A resend would go out on whatever is connected by then. */
function withoutRetries(request: ActiveRequest): ActiveRequest {
    const { task } = request;
    const _meta = { ...task.parameters._meta, retryCount: 0 };
    return { ...request, awaitsTurn: false, task: { ...task, parameters: { ...task.parameters, _meta } } };
}

/**
 * The confirmed requests that were sent and not yet answered, found by the router key of their network key and the invoke id.
 * It remembers enough of ended requests to drop a repeated reply and to match, once, a late one.
 */
export class CBACnetConfirmRequestCatch {
    private readonly active = new Map<string, ActiveRequest>();
    /** The requests that were sent last, in that order. */
    private readonly recent = new Set<ActiveRequest>();
    private readonly byAdmissionKey = new Tally();
    private readonly silentStations = new AgedMap<string, true>(MAX_STATIONS);
    /** By station: the last run that it has answered in, and its timeouts since it last answered. */
    private readonly lastAnswers = new AgedMap<string, { discoveryRunId?: string; lost: number }>(MAX_STATIONS);
    /** Requests whose invoke id another has taken: no reply can be told to be theirs, they only wait for their timeout. */
    private unanswerable: ActiveRequest[] = [];
    private readonly consumed = new RetainedRequests();
    private readonly expired = new RetainedRequests();
    /** The frame that has left last. It leaves within the protocol layer's send, and its request is recorded right after that. */
    private latest: { cacheKey: string | false; service?: string; awaitsTurn?: boolean } = { cacheKey: false };
    private tellSlotFreed: (admissionKey: string) => void = () => {};

    constructor(
        /** For how long requests are out, whatever happens to the time of day meanwhile. */
        private readonly now = () => performance.now(),
        private readonly logger: Pick<Logger, 'debug' | 'error'> = loggerObj.child({ label: 'BACnetConfirmReq' }),
    ) {}

    /** The request queue listens, to send what waits for the slot. */
    onSlotFreed(listener: (admissionKey: string) => void): void {
        this.tellSlotFreed = listener;
    }

    /** Relies on the request's frame being the last that `noteSent` was told of: only the frame says its service. */
    set(networkKey: string, invokeId: NumberOrText, task: Task): boolean {
        const cacheKey = this.cacheKeyOf(networkKey, invokeId);
        if (!cacheKey) return false;
        this.forget(cacheKey);
        const earlier = this.active.get(cacheKey);
        if (earlier) {
            this.logger.error(`Key already exists, overwriting it: ${cacheKey}`);
            this.takeOut(earlier);
            this.unanswerable.push({ ...earlier, awaitsTurn: false });
        }
        task.timeStamp = new Date().toISOString();
        const [routerNetworkKey = ''] = cacheKey.split(INVOKE_ID_SEPARATOR);
        const station = GetStationKey(routerNetworkKey);
        const sentAt = this.now();
        const { service, awaitsTurn } = this.latest.cacheKey === cacheKey ? this.latest : {};
        const request = { cacheKey, routerNetworkKey, invokeId: Number(invokeId), station, service, task, sentAt, awaitsTurn };
        this.active.set(cacheKey, request);
        this.noteRecent(request);
        this.byAdmissionKey.add(GetAdmissionKey(station));
        this.logger.debug(`Added key: ${cacheKey}`);
        return true;
    }

    /** The invoke id is in use again, also by a hosted device: what comes under it now answers nothing that has ended. */
    noteSent(networkKey: string, invokeId: NumberOrText, service?: string, awaitsTurn?: boolean): void {
        this.latest = { cacheKey: this.cacheKeyOf(networkKey, invokeId), service, awaitsTurn };
        this.forget(this.latest.cacheKey || '');
    }

    /** The request that `get` would take out. */
    peek(networkKey: string, invokeId: NumberOrText): Task | undefined {
        return this.active.get(this.cacheKeyOf(networkKey, invokeId) || '')?.task;
    }

    /** Takes out the request that a reply answers. */
    get(networkKey: string, invokeId: NumberOrText, acknowledged?: string): Task | false {
        const cacheKey = this.cacheKeyOf(networkKey, invokeId);
        const request = cacheKey && this.active.get(cacheKey);
        if (!request || !mayAnswer(acknowledged, request)) return false;
        return this.consume(request);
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
            request.awaitsTurn = false;
            request.sentAt = this.now();
            request.task.timeStamp = new Date().toISOString();
            this.noteRecent(request);
        }
        return requests.length;
    }

    /** Hands out each record once: a late reply is matched, its copies are not. */
    getRecentlyExpired(networkKey: string, invokeId: NumberOrText, acknowledged?: string): RetainedRequestRecord | false {
        const cacheKey = this.cacheKeyOf(networkKey, invokeId);
        const record = cacheKey && this.expired.get(cacheKey);
        if (!record || !mayAnswer(acknowledged, record)) return false;
        this.expired.delete(cacheKey);
        NoteLateAnswer(record.requestData);
        return record;
    }

    getRecentlyConsumed(networkKey: string, invokeId: NumberOrText): RetainedRequestRecord | false {
        const cacheKey = this.cacheKeyOf(networkKey, invokeId);
        return (cacheKey && this.consumed.get(cacheKey)) || false;
    }

    /** The answered request that a reply repeats; false when there is none, or when this very reply was repeated before. */
    consumeRecentlyConsumedReplay(networkKey: string, invokeId: NumberOrText, signature: string): RetainedRequestRecord | false {
        const record = this.getRecentlyConsumed(networkKey, invokeId);
        return record && NoteReplay(record, signature) && record;
    }

    /** How many requests are out that share the limit of this key: those to its station, or on its MS/TP bus. */
    count(networkKey: string): number {
        return this.byAdmissionKey.get(GetAdmissionKey(GetStationKey(networkKey)));
    }

    /** Whether the station of this key let the last request that ended time out. */
    isSilent(networkKey: string): boolean {
        return this.silentStations.has(GetStationKey(networkKey));
    }

    /** Whether the station of this key has answered in that run, and has not fallen silent for good since. */
    answersIn(networkKey: string, discoveryRunId: string): boolean {
        const last = this.lastAnswers.get(GetStationKey(networkKey));
        return last?.discoveryRunId === discoveryRunId && last.lost <= MAX_LOST_IN_A_ROW;
    }

    /** How many of the requests that share the limit of this key went to silent stations. */
    countSilent(networkKey: string): number {
        return this.countRivals(networkKey, ({ station }) => this.silentStations.has(station));
    }

    /** How many of them are polls. */
    countPolls(networkKey: string): number {
        return this.countRivals(networkKey, ({ task }) => IsPoll(task));
    }

    /** A router did not pass on what was sent to a network behind it. */
    noteRejection(rejection: RouterRejection): void {
        for (const request of this.active.values()) {
            const { routerNetworkKey: key } = request;
            const isMeant =
                networkKeyDecoder.GetConnectionString(key) === rejection.connectionString &&
                networkKeyDecoder.GetDestinationNetwork(key) === rejection.network;
            if (isMeant) request.rejection = rejection;
        }
    }

    /**
     * Marks those that have waited too long for our turn on the bus, for the link to drop them. While we get turns they wait on:
     * the device isn't late, the bus is.
     */
    takeBack(getsTurns: boolean, defaultTimeoutSeconds: number): { routerNetworkKey: string; invokeId: number }[] {
        const longestMs = (task: Task) => (getsTurns ? LONGEST_WAIT_FOR_TURN_MS : timeoutOf(task, defaultTimeoutSeconds));
        const overdue = [...this.active.values()].filter(
            ({ awaitsTurn, isTakenBack, sentAt, task }) => awaitsTurn && !isTakenBack && sentAt < this.now() - longestMs(task),
        );
        for (const request of overdue) request.isTakenBack = true;
        return overdue;
    }

    /** Takes out the requests whose timeout is over, of one router key or, with an empty one, of all. */
    removeOldEntries(networkKey: string, defaultTimeoutSeconds: number): ExpiredRequestEntry[] {
        const now = this.now();
        const routerNetworkKey = networkKey && networkKeyDecoder.GetRouterNetworkKey(networkKey);
        const isOver = (request: ActiveRequest) =>
            (routerNetworkKey === '' || request.routerNetworkKey === routerNetworkKey) &&
            (request.rejection?.isFinal ||
                (request.awaitsTurn
                    ? request.isTakenBack
                    : request.sentAt < now - timeoutOf(request.task, defaultTimeoutSeconds)));

        const unanswerable = this.unanswerable.filter(isOver);
        this.unanswerable = this.unanswerable.filter(request => !isOver(request));
        const unanswered = [...this.active.values()].filter(isOver);
        for (const request of unanswered) {
            this.takeOut(request);
            if (request.awaitsTurn) continue;
            this.silentStations.set(request.station, true);
            const last = this.lastAnswers.get(request.station);
            if (last) last.lost++;
            this.expired.add(request.cacheKey, request.task, this.ageSeconds(request), request.service);
        }
        const expiredAt = new Date().toISOString();
        const entries = [...unanswerable, ...unanswered].map(request => ({
            cacheKey: request.cacheKey,
            invokeId: request.invokeId,
            routerNetworkKey: request.routerNetworkKey,
            requestData: request.task,
            ageSeconds: this.ageSeconds(request),
            hasNotLeft: request.awaitsTurn,
            rejection: request.rejection,
            expiredAt,
        }));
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
        const byDevice = new Tally();
        const byObject = new Tally();
        for (const { task } of this.active.values()) {
            const networkKey = task.parameters?.networkKey;
            const device = networkKeyDecoder.GetDeviceNetworkKey(networkKey);
            const object = networkKeyDecoder.GetObjectNetworkKey(networkKey);
            if (device) byDevice.add(device);
            if (object) byObject.add(object);
        }
        return { byDeviceNetworkKey: byDevice.toRecord(), byObjectNetworkKey: byObject.toRecord() };
    }

    diagnostics(): ConfirmedRequestDiagnostics {
        this.pruneRetainedHistoryNow();
        const byRouter = new Tally();
        const byOrigin = new Tally();
        const byDiscoveryRunId = new Tally();
        for (const { routerNetworkKey, task } of this.active.values()) {
            const meta = task.parameters?._meta;
            byRouter.add(routerNetworkKey);
            byOrigin.add(meta?.origin || 'unknown');
            for (const run of RunsOf(meta)) if (run) byDiscoveryRunId.add(run);
        }
        return {
            activeCount: this.active.size,
            expiredRetainedCount: this.expired.size,
            consumedRetainedCount: this.consumed.size,
            activeByRouterNetworkKey: byRouter.toRecord(),
            activeByOrigin: byOrigin.toRecord(),
            activeByDiscoveryRunId: byDiscoveryRunId.toRecord(),
        };
    }

    pruneRetainedHistoryNow(): void {
        this.consumed.prune();
        this.expired.prune();
    }

    /** The connection that the replies would come by is gone. Who waits for one still hears of the timeout. */
    clear(): void {
        const freed = Object.keys(this.byAdmissionKey.toRecord());
        this.unanswerable = [...this.unanswerable, ...this.active.values()].filter(hasOwner).map(withoutRetries);
        this.active.clear();
        this.recent.clear();
        this.byAdmissionKey.clear();
        this.silentStations.clear();
        this.lastAnswers.clear();
        this.consumed.clear();
        this.expired.clear();
        for (const admissionKey of freed) this.tellSlotFreed(admissionKey);
    }

    size(): number {
        return this.active.size;
    }

    /** How many replies may come at once. */
    countRecent(): number {
        const start = this.now() - BURST_MS;
        for (const request of this.recent) {
            if (request.sentAt > start) break;
            this.recent.delete(request);
        }
        return this.recent.size;
    }

    private countRivals(networkKey: string, isCounted: (request: ActiveRequest) => boolean): number {
        const admissionKey = GetAdmissionKey(GetStationKey(networkKey));
        return [...this.active.values()].filter(
            request => isCounted(request) && GetAdmissionKey(request.station) === admissionKey,
        ).length;
    }

    /** The latest is the last. */
    private noteRecent(request: ActiveRequest): void {
        this.recent.delete(request);
        this.recent.add(request);
    }

    private cacheKeyOf(networkKey: string, invokeId: NumberOrText): string | false {
        const routerNetworkKey = networkKeyDecoder.IsValid(networkKey) && networkKeyDecoder.GetRouterNetworkKey(networkKey);
        if (routerNetworkKey) return `${routerNetworkKey}${INVOKE_ID_SEPARATOR}${invokeId}`;
        this.logger.error(`Invalid network key: ${networkKey}`);
        return false;
    }

    /** A frame that names no station is that of the device at the connection itself, if one is asked. */
    private onConnection(connectionString: string, invokeId: NumberOrText, station?: StationAddress): ActiveRequest[] {
        const requests = [...this.active.values()].filter(
            request =>
                request.invokeId === Number(invokeId) &&
                networkKeyDecoder.GetConnectionString(request.routerNetworkKey) === connectionString,
        );
        const ending = `/${station?.network ?? 0}/${station?.address.toUpperCase() ?? ''}`;
        const ofStation = requests.filter(request => request.routerNetworkKey.endsWith(ending));
        return station || ofStation.length > 0 ? ofStation : requests;
    }

    private forget(cacheKey: string): void {
        this.consumed.delete(cacheKey);
        this.expired.delete(cacheKey);
    }

    private consume(request: ActiveRequest): Task {
        const ageSeconds = this.ageSeconds(request);
        this.takeOut(request);
        this.silentStations.delete(request.station);
        const discoveryRunId =
            request.task.parameters?._meta?.discoveryRunId ?? this.lastAnswers.get(request.station)?.discoveryRunId;
        if (discoveryRunId) this.lastAnswers.set(request.station, { discoveryRunId, lost: 0 });
        this.consumed.add(request.cacheKey, request.task, ageSeconds);
        this.logger.debug(`Deleted key: ${request.cacheKey} age: ${ageSeconds} seconds`);
        return request.task;
    }

    private takeOut(request: ActiveRequest): void {
        this.active.delete(request.cacheKey);
        this.recent.delete(request);
        const admissionKey = GetAdmissionKey(request.station);
        this.byAdmissionKey.add(admissionKey, -1);
        this.tellSlotFreed(admissionKey);
    }

    private ageSeconds(request: ActiveRequest): number {
        return (this.now() - request.sentAt) / 1000;
    }
}
