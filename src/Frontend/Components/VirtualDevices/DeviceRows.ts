/** The list of devices as rows of one height, so that only those in view need to be drawn. */
import type { SelfTestState, ServiceEvent } from '../../../Common/Records/BrindorState';
import type { RemoteSourceStatus } from '../../../Common/Records/Simulations';
import type { HostedDevice, HostedObject } from './useVirtualDevices';

/** The rest is behind a button: a device that is scanned hears a hundred. */
const EVENTS_SHOWN = 5;

/**
 * The key identifies a row across the whole list: it starts with the device id and adds what sets
 * the row apart. The kind decides which further field is there.
 */
export type DeviceRow = { key: string; device: HostedDevice } & (
    | { kind: 'device' | 'clock' | 'silent' | 'restart' | 'noObjects' }
    | { kind: 'selfTest'; test: SelfTestState }
    | { kind: 'events'; more: number }
    | { kind: 'event'; event: ServiceEvent }
    | { kind: 'object'; object: HostedObject }
    | { kind: 'source'; source: RemoteSourceStatus }
);

interface Shown {
    expanded: ReadonlySet<string>;
    /** The devices whose requests all show. */
    allEvents: ReadonlySet<string>;
    /**
     * By device id; a device without an entry gets no self-test row.
     */
    selfTests: Readonly<Record<string, SelfTestState>>;
}

/**
 * Goes through the devices in the order given. The device row and its clock, status and self-test
 * rows show even when it is closed; events, objects and their sources follow only for an expanded
 * device.
 */
export function RowsOf(devices: readonly HostedDevice[], { expanded, allEvents, selfTests }: Shown): DeviceRow[] {
    const rows: DeviceRow[] = [];
    for (const device of devices) {
        const { id, serviceEvents: events, objects } = device;
        rows.push({ kind: 'device', key: id, device });
        if (device.clockOffsetMs !== 0) rows.push({ kind: 'clock', key: `${id} clock`, device });
        if (device.status === 'silent') rows.push({ kind: 'silent', key: `${id} silent`, device });
        if (device.status === 'restart-required') rows.push({ kind: 'restart', key: `${id} restart`, device });
        const test = selfTests[id];
        if (test) rows.push({ kind: 'selfTest', key: `${id} test`, device, test });
        if (!expanded.has(id)) continue;
        // With 12 events and the device not in allEvents, 5 are shown and `more` is 7. The loop
        // then runs from index 11 down to 7, so the last one in the array comes first.
        const shown = allEvents.has(id) ? events.length : Math.min(events.length, EVENTS_SHOWN);
        if (shown > 0) rows.push({ kind: 'events', key: `${id} events`, device, more: events.length - shown });
        for (let index = events.length - 1; index >= events.length - shown; index--)
            rows.push({ kind: 'event', key: `${id} event ${index}`, device, event: events[index]! });
        // An expanded device without objects gets a row that says so instead of an empty space.
        if (objects.length === 0) rows.push({ kind: 'noObjects', key: `${id} none`, device });
        for (const object of objects) {
            const key = `${id} ${object.objectType} ${object.objectInstance}`;
            rows.push({ kind: 'object', key, device, object });
            // The place of the source is part of the key, so two equal sources of one object still
            // have different keys.
            object.followSources.forEach((source, index) =>
                rows.push({ kind: 'source', key: `${key} ${index}`, device, source }),
            );
        }
    }
    return rows;
}
