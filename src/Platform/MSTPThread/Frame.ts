/** A frame of MS/TP (clause 9.3), without preamble and checksums. */
export interface Frame {
    type: number;
    destination: number;
    source: number;
    data: Uint8Array;
}

export const frameTypes = {
    token: 0,
    pollForMaster: 1,
    replyToPollForMaster: 2,
    testRequest: 3,
    testResponse: 4,
    dataExpectingReply: 5,
    dataNotExpectingReply: 6,
    replyPostponed: 7,
} as const;

export const BROADCAST = 255;
export const PREAMBLE = [0x55, 0xff] as const;
/** From the preamble to the header's checksum. */
export const HEADER_LENGTH = 8;
export const DATA_CRC_LENGTH = 2;
/** What fits a frame that isn't extended. */
export const MAX_DATA = 501;

/** Annex G.1: shifts eight bits through x^8 + x^7 + 1. */
function addToHeaderCrc(crc: number, octet: number): number {
    const sum = crc ^ octet;
    const all = sum ^ (sum << 1) ^ (sum << 2) ^ (sum << 3) ^ (sum << 4) ^ (sum << 5) ^ (sum << 6) ^ (sum << 7);
    return (all & 0xfe) ^ ((all >> 8) & 1);
}

/** Annex G.2: shifts eight bits through x^16 + x^12 + x^5 + 1, lowest bit first. */
function addToDataCrc(crc: number, octet: number): number {
    let sum = crc ^ octet;
    for (let bit = 0; bit < 8; bit++) sum = sum & 1 ? (sum >> 1) ^ 0x8408 : sum >> 1;
    return sum;
}

const headerCrc = (octets: Uint8Array) => octets.subarray(2, HEADER_LENGTH - 1).reduce(addToHeaderCrc, 0xff) ^ 0xff;
const dataCrc = (data: Uint8Array) => data.reduce(addToDataCrc, 0xffff) ^ 0xffff;

export const isHeaderSound = (octets: Uint8Array) => octets[HEADER_LENGTH - 1] === headerCrc(octets);

export function isDataSound(octets: Uint8Array): boolean {
    const end = octets.length - DATA_CRC_LENGTH;
    return dataCrc(octets.subarray(HEADER_LENGTH, end)) === octets[end]! + octets[end + 1]! * 256;
}

/** All that goes on the bus. */
export function encodeFrame({ type, destination, source, data }: Frame): Buffer {
    const octets = Buffer.alloc(HEADER_LENGTH + (data.length > 0 ? data.length + DATA_CRC_LENGTH : 0));
    octets.set([...PREAMBLE, type, destination, source, data.length >> 8, data.length & 0xff]);
    octets[HEADER_LENGTH - 1] = headerCrc(octets);
    octets.set(data, HEADER_LENGTH);
    if (data.length > 0) octets.writeUInt16LE(dataCrc(data), octets.length - DATA_CRC_LENGTH);
    return octets;
}
