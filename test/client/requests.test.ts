/*
 * Follows single requests from the task that the page sends to the replies, results and notices
 * that come back, with a simulated device that delays, refuses, aborts or stays silent. A result
 * tells how a send went or how the request ended; a notice is what the user is shown when it
 * failed. Many tests hang on the timeout of a little over 3 s: their waits lie on purpose just
 * before or just after it. Later groups cover what may be sent again, what the activity log shows
 * and hides, and that a throwing part does not stop the rest. Each test starts its own client,
 * whose first request has invoke id 0.
 */
import { describe, expect, it, vi } from 'vitest';
import { systemClock } from '../../src/BACnetClient/contracts/Clock';
import { BrokerNames as N, type TaskAction } from '../../src/Common/BrokerNames';
import { BodyOf, ErrorOf, NumberOf, PropertyResultsOf, TextOf } from '../../src/Common/Packet';
import type { TaskMeta } from '../../src/Common/Tasks';
import { Frames } from '../Packets';
import type { DeviceDescription } from '../site';
import { Breakdown } from '../site';
import type { TestClient } from '.';
import { OWN_INSTANCE, StartTestClient } from '.';

const READ = N.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
const WRITE = N.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY;
/**
 * Whatever is passed replaces the default as a whole: given `objects`, the analog value 1 that
 * `read` asks for exists only if they contain it.
 */
const device = (more: Partial<DeviceDescription> = {}): DeviceDescription => ({
    instance: 7,
    objects: [{ id: 'analog-value 1', properties: { 'present-value': 21.5 } }],
    ...more,
});
const element = (propertyIdentifier: number, more = {}) => ({ objectType: 2, objectInstance: 1, propertyIdentifier, ...more });
const read = (client: TestClient, _meta: TaskMeta = {}, ms?: number, property = element(85)) =>
    client.ask(READ, { networkKey: client.keyOf(7), properties: [property], _meta }, ms);

