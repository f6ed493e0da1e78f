import { BROADCAST, frameTypes, type Frame } from './Frame';
import { factsOf, isAnswerTo, isAwaitingAnswer, isConfirmedRequest, isSame, type NpduFacts, type Station } from './Npdu';

export const MAX_WAITING = 256;
/** Whoever asked for it has given up by then. */
const STALE_MS = 30_000;

interface Waiting {
    frame: Frame;
    facts: NpduFacts;
    since: number;
}

/** A confirmed request, by the station that it goes to. */
export interface Request {
    mac: number;
    invokeId: number;
    station: Station;
}

/** The one that waits for an answer from the moment this frame is on the bus. */
export const requestIn = ({ destination: mac, data }: Frame): Request | undefined => {
    const facts = factsOf(data);
    return isAwaitingAnswer(facts) && facts.apdu ? { mac, invokeId: facts.apdu.invokeId, station: facts.to } : undefined;
};

function fits({ source, data }: Frame): (entry: Waiting) => boolean {
    const request = factsOf(data);
    return ({ frame, facts }) => frame.destination === source && isAnswerTo(request, facts);
}

/** Messages that wait for our turn on the bus. */
export class SendQueue {
    private waiting: Waiting[] = [];

    constructor(private readonly source: number) {}

    get length(): number {
        return this.waiting.length;
    }

    /** False when it is full. */
    add(npdu: Uint8Array, destination: number, now: number): boolean {
        this.dropStale(now);
        if (this.waiting.length >= MAX_WAITING) return false;
        const facts = factsOf(npdu);
        const isAsking = facts.expectingReply && destination !== BROADCAST;
        const type = isAsking ? frameTypes.dataExpectingReply : frameTypes.dataNotExpectingReply;
        this.waiting.push({ frame: { type, destination, source: this.source, data: npdu }, facts, since: now });
        return true;
    }

    /** It waits on until it is removed. */
    next(now: number): Frame | undefined {
        this.dropStale(now);
        return this.waiting[0]?.frame;
    }

    remove(frame: Frame): void {
        this.waiting = this.waiting.filter(entry => entry.frame !== frame);
    }

    clear(): void {
        this.waiting = [];
    }

    isAnswered(request: Frame): boolean {
        return this.waiting.some(fits(request));
    }

    /** The one message that may follow a request for us without our having the token. */
    answerTo(request: Frame): Frame | undefined {
        const isAnswer = fits(request);
        return this.waiting.find(entry => isAnswer(entry) && !entry.facts.apdu?.isSegmented)?.frame;
    }

    withdraw({ mac, invokeId, station }: Request): void {
        const withdrawn = this.waiting.find(
            ({ frame, facts }) =>
                frame.destination === mac &&
                isConfirmedRequest(facts) &&
                facts.apdu?.invokeId === invokeId &&
                isSame(facts.to, station),
        );
        if (withdrawn) this.remove(withdrawn.frame);
    }

    private dropStale(now: number): void {
        while (this.waiting[0] && now - this.waiting[0].since >= STALE_MS) this.waiting.shift();
    }
}
