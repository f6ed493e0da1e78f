/** A classic pcap file. Its framing is little-endian. */

export const PCAP_GLOBAL_HEADER_LENGTH = 24;
const PCAP_RECORD_HEADER_LENGTH = 16;
const SNAP_LENGTH = 65535;

/** What a packet begins with. */
export const linkTypes = { rawIp: 101, mstp: 165 } as const;
export type LinkType = (typeof linkTypes)[keyof typeof linkTypes];

/** Where a packet names its sender: by address and UDP port, or by the address on the trunk. */
const SENDERS: Record<number, readonly (readonly [from: number, to: number])[]> = {
    [linkTypes.rawIp]: [
        [12, 16],
        [20, 22],
    ],
    [linkTypes.mstp]: [[4, 5]],
};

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

/** Whether all packets of a capture come from one station. Of a file that isn't ours nobody knows. */
export function hasOneSender(capture: Buffer): boolean {
    const places = capture.length > PCAP_GLOBAL_HEADER_LENGTH ? SENDERS[capture.readUInt32LE(20)] : undefined;
    if (!places) return false;
    const senders = new Set<string>();
    let at = PCAP_GLOBAL_HEADER_LENGTH;
    while (at + PCAP_RECORD_HEADER_LENGTH <= capture.length && senders.size < 2) {
        const packet = capture.subarray(at + PCAP_RECORD_HEADER_LENGTH);
        senders.add(places.map(([from, to]) => packet.toString('hex', from, to)).join());
        at += PCAP_RECORD_HEADER_LENGTH + capture.readUInt32LE(at + 8);
    }
    return senders.size === 1;
}
