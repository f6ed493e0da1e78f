/*
 * Runs our end of an MS/TP line against played managers and devices on a virtual clock, which the
 * tests move on themselves. `play` lets a ring run before our end begins to hear it; `plugInLate`
 * lets our end find itself alone first and then moves it to a bus that is already in use. Each
 * test then disturbs or questions the bus and reads the log of frames, our outcome and status, or
 * the token counters of the others. Those counters are read before and after a stretch of time,
 * since only their growth shows that a station still gets its turn.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { Bus, type Sending } from '../../../test/bus/Bus';
import { VirtualClock } from '../../../test/bus/Clock';
import { judge } from '../../../test/bus/Judge';
import { OurEnd, type AdapterTraits } from '../../../test/bus/OurEnd';
import { PlayedManager, type ManagerTraits } from '../../../test/bus/PlayedManager';
import { PlayedStation } from '../../../test/bus/PlayedStation';
import { encodeFrame, frameTypes } from './Frame';

const OURS = 4;
const BAUD_RATE = 38_400;
/**
 * The invoke ID stands at index 4 here, but at index 3 in `answer`. That is why the played
 * stations read `npdu[4]` from a request, while the checks of what we received look at `data[3]`.
 */
const readProperty = (invokeId: number) => Buffer.from([1, 4, 0, 5, invokeId, 12, 12, 0, 0, 0, 1, 25, 85]);
const answer = (invokeId: number) =>
    Buffer.from([1, 0, 0x30, invokeId, 12, 12, 0, 0, 0, 1, 25, 85, 0x3e, 0x44, 0, 0, 0, 0, 0x3f]);
const whoIs = Buffer.from([1, 0, 0x10, 8]);

interface Play {
    baudRate?: number;
    managers?: number[];
    traits?: ManagerTraits;
    maxMaster?: number;
    adapter?: AdapterTraits;
    onFrame?: ConstructorParameters<typeof OurEnd>[3];
    /** The frame that we hear first. */
    isFirst?(sending: Sending): boolean;
}

function play({ baudRate = BAUD_RATE, managers = [], traits, maxMaster, adapter, onFrame, isFirst = () => true }: Play = {}) {
    const clock = new VirtualClock();
    const bus = new Bus(clock, baudRate);
    const ring = managers.map(address => new PlayedManager(bus, address, traits));
    // The managers get 12 s to form their ring before we listen. What they sent meanwhile is
    // dropped from the log, so `isFirst` judges new frames only.
    if (managers.length > 0) clock.pass(12_000);
    bus.log.length = 0;
    // Without managers nothing would ever be logged and this loop would not end, hence the check
    // of their number.
    while (managers.length > 0 && !bus.log.some(isFirst)) clock.pass(1);
    return { clock, bus, ring, ours: new OurEnd(bus, { address: OURS, maxMaster }, adapter, onFrame) };
}

/**
 * Both kinds of fault are put in one list, so that a single comparison with an empty one covers
 * speaking out of turn and speaking too early.
 */
const faults = ({ bus }: Pick<ReturnType<typeof play>, 'bus'>) => {
    const { outOfTurn, early } = judge(bus.log, OURS, bus.baudRate);
    return [...outOfTurn, ...early];
};
const running = ({ ours, clock }: Pick<ReturnType<typeof play>, 'ours' | 'clock'>) =>
    ours.line.status(clock.now()).runningVariables;

// The last two columns are the successor we should find and whether we are alone. From address 4
// the next one in 2, 5, 9 is 5; with only 1 and 2 the search wraps around to 1; on a silent bus it
// comes back to 4 itself, and `SoleMaster` is 1.
it.each([
    ['a ring', [2, 5, 9], {}, 5, 0],
    ['a ring at 9600 baud', [2, 5, 9], { baudRate: 9600 }, 5, 0],
    ['a ring with higher addresses only', [20, 70], {}, 20, 0],
    ['a ring with lower addresses only', [1, 2], {}, 1, 0],
    ['a single controller', [9], {}, 9, 0],
    ['a silent bus', [], {}, OURS, 1],
    ['a ring through an adapter that echoes', [2, 5, 9], { adapter: { echoes: true } }, 5, 0],
    ['a ring through an adapter that holds octets', [2, 5, 9], { adapter: { holdsMs: 16 } }, 5, 0],
    ['a ring through an adapter that does both', [2, 5, 9], { adapter: { holdsMs: 16, echoes: true } }, 5, 0],
    ['a ring that pauses between octets', [2, 5, 9], { traits: { pauseBits: 20 }, adapter: { emptiesEvery: 2 } }, 5, 0],
])('joins %s without speaking out of turn', (_, managers, options, NextStation, SoleMaster) => {
    const played = play({ managers, ...options });
    const { clock, ours, ring } = played;
    clock.pass(30_000);
    expect(ours.outcome).toBe('joined');
    expect(running(played)).toMatchObject({ hasToken: 1, NextStation, SoleMaster });
    expect(faults(played)).toEqual([]);
    // Having the token ourselves isn't enough: the others must go on getting it, more than five
    // times each within 2 s.
    const tokens = ring.map(station => station.tokens);
    clock.pass(2000);
    ring.forEach((station, index) => expect(station.tokens).toBeGreaterThan(tokens[index]! + 5));
    expect(ours.line.status(clock.now()).stats.recvInvalidFrame).toBe(0);
});

