/*
 * Creates the windows, waits for the client process and the main window to report ready, and then
 * swaps the splash for the main window. Reports come in through a listener set up in the
 * constructor, so Start may be called only on a finished object, and windows may report while it
 * still runs. Failed creation, failed loads and a timeout all end in one error box and exit code
 * 1. The flags in the program's state, shared with other code, decide which of these events still
 * count.
 */
import type { Broker } from '../../Broker/Broker';
import { BrokerNames } from '../../Common/BrokerNames';
import { loggerObj } from '../../Common/Host/Logger';
import { askMessage, type MenuItem, type ShellError } from '../../Platform/Shell';
import { IS_DEV } from '../DevelopmentMode';
import type { Program } from '../Program';
import type { Shutdown } from '../Closing/Shutdown';
import type { StartupTiming } from './StartupTiming';
import { frontendSettings, Windows } from '../Windows';

/**
 * Shares the label Main with the other start modules, so their lines stand together in the log.
 */
const logger = loggerObj.child({ label: 'Main' });

/** The first start on a slow computer, with a virus scanner at work, takes long. */
export const STARTUP_WINDOW_READY_TIMEOUT_MS = 60_000;
/**
 * Bounds the wait for a page that may hang. The log text for that case names 3s and has to change
 * along with this value.
 */
const PAGE_STATE_LIMIT_MS = 3_000;

/** The windows that the start waits for: the name each reports ready with, and the window's own. */
const READY_WINDOW_TO_WORKER = new Map([
    ['bacnet-client', 'bacnetClient'],
    ['frontend-window', 'frontend'],
]);
/**
 * These are the names that windows report with (bacnet-client, frontend-window); the next list
 * holds the windows' own names (bacnetClient, frontend). Reports are checked against the first,
 * load failures against the second.
 */
const WINDOW_LIST = [...READY_WINDOW_TO_WORKER.keys()];
const STARTUP_REQUIRED_WINDOWS = [...READY_WINDOW_TO_WORKER.values()];

const FAILURE_TITLE = 'Application Startup Error';
const LOAD_FAILURE_CAUSES = `Possible causes:
- A previous app/dev process is still running
- Frontend dev server did not start on the expected port
- Local environment startup failure
- A company's policy "URLBlocklist": the browser lists it at chrome://policy, and the administrator can allow qrv-bacnet-brindor.invalid

The application will now close.`;

/** What tells why a page is not ready, as one JSON text. */
const PAGE_STATE = `JSON.stringify({
    href: location.href,
    title: document.title,
    readyState: document.readyState,
    appChildCount: document.getElementById('app')?.childElementCount ?? null,
    scripts: [...document.scripts].map(script => script.src || '(inline)'),
    hasMessageChannels: 'MessageChannels' in window,
    resourceCount: performance.getEntriesByType('resource').length,
    bodyText: document.body?.innerText.slice(0, 300) ?? null,
})`;

/**
 * What the start needs from its caller. The parts are also handed on to Windows, with the load
 * failure handler added.
 */
export interface StartupParts {
    timing: StartupTiming;
    /** What has to stand before the first window. */
    PrepareServices(): Promise<void>;
    /**
     * Gets both windows in one call, after both have been created.
     */
    broker: Pick<Broker, 'SetWindows'>;
    menu: MenuItem[];
    shutdown: Shutdown;
    /** For what can wait until the main window is there. */
    onShown?(): void;
}

/** Brings the program up: splash, hidden client process, main window; the last is shown once both report that they are ready. */
export class Startup {
    /**
     * Holds report names, not window names. As a set it counts a window that reports twice, say
     * after a reload, only once.
     */
    private readonly loadedWindows = new Set<string>();
    readonly windows: Windows;
    private timer?: NodeJS.Timeout;

    constructor(
        private readonly program: Program,
        private readonly parts: StartupParts,
    ) {
        this.windows = new Windows(program, {
            ...parts,
            // The handler is async and handles its own dialog errors, so the window code doesn't
            // wait for it.
            onLoadFailure: (...failure) => void this.HandleStartupLoadFailure(...failure),
        });
        // Listening starts before there is any window, so no early report is lost.
        program.shell.listen(BrokerNames.EVENT_MAIN_WINDOW_READY, (_, name) => this.takeReadyName(String(name)));
        // The loss of the browser is treated as a failure of the main window, because only the
        // name of a required window gets past the check in HandleStartupLoadFailure.
        program.shell.on('browserGone', () => {
            const description = 'The browser that shows the windows has ended';
            void this.HandleStartupLoadFailure('frontend', 'BROWSER_GONE', description, frontendSettings.page);
        });
    }

