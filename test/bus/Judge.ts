/*
 * Replays the log in the order of sending and keeps track of whose turn it is. Frames of others
 * give us a turn or end it; each of ours is held against the turn and the silence before it, and
 * then decides what turn is left. The log must therefore be sorted by start.
 */
import { frameTypes } from '../../src/Platform/MSTPThread/Frame';
import type { Sending } from './Bus';

/**
 * At 9600 baud this makes 4.17 ms.
 */
const TURNAROUND_BITS = 40;
const LOST_TOKEN_MS = 500;
const SLOT_MS = 10;
const USAGE_TIMEOUT_MS = 20;
const ROUNDING_MS = 0.01;

export interface Fault {
    at: number;
    text: string;
}

export interface Judgement {
    outOfTurn: Fault[];
    early: Fault[];
    /** From the token, or the poll, to our first octet. */
    delays: number[];
}

type Turn = 'none' | 'passed' | 'token' | 'reply' | 'poll';

const describe = ({ from, octets, startedAt, endsAt }: Sending) =>
    `${startedAt.toFixed(1)} to ${endsAt.toFixed(1)} ms: ${from}, type ${octets[2]} to ${octets[3]}`;

/** Goes through what was on the bus, and finds each frame of ours that should not have been there. */
export function judge(log: readonly Sending[], address: number, baudRate: number): Judgement {
    const found: Judgement = { outOfTurn: [], early: [], delays: [] };
    const { token, pollForMaster, replyToPollForMaster, testRequest, dataExpectingReply } = frameTypes;
    let turn: Turn = 'none';
    let isFresh = false;
    let silentSince = 0;
    let oursUntil = 0;
    for (const [index, { from, octets, startedAt, endsAt, isGarbled }] of log.entries()) {
        const [, , type, to] = octets;
        const silence = startedAt - silentSince;
        // A short frame inside a longer one must not move the end of the noise back.
        silentSince = Math.max(silentSince, endsAt);
        if (from !== 'ours') {
            // Whoever begins while we speak is at fault himself, and ends no turn of ours.
            if (startedAt < oursUntil) continue;
            const isForUs = to === address && !isGarbled && from !== 'noise';
            // While we hold the token, an answer to us leaves it with us, even one that collided
            // with another.
            const isAnswer = turn === 'token' && (isGarbled || (isForUs && type !== token));
            isFresh = false;
            // Noise ends a turn only after we have passed the token: it may be the next station
            // starting to use it.
            if (isAnswer || (from === 'noise' && turn !== 'passed')) continue;
            turn = 'none';
            if (!isForUs) continue;
            if (type === token) turn = 'token';
            if (type === pollForMaster) turn = 'poll';
            if (type === testRequest || type === dataExpectingReply) turn = 'reply';
            isFresh = turn === 'token' || turn === 'poll';
            continue;
        }
        oursUntil = endsAt;
        const recent = () => log.slice(Math.max(0, index - 3), index + 1).map(describe);
        const noteIn = (faults: Fault[]) => void faults.push({ at: startedAt, text: [`In "${turn}":`, ...recent()].join('\n') });
        if (silence < (TURNAROUND_BITS * 1000) / baudRate - ROUNDING_MS) noteIn(found.early);
        if (isFresh) found.delays.push(silence);
        // Whoever gave us the turn may have taken it back by then.
        const isLate = isFresh && silence >= USAGE_TIMEOUT_MS;
        isFresh = false;
        // Each address waits a slot longer before it makes a new token: address 5 after 550 ms.
        const isRemade = silence >= LOST_TOKEN_MS + SLOT_MS * address - ROUNDING_MS;
        const isRepeated = turn === 'passed' && silence >= USAGE_TIMEOUT_MS;
        const isReply: boolean = turn === 'reply' || (turn === 'poll' && type === replyToPollForMaster);
        const isOurTurn = (turn === 'token' && !isLate) || isReply || isRepeated || isRemade;
        // Where we talk into another's frame the silence is negative: a fault even with the token
        // in hand, and noted as early too.
        if (!isOurTurn || silence < 0) noteIn(found.outOfTurn);
        // A reply uses up its turn, and a token sent hands it on; after any other frame we still
        // hold the token.
        turn = isReply ? 'none' : type === token ? 'passed' : 'token';
    }
    return found;
}
