import type { PublishedReply, ReceivedPacketAsJSON } from '../../Common/Records/Replies';
import type { ActionContext, Messenger } from '../contracts';
import type { CBACnetDiagnostics } from '../diagnostics/BACnetDiagnostics';
import type { ScanLog } from '../diagnostics/ScanLog';
import type { LocalLoopback } from '../networking/core/LocalLoopback';
import type { NetworkRegistry } from '../networking/core/NetworkRegistry';
import type { CBACnetConfirmRequestCatch } from '../requests/BACnetConfirmRequestCatch';
import type { CBACnetNetworkCatch } from '../requests/BACnetNetworkCatch';

export interface InboundContext extends ActionContext {
    messenger: Messenger & {
        /** Stands for the activity log's message too. */
        ReceivedPacketAsJSON(record: ReceivedPacketAsJSON, frame: Omit<PublishedReply['frame'], 'sequence'>): void;
    };
    inFlight: CBACnetConfirmRequestCatch;
    networkCatch: CBACnetNetworkCatch;
    registry: NetworkRegistry;
    loopback: LocalLoopback;
    diagnostics: CBACnetDiagnostics;
    scanLog: ScanLog;
}
