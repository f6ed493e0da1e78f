/** The computer falls asleep in one building and wakes up in the next, where other devices have the same addresses and instances. */
import { describe, expect, it } from 'vitest';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import type { TaskMeta } from '../../src/Common/Tasks';
import { Capitalise } from '../../src/Common/TextTransforms';
import type { DeviceDescription } from '../site';
import { Analog } from '../site';
import type { TestClient } from '.';
import { StartTestClient } from '.';

/**
 * Both names are client events that a test passes to ask, as a window of the program would raise
 * them.
 */
const READ = N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
const WRITE = N.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY;
/**
 * The overrides are spread last, so a test can make the device silent or slow, or give it another
 * instance, while the object stays the same.
 */
const setpoint = (more: Partial<DeviceDescription> = {}): DeviceDescription => ({
    instance: 7,
    objects: [Analog('analog-value 1', 'Setpoint', 21.5, 'degrees-celsius')],
    ...more,
});
/**
 * By the BACnet numbering this is analog-value 1, Present_Value, the one object that setpoint
 * gives its device.
 */
const element = { objectType: 2, objectInstance: 1, propertyIdentifier: 85 };
/**
 * The value travels as text with dataType 4, a Real. The default of 30 differs from the 21.5 that
 * the device starts with, and more is merged into _meta beside the request id.
 */
const write = (client: TestClient, requestId: string, more: TaskMeta = {}, value = 30) =>
    client.ask(WRITE, {
        networkKey: client.keyOf(7),
        properties: [{ ...element, dataType: 4, value: String(value) }],
        _meta: { requestId, ...more },
    });
/**
 * The id comes from the newest state that was sent and is undefined before the first, so a test
 * has to ask for the configuration before it calls this.
 */
const session = (client: TestClient) => client.sent(N.EVENT_BROKER_BRINDOR_CONFIG_STATE).at(-1)?.sessionId;
const ASLEEP = 'this computer was asleep, and may be on another network by now.';

/** As a hub does that is gone for a moment. */
async function flicker({ adapter, run }: TestClient): Promise<void> {
    // The adapter's own function is kept, because it has to be put back before the link is
    // reported as resumed.
    const { IsConnected, reports } = adapter;
    adapter.IsConnected = () => false;
    reports?.linkInterrupted('The hub has closed.');
    await run(500);
    adapter.IsConnected = IsConnected;
    reports?.linkResumed();
}

describe('a write that its device has not answered', () => {
    // The number at the end of each case is how many writes the site has recorded when the test is
    // over.
    it.each<[string, (client: TestClient) => unknown, number]>([
        ['after a sleep: to no other device', client => client.sleep(31), 0],
        ['when the network was away for long: to no other device', client => client.away(40), 0],
        [
            'when one is back late of which only this write learns: to no other device',
            ({ adapter }) => {
                // The hook removes itself before it reports, so the return is found once, by the
                // attempt that happens to look for it.
                adapter.LookForReturn = () => {
                    adapter.LookForReturn = undefined;
                    adapter.reports?.linkMoved(true);
                };
            },
            0,
        ],
        ['when it was away while a switch restarted', client => client.away(20), 1],
        ['when the program has only stood still', client => client.sleep(20), 1],
        ['when the link has moved', client => client.adapter.reports?.linkMoved(), 1],
        ['when the link was gone for a moment', flicker, 1],
        ['when nothing has happened', () => {}, 1],
    ])('goes out again %s', async (_, happen, times) => {
        // The device stays silent until the event is over. An answer can then only come from a
        // request that goes out again afterwards.
        const client = await StartTestClient([setpoint({ silent: true })]);
        await write(client, 'w', { retryCount: 2 });
        await happen(client);
        client.site.device(7).traits.silent = false;
        await client.run(20_000);
        expect(client.site.asked('writeProperty')).toHaveLength(times);
        expect(client.outcomeOf('w').results.at(-1)).toMatchObject(
            times > 0 ? { ok: true } : { ok: false, reason: expect.stringMatching(/^Timed out waiting for a reply after 3/) },
        );
    });

    it('counts when its answer had come before', async () => {
        const client = await StartTestClient([setpoint({ delayMs: 100 })]);
        await write(client, 'w', { retryCount: 2 });
        const { RecvMessage } = client.adapter;
        // Nothing is received from here on, so the answer, due after 100 ms, lies unread while the
        // computer sleeps and is taken in only after waking.
        client.adapter.RecvMessage = () => 0;
        await client.run(100);
        client.sleep();
        await client.run(100);
        client.adapter.RecvMessage = RecvMessage;
        await client.run(10_000);
        expect(client.outcomeOf('w')).toMatchObject({ results: [{ ok: true }], replies: [{ SimpleAckPDU: {} }], notices: [] });
    });
});

