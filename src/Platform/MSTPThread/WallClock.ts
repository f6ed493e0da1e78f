/** Less is the time between two looks at the clocks. */
const MAX_DIFFERENCE_MS = 500;

/** The date of what a running clock has timed: that one stands still while the computer sleeps, and nobody sets it. */
export class WallClock {
    private origin: number;

    constructor(
        private readonly running = () => performance.now(),
        private readonly date = Date.now,
    ) {
        this.origin = date() - running();
    }

    /** Milliseconds since 1970, with fractions. */
    dateOf(time: number): number {
        const difference = this.date() - this.running() - this.origin;
        if (Math.abs(difference) > MAX_DIFFERENCE_MS) this.origin += difference;
        return this.origin + time;
    }
}
