/*
 * Reads values from objects on other devices and keeps the last good one of each for simulations
 * to follow. It has no timer: reading, forgetting and noticing silence all happen when Use is
 * called with the complete list of sources. Use starts a read for each source that is due, the
 * answer is stored in that source's entry, and Value hands it out until it is too old. The same
 * entry yields the status text, and listeners hear of it only when the state, or the error that
 * goes with it, differs from what was last reported.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import { DESTINATION_ADDRESS_BROADCAST, DESTINATION_ADDRESS_LOCAL, networkKeyDecoder } from '../../../Common/NetworkKey';
import type { FollowSource, RemoteSourceStatus } from '../../../Common/Records/Simulations';
import { isRecord, messageOf } from '../../../Common/Unknown';
import type { Clock, Procedures } from '../../contracts';

const log = loggerObj.child({ label: 'RemoteFollowSources' });

/**
 * Counted from the start of one request to the next. Since reads start only within Use, the real
 * interval is this or longer.
 */
export const REMOTE_SOURCE_READ_INTERVAL_MS = 10_000;
/** An older value is no longer followed. */
export const REMOTE_SOURCE_STALE_MS = 60_000;
const INTERVAL = `every ${REMOTE_SOURCE_READ_INTERVAL_MS / 1000} s`;

type RemoteSource = FollowSource & { networkKey: string };

export type ReadPresentValue = Procedures['ReadPresentValue'];

/**
 * One for each distinct object, however many simulations follow it. Value, valueAt and readAt are
 * set together by a successful read and survive later failures.
 */
interface Entry {
    source: RemoteSource;
    inFlight: boolean;
    /** These two are of the elapsed clock. */
    lastRequestAt?: number;
    valueAt?: number;
    value?: number;
    /**
     * Wall clock time, for display only. Ages are reckoned from valueAt, so setting the computer's
     * clock makes no value stale.
     */
    readAt?: Date;
    error?: string | undefined;
    reported?: string;
}

/**
 * The network key is what tells a source on another device from the rest. Any value may be passed,
 * so parameters of other kinds can be filtered with it.
 */
export const IsRemote = (source: unknown): source is RemoteSource =>
    isRecord(source) && typeof source.networkKey === 'string' && source.networkKey !== '';

/**
 * Two followers of the same object get the same key and thus share one entry and one read.
 */
const Key = ({ networkKey, objectType, objectInstance }: RemoteSource) => `${networkKey}|${objectType}|${objectInstance}`;

/** Such as "analog-input 7 on device 1234 at 192.168.1.77:47808". */
function Describe({ networkKey, objectType, objectInstance }: RemoteSource): string {
    const { physicalLayer, deviceInstance, connectionString, destinationNetwork } =
        networkKeyDecoder.GetNetworkObject(networkKey);
    // Local and broadcast aren't the number of a network behind a router, so the text leaves them
    // out.
    const isRouted = ![DESTINATION_ADDRESS_LOCAL, DESTINATION_ADDRESS_BROADCAST].includes(destinationNetwork);
    return (
        `${objectType} ${objectInstance} on device ${deviceInstance === false ? '?' : deviceInstance}` +
        (physicalLayer && connectionString ? ` at ${connectionString}` : '') +
        (isRouted ? `, network ${destinationNetwork}` : '')
    );
}

/** The objects on other devices that running simulations follow: read in turn, and held while they are fresh. */
export class RemoteFollowSources {
    private readonly entries = new Map<string, Entry>();
    private readonly listeners = new Set<() => void>();

    constructor(
        private readonly clock: Pick<Clock, 'now' | 'elapsed'>,
        private readonly read: ReadPresentValue,
    ) {}

    SourcesOf(simulation: unknown): RemoteSource[] {
        const parameters = isRecord(simulation) && isRecord(simulation.parameters) ? simulation.parameters : {};
        return Object.values(parameters).filter(IsRemote);
    }

    /** All that are followed now. Those that are due are read, and the others forgotten. */
    Use(sources: readonly FollowSource[]): void {
        // One time for the whole pass, so that all sources are judged due or not by the same
        // moment.
        const now = this.clock.elapsed();
        const used = new Set<string>();
        for (const source of sources) {
            const key = IsRemote(source) && Key(source);
            // Sources that aren't remote give false here and are skipped, as are repeated ones.
            if (!key || used.has(key)) continue;
            used.add(key);
            const entry = this.entries.get(key) ?? { source: { ...source }, inFlight: false };
            this.entries.set(key, entry);
            const isDue = entry.lastRequestAt === undefined || now - entry.lastRequestAt >= REMOTE_SOURCE_READ_INTERVAL_MS;
            // Not awaited, so a slow device doesn't hold up the others. The refresh marks the
            // entry as in flight before it first waits, so the next pass can't start a second read
            // of it.
            if (!entry.inFlight && isDue) void this.refresh(key, entry, now);
            // Also needed without a new answer: a value goes stale just by time passing, and
            // nothing else would notice.
            this.reportChange(entry);
        }
        for (const [key, { source }] of this.entries) {
            if (used.has(key)) continue;
            this.entries.delete(key);
            log.info(`Remote follow source no longer used: ${Describe(source)}.`);
        }
    }

