/*
 * Runs the window's scans, reads and health polls against played BACnet devices and checks what
 * ends up in the stores and in the notifications. A test starts StartMainData with device
 * descriptions, acts through the window it gets back or through the imported senders, moves time
 * on with client.run or until, and then looks at properties, deviceTree and headings. Devices are
 * disturbed through their traits, where a before hook can throw silence or a refusal, and
 * site.asked tells how many requests that cost. Tests that call PollNow resume DeviceHealthPoller
 * first. Some tests play no device at all and deliver finished events straight to the host.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { effectScope, nextTick } from 'vue';
import { ListOf, NumberOf, TextOf, ValueMember } from '../../src/Common/Packet';
import { PROPERTY } from '../../src/Enumerations/Identifiers';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import type { ScanOptions } from '../../src/Frontend/BACnetActions/Scan/ScanTasks';
import { ConnectToNetwork } from '../../src/Frontend/BACnetActions/ConnectNetwork';
import { SendDiscoverObjects, SendReadProperty } from '../../src/Frontend/BACnetActions/Senders';
import { ApplicationSettings, EventNames } from '../../src/Frontend/bridge';
import { emitter } from '../../src/Frontend/Common/EventBus';
import { OutcomeText } from '../../src/Frontend/Common/Wording/RequestSentences';
import { useTreeUpkeep } from '../../src/Frontend/Layout/Controller/useTreeUpkeep';
import { FormatType } from '../../src/Frontend/Components/Notifications/NotificationText';
import { useFileTransfer } from '../../src/Frontend/Components/Properties/FileTransfers';
import type { BrindorState } from '../../src/Common/Records/BrindorState';
import type { Done, ProcedureStatus } from '../../src/Common/Records/Procedures';
import type { ScCertificateStatus } from '../../src/Common/Records/ScCertificates';
import { useBrindorStore } from '../../src/Frontend/stores/Brindor';
import { useDeviceHealthStore } from '../../src/Frontend/stores/DeviceHealth';
import { useNetworkStateStore } from '../../src/Frontend/stores/NetworkState';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { useRequestsOnShow } from '../../src/Frontend/stores/RequestsOnShow';
import { Toasts } from '../../src/Frontend/stores/Toasts';
import { Analog, Breakdown, Campus, MultiState, PlayedFile, Refusal, SmallBuilding, Tagged } from '../site';
import type { DeviceDescription, DeviceTraits, ObjectDescription, PlayedDevice, PlayedObject } from '../site';
import { StartMainData } from './MainData';

/**
 * Taken from what StartMainData resolves to, so it follows changes there without being edited.
 * Within this module the name hides the browser's global Window type.
 */
type Window = Awaited<ReturnType<typeof StartMainData>>;

/**
 * Sorts without a comparator, so numbers are compared as text: 4194303, 7 and 9 come out in just
 * that order, and an expected list must be written that way. Four-digit instances come out in
 * numeric order too.
 */
const instances = ({ deviceTree }: Window) =>
    deviceTree
        .Devices()
        .map(({ _meta }) => _meta.deviceInstance)
        .sort();
/**
 * An entry counts as read once it holds a non-empty Object_Name, property 77 in BACnet. A missing
 * entry, an access error and an empty name all leave its key in the list, while other properties
 * that are lacking go unnoticed here.
 */
const unread = ({ properties }: Window) =>
    [...properties.keys()].filter(key => !TextOf(properties.get(key)?.[77]?.PropertyValue, 'CharacterString'));
/**
 * Shows what the window has pushed to the queue, whatever the devices have seen of it by then.
 * Compare site.asked, which counts what reached the devices.
 */
const tasks = ({ host }: Window) => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).map(({ parameters }) => parameters);
/**
 * Comparing the whole list with toEqual also proves that nothing else was reported, which is why
 * many tests expect the plain end of the scan as the sole heading.
 */
const headings = () => [...NotificationsInstance.list.values()].map(({ heading }) => heading);

test('a scan reads every object of a building with old and routed devices, and reports nothing but its end', async () => {
    const window = await StartMainData(SmallBuilding());
    expect(await window.scan()).toMatchObject({ type: 'success' });
    // arrayContaining would let further devices pass; the heading with its count of 7, checked
    // below, is what rules them out.
    expect(instances(window)).toEqual(expect.arrayContaining([1001, 1002, 1003, 2000, 2101, 2102, 2103]));
    // The one that is added is the Device object, which the tree counts along with the described
    // objects. A device described without objects must therefore still show at least 1.
    for (const { instance, objects = [] } of SmallBuilding())
        expect(window.deviceTree.GetDevice(window.client.keyOf(instance))?.objectCount).toBeGreaterThanOrEqual(
            objects.length + 1,
        );
    expect(unread(window)).toEqual([]);
    expect(headings()).toEqual(['Scan finished: 7 devices answered']);
});

test('a scan counts down truly and ends only when all is read, however late its tasks reach the client', async () => {
    const window = await StartMainData(Campus({ devices: 6, objects: 60, delayMs: 400 }));
    // Slows the way between window and client on top of the 400 ms of the devices, so tasks are
    // still on that way when the earlier ones are already answered. A scan that took an idle
    // client for its end would stop too soon here.
    window.road.delayMs = 1400;
    window.SendDiscover(window.everything);
    // Stage 3 is the one in which the objects' properties are read, so from here on the countdown
    // can be compared with the objects that still lack a name.
    await window.until(() => window.discovery.progress === 3);
    // The expectation sits inside the condition so that it is checked at each look and not just at
    // the end. A count that falls below the number of unread entries at such a moment fails the
    // test, even if it is right again later.
    await window.until(() => {
        expect(window.discovery.tasksCount).toBeGreaterThanOrEqual(unread(window).length);
        return window.discovery.tasksCount === 0;
    });
    // This is the last object of the last device. Its expected value is 5 + 60 / 64 = 5.9375, a
    // sum of powers of two that a single-precision Real holds exactly, so toBe needs no tolerance.
    expect(NumberOf(window.properties.get(`${window.client.keyOf(100_005)}/0/60`)?.[85]?.PropertyValue, 'Real')).toBe(
        5 + 60 / 64,
    );
    // A key such as /IP/address/0//7 splits into an empty string, IP, the address, 0, another
    // empty string and 7, so index 5 is the device instance. Six different instances among the
    // first six tasks show that the devices are read in turn; reading one device to its end first
    // would give a set of size 1.
    const asked = tasks(window).filter(({ _meta }) => _meta?.discoveryPhase === 'properties');
    expect(new Set(asked.slice(0, 6).map(({ networkKey }) => networkKey.split('/')[5])).size).toBe(6);
});

test('a scan lasts until the window has applied its replies', async () => {
    const window = await StartMainData(Campus({ devices: 1, objects: 5 }));
    window.road.delayMs = 300;
    window.SendDiscover(window.everything);
    await window.until(() => window.discovery.progress === 3);
    // With Pop returning undefined the window takes no reply from its queue. After 30 seconds the
    // replies have long arrived, yet five still wait there, and the scan must go on loading until
    // they are applied.
    const pop = vi.spyOn(window.queue, 'Pop').mockReturnValue(undefined);
    await window.client.run(30_000);
    expect([window.discovery.loading, window.queue.Length()]).toEqual([true, 5]);
    // Only now can the queue drain; without restoring Pop the wait for the end of loading could
    // not succeed.
    pop.mockRestore();
    await window.until(() => !window.discovery.loading);
    expect(unread(window)).toEqual([]);
});

test('when the client stops, a scan ends, nothing seems connected, and no request is taken any more', async () => {
    const window = await StartMainData(SmallBuilding());
    const brindor = useBrindorStore();
    // Gives the store an active transport beforehand, so that the null expected further down
    // proves that the stop has cleared it.
    brindor.applyState({ brindor: { instance: 7, name: '' }, activeTransport: 'BACnetIP' } as BrindorState);
    window.SendDiscover(window.everything);
    await window.until(() => window.discovery.progress === 3);
    // Without a delay value nothing comes back from the client any more. What ends the scan must
    // then be the stop event itself and not a late reply.
    window.road.delayMs = undefined;
    window.host.deliver(EventNames.EVENT_FRONTEND_BACNET_CLIENT_STOPPED);
    await window.until(() => !window.discovery.loading, 0);
    expect(NotificationsInstance.list.get('reports')).toMatchObject({
        type: 'warning',
        message: expect.stringContaining('BACnet communication has stopped'),
    });
    const isAnyKnown = [...useDeviceHealthStore().records.values()].some(({ state }) => state !== 'unknown');
    expect([brindor.activeTransport, isAnyKnown]).toEqual([null, false]);
    // What was read stays on view: a stopped client makes the health states unknown, but it
    // doesn't empty the tree.
    expect(window.deviceTree.Devices().length).toBeGreaterThan(0);

    // Three ways of asking follow, and each turns the request down in its own manner: the sender
    // returns false, the connection goes to the failed state with a message, and the store
    // resolves to ok: false without rejecting. The unchanged message count proves that none of
    // them reached the host.
    const sent = window.host.messages.length;
    expect(SendDiscoverObjects({ networkKey: window.client.keyOf(1001) })).toBe(false);
    ConnectToNetwork({ BACnetIP: { enabled: true } });
    expect(useNetworkStateStore().getNetworkState('BACnetIP')).toMatchObject({
        state: 'failed',
        error: { message: expect.stringContaining('start it again') },
    });
    expect(await brindor.request('broker:BrindorConfigSetIdentity', { instance: '8' })).toMatchObject({ ok: false });
    expect(window.host.messages).toHaveLength(sent);
});

