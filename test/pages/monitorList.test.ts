/*
 * Drives the monitor list from the store's calls and the host's events through to simulated BACnet
 * devices, then checks what was read, shown and saved. Each test calls start, which connects the
 * client, sets a polling rate of one second and opens the list window. From then on time moves
 * only as the test advances it, and the results are taken from the messages the host has received.
 * Object keys tie it all together: the same string names an entry in the saved list, in the
 * snapshots and in the read requests.
 */
import { mount } from '@vue/test-utils';
import { expect, it, onTestFinished, vi } from 'vitest';
import { effectScope } from 'vue';
import { NumberOf, TextOf } from '../../src/Common/Packet';
import type { VirtualDeviceRequest } from '../../src/Common/Records/BrindorState';
import type { ActivityLogMessage } from '../../src/Common/Records/Replies';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import { SendDiscoverObjects } from '../../src/Frontend/BACnetActions/Senders';
import { ApplicationSettings, EventNames } from '../../src/Frontend/bridge';
import { emitter } from '../../src/Frontend/Common/EventBus';
import EditSettings from '../../src/Frontend/Components/Monitor/EditSettings.vue';
import { MAX_KEYS_SENT_WHOLE } from '../../src/Frontend/Layout/Controller/useMonitorList';
import { useTreeUpkeep } from '../../src/Frontend/Layout/Controller/useTreeUpkeep';
import { useBrindorStore } from '../../src/Frontend/stores/Brindor';
import { useDeviceHealthStore } from '../../src/Frontend/stores/DeviceHealth';
import { GetEventNotifications, RecordEventNotificationFromPacket } from '../../src/Frontend/stores/EventNotificationLog';
import { useMonitorListWatchersStore } from '../../src/Frontend/stores/monitorStore';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { OWN_ADDRESS, OWN_INSTANCE } from '../client';
import { Decode, Frames } from '../Packets';
import { Analog, Breakdown, Campus, MultiState, Refusal, SmallBuilding, type DeviceDescription } from '../site';
import { StartMainData } from './MainData';

const SNAPSHOT = EventNames.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA;
/**
 * The async variant lets promises settle between timers, so replies to a read can arrive while
 * time advances. With 0 it runs only what is already due, which lets watchers react before another
 * poll comes round.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** The monitor list window is open, and nothing has been scanned. */
async function start(devices: DeviceDescription[]) {
    const data = await StartMainData(devices, { network: { BACnetIP: { enabled: true } } });
    const { host, client } = data;
    // The condition is also the trigger: while no transport is active, each check asks the host
    // for the configuration again. Going on earlier would open the window before there is a
    // network to poll.
    await data.until(
        () => useBrindorStore().activeTransport ?? host.onSend?.(EventNames.EVENT_BROKER_BRINDOR_CONFIG_GET, undefined),
    );
    const store = useMonitorListWatchersStore();
    // The expected counts below rest on this rate: at 1000 ms, a pass of 3000 covers about three
    // polls.
    store.SetPollingRate(1000);
    host.deliver(EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW);
    // A function rather than a list, since the host's record keeps growing and every call has to
    // see its latest state.
    const reads = () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).map(({ parameters }) => parameters);
    return {
        ...data,
        store,
        reads,
        // Counts requests, not properties: a request for several properties is found once if the
        // wanted one is among them.
        readsOf: (property: number) =>
            reads().filter(({ properties }) => properties?.some(({ propertyIdentifier }) => propertyIdentifier === property)),
        // An object's key is its device's key with the object type and instance appended, so
        // key(1001, 0, 2) ends in /1001/0/2.
        key: (device: number, type: number, instance: number) => `${client.keyOf(device)}/${type}/${instance}`,
        snapshot: () => host.sent(SNAPSHOT).at(-1) ?? {},
    };
}

