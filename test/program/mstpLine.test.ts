import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { MSTPThread } from '../../src/Platform/MSTPThread';
import { Needs } from '../Machine';
import { Bus } from '../bus/Bus';
import { RealClock } from '../bus/Clock';
import { PATIENT_MS, PlayedManager } from '../bus/PlayedManager';
import { PtyAdapter } from '../bus/Pty';

const OURS = 4;
const HIGHEST = 12;
const readProperty = Buffer.from([1, 4, 0, 5, 7, 12, 12, 0, 0, 0, 1, 25, 85]);
const answer = Buffer.from([1, 0, 0x30, 7, 12, 12, 0, 0, 0, 1, 25, 85, 0x3e, 0x44, 0, 0, 0, 0, 0x3f]);

/** The link on a pseudo-terminal, with a process of its own as in the program. */
async function play(managers: number[], baudRate = 38400) {
    Needs('serial port that a program can play (socat)');
    const bus = new Bus(new RealClock(), baudRate);
    const ring = managers.map(address => new PlayedManager(bus, address, { maxMaster: HIGHEST, patienceMs: PATIENT_MS }));
    const adapter = await new PtyAdapter(bus).plugIn();
    await vi.waitUntil(() => ring.every(({ tokens }) => tokens > 1));
    const thread = new MSTPThread(() => join('dist', 'MSTPLine.js'));
    const lost = vi.fn();
    const requestLeft = vi.fn();
    thread.Listen({ lost, requestLeft });
    onTestFinished(async () => {
        await thread.Configure(false, '', 0, 0, 0);
        ring.forEach(station => station.pullOut());
        await adapter.remove();
    });
    const connect = (port = adapter.path) => thread.Configure(true, port, baudRate, OURS, HIGHEST);
    return { bus, ring, adapter, thread, lost, requestLeft, connect };
}

function statusOf(thread: MSTPThread) {
    const area = Buffer.alloc(4096);
    return JSON.parse(area.toString('utf8', 0, thread.GetStatus(area, area.length)));
}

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
    expect(thread.SendMessage(readProperty, readProperty.length, Buffer.of(9))).toBe(0);
    expect(await connect()).toBe(true);

    const ask = () => thread.SendMessage(readProperty, readProperty.length, Buffer.of(9));
    expect(ask()).toBe(readProperty.length);
    // On a busy machine a frame may be lost, as on any bus.
    const asking = setInterval(ask, 2000);
    onTestFinished(() => clearInterval(asking));
    expect(thread.SendMessage(Buffer.alloc(502), 502, Buffer.of(9))).toBe(0);
    thread.SendMessage(answer, answer.length, Buffer.of(OURS));
    expect(receive(thread)).toEqual({ from: OURS, to: OURS, npdu: answer });
    expect(await vi.waitUntil(() => receive(thread))).toEqual({ from: 9, to: OURS, npdu: answer });
    expect(requestLeft).toHaveBeenCalledWith({ mac: 9, invokeId: 7, station: { network: 0, address: '' } });

    await vi.waitUntil(() => statusOf(thread).stats.recvAPDU > 0);
    expect(statusOf(thread)).toMatchObject({ 'serial.ISOpen': 1, observedSourceMacs: { list: [2, 9] } });
    const [frame, direction, time] = [Buffer.alloc(1024), Buffer.alloc(1), new Float64Array(1)];
    const times: number[] = [];
    while (thread.RecvRawFrame(frame, 1024, direction, time) > 0) times.push(time[0]!);
    expect(times.length).toBeGreaterThan(5);
    expect(times).toEqual(times.toSorted((a, b) => a - b));
    expect(Math.abs(times.at(-1)! - Date.now())).toBeLessThan(60_000);

    expect(await thread.Configure(false, '', 0, 0, 0)).toBe(true);
    expect(adapter.holders).toEqual([]);
});

it('tells why it could not join, and frees the port each time', async () => {
    const { bus, ring, adapter, thread, connect } = await play([OURS, 9]);
    const refusal = async (port?: string) => [await connect(port), thread.GetLastConfigureError()];
    expect(await refusal('/dev/ttyUSB99')).toEqual([false, -1]);
    expect(await refusal()).toEqual([false, -7]);
    expect(statusOf(thread)).toMatchObject({ 'serial.ISOpen': 0, observedSourceMacs: { list: [OURS, 9] } });
    ring.forEach(station => station.pullOut());
    const noise = setInterval(() => bus.send('noise', Buffer.from('00f8e080fc', 'hex')), 200);
    onTestFinished(() => clearInterval(noise));
    expect(await refusal()).toEqual([false, -8]);
    clearInterval(noise);

    expect(await connect()).toBe(true);
    const second = new MSTPThread(() => join('dist', 'MSTPLine.js'));
    expect(await second.Configure(true, adapter.path, 38400, 5, HIGHEST)).toBe(false);
    expect(second.GetLastConfigureError()).toBe(-2);
});

it('tells of an adapter that is pulled out, and of a process that dies; a release ends a join', async () => {
    const { adapter, thread, lost, connect } = await play([2, 9]);
    const joining = connect();
    expect(await thread.Configure(false, '', 0, 0, 0)).toBe(true);
    expect(await joining).toBe(false);

    expect(await connect()).toBe(true);
    adapter.holders.forEach(pid => process.kill(pid, 'SIGKILL'));
    await vi.waitUntil(() => lost.mock.calls.length === 1);
    expect(await connect()).toBe(true);
    await adapter.pullOut();
    await vi.waitUntil(() => lost.mock.calls.length === 2);
    expect(await connect()).toBe(false);
});
