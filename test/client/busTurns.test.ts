/*
 * Plays an MS/TP link on which a request leaves only when the test grants a turn, and checks that
 * the client tells waiting for the bus from waiting for a device. A request goes from ask through
 * the client to HeldLink.SendMessage, which notes its invoke ID in held. From there takeTurn
 * reports it as left, or Withdraw takes it back; receive feeds in a frame from station 9, and gap
 * is what the link says about the token. Every test calls start for a client and link of its own,
 * so invoke IDs begin at 0 in each.
 */
import { expect, it, vi } from 'vitest';
import type { AdapterReports, Gap, NetworkAdapterContract } from '../../src/BACnetClient/networking/types/NetworkAdapterContract';
import { BrokerNames as N } from '../../src/Common/BrokerNames';
import type { TaskMeta } from '../../src/Common/Tasks';
import { ProcedureReplyWaiters } from '../../src/BACnetClient/procedures/replies/ProcedureReplyWaiters';
import { StackProcedureClient } from '../../src/BACnetClient/procedures/replies/StackProcedureClient';
import { StartTestClient } from '.';

const READ = N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
const networkKey = '/MSTP/9/0//7';
const properties = [{ objectType: 2, objectInstance: 1, propertyIdentifier: 85 }];
const NOT_SENT = 'Not sent: this station gets no token.';

/** MS/TP, without the bus: what is sent leaves when the test says so. */
class HeldLink implements NetworkAdapterContract {
    gap?: Gap;
    /**
     * Invoke IDs handed over but not yet sent, oldest first. Both takeTurn and Withdraw change
     * this array in place.
     */
    readonly held: number[] = [];
    private reports?: AdapterReports;
    private readonly received: Uint8Array[] = [];

    ReportTo = (reports: AdapterReports) => void (this.reports = reports);
    IsConnected = () => true;
    Connect = async () => true;
    Disconnect = async () => {};
    DescribeConnectionString = ([mac]: Uint8Array) => String(mac);
    /**
     * Hands over one frame a call, and 0 when none is left. The source is the single octet 9,
     * which DescribeConnectionString turns into the same '9' that takeTurn reports.
     */
    RecvMessage: NetworkAdapterContract['RecvMessage'] = (message, _size, source, sourceLength) => {
        const next = this.received.shift();
        if (!next) return 0;
        message.set(next);
        source[0] = 9;
        sourceLength[0] = 1;
        return next.length;
    };
    GetGap = () => this.gap;
    /**
     * Takes out only what still waits: an ID that has left is not found, and held stays as it is.
     */
    Withdraw: NonNullable<NetworkAdapterContract['Withdraw']> = ({ invokeId }) => {
        const at = this.held.indexOf(invokeId);
        if (at >= 0) this.held.splice(at, 1);
        return () => true;
    };

    SendMessage = (
        message: Uint8Array,
        length: number,
        _to: Uint8Array,
        _toLength: number,
        _type: number,
        isBroadcast: boolean,
    ) => {
        // Bit 0x20 of the control octet says that a destination follows: network, address length,
        // address and hop count. The invoke ID is the third octet of a confirmed request, so it
        // stands at 4 without a destination and at 8 plus the address length with one, which is 9
        // for a one-octet address.
        const isRouted = message[1]! & 0x20;
        if (!isBroadcast) this.held.push(message[isRouted ? 8 + message[4]! : 4]!);
        return length;
    };

    /** From station 9. */
    receive(...npdu: number[]): void {
        // The frame is queued before the report, so that a reader who calls RecvMessage at once
        // finds it.
        this.received.push(Uint8Array.from(npdu));
        this.reports?.frameWaiting();
    }

    takeTurn(): void {
        // Emptying held first means that a request sent in answer to a report waits for the next
        // turn.
        for (const invokeId of this.held.splice(0))
            this.reports?.requestLeft({ connectionString: '9', station: { network: 0, address: '' }, invokeId });
    }
}

