import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { effectScope, nextTick } from 'vue';
import type { AdapterInfo } from '../../src/Common/Records/Adapters';
import type { BrindorState } from '../../src/Common/Records/BrindorState';
import { DEFAULTS } from '../../src/Common/Settings';
import { DeviceHealthPoller } from '../../src/Frontend/BACnetActions/DeviceHealthPoller';
import { Sightings } from '../../src/Frontend/BACnetActions/Scan/Sightings';
import { MapPacketDataToPropertiesList } from '../../src/Frontend/BACnetResponse/PacketMapping';
import { EventNames, globalSettings } from '../../src/Frontend/bridge';
import { FakeBridge } from '../../src/Frontend/bridge/testing';
import { EntryOfMessage } from '../../src/Frontend/Common/Logs/ActivityLogEntry';
import { OwnTrafficTest } from '../../src/Frontend/Common/Logs/ActivityLogFilter';
import { useScanForm } from '../../src/Frontend/Components/Scan/useScanForm';
import { useDeviceHealthPolling } from '../../src/Frontend/Layout/Controller/useBackgroundReads';
import { useTreeUpkeep } from '../../src/Frontend/Layout/Controller/useTreeUpkeep';
import { useBrindorStore } from '../../src/Frontend/stores/Brindor';
import { deviceTree, DeviceTreeDatabase } from '../../src/Frontend/stores/DeviceTreeDatabase';
import { NotificationsInstance } from '../../src/Frontend/stores/Notifications';
import { useOwnDevicesStore } from '../../src/Frontend/stores/OwnDevices';
import { PropertyMap, propertyMap } from '../../src/Frontend/stores/PropertyMap';
import { Decode, Frames } from '../Packets';

/** Controllers on the site that have the instance of one of our own devices: 400, or the stopped virtual one 500. */
const OURS = '/IP/10.0.0.1:47808/0/';
const ROUTED = '/IP/10.0.0.2:47808/5/0A000001BAC0';
const THEIRS = '/IP/10.0.0.9:47808/0/';
let host: ReturnType<typeof FakeBridge>;

// The order matters: the stores need an active Pinia, and the adapter list is fetched through the
// fake bridge, so the bridge has to stand before the refresh.
beforeEach(async () => {
    setActivePinia(createPinia());
    host = FakeBridge({ adapters: { lan: { address: '10.0.0.1' } as AdapterInfo } });
    await globalSettings.networks.RefreshNetworkInterfaces();
    useBrindorStore().applyState({
        brindor: { instance: 400, name: '' },
        activeTransport: 'BACnetIP',
        hostedDevices: [{ instance: 400, role: 'brindor', name: '' }],
        simulation: { networkNumber: 900, devices: [{ id: 'a', instance: 500, status: 'stopped' }] },
    } as unknown as BrindorState);
    // The notifications are one imported object that the tests share, and they count its entries
    // from zero.
    NotificationsInstance.clear();
});

const iAmOf = (instance: number) =>
    Frames.Request('iAm', {
        iAmDeviceIdentifier: { type: 8, instance },
        maxApduLengthAccepted: 480,
        segmentationSupported: 3,
        vendorId: 9,
    });
const iAm = iAmOf(400);

test('the scan form is preset from theirs, not from ours', () => {
    // Validate gives the request that the form would send. Its lower limit stays 0 for both keys
    // of ours and becomes 400 for the foreign key.
    const lowest = [OURS, ROUTED, THEIRS].map(
        address => useScanForm(`${address}/400`, DEFAULTS.network).Validate()?.properties?.lowLimit,
    );
    expect(lowest).toEqual([0, 0, 400]);
});

test('a scan counts theirs', () => {
    const sightings = new Sightings();
    for (const address of [OURS, ROUTED]) sightings.Note(`${address}/400`, 'announced');
    expect(sightings.Summary(new PropertyMap())).toMatchObject({ found: 0, foundVirtual: 0 });
    // The same Sightings goes on, so a count of 1 here also proves that the two keys noted before
    // added nothing.
    sightings.Note(`${THEIRS}/400`, 'answered');
    expect(sightings.Summary(new PropertyMap())).toMatchObject({ found: 1 });
});

