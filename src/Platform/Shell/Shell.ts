/*
 * Joins the browser, its windows, the channels and the menu into the object that the program works
 * with. AppWindows opens the browser's windows and reports on them through callbacks, which find
 * the right PageWindow by its target id. What a page sends comes through one host object shared by
 * all page windows, which checks the channel against the window's options before the hub gets it.
 * createWindow() keeps a fixed order: register the window, prepare its page, place it, and only
 * then load.
 */
import { EventEmitter } from 'node:events';
import { readFile } from 'node:fs/promises';
import { randomBytes } from 'node:crypto';
import { AppWindows, type OpenedWindow } from './AppWindows';
import type { BrowserSession } from './BrowserConnection';
import { ChannelHub } from './ChannelHub';
import { Menu } from './Menu';
import { NodeWindow } from './NodeWindow';
import type { PageSetup } from './Page/Setup';
import { PageRequests } from './PageRequests';
import { PageWindow, type PageHost } from './PageWindow';
import { permissionsPolicy, protocolPermissions } from './Permissions';
import { ShellError } from './ShellError';
import type {
    AppWindow,
    DesktopShell,
    Display,
    MenuItem,
    MessageListener,
    Rectangle,
    RequestHandler,
    ShellEvents,
    ShellOptions,
    WindowOptions,
} from './Types';
import { WindowPlace } from './WindowPlace';

const defaultSize = { width: 800, height: 600 };
/** A window that paints nothing is shown all the same. */
const SHOW_LATEST_MS = 1_500;

/**
 * The shared area. With x from 0 to 100 and from 60 to 160, and the same height of 50, it is 40 *
 * 50 = 2000. Each side stops at 0, as two negative sides would otherwise multiply to a positive
 * area.
 */
const overlap = (a: Rectangle, b: Rectangle) =>
    Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)) *
    Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y));

/**
 * A text, because it is evaluated in the page, where screen exists. As the only display told, it
 * counts as the primary one.
 */
const OWN_DISPLAY = `(({ availLeft: x, availTop: y, width, height, availWidth, availHeight }) => ({
    primary: true,
    bounds: { x, y, width, height },
    workArea: { x, y, width: availWidth, height: availHeight },
}))(screen)`;

/** A browser from before version 141 can't tell them: then it is the one that the page itself sees. */
async function displaysFrom(window: PageWindow): Promise<Display[]> {
    const answer = await window.session.send('Emulation.getScreenInfos').catch(() => undefined);
    if (!answer) return [await window.evaluate<Display>(OWN_DISPLAY)];
    return answer.screenInfos.map(screen => ({
        primary: screen.isPrimary,
        bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
        workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    }));
}

/** Windows, channels and menu on the installed browser. */
export class Shell extends EventEmitter<ShellEvents> implements DesktopShell {
    /**
     * Holds Node windows as well, whereas the map below has the browser's windows alone, by target
     * id.
     */
    readonly windows = new Set<AppWindow>();
    private readonly pages = new Map<string, PageWindow>();
    private readonly hub = new ChannelHub();
    private readonly origin: string;
    private readonly appWindows: AppWindows;
    private readonly host: PageHost;
    private menu = new Menu([]);
    /**
     * Tells endPages() that the loss of the windows is wanted.
     */
    private quitting = false;

    constructor(private readonly options: ShellOptions) {
        super();
        // Names under invalid are reserved and lead to no host, so these pages exist only through
        // the answers of PageRequests.
        this.origin = `https://${options.name}.invalid`;
        this.host = this.makeHost();
        this.appWindows = new AppWindows(
            { program: options.name, profileRoot: options.profileRoot, testPort: options.testPort },
            {
                onStart: browser => this.prepareBrowser(browser),
                onStarted: (version, executable) => this.emit('browserStarted', version, executable),
                onFailed: (executable, reason) => this.emit('browserFailed', executable, reason),
                onStray: address => this.emit('strayWindow', address),
                // The target may belong to no window here, or to one already forgotten.
                onCrash: (target, reason, exitCode) => this.pages.get(target)?.endPage(reason, exitCode),
                onClosed: target => this.pages.get(target)?.endWindow(),
                onEnd: () => this.endPages(),
                onNativeMissing: reason => this.emit('cannotHide', reason),
            },
        );
    }

