/*
 * Stands in for the desktop in tests, holding windows and shell in memory. Both ways of creating a
 * window put it into the shell's set, and its 'closed' event takes it out again. Messages to a
 * window end in its own record and go on to `onMessage`. Messages from a window go the other way:
 * they enter the shell's one hub, the same one in which the program registers its listeners and
 * handlers.
 */
import { EventEmitter } from 'node:events';
import { ChannelHub } from '../../src/Platform/Shell/ChannelHub';
import type {
    AppWindow,
    DesktopShell,
    MenuItem,
    MessageListener,
    Rectangle,
    RequestHandler,
    ShellEvents,
    WindowEvents,
    WindowOptions,
} from '../../src/Platform/Shell';

export interface SentMessage {
    channel: string;
    payload: unknown;
}

const place: Rectangle = { x: 0, y: 0, width: 800, height: 600 };

/** A window without a screen: what the program does to it can be read from its fields. */
export class FakeWindow extends EventEmitter<WindowEvents> implements AppWindow {
    /**
     * Plain fields, so a test can also set a state directly. Doing so emits nothing: a window
     * marked destroyed by hand stays in its shell's set.
     */
    destroyed = false;
    crashed = false;
    loading = false;
    visible = false;
    minimized = false;
    focused = false;
    readonly nativeHandle = undefined;
    readonly address: string;
    readonly sent: SentMessage[] = [];
    /** Takes the messages to the page, where a test answers for it. */
    onMessage?: (message: SentMessage) => void;

    constructor(
        readonly name: string,
        readonly options: Partial<WindowOptions> = {},
    ) {
        super();
        this.address = options.page ?? '';
    }

    channelsSent(): string[] {
        return this.sent.map(({ channel }) => channel);
    }

    send(channel: string, payload?: unknown): boolean {
        // After its end or a crash a window takes nothing: the caller gets false, and neither the
        // record nor `onMessage` learns of the message.
        if (this.destroyed || this.crashed) return false;
        this.sent.push({ channel, payload });
        // Recorded first, so an `onMessage` that looks into `sent` finds this message there. It
        // runs before `send` returns.
        this.onMessage?.({ channel, payload });
        return true;
    }

    /**
     * Rejects at once instead of staying pending, so an unexpected request shows up by the
     * window's name. Being fields, these functions can be replaced on a single window.
     */
    invoke = () => Promise.reject(new Error(`${this.name} answers no requests`));
    evaluate = () => Promise.reject(new Error(`${this.name} has no page`));
    load = async () => undefined;
    raise = async () => undefined;
    restore = async () => void (this.minimized = false);
    maximize = async () => undefined;
    center = async () => undefined;
    toggleDevTools = async () => undefined;
    memory = async () => undefined;
    bounds = async () => ({ ...place, maximized: false, minimized: this.minimized });
    /**
     * This is the shared rectangle itself, while `bounds` builds a new object for each call, so
     * callers must not change what they get here.
     */
    normalBounds = async () => place;
    setBounds = async () => undefined;

    /**
     * A call without arguments focuses too. With `focus: false` the window keeps whatever focus
     * state it had.
     */
    async show({ focus = true } = {}): Promise<void> {
        this.visible = true;
        if (focus) this.focused = true;
    }

    async hide(): Promise<void> {
        this.visible = this.focused = false;
    }

    async focus(): Promise<void> {
        this.focused = true;
    }

    async close(): Promise<void> {
        let refused = false;
        // Listeners run inside `emit`, so a refusal counts only if it is made before they return
        // or first await something.
        this.emit('closeRequested', {
            // A getter, so that a later listener sees the refusal of an earlier one.
            get refused() {
                return refused;
            },
            refuse: () => void (refused = true),
        });
        if (!refused) await this.destroy();
    }

    async destroy(): Promise<void> {
        if (this.destroyed) return;
        // Set before 'closed' is emitted: a listener that calls `destroy` again returns at the
        // check above, and the event comes once.
        this.destroyed = true;
        this.visible = false;
        this.emit('closed');
    }

    /** Its page's process ends, as in a crash. */
    crash(reason = 'crashed', exitCode = 11): void {
        // A crashed window is not destroyed: it stays in the shell's set, but `send` answers
        // false, already for the listeners of this event.
        this.crashed = true;
        this.emit('pageGone', reason, exitCode);
    }
}

/** The desktop without a browser; messages from windows come in by `deliver` and `ask`. */
export class FakeShell extends EventEmitter<ShellEvents> implements DesktopShell {
    readonly windows = new Set<FakeWindow>();
    menu: MenuItem[] = [];
    private readonly hub = new ChannelHub();

    window(name: string): FakeWindow {
        // Names need not be unique; the window that was added first wins.
        const found = [...this.windows].find(window => window.name === name);
        if (!found) throw new Error(`There is no window "${name}"`);
        return found;
    }

    deliver(from: AppWindow, channel: string, payload?: unknown): void {
        this.hub.deliver(from, channel, payload);
    }

    async ask(from: AppWindow, channel: string, payload?: unknown): Promise<unknown> {
        // Since the method is async, an error that the hub throws reaches the caller as a
        // rejection.
        return this.hub.answer(from, channel, payload);
    }

    async createWindow(options: WindowOptions): Promise<AppWindow> {
        return this.add(new FakeWindow(options.name, options));
    }

    createNodeWindow(name: string, script: string): AppWindow {
        return this.add(new FakeWindow(name, { page: script }));
    }

    listen<Payload>(channel: string, listener: MessageListener<Payload>): void {
        this.hub.listen(channel, listener);
    }

    unlisten<Payload>(channel: string, listener: MessageListener<Payload>): void {
        this.hub.unlisten(channel, listener);
    }

    handle<Payload>(channel: string, handler: RequestHandler<Payload>): void {
        this.hub.handle(channel, handler);
    }

    setMenu(menu: MenuItem[]): void {
        this.menu = menu;
    }

    async displays() {
        return [await this.displayOf()];
    }

    async displayOf() {
        const bounds = { x: 0, y: 0, width: 1920, height: 1080 };
        return { bounds, workArea: bounds, primary: true };
    }

    async quit(): Promise<void> {
        // Marks the windows without emitting 'closed', so they stay in the set and can still be
        // looked up by name afterwards.
        for (const window of this.windows) window.destroyed = true;
    }

    private add(window: FakeWindow): FakeWindow {
        this.windows.add(window);
        // `once` returns the window itself, which is what the callers get.
        return window.once('closed', () => this.windows.delete(window));
    }
}
