/** A classic pcap file of raw IP packets. Its framing is little-endian; the packets are in network order. */

const PCAP_GLOBAL_HEADER_LENGTH = 24;
/**
 * Seconds, microseconds, stored length and original length, four octets each.
 */
const PCAP_RECORD_HEADER_LENGTH = 16;
const IPV4_HEADER_LENGTH = 20;
const UDP_HEADER_LENGTH = 8;
/**
 * The link type for packets that begin with their IP header, so no Ethernet header has to be made
 * up.
 */
const DLT_RAW = 101;
const SNAP_LENGTH = 65535;
const UDP_PROTOCOL_NUMBER = 17;
const DEFAULT_TTL = 64;

export interface UdpEnd {
    address: string;
    port: number;
}

export function buildPcapGlobalHeader(): Buffer {
    const header = Buffer.alloc(PCAP_GLOBAL_HEADER_LENGTH);
    // Readers tell the byte order from this number, so it must be written little-endian like the
    // other fields of the framing.
    header.writeUInt32LE(0xa1b2c3d4, 0);
    header.writeUInt16LE(2, 4);
    header.writeUInt16LE(4, 6);
    header.writeUInt32LE(SNAP_LENGTH, 16);
    header.writeUInt32LE(DLT_RAW, 20);
    return header;
}

function parseIPv4Address(text: string): number[] | undefined {
    const octets = text.split('.').map(part => parseInt(part, 10));
    // A host name or an IPv6 address fails here, as NaN passes neither comparison.
    return octets.length === 4 && octets.every(octet => octet >= 0 && octet <= 255) ? octets : undefined;
}

/** RFC 1071. */
function computeIpv4HeaderChecksum(header: Buffer): number {
    let sum = 0;
    for (let at = 0; at < IPV4_HEADER_LENGTH; at += 2) sum += header.readUInt16BE(at);
    // Folds the carry back in: 0x1A2B3 becomes 0xA2B3 + 1 = 0xA2B4, whose complement is 0x5D4B.
    while (sum > 0xffff) sum = (sum & 0xffff) + (sum >>> 16);
    return ~sum & 0xffff;
}

/** A datagram with the headers that the socket doesn't hand out. Undefined when an address is none of IPv4. */
export function buildPcapRecord(source: UdpEnd, destination: UdpEnd, payload: Uint8Array, timeMs: number): Buffer | undefined {
    const [from, to] = [parseIPv4Address(source.address), parseIPv4Address(destination.address)];
    if (!from || !to) return undefined;
    const length = IPV4_HEADER_LENGTH + UDP_HEADER_LENGTH + payload.length;
    const record = Buffer.alloc(PCAP_RECORD_HEADER_LENGTH + length);
    record.writeUInt32LE(Math.floor(timeMs / 1000), 0);
    // The rest of the second in microseconds: 1500 ms gives 1 above and 500000 here.
    record.writeUInt32LE((timeMs % 1000) * 1000, 4);
    record.writeUInt32LE(length, 8);
    record.writeUInt32LE(length, 12);

    const ip = record.subarray(PCAP_RECORD_HEADER_LENGTH);
    // Version 4 and a header of five 32-bit words, which are the 20 octets of IPV4_HEADER_LENGTH.
    ip[0] = 0x45;
    ip.writeUInt16BE(length, 2);
    ip.set([DEFAULT_TTL, UDP_PROTOCOL_NUMBER], 8);
    ip.set([...from, ...to], 12);
    // Comes after the other header fields, as it sums them, and while its own field is still 0.
    ip.writeUInt16BE(computeIpv4HeaderChecksum(ip), 10);

    const udp = ip.subarray(IPV4_HEADER_LENGTH);
    udp.writeUInt16BE(source.port, 0);
    udp.writeUInt16BE(destination.port, 2);
    // The checksum behind it stays 0, which in UDP over IPv4 means that none was computed.
    udp.writeUInt16BE(UDP_HEADER_LENGTH + payload.length, 4);
    udp.set(payload, UDP_HEADER_LENGTH);
    return record;
}
