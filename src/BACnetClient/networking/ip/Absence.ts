import { SAME_NETWORK_SECONDS } from '../../../Common/Host/SleepWatch';

/** A switch that renegotiates takes the link away for a moment, and an adapter may change its address in several steps. */
export const LOOKS_UNTIL_SURE = 3;

interface Adapter {
    /** When it was there last. */
    seenAt: number;
    /** In how many looks since. */
    missed: number;
    /** Another device was heard meanwhile: the network in use lies behind another adapter. */
    isNeedless: boolean;
}

/**
 * The network is away: one rule for it, whatever the link is bound to. For a while it is the same one that comes back. After that
 * it may be another, and what was asked for ends: as soon as that time is over, and again when an adapter is back.
 */
export class Absence {
    /** Those that have led somewhere. */
    private readonly adapters = new Map<string, Adapter>();
    private seenAt = performance.now();
    /** No adapter leads anywhere. */
    isComplete = false;
    /** And that for so long that another network may come back. */
    isLong = false;

    constructor(private readonly mayBeElsewhere: () => void) {}

    /** Of a look at the system's list: who leads somewhere, and whether another device was heard since the last look. */
    Note(present: readonly string[], isHeard = false): void {
        const now = performance.now();
        const isLate = (seenAt: number) => now - seenAt > SAME_NETWORK_SECONDS * 1000;
        const { isComplete: wasComplete, isLong: wasLong } = this;
        this.isComplete = present.length === 0;
        this.isLong = this.isComplete && isLate(this.seenAt);
        const isBackLate = present.some(name => {
            const { seenAt, missed, isNeedless } = this.adapters.get(name) ?? {
                seenAt: this.seenAt,
                missed: Number(wasComplete),
                isNeedless: false,
            };
            return missed > 0 && !isNeedless && isLate(seenAt);
        });

        for (const [name, adapter] of this.adapters) {
            if (present.includes(name)) continue;
            // What came before the first look that misses it may have come through this very one.
            adapter.isNeedless = !this.isComplete && (adapter.isNeedless || (isHeard && adapter.missed > 0));
            adapter.missed++;
        }
        for (const name of present) this.adapters.set(name, { seenAt: now, missed: 0, isNeedless: false });
        if (!this.isComplete) this.seenAt = now;
        if (isBackLate || (this.isLong && !wasLong)) this.mayBeElsewhere();
    }

    /** Whether one that is back now would come too late. */
    IsReturnLate(): boolean {
        const limit = performance.now() - SAME_NETWORK_SECONDS * 1000;
        return [...this.adapters.values()].some(({ seenAt, missed, isNeedless }) => missed > 0 && !isNeedless && seenAt < limit);
    }

    /** Of those that may lead to the network in use. */
    Missing(): string[] {
        return [...this.adapters].flatMap(([name, { missed, isNeedless }]) =>
            missed >= LOOKS_UNTIL_SURE && !isNeedless ? name : [],
        );
    }
}
