/*
 * Runs a BACnet client against simulated devices behind a router and checks how it keeps, renews,
 * loses and cancels its COV subscriptions. `start` builds the client with two devices and returns
 * helpers bound to it; a test sends requests and commands through them, moves simulated time on
 * with `client.run`, and then compares two views: the list the client last sent, and what the
 * device itself holds. Faults come from the device's `traits`, from a wrapped adapter or from the
 * clock. Each test starts its own client, so no subscriptions carry over. Waits are tuned to the
 * lifetimes and retry intervals, so a change to either usually shifts the expected counts.
 */
import { expect, it, vi } from 'vitest';
import { StartTestClient, type TestClient } from '.';
import { BrokerNames as Names } from '../../src/Common/BrokerNames';
import type { CovSubscriptionsCommand } from '../../src/Common/Records/CovSubscriptions';
import type { NetworkName } from '../../src/Common/Records/Network';
import { Analog, Breakdown, NotifyRestart, Refusal, SubscriptionsOf } from '../site';

/**
 * The devices share one network and have the same single object, so they differ only in instance,
 * and a second one with an equal instance can be added as a twin.
 */
const behindRouter = (instance: number) => ({ instance, network: 5, objects: [Analog('analog-input 1', 'Temp', 20, 'percent')] });

/**
 * The two devices are 7 and 8. `device`, the defaults of `subscribe` and `readingOf` refer to 7;
 * tests that need the other pass its key themselves.
 */
async function start() {
    const client = await StartTestClient([behindRouter(7), behindRouter(8)]);
    // The newest list sent counts as the present state. It is read anew with each call, and is
    // empty if none has been sent since the messages were cleared.
    const list = () => client.sent(Names.EVENT_BROKER_COV_SUBSCRIPTIONS).at(-1) ?? [];
    // Cuts the instance off the end of the key and leaves the address: a key ending in `/01/7`
    // becomes one ending in `/01/`. Such a key names whichever device answers there.
    const byAddress = (instance: number) => client.keyOf(instance).replace(/\d+$/, '');
    const command = (sent: CovSubscriptionsCommand) => client.tell(Names.EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL, sent);
    // The mere presence of a property identifier selects the property service. `fields` are spread
    // last and so win over the defaults: process 1, first analog input, 60 s. Repeating a call
    // with the same fields addresses the same subscription again.
    const subscribe = (fields: Record<string, unknown> = {}) =>
        client.ask(
            'monitoredPropertyIdentifier' in fields
                ? Names.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV_PROPERTY
                : Names.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV,
            {
                networkKey: client.keyOf(7),
                subscriberProcessIdentifier: 1,
                monitoredObjectType: 0,
                monitoredObjectInstance: 1,
                lifetime: 60,
                ...fields,
            },
        );
    // Acts on the first entry of the list at the moment of the call, so there must be at least
    // one; with several subscriptions the others stay without auto-renew.
    const keepAlive = () => command({ command: 'autoRenew', id: list()[0]!.id, autoRenew: true });
    const disconnect = (networkName: NetworkName) => client.tell(Names.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, networkName);
    return { client, device: client.site.device(7), list, byAddress, command, subscribe, keepAlive, disconnect };
}

const readingOf = (client: TestClient) => ({
    networkKey: client.keyOf(7),
    properties: [{ objectType: 0, objectInstance: 1, propertyIdentifier: 85 }],
});

/**
 * A throw wrapped in a function, so that it can stand where an expression is needed, as after the
 * comma in a one-line hook.
 */
const fail = () => {
    throw Breakdown.silence();
};

