/*
 * Runs CBACnetMSTP against a played thread, so that no serial port is needed. Each test gets its
 * link and fakes from create, changes the status or pushes raw frames, moves the faked intervals
 * on by hand, and looks at what reached the user, the reports and the thread. The status objects
 * are changed in place, because the fake reads them anew at each call. The tests that record write
 * to one and the same capture file, so they disconnect before they end.
 */
import { statSync, truncateSync } from 'node:fs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { RunTool } from '../../../../test/Machine';
import { Bus } from '../../../../test/bus/Bus';
import { VirtualClock } from '../../../../test/bus/Clock';
import { OurEnd } from '../../../../test/bus/OurEnd';
import { PlayedManager } from '../../../../test/bus/PlayedManager';
import { appPaths } from '../../../Common/Host/Paths';
import type { MSTPThread } from '../../../Platform/MSTPThread';
import { CBACnetMSTP } from './BACnetMSTP';

const NO_TOKEN = 'has not taken token ownership yet';
const TOKEN = 'now gets the token';

/**
 * Taken from the thread's own signature, so that the fake follows when that changes.
 */
type Listener = Parameters<MSTPThread['Listen']>[0];

/**
 * Spread into a new object for each connect, so that no test can see what another has changed.
 */
const block = { enabled: true, port: '/dev/ttyUSB0', baudRate: 38400, MSTPAddress: 4, maxMaster: 127 };
const status = {
    stats: { sentFrames: 7, recvInvalidFrame: 2 },
    runningVariables: { hasToken: 1 },
    observedSourceMacs: { count: 2, list: [4, 9] },
};

/**
 * The code is what the thread names as its last configure error; with 0 the line is joined, with
 * others Configure answers false. isFree is the answer when the port is to be released, and known
 * is the status the thread tells.
 */
function create({ code = 0, known = status as object, isFree = true } = {}) {
    let listener: Listener = {};
    const messenger = { StatsSet: vi.fn(), StatsIncrement: vi.fn(), SendBACnetMessageQueue: vi.fn() };
    const frames: { octets: Uint8Array; at: number }[] = [];
    const thread = {
        GetVersion: () => '1',
        Configure: vi.fn(async (enabled: boolean) => (enabled ? code === 0 : isFree)),
        GetLastConfigureError: () => code,
        Listen: (given: Listener) => void (listener = given),
        KeepRawFrames: vi.fn(),
        SendMessage: vi.fn(() => 9),
        RecvMessage: vi.fn(() => 0),
        // Hands out one frame per call: the octets go into the caller's area, the time into the
        // first element, and the length is the answer. 0 means that none is left.
        RecvRawFrame(area: Uint8Array, _size: number, _direction: Uint8Array, time: Float64Array) {
            const next = frames.shift();
            if (!next) return 0;
            area.set(next.octets);
            time[0] = next.at;
            return next.octets.length;
        },
        // Serialised at each call, so a change that a test makes to known shows the next time the
        // link asks. The answer is the number of octets written.
        GetStatus: (area: Uint8Array) => Buffer.from(JSON.stringify(known)).copy(area),
        ResetObservedMacMap: () => true,
        Withdraw: () => () => true,
        NoteGiven: () => () => true,
    };
    const reports = {
        frameWaiting: vi.fn(),
        requestLeft: vi.fn(),
        answersLost: vi.fn(),
        linkLost: vi.fn(),
        linkInterrupted: vi.fn(),
        linkResumed: vi.fn(),
        linkMoved: vi.fn(),
        turnsChanged: vi.fn(),
        connectRefused: vi.fn(),
    };
    // ttyUSB1 is missing, which the refusal of an absent port relies on; ttyUSB2 serves as the
    // other trunk further down.
    const serialPortService = { listPorts: async () => [{ path: '/dev/ttyUSB0' }, { path: '/dev/ttyUSB2' }] };
    const link = new CBACnetMSTP({ messenger, thread, serialPortService });
    link.ReportTo(reports);
    // The texts for the user in the order they were sent, warnings and good news alike.
    const told = () => messenger.SendBACnetMessageQueue.mock.calls.map(([{ parameters }]) => parameters.parameters.message);
    // The listener is handed out through a function, as the variable gets a new value when the
    // link registers; a plain value would remain the empty object.
    return { link, thread, messenger, reports, frames, told, listener: () => listener };
}

