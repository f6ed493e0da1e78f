import { NETWORK_TYPE_IP, NETWORK_TYPE_MSTP, NETWORK_TYPE_SC, networkKeyDecoder } from '../../Common/NetworkKey';

const NETWORK_TYPE_BY_NAME: Partial<Record<string, string>> = {
    BACnetIP: NETWORK_TYPE_IP,
    BACnetMSTP: NETWORK_TYPE_MSTP,
    BACnetSC: NETWORK_TYPE_SC,
};

/** Without names every key is. */
export function IsOnNetworks(networkKey: string, networkNames?: readonly string[]): boolean {
    const type = networkKeyDecoder.GetNetworkType(networkKey);
    return networkNames?.some(name => (NETWORK_TYPE_BY_NAME[name] ?? name) === type) ?? true;
}
