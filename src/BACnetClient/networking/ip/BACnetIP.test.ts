/*
 * Drives CBACnetIP over real UDP sockets on the loopback, and tests the adapter watches, the
 * receive report and the choice of broadcast addresses on their own. A peer socket plays the other
 * device; the link uses the same port number on a second loopback address. setUp() builds the link
 * around maps and objects that tests change to imitate cables, addresses and masks coming and
 * going. The hooks and tests share the peer, the port and the current link, so they have to run
 * one after another. Where time matters only chosen timers are faked, so that real datagrams still
 * arrive in between.
 */
import type { Socket } from 'node:dgram';
import { truncateSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import os, { type NetworkInterfaceInfo } from 'node:os';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Needs } from '../../../../test/Machine';
import { appPaths } from '../../../Common/Host/Paths';
import { BroadcastAddressOf } from '../../../Common/Ipv4';
import { CreateLogger } from '../../../Common/Logger';
import type { AdapterInfo } from '../../../Common/Records/Adapters';
import type { NetworkParameters } from '../../../Common/Tasks';
import { resolveBroadcastReceiveAddresses } from './AdapterResolver';
import { WatchAdapter, WatchAllAdapters } from './AdapterWatch';
import { CBACnetIP } from './BACnetIP';
import { ReceiveReport } from './ReceiveReport';
import { BindSocket, CloseSocket } from './Sockets';

const OWN = '127.47.0.2';
const BROADCAST = '127.255.255.255';
let peer: Socket;
let port: number;
let link: CBACnetIP | undefined;
/** Neither the program's clocks nor its timers notice, as on Linux. */
let secondsAsleep = 0;

beforeEach(async () => {
    // The uptime follows performance.now(), so where a test fakes that clock both advance
    // together. Raising secondsAsleep moves the uptime alone, as a sleep would.
    vi.spyOn(os, 'uptime').mockImplementation(() => performance.now() / 1000 + secondsAsleep);
    // Named imports of a built-in module keep the old function until they are synchronised, so a
    // spy on the os object alone would go unnoticed by code that imports by name.
    syncBuiltinESMExports();
    // Port 0 lets the system choose a free port. The link can then take the same number, because
    // it binds another address.
    peer = await BindSocket(0, '127.47.0.3', { reuseAddr: false });
    peer.setBroadcast(true);
    port = peer.address().port;
});
// The mocks are restored before the exports are synchronised, or named imports would keep the
// spies. The variable link is never cleared, so a link that a test has already disconnected is
// disconnected again here.
afterEach(async () => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    syncBuiltinESMExports();
    await Promise.all([link?.Disconnect(), CloseSocket(peer)]);
});