// Only intervals are faked. Promises and setTimeout go on as usual, so a connect can be awaited
// without moving the clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }));
afterEach(() => void vi.useRealTimers());

// The first case has a valid rate as a string, so the type counts as well as the number. 3 is
// within the range for maxMaster but lies below our own address 4.
it.each([
    ['a rate that MS/TP has not', { baudRate: '38400' }, 'Invalid baud rate. Baud rate 38400'],
    ['a subordinate address', { MSTPAddress: 128 }, 'MSTP address 128 must be a whole number from 0 to 127 (128 to 254'],
    ['no highest address', { maxMaster: undefined }, 'Missing or invalid maxMaster parameter'],
    ['a highest address beyond the managers', { maxMaster: 128 }, 'maxMaster 128 must be a whole number from 0 to 127.'],
    ['a highest address below ours', { maxMaster: 3 }, 'maxMaster 3 must not be lower than the MSTP address 4.'],
    ['a port that is not there', { port: '/dev/ttyUSB1' }, "COM port '/dev/ttyUSB1' does not exist or is unavailable"],
])('refuses %s before the port is opened', async (_, change, sentence) => {
    const { link, thread } = create();
    await expect(link.Connect({ ...block, ...change })).rejects.toThrow(sentence);
    // These are judged by the settings and the list of ports alone, so the thread must not have
    // been touched.
    expect(thread.Configure).not.toHaveBeenCalled();
});

// Configure answers false for each of these, and the code then picks the sentence. The addresses 4
// and 9 come from the observed ones in the status, and 99 stands for a code without a sentence of
// its own.
it.each([
    [-1, 'The port was not found. MSTP has been auto-disabled.'],
    [-2, 'Another program may be using it'],
    [-5, 'baud rate 38400, 8 data bits'],
    [-7, 'has the MAC address 4. Addresses heard: 4, 9. Choose a free one.'],
    [-8, 'no valid frame at 38400 baud'],
    [99, 'Please check your port and settings.'],
])('says why the line was not joined: %i', async (code, sentence) => {
    const { link, told } = create({ code });
    await expect(link.Connect({ ...block })).rejects.toThrow(sentence);
    expect(link.IsConnected()).toBe(false);
    // The connection manager tells the user: once is enough.
    expect(told()).toEqual([]);
});

it('mirrors the status, warns until somebody passes us the token, and tells of a lost port', async () => {
    const known = { ...status, runningVariables: { hasToken: 0 } };
    const { link, messenger, told, reports, listener } = create({ known });
    // Nothing leaves before the connect: the answer is 0, although the fake thread would have
    // answered 9.
    expect(link.SendMessage(Buffer.alloc(9), 9, Buffer.of(9), 1, 1, false)).toBe(0);
    expect(await link.Connect({ ...block })).toBe(true);
    // Again when we drop out of the ring, and scans wait as long.
    for (let loss = 1; loss <= 2; loss++) {
        vi.advanceTimersByTime(5000);
        // The first loss of the token gives messages 1 and 2, the second gives 3 and 4: a warning,
        // then the good news.
        expect([told().length, told().at(-1), link.GetGap()]).toEqual([loss * 2 - 1, expect.stringContaining(NO_TOKEN), 'long']);
        known.runningVariables.hasToken = 1;
        vi.advanceTimersByTime(5000);
        expect([told().length, told().at(-1), link.GetGap()]).toEqual([loss * 2, expect.stringContaining(TOKEN), undefined]);
        known.runningVariables.hasToken = 0;
    }
    const names = messenger.SendBACnetMessageQueue.mock.calls.map(([{ parameters }]) => parameters.name);
    expect(new Set(names).size).toBe(1); // the second takes the place of the first
    expect(messenger.StatsSet).toHaveBeenCalledWith(['MSTP', 'Messages', 'Sent'], 7);
    // A counter that the status doesn't give is mirrored as 0.
    expect(messenger.StatsSet).toHaveBeenCalledWith(['MSTP', 'APDU', 'Recv'], 0);
    expect(link.GetOwnConnectionString()).toEqual(Uint8Array.of(4));

    listener().lost?.('EIO');
    expect(reports.linkLost).toHaveBeenCalledOnce();
    expect(link.IsConnected()).toBe(false);
    // Forgets the earlier calls, so that any call below would come from an interval that outlived
    // the link.
    messenger.StatsSet.mockClear();
    vi.advanceTimersByTime(5000);
    expect(messenger.StatsSet).not.toHaveBeenCalled();
});

