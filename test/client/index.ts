/**
 * The whole client window in the test's own process: the real stack, queue, actions and own device, on a wire in memory with
 * played devices, in virtual time. The test stands where the broker and the main window do.
 *
 *     const client = await StartTestClient([{ instance: 7, objects: [...] }]);
 *     const { results, replies } = await client.ask(action, { networkKey: client.keyOf(7), properties });
 */
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { BrindorConfiguration } from '../../src/BACnetClient/config/BrindorConfiguration';
import type { ClientOptions } from '../../src/BACnetClient/runtime/CreateClient';
import { CreateClient } from '../../src/BACnetClient/runtime/CreateClient';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { GetAdapterByName } from '../../src/Common/Host/GetAdapters';
import { ConsoleLogOutput, SetUpLogger } from '../../src/Common/Host/Logger';
import type { Given, Hears, Sends } from '../../src/Common/Link';
import type { LogRecord } from '../../src/Common/Logger';
import type {
    ActivityLogMessage,
    BACnetErrorNotice,
    PublishedReply,
    ReceivedPacketAsJSON,
} from '../../src/Common/Records/Replies';
import { CreateReplyReceipts, RestoreTree, UnpackReply } from '../../src/Common/Records/Replies';
import { MergeSettings } from '../../src/Common/Settings';
import type { Task, TaskParameters } from '../../src/Common/Tasks';
import { CreateBACnetStack } from '../../src/Platform/BACnetStack';
import { decodeFrame } from '../../src/Platform/BACnetStack/DecodeFrame';
import { Endpoint } from '../../src/Platform/Shell/Endpoint';
import type { DeviceDescription, PlayedDevice } from '../site';
import { MemoryWire, Site } from '../site';
import { MemoryAdapter } from './MemoryAdapter';

export const OWN_INSTANCE = 4001;
export const OWN_ADDRESS = '10.47.0.2:47808';
export const APDU_TIMEOUT_SECONDS = 3;

type Sent = Sends<'bacnetClient'>;
type Heard = Hears<'bacnetClient'>;

export interface TestClientOptions extends Partial<Omit<ClientOptions, 'link' | 'adapters'>> {
    /** Of other links than BACnet/IP. */
    adapters?: ClientOptions['adapters'];
}

