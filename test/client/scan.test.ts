/*
 * Runs whole scans against a played campus and checks their pace, their progress reports and what
 * they write to the log. Requests are pushed into the client's queue, time is moved on with run,
 * and the results are read from the page's replies, the messages sent to the broker and the logged
 * lines. Pushing alone yields no replies, so expectations about them come after a run or an ask.
 * Requests with a discoveryRunId belong to a scan; those without one stand for the user's own and
 * must get through regardless.
 */
import { expect, it, vi } from 'vitest';
import { AnalyzeDiscoveryFieldLog } from '../../src/BACnetClient/diagnostics/DiscoveryFieldLog';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import type { DiscoveryProgress } from '../../src/Common/Records/Discovery';
import { Frames } from '../Packets';
import { Analog, Campus } from '../site';
import type { TestClient } from '.';
import { StartTestClient } from '.';

// What a scan writes to the log is part of what is tested here.
vi.hoisted(() => (process.env.LOG_LEVEL = 'debug'));

const READ = N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
/**
 * Instance number of the first campus device; the others count up from it, so FIRST + 29 is the
 * last of 30.
 */
const FIRST = 100_000;
const of = (objectInstance: number, propertyIdentifier = 85) => [{ objectType: 0, objectInstance, propertyIdentifier }];

/**
 * Queues one read per object and device without waiting for answers. Devices form the inner loop,
 * so neighbouring requests go to different devices: object 1 of each device first, then object 2.
 */
function scan(client: TestClient, objects: number, priority = 200): void {
    for (let object = 1; object <= objects; object++) {
        for (const { instance } of client.site.devices) {
            client.push(READ, {
                networkKey: client.keyOf(instance),
                properties: of(object),
                _meta: { discoveryRunId: 'run', priority },
            });
        }
    }
}

/**
 * The answer to the question is the last message pushed to the broker's queue, so it has to be
 * picked up right after asking, before anything else is pushed.
 */
function progressOf(client: TestClient): DiscoveryProgress {
    client.tell(N.EVENT_BACNET_CLIENT_DISCOVERY_PROGRESS_GET);
    return (client.sent(N.EVENT_BROKER_MESSAGE_QUEUE_PUSH).at(-1)?.parameters as { progress: DiscoveryProgress }).progress;
}

it("waits for a page that stands, lets the user's requests by, and goes on when the page has reloaded", async () => {
    const client = await StartTestClient(Campus({ devices: 20, objects: 50 }));
    client.page.isStanding = true;
    scan(client, 50, 25);
    await client.run(12_000);
    const published = client.page.replies.length;
    // The upper bound allows for 256 requests that may already be out when the scan is held back,
    // the same limit that a test below checks.
    expect([published >= 128, published < 128 + 256]).toEqual([true, true]);
    // What has not reached the page still counts as pending: with 300 replies published, 700 of
    // the 1000 reads must be left.
    expect(progressOf(client)).toMatchObject({
        discoveryRunId: 'run',
        discoveryCompletionBlockers: ['pending-scheduler-work'],
        discoveryRunPendingCount: 1000 - published,
    });
    const told = AnalyzeDiscoveryFieldLog(client.logged().join('\n'));
    expect(told).toContain('Run run: not finished, last held up by pending-scheduler-work');
    expect(told).toContain(`Queue: at most ${1000 - published} tasks waiting`);

    // the second takes the place of one that the scan has queued
    for (const properties of [of(1, 77), of(50)]) {
        expect((await client.ask(READ, { networkKey: client.keyOf(FIRST), properties })).replies).toHaveLength(1);
    }
    client.page.isStanding = false;
    client.tell(N.EVENT_BACNET_CLIENT_REPLIES_APPLIED, {});
    await client.run(1000);
    // 1000 scan reads and two of the user's make 1001 replies, not 1002, because the read of
    // object 50 replaced its queued twin.
    expect([client.page.replies.length, client.notices()]).toEqual([1001, []]);
    expect(progressOf(client)).toMatchObject({ isBackendDiscoveryCompleteCandidate: true, isBackendIdle: true });
});

it('lets the reads of devices that announce themselves wait for a page that stands, in no scan too', async () => {
    const client = await StartTestClient(Campus({ devices: 400, objects: 1 }));
    client.page.isStanding = true;
    for (const device of client.site.devices) device.announce();
    await client.run(12_000);
    // These reads carry no run id, yet they are held back by the same bound as a scan.
    expect(client.page.replies.length).toBeLessThan(400 + 256);
    client.page.isStanding = false;
    client.tell(N.EVENT_BACNET_CLIENT_REPLIES_APPLIED, {});
    await client.run(5000);
    // Three replies for each of the 400 devices make 1200.
    expect([client.page.replies.length, client.notices()]).toEqual([1200, []]);
});

