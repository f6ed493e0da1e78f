import { spawnSync } from 'node:child_process';

export interface Clock {
    /** Milliseconds, with fractions. */
    now(): number;
    /** Answers the function that cancels it. */
    at(time: number, run: () => void): () => void;
    /** This process was late a moment ago: what meets on the bus now may be its own doing. */
    hasStalled(): boolean;
}

interface Plan {
    time: number;
    run(): void;
}

/** Plans that are due at once keep their order. */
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
        this.time = Math.max(this.time, end); // what ran may have let time pass itself
    }
}

/** Before all other processes, where the system allows it: what a played bus says late looks like a fault of the line. */
export const goFirst = () => void spawnSync('chrt', ['--all-tasks', '--fifo', '--pid', '1', String(process.pid)]);

/** A timer comes up to this late; the rest of a wait is spent looking. */
const TIMER_SLACK_MS = 1.5;
/** Later than this, what is measured is this process. */
const STALL_MS = 5;
/** Until the bus has got over it. */
const RECOVERY_MS = 100;
const PULSE_MS = 2;

/** Real time, which stands while this process does: on a busy machine too all that is planned keeps its order and distances. */
export class RealClock implements Clock {
    /** When this process was late. */
    private readonly stalls: number[] = [];
    private planned: Plan[] = [];
    private lost = 0;
    private timer?: NodeJS.Timeout;
    private immediate?: NodeJS.Immediate;
    private pulsedAt = performance.now();

    constructor() {
        // What others have said meanwhile is heard late, also when nothing was planned.
        setInterval(() => {
            const now = performance.now();
            if (now - this.pulsedAt > PULSE_MS + STALL_MS) this.noteStall();
            this.pulsedAt = now;
        }, PULSE_MS).unref();
    }

    now = () => performance.now() - this.lost;
    hasStalled = (time = this.now()) => this.stalls.some(stall => Math.abs(stall - time) < RECOVERY_MS);

    at = (time: number, run: () => void) => {
        const plan = { time: Math.max(time, this.now()), run };
        add(this.planned, plan);
        this.wait();
        return () => void (this.planned = this.planned.filter(other => other !== plan));
    };

    private noteStall(): void {
        this.stalls.push(this.now());
    }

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
