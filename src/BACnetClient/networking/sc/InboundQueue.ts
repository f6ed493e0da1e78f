import { loggerObj } from '../../../Common/Host/Logger';
import { NETWORK_TYPE_SC_ENUMERATION } from '../../../Common/NetworkKey';
import type { NetworkAdapterContract } from '../types/NetworkAdapterContract';

const logger = loggerObj.child({ label: 'BacnetScAdapter' });

const BACNET_SC_MAX_INBOUND_QUEUE_MESSAGES = 5000;

export interface InboundMessage {
    octets: Uint8Array;
    source: Uint8Array;
}

/** Messages wait here for the stack. When it falls behind, the oldest go: they have been asked for again by then. */
export class InboundQueue {
    private messages: InboundMessage[] = [];
    private dropped = 0;

    push(message: InboundMessage): void {
        this.messages.push(message);
        if (this.messages.length <= BACNET_SC_MAX_INBOUND_QUEUE_MESSAGES) return;
        this.messages.shift();
        if (this.dropped++ % BACNET_SC_MAX_INBOUND_QUEUE_MESSAGES === 0)
            logger.warn(
                `BACnet/SC inbound queue overflow. Oldest frames dropped. maxQueueMessages=${BACNET_SC_MAX_INBOUND_QUEUE_MESSAGES} droppedMessages=${this.dropped}`,
            );
    }

    clear(): void {
        this.messages = [];
        this.dropped = 0;
    }

    deliver(
        ...[area, maxLength, source, sourceLength, destination, destinationLength, maxSourceLength, networkType]: Parameters<
            NetworkAdapterContract['RecvMessage']
        >
    ): number {
        // The answer 0 ends the stack's polling: a message that doesn't fit must not hold up those behind it.
        for (let next; (next = this.messages.shift());) {
            if (next.octets.length > maxLength || next.source.length > maxSourceLength) {
                logger.warn(`BACnet/SC: dropped a message of ${next.octets.length} octets that does not fit the stack's areas.`);
                continue;
            }
            area.set(next.octets);
            source.set(next.source);
            destination.fill(0);
            sourceLength[0] = next.source.length;
            destinationLength[0] = 0;
            networkType[0] = NETWORK_TYPE_SC_ENUMERATION;
            return next.octets.length;
        }
        return 0;
    }
}