describe('a read', () => {
    it.each([{}, { network: 5 }])('is answered, under the key of its request: %o', async where => {
        const client = await StartTestClient([device(where)]);
        // as a user might type it
        const networkKey = `${client.keyOf(7).replace(':47808', '').toLowerCase().replace('ip', 'IP')}/2/01`;
        // The key lacks the port, is in lower case except for IP, and has 01 for the object's
        // instance. The reply is still expected under the regular key, which ends in /2/1.
        const { results, replies, notices } = await client.ask(READ, { networkKey, properties: [element(85)] }, 1000);
        expect(results).toMatchObject([{ ok: true, invokeId: 0, action: READ }]);
        expect(replies.map(reply => NumberOf(PropertyResultsOf(reply)[0]?.value, 'Real'))).toEqual([21.5]);
        // The reply's network key is itself the name of a field in the message, next to three
        // fixed ones.
        expect(Object.keys(client.page.replies[0]!).sort()).toEqual([
            `${client.keyOf(7)}/2/1`,
            'requestData',
            'requestId',
            'timeStamp',
        ]);
        expect(client.page.activity.map(({ direction }) => direction)).toEqual(['outbound', 'inbound']);
        expect(client.sent(N.EVENT_STATS_UPDATE).flatMap(({ increment }) => increment.map(({ key }) => String(key)))).toEqual(
            expect.arrayContaining([
                'BACnetService,confirmedRequestPDU,Sent',
                `NetworkKey:${client.keyOf(7)},BACnetService,complexACKPDU,Recv`,
            ]),
        );
        expect([notices, client.logged()]).toEqual([[], []]);
    });

    it('may go to an address of which nobody knows the device', async () => {
        const client = await StartTestClient([device()]);
        // Cuts the device instance off the end of the key, so that just the address is left.
        const networkKey = client.keyOf(7).replace(/7$/, '');
        // The two go out together: 85 brings a value and 600 a refusal, and each counts as one
        // reply to its own request.
        const answers = await Promise.all(
            [85, 600].map(property => client.ask(READ, { networkKey, properties: [element(property)] }, 50)),
        );
        expect(answers.map(({ replies }) => replies.length)).toEqual([1, 1]);
        expect(client.logged()).toEqual([]);
    });

    it('tells of the device also when its Device object is asked by a path of its own, as the monitor list does', async () => {
        const client = await StartTestClient([device()]);
        const networkKey = client.keyOf(7);
        const vendor = { objectType: 8, objectInstance: 7, propertyIdentifier: 120 };
        await client.ask(READ, { networkKey: `${networkKey}/8/7`, properties: [vendor] }, 50);
        // The request went to the path ending in /8/7, yet the value has to be found under the
        // device's plain key, where the rest of the program looks a device up.
        expect(client.runtime.networkCatch.get(networkKey, 120)).toBeDefined();
    });

    it('is refused, which marks a property as unavailable but not for one of its elements', async () => {
        const client = await StartTestClient([device()]);
        // An entry under the object's key is what marks a property as unavailable, or holds its
        // value if it was read.
        const isMarked = (property: number) => client.runtime.networkCatch.has(`${client.keyOf(7)}/2/1`, property);
        const { notices, replies } = await read(client, {}, 50, element(600));
        expect(TextOf(ErrorOf(replies[0]), 'ErrorCode')).toBe('unknownProperty');
        expect(notices).toMatchObject([{ networkKey: client.keyOf(7), payload: { BACnetPacket: replies[0] } }]);
        expect(
            (await read(client, {}, 50, element(85, { usePropertyArrayIndex: true, propertyArrayIndex: 17 }))).notices,
        ).toHaveLength(1);
        // Property 600 is unknown to the object, so it is marked. Element 17 of property 85 is
        // refused too, but that says nothing about 85 as a whole, which must stay readable.
        expect([isMarked(600), isMarked(85)]).toEqual([true, false]);
    });

    it('ends at once, without a resend, when the router knows no way to the network', async () => {
        const client = await StartTestClient([device({ network: 5 })]);
        // Same router, but a network it has no route to: it answers that itself, so no device is
        // involved.
        const networkKey = client.keyOf(7).replace('/5/', '/6/');
        const _meta = { retryCount: 2 };
        const { results, notices } = await client.ask(READ, { networkKey, properties: [element(85)], _meta }, 3000);
        const sentence = expect.stringMatching(/^Not delivered: the router at [\d.:]+ knows no way to network 6\.$/);
        // Two resends are allowed and 3 s pass, yet there is one send and one end. A resend would
        // add another ok result between them.
        expect(results).toMatchObject([
            { ok: true, outcome: 'sent' },
            { ok: false, outcome: 'undelivered', reason: sentence },
        ]);
        // The notice has the form of a timeout though none ran out; `outcome` is what tells the
        // two apart.
        expect(notices).toMatchObject([{ _synthetic: 'timeout', outcome: 'undelivered', explanation: sentence }]);
    });

    it('is aborted', async () => {
        const client = await StartTestClient([
            device({
                before() {
                    throw Breakdown.abort('out-of-resources');
                },
            }),
        ]);
        // 10 s leave room for a timeout to show up after the abort. The single result, that of the
        // send, proves that the abort has ended the request for good.
        const { notices, results } = await read(client, {}, 10_000);
        expect(notices).toMatchObject([{ payload: { BACnetPacket: { AbortPDU: { _abortReason: 'outOfResources' } } } }]);
        expect(results).toHaveLength(1);
    });

    it('is lost, sent again as often as it says, and reported once', async () => {
        const client = await StartTestClient([device({ silent: true })]);
        // The count comes as text and still means two resends: three sends with the invoke ids 0,
        // 1 and 2, then one result for the end. 12 s are enough for three timeouts of a little
        // over 3 s.
        const { results, notices } = await read(client, { retryCount: '2' }, 12_000);
        expect(results.map(({ invokeId, reason }) => invokeId ?? reason)).toEqual([
            0,
            1,
            2,
            expect.stringMatching(/^Timed out waiting for a reply after 3\.\ds\.$/),
        ]);
        // One notice for the three tries, carrying the invoke id of the last.
        expect(notices).toMatchObject([
            { _synthetic: 'timeout', outcome: 'unanswered', _timeoutInvokeId: 2, networkKey: client.keyOf(7) },
        ]);
        const busy = client
            .sent(N.EVENT_BROKER_CONFIRMED_REQUESTS_UPDATE)
            .map(update => update.byDeviceNetworkKey[client.keyOf(7)]);
        // The device counts as having one request open up to the last update but one. At the end
        // its entry is gone, not 0.
        expect([busy[0], busy.at(-2), busy.at(-1)]).toEqual([1, 1, undefined]);
    });

    it('is answered at its second try, by the timeout that the settings have by then', async () => {
        const client = await StartTestClient([device({ silent: true })]);
        client.settings.apduTimeout = 10;
        await client.run(5000);
        // With the usual timeout of some 3 s a resend would have been made within these 9 s. One
        // result shows that the new setting of 10 s is in force.
        expect((await read(client, { requestId: 'r', retryCount: 1 }, 9000)).results).toHaveLength(1);
        client.site.device(7).traits.silent = false;
        // Takes the time to about 11 s after the request, past the 10 s, so the second try goes
        // out to a device that answers again.
        await client.run(2000);
        expect(client.outcomeOf('r')).toMatchObject({ results: [{ ok: true }, { ok: true }], replies: [{}], notices: [] });
    });

    it.each<[string, TaskMeta, object]>([
        ['of a poll: it asks again', { origin: 'deviceHealthPoller' }, { replies: [{}], notices: [] }],
        ['of a scan: it asks again', { discoveryRunId: 'run' }, { replies: [{}], notices: [] }],
        ['of the user: he is told', {}, { replies: [], notices: [{}] }],
    ])(
        'may lose its answer with the hub that should bring it, which is no fault of the device; one %s',
        async (_, _meta, outcome) => {
            const client = await StartTestClient([device({ silent: true })]);
            await read(client, { requestId: 'r', ..._meta }, 100);
            // Reported 100 ms after the send, so the request is out and unanswered. The device
            // answers from here on, but does not answer the lost request again: a reply can only
            // come from a new one.
            client.adapter.reports!.answersLost();
            client.site.device(7).traits.silent = false;
            await client.run(5000);
            expect(client.outcomeOf('r')).toMatchObject(outcome);
            // A lost hub must not make the device count as silent.
            expect(client.runtime.inFlight.isSilent(client.keyOf(7))).toBe(false);
        },
    );

    it('is answered in time though this computer has stood still before it read that', async () => {
        let stoodMs = 0;
        // Only the elapsed time jumps, as when the process is halted; the time of day stays as it
        // is.
        const clock = { now: systemClock.now, elapsed: () => systemClock.elapsed() + stoodMs };
        const client = await StartTestClient([device({ delayMs: 490 })], { clock });
        await read(client, { requestId: 'r' }, 10);
        // The answer is due at 490 ms, but by the elapsed clock it is read after more than 5 s,
        // beyond the timeout. What has arrived must therefore be read before old requests are
        // given up.
        stoodMs = 5000;
        await client.run(1500);
        expect(client.outcomeOf('r')).toMatchObject({ results: [{ ok: true }], replies: [{}], notices: [] });
    });

    it('never takes the answer to another one for its own, though the clock is put forward meanwhile', async () => {
        const objects = [1, 2].map(value => ({ id: `analog-value ${value}`, properties: { 'present-value': value } }));
        const client = await StartTestClient([device({ objects, delayMs: 900 })]);
        await read(client, { requestId: '1' }, 100);
        // Puts the time of day forward by an hour while the first read is open. If ages were taken
        // from it, the first request would seem long expired and its invoke id free for the
        // second.
        vi.setSystemTime(Date.now() + 3_600_000);
        await client.run(100);
        await read(client, { requestId: '2' }, 2500, element(85, { objectInstance: 2 }));
        const valuesOf = (id: string) =>
            client.outcomeOf(id).replies.map(reply => NumberOf(PropertyResultsOf(reply)[0]?.value, 'Real'));
        // Each object holds its own number as value, so an answer given to the wrong request shows
        // as a wrong number.
        expect(['1', '2'].map(valuesOf)).toEqual([[1], [2]]);
    });

    it('takes a late reply once, and drops the copies of a timely one', async () => {
        const client = await StartTestClient([device({ silent: true })]);
        const answer = async (invokeId: number) => {
            // Each answer arrives twice, as a network may duplicate a frame.
            for (const _copy of [1, 2])
                client.adapter.receive(
                    Frames.ReadPropertyAck([2, 1], 85, 1, { invokeId }),
                    client.site.device(7).station.address,
                );
            await client.run();
            // Empties the page's list as it reads it, so the next call sees just its own replies.
            // A reply that matches no request has no request id and gives its action instead.
            return client.page.replies.splice(0).map(({ requestId, requestData }) => requestId ?? requestData.action);
        };
        await read(client, { requestId: 'late' }, 4000);
        // After 4 s the request has timed out. The first copy is still matched to it as its late
        // reply, which uses it up, so the second finds nothing and is logged once.
        expect(await answer(0)).toEqual(['late', 'unknown']);
        expect(client.logged()).toEqual([expect.stringContaining('Could not find the request')]);
        await read(client, { requestId: 'timely' });
        // Here the reply comes in time, and its copy is dropped without reaching the page as an
        // unknown reply.
        expect(await answer(1)).toEqual(['timely']);
    });

    it.each([
        ['an acknowledgement of another service', [0x20, 0, 5], 1],
        ['values that another service has read', [0x30, 0, 14, 0x0c, 0, 0x80, 0, 1, 0x1e, 0x29, 85, 0x4e, 0, 0x4f, 0x1f], 1],
        ['one segment that comes again and again', [0x3c, 0, 0, 4, 12, 0x0c, 0, 0x80, 0, 1], 20],
    ])('times out behind %s', async (_, apdu, times) => {
        const client = await StartTestClient([device({ silent: true })]);
        await read(client, { requestId: 'r' });
        // The length byte counts the six bytes ahead of the APDU as well: an APDU of 3 bytes gives
        // 9.
        const frame = Buffer.from([0x81, 0x0a, 0, apdu.length + 6, 1, 0, ...apdu]);
        for (let count = 0; count < times; count++) {
            client.adapter.receive(frame, client.site.device(7).station.address);
            // 20 copies at 500 ms apart last 10 s, about three timeouts. A repeated segment is no
            // progress and must not keep the request waiting.
            await client.run(500);
        }
        await client.run(4000);
        // nor is it a late answer
        client.adapter.receive(frame, client.site.device(7).station.address);
        await client.run();
        const { results, replies } = client.outcomeOf('r');
        // The request was sent and then timed out, nothing reached the page as its reply, and no
        // entry is left behind to block its invoke id.
        expect([results.map(({ ok }) => ok), replies, client.runtime.inFlight.size()]).toEqual([[true, false], [], 0]);
    });

    it('may wait for its turn on a bus: its timeout begins when it leaves, or withdraws it', async () => {
        const client = await StartTestClient([device({ silent: true, network: 5 })]);
        const Withdraw = vi.fn();
        // Records what the client asks the adapter to take back out of its waiting line.
        Object.assign(client.adapter, { Withdraw });
        // Has to name the request just as the client does when it withdraws it, for the same
        // object is compared at the end.
        const request = {
            connectionString: client.keyOf(7).split('/')[2]!,
            station: { network: 5, address: '01' },
            invokeId: 0,
        };
        expect((await read(client, {}, 2500)).notices).toEqual([]);
        // From here the timeout runs. 5 s after the request, but just 2.5 s after this, it has
        // still not run out.
        client.adapter.reports?.requestLeft(request);
        await client.run(2500);
        expect([client.notices(), Withdraw.mock.calls]).toEqual([[], []]);
        await client.run(4000);
        // By now 6.5 s have passed since it left: one notice, and one withdrawal that names this
        // very request.
        expect([client.notices().length, Withdraw.mock.calls]).toEqual([1, [[request]]]);
    });

    it('may wait long for its answer while its device answers hundreds of others', async () => {
        // The slow read is answered after 40 s and allows itself 60 s.
        const client = await StartTestClient([device({ delayMs: 40_000 })]);
        await read(client, { requestId: 'slow', timeoutMs: 60_000 }, 10);
        client.site.device(7).traits.delayMs = 0;
        await client.run(26_000);
        // An invoke id is one byte, so 300 reads go through all 256 values and have to step around
        // the one that the slow read still holds.
        for (let count = 0; count < 300; count++) await read(client, {}, 10);
        // About 49 s in total by now, past the 40 s after which the slow answer comes.
        await client.run(20_000);
        expect(client.outcomeOf('slow')).toMatchObject({ results: [{ ok: true }], replies: [{}] });
    });

    it('comes in segments that take longer than its timeout', async () => {
        // With the Device object itself the list has 201 identifiers. At 5 bytes each that is
        // about 1000 bytes, so it cannot fit into one APDU of 206 and has to come in segments.
        const objects = Array.from({ length: 200 }, (_, instance) => ({ id: `analog-value ${instance}` }));
        const client = await StartTestClient([
            device({ objects, maxApdu: 206, segmentation: 'segmented-both', delayMs: 1800, network: 5 }),
        ]);
        const { replies, notices } = await read(client, {}, 30_000, { objectType: 8, objectInstance: 7, propertyIdentifier: 76 });
        expect([replies.map(reply => PropertyResultsOf(reply)[0]?.value?.ObjectIdentifier), notices]).toMatchObject([
            [{ length: 201 }],
            [],
        ]);
    });
});