function setUp() {
    Needs('loopback network with broadcasts');
    // getAdapter and IpPort both read this one object, so a test that changes its broadcast
    // address changes it for a link that is already connected.
    const adapter = { address: OWN, broadcastIpAddress: BROADCAST } as AdapterInfo;
    // The link gets this very map whenever it asks for the subnets. Tests edit it to unplug an
    // adapter or to give it another address, and the next look sees that.
    const subnets = new Map([['eth0', [`${OWN}/255.0.0.0`]]]);
    const sockets = new Map<string | null, Socket>();
    const reports = {
        frameWaiting: vi.fn(),
        linkLost: vi.fn(),
        linkInterrupted: vi.fn(),
        linkResumed: vi.fn(),
        linkMoved: vi.fn(),
        turnsChanged: vi.fn(),
        connectRefused: vi.fn(),
        requestLeft: vi.fn(),
        answersLost: vi.fn(),
    };
    const ip = (link = new CBACnetIP({
        messenger: { StatsSet: vi.fn(), StatsIncrement: vi.fn(), SendBACnetMessageQueue: vi.fn() },
        ports: { IpPort: () => ({ address: OWN, broadcastAddress: adapter.broadcastIpAddress, udpPort: port }) },
        host: { getAdapter: async name => name === 'eth0' && adapter, subnets: () => subnets },
        async bind(_port, wanted, options) {
            const address = wanted ?? OWN;
            if (!address.startsWith('127.')) throw new Error('Tests stay on the loopback.');
            return sockets.set(address, await BindSocket(port, address, options)).get(address)!;
        },
    }));
    ip.ReportTo(reports);
    // Takes the next datagram from the queue, or gives false when there is none. The one-octet
    // arrays are output parameters, and each needs its own so that results don't overwrite one
    // another.
    const take = () => {
        const [message, source] = [Buffer.alloc(1497), Buffer.alloc(6)];
        const octet = () => new Uint8Array(1);
        const length = ip.RecvMessage(message, message.length, source, octet(), Buffer.alloc(6), octet(), 6, octet());
        return length > 0 && `${message.toString('utf8', 0, length)} from ${ip.DescribeConnectionString(source)}`;
    };
    // Counts the announcements before it sends, as a datagram that arrives at once would otherwise
    // be missed and the wait would run into its timeout.
    const arrive = async (text: string, address: string) => {
        const before = reports.frameWaiting.mock.calls.length;
        peer.send(text, port, address);
        await vi.waitUntil(() => reports.frameWaiting.mock.calls.length > before, { timeout: 20_000, interval: 2 });
    };
    // getAdapter knows exactly 'eth0', so the blanks around the name make every connect through
    // here depend on their being trimmed. Values in the block replace the defaults.
    const connect = (block?: NetworkParameters) => ip.Connect({ adapter: ' eth0 ', udp_port: port, ...block });
    return { ip, adapter, subnets, sockets, reports, take, arrive, connect };
}

it('sends and receives unicasts and broadcasts, and passes over what does not fit', async () => {
    const { ip, connect, take, arrive, reports } = setUp();
    // Four octets of IPv4 address and then the port with its high octet first: 47808 would be 186,
    // 192.
    const toPeer = Uint8Array.of(127, 47, 0, 3, port >> 8, port & 255);
    expect(['127.255.255.255', '127.47.0.3'].map(host => ip.IsBroadcastHost(host))).toEqual([true, false]);
    // The area is longer than the given length and is wiped right after the call. The peer must
    // still get exactly 'hello', so SendMessage may neither send the rest nor read the caller's
    // memory later.
    const send = (text: string, to: Uint8Array, broadcast = false) => {
        const area = Buffer.from(`${text} and more`);
        const sent = ip.SendMessage(area, text.length, to, to.length, 0, broadcast);
        area.fill(0);
        return sent;
    };
    expect(send('early', toPeer)).toBe(0);
    await connect();
    // An address of five octets and one with port 0 are both refused with a count of 0 and without
    // an exception.
    expect([send('short', toPeer.subarray(1)), send('port 0', Uint8Array.of(127, 47, 0, 3, 0, 0))]).toEqual([0, 0]);
    // The peer listens before 'hello' is sent, since a datagram that comes before there is a
    // listener is gone.
    const heard = new Promise(resolve =>
        peer.once('message', (octets, from) => resolve(`${String(octets)} from ${from.address}`)),
    );
    expect(send('hello', toPeer)).toBe(5);
    expect(await heard).toBe(`hello from ${OWN}`);

    // A broadcast needs no target address. It also comes back to its sender, which is why it heads
    // the queue below.
    send('echo', new Uint8Array(), true);
    await vi.waitUntil(() => reports.frameWaiting.mock.calls.length > 0, 20_000);
    // The 1500 octets and the empty datagram never come out of the queue: the second take()
    // already gives 'one', and the fourth finds nothing left.
    for (const text of ['x'.repeat(1500), '', 'one']) await arrive(text, OWN);
    await arrive('all', BROADCAST);
    expect([take(), take(), take(), take()]).toEqual([
        `echo from ${OWN}:${port}`,
        `one from 127.47.0.3:${port}`,
        `all from 127.47.0.3:${port}`,
        false,
    ]);
});

