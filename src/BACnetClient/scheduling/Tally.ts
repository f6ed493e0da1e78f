/*
 * Keeps signed running totals in a map; reading an unknown name gives 0 and stores nothing.
 */
import type { Counts } from '../../Common/Tasks';

/** Counts by name; a name with a count of 0 is gone. */
export class Tally {
    private readonly counts = new Map<string, number>();

    add(name: string, by = 1): void {
        const count = this.get(name) + by;
        // Adding -1 to a count of 1 removes the name, so names no longer in use don't pile up.
        if (count === 0) this.counts.delete(name);
        else this.counts.set(name, count);
    }

    addAll(other: Tally): void {
        for (const [name, count] of other.counts) this.add(name, count);
    }

    get(name: string): number {
        return this.counts.get(name) ?? 0;
    }

    clear(): void {
        this.counts.clear();
    }

    toRecord(): Counts {
        return Object.fromEntries(this.counts);
    }
}
