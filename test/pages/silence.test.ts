/** What the user reads of devices that stay silent, have moved, or refuse what they are asked again and again. */
import { isDeepStrictEqual } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BrokerNames } from '../../src/Common/BrokerNames';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import { SendBACnetAction, SendReadProperty } from '../../src/Frontend/BACnetActions/Senders';
import { EventNames } from '../../src/Frontend/bridge';
import { emitter } from '../../src/Frontend/Common/EventBus';
import { useBrindorStore } from '../../src/Frontend/stores/Brindor';
import { useDeviceHealthStore } from '../../src/Frontend/stores/DeviceHealth';
import { useMonitorListWatchersStore } from '../../src/Frontend/stores/monitorStore';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { VirtualDevicesOf } from '../client/VirtualDevices';
import { Analog, Breakdown, Refusal } from '../site';
import { StartMainData } from './MainData';

const objects = [Analog('analog-input 1', 'Temp', 21, 'degrees-celsius')];
const SWITCHED_ON = 'Check that the device is switched on';

async function start() {
    const devices = [1001, 1002].map(instance => ({ instance, objects }));
    const window = await StartMainData(devices, { network: { BACnetIP: { enabled: true } } });
    const { client, host } = window;
    // Whenever the callback finds no active transport, it asks for the configuration again, so the
    // tests don't start before the store knows one.
    await window.until(
        () => useBrindorStore().activeTransport ?? host.onSend?.(EventNames.EVENT_BROKER_BRINDOR_CONFIG_GET, undefined),
    );
    await window.scan();
    await client.run(5000);
    DeviceHealthPoller.Resume();
    onTestFinished(DeviceHealthPoller.Pause);
    NotificationsInstance.clear();
    return {
        ...window,
        // Watches analog-input 1 of the device, polled every 5 seconds. The key is taken when this
        // is called, so it names the place where the device is at that moment.
        watch(instance: number) {
            const list = useMonitorListWatchersStore();
            list.SetPollingRate(5000);
            host.deliver(EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW);
            list.addPath(`${client.keyOf(instance)}/0/1`);
        },
        silence: (...instances: number[]) => {
            for (const { traits, instance } of client.site.devices) traits.silent = instances.includes(instance);
        },
    };
}

/**
 * Keeps only notices about a single device. The results of scans lack "Device: " in their heading
 * and would otherwise upset the counts.
 */
const notices = () => [...NotificationsInstance.list.values()].filter(({ heading }) => heading.includes('Device: '));
/**
 * Cuts everything up to "Device: " and everything from the next ": " on, which leaves text such as
 * "1001 isn't answering". Both cuts need the g flag.
 */
const headings = () => notices().map(({ heading }) => heading.replace(/.*Device: |: .*/g, ''));

test('Clear Network Tree takes back that devices are silent or replaced, whatever was still under way; a watched one is told of anew', async () => {
    const { client, until, watch, silence, ClearData, scan, ...window } = await start();
    client.site.exchange(1001, 1002);
    // Both notices must be there before the tree is cleared, or the empty list afterwards would
    // prove nothing.
    await until(() => notices().length === 2);
    ClearData();
    expect(headings()).toEqual([]);
    await scan();
    await client.run(70_000);
    expect(headings()).toEqual([]);

    watch(1001);
    silence(1001, 1002);
    await until(() => notices().length === 2);
    // With a poll of each on its way.
    for (const { _meta } of window.deviceTree.Devices()) DeviceHealthPoller.PollNow(_meta.path);
    // Long enough for the polls to be sent, too short for them to time out, so their failures
    // arrive after the tree has been cleared.
    await client.run(100);
    ClearData();
    expect(headings()).toEqual([]);
    // 1002 answers again and is found by the scan. 1001 stays silent and is missing from the new
    // tree, but its object is still watched, so it alone gets a notice.
    silence(1001);
    await scan();
    await client.run(70_000);
    expect(headings()).toEqual(["1001 isn't answering"]);
});