it('tells why broadcasts reach nobody, and not of those that a BBMD distributes', async () => {
    // This spy is newer than the synchronisation in beforeEach, so the exports need another one
    // before the link lists the interfaces.
    const listed = vi.spyOn(os, 'networkInterfaces');
    listed.mockReturnValue({ eth0: [{ address: '10.0.0.9', netmask: '255.0.0.0', family: 'IPv4' } as NetworkInterfaceInfo] });
    syncBuiltinESMExports();
    const { ip, adapter, connect, sockets } = setUp();
    await connect();
    let code = 'ENETUNREACH';
    // Stands in for the system's answer: a send to BROADCAST fails with the code of the moment,
    // any other one succeeds. The callback comes later, as with a real socket, so
    // BroadcastProblem() has to wait for it.
    vi.spyOn(sockets.get(OWN)!, 'send').mockImplementation((...[, , to, done]: unknown[]) =>
        setImmediate(done as (error?: object) => void, to === BROADCAST ? Object.assign(new Error(code), { code }) : undefined),
    );
    const problemAfter = (frame: Uint8Array, broadcast: boolean) => {
        ip.SendMessage(frame, frame.length, Uint8Array.of(127, 47, 0, 3, port >> 8, port & 255), 6, 0, broadcast);
        return ip.BroadcastProblem();
    };
    // The three frames differ in their second octet alone, so that is what decides whether a frame
    // is a broadcast, a unicast or one for a BBMD to distribute.
    const [whoIs, unicast, distributed] = ['810b000801001008', '810a000801001008', '8109000801001008'].map(hex =>
        Buffer.from(hex, 'hex'),
    ) as [Buffer, Buffer, Buffer];
    expect(await problemAfter(whoIs, true)).toContain('no way out');
    // A unicast that goes out well doesn't clear the problem, as it proves nothing about
    // broadcasts. The distributed frame does clear it.
    expect(await problemAfter(unicast, false)).toContain('no way out');
    expect(await problemAfter(distributed, false)).toBe('');
    code = 'EPERM';
    expect(await problemAfter(whoIs, true)).toContain("couldn't send the broadcast: EPERM");
    // With the adapter's own address as its broadcast address the faked send would succeed. The
    // problem must therefore come from the address and not from an error.
    adapter.broadcastIpAddress = OWN;
    expect(await problemAfter(whoIs, true)).toContain("alone in its adapter's subnet");
});

it('has asked behind a tunnel once a BBMD distributes the question, and until it refuses that', async () => {
    const { ip, subnets, take, reports } = setUp();
    subnets.set('eth0', ['127.0.0.1/255.0.0.0']).set('tun0', ['10.8.0.2/255.255.255.255']);
    await ip.Connect({ adapter: 'unbound', udp_port: port });
    // The last two octets are the port: 0xba, 0xc0 is 47808.
    const hasAsked = () => ip.HasAsked(Uint8Array.of(10, 20, 0, 5, 0xba, 0xc0));
    const distribute = async (apdu: string) => {
        const frame = Buffer.from(`8109000a0100${apdu}`, 'hex');
        ip.SendMessage(frame, frame.length, Uint8Array.of(127, 47, 0, 3, port >> 8, port & 255), 6, 0, false);
        await ip.BroadcastProblem();
        return hasAsked();
    };
    ip.NoteSubnets();
    // The entries are evaluated from left to right: before anything is sent, after a distributed
    // frame that is no Who-Is, and after one that ends in 1008 like the Who-Is above. The last one
    // alone counts as having asked.
    expect([hasAsked(), await distribute('1000c4'), await distribute('1008')]).toEqual([false, false, true]);
    peer.send(Buffer.from('810000060060', 'hex'), port, OWN);
    await vi.waitUntil(() => reports.frameWaiting.mock.calls.length > 0, 20_000);
    take();
    // The refusal takes the answer back, so HasAsked() must not rest on a flag that stays set once
    // a question has left.
    expect(hasAsked()).toBe(false);
});