type Counters = { recvFrames: number; recvBytes: number; sentFrameToken: number };

// Each play is called once per simulated second. It changes the counters in place and answers
// whether we hold the token and whether we are alone. The list has the problems expected in their
// order, with undefined where one is over.
it.each<[string, (counters: Counters, second: number) => [hasToken: number, isAlone?: boolean], (RegExp | undefined)[]]>([
    [
        'is left out of the ring, and let in again',
        (counters, second) => {
            // Others are heard all the time, but from second 10 to 90 the token doesn't come to
            // us.
            counters.recvFrames++;
            if (second < 10 || second > 90) counters.sentFrameToken++;
            return [Number(second < 10 || second > 90)];
        },
        [/waits to be let in again/, /Try a lower MAC address/, undefined],
    ],
    [
        'is plugged in late at another baud rate',
        (counters, second) => {
            // Octets come in from second 5 on while recvFrames stays at 0: there is traffic, but
            // none of it can be read.
            counters.recvBytes += second < 5 ? 0 : 100;
            return [Number(second < 10), true];
        },
        [/no valid frame at 38400 baud. Check the baud rate and the polarity of A and B/],
    ],
    [
        'loses all others, and hears them again',
        (counters, second) => {
            // Frames are counted for the first 11 seconds, so others are known to exist before
            // they fall silent from second 11 to 49.
            const isAlone = second > 10 && second < 50;
            if (!isAlone) counters.recvFrames++;
            return [1, isAlone];
        },
        [/No other station is heard/, undefined],
    ],
    ['has met only subordinates, of which one is silent', () => [1, true], []],
])('tells why the trunk is of no use: it %s', async (_, play, problems) => {
    const counters = { recvFrames: 0, recvBytes: 0, sentFrameToken: 0 };
    const known = { stats: counters, runningVariables: { hasToken: 1, SoleMaster: 0 } };
    const { link, reports, told, listener } = create({ known });
    for (let second = 0; second < 100; second++) {
        const [hasToken, isAlone = false] = play(counters, second);
        known.runningVariables = { hasToken, SoleMaster: Number(isAlone) };
        // Second 0 is the connect itself, so the link starts with the first status of the play.
        if (second === 0) await link.Connect({ ...block });
        else vi.advanceTimersByTime(1000);
        // Silence alone proves nothing: a request has to have left before nobody being heard
        // counts as a problem.
        listener().requestLeft?.({ mac: 9, invokeId: 1, station: { network: 0, address: '' } });
        // Requests still leave where nobody is heard: there are trunks with subordinates only.
        expect(link.GetGap()).toBe(hasToken ? undefined : 'long');
    }
    // turnsChanged is called with the sentence, or with no argument at all when the problem is
    // over, which shows as an empty list in the calls.
    const expected = problems.map(problem => [...(problem ? [expect.stringMatching(problem)] : [])]);
    expect(reports.turnsChanged.mock.calls).toEqual(expected);
    expect(told()).toHaveLength(problems.length);
});

