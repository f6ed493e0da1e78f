import type { ChildProcess } from 'node:child_process';
import { Browser, type BrowserOptions, type FirstWindow } from './Browser';
import type { BrowserConnection, BrowserSession } from './BrowserConnection';
import { findBrowsers } from './FindBrowsers';
import { openNativeWindows, type CaughtWindow, type NativeHandle, type NativeWindows } from './Native/NativeWindows';
import { ShellError, within } from './ShellError';

/** An administrator's rule may leave a browser that never answers; a slow disk needs its time. */
const START_LIMIT_MS = 30_000;
/** Counts from the first answer. Another such rule leaves a browser that shows its own windows alone, as one to sign in. */
const OPEN_LIMIT_MS = 20_000;
const OPENER_LIMIT_MS = 3_000;
/** The window system tells of a new window before the browser does; later than this it tells of none. */
const CATCH_LIMIT_MS = 1_500;

export interface OpenedWindow {
    target: string;
    session: BrowserSession;
    browser: BrowserSession;
    /** The browser's number of the window, apart from that of its page. */
    windowId: number;
    native: NativeWindows;
    handle: NativeHandle | undefined;
}

export interface AppWindowsEvents {
    /** The browser starts; nothing of the program's has been loaded yet. */
    onStart(browser: BrowserSession): void;
    /** It has opened a window: this is the one that shows them. */
    onStarted(version: string, executable: string): void;
    /** It can't be used; it or another one is tried next. */
    onFailed(executable: string, reason: string): void;
    onStray(address: string): void;
    onCrash(target: string, reason: string, exitCode: number): void;
    onClosed(target: string): void;
    onEnd(): void;
    onNativeMissing(reason: string): void;
}

/** A page that can open another window. */
export interface Opener {
    target: string;
    session: BrowserSession;
}

async function openFrom({ target, session }: Opener, { width, height, x, y }: FirstWindow): Promise<void> {
    const place = x === undefined || y === undefined ? '' : `,left=${x},top=${y}`;
    const features = `popup,noopener,width=${width},height=${height}${place}`;
    // a world of its own has the browser's window.open, which the page's guard replaces for the page
    const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId: target, worldName: 'shell' });
    const expression = `void window.open('about:blank', '', ${JSON.stringify(features)})`;
    await session.send('Runtime.evaluate', { expression, contextId: executionContextId, userGesture: true });
}

/** Each of them keeps the program from its windows, and no browser says so: it runs until somebody closes it. */
const POLICIES =
    'A company\'s policies can forbid it: "RemoteDebuggingAllowed" off, "DeveloperToolsAvailability" 2 or "BrowserSignin" 2. ' +
    'The browser lists them at chrome://policy.';

interface NextWindow {
    target: Promise<string>;
    caught: CaughtWindow;
}

const succeeded = () => true;
const failed = () => false;

/** Opens chromeless windows of the installed browser, which runs as long as there is one. */
export class AppWindows {
    private browser?: Browser;
    private native?: NativeWindows;
    private readonly targets = new Set<string>();
    private expected?: (target: string) => void;
    private last: Promise<unknown> = Promise.resolve();
    private isOver = false;
    private readonly killBrowser = () => this.browser?.kill();

    constructor(
        private readonly options: BrowserOptions,
        private readonly events: AppWindowsEvents,
    ) {}

    /** One after the other: a new window is known by being the next one. */
    open(window: FirstWindow, findOpener: () => Opener | undefined): Promise<OpenedWindow> {
        const opened = this.last.then(() => this.openNext(window, findOpener()));
        this.last = opened.catch(() => undefined);
        return opened;
    }

    async end(): Promise<void> {
        this.isOver = true;
        await this.browser?.end();
        await this.last; // a window that was just being opened may have started another browser
        await this.browser?.end();
        this.native?.close();
        this.native = undefined;
        process.off('exit', this.killBrowser);
    }

    private async openNext(window: FirstWindow, opener: Opener | undefined): Promise<OpenedWindow> {
        if (this.isOver) throw new ShellError('gone', 'The program is ending');
        const native = (this.native ??= await openNativeWindows(this.events.onNativeMissing));
        const { browser } = this;
        const opened = browser && this.targets.size > 0 && (await this.openFurther(browser, native, window, opener));
        if (opened) return opened;
        await browser?.end(); // it ends with its last window
        return this.openFirst(native, window);
    }

