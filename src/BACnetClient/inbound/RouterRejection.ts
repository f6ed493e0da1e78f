import { NetworkMessageOf, type BACnetJSONPacket } from '../../Common/Packet';
import type { RouterRejection } from '../requests/OpenRequest';
import { ConnectionOf } from './PacketFacts';

const NO_ROUTE = 'notDirectlyConnected';
/** By the reason that the router gives (clause 6.4.4). */
const REASONS: Record<string, string> = {
    [NO_ROUTE]: 'knows no way to',
    routerBusy: 'is too busy to pass it on to',
    messageTooLong: 'found it too long for',
    securityError: 'may not pass it on to',
    addressingError: 'found the address wrong for',
};

/** What a router says of messages that it did not pass on. It names their network, and none of them. */
export function RouterRejectionOf(packet: BACnetJSONPacket): RouterRejection | undefined {
    const message = NetworkMessageOf(packet.BACnetPacket);
    if (message?.name !== 'RejectMessageToNetwork') return undefined;
    const { _rejectReason: reason = '', _networkNumber: network } = message.node as Record<string, string | undefined>;
    const connectionString = ConnectionOf(packet);
    const why = REASONS[reason] ?? 'did not pass it on to';
    return {
        connectionString,
        network: Number(network),
        sentence: `Not delivered: the router at ${connectionString} ${why} network ${network}.`,
        isFinal: reason === NO_ROUTE,
    };
}
