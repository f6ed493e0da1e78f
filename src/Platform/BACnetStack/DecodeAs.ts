import { decodeFrame } from './DecodeFrame';
import type { NetworkType } from './Frame/Frame';

/** What `DecodeAs` can write. */
export const BACnetDecodeType = { JSON: 1 } as const;

/** A reply put together from its segments is the longest frame there is. */
const LONGEST_FRAME = 65_535;

/**
 * Writes the decoded tree of a frame with its link header, as UTF-8 JSON, from the start of an area.
 * Returns its octets; 0 when the frame can't be read at all or the area is too small.
 */
export function DecodeAs(
    kind: number,
    frame: Uint8Array,
    length: number,
    area: Uint8Array,
    size: number,
    networkType: NetworkType,
): number {
    if (kind !== BACnetDecodeType.JSON || !(frame instanceof Uint8Array && area instanceof Uint8Array)) return 0;
    if (!(length >= 0 && length <= Math.min(frame.length, LONGEST_FRAME) && size >= 0 && size <= area.length)) return 0;
    const tree = decodeFrame(frame.subarray(0, length), networkType);
    const text = tree && JSON.stringify(tree);
    // No character takes less than an octet.
    if (text === undefined || text.length > size) return 0;
    // Nor more than three.
    if (text.length * 3 > size && Buffer.byteLength(text) > size) return 0;
    return Buffer.from(area.buffer, area.byteOffset, size).write(text);
}
