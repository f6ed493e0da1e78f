/*
 * Keeps for each channel name a set of listeners for messages and a single handler for requests.
 * `deliver` calls the listeners in turn and returns nothing, while `answer` returns what the
 * handler gives and throws where there is none.
 */
import { runGuarded, ShellError } from './ShellError';
import type { AppWindow, MessageListener, RequestHandler } from './Types';

/** Where the messages and requests of all windows arrive in the main process. */
export class ChannelHub {
    private readonly listeners = new Map<string, Set<MessageListener<never>>>();
    private readonly handlers = new Map<string, RequestHandler<never>>();

    listen<Payload>(channel: string, listener: MessageListener<Payload>): void {
        let listeners = this.listeners.get(channel);
        if (!listeners) this.listeners.set(channel, (listeners = new Set()));
        listeners.add(listener);
    }

    unlisten<Payload>(channel: string, listener: MessageListener<Payload>): void {
        this.listeners.get(channel)?.delete(listener);
    }

    handle<Payload>(channel: string, handler: RequestHandler<Payload>): void {
        // A later handler replaces the earlier one without an error.
        this.handlers.set(channel, handler);
    }

    deliver(from: AppWindow, channel: string, payload: unknown): void {
        for (const listener of [...(this.listeners.get(channel) ?? [])]) runGuarded(() => listener(from, payload as never));
    }

    answer(from: AppWindow, channel: string, payload: unknown): unknown {
        const handler = this.handlers.get(channel);
        if (!handler) throw new ShellError('no-handler', `Nobody answers requests on "${channel}"`);
        // Not guarded as the listeners are: what the handler throws reaches the caller, and a
        // promise is passed on as it is.
        return handler(from, payload as never);
    }
}
