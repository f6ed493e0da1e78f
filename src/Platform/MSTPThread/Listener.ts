import { frameTypes, type Frame } from './Frame';
import type { Parameters } from './Parameters';
import type { Ring } from './Ring';

const UNREADABLE_AFTER_MS = 5000;
/** For the other addresses, when ours is taken by a station that is alone. */
const TAKEN_AFTER_MS = 2000;
const ROUNDS = 3;

export type Verdict = 'join' | 'taken' | 'unreadable';

/** Before the first octet of ours: who is on the bus, and whether our address is free. */
export class Listener {
    silentSince: number;
    private readonly passed = new Map<number, number>();
    private previous?: Frame;
    private hasHeardFrame = false;
    private octets = 0;
    private takenAt?: number;
    private hasHeardAll = false;

    constructor(
        private readonly address: number,
        private readonly parameters: Parameters,
        private readonly startedAt: number,
        private readonly ring: Pick<Ring, 'isAlone'>,
    ) {
        this.silentSince = startedAt;
    }

    octet(now: number): void {
        this.silentSince = now;
        this.octets++;
    }

    hear(frame: Frame, now: number): void {
        const { type, source } = frame;
        this.hasHeardFrame = true;
        if (source === this.address) this.takenAt ??= now;
        else if (this.ring.isAlone(source)) this.hasHeardAll = true;
        if (type === frameTypes.token && !this.isRepeated(frame)) {
            const rounds = (this.passed.get(source) ?? 0) + 1;
            this.passed.set(source, rounds);
            if (rounds >= ROUNDS) this.hasHeardAll = true;
        }
        this.previous = frame;
    }

    /** When the verdict may be there without another octet. */
    get dueAt(): number {
        if (this.hasHeardAll) return this.startedAt;
        if (!this.isReadable) return this.startedAt + UNREADABLE_AFTER_MS;
        return Math.min(this.silentSince + this.parameters.Tno_token, (this.takenAt ?? Infinity) + TAKEN_AFTER_MS);
    }

    verdict(now: number): Verdict | undefined {
        if (now < this.dueAt) return undefined;
        if (this.takenAt !== undefined) return 'taken';
        return this.isReadable ? 'join' : 'unreadable';
    }

    /** A few octets are noise. With more, a pause proves nothing: at a wrong rate the port drops most of what others say. */
    private get isReadable(): boolean {
        return this.hasHeardFrame || this.octets <= this.parameters.Nmin_octets;
    }

    /** A token that its receiver didn't take is sent again. */
    private isRepeated({ source, destination }: Frame): boolean {
        const { previous } = this;
        return previous?.type === frameTypes.token && previous.source === source && previous.destination === destination;
    }
}
