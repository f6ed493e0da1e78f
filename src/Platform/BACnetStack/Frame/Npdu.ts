import { DecodeError, EncodeError } from '../Codec/DecodeError';
import type { Reader } from '../Codec/Reader';
import type { Writer } from '../Codec/Writer';

/** A node of a network, or all its nodes when the address is empty. */
export interface NetworkAddress {
    network: number;
    address: Uint8Array;
}

export const GLOBAL_BROADCAST = 65535;
const HIGHEST_HOP_COUNT = 255;
/** From here on a vendor identifier follows the message type. */
const FIRST_PROPRIETARY_MESSAGE = 0x80;

/** The header of the network layer (clause 6.2). */
export interface NpduHeader {
    expectingReply: boolean;
    /** 0 normal, 1 urgent, 2 critical, 3 life safety. */
    priority: number;
    destination?: NetworkAddress | undefined;
    source?: NetworkAddress | undefined;
    /** Travels beside the destination only. */
    hopCount?: number | undefined;
    /** Type of a network-layer message; without one an APDU follows. */
    messageType?: number | undefined;
    vendor?: number | undefined;
}

/** As received: the control octet with its reserved bits too. */
export interface ReceivedNpduHeader extends NpduHeader {
    control: number;
}

const VERSION = 1;
const control = { networkMessage: 0x80, destination: 0x20, source: 0x08, expectingReply: 0x04, priority: 0x03 };

export function writeNpduHeader(writer: Writer, header: NpduHeader): void {
    const { destination, source, messageType } = header;
    if (!(Number.isInteger(header.priority) && header.priority >= 0 && header.priority <= 3)) {
        throw new EncodeError(`${header.priority} is no network priority.`);
    }
    writer.u8(VERSION);
    writer.u8(
        (messageType === undefined ? 0 : control.networkMessage) |
            (destination ? control.destination : 0) |
            (source ? control.source : 0) |
            (header.expectingReply ? control.expectingReply : 0) |
            header.priority,
    );
    if (destination) writeNetworkAddress(writer, destination);
    if (source) writeNetworkAddress(writer, source);
    if (destination) writer.u8(header.hopCount ?? HIGHEST_HOP_COUNT);
    if (messageType === undefined) return;
    writer.u8(messageType);
    if (header.vendor !== undefined) writer.u16(header.vendor);
}

/** Reads up to the APDU, or to the content of the network-layer message. */
export function readNpduHeader(reader: Reader): ReceivedNpduHeader {
    if (reader.u8() !== VERSION) throw new DecodeError('other', 'The network layer has another version.');
    const bits = reader.u8();
    const header: ReceivedNpduHeader = {
        control: bits,
        expectingReply: (bits & control.expectingReply) !== 0,
        priority: bits & control.priority,
    };
    if (bits & control.destination) header.destination = readNetworkAddress(reader);
    if (bits & control.source) header.source = readNetworkAddress(reader);
    if (bits & control.destination) header.hopCount = reader.u8();
    if (bits & control.networkMessage) {
        header.messageType = reader.u8();
        if (header.messageType >= FIRST_PROPRIETARY_MESSAGE) header.vendor = reader.u16();
    }
    return header;
}

function writeNetworkAddress(writer: Writer, { network, address }: NetworkAddress): void {
    writer.u16(network);
    writer.u8(address.length);
    writer.take(address);
}

function readNetworkAddress(reader: Reader): NetworkAddress {
    const network = reader.u16();
    return { network, address: reader.take(reader.u8()) };
}
