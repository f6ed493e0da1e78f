/*
 * Collects changes to statistics under their joined path and sends them as one update, at most one
 * per 250 ms period.
 */
import type { Sends } from '../../Common/Link';
import type { BrokerNames } from '../../Common/BrokerNames';
import type { StatsPath } from '../contracts';

const GATHER_MS = 250;

type Update = Sends<'bacnetClient'>[typeof BrokerNames.EVENT_STATS_UPDATE];

/** Each datagram moves a dozen statistics. They leave together: increments summed, and of a value the last. */
export class GatheredStats {
    private readonly values = new Map<string, Update['set'][number]>();
    private readonly sums = new Map<string, Update['increment'][number]>();
    private timer?: NodeJS.Timeout;

    constructor(private readonly send: (update: Update) => void) {}

    set(key: StatsPath, value: unknown): void {
        const name = key.join('->');
        // A new value replaces what was summed before it, while later increments still count: +3,
        // set 5, +2 leaves with 5 set and an increment of 2.
        this.sums.delete(name);
        this.values.set(name, { key, value });
        this.sendSoon();
    }

    increment(key: StatsPath, amount: number): void {
        const name = key.join('->');
        const sum = this.sums.get(name);
        if (sum) sum.value += amount;
        else this.sums.set(name, { key, value: amount });
        this.sendSoon();
    }

    private sendSoon(): void {
        // The first change starts the timer and later ones don't prolong it. `unref` keeps it from
        // holding the process open.
        this.timer ??= setTimeout(() => {
            const update = { set: [...this.values.values()], increment: [...this.sums.values()] };
            this.timer = undefined;
            this.values.clear();
            this.sums.clear();
            this.send(update);
        }, GATHER_MS).unref();
    }
}
