import type { Broker } from '../../Broker/Broker';
import { BrokerNames } from '../../Common/BrokerNames';
import { loggerObj } from '../../Common/Host/Logger';
import { SendToWindow } from '../../Common/Link';
import { messageOf } from '../../Common/Unknown';
import type { AppWindow } from '../../Platform/Shell';
import type { Program } from '../Program';
import type { MonitorListOpener } from '../Services';
import { ComputeMonitorListBounds } from './Placement';

const logger = loggerObj.child({ label: 'Main' });

/** The main window's own start comes first. */
export const MONITOR_LIST_BACKGROUND_PRELOAD_DELAY_MS = 3000;

export interface MonitorListParts {
    /** A hidden window that loads the page. */
    create(): Promise<AppWindow>;
    broker: Pick<Broker, 'SetWindows' | 'OpenMonitorListWindow'>;
}

/** The monitor list's window. Closing only hides it, so that its graphs last until the program ends. */
export class MonitorListWindow implements MonitorListOpener {
    private window?: Promise<AppWindow>;
    private placement?: Promise<void>;
    /** Its page listens. */
    private isReady = false;
    /** The main window has been told to feed it. */
    private isOpen = false;
    private pendingOpen?: { background: boolean };

    constructor(
        private readonly program: Program,
        private readonly parts: MonitorListParts,
    ) {
        program.shell.listen(BrokerNames.EVENT_MAIN_WINDOW_READY, (_, name) => this.takeReadyName(name));
        program.shell.listen(BrokerNames.EVENT_MONITOR_LIST_CLOSE_WINDOW, from => this.hide(from));
    }

    async RequestOpenMonitorListWindow({ background = false } = {}): Promise<void> {
        // Once a request has asked for the focus, a later one doesn't take that back.
        this.pendingOpen = { background: background && (this.pendingOpen?.background ?? true) };
        const window = await this.EnsureMonitorListWindow();
        await (this.placement ??= this.PlaceMonitorListWindowOnce(window));
        if (window.crashed) await window.load();
        if (!this.pendingOpen) return;
        if (this.isReady) return this.openPending();
        await window.show({ focus: !this.pendingOpen.background });
        await window.raise();
    }

    /** Has the page loaded before anybody waits for it. */
    ScheduleMonitorListBackgroundPreload(): void {
        setTimeout(() => {
            if (this.program.state.isApplicationClosing)
                return logger.debug('Skipping monitor list background preload during shutdown');
            if (this.window) return logger.debug('Skipping monitor list background preload; window already created');
            this.EnsureMonitorListWindow().then(
                () => logger.info('Monitor list window background preload started'),
                error =>
                    this.program.state.isApplicationClosing ||
                    logger.error(`Failed monitor list background preload: ${messageOf(error)}`),
            );
        }, MONITOR_LIST_BACKGROUND_PRELOAD_DELAY_MS).unref();
    }

    private EnsureMonitorListWindow(): Promise<AppWindow> {
        return (this.window ??= this.parts.create().then(
            window => this.adopt(window),
            error => {
                this.window = this.pendingOpen = undefined;
                throw error;
            },
        ));
    }

    private adopt(window: AppWindow): AppWindow {
        this.setWindow(window);
        window.on('closeRequested', request => {
            request.refuse();
            this.hide(window);
        });
        window.on('pageGone', () => {
            this.isReady = false;
            // Once it has been loaded again it goes on.
            if (this.isOpen) this.pendingOpen ??= { background: true };
            this.stopFeeding();
        });
        // a window whose page has crashed closes without asking
        return window.once('closed', () => {
            this.window = this.placement = this.pendingOpen = undefined;
            this.isReady = false;
            this.setWindow(undefined);
            this.stopFeeding();
        });
    }

    private setWindow(monitorListWindow: AppWindow | undefined): void {
        const { windows } = this.program.state;
        windows.monitorList = monitorListWindow;
        this.parts.broker.SetWindows({ frontend: windows.frontend, bacnetClient: windows.client, monitorListWindow });
    }

    private async PlaceMonitorListWindowOnce(window: AppWindow): Promise<void> {
        const { shell, state } = this.program;
        try {
            const frontendBounds = await state.windows.frontend?.bounds();
            const bounds = ComputeMonitorListBounds((await shell.displayOf(frontendBounds)).workArea, frontendBounds);
            await window.setBounds(bounds);
            logger.debug(`Monitor list window placed at ${JSON.stringify(bounds)}`);
        } catch (error) {
            logger.warn(`Could not place the monitor list window: ${messageOf(error)}`);
        }
    }

    private takeReadyName(name: unknown): void {
        if (name === 'monitorList') this.isReady = true;
        // Either page knows nothing of the other when it has been loaded again.
        if (this.isOpen) this.tellFrontend(BrokerNames.EVENT_MONITOR_LIST_OPEN_WINDOW);
        if (this.isReady) void this.placement?.then(() => this.openPending());
    }

    private async openPending(): Promise<void> {
        const options = this.pendingOpen;
        if (!options) return;
        this.pendingOpen = undefined;
        this.isOpen = true;
        await this.parts.broker.OpenMonitorListWindow(options);
    }

    private hide(window: AppWindow): void {
        logger.debug('monitorList:close:window');
        this.pendingOpen = undefined;
        this.stopFeeding();
        window.hide().catch(error => logger.warn(`Could not hide the monitor list window: ${messageOf(error)}`));
    }

    private stopFeeding(): void {
        this.isOpen = false;
        this.tellFrontend(BrokerNames.EVENT_MONITOR_LIST_CLOSE_WINDOW);
    }

    private tellFrontend(channel: 'monitorList:OpenWindow' | 'monitorList:CloseWindow'): void {
        const { windows, isApplicationClosing } = this.program.state;
        if (!isApplicationClosing) SendToWindow(windows.frontend, channel);
    }
}
