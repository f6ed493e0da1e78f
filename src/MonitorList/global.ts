/** All that the monitor list's page reaches of the program around it. */
import { CreateEnumerations } from '../Common/BACnetEnumerations';
import { BrokerNames } from '../Common/BrokerNames';
import type { Link } from '../Common/Link';
import { CreateLogger, IpcLogTransport } from '../Common/Logger';
import type { FileQuestion } from '../Common/Records/MainProcess';
import { defaultBACnetEnumerations } from '../Enumerations/NameTables';
import { PageServiceChannel, type PageStart } from '../PageServices/Contracts';

/**
 * `send` does not wait for an answer, `invoke` promises one, and `invokeSync` holds the page until
 * it has one.
 */
interface Host {
    send(channel: string, payload?: unknown): boolean;
    invoke(channel: string, payload?: unknown): Promise<unknown>;
    invokeSync(channel: string): unknown;
}

/** The script before the page leaves it there. */
const host = () => (globalThis as { MessageChannels?: Host }).MessageChannels;
/**
 * Asked once, while the module loads, because the logger and the names below are built from it.
 * Without a host it stays undefined, and the defaults apply.
 */
const start = host()?.invokeSync(PageServiceChannel('Start')) as PageStart | undefined;

/**
 * The cast hides that the host may be absent: the module loads without one, but sending through
 * this then throws.
 */
export const Channels = () => host() as unknown as Link<'monitorListWindow'>;

/**
 * Without a host, log lines are dropped instead of throwing.
 */
const log = IpcLogTransport((channel, line) => host()?.send(channel, line));
export const Logger = CreateLogger(start?.logLevel, log.write).child({ label: 'MonitorListWindow' });

/**
 * The names sent at the start replace the default tables as a whole; the two are not merged here.
 */
export const BACnetEnumerations = CreateEnumerations(() => start?.enumerations ?? defaultBACnetEnumerations);
Object.assign(globalThis, { BACnetEnumerations }); // where the shared value text looks for the user's names

/**
 * This and the senders below only pass a message on; what comes of it is not reported back to the
 * caller.
 */
export const WindowReady = () => Channels().send(BrokerNames.EVENT_MAIN_WINDOW_READY, 'monitorList');
export const CloseWindow = () => Channels().send(BrokerNames.EVENT_MONITOR_LIST_CLOSE_WINDOW);
export const OnRemoveItem = (networkKey: string) => Channels().send(BrokerNames.EVENT_MONITOR_LIST_REMOVE_ITEM, networkKey);
export const SendClearList = () => Channels().send(BrokerNames.EVENT_BROKER_MONITOR_LIST_CLEAR);
export const SendRefreshList = () => Channels().send(BrokerNames.EVENT_BROKER_MONITOR_LIST_REFRESH);
export const NavigateToObject = (key: string) => Channels().send(BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_OBJECT, key);
export const NavigateToDevice = (key: string) => Channels().send(BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_DEVICE, key);
/** One of the main window's. */
export const OpenDialog = (address: string) => Channels().send(BrokerNames.EVENT_MAIN_OPEN_DIALOG, address);

export const PushToCloud = {
    // The only one of the three that answers; the other two send and return at once.
    GetState: () => Channels().invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_GET_STATE),
    ToggleKey: (networkKey: string, enabled: boolean) =>
        Channels().send(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_TOGGLE_KEY, { networkKey, enabled }),
    OpenCloudSite: () => Channels().send(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_OPEN_CLOUD_SITE),
};

/** Answers the path written; the empty text when the user has cancelled. */
export async function SaveTextFile(options: FileQuestion, content: string): Promise<string> {
    // The main process asks for the path first, and nothing is written until there is one.
    const path = await Channels().invoke(BrokerNames.EVENT_MAIN_SAVE_FILE, options);
    // Awaited, so a caller that receives a path knows that the write call has finished; if it
    // fails, the promise rejects and no path is returned.
    if (path) await host()?.invoke(PageServiceChannel('WriteTextFile'), { path, content });
    return path;
}