it('saves at the end what a full disk has refused before', async () => {
    const { store, host } = await start([]);
    const saved: unknown[] = [];
    // An answer of false means the list was not stored. The store has to report that and keep the
    // list as still unsaved.
    host.serve('SaveMonitorList', () => false);
    store.addPath('/IP/10.0.0.5:47808/0//9/0/1');
    expect(NotificationsInstance.list.get('monitor-list-not-saved')).toBeDefined();
    // push returns the new length, so this handler records the keys and reports success in one
    // expression.
    host.serve('SaveMonitorList', list => saved.push(list.monitoredNetworkKeys) > 0);
    // Closing is announced twice, yet one save is expected: after the first succeeds, nothing is
    // left to write.
    for (let times = 0; times < 2; times++) host.deliver(EventNames.EVENT_FRONTEND_APP_CLOSING);
    expect(saved).toEqual([['/IP/10.0.0.5:47808/0//9/0/1']]);
});

it('polls while the window is open, and the window learns of every change of the list or the network', async () => {
    const { store, host, client, key, snapshot, reads } = await start(SmallBuilding());
    const [temperature, device, elsewhere] = [key(1001, 0, 2), key(1001, 8, 1001), '/MSTP/4/0//9/0/1'];
    // Four paths make three entries, because a bare device key stands for the device's own object:
    // keyOf(1001) and its /8/1001 key are the same entry.
    store.addPaths([temperature, client.keyOf(1001), device, elsewhere]);
    await pass(500);
    expect(host.savedMonitorList.monitoredNetworkKeys).toEqual([temperature, device, elsewhere]);
    // The MSTP key is saved but left out here, since the snapshot holds only objects of networks
    // that are enabled.
    expect(Object.keys(snapshot())).toEqual([temperature, device]);
    expect(NumberOf(snapshot()[temperature]?.[85]?.PropertyValue, 'Real')).toBe(22.5);
    expect(snapshot()[device]?.[77]?.PropertyValue).toMatchObject({ CharacterString: { _text: 'AHU-1' } });

    // An object that is added blanks no other card.
    store.addPath(key(1001, 0, 1));
    await pass(0);
    expect(snapshot()[temperature]?.[85]).not.toBeNull();

    // The watched objects belong to IP, so switching to SC empties the snapshot although the list
    // itself is unchanged.
    Object.assign(ApplicationSettings.settings.network, { BACnetIP: { enabled: false }, BACnetSC: { enabled: true } });
    await pass(0);
    expect(snapshot()).toEqual({});
    // Chosen, and not yet joined.
    Object.assign(ApplicationSettings.settings.network, { BACnetMSTP: { enabled: true } });
    // Longer than one polling interval, so a read of the MSTP object would have shown up by now.
    // An enabled network gets its cards, but nothing is asked on it until it is joined.
    await pass(1500);
    expect(Object.keys(snapshot())).toEqual([elsewhere]);
    expect(reads().filter(({ networkKey }) => networkKey === elsewhere)).toEqual([]);
    ApplicationSettings.settings.network.BACnetMSTP.enabled = false;
    ApplicationSettings.settings.network.BACnetIP.enabled = true;
    host.deliver(EventNames.EVENT_MONITOR_LIST_REMOVE_ITEM, temperature);
    await pass(0);
    expect(Object.keys(snapshot())).toEqual([device, key(1001, 0, 1)]);

    host.deliver(EventNames.EVENT_MONITOR_LIST_CLOSE_WINDOW);
    // Taken right after closing. Five more seconds would bring about five polls if the timer were
    // still running.
    const before = [reads().length, host.sent(SNAPSHOT).length];
    await pass(5000);
    expect([reads().length, host.sent(SNAPSHOT).length]).toEqual(before);
    // Removal must match whole key segments. The cut key ends in /100 and is a plain text prefix
    // of /1001, and the empty string is a prefix of everything, yet neither may remove an entry.
    expect(store.removeDevicePaths([client.keyOf(1001).slice(0, -1), ''])).toBe(0);
    // A trailing slash is accepted. Two entries go, the device object and analog input 1, since
    // the temperature was removed before and the MSTP key belongs to another device.
    expect(store.removeDevicePaths([`${client.keyOf(1001)}/`])).toBe(2);
    store.addPath(temperature);
    // Adding an object while the window is closed asks the host to open it in the background.
    expect(host.sent(EventNames.EVENT_MONITOR_LIST_OPEN_WINDOW)).toEqual([{ background: true }]);
});