it.each([
    ['had been warned before', 1],
    ['has only just lost its cable', 0],
])('warns after a new connect that nobody is heard, once a request has shown it, one who %s', async (_, warnings) => {
    // Frames have been heard on this trunk, which is what makes a later silence worth a warning.
    const known = { stats: { recvFrames: 9 }, runningVariables: { hasToken: 1, SoleMaster: 0 } };
    const { link, told, listener } = create({ known });
    const ask = () => {
        listener().requestLeft?.({ mac: 9, invokeId: 1, station: { network: 0, address: '' } });
        vi.advanceTimersByTime(5000);
    };
    await link.Connect({ ...block });
    known.runningVariables.SoleMaster = 1;
    vi.advanceTimersByTime(5000);
    if (warnings > 0) ask();
    expect(told()).toEqual(Array(warnings).fill(expect.stringContaining('No other station is heard')));
    await link.Connect({ ...block });
    vi.advanceTimersByTime(5000);
    // The new connect starts without a verdict: we are alone, but no request has left since.
    expect([told().length, link.HearsNobody()]).toEqual([warnings, false]);
    ask();
    expect([told().length, link.HearsNobody()]).toEqual([warnings + 1, true]);
    known.runningVariables.SoleMaster = 0;
    // The good news comes with the connect itself; no interval has to pass for it.
    await link.Connect({ ...block });
    expect(told().at(-1)).toContain('heard on the trunk again');

    // On another trunk there may be subordinates only.
    known.runningVariables.SoleMaster = 1;
    // What was heard belongs to the port: the same silence after the same request gives no verdict
    // on another one.
    await link.Connect({ ...block, port: '/dev/ttyUSB2' });
    ask();
    expect(link.HearsNobody()).toBe(false);
});

it('says which address is taken when that shows after the connect, and records how', async () => {
    const { link, thread, reports, frames, listener } = create({ code: -7 });
    // The connect succeeds in spite of the code -7, so that the taken address first shows through
    // lost.
    thread.Configure.mockResolvedValue(true);
    await link.Connect({ ...block, recordWiresharkLog: true });
    // Still waiting when the link is lost. That the list is empty afterwards shows that the frame
    // was fetched before the end.
    frames.push({ octets: Buffer.from('55ff00090400001c', 'hex'), at: 0 });
    listener().lost?.('taken');
    expect(reports.linkLost.mock.calls).toEqual([
        ['Another device on the bus has the MAC address 4. Addresses heard: 4, 9. Choose a free one.'],
    ]);
    expect([link.IsConnected(), frames]).toEqual([false, []]);
    await link.Disconnect(); // the capture is whole then, and the next test's has the same name
});

it('ends a connect at once that waits for the token, and frees the port', async () => {
    const { link, thread } = create();
    let answer: (hasJoined: boolean) => void = () => undefined;
    // Releasing the port succeeds at once, while joining hangs until the test calls answer.
    thread.Configure.mockImplementation(async enabled => !enabled || new Promise(resolve => (answer = resolve)));
    const connect = link.Connect({ ...block });
    // The ports are looked up asynchronously first, so the test waits until the connect is really
    // inside Configure.
    await vi.waitFor(() => expect(thread.Configure).toHaveBeenCalled());
    link.CancelConnect();
    expect(thread.Configure).toHaveBeenLastCalledWith(false, '', 0, 0, 0);
    // The join ends without success only after the cancel, and the error must speak of the cancel,
    // not of a code.
    answer(false);
    await expect(connect).rejects.toThrow('The connect was cancelled.');
    expect(link.IsConnected()).toBe(false);
});

it('names once in each connect who keeps others from being found', async () => {
    const observedSourceMacs = { ...status.observedSourceMacs, shared: [] as number[], keepingToken: [9] };
    const { link, messenger, told } = create({ known: { ...status, observedSourceMacs } });
    await link.Connect({ ...block });
    vi.advanceTimersByTime(5000);
    expect(told()).toEqual([expect.stringContaining('falls silent after the turn of the MAC address 9,')]);
    observedSourceMacs.keepingToken = [];
    observedSourceMacs.shared = [4, 7];
    vi.advanceTimersByTime(5000);
    // The address 9 was named already in this connect, so it adds no third message.
    observedSourceMacs.keepingToken = [9];
    vi.advanceTimersByTime(5000);
    expect(told().slice(1)).toEqual([expect.stringContaining('answer at the MAC address 4, 7.')]);
    const [[{ parameters }]] = messenger.SendBACnetMessageQueue.mock.calls as [[{ parameters: object }]];
    expect(parameters).toMatchObject({ parameters: { type: 'warning', action: { href: '#mstp-diagnostics' } } });
    await link.Connect({ ...block });
    // Both troubles are in the status at the new connect, so both are named once more: 2 + 2.
    expect(told()).toHaveLength(4);
});