it.each([
    ['a ring', [1, 2, 3]],
    ['a single controller', [9]],
])('keeps nobody waiting in %s when a poll for its address is the first that it hears', (_, managers) => {
    // Octet 2 of a frame is its type and octet 3 its destination. Our end thus begins to hear just
    // when it is being polled, before it can know anything of the ring.
    const isFirst = ({ octets }: Sending) => octets[2] === frameTypes.pollForMaster && octets[3] === OURS;
    const { clock, ours, ring } = play({ managers, isFirst });
    // The outcome is an empty string until it is decided.
    while (!ours.outcome) clock.pass(10);
    const tokens = ring.map(station => station.tokens);
    clock.pass(500);
    ring.forEach((station, index) => expect(station.tokens).toBeGreaterThan(tokens[index]! + 5));
});

it('refuses an address that is taken, and names those heard', () => {
    const played = play({ managers: [2, OURS, 9] });
    played.clock.pass(5000);
    expect(played.ours.outcome).toBe('taken');
    expect(played.ours.line.status(0).observedSourceMacs).toMatchObject({ count: 3, list: [2, 4, 9], shared: [] });
    // Not a single frame of ours may be in the log: the other owner of the address would be
    // disturbed by the first one.
    expect(played.bus.log.filter(({ from }) => from === 'ours')).toEqual([]);
});

it('refuses a bus on which it can read nothing', () => {
    const played = play();
    const { bus, clock, ours } = played;
    // What a port makes of another rate: few octets, and pauses that aren't any.
    for (let at = 0; at < 6000; at += 700) clock.at(at, () => bus.send('noise', Buffer.from('00f8e080fc', 'hex')));
    // The verdict has to fall between 4900 and 5900 ms: not sooner, as a few odd octets prove
    // nothing yet, and without our having sent anything.
    clock.pass(4900);
    expect(ours.outcome).toBe('');
    clock.pass(1000);
    expect(ours.outcome).toBe('unreadable');
    expect(bus.log.filter(({ from }) => from === 'ours')).toEqual([]);
});

it('tells after 30 s that it waits for its turn, and goes on waiting', () => {
    // The managers poll so rarely that we aren't let in within the first 30 s. At 30.1 s the
    // outcome is "joined" all the same while `hasToken` is still 0, so the outcome alone doesn't
    // say that we are in the ring.
    const played = play({ managers: [2, 9], traits: { pollEvery: 10_000 } });
    const { clock, ours } = played;
    clock.pass(29_900);
    expect(ours.outcome).toBe('');
    clock.pass(200);
    expect(ours.outcome).toBe('joined');
    expect(running(played).hasToken).toBe(0);
    clock.pass(300_000);
    expect(running(played).hasToken).toBe(1);
});

it('has no turn while its process is too slow for each token', () => {
    const played = play({ managers: [2, 9] });
    const { clock, ours } = played;
    clock.pass(30_000);
    // Each step of our end now costs 6 ms of virtual time. A turn that is noticed too late must be
    // left unused, and once the steps are quick again, 10 s have to be enough to get back in.
    ours.onStep = () => clock.pass(6);
    clock.pass(10_000);
    expect(running(played).hasToken).toBe(0);
    ours.onStep = () => undefined;
    clock.pass(10_000);
    expect(running(played).hasToken).toBe(1);
    expect(faults(played)).toEqual([]);
});

/** Whole numbers, the same ones for each seed. */
function drawFrom(seed: number) {
    let state = seed;
    // A multiplicative generator: the result lies between 0 and `most`, both included. Seed 1
    // gives the state 48 271 first, so `upTo(9)` is 1. The product stays below 2^53 and is
    // therefore exact; a state of 0 would never change again, so seeds start at 1.
    return (most: number) => (state = (state * 48_271) % 2_147_483_647) % (most + 1);
}

const PAUSES = 100;

it.each<[string, number, AdapterTraits]>([
    ['at 9600 baud', 9600, {}],
    ['at 38400 baud', 38400, {}],
    ['on Windows', 38400, { readsAfterMs: 2 }],
])('speaks only in its turn, wherever its process stands still: %s', (_, baudRate, adapter) => {
    const playWith = (seed: number) => {
        const upTo = drawFrom(seed);
        const traits = { pollEvery: 10, maxMaster: 12 };
        const played = play({ baudRate, managers: [2, 9], traits, maxMaster: 12, adapter });
        const { bus, clock, ours, ring } = played;
        new PlayedStation(bus, 60);
        // The answers carry 100 more octets, which keeps the bus busy for longer and lets more of
        // our standstills fall into the frame of another.
        const receiveBy = (station: PlayedStation) => (npdu: Uint8Array, to: number) =>
            station.queue({ npdu: Buffer.concat([answer(npdu[4]!), Buffer.alloc(100)]), to, expectsReply: false });
        for (const station of ring) station.traits.receive = receiveBy(station);
        clock.pass(15_000);
        let [pauses, steps] = [0, 0];
        ours.onStep = () => {
            // Between two standstills 0 to 200 steps run undisturbed; each standstill then takes 5
            // to 60 ms. As the counter starts at 0, the very first step is a standstill.
            if (steps-- > 0) return;
            steps = upTo(200);
            pauses++;
            clock.pass(5 + upTo(55));
        };
        // The loop ends by the number of standstills and not by time, so each seed gets at least
        // 100 of them. The ID wraps at 256, since it has one octet.
        for (let id = 0; pauses < PAUSES; id = (id + 1) % 256) {
            ours.send(readProperty(id), [2, 9, 60][id % 3]!);
            clock.pass(baudRate > 9600 ? 60 : 200);
        }
        // A station that keeps silent makes no faults either. More than ten requests must have
        // left, or the next check would prove nothing.
        expect(ours.left.length).toBeGreaterThan(PAUSES / 10);
        expect(faults(played)).toEqual([]);
        expect(ours.line.status(clock.now()).observedSourceMacs.shared).toEqual([]);
    };
    // The seeds differ from run to run. `endOnFailure` stops at the first one that fails, without
    // shrinking it: a smaller seed is no simpler case.
    fc.assert(fc.property(fc.integer({ min: 1, max: 1_000_000 }), playWith), { numRuns: 20, endOnFailure: true });
});