async function start() {
    const link = new HeldLink();
    const client = await StartTestClient([], { adapters: { BACnetMSTP: link } });
    client.tell(N.EVENT_BACNET_CLIENT_NETWORK_CONNECT, {
        action: N.EVENT_BACNET_CLIENT_NETWORK_CONNECT,
        parameters: { BACnetMSTP: { enabled: true, port: 'COM1', baudRate: 9600, MSTPAddress: 4, maxMaster: 127 } },
    });
    // Requests are only asked for once the link is up.
    await vi.waitUntil(() => client.sent(N.EVENT_BROKER_BACNET_CLIENT_NETWORK_CONNECTED).length > 0);
    const ask = (_meta: TaskMeta, ms: number) => client.ask(READ, { networkKey, properties, _meta }, ms);
    return { client, link, ask, isSilent: () => client.runtime.inFlight.isSilent(networkKey) };
}

it("doesn't blame a device for the wait for our turn on the bus, only for its own silence", async () => {
    const { client, link, ask, isSilent } = await start();
    // Twenty seconds without a turn bring nothing but the acceptance. The time for the reply
    // counts from takeTurn: 2.5 s later all is quiet, and 4.5 s later the request has timed out
    // after 3 point something seconds.
    const waiting = await ask({ requestId: 'r' }, 20_000);
    expect([waiting.results, waiting.notices, isSilent()]).toMatchObject([[{ ok: true }], [], false]);
    link.takeTurn();
    await client.run(2500);
    expect(client.outcomeOf('r').notices).toEqual([]);
    await client.run(2000);
    expect(client.outcomeOf('r').results.at(-1)?.reason).toMatch(/^Timed out waiting for a reply after 3\.\ds\.$/);
    expect(isSilent()).toBe(true);
});

it('says that a request was not sent when nobody passes us the token; polls fail without a notification', async () => {
    const { link, ask, isSilent } = await start();
    link.gap = 'long';
    const own = await ask({}, 5000);
    expect(own.results).toMatchObject([{ ok: true }, { ok: false, outcome: 'noTurn', reason: NOT_SENT }]);
    expect(own.notices).toMatchObject([{ outcome: 'noTurn', explanation: NOT_SENT }]);
    const poll = await ask({ origin: 'deviceHealthPoller' }, 5000);
    expect(poll).toMatchObject({ results: [{ ok: true }, { ok: false, reason: NOT_SENT }], notices: [] });
    // An empty held shows that both requests were taken back, so neither can leave with a later
    // turn.
    expect([isSilent(), link.held]).toEqual([false, []]);
});

it('reports none as not sent that leaves at the last moment, and sends those of a scan again', async () => {
    const { client, link, ask } = await start();
    link.gap = 'long';
    // Kept to be put back for the scan below. The replacement leaves the request in held, and its
    // answer stays false until the departure has been reported.
    const { Withdraw } = link;
    // It has left by then, which is told late.
    let isTold = false;
    link.Withdraw = () => () => isTold;
    expect((await ask({}, 8000)).results).toHaveLength(1);
    link.takeTurn();
    isTold = true;
    await client.run(2500);
    expect(client.sent(N.EVENT_BROKER_COMMAND_RESULT)).toHaveLength(1);
    await client.run(5000);

    Object.assign(link, { Withdraw, gap: undefined });
    await ask({ requestId: 's', discoveryRunId: 'run' }, 10);
    link.gap = 'long';
    // The scan's read is taken back without a result or a notice, and is in held again within a
    // second of the gap's end.
    await client.run(10_000);
    expect([client.outcomeOf('s'), link.held]).toMatchObject([{ results: [{ ok: true }], notices: [] }, []]);
    link.gap = undefined;
    await client.run(1000);
    expect(link.held).toHaveLength(1);
});

