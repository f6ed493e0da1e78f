/** The computer is carried to another building, which has partly equal device and network numbers, and back again. */
import { expect, onTestFinished, test } from 'vitest';
import { IsAnsweredByAnother } from '../../src/Common/Records/MonitorList';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import { SendReadProperty } from '../../src/Frontend/BACnetActions/Senders';
import { EventNames } from '../../src/Frontend/bridge';
import { emitter } from '../../src/Frontend/Common/EventBus';
import { useMonitorListWatchersStore } from '../../src/Frontend/stores/monitorStore';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { OWN_INSTANCE } from '../client';
import { VirtualDevicesOf } from '../client/VirtualDevices';
import { Analog, Site, type DeviceDescription } from '../site';
import { StartMainData } from './MainData';

const objects = [Analog('analog-input 1', 'Temp', 21, 'degrees-celsius')];
const plain = (...instances: number[]) => instances.map(instance => ({ instance, objects }));
/**
 * Addresses go by position, so order matters: 1001 comes first here and 1002 comes first in
 * SECOND, which puts 1002 at the address that 1001 had.
 */
const FIRST: DeviceDescription[] = [
    ...plain(1001, 1002, 1003),
    { instance: 2000, routes: [2001] },
    ...[3001, 3002].map(instance => ({ instance, objects, network: 2001 })),
];
/** 1002 has another address, 3001 is behind another router, and 3002 is at another place there. Two share an instance. */
const SECOND: DeviceDescription[] = [
    ...plain(1002, 1010),
    { instance: 2010, routes: [2001] },
    ...plain(1030, 1030),
    ...[3001, 3010, 3002].map(instance => ({ instance, objects, network: 2001 })),
];

type Window = Awaited<ReturnType<typeof start>>;

/**
 * Each test begins from a scanned tree with no notices. The health poller is a shared object, so
 * it is paused again when the test ends; otherwise its polls would run on into the next one.
 */
async function start(devices = FIRST) {
    const window = await StartMainData(devices, { network: { BACnetIP: { enabled: true } } });
    const { client, host } = window;
    await client.run(100);
    DeviceHealthPoller.Resume();
    onTestFinished(DeviceHealthPoller.Pause);
    expect(await window.scan()).toMatchObject({ type: 'success' });
    NotificationsInstance.clear();
    return {
        ...window,
        /** Until all have been polled. */
        settle: () => client.run(70_000),
        // Takes the entry for the key from the latest monitor list update sent to the window; it
        // is undefined while none has been sent.
        card: (key: string) => host.sent(EventNames.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA).at(-1)?.[key],
    };
}

/**
 * Headings come in the order of the store's list, and the tests compare whole arrays, so an
 * additional notice or a changed order fails them.
 */
const headings = () => [...NotificationsInstance.list.values()].map(({ heading }) => heading);
const missing = (count: number) => `No longer answering: ${count} device${count === 1 ? '' : 's'} of the tree`;

// Each row decides when the move happens relative to the connection: before a new connect, before
// a sleep, or during 60 seconds without network. The optional third value is the port used in the
// second building.
test.each<[string, (window: Window, move: () => Promise<unknown>) => Promise<unknown>, number?]>([
    ['connects there', ({ client }, move) => move().then(client.connect)],
    ['connects there on another port', ({ client }, move) => move().then(client.connect), 47809],
    ['sleeps on the way', ({ client }, move) => move().then(() => client.sleep())],
    ['has no network on the way', ({ client }, move) => client.away(60, move)],
])('who %s reads at once of all that is left behind, and of no duplicate but the true one', async (_, travel, port = 47808) => {
    const window = await start();
    const { client, host, scan, settle, card } = window;
    const point = `${client.keyOf(1001)}/0/1`;
    useMonitorListWatchersStore().addPath(point);
    host.deliver(EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW);
    await client.run(1000);
    // The point must have a value before the journey, or the later check on its card would prove
    // nothing about a change.
    expect(card(point)?.[85]?.PropertyValue).toBeDefined();

    const [first, second] = [client.site, new Site(SECOND)];
    onTestFinished(() => second.close());
    // With port 47808 the replacement changes nothing, so both buildings give out the same
    // addresses. With 47809 no device there sits at an address from the first building.
    const there = { ...client.wire, addressOf: (index: number) => client.wire.addressOf(index).replace('47808', String(port)) };
    // The comma closes the site being left before the other opens on the same wire, and returns
    // the promise of the opening for the journey to wait on.
    await travel(window, () => (first.close(), second.open(there)));
    await client.run(15_000);
    // On the same port 1002 now answers where 1001 was, so the card is marked as answered by
    // another. On port 47809 nobody is at the old address, so the mark must stay away.
    expect(IsAnsweredByAnother(card(point)!)).toBe(port === 47808);
    await settle();
    // All six count as missing, even though 1002, 3001 and 3002 exist here too: a device is known
    // by its place as well as its instance, and theirs has changed.
    expect(headings()).toEqual([missing(6)]);
    const advice = expect.stringContaining('If you have come to another building, choose Clear Network Tree and scan again.');
    expect(await scan()).toMatchObject({ heading: "Scan finished: 6 devices didn't answer", advice });
    // 1002, 3001 and 3002 are now known at two places, but the old ones are silent and cause no
    // duplicate notice. Only 1030 has two devices that both answer.
    expect(headings()).toEqual([missing(6), 'Duplicate device ID 1030 detected', expect.stringContaining('Scan finished')]);

    NotificationsInstance.clear();
    await travel(window, () => (second.close(), first.open(client.wire)));
    await settle();
    await scan();
    // Back home the six of FIRST answer again, and the eight entries of SECOND are the ones
    // missing. The two called 1030 count separately, and being silent they are no longer reported
    // as duplicates.
    expect(headings()).toEqual([missing(8), "Scan finished: 8 devices didn't answer"]);
    window.ClearData();
    await client.run(0);
    expect(headings()).not.toContain(missing(8));
});

