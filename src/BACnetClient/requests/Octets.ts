/*
 * Converts between octets and text, either as UTF-8 or as hexadecimal digits. Missing input gives
 * false where the type allows it, while empty input gives an empty result, so '' has to be told
 * from false.
 */
import { refuse, refuseParameters } from './Refusals';

export type Octets = Uint8Array | null | undefined;
export type Text = string | null | undefined;

const encoder = new TextEncoder();
/**
 * A leading byte order mark stays in the text instead of being dropped. Invalid UTF-8 becomes
 * replacement characters and does not throw.
 */
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

export function StringToBuffer(text: Text): Uint8Array | false {
    return text == null ? refuseParameters('StringToBuffer') : encoder.encode(text);
}

/** Anything but whole pairs of hexadecimal digits is refused: a shortened address would reach other devices. */
export function HexStringToBuffer(hex: Text): Uint8Array | false {
    if (hex == null) return refuseParameters('HexStringToBuffer');
    // Buffer.from stops silently at the first wrong pair: '0A1' would give the single octet 10.
    if (!/^(?:[\dA-F]{2})*$/i.test(hex)) return refuse(`HexStringToBuffer: Not pairs of hexadecimal digits. text=${hex}`);
    return Uint8Array.from(Buffer.from(hex, 'hex'));
}

/**
 * count limits octets, not characters; without it all are read.
 */
export function BufferToString(octets: Octets, count?: number): string | false {
    return octets ? decoder.decode(octets.subarray(0, count)) : refuseParameters('BufferToString');
}

/** In lower case. */
export function BufferToHexString(octets: Uint8Array): string {
    // Offset and length are needed because the octets may be a view into a larger buffer.
    return Buffer.from(octets.buffer, octets.byteOffset, octets.length).toString('hex');
}