it('sends its requests in its turn, and hears the answers', () => {
    const played = play({ managers: [2, 9] });
    const { bus, clock, ours, ring } = played;
    const slave = new PlayedStation(bus, 60, {
        receive: (npdu, from) => slave.queue({ npdu: answer(npdu[4]!), to: from, expectsReply: false }),
    });
    let postponed: number | undefined;
    // Station 9 only notes the ID and answers nothing by itself; the test queues the answer later,
    // when we have long passed the token on.
    ring[1]!.traits.receive = npdu => (postponed ??= npdu[4]);
    clock.pass(30_000);
    for (let id = 1; id <= 5; id++) ours.send(readProperty(id), 60);
    ours.send(readProperty(6), 9);
    ours.send(whoIs, 255);
    clock.pass(400);
    expect(ours.received.map(({ source, data }) => [source, data[3]])).toEqual([1, 2, 3, 4, 5].map(id => [60, id]));
    expect(postponed).toBe(6);
    // Once when it leaves, and once when the token does: the answer can't come sooner.
    expect(ours.left.filter(({ mac }) => mac === 9)).toEqual([
        { mac: 9, invokeId: 6, station: { network: 0, address: '' } },
        { mac: 9, invokeId: 6, station: { network: 0, address: '' } },
    ]);
    ring[1]!.queue({ npdu: answer(6), to: OURS, expectsReply: false });
    clock.pass(200);
    expect(ours.received.at(-1)).toMatchObject({ source: 9, data: Uint8Array.from(answer(6)) });
    expect(faults(played)).toEqual([]);
    // Seven were sent: five to 60, one to 9 and the broadcast. Six came in: the five answers of 60
    // and the late one of 9.
    expect(ours.line.status(clock.now()).stats).toMatchObject({ sentAPDU: 7, recvAPDU: 6 });
});

it('keeps nobody waiting for long, however slow the devices are that it asks', () => {
    const { clock, bus, ours, ring } = play({ managers: [2, 9] });
    new PlayedStation(bus, 60); // it answers each request with "later", after 225 ms
    clock.pass(30_000);
    // Asked all in one turn, 20 requests of 225 ms each would hold the token for 4.5 s. That is as
    // long as the three looks together, and station 2 needs a new token in each of them.
    for (let id = 1; id <= 20; id++) ours.send(readProperty(id), 60);
    for (let look = 0; look < 3; look++) {
        const { tokens } = ring[0]!;
        clock.pass(1500);
        expect(ring[0]!.tokens).toBeGreaterThan(tokens);
    }
});

it('soon lets a successor in again that was gone for a moment', () => {
    const { clock, ring } = play({ managers: [2, 9, 20], traits: { delayMs: 15 } });
    const [, successor] = ring;
    clock.pass(30_000);
    // From address 4, station 9 is our successor. It is gone for 200 ms, long enough to be passed
    // over, and must have a token again within 2 s of its return, though nothing but a poll can
    // let it in.
    successor!.pullOut();
    clock.pass(200);
    successor!.plugIn();
    const { tokens } = successor!;
    clock.pass(2000);
    expect(successor!.tokens).toBeGreaterThan(tokens);
});

it('leaves nobody out whose address is above our highest', () => {
    // The limit of 10 goes to our end only, not to the managers. Station 50 lies above it and
    // would get no token from us if we took the limit for the end of the ring.
    const { clock, ring } = play({ managers: [2, 50], maxMaster: 10 });
    clock.pass(60_000);
    const tokens = ring.map(station => station.tokens);
    clock.pass(1000);
    ring.forEach((station, index) => expect(station.tokens).toBeGreaterThan(tokens[index]! + 5));
});

it('passes over nobody who joined while it was away in the middle of its polls', () => {
    const { clock, bus, ours } = play({ managers: [2, 9], traits: { pollEvery: 10 } });
    clock.pass(20_000);
    bus.log.length = 0;
    // Waits until we have polled 7, so that address 6 is already behind us in this round. A
    // manager that appears there during our standstill would be passed over if we later went on
    // from where we were.
    while (!bus.log.some(({ from, octets }) => from === 'ours' && octets[2] === frameTypes.pollForMaster && octets[3] === 7))
        clock.pass(1);
    const newcomer = new PlayedManager(bus, 6);
    ours.stall(2000);
    clock.pass(2500);
    // One look at the end could miss a token that comes only now and then, so each of the 50
    // stretches of 200 ms must bring the newcomer one.
    for (let step = 0; step < 50; step++) {
        const { tokens } = newcomer;
        clock.pass(200);
        expect(newcomer.tokens).toBeGreaterThan(tokens);
    }
});

const segmentedRequest = Buffer.from([1, 4, 0x0c, 5, 7, 0, 4, 12, 12, 0, 0, 0, 1]);
const segmentedAnswer = Buffer.from([1, 4, 0x3c, 7, 0, 4, 12, 12, 0, 0, 0, 1]);
/**
 * The request names network 9 and node 33 as its source, with our neighbour 9 as the router.
 * `toRouter` names the same pair as its destination and fits; a plain `answer(7)` has the right ID
 * but no such destination, so it belongs to somebody else.
 */