describe('a resend', () => {
    // Allows one resend, so a write that gets no answer is sent at most twice.
    const write = (client: TestClient, requestId: string, value: number, objectInstance = 1) =>
        client.ask(WRITE, {
            networkKey: client.keyOf(7),
            properties: [element(85, { objectInstance, dataType: 4, value: String(value) })],
            _meta: { requestId, retryCount: 1 },
        });

    it('is the last, and no timeout, once the try before it was answered late', async () => {
        const client = await StartTestClient([device({ delayMs: 4000 })]);
        // The first try times out after some 3 s and the second goes out; the answer to the first
        // comes at 4 s. Two more resends would be allowed, but the task has its answer.
        await read(client, { requestId: 'r', retryCount: 3 }, 4500);
        // The second try is therefore never answered. That must be neither a timeout nor a reason
        // to send a third.
        client.site.device(7).traits.silent = true;
        await client.run(20_000);
        expect(client.outcomeOf('r')).toMatchObject({ results: [{ ok: true }, { ok: true }], replies: [{}], notices: [] });
    });

    it('that still waits after a late answer makes no failure of it when the same is written again', async () => {
        const client = await StartTestClient([device({ delayMs: 3800 })]);
        await write(client, 'first', 1);
        // From here the adapter reports a gap, so the resend that falls due before the answer at
        // 3.8 s has to wait. The second write then supersedes it, which must not turn an answered
        // write into a failed one.
        Object.assign(client.adapter, { GetGap: () => 'short' });
        await client.run(5000);
        await write(client, 'second', 1);
        expect(client.outcomeOf('first')).toMatchObject({
            results: [{ ok: true }],
            replies: [{ SimpleAckPDU: {} }],
            notices: [],
        });
    });

    it('that finds no link tells of the try before it, which the device may have carried out', async () => {
        const client = await StartTestClient([device({ silent: true })]);
        await write(client, 'r', 1);
        // The link goes away between the first try and its resend.
        client.adapter.IsConnected = () => false;
        await client.run(4000);
        // The outcome is that of the first try, not that of the failed resend: to say the write
        // was not sent would be wrong, as the device may have done it.
        expect(client.outcomeOf('r').results.at(-1)).toMatchObject({
            outcome: 'unanswered',
            reason: expect.stringMatching(/^Timed out .*\. The next try failed: The Brindor is not/),
        });
    });

    it('is left out, as a first try that still waits, once its user has stopped waiting', async () => {
        const client = await StartTestClient([device({ silent: true })]);
        // What the page sends when its user no longer waits for a request.
        const drop = (requestId: string) => client.tell(N.EVENT_BACNET_CLIENT_BACNET_REQUEST_DROP, requestId);
        await write(client, 'sent', 1);
        drop('sent');
        await client.run(8000);
        // Now the gap holds back even the first try, so this write is dropped before it has left.
        Object.assign(client.adapter, { GetGap: () => 'short' });
        await write(client, 'waiting', 2);
        drop('waiting');
        Object.assign(client.adapter, { GetGap: () => undefined });
        await client.run(8000);
        // The write that was out still ends as unanswered, but without its resend. The one that
        // waited has no send at all, just its cancelling.
        expect(client.outcomeOf('sent').results).toMatchObject([{ ok: true }, { outcome: 'unanswered' }]);
        expect(client.outcomeOf('waiting').results).toMatchObject([{ outcome: 'cancelled' }]);
    });

    it('never undoes a later write to the same property', async () => {
        const client = await StartTestClient([device({ silent: true })]);
        await write(client, 'earlier', 1);
        await write(client, 'later', 2);
        await write(client, 'other', 3, 2);
        await client.run(8000);
        const sends = (requestId: string) => client.outcomeOf(requestId).results.map(({ ok }) => ok);
        // The resend of 1 would overwrite the later 2, so it is left out and the write ends after
        // one send. The later write and the one to another object are both sent twice.
        expect(['earlier', 'later', 'other'].map(sends)).toEqual([
            [true, false],
            [true, true, false],
            [true, true, false],
        ]);
    });

    const real = (value: string, more = {}) => element(85, { dataType: 4, value, ...more });
    const indexed = (propertyArrayIndex: number) => real('1', { usePropertyArrayIndex: true, propertyArrayIndex });
    // The same kind of write with its rows packed into hex. It has to be recognised as touching
    // the property that `real` writes, in both orders.
    const packed = { propertyArraysHex: '0200 01000000 55000000 00000000 00 00 04 0100 33' };
    const PACKED = N.EVENT_BACNET_CLIENT_SEND_WRITE_PROPERTY_ASYNC;
    const CONTROL = N.EVENT_BACNET_CLIENT_SEND_DEVICE_COMMUNICATION_CONTROL;

    const LIFE_SAFETY = N.EVENT_BACNET_CLIENT_SEND_LIFE_SAFETY_OPERATION;
    const FILE = N.EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE;
    const operator = { requestingProcessIdentifier: 1, requestingSource: 'Desk' };
    const object = { objectType: 2, objectInstance: 1 };
    const monitored = { subscriberProcessIdentifier: 1, monitoredObjectType: 2, monitoredObjectInstance: 1 };
    const file = { fileInstance: 1, fileAccessMethod: 0, fileStart: 0 };

    // The last column gives for each frame sent the place of the first one equal to it. With 0, 1,
    // 1 the second request was sent again and the first was not; with 0, 1, 0, 1 both were, as
    // they do not affect each other.
    it.each<[string, [TaskAction, object][], number[]]>([
        [
            'a packed write',
            [
                [WRITE, { properties: [real('1')] }],
                [PACKED, packed],
            ],
            [0, 1, 1],
        ],
        [
            'a write after a packed one',
            [
                [PACKED, packed],
                [WRITE, { properties: [real('1')] }],
            ],
            [0, 1, 1],
        ],
        ['a later row of its own task', [[WRITE, { properties: [real('1'), real('2')] }]], [0, 1, 1]],
        ['rows for other elements', [[WRITE, { properties: [indexed(1), indexed(2)] }]], [0, 1, 0, 1]],
        ...(
            [
                ['a device being enabled again', [CONTROL, { enableDisable: 1 }], [CONTROL, { enableDisable: 0 }]],
                [
                    'an alarm being sounded again',
                    [LIFE_SAFETY, { ...operator, requestOperation: 1 }],
                    [LIFE_SAFETY, { ...operator, requestOperation: 7 }],
                ],
                [
                    'an object being created again',
                    [N.EVENT_BACNET_CLIENT_SEND_DELETE_OBJECT, object],
                    [N.EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_IDENTIFIER, object],
                ],
                [
                    "a subscription's end",
                    [N.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, { ...monitored, lifetime: 60 }],
                    [N.EVENT_BACNET_CLIENT_SEND_CANCEL_SUBSCRIBE_COV, monitored],
                ],
                [
                    'a later write to one place of a file',
                    [FILE, { ...file, fileDataHex: '01' }],
                    [FILE, { ...file, fileDataHex: '02' }],
                ],
            ] as [string, [TaskAction, object], [TaskAction, object]][]
        ).map(([what, ...tasks]): [string, [TaskAction, object][], number[]] => [what, tasks, [0, 1, 1]]),
        [
            'a write to another place of the file',
            [
                [FILE, { ...file, fileDataHex: '01' }],
                [FILE, { ...file, fileStart: 1, fileDataHex: '01' }],
            ],
            [0, 1, 0, 1],
        ],
    ])('does not undo %s', async (_, tasks, order) => {
        // A silent device lets each request time out, so whatever may be sent again is.
        const client = await StartTestClient([device({ silent: true })]);
        for (const [action, fields] of tasks)
            await client.ask(action, { networkKey: client.keyOf(7), ...fields, _meta: { retryCount: 1 } });
        await client.run(6000);
        // behind the invoke id
        const requests = client.adapter.sent.map(({ frame }) => frame.subarray(9).join());
        // The frames are compared without their first nine bytes, because a resend has a new
        // invoke id and would otherwise never equal the request it repeats.
        expect(requests.map(request => requests.indexOf(request))).toEqual(order);
    });

    it.each([
        [N.EVENT_BACNET_CLIENT_SEND_REINITIALIZE_DEVICE, {}, 1],
        [N.EVENT_BACNET_CLIENT_SEND_CREATE_OBJECT_BY_TYPE, {}, 1],
        [N.EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE, { fileStart: '-1' }, 1],
        [N.EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE, { fileStartRecord: -1 }, 1],
        [N.EVENT_BACNET_CLIENT_SEND_ATOMIC_WRITE_FILE, { fileStart: 0 }, 2],
    ])('of %s %o makes %i sends, each with the password that nobody else sees', async (action, fields, sends) => {
        // Its length at the end is the number of sends.
        const passwords: unknown[] = [];
        const client = await StartTestClient([device()]);
        // Stands in for the real action: it notes the password and books the request as open, so
        // that it times out. `push` returns the new length, which serves as invoke id, 1 and then
        // 2.
        client.runtime.actions[action] = (task, { inFlight }) => ({
            ok: inFlight.set(task.parameters.networkKey, passwords.push(task.parameters.password), task),
        });
        const { notices } = await client.ask(
            action,
            { networkKey: client.keyOf(7), password: 'sesame', ...fields, _meta: { retryCount: 1 } },
            8000,
        );
        // Appending to a file, creating an object by type or restarting a device would happen
        // twice if just the answer was lost, so these are sent once. A write to a fixed place in a
        // file can be repeated. The resend still needs the real password.
        expect(passwords).toEqual(new Array(sends).fill('sesame'));
        // What the page gets back has the password masked, although the task kept it for the
        // resend.
        expect(notices).toMatchObject([{ requestData: { parameters: { password: '********' } } }]);
    });
});

