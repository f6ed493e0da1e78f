/*
 * Carries named messages and numbered requests between two sides as JSON texts. An outgoing
 * request stays in a table under its number until an answer with that number, its time limit, a
 * refused post or the end of the connection settles it. Incoming texts go through `take`, which
 * sorts them by the fields they have into answers, plain messages and requests. Both sides count
 * their own requests from 1; equal numbers do not clash, because a request carries its number in
 * `i` and an answer in `r`.
 */
import { runGuarded, ShellError } from './ShellError';

/** Sent messages and invoked requests over any transport of texts; the same class at both ends, in pages too. */
export interface Transport {
    /** False: the text was not taken, since nobody is there or too much waits already. */
    post(text: string): boolean;
}

/**
 * The parameter type `never` lets functions of different payload types share one collection; the
 * payload is cast at the call, and its shape is not checked.
 */
export type Listener = (payload: never) => void;
export type Handler = (payload: never) => unknown;

/** Takes what no listener or handler of the endpoint's own is registered for. */
export type Fallback = (channel: string, payload: unknown, invoked: boolean) => unknown;

interface Message {
    /** Channel of a message or request. */
    c?: string;
    p?: unknown;
    /** Request number. */
    i?: number;
    /** Number of the request that this answers. */
    r?: number;
    /** Failure in place of an answer. */
    e?: { code: string; message: string };
}

interface Waiting {
    resolve(answer: unknown): void;
    reject(error: Error): void;
    timer?: ReturnType<typeof setTimeout>;
}

/**
 * Accepts whatever was thrown: an error with a text code such as "ENOENT" keeps it, while a thrown
 * string 'x' becomes code "failed" with message "x", and null becomes the message "null".
 */
export function describeFailure(error: unknown): { code: string; message: string } {
    const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
    return { code: typeof code === 'string' ? code : 'failed', message: typeof message === 'string' ? message : String(error) };
}

/**
 * The reverse of `describeFailure` at the receiving end: code and message survive the crossing,
 * the class and stack of the first error do not.
 */
export function failureOf(failure: { code: string; message: string }): Error {
    return Object.assign(new Error(failure.message), { code: failure.code });
}

export class Endpoint {
    private readonly listeners = new Map<string, Set<Listener>>();
    private readonly handlers = new Map<string, Handler>();
    /**
     * An entry is removed before its promise is settled, so the first outcome counts and later
     * ones find nothing.
     */
    private readonly waiting = new Map<number, Waiting>();
    private lastId = 0;

    constructor(
        private readonly transport: Transport,
        private readonly fallback?: Fallback,
    ) {}

    send(channel: string, payload?: unknown): boolean {
        return this.transport.post(JSON.stringify({ c: channel, p: payload } satisfies Message));
    }

    /** Without a limit the request waits as long as the other side lives: it may be asking a person. */
    invoke<Answer = unknown>(channel: string, payload?: unknown, limitMs?: number): Promise<Answer> {
        const id = ++this.lastId;
        return new Promise<Answer>((resolve, reject) => {
            const timer =
                limitMs === undefined
                    ? undefined
                    : setTimeout(
                          () => this.fail(id, new ShellError('no-answer', `${channel}: no answer within ${limitMs} ms`)),
                          limitMs,
                      );
            // Stored before posting: the answer may come while `post` still runs, and `fail` below
            // needs the entry to reject the promise and stop the timer.
            this.waiting.set(id, { resolve: resolve as (answer: unknown) => void, reject, timer });
            const taken = this.transport.post(JSON.stringify({ c: channel, p: payload, i: id } satisfies Message));
            if (!taken) this.fail(id, new ShellError('gone', `${channel}: the other side does not take the request`));
        });
    }

    on<Payload = unknown>(channel: string, listener: (payload: Payload) => void): () => void {
        let listeners = this.listeners.get(channel);
        if (!listeners) this.listeners.set(channel, (listeners = new Set()));
        listeners.add(listener);
        // A function added twice to one channel is held once, so one removal ends it.
        return () => this.off(channel, listener);
    }

    off<Payload = unknown>(channel: string, listener: (payload: Payload) => void): void {
        this.listeners.get(channel)?.delete(listener);
    }

    handle<Payload = unknown>(channel: string, handler: (payload: Payload) => unknown): void {
        // A channel has one handler; a later one replaces it.
        this.handlers.set(channel, handler);
    }

    take(text: string): void {
        const message = JSON.parse(text) as Message;
        // For example, {"r":3,"p":5} settles request 3, {"c":"x"} goes to listeners, and
        // {"c":"x","i":3} is answered under number 3.
        if (message.r !== undefined) this.settle(message.r, message);
        else if (typeof message.c !== 'string') return;
        else if (message.i === undefined) this.deliver(message.c, message.p);
        else void this.answer(message.c, message.p, message.i);
    }

    /** The other side is gone: every open request fails. */
    end(reason: string): void {
        for (const id of [...this.waiting.keys()]) this.fail(id, new ShellError('gone', reason));
    }

    private deliver(channel: string, payload: unknown): void {
        const listeners = this.listeners.get(channel);
        // Walks a copy, so a listener may add or remove listeners without changing this round.
        if (listeners) for (const listener of [...listeners]) runGuarded(() => listener(payload as never));
        else runGuarded(() => this.fallback?.(channel, payload, false));
    }

    private async answer(channel: string, payload: unknown, id: number): Promise<void> {
        let answer: Message;
        try {
            answer = { r: id, p: await this.resultOf(channel, payload) };
        } catch (error) {
            answer = { r: id, e: describeFailure(error) };
        }
        let text: string;
        try {
            text = JSON.stringify(answer);
        } catch (error) {
            // A result that JSON cannot hold, such as a cycle or a BigInt, fails only when
            // written; the asking side then gets that failure instead of waiting on.
            text = JSON.stringify({ r: id, e: describeFailure(error) } satisfies Message);
        }
        this.transport.post(text);
    }

    /**
     * May return a promise or throw at once: `answer` awaits it inside its `try`, so both kinds of
     * failure are sent back.
     */
    private resultOf(channel: string, payload: unknown): unknown {
        const handler = this.handlers.get(channel);
        if (handler) return handler(payload as never);
        if (this.fallback) return this.fallback(channel, payload, true);
        throw new ShellError('no-handler', `Nobody answers requests on "${channel}"`);
    }

    private settle(id: number, message: Message): void {
        const waiting = this.waiting.get(id);
        // An answer that comes after the time limit ends here.
        if (!waiting) return;
        this.waiting.delete(id);
        clearTimeout(waiting.timer);
        if (message.e) waiting.reject(failureOf(message.e));
        else waiting.resolve(message.p);
    }

    private fail(id: number, error: Error): void {
        const waiting = this.waiting.get(id);
        if (!waiting) return;
        this.waiting.delete(id);
        clearTimeout(waiting.timer);
        waiting.reject(error);
    }
}
