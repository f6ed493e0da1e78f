/*
 * Tests the MS/TP link by itself: `MSTPThread` here and the MSTPLine.js process it starts, on a
 * pseudo-terminal joined to a played bus. `play` sets up the ring of managers, waits until the
 * token goes round and hands back an unconnected thread, so each test decides when to `connect`.
 * Outgoing messages pass from the thread to the process and wait there for the token; what comes
 * back is fetched by polling, while `lost` and `requestLeft` report events. The last test judges
 * the recorded frames for any sent out of turn.
 */
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { MSTPThread } from '../../src/Platform/MSTPThread';
import { Needs } from '../Machine';
import { Bus } from '../bus/Bus';
import { goFirst, RealClock } from '../bus/Clock';
import { judge } from '../bus/Judge';
import { PATIENT_MS, PlayedManager, type ManagerTraits } from '../bus/PlayedManager';
import { PtyAdapter } from '../bus/Pty';

const OURS = 4;
const HIGHEST = 12;
/** Half a minute. With the variable it runs on for as many as wanted. */
const STOPS = Number(process.env.MSTP_STOPS ?? 350);
const readProperty = Buffer.from([1, 4, 0, 5, 7, 12, 12, 0, 0, 0, 1, 25, 85]);
const answer = Buffer.from([1, 0, 0x30, 7, 12, 12, 0, 0, 0, 1, 25, 85, 0x3e, 0x44, 0, 0, 0, 0, 0x3f]);

/** The link on a pseudo-terminal, with a process of its own as in the program. */
async function play(managers: number[], baudRate = 38400, traits: ManagerTraits = { patienceMs: PATIENT_MS }) {
    Needs('serial port that a program can play');
    const clock = new RealClock();
    const bus = new Bus(clock, baudRate);
    const ring = managers.map(address => new PlayedManager(bus, address, { maxMaster: HIGHEST, ...traits }));
    const adapter = new PtyAdapter(bus).plugIn();
    await vi.waitUntil(() => ring.every(({ tokens }) => tokens > 1));
    const thread = new MSTPThread(() => join('dist', 'MSTPLine.js'));
    const lost = vi.fn();
    const requestLeft = vi.fn();
    thread.Listen({ lost, requestLeft });
    // The link is released first, while its port still exists, and then the stations and the
    // adapter go.
    onTestFinished(async () => {
        await thread.Configure(false, '', 0, 0, 0);
        ring.forEach(station => station.pullOut());
        adapter.remove();
    });
    const connect = (port = adapter.path) => thread.Configure(true, port, baudRate, OURS, HIGHEST);
    return { clock, bus, ring, adapter, thread, lost, requestLeft, connect };
}

function statusOf(thread: MSTPThread) {
    const area = Buffer.alloc(4096);
    return JSON.parse(area.toString('utf8', 0, thread.GetStatus(area, area.length)));
}

/**
 * Gives 0 when nothing has come, which lets `vi.waitUntil` poll it until a message is there. The
 * buffers are new on each call, so an earlier message isn't overwritten.
 */
function receive(thread: MSTPThread) {
    const [message, source, destination] = [Buffer.alloc(1497), Buffer.alloc(16), Buffer.alloc(16)];
    const [one, other, type] = [Buffer.alloc(1), Buffer.alloc(1), Buffer.alloc(1)];
    const length = thread.RecvMessage(message, message.length, source, one, destination, other, 16, type);
    return length && { from: source[0], to: destination[0], npdu: message.subarray(0, length) };
}

it.each([9600, 76800])('joins, asks and is answered at %i baud, and leaves the port free', async baudRate => {
    const { ring, adapter, thread, requestLeft, connect } = await play([2, 9], baudRate);
    ring[1]!.traits.receive = (_, to) => ring[1]!.queue({ npdu: answer, to, expectsReply: false });
    thread.KeepRawFrames(true);
    expect(receive(thread)).toBe(0);
    // Not connected yet, so nothing is taken and 0 comes back. After joining, the same call
    // returns the full length.
    expect(thread.SendMessage(readProperty, readProperty.length, Buffer.of(9))).toBe(0);
    expect(await connect()).toBe(true);

    const ask = () => thread.SendMessage(readProperty, readProperty.length, Buffer.of(9));
    expect(ask()).toBe(readProperty.length);
    // Asked at once, `hasLeft` must be false, since a request waits for the token; it is asked
    // again further down.
    const hasLeft = thread.NoteGiven();
    expect(hasLeft()).toBe(false);
    // On a busy machine a frame may be lost, as on any bus.
    const asking = setInterval(ask, 2000);
    onTestFinished(() => clearInterval(asking));
    // Turned down whole with 0 rather than cut short: an MS/TP frame of standard length carries at
    // most 501 octets.
    expect(thread.SendMessage(Buffer.alloc(502), 502, Buffer.of(9))).toBe(0);
    thread.SendMessage(answer, answer.length, Buffer.of(OURS));
    expect(receive(thread)).toEqual({ from: OURS, to: OURS, npdu: answer });
    expect(await vi.waitUntil(() => receive(thread))).toEqual({ from: 9, to: OURS, npdu: answer });
    expect(requestLeft).toHaveBeenCalledWith({ mac: 9, invokeId: 7, station: { network: 0, address: '' } });

    await vi.waitUntil(hasLeft);
    const isWithdrawn = thread.Withdraw({ mac: 9, invokeId: 7, station: { network: 0, address: '' } });
    expect(isWithdrawn()).toBe(false);
    await vi.waitUntil(isWithdrawn);
    await vi.waitUntil(() => statusOf(thread).stats.recvAPDU > 0);
    expect(statusOf(thread)).toMatchObject({ 'serial.ISOpen': 1, observedSourceMacs: { list: [2, 9] } });
    const [frame, direction, time] = [Buffer.alloc(1024), Buffer.alloc(1), new Float64Array(1)];
    const times: number[] = [];
    // Reads until no kept frame is left. The times are then compared with a sorted copy, as
    // sorting in place would make the comparison pass whatever the order.
    while (thread.RecvRawFrame(frame, 1024, direction, time) > 0) times.push(time[0]!);
    expect(times.length).toBeGreaterThan(5);
    expect(times).toEqual(times.toSorted((a, b) => a - b));
    expect(Math.abs(times.at(-1)! - Date.now())).toBeLessThan(60_000);

    expect(await thread.Configure(false, '', 0, 0, 0)).toBe(true);
    expect(adapter.holders).toEqual([]);
});

