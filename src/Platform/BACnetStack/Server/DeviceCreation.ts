import type { NetworkAddress } from '../Frame/Npdu';
import type { Hosting } from './Hosting';
import { createObject } from './Model/Creation';
import { DEVICE, type HostedDevice } from './Model/Device';
import type { HostedDevices } from './Model/HostedDevices';
import { properties } from './Model/PropertyNumbers';
import { heldByDevice } from './Objects/DeviceProperties';
import { always } from './Properties/Held';
import { alwaysSupported } from './Services/All';
import { activeSubscriptions } from './Subscriptions/ActiveSubscriptions';

const DEFAULT_MAX_SUBSCRIPTIONS = 1000;
export const DEFAULT_MAX_LIFETIME = 28800;

/** A device with its Device object. */
export function hostDevice(
    hosting: Hosting,
    devices: HostedDevices,
    instance: number,
    behind: NetworkAddress | undefined,
): HostedDevice {
    const { transport, subscriptions } = hosting;
    const device: HostedDevice = {
        instance,
        behind,
        get isSilent() {
            return behind !== undefined && hosting.callbacks.call('MaySpeak', device.instance) === false;
        },
        objects: new Map(),
        services: new Set(alwaysSupported),
        creatable: new Set(),
        subscribableByType: new Set(),
        link: 56,
        segmentation: undefined,
        maxSubscriptions: DEFAULT_MAX_SUBSCRIPTIONS,
        maxLifetime: DEFAULT_MAX_LIFETIME,
        communication: 'enabled',
        keepSilence: undefined,
        backup: undefined,
        // Higher than in any earlier run, so that no peer takes its old copy for valid.
        databaseRevision: Math.floor(transport.now()) % 2 ** 32,
        objectList: undefined,
    };
    const active = always(() => activeSubscriptions(subscriptions, device));
    const held = new Map([...heldByDevice, [properties.activeCovSubscriptions, active]]);
    createObject(device, { type: DEVICE, instance }, hosting, held, [properties.activeCovSubscriptions]);
    devices.set(instance, device);
    return device;
}