it('takes back at once what still waits for its turn after a sleep of the computer, and sends only the reads again', async () => {
    const { client, link, ask } = await start();
    const write = { networkKey, properties: [{ ...properties[0]!, dataType: 4, value: '1' }], _meta: { retryCount: 2 } };
    const { results } = await client.ask(N.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY, write, 10);
    await ask({ discoveryRunId: 'run' }, 10);
    const name = { networkKey, properties: [{ ...properties[0]!, propertyIdentifier: 77 }] };
    await client.ask(READ, name, 10);
    // The write has ID 0, the scan's read 1 and the plain read 2.
    expect([results.length, link.held]).toEqual([1, [0, 1, 2]]);
    client.sleep();
    await client.run(2000);
    // The reads come back under the new IDs 3 and 4. The write does not, although it had two
    // retries left: it might now reach a device on another network, so it ends with the one reason
    // below.
    expect(link.held).toEqual([3, 4]);
    const reasons = client.sent(N.EVENT_BROKER_COMMAND_RESULT).flatMap(({ reason }) => reason ?? []);
    expect(reasons).toEqual(['Not sent: this computer was asleep, and may be on another network by now.']);
});

it('lets nothing leave with a later turn whose user has stopped waiting for it', async () => {
    const { client, link, ask } = await start();
    await ask({ requestId: 'stopped' }, 10);
    await ask({ requestId: 'other' }, 10);
    client.tell(N.EVENT_BACNET_CLIENT_BACNET_REQUEST_DROP, 'stopped');
    await client.run(1500);
    // ID 0 was the dropped request; the other one keeps its place.
    expect(link.held).toEqual([1]);
    expect(client.outcomeOf('stopped').results.at(-1)).toMatchObject({ ok: false, outcome: 'noTurn' });
});

it('calls none not sent whose first try has left', async () => {
    const { client, link, ask } = await start();
    // One retry: the first try leaves with the turn, the second meets the gap. The device may have
    // acted on the first, so the outcome must not be noTurn.
    await ask({ requestId: 'r', retryCount: 1 }, 100);
    link.takeTurn();
    link.gap = 'long';
    await client.run(10_000);
    const { results, notices } = client.outcomeOf('r');
    const reason = expect.stringMatching(/^Timed out .*s\. The next try failed: Not sent: this station gets no token\.$/);
    expect(results.at(-1)).toMatchObject({ ok: false, outcome: 'unanswered', reason });
    // For the notice it is a timeout like any other.
    expect(notices).toMatchObject([{ outcome: 'unanswered' }]);
    expect(notices[0]).not.toHaveProperty('explanation');
});

it('gives up no request of a procedure that can still reach its device', async () => {
    const { client, link } = await start();
    const waiters = new ProcedureReplyWaiters();
    // Sends the runtime's timeouts to this test's own waiters, on which the device's promise
    // depends.
    client.runtime.procedures.DeliverTimeout = waiters.DeliverTimeout;
    const device = new StackProcedureClient(networkKey, 6000, waiters, () => client.runtime);
    const ended = vi.fn();
    void device.ReinitializeDevice('start restore', '').then(ended);
    // After 28 s the request still waits and the procedure with it. By 32 s both have ended
    // together, so no later turn can start a restore that has been given up.
    await client.run(28_000);
    expect([ended.mock.calls, link.held.length]).toEqual([[], 1]);
    await client.run(4000);
    expect([ended.mock.calls, link.held.length]).toEqual([[[{ kind: 'timeout', outcome: 'noTurn', explanation: NOT_SENT }]], 0]);
});

it('ends what still waits for its turn when the router knows no way to its network, and blames the router for it', async () => {
    const { client, link } = await start();
    const { results } = await client.ask(READ, { networkKey: '/MSTP/9/6/01/7', properties, _meta: { requestId: 'r' } });
    expect([results.length, link.held]).toEqual([1, [0]]);
    // A network layer message (0x80) of type 3, reject message to network, with reason 1, no
    // route, for network 6 in two octets. The request is still in held at this point, so the
    // reject has to end it without a turn.
    link.receive(1, 0x80, 3, 1, 0, 6);
    await client.run(1500);
    const explanation = 'Not delivered: the router at 9 knows no way to network 6.';
    expect(client.outcomeOf('r')).toMatchObject({ results: [{ ok: true }, { reason: explanation }], notices: [{ explanation }] });
    expect(link.held).toEqual([]);
});
