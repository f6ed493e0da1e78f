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

/**
 * Requests under one admission key share its limit: those to one station, and on MS/TP all those on the bus, be it ours or one
 * behind a router. An address of one octet tells it: only stations of MS/TP have one, and of ARCNET, which is as slow.
 */
export function GetAdmissionKey(station: string): string {
    if (station.startsWith(`/${NETWORK_TYPE_MSTP}/`)) return `/${NETWORK_TYPE_MSTP}`;
    return station.replace(/\/[\dA-F]{2}$/, '');
}
