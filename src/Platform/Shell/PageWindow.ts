/*
 * Drives one page over its protocol session and presents it to the program as a window. Texts from
 * the page arrive through a binding and go to the endpoint, which sorts them into calls, the
 * shell's own news and messages for the host; texts to the page leave through the port, held back
 * while a new document starts. Protocol events and load() move a few flags, by which the public
 * methods tell whether the page can be reached. prepare() has to be done before the first load(),
 * and the owner reports the end of the page or the window through endPage() and endWindow().
 */
import { EventEmitter, once } from 'node:events';
import { readFile } from 'node:fs/promises';
import type { OpenedWindow } from './AppWindows';
import type { BrowserSession } from './BrowserConnection';
import { Endpoint } from './Endpoint';
import { WatchRequests } from './FailedRequests';
import { Heartbeat } from './Heartbeat';
import { editCommands, shellChannel, type PageNews } from './Page/Setup';
import { processIdOf } from './PageProcess';
import { PagePort } from './PagePort';
import { memoryOf } from './ProcessMemory';
import { ShellError, within } from './ShellError';
import type { AppWindow, ProcessMemory, Rectangle, Refusable, WindowBounds, WindowEvents, WindowOptions } from './Types';
import type { WindowPlace } from './WindowPlace';

const INVOKE_LIMIT_MS = 30_000;
const EVALUATE_LIMIT_MS = 3_000;

/** The browser's numbers of its load failures; the protocol tells the names alone. */
const failureCodes: Record<string, number> = {
    'net::ERR_ABORTED': -3,
    'net::ERR_FILE_NOT_FOUND': -6,
    'net::ERR_CONNECTION_REFUSED': -102,
};
/**
 * Given for an error text that the table lacks, so a listener gets a number in any case.
 */
const OTHER_FAILURE = -2;

/** What a page window needs of the shell. */
export interface PageHost {
    /** Names of the page's way out and of the function that takes messages; no page can guess them. */
    post: string;
    receive: string;
    addressOf(page: string, query?: Record<string, string>): string;
    /**
     * For messages that expect no reply; answer() serves the calls that do, and may throw to
     * refuse one.
     */
    deliver(from: PageWindow, channel: string, payload: unknown): void;
    answer(from: PageWindow, channel: string, payload: unknown): unknown;
    runMenuItem(item: number, focused: PageWindow): void;
}

/** A chromeless app window of the browser. */
export class PageWindow extends EventEmitter<WindowEvents> implements AppWindow {
    readonly name: string;
    /**
     * Full address with its hash. PageRequests compares navigations with it, so it has to be right
     * before the browser is sent there.
     */
    address = '';
    /**
     * Final once set, unlike crashed, which a new load takes back.
     */
    destroyed = false;
    crashed = false;
    /**
     * True from load() until the load event, a failure or the end of the page; the heartbeat and
     * memory() leave the page alone meanwhile.
     */
    loading = false;
    focused = false;
    private readonly port: PagePort;
    private readonly endpoint: Endpoint;
    private readonly heartbeat: Heartbeat;
    /** The program itself leaves the page, or closes the window: that is no close request. */
    private leaving = false;
    /**
     * Set by destroy(), so that the page's question before closing gets a yes without the program
     * being asked.
     */
    private closing = false;
    private hasLogged = false;
    /**
     * One load can fail by two routes, through PageRequests and through the answer to
     * Page.navigate; only the first is reported.
     */
    private loadHasFailed = false;
    /**
     * Kept for memory(), and dropped at each navigation, since another document may run in another
     * process.
     */
    private processId?: number;
    /** The browser's name of the program's document that the window shows. */
    private document?: string;

    /** What the page's script tells; a page can send anything. */
    private readonly news: { [Kind in keyof PageNews]: (payload: PageNews[Kind]) => void } = {
        navigation: address => this.emit('navigationRefused', String(address)),
        newWindow: address => this.emit('newWindowRefused', String(address)),
        permission: name => this.emit('permissionRefused', String(name)),
        menu: item => this.host.runMenuItem(item, this),
        // Only names on the list reach the browser's editor, whatever the page sends.
        edit: command => editCommands.includes(command) && this.edit(command),
        focus: focused => void (this.focused = Boolean(focused)),
        visibility: () => void this.place.bounds().catch(() => undefined), // learns whether it is minimised
        tooSmall: () => void this.growToLeastSize().catch(() => undefined),
    };