test('a scan of a site with 30 silent devices ends and names them, and then opens the drawer', async () => {
    const window = await StartMainData(Campus({ devices: 40, objects: 2 }));
    const opened: unknown[] = [];
    const stop = emitter.on('notifications:openDrawer', request => opened.push(request?.filterType));
    // The quick scan puts all 40 devices into the tree while they still answer. The 30 that fall
    // silent afterwards are thus known ones, which the full scan can miss and name.
    await window.scan({ devicesObjectsAndProperties: false });
    for (let n = 10; n < 40; n++) window.client.site.device(100_000 + n).traits.silent = true;

    const told = await window.scan();
    stop();
    expect(told).toMatchObject({ type: 'warning', heading: "Scan finished: 30 devices didn't answer" });
    // Picks the six-digit numbers that stand right before a "<" in the marked-up description. They
    // must be 100010 to 100039, in ascending order and without repeats.
    expect(told?.fullDescription?.match(/\d{6}(?=<)/g)).toEqual(Array.from({ length: 30 }, (_, n) => `${100_010 + n}`));
    // Both scans ran while the listener was on, so a single entry also shows that the quick scan,
    // which went well, left the drawer closed.
    expect(opened).toEqual(['all']);
});

test('hundreds of devices that are announced at one silent address hold up no scan', async () => {
    const window = await StartMainData([...Campus({ devices: 2, objects: 10 }), { instance: 9 }]);
    const { site, keyOf } = window.client;
    const forger = site.device(9);
    // Answers one Who-Is with 300 further I-Ams, for the instances 1000 to 1299, all from its own
    // address. Whatever else it is asked meets silence, so a scan that waited for these devices
    // one by one would be held up 300 times over.
    forger.traits.before = ({ service }) => {
        if (service !== 'whoIs') throw Breakdown.silence();
        for (let instance = 1000; instance < 1300; instance++) {
            const iAmDeviceIdentifier = { type: 8, instance };
            forger.tell('iAm', { iAmDeviceIdentifier, maxApduLengthAccepted: 1476, segmentationSupported: 3, vendorId: 999 });
        }
    };
    // The 300 forged instances and device 9 itself make 301.
    expect(await window.scan()).toMatchObject({ heading: "Scan finished: 301 devices didn't answer" });
    // Fewer than 100 reads for 301 devices is less than one for each, which can hold only if
    // silence at an address counts for the other devices there as well.
    expect(site.asked('readProperty', 9).length + site.asked('readPropertyMultiple', 9).length).toBeLessThan(100);
    // Cutting the final 9 off the key leaves the part that all instances at this address share.
    // Their entries are set aside, and what remains, the two ordinary devices, must be read in
    // full.
    expect(unread(window).filter(key => !key.startsWith(keyOf(9).replace(/9$/, '')))).toEqual([]);
});

// The traits are built by functions because one of them looks at the clock. Its 12 seconds must
// start when the traits are set, right before the second scan, and not when the table is put
// together.
test.each<[string, () => Partial<DeviceTraits>]>([
    ['answers everything after its timeout', () => ({ delayMs: 4000 })],
    [
        'answers nothing for a while',
        () => {
            const end = performance.now() + 12_000;
            return {
                before({ service }) {
                    if (service !== 'whoIs' && performance.now() < end) throw Breakdown.silence();
                },
            };
        },
    ],
])('by a new connection a scan reads to its end a known device that %s', async (_how, traits) => {
    const window = await StartMainData(Campus({ devices: 1, objects: 70 }));
    const { site, keyOf } = window.client;
    await window.scan();
    await window.client.connect();
    const device = site.device(100_000);
    // The value is changed on the last of the 70 objects after the first scan. Finding 7 there
    // proves that the second scan got to the end and that the value isn't left over from the
    // first.
    device.object('analog-input 70').set('present-value', 7);
    Object.assign(device.traits, traits());
    await window.scan();
    await window.client.run(5000);
    expect(NumberOf(window.properties.get(`${keyOf(100_000)}/0/70`)?.[85]?.PropertyValue, 'Real')).toBe(7);
});

// An upper limit is given once as text, '1003', and must work like a number. The rows that set
// remote aim at the network behind device 2101, and the last one sends to the address of device
// 2000 and yet finds only the devices of that network.
test.each([
    [{ lowLimit: 1002, highLimit: '1003' }, [1002, 1003]],
    [{ lowLimit: 0, highLimit: 0 }, []],
    [{ destinationNetwork: 0 }, [1001, 1002, 1003, 2000]],
    [{ remote: true }, [2101, 2102, 2103]],
    [{ address: 1001 }, [1001]],
    [{ address: 2000, remote: true }, [2101, 2102, 2103]],
])(
    'the Who-Is of %j finds %j',
    async (
        { remote, address, ...range }: { remote?: boolean; address?: number; lowLimit?: number; destinationNetwork?: number },
        found,
    ) => {
        const window = await StartMainData(SmallBuilding());
        const { site } = window.client;
        // The order of the spreads matters: 65535, BACnet's number for all networks, is the
        // default, and a destinationNetwork of the row, such as 0, replaces it. In rows without an
        // address the last spread gets undefined and adds nothing.
        const properties = {
            destinationNetwork: remote ? site.device(2101).behind?.network : 65535,
            ...range,
            ...(address && { addressRequested: true, targetAddress: site.device(address).station.address }),
        };
        await window.scan({ devicesObjectsAndProperties: false, properties });
        // Instances from 4000 upward are left out of the comparison, so the rows speak of the
        // building's lower-numbered devices alone.
        expect(instances(window).filter(instance => instance < 4000)).toEqual(found);
    },
);

test('a device that claims 4,000,000 objects costs 30 requests, in a scan and at a click, and is named once', async () => {
    const objects = SmallBuilding()[0]!.objects!.slice(0, 6);
    const window = await StartMainData([{ instance: 7, objects, claimedObjects: 4_000_000 }]);
    const { site } = window.client;
    expect(await window.scan()).toMatchObject({
        type: 'warning',
        heading: 'Scan finished: 1 device with an Object_List that was read in part',
    });
    expect(unread(window).filter(key => key.includes('/7'))).toEqual([]);
    // The six objects and the Device object make seven entries: the list on show holds what was
    // really found and not the 4,000,000 that were claimed.
    expect(ListOf(window.properties.get(window.client.keyOf(7))?.[76]?.PropertyValue, 'ObjectIdentifier')).toHaveLength(7);
    // Leaves out the end of the scan, so that just the notice about the Object_List is counted,
    // both after the scan and after the clicks.
    const notices = () => [...NotificationsInstance.list.values()].filter(({ heading }) => !/Scan finished/.test(heading ?? ''));
    expect(notices()).toMatchObject([{ advice: expect.stringMatching(/4000000 entries, but it has no entry \d+/) }]);
    expect(site.asked().length).toBeLessThanOrEqual(30);

    // Both records start afresh, so the limit of 30 and the single notice below hold for the
    // clicks alone. Three clicks in a row must neither triple the reads nor the notices.
    site.forget();
    NotificationsInstance.clear();
    for (let clicks = 0; clicks < 3; clicks++) window.HandleDiscoverDevice(window.client.keyOf(7));
    await window.client.run(20_000);
    expect(site.asked('readProperty').length).toBeLessThanOrEqual(30);
    expect(notices()).toHaveLength(1);
});

