/*
 * Mounts the property window on a fake bridge with fresh stores and hands back helpers to fill and
 * read it. Values travel as packets: they are encoded, decoded and written into the property map
 * by store, which answers the path to select. The helpers that look things up query the mounted
 * view anew at each call, so a change must be awaited before its text is read.
 */
import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { nextTick } from 'vue';
import { onTestFinished } from 'vitest';
import { Decode, Frames, type TestObject } from '../../../../test/Packets';
import { PropertyResultsOf, type BACnetPacket } from '../../../Common/Packet';
import { EventNames } from '../../bridge';
import { FakeBridge } from '../../bridge/testing';
import { DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { PropertyMap } from '../../stores/PropertyMap';
import PropertyWindow from './PropertyWindow.vue';

/**
 * The last segment is the device's instance, and has to agree with the 1200 used for the device
 * below.
 */
export const DEVICE = '/IP/10.0.0.5:47808/0//1200';

/** The pane on a device of its own. */
export function OpenPane({ settings = {} } = {}) {
    const host = FakeBridge({ settings });
    // A new Pinia for each pane keeps state from passing between tests. It has to be active before
    // the window is mounted.
    setActivePinia(createPinia());
    const properties = new PropertyMap();
    const deviceTree = new DeviceTreeDatabase();
    deviceTree.InsertDevice(DEVICE, 1200);
    // Attached to the document because isVisible needs real elements on the page. The empty path
    // selects no object yet.
    const view = mount(PropertyWindow, { props: { properties, deviceTree, path: '' }, attachTo: document.body });
    // This hook works while a test runs, so OpenPane must be called inside one.
    onTestFinished(() => view.unmount());

    /** Answers the key of the packet's object. */
    function store(packet: BACnetPacket): string {
        let key = DEVICE;
        for (const { object, property, value, error } of PropertyResultsOf(packet)) {
            const lastUpdated = new Date().toISOString();
            // A device object's properties lie under the device's own key, but the path that
            // selects it ends in /8/1200. With several objects in a packet, the last one's key is
            // answered.
            key = object.type === 8 ? DEVICE : `${DEVICE}/${object.type}/${object.instance}`;
            deviceTree.InsertObject(DEVICE, object.type, object.instance);
            properties.Ensure(key)[property] = {
                PropertyIdentifier: { _value: String(property) },
                ...(error ? { PropertyAccessError: { ...error, lastUpdated } } : { PropertyValue: { ...value, lastUpdated } }),
            };
        }
        return key === DEVICE ? `${DEVICE}/8/1200` : key;
    }

    const read = (object: TestObject, values: Record<string, unknown>) =>
        store(Decode(Frames.ReadPropertyMultipleAck([[object, values]])));
    const select = (path: string) => view.setProps({ path });
    const buttons = (label: string) => view.findAll('button').filter(button => button.text() === label && button.isVisible());
    const words = (selector: string) => view.get(selector).text().replace(/\s+/g, ' ');

    return {
        host,
        view,
        properties,
        deviceTree,
        store,
        read,
        select,
        buttons,
        words,
        // The read runs first, as the argument, so the values are stored before the path changes.
        show: (object: TestObject, values: Record<string, unknown>) => select(read(object, values)),
        valueOf: (property: number) => words(`[data-property="${property}"] [data-value]`),
        tasks: () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH),
        async press(label: string, index = 0): Promise<void> {
            const button = buttons(label).at(index);
            if (!button) throw new Error(`There is no button "${label}".`);
            await button.trigger('click');
            await nextTick();
        },
    };
}
