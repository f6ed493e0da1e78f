import { loggerObj } from '../../Common/Host/Logger';
import type { Logger } from '../../Common/Logger';
import type { NetworkTypeName } from '../../Common/NetworkKey';
import { NETWORK_TYPE_MSTP, networkKeyDecoder } from '../../Common/NetworkKey';
import type { Task } from '../../Common/Tasks';
import { IsPoll } from '../../Common/ActionClassification';
import type { AdmissionDecision } from './BACnetRequestScheduler';
import { AdmissionOf, GetStationKey } from './Stations';

export interface ConnectionRateLimiterConfig {
    /** How many confirmed requests may be outstanding: to one station, and on MS/TP on the whole bus. */
    limits: Record<NetworkTypeName, number>;
    /** The wait for a slot that is reported doubles with each deferral in a row. */
    baseDelayMs: number;
    maxDelayMs: number;
    /** A deferral that comes later than this after the last one starts a new row. */
    resetWindowMs: number;
    jitterMs: number;
    logSummaryIntervalMs: number;
}

export interface OutstandingRequests {
    /** How many requests are out that share the limit of this network key. */
    count(networkKey: string): number;
    /** How many of them went to its very station. */
    countToStation(networkKey: string): number;
    /** Whether its station left the last request to it unanswered. */
    isSilent(networkKey: string): boolean;
    /** How many of the requests that `count` counts went to such stations. */
    countSilent(networkKey: string): number;
    /** How many of them are polls. */
    countPolls(networkKey: string): number;
}

export interface RateLimitDecision extends AdmissionDecision {
    connectionKey: string;
    routerNetworkKey: string;
    currentOutstanding: number;
    limit: number;
}

const log = loggerObj.child({ label: 'ConnectionRateLimiter' });

/** For all stations together that share a network behind a router. A gateway that takes 150 ms for each answers all in time. */
const NETWORK_LIMIT = 20;

export function CreateDefaultConnectionRateLimiterConfig(
    environment: NodeJS.ProcessEnv = process.env,
    logger: Pick<Logger, 'warn'> = log,
): ConnectionRateLimiterConfig {
    const read = (name: string, fallback: number, minimum: number) => {
        const text = environment[name]?.trim();
        if (!text) return fallback;
        const value = Math.floor(Number(text));
        if (Number.isFinite(value) && value >= minimum) return value;
        logger.warn(`${name} must be a number of at least ${minimum}, not "${text}". Using ${fallback}.`);
        return fallback;
    };
    const limit = read('BACNET_REQUEST_LIMIT_DEFAULT', 10, 1);
    const baseDelayMs = read('BACNET_OVERLOAD_REQUEUE_BASE_DELAY_MS', 50, 1);
    return {
        limits: {
            IP: read('BACNET_REQUEST_LIMIT_IP', limit, 1),
            SC: read('BACNET_REQUEST_LIMIT_SC', limit, 1),
            MSTP: read('BACNET_REQUEST_LIMIT_MSTP', 5, 1),
        },
        baseDelayMs,
        maxDelayMs: read('BACNET_OVERLOAD_REQUEUE_MAX_DELAY_MS', Math.max(1000, baseDelayMs), baseDelayMs),
        resetWindowMs: read('BACNET_OVERLOAD_REQUEUE_RESET_WINDOW_MS', 2000, 1),
        jitterMs: read('BACNET_OVERLOAD_REQUEUE_JITTER_MS', 20, 0),
        logSummaryIntervalMs: read('BACNET_OVERLOAD_LOG_SUMMARY_INTERVAL_MS', 1000, 1),
    };
}

const shareOf = (slots: number, isPoll: boolean) => Math.max(1, isPoll ? Math.floor(slots / 2) : slots);

/**
 * Admits confirmed requests while their station, and the bus or network that it shares, has fewer outstanding than it takes. The
 * delay of a deferral only spaces the log lines: a held-back request goes out with the next free slot.
 */
export class ConnectionRateLimiter {
    private readonly backOffs = new Map<string, { deferrals: number; lastAt: number }>();
    private deferralsSinceLog = 0;
    private nextLogAt = 0;

    constructor(
        private readonly config: ConnectionRateLimiterConfig,
        private readonly outstanding: OutstandingRequests,
        private readonly logger: Pick<Logger, 'debug' | 'error'> = log,
        private readonly now = Date.now,
        private readonly random = Math.random,
    ) {}