// The last column is how many requests by name one object may cost. With five objects the limit
// below is 6 + 5 * 1 = 11 for the large device and 6 + 5 * 3 = 21 for the small one, whose answers
// must fit into 206 bytes without segmentation.
test.each<[string, Partial<DeviceDescription>, number]>([
    ['large', {}, 1],
    ['small', { maxApdu: 206, segmentation: 'no-segmentation' }, 3],
])('of a %s device that answers ALL with nine properties, the others are read too', async (_, traits, byName) => {
    const more = { description: 'By the door', reliability: 1 };
    const objects: ObjectDescription[] = [1, 2, 3].map(at => ({
        id: `analog-output ${at}`,
        properties: { 'relinquish-default': at, ...more },
    }));
    // A maker's own type, and his own property.
    for (const id of ['130 1', 'characterstring-value 1']) objects.push({ id, properties: { 512: Tagged.Real(1.5) } });
    const window = await StartMainData([{ instance: 7, allHolds: 9, objects, properties: more, ...traits }]);
    const { site, keyOf } = window.client;
    // Returns what went wrong with one object: nodes that hold an access error, and properties the
    // played device has but the window shows no value for. The Device object, type 8, is kept
    // under the device's own key, other objects under that key with type and instance. The
    // Property_List is passed over, so its absence is no failure.
    const unreadOf = ({ id, properties }: PlayedObject) => {
        const entry = window.properties.get(id.type === 8 ? keyOf(7) : `${keyOf(7)}/${id.type}/${id.instance}`)!;
        const lacking = Object.values(entry).filter(node => node?.PropertyAccessError);
        return [
            ...lacking,
            ...properties.filter(property => property !== PROPERTY.PROPERTY_LIST && !entry[property]?.PropertyValue),
        ];
    };
    expect(await window.scan()).toMatchObject({ type: 'success' });
    expect(site.device(7).objects.flatMap(unreadOf)).toEqual([]);
    expect(site.asked('readPropertyMultiple').length).toBeLessThanOrEqual(6 + 5 * byName);

    const key = `${keyOf(7)}/1/2`;
    // The text is changed on the device first, so the wait can end only through a fresh read. The
    // key names a single object, which shows that SendDiscoverObjects takes such a key as well as
    // a device's.
    site.device(7).object('analog-output 2').set('description', 'By the window');
    SendDiscoverObjects({ networkKey: key });
    await window.until(() => TextOf(window.properties.get(key)?.[28]?.PropertyValue, 'CharacterString') === 'By the window');
});

test('devices without an instance are read and alive like any other, and no duplicates', async () => {
    const objects = [Analog('analog-value 1', 'Level', 1, 'percent')];
    // 4194303 is the highest instance BACnet has room for and is used by devices that are not
    // configured yet. Two devices share it here, one of them on network 5, so only the rest of the
    // key can keep them apart.
    const unconfigured = { instance: 4_194_303, objects };
    const window = await StartMainData([unconfigured, { ...unconfigured, network: 5 }, { instance: 7, objects }]);
    await window.scan();
    // Each device shows its Device object and its one value, so three times 2 means that neither
    // of the two that share an instance has swallowed the other's objects.
    expect(window.deviceTree.Devices().map(({ objectCount }) => objectCount)).toEqual([2, 2, 2]);
    expect(unread(window)).toEqual([]);
    expect(headings()).toEqual(['2 devices have no instance number yet', 'Scan finished: 3 devices answered']);
    // Polling is resumed before the polls are asked for. The states prove that the two devices
    // without an instance get a health record of their own.
    DeviceHealthPoller.Resume();
    for (const { _meta } of window.deviceTree.Devices()) DeviceHealthPoller.PollNow(_meta.path);
    await window.client.run(20_000);
    expect([...useDeviceHealthStore().records.values()].map(({ state }) => state)).toEqual(['good', 'good', 'good']);

    // useTreeUpkeep is run in a scope of its own because no component is there to end its effects;
    // stopping the scope keeps them from living on into the next test.
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    const ClearBreadcrumbs = vi.fn();
    // Noted before the device changes its identity, because the entry is gone afterwards and the
    // checks for leftovers need the old path.
    const { path } = window.deviceTree.WithInstance(4_194_303)[0]!._meta;
    scope.run(() => useTreeUpkeep({ selectedKey: () => path, ClearBreadcrumbs, ClearData: vi.fn() }));
    const device = window.client.site.devices[0]!;
    // From here on the device at the same address calls itself 9. The I-Am that follows is what
    // lets the window find out, and the old entry must give way to the new one.
    device.add({ id: 'device 9', name: 'Now configured' });
    device.tell('iAm', {
        iAmDeviceIdentifier: { type: 8, instance: 9 },
        maxApduLengthAccepted: 1476,
        segmentationSupported: 3,
        vendorId: 999,
    });
    await window.client.run(20_000);
    expect(instances(window)).toEqual([4_194_303, 7, 9]);
    // Neither the properties nor the health records may keep anything under the old path; a
    // leftover record would stand for a device that the tree no longer has.
    expect([...window.properties.keys(), ...useDeviceHealthStore().records.keys()].filter(key => key.startsWith(path))).toEqual(
        [],
    );
    // The removed device was the selected one, so the breadcrumbs that led to it have to go, and
    // once is enough.
    expect(ClearBreadcrumbs).toHaveBeenCalledOnce();
    // Of the two devices one is left without a number, and the notice has gone over from the
    // plural to the singular.
    expect(headings()).toContain('A device has no instance number yet');
});

test('a cancelled scan leaves the reading of one device, which it has joined, to its end', async () => {
    const window = await StartMainData(
        Campus({ devices: 1, objects: 70, everyMs: 100 }).map(each => ({ ...each, claimedObjects: 71 })),
    );
    const key = window.client.keyOf(100_000);
    // The quick scan only makes the device known. The user's own reading starts next, and the full
    // scan comes 500 ms later, while that reading is still under way, so the two share work on the
    // same device.
    await window.scan({ devicesObjectsAndProperties: false });
    window.HandleDiscoverDevice(key);
    await window.client.run(500);
    window.SendDiscover(window.everything);
    await window.until(() => window.discovery.progress === 2);
    await window.client.run(2000);
    window.CancelActions();
    await window.client.run(60_000);
    // 71 stands for the 70 objects and the Device object. Had the cancelling taken away the shared
    // reads as well, the count would fall short or names would be missing.
    expect([window.deviceTree.GetDevice(key)?.objectCount, unread(window)]).toEqual([71, []]);
});

test('a device that lacks its Protocol_Revision is no news, unless the user has asked for it', async () => {
    const window = await StartMainData([{ instance: 7, properties: { 'protocol-revision': undefined } }]);
    await window.scan();
    // An announcement can make the window read from the device again. Nothing but the end of the
    // scan may be told, since nobody has asked for the property it lacks.
    window.client.site.device(7).announce();
    await window.client.run(1000);
    expect(headings()).toEqual(['Scan finished: 1 device answered']);
    const properties = [{ objectType: 8, objectInstance: 7, propertyIdentifier: 139 }];
    // The same property, number 139, is now asked for by the user, and the second heading shows
    // that the lack is then told.
    SendReadProperty({ networkKey: window.client.keyOf(7), properties });
    await window.until(() => headings().length === 2);
});

test('a scan names a device that refuses its Object_List', async () => {
    const properties = { 'object-list': new Refusal('property', 'read-access-denied') };
    // The second device answers normally, so the heading must count one device and not both.
    const window = await StartMainData([{ instance: 7, properties }, { instance: 8 }]);
    expect(await window.scan()).toMatchObject({
        type: 'warning',
        heading: "Scan finished: 1 device didn't answer every read",
        message: expect.stringContaining('7'),
    });
});

test('a scan names a device with more objects than are read, and reads on past an index that fails', async () => {
    // Twelve values and the Device object make the 13 entries that the device claims, so the claim
    // is true and only the failing index makes the list incomplete.
    const objects = Array.from({ length: 12 }, (_, at) => ({ id: `analog-value ${at + 1}` }));
    let failures = 1;
    const window = await StartMainData([{ instance: 7, objects, claimedObjects: 13 }]);
    window.client.site.device(7).traits.before = ({ service, request }) => {
        // The counter drops only if the first two conditions hold, so it is used up by the first
        // read of index 4 and by no other request. The first scan therefore ends with 12 of 13
        // entries, which also shows that it went on past index 4, and the second finds all 13.
        if (service === 'readProperty' && request.propertyArrayIndex === 4 && failures-- > 0)
            throw new Refusal('device', 'device-busy');
    };
    expect(await window.scan()).toMatchObject({ heading: expect.stringContaining('read in part') });
    expect(window.deviceTree.GetDevice(window.client.keyOf(7))?.objectCount).toBe(12);
    expect(await window.scan()).toMatchObject({ type: 'success' });
    expect(window.deviceTree.GetDevice(window.client.keyOf(7))?.objectCount).toBe(13);
});

