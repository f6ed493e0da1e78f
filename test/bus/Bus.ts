import type { Clock } from './Clock';

/** One station's driver, from its first octet to its last. */
export interface Sending {
    /** Who has sent it: a played station's address, or "ours". */
    from: number | 'ours' | 'noise' | 'site';
    octets: Uint8Array;
    startedAt: number;
    endsAt: number;
    isGarbled: boolean;
}

export interface Plug {
    /** Another has begun to send. */
    begin?(): void;
    /** What others have sent, once it is through. */
    hear(octets: Uint8Array): void;
    /** What takes so many ms is handed over while it comes in, as a serial port does. */
    piecesFrom?: number;
    /** In octets. */
    pieceSize?: number;
}

const MAX_LOGGED = 200_000;
const USUAL_PIECE = 16;

/** A pair of wires: an octet takes ten bit times, and two senders at once garble each other. */
export class Bus {
    readonly log: Sending[] = [];
    private readonly plugs = new Map<Sending['from'], Plug>();
    private current: Sending[] = [];

    constructor(
        readonly clock: Clock,
        readonly baudRate: number,
    ) {}

    plug(from: Sending['from'], plug: Plug): () => void {
        this.plugs.set(from, plug);
        return () => void (this.plugs.get(from) === plug && this.plugs.delete(from));
    }

    get isBusy(): boolean {
        return this.current.some(({ endsAt }) => endsAt > this.clock.now());
    }

    timeOf = (octets: number) => (octets * 10_000) / this.baudRate;

    /** Answers when the last octet is on the bus. There may be a pause behind each. */
    send(from: Sending['from'], octets: Uint8Array, pauseBits = 0): number {
        const startedAt = this.clock.now();
        const endOf = (count: number) => startedAt + this.timeOf(count) + (count * pauseBits * 1000) / this.baudRate;
        const endsAt = endOf(octets.length);
        this.current = this.current.filter(other => other.endsAt > startedAt);
        for (const other of this.current) other.isGarbled = true;
        const sending = { from, octets: Uint8Array.from(octets), startedAt, endsAt, isGarbled: this.isBusy };
        this.current.push(sending);
        if (this.log.push(sending) > MAX_LOGGED) this.log.splice(0, MAX_LOGGED / 2);
        for (const [other, plug] of this.plugs) if (other !== from) plug.begin?.();
        const { length } = octets;
        const sizeFor = ({ piecesFrom = Infinity, pieceSize = USUAL_PIECE }: Plug) =>
            endsAt - startedAt >= piecesFrom ? pieceSize : length;
        const deliver = (start: number, end: number, size: number) => {
            const octets = sending.octets.subarray(start, end);
            const arrived = sending.isGarbled ? octets.map(octet => octet ^ 0x2a) : octets;
            for (const [other, plug] of this.plugs) if (other !== from && sizeFor(plug) === size) plug.hear(arrived);
        };
        for (const size of new Set([...this.plugs.values()].map(sizeFor))) {
            for (let start = 0; start < length; start += size) {
                const end = Math.min(start + size, length);
                this.clock.at(endOf(end), () => deliver(start, end, size));
            }
        }
        return endsAt;
    }
}
