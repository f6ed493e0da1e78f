import { loggerObj } from '../../../Common/Host/Logger';
import type { NetworkTypeNumber } from '../../../Common/NetworkKey';
import { DESTINATION_ADDRESS_BROADCAST as GLOBAL_BROADCAST_NETWORK } from '../../../Common/NetworkKey';
import type { BACnetJSONPacket } from '../../../Common/Packet';
import { BACnetConstants } from '../../contracts';
import { BufferToHexString } from '../../requests/Octets';

const logger = loggerObj.child({ label: 'LocalLoopback' });

const MAX_QUEUED_FRAMES = 256;
const BVLC_FORWARDED_NPDU = 0x04;
const BVLC_SC_ENCAPSULATED_NPDU = 0x01;
const BVLC_SC_ORIGINATING_VMAC = 0x08;
const BVLC_SC_HEADER_LENGTH = 4;
const VMAC_LENGTH = 6;
const MSTP_BROADCAST = 255;

export type LoopbackDecision = 'send' | 'loopback' | 'loopback-and-send';

export interface LoopedFrame {
    frame: Uint8Array;
    source: Uint8Array;
    destination: Uint8Array;
    networkType: NetworkTypeNumber;
}

export interface LoopbackProviders {
    virtualNetwork(): number | null;
    ownAddress(networkType: NetworkTypeNumber): Uint8Array | null;
    ownScVmac(): Uint8Array | null;
    /** Bound to all adapters, we have several, and others after a change of network. */
    isOwnIpAddress(source: Uint8Array): boolean;
}

/** A hub says who has sent a frame; without that the stack would have no address for its answer. */
export function WithOriginatingVmac(frame: Uint8Array, vmac: Uint8Array | null): Uint8Array {
    const [bvlcFunction, flags = 0] = frame;
    if (vmac?.length !== VMAC_LENGTH || frame.length < BVLC_SC_HEADER_LENGTH) return frame;
    if (bvlcFunction !== BVLC_SC_ENCAPSULATED_NPDU || flags & BVLC_SC_ORIGINATING_VMAC) return frame;
    const delivered = Buffer.concat([frame.subarray(0, BVLC_SC_HEADER_LENGTH), vmac, frame.subarray(BVLC_SC_HEADER_LENGTH)]);
    delivered[1] = flags | BVLC_SC_ORIGINATING_VMAC;
    return delivered;
}

/**
 * The stack sends frames for the virtual devices, and their answers, to our own address. On the wire they would reach nobody:
 * they wait here for the receive callback instead.
 */
export class LocalLoopback {
    private providers: LoopbackProviders = {
        virtualNetwork: () => null,
        ownAddress: () => null,
        ownScVmac: () => null,
        isOwnIpAddress: () => false,
    };
    private queue: LoopedFrame[] = [];
    /** Looped broadcasts that have not come back yet. */
    private echoes: string[] = [];
    private isForOthers = false;

    /** What is sent meanwhile is not for our own devices: neither the loop nor an echo brings it to them. */
    ToOthers = <T>(send: () => T): T => {
        this.isForOthers = true;
        try {
            return send();
        } finally {
            this.isForOthers = false;
        }
    };

    Configure(providers: Partial<LoopbackProviders>): void {
        this.providers = { ...this.providers, ...providers };
    }

    OnSend(
        frame: Uint8Array,
        destination: Uint8Array,
        networkType: NetworkTypeNumber,
        broadcast: boolean,
        decoded?: BACnetJSONPacket,
    ): LoopbackDecision {
        const virtualNetwork = this.providers.virtualNetwork();
        const isIp = networkType === BACnetConstants.NETWORK_TYPE_BACNET_IP;
        if (this.isForOthers) {
            if (isIp) this.expectEcho(frame);
            return 'send';
        }
        // Our broadcasts come back off an IP network, and so our own device is found. Elsewhere only the loop brings them.
        if (!virtualNetwork && isIp) return 'send';
        const isSc = networkType === BACnetConstants.NETWORK_TYPE_BACNET_SC;
        const network = Number(decoded?.BACnetPacket.NPDU?.DestinationNetwork);
        const own = isSc ? destination : this.providers.ownAddress(networkType);
        const loop = (source: Uint8Array) => this.enqueue({ frame, source, destination, networkType });

        // Another node's address counts on the other links, also for a network of our virtual one's number: that is the site's.
        const isForUs = isSc
            ? network === virtualNetwork || (!broadcast && this.isForOwnVmac(decoded))
            : !broadcast && own !== null && Buffer.compare(own, destination) === 0;
        if (isForUs && destination.length > 0) return loop(destination) ? 'loopback' : 'send';

        // The flag does not tell: on MS/TP a broadcast comes as a frame to 255. A local one carries our I-Am at each connect.
        const isOnBus = networkType === BACnetConstants.NETWORK_TYPE_BACNET_MSTP && destination[0] === MSTP_BROADCAST;
        const isToAll = network === GLOBAL_BROADCAST_NETWORK || (isOnBus && Number.isNaN(network));
        if (!isToAll) return 'send';
        // What we pass on as a BBMD is a repetition, one for each peer.
        if (isIp && frame[1] === BVLC_FORWARDED_NPDU) return 'send';
        if (own?.length && loop(own) && isIp) this.expectEcho(frame);
        return 'loopback-and-send';
    }

    /**
     * A broadcast comes back off the wire. When its copy was looped, that is one time too many; the echo of any other is how
     * our own device is found.
     */
    TakeEcho(frame: Uint8Array, source: Uint8Array): boolean {
        const at = this.echoes.length === 0 ? -1 : this.echoes.indexOf(BufferToHexString(frame));
        if (at < 0 || !this.providers.isOwnIpAddress(source)) return false;
        this.echoes.splice(at, 1);
        return true;
    }

    Dequeue(): LoopedFrame | undefined {
        return this.queue.shift();
    }

    QueueLength(): number {
        return this.queue.length;
    }

    /** What waits came from another connection's address. */
    Reset(): void {
        this.queue = [];
        this.echoes = [];
    }

    private expectEcho(frame: Uint8Array): void {
        this.echoes = [...this.echoes, BufferToHexString(frame)].slice(-MAX_QUEUED_FRAMES);
    }

    private isForOwnVmac(decoded?: BACnetJSONPacket): boolean {
        const vmac = decoded?.BACnetPacket.BACnetSCEncapsulatedNPDU?.DestinationVirtualAddress?.toLowerCase().replace(/^0x/, '');
        const own = this.providers.ownScVmac();
        return Boolean(vmac && own && vmac === BufferToHexString(own));
    }

    private enqueue({ frame, source, destination, networkType }: LoopedFrame): boolean {
        if (this.queue.length >= MAX_QUEUED_FRAMES) {
            logger.error(
                `Loopback queue is full (${MAX_QUEUED_FRAMES} frames); dropping a frame. Something may be sending to itself in a loop.`,
            );
            return false;
        }
        const isSc = networkType === BACnetConstants.NETWORK_TYPE_BACNET_SC;
        this.queue.push({
            frame: Buffer.from(isSc ? WithOriginatingVmac(frame, this.providers.ownScVmac()) : frame),
            source: Buffer.from(source),
            destination: Buffer.from(destination),
            networkType,
        });
        return true;
    }
}
