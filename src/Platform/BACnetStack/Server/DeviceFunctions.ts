/*
 * Gives the system its functions for adding, removing and configuring devices, objects and
 * properties. A call first finds its device, and where needed its object, through withDevice or
 * withObject, then checks the remaining arguments, and only then changes the shared records, so a
 * refused call leaves them as they were. Changes that others depend on are passed on to reporting,
 * subscriptions or the watchers of values.
 */
import { HIGHEST_INSTANCE } from '../Codec/Primitives';
import { DEFAULT_MAX_LIFETIME, hostDevice } from './DeviceCreation';
import type { Hosting } from './Hosting';
import { createObject, discardObject, enableProperty } from './Model/Creation';
import {
    DEVICE,
    deviceObject,
    enableCommunication,
    findObject,
    isDeviceInstance,
    isObjectIdentifier,
    isWhole,
    NETWORK_PORT,
    noteChange,
    renumber,
    typeAndProperty,
    type HostedDevice,
    type HostedObject,
} from './Model/Device';
import type { HostedDevices } from './Model/HostedDevices';
import { properties } from './Model/PropertyNumbers';
import { heldByPort, portProperties } from './Objects/PortProperties';
import { hasProperty, PRIORITIES } from './Properties/Reading';
import { canBeWritable } from './Properties/Writing';
import { alwaysSupported, isImplemented } from './Services/All';

const HIGHEST_U32 = 2 ** 32 - 1;
const HIGHEST_WINDOW = 127;
/**
 * A shorter timeout is raised to this, not refused: 200 is kept as 1000.
 */
const SHORTEST_SEGMENT_TIMEOUT = 1000;
/**
 * The one value of supported that SetSegmentationEnabled accepts.
 */
const SEGMENTED_RECEIVE = 2;

/**
 * Answers true even when the set already was as wanted, so callers can return it as their own
 * success and a repeated call does no harm.
 */
function mark<T>(set: Set<T>, member: T, isMember: boolean): true {
    if (isMember) set.add(member);
    else set.delete(member);
    return true;
}

