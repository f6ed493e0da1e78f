import type { BrowserSession } from './BrowserConnection';
import { within } from './ShellError';

const BEAT_MS = 5_000;
const ANSWER_LIMIT_MS = 10_000;

export interface HeartbeatEvents {
    /** Whether the page can be asked now. */
    isReady(): boolean;
    onBeat(): void;
    onUnresponsive(): void;
    onResponsive(): void;
}

/** Asks a page now and then whether it still runs. */
export class Heartbeat {
    responsive = true;
    private readonly timer = setInterval(() => void this.beat(), BEAT_MS).unref();
    private asking = false;

    constructor(
        private readonly session: BrowserSession,
        private readonly events: HeartbeatEvents,
    ) {}

    stop(): void {
        clearInterval(this.timer);
    }

    /** A call that waits for a page's answer ends when the page does. */
    private async beat(): Promise<void> {
        if (this.asking || !this.events.isReady()) return;
        this.asking = true;
        this.events.onBeat();
        const answer = this.session.send('Runtime.evaluate', { expression: '1' }).then(
            () => true,
            () => false,
        );
        try {
            await within(answer, ANSWER_LIMIT_MS, 'heartbeat');
        } catch {
            this.responsive = false;
            this.events.onUnresponsive();
            const answered = await answer;
            this.responsive = true;
            if (answered) this.events.onResponsive();
        }
        this.asking = false;
    }
}
