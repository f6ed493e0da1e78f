const MINUTE_MS = 60_000;

/** Counts what has happened within the last minute: what has been mended since is no trouble any more. */
export class Lately {
    private times: number[] = [];

    note(now: number): void {
        this.times.push(now);
    }

    count(now: number): number {
        this.times = this.times.filter(time => now - time < MINUTE_MS);
        return this.times.length;
    }
}