    /** `isFollowUpWaiting`: whether a scan's reads wait for the same slots. */
    evaluate(task: Task, isFollowUpWaiting = () => false): RateLimitDecision {
        const { networkKey } = task.parameters;
        const routerNetworkKey = networkKeyDecoder.GetRouterNetworkKey(networkKey);
        const networkType = networkKeyDecoder.GetNetworkType(routerNetworkKey);
        if (!routerNetworkKey || !networkType) {
            this.logger.error(`Invalid Network Key. networkKey: ${networkKey}`);
            return { allowed: false, retryAfterMs: 0, connectionKey: '', routerNetworkKey: '', currentOutstanding: 0, limit: 0 };
        }
        const connectionKey = `${networkType}:${networkKeyDecoder.GetConnectionString(routerNetworkKey)}`;
        const { limit, stationLimit } = this.limitsOf(networkKey);
        const currentOutstanding = this.outstanding.count(networkKey);
        const isFull = currentOutstanding >= limit;
        const isKeptForOthers =
            !isFull &&
            (this.outstanding.countToStation(networkKey) >= stationLimit || this.isShareTaken(task, limit, isFollowUpWaiting));
        const allowed = !isFull && !isKeptForOthers;
        if (allowed) this.backOffs.delete(connectionKey);
        const retryAfterMs = allowed ? 0 : this.defer(connectionKey, `${currentOutstanding} of ${limit}`);
        return { allowed, retryAfterMs, isKeptForOthers, connectionKey, routerNetworkKey, currentOutstanding, limit };
    }

    clear(): void {
        this.backOffs.clear();
    }

    /**
     * Silent stations would hold every slot that they share for as long as a timeout, so together they get all but one of a bus,
     * and no more elsewhere: behind a slow gateway they fall silent because too much is asked at once. Polls get half of those.
     * The renewals of COV subscriptions, which go past the queue, keep to that too.
     */
    isKeptFromSilent(networkKey: string, isPoll = false): boolean {
        if (!this.outstanding.isSilent(networkKey)) return false;
        return this.outstanding.countSilent(networkKey) >= shareOf(this.limitsOf(networkKey).silentLimit, isPoll);
    }

    /** Polls get half of all where a scan wants some: repeated before they are answered, they would let none end. */
    private isShareTaken(task: Task, limit: number, isFollowUpWaiting: () => boolean): boolean {
        const { networkKey } = task.parameters;
        const isPoll = IsPoll(task);
        if (this.isKeptFromSilent(networkKey, isPoll)) return true;
        return isPoll && isFollowUpWaiting() && this.outstanding.countPolls(networkKey) >= shareOf(limit, isPoll);
    }

    private limitsOf(networkKey: string): { limit: number; stationLimit: number; silentLimit: number } {
        const { limits } = this.config;
        const { sharedOn } = AdmissionOf(GetStationKey(networkKey));
        const networkType = (sharedOn !== 'bus' && networkKeyDecoder.GetNetworkType(networkKey)) || NETWORK_TYPE_MSTP;
        const stationLimit = limits[networkType];
        return {
            limit: sharedOn === 'network' ? NETWORK_LIMIT : stationLimit,
            stationLimit,
            silentLimit: sharedOn ? limits.MSTP - 1 : stationLimit,
        };
    }

    private defer(connectionKey: string, outstanding: string): number {
        const { baseDelayMs, maxDelayMs, resetWindowMs, jitterMs, logSummaryIntervalMs } = this.config;
        const now = this.now();
        const last = this.backOffs.get(connectionKey);
        const deferrals = last && now - last.lastAt <= resetWindowMs ? last.deferrals + 1 : 1;
        this.backOffs.set(connectionKey, { deferrals, lastAt: now });
        const delay = Math.min(baseDelayMs * 2 ** (deferrals - 1), maxDelayMs) + Math.floor(this.random() * (jitterMs + 1));

        this.deferralsSinceLog++;
        if (now >= this.nextLogAt) {
            this.logger.debug(
                `Requests waited for a free slot ${this.deferralsSinceLog} times, last for ${connectionKey} with ${outstanding} outstanding.`,
            );
            this.deferralsSinceLog = 0;
            this.nextLogAt = now + Math.max(logSummaryIntervalMs, delay);
        }
        return delay;
    }
}
