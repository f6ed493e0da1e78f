import { NETWORK_TYPE_MSTP, NETWORK_TYPE_SC, networkKeyDecoder } from '../../Common/NetworkKey';

/**
 * The station that a request to this key goes to; empty for an invalid key. On BACnet/SC the hub is left out: a key names it
 * by its URI or as "the existing connection", and only one is connected at a time.
 */
export function GetStationKey(networkKey: string): string {
    const router = networkKeyDecoder.GetRouterNetworkKey(networkKey) || '';
    if (!router.startsWith(`/${NETWORK_TYPE_SC}/`)) return router;
    const [, type, , network, address] = router.split('/');
    return `/${type}/${network}/${address}`;
}

/** Tells whether two requests reach the same device: behind a router that is one station, whichever router leads there. */
export const GetNodeKey = (networkKey: string): string =>
    networkKeyDecoder.GetDestinationNetwork(networkKey) ? networkKeyDecoder.GetNodeKey(networkKey) : GetStationKey(networkKey);

/** From four octets and a port between 47808 and 47823. */
const BACNET_IP_ADDRESS = /^[\dA-F]{8}BAC[\dA-F]$/;

export interface Admission {
    /** Requests under one key share their slots. */
    key: string;
    /** With whom it shares them: all on its MS/TP bus, or all on its network behind a router. */
    sharedOn?: 'bus' | 'network';
}

/**
 * The address tells it. Only stations of MS/TP have one octet, and of ARCNET, which is as slow. Behind a router, those of
 * BACnet/IP answer for themselves; all others may be virtual devices of one gateway that answers one request at a time.
 */
export function AdmissionOf(station: string): Admission {
    if (station.startsWith(`/${NETWORK_TYPE_MSTP}/`)) return { key: `/${NETWORK_TYPE_MSTP}`, sharedOn: 'bus' };
    const [address = '', network] = station.split('/').toReversed();
    if (!(Number(network) > 0) || !address || BACNET_IP_ADDRESS.test(address)) return { key: station };
    const key = station.slice(0, -address.length - 1);
    return address.length === 2 ? { key, sharedOn: 'bus' } : { key: `${key}/`, sharedOn: 'network' };
}

export const GetAdmissionKey = (station: string): string => AdmissionOf(station).key;