it('clears what the window shows: the objects of another network stay on the list', async () => {
    const { store, host, key } = await start(SmallBuilding());
    store.addPaths([key(1001, 0, 1), '/MSTP/4/0//9/0/1', key(1001, 0, 2)]);
    // Only IP is enabled, so both IP objects go and the hidden MSTP entry has to survive.
    host.deliver(EventNames.EVENT_MONITOR_LIST_CLEAR);
    expect(host.savedMonitorList.monitoredNetworkKeys).toEqual(['/MSTP/4/0//9/0/1']);
});

it('keeps our own devices watched, with their alarms, when one gets another instance or this computer another address', async () => {
    const { store, host, client, until, reads } = await start([]);
    // The upkeep watchers run outside a component here, so a scope owns them. Stopping it keeps
    // them from reacting during later tests.
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    scope.run(() => useTreeUpkeep({ selectedKey: () => '', ClearBreadcrumbs: vi.fn(), ClearData: vi.fn() }));
    const brindor = useBrindorStore();
    const ask = (fields: VirtualDeviceRequest) => {
        void brindor.request(EventNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE, fields);
        return pass(500);
    };
    const deviceKey = () => brindor.hostedDevices.find(({ role }) => role === 'virtual')?.networkKey ?? '';
    await ask({ action: 'add', instance: 5000, template: 'sample-points' });
    const first = deviceKey();
    // The instance is in the key twice, once as a hexadecimal address and once in decimal: 5000 is
    // 1388 in hexadecimal. A new instance therefore changes two segments, and 6000 gives
    // 1770/6000.
    expect(first).toBe(`/IP/${OWN_ADDRESS}/${brindor.virtualNetworkNumber}/1388/5000`);
    const own = `/IP/${OWN_ADDRESS}/0//${OWN_INSTANCE}`;
    store.addPaths([`${first}/0/0`, first, own]);
    const alarm = { initiatingDeviceIdentifier: { type: 8, instance: 5000 }, eventObjectIdentifier: { type: 0, instance: 0 } };
    const about = { processIdentifier: 1, timestamp: { sequenceNumber: 1 }, notificationClass: 1, priority: 1, eventType: 5 };
    const payload = {
        BACnetPacket: Decode(Frames.Request('unconfirmedEventNotification', { ...alarm, ...about, notifyType: 0, toState: 3 })),
    };
    // The packet is logged under a key that stops before the instance. The record is expected
    // later under the full key of the device, whatever that has become.
    RecordEventNotificationFromPacket({
        direction: 'inbound',
        networkKey: first.replace(/5000$/, ''),
        payload,
    } as ActivityLogMessage);
    // Checks the saved list, the alarm log and the actual reads. It computes the key anew on each
    // call, and because the new key did not exist before the move, one read with it proves that
    // polling has followed.
    const isWatched = async () => {
        const watched = [`${deviceKey()}/0/0`, `${deviceKey()}/8/${deviceKey().split('/').at(-1)}`];
        expect(host.savedMonitorList.monitoredNetworkKeys.slice(0, 2)).toEqual(watched);
        expect(GetEventNotifications()[0]).toMatchObject({ networkKey: deviceKey() });
        await until(() => reads().some(({ networkKey }) => networkKey === watched[0]));
    };

    await ask({ action: 'update', id: brindor.virtualDevices[0]!.id, instance: 6000 });
    expect(deviceKey()).toMatch(/1770\/6000$/);
    await isWatched();
    // The window is told of the move as a map from old to new keys. The entry of our own device is
    // missing from it because its key did not change.
    expect(host.sent(EventNames.EVENT_MONITOR_LIST_MOVE_KEYS).at(-1)).toEqual({
        [`${first}/0/0`]: `${deviceKey()}/0/0`,
        [`${first}/8/5000`]: `${deviceKey()}/8/6000`,
    });

    // The address is swapped while disconnected, so that connecting again is what brings the new
    // one into the keys.
    await client.adapter.Disconnect();
    Object.assign(client.adapter, { address: '10.47.0.77:47808' });
    // Marks where the old address stops being legitimate: any read from this index on must name
    // the new one.
    const before = reads().length;
    await client.connect();
    await until(() => deviceKey().includes('10.47.0.77'));
    await isWatched();
    expect(host.savedMonitorList.monitoredNetworkKeys[2]).toBe(
        `${own.replace(OWN_ADDRESS, '10.47.0.77:47808')}/8/${OWN_INSTANCE}`,
    );
    // Whoever is asked there comes into the tree there.
    const elsewhere = reads().filter(({ networkKey }, index) => index >= before && !networkKey.includes('10.47.0.77'));
    expect(elsewhere).toEqual([]);
});