    async Start(): Promise<void> {
        try {
            this.parts.timing.LogStartupTiming('app.whenReady');
            // Awaited before the first window is made. An error thrown here would end the start
            // like a failed window.
            await this.parts.PrepareServices();
            // The client process needs no browser, and loads while that one starts.
            await Promise.all([this.windows.CreateSplash(), this.windows.CreateBACnetClient()]);
            // Comes after the splash, so the user has something to look at while the main window
            // is made.
            await this.windows.CreateFrontend();
            const { client: bacnetClient, frontend } = this.program.state.windows;
            logger.debug(`Created windows: ${bacnetClient?.name}, ${frontend?.name}`);
            this.parts.broker.SetWindows({ frontend, bacnetClient });
        } catch (error) {
            // Returns before the timer is set: after a failed creation there is nothing left to
            // wait for.
            return this.endAfter('Worker creation failed', error);
        }
        // Both windows can report while the calls above are still awaited. ShowMain has then
        // already cleared the timer, and one set now would log a false timeout 60 s later.
        if (this.program.state.startupMainShown) return;
        // The 60 s begin once the windows exist; the time for services and window creation isn't
        // part of it.
        this.timer = setTimeout(() => void this.giveUpWaiting(), STARTUP_WINDOW_READY_TIMEOUT_MS);
    }

    /** Ends the program when a window that it needs can't load; only before the main window is shown, and only once. */
    async HandleStartupLoadFailure(name: string, code: number | string, description: string, address = ''): Promise<void> {
        const { state } = this.program;
        // endWithFailure sets hasFailed without an await in between, so a second failure that
        // comes while the box is open stops here.
        if (state.hasFailed || state.isApplicationClosing || state.startupMainShown) return;
        // A splash that can't load doesn't end the program.
        if (!STARTUP_REQUIRED_WINDOWS.includes(name)) return;
        const details = `errorCode=${code}, errorDescription=${description}, url=${address}`;
        logger.error(`Startup load failed for ${name}. ${details}`);
        // With the name frontend, the code -6 and the description "missing", the box reads
        // "Window: frontend" and "Error: missing (-6)".
        await this.endWithFailure(
            [
                'The application failed to start because a required window could not load.',
                '',
                `Window: ${name}`,
                `Error: ${description} (${code})`,
                `URL/File: ${address}`,
                '',
                LOAD_FAILURE_CAUSES,
            ].join('\n'),
        );
    }

    private takeReadyName(name: string): void {
        const { timing } = this.parts;
        const { state } = this.program;
        logger.debug(`main:window-ready triggered: ${name}`);
        const worker = READY_WINDOW_TO_WORKER.get(name);
        // Other windows may report on the same channel; a name outside the map, such as
        // monitorList, is ignored.
        if (worker === undefined) return;
        timing.MarkWindowTiming(worker, 'main-window-ready');
        timing.LogWindowStartupSummary(worker);
        this.loadedWindows.add(name);
        // With two names in the list, the first report leaves the size at 1 and returns, and the
        // second goes on. The check of the flag keeps a later repeat from showing the window
        // again.
        if (state.startupMainShown || this.loadedWindows.size < WINDOW_LIST.length) return;
        logger.debug(`All startup windows are ready: ${JSON.stringify(WINDOW_LIST)}`);
        timing.LogStartupTiming(`All startup windows ready: ${JSON.stringify(WINDOW_LIST)}`);
        // Goes to endAfter, not to HandleStartupLoadFailure: that one would return at once, since
        // startupMainShown is already set by then.
        this.ShowMain().catch(error => this.endAfter('Could not show the main window', error));
    }

