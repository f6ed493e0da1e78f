/*
 * Plays one station on the bus: it checks what it hears, hands data addressed to it to the receive
 * of its traits, and answers through short timers. Octets arrive in hear, which sets damaged
 * frames aside and passes sound ones for this address to take; whoever is told there answers with
 * queue. The field asker links the two: while it is set, a queued message for that address belongs
 * to the open request. PlayedManager overrides the hooks and empties waiting when it has the
 * token.
 */
import { encodeFrame, frameTypes, HEADER_LENGTH, isDataSound, isHeaderSound } from '../../src/Platform/MSTPThread/Frame';
import type { Bus } from './Bus';

export interface Message {
    npdu: Uint8Array;
    to: number;
    expectsReply: boolean;
}

export interface StationTraits {
    /** Before its first octet, when it has the turn. */
    delayMs?: number;
    /** Between the octets of a frame; up to 20 are allowed. */
    pauseBits?: number;
    /** Told of every message for the station alone. */
    receive?(npdu: Uint8Array, from: number): void;
}

/**
 * Counted from hearing the request. The method reply adds its own delay, so with the default of 2
 * ms the postponement leaves after about 227 ms, within the 275 ms that PlayedManager waits for an
 * answer.
 */
const REPLY_DELAY_MS = 225;

/** A subordinate node: it says nothing until it is asked. */
export class PlayedStation {
    protected readonly waiting: Message[] = [];
    private unplug?: () => void;
    private asker?: number;
    private endReply?: () => void;
    private stopReply?: () => void;
    /** Until when its own frame is on the bus. */
    protected sendsUntil = 0;

    constructor(
        protected readonly bus: Bus,
        readonly address: number,
        readonly traits: StationTraits = {},
    ) {
        // Not plugIn, since PlayedManager overrides it, and the override would run before that
        // class has set its own fields.
        this.connect();
    }

    plugIn(): void {
        this.connect();
    }

    private connect(): void {
        this.unplug = this.bus.plug(this.address, { begin: () => this.beginHearing(), hear: octets => this.hear(octets) });
    }

    pullOut(): void {
        this.unplug?.();
        this.unplug = undefined;
    }

    queue(message: Message): void {
        const isAnswer = message.to === this.asker;
        if (isAnswer) this.endReply?.();
        if (isAnswer && !message.expectsReply) return this.reply(message.to, frameTypes.dataNotExpectingReply, message.npdu);
        // The first of several segments has to wait for a turn of our own.
        if (isAnswer) this.reply(message.to, frameTypes.replyPostponed);
        this.waiting.push(message);
    }

    protected get isPlugged(): boolean {
        return this.unplug !== undefined;
    }

    protected hear(octets: Uint8Array): void {
        const [, , type = 0, to = 0, from = 0] = octets;
        if (octets.length < HEADER_LENGTH || !isHeaderSound(octets)) return this.hearNoise(octets.length);
        if (octets.length > HEADER_LENGTH && !isDataSound(octets)) return this.hearNoise(octets.length);
        // A sound frame for whomever ends the open request, or its postponement would still go out
        // later; noise has returned above and leaves it open.
        this.asker = undefined;
        this.endReply?.();
        const data = octets.slice(HEADER_LENGTH, -2);
        if (to === this.address) this.take(type, from, data);
        else this.hearOthers();
    }

    /** Who wants to answer is too late when another speaks. */
    protected beginHearing(): void {
        this.stopReply?.();
    }
    protected hearNoise(_octets: number): void {}
    protected hearOthers(): void {}

    protected take(type: number, from: number, data: Uint8Array): void {
        const { dataExpectingReply, dataNotExpectingReply, testRequest, testResponse } = frameTypes;
        if (type === testRequest) this.reply(from, testResponse, data);
        if (type === dataNotExpectingReply) this.traits.receive?.(data, from);
        if (type !== dataExpectingReply) return;
        // Set before receive is called, so that an answer queued from within it is already known
        // as one.
        this.asker = from;
        this.endReply = this.after(REPLY_DELAY_MS, () => this.reply(from, frameTypes.replyPostponed));
        this.traits.receive?.(data, from);
    }

    protected reply(to: number, type: number, data?: Uint8Array): void {
        this.asker = undefined;
        this.stopReply = this.after(this.traits.delayMs ?? 2, () => this.send(type, to, data));
    }

    protected send(type: number, destination: number, data: Uint8Array = new Uint8Array()): void {
        const frame = encodeFrame({ type, destination, source: this.address, data });
        this.sendsUntil = this.bus.send(this.address, frame, this.traits.pauseBits);
    }

    protected after(ms: number, run: () => void): () => void {
        // Whether the station is plugged in is asked when the time has come, so pulling it out
        // silences steps already planned.
        return this.bus.clock.at(this.bus.clock.now() + Math.max(ms, this.bus.timeOf(4)), () => this.isPlugged && run());
    }
}