it('tells why it could not join, and frees the port each time', async () => {
    const { bus, ring, adapter, thread, lost, connect } = await play([OURS, 9]);
    // Array elements are evaluated in order, so the error is read after the attempt has ended and
    // belongs to that attempt.
    const refusal = async (port?: string) => [await connect(port), thread.GetLastConfigureError()];
    expect(await refusal('/dev/ttyUSB99')).toEqual([false, -1]);
    expect(await refusal()).toEqual([false, -7]);
    expect(statusOf(thread)).toMatchObject({ 'serial.ISOpen': 0, observedSourceMacs: { list: [OURS, 9] } });
    ring.forEach(station => station.pullOut());
    // With the stations gone, just noise is on the line, which gets a code of its own; without the
    // noise the same join succeeds.
    const noise = setInterval(() => bus.send('noise', Buffer.from('00f8e080fc', 'hex')), 200);
    onTestFinished(() => clearInterval(noise));
    expect(await refusal()).toEqual([false, -8]);
    clearInterval(noise);

    expect(await connect()).toBe(true);
    const second = new MSTPThread(() => join('dist', 'MSTPLine.js'));
    expect(await second.Configure(true, adapter.path, 38400, 5, HIGHEST)).toBe(false);
    expect(second.GetLastConfigureError()).toBe(-2);

    // As when the cable is plugged in after the connect.
    ring.forEach(station => station.plugIn());
    await vi.waitUntil(() => lost.mock.calls.length === 1);
    expect(thread.GetLastConfigureError()).toBe(-7);
    expect(statusOf(thread)).toMatchObject({ 'serial.ISOpen': 0, observedSourceMacs: { list: [OURS, 9] } });
    expect(adapter.holders).toEqual([]);
});

it('tells of an adapter that is pulled out, and of a process that dies; a release ends a join', async () => {
    const { adapter, thread, lost, connect } = await play([2, 9]);
    // Not awaited, so that the release comes in the middle of the join, which then has to end with
    // false rather than hang.
    const joining = connect();
    expect(await thread.Configure(false, '', 0, 0, 0)).toBe(true);
    expect(await joining).toBe(false);

    expect(await connect()).toBe(true);
    adapter.holders.forEach(pid => process.kill(pid, 'SIGKILL'));
    // The calls are never cleared, so a count of 1 also shows that the release asked for above
    // wasn't reported as a loss.
    await vi.waitUntil(() => lost.mock.calls.length === 1);
    expect(await connect()).toBe(true);
    adapter.pullOut();
    await vi.waitUntil(() => lost.mock.calls.length === 2);
    expect(await connect()).toBe(false);
});

// A system with much else to do hands octets over late, which looks like a fault of the line: then it is judged again.
const again = { retry: 2 };

it.each([9600, 38400])(
    'speaks only in its turn at %i baud, though its process is stopped at any moment',
    again,
    async baudRate => {
        goFirst(); // with all that it starts from now on: these tests come last
        const { clock, bus, ring, adapter, thread, requestLeft, connect } = await play([2, 9], baudRate, { pollEvery: 10 });
        // 119 octets of ten bits take about 124 ms at 9600 baud and 31 ms at 38400, so a stop can
        // fall in the middle of an answer.
        const longAnswer = Buffer.concat([answer, Buffer.alloc(100)]);
        for (const station of ring)
            station.traits.receive = (_, to) => station.queue({ npdu: longAnswer, to, expectsReply: false });
        expect(await connect()).toBe(true);
        const [line] = adapter.holders;
        let asked = 0;
        const ask = () => thread.SendMessage(readProperty, readProperty.length, Buffer.of([2, 9][asked++ % 2]!));
        const asking = setInterval(ask, baudRate > 9600 ? 30 : 120);
        onTestFinished(() => clearInterval(asking));
        bus.log.length = 0;
        requestLeft.mockClear();
        // A round takes about 82 ms on average, 42.5 running and 40 stopped, so 350 rounds make
        // the half minute.
        for (let stops = 0; stops < STOPS; stops++) {
            await wait(5 + Math.random() * 75);
            process.kill(line!, 'SIGSTOP');
            await wait(20 + Math.random() * 40);
            process.kill(line!, 'SIGCONT');
        }
        // A station that keeps silent commits no fault, so enough requests must have left: more
        // than 35 with 350 stops.
        expect(requestLeft.mock.calls.length).toBeGreaterThan(STOPS / 10);
        // Faults at moments when the test's own clock stalled are left out, since the recorded
        // timing can't be relied on there.
        const faults = judge(bus.log, OURS, baudRate).outOfTurn.filter(({ at }) => !clock.hasStalled(at));
        expect(faults.map(({ text }) => text)).toEqual([]);
    },
);
