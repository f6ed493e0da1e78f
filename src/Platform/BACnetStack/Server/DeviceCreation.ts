/*
 * Builds the record of a hosted device with its default settings, gives it its Device object and
 * enters it in the map of devices. Whether the device may answer a peer is asked of the system
 * through the MaySpeak callback, and voice and isOutdone read that answer differently for a device
 * at the link and one behind it.
 */
import type { Address } from '../Engine/Contracts';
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

const SECURE_CONNECT = 57;
const DEFAULT_MAX_SUBSCRIPTIONS = 1000;
export const DEFAULT_MAX_LIFETIME = 28800;

/** The peer itself, or the router in front of it, by its address on the link; undefined for many. */
const stationOf = ({ port, connection, network, address, broadcast }: Address) =>
    broadcast ? undefined : port === SECURE_CONNECT && network === 0 ? address : connection;

/** A device with its Device object. */
export function hostDevice(
    hosting: Hosting,
    devices: HostedDevices,
    instance: number,
    behind: NetworkAddress | undefined,
): HostedDevice {
    const { transport, subscriptions } = hosting;
    // Reads device only when called, so it may stand before it, and a later renumbering shows in
    // the instance it passes.
    const maySpeak = (peer?: Address) => hosting.callbacks.call('MaySpeak', device.instance, peer?.port, peer && stationOf(peer));
    const device: HostedDevice = {
        instance,
        behind,
        // At the link the answer is 'speaks' without a callback. Behind it, null means wait, false
        // means silence, and anything else lets the device speak.
        voice(peer) {
            if (behind === undefined) return 'speaks';
            const answer = maySpeak(peer);
            if (answer === null) return 'waits';
            return answer === false ? 'silent' : 'speaks';
        },
        // Only a plain false counts here; null doesn't.
        isOutdone: peer => behind === undefined && maySpeak(peer) === false,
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
    // The Device object is made before the device enters the map, so a device found there already
    // has one.
    createObject(device, { type: DEVICE, instance }, hosting, held, [properties.activeCovSubscriptions]);
    devices.set(instance, device);
    return device;
}