it('ends a capture of 512 MB, which may have come together over several connects', async () => {
    const { ip, connect, arrive } = setUp();
    await connect({ recordWiresharkLog: true });
    await ip.Disconnect();
    // Lengthens the file to 536,870,912 octets without writing them. As this happens between two
    // connects, a size counted from zero at the connect would miss the limit.
    truncateSync(appPaths.PATH_SESSION_PCAP_FILE, 2 ** 29);
    await connect({ recordWiresharkLog: true });
    await arrive('one too many', OWN);
    await vi.waitUntil(() => !ip.IsRecording(), 20_000);
});

it('drops the oldest datagrams when the stack falls behind, and counts them', async () => {
    // The limit is set before the link is built. The fraction is cut off, so two datagrams fit.
    vi.stubEnv('BACNET_IP_MAX_RECV_BUFFER_MESSAGES', '2.9');
    const { ip, connect, take, arrive } = setUp();
    await connect();
    for (const text of ['one', 'two', 'three']) await arrive(text, OWN);
    // 'three' pushes out 'one': 3 and 5 octets stay, which makes 8, and 3 are counted as dropped.
    expect(ip.getReceiveBufferStats()).toMatchObject({ queueLength: 2, queueBytes: 8, droppedMessages: 1, droppedBytes: 3 });
    expect(take()).toMatch(/^two/);
    await ip.Disconnect();
    // Disconnecting empties the queue and also sets the counters back to zero.
    expect(ip.getReceiveBufferStats()).toMatchObject({ queueLength: 0, droppedMessages: 0 });
});

// A port given as text is refused even if its number would do, 65536 is one above the highest
// port, and a name of blanks counts as none.
it.each<[NetworkParameters, string]>([
    [{ udp_port: '47808' }, 'udp_port must be an integer'],
    [{ udp_port: 65536 }, 'udp_port must be an integer'],
    [{ adapter: '  ' }, 'Network Adapter is missing.'],
    [{ adapter: 'eth9' }, 'The adapter does not exist on this system. adapter: eth9'],
])('refuses %j', async (block, message) => {
    await expect(setUp().connect(block)).rejects.toThrow(message);
});

it('does not share its port with another program, even one that would, be it there before us or after', async () => {
    const { ip, connect } = setUp();
    // The other program offers to share the port. A link that did the same could be bound beside
    // it, and the two would take each other's datagrams.
    const share = () => BindSocket(port, OWN, { reuseAddr: true });
    const other = await share();
    await expect(connect()).rejects.toThrow(
        `[eth0] an error occurred. Please try again.\nBACnet IP port conflict detected: ${OWN}:${port} is`,
    );
    expect(ip.IsConnected()).toBe(false);
    await CloseSocket(other);
    expect(await connect()).toBe(true);
    await expect(share()).rejects.toThrow('already in use');
    // The broadcast address stays open to sharing: this bind would reject if the link held that
    // address for itself alone.
    await CloseSocket(await BindSocket(port, BROADCAST, { reuseAddr: true }));
});

it('is on no network after a connect to an adapter that has gone', async () => {
    const { ip, connect } = setUp();
    await connect();
    // The failed connect must not leave the earlier link running. Binding OWN again below shows
    // that its socket has been given up.
    await expect(connect({ adapter: 'eth9' })).rejects.toThrow('does not exist');
    expect(ip.IsConnected()).toBe(false);
    await CloseSocket(await BindSocket(port, OWN));
});

it('keeps its socket and its queue on a second connect, and mends the broadcast receivers', async () => {
    const { connect, sockets, arrive, take } = setUp();
    await connect();
    const main = sockets.get(OWN);
    await arrive('kept', OWN);
    // There is no such socket on Windows, where resolveBroadcastReceiveAddresses() gives no
    // addresses, hence the optional call.
    sockets.get(BROADCAST)?.emit('error', new Error('gone'));
    await connect();
    await arrive('heard again', BROADCAST);
    // The same socket object shows that the second connect hasn't opened the main socket anew,
    // which is also why 'kept' is still in the queue.
    expect(sockets.get(OWN)).toBe(main);
    expect([take(), take()]).toEqual([expect.stringMatching(/^kept/), expect.stringMatching(/^heard again/)]);
});