    listen<Payload = unknown>(channel: string, listener: MessageListener<Payload>): void {
        this.hub.listen(channel, listener);
    }

    unlisten<Payload = unknown>(channel: string, listener: MessageListener<Payload>): void {
        this.hub.unlisten(channel, listener);
    }

    handle<Payload = unknown>(channel: string, handler: RequestHandler<Payload>): void {
        this.hub.handle(channel, handler);
    }

    setMenu(menu: MenuItem[]): void {
        // A window gets its accelerators and menu bar from the menu that is set when it is
        // created, so this has to come before createWindow().
        this.menu = new Menu(menu);
    }

    /** Answers when the window exists; its page is still loading then. */
    async createWindow(options: WindowOptions): Promise<AppWindow> {
        // With only a width of 1000 given, the window becomes 1000 by 600.
        const { width, height } = { ...defaultSize, ...options };
        const findOpener = () => [...this.pages.values()].find(({ crashed, responsive }) => !crashed && responsive);
        const opened = await this.appWindows.open({ title: options.name, width, height, x: options.x, y: options.y }, findOpener);
        const window = this.makeWindow(opened, options);
        try {
            // Has to be finished before the load below, or the first document would run without
            // its channels.
            await window.prepare(await this.pageScript(options));
            if (options.frame === false) window.place.setFrameless();
            await window.setBounds({ x: options.x, y: options.y, width, height });
            if (options.center) await window.center();
            if (options.maximized) await window.maximize();
        } catch (error) {
            // The window is open and registered by now, and would stay behind if only the error
            // were passed on.
            await window.destroy(); // such as a bridge that cannot be read
            throw error;
        }
        if (options.show !== false) this.showWhenPainted(window);
        else if (!window.place.canHide) await window.hide(); // nothing better than minimised
        // a failure is told by the window's event
        if (options.page !== undefined) window.load(options.page, options.query).catch(() => undefined);
        return window;
    }

    /**
     * This window gets the hub itself, not the host, so the check in allows() does not stand
     * between them.
     */
    createNodeWindow(name: string, script: string): AppWindow {
        const window = new NodeWindow(this.hub, name, script);
        this.windows.add(window);
        return window.once('closed', () => this.windows.delete(window));
    }

    async displays(): Promise<Display[]> {
        for (const window of this.pages.values()) {
            // The windows are asked one after another, and the first that answers is enough.
            const displays = window.crashed ? undefined : await displaysFrom(window).catch(() => undefined); // that page may be closing
            if (displays) return displays;
        }
        throw new ShellError('gone', 'Only a window can tell the displays, and there is none');
    }

    async displayOf(bounds?: Rectangle): Promise<Display> {
        const displays = await this.displays();
        const primary = displays.find(display => display.primary) ?? displays[0]!;
        if (!bounds) return primary;
        // Only a larger overlap replaces the best so far. An overlap of 300 with the primary
        // display and 500 with another picks the other; a tie with the primary, or bounds outside
        // all displays, stay with the primary.
        return displays.reduce(
            (best, display) => (overlap(display.bounds, bounds) > overlap(best.bounds, bounds) ? display : best),
            primary,
        );
    }

    async quit(): Promise<void> {
        // Set before the browser ends, since its end leads to endPages().
        this.quitting = true;
        // The end of the browser does not reach these, so they are destroyed one by one.
        for (const window of this.windows) if (window instanceof NodeWindow) await window.destroy();
        await this.appWindows.end();
    }

