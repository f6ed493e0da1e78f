import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { NumberOrText } from '../../Common/Tasks';

const INVOKE_ID_SEPARATOR = '/-inokeID:';

/** By the way that a request has taken: its router key, and its invoke id. */
export const CacheKeyOf = (routerNetworkKey: string, invokeId: NumberOrText): string =>
    `${routerNetworkKey}${INVOKE_ID_SEPARATOR}${invokeId}`;

/** The same for every way to that node: toward each the protocol layer has an invoke id open once, whichever router leads there. */
export function AnyWay(cacheKey: string): string {
    const [routerNetworkKey = '', invokeId = ''] = cacheKey.split(INVOKE_ID_SEPARATOR);
    return CacheKeyOf(networkKeyDecoder.GetNodeKey(routerNetworkKey), invokeId);
}
