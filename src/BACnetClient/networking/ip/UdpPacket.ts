/**
 * Puts IPv4 and UDP headers in front of a payload, so that a datagram can be captured as a whole
 * packet.
 */
const IPV4_HEADER_LENGTH = 20;
const UDP_HEADER_LENGTH = 8;
const UDP_PROTOCOL_NUMBER = 17;
const DEFAULT_TTL = 64;

export interface UdpEnd {
    address: string;
    port: number;
}

function parseIPv4Address(text: string): number[] | undefined {
    const octets = text.split('.').map(part => parseInt(part, 10));
    // A part without digits gives NaN, which fails both comparisons.
    return octets.length === 4 && octets.every(octet => octet >= 0 && octet <= 255) ? octets : undefined;
}

/** RFC 1071. */
function computeIpv4HeaderChecksum(header: Buffer): number {
    let sum = 0;
    for (let at = 0; at < IPV4_HEADER_LENGTH; at += 2) sum += header.readUInt16BE(at);
    // Carries are added back until none is left: 0x1ffff gives 0x10000, and that gives 1.
    while (sum > 0xffff) sum = (sum & 0xffff) + (sum >>> 16);
    return ~sum & 0xffff;
}

/** A datagram with the headers that the socket doesn't hand out. Undefined when an address is none of IPv4. */
export function buildUdpPacket(source: UdpEnd, destination: UdpEnd, payload: Uint8Array): Buffer | undefined {
    const [from, to] = [parseIPv4Address(source.address), parseIPv4Address(destination.address)];
    if (!from || !to) return undefined;
    const length = IPV4_HEADER_LENGTH + UDP_HEADER_LENGTH + payload.length;
    const ip = Buffer.alloc(length);
    ip[0] = 0x45;
    ip.writeUInt16BE(length, 2);
    ip.set([DEFAULT_TTL, UDP_PROTOCOL_NUMBER], 8);
    ip.set([...from, ...to], 12);
    // Comes after the other header fields, as the sum covers them all; its own two octets are
    // still zero then.
    ip.writeUInt16BE(computeIpv4HeaderChecksum(ip), 10);

    const udp = ip.subarray(IPV4_HEADER_LENGTH);
    udp.writeUInt16BE(source.port, 0);
    udp.writeUInt16BE(destination.port, 2);
    udp.writeUInt16BE(UDP_HEADER_LENGTH + payload.length, 4);
    // The UDP checksum stays zero, which over IPv4 means that none was computed.
    udp.set(payload, UDP_HEADER_LENGTH);
    return ip;
}
