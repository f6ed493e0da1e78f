/*
 * Declares what the inbound code is handed from outside and has no code that runs.
 * `setupBACnetCallbacks` passes one such object to the link callbacks, which hand the same one to
 * the packet decoder and the message processor, so these share the requests in flight, the
 * adapters and the loopback queue.
 */
import type { BACnetJSONPacket } from '../../Common/Packet';
import type { PublishedReply } from '../../Common/Records/Replies';
import type { ActionContext, Messenger } from '../contracts';
import type { CBACnetDiagnostics } from '../diagnostics/BACnetDiagnostics';
import type { ScanLog } from '../diagnostics/ScanLog';
import type { LocalLoopback } from '../networking/core/LocalLoopback';
import type { NetworkRegistry } from '../networking/core/NetworkRegistry';
import type { CBACnetConfirmRequestCatch } from '../requests/BACnetConfirmRequestCatch';
import type { CBACnetNetworkCatch } from '../requests/BACnetNetworkCatch';

/** What is published with a packet. */
export type ReceivedPacket = Pick<PublishedReply, 'requestData' | 'requestId' | 'timeStamp'> & {
    frame: Pick<PublishedReply['frame'], 'connectionString' | 'networkType' | 'rawBytes'>;
};

export interface InboundContext extends ActionContext {
    /**
     * An intersection: whoever supplies the messenger must offer the general methods and this one.
     */
    messenger: Messenger & {
        /** Stands for the activity log's message too. */
        ReceivedPacketAsJSON(networkKey: `/${string}`, packet: BACnetJSONPacket, answer: ReceivedPacket): void;
    };
    inFlight: CBACnetConfirmRequestCatch;
    networkCatch: CBACnetNetworkCatch;
    registry: NetworkRegistry;
    loopback: LocalLoopback;
    diagnostics: CBACnetDiagnostics;
    scanLog: ScanLog;
}
