import type { Socket } from 'node:dgram';
import { truncateSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import os, { type NetworkInterfaceInfo } from 'node:os';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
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

beforeEach(async () => {
    peer = await BindSocket(0, '127.47.0.3', { reuseAddr: false });
    peer.setBroadcast(true);
    port = peer.address().port;
});
afterEach(async () => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    await Promise.all([link?.Disconnect(), CloseSocket(peer)]);
});

function setUp() {
    Needs('loopback network with broadcasts');
    const adapter = { address: OWN, broadcastIpAddress: BROADCAST } as AdapterInfo;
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
        async bind(_port, address, options) {
            if (!address?.startsWith('127.')) throw new Error('Tests stay on the loopback.');
            return sockets.set(address, await BindSocket(port, address, options)).get(address)!;
        },
    }));
    ip.ReportTo(reports);
    const take = () => {
        const [message, source] = [Buffer.alloc(1497), Buffer.alloc(6)];
        const octet = () => new Uint8Array(1);
        const length = ip.RecvMessage(message, message.length, source, octet(), Buffer.alloc(6), octet(), 6, octet());
        return length > 0 && `${message.toString('utf8', 0, length)} from ${ip.DescribeConnectionString(source)}`;
    };
    const arrive = async (text: string, address: string) => {
        const before = reports.frameWaiting.mock.calls.length;
        peer.send(text, port, address);
        await vi.waitUntil(() => reports.frameWaiting.mock.calls.length > before, { timeout: 20_000, interval: 2 });
    };
    const connect = (block?: NetworkParameters) => ip.Connect({ adapter: ' eth0 ', udp_port: port, ...block });
    return { ip, adapter, subnets, sockets, reports, take, arrive, connect };
}

it('sends and receives unicasts and broadcasts, and passes over what does not fit', async () => {
    const { ip, connect, take, arrive, reports } = setUp();
    const toPeer = Uint8Array.of(127, 47, 0, 3, port >> 8, port & 255);
    expect(['127.255.255.255', '127.47.0.3'].map(host => ip.IsBroadcastHost(host))).toEqual([true, false]);
    const send = (text: string, to: Uint8Array, broadcast = false) => {
        const area = Buffer.from(`${text} and more`);
        const sent = ip.SendMessage(area, text.length, to, to.length, 0, broadcast);
        area.fill(0);
        return sent;
    };
    expect(send('early', toPeer)).toBe(0);
    await connect();
    expect([send('short', toPeer.subarray(1)), send('port 0', Uint8Array.of(127, 47, 0, 3, 0, 0))]).toEqual([0, 0]);
    const heard = new Promise(resolve =>
        peer.once('message', (octets, from) => resolve(`${String(octets)} from ${from.address}`)),
    );
    expect(send('hello', toPeer)).toBe(5);
    expect(await heard).toBe(`hello from ${OWN}`);

    send('echo', new Uint8Array(), true);
    await vi.waitUntil(() => reports.frameWaiting.mock.calls.length > 0, 20_000);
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
    const listed = vi.spyOn(os, 'networkInterfaces');
    listed.mockReturnValue({ eth0: [{ address: '10.0.0.9', netmask: '255.0.0.0', family: 'IPv4' } as NetworkInterfaceInfo] });
    syncBuiltinESMExports();
    onTestFinished(() => {
        listed.mockRestore();
        syncBuiltinESMExports();
    });
    const { ip, adapter, connect, sockets } = setUp();
    await connect();
    let code = 'ENETUNREACH';
    vi.spyOn(sockets.get(OWN)!, 'send').mockImplementation((...[, , to, done]: unknown[]) =>
        setImmediate(done as (error?: object) => void, to === BROADCAST ? Object.assign(new Error(code), { code }) : undefined),
    );
    const problemAfter = (frame: Uint8Array, broadcast: boolean) => {
        ip.SendMessage(frame, frame.length, Uint8Array.of(127, 47, 0, 3, port >> 8, port & 255), 6, 0, broadcast);
        return ip.BroadcastProblem();
    };
    const [whoIs, unicast, distributed] = ['810b000801001008', '810a000801001008', '8109000801001008'].map(hex =>
        Buffer.from(hex, 'hex'),
    ) as [Buffer, Buffer, Buffer];
    expect(await problemAfter(whoIs, true)).toContain('no way out');
    expect(await problemAfter(unicast, false)).toContain('no way out');
    expect(await problemAfter(distributed, false)).toBe('');
    code = 'EPERM';
    expect(await problemAfter(whoIs, true)).toContain("couldn't send the broadcast: EPERM");
    adapter.broadcastIpAddress = OWN;
    expect(await problemAfter(whoIs, true)).toContain("alone in its adapter's subnet");
});

it('ends a capture of 512 MB, which may have come together over several connects', async () => {
    const { ip, connect, arrive } = setUp();
    await connect({ recordWiresharkLog: true });
    await ip.Disconnect();
    truncateSync(appPaths.PATH_SESSION_PCAP_FILE, 2 ** 29);
    await connect({ recordWiresharkLog: true });
    await arrive('one too many', OWN);
    await vi.waitUntil(() => !ip.IsRecording(), 20_000);
});

