import type { Line } from './Line';
import type { SerialPort } from './SerialPort';

/** Also on a silent bus the next look comes by then: after a longer one nobody knows how old the news are. */
export const LONGEST_SLEEP_MS = 4;
/** More than lies between two looks of a process that runs. */
const PAUSE_MS = 8;
/** By then the system has handed over what came in a pause. */
const CATCH_UP_MS = 3;
const TIMER_SLACK_MS = 1;
/** From the look at the port to the first octet of ours. */
const MAX_DELAY_MS = 2;

/**
 * Looks at the port, and has the line speak. The process may stand still at any point in between: what was decided before is
 * void then, since the bus has gone on.
 */
export class Lookout {
    private lookedAt: number;
    private resumedAt = -Infinity;
    /** All that had come until then was heard. */
    private heardUntil: number;

    constructor(
        private readonly line: Line,
        private readonly port: SerialPort,
        private readonly now: () => number,
    ) {
        this.lookedAt = this.heardUntil = now();
    }

    /** When to look again, if nothing arrives until then. */
    get dueAt(): number {
        return this.isCatchingUp ? this.resumedAt + CATCH_UP_MS : this.line.dueAt;
    }

    look(): void {
        const { line, port, now } = this;
        const [previous, lookedAt] = [this.lookedAt, now()];
        const longest = this.isCatchingUp ? CATCH_UP_MS + TIMER_SLACK_MS : PAUSE_MS;
        if (lookedAt - previous > longest) this.resumedAt = lookedAt;
        this.lookedAt = lookedAt;
        line.take(port.take(), port.isBehind ? this.heardUntil : previous, now());
        if (lookedAt - this.resumedAt < CATCH_UP_MS) return;
        this.heardUntil = lookedAt;
        const frame = line.run(lookedAt);
        if (!frame || now() - lookedAt > MAX_DELAY_MS) return;
        port.write(frame);
        line.written(now());
    }

    private get isCatchingUp(): boolean {
        return this.heardUntil < this.lookedAt;
    }
}