    private makeHost(): PageHost {
        // Made once for each Shell, so its windows share the two names.
        const token = randomBytes(8).toString('hex');
        return {
            post: `post_${token}`,
            receive: `receive_${token}`,
            addressOf: (page, query) => {
                const search = query ? `?${new URLSearchParams(query)}` : '';
                // The page main.html with the query id = 7 becomes main.html?id=7 under the
                // private origin; a full http or https address, as of a development server, is
                // kept.
                return (/^https?:/.test(page) ? page : `${this.origin}/${page}`) + search;
            },
            deliver: (from, channel, payload) => {
                if (this.allows(from, channel)) this.hub.deliver(from, channel, payload);
            },
            // A refused call has to throw, because its page waits for an answer; a refused message
            // above is just dropped. Both raise refusedMessage.
            answer: (from, channel, payload) => {
                if (!this.allows(from, channel)) throw new ShellError('refused', `This window may not use "${channel}"`);
                return this.hub.answer(from, channel, payload);
            },
            runMenuItem: (item, focused) => this.menu.run(item, focused),
        };
    }

    /**
     * A window whose options have no channels function may use no channel.
     */
    private allows(from: PageWindow, channel: string): boolean {
        if (from.options.channels?.(channel)) return true;
        this.emit('refusedMessage', from, channel);
        return false;
    }

    private prepareBrowser(browser: BrowserSession): void {
        const { pageRoot, icon, contentSecurityPolicy, permissions = [] } = this.options;
        const requests = new PageRequests(browser, {
            origin: this.origin,
            pageRoot,
            icon,
            headers: { 'Content-Security-Policy': contentSecurityPolicy, 'Permissions-Policy': permissionsPolicy(permissions) },
            // Inner frames have ids of their own that are not in the map, so PageRequests takes
            // them for frames without a window.
            windowOf: target => this.pages.get(target),
            answer: this.host.answer,
        });
        const ready = [
            requests.start(),
            browser.send('Browser.grantPermissions', { permissions: protocolPermissions(permissions) }),
            browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
        ];
        for (const step of ready) step.catch(() => undefined); // a browser that refuses these does not start either
    }

    private makeWindow(opened: OpenedWindow, options: WindowOptions): PageWindow {
        const place: WindowPlace = new WindowPlace({
            ...opened,
            displayOf: bounds => this.displayOf(bounds),
            focusPage: () => opened.session.send('Page.bringToFront'),
            // The window is declared only below, so this must not be called while WindowPlace is
            // being constructed. A page that does not answer counts as having a ratio of 1.
            pixelRatio: () => window.evaluate<number>('devicePixelRatio').catch(() => 1),
        });
        const window = new PageWindow(this.host, options, opened, place);
        // From here on requests, crashes and closings of this target find their window.
        this.pages.set(opened.target, window);
        this.windows.add(window);
        window.once('closed', () => {
            this.pages.delete(opened.target);
            this.windows.delete(window);
        });
        return window;
    }

    private async pageScript({ menuBar, minWidth = 0, minHeight = 0 }: WindowOptions): Promise<string> {
        // The minimum is passed on if either side is given: a minWidth of 400 alone becomes 400 by
        // 0.
        const setup: PageSetup = {
            post: this.host.post,
            receive: this.host.receive,
            accelerators: this.menu.accelerators,
            menu: menuBar ? this.menu.menus : undefined,
            least: minWidth || minHeight ? { width: minWidth, height: minHeight } : undefined,
        };
        // The function around it keeps shellSetup out of the page's global scope, and the line
        // break before its end closes a last line comment of the file.
        return `(() => { const shellSetup = ${JSON.stringify(setup)};\n${await readFile(this.options.pageScript, 'utf8')}\n})();`;
    }

    /** No white flash before the page is there. */
    private showWhenPainted(window: PageWindow): void {
        if (!window.place.canHide) return;
        // Whichever comes first, the paint or the timer, calls off the other. The program may have
        // shown or closed the window meanwhile, hence the test before showing.
        const show = () => {
            clearTimeout(timer);
            window.off('readyToShow', show);
            if (!window.visible && !window.destroyed) window.show().catch(() => undefined);
        };
        const timer = setTimeout(show, SHOW_LATEST_MS);
        window.once('readyToShow', show);
    }

    private endPages(): void {
        // A copy, because each endWindow() takes its window out of the map, and the number is
        // still needed afterwards.
        const lost = [...this.pages.values()];
        for (const window of lost) window.endWindow();
        if (lost.length > 0 && !this.quitting) this.emit('browserGone');
    }
}
