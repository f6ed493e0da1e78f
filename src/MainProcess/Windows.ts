/*
 * Opens the program's windows and the hidden process of the protocol stack, and ties their events
 * to timing, crash reports and shutdown. Everything goes through createWorker, which opens the
 * window and attaches the common listeners; createPage adds the bridge script and the development
 * server for pages that talk to the program. The splash screen, the client and the frontend are
 * stored in the program's state once they are open, while the monitor list is handed to the
 * caller. A window that fails to open makes the method that asked for it reject.
 */
import { join } from 'node:path';
import { MaySend } from '../Common/Link';
import { loggerObj } from '../Common/Host/Logger';
import { IsPageServiceChannel, PageServiceChannel } from '../PageServices/Contracts';
import { loadSplashTips, selectRandomSplashTip } from '../Splashscreen/SplashTips';
import type { AppWindow, MenuItem, WindowOptions } from '../Platform/Shell';
import { IS_DEV } from './DevelopmentMode';
import { FRONTEND_DEV_SERVER_URL, LoadDevServerURL, MONITOR_LIST_DEV_SERVER_URL } from './Start/DevelopmentServer';
import { LogRendererConsoleProblems, ReportRendererCrash } from './Diagnostics';
import { HardenWindow } from './HardenWindow';
import { DEFAULT_SIZE, MINIMUM_SIZE } from './MonitorList/Placement';
import { NotifyUser } from './Notify';
import { OpenExternalIfSafe } from './Requests/OpenElsewhere';
import type { Program } from './Program';
import type { Shutdown } from './Closing/Shutdown';
import type { LoadFailureListener, StartupTiming } from './Start/StartupTiming';
import { OfferToCloseHungWindow } from './Closing/TerminationHandlers';

const logger = loggerObj.child({ label: 'Main' });
const FALLBACK_TIP = 'Tip: You can customize startup tips in src/Splashscreen/tips.json.';

const frontendMaySend = MaySend('frontend');
const monitorListMaySend = MaySend('monitorListWindow');
/**
 * The monitor list gets these two page services by name, whereas the frontend gets every channel
 * that IsPageServiceChannel accepts.
 */
const MONITOR_LIST_SERVICES = [PageServiceChannel('Start'), PageServiceChannel('WriteTextFile')];

type WindowSettings = Omit<WindowOptions, 'name'>;

/**
 * Has neither channels nor a bridge, because the splash screen skips createPage; its one input is
 * the tip in the query.
 */
export const splashScreenSettings: WindowSettings = {
    page: 'Splashscreen/Page/index.html',
    width: 800,
    height: 600,
    center: true,
    frame: false,
};

export const frontendSettings: WindowSettings = {
    page: 'Frontend/index.html',
    width: 1200,
    height: 800,
    minWidth: 1200,
    minHeight: 800,
    show: false,
    menuBar: true,
    // A channel passes if either test accepts it: the frontend's own list or the page services.
    channels: channel => frontendMaySend(channel) || IsPageServiceChannel(channel),
};

export const monitorListWindowSettings: WindowSettings = {
    page: 'MonitorList/index.html',
    ...DEFAULT_SIZE,
    minWidth: MINIMUM_SIZE.width,
    minHeight: MINIMUM_SIZE.height,
    show: false,
    channels: channel => monitorListMaySend(channel) || MONITOR_LIST_SERVICES.includes(channel),
};

/**
 * What all windows share. The same onLoadFailure serves each of them and tells them apart by the
 * name it is given.
 */
export interface WindowParts {
    timing: StartupTiming;
    menu: MenuItem[];
    shutdown: Shutdown;
    onLoadFailure: LoadFailureListener;
}

/** Creates the windows; those of the start stand in the program's state from then on. */
export class Windows {
    constructor(
        private readonly program: Program,
        private readonly parts: WindowParts,
    ) {}

    async CreateSplash(): Promise<void> {
        const { shell, state, folder } = this.program;
        // The tips are looked up relative to the program's folder, one level up and then under
        // src. An empty list would leave nothing to choose from, hence the fallback below.
        let tips = loadSplashTips(join(folder, '..', 'src', 'Splashscreen', 'tips.json'));
        if (tips.length === 0) {
            logger.warn('No splash tips loaded from file. Falling back to built-in startup tip.');
            tips = [FALLBACK_TIP];
        }
        // A copy, so that the tip does not end up in the shared settings.
        const settings = { ...splashScreenSettings, query: { tip: selectRandomSplashTip(tips) } };
        const window = await this.createWorker('splashScreen', settings, options => shell.createWindow(options));
        // The reference goes when the window closes, so that code reading the state does not
        // address a closed window.
        state.windows.splash = window.once('closed', () => {
            logger.debug('splashScreen.closed');
            state.windows.splash = undefined;
        });
    }