it('tells of a broadcast as sent or not only once its link knows that', async () => {
    const client = await StartTestClient();
    const whoIs = { networkKey: '/IP/10.255.255.255:47808/0/', broadcast: true };
    const resultsFor = async (problem: string) => {
        // The link gives its verdict after 20 ms, so a result reported right after the send could
        // not carry this reason.
        const BroadcastProblem = () => new Promise(resolve => setTimeout(resolve, 20, problem));
        Object.assign(client.adapter, { BroadcastProblem });
        return (await client.ask(N.EVENT_BACNET_CLIENT_DISCOVER_DEVICES, whoIs)).results;
    };
    expect(await resultsFor('No way out.')).toMatchObject([{ ok: false, reason: 'No way out.' }]);
    expect(await resultsFor('')).toMatchObject([{ ok: true }]);
});

it('tells which write of a batch has failed', async () => {
    const client = await StartTestClient([device()]);
    const properties = [1, 2, 3].map(propertyArrayIndex => element(123, { usePropertyArrayIndex: true, propertyArrayIndex }));
    const fail = async (propertyArrayIndex?: number) => {
        // Books a batch by hand, without sending it, so that the error frame below has a request
        // to end.
        client.runtime.inFlight.set(client.keyOf(7), 7, {
            action: WRITE,
            parameters: { networkKey: client.keyOf(7), properties, _meta: { writePropertyMultiple: true } },
        });
        const firstFailedWriteAttempt = {
            objectIdentifier: { type: 2, instance: 1 },
            propertyIdentifier: 123,
            propertyArrayIndex,
        };
        client.adapter.receive(
            Frames.Error('writePropertyMultiple', { error: { errorClass: 2, errorCode: 40 }, firstFailedWriteAttempt }),
            client.site.device(7).station.address,
        );
        await client.run();
        return client.notices().at(-1)?.requestData.parameters?._meta?.writeResults;
    };
    // The failure names element 2, which is the second row: the row before it was written, and the
    // device did not get to the one after it.
    expect(await fail(2)).toMatchObject([{ status: 'success' }, { status: 'failed', index: 1 }, { status: 'not-attempted' }]);
    // Without an index the failure matches none of the three rows, so no row is given a state. The
    // user is still told, which makes two notices.
    expect([await fail(), client.notices().length]).toEqual([undefined, 2]);
});

