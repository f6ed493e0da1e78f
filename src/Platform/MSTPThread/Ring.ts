import { frameTypes, type Frame } from './Frame';

const ADDRESSES = 256;
/** Above it a station only answers; a broken one may say what it likes. */
const LAST_MANAGER = 127;
/** What only managers send. */
const managed = new Set<number>([frameTypes.token, frameTypes.pollForMaster, frameTypes.replyToPollForMaster]);

/**
 * Whom each station passes the token to, as we hear it. Whoever lets us in has the successor that we shall have: asking for it
 * would hold up the whole bus for seconds, and after a wrong guess all in between get no token.
 */
export class Ring {
    /** Of all managers heard. Whoever looks for a successor only up to a lower address silences those above. */
    highest = 0;
    private readonly successors = new Map<number, number>();
    private previous?: Frame;

    constructor(private readonly address: number) {}

    hear(frame: Frame): void {
        const { type, source, destination } = frame;
        if (managed.has(type) && source <= LAST_MANAGER) this.highest = Math.max(this.highest, source);
        if (type === frameTypes.token) {
            // A newcomer may let us in before it has passed its first token: it has the successor of whoever let it in.
            if (!this.successors.has(destination)) this.successors.set(destination, this.successors.get(source) ?? source);
            this.successors.set(source, destination);
        } else if (this.isPassedOver(source)) this.successors.set(source, source);
        this.previous = frame;
    }

    /** It speaks on after its poll for us was in vain, where others would pass the token. */
    isAlone(station: number): boolean {
        return this.successors.get(station) === station;
    }

    /** Undefined when the successor of the station that lets us in is unknown, or gone: it has asked all before us in vain. */
    successorBehind(station: number): number | undefined {
        const successor = this.successors.get(station) ?? this.address;
        const isBehindUs = successor !== this.address && this.distance(successor) <= this.distance(station);
        return isBehindUs ? successor : undefined;
    }

    private distance(station: number): number {
        return (station - this.address + ADDRESSES) % ADDRESSES;
    }

    private isPassedOver(source: number): boolean {
        const { type, destination, source: last } = this.previous ?? {};
        return type === frameTypes.pollForMaster && destination === this.address && last === source;
    }
}