    /** The hidden process that runs the protocol stack. It ends with the program alone. */
    async CreateBACnetClient(): Promise<void> {
        const { shell, state, folder } = this.program;
        const script = join(folder, 'BACnetClient.js');
        // The page given here only reaches the log line in createWorker: the opening function
        // takes just the name and uses the script directly.
        state.windows.client = await this.createWorker('bacnetClient', { page: script }, async ({ name }) =>
            shell.createNodeWindow(name, script),
        );
    }

    async CreateFrontend(): Promise<void> {
        const { shell, state } = this.program;
        const { menu, shutdown } = this.parts;
        // Set before the window opens, as the frontend's settings ask for a menu bar.
        shell.setMenu(menu);
        const window = await this.createPage('frontend', frontendSettings, FRONTEND_DEV_SERVER_URL);
        state.windows.frontend = window;
        // The window may not close by itself: the request is refused first, and CloseApplication
        // then runs with the window still there.
        window.on('closeRequested', request => {
            request.refuse();
            logger.debug('Frontend window on close');
            void shutdown.CloseApplication();
        });
        // A window whose page has crashed, or was never touched, closes without asking. When the browser has ended, a box says so.
        window.on('closed', () => setImmediate(() => state.hasFailed || void shutdown.CloseApplication()));
        OfferToCloseHungWindow(this.program, window, shutdown);
        // An address the window refused to go to is offered to OpenExternalIfSafe instead. The
        // catch turns a rejection into a message for the user; without it the rejection would go
        // unhandled.
        window.on('navigationRefused', address => {
            logger.debug(`frontend.will-navigate target=${address} current=${window.address}`);
            OpenExternalIfSafe(address, 'frontend will-navigate').catch((error: Error) =>
                NotifyUser(state, 'frontend will-navigate', { type: 'danger', message: error.message }),
            );
        });
    }

    /**
     * The caller has to keep the window, since nothing is written to the state here.
     */
    CreateMonitorList(): Promise<AppWindow> {
        return this.createPage('monitorList', monitorListWindowSettings, MONITOR_LIST_DEV_SERVER_URL);
    }

    /** A window whose page talks to the program. */
    private async createPage(name: string, given: WindowSettings, devServer: string): Promise<AppWindow> {
        const { shell, folder } = this.program;
        const bridge = join(folder, 'scripts', 'FrontendBridge.js');
        // The later entries override the given settings. In development the page is undefined, so
        // the window opens without one and the server's address is loaded into it afterwards.
        const settings = { ...given, bridge, page: IS_DEV ? undefined : given.page, watchRequests: IS_DEV };
        const window = await this.createWorker(name, settings, options => shell.createWindow(options));
        // Not awaited: the caller gets the window while its page may still be loading.
        if (IS_DEV) void LoadDevServerURL(name, window, devServer);
        else logger.debug(`Loading ${name} from ${given.page}`);
        return window;
    }

    /**
     * Takes the opening step as a function, so that page windows and the Node process share the
     * same marks, listeners and error handling.
     */
    private async createWorker(
        name: string,
        settings: WindowSettings,
        open: (options: WindowOptions) => Promise<AppWindow>,
    ): Promise<AppWindow> {
        const { timing, shutdown, onLoadFailure } = this.parts;
        timing.MarkWindowTiming(name, 'create-start');
        // JSON leaves out functions and undefined values, so neither the channels test nor a page
        // missing in development shows up in this line.
        logger.info(`Creating worker window: ${name} ${JSON.stringify(settings)}`);
        // A failure during shutdown is not logged as an error, but it is thrown on in either case,
        // so nothing below runs without a window.
        const window = await open({ name, ...settings }).catch((error: Error) => {
            if (!this.program.state.isApplicationClosing) logger.error(`Failed to create ${name} window: ${error.message}`);
            throw error;
        });
        // No await stands between the opening and these listeners, so events that arrive in a
        // later turn find them attached.
        timing.AttachWindowStartupTiming(name, window, onLoadFailure);
        HardenWindow(window);
        // Passed as a function, so DescribeCut is not evaluated while the window is being created.
        // Windows other than the frontend add no text.
        ReportRendererCrash(this.program, window, () => (name === 'frontend' ? shutdown.DescribeCut() : ''));
        if (IS_DEV) LogRendererConsoleProblems(name, window);
        timing.MarkWindowTiming(name, 'load-initiated');
        window.once('readyToShow', () => logger.debug(`${name}.ready-to-show`));
        return window;
    }
}