it("ends the request that our own stack has aborted, not another station's behind the same router, with the same invoke id", async () => {
    // Devices 7, 8 and 9 are all reached through 6. 8 and 9 have the same MAC on different
    // networks, and 7 shares its network with 8, so it takes network and MAC together to tell
    // whose request has ended.
    const client = await StartTestClient([
        device({ instance: 6, routes: [4, 5] }),
        device({ network: 5, mac: [1], delayMs: 500 }),
        device({ instance: 8, network: 5, mac: [2], silent: true }),
        device({ instance: 9, network: 4, mac: [2], delayMs: 500 }),
    ]);
    const name = (instance: number) => ({
        networkKey: client.keyOf(instance),
        properties: [element(77)],
        _meta: { requestId: `to ${instance}` },
    });
    for (const instance of [9, 7, 8]) await client.ask(READ, name(instance));
    // a first segment that proposes a window of 0
    client.adapter.receive(Buffer.from('810a00100108000501023c0000000c00', 'hex'), client.site.device(8).station.address);
    await client.run(5000);
    // These two answer after 500 ms, when the abort has already happened, so their requests must
    // still be open then.
    for (const other of ['to 7', 'to 9']) expect(client.outcomeOf(other)).toMatchObject({ replies: [{}], notices: [] });
    expect(client.outcomeOf('to 8')).toMatchObject({
        results: [{ ok: true }, { ok: false, outcome: 'unreadable' }],
        notices: [{ explanation: expect.stringContaining('aborted it') }],
    });
});

