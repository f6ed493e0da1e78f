import { uptime } from 'node:os';
import { SAME_NETWORK_SECONDS } from '../../../Common/Host/SleepWatch';

/** A switch that renegotiates takes the link away for a moment, and an adapter may change its address in several steps. */
export const LOOKS_UNTIL_SURE = 3;

/** In seconds since this computer was started. A sleep counts, also one that is too short to end anything by itself. */
const isLate = (seenAt: number) => uptime() - seenAt > SAME_NETWORK_SECONDS;

interface Adapter {
    /** When it was there last. */
    seenAt: number;
    /** In how many looks since. */
    missed: number;
    /** Another device was heard meanwhile: the network in use lies behind another adapter. */
    isNeedless: boolean;
    /** Also before all were away: the user does without it, and is told of it no more. */
    wasNeedless: boolean;
}

const isMissedLate = ({ missed, isNeedless, seenAt }: Adapter) => missed > 0 && !isNeedless && isLate(seenAt);

/**
 * The network is away: one rule for it, whatever the link is bound to. For a while it is the same one that comes back. After that
 * it may be another, and what was asked for ends: as soon as that time is over, and again when an adapter is back.
 */
export class Absence {
    /** Those that have led somewhere. */
    private readonly adapters = new Map<string, Adapter>();
    private seenAt = uptime();
    /** No adapter leads anywhere. */
    isComplete = false;
    /** And that for so long that another network may come back. */
    isLong = false;

    constructor(private readonly mayBeElsewhere: () => void) {}

    /** Of a look at the system's list: who leads somewhere, and whether another device was heard since the last look. */
    Note(present: readonly string[], isHeard = false): void {
        const wasLong = this.isLong;
        // One that was never there may be any of those that are missing: a docking station brings its own.
        const isBackLate = present.some(name => {
            const adapter = this.adapters.get(name);
            return adapter ? isMissedLate(adapter) : this.IsReturnLate();
        });
        this.isComplete = present.length === 0;
        this.isLong = this.isComplete && isLate(this.seenAt);

        for (const [name, adapter] of this.adapters) {
            if (present.includes(name)) continue;
            // What came before the first look that misses it may have come through this very one.
            adapter.isNeedless = !this.isComplete && (adapter.isNeedless || (isHeard && adapter.missed > 0));
            adapter.wasNeedless ||= adapter.isNeedless;
            adapter.missed++;
        }
        for (const name of present)
            this.adapters.set(name, { seenAt: uptime(), missed: 0, isNeedless: false, wasNeedless: false });
        if (!this.isComplete) this.seenAt = uptime();
        if (isBackLate || (this.isLong && !wasLong)) this.mayBeElsewhere();
    }

    /** Whether one that is back now would come too late. */
    IsReturnLate(): boolean {
        return (this.isComplete && isLate(this.seenAt)) || [...this.adapters.values()].some(isMissedLate);
    }

    /** Without those that others were heard without. One that went before the first look has no name here. */
    Missing(): string[] {
        if (this.isComplete && this.adapters.size === 0) return ['of this computer'];
        return [...this.adapters].flatMap(([name, { missed, wasNeedless }]) =>
            missed >= LOOKS_UNTIL_SURE && !wasNeedless ? name : [],
        );
    }
}
