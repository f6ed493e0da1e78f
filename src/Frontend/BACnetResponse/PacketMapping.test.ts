/*
 * Feeds BACnet frames through the mapping and checks what reaches the property map, the device
 * tree and the notifications. Each frame is decoded and wrapped with the network key it came
 * under, then applied to the map and tree of the running test. Those two and the Pinia stores are
 * made anew before each test, while the notifications are one shared instance that is emptied
 * instead. Within a test the order of the calls is part of the case, since later frames meet what
 * earlier ones left behind.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { watchEffect } from 'vue';
import { any, Decode, Frames, Refused, type TestObject } from '../../../test/Packets';
import { ListOf, NumberOf, TextOf } from '../../Common/Packet';
import { NetworkSession } from '../stores/Brindor';
import { deviceTree, DeviceTreeDatabase, MAX_TREE_DEVICES } from '../stores/DeviceTreeDatabase';
import { GetDiscoveredDevices } from '../stores/Discovered';
import { NotificationsInstance } from '../stores/Notifications';
import { PropertyMap } from '../stores/PropertyMap';
import { MAX_OBJECT_LIST_PLACES } from '../Common/Values/ObjectLists';
import { ExtractNetworkKeysFromPacket, MapPacketDataToPropertiesList } from './PacketMapping';

const ADDRESS = '/IP/10.0.0.5:47808/0/';
const DEVICE = `${ADDRESS}/7`;
let map: PropertyMap;
let tree: DeviceTreeDatabase;

// The review of duplicates calls useOwnDevicesStore, which needs an active Pinia, so this has to
// come before the first announcement.
beforeEach(() => {
    setActivePinia(createPinia());
    [map, tree] = [new PropertyMap(), new DeviceTreeDatabase()];
    NotificationsInstance.clear();
});

const itemOf = (networkKey: string, frame: Uint8Array) => ({
    networkKey,
    payload: { BACnetPacket: Decode(frame) },
    requestData: {},
    timeStamp: '',
});
/**
 * Looks up `map` and `tree` at the time of the call, so a test may assign another tree first and
 * every helper then files into that one.
 */
const apply = (networkKey: string, frame: Uint8Array) => MapPacketDataToPropertiesList(itemOf(networkKey, frame), map, tree);
/**
 * Keyed by the device even when the reply is about one of its objects: the place of the value must
 * come from the object named in the frame.
 */
const read = (object: TestObject, property: string, value: unknown, arrayIndex?: number) =>
    apply(DEVICE, Frames.ReadPropertyAck(object, property, value, { arrayIndex }));
/**
 * The three numbers end up as properties 62, 107 and 120 of the device's entry. The instance
 * stands both in the key and in the identifier, and the tree is given the one from the identifier.
 */
const announce = (address: string, instance: number) =>
    apply(
        `${address}/${instance}`,
        Frames.Request('iAm', {
            iAmDeviceIdentifier: { type: 8, instance },
            maxApduLengthAccepted: 480,
            segmentationSupported: 3,
            vendorId: 9,
        }),
    );
/**
 * Instances that are marked as duplicates at present, each once however many devices share it. The
 * empty array makes flatMap drop the unmarked ones.
 */
const doubled = () => [
    ...new Set(tree.Devices().flatMap(device => (device.duplicateSources ? device._meta.deviceInstance : []))),
];
const valueOf = (key: string, property: number) => map.get(key)?.[property]?.PropertyValue;

test('values are filed under the object that the reply names, whatever the request was keyed by', () => {
    const frame = Frames.ReadPropertyMultipleAck([
        [['analog-input', 1], { 'present-value': 1, 'object-name': 'Supply' }],
        [['analog-input', 2], { 'present-value': 2, 'object-name': new Refused() }],
        [['device', 7], { 'object-name': 'AHU-1' }],
    ]);
    // The key names analog input 1 alone, yet the frame also carries input 2 and the device
    // itself. Filing by the key would put all three into one entry.
    apply(`${DEVICE}/0/1`, frame);
    expect([1, 2].map(n => NumberOf(valueOf(`${DEVICE}/0/${n}`, 85), 'Real'))).toEqual([1, 2]);
    expect(map.get(`${DEVICE}/0/2`)?.[77]).toMatchObject({ PropertyAccessError: { ErrorCode: { _text: 'unknownProperty' } } });
    expect(Object.values(tree.GetDeviceObjects(DEVICE)!).map(({ _meta }) => `${_meta.objectType} ${_meta.name}`)).toEqual([
        'AI 1 - Supply',
        'AI 2',
        'D 7 - AHU-1',
    ]);
    // The name came with the Device object, but the row of the device has to show it too.
    expect(tree.GetDevice(DEVICE)?._meta.name).toBe('7 - AHU-1');
    // Here the Device object is listed under its own 8/7, although the map files it under the bare
    // device key.
    expect(ExtractNetworkKeysFromPacket(itemOf(`${DEVICE}/0/1`, frame))).toEqual(
        ['0/1', '0/2', '8/7'].map(id => `${DEVICE}/${id}`),
    );
});