/** What the user is told of subscriptions that are no longer renewed. */
const noticesOf = ({ sent }: TestClient) =>
    JSON.stringify(sent(Names.EVENT_BROKER_MESSAGE_QUEUE_PUSH)).match(/Auto-renew off: [^"]*/g) ?? [];

it('a subscription outlives its lifetimes, a restart and a long silence of the device, and ends with the program', async () => {
    const { client, device, list, subscribe, keepAlive } = await start();
    // Writes the present notification count as the value. The count grows with every notification,
    // so each round writes a value other than the last one reported, and a rise within 300 ms
    // proves that the device still notifies.
    const isNotified = async () => {
        const before = list()[0]!.notifications;
        device.object('analog-input 1').set('present-value', before);
        await client.run(300);
        return list()[0]!.notifications > before;
    };
    await subscribe({ issueConfirmedNotifications: true });
    keepAlive();
    // Fifty rounds of 4 s plus 300 ms make 215 s. Four renewals in that time put them some 43 to
    // 54 s apart, before the 60 s lifetime is over.
    for (let second = 0; second < 200; second += 4) {
        await client.run(4000);
        expect(await isNotified()).toBe(true);
    }
    expect(list()).toMatchObject([{ status: 'active', detail: 'Renewed.', renewals: 4 }]);

    // The subscription is gone from the device, but the client isn't told. Notifications stop
    // until the next regular renewal, which falls within the following 50 s.
    device.restart();
    expect(await isNotified()).toBe(false);
    await client.run(50_000);
    expect(await isNotified()).toBe(true);

    // Five minutes of silence outlast the lifetime, so the entry expires but keeps its auto-renew.
    // The 65 s afterwards cover one full minute between two attempts.
    device.traits.silent = true;
    await client.run(300_000);
    expect(list()).toMatchObject([{ status: 'expired' }]);
    device.traits.silent = false;
    await client.run(65_000);
    expect([list()[0]!.status, await isNotified()]).toEqual(['active', true]);

    // Stop and clock run side by side, as the cancellation sent on the way out needs simulated
    // time to be answered.
    await Promise.all([client.StopClient(), client.run(100)]);
    expect([SubscriptionsOf(device), list()]).toEqual([[], []]);
});

// Two of the cases let the device speak, the third is a command of the user. Each must shorten the
// wait from a minute to 5 s.
it.each<[string, (parts: Awaited<ReturnType<typeof start>>) => unknown]>([
    ['it has announced itself', ({ device }) => device.announce()],
    ['it has answered a read', ({ client }) => client.ask(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, readingOf(client), 0)],
    ['its user has turned auto-renew on again', ({ keepAlive }) => keepAlive()],
])('asks a silent device each minute for one that it has dropped, and for all of them within 5 s once %s', async (_, speak) => {
    const parts = await start();
    const { client, device, list, command, subscribe } = parts;
    for (const process of [1, 2, 3, 4]) await subscribe({ subscriberProcessIdentifier: process });
    device.traits.silent = true;
    // Subscribed only after the silence began, so this fifth one was never acknowledged. It has to
    // come back together with the four that were.
    await subscribe({ subscriberProcessIdentifier: 5 });
    for (const { id } of list()) command({ command: 'autoRenew', id, autoRenew: true });
    // Empties the adapter's record of sent frames first, so the result covers just the given span.
    const countIn = async (ms: number) => {
        client.adapter.sent.length = 0;
        await client.run(ms);
        return client.adapter.sent.length;
    };
    // After the first minute, 11 frames in 55 s are one each 5 s.
    await client.run(60_000);
    // Frames may be lost: it is asked with each look at first.
    expect(await countIn(55_000)).toBe(11);
    // Lets the change to the slow pace pass uncounted. Then 10 frames in 600 s are one a minute
    // for the device as a whole, not one for each of its five subscriptions.
    await client.run(10_000);
    expect(await countIn(600_000)).toBe(10);

    // Restarted while still silent, so nothing gives the restart away. The five found at the end
    // must have been made anew.
    device.restart();
    device.traits.silent = false;
    // It comes back through another router.
    const { receive } = client.adapter;
    // The method was taken off its object, so `call` has to give it the adapter as `this`.
    client.adapter.receive = frame => receive.call(client.adapter, frame, '10.47.0.9:47808');
    await speak(parts);
    // The 5 s allowed, with 300 ms for the requests to get through.
    await client.run(5300);
    expect(list()).toMatchObject(Array(5).fill({ status: 'active' }));
    expect(SubscriptionsOf(device)).toHaveLength(5);
});

it('gets back the others from a device that ignores one of them, and asks for that one once a minute', async () => {
    const { client, device, list, command, subscribe } = await start();
    for (const process of [1, 2, 3]) await subscribe({ subscriberProcessIdentifier: process });
    for (const { id } of list()) command({ command: 'autoRenew', id, autoRenew: true });
    device.traits.silent = true;
    await client.run(600_000);
    device.restart();
    device.traits.silent = false;
    let ignored = 0;
    // Returning lets the request proceed as usual; throwing silence leaves this one without a
    // reply while the device answers the others.
    device.traits.before = ({ service, request }) => {
        if (service !== 'subscribeCov' || request.subscriberProcessIdentifier !== 1) return;
        ignored++;
        throw Breakdown.silence();
    };
    // Over two minutes, so that the slow pace of one attempt a minute comes round at least twice.
    // The ignored subscription must not hold up the two behind it.
    await client.run(130_000);
    expect(list()).toMatchObject([{ status: 'expired' }, { status: 'active' }, { status: 'active' }]);

    // It answers all else.
    ignored = 0;
    const read = () => client.ask(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, readingOf(client), 5000);
    // Sixty reads of 5 s are five minutes, so five attempts, give or take one for where the
    // minutes fall. The answered reads are signs of life, yet they must not raise the pace for the
    // one that stays ignored.
    for (let count = 0; count < 60; count++) await read();
    expect([4, 5, 6]).toContain(ignored);
});

it('leaves the live devices of a bus a slot while ten others there are silent, and soon finds the one that is back', async () => {
    const { client, list, command, subscribe } = await start();
    const others = await Promise.all(Array.from({ length: 10 }, (_, index) => client.site.add(behindRouter(20 + index))));
    // Ten devices with five subscriptions each: fifty renewals that would run into timeouts if
    // each were tried by itself.
    for (const { instance } of others) {
        for (const process of [1, 2, 3, 4, 5])
            await subscribe({ networkKey: client.keyOf(instance), subscriberProcessIdentifier: process, lifetime: 300 });
    }
    for (const { id } of list()) command({ command: 'autoRenew', id, autoRenew: true });
    for (const { traits } of others) traits.silent = true;
    // With the first look at them they aren't known to be silent.
    await client.run(250_000);
    // Device 7 has to answer every read within its second, which works only if the silent devices
    // leave a slot free.
    for (let second = 0; second < 30; second++) {
        const { replies } = await client.ask(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, readingOf(client), 1000);
        expect(replies).toHaveLength(1);
    }
    const last = others.at(-1)!;
    // Without this the device would still hold its old subscriptions, and the count of five would
    // prove nothing about new ones.
    last.memory.clear();
    last.traits.silent = false;
    await client.run(15_000);
    expect(SubscriptionsOf(last)).toHaveLength(5);
});

it('keeps the subscriptions of a device that loses every third frame', async () => {
    const { client, device, list, command, subscribe } = await start();
    // 25 subscriptions of 90 s go through more than six lifetimes in the 600 s below.
    for (let process = 1; process <= 25; process++) await subscribe({ subscriberProcessIdentifier: process, lifetime: 90 });
    for (const { id } of list()) command({ command: 'autoRenew', id, autoRenew: true });
    device.traits.loseEvery = 3;
    // Looks at the device itself each second, so even a short gap between an end and a late
    // renewal would show.
    for (let second = 0; second < 600; second++) {
        await client.run(1000);
        expect(SubscriptionsOf(device)).toHaveLength(25);
    }
});

it('has a device that was away make its other subscriptions again, too', async () => {
    const { client, device, list, command, subscribe } = await start();
    // Processes 1, 2 and 3 get 60, 3600 and 3600 s. Only the first two are set to renew.
    for (const [at, lifetime] of [60, 3600, 3600].entries()) await subscribe({ subscriberProcessIdentifier: at + 1, lifetime });
    for (const { id } of list().slice(0, 2)) command({ command: 'autoRenew', id, autoRenew: true });
    device.traits.silent = true;
    // Long enough for the first to run out, while the other two would have most of their hour
    // left.
    await client.run(200_000);
    // Without a word.
    device.memory.clear();
    device.traits.silent = false;
    // The attempt for the first shows that the device is back. The second is then made again long
    // before its hour is over, and the third is merely marked as doubtful, as nobody asked to
    // renew it.
    await client.run(70_000);
    expect(SubscriptionsOf(device).map(({ process }) => process)).toEqual([1, 2]);
    const renewed = { status: 'active', renewals: 1 };
    expect(list()).toMatchObject([renewed, renewed, { status: 'noReply', renewals: 0 }]);
});

/** An hour, with auto-renew for the first. One has no end. */
async function startWithLong() {
    const parts = await start();
    const { client, list, subscribe, keepAlive } = parts;
    // The lifetime 0 stands for no end. `keepAlive` then reaches the first entry only, so each
    // later test has one renewed, one long and one endless subscription.
    for (const [at, lifetime] of [3600, 3600, 0].entries()) await subscribe({ subscriberProcessIdentifier: at + 1, lifetime });
    keepAlive();
    /** It is asked each minute, and once more after a timeout. */
    const poll = async () => {
        const { replies } = await client.ask(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, readingOf(client), 4000);
        // Reads again only if the first got nothing within its 4 s, so polling a silent device
        // yields two misses in a row over 8 s.
        if (replies.length === 0) await client.ask(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, readingOf(client), 4000);
    };
    await poll();
    // With the 4 s of an answered poll this makes one minute.
    await client.run(56_000);
    return { ...parts, poll, statuses: () => list().map(({ status }) => status) };
}

it('has a device that was without power make its subscriptions again, and takes none of the others for active', async () => {
    const { client, device, list, command, poll, statuses } = await startWithLong();
    device.traits.silent = true;
    // Two missed reads and 20 s more don't change a status by themselves; doubt arises once the
    // device is heard again after the gap.
    await poll();
    await client.run(20_000);
    expect(statuses()).toEqual(['active', 'active', 'active']);
    // The silence ends before the restart, so that what the device sends on starting isn't
    // swallowed.
    device.traits.silent = false;
    device.restart();
    await client.run();
    const detail = 'The device was away, and may no longer hold it.';
    expect(list()).toMatchObject(Array(3).fill({ status: 'noReply', detail }));
    // Only the first has auto-renew and is made again. The other two stay in doubt, which the
    // device confirms: it holds process 1 alone.
    await client.run(5000);
    expect(list()).toMatchObject([{ status: 'active', renewals: 1 }, { status: 'noReply' }, { status: 'noReply' }]);
    expect(SubscriptionsOf(device).map(({ process }) => process)).toEqual([1]);

    device.traits.silent = true;
    // An unanswered cancellation keeps its entry, since the device might still hold the
    // subscription, and only changes the detail.
    command({ command: 'cancel', id: list()[1]!.id });
    await client.run(4000);
    expect(list()[1]).toMatchObject({ status: 'noReply', detail: 'The cancellation got no reply.' });
});

it('leaves a bus that was without power to others, too, while a hundred subscriptions are made again', async () => {
    const { client, list, command, subscribe } = await start();
    const { devices } = client.site;
    // Two devices with 50 subscriptions each are the hundred.
    for (const { instance } of devices) {
        for (let process = 1; process <= 50; process++)
            await subscribe({ networkKey: client.keyOf(instance), subscriberProcessIdentifier: process, lifetime: 3600 });
    }
    for (const { id } of list()) command({ command: 'autoRenew', id, autoRenew: true });
    await client.run(60_000);
    for (const { traits } of devices) traits.silent = true;
    // Going through the devices twice gives each of them two missed reads, as `poll` does for one.
    for (const { instance } of [...devices, ...devices])
        await client.ask(
            Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY,
            { ...readingOf(client), networkKey: client.keyOf(instance) },
            4000,
        );
    for (const device of devices) {
        // With 100 ms for each answer, requests overlap for long enough to be counted.
        Object.assign(device.traits, { silent: false, delayMs: 100 });
        device.restart();
    }
    // Clears the record of requests, so that the hundred counted at the end are those of the
    // recovery.
    client.site.forget();
    let most = 0;
    // Samples every 10 ms, a tenth of the delay, so that a peak isn't missed. The 10 s in all
    // leave ample room: 100 requests, five at a time, need about 2 s.
    for (let step = 0; step < 1000; step++) {
        await client.run(10);
        most = Math.max(most, client.runtime.inFlight.size());
    }
    // The full share of five is used but not exceeded, so requests of others still find a way
    // through.
    expect(most).toBe(5);
    expect(devices.map(device => SubscriptionsOf(device).length)).toEqual([50, 50]);
    // Exactly one request for each subscription; none is asked for twice.
    expect(client.site.asked('subscribeCov')).toHaveLength(100);
});

it('takes one for active whose acknowledgement was lost, once the device notifies it', async () => {
    const { client, device, list, subscribe } = await start();
    // The hook silences the device while it handles the request: the subscription is made, but its
    // acknowledgement is lost. `void` makes the hook return nothing.
    device.traits.before = () => void (device.traits.silent = true);
    await subscribe();
    await client.run(4000);
    Object.assign(device.traits, { before: undefined, silent: false });
    // With no acknowledgement the client can't know of an end yet, hence the null.
    expect(list()).toMatchObject([{ status: 'noReply', expiresAt: null }]);
    device.object('analog-input 1').set('present-value', 1);
    await client.run();
    expect(list()).toMatchObject([{ status: 'active', notifications: 1 }]);
    // The notification also supplied an end, so the entry runs out like an acknowledged one.
    await client.run(60_000);
    expect(list()).toMatchObject([{ status: 'expired' }]);
});

type Parts = Awaited<ReturnType<typeof startWithLong>>;

it.each<[string, (parts: Parts) => unknown]>([
    [
        'was silent for a minute',
        async ({ device, poll }) => {
            device.traits.silent = true;
            await poll();
            device.traits.silent = false;
            device.announce();
        },
    ],
    ['was not heard while the network was away', ({ client }) => client.away(90)],
    ['was not heard while this computer slept', ({ client }) => client.sleep(90)],
])('takes those for active again that a device notifies which %s', async (_, happen) => {
    const parts = await startWithLong();
    const { client, device, list, statuses } = parts;
    // Kept to compare with the end that is restored after the doubt.
    const { expiresAt } = list()[1]!;
    client.site.forget();
    await happen(parts);
    await client.run();
    // Being heard again after a gap puts even the one with auto-renew in doubt at first.
    expect(statuses()).toEqual(['noReply', 'noReply', 'noReply']);
    device.object('analog-input 1').set('present-value', 1);
    await client.run();
    // One change of value makes the device notify for each subscription it still holds. That
    // clears the doubt on all three before any renewal goes out, so nothing is asked.
    expect([statuses(), client.site.asked('subscribeCov')]).toEqual([['active', 'active', 'active'], []]);
    // In BACnet a notification states the time left in whole seconds, so the restored end may
    // differ by about a second.
    expect(Math.abs(list()[1]!.expiresAt! - expiresAt!)).toBeLessThan(1100);
    expect(list()[2]!.expiresAt).toBeNull();
});

it.each<[string, (parts: Parts) => unknown]>([
    ['has lost one answer', ({ device }) => (device.traits.before = () => (delete device.traits.before, fail()))],
    ['takes nine seconds for each', ({ device }) => (device.traits.delayMs = 9000)],
    ["was out of reach since this computer's network was away for a moment", ({ client }) => client.away(20)],
])('takes no device for away that %s', async (_, happen) => {
    const parts = await startWithLong();
    const { client, poll, statuses } = parts;
    client.site.forget();
    await happen(parts);
    // Three minutes of polling, with each case just short of what counts as away. At nine seconds
    // for each answer, for example, both 4 s reads of a poll go without a reply in time, yet the
    // replies do come.
    for (let minute = 0; minute < 3; minute++) {
        await poll();
        await client.run(56_000);
        expect(statuses()).toEqual(['active', 'active', 'active']);
    }
    // Staying active in the list isn't enough: no subscription may have been quietly made again
    // either.
    expect(client.site.asked('subscribeCov')).toEqual([]);
});

it("a device's word of its restart ends its subscriptions, and has those with auto-renew made again", async () => {
    const { client, device, list, subscribe, keepAlive } = await start();
    await subscribe({ lifetime: 600 });
    await subscribe({ subscriberProcessIdentifier: 2, lifetime: 0 });
    // On the other device, to show that the word of one ends only its own.
    await subscribe({ networkKey: client.keyOf(8) });
    keepAlive();
    device.restart();
    NotifyRestart(device);
    // Long enough to take in the word, but short of the renewal, so the expired state of the first
    // can still be seen. Even the endless one has ended.
    await client.run(100);
    const detail = 'The device has restarted and no longer holds it.';
    expect(list()).toMatchObject([{ status: 'expired', detail }, { status: 'expired', detail }, { status: 'active' }]);
    await client.run(5000);
    expect(list()).toMatchObject([{ status: 'active', detail: 'Renewed.' }, { status: 'expired' }, { status: 'active' }]);
    expect(SubscriptionsOf(device)).toHaveLength(1);
});

it('asks again for one that was never answered, and takes no unanswered cancellation for a request under way', async () => {
    const { client, device, list, command, subscribe, keepAlive } = await start();
    device.traits.silent = true;
    await subscribe();
    await client.run(4000);
    // Switched on for a subscription that was never confirmed, so there is no known end to renew
    // before; it must be asked for all the same.
    keepAlive();
    await client.run(60_000);
    expect(list()).toMatchObject([{ status: 'noReply', autoRenew: true }]);
    // Cancelling also has to stop the auto-renewal. Otherwise the device would be given the
    // subscription again once it answers, which the 30 s below would reveal.
    command({ command: 'cancel', id: list()[0]!.id });
    await client.run(10_000);
    expect(list()).toMatchObject([{ status: 'noReply', detail: 'The cancellation got no reply.' }]);

    device.traits.silent = false;
    await client.run(30_000);
    expect(SubscriptionsOf(device)).toEqual([]);
    keepAlive();
    await client.run(10_000);
    expect([list(), SubscriptionsOf(device).length]).toMatchObject([[{ status: 'active' }], 1]);

    // One without an end needs no renewing.
    await subscribe({ lifetime: 0 });
    // The endless request had the same process and object as the earlier one and took its place.
    // The 100 s would contain at least one renewal if the 60 s still counted.
    client.site.forget();
    await client.run(100_000);
    expect(client.site.asked('subscribeCov')).toEqual([]);
});

it.each([
    ['a moment', 1000, 1, ['active']],
    ['some minutes', 200_000, 5, ['active', 'expired', 'active']],
])('keeps the auto-renewal of a device that is busy for %s, and leaves it in peace meanwhile', async (_, ms, most, statuses) => {
    const { client, device, list, subscribe, keepAlive } = await start();
    await subscribe({ lifetime: 300 });
    keepAlive();
    let end: number | undefined;
    let refused = 0;
    device.traits.before = ({ service }) => {
        // `??=` fixes the end of the busy time at the first renewal that arrives, not at the start
        // of the test. With 1000 ms, an attempt more than a second later already succeeds.
        if (service !== 'subscribeCov' || Date.now() > (end ??= Date.now() + ms)) return;
        refused++;
        throw new Refusal('device', 'device-busy');
    };
    // Notes a status only when it differs from the last, so the array shows the course: a moment
    // of refusals leaves no trace, while 200 s let the lifetime run out in between.
    const seen: string[] = [];
    // Ends with the first successful renewal, however many attempts that takes.
    while (list()[0]!.renewals === 0) {
        await client.run(1000);
        const { status } = list()[0]!;
        if (seen.at(-1) !== status) seen.push(status);
    }
    expect(seen).toEqual(statuses);
    expect(refused).toBeGreaterThan(0);
    // At most five refusals in 200 s show that the attempts are spread out.
    expect(refused).toBeLessThanOrEqual(most);
    expect(SubscriptionsOf(device)).toHaveLength(1);
});

it('renews a short subscription well before its end', async () => {
    const { client, device, subscribe, keepAlive } = await start();
    await subscribe({ lifetime: 20 });
    keepAlive();
    // Sixty seconds are three lifetimes. At each second more than 4 s must be left, so a single
    // late renewal fails the test.
    for (let second = 0; second < 60; second++) {
        await client.run(1000);
        expect(SubscriptionsOf(device)[0]!.endsAt - Date.now()).toBeGreaterThan(4000);
    }
});

it.each([
    ['a clock that is set back', -3_600_000],
    ['one that is put forward', 55_000],
])('renews in time in spite of %s', async (_, leap) => {
    const { client, list, subscribe, keepAlive } = await start();
    await subscribe({ lifetime: 60 });
    keepAlive();
    // Moves the date alone; timers already set keep their remaining time, so clock and timers
    // disagree from here on.
    vi.setSystemTime(Date.now() + leap);
    // Put forward, 55 + 6 = 61 s seem to have passed, so the renewal is due and has happened. Set
    // back, the stored end would lie an hour too far off, and must have been brought to within 60
    // s of now.
    await client.run(6000);
    const { expiresAt, renewals } = list()[0]!;
    expect(expiresAt! - Date.now()).toBeLessThanOrEqual(60_000);
    expect(renewals).toBe(leap > 0 ? 1 : 0);
    // Set back, 56 s have really passed by then, and the renewal must still have come before the
    // 60th.
    await client.run(50_000);
    expect(list()).toMatchObject([{ status: 'active', renewals: renewals + 1 }]);
});

it('lists one entry for each subscription that went out, and counts the notifications of its own device only', async () => {
    const { client, list, byAddress, subscribe } = await start();
    await subscribe({ networkKey: byAddress(7) });
    await subscribe({ networkKey: byAddress(7), monitoredPropertyIdentifier: 85, lifetime: 0 });
    await subscribe({ networkKey: client.keyOf(8) });
    // Names device 8 again in a longer form of the key. It shares the entry of the call before,
    // which takes over this key and counts two first notifications.
    await subscribe({ networkKey: `${client.keyOf(8)}/0/1` });
    await subscribe({ monitoredObjectInstance: 2 });
    // A negative lifetime isn't sent and leaves no entry: six calls, four entries.
    await subscribe({ monitoredObjectInstance: 3, lifetime: -1 });
    await client.run(65_000);
    expect(list()).toMatchObject([
        { kind: 'object', status: 'expired', detail: 'Its lifetime ran out.', notifications: 2 },
        { kind: 'property', status: 'active', expiresAt: null, notifications: 1 },
        { networkKey: `${client.keyOf(8)}/0/1`, notifications: 2, lastTimeRemaining: 60 },
        { status: 'refused', detail: 'The device returned an error: object, unknownObject.' },
    ]);
});

it('is rid of a subscription to an address when it is cancelled for the device there', async () => {
    const { client, device, list, byAddress, subscribe } = await start();
    await subscribe({ networkKey: byAddress(7) });
    const { parameters } = list()[0]!;
    // Made under the bare address but cancelled under the key of the device. Both have to lead to
    // the same entry, or it would stay in the list.
    await client.ask(Names.EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV, { ...parameters, networkKey: client.keyOf(7) });
    await client.run();
    expect([list(), SubscriptionsOf(device)]).toEqual([[], []]);
});

it('counts the notifications of a device apart from those of another with its instance', async () => {
    const { client, list, subscribe } = await start();
    // The third device of the site, with instance 7 like the first, so only the address tells them
    // apart.
    await client.site.add(behindRouter(7));
    await subscribe();
    await subscribe({ networkKey: client.keyOf(7).replace('/01/', '/03/') });
    const [first, , twin] = client.site.devices;
    // Each subscription starts with one notification. The twin adds three and gets 4, the first
    // adds one and gets 2.
    for (const value of [1, 2, 3]) twin!.object('analog-input 1').set('present-value', value);
    first!.object('analog-input 1').set('present-value', 1);
    await client.run(300);
    expect(list().map(({ notifications }) => notifications)).toEqual([2, 4]);
});

it('renews at once when this computer has another address, until the device has answered', async () => {
    const { client, device, list, subscribe, keepAlive } = await start();
    await subscribe({ lifetime: 3600 });
    await subscribe({ lifetime: 3600, subscriberProcessIdentifier: 2 });
    keepAlive();
    const notified = () => list().map(({ notifications }) => notifications);
    const change = async () => {
        device.object('analog-input 1').set('present-value', client.site.asked('subscribeCov').length);
        await client.run(300);
    };
    client.site.forget();
    const { GetOwnHosts } = client.adapter;
    // With only unspecified and loopback hosts reported for a while, the client must not take its
    // address for changed.
    client.adapter.GetOwnHosts = () => ['0.0.0.0', '127.0.0.1'];
    await client.run(10_000);
    client.adapter.GetOwnHosts = GetOwnHosts;
    expect(client.site.asked('subscribeCov')).toEqual([]);

    device.traits.silent = true;
    await client.adapter.moveTo('10.47.0.3:47808');
    // The one with auto-renew can no longer be reached at the new address and counts as expired.
    // The other keeps its status, as it isn't renewed.
    await client.run(20_000);
    expect(list()).toMatchObject([{ status: 'expired', autoRenew: true }, { status: 'active' }]);
    device.traits.silent = false;
    await client.run(10_000);
    const before = notified();
    await change();
    // The first gains one notification. The second gains none, because the device still sends
    // those to the earlier address.
    expect([list()[0], notified()]).toMatchObject([{ status: 'active', renewals: 1 }, [before[0]! + 1, before[1]]]);
    client.site.forget();
    // Once answered, the renewal for the new address is finished, and an hour's lifetime needs
    // nothing more within ten minutes.
    await client.run(600_000);
    expect(client.site.asked('subscribeCov')).toEqual([]);
});

it.each([
    ['resources', 'no-space-to-add-list-element'],
    ['services', 'service-request-denied'],
] as const)('is renewed for another address once the device has room, asked each minute: %s', async (errorClass, errorCode) => {
    const { client, device, list, subscribe, keepAlive } = await start();
    await subscribe({ lifetime: 600 });
    keepAlive();
    client.site.forget();
    // The refusals last as long as the subscription made for the earlier address, whose 600 s run
    // out about then.
    const endsAt = Date.now() + 600_000;
    device.traits.before = ({ service }) => {
        if (service === 'subscribeCov' && Date.now() < endsAt) throw new Refusal(errorClass, errorCode);
    };
    await client.adapter.moveTo('10.47.0.3:47808');
    await client.run(300_000);
    expect(list()).toMatchObject([{ status: 'expired', detail: expect.stringContaining(errorClass) }]);
    await client.run(400_000);
    expect(list()).toMatchObject([{ status: 'active', renewals: 1 }]);
    // Some 700 s at one request a minute are about twelve. Asking each few seconds would go far
    // beyond 15.
    expect(client.site.asked('subscribeCov').length).toBeLessThan(15);
});

it("gets back all of its subscriptions from a device whose table is full of those for this computer's earlier address", async () => {
    const { client, device, list, command, subscribe } = await start();
    const lifetimes = [100, 400, 600];
    for (const [at, lifetime] of lifetimes.entries()) await subscribe({ subscriberProcessIdentifier: at + 1, lifetime });
    for (const { id } of list()) command({ command: 'autoRenew', id, autoRenew: true });
    device.traits.before = ({ service, from, request }) => {
        if (service !== 'subscribeCov') return;
        // A request for the same address and process replaces what is there and needs no room, so
        // only the rest count towards the full table.
        const others = SubscriptionsOf(device).filter(
            ({ peer, process }) => peer.address !== from || process !== request.subscriberProcessIdentifier,
        );
        // After the move, three subscriptions for the earlier address fill the table. Places come
        // free only as those run out after 100, 400 and 600 s, which is why 700 s are needed.
        if (others.length >= lifetimes.length) throw new Refusal('resources', 'no-space-to-add-list-element');
    };
    await client.adapter.moveTo('10.47.0.3:47808');
    await client.run(700_000);
    expect(list()).toMatchObject(lifetimes.map(() => ({ status: 'active', autoRenew: true })));
    // Counts distinct processes, as one process may be held for two addresses.
    expect(new Set(SubscriptionsOf(device).map(({ process }) => process)).size).toBe(lifetimes.length);
});

it('sends its list a few times a second under a flood of notifications', async () => {
    const { client, device, list, subscribe } = await start();
    await subscribe();
    // Drops the lists sent so far, so that only those of the flood are counted.
    client.messages.length = 0;
    for (let value = 0; value < 1000; value++) {
        device.object('analog-input 1').set('present-value', value);
        await client.run(1);
    }
    await client.run(300);
    // The first notification on subscribing and one for each of the 1000 changes. Lists may be
    // skipped, but counts may not.
    expect(list()[0]!.notifications).toBe(1001);
    expect(client.sent(Names.EVENT_BROKER_COV_SUBSCRIPTIONS).length).toBeLessThan(10);
});

// A refusal leaves the earlier 60 s in force. Without an answer the device may have accepted, so
// the new 600 s are taken over.
it.each([
    ['refused', new Refusal('services', 'cov-subscription-failed'), 60],
    ['unanswered', Breakdown.silence(), 600],
])('stays active when a second subscribe is %s', async (_, fault, lifetime) => {
    const { client, device, list, subscribe } = await start();
    await subscribe();
    device.traits.before = () => {
        throw fault;
    };
    await subscribe({ lifetime: 600 });
    await client.run(4000);
    expect(list()).toMatchObject([{ status: 'active', lifetime, parameters: { lifetime } }]);
});

it('cancels before a disconnect, also where the acknowledgement was lost', async () => {
    const { client, device, list, subscribe, disconnect } = await start();
    await subscribe({ networkKey: client.keyOf(8) });
    // Silent through both disconnects, to show that one device that doesn't answer can't hold up
    // the leaving.
    client.site.device(8).traits.silent = true;
    device.traits.before = () => void (device.traits.silent = true);
    await subscribe({ lifetime: 0 });
    Object.assign(device.traits, { before: undefined, silent: false });
    // The client isn't connected through this network, so the command must change nothing.
    disconnect('BACnetMSTP');
    await client.run(4000);
    expect([list().map(({ status }) => status), SubscriptionsOf(device).length]).toEqual([['active', 'noReply'], 1]);

    disconnect('BACnetIP');
    // Device 7 is cancelled although it was only in the state of no reply. Device 8 stays in the
    // list with its own detail, and the wait for it is cut short at about a second.
    await client.run(1100);
    expect(SubscriptionsOf(device)).toEqual([]);
    expect(list()).toMatchObject([{ status: 'expired', detail: expect.stringContaining("hadn't answered yet") }]);
    expect(client.adapter.IsConnected()).toBe(false);
});

it('cancels one that was renewed after its end, though the device was not heard to agree', async () => {
    const { client, device, list, command, subscribe } = await start();
    await subscribe({ lifetime: 10 });
    // Past its end, so the renewal below starts from an expired entry, not an active one.
    await client.run(20_000);
    device.traits.before = () => void (device.traits.silent = true);
    command({ command: 'renew', id: list()[0]!.id });
    await client.run(5000);
    Object.assign(device.traits, { before: undefined, silent: false });
    // The client knows of no agreement while the device does hold it; `cancelAll` therefore has to
    // include entries without a reply.
    expect([list(), SubscriptionsOf(device).length]).toMatchObject([[{ status: 'noReply' }], 1]);
    command({ command: 'cancelAll' });
    await client.run(1000);
    expect([list(), SubscriptionsOf(device)]).toEqual([[], []]);
});

it.each([
    ['is unanswered', 0, 1000],
    ['waits to be sent again', 10, 4000],
])('is rid of a subscription that is cancelled while the request for it %s', async (_, others, waitMs) => {
    const { client, device, list, command, subscribe } = await start();
    device.traits.silent = true;
    // Two retries would still be to come, and with no end the subscription would stay on the
    // device if one of them got through.
    await subscribe({ lifetime: 0, _meta: { retryCount: 2, requestId: 's' } });
    const read = { ...readingOf(client), _meta: { timeoutMs: 20_000 } };
    // Ten unanswered reads of 20 s each keep the line busy, so that the retry has to wait its
    // turn.
    for (let count = 0; count < others; count++) await client.ask(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, read, 0);
    await client.run(waitMs);
    // The device answers again before the cancellation, so a retry that was still sent would show
    // as a subscription held at the end.
    device.traits.silent = false;
    command({ command: 'cancel', id: list()[0]!.id });
    await client.run(30_000);
    expect([SubscriptionsOf(device), list()]).toEqual([[], []]);
    expect(client.outcomeOf('s').results.at(-1)).toMatchObject({ ok: false, outcome: 'unanswered' });
});

it('is rid of a subscription that is cancelled while it waits to be asked for anew', async () => {
    const { client, device, list, command, subscribe } = await start();
    await subscribe();
    device.traits.silent = true;
    const read = { ...readingOf(client), _meta: { timeoutMs: 4000 } };
    // The reads go first and get no answer, so the second subscribe is still queued when the
    // cancellation comes.
    for (let count = 0; count < 10; count++) await client.ask(Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY, read, 0);
    await subscribe({ lifetime: 0, _meta: { requestId: 's' } });
    device.traits.silent = false;
    command({ command: 'cancel', id: list()[0]!.id });
    await client.run(30_000);
    expect([SubscriptionsOf(device), list()]).toEqual([[], []]);
    // The queued request is withdrawn before it reaches the network, and its caller is told so.
    expect(client.outcomeOf('s').results).toMatchObject([{ ok: false, outcome: 'notSent' }]);
    // The cancellation applies only to what came before it; a new request for the same
    // subscription goes through.
    await subscribe();
    expect(SubscriptionsOf(device)).toHaveLength(1);
});

it('takes no subscription for active whose link was lost before another network was joined', async () => {
    const { client, list, subscribe, keepAlive } = await start();
    await subscribe({ lifetime: 0 });
    await subscribe({ subscriberProcessIdentifier: 2 });
    keepAlive();
    await client.adapter.Disconnect();
    client.adapter.reports!.linkLost('The cable is out.');
    await client.run();
    await client.connect();
    client.site.forget();
    // Longer than the 60 s lifetime, so a renewal still planned from the earlier connection would
    // have been sent by now.
    await client.run(100_000);
    expect(list()).toMatchObject(Array(2).fill({ status: 'expired', detail: expect.stringMatching(/^Its network was left\./) }));
    expect(client.site.asked('subscribeCov')).toEqual([]);
});

it('tries nothing while there is no connection, and says that the next one ends the auto-renewal', async () => {
    const { client, list, subscribe, keepAlive } = await start();
    await subscribe();
    keepAlive();
    await client.adapter.Disconnect();
    client.adapter.reports!.linkLost('The cable is out.');
    await client.run(100_000);
    // While there is no link the auto-renewal stays on, though the lifetime runs out; it is the
    // next connection that ends it.
    expect(list()).toMatchObject([{ status: 'expired', detail: 'Its lifetime ran out.', autoRenew: true }]);
    await client.connect();
    const detail = expect.stringMatching(/^Auto-renew off: the connection to BACnet\/IP was lost/) as string;
    expect(list()).toMatchObject([{ status: 'expired', detail, autoRenew: false }]);
    expect(noticesOf(client)).toEqual([detail]);
});

it.each([
    ['the same router', undefined],
    ['another router', '10.47.0.9:47808'],
])(
    'ends the auto-renewal when another device answers at the address, through %s, and cancels there in the end',
    async (_, router) => {
        const { client, device, list, byAddress, subscribe, command } = await start();
        const receive = client.adapter.receive.bind(client.adapter);
        // Passes every frame on with the router as its sender, or with the true sender where no
        // router is given.
        client.adapter.receive = (frame, from) => receive(frame, router ?? from);
        await subscribe();
        // This one is bound to the address, not to a device, so it goes on whoever answers there.
        await subscribe({ networkKey: byAddress(7), subscriberProcessIdentifier: 2 });
        for (const { id } of list()) command({ command: 'autoRenew', id, autoRenew: true });
        // The same simulated device now gives another instance, which looks to the client like a
        // replacement at that address.
        Object.assign(device.self.id, { instance: 9 });
        await client.run(50_000);
        const ended = {
            autoRenew: false,
            renewals: 1,
            detail: 'Auto-renew off: device 9 now answers at the address of device 7.',
        };
        expect(list()).toMatchObject([ended, { autoRenew: true, renewals: 1 }]);
        expect(noticesOf(client)).toEqual([expect.stringContaining(ended.detail)]);
        await Promise.all([client.StopClient(), client.run(1000)]);
        // The subscription whose auto-renewal ended was still renewed once, so stopping has to
        // cancel it too.
        expect(SubscriptionsOf(device)).toEqual([]);
    },
);

it('carries out the commands of the page', async () => {
    const { client, device, list, command, subscribe, keepAlive } = await start();
    for (const process of [1, 2, 3, 4, 5]) await subscribe({ subscriberProcessIdentifier: process, lifetime: 0 });
    // Read before any command, since cancelling and forgetting shorten the list and would shift
    // the places.
    const [first = '', second = '', third = ''] = list().map(({ id }) => id);
    keepAlive();
    command({ command: 'renew', id: first });
    command({ command: 'cancel', id: second });
    command({ command: 'forget', id: third });
    // An unknown id must have no effect on the entries.
    command({ command: 'cancel', id: 'none' });
    await client.run();
    expect(list()).toMatchObject([
        { renewals: 1, autoRenew: false },
        { subscriberProcessIdentifier: 4 },
        { subscriberProcessIdentifier: 5 },
    ]);
    command({ command: 'cancelAll' });
    await client.run();
    // Process 3 was forgotten, which removes the entry without asking the device, so `cancelAll`
    // no longer reaches it.
    expect([list(), SubscriptionsOf(device).map(({ process }) => process)]).toEqual([[], [3]]);
});
