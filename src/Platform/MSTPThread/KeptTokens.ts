import { frameTypes, type Frame } from './Frame';
import { Lately } from './Lately';

/** Longer than anybody waits for a reply, and shorter than it takes until another station makes a new token. */
const SILENCE_MS = 400;
/** Within a minute: whoever is switched off in the middle of its turn takes the token along, too. */
const PROOFS = 5;

/**
 * A station that takes the token and doesn't pass it on: the trunk is silent until another one makes a new token, and those
 * behind it never get theirs.
 */
export class KeptTokens {
    /** Who has been given the token. It has it once it speaks: until then the giver goes on. */
    private turn?: { station: number; hasBegun: boolean };
    /** There was such a silence since the last sound frame. */
    private isLost = false;
    /** Octets that belonged to no sound frame, until the last one. */
    private noise = 0;
    private readonly kept = new Map<number, Lately>();

    constructor(
        private readonly address: number,
        private readonly minOctets: number,
    ) {}

    noteSilence(ms: number): void {
        if (ms >= SILENCE_MS) this.isLost = true;
    }

    /** A sound frame, ours too, and how much noise there was so far. */
    hear({ type, source, destination }: Frame, noise: number, now: number): void {
        const { turn, isLost } = this;
        // Whoever takes noise for the next station's first words has passed the token on.
        const isNoisy = noise - this.noise > this.minOctets;
        this.noise = noise;
        this.isLost = false;
        // Whoever makes a new token looks for managers. Else our own cable was off; when we make it, that may be so, too.
        const isRemade = isLost && !isNoisy && type === frameTypes.pollForMaster && source !== this.address;
        const last = turn?.hasBegun ? turn.station : source;
        if (isRemade && last !== source && last !== this.address) this.note(last, now);
        // Another that speaks, but for a reply, drives it from its turn.
        const isInTurn = !isLost && (source === turn?.station || (turn?.hasBegun && destination === turn.station));
        if (type === frameTypes.token) this.turn = { station: destination, hasBegun: false };
        else if (turn && isInTurn) turn.hasBegun = true;
        else this.turn = undefined;
    }

    list(now: number): number[] {
        const often = [...this.kept].filter(([, times]) => times.count(now) >= PROOFS);
        return often.map(([station]) => station).sort((a, b) => a - b);
    }

    private note(station: number, now: number): void {
        const times = this.kept.get(station) ?? new Lately();
        this.kept.set(station, times);
        times.note(now);
    }
}