type Parts = ReturnType<typeof setUp>;
const HERE = `${OWN}/255.0.0.0`;
it.each<[string, (parts: Parts) => unknown, string]>([
    ['its socket fails', ({ sockets }) => sockets.get(OWN)?.emit('error', new Error('EIO')), 'socket has failed (EIO)'],
    ['its address changes', ({ subnets }) => subnets.set('eth0', ['10.0.0.9/255.0.0.0']), `from ${OWN} to 10.0.0.9:`],
    [
        'its mask is put right',
        ({ subnets }) => subnets.set('eth0', [`${OWN}/255.255.0.0`]),
        'subnet mask of the network adapter eth0',
    ],
])('says once that the link is lost when %s, and can connect again', async (_, happen, reason) => {
    // Faking the interval alone lets the looks run at will while sockets and promises go on in
    // real time.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    const parts = setUp();
    await parts.connect();
    happen(parts);
    // Sixty looks are far more than a changed address or mask needs to be believed. That the loss
    // is still told once shows that the watch has ended with it.
    vi.advanceTimersByTime(60_000);
    expect(parts.reports.linkLost).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(reason));
    expect([parts.ip.IsConnected(), parts.ip.GetGap()]).toEqual([false, undefined]);
    expect(await parts.connect()).toBe(true);
});

// Each row gives the seconds without an address, what is expected by then, and the addresses the
// adapter has meanwhile. In WatchAdapter a true for moved comes from Absence, when it may be
// another network, and the closing false from comeBack().
it.each<[string, number, { interrupted: number; gap: string; moved: boolean[] }, string[]?]>([
    ['for a moment', 1, { interrupted: 0, gap: 'short', moved: [false] }],
    ['while a switch restarts', 28, { interrupted: 1, gap: 'short', moved: [false] }],
    ['while it looks for an address', 28, { interrupted: 1, gap: 'short', moved: [false] }, ['169.254.7.7/255.255.0.0']],
    ['for a night', 40_000, { interrupted: 1, gap: 'long', moved: [true, true, false] }],
])('waits for an adapter that has no address %s', async (_, seconds, { interrupted, gap, moved }, meanwhile) => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
    const { ip, connect, subnets, sockets, reports, take, arrive } = setUp();
    await connect();
    // The list becomes empty but is still a list. Were it undefined, look() would return early and
    // notice no loss.
    subnets.clear();
    if (meanwhile) subnets.set('eth0', meanwhile);
    // One look must see the loss before the socket fails. With the address still listed the same
    // error ends the link for good, as in the test before this one.
    vi.advanceTimersByTime(1000);
    // As some systems have it.
    sockets.get(OWN)!.emit('error', new Error('ENETDOWN'));
    // One second has passed already, so the absence lasts exactly the number of seconds in the
    // row.
    vi.advanceTimersByTime((seconds - 1) * 1000);
    expect([ip.IsConnected(), ip.GetGap(), reports.linkInterrupted.mock.calls.length]).toEqual([false, gap, interrupted]);
    subnets.set('eth0', [HERE]);
    vi.advanceTimersByTime(1000);
    // The look has merely begun to reopen the sockets, which takes real time. The five further
    // seconds then show that nothing is told twice.
    await vi.waitUntil(() => ip.IsConnected(), 20_000);
    vi.advanceTimersByTime(5000);
    expect(reports.linkMoved.mock.calls.flat()).toEqual(moved);
    expect([reports.answersLost, reports.linkResumed, reports.linkLost].map(({ mock }) => mock.calls.length)).toEqual([
        ...[1, interrupted, 0],
    ]);
    // Sends to both addresses, as a main socket that works again says nothing about the receiver
    // for broadcasts.
    for (const address of [OWN, BROADCAST]) await arrive('back', address);
    expect([ip.GetGap(), take(), take()]).toEqual([undefined, expect.stringMatching(/^back/), expect.stringMatching(/^back/)]);
});