it('reads the last objects too when a round takes longer than the rate, and sends a long list in parts', async () => {
    // Twice the limit, so the values cannot go to the window in one piece.
    const count = 2 * MAX_KEYS_SENT_WHOLE;
    const { store, host, key } = await start(Campus({ devices: 1, objects: count, delayMs: 400 }));
    const keys = Array.from({ length: count }, (_, index) => key(100_000, 0, index + 1));
    store.addPaths(keys);
    // With slow answers a round outlasts the one second rate. If each tick began again at the
    // first object, the last ones would never be read and the set below would lack their keys.
    await pass(8000);
    const parts = host.sent(EventNames.EVENT_BROKER_MONITOR_LIST_UPDATE_VALUES).map(part => Object.keys(part));
    expect(new Set(parts.flat())).toEqual(new Set(keys));
    expect(Math.max(...parts.map(({ length }) => length))).toBeLessThan(MAX_KEYS_SENT_WHOLE);
    // The full snapshot goes out once with these objects. Later values travel only in the parts.
    expect(host.sent(SNAPSHOT).filter(data => keys[0]! in data)).toHaveLength(1);
});

it('lets a scan of a device end that has fallen silent while many of its objects are polled', async () => {
    const { store, client, key, scan } = await start(Campus({ devices: 1, objects: 60 }));
    store.addPaths(Array.from({ length: 60 }, (_, index) => key(100_000, 0, index + 1)));
    await pass(3000);
    client.site.device(100_000).traits.silent = true;
    // Lets polls run into the silence first, so that the scan has to compete with requests that
    // get no answer.
    await pass(10_000);
    expect(await scan()).toMatchObject({ type: 'warning' });
});

it('leaves a scan its turn on a line that is too slow for the list', async () => {
    // At 100 ms apiece, 110 objects take 11 seconds, more than the 10 second rate set next, so the
    // list alone could keep the line busy without a pause.
    const { store, key, scan } = await start(Campus({ devices: 1, objects: 110, everyMs: 100 }));
    store.SetPollingRate(10_000);
    store.addPaths(Array.from({ length: 110 }, (_, index) => key(100_000, 0, index + 1)));
    await pass(30_000);
    const startedAt = performance.now();
    expect(await scan()).toMatchObject({ type: 'success' });
    expect(performance.now() - startedAt).toBeLessThan(60_000);
});

it("the user's refresh of an object that is read property by property waits for neither the list nor a scan", async () => {
    const devices = Campus({ devices: 1, objects: 30, everyMs: 100, without: ['readPropertyMultiple'] });
    const { store, key, client, properties, discovery, until, SendDiscover, everything } = await start(devices);
    store.addPaths(Array.from({ length: 30 }, (_, index) => key(100_000, 0, index + 1)));
    await pass(30_000);
    const refresh = async (name: string) => {
        const startedAt = performance.now();
        // The name changes in the device before the refresh, so only a fresh read can end the
        // wait. Each call needs a different name, or the previous result would end it at once.
        client.site.device(100_000).object('analog-input 30').set('object-name', name);
        SendDiscoverObjects({ networkKey: key(100_000, 0, 30) });
        await until(() => TextOf(properties.get(key(100_000, 0, 30))?.[77]?.PropertyValue, 'CharacterString') === name);
        return performance.now() - startedAt;
    };
    const besideList = await refresh('One');
    SendDiscover(everything);
    // Makes sure the scan is under way, so the second refresh is measured against both the list
    // and the scan.
    await until(() => discovery.progress === 3);
    expect(Math.max(besideList, await refresh('Two'))).toBeLessThan(4000);
});

