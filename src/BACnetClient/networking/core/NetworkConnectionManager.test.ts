/*
 * Drives NetworkConnectionManager through connects, disconnects, adapter reports and shutdown,
 * with fake links in place of real ones. `setUp` builds a manager whose collaborators write their
 * calls into one shared `steps` list, so the tests can check order across them. State records and
 * notices are read back from the messenger's mocks. Requests may overlap: several tests start one
 * without awaiting it and then check how the next one fares.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { BrokerNames } from '../../../Common/BrokerNames';
import type { NetworkConnectParameters, NetworkStatePayload } from '../../../Common/Records/Network';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import { BacnetIpPortInUse } from '../errors/NetworkErrors';
import type { AdapterReports, NetworkAdapterContract } from '../types/NetworkAdapterContract';
import { NetworkConnectionManager } from './NetworkConnectionManager';
import { NetworkRegistry } from './NetworkRegistry';

const IP = { BACnetIP: { enabled: true, adapter: 'eth0' } };
const SC = { BACnetSC: { enabled: true, adapter: 'eth0' } };

// Two tests switch to fake timers; without this a failure in one would leave the later tests with
// a clock that stands still.
afterEach(() => vi.useRealTimers());

/**
 * Gives a fresh manager with its fakes, and readers for what was sent. `steps` is one array for
 * the whole set-up, so tests empty it with `length = 0`; the recorders hold on to that same array.
 */
function setUp() {
    const steps: string[] = [];
    // Notes the name, with the argument if that is text, and returns undefined. `step('enable
    // port')('BACnetIP')` adds "enable port BACnetIP".
    const step = (name: string) => (argument?: unknown) =>
        void steps.push(typeof argument === 'string' ? `${name} ${argument}` : name);
    const link = (name: string) => {
        const adapter = {
            isUp: false,
            CancelConnect: vi.fn(),
            reports: {} as AdapterReports,
            // Reads the field at the time of the call, so a test can drop the link by setting
            // `isUp` to false.
            IsConnected: () => adapter.isUp,
            Connect: vi.fn(async () => (step('connect')(name), (adapter.isUp = true) as boolean)),
            Disconnect: vi.fn(async () => (step('disconnect')(name), void (adapter.isUp = false))),
            // Keeps the callbacks handed over by the manager; tests call them to play the
            // adapter's part.
            ReportTo: (reports: AdapterReports) => void (adapter.reports = reports),
        };
        // The same object, not a copy: changes made by a test reach the manager.
        return adapter as typeof adapter & NetworkAdapterContract;
    };
    const [ip, sc] = [link('ip'), link('sc')];
    const messenger = {
        Send: vi.fn(),
        SendBACnetMessageQueue: vi.fn(),
        StatsSet: vi.fn(),
        BACnetQueueClear: step('clear queue'),
        RegisterNetworkConnectCallback: vi.fn(),
        RegisterNetworkDisconnectCallback: vi.fn(),
        RegisterBacnetScTestConnectionCallback: vi.fn(),
    };
    // Stands for the work to be ended before a link goes down. It notes "end work" unless a test
    // replaces it.
    const beforeTakeDown = vi.fn(async () => step('end work')());
    const manager = new NetworkConnectionManager({
        messenger,
        registry: new NetworkRegistry({ BACnetIP: ip, BACnetSC: sc }),
        ports: {
            // The recorder returns undefined, so `!` makes the answer true: the port calls
            // succeed.
            EnableNetworkPort: async name => !step('enable port')(name),
            DisableNetworkPort: name => !step('disable port')(name),
        },
        loopback: { Reset: step('reset loopback') },
        inFlight: { clear: step('clear in flight') },
        beforeTakeDown,
        leaveNetwork: step('leave network'),
    });
    // Puts listener calls into the same list. Without an active link the entry reads "active
    // null".
    manager.OnConnectionStateChanged(({ activeTransport }) => step('active')(String(activeTransport)));
    const sent = (channel: string) =>
        messenger.Send.mock.calls.filter(call => call[0] === channel).map(call => call[1] as NetworkStatePayload);
    return {
        ...{ manager, messenger, ip, sc, steps, beforeTakeDown },
        connect: (parameters: NetworkConnectParameters) =>
            manager.NetworkConnect({ action: 'bacnetClient:NetworkConnect', parameters }),
        states: () => sent(BrokerNames.EVENT_BROKER_BACNET_CLIENT_NETWORK_STATE_CHANGED),
        connected: () => sent(BrokerNames.EVENT_BROKER_BACNET_CLIENT_NETWORK_CONNECTED),
        // Unwraps the `parameters` of each queued message; network notices carry a further
        // `parameters` inside, dialogs have their fields directly.
        notices: () =>
            messenger.SendBACnetMessageQueue.mock.calls.map(
                ([{ parameters }]) => parameters as { parameters?: NotificationRecord },
            ),
    };
}