    /** From a page of the program; else by a call that the running browser takes over. Nothing if its last window has closed meanwhile. */
    private async openFurther(
        browser: Browser,
        native: NativeWindows,
        window: FirstWindow,
        opener: Opener | undefined,
    ): Promise<OpenedWindow | undefined> {
        const next = this.expectNext(native, browser);
        let call: ChildProcess | undefined;
        try {
            // a page that just gets its document loses the world made in the last one; a page that closes or hangs opens nothing
            const opening = opener && openFrom(opener, window).catch(() => openFrom(opener, window));
            const isOpened = opening && (await within(opening, OPENER_LIMIT_MS, 'The opener').then(succeeded, failed));
            if (!isOpened && this.targets.size === 0) return undefined;
            if (!isOpened) call = browser.openWindow(window.title);
            return await this.attach(browser.connection, native, next);
        } catch (error) {
            call?.kill(); // the browser has ended meanwhile, and the call has become a browser of its own
            throw error;
        } finally {
            this.forget(next);
        }
    }

    /** With the first installed browser that opens it. */
    private async openFirst(native: NativeWindows, window: FirstWindow): Promise<OpenedWindow> {
        const executables = findBrowsers();
        if (executables.length === 0)
            throw new ShellError('browser-missing', 'No Chrome, Edge or Chromium was found on this computer');
        const failures: string[] = [];
        let mayBeForbidden = false;
        for (const executable of executables) {
            const open = () =>
                this.openWith(executable, native, window).catch((error: Error) => {
                    if (!this.isOver) this.events.onFailed(executable, error.message);
                    throw error;
                });
            // One that ended by itself may only have started itself anew, without the program's pipes, as after an update.
            const openAgain = (error: ShellError) => (error.code === 'gone' && !this.isOver ? open() : Promise.reject(error));
            try {
                return await open().catch(openAgain);
            } catch (error) {
                if (this.isOver) throw error;
                // Somebody who closes what a policy makes the browser show ends it without a fault.
                const hasFailed = (error as ShellError).code === 'gone' && this.browser?.connection.process.exitCode !== 0;
                mayBeForbidden ||= !hasFailed;
                failures.push(`${executable} (${(error as Error).message})`);
            }
        }
        const tried = `No browser that lets the program control its windows could be started. Tried: ${failures.join(', ')}.`;
        throw new ShellError('browser-failed', mayBeForbidden ? `${tried} ${POLICIES}` : tried);
    }

    private async openWith(executable: string, native: NativeWindows, window: FirstWindow): Promise<OpenedWindow> {
        const browser = new Browser(executable, this.options, window);
        this.browser = browser;
        process.off('exit', this.killBrowser).on('exit', this.killBrowser);
        const next = this.expectNext(native, browser);
        this.watch(browser.connection);
        try {
            const version = browser.connection.browser.send('Browser.getVersion');
            const { product } = await within(version, START_LIMIT_MS, 'The browser');
            const opened = await this.attach(browser.connection, native, next);
            this.events.onStarted(product, executable);
            return opened;
        } catch (error) {
            const { hasEnded } = browser.connection;
            await browser.end();
            throw hasEnded ? new ShellError('gone', 'it ended before it opened a window') : error;
        } finally {
            this.forget(next);
        }
    }

    private expectNext(native: NativeWindows, browser: Browser): NextWindow {
        const target = new Promise<string>(resolve => (this.expected = resolve));
        return { target, caught: native.catchNext(browser.processId) };
    }

    private forget(next: NextWindow): void {
        this.expected = undefined;
        next.caught.cancel();
    }

    private async attach(connection: BrowserConnection, native: NativeWindows, next: NextWindow): Promise<OpenedWindow> {
        const { browser } = connection;
        const fallen = connection.ended.then(() =>
            Promise.reject(new ShellError('browser-failed', 'The browser ended before it opened the window')),
        );
        const target = await within(Promise.race([next.target, fallen]), OPEN_LIMIT_MS, 'A new window');
        const { sessionId } = await browser.send('Target.attachToTarget', { targetId: target, flatten: true });
        const session = connection.openSession(sessionId);
        const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: target });
        const handle = await within(next.caught.handle, CATCH_LIMIT_MS, 'The window system').catch(() => undefined);
        return { target, session, browser, windowId, native, handle };
    }

    private watch(connection: BrowserConnection): void {
        const { browser } = connection;
        browser.on('Target.targetCreated', ({ targetInfo: { type, targetId, url } }) => {
            if (type !== 'page' || this.targets.has(targetId)) return;
            const take = this.expected;
            this.expected = undefined;
            if (take) {
                this.targets.add(targetId);
                take(targetId);
            } else if (!url.startsWith('devtools://')) {
                this.events.onStray(url);
                browser.send('Target.closeTarget', { targetId }).catch(() => undefined);
            }
        });
        browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => this.events.onCrash(targetId, status, errorCode));
        browser.on('Target.targetDestroyed', ({ targetId }) => this.targets.delete(targetId) && this.events.onClosed(targetId));
        void connection.ended.then(() => {
            this.targets.clear();
            this.events.onEnd();
        });
        this.events.onStart(browser);
        browser.send('Target.setDiscoverTargets', { discover: true }).catch(() => undefined);
    }
}
