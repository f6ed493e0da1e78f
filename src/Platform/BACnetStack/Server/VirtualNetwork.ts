/*
 * Sets up the single virtual network behind the device at the links' own addresses and puts
 * further devices on it. The router's call has to come first: it records the network number in
 * `HostedDevices`, and the call for a device is refused until its number matches. Both check
 * everything before they change anything, then share `addVirtualPort`.
 */
import { HIGHEST_INSTANCE } from '../Codec/Primitives';
import { GLOBAL_BROADCAST } from '../Frame/Npdu';
import { hostDevice } from './DeviceCreation';
import type { Hosting } from './Hosting';
import { createObject } from './Model/Creation';
import {
    findObject,
    isDeviceInstance,
    isObjectIdentifier,
    isWhole,
    NETWORK_PORT,
    VIRTUAL_DEVICE_PORT,
    type HostedDevice,
} from './Model/Device';
import { virtualAddress, type HostedDevices } from './Model/HostedDevices';
import { properties } from './Model/PropertyNumbers';
import { heldByPort, networkTypes, portProperties } from './Objects/PortProperties';

/** BACnetProtocolLevel and BACnetNetworkNumberQuality. */
const BACNET_APPLICATION = 2;
const CONFIGURED = 3;

function addVirtualPort(hosting: Hosting, device: HostedDevice, instance: number, networkNumber: number): void {
    const networkType = networkTypes.virtual;
    const held = heldByPort(
        {
            networkType,
            protocolLevel: BACNET_APPLICATION,
            networkNumber,
            networkNumberQuality: CONFIGURED,
            referencePort: HIGHEST_INSTANCE,
        },
        hosting.transport,
    );
    // Only a device behind the router has a MAC on this network to show.
    const more = device.behind ? [properties.macAddress] : [];
    createObject(device, { type: NETWORK_PORT, instance }, hosting, held, [...portProperties(networkType), ...more]);
}

/** The system's calls for the one network behind the device at the links' own addresses. */
export function virtualNetworkFunctions(hosting: Hosting, devices: HostedDevices) {
    return {
        AddVirtualNetwork(device: number, network: number, port: number): boolean {
            const router = devices.atLink;
            // There is one virtual network at most, and only the device at the links can lead to
            // it.
            if (router === undefined || router.instance !== device || devices.virtualNetwork !== undefined) return false;
            // Leaves 1 to 65534, as 0 means the local network and 65535 everybody.
            if (!isWhole(network, GLOBAL_BROADCAST - 1) || network === 0 || !isObjectIdentifier(NETWORK_PORT, port)) return false;
            if (findObject(router, { type: NETWORK_PORT, instance: port })) return false;
            addVirtualPort(hosting, router, port, network);
            devices.virtualNetwork = network;
            return true;
        },

        AddDeviceToVirtualNetwork(device: number, network: number): boolean {
            // The undefined check isn't redundant: an undefined argument would otherwise equal the
            // unset number.
            if (devices.virtualNetwork === undefined || network !== devices.virtualNetwork) return false;
            // Instances are unique across the router and its network, and the address is derived
            // from them.
            if (!isDeviceInstance(device) || devices.has(device)) return false;
            addVirtualPort(
                hosting,
                hostDevice(hosting, devices, device, virtualAddress(network, device)),
                VIRTUAL_DEVICE_PORT,
                network,
            );
            return true;
        },
    };
}