it.each([100, 300])('has all from a gateway that answers one request at a time, after %i ms each', async ms => {
    const virtual = Campus({ devices: 30, objects: 10 }).map((device, at) => ({ ...device, network: 5, mac: [1, at] }));
    const client = await StartTestClient(virtual);
    const { station } = client.site.devices[0]!;
    const hear = station.hear.bind(station);
    let isFreeAt = 0;
    station.hear = (...frame) => {
        const now = performance.now();
        // Each frame waits until the one before it is done. At 100 ms, three frames arriving
        // together at 0 are heard at 100, 200 and 300, while one arriving at 1000 after a pause is
        // heard at 1100.
        isFreeAt = Math.max(isFreeAt, now) + ms;
        client.site.after(isFreeAt - now, () => hear(...frame));
    };
    scan(client, 10);
    await client.run(5000);
    // At 300 ms each, only about 16 requests are done after 5 seconds, and the rest would take
    // some 85 seconds. An answer within 12 seconds shows that the user's read does not queue
    // behind the scan.
    const own = await client.ask(READ, { networkKey: client.keyOf(FIRST + 29), properties: of(1, 77) }, 40 * ms);
    expect(own.replies).toHaveLength(1);
    // Long enough for all 300 scan reads one after another; the user's read is reply 301.
    await client.run(300 * ms);
    expect(client.page.replies).toHaveLength(301);
});

it('has at most 256 requests out, is faster than the timers, and writes a few lines to the log', async () => {
    const client = await StartTestClient(Campus({ devices: 100, objects: 10, delayMs: 50 }));
    const before = client.logged().length;
    scan(client, 10);
    // Devices answer after 50 ms, so at 45 ms nothing has come back and the number of open
    // requests stands at its limit.
    await client.run(45);
    expect(client.runtime.inFlight.size()).toBe(256);
    // With 256 out at a time, 1000 reads take at least four rounds of 50 ms, so 500 ms leaves
    // little room for idling between rounds.
    await client.run(455);
    expect(client.page.replies).toHaveLength(1000);
    await client.run(2000);
    const lines = client.logged().slice(before);
    expect(lines.length, lines.slice(0, 30).join('\n')).toBeLessThan(20);
    expect(lines.join()).toMatch(/tasks run and \d+ packets received/);
    expect(client.sent(N.EVENT_STATS_UPDATE).length).toBeLessThan(5);

    // A single read outside a scan is still logged in detail, with its task and the received
    // packet; the slice skips the lines counted above.
    await client.ask(READ, { networkKey: client.keyOf(FIRST), properties: of(1) }, 100);
    expect(
        client
            .logged()
            .slice(before + lines.length)
            .join(),
    ).toMatch(/Task: .*ReceivedPacketAsJSON: /s);
});

it('leaves the log to others when subscriptions notify all night', async () => {
    const client = await StartTestClient([{ instance: 7, objects: [Analog('analog-input 1', 'Temp', 20, 'percent')] }]);
    const parameters = { subscriberProcessIdentifier: 1, monitoredObjectType: 0, monitoredObjectInstance: 1, lifetime: 0 };
    await client.ask(N.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, { networkKey: client.keyOf(7), ...parameters });
    // Counted from after the subscription, so that only lines caused by notifications are
    // measured.
    const before = client.logged().length;
    for (let value = 0; value < 100; value++) {
        client.site.device(7).object('analog-input 1').set('present-value', value);
        await client.run(1000);
    }
    // One notification for the subscription itself and one for each of the 100 changes.
    expect(client.sent(N.EVENT_BROKER_COV_SUBSCRIPTIONS).at(-1)).toMatchObject([{ notifications: 101 }]);
    const lines = client.logged().slice(before);
    expect(lines.length, lines.join('\n')).toBeLessThan(10);
});