it('sends no change that still waited, tells of each, and reads on', async () => {
    const client = await StartTestClient([setpoint({ silent: true })]);
    // Ten unanswered writes keep the device busy, so the eleventh is still waiting for its turn
    // when the sleep comes.
    for (let count = 0; count < 10; count++) await write(client, `out ${count}`, {}, count);
    await write(client, 'waiting', { retryCount: 2 });
    // The read queues behind the same writes, but it changes nothing and may therefore still go
    // out after the sleep.
    const _meta = { requestId: 'read', discoveryRunId: 'run' };
    await client.ask(READ, { networkKey: client.keyOf(7), properties: [element], _meta });
    client.sleep();
    client.site.device(7).traits.silent = false;
    await client.run(10_000);
    expect(client.site.asked('writeProperty')).toEqual([]);
    const reason = `Not sent: ${ASLEEP}`;
    expect(client.outcomeOf('waiting')).toMatchObject({
        results: [{ ok: false, outcome: 'noTurn', reason }],
        notices: [{ outcome: 'noTurn', explanation: reason }],
    });
    expect(client.outcomeOf('read').replies).toHaveLength(1);
});

it('refuses what a window had asked for before it heard of the sleep, and nothing that it asks for afterwards', async () => {
    const client = await StartTestClient([setpoint()]);
    await client.ask(READ, { networkKey: client.keyOf(7), properties: [element] });
    client.tell(N.EVENT_BACNET_CLIENT_BRINDOR_CONFIG_GET);
    // This id is from before the sleep. The write called too early carries it still, and is
    // refused for that reason.
    const sessionId = session(client);
    await write(client, 'before', { sessionId });
    client.sleep();
    // It comes first, before any timer.
    await write(client, 'too early', { sessionId });
    // The id is looked up again at this point, so it is the one from the state that was sent after
    // the sleep.
    await write(client, 'after', { sessionId: session(client) });
    expect(client.site.asked('writeProperty')).toHaveLength(2);
    expect(['before', 'too early', 'after'].map(id => client.outcomeOf(id).results)).toMatchObject([
        [{ ok: true }],
        [{ ok: false, outcome: 'notSent', reason: expect.stringMatching(/^Not sent: this computer was asleep or/) }],
        [{ ok: true }],
    ]);
});

it('takes no COV subscription for active and renews none by itself, says why, and cancels them all in the end', async () => {
    const client = await StartTestClient([7, 9].map(instance => setpoint({ instance })));
    const list = () => client.sent(N.EVENT_BROKER_COV_SUBSCRIPTIONS).at(-1) ?? [];
    for (const instance of [7, 9]) {
        const monitored = { subscriberProcessIdentifier: 1, monitoredObjectType: 2, monitoredObjectInstance: 1 };
        // Device 9 gets lifetime 0, which in BACnet means without end, and device 7 gets 60
        // seconds. Only the second kind has anything to renew, hence the two different details
        // below.
        const subscribe = { networkKey: client.keyOf(instance), ...monitored, lifetime: instance === 9 ? 0 : 60 };
        await client.ask(N.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, subscribe);
    }
    for (const { id } of list())
        client.tell(N.EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL, { command: 'autoRenew', id, autoRenew: true });
    // The subscriptions themselves have gone out before this point. The closing check expects one
    // request for each device, and those are the cancellations.
    client.site.forget();
    client.sleep();
    await client.run(10_000);
    const lost = { status: 'noReply', autoRenew: false };
    const details = [`Auto-renew off: ${ASLEEP}`, Capitalise(ASLEEP)];
    expect(list()).toMatchObject(details.map(detail => ({ ...lost, detail })));
    // The clock has to run while StopClient is pending, since its cancellations are exchanged with
    // the devices in test time.
    await Promise.all([client.StopClient(), client.run(2000)]);
    expect(client.site.asked('subscribeCov').map(({ device }) => device)).toEqual([7, 9]);
});