const behindRouter = Buffer.from([1, 0x0c, 0, 9, 1, 33, 0, 5, 7, 12, 12, 0, 0, 0, 1, 25, 85]);
const toRouter = Buffer.from([1, 0x20, 0, 9, 1, 33, 255, 0x20, 7, 12]);

// The columns after the reply are: when it is ready, the type of our first frame, and how soon
// that has to begin. Type 6 is the answer itself, type 7 postpones it. An answer ready after 30 ms
// goes out within 40; one that takes 300 ms is postponed within 210.
it.each([
    ['in time', readProperty(7), answer(7), 30, 6, 40],
    ['too late', readProperty(7), answer(7), 300, 7, 210],
    ['for another request', readProperty(7), answer(8), 30, 7, 210],
    ['in segments', readProperty(7), segmentedAnswer, 30, 7, 40],
    ['to a node behind a router', behindRouter, toRouter, 30, 6, 40],
    ['to another node behind that router', behindRouter, answer(7), 30, 7, 210],
    ['to a segment', segmentedRequest, answer(7), 30, 7, 10],
])('replies to a request for us: with an answer %s', (_, request, reply, afterMs, type, withinMs) => {
    // This runs only while the clock passes, which is after `play` has returned; so it may use
    // `played`, which is declared below.
    const onFrame = (_frame: unknown, end: OurEnd) =>
        played.clock.at(played.clock.now() + afterMs, () => void end.send(reply, 9));
    const played = play({ managers: [2, 9], onFrame });
    const { bus, clock, ring } = played;
    clock.pass(30_000);
    bus.log.length = 0;
    const heard: Uint8Array[] = [];
    ring[1]!.traits.receive = npdu => heard.push(npdu);
    ring[1]!.queue({ npdu: request, to: OURS, expectsReply: true });
    clock.pass(700);
    const at = bus.log.findIndex(({ from, octets }) => from === 9 && octets[2] === 5);
    // The next entry in the log must be ours, as nobody else may speak between the request and our
    // reply.
    const first = bus.log[at + 1]!;
    expect([first.from, first.octets[2]]).toEqual(['ours', type]);
    expect(first.startedAt - bus.log[at]!.endsAt).toBeLessThan(withinMs);
    // Postponed or not, the answer has to arrive in the end, and once only.
    expect(heard.map(npdu => Buffer.from(npdu))).toEqual([reply]);
    expect(judge(bus.log, OURS, bus.baudRate).outOfTurn).toEqual([]);
});

it.each([0, 60])('hears a long answer to its end, though our process is late for %i ms in the middle', stallMs => {
    const played = play({ baudRate: 9600, managers: [2, 9] });
    const { clock, ours, ring } = played;
    clock.pass(30_000);
    // The answer has 419 octets, and 429 with header and checksums. At ten bits each and 9600 baud
    // that takes about 447 ms, so our standstill can fall into the middle of the frame.
    const npdu = Buffer.concat([answer(7), Buffer.alloc(400)]);
    ring[1]!.traits.receive = (_, to) => ring[1]!.queue({ npdu, to, expectsReply: false });
    ours.send(readProperty(7), 9);
    clock.pass(200);
    ours.stall(stallMs);
    clock.pass(1300);
    expect(ours.received).toHaveLength(1);
    expect(faults(played)).toEqual([]);
});

type Trouble = (played: ReturnType<typeof play>) => void;

it.each<[string, Trouble]>([
    ['its successor goes', ({ ring }) => ring[2]!.pullOut()],
    ['its predecessor goes with the token', ({ ring }) => ring[1]!.pullOut()],
    ['all others go', ({ ring }) => ring.forEach(station => station.pullOut())],
    [
        'noise',
        ({ bus, clock }) => {
            // These are the first four octets of a frame: preamble, type 5 and our address 4. Each
            // one promises a request for us that never comes to its end.
            for (let ms = 0; ms < 900; ms += 7)
                clock.at(clock.now() + ms, () => bus.send('noise', Buffer.from('55ff0504', 'hex')));
        },
    ],
    [
        'a station that never stops',
        ({ bus, clock }) => {
            // Twelve octets take 3.125 ms at 38 400 baud, more than the 3 ms until the next ones:
            // the bus doesn't fall silent. Each octet is also the first of a preamble.
            for (let ms = 0; ms < 3000; ms += 3) clock.at(clock.now() + ms, () => bus.send('noise', Buffer.alloc(12, 0x55)));
        },
    ],
    ['our process is stopped for 2 s', ({ ours }) => ours.stall(2000)],
    [
        'a controller is switched off and on',
        ({ ring, clock }) => {
            ring[2]!.pullOut();
            clock.at(clock.now() + 2000, () => ring[2]!.plugIn());
        },
    ],
    ['a newcomer', ({ bus }) => new PlayedManager(bus, 3)],
])('is back in the ring after %s', (_, disturb) => {
    const played = play({ managers: [1, 2, 9] });
    const { bus, clock, ours } = played;
    clock.pass(30_000);
    bus.log.length = 0;
    disturb(played);
    clock.pass(40_000);
    expect(running(played).hasToken).toBe(1);
    expect(faults(played)).toEqual([]);
    // Frames may collide while the trouble lasts and the ring is formed anew. Only the last 10 s
    // have to be without it.
    const garbled = bus.log.filter(({ isGarbled, startedAt }) => isGarbled && startedAt > clock.now() - 10_000);
    expect(garbled).toEqual([]);
    // Nobody has the address 77, but no answer is needed: the request has to leave, which shows
    // that we use our turns again.
    ours.send(readProperty(1), 77);
    clock.pass(2000);
    expect(ours.left).not.toEqual([]);
});