test('a scan asks a controller that is gone twice, and not for each object that the tree knows of it', async () => {
    const window = await StartMainData(Campus({ devices: 2, objects: 50 }));
    await window.scan();
    const { site } = window.client;
    const { traits } = site.device(100_001);
    traits.silent = true;
    // Empties the record of requests, so that the count below covers the second scan alone and not
    // the reads of the 50 objects before.
    site.forget();
    expect(await window.scan()).toMatchObject({
        heading: "Scan finished: 1 device didn't answer",
        message: expect.stringContaining('100001'),
    });
    const heard = site.asked().filter(({ device }) => device === 100_001);
    // The tree still knows 51 objects of this device. At most five requests show that the scan
    // gives up on the device as a whole and doesn't try object after object.
    expect(heard.length).toBeLessThanOrEqual(5);

    // It is there after all: the Who-Is and its first reads were lost.
    const lost = [1, 2, 3];
    traits.silent = false;
    traits.before = () => {
        // The array serves as a counter: pop returns 3, 2 and 1 and then undefined, so three
        // requests are lost and from the fourth on the device answers.
        if (lost.pop()) throw Breakdown.silence();
    };
    site.forget();
    expect(await window.scan()).toMatchObject({ type: 'success' });
    // More than 50 requests prove that the device was read in full after its bad start and wasn't
    // written off.
    expect(site.asked().filter(({ device }) => device === 100_001).length).toBeGreaterThan(50);
});

test.each<[NonNullable<ScanOptions['properties']>, number[]]>([
    [{ lowLimit: 1002, highLimit: 1003 }, [1002, 1003]],
    [{ destinationNetwork: 2001, highLimit: 2102 }, [2101, 2102]],
    [{ destinationNetwork: 0 }, [1001, 1002, 1003, 2000]],
])('after a quick scan, a full one of %j reads %j alone', async (properties, read) => {
    const window = await StartMainData(SmallBuilding());
    const { site } = window.client;
    // The quick scan fills the tree with devices outside the range too. The full scan must go by
    // who matches its own Who-Is and not read whatever the tree already holds.
    await window.scan({ devicesObjectsAndProperties: false });
    site.forget();
    await window.scan({ properties });
    // Keeps the read services alone, because a Who-Is may well reach devices that are not to be
    // read.
    const asked = site.asked().filter(({ service }) => /^read/.test(service));
    expect([...new Set(asked.map(({ device }) => device))].sort()).toEqual(read);
    site.forget();
    const targetAddress = site.device(1003).address;
    await window.scan({ properties: { addressRequested: true, targetAddress } });
    // Here nothing is filtered out: with a target address, not even a Who-Is may reach another
    // device.
    expect(new Set(site.asked().map(({ device }) => device))).toEqual(new Set([1003]));
});

/**
 * Plays a device that doesn't know the wildcard instance 4194303, by which a Device object can be
 * read without knowing its number. Other reads pass, including one that names the device's real
 * instance.
 */
const wildcardIsUnknown: DeviceTraits['before'] = ({ service, request }) => {
    if (service === 'readProperty' && request.objectIdentifier.instance === 4_194_303)
        throw new Refusal('object', 'unknown-object');
};
// A scan of an address has two ways to find a device, its I-Am and its answer to a read. The rows
// take away one or the other. In the second row both the I-Am and the wildcard fail, so the device
// can be found only by a read of the very instance that the range names.
test.each<[string, Partial<DeviceDescription>, ScanOptions['properties'], string]>([
    ['whose I-Am gets lost', { isUnheard: true }, {}, "1 device answered, but its I-Am didn't arrive"],
    [
        'that is old besides, for its own instance',
        { isUnheard: true, before: wildcardIsUnknown },
        { lowLimit: 7, highLimit: 7 },
        "1 device answered, but its I-Am didn't arrive",
    ],
    ['with another instance than the one asked for', { isUnheard: true }, { lowLimit: 8, highLimit: 8 }, 'no device answered'],
    ['that is old', { before: wildcardIsUnknown }, {}, '1 device answered'],
    ['that answers both questions', {}, {}, '1 device answered'],
])('a full scan of the address of a device %s reads it once, if at all', async (_, traits, range, heading) => {
    const window = await StartMainData([{ instance: 7, objects: [Analog('analog-value 1', 'Temp', 20, 'percent')], ...traits }]);
    const { site } = window.client;
    await window.scan({ properties: { ...range, addressRequested: true, targetAddress: site.device(7).address } });
    expect(headings()).toEqual([`Scan finished: ${heading}`]);
    // The expected heading decides the rest: if it starts with 1, one device must be in the tree,
    // else none.
    expect([unread(window), window.deviceTree.Devices().length]).toEqual([[], heading.startsWith('1') ? 1 : 0]);
    // Two requests suffice for the Device object and its one value. If the device answers both
    // questions, a scan that treated the answers as two finds would read it twice and need more.
    expect(site.asked('readPropertyMultiple')).toHaveLength(heading.startsWith('1') ? 2 : 0);
});

test("a full scan of a subnet's broadcast address reads those who answer", async () => {
    const window = await StartMainData(SmallBuilding());
    const { site } = window.client;
    // Puts device 1003 alone into the tree, and then it falls silent. The scan of the broadcast
    // address is a success all the same, for no particular device was expected there.
    await window.scan({ devicesObjectsAndProperties: false, properties: { lowLimit: 1003, highLimit: 1003 } });
    site.device(1003).traits.silent = true;
    const properties = { addressRequested: true, targetAddress: '10.47.255.255:47808' };
    expect(await window.scan({ properties })).toMatchObject({ type: 'success' });
    // The Object_List, property 76, is fetched by a full read only, so it tells a device that was
    // read from one that is merely known.
    const isRead = (instance: number) => window.properties.get(window.client.keyOf(instance))?.[76] !== undefined;
    expect([1001, 1002, 1003, 2000].map(isRead)).toEqual([true, true, false, true]);
});

test('a property that is too long for its device has a row that says so, and the scan names the device', async () => {
    // The texts are 26 or 27 characters long, 10 * 26 + 30 * 27 = 1070 in all. That can't fit into
    // an APDU of 480 bytes, and the device can't split its answer.
    const states = Array.from({ length: 40 }, (_, at) => `A rather long state text ${at}`);
    const objects = [MultiState('multi-state-value 1', 'Mode', 2, states), Analog('analog-value 1', 'Level', 1, 'percent')];
    const device = { instance: 7, maxApdu: 480, segmentation: 'no-segmentation', objects } as const;
    const window = await StartMainData([device]);
    expect(await window.scan()).toMatchObject({ heading: "Scan finished: 1 device didn't answer every read" });
    const entry = window.properties.get(`${window.client.keyOf(7)}/19/1`)!;
    // The present value must arrive although the State_Text of the same object can't: one property
    // that is too long may not cost the object its others.
    expect(NumberOf(entry[85]?.PropertyValue, 'UnsignedInteger')).toBe(2);
    expect(entry[110]).toMatchObject({ PropertyAccessError: { ErrorCode: { _text: 'abort-segmentation-not-supported' } } });
});

test('devices whose long answers get lost are read in small pieces, and the cause is told', async () => {
    // Answers above the limit of 300 vanish without an error, so to the window they look just like
    // a timeout. It can tell the cause only by finding that shorter answers do get through.
    const window = await StartMainData(Campus({ devices: 2, objects: 30 }).map(device => ({ ...device, losesOver: 300 })));
    await window.scan({ devicesObjectsAndProperties: false });
    const key = window.client.keyOf(100_000);
    // First one device is read by hand, outside a scan. The wait needs both the count of 31, which
    // is 30 objects and the Device object, and a name for the device itself, since either can come
    // first.
    SendDiscoverObjects({ networkKey: key });
    await window.until(() => window.deviceTree.GetDevice(key)?.objectCount === 31 && !unread(window).includes(key), 10_000);

    await window.scan();
    expect(headings()).toEqual(['Scan finished: long answers of 2 devices get lost']);
    expect([unread(window), window.deviceTree.Devices().map(({ objectCount }) => objectCount)]).toEqual([[], [31, 31]]);
});

// The table holds functions that take the device and return its before hook, so counters and
// clocks belong to one run and start afresh with it.
test.each<[string, (device: PlayedDevice) => DeviceTraits['before']]>([
    [
        'restarts while its Device object is read',
        () => {
            // With left at 1, the first read makes it 0 and is answered. The second finds 0, sets
            // the end of the outage 20 seconds ahead and leaves -1, so it is met with silence, as
            // are later reads until that time has passed. Requests other than reads are answered
            // throughout and don't count.
            let [left, startsAt] = [1, Infinity];
            return ({ service }) => {
                if (!service.startsWith('read')) return;
                if (left-- === 0) startsAt = performance.now() + 20_000;
                if (left < 0 && performance.now() < startsAt) throw Breakdown.silence();
            };
        },
    ],
    [
        'takes 20 seconds for a long answer',
        ({ traits }) =>
            ({ service }) =>
                void (traits.delayMs = service === 'readPropertyMultiple' ? 20_000 : 50),
    ],
])('a controller that %s is not said to lose its long answers', async (_, before) => {
    const window = await StartMainData(Campus({ devices: 1, objects: 70 }));
    const device = window.client.site.device(100_000);
    device.traits.before = before(device);
    const told = await window.scan();
    expect(window.client.site.asked('readProperty').length).toBeGreaterThan(70); // short reads had taken the place of long ones
    // Slow or interrupted answers look much like lost ones, since the short reads work in both
    // cases. Neither the heading nor the advice may draw that conclusion here.
    expect(`${told?.heading} ${told?.advice}`).not.toMatch(/get lost/);
});

