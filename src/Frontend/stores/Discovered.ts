import { NETWORK_TYPE_SC, networkKeyDecoder } from '../../Common/NetworkKey';
import type { NumberOrText } from '../../Common/Tasks';
import { deviceTree } from './DeviceTreeDatabase';

/** The tree's devices and objects as lists, for pages that offer them for a choice. */

export interface DiscoveredDevice {
    instance: number;
    name: string;
    networkKey: string;
    networkType: string;
    /** A hub's address with its scheme. */
    connectionString: string;
    destinationNetwork: number;
    destinationAddress: string;
}

const byInstance = (a: { instance: number }, b: { instance: number }) => a.instance - b.instance;

export const GetDiscoveredDevices = (tree = deviceTree): DiscoveredDevice[] =>
    Object.values(tree.GetDatabase())
        .flatMap(({ _meta: connection, devices }) =>
            Object.values(devices).map(({ _meta: device }) => ({
                instance: device.deviceInstance,
                name: device.name,
                networkKey: device.path,
                networkType: connection.networkType,
                connectionString: connection.rawConnectionString,
                destinationNetwork: connection.destinationNetwork,
                // The connection's path holds the address of the first device behind the router only.
                destinationAddress: networkKeyDecoder.GetDestinationAddress(device.path) || '',
            })),
        )
        .sort(byInstance);

export const GetDiscoveredObjects = (deviceKey: string, objectType: NumberOrText, tree = deviceTree) =>
    Object.values(tree.GetDeviceObjects(deviceKey) ?? {})
        .filter(({ _meta }) => _meta.objectTypeNumeric === Number(objectType))
        .map(({ _meta }) => ({ instance: _meta.objectInstance, name: _meta.name }))
        .sort(byInstance);

/** The hubs that the tree's devices are filed under. */
export const GetDiscoveredHubs = (tree = deviceTree): string[] => {
    const keys = Object.keys(tree.GetDatabase()).filter(key => networkKeyDecoder.GetNetworkType(key) === NETWORK_TYPE_SC);
    return [...new Set(keys.map(key => networkKeyDecoder.GetConnectionString(key) || ''))];
};