/** As many do it: the trunk's cable is plugged in after the connect. */
function plugInLate(
    managers: number[],
    adapter?: AdapterTraits,
    baudRate = BAUD_RATE,
    traits?: ManagerTraits,
    laterMs = 0,
    meanwhile: (alone: Pick<ReturnType<typeof play>, 'clock' | 'ours'>) => void = () => {},
) {
    // Our end starts on an empty bus of its own, while the managers form their ring on a second
    // one that shares the clock. When the cable is plugged in, both sides already have a token,
    // which is what makes these cases hard.
    const { clock, ours } = play({ adapter, baudRate });
    const bus = new Bus(clock, baudRate);
    const ring = managers.map(address => new PlayedManager(bus, address, traits));
    clock.pass(12_000 + laterMs);
    expect(ours.outcome).toBe('joined');
    // Runs after we are alone and before the cable is plugged in; what it schedules on the clock
    // goes on afterwards.
    meanwhile({ clock, ours });
    ours.plugInto(bus);
    return { bus, clock, ring, ours };
}

const twinOf = ({ ring }: { ring: PlayedManager[] }) => ring.find(({ address }) => address === OURS)!;
const harshAdapter = { holdsMs: 16, echoes: true };

it.each<[string, () => ReturnType<typeof plugInLate>]>([
    ['in a ring', () => plugInLate([2, OURS, 9])],
    ['in a ring, heard through an adapter that echoes late', () => plugInLate([2, OURS, 9], harshAdapter)],
    ['alone on its trunk', () => plugInLate([OURS])],
    ['alone on its trunk, whose polls meet ours', () => plugInLate([OURS], {}, 9600)],
    [
        'that is switched on later',
        () => {
            const played = plugInLate([2, 9]);
            played.clock.pass(20_000);
            // It has to be in `ring`, since `twinOf` looks for the second owner of our address
            // there.
            played.ring.push(new PlayedManager(played.bus, OURS));
            return played;
        },
    ],
    [
        'that is switched on later, speaks with us at once, and hears nobody meanwhile',
        () => {
            const played = plugInLate([9]);
            played.clock.pass(20_000);
            const twin = new PlayedManager(played.bus, OURS, { delayMs: 1 });
            // This twin can't notice us, because its hearing is replaced by a function that does
            // nothing. It is for our end alone to find out and give way.
            Object.assign(twin, { beginHearing: () => undefined });
            played.ring.push(twin);
            return played;
        },
    ],
])('leaves the bus to a controller with our address %s', (_, begin) => {
    const played = begin();
    const { bus, clock, ours } = played;
    clock.pass(65_000);
    expect(ours.outcome).toBe('taken');
    expect(ours.line.status(clock.now()).observedSourceMacs.list).toContain(OURS);
    bus.log.length = 0;
    const { tokens } = twinOf(played);
    // Giving up the address is not enough: for 5 s nothing of ours may be on the bus, and the twin
    // must have its turns in that time.
    clock.pass(5000);
    expect(bus.log.filter(({ from }) => from === 'ours')).toEqual([]);
    expect(twinOf(played).tokens).toBeGreaterThan(tokens);
});

it.each<[string, AdapterTraits]>([
    ['as it should be', {}],
    ['that echoes late', harshAdapter],
    ['whose echoes lack their end', { echoes: true, garble: echo => echo.subarray(0, -1) }],
])('joins a trunk that is plugged in late when its address is free, through an adapter %s', (_, adapter) => {
    const played = plugInLate([2, 9], adapter);
    const { bus, clock, ours, ring } = played;
    clock.pass(20_000);
    bus.log.length = 0;
    // Looks at three separate minutes, so that an address given up wrongly or a ring that breaks
    // down later is noticed as well.
    for (let minute = 0; minute < 3; minute++) {
        const tokens = ring.map(station => station.tokens);
        clock.pass(60_000);
        ring.forEach((station, index) => expect(station.tokens).toBeGreaterThan(tokens[index]! + 500));
        expect([ours.outcome, running(played).hasToken]).toEqual(['joined', 1]);
    }
    expect(faults(played)).toEqual([]);
});

/** As most USB adapters do, also those of others. */
const lateAdapter = { holdsMs: 16 };

it.each([9600, 19_200])(
    'leaves no trunk without a turn that is plugged in late and has a controller with our address: %i baud',
    rate => {
        // Each moment meets the ring in another phase. Moment 15, for instance, takes the managers
        // 2 and 4, a delay of 2 ms and a plug-in at 12 105 ms; even moments add station 9.
        for (let moment = 1; moment <= 40; moment++) {
            const managers = moment % 2 ? [2, OURS] : [2, OURS, 9];
            const traits = { delayMs: 1 + (moment % 14) };
            const { clock, ours, ring } = plugInLate(managers, lateAdapter, rate, traits, moment * 7);
            clock.pass(10_000);
            expect(ours.outcome).toBe('taken');
            const tokens = ring.map(station => station.tokens);
            clock.pass(1000);
            ring.forEach((station, index) => expect(station.tokens).toBeGreaterThan(tokens[index]!));
        }
    },
);