test('ours is no duplicate of itself, theirs is one', () => {
    const [properties, tree] = [new PropertyMap(), new DeviceTreeDatabase()];
    // The length is read after each I-Am and is therefore a running total: 0, 0, 1 means that the
    // third one raised the notice. The foreign address comes last, when 400 is already known at
    // the other two.
    const reported = [OURS, ROUTED, THEIRS].map(address => {
        const payload = { BACnetPacket: Decode(iAm) };
        const item = { networkKey: `${address}/400`, payload, requestData: {}, timeStamp: '' };
        MapPacketDataToPropertiesList(item, properties, tree);
        return NotificationsInstance.length();
    });
    expect(reported).toEqual([0, 0, 1]);
});

test('at a new address ours are no duplicates of themselves, and nothing stands at the old one', async () => {
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    onTestFinished(() => deviceTree.Clear());
    // The upkeep isn't given a tree, so this test works on the shared deviceTree and propertyMap,
    // and the tree is emptied when it ends.
    scope.run(() => useTreeUpkeep({ selectedKey: () => '', ClearBreadcrumbs: vi.fn(), ClearData: vi.fn() }));
    // What follows the host in each key. The virtual device sits on the simulated network 900, and
    // its MAC 01F4 is its instance 500 in hex.
    const devices = [
        { instance: 400, role: 'brindor', behind: '0//400' },
        { instance: 500, role: 'virtual', id: 'a', behind: '900/01F4/500' },
    ];
    // The cable is plugged in after the first steps.
    for (const host of ['0.0.0.0', '10.0.0.77']) {
        const hostedDevices = devices.map(each => ({ ...each, networkKey: `/IP/${host}:47808/${each.behind}` }));
        const state = { ...useBrindorStore().state!, ownHosts: [host], hostedDevices } as unknown as BrindorState;
        useBrindorStore().applyState(state);
        // Watchers of the store run on the next tick. Without the wait the I-Ams would be mapped
        // before the upkeep has seen the new host.
        await nextTick();
        for (const { instance, networkKey } of hostedDevices) {
            const payload = { BACnetPacket: Decode(iAmOf(instance)) };
            MapPacketDataToPropertiesList({ networkKey, payload, requestData: {}, timeStamp: '' }, propertyMap, deviceTree);
        }
    }
    expect(deviceTree.Devices().map(({ _meta }) => _meta.path)).toEqual([
        '/IP/10.0.0.77:47808/0//400',
        '/IP/10.0.0.77:47808/900/01F4/500',
    ]);
    expect(NotificationsInstance.length()).toBe(0);
});

test('the activity log hides what ours says and is asked, and shows what theirs does', () => {
    const isOwn = OwnTrafficTest([400], key => useOwnDevicesStore().HostedKindOf(key) !== undefined);
    const read = Frames.Request('readProperty', { objectIdentifier: { type: 8, instance: 400 }, propertyIdentifier: 77 });
    const answer = Frames.ReadPropertyAck(['device', 400], 77, 'AHU');
    const hidden = (frame: Uint8Array, direction: 'inbound' | 'outbound', address: string) =>
        isOwn(
            EntryOfMessage(1, {
                direction,
                payload: { BACnetPacket: Decode(frame) },
                connectionString: address.split('/')[2]!,
                networkType: 0,
                rawBytes: '',
                timeStamp: '',
            }),
        );
    // Both frames name device 400, so the verdict has to come from the address together with the
    // direction. An inbound answer is hidden if its sender is ours, an outbound read if its
    // receiver is.
    expect([hidden(answer, 'inbound', OURS), hidden(answer, 'inbound', THEIRS)]).toEqual([true, false]);
    expect([hidden(read, 'outbound', OURS), hidden(read, 'outbound', THEIRS)]).toEqual([true, false]);
    // What a peer asks of ours, and what ours answers.
    expect([hidden(read, 'inbound', THEIRS), hidden(answer, 'outbound', THEIRS)]).toEqual([true, true]);
});

test('theirs is polled though our virtual device of that instance has been stopped', () => {
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    const tree = new DeviceTreeDatabase();
    // The foreign key comes first and is the one expected in the queue. The second is the stopped
    // virtual device, 01F4 being 500 in hex.
    const keys = [`${THEIRS}/500`, '/IP/10.0.0.1:47808/900/01F4/500'];
    for (const key of keys) tree.InsertDevice(key, 500);
    scope.run(() => useDeviceHealthPolling(tree));
    DeviceHealthPoller.Resume();
    // PollNow is passed without its object, so it has to work without `this`.
    keys.forEach(DeviceHealthPoller.PollNow);
    const polled = host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).map(({ parameters }) => parameters.networkKey);
    expect(polled).toEqual([keys[0]]);
});