it.each(['eth0', 'unbound'])(
    'holds nothing up any more once it is disconnected while its network is away (%s)',
    async adapter => {
        vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
        const { ip, subnets, arrive } = setUp();
        await ip.Connect({ adapter, udp_port: port });
        // Bound to all adapters there is no gap until another device has been heard, so the peer
        // speaks first and the next look counts it. For eth0 this makes no difference.
        await arrive('a neighbour', OWN);
        vi.advanceTimersByTime(1000);
        subnets.clear();
        vi.advanceTimersByTime(1000);
        const gap = ip.GetGap();
        await ip.Disconnect();
        expect([gap, ip.GetGap()]).toEqual(['short', undefined]);
    },
);

it('says that the network is away to one who connects meanwhile, and is back with it', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    const { ip, subnets, arrive, reports } = setUp();
    const connect = () => ip.Connect({ adapter: 'unbound', udp_port: port });
    // An address outside the loopback is needed, since WatchAllAdapters leaves loopback subnets
    // out. The socket itself is still bound to OWN.
    subnets.set('eth0', ['10.47.0.2/255.255.255.0']);
    await connect();
    await arrive('a neighbour', OWN);
    vi.advanceTimersByTime(1000);
    // No look comes between this and the connect, so the new connect itself meets a network that
    // is already away.
    subnets.clear();
    await connect();
    vi.advanceTimersByTime(5000);
    // Five more looks add no second call, because a problem is told again only when its sentence
    // changes.
    expect(reports.turnsChanged.mock.calls).toEqual([[expect.stringContaining('has lost its connection')]]);
    subnets.set('eth0', ['10.47.0.2/255.255.255.0']);
    vi.advanceTimersByTime(1000);
    expect([ip.GetGap(), reports.turnsChanged.mock.lastCall]).toEqual([undefined, [undefined]]);
});

it('keeps its connection while another adapter with the same address, such as a tunnel, comes and goes', () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    const [tunnel, own] = [['tun0', [`${OWN}/255.255.255.255`]] as const, ['eth0', [HERE]] as const];
    const listener = { lost: vi.fn(), reopen: vi.fn(), gone: vi.fn(), away: vi.fn(), moved: vi.fn() };
    let adapters = [tunnel, own];
    const watch = WatchAdapter('eth0', OWN, listener, () => new Map(adapters.map(([name, all]) => [name, [...all]])));
    // The loop assigns to the outer variable, which the list reads at each look.
    for (adapters of [[own], [tunnel, own]]) vi.advanceTimersByTime(60_000);
    expect(listener.gone).not.toHaveBeenCalled();
    adapters = [tunnel];
    vi.advanceTimersByTime(60_000);
    expect(listener.away).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('eth0 has lost its connection'));
    void watch.end();
});

