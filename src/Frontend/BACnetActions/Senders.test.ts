/*
 * Checks what the senders hand to the client's queue. For that, setUp puts a fresh Pinia and a
 * fake bridge in place, and `sent` reads the parameters of the pushed tasks back from the bridge
 * at the moment it is called. The tests of the monitor list and of the Who-Is look only at
 * returned parameters, so they need no bridge.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, onTestFinished, test, vi } from 'vitest';
import { EventNames } from '../bridge';
import { FakeBridge } from '../bridge/testing';
import { useDeviceSettingsStore } from '../stores/DeviceSettings';
import { DeviceTreeDatabase } from '../stores/DeviceTreeDatabase';
import { propertyMap } from '../stores/PropertyMap';
import { DeviceHealthPoller } from './DeviceHealthPoller';
import { ConfigureDiscoverDevices } from './Scan/ScanTasks';
import * as Senders from './Senders';

const DEVICE = '/IP/10.0.0.5:47808/0//7';

function setUp(settings?: object) {
    setActivePinia(createPinia());
    const host = FakeBridge({ settings });
    return { host, sent: () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).map(({ parameters }) => parameters) };
}

test("a device set to single reads is read so by every sender, at any address; the caller's choices stay", () => {
    const { host, sent } = setUp({ devices: { 'IP:7': { note: 'mine' } } });
    const store = useDeviceSettingsStore();
    // Set through an object's key at another address, yet saved under IP:7: the setting goes by
    // device instance, and the note beside it must survive.
    store.setReadMode('/IP/10.9.9.9:47808/0//7/0/1', 'readProperty');
    store.toggleStar(DEVICE);
    store.toggleStar(DEVICE);
    expect(host.savedSettings.devices).toEqual({ 'IP:7': { note: 'mine', readMode: 'readProperty' } });

    for (const send of [Senders.SendReadProperty, Senders.SendReadPropertyMultiple, Senders.SendDiscoverObjects])
        send({ networkKey: `${DEVICE}/0/1` });
    // Instance 70: its key begins with the whole key of device 7, so a mere prefix match would
    // wrongly give it single reads.
    Senders.SendReadProperty({ networkKey: `${DEVICE}0` });
    // Priority 0 is falsy but given, so the default must not replace it; only the missing origin
    // and reference are filled in.
    Senders.SendReadProperty({ networkKey: DEVICE, readMode: 'auto', _meta: { priority: 0 } });
    expect(sent().map(({ readMode }) => readMode)).toEqual(['readProperty', 'readProperty', 'readProperty', undefined, 'auto']);
    expect(sent().at(-1)?._meta).toEqual({ priority: 0, origin: 'user', reference: `ReadProperty-${DEVICE}` });
});

test('the monitor list asks no object for a property that it lacks', () => {
    const [input, listed, file] = [`${DEVICE}/0/1`, `${DEVICE}/0/2`, `${DEVICE}/10/1`];
    const ask = (headings: number[]) =>
        Senders.SetupReadPropertyMultiplePayloadFromMonitoringList([input, listed, input, file], headings, key =>
            key === listed ? [85] : [],
        ).map(({ properties }) => properties?.map(({ propertyIdentifier }) => propertyIdentifier));
    // The repeated key and the repeated 85 count once. An empty property list falls back on what
    // the object type defines: all three for type 0, only 77 for type 10. The list [85] still lets
    // 77 through, as no list names it.
    expect(ask([77, 85, 117, 85])).toEqual([[77, 85, 117], [77, 85], [77]]);
    expect(ask([117])).toEqual([[117]]);
});

test('present values are read again in batches, of the objects that have one, with the status flags that are known', () => {
    const { sent } = setUp();
    // Faked before the refresh, so that the batches it schedules run at once in runAllTimers.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const tree = new DeviceTreeDatabase();
    for (const type of [8, 10, 15, 130]) tree.InsertObject(DEVICE, type, 7);
    for (let instance = 0; instance < 44; instance++) tree.InsertObject(DEVICE, 0, instance);
    propertyMap.Ensure(`${DEVICE}/0/43`)[111] = { PropertyIdentifier: { _value: '111' }, PropertyValue: {} };
    onTestFinished(() => propertyMap.Clear());
    DeviceHealthPoller.RefreshDeviceObjects(DEVICE, tree.GetDeviceObjects(DEVICE));
    vi.runAllTimers();
    // 46 reads: 44 inputs, the flags of input 43, and one for the proprietary type 130. Device,
    // File and Notification Class have no present value.
    expect(sent().map(({ properties }) => properties?.length)).toEqual([20, 20, 6]);
    expect(sent().at(-1)?.properties?.at(-1)).toMatchObject({ objectInstance: 43, propertyIdentifier: 111 });
});

test('the Who-Is on BACnet/SC goes to whichever hub is connected', () => {
    expect(decodeURIComponent(ConfigureDiscoverDevices({}, 'SC').networkKey)).toBe('/SC/(existing SC connection)/65535/');
});