test.each([{ objectRead: 'standard-property' } as const, { reference: 'ReadAfterChange' }])(
    'a property that was only asked for on a guess is no row of the object that lacks it: %o',
    _meta => {
        const frame = Frames.ReadPropertyMultipleAck([
            [['analog-value', 1], { 'present-value': 1, 'priority-array': new Refused() }],
        ]);
        // Replaces the empty request data of `itemOf`. With that, a refused property is kept as a
        // row with its error, as the test above shows for property 77; with either of these marks
        // it is dropped and only 85 remains.
        const requestData = { parameters: { networkKey: DEVICE, _meta } };
        MapPacketDataToPropertiesList({ ...itemOf(DEVICE, frame), requestData }, map, tree);
        expect(Object.keys(map.get(`${DEVICE}/2/1`)!)).toEqual(['85']);
    },
);

test('a Device object has one entry, by whichever key and instance it was read', () => {
    apply(`${DEVICE}/8/7`, Frames.ReadPropertyMultipleAck([[['device', 7], { location: 'old' }]]));
    // The key holds the wildcard instance but the reply names device 7, so the instance in the
    // reply decides.
    apply(`${ADDRESS}/4194303`, Frames.ReadPropertyAck(['device', 7], 'description', 'any'));
    // The other way round: the reply holds the wildcard, so the instance comes from the key, which
    // is 7 again.
    read(['device', 4194303], 'location', 'new');
    // This key ends without an instance. An analog input can't tell whose it is, so nothing is
    // filed and the counts below stay at one device and one object.
    apply(ADDRESS, Frames.ReadPropertyAck(['analog-input', 1], 'present-value', 1));
    expect([...map.keys()]).toEqual([DEVICE]);
    expect(TextOf(valueOf(`${DEVICE}/8/7`, 58), 'CharacterString')).toBe('new');
    expect(tree.CountContents()).toEqual({ devices: 1, objects: 1 });
});

test('an element, a size or a refused index never passes for the whole array', () => {
    const states: TestObject = ['multi-state-value', 1];
    const texts = () => ListOf(valueOf(`${DEVICE}/19/1`, 110), 'CharacterString').map(({ _text }) => _text);
    // No array is held yet, so a lone third element is not kept as if it were all of it. The
    // object still gets its entry, which stays empty.
    read(states, 'state-text', 'High', 3);
    expect(map.get(`${DEVICE}/19/1`)).toEqual({});
    read(states, 'state-text', ['Off', 'Low', 'Mid']);
    // Now three texts are held and index 3 replaces "Mid". The size at index 0 and the element at
    // index 9, beyond the end, must both leave the list as it is.
    read(states, 'state-text', 'High', 3);
    read(states, 'state-text', 3, 0);
    read(states, 'state-text', 'Far', 9);
    expect(texts()).toEqual(['Off', 'Low', 'High']);

    read(['analog-output', 1], 'priority-array', new Uint8Array(16));
    // Array indexes count from 1, so element 8 lands in `slots[7]` and the other fifteen slots
    // stay.
    read(['analog-output', 1], 'priority-array', any(4, 55), 8);
    const slots = ListOf(valueOf(`${DEVICE}/1/1`, 87), 'PriorityArray', 'PriorityValue');
    expect([slots.length, NumberOf(slots[7], 'Real')]).toEqual([16, 55]);
});

test('an Object_List is put together from its size and elements, in any order and whatever size is claimed', () => {
    // Shows a place that isn't read yet as "-", so gaps can be seen in the joined text.
    const places = () =>
        (valueOf(DEVICE, 76)?.ObjectIdentifier as ({ _objectInstance: string } | null)[]).map(
            place => place?._objectInstance ?? '-',
        );
    // The index serves as the instance too, so each place tells which element it should hold.
    const element = (index: number) => read(['device', 7], 'object-list', { type: 0, instance: index }, index);
    const size = (count: number) => read(['device', 7], 'object-list', count, 0);
    // Element 3 comes before any size and makes the list "--3". Size 5 extends it to "--3--",
    // elements 5 and 1 fill it to "1-3-5", and the repeated size must not wipe what has been read.
    element(3);
    size(5);
    [5, 1].forEach(element);
    size(5);
    expect(places().join('')).toBe('1-3-5');
    size(3);
    expect(places().join('')).toBe('1-3');

    // The claimed size is kept in `_size`, but only MAX_OBJECT_LIST_PLACES places are made.
    // Element 4000000 lies beyond them and gets no place, yet its object is filed before that
    // check and so appears among the keys at the end.
    size(4294967295);
    element(4_000_000);
    expect([places().length, valueOf(DEVICE, 76)?._size]).toEqual([MAX_OBJECT_LIST_PLACES, 4294967295]);
    read(['device', 7], 'object-list', [{ type: 8, instance: 7 }]);
    expect(places()).toEqual(['7']);
    // Neither the cut to three places nor the new list with only the device removes objects:
    // entries stay, in the order in which they were first named.
    expect([...map.keys()].map(key => key.slice(DEVICE.length))).toEqual(['', '/0/3', '/0/5', '/0/1', '/0/4000000']);
});

