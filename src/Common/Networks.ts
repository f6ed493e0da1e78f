import {
    NETWORK_TYPE_IP,
    NETWORK_TYPE_IP_ENUMERATION,
    NETWORK_TYPE_MSTP,
    NETWORK_TYPE_MSTP_ENUMERATION,
    NETWORK_TYPE_SC,
    NETWORK_TYPE_SC_ENUMERATION,
    type NetworkTypeName,
    type NetworkTypeNumber,
} from './NetworkKey';
import type { KnownNetworkName } from './Records/Network';

export interface Network {
    /** In the settings and in all that is said of a connection. */
    name: KnownNetworkName;
    /** In network keys and in the statistics. */
    type: NetworkTypeName;
    typeNumber: NetworkTypeNumber;
    label: string;
}

/** The networks that the program knows, each in the place of its type's number. */
export const NETWORKS: readonly Readonly<Network>[] = [
    { name: 'BACnetIP', type: NETWORK_TYPE_IP, typeNumber: NETWORK_TYPE_IP_ENUMERATION, label: 'BACnet/IP' },
    { name: 'BACnetMSTP', type: NETWORK_TYPE_MSTP, typeNumber: NETWORK_TYPE_MSTP_ENUMERATION, label: 'BACnet MS/TP' },
    { name: 'BACnetSC', type: NETWORK_TYPE_SC, typeNumber: NETWORK_TYPE_SC_ENUMERATION, label: 'BACnet/SC' },
];

const networks = new Map<unknown, Readonly<Network>>(
    NETWORKS.flatMap(network => [[network.name, network] as const, [network.type, network] as const]),
);

/** By its name or its type. */
export const NetworkOf = (nameOrType: unknown): Readonly<Network> | undefined => networks.get(nameOrType);

/** In the place of a hub's address; the client puts in the hub that is connected, which may be the failover hub. */
export const EXISTING_SC_CONNECTION = '(existing SC connection)';
