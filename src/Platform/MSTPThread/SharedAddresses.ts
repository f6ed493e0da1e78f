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
/** One of so many answers seems to come twice where we have missed what another said in between. */
const SELDOM = 5;
/** Two that garble each other do so nearly every time: so many more answers were garbled than clear. */
const LEAD = 10;
const MOST = 0.9;

/** Two stations with one address answer a question twice, or both at once: then nobody can read it, while all others are well heard. */
export class SharedAddresses {
    private asked?: Frame;
    private hasAnswered = false;
    /** A second answer to the question before may garble this one, and another station is asked by now. */
    private isDoubtful = false;
    /** Octets that belonged to no sound frame, until the last one. */
    private noise = 0;
    /** Clear answers to questions: first ones, and second ones. */
    private readonly answered = new Map<number, number>();
    private readonly doubled = new Map<number, number>();
    /** Less the clear ones. Those after a token are counted apart, since two that share it may be clear then. */
    private readonly garbled = { token: new Map<number, number>(), question: new Map<number, number>() };
    private readonly clear = new Set<number>();

    constructor(private readonly minOctets: number) {}

    /** A sound frame, ours too, and how much noise there was so far. */
    hear(frame: Frame, noise: number): void {
        const { type, source, destination } = frame;
        const { asked, hasAnswered } = this;
        const isNoisy = noise - this.noise > this.minOctets;
        const isQuestion = asked !== undefined && asked.type !== frameTypes.token;
        const isAnswer = source === asked?.destination;
        const garbled = this.garbled[isQuestion ? 'question' : 'token'];
        this.noise = noise;
        if (asked && !hasAnswered && isNoisy && !this.isDoubtful) this.count(garbled, asked.destination);
        if (isAnswer && !isNoisy && !hasAnswered) {
            this.clear.add(source);
            if (garbled.has(source)) this.count(garbled, source, -1);
        }
        if (isAnswer && !isNoisy && isQuestion) this.count(hasAnswered ? this.doubled : this.answered, source);
        if (turns.has(type) && destination !== BROADCAST && destination !== source) {
            this.isDoubtful = isQuestion && (hasAnswered || isNoisy) && destination !== asked.destination;
            this.asked = frame;
            this.hasAnswered = false;
        } else if (isAnswer) this.hasAnswered = true;
        else this.asked = undefined;
    }

    get list(): number[] {
        const often = (counts: Map<number, number>, least: number) => [...counts].filter(([, count]) => count >= least);
        const alone = (counts: Map<number, number>) => {
            const all = [...counts.values()].reduce((sum, count) => sum + count, 0);
            return often(counts, LEAD).filter(
                ([station, count]) => count >= all * MOST && [...this.clear].some(other => other !== station),
            );
        };
        const twice = often(this.doubled, PROOFS).filter(
            ([station, count]) => count * SELDOM > (this.answered.get(station) ?? 0),
        );
        const found = [...twice, ...Object.values(this.garbled).flatMap(alone)].map(([station]) => station);
        return [...new Set(found)].sort((a, b) => a - b);
    }

    private count(counts: Map<number, number>, station: number, by = 1): void {
        counts.set(station, Math.max(0, (counts.get(station) ?? 0) + by));
    }
}