describe('a connect', () => {
    it('ends the work on the old link and takes it down before the new one comes up, whatever fails on the way', async () => {
        const { manager, connect, steps, states, connected, beforeTakeDown, sc } = setUp();
        await connect(SC);
        const left = ['leave network', 'reset loopback', 'clear queue', 'clear in flight'];
        // The clean-up steps run after the link is up as well, and listeners hear of it last.
        expect(steps.slice(-7)).toEqual(['enable port BACnetSC', 'connect sc', ...left, 'active BACnetSC']);
        steps.length = 0;
        // This and the next line replace the recording fakes for one call, which is why neither
        // "end work" nor "disconnect sc" is in the list below.
        beforeTakeDown.mockImplementationOnce(() => Promise.reject(new Error('late')));
        sc.Disconnect.mockRejectedValueOnce(new Error('stuck'));
        // `expect.unreachable` throws when called, so this listener fails at every change; the
        // connect must still finish.
        manager.OnConnectionStateChanged(() => expect.unreachable());
        // The malformed UUID sits in a disabled block and must not stop BACnetIP. The request id
        // is expected back without its spaces.
        await connect({ ...IP, BACnetSC: { enabled: false, deviceUuid: 'no uuid' }, _meta: { requestId: ' r1 ' } });
        expect(steps).toEqual([
            ...[...left, 'disable port BACnetMSTP', 'disable port BACnetSC'],
            ...['active null', 'connect ip', ...left, 'enable port BACnetIP', 'active BACnetIP'],
        ]);
        // BACnetSC is failed though not enabled, because its `Disconnect` was rejected.
        expect(states().slice(-3)).toMatchObject([
            { networkName: 'BACnetMSTP', state: 'disabled', error: null },
            { networkName: 'BACnetSC', state: 'failed', enabled: false },
            { networkName: 'BACnetIP', state: 'connected', enabled: true, requestId: 'r1' },
        ]);
        // The first connect was session 1.
        expect(connected()[1]).toMatchObject({ activeTransport: 'BACnetIP', sessionId: 2, summary: { successCount: 1 } });
    });

    type Parts = ReturnType<typeof setUp>;
    // The last two rows need a link that misbehaves, so they bring a function that changes the
    // mock before the connect.
    it.each<[string, NetworkConnectParameters, string, ((parts: Parts) => unknown)?]>([
        ['two networks', { ...IP, ...SC }, 'Only one network can be connected at a time'],
        ['a bad UUID', { BACnetSC: { ...SC.BACnetSC, deviceUuid: 'x' } }, 'BACnet/SC deviceUuid must be a valid UUID'],
        ['a link that is not built', { BACnetMSTP: { enabled: true } }, 'BACnetMSTP is not implemented'],
        ['an unknown network', { ['Foo' as 'BACnetIP']: { enabled: true } }, 'Unknown network adapter: Foo'],
        ['a link that says no', IP, 'Failed to connect to BACnetIP', ({ ip }) => ip.Connect.mockResolvedValue(false)],
        ['a link that fails', IP, 'No way.', ({ ip }) => ip.Connect.mockRejectedValue(new Error('No way.'))],
    ])('with %s gives a failed record with the reason, and one notice', async (_, parameters, message, prepare) => {
        const parts = setUp();
        prepare?.(parts);
        await parts.connect(parameters);
        const failed = parts.states().filter(({ enabled }) => enabled);
        // One failed record for each network in the request, so two for the first row, yet still a
        // single notice.
        expect(failed).toMatchObject(
            Object.keys(parameters).map(networkName => ({ networkName, state: 'failed', error: { message } })),
        );
        expect(parts.notices()).toHaveLength(1);
        expect(JSON.stringify(parts.notices())).toContain(message);
        expect(parts.connected()).toEqual([]);
        expect(parts.manager.GetConnectionState().activeTransport).toBeNull();
    });

    // Both requests are turned down before any step is taken: nothing is cleared, no port changes,
    // and the session number stays at 1.
    it('that is refused leaves the running link alone', async () => {
        const { manager, connect, steps } = setUp();
        await connect(IP);
        steps.length = 0;
        await connect({ ...IP, ...SC });
        await connect({ BACnetSC: { ...SC.BACnetSC, deviceUuid: 'x' } });
        expect([steps, manager.GetConnectionState()]).toEqual([[], { activeTransport: 'BACnetIP', sessionId: 1 }]);
    });

    it('tells of a taken port in a notice and a dialog', async () => {
        const { connect, ip, notices } = setUp();
        ip.Connect.mockRejectedValue(new BacnetIpPortInUse(47808, '192.168.1.10'));
        await connect(IP);
        // `[^]*` also matches line breaks, so the adapter's name and the taken address may stand
        // on different lines.
        const details = expect.stringMatching(/\[\*\*eth0\*\*\][^]*\*\*\*192\.168\.1\.10:47808\*\*\* is already in use/);
        expect(notices()).toMatchObject([
            { name: 'network', parameters: { subType: 'networkError', fullDescription: details } },
            { type: 'hardError', title: 'BACnet IP Port In Use', details },
        ]);
    });
});

