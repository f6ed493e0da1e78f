import { spawn, type ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { ChannelHub } from './ChannelHub';
import { Endpoint } from './Endpoint';
import { shellChannel } from './Page/Setup';
import { memoryOf } from './ProcessMemory';
import { processTransport, takeBatch } from './ProcessTransport';
import { ShellError } from './ShellError';
import type { AppWindow, ProcessMemory, Rectangle, WindowBounds, WindowEvents } from './Types';

const INVOKE_LIMIT_MS = 30_000;
const nowhere: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

/**
 * Windows ends the processes of a console that is closed one after the other, the youngest first: without one, the client lives
 * until the program has closed in order.
 */
const output = process.platform === 'win32' ? 'pipe' : 'inherit';

/** A window that is never seen: a Node process with every module at hand, on the same channels. */
export class NodeWindow extends EventEmitter<WindowEvents> implements AppWindow {
    destroyed = false;
    crashed = false;
    loading = true;
    readonly visible = false;
    readonly minimized = false;
    readonly focused = false;
    readonly nativeHandle = undefined;
    private readonly child: ChildProcess;
    private readonly endpoint: Endpoint;

    constructor(
        hub: ChannelHub,
        readonly name: string,
        readonly address: string,
    ) {
        super();
        // The messages are JSON already: the usual serialization would escape every quote in them.
        this.child = spawn(process.execPath, [...process.execArgv, address], {
            stdio: ['ignore', output, output, 'ipc'],
            windowsHide: true,
            serialization: 'advanced',
        });
        // eslint-disable-next-line no-console
        for (const stream of [this.child.stdout, this.child.stderr]) stream?.on('data', text => console.error(String(text)));
        this.endpoint = new Endpoint(processTransport(this.child), (channel, payload, invoked) => {
            if (invoked) return hub.answer(this, channel, payload);
            if (channel === `${shellChannel}loaded`) this.finishLoading();
            else hub.deliver(this, channel, payload);
            return undefined;
        });
        this.child.on('message', batch => takeBatch(this.endpoint, batch));
        this.child.on('error', error => {
            if (this.child.pid === undefined) this.end('failed', -1, error.message); // it could not be started
        });
        this.child.on('exit', (code, signal) => {
            if (signal === null) this.end('exited', code ?? 0, `The process ended with code ${code}`);
            else this.end('killed', 0, `The process was ended by ${signal}`);
        });
    }

    send(channel: string, payload?: unknown): boolean {
        return !this.destroyed && this.endpoint.send(channel, payload);
    }

    invoke<Answer = unknown>(channel: string, payload?: unknown, limitMs = INVOKE_LIMIT_MS): Promise<Answer> {
        return this.endpoint.invoke(channel, payload, limitMs);
    }

    evaluate<Answer>(): Promise<Answer> {
        return Promise.reject(new ShellError('refused', `${this.name} has no page`));
    }

    load = async () => undefined;
    show = async () => undefined;
    hide = async () => undefined;
    focus = async () => undefined;
    raise = async () => undefined;
    restore = async () => undefined;
    maximize = async () => undefined;
    center = async () => undefined;
    setBounds = async () => undefined;
    toggleDevTools = async () => undefined;
    /** Refused: it ends with the program. */
    close = async () => undefined;

    async bounds(): Promise<WindowBounds> {
        return { ...nowhere, maximized: false, minimized: false };
    }

    async normalBounds(): Promise<Rectangle> {
        return nowhere;
    }

    async memory(): Promise<ProcessMemory | undefined> {
        return this.child.pid === undefined ? undefined : memoryOf(this.child.pid);
    }

    async destroy(): Promise<void> {
        if (this.destroyed) return;
        this.destroyed = true;
        this.child.kill('SIGKILL');
    }

    private finishLoading(): void {
        this.loading = false;
        this.emit('loaded');
    }

    private end(reason: string, code: number, text: string): void {
        const wanted = this.destroyed;
        this.destroyed = true;
        this.endpoint.end(`${this.name} has ended`);
        if (!wanted) {
            this.crashed = true;
            if (this.loading) this.emit('loadFailed', -2, text, this.address);
            this.emit('pageGone', reason, code);
        }
        this.emit('closed');
    }
}