test('a scan that ends with the tree says nothing of devices that had left their addresses', async () => {
    const { client, until, SendDiscover, everything, ClearData } = await start();
    client.site.exchange(1001, 1002);
    client.site.forget();
    // Slow answers keep the scan going long enough for the tree to be cleared in the middle of it.
    // That is also why the discovery is sent without waiting for its end.
    for (const { traits } of client.site.devices) traits.delayMs = 900;
    SendDiscover(everything);
    // After the exchange, a request for the object list of 1002 that reaches 1001 shows that the
    // scan is asking at an old address. The comparison is strict, so a request with further fields
    // doesn't count.
    const ofObjectList = { objectIdentifier: { type: 8, instance: 1002 }, propertyIdentifier: 76 };
    await until(() => client.site.asked('readProperty', 1001).some(({ request }) => isDeepStrictEqual(request, ofObjectList)));
    ClearData();
    await client.run(30_000);
    expect(headings()).toEqual([]);
});

test('a single lost frame is no silence; what is shown of a device is read again after a true one, also while the window is away', async () => {
    const { client, until, silence, selectedKey } = await start();
    const key = (selectedKey.value = client.keyOf(1001));
    const { silenceOf } = useDeviceHealthStore();
    const { traits } = client.site.device(1001);
    const asked = () => client.site.asked(undefined, 1001).map(({ service }) => service);
    client.site.forget();
    // Lost requests are counted as well, so the count moves on from 4 to 5 and the next one gets
    // through: one in five is lost, never two running.
    traits.before = () => {
        if (asked().length % 5 === 4) throw Breakdown.silence();
    };
    await client.run(600_000);
    // More than ten requests mean that the count has passed 4 and 9, so at least two were lost.
    // Plain readProperty throughout shows that none of the losses made the page read its contents
    // again.
    expect(asked().length).toBeGreaterThan(10);
    expect([...new Set(asked())]).toEqual(['readProperty']);
    expect(silenceOf(key)).toBeUndefined();

    silence(1001);
    await until(() => useDeviceHealthStore().getRecord(key).inFlight);
    // Pausing stands for the window being away. The poll must be in flight already, because its
    // failure is what records the silence while no new polls are started.
    DeviceHealthPoller.Pause();
    await until(() => silenceOf(key));
    traits.before = undefined;
    silence();
    DeviceHealthPoller.Resume();
    // None of these had been asked in the ten minutes before, so one now means that the contents
    // shown are being read again.
    await until(() => asked().includes('readPropertyMultiple'));
});

test('the notice of a silent device says where its instance is heard, and what to do next', async () => {
    const { client, until, watch, silence, ClearData, scan, deviceTree } = await start();
    watch(1001);
    silence(1001);
    const advice = () => notices().map(notice => [notice.advice, notice.fullDescription].map(text => String(text)));
    // Expects exactly one notice, with the text in both its short advice and its full description.
    const says = (text: string) => [[expect.stringContaining(text), expect.stringContaining(text)]];
    await until(() => notices().length === 1);
    expect(advice()).toEqual(says(SWITCHED_ON));

    // Neither one of ours nor one in the next network is it.
    await VirtualDevicesOf(client).add(1001);
    // Two entries with instance 1001 are now in the tree, the silent one and our virtual one, so
    // the unchanged advice is not just a matter of the virtual one being unknown.
    await until(() => deviceTree.WithInstance(1001).length === 2);
    const neighbour = await client.site.add({ instance: 1001, objects, network: 5 });
    neighbour.announce();
    await client.run(100);
    expect(advice()).toEqual(says(SWITCHED_ON));
    // Without a network of its own, this one is on the same network as the silent device, so it
    // can be the same device at a new address.
    const moved = await client.site.add({ instance: 1001, objects });
    moved.announce();
    await client.run(100);
    const place = `Device 1001 is heard at IP ${moved.station.address}. If it has moved there, `;
    expect(advice()).toEqual(says(`${place}choose Clear Network Tree and scan again`));
    expect(advice().flat().join()).not.toContain(SWITCHED_ON);

    ClearData();
    // The cleared tree has also forgotten where 1001 was heard, so the watched object brings back
    // the general advice until the scan hears the device again.
    await until(() => notices().length === 1);
    expect(advice()).toEqual(says(SWITCHED_ON));
    await scan();
    // Clearing the tree can't help any more, as it has just been built anew. What still points to
    // the old address is the watched object, so the advice names the Monitor List.
    expect(advice()).toEqual(says(`${place}remove its objects from the Monitor List`));
});