it("does not take a peer's ACK of our notification for the late reply to a request", async () => {
    const client = await StartTestClient([device({ silent: true })]);
    const networkKey = client.keyOf(7);
    client.runtime.inFlight.set(networkKey, 0, { action: N.EVENT_BACNET_CLIENT_SEND_SUBSCRIBE_COV, parameters: { networkKey } });
    // Lets the subscription time out, since just a request that has ended can be given a late
    // reply.
    await client.run(4000);
    // sent by the stack, and in no table
    const { connectionStringBuffer: to } = client.runtime.helpers.NetworkKeyToBACnetStackParams(networkKey) || expect.fail();
    // A notification that the stack sends itself, past the client's table of open requests. Its
    // acknowledgement comes from the same address and has the same invoke id as the expired
    // subscription.
    client.runtime.stack.SendConfirmedRequestRaw(new Uint8Array(1), 1, new Uint8Array(), 0, to, 6, 56, 0, new Uint8Array(), 0);
    client.adapter.receive(Frames.SimpleAck('confirmedCovNotification', { invokeId: 0 }), client.site.device(7).station.address);
    await client.run();
    // The acknowledgement reaches the page as belonging to no known request, and the subscription
    // is not taken as confirmed.
    expect(client.page.replies).toMatchObject([{ requestData: { action: 'unknown' } }]);
});

