/*
 * Stands in for the program around the page, so that tests run the real bridge modules against
 * memory. Messages the page sends are recorded, its requests go to a handler looked up by channel,
 * and `deliver` plays a message coming in. Payloads are copied through JSON on the way, as between
 * processes. The handlers have to be served before the host is set up, because the setup asks for
 * settings and lists straight away.
 */
import { MaySend, type Answers, type Asks, type Given, type Hears, type Sends } from '../../Common/Link';
import { LOG_FORWARD_CHANNEL } from '../../Common/LogLine';
import type { AdapterMap } from '../../Common/Records/Adapters';
import { BuildDefaultSettings } from '../../Common/Records/MonitorList';
import type { SerialPortInfo } from '../../Common/Records/SerialPorts';
import { MergeSettings, type SettingsRecord } from '../../Common/Settings';
import { PageServiceChannel, type PageServiceName, type PageServices } from '../../PageServices/Contracts';
import { SetUpBridge } from '.';
import { SetHost } from './Host';

type Handler = (payload: never) => unknown;

/** What crosses a process border is JSON. */
const copy = <T>(payload: T): T => (payload === undefined ? payload : (JSON.parse(JSON.stringify(payload)) as T));

/** Gives the page of a test a fresh host in memory. `settings` is what the settings file holds. */
export function FakeBridge({
    settings = {},
    adapters = {},
    serialPorts = [],
    testSequences = [],
}: { settings?: object; adapters?: AdapterMap; serialPorts?: SerialPortInfo[]; testSequences?: readonly unknown[] } = {}) {
    const listeners = new Map<string, Set<Handler>>();
    const handlers = new Map<string, Handler>();
    // Holds the page to the channels that the link's routes allow it.
    const maySend = MaySend('frontend');

    const host = {
        /** All that the page has sent, in order, but for its log. */
        messages: [] as { channel: string; payload: unknown }[],
        log: [] as string[],
        savedSettings: MergeSettings(settings),
        saves: 0,
        savedMonitorList: BuildDefaultSettings(),
        savedTestSequences: testSequences,
        /** Takes the page's messages, where a test plays the other side. */
        onSend: undefined as ((channel: string, payload: unknown) => void) | undefined,

        // The payloads sent on one channel, oldest first.
        sent: <C extends keyof Sends<'frontend'>>(channel: C) =>
            host.messages.filter(message => message.channel === channel).map(({ payload }) => payload as Sends<'frontend'>[C]),
        deliver<C extends keyof Hears<'frontend'>>(channel: C, ...[payload]: Given<Hears<'frontend'>[C]>): void {
            // One copy for all listeners of the channel: what one of them changes in it, the next
            // one sees.
            const arrived = copy(payload);
            // Goes through a copy of the set, so a listener may take itself off, or add another,
            // during the delivery.
            for (const listener of [...(listeners.get(channel) ?? [])]) listener(arrived as never);
        },
        answer<C extends keyof Asks<'frontend'>>(
            channel: C,
            handler: (payload: Asks<'frontend'>[C]) => Answers[C] | Promise<Answers[C]>,
        ): void {
            handlers.set(channel, handler);
        },
        // A later call for the same name replaces the handler, so a test can override the defaults
        // below after FakeBridge has returned.
        serve<N extends PageServiceName>(name: N, service: PageServices[N]): void {
            handlers.set(PageServiceChannel(name), service);
        },
    };

    host.serve('LoadSettings', () => ({ ok: true, settings: host.savedSettings }));
    host.serve('SaveSettings', (saved: SettingsRecord) => {
        host.savedSettings = saved;
        host.saves++;
        return true;
    });
    host.serve('LoadTestSequences', () => ({ sequences: host.savedTestSequences }));
    // Stores and answers in one expression: the assigned list is an object, hence true even when
    // empty.
    host.serve('SaveTestSequences', saved => Boolean((host.savedTestSequences = saved)));
    host.serve('LoadMonitorList', () => ({ settings: host.savedMonitorList }));
    host.serve('SaveMonitorList', saved => Boolean((host.savedMonitorList = saved)));
    host.serve('ListAdapters', async () => adapters);
    host.serve('ListSerialPorts', async () => serialPorts);

    function ask(channel: string, payload: unknown): unknown {
        const handler = handlers.get(channel);
        // The page gets this as a rejected promise from `invoke`, but as a thrown error from
        // `invokeSync`.
        if (!handler) throw new Error(`Nobody answers requests on "${channel}"`);
        return handler(copy(payload) as never);
    }
    const off = (channel: string, listener: Handler) => void listeners.get(channel)?.delete(listener);

    SetHost({
        send(channel, payload) {
            if (!maySend(channel)) throw new Error(`The main window may not send on "${channel}"`);
            // Log lines are kept apart from the messages, so a test can compare `messages` without
            // them. The push gives the new length, at least 1, so the answer is true.
            if (channel === LOG_FORWARD_CHANNEL) return host.log.push((payload as { line: string }).line) > 0;
            host.messages.push({ channel, payload: copy(payload) });
            // A second copy: what the test does with its payload can't alter the recorded one.
            host.onSend?.(channel, copy(payload));
            return true;
        },
        // Copied both ways: `ask` copies the request, this the answer, so page and test share no
        // objects.
        invoke: async (channel, payload) => copy(await ask(channel, payload)),
        invokeSync: (channel, payload) => copy(ask(channel, payload)),
        on(channel, listener) {
            // A set: the same listener added twice to a channel is called once, and one `off`
            // removes it.
            listeners.set(channel, (listeners.get(channel) ?? new Set<Handler>()).add(listener));
            return () => off(channel, listener);
        },
        off,
    });
    // On return the settings are loaded, but the adapters and serial ports arrive only after the
    // test has awaited something.
    SetUpBridge();
    return host;
}

export type FakeHost = ReturnType<typeof FakeBridge>;