// The numbers are how many reads are answered before the device vanishes, and how many may then be
// lost at most. The second limit is the wider one because many reads of objects can be under way
// by that time.
test.each([
    ['its objects are listed', 2, 12],
    ['they are read', 10, 85],
])('a controller that vanishes while %s is asked few questions more', async (_, answers, most) => {
    const window = await StartMainData(Campus({ devices: 1, objects: 70 }));
    let [left, lost] = [answers, 0];
    window.client.site.device(100_000).traits.before = ({ service }) => {
        // A request that isn't a read leaves the counter alone, as the first half of the condition
        // already returns. With 2 answers, left goes from 2 to 1 to 0, and the third read is the
        // first one lost.
        if (!service.startsWith('read') || left-- > 0) return;
        lost++;
        throw Breakdown.silence();
    };
    expect(await window.scan()).toMatchObject({ heading: "Scan finished: 1 device didn't answer every read" });
    expect([lost <= most, headings().length]).toEqual([true, 2]);
});

test('an object that does not exist stays out of the tree, and a device that lacks itself is found to be another', async () => {
    const window = await StartMainData(Campus({ devices: 1, objects: 1 }));
    await window.scan();
    DeviceHealthPoller.Resume();
    const key = window.client.keyOf(100_000);
    // Both sizes are noted before the read of an object that doesn't exist. Neither may have grown
    // afterwards, or the refusal would have made a row of its own.
    const [before, size] = [window.deviceTree.CountContents(), window.properties.size];
    const read = (objectType: number, objectInstance: number, ...properties: number[]) =>
        SendReadProperty({
            networkKey: key,
            properties: properties.map(propertyIdentifier => ({ objectType, objectInstance, propertyIdentifier })),
        });
    read(0, 99, 85, 111);
    await window.client.run(1000);
    expect([window.deviceTree.CountContents(), window.properties.size]).toEqual([before, size]);

    const device = window.client.site.device(100_000);
    // Without its own Device object the address still answers, but denies being device 100000.
    // This is how a different device that has taken over the address would look.
    device.remove('device 100000');
    for (const properties of [[77, 28], [77]]) {
        // Forgets the verdict of the pass before, so that a read of two properties and a read of
        // one each have to reach it on their own.
        useDeviceHealthStore().forget(key);
        read(8, 100_000, ...properties);
        await window.client.run(4000);
        expect(useDeviceHealthStore().getRecord(key).answeredBy).toBe('another');
    }
});

test('devices that announce themselves and never answer hold up no scan, and have one counted notice each', async () => {
    const gone = Campus({ devices: 500, objects: 0 });
    const objects = [Analog('analog-value 1', 'Level', 1, 'percent')];
    const window = await StartMainData([{ instance: 7, objects }, ...gone]);
    // Skips device 7, the only one that will answer reads. The others still answer a Who-Is, and
    // that makes them worse than devices that are gone entirely, since the scan finds them and has
    // to try.
    const [, ...silent] = window.client.site.devices;
    for (const device of silent)
        device.traits.before = ({ service }) => {
            if (service.startsWith('read')) throw Breakdown.silence();
        };
    const opened: unknown[] = [];
    onTestFinished(emitter.on('notifications:openDrawer', request => opened.push(request?.highlightName)));
    for (const device of silent.slice(0, 3)) device.announce();
    await window.client.run(10_000);
    // Three announcements lead to three notices but don't open the drawer: reads in the background
    // may not push themselves in front of the user.
    expect([opened, headings().length]).toEqual([[], 3]);

    const startedAt = performance.now();
    window.SendDiscover(window.everything);
    await window.until(() => window.properties.get(`${window.client.keyOf(7)}/2/1`)?.[77]);
    // The measured time ends when the one good device has its object's name. Waiting for the 500
    // silent ones in turn would take far longer than 9 seconds.
    expect(performance.now() - startedAt).toBeLessThan(9000);
    await window.until(() => !window.discovery.loading);
    expect(opened).toEqual(['reports']);
    const notices = headings().filter(heading => heading.includes("isn't answering: 4 background reads"));
    // Repeats are counted inside a notice, so a device has one heading with 4 reads and not four
    // headings. The limit leaves room for a few devices whose count differs.
    expect(notices.length).toBeGreaterThan(490);
});

test.each([50, 128, 206])('every present value of a device with an APDU of %i is refreshed, long ones too', async maxApdu => {
    const objects = Array.from({ length: 25 }, (_, at) => Analog(`analog-value ${at + 1}`, `Point ${at + 1}`, at, 'percent'));
    const texts = Array.from({ length: 5 }, (_, at) => ({
        id: `characterstring-value ${at + 1}`,
        properties: { 'present-value': 'Off' },
    }));
    const small = { maxApdu, segmentation: 'no-segmentation' } as const;
    const window = await StartMainData([{ instance: 7, network: 5, ...small, objects: [...objects, ...texts] }]);
    await window.scan();
    const key = window.client.keyOf(7);
    const device = window.client.site.device(7);
    NotificationsInstance.clear();
    // The text has 38 characters. At an APDU of 50 it is cut to 50 - 24 = 26, while 128 and 206
    // leave it whole, so the value is as long as the test allows for the smallest device.
    const text = 'Heating since six'.padEnd(38, '.');
    // The first object is the Device object, which has no present value, so both this loop and the
    // check below begin with the second.
    for (const { id } of device.objects.slice(1))
        device.object(id).set('present-value', id.type === 40 ? text.slice(0, maxApdu - 24) : 99);
    DeviceHealthPoller.RefreshDeviceObjects(key, window.deviceTree.GetDeviceObjects(key));
    await window.client.run(20_000);
    const values = device.objects.slice(1).map(({ id }) => window.properties.get(`${key}/${id.type}/${id.instance}`)?.[85]);
    // Thirty values shrink to a set of two. A value that wasn't refreshed, still Off or an old
    // number, or one that is missing would add a further member and fail the comparison.
    expect(new Set(values.map(node => ValueMember(node?.PropertyValue)?.node._text))).toEqual(
        new Set([expect.stringMatching(/^99/), expect.stringMatching(/^Heating/)]),
    );
    expect(headings()).toEqual([]);
});

test("cancelling takes the scan's tasks out of the queue and leaves the user's", async () => {
    const window = await StartMainData(Campus({ devices: 1, objects: 200, delayMs: 1000 }));
    const { site } = window.client;
    window.SendDiscover(window.everything);
    // Waits until some objects are read and many are not, so that the cancelling finds tasks of
    // the scan in the queue.
    await window.until(() => window.discovery.progress === 3 && unread(window).length < 190);
    const networkKey = window.client.keyOf(100_000);
    // Object 200 is the last one, which the scan hasn't reached. The user's read of it has to stay
    // although tasks of the scan for the same device go.
    SendReadProperty({ networkKey, properties: [{ objectType: 0, objectInstance: 200, propertyIdentifier: 85 }] });
    window.CancelActions();
    const askedBefore = site.asked().length;

    await window.client.run(60_000);
    // Exactly one request more is the user's. That object 200 then holds property 85 alone proves
    // that the scan's own read of it was taken out.
    expect(site.asked().length).toBe(askedBefore + 1);
    expect(Object.keys(window.properties.get(`${networkKey}/0/200`)!)).toEqual(['85']);
    expect(window.discovery.loading).toBe(false);
    expect(headings()).toEqual([]);
});

test('clearing the tree in the middle of a scan leaves it empty', async () => {
    const window = await StartMainData(Campus({ devices: 3, objects: 100, delayMs: 1000 }));
    window.SendDiscover(window.everything);
    await window.until(() => window.discovery.progress === 3);
    // Replies are still under way at this moment, because the devices take a second to answer.
    // They arrive during the next 30 seconds and may not bring back any entry.
    window.ClearData();
    await window.client.run(30_000);
    expect([window.properties.size, instances(window)]).toEqual([0, []]);
    expect(await window.scan()).toMatchObject({ type: 'success' });
    expect(unread(window)).toEqual([]);

    const key = window.client.keyOf(100_000);
    DeviceHealthPoller.RefreshDeviceObjects(key, window.deviceTree.GetDeviceObjects(key));
    // Half a second is less than the delay of the devices, so the tree is cleared while the
    // refresh still waits for its answers. Those must be dropped just like the ones of a scan.
    await window.client.run(500);
    window.ClearData();
    await window.client.run(30_000);
    expect(instances(window)).toEqual([]);
});