it("is cancelled without the user's requests, in the broker's mirror too", async () => {
    const client = await StartTestClient(Campus({ devices: 2, objects: 5 }));
    scan(client, 5);
    client.push(READ, { networkKey: client.keyOf(FIRST), properties: of(1, 77), _meta: { requestId: 'mine' } });
    // The clear comes before any time has passed, so none of the ten scan reads has been answered,
    // and only the user's may reach the page.
    client.tell(N.EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR, { discoveryRunId: 'run' });
    await client.run();
    expect(client.page.replies).toMatchObject([{ requestId: 'mine' }]);
    expect(client.sent(N.EVENT_BROKER_BACNET_QUEUE_MIRROR_CLEAR)).toEqual([{ discoveryRunId: 'run' }]);
    expect(progressOf(client)).toMatchObject({
        discoveryRunId: null,
        hasActiveDiscoveryRun: false,
        isBackendDiscoveryCompleteCandidate: false,
    });
});

it('asks for a property once in a run, until ten minutes after it last queued one', async () => {
    const client = await StartTestClient();
    const { messenger } = client.runtime;
    // The same property is listed twice on purpose: the queued message must hold it once. The
    // result tells whether anything was queued.
    const read = (discoveryRunId?: string) =>
        messenger.SendReadProperty('/IP/10.47.0.9:47808/0//9', [{ propertyIdentifier: 139 }, { propertyIdentifier: 139 }], {
            discoveryRunId,
        });
    // The order counts: the second read in run a is refused because of the first, whereas run b
    // and reads without a run are not affected. The last key ends without a device instance, so
    // nothing can be queued for it.
    expect([
        read('a'),
        read('a'),
        read('b'),
        read(),
        read(),
        messenger.SendReadProperty('/IP/10.47.0.9:47808/0', [{ propertyIdentifier: 77 }]),
    ]).toEqual([true, false, true, true, true, false]);
    // The caller gave only the property; object type 8 and instance 9 are filled in, the instance
    // from the end of the key.
    expect(client.sent(N.EVENT_BROKER_BACNET_QUEUE_MIRROR_PUSH)[0]?.parameters).toMatchObject({
        properties: [{ objectType: 8, objectInstance: 9, propertyIdentifier: 139 }],
        _meta: { priority: 100, origin: 'discovery' },
    });
    await client.StopClient();
    await client.run(9 * 60_000);
    // Stopping the client does not make the run forget. This refused attempt does not restart the
    // ten minutes either, or the read one minute later would fail.
    expect(read('a')).toBe(false);
    await client.run(60_000);
    expect(read('a')).toBe(true);
});

it('matches each of 10,000 replies that come at once, in passes that let other work in', async () => {
    const client = await StartTestClient();
    const { inFlight, stack } = client.runtime;
    for (let index = 0; index < 10_000; index++) {
        const [from, invokeId] = [`10.47.1.${index % 50}:47808`, Math.floor(index / 50)];
        const networkKey = `/IP/${from}/0//${index % 50}`;
        // Entered directly instead of through the queue, so the limit on open requests does not
        // apply.
        inFlight.set(networkKey, invokeId, {
            action: READ,
            parameters: { networkKey, _meta: { requestId: `r${index}`, discoveryRunId: 'run' } },
        });
        client.adapter.receive(Frames.ReadPropertyAck([0, index], 85, index, { invokeId }), from);
    }
    const ticks = vi.spyOn(stack, 'Tick');
    // Runs just the next timer, so the count of Tick calls shows how much is handled before other
    // work gets its turn.
    vi.advanceTimersToNextTimer();
    expect(ticks.mock.calls.length).toBeLessThanOrEqual(2 * 51);
    ticks.mockRestore();
    await client.run(1000);
    // Counting distinct request ids shows that each reply found its own request; a mix-up would
    // leave fewer than 10,000.
    expect([new Set(client.page.replies.map(({ requestId }) => requestId)).size, inFlight.size(), client.notices()]).toEqual([
        10_000,
        0,
        [],
    ]);
});

it('keeps the log of a slow scan small, however often its progress is asked for, and still tells its end', async () => {
    const client = await StartTestClient(Campus({ devices: 20, objects: 50, delayMs: 2000 }));
    scan(client, 50, 25);
    const before = client.logged().length;
    let seconds = 0;
    // Asks for progress every half second of the scan, which would swell the log if each question
    // left lines there.
    for (; !progressOf(client).isDiscoveryRunIdle; seconds += 0.5) await client.run(500);
    const log = client.logged().slice(before).join('\n');
    // Scales the log to characters per hour: 5,000 characters in 10 seconds would be 1,800,000,
    // just within the bound.
    expect((log.length * 3600) / seconds).toBeLessThan(2_000_000);
    expect(AnalyzeDiscoveryFieldLog(log)).toMatch(/^Run run: finished[^]*at the end 0 /);
});