describe('bound to all adapters', () => {
    const [WIFI, CABLE] = [['10.48.0.2/255.255.255.0'], ['10.47.0.2/255.255.255.0']];

    function watchAll() {
        vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
        const subnets = new Map([
            ['lo', ['127.0.0.1/255.0.0.0']],
            ['wlan0', WIFI],
            ['eth0', CABLE],
        ]);
        // This is eth0's own address, which the filter below takes out, so the count starts at 0
        // and our own echo is no neighbour.
        const heard: string[] = ['10.47.0.2'];
        const listener = {
            ...{ gone: vi.fn(), away: vi.fn(), moved: vi.fn(), changed: vi.fn() },
            heard: (isOwn: (address: string) => boolean) => heard.filter(address => !isOwn(address)).length,
        };
        const watch = WatchAllAdapters(listener, () => subnets);
        const run = (seconds: number) => vi.advanceTimersByTime(seconds * 1000);
        // The same address is added each time. The watch compares counts, so a repeated entry is
        // news as well, and the one second lets a look see it.
        const hear = () => (heard.push('10.48.0.9'), run(1));
        return { subnets, listener, watch, run, hear };
    }

    it('tells of each change of address', () => {
        const { subnets, listener, run } = watchAll();
        subnets.set('eth0', ['10.0.0.9/255.0.0.0']);
        run(60);
        // look() drops empty lists before it compares, so this entry leaves the comparison as it
        // was.
        subnets.set('veth7', []); // a container's, with an IPv6 address alone
        run(60);
        expect(listener.changed).toHaveBeenCalledOnce();
    });

    // The number in each row is how often moved is called by the time eth0 is back.
    it.each<[string, (parts: ReturnType<typeof watchAll>) => void, number]>([
        ['one is back soon', ({ run }) => run(28), 0],
        ['one is back late', ({ run }) => run(40), 1],
        ['the computer has slept for a moment meanwhile', ({ run }) => (run(20), (secondsAsleep += 20)), 1],
        [
            'before it another one comes, as with the next docking station',
            ({ run, subnets }) => (run(40), subnets.set('eth1', ['10.49.0.2/255.255.255.0']), run(1)),
            2,
        ],
        ['another device was heard meanwhile', ({ run, hear }) => (run(10), hear(), run(60)), 0],
        ['all were away after that', ({ run, hear, subnets }) => (run(10), hear(), run(60), subnets.delete('wlan0'), run(5)), 1],
        ['the other one too is away for long', ({ run, subnets }) => (subnets.delete('wlan0'), run(40)), 2],
        [
            'one has only an address of its own making',
            ({ run, subnets }) => (subnets.set('eth0', ['169.254.7.7/255.255.0.0']), run(40)),
            1,
        ],
    ])('ends what was asked for when the network may be another one: %s', (_, happen, times) => {
        const parts = watchAll();
        const { subnets, listener, run, hear, watch } = parts;
        // Until a device has been heard each look starts a new absence, and no row could count
        // anything.
        hear();
        subnets.delete('eth0');
        happen(parts);
        subnets.set('eth0', CABLE);
        // Looks at once instead of waiting for the timer: the return has to be told before a
        // change leaves. The looks after it must not tell it again.
        watch.lookForReturn();
        expect(listener.moved).toHaveBeenCalledTimes(times);
        run(5);
        expect(listener.moved).toHaveBeenCalledTimes(times);
        hear();
        expect([watch.isCutOff(), listener.away.mock.calls[0], listener.away.mock.lastCall]).toEqual([
            ...[false, [expect.stringContaining('eth0 has lost its connection')], [undefined]],
        ]);
    });

    it('names no adapter again without which others were heard, until it has been back', () => {
        const { subnets, listener, run, hear } = watchAll();
        // Reads the name from the latest sentence. After an all-clear, or before any call, nothing
        // matches and the result is undefined.
        const named = () => /adapter (.*) has lost/.exec(String(listener.away.mock.lastCall))?.[1];
        const unplug = (name: string) => (subnets.delete(name), run(5), named());
        hear();
        const first = unplug('wlan0');
        hear();
        // The last name is 'eth0' and not 'wlan0 and eth0', because a device was heard while wlan0
        // was away and it is no longer missed.
        expect([first, named(), unplug('eth0')]).toEqual(['wlan0', undefined, 'eth0']);
        subnets.set('eth0', CABLE);
        run(5);
        const whileBack = named();
        subnets.set('wlan0', WIFI);
        run(5);
        expect([whileBack, unplug('wlan0')]).toEqual([undefined, 'wlan0']);
    });

    it('speaks where nobody gives out addresses, as on a cable to a single controller, and is back once that is heard', () => {
        const { subnets, listener, run, hear, watch } = watchAll();
        hear();
        subnets.delete('wlan0');
        // eth0 had a network address before, so this link-local one counts as none at first. After
        // 40 seconds it is enough to end the cut-off, though the problem stays reported.
        subnets.set('eth0', ['169.254.7.7/255.255.0.0']);
        run(20);
        const isCutOffAtFirst = watch.isCutOff();
        run(20);
        expect([isCutOffAtFirst, watch.isCutOff(), listener.away.mock.lastCall]).toEqual([true, false, [expect.any(String)]]);
        // Being heard after so long clears what is known of former addresses. The link-local one
        // then counts, and the problem ends.
        hear();
        run(5);
        expect([watch.isCutOff(), listener.away.mock.lastCall]).toEqual([false, [undefined]]);
    });

    it('has no network to lose before another device is heard, and holds up our own devices for a while only', () => {
        const { subnets, listener, run, hear, watch } = watchAll();
        const unplug = () => ['wlan0', 'eth0'].forEach(name => subnets.delete(name));
        unplug();
        run(60);
        subnets.set('wlan0', WIFI).set('eth0', CABLE);
        run(60);
        expect([listener.gone, listener.away, listener.moved].flatMap(({ mock }) => mock.calls)).toEqual([]);
        hear();
        unplug();
        run(5);
        expect([watch.isCutOff(), watch.gap()]).toEqual([true, 'short']);
        run(30);
        // After 35 seconds without any address the network is still cut off, but requests are no
        // longer held back, so that our own devices can answer.
        expect([watch.isCutOff(), watch.gap()]).toEqual([true, undefined]);
    });
});