test("neither an earlier scan's end nor one device read again ends the scan on screen", async () => {
    const window = await StartMainData(Campus({ devices: 2, objects: 80, delayMs: 1000 }));
    // The quick scan is overtaken by a full one after 2 seconds. Its own end comes while the full
    // one is on screen and may not be taken for the end of that one.
    window.SendDiscover({ ...window.everything, devicesObjectsAndProperties: false });
    await window.client.run(2000);
    window.SendDiscover(window.everything);
    await window.until(() => window.discovery.progress === 3);
    window.HandleDiscoverDevice(window.client.keyOf(100_000));
    await window.until(() => !window.discovery.loading);
    // Device 100001 isn't part of the separate read, so at the end of the scan it must be
    // complete. Device 100000 is allowed more time and is checked after another 30 seconds.
    expect(unread(window).filter(key => key.includes('/100001'))).toEqual([]);
    await window.client.run(30_000);
    expect(unread(window)).toEqual([]);
});

test.each<[string, (window: Window) => void, RegExp]>([
    [
        'the network is left',
        ({ client }) => client.tell(EventNames.EVENT_BACNET_CLIENT_NETWORK_DISCONNECT, 'BACnetIP'),
        /connection ended/,
    ],
    ['the client says no more', ({ road }) => (road.delayMs = undefined), /client doesn't answer/],
])('a scan is no success when %s', async (_, spoil, reason) => {
    const window = await StartMainData(Campus({ devices: 1, objects: 100, delayMs: 1000 }));
    // The promise is kept and awaited later, so the interval below can disturb the scan half-way.
    // It looks every 100 ms, waits for stage 3 and stops itself before it acts, so the disturbance
    // happens once.
    const told = window.scan();
    const timer = setInterval(() => {
        if (window.discovery.progress < 3) return;
        clearInterval(timer);
        spoil(window);
    }, 100);
    expect(await told).toMatchObject({ type: 'warning', message: expect.stringMatching(reason) });
});

test("a Who-Is that the client can't send is told, also when a device is read again meanwhile", async () => {
    const window = await StartMainData(SmallBuilding());
    // The third argument is handed on to HandleDiscoverDevice, so the read of device 1001 starts
    // one second into the scan. Its answers may not make the scan look as if something had been
    // found.
    setTimeout(window.HandleDiscoverDevice, 1000, window.client.keyOf(1001));
    const told = await window.scan({ networks: { BACnetMSTP: { enabled: true } } });
    // Anchored at the start, so the message must open with the failed Who-Is and can't bury it
    // behind other results.
    expect(told?.message).toMatch(/^Scan couldn't send its Who-Is on BACnet MS\/TP: .+ Nothing was asked/);
});

test('a health poll that waits behind a scan is not late; a silent device is, under one notification', async () => {
    // 150 objects at a second each keep the queue busy for much longer than the poll interval of
    // 10 seconds. A poll whose time ran while it waited in the queue would be called late, though
    // the device is well.
    const window = await StartMainData(Campus({ devices: 1, objects: 150, delayMs: 1000 }), { deviceHealthPollIntervalSec: 10 });
    const health = () => useDeviceHealthStore().getRecord(window.client.keyOf(100_000));
    window.SendDiscover(window.everything);
    await window.until(() => window.discovery.progress === 3);
    DeviceHealthPoller.Resume();
    // The user's own read of the same property takes a waiting poll's place.
    DeviceHealthPoller.PollNow(window.client.keyOf(100_000));
    // Repeats the task that was pushed last, the poll, but with an empty _meta, which makes it a
    // read by the user. The answer to it must still bring the health record up to date.
    SendReadProperty({ ...tasks(window).at(-1)!, _meta: {} });
    await window.until(() => health().state !== 'unknown');
    expect(health().lastResultText).toMatch(/^Operational · last polled \d\d:\d\d:\d\d$/);

    await window.until(() => !window.discovery.loading);
    window.client.site.device(100_000).traits.silent = true;
    await window.until(() => headings().some(heading => heading.includes("Device: 100000 isn't answering: 3 background reads")));
    expect(health()).toMatchObject({ state: 'bad', lastResultText: expect.stringMatching(/^Timed out at/) });
    // The end of the scan and one notice for the device: three lost reads may count up in that
    // notice but not add others.
    expect(headings()).toHaveLength(2);
});

/**
 * Reads the present value of a plain input. An answer shows that someone replies at the address,
 * but it doesn't say which device that is.
 */
const pointOf = (networkKey: string) => ({
    networkKey,
    properties: [{ objectType: 0, objectInstance: 1, propertyIdentifier: 85 }],
});

test('one lost poll is made up for at once, and the device is then no longer said to be silent', async () => {
    const window = await StartMainData(Campus({ devices: 1, objects: 1 }));
    const [key, { traits }] = [window.client.keyOf(100_000), window.client.site.device(100_000)];
    await window.scan();
    DeviceHealthPoller.Resume();
    DeviceHealthPoller.PollNow(key);
    await window.until(() => useDeviceHealthStore().getRecord(key).state === 'good');
    traits.silent = true;
    DeviceHealthPoller.PollNow(key);
    // The device is silent for one second only, enough to lose the poll. No further PollNow
    // follows, so the good state after 5 more seconds must come from a repeat that the poller
    // makes by itself.
    await window.client.run(1000);
    traits.silent = false;
    await window.client.run(5000);
    expect(useDeviceHealthStore().getRecord(key).state).toBe('good');
    expect(headings()).toEqual([
        'Scan finished: 1 device answered',
        expect.stringMatching(/100000 answers again, after 1 background read timed out$/),
    ]);
});

// Both signs of life must work without a new poll being asked for: the device's own announcement
// on a restart, and an answer to an ordinary read.
test.each(['announces itself', 'answers a read'])('a device that was silent is well again as soon as it %s', async sign => {
    const window = await StartMainData(Campus({ devices: 1, objects: 1 }));
    const [key, device] = [window.client.keyOf(100_000), window.client.site.device(100_000)];
    const state = () => useDeviceHealthStore().getRecord(key).state;
    await window.scan();
    DeviceHealthPoller.Resume();
    device.traits.silent = true;
    DeviceHealthPoller.PollNow(key);
    // Ten seconds are enough for the poll to run out, so the state is bad for certain before the
    // device comes back.
    await window.client.run(10_000);
    expect(state()).toBe('bad');
    device.traits.silent = false;
    if (sign === 'answers a read') SendReadProperty(pointOf(key));
    else device.restart();
    await window.client.run(1000);
    expect(state()).toBe('good');
});

test('a device that answers everything but its health poll is not pressed for that', async () => {
    const window = await StartMainData(Campus({ devices: 1, objects: 1 }));
    const [key, { traits }] = [window.client.keyOf(100_000), window.client.site.device(100_000)];
    await window.scan();
    // Knows a poll by the property it asks for, number 112, wherever it stands in the request, so
    // single and multiple reads are both caught.
    const isPoll = (request: unknown) => JSON.stringify(request).includes('"propertyIdentifier":112');
    traits.before = ({ request }) => {
        if (isPoll(request)) throw Breakdown.silence();
    };
    DeviceHealthPoller.Resume();
    window.client.site.forget();
    // For two minutes the device answers one read a second while its polls are lost. If each
    // answer brought on a new poll there would be about 120 of them; between 2 and 8 shows that
    // the poller keeps trying but at its own pace.
    for (let second = 0; second < 120; second++) {
        SendReadProperty(pointOf(key));
        await window.client.run(1000);
    }
    const polls = window.client.site.asked().filter(({ request }) => isPoll(request)).length;
    expect(polls).toBeGreaterThan(1);
    expect(polls).toBeLessThan(9);
});

// In one of the two runs an ordinary read is answered before the poll. That may not settle the
// question of who is there, so both runs must end with the same notice.
test.each([false, true])('another device at its address is not the silent one (it answers a read first: %s)', async isRead => {
    const window = await StartMainData(Campus({ devices: 1, objects: 1 }));
    const [key, { traits }] = [window.client.keyOf(100_000), window.client.site.device(100_000)];
    await window.scan();
    const read = pointOf(key);
    DeviceHealthPoller.Resume();
    traits.silent = true;
    DeviceHealthPoller.PollNow(key);
    await window.until(() => headings().some(heading => heading.includes("isn't answering")));
    // Polling rests while the other device moves in; otherwise a poll could reach the address in
    // between and find it answering as the old device.
    DeviceHealthPoller.Pause();
    await window.client.run(5000);
    traits.silent = false;
    // A point that both devices have: nothing in its value tells them apart.
    if (isRead) SendReadProperty(read);
    await window.client.run(1000);
    traits.before = () => {
        throw new Refusal('object', 'unknown-object');
    };
    DeviceHealthPoller.Resume();
    DeviceHealthPoller.PollNow(key);
    await window.client.run(1000);
    // Leaves out the end of the scan, whose heading speaks of answers too, and keeps the notices
    // on whether the device answers.
    const notice = () => headings().filter(heading => /^(?!Scan).*answer/.test(heading));
    expect(notice()).toEqual([expect.stringMatching(/100000 isn't answering: another device replies at its address$/)]);

    // The right device is back, but an answered point can't prove that, so the notice has to stay.
    // Only the poll, which names the device itself, turns it into the one that says it answers
    // again.
    traits.before = undefined;
    SendReadProperty(read);
    await window.client.run(1000);
    expect(notice()).toEqual([expect.stringContaining('another device')]);
    DeviceHealthPoller.PollNow(key);
    await window.client.run(1000);
    expect(notice()).toEqual([expect.stringContaining('100000 answers again')]);
});

// A refusal is an answer, so neither row is a timeout. An unknown object means that the device
// doesn't know its own Device object and is thus another one; a busy device has at least shown
// that it is itself.
test.each([
    ['unknown-object', /^Another device answered/, 'another'],
    ['device-busy', /^Refused/, 'itself'],
])('a device that answers every read with %s is neither timed out nor scanned well', async (code, text, answeredBy) => {
    const window = await StartMainData(Campus({ devices: 2, objects: 1 }));
    const key = window.client.keyOf(100_000);
    window.client.site.device(100_000).traits.before = ({ service }) => {
        if (service.startsWith('read')) throw new Refusal('object', code);
    };
    expect(await window.scan()).toMatchObject({ type: 'warning', heading: 'Scan finished: 1 device refused every read' });
    DeviceHealthPoller.Resume();
    DeviceHealthPoller.PollNow(key);
    await window.client.run(20_000);
    const record = useDeviceHealthStore().getRecord(key);
    expect([record.lastResultText, record.answeredBy]).toEqual([expect.stringMatching(text), answeredBy]);
});

test('a restore that ends after its page was left is told', async () => {
    const { host } = await StartMainData([]);
    const run = {
        requestId: 'r',
        sequence: 9,
        mode: 'restore',
        networkKey: '/IP/10.0.0.9:47808/0//7',
        deviceInstance: 7,
        filePath: '/b.json',
        timeStamp: '',
    } as const;
    // Sends the closing report of a run. Different procedure ids make the ends separate runs,
    // although the rest of the report stays the same.
    const end = (procedureId: string, status: ProcedureStatus, done?: Done) =>
        host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, { ...run, procedureId, status, done });
    Toasts.ClearAll();
    const toasts = () => Toasts.items.map(({ request }) => OutcomeText(request));
    const page = effectScope();
    // As long as this scope lives, it stands for a page that shows request r. The end named seen
    // falls into that time and leaves no notification, which is why a single complete restore is
    // listed at the end.
    page.run(() => useRequestsOnShow(({ _meta }) => _meta?.requestId === 'r'));
    end('seen', 'succeeded');
    page.stop();
    end('one', 'succeeded');
    expect(toasts()).toEqual([]);
    end('other', 'failed');
    expect(toasts()).toEqual(['Failed: Restore, device 7, b.json']);
    end('third', 'cancelled', 'partly');
    // The outcome perhaps means that no answer came and the restore may still have worked, so the
    // wording differs from a plain failure. Its toast is the only one left, while the
    // notifications keep all four ends.
    end('fourth', 'failed', 'perhaps');
    expect(toasts()).toEqual(['No answer came: Restore, device 7, b.json. It may still have taken effect.']);
    expect(headings()).toEqual([
        'The restore of device 7 is complete',
        'The restore of device 7 failed',
        'The restore of device 7 has ended, and not all is written',
        'The restore of device 7 has ended, and no answer came',
    ]);
});

test('a backup that succeeds takes away that it has failed before, and nothing else', async () => {
    const { host } = await StartMainData([]);
    let runs = 0;
    // Mode and address make up what a run is about: the address decides both the device's key and
    // the file name, so 9.json and 10.json tell the targets apart although both are called device
    // 7.
    const end = (mode: 'backup' | 'restore', address: number, status: ProcedureStatus) =>
        host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, {
            ...{ mode, networkKey: `/IP/10.0.0.${address}:47808/0//7`, deviceInstance: 7, status, procedureId: `${++runs}` },
            ...{ requestId: 'r', sequence: 9, filePath: `/${address}.json`, timeStamp: '' },
        });
    end('backup', 9, 'succeeded');
    end('backup', 9, 'failed');
    end('backup', 9, 'failed');
    end('restore', 9, 'failed');
    end('backup', 10, 'failed');
    const page = effectScope();
    page.run(() => useRequestsOnShow(({ _meta }) => _meta?.requestId === 'r'));
    // The page shows this success, so it adds no notice of its own. It still clears both failures
    // of the same backup, while the earlier success, the failed restore and the other device's
    // failure remain.
    end('backup', 9, 'succeeded');
    page.stop();
    const told = [...NotificationsInstance.list.values()].map(({ heading, fullDescription = '' }) => [
        heading,
        fullDescription.match(/\d+\.json/)?.[0],
    ]);
    expect(told).toEqual([
        ['The backup of device 7 is complete', '9.json'],
        ['The restore of device 7 failed', '9.json'],
        ['The backup of device 7 failed', '10.json'],
    ]);
});

test('a certificate that waits to be signed, and its end, are told once the page was left', async () => {
    const { host } = await StartMainData([]);
    const run = { procedureId: 1, requestId: 'r', procedure: 'replaceOperational', targetNetworkPortInstance: 1 } as const;
    // Delivers one step of the same procedure and returns what is then on show. As the procedure
    // id doesn't change, a later step replaces the notice of an earlier one or takes it away.
    const hear = (status: ScCertificateStatus, more: object = {}) => {
        const message = { ...run, networkKey: '/IP/10.0.0.9:47808/0//7', sequence: 1, timeStamp: '', status, ...more };
        host.deliver(EventNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS, message);
        return headings();
    };
    expect(hear('waiting-for-signature')).toEqual(['The new certificate of device 7 waits to be signed']);
    // The signature is no longer awaited once the procedure runs on, so the notice that asked for
    // it has to vanish.
    expect(hear('running', { step: 5 })).toEqual([]);
    expect(hear('failed', { step: 7, errorClass: 65538 })).toEqual(['Replacing the operational certificate on device 7 failed']);
    expect([...NotificationsInstance.list.values()][0]!.advice).toContain('write it again before the device restarts');
    // A success that comes with a reservation is shown as a warning, with the reason passed on as
    // advice, because the user may still have something to check.
    hear('succeeded', { reason: "It isn't known whether its hub takes it." });
    expect([...NotificationsInstance.list.values()][0]).toMatchObject({
        type: 'warning',
        advice: expect.stringContaining("isn't known"),
    });

    hear('waiting-for-signature');
    const page = effectScope();
    page.run(() => useRequestsOnShow(({ _meta }) => _meta?.requestId === 'r'));
    // With a page showing the request, the cancelling removes the waiting notice and puts no other
    // in its place.
    expect(hear('cancelled')).toEqual([]);
    page.stop();
});

test.each([
    ['download', 'is complete', ''],
    ['upload', 'has ended, and not all is written', expect.stringMatching(/^Cancelled\. [^.]*partly written[^.]*\.$/)],
] as const)('the end of a file %s is told once its page is left, and only then', async (mode, words, advice) => {
    const window = await StartMainData([{ instance: 7, objects: [PlayedFile(1, Buffer.alloc(9000))], delayMs: 100 }]);
    const filePath = join(process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR!, `told-${mode}.bin`);
    writeFileSync(filePath, Buffer.alloc(9000, 1));
    const page = effectScope();
    const { transfer, Start, Cancel } = page.run(() => useFileTransfer(mode, `${window.client.keyOf(7)}/10/1`))!;
    // Moves the client's clock on before each look, as the comma expression runs the client first
    // and then returns the condition. Advancing that clock alone wouldn't do, since reading and
    // writing files doesn't follow it.
    async function waitFor(holds: () => unknown): Promise<void> {
        // The disk takes real time.
        await vi.waitUntil(async () => (await window.client.run(), holds()), { interval: 1, timeout: 20_000 });
    }
    // The first transfer ends while its page is open, so nothing is told. It also makes sure that
    // the silence isn't due to a transfer that failed to end.
    Start(filePath);
    await waitFor(() => transfer.value?.status === 'succeeded');
    expect(headings()).toEqual([]);

    Start(filePath);
    // Waits for the first bytes, so that the page is left in the middle of the transfer. Only the
    // upload is then cancelled, which leaves the file on the device partly written; the download
    // runs on to its end.
    await waitFor(() => transfer.value?.bytesDone);
    page.stop();
    if (mode === 'upload') Cancel();
    await waitFor(() => headings().length > 0);
    expect([...NotificationsInstance.list.values()]).toMatchObject([
        { heading: `The ${mode} of File 1 of device 7 ${words}`, advice },
    ]);
});

test('the timeout of a request to an address names the device there, or else the address', async () => {
    const window = await StartMainData(SmallBuilding());
    await window.scan({ devicesObjectsAndProperties: false });
    window.client.site.device(2101).traits.silent = true;
    const properties = [{ objectType: 0, objectInstance: 1, propertyIdentifier: 85 }];
    // Both keys lack an instance and name an address only. For the first the tree knows which
    // device lives there, so its number appears in the heading; for the second the address has to
    // do.
    for (const networkKey of [window.client.keyOf(2101).replace(/\/2101$/, ''), '/IP/10.47.30.9:47808/0'])
        SendReadProperty({ networkKey, properties });
    await window.until(() => headings().length === 3);
    expect(headings().map(heading => heading.split(' - Timeout')[0])).toEqual([
        'Scan finished: 7 devices answered',
        'Device: 2101',
        'IP 10.47.30.9:47808',
    ]);
});

test('a scan without a network is no success', async () => {
    const window = await StartMainData(SmallBuilding());
    useNetworkStateStore().setNetworkConnectionState('BACnetIP', false);
    expect(await window.scan()).toMatchObject({ type: 'warning', advice: expect.stringContaining('No network is connected') });
});

test('a request that has not left is no timeout of its device', async () => {
    const { host } = await StartMainData([]);
    const networkKey = '/IP/10.0.0.5:47808/5/0A/7';
    const requestData = { action: 'bacnetClient:SendReadProperty' as const, parameters: { networkKey } };
    const explanation = 'Not sent: this station gets no token.';
    // The outcome noTurn says that the request never got onto the wire, so the device can't be
    // blamed although the notice is marked as a timeout.
    const notice = { requestData, networkKey, timeStamp: '', _synthetic: 'timeout', outcome: 'noTurn', explanation } as const;
    host.deliver(EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, { id: '', error: notice });
    expect([...NotificationsInstance.list.values()].map(FormatType)).toMatchObject([{ text: 'Not sent' }]);

    // Nor is a read news that only shows what a write has left.
    const properties = [{ objectType: 1, objectInstance: 1, propertyIdentifier: 85 }];
    const parameters = { networkKey, properties, _meta: { reference: 'ReadAfterChange' } };
    // Here the device really didn't answer, but the read only followed up on a change. The count
    // of headings must stay at one.
    const readBack = { ...notice, requestData: { ...requestData, parameters }, outcome: 'unanswered' } as const;
    host.deliver(EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, { id: '', error: readBack });
    expect(headings()).toHaveLength(1);
});

test('one notice stands for all silent devices of a trunk on which nobody is heard', async () => {
    const { host } = await StartMainData([]);
    // Without an origin the failed read counts as the user's own; with the poller's origin it is
    // one from the background.
    const fail = (mac: number, origin?: 'monitor' | 'deviceHealthPoller-refresh') => {
        const networkKey = `/MSTP/${mac}/0//${mac}`;
        const parameters = { networkKey, _meta: { origin } };
        const requestData = { action: 'bacnetClient:SendReadProperty' as const, parameters };
        const notice = { requestData, networkKey, timeStamp: '', _synthetic: 'timeout', outcome: 'unanswered' } as const;
        host.deliver(EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, { id: `${mac}`, error: notice });
    };
    const state = { networkName: 'BACnetMSTP', enabled: true, success: true, state: 'connected' } as const;
    fail(8, 'deviceHealthPoller-refresh');
    expect(headings()).toEqual([expect.stringContaining('background read')]);
    useNetworkStateStore().applyStateChange({ ...state, error: { code: 'UNHEARD', message: 'No other station is heard.' } });
    // Gives Vue the chance to run what reacts to the changed network state before the next
    // failures come in.
    await nextTick();
    for (const mac of [8, 9]) fail(mac, 'deviceHealthPoller-refresh');
    expect(headings()).toEqual([]);
    // The user's own read is told even while nobody is heard, since he waits for its result; only
    // the background reads are covered by the notice on the trunk.
    fail(9);
    expect(headings()).toEqual([expect.stringContaining('Timeout')]);
    // Once the error is lifted, a silent device is news again, and its background failure gets a
    // heading beside the user's timeout.
    useNetworkStateStore().applyStateChange({ ...state, error: null });
    fail(8, 'deviceHealthPoller-refresh');
    expect(headings()).toHaveLength(2);
});

test('a bare error text is shown as it is, and changed settings are saved before the window says that it has closed', async () => {
    const { host } = await StartMainData([]);
    host.deliver(EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, { id: 'one', error: 'The port is in use.' });
    expect(headings()).toEqual(['The port is in use.']);

    let savedAtClose: unknown;
    // Runs at each message to the host and notes which rate is saved by then, so the last message
    // decides. Were the window to report its closing first and save afterwards, the new value of 9
    // would be missing.
    host.onSend = () => (savedAtClose = host.savedSettings.pollingRate);
    ApplicationSettings.settings.pollingRate = 9;
    host.deliver(EventNames.EVENT_FRONTEND_APP_CLOSING);
    expect(savedAtClose).toBe(9);
});

test.each([true, false])('a scan that no device answers is no success (with objects: %s)', async devicesObjectsAndProperties => {
    const window = await StartMainData([]);
    expect(await window.scan({ devicesObjectsAndProperties })).toMatchObject({
        type: 'warning',
        heading: 'Scan finished: no device answered',
        advice: expect.stringContaining('adapter'),
    });
});

test('a scan reads a device whose I-Am comes when it would end', async () => {
    const window = await StartMainData([
        { instance: 7, delayMs: 3500, objects: [Analog('analog-value 1', 'Temp', 20, 'percent')] },
    ]);
    // The device starts with a delay of 3.5 seconds for its I-Am and loses it after 100 ms, so the
    // later reads are quick. Only the arrival of the I-Am is thus put close to the end of the
    // scan.
    setTimeout(() => Object.assign(window.client.site.device(7).traits, { delayMs: 0 }), 100);
    expect(await window.scan()).toMatchObject({ type: 'success' });
    expect([window.deviceTree.GetDevice(window.client.keyOf(7))?.objectCount, unread(window)]).toEqual([2, []]);
});

test('a scan for devices goes by those that answer now, not by those in the tree', async () => {
    const window = await StartMainData(Campus({ devices: 1, objects: 1 }));
    expect(await window.scan({ devicesObjectsAndProperties: false })).toMatchObject({ type: 'success' });
    window.client.site.device(100_000).traits.silent = true;
    // The device is still in the tree from the first scan, but that doesn't count as an answer to
    // the second.
    expect(await window.scan({ devicesObjectsAndProperties: false })).toMatchObject({ type: 'warning' });
});

test('a scan names a device from which an object was deleted, not one that was asked for what the tree never had', async () => {
    const window = await StartMainData(Campus({ devices: 2, objects: 2 }));
    const scanning = window.scan();
    const properties = [{ objectType: 2, objectInstance: 99, propertyIdentifier: PROPERTY.OBJECT_NAME }];
    // Sent while the scan runs, for an object that neither the device nor the tree has. Its
    // refusal belongs to the user's read and may not spoil the result of the scan.
    SendReadProperty({ networkKey: window.client.keyOf(100_000), properties });
    expect(await scanning).toMatchObject({ type: 'success' });
    window.client.site.device(100_000).remove('analog-input 2');
    const heading = 'Scan finished: 1 device without an object that the tree still shows';
    expect(await window.scan()).toMatchObject({ type: 'warning', heading, message: expect.stringContaining('100000') });
    // The complaint rests on the difference between tree and device. With the tree cleared there
    // is no entry left that the device lacks, so the same site scans well again.
    window.ClearData();
    expect(await window.scan()).toMatchObject({ type: 'success' });
});

/**
 * Throws in place of the answer, so the one request that meets it is refused and the device itself
 * stays as it was.
 */
const beBusy = () => {
    throw new Refusal('device', 'device-busy');
};
test.each<[string, { refusesAll?: boolean }, (traits: DeviceTraits) => void]>([
    ['has left an object unread because it was busy', {}, beBusy],
    ['has left one value unread because it was busy', { refusesAll: true }, beBusy],
    ['has fallen silent half-way', {}, traits => (traits.silent = true)],
])('a scan in which a device %s is no success', async (_, faulty, spoil) => {
    const window = await StartMainData(Campus({ devices: 1, objects: 5, ...faulty }));
    const { traits } = window.client.site.device(100_000);
    let faults = 1;
    traits.before = ({ request }) => {
        // For a device that refuses ALL, the fault waits for the read of property 85, so a single
        // value is lost and not a whole object. The other rows take the first request that comes.
        const isValue = !faulty.refusesAll || (request as { propertyIdentifier?: number }).propertyIdentifier === 85;
        // The counter stands last in the condition, so requests before stage 3 or for other
        // properties don't use it up. It allows one fault only: a scan that asked again without
        // saying so would look like a success.
        if (window.discovery.progress === 3 && isValue && faults-- > 0) spoil(traits);
    };
    window.road.delayMs = 300;
    expect(await window.scan()).toMatchObject({ heading: "Scan finished: 1 device didn't answer every read" });
});
