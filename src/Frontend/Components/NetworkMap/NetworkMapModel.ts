/** Which routers answered a Who-Is-Router-To-Network, and the networks that each says it reaches (clause 6.4.2). */
import { networkKeyDecoder } from '../../../Common/NetworkKey';
import { NetworkOf } from '../../../Common/Networks';
import { RoutedNetworksOf, ToNumber } from '../../../Common/Packet';
import type { ActivityLogMessage } from '../../../Common/Records/Replies';
import { BROADCAST_CONNECTION_STRINGS, GLOBAL_BROADCAST_NETWORK } from '../../../Common/RequestEnvelope';

export interface RouterReply {
    /** The sender on the local link. */
    address: string;
    networkKey: string;
    /** For a router behind that sender. */
    via?: { network: number; address: string };
    networks: number[];
}

export interface RouterRow extends RouterReply {
    key: string;
}

/** A record, so that the keys that are MS/TP addresses come first and ascending. */
export type RouterMap = Readonly<Record<string, RouterRow>>;

/**
 * Gives undefined, never an empty key, when the transport has no network type or the decoder
 * builds nothing.
 */
export function BroadcastKeyFor(activeTransport: string | null): string | undefined {
    const type = NetworkOf(activeTransport)?.type;
    return (type && networkKeyDecoder.UpdateNetworkKey('', type, BROADCAST_CONNECTION_STRINGS[type], '0')) || undefined;
}

export function ParseRouterReply({
    direction,
    payload,
    connectionString,
    networkKey = '',
}: ActivityLogMessage): RouterReply | undefined {
    const npdu = payload.BACnetPacket.NPDU;
    const networks = RoutedNetworksOf(payload.BACnetPacket);
    // Outbound messages are dropped too, so they can't appear as routers.
    if (direction !== 'inbound' || !networks) return undefined;
    // A source network is present when the message was routed on its way here. Without one, `via`
    // is left out and the sender itself is the router.
    const network = ToNumber(npdu?.SourceNetwork);
    return {
        address: connectionString || networkKey,
        networkKey,
        ...(network && { via: { network, address: String(npdu?.SourceAddress?._text ?? '') } }),
        networks: networks.filter(number => number > 0 && number < GLOBAL_BROADCAST_NETWORK),
    };
}

export function AddRouterReply(routers: RouterMap, reply: RouterReply): RouterMap {
    // A sender and the routers behind it get separate rows, such as `12` and `12|20|0A`.
    const key = reply.via ? `${reply.address}|${reply.via.network}|${reply.via.address}` : reply.address;
    // The first reply of a router sets every field but `networks`.
    const row = routers[key] ?? { ...reply, key };
    // The union of old and new: [1, 3] and [2, 3] give [1, 2, 3]. Without the comparer, 10 would
    // sort before 2.
    const networks = [...new Set([...row.networks, ...reply.networks])].sort((a, b) => a - b);
    // Builds a new record, which leaves the one passed in unchanged.
    return { ...routers, [key]: { ...row, networks } };
}

/**
 * Turns the map round, from networks by router to routers by network. A router behind another is
 * listed by the address of its local sender.
 */
export function NetworksReached(routers: RouterMap): { network: number; routers: string[] }[] {
    const reached = new Map<number, string[]>();
    for (const { address, networks } of Object.values(routers)) {
        for (const network of networks) reached.set(network, [...(reached.get(network) ?? []), address]);
    }
    return [...reached].sort(([a], [b]) => a - b).map(([network, routers]) => ({ network, routers }));
}
