import type { BrowserSession } from './BrowserConnection';
import type { Transport } from './Endpoint';
import { packBatch } from './PackBatch';

/** Large calls cost more per octet, small ones more per message. */
const BATCH_CHARACTERS = 64 * 1024;
const BATCH_MESSAGES = 500;
const CALLS_UNDER_WAY = 8;
/** A message after a pause leaves at once; in a stream they are gathered for so long. */
const GATHER_MS = 4;
/** What may wait for a page that is loading or does not answer. */
const WAITING_CHARACTERS = 128 * 1024 * 1024;

/** Messages to a page go over in order and in batches, a few under way at a time. */
export class PagePort implements Transport {
    private waiting: string[] = [];
    private waitingCharacters = 0;
    private underWay = 0;
    private scheduled = false;
    private open = false;
    private transmittedAt = -Infinity;

    constructor(
        private readonly session: BrowserSession,
        private readonly receive: string,
    ) {}

    post(text: string): boolean {
        if (this.waitingCharacters > 0 && this.waitingCharacters + text.length > WAITING_CHARACTERS) return false;
        this.waiting.push(text);
        this.waitingCharacters += text.length;
        this.schedule();
        return true;
    }

    /** The page's scripts have run: it listens. */
    resume(): void {
        this.open = true;
        this.schedule();
    }

    /** Another document begins. */
    pause(): void {
        this.open = false;
    }

    clear(): void {
        this.open = false;
        this.waiting = [];
        this.waitingCharacters = 0;
    }

    private schedule(): void {
        if (this.scheduled || !this.open || this.waiting.length === 0 || this.underWay >= CALLS_UNDER_WAY) return;
        this.scheduled = true;
        const transmitAll = () => {
            this.scheduled = false;
            this.transmittedAt = performance.now();
            while (this.open && this.waiting.length > 0 && this.underWay < CALLS_UNDER_WAY) this.transmit(this.takeBatch());
        };
        const isStream = performance.now() - this.transmittedAt < GATHER_MS && this.waitingCharacters < BATCH_CHARACTERS;
        if (isStream) setTimeout(transmitAll, GATHER_MS);
        else queueMicrotask(transmitAll);
    }

    private takeBatch(): string[] {
        let characters = 0;
        let count = 0;
        for (const text of this.waiting) {
            if (count > 0 && (count === BATCH_MESSAGES || characters + text.length > BATCH_CHARACTERS)) break;
            characters += text.length;
            count++;
        }
        this.waitingCharacters -= characters;
        return this.waiting.splice(0, count);
    }

    private transmit(batch: string[]): void {
        this.underWay++;
        const done = () => {
            this.underWay--;
            this.schedule();
        };
        this.session
            .send('Runtime.evaluate', { expression: `${this.receive}(${packBatch(batch)})`, silent: true })
            .then(done, done);
    }
}
