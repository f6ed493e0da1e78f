import type { AppWindow, DesktopShell } from '../Platform/Shell';

/** The main process's end of the channels. */
export type ChannelEndpoint = Pick<DesktopShell, 'listen' | 'unlisten' | 'handle'>;

/** The windows that the broker carries messages between. */
export interface BrokerWindows {
    frontend?: AppWindow;
    bacnetClient?: AppWindow;
    monitorListWindow?: AppWindow;
    referenceGuide?: AppWindow;
}
