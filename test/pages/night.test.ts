// @vitest-environment happy-dom
import { mkdtempSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { linkTypes } from '../../src/BACnetClient/networking/core/PcapFormat';
import { PcapSessionRecorder } from '../../src/BACnetClient/networking/core/PcapSessionRecorder';
import { Broker } from '../../src/Broker/Broker';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { Stats } from '../../src/Common/Host/Stats';
import { EventNames } from '../../src/Frontend/bridge';
import { StartLogs } from '../../src/Frontend/Components/Logs/StartLogs';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import { useMonitorListWatchersStore } from '../../src/Frontend/stores/monitorStore';
import { Secrets } from '../../src/Platform/Shell';
import { CloudApi } from '../../src/PushToCloud/CloudApi';
import { PushToCloud } from '../../src/PushToCloud/PushToCloud';
import { FakeShell, FakeWindow } from '../fakes/Desktop';
import { NoteHoldings } from '../Holdings';
import { Campus } from '../site';
import { StartMainData } from './MainData';

const HOUR_MS = 3_600_000;

// Frames and tasks wake the client by themselves: left alone it needn't look for them 200 times a second.
vi.mock(import('../../src/BACnetClient/contracts/BACnetConstants'), async load => {
    // Vitest hoists this mock above the imports, so the client sees the longer intervals from the
    // start. Over eight virtual hours a loop then turns about 28,800 times, where 200 turns a
    // second would make 5.76 million.
    const { BACnetConstants: constants } = await load();
    const seldom = { BACNET_CLIENT_LOOP_INTERVAL: 1000, DO_ACTIONS_LOOP_INTERVAL: 1000 };
    return { BACnetConstants: { ...constants, ...seldom } as unknown as typeof constants };
});

/**
 * Taken while the module loads, before fake timers can replace it. `pass` needs a real turn of the
 * event loop, which a faked setImmediate wouldn't give.
 */
const { setImmediate: soon } = globalThis;
const heapMB = () => process.memoryUsage().heapUsed / 1e6;

/** Lets virtual time pass; between two timers only as much real time as promises and files need. */
async function pass(ms: number): Promise<void> {
    // The virtual clock moves from timer to timer, so the end may be overshot by the gap to the
    // next one. At least one timer must be pending, or the clock stands still and the loop doesn't
    // end.
    const end = Date.now() + ms;
    while (Date.now() < end) {
        vi.advanceTimersToNextTimer();
        await new Promise<void>(resolve => void soon(resolve));
    }
}

/** The client window, the broker, the main window's data and the cloud push in one process, on played devices. */
async function start() {
    const data = await StartMainData(Campus({ devices: 3, objects: 10 }), { network: { BACnetIP: { enabled: true } } });
    const { client, host } = data;
    StartLogs();
    // The environment variable must be set, as `join` throws on undefined. The random suffix keeps
    // the files of two runs apart.
    const folder = mkdtempSync(join(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR!, 'night-'));

    // Both methods are replaced on the prototype, which reaches a CloudApi that PushToCloud
    // creates for itself.
    const upload = vi.spyOn(CloudApi.prototype, 'UploadValues').mockResolvedValue(200);
    vi.spyOn(CloudApi.prototype, 'RegisterSite').mockResolvedValue({ siteId: 'plant', token: 'token' });
    const places = { file: join(folder, 'push.json'), apiBaseUrl: '', siteBaseUrl: '', registrationSecret: 'secret' };
    const cloudPush = new PushToCloud(async () => new Secrets(Buffer.alloc(32, 'a')), places);

    const shell = new FakeShell();
    const broker = new Broker(shell, { stats: new Stats(), cloudPush });
    const [frontend, clientWindow] = [new FakeWindow('frontend'), new FakeWindow('bacnetClient')];
    // The broker gets its windows before the client reports ready, so that whatever it sends in
    // reply has somewhere to go.
    broker.SetWindows({ frontend, bacnetClient: clientWindow });
    shell.deliver(clientWindow, BrokerNames.EVENT_BACNET_CLIENT_READY);
    const { tell } = client as { tell(channel: string, payload: unknown): void };
    const { deliver } = host as { deliver(channel: string, payload: unknown): void };
    // These four handlers close the circle. What a page sends enters the shell as coming from its
    // window, the broker handles it, and what the broker sends to a window is handed to the page
    // behind it.
    host.onSend = (channel, payload) => shell.deliver(frontend, channel, payload);
    client.page.onMessage = (channel, payload) => shell.deliver(clientWindow, channel, payload);
    frontend.onMessage = ({ channel, payload }) => deliver(channel, payload);
    clientWindow.onMessage = ({ channel, payload }) => tell(channel, payload);

    const recorder = new PcapSessionRecorder(linkTypes.rawIp);
    const capture = join(folder, 'session.pcap');
    recorder.configure({ enabled: true, filePath: capture });
    client.adapter.onFrame = frame => recorder.recordPacket(frame);
    onTestFinished(async () => {
        cloudPush.SetEnabled(false);
        vi.restoreAllMocks();
        await recorder.close();
    });

    return {
        ...data,
        cloudPush,
        upload,
        captured: () => statSync(capture).size,
        /** What the test itself has noted. */
        forget() {
            // The arrays are emptied in place because the fakes go on writing to them. Left to
            // grow, the test's own records would look like a leak. `mockClear` drops the noted
            // calls and keeps the mocked answer.
            const { messages, page, adapter, site } = client;
            for (const list of [messages, page.activity, page.replies, adapter.sent, host.messages, host.log]) list.length = 0;
            for (const window of [frontend, clientWindow]) window.sent.length = 0;
            site.forget();
            upload.mockClear();
        },
    };
}

it('holds no more after a night of polls, subscriptions, alarms, a capture and uploads than after its first two hours', async () => {
    const { client, host, cloudPush, upload, captured, scan, forget } = await start();
    const { site, tell } = client;
    for (const [index, template] of ['hvac-control', 'alarms-and-events'].entries())
        tell(BrokerNames.EVENT_BACNET_CLIENT_BRINDOR_VIRTUAL_DEVICE, { action: 'add', instance: 5000 + index, template });
    await scan();
    DeviceHealthPoller.Resume();

    const [steady, failing] = site.devices;
    // Six keys: objects 1 to 3 on each of the two devices. The same six are polled by the monitor
    // list and pushed to the cloud.
    const watched = [steady!, failing!].flatMap(({ instance }) =>
        [1, 2, 3].map(object => `${client.keyOf(instance)}/0/${object}`),
    );
    const store = useMonitorListWatchersStore();
    store.SetPollingRate(30_000);
    store.addPaths(watched);
    host.deliver(EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW);
    await cloudPush.RegisterAnonymous('Plant');
    for (const key of watched) cloudPush.ToggleKey(key, true);

    for (const device of [steady!, failing!])
        client.push(BrokerNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, {
            networkKey: client.keyOf(device.instance),
            subscriberProcessIdentifier: 1,
            monitoredObjectType: 0,
            monitoredObjectInstance: 1,
            lifetime: 300,
        });
    // The broker has to list the subscriptions first, since their ids are needed to switch on the
    // renewal. With a lifetime of 300 seconds they wouldn't outlast the night without it.
    await pass(1000);
    const subscriptions = () => client.sent(BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS).at(-1) ?? [];
    for (const { id } of subscriptions())
        tell(BrokerNames.EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL, { command: 'autoRenew', id, autoRenew: true });
    let value = 0;
    // The devices take successive numbers, 1 and 2, then 3 and 4, with 99 followed by 0. Each
    // value thus differs from its last one every 30 seconds and gives the subscriptions something
    // to report.
    setInterval(() => {
        for (const device of [steady!, failing!]) device.object('analog-input 1').set('present-value', ++value % 100);
    }, 30_000);

    /** In each hour a device is silent for a while, and the cloud service takes nothing. */
    async function passHours(count: number): Promise<void> {
        // The parts add up to one hour: 30 minutes of normal work, 10 of trouble, 20 to recover.
        // The silence is twice the lifetime of a subscription, so renewal has to cope with one
        // that has run out.
        for (; count > 0; count--) {
            await pass(HOUR_MS / 2);
            failing!.traits.silent = true;
            upload.mockResolvedValue(503);
            await pass(HOUR_MS / 6);
            failing!.traits.silent = false;
            upload.mockResolvedValue(200);
            await pass(HOUR_MS / 3);
            forget();
        }
    }
    await passHours(2); // then each log is as long as it may get
    // The entries are evaluated from left to right, so the heap is measured last and includes what
    // NoteHoldings itself keeps.
    const [timers, capturedFirst, whatHasGrown, heap] = [vi.getTimerCount(), captured(), NoteHoldings(), heapMB()];
    // With these six it is eight hours in all. At a steady rate the capture ends near four times
    // its size after two, and the factor 3.5 below leaves some room.
    await passHours(6);
    expect(whatHasGrown()).toEqual([]);
    expect(heapMB() - heap).toBeLessThan(5);
    expect(vi.getTimerCount()).toBeLessThan(timers + 5);

    // All of it has gone on to the end.
    expect(captured()).toBeGreaterThan(3.5 * capturedFirst);
    // The last `forget` came at the end of the eighth hour, so the calls counted below all belong
    // to this one minute.
    await pass(60_000);
    const notifiedAt = subscriptions().map(
        ({ status, lastNotificationAt }) => status === 'active' && Date.parse(lastNotificationAt!),
    );
    // A subscription that isn't active gives false, which becomes 0 and fails the comparison. The
    // present values change every 30 seconds, so a notification within the last minute is due.
    expect(Math.min(...notifiedAt.map(Number))).toBeGreaterThan(Date.now() - 60_000);
    expect(upload.mock.calls.length).toBeGreaterThan(4);
    expect(site.asked('readPropertyMultiple').length).toBeGreaterThan(4);
}, 600_000);