    private async ShowMain(): Promise<void> {
        const { timing } = this.parts;
        const { state } = this.program;
        const { splash, frontend } = state.windows;
        // Set before the first await, so that a repeated report, a load failure or the timeout
        // that comes during the steps below finds the start done.
        state.startupMainShown = true;
        // The timer may not exist yet if the reports came early; clearing undefined does nothing.
        clearTimeout(this.timer);
        timing.MarkWindowTiming('app', 'show-main-start');
        await splash?.destroy();
        // A window off centre is still usable, so this error is only logged. An error from show()
        // does reach the caller and ends the start.
        await frontend?.center().catch((error: Error) => logger.warn(`Could not centre the main window: ${error.message}`));
        await frontend?.show();
        timing.MarkWindowTiming('app', 'frontend-shown');
        // Runs within ShowMain, so an error thrown here also counts as a failed start.
        this.parts.onShown?.();
        timing.LogStartupTiming('Startup complete - frontend shown and splash destroyed');
        for (const name of STARTUP_REQUIRED_WINDOWS) timing.LogWindowStartupSummary(name);
    }

    private async giveUpWaiting(): Promise<void> {
        const { state } = this.program;
        const loaded = JSON.stringify([...this.loadedWindows].sort());
        logger.error(`Startup timeout waiting for required windows. loaded=${loaded} expected=${JSON.stringify(WINDOW_LIST)}`);
        // Reads the page while it still exists, since the box and the exit come after. This can
        // take up to 3 s.
        await this.LogFrontendPageState();
        // The missing report may have come while the page was being read; the main window is then
        // up and nothing has to end.
        if (state.startupMainShown) return;
        // No new timer is set here: in development the start waits without limit, and a late
        // report still shows the main window.
        if (IS_DEV) {
            return logger.warn(
                'Startup timeout in development: still waiting for the windows; the dev server may be slow on a cold cache.',
            );
        }
        const description = 'Timed out waiting for startup windows to become ready';
        // The failure runs under the name frontend even if it was the client that didn't report.
        // The log line above tells which names came in.
        await this.HandleStartupLoadFailure('frontend', 'STARTUP_TIMEOUT', description, frontendSettings.page);
    }

    private async LogFrontendPageState(): Promise<void> {
        const { frontend } = this.program.state.windows;
        if (!frontend || frontend.destroyed) return logger.error('Frontend page state: window does not exist');
        const { address, loading, crashed } = frontend;
        try {
            // A page that doesn't answer is a finding in itself: its text takes the place of the
            // state, so the address and the loading and crashed flags are still logged.
            const state = await frontend.evaluate<string>(PAGE_STATE, PAGE_STATE_LIMIT_MS).catch((error: ShellError) => {
                if (error.code === 'no-answer') return '(renderer did not answer within 3s)';
                // Other errors go to the outer catch, which logs that the state couldn't be read.
                throw error;
            });
            logger.error(`Frontend page state: url=${address} loading=${loading} crashed=${crashed} state=${state}`);
        } catch (error) {
            logger.error(`Frontend page state: could not read it: ${(error as Error).message}`);
        }
    }

    /**
     * For errors that the start itself runs into. Unlike HandleStartupLoadFailure it doesn't look
     * at startupMainShown, so it also works when showing the main window fails.
     */
    private async endAfter(problem: string, error: unknown): Promise<void> {
        if (this.program.state.isApplicationClosing) return; // it is no news then
        logger.error(`${problem}: ${String(error)}`);
        const text = 'Failed to start the application. Please check the application logs for details.';
        await this.endWithFailure(`${text}\n\nError: ${(error as Error).message}`);
    }

    /** The box leaves the program able to answer a signal. */
    private async endWithFailure(text: string): Promise<void> {
        const { state, dialogs, exit } = this.program;
        // Cleared ahead of the check below, so the timeout can't fire while a box is open.
        clearTimeout(this.timer);
        if (state.hasFailed || state.isShowingErrorDialog) return; // another box ends the program
        // Both flags are set before the box is awaited. Set later, a second failure could open
        // another box over the first.
        state.hasFailed = true;
        state.isShowingErrorDialog = true;
        // If the box can't be shown, the text goes to the error output instead, and the program
        // still exits.
        await askMessage(dialogs, { kind: 'error', title: FAILURE_TITLE, text }).catch((error: Error) => {
            logger.error(`HandleStartupLoadFailure: dialog failed: ${error.message}`);
            process.stderr.write(`${text}\n`);
        });
        // Reached only once the box is answered or has failed; the code 1 tells the caller of the
        // program that the start failed.
        await exit(1);
    }
}
