import { EncodeError } from './DecodeError';

/** More than any segmented message can carry. It also bounds the lists in a message: an element takes an octet at least. */
export const LONGEST_MESSAGE = 1 << 20;

/** Collects octets for the wire; a number that doesn't fit its width is refused. */
export class Writer {
    private octets = new Uint8Array(128);
    private used = 0;

    get length(): number {
        return this.used;
    }

    u8(value: number): void {
        this.unsigned(value, 1);
    }

    u16(value: number): void {
        this.unsigned(value, 2);
    }

    u32(value: number): void {
        this.unsigned(value, 4);
    }

    /** Big-endian, up to 6 octets. */
    unsigned(value: number, width: number): void {
        if (!Number.isInteger(value) || value < 0 || value >= 256 ** width) {
            throw new EncodeError(`${value} does not fit ${width} octets.`);
        }
        const start = this.reserve(width);
        for (let at = start + width - 1; at >= start; at--) {
            this.octets[at] = value % 256;
            value = Math.floor(value / 256);
        }
    }

    take(octets: Uint8Array): void {
        const start = this.reserve(octets.length);
        this.octets.set(octets, start);
    }

    /** What has been written, as octets of its own. */
    finish(): Uint8Array {
        return this.octets.slice(0, this.used);
    }

    private reserve(count: number): number {
        const start = this.used;
        const end = start + count;
        if (end > LONGEST_MESSAGE) throw new EncodeError('The message is too long.');
        if (end > this.octets.length) {
            const larger = new Uint8Array(Math.max(end, this.octets.length * 2));
            larger.set(this.octets.subarray(0, start));
            this.octets = larger;
        }
        this.used = end;
        return start;
    }
}
