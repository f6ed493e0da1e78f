/*
 * Holds the page's one connection to the program and puts typed requests on top of it. The order
 * of the module matters: the channels found in the global object are wrapped and set first, then
 * the start record is asked for over them, and the logger takes its level from that record. Ask
 * and AskNow turn a service's name into its channel, and the other bridge modules go through them
 * or through Host.
 */
import { CreateLogger, IpcLogTransport, IsLogged } from '../../Common/Logger';
import type { LogLevel } from '../../Common/LogLine';
import { PageServiceChannel, type PageServiceName, type PageServices } from '../../PageServices/Contracts';
import { WithInboundActivity } from './PublishedReplies';
import { WithStoppedClient } from './StoppedClient';

/** The page's untyped end of the channels, as the script before the page leaves it in the window. */
export interface HostChannels {
    send(channel: string, payload?: unknown): boolean;
    invoke(channel: string, payload?: unknown): Promise<unknown>;
    invokeSync(channel: string, payload?: unknown): unknown;
    on(channel: string, listener: (payload: never) => void): () => void;
    off(channel: string, listener: (payload: never) => void): void;
}

let channels: HostChannels | undefined;

export const HasHost = (): boolean => channels !== undefined;
/**
 * Both wrappers subscribe here at once, ahead of whatever the page subscribes through the wrapped
 * host.
 */
export const SetHost = (host: HostChannels): void => void (channels = WithStoppedClient(WithInboundActivity(host)));

const { MessageChannels: given } = globalThis as { MessageChannels?: HostChannels };
if (given) SetHost(given);

export function Host(): HostChannels {
    if (!channels) throw new Error('The window has no connection to the program.');
    return channels;
}

/**
 * The names of services that answer without a promise: the others become never, which the lookup
 * drops. So AskNow and Ask each refuse the other's names when compiled.
 */
type Waited = { [N in PageServiceName]: ReturnType<PageServices[N]> extends Promise<unknown> ? never : N }[PageServiceName];

/** Blocks the page until the answer is there. */
export const AskNow = <N extends Waited>(name: N, ...[sent]: Parameters<PageServices[N]>) =>
    Host().invokeSync(PageServiceChannel(name), sent) as ReturnType<PageServices[N]>;

export const Ask = <N extends Exclude<PageServiceName, Waited>>(name: N, ...[sent]: Parameters<PageServices[N]>) =>
    Host().invoke(PageServiceChannel(name), sent) as ReturnType<PageServices[N]>;

/**
 * Asked once, as the module loads. Where no host is there by then it stays undefined, even if
 * SetHost is called later.
 */
export const pageStart = HasHost() ? AskNow('Start') : undefined;

/**
 * Looks up the channels for each line, so a host set later gets the lines too; without one they
 * are dropped.
 */
const log = IpcLogTransport((channel, line) => channels?.send(channel, line));
export const logger = CreateLogger(pageStart?.logLevel, log.write).child({ label: 'Frontend' });

/** For lines that cost something to put together. */
export const IsLogging = (level: LogLevel): boolean => IsLogged(level, pageStart?.logLevel);