it.each([
    ['a controller', [2]],
    ['a controller with our address', [OURS]],
])('lets %s have its turns that comes while we are alone and have much to say', (_, managers) => {
    const { clock, ours, ring } = plugInLate(managers, lateAdapter, BAUD_RATE, {}, 0, ({ clock, ours }) => {
        // One request every 100 ms for a minute. The first 5 s of them pass while we are alone,
        // the others come when the trunk is plugged in, so we have reason to speak just when we
        // should listen.
        for (let ms = 0; ms < 60_000; ms += 100) clock.at(clock.now() + ms, () => void ours.send(readProperty(1), 60));
        clock.pass(5000);
    });
    clock.pass(25_000);
    const tokens = ring[0]!.tokens;
    clock.pass(5000);
    expect(ring[0]!.tokens).toBeGreaterThan(tokens + 5);
    // Both kinds of controller get their turns, but for different reasons: with another address we
    // share the ring, with ours we leave it.
    expect(ours.outcome).toBe(managers[0] === OURS ? 'taken' : 'joined');
});

it.each([
    ['no other station', 100, 101, []],
    ['lower controllers, after a power cut', 100, 101, [2, 9]],
    ['higher controllers, after a power cut', 3, OURS, [9, 20]],
])('shares the token with a second copy of this program: %s', (_, one, other, managers) => {
    for (const baudRate of [9600, 76_800]) {
        const clock = new VirtualClock();
        const bus = new Bus(clock, baudRate);
        const ring = managers.map(address => new PlayedManager(bus, address));
        const copies = [one, other].map(address => new OurEnd(bus, { address }, lateAdapter, undefined, address));
        clock.pass(30_000);
        // During the 300 ms only the two copies are left. When the managers are back, neither copy
        // may go on as if it were alone or drop the other.
        ring.forEach(station => station.pullOut());
        clock.pass(300);
        ring.forEach(station => station.plugIn());
        clock.pass(20_000);
        for (let look = 0; look < 5; look++) {
            clock.pass(2000);
            for (const { line } of copies)
                expect(line.status(clock.now()).runningVariables).toMatchObject({ hasToken: 1, SoleMaster: 0 });
        }
    }
});

it.each([[[2]], [[2, 100]]])('passes over none of %j when it is let in by a newcomer that has passed no token yet', managers => {
    const { clock, bus, ring } = play({ managers, traits: { pollEvery: 10 } });
    // Our first end has the address 4 and begins at the same time as this one with 5. There is no
    // time to settle before the looks: the managers must get a token in each 500 ms from the
    // start.
    new OurEnd(bus, { address: OURS + 1 }, {}, undefined, OURS + 1);
    for (let step = 0; step < 60; step++) {
        const tokens = ring.map(station => station.tokens);
        clock.pass(500);
        ring.forEach((station, index) => expect(station.tokens).toBeGreaterThan(tokens[index]!));
    }
});

it('knows that it is no longer alone when the controller of a trunk that is plugged in late lets nobody in', () => {
    // The manager polls up to address 3 and never reaches our 4. We can't get into its ring, yet
    // must stop taking ourselves for the sole master.
    const played = plugInLate([2], {}, BAUD_RATE, { maxMaster: 3 });
    played.clock.pass(20_000);
    expect(running(played)).toMatchObject({ hasToken: 0, SoleMaster: 0 });
});

it('leaves a trunk in peace that is plugged in late and has another baud rate, though its slow devices make pauses', () => {
    const played = play();
    const { bus, clock } = played;
    clock.pass(12_000);
    // The last of this noise comes at 9900 ms. Up to then we have to be silent in spite of the
    // pauses of about 100 ms; one second later the token must be ours again.
    for (let ms = 0; ms < 10_000; ms += 110)
        clock.at(clock.now() + ms, () => bus.send('noise', Buffer.from('00f8e080fc', 'hex')));
    clock.pass(1000);
    bus.log.length = 0;
    clock.pass(8900);
    expect(bus.log.filter(({ from }) => from === 'ours')).toEqual([]);
    expect(running(played).hasToken).toBe(0);
    clock.pass(1000);
    expect(running(played).hasToken).toBe(1);
});

it.each([
    ['single octets', 1],
    ['bursts', 8],
])('reads the devices of a noisy trunk that has no other manager: %s', (_, octets) => {
    const { bus, clock, ours } = play();
    const device: PlayedStation = new PlayedStation(bus, 60, {
        receive: (npdu, to) => device.queue({ npdu: answer(npdu[4]!), to, expectsReply: false }),
    });
    // The noise comes every 1010 ms and the requests every 1000, so it moves by 10 ms against them
    // each time and hits different parts of the exchange. Some answers may be lost, which is why
    // 31 of 40 are enough.
    for (let ms = 600; ms < 60_000; ms += 1010) clock.at(ms, () => bus.send('noise', Buffer.alloc(octets, 0xf8)));
    clock.pass(10_000);
    expect(ours.outcome).toBe('joined');
    for (let id = 0; id < 40; id++) {
        ours.send(readProperty(id), 60);
        clock.pass(1000);
    }
    expect(ours.received.length).toBeGreaterThan(30);
});

it('keeps no trunk silent after a power cut, though it hears too late who makes a new token', () => {
    // The same number shifts the moment of the cut and sets its length, from 0 to 490 ms. With
    // 100, the managers go at 15.1 s and come back 100 ms later.
    for (let cutMs = 0; cutMs < 500; cutMs += 10) {
        const { clock, ring } = play({ baudRate: 9600, managers: [3, 9], adapter: { holdsMs: 16 } });
        clock.pass(15_000 + cutMs);
        ring.forEach(station => station.pullOut());
        clock.pass(cutMs);
        ring.forEach(station => station.plugIn());
        const tokens = ring.map(station => station.tokens);
        clock.pass(15_000);
        ring.forEach((station, index) => expect(station.tokens).toBeGreaterThan(tokens[index]! + 5));
    }
});

