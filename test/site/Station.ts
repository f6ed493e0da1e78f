/*
 * Stands for one address on the wire and routes between that wire and the devices at or behind it.
 * Incoming frames pass through `hear`, which runs a link handler, then either a network message
 * handler or the devices that the destination selects. Outgoing messages get an NPDU header, then
 * a BVLL header in `sendNpdu`, and leave through `send`. Handlers, wire and broadcast address come
 * from the shared `Site`.
 */
import { DecodeError } from '../../src/Platform/BACnetStack/Codec/DecodeError';
import { Reader } from '../../src/Platform/BACnetStack/Codec/Reader';
import { Writer } from '../../src/Platform/BACnetStack/Codec/Writer';
import { writeBvll } from '../../src/Platform/BACnetStack/Frame/Bvll';
import type { ReceivedFrame } from '../../src/Platform/BACnetStack/Frame/Frame';
import type { Layout } from '../../src/Platform/BACnetStack/Frame/Layout';
import {
    networkMessages,
    type NetworkMessageContent,
    type NetworkMessageName,
} from '../../src/Platform/BACnetStack/Frame/NetworkMessages';
import { GLOBAL_BROADCAST, writeNpduHeader, type NpduHeader } from '../../src/Platform/BACnetStack/Frame/Npdu';
import type { PlayedDevice } from './PlayedDevice';
import type { Peer } from './Service';
import type { Site } from './Site';
import type { Outlet } from './Wire';

type Handler = (station: Station, content: unknown, from: string) => void;

const NOT_DIRECTLY_CONNECTED = 1;
/**
 * Turns the table around, since a received message carries its type number and the handlers are
 * kept by name.
 */
const messageNames = new Map<number, NetworkMessageName>(
    Object.entries(networkMessages).map(([name, { type }]) => [type, name as NetworkMessageName]),
);

/** One address on the wire: a device, a router with devices behind it, or both. */
export class Station {
    /** "ip:port", from the moment the site is on a wire. */
    address = '';
    outlet?: Outlet;
    device?: PlayedDevice;
    /** The networks that it routes. */
    readonly networks = new Map<number, PlayedDevice[]>();

    constructor(private readonly site: Site) {}

    /** Any octets as a datagram; without an address it is a broadcast. A router that is switched off takes its networks along. */
    send(frame: Uint8Array, to?: string): void {
        if (this.site.wire && !this.device?.traits.silent) this.outlet?.send(frame, to ?? this.site.wire.broadcast);
    }

    sendApdu(to: Peer | undefined, apdu: Uint8Array, header: Pick<NpduHeader, 'source' | 'expectingReply'>): void {
        // The header must be written ahead of the APDU. Its destination is set only for a peer
        // behind a router; without a peer the message is a local broadcast.
        const writer = new Writer();
        writeNpduHeader(writer, { ...header, priority: 0, destination: to?.behind });
        writer.take(apdu);
        this.sendNpdu(writer, to?.address);
    }

    sendNetworkMessage<Name extends NetworkMessageName>(name: Name, content: NetworkMessageContent<Name>, to?: string): void {
        const writer = new Writer();
        writeNpduHeader(writer, { expectingReply: false, priority: 0, messageType: networkMessages[name].type });
        (networkMessages[name] as Layout<unknown>).write(writer, content);
        this.sendNpdu(writer, to);
    }

    hear({ bvll, npdu, apdu }: ReceivedFrame, body: Uint8Array, from: string, isBroadcast: boolean): void {
        // A silent device stops the whole station here, including the devices behind it.
        if (this.device?.traits.silent || !bvll?.message) return;
        const { link } = this.site.handlers;
        // The link handler does not end the matter: a frame that also carries an NPDU goes on to
        // the steps below.
        (link[bvll.message.function] as Handler | undefined)?.(this, bvll.message.content, from);
        if (npdu?.messageType !== undefined) return this.hearNetworkMessage(npdu.messageType, body, from);
        if (!npdu || !apdu) return;
        const peer = { address: from, behind: npdu.source };
        const { destination } = npdu;
        const isGlobal = destination?.network === GLOBAL_BROADCAST;
        // The station's own device takes frames without a destination and global broadcasts. A
        // frame for a particular network passes it by.
        if (!destination || isGlobal) this.device?.hear(peer, apdu, body);
        if (!destination) return;
        const behind = isGlobal ? [...this.networks.values()].flat() : this.networks.get(destination.network);
        // Only a router refuses an unknown network, and only when addressed directly: each station
        // hears a broadcast, and another may route that network. A router for 2001 that gets a
        // unicast for 3000 sends 3000 back in its reject.
        if (!behind && !isBroadcast && this.networks.size > 0) {
            const content = { rejectReason: NOT_DIRECTLY_CONNECTED, networkNumber: destination.network };
            this.sendNetworkMessage('rejectMessageToNetwork', content, from);
        }
        for (const device of behind ?? []) {
            // An empty address means each device of the network. Otherwise the octets must match
            // exactly, so [3] does not reach a device at [0, 3].
            const isMeant = destination.address.length === 0 || Buffer.compare(destination.address, device.behind!.address) === 0;
            if (isMeant) device.hear(peer, apdu, body);
        }
    }

    private sendNpdu(npdu: Writer, to?: string): void {
        this.send(writeBvll(to ? 'originalUnicastNPDU' : 'originalBroadcastNPDU', {}, npdu.finish()), to);
    }

    private hearNetworkMessage(type: number, body: Uint8Array, from: string): void {
        const name = messageNames.get(type);
        const handler = name && (this.site.handlers.network[name] as Handler | undefined);
        try {
            if (name && handler) handler(this, networkMessages[name].read(new Reader(body)), from);
        } catch (error) {
            // A message that cannot be decoded is dropped without an answer, while other errors go
            // on to the caller.
            if (!(error instanceof DecodeError)) throw error;
        }
    }
}