test('at the same site nobody reads of a reconnect; what is silent from then on has one notice, which returns for a further one', async () => {
    const { client, settle, scan } = await start();
    // Sets the flag on every device, so the list given is the complete set of silent ones:
    // silence(1001) after silence(1001, 1002) lets 1002 speak again, and silence() lets all of
    // them.
    const silence = (...instances: number[]) => {
        for (const { traits, instance } of client.site.devices) traits.silent = instances.includes(instance);
    };
    await client.connect();
    await settle();
    expect(headings()).toEqual([]);
    // Heard again, it has a notice of its own.
    silence(1001);
    await settle();
    expect(headings()).toEqual([expect.stringMatching(/1001 isn't answering/)]);

    silence(1001, 1002);
    await client.connect();
    await settle();
    // Silent across a reconnect, 1001 and 1002 share one notice, and the separate one that 1001
    // had is gone.
    expect(headings()).toEqual([missing(2)]);
    NotificationsInstance.clear();
    await client.connect();
    await settle();
    // The same two are still silent, but they have been told of already, so another reconnect
    // brings nothing back after the user has cleared the list.
    expect(headings()).toEqual([]);
    // What the user sends is told of.
    SendReadProperty({
        networkKey: client.keyOf(1001),
        properties: [{ objectType: 0, objectInstance: 1, propertyIdentifier: 85 }],
    });
    emitter.emit('tree:discoverDevice', { path: client.keyOf(1002) });
    await client.run(30_000);
    expect(headings()).toEqual([expect.stringMatching(/1001 - Timeout/), expect.stringMatching(/1002 isn't answering/)]);

    NotificationsInstance.clear();
    silence(1001, 1002, 1003);
    await client.connect();
    await settle();
    // A newly missing device, 1003, brings the notice back, and it counts all three rather than
    // only the new one.
    expect(headings()).toEqual([missing(3)]);
    silence(1001);
    await settle();
    // The notice follows the devices without a reconnect: 1002 and 1003 answer again, which leaves
    // one.
    expect(headings()).toEqual([missing(1)]);
    silence();
    await scan();
    expect(headings()).toEqual(['Scan finished: 6 devices answered']);
});

test('a duplicate is told of without a scan too, and withdrawn once it is mended, or left behind', async () => {
    const { client, settle, scan, deviceTree, ClearData } = await start(plain(1001, 1002));
    let site = client.site;
    // Puts a new site at the same addresses, given out in the order of the instances. The closers
    // read the shared variable when the test ends, so each of them closes the last site; earlier
    // ones were closed by the next replacement.
    async function replace(...instances: number[]) {
        site.close();
        site = await new Site(plain(...instances)).open(client.wire);
        onTestFinished(() => site.close());
    }
    // Pairs what the user reads with what the tree has marked, since the two can differ: a cleared
    // notice leaves the marks on the devices.
    const duplicates = () => [
        headings().filter(heading => heading.startsWith('Duplicate')),
        deviceTree.Devices().flatMap(({ _meta, duplicateSources }) => (duplicateSources ? _meta.path : [])),
    ];
    // Hosts 1 and 3 are the first and third places in replace(1001, 1004, 1001); host 2 belongs to
    // 1004.
    const told = [['Duplicate device ID 1001 detected'], [1, 3].map(host => `/IP/10.47.16.${host}:47808/0//1001`)];
    await replace(1001, 1004, 1001);
    await client.connect();
    // The other one hasn't been heard there yet.
    site.devices[2]!.announce();
    await settle();
    expect(duplicates()).toEqual(told);
    NotificationsInstance.clear();
    await client.connect();
    await settle();
    // A reconnect doesn't repeat the cleared notice although the marks remain. Only the scan that
    // follows tells of it again.
    expect(duplicates()).toEqual([[], told[1]]);
    await scan();
    expect(duplicates()).toEqual(told);

    // Host 3 now answers as 1005, so just one 1001 is left, and both the notice and the marks must
    // go without the tree being cleared.
    await replace(1001, 1004, 1005);
    site.devices[2]!.announce();
    await settle();
    await scan();
    expect(duplicates()).toEqual([[], []]);

    await replace(1001, 1004, 1001);
    await scan();
    expect(duplicates()).toEqual(told);
    ClearData();
    expect(duplicates()).toEqual([[], []]);
    await scan();
    expect(duplicates()).toEqual(told);
    // This time no scan follows: the reconnect and the polls alone have to find that the second
    // 1001 is gone.
    await replace(1001, 1006, 1007);
    await client.connect();
    await settle();
    expect(duplicates()).toEqual([[], []]);
});

test('a controller that has an instance of ours keeps it: a virtual device is silent there, and the Brindor gets another one', async () => {
    const { client, settle, scan } = await start(plain(1001));
    // The scan after this brings 5000 into the tree while it is still ours alone. The new site
    // then has its own 5000 and a device with OWN_INSTANCE, but only the latter may lead to a
    // duplicate notice.
    await VirtualDevicesOf(client).add(5000);
    await scan();
    client.site.close();
    const site = await new Site(plain(1001, 5000, OWN_INSTANCE)).open(client.wire);
    onTestFinished(() => site.close());
    await client.connect();
    await settle();
    await scan();
    const duplicates = [...NotificationsInstance.list.values()].filter(({ heading }) => heading.startsWith('Duplicate'));
    expect(duplicates.map(({ advice }) => advice)).toEqual([
        'One of them is this Brindor: choose another instance for it on the Connect page.',
    ]);
});
