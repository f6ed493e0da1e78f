/*
 * Answers reads of the statistics store and carries out the writes that windows send. Keys and
 * values from a payload pass through readStatistic, which turns an unusable key into undefined.
 * Single and batched writes end in the same two methods, SetStats and increment; both refuse once
 * close has been called, and both publish a change only after the store has taken it.
 */
import { BrokerNames } from '../Common/BrokerNames';
import { loggerObj } from '../Common/Host/Logger';
import type { Stats, StatsKey } from '../Common/Host/Stats';
import { GenerateKeyFromArray } from '../Common/Host/Stats';
import { isRecord } from '../Common/Unknown';
import type { ChannelEndpoint } from './Types';

const logger = loggerObj.child({ label: 'Broker' });

interface Statistic {
    key?: StatsKey;
    value?: unknown;
}

/** Windows send anything: what is no key counts as a missing one. */
function readStatistic(payload: unknown): Statistic {
    const { key, value } = isRecord(payload) ? payload : {};
    // One bad segment spoils the whole key: ['a', 1] counts as no key, not as ['a'].
    const isKey = typeof key === 'string' || (Array.isArray(key) && key.every(segment => typeof segment === 'string'));
    return { key: isKey ? (key as StatsKey) : undefined, value };
}

/** Serves the statistics store to the windows. The main window hears of every write. */
export class StatsChannels {
    private isClosed = false;

    constructor(
        private readonly stats: Stats,
        private readonly publish: (change: { key: string; value: unknown }) => void,
    ) {}

    listen(channels: ChannelEndpoint): void {
        channels.handle(BrokerNames.EVENT_STATS_GET, (_, payload) => {
            const { key } = readStatistic(payload);
            // Without a usable key the answer is the whole store.
            return key === undefined ? this.stats.toJSON().stats : this.stats.Get(key);
        });
        channels.handle(BrokerNames.EVENT_STATS_GET_KEYS, () => this.stats.GetKeys());
        channels.handle(BrokerNames.EVENT_STATS_SET, (_, payload) => this.SetStats(readStatistic(payload)));
        channels.handle(BrokerNames.EVENT_STATS_INCREMENT, (_, payload) => this.increment(readStatistic(payload)));
        channels.listen(BrokerNames.EVENT_STATS_UPDATE, (_, payload) => this.update(payload));
        channels.listen(BrokerNames.EVENT_STATS_CLEAR, () => this.stats.Clear());
    }

    /** The stored value, or false when nothing was stored. */
    SetStats({ key, value }: Statistic): unknown {
        if (this.isClosed) {
            logger.debug('SetStats blocked during shutdown');
            return false;
        }
        // The store must hand back the very value it was given, or the write counts as failed.
        // Only null and undefined are turned away as values, so 0 can be stored.
        if (!key || value == null || this.stats.Set(key, value) !== value) return false;
        this.publish({ key: GenerateKeyFromArray(key), value });
        return value;
    }

    close(): void {
        this.isClosed = true;
    }

    /** What the client window has gathered. */
    private update(payload: unknown): void {
        const { set, increment } = isRecord(payload) ? payload : {};
        // Sets go before increments: a key set to 5 and incremented by 2 in the same batch ends at
        // 7.
        for (const each of Array.isArray(set) ? set : []) this.SetStats(readStatistic(each));
        for (const each of Array.isArray(increment) ? increment : []) this.increment(readStatistic(each));
    }

    private increment({ key, value }: Statistic): number | false {
        // An amount that is no number counts as 1.
        const sum = !this.isClosed && !!key && this.stats.Increment(key, typeof value === 'number' ? value : 1);
        // Compared with false itself, since a sum of 0 is a real result and must be published.
        if (sum !== false) this.publish({ key: GenerateKeyFromArray(key ?? ''), value: sum });
        return sum;
    }
}