    constructor(
        private readonly host: PageHost,
        readonly options: WindowOptions,
        private readonly opened: OpenedWindow,
        readonly place: WindowPlace,
    ) {
        super();
        const { session } = opened;
        this.name = options.name;
        this.port = new PagePort(session, host.receive);
        this.endpoint = new Endpoint(this.port, (channel, payload, invoked) => {
            // Calls go to the host before the prefix is looked at, so news counts only when sent
            // as a plain message.
            if (invoked) return host.answer(this, channel, payload);
            if (channel.startsWith(shellChannel)) this.takeNews(channel.slice(shellChannel.length), payload);
            else host.deliver(this, channel, payload);
            return undefined;
        });
        this.heartbeat = new Heartbeat(session, {
            isReady: () => !this.destroyed && !this.crashed && !this.loading,
            onBeat: () => this.tidy(),
            onUnresponsive: () => this.emit('unresponsive'),
            onResponsive: () => this.emit('responsive'),
        });
        // Subscribed here, before prepare() enables the domains, so none of their events is
        // missed.
        this.watchPage();
    }

    /**
     * For a page this is also the id of its main frame, which watchPage() relies on.
     */
    get target(): string {
        return this.opened.target;
    }

    get session(): BrowserSession {
        return this.opened.session;
    }

    get nativeHandle(): number | undefined {
        return this.opened.handle;
    }

    get visible(): boolean {
        return this.place.visible;
    }

    get minimized(): boolean {
        return this.place.minimized;
    }

    get responsive(): boolean {
        return this.heartbeat.responsive;
    }

    /** Puts everything in place before the page's first script runs. */
    async prepare(script: string): Promise<void> {
        // Read before any command goes out, so a bridge that cannot be read rejects at once.
        const bridge = this.options.bridge === undefined ? '' : await readFile(this.options.bridge, 'utf8');
        // One refused command rejects the whole preparation. In the joined source the line break
        // ends a closing line comment of the script, and the semicolon keeps the bridge from being
        // read as a continuation of it.
        await Promise.all([
            this.session.send('Page.enable'),
            this.session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
            this.session.send('Log.enable'),
            this.session.send('Runtime.enable'), // without it a page that changes its process loses the way out
            this.session.send('Runtime.addBinding', { name: this.host.post }),
            this.options.watchRequests && WatchRequests(this.session, failed => this.emit('requestFailed', failed)),
            this.session.send('Page.addScriptToEvaluateOnNewDocument', { source: `${script}\n;${bridge}` }),
        ]);
    }

