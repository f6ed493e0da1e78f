/*
 * Starts a browser program and exchanges JSON messages with it over two extra pipes, each message
 * closed by a zero byte. A session's `send` takes a number from the connection and files its
 * promise under it; the answer comes in through `readMessages`, is routed by its `sessionId` and
 * settles that promise, while messages without a number go to the event listeners. When the pipe
 * closes or the process ends, the connection ends its sessions, so that open calls are rejected
 * instead of waiting for ever.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import { runGuarded, ShellError } from './ShellError';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Listener = (...params: never) => void;

interface Call {
    method: string;
    resolve(result: unknown): void;
    reject(error: Error): void;
}

interface ProtocolMessage {
    id?: number;
    sessionId?: string;
    method?: string;
    params?: unknown;
    result?: unknown;
    error?: { message: string };
}

/** The protocol towards one page, or towards the browser itself. */
export class BrowserSession {
    private readonly calls = new Map<number, Call>();
    private readonly listeners = new Map<string, Set<Listener>>();
    /**
     * The reason of the end; as long as it is undefined, the session accepts calls.
     */
    private over?: string;

    constructor(
        private readonly connection: BrowserConnection,
        readonly id?: string,
    ) {}

    send<Method extends keyof Commands>(
        method: Method,
        ...params: Commands[Method]['paramsType']
    ): Promise<Commands[Method]['returnType']> {
        // Nothing would settle a call filed after the end, so it fails at once, as a rejected
        // promise and not as a throw.
        if (this.over !== undefined) return Promise.reject(new ShellError('gone', `${method}: ${this.over}`));
        return new Promise((resolve, reject) => {
            // The number exists only after the write. The entry is still in time, as an answer can
            // be read only in a later turn of the event loop.
            const id = this.connection.write(method, params[0] ?? {}, this.id);
            this.calls.set(id, { method, resolve, reject });
        });
    }

    on<Event extends keyof Events>(event: Event, listener: (...params: Events[Event]) => void): () => void {
        let listeners = this.listeners.get(event);
        if (!listeners) this.listeners.set(event, (listeners = new Set()));
        listeners.add(listener);
        // A set holds the same function once: if it was added twice for an event, the first
        // removal takes it away for both.
        return () => void listeners.delete(listener);
    }

    take(message: ProtocolMessage): void {
        if (message.id === undefined) {
            // Goes over a copy, so a listener may remove itself or add others without changing
            // this round.
            for (const listener of [...(this.listeners.get(message.method ?? '') ?? [])])
                runGuarded(() => listener(...([message.params] as never)));
            return;
        }
        // An answer to a call that was dropped meanwhile finds no entry and changes nothing.
        const call = this.calls.get(message.id);
        this.calls.delete(message.id);
        if (message.error) call?.reject(new ShellError('browser-failed', `${call.method}: ${message.error.message}`));
        else call?.resolve(message.result);
    }

    /** The page's process is gone: nobody will answer its open calls. */
    dropCalls(reason: string): void {
        // The map is emptied before the rejections, so no call can be settled a second time. The
        // session itself still takes new calls; only `end` stops that.
        const calls = [...this.calls.values()];
        this.calls.clear();
        for (const call of calls) call.reject(new ShellError('gone', `${call.method}: ${reason}`));
    }

    end(reason: string): void {
        // The first reason stays when `end` is called again.
        this.over ??= reason;
        this.dropCalls(reason);
        this.listeners.clear();
        if (this.id !== undefined) this.connection.forgetSession(this.id);
    }
}

/** The browser's process and its debugging protocol over two inherited pipes: no port is opened. */
export class BrowserConnection {
    readonly process: ChildProcess;
    readonly browser = new BrowserSession(this);
    /** Settles when the browser has closed its pipe or its process has ended. */
    readonly ended: Promise<void>;
    hasEnded = false;
    private readonly sessions = new Map<string, BrowserSession>();
    private readonly input: Writable;
    private lastId = 0;

    constructor(executable: string, options: string[], env: NodeJS.ProcessEnv) {
        this.process = spawn(executable, [...options, '--remote-debugging-pipe'], {
            env,
            stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
            // A terminal's Ctrl+C reaches the program alone; the windows end in the order of its shutdown.
            detached: process.platform !== 'win32',
        });
        // With `--remote-debugging-pipe` the browser reads commands from descriptor 3 and writes
        // its messages to descriptor 4, which are the positions in `stdio` above.
        this.input = this.process.stdio[3] as Writable;
        this.input.on('error', () => undefined); // the end of the output tells it
        const output = this.process.stdio[4] as Readable;
        output.on('error', () => undefined);
        this.readMessages(output);
        this.ended = new Promise(resolve => {
            const end = () => {
                // Several of the three events below can arrive for one end; only the first counts.
                if (this.hasEnded) return;
                this.hasEnded = true;
                for (const session of [this.browser, ...this.sessions.values()]) session.end('the browser has ended');
                resolve();
            };
            // A program that could not be started reports `error`, and `exit` need not follow it.
            output.on('close', end);
            this.process.on('exit', end);
            this.process.on('error', end);
        });
    }

    /**
     * To be called before messages with this id arrive: `take` drops those of a session it does
     * not know.
     */
    openSession(id: string): BrowserSession {
        const session = new BrowserSession(this, id);
        this.sessions.set(id, session);
        return session;
    }

    forgetSession(id: string): void {
        this.sessions.delete(id);
    }

    write(method: string, params: object, sessionId?: string): number {
        const id = ++this.lastId;
        // `JSON.stringify` leaves out an undefined `sessionId`, which addresses the browser
        // itself, and escapes control characters, so the closing zero byte cannot occur inside a
        // message.
        this.input.write(JSON.stringify({ id, method, params, sessionId }) + '\0');
        return id;
    }

    /**
     * A chunk can end anywhere in a message. After `{"id":1` the next chunk may be `2}`, a zero
     * byte and the start of another message: the zero at index 2 completes `{"id":12}`, and the
     * search goes on at index 3. Text is decoded only when whole, as a character of several bytes
     * may be split too.
     */
    private readMessages(output: Readable): void {
        let parts: Buffer[] = [];
        output.on('data', (chunk: Buffer) => {
            let start = 0;
            for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
                parts.push(chunk.subarray(start, end));
                const text = Buffer.concat(parts).toString('utf8');
                parts = [];
                start = end + 1;
                this.take(JSON.parse(text) as ProtocolMessage);
            }
            if (start < chunk.length) parts.push(chunk.subarray(start));
        });
    }

    private take(message: ProtocolMessage): void {
        const session = message.sessionId === undefined ? this.browser : this.sessions.get(message.sessionId);
        session?.take(message);
    }
}
