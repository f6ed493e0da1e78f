/*
 * Reads the two table replies of a BBMD from their raw octets and shapes them as nodes of a
 * decoded packet. DecodeBvllTableAck checks the frame and returns a typed table, which
 * BvllTableAsDecodeTree then turns into text leaves.
 */
import type { PacketNode } from '../../Common/Packet';

/** The tables that a BBMD answers with (Annex J.2.2.1, J.2.6.1). The stack's decode leaves their entries out. */

const BVLC_TYPE_BACNET_IP = 0x81;
const BVLC_READ_BDT_ACK = 0x03;
const BVLC_READ_FDT_ACK = 0x07;
const BVLC_HEADER_OCTETS = 4;
/**
 * The same for both tables: four octets of address, two of port, then either a mask of four or two
 * times of two each.
 */
const ENTRY_OCTETS = 10;

export interface BdtEntry {
    address: string;
    port: number;
    mask: string;
}

export interface FdtEntry {
    address: string;
    port: number;
    /** Seconds. */
    timeToLive: number;
    timeRemaining: number;
}

export type BvllTable =
    { kind: 'broadcastDistributionTable'; entries: BdtEntry[] } | { kind: 'foreignDeviceTable'; entries: FdtEntry[] };

/** Null for any other frame, and for one whose length doesn't hold whole entries. */
export function DecodeBvllTableAck(message: Uint8Array): BvllTable | null {
    const frame = Buffer.from(message);
    if (frame.length < BVLC_HEADER_OCTETS || frame[0] !== BVLC_TYPE_BACNET_IP) return null;
    const length = frame.readUInt16BE(2);
    // A length of 24 gives 2 entries and 4 gives an empty table; 27 gives 2.3 and is refused. A
    // length below the header, such as 0, gives a negative fraction and is refused too.
    const count = (length - BVLC_HEADER_OCTETS) / ENTRY_OCTETS;
    // A frame may be longer than its declared length; the surplus isn't read.
    if (length > frame.length || !Number.isInteger(count)) return null;

    const Ip = (at: number) => frame.subarray(at, at + 4).join('.');
    const entriesWith = <Rest>(rest: (at: number) => Rest) =>
        Array.from({ length: count }, (_, index) => {
            // The entry at index 1 starts at 14, its port at 18, and its mask or times at 20.
            const at = BVLC_HEADER_OCTETS + index * ENTRY_OCTETS;
            return { address: Ip(at), port: frame.readUInt16BE(at + 4), ...rest(at + 6) };
        });
    if (frame[1] === BVLC_READ_BDT_ACK)
        return { kind: 'broadcastDistributionTable', entries: entriesWith(at => ({ mask: Ip(at) })) };
    if (frame[1] !== BVLC_READ_FDT_ACK) return null;
    const times = (at: number) => ({ timeToLive: frame.readUInt16BE(at), timeRemaining: frame.readUInt16BE(at + 2) });
    return { kind: 'foreignDeviceTable', entries: entriesWith(times) };
}

const Leaf = (value: string | number): PacketNode => ({ _text: String(value), _value: String(value) });

export function BvllTableAsDecodeTree({ entries }: BvllTable): PacketNode {
    // An empty table gives a _count of '0' and an empty Entry list.
    return {
        _count: String(entries.length),
        Entry: entries.map(entry => ({
            Address: Leaf(`${entry.address}:${entry.port}`),
            ...('mask' in entry
                ? { Mask: Leaf(entry.mask) }
                : { TimeToLive: Leaf(entry.timeToLive), TimeRemaining: Leaf(entry.timeRemaining) }),
        })),
    };
}
