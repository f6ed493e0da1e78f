import { BROADCAST, frameTypes, type Frame } from './Frame';

/** Whoever gets one of these speaks next. */
const turns = new Set<number>([
    frameTypes.token,
    frameTypes.pollForMaster,
    frameTypes.testRequest,
    frameTypes.dataExpectingReply,
]);
/** Any bus loses an answer now and then. */
const PROOFS = 5;
const MOST = 0.9;

/** Two stations with one address answer a question twice, or both at once: then nobody can read it, while all others are well heard. */
export class SharedAddresses {
    private asked?: Frame;
    private hasAnswered = false;
    /** Also a second answer to the question before may garble this one. */
    private isDoubtful = false;
    /** Octets that belonged to no sound frame, until the last one. */
    private noise = 0;
    private readonly doubled = new Map<number, number>();
    private readonly garbled = new Map<number, number>();
    private readonly clear = new Set<number>();

    constructor(private readonly minOctets: number) {}

    /** A sound frame, ours too, and how much noise there was so far. */
    hear(frame: Frame, noise: number): void {
        const { type, source, destination } = frame;
        const { asked, hasAnswered } = this;
        const isNoisy = noise - this.noise > this.minOctets;
        const isQuestion = asked !== undefined && asked.type !== frameTypes.token;
        const isAnswer = source === asked?.destination;
        this.noise = noise;
        if (asked && !hasAnswered && isNoisy && !this.isDoubtful) this.count(this.garbled, asked.destination);
        if (isAnswer && !isNoisy && !hasAnswered) this.clear.add(source);
        if (isAnswer && !isNoisy && hasAnswered && isQuestion) this.count(this.doubled, source);
        if (turns.has(type) && destination !== BROADCAST && destination !== source) {
            this.isDoubtful = isQuestion && hasAnswered;
            this.asked = frame;
            this.hasAnswered = false;
        } else if (isAnswer) this.hasAnswered = true;
        else this.asked = undefined;
    }

    get list(): number[] {
        const often = (counts: Map<number, number>) => [...counts].filter(([, count]) => count >= PROOFS);
        const all = [...this.garbled.values()].reduce((sum, count) => sum + count, 0);
        const isAlone = ([station, count]: [number, number]) =>
            count >= all * MOST && [...this.clear].some(other => other !== station);
        const found = [...often(this.doubled), ...often(this.garbled).filter(isAlone)].map(([station]) => station);
        return [...new Set(found)].sort((a, b) => a - b);
    }

    private count(counts: Map<number, number>, station: number): void {
        counts.set(station, (counts.get(station) ?? 0) + 1);
    }
}