it('takes no value for a device from the one that has its address now, with the main window in the background too', async () => {
    const { store, client, key, reads, readsOf, until } = await start(Campus({ devices: 2, objects: 1 }));
    client.site.device(100_001).announce();
    await pass(1000);
    const [object, { traits }] = [key(100_000, 0, 1), client.site.device(100_000)];
    const isReplaced = () => useDeviceHealthStore().getRecord(client.keyOf(100_000)).answeredBy === 'another';
    const polls = async () => {
        const count = () => reads().filter(({ networkKey }) => networkKey === object).length;
        const before = count();
        await pass(3000);
        return count() - before;
    };
    store.addPath(object);
    expect(await polls()).toBeGreaterThan(1);
    // Only requests that name instance 100000 are refused, as by another device at that address.
    // Reads of analog input 1 do not name the device and would still be answered, which is why
    // polling has to stop by itself.
    traits.before = ({ request }) => {
        if (JSON.stringify(request).includes('100000')) throw new Refusal('object', 'unknown-object');
    };
    await until(isReplaced);
    expect(await polls()).toBe(0);
    traits.before = undefined;
    await until(() => !isReplaced());
    expect(await polls()).toBeGreaterThan(1);
    const polled = () => readsOf(112).map(({ networkKey }) => networkKey);
    // Property 112 marks the health polls. Until Resume is called they go only to the device with
    // a watched object, although the other one has announced itself.
    expect(new Set(polled())).toEqual(new Set([client.keyOf(100_000)]));
    DeviceHealthPoller.Resume();
    await until(() => polled().includes(client.keyOf(100_001)));
});

it.each([
    ['answered', 3],
    ['too long for the device', 30],
])('shows the state and asks once for state texts that are %s', async (_, count) => {
    // Thirty texts come to 831 characters, more than the 480 byte limit of a device that cannot
    // segment. Three come to 81 and fit.
    const states = Array.from({ length: count }, (_, index) => `The state with the number ${index + 1}`);
    const objects = [MultiState('multi-state-input 1', 'Mode', 2, states)];
    const { store, key, snapshot, readsOf } = await start([
        { instance: 7, name: 'Small', maxApdu: 480, segmentation: 'no-segmentation', objects },
    ]);
    store.addPath(key(7, 13, 1));
    await pass(3500);
    expect(NumberOf(snapshot()[key(7, 13, 1)]?.[85]?.PropertyValue, 'UnsignedInteger')).toBe(2);
    // Polls at 0, 1, 2 and 3 seconds make four reads of the value. The texts are asked for once
    // even when they cannot be delivered, and that failure raises no notification.
    expect([readsOf(85).length, readsOf(110).length, NotificationsInstance.list.size]).toEqual([4, 1, 0]);
});

it('watches a device without ReadPropertyMultiple by single reads, and tells once of an object that is gone', async () => {
    const objects = [Analog('analog-input 1', 'Flow', 52, 'percent')];
    const { store, key, snapshot, readsOf } = await start([
        { instance: 7, name: 'Old', without: ['readPropertyMultiple'], objects },
    ]);
    const opened = vi.fn();
    const off = emitter.on('notifications:openDrawer', opened);
    store.setHeadings([85, 31]);
    // Analog input 2 does not exist in the device, so it provides the failure expected at the end.
    store.addPaths([key(7, 0, 1), key(7, 0, 2)]);
    await pass(500);
    expect(NumberOf(snapshot()[key(7, 0, 1)]?.[85]?.PropertyValue, 'Real')).toBe(52);
    const lacking = () => readsOf(31).filter(({ networkKey }) => networkKey === key(7, 0, 1)).length;
    // The first poll has already found that the object lacks property 31. The count must then
    // stand still while the value goes on being polled.
    const before = lacking();
    await pass(3000);
    off();
    expect(lacking()).toBe(before);
    // One notice, for the object that is gone, and none for the missing property. The drawer must
    // not open by itself.
    expect([[...NotificationsInstance.list.keys()], opened.mock.calls]).toEqual([[`monitor-failure:${key(7, 0, 2)}`], []]);
});