/** Made, but not started: for tests of the start itself. Everything ends with the test. */
export async function CreateTestClient(devices: DeviceDescription[] = [], options: TestClientOptions = {}) {
    vi.useFakeTimers({
        toFake: [
            'setTimeout',
            'clearTimeout',
            'setInterval',
            'clearInterval',
            'setImmediate',
            'clearImmediate',
            'Date',
            'performance',
        ],
    });
    const log: LogRecord[] = [];
    SetUpLogger({ write: record => void log.push(record), close: () => Promise.resolve() });
    const wire = new MemoryWire();
    const site = await new Site(devices).open(wire);
    const adapter = new MemoryAdapter(wire, OWN_ADDRESS);

    const messages: { channel: string; payload: unknown }[] = [];
    const page = {
        replies: [] as ReceivedPacketAsJSON[],
        activity: [] as ActivityLogMessage[],
        /** While this is set the page reports no reply as applied. */
        isStanding: false,
        /** Hears every message, where a real page stands behind the test. */
        onMessage: undefined as ((channel: string, payload: unknown) => void) | undefined,
    };
    const link = new Endpoint({
        post(text) {
            const { c: channel, p: payload } = JSON.parse(text) as { c: string; p: unknown };
            messages.push({ channel, payload });
            page.onMessage?.(channel, payload);
            const isActivity = channel === BrokerNames.EVENT_BROKER_ACTIVITY_LOG_MESSAGE;
            const isReply = channel === BrokerNames.EVENT_BROKER_RECEIVED_PACKET_AS_JSON;
            if (isActivity || isReply) RestoreTree(payload as PublishedReply, decodeFrame);
            if (isActivity) page.activity.push(payload as ActivityLogMessage);
            if (!isReply) return true;
            const { activity, received, sequence } = UnpackReply(payload as PublishedReply);
            page.activity.push(activity);
            page.replies.push(received);
            if (!page.isStanding) queueMicrotask(() => applied(sequence));
            return true;
        },
    });
    /** A message as the broker hands it to the client. */
    const tell = <C extends keyof Heard>(channel: C, ...[payload]: Given<Heard[C]>) =>
        link.take(JSON.stringify({ c: channel, p: payload }));
    /** All that the client has sent on a channel, oldest first. */
    const sent = <C extends keyof Sent>(channel: C) =>
        messages.filter(each => each.channel === channel).map(({ payload }) => payload as Sent[C]);
    const run = (ms = 50) => vi.advanceTimersByTimeAsync(ms);

    let secondsAsleep = 0;

    const settings = MergeSettings({ apduTimeout: APDU_TIMEOUT_SECONDS });
    const folder = mkdtempSync(join(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR!, 'client-'));
    const configurationPath = join(folder, 'brindor.json');
    const client = CreateClient({
        stack: CreateBACnetStack(),
        settings: { settings, load: () => true },
        configuration: new BrindorConfiguration(configurationPath),
        getAdapter: () => GetAdapterByName('unbound'),
        uptime: () => performance.now() / 1000 + secondsAsleep,
        ...options,
        link,
        adapters: { BACnetIP: adapter, ...options.adapters },
    });
    const applied = CreateReplyReceipts(report => tell(BrokerNames.EVENT_BACNET_CLIENT_REPLIES_APPLIED, report));
    onTestFinished(() => {
        site.close();
        vi.clearAllTimers();
        vi.useRealTimers();
        SetUpLogger(ConsoleLogOutput);
    });

    const push = (action: Task['action'], parameters: TaskParameters) =>
        tell(BrokerNames.EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH, { action, parameters });
    const notices = () => sent(BrokerNames.EVENT_BROKER_SEND_BACNET_ERROR) as BACnetErrorNotice[];
    /** What the page has heard of one request so far. */
    const outcomeOf = (requestId: string) => ({
        results: sent(BrokerNames.EVENT_BROKER_COMMAND_RESULT).filter(result => result.requestId === requestId),
        replies: page.activity.filter(message => message.requestId === requestId).map(({ payload }) => payload.BACnetPacket),
        notices: notices().filter(notice => notice.requestData.parameters?._meta?.requestId === requestId),
    });
    let requests = 0;

    return {
        ...client,
        site,
        wire,
        adapter,
        page,
        settings,
        configurationPath,
        messages,
        tell,
        sent,
        push,
        notices,
        outcomeOf,
        /** Lets virtual time pass. */
        run,
        /** The computer sleeps, and neither the program's clocks nor its timers notice, as on Linux. */
        sleep: (seconds = 3600) => void (secondsAsleep += seconds),
        /** The adapter has no address for so long; `meanwhile` comes right before it is back. */
        away: (seconds: number, meanwhile?: () => unknown) =>
            adapter.lose(async isLong => {
                await run(Math.min(seconds, 30) * 1000);
                if (seconds > 30) {
                    isLong();
                    await run((seconds - 30) * 1000);
                }
                await meanwhile?.();
            }),
        /** To BACnet/IP, also from there. */
        async connect() {
            const connected = () => sent(BrokerNames.EVENT_BROKER_BACNET_CLIENT_NETWORK_CONNECTED).length;
            const before = connected();
            tell(BrokerNames.EVENT_BACNET_CLIENT_NETWORK_CONNECT, {
                action: BrokerNames.EVENT_BACNET_CLIENT_NETWORK_CONNECT,
                parameters: { BACnetIP: { enabled: true, adapter: 'unbound', udp_port: 47808 } },
            });
            await vi.waitUntil(() => connected() > before, { timeout: 20_000, interval: 5 });
        },
        /** Pushes a task with a request id, and answers what has come of it after so long. */
        async ask(action: Task['action'], parameters: TaskParameters, ms?: number) {
            const _meta = { requestId: `request-${++requests}`, ...parameters._meta };
            push(action, { ...parameters, _meta });
            await run(ms);
            return outcomeOf(_meta.requestId);
        },
        /** The network key of a played device. */
        keyOf(instance: number): string {
            const { station, behind } = site.device(instance);
            const address = Buffer.from(behind?.address ?? [])
                .toString('hex')
                .toUpperCase();
            return `/IP/${station.address}/${behind?.network ?? 0}/${address}/${instance}`;
        },
        /** The lines logged so far; under test only errors are, unless LOG_LEVEL says otherwise. */
        logged: () => log.map(({ line }) => line),
    };
}

/** Started, with a device instance of its own, and connected. What that took is forgotten. */
export async function StartTestClient(devices?: DeviceDescription[], options?: TestClientOptions) {
    const client = await CreateTestClient(devices, options);
    await client.StartClient();
    client.tell(BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_SET_IDENTITY, { instance: OWN_INSTANCE });
    await client.connect();
    // its own I-Am, when nobody has answered to its instance
    await client.run(3200);
    for (const list of [client.messages, client.page.activity, client.page.replies, client.adapter.sent]) list.length = 0;
    client.site.forget();
    return client;
}

export type TestClient = Awaited<ReturnType<typeof StartTestClient>>;

/**
 * Waits until the device has fallen silent, and joins another network or wakes up on it, where there is another one at its
 * address. Answers the services that are sent there, but for those by which our own device asks for its number and announces it.
 */
export async function MoveOn(
    client: TestClient,
    { traits }: PlayedDevice,
    by: 'connect' | 'sleep' = 'connect',
): Promise<string[]> {
    while (!traits.silent) await client.run(10);
    await client[by]();
    client.site.forget();
    Object.assign(traits, { silent: false, before: undefined });
    await client.run(60_000);
    const sent = client.site.asked().map(({ service }) => service);
    return sent.filter(service => service !== 'whoIs' && service !== 'iAm');
}