describe('the activity log', () => {
    it('names the device of a forwarded frame, not the BBMD', async () => {
        const client = await StartTestClient();
        const iAm = Frames.Request('iAm', {
            iAmDeviceIdentifier: { type: 8, instance: 1201 },
            maxApduLengthAccepted: 480,
            segmentationSupported: 3,
            vendorId: 1,
        });
        // Wraps the frame as a BBMD does: its own 4 header bytes are cut off and 10 put in front,
        // which hold the origin's address and port. Hence a length of 6 more than before.
        client.adapter.receive(
            Uint8Array.of(0x81, 4, 0, iAm.length + 6, 192, 0, 2, 77, 0xba, 0xc0, ...iAm.subarray(4)),
            '10.47.0.9:47808',
        );
        await client.run();
        const networkKey = '/IP/192.0.2.77:47808/0//1201';
        expect(client.page.activity[0]).toMatchObject({ networkKey, connectionString: '192.0.2.77:47808', requestData: {} });
        expect(client.runtime.networkCatch.get(networkKey, 62)).toBe('480');
        // The requests that follow go to the device itself, not to the BBMD from which the frame
        // came.
        expect(client.adapter.sent.map(({ to }) => to)).toEqual(['192.0.2.77:47808', '192.0.2.77:47808']);
    });

    it('alone has the refusals that answer no request of ours', async () => {
        const client = await StartTestClient();
        const error = Frames.Error('readProperty', { errorClass: 2, errorCode: 32 });
        // By which a peer ends a request of its own to us.
        const clientAbort = Buffer.from('810a00090100700704', 'hex');
        for (const frame of [Frames.Reject(9), Frames.Abort(4), clientAbort, error])
            client.adapter.receive(frame, '10.47.0.9:47808');
        await client.run();
        // The user asked for nothing here, so nothing is reported to him.
        expect(client.notices()).toEqual([]);
        const actions = client.page.activity.map(({ requestData }) => requestData?.action);
        // Three of them might have ended a request of ours and are shown as unknown. The abort by
        // a client ends a request of the peer, so no request is looked up for it.
        expect(actions).toEqual(['unknown', 'unknown', undefined, 'unknown']);
    });

    it("shows a BBMD's tables", async () => {
        const client = await StartTestClient();
        // The third frame is the second without its last byte, with its length lowered to match.
        for (const hex of ['8103000ec0a8010abac0ffffff00', '8107000ec0a8010bbac0003c005a', '8107000dc0a8010bbac0003c00']) {
            client.adapter.receive(Buffer.from(hex, 'hex'), '10.47.0.9:47808');
        }
        await client.run();
        const [bdt, fdt, cut] = client.page.activity.map(({ payload }) => payload.BACnetPacket.BVLL);
        expect(bdt?.BroadcastDistributionTable).toMatchObject({
            _count: '1',
            Entry: [{ Address: { _text: '192.168.1.10:47808' }, Mask: { _text: '255.255.255.0' } }],
        });
        expect(fdt?.ForeignDeviceTable).toMatchObject({
            Entry: [{ TimeToLive: { _value: '60' }, TimeRemaining: { _value: '90' } }],
        });
        // An entry that is cut short gives no table at all, not one with a time missing. Nor do
        // such tables count as replies to a request.
        expect([cut?.ForeignDeviceTable, client.page.replies]).toEqual([undefined, []]);
    });

    it.each([
        ['ReinitializeDevice', '14' + '0900' + '1d0700'],
        ['DeviceCommunicationControl', '11' + '0905' + '1901' + '2d0700'],
        ['a request that is cut off', '14' + '0900' + '1d2000'],
    ])('holds no password of %s, received or sent', async (_, start) => {
        const client = await StartTestClient();
        const secret = Buffer.from('sesame').toString('hex');
        const service = Buffer.from(start + secret, 'hex');
        // The length byte counts the nine bytes ahead of the service data as well.
        client.adapter.receive(Uint8Array.of(0x81, 10, 0, 9 + service.length, 1, 4, 0, 5, 1, ...service), '10.47.0.9:47808');
        const to = Uint8Array.of(10, 47, 0, 9, 0xba, 0xc0);
        // Sends the same service data through the stack, so that the log has it in both
        // directions.
        client.runtime.stack.SendConfirmedRequestRaw(
            new Uint8Array(1),
            service[0]!,
            service.subarray(1),
            service.length - 1,
            to,
            6,
            56,
            0,
            new Uint8Array(),
            0,
        );
        await client.run();
        // Six bytes of 2a are six asterisks, one for each letter of the password. Two entries end
        // so: the frame received and the one sent.
        expect(client.page.activity.filter(({ rawBytes }) => rawBytes.endsWith('2a'.repeat(6)))).toHaveLength(2);
        // Looks for the password as text and as hex, since the log also shows raw bytes.
        expect(JSON.stringify([client.messages, client.logged()])).not.toMatch(new RegExp(`sesame|${secret}`, 'i'));
        // The masking must work on a copy: the frame that goes to the device needs the real
        // password.
        expect(Buffer.from(client.adapter.sent[0]!.frame).toString()).toContain('sesame');
    });

    it("shows a peer's read of our own device, and our answer", async () => {
        const client = await StartTestClient();
        client.adapter.receive(
            Frames.Request('readProperty', { objectIdentifier: { type: 8, instance: OWN_INSTANCE }, propertyIdentifier: 75 }),
            '10.47.0.9:47808',
        );
        await client.run();
        // The stack answers by itself, without a task, and the log shows both in the order in
        // which they passed.
        expect(client.page.activity.map(({ payload }) => BodyOf(payload.BACnetPacket)?.name)).toEqual([
            'ReadPropertyRequest',
            'ReadPropertyAck',
        ]);
    });
});

