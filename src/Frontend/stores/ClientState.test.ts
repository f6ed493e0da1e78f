/*
 * Feeds client messages and network keys into the window's stores and checks what the views would
 * then read from them. Most tests call `applyState` with a partial state and read the result from
 * the store or from the refs that `Brindor.ts` exports beside it. The tests of own devices go one
 * store further: they apply a Brindor state and then ask `useOwnDevicesStore` about keys.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AdapterInfo } from '../../Common/Records/Adapters';
import type { BrindorState } from '../../Common/Records/BrindorState';
import { EventNames, globalSettings } from '../bridge';
import { FakeBridge } from '../bridge/testing';
import { ActiveNetworkType, LocalDeviceInstances, useBrindorStore, VirtualDeviceInstances } from './Brindor';
import { useConfirmedRequestStore } from './ConfirmedRequests';
import { useNetworkStateStore } from './NetworkState';
import { useOwnDevicesStore } from './OwnDevices';

// A new Pinia gives each test empty stores. Refs at module level, such as `LocalDeviceInstances`,
// aren't part of it and keep their value until the next `applyState`.
beforeEach(() => {
    setActivePinia(createPinia());
    vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

/**
 * `brindor` must be there: without it `applyState` returns before it changes anything.
 */
const state = (fields: Partial<BrindorState>) => ({ brindor: { instance: 1, name: '' }, ...fields }) as BrindorState;

test('each configuration request gets its own answer, or one sentence after five seconds', async () => {
    const host = FakeBridge();
    const store = useBrindorStore();
    const channel = EventNames.EVENT_BROKER_BRINDOR_VIRTUAL_DEVICE;
    const answers = Promise.all((['add', 'start', 'stop'] as const).map(action => store.request(channel, { action })));
    // Answered in reverse, so that only the request id can pair them: "start" first, then "add".
    // The action comes back as the error text, which shows who got which answer. "stop" is left to
    // its timeout.
    for (const { requestId, action } of host.sent(channel).slice(0, 2).reverse())
        store.applyState(state({ lastResult: { requestId, ok: false, error: action } }));
    // Must come before the `await`: the fake clock stands still by itself, so the third promise
    // would never settle.
    vi.advanceTimersByTime(5000);
    expect((await answers).map(({ error }) => error)).toEqual(['add', 'start', "The Brindor didn't answer. Try again."]);
});

test('the last transport outlasts a disconnect', () => {
    const store = useBrindorStore();
    // The null of the second state clears `activeTransport`, but `applyState` keeps the earlier
    // name as the last one.
    for (const activeTransport of ['BACnetSC', null] as const) store.applyState(state({ activeTransport }));
    expect([store.activeTransportLabel, store.lastActiveTransport, ActiveNetworkType.value]).toEqual(['', 'BACnetSC', 'SC']);
});

test('the instance of a silent virtual device is that of another device', () => {
    const hostedDevices = [1, 2, 3].map(instance => ({ instance, role: 'virtual' as const, name: '' }));
    const devices = [{ id: 'b', instance: 2, status: 'silent' }];
    useBrindorStore().applyState(state({ hostedDevices, simulation: { devices } as BrindorState['simulation'] }));
    expect([LocalDeviceInstances.value, VirtualDeviceInstances.value]).toEqual([
        [1, 3],
        [1, 3],
    ]);
});

