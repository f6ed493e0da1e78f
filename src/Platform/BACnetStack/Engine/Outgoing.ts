import { EncodeError } from '../Codec/DecodeError';
import { Writer } from '../Codec/Writer';
import { writeApduHeader, type ApduHeader } from '../Frame/Apdu';
import { writeBvll } from '../Frame/Bvll';
import { networkMessages } from '../Frame/NetworkMessages';
import { GLOBAL_BROADCAST, writeNpduHeader, type NetworkAddress, type NpduHeader } from '../Frame/Npdu';
import { VIRTUAL_ADDRESS_LENGTH, writeScMessage } from '../Frame/SecureConnect';
import type { Bbmd } from './Bbmd';
import { isSameHost } from './BipAddress';
import type { Address, LinkPort } from './Contracts';
import type { ForeignRegistration } from './ForeignRegistration';
import type { Links } from './Links';
import type { Routes } from './Routes';

/** Octets that fit one frame of a link, its own header left out. */
export const linkLimits: Record<LinkPort, { apdu: number; npdu: number }> = {
    56: { apdu: 1476, npdu: 1497 },
    57: { apdu: 1476, npdu: 1497 },
    58: { apdu: 480, npdu: 501 },
};

const LIMITED_BROADCAST = Uint8Array.of(255, 255, 255, 255, 0xba, 0xc0);
const MSTP_BROADCAST = Uint8Array.of(255);
const SC_BROADCAST = new Uint8Array(VIRTUAL_ADDRESS_LENGTH).fill(255);

type Header = Partial<NpduHeader>;

/** Puts messages into the frames of their link. */
export class Outgoing {
    private messageId = 0;

    constructor(
        private readonly links: Links,
        private readonly routes: Routes,
        private readonly ipBroadcast: () => Uint8Array | undefined,
        private readonly registration: ForeignRegistration,
        private readonly bbmd: Bbmd,
        private readonly isBehindUs: (network: number) => boolean,
        private readonly isHosted: (node: NetworkAddress, to: Address) => boolean,
    ) {}

    /** False when the message doesn't fit the link, or when the link doesn't take it. */
    sendApdu(to: Address, header: ApduHeader, body: Uint8Array, npdu: Header = {}, longest = linkLimits[to.port].apdu): boolean {
        const writer = new Writer();
        writeApduHeader(writer, header);
        writer.take(body);
        return writer.length <= longest && this.sendNpdu(to, npdu, writer.finish());
    }

    sendNpdu(to: Address, header: Header, content: Uint8Array): boolean {
        const { port, network } = to;
        // Nothing leaves in the name of a device that has gone or was silenced.
        if (header.source && !this.isHosted(header.source, to)) return false;
        const writer = new Writer();
        writeNpduHeader(writer, {
            expectingReply: false,
            priority: 0,
            destination:
                network === 0 ? undefined : { network, address: network === GLOBAL_BROADCAST ? new Uint8Array() : to.address },
            ...header,
        });
        writer.take(content);
        return writer.length <= linkLimits[port].npdu && this.sendFrame(to, writer.finish());
    }

    private sendFrame(to: Address, npdu: Uint8Array): boolean {
        const { port, connection, broadcast } = to;
        if (port === 57) return this.sendToHub(to, npdu);
        if (!broadcast && !this.isBroadcast(port, connection)) return this.sendToNode(port, connection, npdu);
        const everyone = port === 58 ? MSTP_BROADCAST : (this.ipBroadcast() ?? LIMITED_BROADCAST);
        // Only the devices behind us need it, and the link hands it back to us.
        if (this.isBehindUs(to.network)) {
            const own = this.links.ownAddress(port);
            return own !== undefined && this.sendToNode(port, own, npdu);
        }
        if (port === 58) return this.links.send(port, npdu, everyone, broadcast);

        const distributor = this.registration.bbmd();
        const isDistributed =
            distributor !== undefined &&
            this.links.send(port, writeBvll('distributeBroadcastToNetwork', {}, npdu), distributor, false);
        if (isDistributed) this.registration.noteDistributed(npdu);
        if (distributor && !this.registration.isInDoubt) return isDistributed;
        if (isDistributed) this.registration.endDoubtSoon();
        const isSent = this.links.send(
            port,
            writeBvll('originalBroadcastNPDU', {}, npdu),
            broadcast ? everyone : connection,
            broadcast,
        );
        if (isSent) this.bbmd.passOnOwnBroadcast(npdu);
        return isSent || isDistributed;
    }

    private sendToNode(port: LinkPort, node: Uint8Array, npdu: Uint8Array): boolean {
        if (port === 58) return this.links.send(port, npdu, node, false);
        // Bound to all adapters we are on several subnets, and their broadcast addresses are not the port's own.
        const isForSubnet = node[3]! % 4 === 3 && this.links.isBroadcastAddress(node);
        const name = isForSubnet ? 'originalBroadcastNPDU' : 'originalUnicastNPDU';
        return this.links.send(port, writeBvll(name, {}, npdu), node, false);
    }

    private isBroadcast(port: LinkPort, connection: Uint8Array): boolean {
        if (port === 58) return connection[0] === MSTP_BROADCAST[0];
        if (isSameHost(LIMITED_BROADCAST, connection)) return true;
        // The last two bits of a broadcast address are set. The system takes longer to tell ours than the rest of a send.
        const everyone = connection[3]! % 4 === 3 ? this.ipBroadcast() : undefined;
        return everyone !== undefined && isSameHost(everyone, connection);
    }

    /** Every frame goes through the hub; the virtual address names the node, or the router in front of a remote one. */
    private sendToHub(to: Address, npdu: Uint8Array): boolean {
        const { port, connection, network, broadcast } = to;
        if (connection.length === 0) return false;
        const remote = network !== 0 && network !== GLOBAL_BROADCAST;
        const node = remote ? this.routes.find(port, network)?.address : to.address;
        const destination = broadcast || !node?.length ? SC_BROADCAST : node;
        const sent = this.links.send(port, this.encapsulate(destination, npdu), connection, broadcast);
        if (sent && remote && !node && !this.isBehindUs(network)) this.askForRouter(connection, network);
        return sent;
    }

    /** Of BACnet/SC, never 0. */
    nextMessageId(): number {
        return (this.messageId = (this.messageId % 0xffff) + 1);
    }

    private encapsulate(destination: Uint8Array, npdu: Uint8Array): Uint8Array {
        return writeScMessage('EncapsulatedNPDU', {}, { messageId: this.nextMessageId(), destination }, npdu);
    }

    private askForRouter(connection: Uint8Array, networkNumber: number): void {
        const { type, write } = networkMessages.whoIsRouterToNetwork;
        const content = new Writer();
        write(content, { networkNumber });
        const everyone: Address = { port: 57, connection, network: 0, address: new Uint8Array(), broadcast: true };
        this.sendNpdu(everyone, { messageType: type }, content.finish());
    }
}

/** What doesn't fit its field is not sent. */
export function sent(send: () => boolean): boolean {
    try {
        return send();
    } catch (error) {
        if (error instanceof EncodeError) return false;
        throw error;
    }
}