it('leaves no token unused that may be the last for us: it has missed the first one behind a broken echo', () => {
    const { bus, clock, ours } = play({ managers: [2, 9], adapter: { echoes: true, garble: echo => echo.subarray(0, -1) } });
    while (!ours.outcome) clock.pass(10);
    const joined = bus.log.findIndex(({ from }) => from === 'ours');
    // Counted from our first frame: two of station 2 follow, then we speak again. The first token
    // was missed behind the broken echo, so its repetition has to be used at once.
    expect(bus.log.slice(joined, joined + 4).map(({ from }) => from)).toEqual(['ours', 2, 2, 'ours']);
});

it('takes no echo for a second station with its address that comes after the frame of another', () => {
    const { clock, ours, ring } = plugInLate([9], { holdsMs: 15, echoes: true }, 9600);
    for (let id = 0; id < 100; id++) {
        ring[0]!.queue({ npdu: readProperty(id), to: OURS, expectsReply: true });
        clock.pass(1000);
    }
    // The second value guards the first: unless more than 50 requests of station 9 really came in,
    // the outcome would say little about echoes that come behind them.
    expect([ours.outcome, ours.received.length > 50]).toEqual(['joined', true]);
});

it('takes no echo, noise, power cut or standstill for a second station with its address', () => {
    const playWith = (seed: number) => {
        const upTo = drawFrom(seed);
        const garble = (echo: Uint8Array) => {
            const at = upTo(echo.length - 1);
            // An echo comes back whole, with one octet replaced, or with one octet missing, each
            // about a third of the time. A replaced octet may by chance be the same as before.
            const kinds = [
                echo,
                echo.map((octet, index) => (index === at ? upTo(255) : octet)),
                echo.filter((_, index) => index !== at),
            ];
            return kinds[upTo(2)]!;
        };
        const adapter = { echoes: true, garble, holdsMs: 1 };
        const { bus, clock, ours, ring } = plugInLate([2, 9, 20], adapter, [9600, 38_400][upTo(1)]);
        const troubles = [
            () =>
                bus.send(
                    'noise',
                    Uint8Array.from({ length: 40 }, () => (upTo(3) ? upTo(255) : 0x55)),
                ),
            () => ours.stall(upTo(2000)),
            () => {
                ring.forEach(station => station.pullOut());
                clock.pass(upTo(8000));
                ring.forEach(station => station.plugIn());
            },
        ];
        // A draw of 0, about once in 501 steps, makes the process stand still for up to 60 ms; any
        // other draw ends the expression at once.
        ours.onStep = () => void (upTo(500) || clock.pass(upTo(60)));
        for (let id = 0; id < 250; id++) {
            adapter.holdsMs = 1 + upTo(15);
            ours.send(readProperty(id), [2, 9, 77][id % 3]!);
            ring[id % 3]!.queue({ npdu: readProperty(id), to: OURS, expectsReply: true });
            // One round in ten brings one of the three troubles. The other rounds leave time to
            // recover.
            if (upTo(9) === 0) troubles[upTo(2)]!();
            clock.pass(500);
        }
        expect(ours.outcome).toBe('joined');
        expect(ours.left.length).toBeGreaterThan(20);
    };
    // With a fixed seed, the same ten plays run each time.
    fc.assert(fc.property(fc.integer({ min: 1, max: 1_000_000 }), playWith), { seed: 1, numRuns: 10, endOnFailure: true });
});

/**
 * These are the frames after which station 9 may speak: a token, a poll or a request. What is sent
 * a little later meets its reply.
 */
const isFor9 = ([, , type, to]: Uint8Array) => to === 9 && type !== frameTypes.dataNotExpectingReply;

// Each row gives a listener on the bus that plays the second controller, and what should be
// reported meanwhile. Octet 4 is the source and octet 2 the type, so 9 and 6 together mean an
// answer of station 9. The rows with an empty list disturb only some of the frames, which must not
// be enough to name an address.
it.each<[string, (bus: Bus) => (octets: Uint8Array) => void, number[]]>([
    ['answer each question twice', bus => octets => void (octets[4] === 9 && octets[2] === 6 && bus.send('site', octets)), [9]],
    [
        'garble each other',
        bus => octets => void (isFor9(octets) && bus.clock.at(bus.clock.now() + 3, () => bus.send('noise', Buffer.alloc(10)))),
        [9],
    ],
    [
        'are not there, and one that is alone seems to answer twice now and then',
        bus => {
            let heard = 0;
            // The counter stands behind the other conditions, so only answers of station 9 are
            // counted and every tenth of them is doubled.
            return octets => void (octets[4] === 9 && octets[2] === 6 && ++heard % 10 === 0 && bus.send('site', octets));
        },
        [],
    ],
    [
        'are not there, and one that is alone is garbled now and then',
        bus => {
            let heard = 0;
            const isMeant = (octets: Uint8Array) => isFor9(octets) && ++heard % 4 === 0;
            return octets =>
                void (isMeant(octets) && bus.clock.at(bus.clock.now() + 3, () => bus.send('noise', Buffer.alloc(10))));
        },
        [],
    ],
    [
        'are not there, on a noisy bus',
        bus => {
            let heard = 0;
            return () => void (++heard % 7 === 0 && bus.clock.at(bus.clock.now() + 3, () => bus.send('noise', Buffer.alloc(10))));
        },
        [],
    ],
])('knows the address that two controllers share, for as long as they do: they %s', (_, twin, shared) => {
    const { bus, clock, ours, ring } = play({ managers: [2, 9, 20] });
    for (const station of ring)
        station.traits.receive = (npdu, to) => station.queue({ npdu: answer(npdu[4]!), to, expectsReply: false });
    clock.pass(15_000);
    const sharedAfter = (questions: number) => {
        for (let id = 0; id < questions; id++) {
            // IDs above 255 do no harm: `Buffer.from` keeps their lowest eight bits, so 256
            // becomes 0. Station 9 is asked by us and by station 2, so there are exchanges between
            // others to judge as well.
            ours.send(readProperty(id), [2, 9, 20][id % 3]!);
            ring[0]!.queue({ npdu: readProperty(id), to: 9, expectsReply: true });
            clock.pass(100);
        }
        return ours.line.status(clock.now()).observedSourceMacs.shared;
    };
    const mend = bus.plug('site', { hear: twin(bus) });
    expect(sharedAfter(900)).toEqual(shared);
    mend();
    // The address is reported only as long as it is shared: 90 rounds, or 9 s, have to be enough
    // to clear it.
    expect(sharedAfter(90)).toEqual([]);
});

