export interface Clock {
    /** Milliseconds, with fractions. */
    now(): number;
    /** Answers the function that cancels it. */
    at(time: number, run: () => void): () => void;
}

/** Time that passes only when it is told to. */
export class VirtualClock implements Clock {
    private time = 0;
    private planned: { time: number; run(): void }[] = [];

    now = () => this.time;

    at = (time: number, run: () => void) => {
        const plan = { time: Math.max(time, this.time), run };
        const behind = this.planned.findIndex(other => other.time > plan.time);
        this.planned.splice(behind < 0 ? this.planned.length : behind, 0, plan);
        return () => void (this.planned = this.planned.filter(other => other !== plan));
    };

    pass(ms: number): void {
        const end = this.time + ms;
        for (let next; (next = this.planned[0]) && next.time <= end;) {
            this.planned.shift();
            this.time = next.time;
            next.run();
        }
        this.time = end;
    }
}

/** A timer comes up to this late; the rest of a wait is spent looking. */
const TIMER_SLACK_MS = 1.5;
/** Later than this, what is measured is this process. */
const STALL_MS = 5;

export class RealClock implements Clock {
    /** When this process was late. */
    readonly stalls: number[] = [];

    now = () => performance.now();

    at = (time: number, run: () => void) => {
        let timer: NodeJS.Timeout | undefined;
        let isCancelled = false;
        const look = () => {
            const wait = time - performance.now();
            if (isCancelled) return;
            if (wait <= 0) {
                if (wait < -STALL_MS && time > 0) this.stalls.push(performance.now());
                run();
            } else if (wait <= TIMER_SLACK_MS) setImmediate(look);
            else timer = setTimeout(look, wait - TIMER_SLACK_MS);
        };
        look();
        return () => {
            isCancelled = true;
            clearTimeout(timer);
        };
    };
}