describe('a fault', () => {
    const broken = () => {
        throw new Error('broken');
    };

    it('of an action costs its task alone', async () => {
        // Puts an action that throws in the place of the real one.
        const client = await StartTestClient([device()], { actions: { [N.EVENT_BACNET_CLIENT_SEND_I_HAVE]: broken } });
        const networkKey = client.keyOf(7);
        client.push(N.EVENT_BACNET_CLIENT_SEND_I_HAVE, { networkKey, _meta: { requestId: 'throws' } });
        client.push(N.EVENT_BACNET_CLIENT_NETWORK_CONNECT as never, { networkKey, _meta: { requestId: 'unknown' } });
        // Goes straight into the queue and has no network key, so it cannot be sent anywhere.
        client.runtime.messenger.BACnetQueuePush({ action: READ, parameters: { _meta: { requestId: 'nowhere' } } as never });
        // Queued behind the three bad tasks and still answered, so none of them has stopped the
        // queue.
        expect((await read(client)).replies).toHaveLength(1);
        expect(['throws', 'unknown', 'nowhere'].map(id => client.outcomeOf(id).results)).toMatchObject([
            [{ ok: false, outcome: 'notSent', reason: 'broken' }],
            [{ ok: false, reason: 'Unknown action' }],
            [{ ok: false, outcome: 'notSent', reason: expect.stringContaining('not sent') }],
        ]);
    });

    it('of every listener still leaves the user his replies, refusals and timeouts', async () => {
        const client = await StartTestClient([device()], {
            // The functions that hear of replies, timeouts and outcomes all throw; the other
            // members stay as they are.
            collaborators: ({ procedures, covSubscriptions }) => ({
                procedures: { ...procedures, DeliverPacket: broken, DeliverTimeout: broken },
                covSubscriptions: {
                    ...covSubscriptions,
                    RecordCovReply: broken,
                    RecordCovTimeout: broken,
                    RecordCovTaskOutcome: broken,
                },
            }),
        });
        // The refusal reaches the user though the listeners threw on it, and so does the timeout
        // further down.
        expect((await read(client, {}, 50, element(600))).notices).toHaveLength(1);
        client.site.device(7).traits.silent = true;
        expect((await read(client, {}, 4000)).notices).toMatchObject([{ _synthetic: 'timeout' }]);
    });

    it('of the adapter, the stack or a timer pass stops nothing', async () => {
        const client = await StartTestClient([device()]);
        const { stack, inFlight, messenger } = client.runtime;
        // Throws at its next call and works again afterwards, as do the four that follow.
        vi.spyOn(client.adapter, 'SendMessage').mockImplementationOnce(broken);
        // The adapter never accepted the frame, which is told apart from a request that went out
        // without an answer.
        expect((await read(client)).results).toMatchObject([{ ok: false, outcome: 'notTaken' }]);
        vi.spyOn(client.adapter, 'RecvMessage').mockImplementationOnce(broken);
        vi.spyOn(stack, 'Tick').mockImplementationOnce(broken);
        vi.spyOn(inFlight, 'removeOldEntries').mockImplementationOnce(broken);
        vi.spyOn(messenger, 'BACnetQueuePop').mockImplementationOnce(broken);
        // Frames that are empty, cut off or of another protocol arrive in the same pass as the
        // faults.
        for (const junk of ['', '81', '810a000601ff', '00112233'])
            client.adapter.receive(Buffer.from(junk, 'hex'), '10.47.0.9:47808');
        expect((await read(client, {}, 1000)).replies).toHaveLength(1);
        // One logged line at least for each of the five faults planted above: a fault may not stop
        // anything, but it may not vanish either.
        expect(client.logged().filter(line => /broken/.test(line)).length).toBeGreaterThanOrEqual(5);
    });
});
