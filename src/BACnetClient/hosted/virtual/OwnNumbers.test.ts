/*
 * Drives OwnNumbers through fake timers and a link whose state each test can change at will.
 * Claiming numbers puts questions to the mocked ask; once the looks for an answer have run out,
 * what is left goes to found, and what others have goes to tell. The tests move the clock by hand,
 * so their outcome rests on the look interval of 100 ms as well as on ANSWER_TIME_MS.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ANSWER_TIME_MS, OwnNumbers } from './OwnNumbers';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function claim(state = { isAlone: false, hasGap: false, hasLeft: true }) {
    const [ask, found, tell] = [vi.fn(), vi.fn(), vi.fn()];
    // These read the state object at each call, so a test can open a gap or let the questions
    // leave after the claim was made.
    const link = { isAlone: () => state.isAlone, hasGap: () => state.hasGap, noteGiven: () => () => state.hasLeft };
    const numbers = new OwnNumbers({ link, ask, hasAnnouncedNetwork: () => true, found, tell });
    numbers.Claim(['network', 7]);
    return { numbers, state, ask, found, tell };
}

it('waits for answers only once the questions have left, and asks again after a gap', () => {
    const { numbers, state, ask, found } = claim({ isAlone: false, hasGap: true, hasLeft: false });
    vi.advanceTimersByTime(60_000);
    expect(ask).not.toHaveBeenCalled();
    state.hasGap = false;
    vi.advanceTimersByTime(20_000);
    // Twenty seconds bring no second round and no result: while the questions haven't left, the
    // count of looks starts over each time.
    expect(ask.mock.calls.flat()).toEqual(['network', { low: 7, high: 7 }]);
    state.hasGap = true;
    vi.advanceTimersByTime(1000);
    Object.assign(state, { hasGap: false, hasLeft: true });
    vi.advanceTimersByTime(ANSWER_TIME_MS);
    // The first look after the gap, at 100 ms, asks both questions again, and the numbers become
    // free at the 31st look, at 3100 ms. So at 3000 ms they aren't free yet.
    expect([ask.mock.calls.length, found.mock.calls.length, numbers.IsFree(7)]).toEqual([4, 0, false]);
    vi.advanceTimersByTime(200);
    expect([found.mock.calls, numbers.IsFree(7)]).toEqual([[[['network', 7]]], true]);
});

it('asks nobody and waits for nothing where there is no network', () => {
    const { ask, found } = claim({ isAlone: true, hasGap: false, hasLeft: true });
    expect([ask.mock.calls.length, found.mock.calls.length]).toEqual([0, 1]);
});

it('asks twice who is behind a router that may only remember our number, and anew after a gap', () => {
    const { numbers, state, ask, found } = claim();
    const behind = () => ask.mock.calls.flat().filter(question => typeof question === 'object' && 'behind' in question).length;
    vi.advanceTimersByTime(1000);
    numbers.HearRouter('r');
    numbers.HearRouter('r');
    vi.advanceTimersByTime(ANSWER_TIME_MS);
    expect(behind()).toBe(1);
    state.hasGap = true;
    vi.advanceTimersByTime(1000);
    state.hasGap = false;
    vi.advanceTimersByTime(1000);
    numbers.HearRouter('r');
    vi.advanceTimersByTime(2 * ANSWER_TIME_MS);
    // One question came before the gap and two after it, because the gap also forgets which
    // routers were asked.
    expect([behind(), found.mock.calls.length]).toEqual([3, 0]);
    vi.advanceTimersByTime(1000);
    expect([behind(), found.mock.calls]).toEqual([3, [[['network', 7]]]]);
});

it('asks for neighbours at once, for many a few at a time, and tells of all that are taken in one notice', () => {
    const { numbers, ask, tell } = claim();
    ask.mockClear();
    numbers.Claim([1005, 1001, 1002, ...Array.from({ length: 100 }, (_, index) => 2000 + 100 * index)]);
    expect(ask.mock.calls.slice(0, 3).flat()).toEqual(['network', { low: 7, high: 7 }, { low: 1001, high: 1005 }]);
    expect(ask.mock.calls.length).toBeLessThan(50);
    vi.advanceTimersByTime(ANSWER_TIME_MS);
    // These are the network, 7, the range 1001 to 1005, and 100 numbers too far apart to be
    // joined.
    expect(ask).toHaveBeenCalledTimes(103);
    for (const taken of [1001, 2000, 1001, 5]) numbers.Lose(taken);
    vi.advanceTimersByTime(1000);
    expect(tell.mock.calls).toEqual([[[1001, 2000]]]);
});
