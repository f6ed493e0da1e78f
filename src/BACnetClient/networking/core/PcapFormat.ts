/** A classic pcap file. Its framing is little-endian. */

export const PCAP_GLOBAL_HEADER_LENGTH = 24;
const PCAP_RECORD_HEADER_LENGTH = 16;
const SNAP_LENGTH = 65535;

/** What a packet begins with. */
export const linkTypes = { rawIp: 101, mstp: 165 } as const;
export type LinkType = (typeof linkTypes)[keyof typeof linkTypes];

export function buildPcapGlobalHeader(linkType: LinkType): Buffer {
    const header = Buffer.alloc(PCAP_GLOBAL_HEADER_LENGTH);
    header.writeUInt32LE(0xa1b2c3d4, 0);
    header.writeUInt16LE(2, 4);
    header.writeUInt16LE(4, 6);
    header.writeUInt32LE(SNAP_LENGTH, 16);
    header.writeUInt32LE(linkType, 20);
    return header;
}

export function buildPcapRecord(packet: Uint8Array, timeMs: number): Buffer {
    const record = Buffer.alloc(PCAP_RECORD_HEADER_LENGTH + packet.length);
    record.writeUInt32LE(Math.floor(timeMs / 1000), 0);
    record.writeUInt32LE(Math.floor((timeMs % 1000) * 1000), 4);
    record.writeUInt32LE(packet.length, 8);
    record.writeUInt32LE(packet.length, 12);
    record.set(packet, PCAP_RECORD_HEADER_LENGTH);
    return record;
}
