export const STATS_DELIMITER = '->';
export const STATS_REPLACEMENT_DELIMITER = '--';
/** Peers on the network make keys by the device: past this many, new ones are not counted. */
const MAX_KEYS = 100_000;

/** A list of segments, or the joined text. */
export type StatsKey = string | readonly string[];

export function GenerateKeyFromArray(key: StatsKey): string {
    if (typeof key === 'string') return key;
    return key.map(segment => segment.replaceAll(STATS_DELIMITER, STATS_REPLACEMENT_DELIMITER)).join(STATS_DELIMITER);
}

/** The figures of one run, by hierarchical keys. The main process holds the only store; it does not look inside the values. */
export class Stats {
    private readonly values = new Map<string, unknown>();

    Clear(): void {
        this.values.clear();
    }

    /** Nothing when nothing is stored there; false without a key. */
    Get(key?: StatsKey): unknown {
        const joined = GenerateKeyFromArray(key ?? '');
        return joined === '' ? false : this.values.get(joined);
    }

    GetKeys(): string[] {
        return [...this.values.keys()];
    }

    /** The value now stored; false when it was not. */
    Set(key: StatsKey | undefined, value: unknown): unknown {
        const joined = GenerateKeyFromArray(key ?? '');
        if (joined === '' || (this.values.size >= MAX_KEYS && !this.values.has(joined))) return false;
        this.values.set(joined, value);
        return value;
    }

    Increment(key: StatsKey | undefined, amount = 1): number | false {
        const stored = this.Get(key);
        return this.Set(key, (typeof stored === 'number' ? stored : 0) + amount) as number | false;
    }

    /** The statistics file's content. */
    toJSON(): { stats: Record<string, unknown> } {
        return { stats: Object.fromEntries(this.values) };
    }
}

export const stats = new Stats();