it('tells that its cable may lead to another trunk when it was alone and has met others', async () => {
    const known = { ...status, runningVariables: { hasToken: 1, SoleMaster: 1 } };
    const { link, reports } = create({ known });
    await link.Connect({ ...block });
    vi.advanceTimersByTime(5000);
    expect(reports.linkMoved).not.toHaveBeenCalled();
    // Having been alone says nothing about the cable yet; it is the others turning up afterwards
    // that may mean another trunk.
    known.runningVariables.SoleMaster = 0;
    vi.advanceTimersByTime(5000);
    expect(reports.linkMoved).toHaveBeenCalledOnce();
});

it('stays connected when the port may still be held, holds up no other network, and tries again before the next connect', async () => {
    const { link, thread } = create({ isFree: false, known: { ...status, runningVariables: { hasToken: 0 } } });
    await link.Connect({ ...block });
    expect(link.GetGap()).toBe('long');
    await expect(link.Disconnect()).rejects.toThrow('the COM port may still be held');
    // The token is still missing, but once a disconnect was asked for, GetGap no longer says so,
    // or scans would go on waiting for this link.
    expect([link.IsConnected(), link.GetGap()]).toEqual([true, undefined]);
    await expect(link.Connect({ ...block })).rejects.toThrow('Could not release the existing MSTP connection');
    // From here on the port can be released, so the connect gets rid of the old connection first
    // and then joins.
    thread.Configure.mockImplementation(async () => true);
    expect(await link.Connect({ ...block })).toBe(true);
});

it('records what was on the bus, when it was there', async () => {
    const clock = new VirtualClock();
    const bus = new Bus(clock, 38400);
    for (const address of [2, 9]) new PlayedManager(bus, address, { maxMaster: 12 });
    // The two managers run on their own for a while before our end comes onto the bus.
    clock.pass(3000);
    const ours = new OurEnd(bus, { address: 4, maxMaster: 12 });
    clock.pass(5000);
    ours.send(Buffer.from('01040005070c0c000000011955', 'hex'), 9);
    clock.pass(500);

    const { link, frames } = create();
    await link.Connect({ ...block, recordWiresharkLog: true });
    // Moves the times of the virtual clock to a large epoch value, at which a loss of precision on
    // the way to the file would show.
    frames.push(...ours.kept.map(frame => ({ ...frame, at: 1_700_000_000_000 + frame.at })));
    // Copied now, because Disconnect empties the list into the capture.
    const times = frames.map(({ at }) => at);
    await link.Disconnect();

    const read = (...options: string[]) => RunTool('tshark', ['-r', appPaths.PATH_SESSION_MSTP_PCAP_FILE, ...options]).toString();
    const judged = read('-T', 'fields', '-e', 'frame.time_epoch').trimEnd().split('\n');
    // tshark tells seconds and the frames have milliseconds. The limit of 0.01 below is thus 10
    // microseconds.
    const offsets = judged.map((time, index) => Math.abs(Number(time) * 1000 - times[index]!));
    expect(offsets).toHaveLength(times.length);
    expect(Math.max(...offsets)).toBeLessThan(0.01);
    const text = read('-V');
    // One for each header, and one for the request's data.
    expect(text.match(/CRC: .*\[correct\]/g)).toHaveLength(times.length + 1);
    expect(text).not.toContain('incorrect');
    expect(text).toContain('readProperty');
});

it('records on, however large the file has become', async () => {
    const { link, frames } = create();
    const file = appPaths.PATH_SESSION_MSTP_PCAP_FILE;
    const record = async () => {
        await link.Connect({ ...block, recordWiresharkLog: true });
        frames.push({ octets: Buffer.from('55ff00090400001c', 'hex'), at: 0 });
        await link.Disconnect();
    };
    // Makes sure that the file is there with its header, since truncateSync needs an existing one.
    await record();
    // Extends the file to 512 MiB with zeros instead of shortening it.
    truncateSync(file, 2 ** 29);
    await record();
    // The second recording is appended: 16 octets of pcap record header and the 8 of the frame
    // make 24. A file begun anew would be far smaller.
    expect(statSync(file).size).toBe(2 ** 29 + 24);
});