/** The system's calls that build and change the hosted devices. Wrong arguments and missing devices answer false. */
export function deviceFunctions(hosting: Hosting, devices: HostedDevices) {
    const { subscriptions, changes } = hosting;
    // Looks the device up at each call, so the change never runs for one that has been removed.
    const withDevice = (device: number, change: (device: HostedDevice) => boolean): boolean => {
        const hosted = devices.get(device);
        return hosted !== undefined && change(hosted);
    };
    // The identifier is checked before the search; a wrong one and a missing object both end in
    // false.
    const withObject = (device: number, type: number, instance: number, change: (object: HostedObject) => boolean): boolean =>
        withDevice(device, hosted => {
            const object = isObjectIdentifier(type, instance) ? findObject(hosted, { type, instance }) : undefined;
            return object !== undefined && change(object);
        });

    return {
        /** One device answers at the links' own addresses; all others belong behind it. */
        AddDevice(device: number): boolean {
            // A second device is refused while one is at the link, as is a number already in use
            // behind it.
            if (!isDeviceInstance(device) || devices.atLink || devices.has(device)) return false;
            devices.atLink = hostDevice(hosting, devices, device, undefined);
            return true;
        },

        /** The way to the virtual network stays as long as anybody is there. */
        RemoveDevice: (device: number): boolean =>
            withDevice(device, hosted => {
                // The device at the link leads to those behind it, so it has to go last: with
                // three devices hosted, removing it answers false until the other two are gone.
                const isRouter = hosted === devices.atLink;
                if (isRouter && devices.size > 1) return false;
                if (isRouter) devices.atLink = devices.virtualNetwork = undefined;
                devices.delete(device);
                enableCommunication(hosted);
                // Goes through a copy, so that discarding may alter the map meanwhile. The Device
                // object goes too, which RemoveObject refuses.
                for (const object of [...hosted.objects.values()]) discardObject(object, hosting);
                subscriptions.forgetDevice(hosted);
                return true;
            }),

        UpdateDeviceInstance: (device: number, instance: number): boolean =>
            withDevice(device, hosted => {
                // Also refuses the device's present number, since the map has that one already.
                if (!isDeviceInstance(instance) || devices.has(instance)) return false;
                // The map's key and the device's own instance have to agree, so the entry is taken
                // out under the old number and put back under the new one.
                devices.delete(device);
                renumber(hosted, instance);
                devices.set(instance, hosted);
                return true;
            }),

        /** Segments are received and never sent, so the window and the segments that would be sent have no effect. */
        SetSegmentationEnabled: (
            device: number,
            supported: number,
            maxSegments: number,
            timeoutMs: number,
            proposedWindow: number,
            actualWindow: number,
            _maxTransmittable: number,
            isEnabled: boolean,
        ): boolean =>
            withDevice(device, hosted => {
                // Both windows must lie from 1 to 127, though only the actual one is kept.
                const windows = [proposedWindow, actualWindow];
                // From 2 to 255 segments. The arguments are checked even when segmentation is
                // being turned off.
                if (supported !== SEGMENTED_RECEIVE || !isWhole(maxSegments, 255) || maxSegments < 2) return false;
                if (!isWhole(timeoutMs, HIGHEST_U32) || !windows.every(size => isWhole(size, HIGHEST_WINDOW) && size > 0))
                    return false;
                hosted.segmentation = isEnabled
                    ? { maxSegments, timeoutMs: Math.max(timeoutMs, SHORTEST_SEGMENT_TIMEOUT), windowSize: actualWindow }
                    : undefined;
                // The two properties exist on the Device object only as long as segmentation is
                // enabled.
                for (const property of [properties.maxSegmentsAccepted, properties.apduSegmentTimeout]) {
                    enableProperty(deviceObject(hosted), property, isEnabled);
                }
                return true;
            }),

        SetCOVSettings: (device: number, maxSubscriptions: number, maxLifetime: number): boolean =>
            withDevice(device, hosted => {
                if (!isWhole(maxSubscriptions, HIGHEST_U32) || !isWhole(maxLifetime, HIGHEST_U32)) return false;
                hosted.maxSubscriptions = maxSubscriptions;
                // A lifetime of 0 selects the default of 28800, whereas a maxSubscriptions of 0 is
                // kept as 0.
                hosted.maxLifetime = maxLifetime || DEFAULT_MAX_LIFETIME;
                return true;
            }),

        SetObjectTypeCreatable: (device: number, type: number, isCreatable: boolean): boolean =>
            withDevice(device, ({ creatable }) => {
                // Instance 0 merely completes the identifier, so that the type alone is tested.
                // Peers can't be given leave to create Device or Network Port objects.
                if (!isObjectIdentifier(type, 0) || type === DEVICE || type === NETWORK_PORT) return false;
                return mark(creatable, type, isCreatable);
            }),

        SetServiceEnabled: (device: number, service: number, isEnabled: boolean): boolean =>
            withDevice(device, ({ services }) => {
                // A service that is always supported can't be turned off; turning it on succeeds
                // and changes nothing.
                if (!isImplemented(service) || (alwaysSupported.includes(service) && !isEnabled)) return false;
                return mark(services, service, isEnabled);
            }),

        AddObject: (device: number, type: number, instance: number): boolean =>
            withDevice(device, hosted => {
                if (!isObjectIdentifier(type, instance)) return false;
                // Comes before the test of the type, so asking for an object that exists succeeds,
                // even for the Device object, and leaves it untouched.
                if (findObject(hosted, { type, instance })) return true;
                if (type === DEVICE || type === NETWORK_PORT) return false;
                createObject(hosted, { type, instance }, hosting);
                return true;
            }),

        RemoveObject: (device: number, type: number, instance: number): boolean =>
            withObject(device, type, instance, object => {
                // Other functions rely on a hosted device having its Device object, so that one
                // leaves only with the device.
                if (type === DEVICE) return false;
                discardObject(object, hosting);
                return true;
            }),

        SetPropertyEnabled: (device: number, type: number, instance: number, property: number, isEnabled: boolean): boolean =>
            withObject(device, type, instance, object => {
                // These three numbers ask for groups of properties in a read and name no property
                // that an object could have.
                const isGroup =
                    property === properties.all || property === properties.required || property === properties.optional;
                if (!isWhole(property, HIGHEST_U32) || isGroup) return false;
                const enable = () => enableProperty(object, property, isEnabled);
                // Reporting takes out the properties it listed itself, lets the change happen and
                // then lists what is still lacking. Without this, a property that the system
                // enables after reporting had listed it would vanish when reporting ends.
                return object.reporting ? object.reporting.relist(enable) : enable();
            }),

        SetPropertyWritable: (device: number, type: number, instance: number, property: number, isWritable: boolean): boolean =>
            withObject(device, type, instance, object => {
                // Whether the property can be writable is asked only when granting it; withdrawing
                // needs just a valid number.
                if (!isWhole(property, HIGHEST_U32) || (isWritable && !canBeWritable(object, property))) return false;
                return mark(object.writable, property, isWritable);
            }),

        /** Of an object that peers may not command: at which priorities they have done so while it was out of service. */
        SetTriedPriorities: (device: number, type: number, instance: number, priorities: readonly number[]): boolean =>
            withObject(device, type, instance, object => {
                // Priorities run from 1 to PRIORITIES; one bad entry refuses the whole list, and
                // an empty list passes.
                if (!priorities.every(priority => isWhole(priority, PRIORITIES) && priority > 0)) return false;
                hosting.writer.setTried(object, priorities);
                return true;
            }),

        SetPropertySubscribable: (
            device: number,
            type: number,
            instance: number,
            property: number,
            isSubscribable: boolean,
        ): boolean =>
            withObject(
                device,
                type,
                instance,
                ({ subscribable }) => isWhole(property, HIGHEST_U32) && mark(subscribable, property, isSubscribable),
            ),

        SetPropertyByObjectTypeSubscribable: (device: number, type: number, property: number, isSubscribable: boolean): boolean =>
            withDevice(device, ({ objects, subscribableByType }) => {
                if (!isObjectIdentifier(type, 0) || !isWhole(property, HIGHEST_U32)) return false;
                // Withdrawing it for the type also withdraws it from each existing object of that
                // type, even where SetPropertySubscribable had granted it singly. Granting leaves
                // the objects' own sets alone.
                for (const { identifier, subscribable } of objects.values()) {
                    if (!isSubscribable && identifier.type === type) subscribable.delete(property);
                }
                return mark(subscribableByType, typeAndProperty(type, property), isSubscribable);
            }),

        /** "This value may have changed": whether it has is looked at when a notification would leave. */
        UpdateValue: (device: number, type: number, instance: number, property: number): boolean =>
            withObject(device, type, instance, object => {
                // A property that the object doesn't have answers false, and no watcher is told.
                if (!hasProperty(object, property)) return false;
                // A new object name concerns the device as a whole, so it is noted there besides
                // being reported as a changed value.
                if (property === properties.objectName) noteChange(object.device);
                changes.changed(object, property);
                return true;
            }),

        AddNetworkPortObject: (
            device: number,
            instance: number,
            networkType: number,
            protocolLevel: number,
            networkNumber: number,
            networkNumberQuality: number,
            referencePort: number,
        ): boolean =>
            withDevice(device, hosted => {
                const identifier = { type: NETWORK_PORT, instance };
                // Unlike AddObject, an existing port answers false, because the configuration
                // given here would not be applied to it.
                if (!isObjectIdentifier(NETWORK_PORT, instance) || findObject(hosted, identifier)) return false;
                const numbers = [networkType, protocolLevel, networkNumber, networkNumberQuality];
                // The first four have to fit 16 bits, while the reference port is bounded like an
                // object instance.
                if (!numbers.every(value => isWhole(value, 0xffff)) || !isWhole(referencePort, HIGHEST_INSTANCE)) return false;
                const configuration = { networkType, protocolLevel, networkNumber, networkNumberQuality, referencePort };
                const held = heldByPort(configuration, hosting.transport);
                // The port's properties are served from this configuration and the transport, and
                // which ones it gets depends on the network type.
                createObject(hosted, identifier, hosting, held, portProperties(networkType));
                return true;
            }),
    };
}