test('what states and replies say of a network', () => {
    const store = useNetworkStateStore();
    // Connected first, recent activity second.
    const seen = () => [store.getNetworkConnectionState('ip'), store.hasRecentTransportActivity('BACnetIP')];
    // A key with the broadcast address counts as activity, but not as a connection.
    store.observeNetworkKey('/IP/255.255.255.255:47808/0/');
    expect(seen()).toEqual([false, true]);
    // Two devices at one address make one observed target.
    for (const device of [1, 2]) store.observeNetworkKey(`/IP/10.0.0.5:47808/0//${device}`);
    store.applyStateChange({ networkName: 'BACnet/IP', state: 'connecting' });
    expect([...seen(), store.getObservedIpTargets]).toEqual([true, true, ['10.0.0.5']]);
    store.applyStateChange({ networkName: 'BACnetIP' });
    expect(seen()).toEqual([false, false]);

    store.setConnectionDiscovering('/IP/10.0.0.10:47808/1', true);
    // The last key shares only its leading text with the connection: network 12 is not network 1.
    expect(['/IP', '/IP/10.0.0.10:47808/1/0A', '/IP/10.0.0.10:47808/12'].map(store.isDiscoveringConnection)).toEqual([
        true,
        true,
        false,
    ]);
});

test('a snapshot of busy counts replaces the side that it carries', () => {
    const store = useConfirmedRequestStore();
    store.applySnapshot({ byDeviceNetworkKey: { a: 2 }, byObjectNetworkKey: { b: 1 } });
    // An empty side removes "b"; the absent side leaves "a" at 2.
    store.applySnapshot({ byObjectNetworkKey: {} });
    expect([store.getDeviceCount('a'), store.isObjectPending('b')]).toEqual([2, false]);
});

test('a virtual device keeps its objects until they come anew', () => {
    FakeBridge();
    const store = useBrindorStore();
    const tell = (...devices: object[]) => store.applyState(state({ simulation: { devices } as never }));
    tell({ id: 'a', objects: [{ name: 'Room' }] }, { id: 'b' });
    // The order is swapped too, so kept objects must be found by id and not by position.
    tell({ id: 'b', objects: [] }, { id: 'a', name: 'Boiler' });
    expect(store.virtualDevices).toMatchObject([{ id: 'b' }, { name: 'Boiler', objects: [{ name: 'Room' }] }]);
});

test('a namesake of the own device is not taken for it, not even behind a router', async () => {
    FakeBridge({ adapters: { lan: { address: '10.0.0.1' } as AdapterInfo } });
    await globalSettings.networks.RefreshNetworkInterfaces();
    useBrindorStore().applyState(state({ hostedDevices: [{ instance: 1, role: 'brindor' }] as BrindorState['hostedDevices'] }));
    const { HostedKindOf, NoteConnect } = useOwnDevicesStore();
    const keys = ['10.0.0.1:47808/0/', '10.0.0.2:47808/0/', '10.0.0.2:47808/5/0A000001BAC0', '10.0.0.2:47808/5/0A'];
    expect(keys.map(key => HostedKindOf(`/IP/${key}/1`))).toEqual(['own', undefined, 'routed', undefined]);
    NoteConnect({ BACnetMSTP: { enabled: true, MSTPAddress: 4 } });
    expect(['4/0/', '5/0/'].map(key => HostedKindOf(`/MSTP/${key}/1`))).toEqual(['own', undefined]);

    const hostedDevices = [
        { instance: 1, role: 'brindor' },
        { instance: 2, role: 'virtual' },
    ] as BrindorState['hostedDevices'];
    const simulation = { devices: [], networkInStack: 7 } as unknown as BrindorState['simulation'];
    useBrindorStore().applyState(state({ hostedDevices, simulation, ownHosts: ['0A00000000FF'] }));
    // Each is network, station and instance. The own host counts as "own" on network 0 and as
    // "routed" on network 5; instance 2 is "virtual" on network 7, the one in `networkInStack`,
    // but not at a foreign station on network 0.
    const behindHub = ['0/0A00000000FF/1', '0/0A0000000003/1', '5/0A00000000FF/1', '7/02/2', '0/0A0000000003/2'];
    // The hub's address is percent-encoded, so that its slashes don't split the key.
    expect(behindHub.map(key => HostedKindOf(`/SC/wss%3A%2F%2Fhub%2F/${key}`))).toEqual([
        'own',
        undefined,
        'routed',
        'virtual',
        undefined,
    ]);
});