it('takes no broken echo for the answer of two controllers with one address', () => {
    const { clock, ours } = play({ managers: [2, 9], adapter: { echoes: true, garble: echo => echo.subarray(1) } });
    clock.pass(30_000);
    expect(ours.line.status(clock.now()).observedSourceMacs.shared).toEqual([]);
});

it('speaks before its token is taken back, though its adapter hands over the end of a frame late', () => {
    const upTo = drawFrom(1);
    const traits = {
        patienceMs: 20,
        // A getter, so that each reading draws a new delay between 1 and 5 ms.
        get delayMs() {
            return 1 + upTo(4000) / 1000;
        },
    };
    const played = play({ baudRate: 9600, managers: [2, 9, 20], traits, adapter: { emptiesEvery: 16 } });
    const { bus, clock, ours } = played;
    clock.pass(20_000);
    bus.log.length = 0;
    ours.onStep = () => clock.pass(upTo(400) / 1000);
    clock.pass(60_000);
    expect(faults(played)).toEqual([]);
    // Over 500 frames in a minute show that we used our turns; without them, the absence of faults
    // would mean nothing.
    expect(bus.log.filter(({ from }) => from === 'ours').length).toBeGreaterThan(500);
});

/** It says something in its turn, and then nothing more. */
const keepToken = (bus: Bus, { address }: PlayedManager) =>
    void bus.send(
        address,
        encodeFrame({ type: frameTypes.dataNotExpectingReply, source: address, destination: 255, data: whoIs }),
    );

// The last column is whom we should name. Only the station that begins its turn and then says
// nothing more counts; one that is gone or never takes the token was never heard in its turn, so
// the giver is the one to go on.
it.each<[string, Trouble, number[]]>([
    ['keeps the token', ({ bus, ring }) => Object.assign(ring[1]!, { passToken: () => keepToken(bus, ring[1]!) }), [9]],
    ['is switched off', ({ ring }) => ring[1]!.pullOut(), []],
    ['takes no token any more', ({ ring }) => Object.assign(ring[1]!, { useToken: () => undefined }), []],
    ['is the only one left', ({ ring }) => [ring[0]!, ring[2]!].forEach(station => station.pullOut()), []],
    [
        'seems to, while our cable is off',
        ({ bus, clock, ours }) => {
            for (let at = clock.now(), end = at + 60_000; at < end; at += 1700) {
                clock.at(at, () => ours.plugInto(new Bus(clock, BAUD_RATE)));
                // The cable is off for 600 ms, longer than the 400 ms that `KeptTokens` takes for
                // a lost token. The silence alone is therefore no proof against a station.
                clock.at(at + 600, () => ours.plugInto(bus));
            }
        },
        [],
    ],
    [
        'is disturbed by noise',
        ({ bus, clock }) => {
            for (let ms = 0; ms < 60_000; ms += 307) clock.at(clock.now() + ms, () => bus.send('noise', Buffer.alloc(12, 0x55)));
        },
        [],
    ],
])('names the station that leaves the trunk silent, for as long as it does: one that %s', (_, disturb, named) => {
    const played = play({ managers: [2, 9, 20] });
    const { clock, ours, ring } = played;
    const keepingToken = () => ours.line.status(clock.now()).observedSourceMacs.keepingToken;
    clock.pass(15_000);
    disturb(played);
    // A station is named after five such silences within a minute, so 20 s must be enough for them
    // to happen.
    clock.pass(20_000);
    expect(keepingToken()).toEqual(named);
    // Takes back the override of the first case; where there is none, `deleteProperty` simply has
    // nothing to do. After 61 s the old silences are more than a minute ago and no longer count.
    Reflect.deleteProperty(ring[1]!, 'passToken');
    clock.pass(61_000);
    expect(keepingToken()).toEqual([]);
});

it('tells how many frames were broken lately, and how many at all', () => {
    const { bus, clock, ours } = play({ managers: [2, 9] });
    clock.pass(15_000);
    // A token from 2 to 9 whose header checksum is 0 where `headerCrc` gives 4. It is one broken
    // frame and no more.
    bus.send('noise', Buffer.from('55ff000902000000', 'hex'));
    const broken = () => {
        const { recvInvalidFrame, recvInvalidFrameLately } = ours.line.status(clock.now()).stats;
        return [recvInvalidFrameLately, recvInvalidFrame];
    };
    clock.pass(1000);
    expect(broken()).toEqual([1, 1]);
    // With 61 s gone since the noise, the frame has left the count of the last minute, but stays
    // in the total.
    clock.pass(60_000);
    expect(broken()).toEqual([0, 1]);
});
