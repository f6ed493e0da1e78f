import {
    BROADCAST,
    DATA_CRC_LENGTH,
    frameTypes,
    HEADER_LENGTH,
    isDataSound,
    isHeaderSound,
    MAX_DATA,
    PREAMBLE,
    type Frame,
} from './Frame';

/** Of an extended frame, which we pass over. */
const MAX_EXTENDED_DATA = 2043;

export interface HeardFrame extends Frame {
    /** From the preamble to the last checksum; of a broken frame, as far as it went. */
    octets: Uint8Array;
    isSound: boolean;
    startedAt: number;
}

const withData = new Set<number>([
    frameTypes.testRequest,
    frameTypes.testResponse,
    frameTypes.dataExpectingReply,
    frameTypes.dataNotExpectingReply,
]);

/** Finds the frames among the octets of the bus: the receive frame state machine of clause 9.5.4. */
export class Receiver {
    /** Octets that belonged to no frame. */
    eaten = 0;
    private readonly octets = new Uint8Array(HEADER_LENGTH + MAX_EXTENDED_DATA + DATA_CRC_LENGTH);
    private count = 0;
    private length = HEADER_LENGTH;
    private startedAt = 0;
    private lastAt = 0;

    constructor(
        private readonly address: number,
        private readonly frameAbort: number,
    ) {}

    /** A whole preamble has come, and the frame behind it hasn't ended. */
    get isInFrame(): boolean {
        return this.count >= PREAMBLE.length;
    }

    get lapsesAt(): number {
        return this.lastAt + this.frameAbort;
    }

    /** `startedAt` is when the octet began on the bus, `now` when it was handed over. */
    take(octet: number, startedAt: number, now: number): HeardFrame | undefined {
        this.lastAt = now;
        if (this.count < PREAMBLE.length && octet !== PREAMBLE[this.count]) {
            this.eaten += this.count + 1;
            this.count = 0;
            if (octet !== PREAMBLE[0]) return undefined;
            this.eaten--;
        }
        if (this.count === 0) this.startedAt = startedAt;
        this.octets[this.count++] = octet;
        if (this.count === HEADER_LENGTH) {
            if (!isHeaderSound(this.octets)) return this.finish(false);
            const { length, mostAllowed } = this.announced();
            if (length > mostAllowed) return this.finish(false);
            this.length = HEADER_LENGTH + (length > 0 ? length + DATA_CRC_LENGTH : 0);
        }
        if (this.count < this.length) return undefined;
        return this.finish(!this.readsData() || this.count === HEADER_LENGTH || isDataSound(this.octets.subarray(0, this.count)));
    }

    /** A frame whose octets have stopped coming. */
    lapse(now: number): HeardFrame | undefined {
        if (this.count === 0 || now < this.lapsesAt) return undefined;
        if (this.isInFrame) return this.finish(false);
        this.eaten += this.count;
        this.count = 0;
        return undefined;
    }

    private announced() {
        const length = this.octets[5]! * 256 + this.octets[6]!;
        return { length, mostAllowed: this.readsData() ? MAX_DATA : MAX_EXTENDED_DATA };
    }

    /** The data of other frames is passed over by its length: a preamble means nothing in it. */
    private readsData(): boolean {
        const [, , type = 0, destination] = this.octets;
        return withData.has(type) && (destination === this.address || destination === BROADCAST);
    }

    private finish(isSound: boolean): HeardFrame {
        const octets = this.octets.slice(0, this.count);
        const [, , type = 0, destination = 0, source = 0] = octets;
        const data = octets.subarray(HEADER_LENGTH, Math.max(HEADER_LENGTH, octets.length - DATA_CRC_LENGTH));
        this.count = 0;
        this.length = HEADER_LENGTH;
        return { type, destination, source, data, octets, isSound, startedAt: this.startedAt };
    }
}