it('drops the oldest datagrams when the stack falls behind, and counts them', async () => {
    vi.stubEnv('BACNET_IP_MAX_RECV_BUFFER_MESSAGES', '2.9');
    const { ip, connect, take, arrive } = setUp();
    await connect();
    for (const text of ['one', 'two', 'three']) await arrive(text, OWN);
    expect(ip.getReceiveBufferStats()).toMatchObject({ queueLength: 2, queueBytes: 8, droppedMessages: 1, droppedBytes: 3 });
    expect(take()).toMatch(/^two/);
    await ip.Disconnect();
    expect(ip.getReceiveBufferStats()).toMatchObject({ queueLength: 0, droppedMessages: 0 });
});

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
    const share = () => BindSocket(port, OWN, { reuseAddr: true });
    const other = await share();
    await expect(connect()).rejects.toThrow(
        `[eth0] an error occurred. Please try again.\nBACnet IP port conflict detected: ${OWN}:${port} is`,
    );
    expect(ip.IsConnected()).toBe(false);
    await CloseSocket(other);
    expect(await connect()).toBe(true);
    await expect(share()).rejects.toThrow('already in use');
    await CloseSocket(await BindSocket(port, BROADCAST, { reuseAddr: true }));
});

it('is on no network after a connect to an adapter that has gone', async () => {
    const { ip, connect } = setUp();
    await connect();
    await expect(connect({ adapter: 'eth9' })).rejects.toThrow('does not exist');
    expect(ip.IsConnected()).toBe(false);
    await CloseSocket(await BindSocket(port, OWN));
});

it('keeps its socket and its queue on a second connect, and mends the broadcast receivers', async () => {
    const { connect, sockets, arrive, take } = setUp();
    await connect();
    const main = sockets.get(OWN);
    await arrive('kept', OWN);
    sockets.get(BROADCAST)?.emit('error', new Error('gone'));
    await connect();
    await arrive('heard again', BROADCAST);
    expect(sockets.get(OWN)).toBe(main);
    expect([take(), take()]).toEqual([expect.stringMatching(/^kept/), expect.stringMatching(/^heard again/)]);
});

type Parts = ReturnType<typeof setUp>;
it.each<[string, (parts: Parts) => unknown, string]>([
    ['its socket fails', ({ sockets }) => sockets.get(OWN)?.emit('error', new Error('EIO')), 'socket has failed (EIO)'],
    ['its adapter vanishes', ({ subnets }) => subnets.clear(), 'eth0 has lost its connection'],
    ['its address changes', ({ subnets }) => subnets.set('eth0', ['10.0.0.9/255.0.0.0']), `from ${OWN} to 10.0.0.9:`],
    [
        'its mask is put right',
        ({ subnets }) => subnets.set('eth0', [`${OWN}/255.255.0.0`]),
        'subnet mask of the network adapter eth0',
    ],
])('says once that the link is lost when %s, and can connect again', async (_, happen, reason) => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    const parts = setUp();
    await parts.connect();
    parts.subnets.clear();
    vi.advanceTimersByTime(2000);
    parts.subnets.set('eth0', [`${OWN}/255.0.0.0`]);
    vi.advanceTimersByTime(2000);
    expect([parts.ip.IsConnected(), parts.reports.linkMoved.mock.calls.length], 'after a blink').toEqual([true, 1]);
    happen(parts);
    vi.advanceTimersByTime(60_000);
    expect(parts.reports.linkLost).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(reason));
    expect(parts.ip.IsConnected()).toBe(false);
    expect(await parts.connect()).toBe(true);
});

it('keeps its connection while another adapter with the same address, such as a tunnel, comes and goes', () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    const [tunnel, own] = [['tun0', [`${OWN}/255.255.255.255`]] as const, ['eth0', [`${OWN}/255.0.0.0`]] as const];
    const listener = { lost: vi.fn(), moved: vi.fn() };
    let adapters = [tunnel, own];
    const end = WatchAdapter('eth0', OWN, listener, () => new Map(adapters.map(([name, all]) => [name, [...all]])));
    for (adapters of [[own], [tunnel, own]]) vi.advanceTimersByTime(60_000);
    expect(listener.lost).not.toHaveBeenCalled();
    adapters = [tunnel];
    vi.advanceTimersByTime(60_000);
    expect(listener.lost).toHaveBeenCalledOnce();
    end();
});

it('tells of each change of address when it is bound to all adapters', () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    const [subnets, moved] = [new Map<string, string[]>(), vi.fn()];
    const end = WatchAllAdapters(moved, () => subnets);
    subnets.set('eth0', ['10.0.0.9/255.0.0.0']);
    vi.advanceTimersByTime(60_000);
    subnets.set('veth7', []); // a container's, with an IPv6 address alone
    vi.advanceTimersByTime(60_000);
    expect(moved).toHaveBeenCalledOnce();
    end();
});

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
    report.RecordSocketReceive('own', 'unicast', '192.0.2.1', 10);
    report.LogReceiveReportAfter('Who-Is', 4000);
    for (const source of sources) report.RecordSocketReceive('own', 'unicast', source, 10);
    vi.advanceTimersByTime(4000);
    expect(lines.at(-1)).toContain(expected);
});