it('gives the later request the last word', async () => {
    vi.useFakeTimers();
    const { manager, connect, ip, states, beforeTakeDown } = setUp();
    // The third argument of `setTimeout` is passed to `resolve`, so the connect succeeds after
    // five seconds.
    ip.Connect.mockImplementation(() => new Promise(resolve => setTimeout(resolve, 5000, true)));
    void connect(IP);
    // One second in, the connect has four still to go when the disconnect is asked for.
    await vi.advanceTimersByTimeAsync(1000);
    void manager.NetworkDisconnect('BACnetIP');
    await vi.runAllTimersAsync();
    // The disconnect waits for its turn: the link first comes up and is then taken down, and both
    // count as a session.
    expect(states().slice(-2)).toMatchObject([{ state: 'connected' }, { state: 'disconnected' }]);
    expect(manager.GetConnectionState()).toEqual({ activeTransport: null, sessionId: 2 });
    expect(beforeTakeDown).toHaveBeenLastCalledWith(['BACnetIP']);
});

it('tells a page that is loaded anew how each network stands, and keeps the link', async () => {
    const { manager, connect, ip, states } = setUp();
    expect(manager.GetRequestInUse()).toBeUndefined();
    // Compares the number of records before and after, so just those sent by `TellStates` are
    // returned.
    const tellAgain = () => {
        const before = states().length;
        manager.TellStates();
        return states()
            .slice(before)
            .map(({ networkName, state }) => `${networkName} ${state}`);
    };
    expect(tellAgain()).toEqual([]);
    const connecting = connect({ BACnetIP: { ...IP.BACnetIP, recordWiresharkLog: true } });
    // During the connect the request in use is an empty object, no longer undefined; its block
    // appears once the link is up.
    expect([tellAgain(), manager.GetRequestInUse()]).toEqual([['BACnetIP connecting'], {}]);
    await connecting;
    expect(tellAgain()).toEqual(expect.arrayContaining(['BACnetIP connected', 'BACnetSC disabled']));
    // The adapter's name is not part of the answer.
    expect(manager.GetRequestInUse()).toEqual({ BACnetIP: { enabled: true, recordWiresharkLog: true } });
    // Once the adapter can say whether it records, its word replaces the flag from the request.
    Object.assign(ip, { IsRecording: () => false }); // the disk is full
    expect(manager.GetRequestInUse()).toEqual({ BACnetIP: { enabled: true, recordWiresharkLog: false } });
    // Telling the states again has neither connected nor disconnected anything.
    expect([ip.Connect.mock.calls.length, ip.Disconnect.mock.calls.length]).toEqual([1, 0]);
});