const ask = (networkKey: string) =>
    SendReadProperty({ networkKey, properties: [{ objectType: 0, objectInstance: 1, propertyIdentifier: 85 }] });
/** Of the scan, of the background reads and of what the user has read himself. */
const advice = () => [...NotificationsInstance.list.values()].map(notice => `${notice.advice} ${notice.fullDescription}`);

test('where an I-Am arrives and no answer does, every notice says that the device was switched on then, until it no longer announces itself', async () => {
    const { client, scan, silence } = await start();
    const { traits } = client.site.device(1001);
    // Clears the list and brings about three failures, then counts the notices by their advice:
    // first those saying that the device was switched on, then those asking to check that.
    const told = async () => {
        NotificationsInstance.clear();
        await scan();
        ask(client.keyOf(1001));
        await client.run(70_000);
        expect(advice()).toHaveLength(3);
        return [/witched on when .* power has failed since, .* \(NAT\)/, SWITCHED_ON].map(
            text => advice().filter(each => each.match(text)).length,
        );
    };
    // Who-Is still gets through, so the device announces itself while everything else asked of it
    // goes unanswered.
    traits.before = ({ service }) => {
        if (service !== 'whoIs') throw Breakdown.silence();
    };
    await client.run(70_000);
    expect(await told()).toEqual([3, 0]);
    silence(1001);
    // With no I-Am either, none may claim that the device was on. Two ask to check it, and the
    // third says neither.
    expect(await told()).toEqual([0, 2]);
    // Well again, and then without power right after an I-Am.
    traits.before = undefined;
    silence();
    await scan();
    const again = notices().find(({ heading }) => heading.includes('answers again'));
    // This notice has no advice, which the template turns into the word "undefined"; the pattern
    // relies on that to check that it is missing.
    expect(`${again?.advice} ${again?.fullDescription}`).toMatch(/^undefined.*timed out(?!.*switched on)/i);
    NotificationsInstance.clear();
    // The device answers Who-Is and then falls silent with the first other request. An I-Am from
    // just before must not count as proof that it is still on, so the usual advice is expected.
    traits.before = ({ service }) => {
        traits.silent = service !== 'whoIs';
        if (traits.silent) throw Breakdown.silence();
    };
    await scan();
    expect(notices().map(notice => notice.advice)).toEqual([expect.stringContaining(SWITCHED_ON)]);
});

