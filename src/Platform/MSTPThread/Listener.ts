import { frameTypes, HIGHEST_MANAGER, type Frame } from './Frame';
import type { Parameters } from './Parameters';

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
    private polledAt?: number;
    private hasHeardFrame = false;
    private octets = 0;
    private takenAt?: number;
    private hasHeardAll = false;

    constructor(
        private readonly address: number,
        private readonly parameters: Parameters,
        private readonly startedAt: number,
    ) {
        this.silentSince = startedAt;
    }

    octet(now: number): void {
        this.silentSince = now;
        this.octets++;
    }

    hear(frame: Frame, now: number): void {
        const { type, source, destination } = frame;
        this.hasHeardFrame = true;
        if (source === this.address) this.takenAt ??= now;
        // Another station speaks, so the poll before it has stayed unanswered.
        else if (this.polledAt !== undefined) this.hasHeardAll = true;
        this.polledAt = type === frameTypes.pollForMaster && destination === this.address ? now : undefined;
        if (type === frameTypes.token && !this.isRepeated(frame)) {
            const rounds = (this.passed.get(source) ?? 0) + 1;
            this.passed.set(source, rounds);
            if (rounds >= ROUNDS) this.hasHeardAll = true;
        }
        this.previous = frame;
    }

    /** When the verdict may be there without another octet. */
    get dueAt(): number {
        const { Tno_token, Tusage_timeout } = this.parameters;
        if (this.hasHeardAll) return this.startedAt;
        if (!this.isReadable) return this.startedAt + UNREADABLE_AFTER_MS;
        const [polled, taken] = [this.polledAt ?? Infinity, this.takenAt ?? Infinity];
        return Math.min(this.silentSince + Tno_token, polled + Tusage_timeout, taken + TAKEN_AFTER_MS);
    }

    verdict(now: number): Verdict | undefined {
        if (now < this.dueAt) return undefined;
        if (this.takenAt !== undefined) return 'taken';
        return this.isReadable ? 'join' : 'unreadable';
    }

    /** Whom we shall pass the token to: the next of those that pass it. Asking for it would hold up the whole bus. */
    get successor(): number {
        const managers = [...this.passed.keys()].sort((a, b) => a - b).filter(station => station <= HIGHEST_MANAGER);
        return managers.find(station => station > this.address) ?? managers[0] ?? this.address;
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
