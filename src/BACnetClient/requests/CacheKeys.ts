import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { NumberOrText } from '../../Common/Tasks';

/** By which a request and its reply find each other. Both are empty for an invalid network key. */
export interface CacheKeys {
    /** By the way that a request has taken: its router key, and its invoke id. */
    readonly cacheKey: string;
    /** The same for every way to that node: toward each the protocol layer has an invoke id open once, whichever router leads there. */
    readonly nodeKey: string;
}

const join = (networkKey: string, invokeId: NumberOrText) => `${networkKey}/-inokeID:${invokeId}`;

export const CacheKeysOf = (routerNetworkKey: string, invokeId: NumberOrText): CacheKeys => ({
    cacheKey: join(routerNetworkKey, invokeId),
    nodeKey: join(networkKeyDecoder.GetNodeKey(routerNetworkKey), invokeId),
});
