/*
 * Reads big-endian numbers and runs of octets from a window of an array, moving `offset` forward
 * as it goes. The reads all go through `advance`, so one that asks for too much throws a
 * DecodeError and leaves `offset` where it was.
 */
import { DecodeError } from './DecodeError';

/** Reads octets from the wire, never past the end it was given. */
export class Reader {
    readonly octets: Uint8Array;
    readonly end: number;
    offset: number;

    constructor(octets: Uint8Array, start = 0, end = octets.length) {
        this.octets = octets;
        // An end beyond the array is pulled back to it, so the single check in `advance` covers
        // the array as well.
        this.end = Math.min(end, octets.length);
        this.offset = start;
    }

    get remaining(): number {
        return this.end - this.offset;
    }

    u8(): number {
        return this.unsigned(1);
    }

    u16(): number {
        return this.unsigned(2);
    }

    /** A big-endian number of up to 6 octets. */
    unsigned(width: number): number {
        const { octets } = this;
        const end = this.advance(width);
        let value = 0;
        for (let at = end - width; at < end; at++) value = value * 256 + octets[at]!;
        return value;
    }

    /** The next octets, not copied. */
    take(count: number): Uint8Array {
        const end = this.advance(count);
        return this.octets.subarray(end - count, end);
    }

    rest(): Uint8Array {
        return this.take(this.remaining);
    }

    private advance(count: number): number {
        const end = this.offset + count;
        // Written as a negation so that a NaN count, for which the comparisons are false, is
        // refused too.
        if (!(count >= 0 && end <= this.end)) throw new DecodeError('missingRequiredParameter', 'The octets end too early.');
        this.offset = end;
        return end;
    }
}