it('notices who speaks after hundreds of others, as at the second site, and takes no echo of ours for one', () => {
    const report = new ReceiveReport();
    const countWith = (...sources: string[]) => {
        for (const source of sources) report.RecordSocketReceive('own', 'unicast', source, 10);
        return report.CountFromOthers(address => address === OWN);
    };
    const first = countWith(...Array.from({ length: 600 }, (_, number) => `10.${number >> 8}.0.${number & 255}`));
    const echo = countWith(OWN);
    expect([echo, countWith('10.48.0.9')]).toEqual([first, first + 1]);
});

// The masks of the second and third row leave no room for a broadcast address, so the limited one
// remains. No address, or Windows, needs no extra sockets.
it.each<[NodeJS.Platform, string | null, string, string[]]>([
    ['linux', '10.0.0.2', '255.255.255.0', ['10.0.0.255', '255.255.255.255']],
    ['linux', '10.0.0.2', '255.255.255.254', ['255.255.255.255']],
    ['darwin', '10.0.0.2', '255.255.255.255', ['255.255.255.255']],
    ['linux', null, '255.255.255.0', []],
    ['win32', '10.0.0.2', '255.255.255.0', []],
])('listens on %s, bound to %s/%s, for the broadcasts that need a socket', (platform, bindAddress, netmask, expected) => {
    const adapterInfo = { netmask, broadcastIpAddress: BroadcastAddressOf('10.0.0.2', netmask) } as AdapterInfo;
    expect(resolveBroadcastReceiveAddresses({ adapterName: 'a', bindAddress, adapterInfo }, platform)).toEqual(expected);
});

it.each([
    [[], 'Not even this computer'],
    [['127.0.0.1'], "Only this computer's own packets"],
    [['127.0.0.1', '192.0.2.7'], '"fromOtherDevices":["192.0.2.7"]'],
])('reports what came back from %j after a Who-Is, and not what came before it', (sources, expected) => {
    vi.useFakeTimers();
    const lines: string[] = [];
    const report = new ReceiveReport(CreateLogger('info', ({ line }) => lines.push(line)));
    // Comes before the report is started. If it were counted, the row without sources would find a
    // device and not say that nothing came back.
    report.RecordSocketReceive('own', 'unicast', '192.0.2.1', 10);
    report.LogReceiveReportAfter('Who-Is', 4000);
    for (const source of sources) report.RecordSocketReceive('own', 'unicast', source, 10);
    vi.advanceTimersByTime(4000);
    expect(lines.at(-1)).toContain(expected);
});