it.each(['linkLost', 'connectRefused'] as const)(
    'fails the network on %s, unless a connect has overtaken the report',
    async report => {
        const { manager, connect, ip, states, notices, messenger, steps } = setUp();
        // No network has the empty name, so this changes nothing. Awaiting it lets the reports
        // made before it be worked off first.
        const settle = () => manager.NetworkDisconnect('');
        await connect(IP);
        // Not awaited: the report on the next line must arrive while this connect is under way,
        // and so concerns the earlier link.
        void connect(IP);
        ip.reports[report]('Old news.');
        await settle();
        expect(manager.GetConnectionState().activeTransport).toBe('BACnetIP');

        // The link must be down before the report, as a real one would be.
        ip.isUp = false;
        ip.reports[report]('Gone.');
        await settle();
        expect(states().at(-1)).toMatchObject({
            networkName: 'BACnetIP',
            enabled: true,
            state: 'failed',
            error: { message: 'Gone.' },
        });
        // Exactly one notice, so "Old news." has left none.
        expect(notices()).toMatchObject([{ name: 'network', parameters: { fullDescription: 'Gone.' } }]);
        expect(messenger.StatsSet).toHaveBeenLastCalledWith(['IP', 'Enabled'], false);
        expect(steps.slice(-3)).toEqual(['clear queue', 'clear in flight', 'active null']);
    },
);

it('keeps what waits for a link that comes back by itself, and tells of its absence once', async () => {
    const { manager, connect, sc, states, notices, steps } = setUp();
    const settle = () => manager.NetworkDisconnect('');
    await connect({ ...SC, _meta: { requestId: 'r1' } });
    steps.length = 0;
    sc.isUp = false;
    sc.reports.linkInterrupted('No hub answers.');
    await settle();
    const record = { networkName: 'BACnetSC', enabled: true, requestId: 'r1' };
    // An interruption shows as connecting with an error, and keeps the request id of the connect
    // that set the link up.
    expect(states().at(-1)).toMatchObject({ ...record, state: 'connecting', error: { code: 'CONNECTION_LOST' } });
    // The session number stays, since the same connection is expected back; after the return it is
    // still 1.
    expect(manager.GetConnectionState()).toEqual({ activeTransport: null, sessionId: 1 });
    sc.isUp = true;
    sc.reports.linkResumed();
    await settle();
    expect(states().at(-1)).toMatchObject({ ...record, state: 'connected', error: null });
    expect(manager.GetConnectionState()).toEqual({ activeTransport: 'BACnetSC', sessionId: 1 });
    expect(notices()).toMatchObject([{ parameters: { fullDescription: 'No hub answers.' } }]);
    // Neither the queue nor the requests in flight were cleared, so waiting work survives the gap.
    expect(steps).toEqual(['active null', 'active BACnetSC']);

    sc.reports.turnsChanged('No turn.');
    await settle();
    // A missing turn on the bus does not end the connection: the state stays connected and carries
    // the error until a report without text lifts it.
    expect(states().at(-1)).toMatchObject({ ...record, state: 'connected', error: { code: 'NO_TOKEN', message: 'No turn.' } });
    sc.reports.turnsChanged();
    await settle();
    expect(states().at(-1)).toMatchObject({ ...record, state: 'connected', error: null });

    sc.isUp = false;
    sc.reports.linkInterrupted('Again.');
    await manager.NetworkDisconnect('BACnetSC');
    sc.isUp = true;
    // The user has disconnected during the gap, so the link's return must not make it active
    // again.
    sc.reports.linkResumed();
    await settle();
    expect(manager.GetConnectionState()).toEqual({ activeTransport: null, sessionId: 2 });
});

