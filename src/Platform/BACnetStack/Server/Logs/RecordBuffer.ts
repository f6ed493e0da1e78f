import type { Items } from './Ranges';

/** Records that share their memory: one object for each would take several times as much. */
interface Block {
    readonly times: Float64Array;
    /** Where each record ends in the octets. */
    readonly ends: Uint32Array;
    octets: Uint8Array;
}

const BLOCK_RECORDS = 256;
const FIRST_OCTETS = 1024;

/** The records of one log, the oldest first. A new one takes the place of the oldest once the buffer is full. */
export class RecordBuffer implements Items {
    private blocks: Block[] = [];
    /** Records of the first block that have been dropped. */
    private dropped = 0;
    private kept = 0;
    private everKept = 0;

    constructor(private room: number) {}

    get size(): number {
        return this.room;
    }

    /** The newest records that fit stay. */
    set size(size: number) {
        this.room = size;
        while (this.kept > size) this.dropOldest();
    }

    get count(): number {
        return this.kept;
    }

    /** Records since the log was built or cleared: the sequence number of the newest one (clause 12.25). */
    get total(): number {
        return this.everKept;
    }

    get firstSequenceNumber(): number {
        return this.everKept - this.kept + 1;
    }

    /** The time is what a search by time compares, in seconds of the device's own clock. */
    append(record: Uint8Array, time: number): void {
        while (this.kept >= this.size) this.dropOldest();
        const slot = (this.dropped + this.kept) % BLOCK_RECORDS;
        if (slot === 0) {
            this.blocks.push({
                times: new Float64Array(BLOCK_RECORDS),
                ends: new Uint32Array(BLOCK_RECORDS),
                octets: new Uint8Array(FIRST_OCTETS),
            });
        }
        const block = this.blocks.at(-1)!;
        const start = slot === 0 ? 0 : block.ends[slot - 1]!;
        const end = start + record.length;
        if (end > block.octets.length) block.octets = resized(block.octets, Math.max(end, block.octets.length * 2));
        block.octets.set(record, start);
        block.times[slot] = time;
        block.ends[slot] = end;
        if (slot === BLOCK_RECORDS - 1) block.octets = resized(block.octets, end);
        this.kept++;
        this.everKept++;
    }

    clear(): void {
        this.blocks = [];
        this.dropped = 0;
        this.kept = 0;
        this.everKept = 0;
    }

    item(position: number): Uint8Array {
        const [{ ends, octets }, slot] = this.find(position);
        return octets.subarray(slot === 0 ? 0 : ends[slot - 1], ends[slot]);
    }

    time(position: number): number {
        const [{ times }, slot] = this.find(position);
        return times[slot]!;
    }

    private find(position: number): [Block, number] {
        if (position < 0 || position >= this.kept) throw new RangeError(`The log has no record at position ${position}.`);
        const at = this.dropped + position;
        return [this.blocks[Math.floor(at / BLOCK_RECORDS)]!, at % BLOCK_RECORDS];
    }

    private dropOldest(): void {
        this.kept--;
        if (++this.dropped < BLOCK_RECORDS) return;
        this.blocks.shift();
        this.dropped = 0;
    }
}

function resized(octets: Uint8Array, length: number): Uint8Array {
    const copy = new Uint8Array(length);
    copy.set(octets.subarray(0, length));
    return copy;
}