    /** Undefined: the follower keeps its own value. */
    Value(source: FollowSource): number | undefined {
        const entry = IsRemote(source) ? this.entries.get(Key(source)) : undefined;
        // A source that has never answered isn't stale, but its value is undefined too, so the
        // follower can't tell the two apart and needn't.
        return entry && !this.isStale(entry) ? entry.value : undefined;
    }

    StatusesOf = (simulation: unknown): RemoteSourceStatus[] =>
        this.SourcesOf(simulation).map(source => this.statusOf(source, this.entries.get(Key(source))));

    /** Called when a source first answers, fails, falls silent or answers again. Answers the function that removes it. */
    OnChange(listener: () => void): () => void {
        this.listeners.add(listener);
        return () => void this.listeners.delete(listener);
    }

    private isStale({ valueAt }: Entry): boolean {
        // With a value of 0 s, 60 s is still fresh and anything later is stale. Several failed
        // reads in a row therefore pass without effect on the follower.
        return valueAt !== undefined && this.clock.elapsed() - valueAt > REMOTE_SOURCE_STALE_MS;
    }

    private async refresh(key: string, entry: Entry, now: number): Promise<void> {
        Object.assign(entry, { inFlight: true, lastRequestAt: now });
        // A rejected read takes the same form as a problem that the read reports itself, so both
        // are handled below.
        const outcome = await this.read(entry.source).catch((error: unknown) => ({ problem: messageOf(error) }));
        entry.inFlight = false;
        // It may have been forgotten meanwhile, and be followed anew.
        if (this.entries.get(key) !== entry) return;
        if ('value' in outcome) {
            const readAt = new Date(this.clock.now());
            Object.assign(entry, { value: outcome.value, valueAt: this.clock.elapsed(), readAt, error: undefined });
        } else {
            // Makes the message fit into a longer sentence: "Timed out." becomes "timed out".
            const problem = outcome.problem.replace(/\.$/, '');
            entry.error = problem.charAt(0).toLowerCase() + problem.slice(1);
            log.debug(`Remote follow source ${Describe(entry.source)}: ${entry.error}`);
        }
        this.reportChange(entry);
    }

    private statusOf(source: RemoteSource, entry: Entry | undefined): RemoteSourceStatus {
        const { value = null, readAt, error } = entry ?? {};
        const what = Describe(source);
        const at = readAt?.toLocaleTimeString();
        const { networkKey, objectType, objectInstance } = source;
        const deviceInstance = networkKeyDecoder.GetDeviceInstance(networkKey);
        const common = {
            networkKey,
            deviceInstance: deviceInstance === false ? null : deviceInstance,
            objectType,
            objectInstance,
            value,
            valueAt: readAt?.toISOString() ?? null,
            error: error ?? null,
        };
        // Compared with null, because 0 is a proper reading. Without an entry the source isn't in
        // use at present, and the text says when it would be read.
        if (value === null) {
            const why = entry ? `: ${error ?? 'no answer yet'}` : ` (read ${INTERVAL} while the device runs)`;
            return { ...common, state: 'waiting', text: `Waiting for ${what}${why}. The value is held until it answers.` };
        }
        if (entry && this.isStale(entry)) {
            const why = error ? ` (${error})` : '';
            return { ...common, state: 'stale', text: `No answer from ${what} since ${at}${why}. The value is held.` };
        }
        // A failed read doesn't change this state while the value is fresh; the failure shows only
        // in the error field.
        return { ...common, state: 'ok', text: `Following ${what}: ${value}, read at ${at} (${INTERVAL}).` };
    }

    private reportChange(entry: Entry): void {
        const { state, text, error } = this.statusOf(entry.source, entry);
        // While all is well the signature leaves out value and error, so neither new readings nor
        // a single failed read are news. Otherwise another error is reported again.
        const signature = state === 'ok' ? state : `${state}|${error ?? ''}`;
        if (signature === entry.reported) return;
        const isFirst = entry.reported === undefined;
        entry.reported = signature;
        if (state === 'ok') log.info(`Remote follow source answered: ${text}`);
        else if (isFirst && error === null) log.info(`Remote follow source: reading ${Describe(entry.source)} ${INTERVAL}.`);
        else log.warn(`Remote follow source: ${text}`);
        // A copy, so that listeners can be added or removed while they are being called.
        for (const listener of [...this.listeners]) listener();
    }
}