it('tells of a link that was to come back by itself, and has found its port taken, in place of its absence', async () => {
    const { manager, connect, ip, states, notices } = setUp();
    await connect(IP);
    ip.isUp = false;
    ip.reports.linkInterrupted('The cable is out.');
    const { message } = new BacnetIpPortInUse(47808, '192.168.1.10');
    // Follows the interruption without a pause; both reports are worked off in order by the call
    // below.
    ip.reports.linkLost(message);
    await manager.NetworkDisconnect('');
    expect(states().at(-1)).toMatchObject({ state: 'failed', error: { code: 'CONNECTION_LOST', message } });
    // The interruption and the final failure each get a notice, and the second one gives the port
    // message as advice.
    expect(notices()).toMatchObject([{ name: 'network' }, { name: 'network', parameters: { advice: message } }]);
});

describe('a connect that waits for its hub', () => {
    // `Connect` stays pending until the test settles it. `end` belongs to the latest call, so
    // after a second connect `answer` resolves that one.
    function waitForHub() {
        const parts = setUp();
        let end: { resolve(isUp: boolean): void; reject(reason: Error): void };
        parts.sc.Connect.mockImplementation(() => new Promise((resolve, reject) => (end = { resolve, reject })));
        // A cancel may come before `Connect` was ever called, when there is nothing to reject yet.
        parts.sc.CancelConnect.mockImplementation(() => end?.reject(new Error('Called off.')));
        const isAtWork = () => vi.waitFor(() => expect(parts.sc.Connect).toHaveBeenCalled());
        return { ...parts, isAtWork, answer: () => end.resolve(true) };
    }
    type Parts = ReturnType<typeof waitForHub>;

    it.each<[string, (parts: Parts) => Promise<void>, string | null]>([
        ['a disconnect', ({ manager }) => manager.NetworkDisconnect('BACnetSC'), null],
        ['a connect to another network', ({ connect }) => connect(IP), 'BACnetIP'],
        ['a connect to no network', ({ connect }) => connect({}), null],
    ])('ends at once with %s, without a word of failure', async (_, follow, active) => {
        // Runs once with the follow-up before the adapter is asked, and once while it waits.
        // `Number(isLate)` is thus the expected count of connects, 0 or 1.
        for (const isLate of [false, true]) {
            const parts = waitForHub();
            void parts.connect(SC);
            if (isLate) await parts.isAtWork();
            await follow(parts);
            expect(parts.sc.Connect).toHaveBeenCalledTimes(Number(isLate));
            const states = parts.states().filter(({ networkName }) => networkName === 'BACnetSC');
            // A single record: no failure is told when a connect is called off.
            expect(states).toMatchObject([{ state: 'disconnected' }]);
            expect(parts.notices()).toEqual([]);
            expect(parts.manager.GetConnectionState().activeTransport).toBe(active);
        }
    });

    it('gives way to other settings, and is the answer to the same ones', async () => {
        const { connect, sc, isAtWork, answer, connected } = waitForHub();
        void connect(SC);
        await isAtWork();
        const other = { ...SC.BACnetSC, primaryHub: 'wss://other' };
        // Another hub means other settings, so the waiting attempt is cancelled and `Connect` runs
        // a second time.
        void connect({ BACnetSC: { ...other, clientPrivateKeyPassword: 'secret' } });
        await vi.waitFor(() => expect(sc.Connect).toHaveBeenCalledTimes(2));
        // As a window that was reloaded does; it has forgotten the password.
        const again = connect({ BACnetSC: { ...other, clientPrivateKeyPassword: '' } });
        // Two networks at once are refused, and the attempt that waits goes on undisturbed.
        void connect({ ...IP, ...SC });
        answer();
        await again;
        expect(sc.Connect).toHaveBeenCalledTimes(2);
        expect(sc.CancelConnect).toHaveBeenCalledOnce();
        // Of the four requests one link came up, and it is announced once.
        expect(connected()).toHaveLength(1);
    });
});

it('does not hold the shutdown for a link that never closes', async () => {
    vi.useFakeTimers();
    const { manager, ip } = setUp();
    // This promise never settles, so the shutdown has to finish by a time limit of its own, three
    // seconds at most.
    ip.Disconnect.mockReturnValue(new Promise(() => undefined));
    const done = vi.fn();
    void manager.disconnectAllNetworks().then(done);
    await vi.advanceTimersByTimeAsync(3000);
    expect(done).toHaveBeenCalled();
});