test('one instance announced from two addresses is reported, and each device keeps its own address', () => {
    announce(ADDRESS, 7);
    // The same device again from the same address is one source, so there is nothing to report.
    announce(ADDRESS, 7);
    expect(NotificationsInstance.length()).toBe(0);
    expect(Object.keys(map.get(DEVICE)!)).toEqual(['62', '107', '120', 'IAmDeviceIdentifier']);
    expect(NumberOf(valueOf(DEVICE, 62), 'UnsignedInteger')).toBe(480);

    announce('/IP/10.0.0.1:47808/5/0A', 7);
    announce('/IP/10.0.0.1:47808/5/0B', 100);
    expect(NotificationsInstance.list.get('duplicate-device-id-7')?.fullDescription).toContain(
        '<li>IP 10.0.0.5:47808</li><li>IP 10.0.0.1:47808 (Network 5, MAC 0A)</li>',
    );
    expect(NotificationsInstance.list.get('duplicate-device-id-7')?.advice).toMatch(
        /^If it has only moved, choose Clear Network Tree/,
    );
    expect(GetDiscoveredDevices(tree).map(({ instance, destinationAddress }) => `${instance}@${destinationAddress}`)).toEqual([
        '7@',
        '7@0A',
        '100@0B',
    ]);
    // Takes away only the device 7 on network 5. The one heard directly remains, and with a single
    // holder left its mark as a duplicate must go too.
    expect(tree.RemoveDevice(7, 5)).toEqual(['/IP/10.0.0.1:47808/5/0A/7']);
    expect([tree.HasDevice(7), tree.CountContents().devices, doubled()]).toEqual([true, 2, []]);
});

test('a device that is heard on two ways is no duplicate: the user reads of the ways, once for a network', () => {
    const heard = () => [...NotificationsInstance.list].map(([name, { advice }]) => [name, advice]);
    const [one, two] = ['/IP/10.0.0.1:47808/5', '/IP/10.0.0.2:47808/5'];
    for (const router of [two, one]) announce(`${router}/0A`, 7);
    const routers = [
        'second-way-router-5',
        expect.stringContaining('heard through 10.0.0.1:47808 and 10.0.0.2:47808. They lead either to one network'),
    ];
    expect(heard()).toEqual([routers]);
    const { action, timestamp } = NotificationsInstance.list.get('second-way-router-5')!;
    expect(action).toMatchObject({ type: 'dialog', href: 'NetworkMap' });
    // Another station behind the same two routers adds nothing new about network 5. An unchanged
    // timestamp proves that the notice wasn't pushed again.
    for (const router of [one, two]) announce(`${router}/0B`, 8);
    expect(NotificationsInstance.list.get('second-way-router-5')?.timestamp).toBe(timestamp);

    // 10.0.0.9, port 47808
    announce('/IP/10.0.0.9:47808/0/', 9);
    announce('/IP/10.0.0.1:47808/6/0A000009BAC0', 9);
    expect(heard()).toEqual([routers, ['second-way-loop-6', expect.stringContaining('heard again through 10.0.0.1:47808')]]);
    expect(doubled()).toEqual([]);

    announce('/IP/10.0.0.1:47808/6/0A000009BAC1', 9);
    announce('/IP/10.0.0.1:47808/6/0A', 7);
    expect(doubled().sort()).toEqual([7, 9]);
});

