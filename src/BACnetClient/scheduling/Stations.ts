import { NETWORK_TYPE_MSTP, NETWORK_TYPE_SC, networkKeyDecoder } from '../../Common/NetworkKey';

/**
 * The station that a request to this key goes to, or false for an invalid key. On BACnet/SC the hub is left out: a key names it
 * by its URI or as "the existing connection", and only one is connected at a time.
 */
export function GetStationKey(networkKey: string): string | false {
    const router = networkKeyDecoder.GetRouterNetworkKey(networkKey);
    if (!router || !router.startsWith(`/${NETWORK_TYPE_SC}/`)) return router;
    const [, type, , network, address] = router.split('/');
    return `/${type}/${network}/${address}`;
}

/** Requests under one admission key share its limit: those to one station, and on MS/TP all those on the bus. */
export function GetAdmissionKey(networkKey: string): string | false {
    const station = GetStationKey(networkKey);
    return station && station.startsWith(`/${NETWORK_TYPE_MSTP}/`) ? `/${NETWORK_TYPE_MSTP}` : station;
}