it('reads an object singly once its device has refused it for a reason that lasts', async () => {
    const objects = [1, 2].map(n => Analog(`analog-input ${n}`, `Flow ${n}`, 52, 'percent'));
    const { store, client, key } = await start([{ instance: 7, objects }]);
    const { site } = client;
    const { traits } = site.device(7);
    store.addPaths([key(7, 0, 1), key(7, 0, 2)]);
    await pass(500);
    /** How often each service was asked for in the next so many polls, while the first are refused. */
    async function asked(polls: number, reason: string, refusals: number, isMeant = (_request: string) => true) {
        site.forget();
        let left = refusals;
        // The order of the conditions matters: the counter goes down only for requests that are
        // meant, so others use up no refusal. Infinity stays Infinity when decremented.
        traits.before = ({ service, request }) => {
            if (service === 'readPropertyMultiple' && isMeant(JSON.stringify(request)) && left-- > 0)
                throw Breakdown.abort(reason);
        };
        await pass(polls * 1000);
        // The first poll of the device's health comes at a random moment.
        const reads = site.asked().filter(({ request }) => !JSON.stringify(request).includes('"type":8'));
        const count = (name: string) => reads.filter(({ service }) => service === name).length;
        return [count('readPropertyMultiple'), count('readProperty') > 0];
    }
    // Two objects over four polls make eight requests. The four refusals hit each object twice,
    // and a passing shortage met twice does not yet lead to single reads.
    expect(await asked(4, 'out-of-resources', 4)).toEqual([8, false]);
    const isFirst = (request: string) => request.includes('"type":0,"instance":1');
    // The first object is asked for once and read singly from then on, while the second keeps its
    // four requests: 1 + 4 = 5.
    expect(await asked(4, 'segmentation-not-supported', Infinity, isFirst)).toEqual([5, true]);
    store.removePath(key(7, 0, 1));
    // One object is left. It is refused in three polls running, and the third refusal of this kind
    // does switch it to single reads.
    expect(await asked(3, 'out-of-resources', Infinity)).toEqual([3, true]);
    // The switch lasts: the combined service is not tried again.
    expect(await asked(3, 'out-of-resources', Infinity)).toEqual([0, true]);
});

it('applies the settings dialog at once, and its resets keep the watched objects', async () => {
    const { store, host, key } = await start(SmallBuilding());
    store.addPath(key(1001, 0, 1));
    const dialog = mount(EditSettings, { props: { actions: { close: vi.fn(), send: vi.fn() } } });
    const press = (name: string) =>
        dialog
            .findAll('button')
            .find(button => button.text() === name)!
            .trigger('click');
    const [all, monitored] = dialog.findAll('select');

    // The field takes seconds, and 1 is the last usable entry, giving 1000 ms. The empty text and
    // the letter must leave that rate standing.
    for (const typed of ['15', '1', '', 'x']) await dialog.get('input').setValue(typed);
    expect(store.getPollingRate).toBe(1000);
    await dialog.get('input').trigger('blur');
    await dialog.get('input').setValue('5');
    await all!.setValue(['28', '103']);
    // The search hides property 28 after it was selected. Add then takes only what is still
    // visible, so 103 joins the headings and 28 does not.
    await dialog.get('[type=search]').setValue('reliab');
    await press('Add');
    await monitored!.setValue(['77']);
    await press('Remove');
    // The defaults 77, 85 and 111 gain 103 at the end and lose 77, and 5 seconds are stored as
    // 5000 ms.
    expect(host.savedMonitorList).toMatchObject({ pollingRate: 5000, userHeadingKeys: [85, 111, 103] });
    expect(host.sent(EventNames.EVENT_MONITOR_LIST_UPDATE_POLLING_RATE).at(-1)).toBe(5000);

    await press('Reset to Defaults');
    expect(dialog.get('input').element.value).toBe('10');
    // Compares the whole saved record, so a reset that dropped the watched object would fail here.
    expect(host.savedMonitorList).toEqual({
        pollingRate: 10_000,
        userHeadingKeys: [77, 85, 111],
        monitoredNetworkKeys: [key(1001, 0, 1)],
        hostedDeviceKeys: {},
    });
    dialog.unmount();
});
