/*
 * Tells whether a network key's type is among those of the named networks; an empty list matches
 * no key.
 */
import { networkKeyDecoder } from '../../Common/NetworkKey';
import { NetworkOf } from '../../Common/Networks';

/** Without names every key is. */
export function IsOnNetworks(networkKey: string, networkNames?: readonly string[]): boolean {
    const type = networkKeyDecoder.GetNetworkType(networkKey);
    return networkNames?.some(name => (NetworkOf(name)?.type ?? name) === type) ?? true;
}