    /**
     * Resolves when the browser has answered the navigation, not when the page is loaded: that is
     * told by the events loaded and loadFailed.
     */
    async load(page?: string, query?: Record<string, string>): Promise<void> {
        // without its hash the present address is loaded anew, not just gone to
        this.address = page === undefined ? this.address.replace(/#.*/, '') : this.host.addressOf(page, query);
        this.loading = true;
        this.processId = undefined;
        // Set before the command goes out, because the old page may ask its question before
        // unloading while the command is under way.
        this.leaving = true;
        this.crashed = false;
        this.loadHasFailed = false;
        // A navigation that changes only the hash brings no loader id and no load events, so the
        // flags have to be taken back here.
        const { errorText, loaderId } = await this.session.send('Page.navigate', { url: this.address });
        if (errorText !== undefined) this.failLoading(errorText);
        else if (loaderId === undefined) this.loading = this.leaving = false; // the same document
    }

    /**
     * Reached from load() and from PageRequests. The text net::ERR_FILE_NOT_FOUND is told as -6,
     * one outside the table as -2.
     */
    failLoading(text: string): void {
        if (this.loadHasFailed) return;
        this.loadHasFailed = true;
        this.loading = this.leaving = false;
        this.emit('loadFailed', failureCodes[text] ?? OTHER_FAILURE, text, this.address);
    }

    /**
     * Gives false for a page that is gone, where invoke() and evaluate() reject.
     */
    send(channel: string, payload?: unknown): boolean {
        return !this.destroyed && !this.crashed && this.endpoint.send(channel, payload);
    }

    async invoke<Answer = unknown>(channel: string, payload?: unknown, limitMs = INVOKE_LIMIT_MS): Promise<Answer> {
        this.requirePage();
        return this.endpoint.invoke(channel, payload, limitMs);
    }

    async evaluate<Answer = unknown>(expression: string, limitMs = EVALUATE_LIMIT_MS): Promise<Answer> {
        this.requirePage();
        // The result comes as a copy of its value, not as a handle on an object in the page, and a
        // promise is waited for.
        const call = this.session.send('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true });
        const { result, exceptionDetails } = await within(call, limitMs, this.name);
        // A throw in the page does not reject the command; it comes back as a part of the answer.
        if (exceptionDetails)
            throw new ShellError('page-failed', exceptionDetails.exception?.description ?? exceptionDetails.text);
        return result.value as Answer;
    }

    show({ focus = true } = {}): Promise<void> {
        return this.place.show(focus);
    }

    hide(): Promise<void> {
        return this.place.hide();
    }

    focus(): Promise<void> {
        return this.place.focus();
    }

    async raise(): Promise<void> {
        this.place.raise();
    }

    restore(): Promise<void> {
        return this.place.restore();
    }

    maximize(): Promise<void> {
        return this.place.maximize();
    }

    center(): Promise<void> {
        return this.place.center();
    }

    bounds(): Promise<WindowBounds> {
        return this.place.bounds();
    }

    normalBounds(): Promise<Rectangle> {
        return this.place.normalBounds();
    }

    setBounds(bounds: Partial<Rectangle>): Promise<void> {
        return this.place.setBounds(bounds);
    }

    /**
     * Undefined also while the page loads, when its process may still change.
     */
    async memory(): Promise<ProcessMemory | undefined> {
        if (this.destroyed || this.crashed || this.loading) return undefined;
        this.processId ??= await processIdOf(this.session);
        return this.processId === undefined ? undefined : memoryOf(this.processId);
    }

    /**
     * The browser is asked each time whether the tools are open, since the user can close them
     * without this class hearing of it.
     */
    async toggleDevTools(): Promise<void> {
        const { browser, target } = this.opened;
        const tools = await browser.send('Target.getDevToolsTarget', { targetId: target });
        if (tools.targetId === undefined) await browser.send('Target.openDevTools', { targetId: target });
        else await browser.send('Target.closeTarget', { targetId: tools.targetId });
    }

    /**
     * Lets the listeners of closeRequested refuse; destroy() does not ask them.
     */
    async close(): Promise<void> {
        if (this.destroyed || this.isCloseRefused()) return;
        await this.destroy();
    }

    async destroy(): Promise<void> {
        if (this.destroyed) return;
        this.closing = true;
        // Listening starts before the command goes out, as the event may come before the command's
        // answer.
        const closed = once(this, 'closed');
        await this.opened.browser.send('Target.closeTarget', { targetId: this.target }).catch(() => undefined);
        await closed;
    }

    /** The page's process has ended; the window stays. */
    endPage(reason: string, exitCode: number): void {
        // The first report counts; a page that ends along with its window is told by closed alone.
        if (this.crashed || this.destroyed) return;
        this.crashed = true;
        this.loading = false;
        this.port.clear();
        this.endpoint.end(`The page of ${this.name} has ended`);
        // Only the pending calls are dropped. The session itself has to live on, because load()
        // can bring a page back into this window.
        this.session.dropCalls('the page has ended');
        this.emit('pageGone', reason, exitCode);
    }

    /** The window is gone. */
    endWindow(): void {
        if (this.destroyed) return;
        // Set before everything else, so that whoever is called back by the steps below already
        // finds the window gone.
        this.destroyed = true;
        this.focused = false;
        this.heartbeat.stop();
        this.port.clear();
        this.endpoint.end(`${this.name} is closed`);
        this.session.end(`${this.name} is closed`);
        // Comes last: destroy() waits for this event, and the owner forgets the window on it.
        this.emit('closed');
    }

    private watchPage(): void {
        const { session } = this;
        session.on('Runtime.bindingCalled', ({ name, payload }) => name === this.host.post && this.endpoint.take(payload));
        session.on('Page.javascriptDialogOpening', ({ type }) => this.answerDialog(type));
        session.on('Page.frameNavigated', ({ frame: { id, loaderId, url } }) => {
            // Frames inside the page report their navigations too, and these must not touch the
            // window's state.
            if (id !== this.target) return;
            // The new document has not run its scripts yet, so texts for it wait until its
            // DOMContentLoaded.
            this.port.pause();
            this.document = /^https?:/.test(url) ? loaderId : undefined; // neither the first blank page nor the browser's error page
            this.processId = undefined;
            if (this.document) this.crashed = false; // the browser lets the user reload a crashed page
        });
        session.on('Page.lifecycleEvent', ({ loaderId, name }) => {
            // Events of inner frames and of earlier documents carry other loader ids. While no
            // document of the program is shown, nothing matches.
            if (loaderId !== this.document) return;
            if (name === 'DOMContentLoaded') {
                // A window may be shown from now on, and closed by its user, though not all of its page is loaded. The browser asks
                // before closing only a page that its user has touched: this counts as a touch.
                this.leaving = false;
                this.session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => undefined);
                this.port.resume();
            } else if (name === 'load') this.finishLoading();
            else if (name === 'firstPaint') this.emit('readyToShow');
        });
        session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
            // Keeps a later load() without arguments, and the check in PageRequests, at the place
            // to which the page has moved by itself.
            if (frameId === this.target) this.address = url;
        });
        session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
            this.hasLogged = true;
            const at = stackTrace?.callFrames[0];
            // Simple values arrive as value, objects with a description only; an argument with
            // neither becomes an empty text.
            const text = args.map(({ value, description }) => String(value ?? description ?? '')).join(' ');
            // The protocol counts lines from 0: 41 is told as 42, and a missing stack trace, taken
            // as -1, as 0.
            this.emit('console', type, text, at?.url ?? '', (at?.lineNumber ?? -1) + 1);
        });
        session.on('Log.entryAdded', ({ entry: { level, text, url = '', lineNumber = -1 } }) =>
            this.emit('console', level, text, url, lineNumber + 1),
        );
        session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url = '', lineNumber } }) =>
            this.emit('console', 'error', exception?.description ?? text, url, lineNumber + 1),
        );
    }

    private finishLoading(): void {
        this.loading = false;
        // with the first blank page in the history, Back would count as leaving, and so as a close request
        this.session.send('Page.resetNavigationHistory').catch(() => undefined);
        this.emit('loaded');
    }

    private edit(command: string): void {
        // The event names no key; it only carries the editing command for the browser to perform.
        this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }).catch(() => undefined);
    }

    /** Pages ask in their own way: the browser's boxes are never seen, and its question before closing is ours to answer. */
    private answerDialog(type: string): void {
        // An alert is confirmed, while other questions, such as confirm and prompt, get a no.
        let accept = type === 'alert';
        try {
            // The order matters: the program is asked only when it is not itself loading another
            // page or destroying the window.
            if (type === 'beforeunload') accept = this.leaving || this.closing || !this.isCloseRefused();
        } finally {
            // The page stands still until it is answered, so this runs even if a listener of
            // closeRequested throws; the window then stays open.
            this.session.send('Page.handleJavaScriptDialog', { accept }).catch(() => undefined);
        }
    }

    private requirePage(): void {
        if (this.destroyed || this.crashed) throw new ShellError('gone', `The page of ${this.name} is gone`);
    }

    /**
     * The listeners run within emit(), so a refusal has to come at once: refuse() called after an
     * await changes nothing. Without a listener nothing is refused.
     */
    private isCloseRefused(): boolean {
        let refused = false;
        const request: Refusable = {
            get refused() {
                return refused;
            },
            refuse: () => void (refused = true),
        };
        this.emit('closeRequested', request);
        return refused;
    }

    private takeNews(kind: string, payload: unknown): void {
        // The kind comes from the page. Testing for an own property keeps inherited names such as
        // toString from being called, and unknown kinds are ignored.
        if (Object.hasOwn(this.news, kind)) this.news[kind as keyof PageNews](payload as never);
    }

    private async growToLeastSize(): Promise<void> {
        const { minWidth = 0, minHeight = 0 } = this.options;
        await this.place.growTo(minWidth, minHeight);
    }

    private tidy(): void {
        if (this.visible) this.place.bounds().catch(() => undefined); // keeps the last normal bounds
        if (!this.hasLogged) return;
        // the protocol keeps every object alive that the page has ever logged
        this.hasLogged = false;
        // The flag has fallen before these go out, so whatever is logged meanwhile is released at
        // a later beat.
        this.session.send('Runtime.releaseObjectGroup', { objectGroup: 'console' }).catch(() => undefined);
        this.session.send('Runtime.discardConsoleEntries').catch(() => undefined);
    }
}
