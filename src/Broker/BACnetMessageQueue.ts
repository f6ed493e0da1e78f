import { BrokerNames } from '../Common/BrokerNames';
import type { QueuedMessage as Queued } from '../Common/Channels';
import type { Logger } from '../Common/Logger';

const PAUSE_MS = 1000;
/** At one a second, nobody would wait for more. */
const MAX_WAITING_MESSAGES = 200;

/** `action` is the main window's channel, `parameters` what goes out on it. */
export interface QueuedMessage {
    action: Queued['action'];
    parameters?: unknown;
}

/** The main window lists one notification per name, so that a newer one takes the place of one that still waits. */
function keyOf({ action, parameters }: QueuedMessage): unknown {
    const { name } = (parameters ?? {}) as { name?: unknown };
    return action === BrokerNames.EVENT_FRONTEND_NOTIFICATION && typeof name === 'string' ? name : Symbol();
}

/** Notifications and dialogs on their way to the main window: one at a time, so that a person can follow them. */
export class BACnetMessageQueue {
    private readonly waiting = new Map<unknown, QueuedMessage>();
    private timer?: NodeJS.Timeout;

    /** `ProcessMessage` answers false while the main window can't take a message: the message then waits. */
    constructor(
        private readonly ProcessMessage: (message: QueuedMessage) => boolean,
        private readonly logger: Pick<Logger, 'warn'>,
    ) {}

    push(message: QueuedMessage): void {
        this.waiting.set(keyOf(message), message);
        if (this.waiting.size > MAX_WAITING_MESSAGES) this.dropOldest();
        if (!this.timer) this.processNext();
    }

    destroy(): void {
        clearTimeout(this.timer);
        this.waiting.clear();
    }

    private processNext(): void {
        this.timer = undefined;
        const [next] = this.waiting;
        if (!next) return;
        this.timer = setTimeout(() => this.processNext(), PAUSE_MS);
        const [key, message] = next;
        if (this.ProcessMessage(message)) this.waiting.delete(key);
    }

    private dropOldest(): void {
        const [oldest] = this.waiting;
        if (!oldest) return;
        const [key, { action }] = oldest;
        this.waiting.delete(key);
        this.logger.warn(`More than ${MAX_WAITING_MESSAGES} messages wait for the main window: dropped the oldest, ${action}`);
    }
}