test.each([
    ['two devices', ['/IP/10.0.0.5:47808/0/', '/IP/10.0.0.9:47808/0/'], 'duplicate-device-id-7'],
    ['two devices on a trunk', ['/MSTP/5/0/', '/MSTP/9/0/'], 'duplicate-device-id-7'],
    ['two devices behind a hub', ['/SC/hub/0/0A2F14010001', '/SC/hub/0/0A2F14010002'], 'duplicate-device-id-7'],
    ['one device behind two routers', ['/IP/10.0.0.1:47808/5/0A', '/IP/10.0.0.2:47808/5/0A'], 'second-way-router-5'],
    ['two networks', ['/IP/10.0.0.1:47808/5/0A', '/IP/10.0.0.2:47808/5/0B'], 'second-way-router-5', 8],
])(
    '%s with one number are told of once both are heard in one session, whoever comes first',
    (_, addresses, notice, second = 7) => {
        // The helpers now file into the shared tree. `beforeEach` only makes a new private one, so
        // this tree and the session have to be reset when the test ends, or later rows would find
        // these devices.
        tree = deviceTree;
        onTestFinished(() => {
            tree.Clear();
            NetworkSession.value = undefined;
        });
        const told = () => [...NotificationsInstance.list.keys()];
        const [one, other] = addresses as [string, string];
        // Sessions 0 and 1 hear one address each and must stay quiet, though the loop doesn't
        // clear the tree in between. Sessions 2 and 3 hear both, in either order, and must each
        // raise the notice afresh.
        for (const [session, order] of [[one], [other], [other, one], [one, other]].entries()) {
            NetworkSession.value = session;
            NotificationsInstance.clear();
            for (const address of order) announce(address, address === other ? second : 7);
            expect(told()).toEqual(order.length > 1 ? [notice] : []);
        }
    },
);

test('a changed value reaches what shows it, and nothing else', () => {
    const draws = { value: 0, name: 0, other: 0, tree: 0 };
    // Filed before the watchers start, so that the new object and its name don't count as draws.
    read(['analog-input', 1], 'object-name', 'Supply');
    const views = {
        value: () => valueOf(`${DEVICE}/0/1`, 85),
        name: () => valueOf(`${DEVICE}/0/1`, 77),
        other: () => valueOf(`${DEVICE}/0/2`, 85),
        tree: () => tree.revision.value,
    };
    // Each watcher runs once at the start. The sync flush then runs it at every change instead of
    // batching them, so two new values make three draws for `value` and the rest stay at one.
    for (const name of Object.keys(views) as (keyof typeof views)[])
        watchEffect(() => void [views[name](), draws[name]++], { flush: 'sync' });
    for (const value of [1, 2]) read(['analog-input', 1], 'present-value', value);
    expect(draws).toEqual({ value: 3, name: 1, other: 1, tree: 1 });
});

test('two devices with one instance behind one router have a row each, with their own objects and health', () => {
    const [first, second] = ['/IP/10.0.0.1:47808/5/0A/7', '/IP/10.0.0.1:47808/5/0B/7'];
    const name = (key: string, object: TestObject, text: string) =>
        apply(key, Frames.ReadPropertyAck(object, 'object-name', text));
    // Router, network and instance are the same; only the MACs 0A and 0B keep the two keys apart.
    announce('/IP/10.0.0.1:47808/5/0A', 7);
    announce('/IP/10.0.0.1:47808/5/0B', 7);
    name(first, ['device', 7], 'VAV-1');
    name(first, ['analog-input', 1], 'Room 1');
    name(second, ['device', 7], 'VAV-2');
    name(second, ['analog-input', 1], 'Room 2');
    const rows = tree
        .Devices()
        .map(({ _meta, objects }) => [_meta, ...Object.values(objects).map(object => object._meta)])
        .map(entries => entries.map(({ name, path }) => `${name} ${path}`));
    expect(rows).toEqual([
        [`7 - VAV-1 ${first}`, `7 - VAV-1 ${first}/8/7`, `1 - Room 1 ${first}/0/1`],
        [`7 - VAV-2 ${second}`, `7 - VAV-2 ${second}/8/7`, `1 - Room 2 ${second}/0/1`],
    ]);
    // Instance 7 fits both devices, so the path decides which of them goes.
    expect(tree.RemoveDevice(7, null, first)).toEqual([first]);
    expect([tree.HasDevice(7), tree.GetDevice(first), tree.GetDevice(second)?._meta.path]).toEqual([true, undefined, second]);
});

test('stations beyond what the tree can hold do not fill the map, with one instance or many', () => {
    // Fills the tree directly, without announcements, so the map is still empty. The MACs are
    // numbered in hexadecimal, such as 00000A for 10, to make every station a different one.
    for (let mac = 0; mac < MAX_TREE_DEVICES; mac++)
        tree.InsertDevice(`/IP/10.0.0.1:47808/5/${mac.toString(16).toUpperCase().padStart(6, '0')}`, 7);
    // A station that isn't in the tree yet. The tree refuses it, and the announcement must end
    // there, before an entry is made in the map.
    announce('/IP/10.0.0.1:47808/5/FFFFFF', 7);
    expect([tree.CountContents().devices, map.size]).toEqual([MAX_TREE_DEVICES, 0]);
});
