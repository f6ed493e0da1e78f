export interface Clock {
    /** Milliseconds, with fractions. */
    now(): number;
    /** Answers the function that cancels it. */
    at(time: number, run: () => void): () => void;
    /** This process was late a moment ago: what meets on the bus now may be its own doing. */
    hasStalled(): boolean;
    noteStall(): void;
}

interface Plan {
    time: number;
    run(): void;
}

/** Those that are due at once keep their order. */
function add(planned: Plan[], plan: Plan): void {
    const behind = planned.findIndex(other => other.time > plan.time);
    planned.splice(behind < 0 ? planned.length : behind, 0, plan);
}

/** Time that passes only when it is told to. */
export class VirtualClock implements Clock {
    private time = 0;
    private planned: Plan[] = [];

    now = () => this.time;
    hasStalled = () => false;
    noteStall = () => undefined;

    at = (time: number, run: () => void) => {
        const plan = { time: Math.max(time, this.time), run };
        add(this.planned, plan);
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
/** Until the bus has got over it. */
const RECOVERY_MS = 100;

/** Real time, which stands while this process does: on a busy machine too all that is planned keeps its order and distances. */
export class RealClock implements Clock {
    /** When this process was late. */
    readonly stalls: number[] = [];
    private planned: Plan[] = [];
    private lost = 0;
    private timer?: NodeJS.Timeout;
    private immediate?: NodeJS.Immediate;

    now = () => performance.now() - this.lost;
    hasStalled = () => this.now() - (this.stalls.at(-1) ?? -Infinity) < RECOVERY_MS;
    noteStall = () => void this.stalls.push(this.now());

    at = (time: number, run: () => void) => {
        const plan = { time: Math.max(time, this.now()), run };
        add(this.planned, plan);
        this.wait();
        return () => void (this.planned = this.planned.filter(other => other !== plan));
    };

    private wait(): void {
        clearTimeout(this.timer);
        clearImmediate(this.immediate);
        const [next] = this.planned;
        if (!next) return;
        const ms = next.time - this.now();
        if (ms > TIMER_SLACK_MS) this.timer = setTimeout(this.look, ms - TIMER_SLACK_MS);
        else this.immediate = setImmediate(this.look);
    }

    private readonly look = () => {
        const [next] = this.planned;
        const late = next ? this.now() - next.time : -1;
        if (next && late >= 0) {
            this.planned.shift();
            if (late > STALL_MS) {
                this.lost += late;
                this.noteStall();
            }
            next.run();
        }
        this.wait();
    };
}