test('answers that come after the timeout are told of as such, to whoever waits for one too', async () => {
    const { client, until } = await start();
    const { traits } = client.site.device(1001);
    traits.delayMs = 3900;
    ask(client.keyOf(1001));
    // One notice is for the user's own read, the other for the background reads. The time that
    // follows lets the late answers arrive, which changes the advice in both.
    await until(() => notices().length === 2);
    await client.run(10_000);
    const isLate = expect.stringMatching(/^An answer came, but after the timeout.* APDU Timeout/);
    expect(notices().map(notice => notice.advice)).toEqual([isLate, isLate]);
    expect(advice().join()).not.toContain(SWITCHED_ON);

    // That one comes in time takes nothing back. One that is gone is told of as ever.
    traits.delayMs = 0;
    await client.run(70_000);
    expect(notices().map(notice => notice.advice)).toEqual([isLate, isLate]);
    traits.silent = true;
    await client.run(70_000);
    expect(notices().map(notice => notice.advice)).toContainEqual(expect.stringContaining(SWITCHED_ON));

    // The write goes to a new analog-value, with answers late again. Its notice must say that the
    // device accepted the value, as a user who reads only of a timeout might send it again.
    Object.assign(traits, { silent: false, delayMs: 3900 });
    client.site.device(1001).add(Analog('analog-value 1', 'Setpoint', 21, 'degrees-celsius'));
    const properties = [{ objectType: 2, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: 22 }];
    SendBACnetAction(
        BrokerNames.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY,
        { networkKey: client.keyOf(1001), properties },
        'write',
    );
    await client.run(10_000);
    expect(advice().join()).toContain('The device has accepted it, but after the timeout');
});

test('a renewal that is refused all night is counted in one notice, and opens no drawer over the work', async () => {
    const { client } = await start();
    const subscribe = { subscriberProcessIdentifier: 1, monitoredObjectType: 0, monitoredObjectInstance: 1, lifetime: 60 };
    client.push(BrokerNames.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, { ...subscribe, networkKey: client.keyOf(1001) });
    await client.run(1000);
    // The first subscription has to succeed, since the command to renew needs its id. That is why
    // the refusals are set up only afterwards.
    const { id } = client.sent(BrokerNames.EVENT_BROKER_COV_SUBSCRIPTIONS).at(-1)![0]!;
    const command = { command: 'autoRenew', id, autoRenew: true } as const;
    client.tell(BrokerNames.EVENT_BACNET_CLIENT_COV_SUBSCRIPTIONS_CONTROL, command);
    // Only renewals are refused. Other requests are still answered, so no notice of a silent
    // device mixes with the one counted here.
    client.site.device(1001).traits.before = ({ service }) => {
        if (service === 'subscribeCov') throw new Refusal('resources', 'no-space-to-add-list-element');
    };
    const opened = vi.fn();
    emitter.on('notifications:openDrawer', opened);
    onTestFinished(() => emitter.off('notifications:openDrawer', opened));
    // With a lifetime of 60 seconds, ten minutes bring many refusals, and they must end up as a
    // count at the end of one heading.
    await client.run(600_000);
    expect(notices()).toMatchObject([{ heading: expect.stringMatching(/SubscribeCOV.*No Space.*\(\d+ times\)$/) }]);
    expect(opened).not.toHaveBeenCalled();
});

// The selected part replaces the device's own at the end of its key, and an empty one means that
// no page is selected. The last two rows differ only in who sent the read.
test.each<[string, selected: string, isOfUser: boolean, opens: boolean]>([
    ["the object's page", '/1001/0/1', false, true],
    ["its device's", '/1001', false, true],
    ['the next one', '/1001/0/2', false, false],
    ['no page, as beneath the commands', '', false, false],
    ['any page, for what its user has sent', '', true, true],
])('a read that fails opens the drawer over %s: %#', async (_, selected, isOfUser, opens) => {
    const { client, selectedKey } = await start();
    const device = client.keyOf(1001);
    const properties = [{ objectType: 0, objectInstance: 1, propertyIdentifier: 28 }];
    const opened = vi.fn();
    // The emitter's on returns the function that unsubscribes, so it can be registered for the end
    // of the test directly.
    onTestFinished(emitter.on('notifications:openDrawer', opened));
    SendReadProperty({ networkKey: `${device}/0/1`, properties, _meta: isOfUser ? { requestId: 'sent' } : {} });
    // The page is chosen after sending but before the failure arrives, so what counts is the page
    // open at that moment. The notice is expected in every row; only the drawer differs.
    selectedKey.value = selected && device.replace(/\/1001$/, selected);
    await client.run(1000);
    expect([notices().length, opened.mock.calls.length]).toEqual([1, Number(opens)]);
});
