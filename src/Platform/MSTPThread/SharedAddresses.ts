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
/** Of the answers of a station: what they said before may have been mended since. */
const REMEMBERED = 50;
/** Two that garble each other do so nearly every time: so many more answers were garbled than clear. */
const LEAD = 10;
/** With a greater lead, a long trouble would be told of long after its end. */
const GREATEST_LEAD = 2 * LEAD;
const MOST = 0.9;

/** Two stations with one address answer a question twice, or both at once: then nobody can read it, while all others are well heard. */
export class SharedAddresses {
    private asked?: Frame;
    private hasAnswered = false;
    /** A second answer to the question before may garble this one, and another station is asked by now. */
    private isDoubtful = false;
    /** Octets that belonged to no sound frame, until the last one. */
    private noise = 0;
    /** Of each station's last clear answers to questions: whether it was a second one. */
    private readonly doubled = new Map<number, boolean[]>();
    /** Less the clear ones, and the silences. Those after a token are counted apart, since two that share it may be clear then. */
    private readonly garbled = { token: new Map<number, number>(), question: new Map<number, number>() };
    private readonly clear = new Set<number>();

    constructor(private readonly minOctets: number) {}

    /** A sound frame, ours too, and how much noise there was so far. */
    hear(frame: Frame, noise: number): void {
        const { type, source, destination } = frame;
        const { asked, hasAnswered } = this;
        const isNoisy = noise - this.noise > this.minOctets;
        const isQuestion = asked !== undefined && asked.type !== frameTypes.token;
        // Whoever has answered may make a new token, if the asker is gone.
        const isAnswer = source === asked?.destination && !(isQuestion && turns.has(type));
        const garbled = this.garbled[isQuestion ? 'question' : 'token'];
        this.noise = noise;
        if (asked && !hasAnswered) {
            if (!isNoisy) this.count(garbled, asked.destination, -1);
            // An answer behind noise is one all the same: some adapters hand back what we have asked, and broken.
            else if (!isAnswer && !this.isDoubtful) this.count(garbled, asked.destination, 1);
        }
        if (isAnswer && !isNoisy) this.clear.add(source);
        if (isAnswer && !isNoisy && isQuestion) {
            this.doubled.set(source, [...(this.doubled.get(source) ?? []), hasAnswered].slice(-REMEMBERED));
        }
        if (turns.has(type) && destination !== BROADCAST && destination !== source) {
            this.isDoubtful = isQuestion && (hasAnswered || isNoisy) && destination !== asked.destination;
            this.asked = frame;
            this.hasAnswered = false;
        } else if (isAnswer) this.hasAnswered = true;
        else this.asked = undefined;
    }

    get list(): number[] {
        const twice = [...this.doubled].filter(([, answers]) => {
            const seconds = answers.filter(isSecond => isSecond).length;
            return seconds >= PROOFS && seconds * SELDOM > answers.length;
        });
        const alone = (counts: Map<number, number>) => {
            const all = [...counts.values()].reduce((sum, count) => sum + count, 0);
            const most = [...counts].filter(([, count]) => count >= Math.max(LEAD, all * MOST));
            return most.filter(([station]) => [...this.clear].some(other => other !== station));
        };
        const found = [...twice, ...Object.values(this.garbled).flatMap(alone)].map(([station]) => station);
        return [...new Set(found)].sort((a, b) => a - b);
    }

    private count(counts: Map<number, number>, station: number, by: number): void {
        counts.set(station, Math.min(GREATEST_LEAD, Math.max(0, (counts.get(station) ?? 0) + by)));
    }
}
