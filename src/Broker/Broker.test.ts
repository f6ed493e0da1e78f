/*
 * Drives a `Broker` through a fake shell and fake windows, and checks what the windows were sent,
 * what questions are answered with and what happens as time passes. `start` builds the set and
 * returns short helpers: messages go in as if from the main or the client window, and the `sent`
 * list of a fake window shows what came out. Timers are fake throughout, so waits of seconds or
 * minutes cost nothing and can be checked to the millisecond. Many checks compare whole lists, so
 * that a message too many fails them just as a missing one does.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FakeShell, FakeWindow } from '../../test/fakes/Desktop';
import { BrokerNames as Names } from '../Common/BrokerNames';
import { Stats } from '../Common/Host/Stats';
import { Broker } from './Broker';

const READ = Names.EVENT_BACNET_CLIENT_SEND_READ_PROPERTY;
const PUSH = Names.EVENT_BROKER_BACNET_QUEUE_PUSH;

/**
 * `instance` goes into both the network key and the object, so that tasks with different numbers
 * are never equal and a list of them shows its order. `_meta` carries what a task is tracked by,
 * such as `requestId` and `discoveryRunId`.
 */
const task = (instance: number, _meta: object = {}, action: string = READ) => ({
    action,
    parameters: {
        networkKey: `/IP/10.0.0.1:47808/0//${instance}`,
        properties: [{ objectType: 8, objectInstance: instance, propertyIdentifier: 77 }],
        _meta,
    },
});

/**
 * All three windows are handed over here, but with `clientIsReady: false` the client window hasn't
 * reported, and the broker holds what is meant for it. `chosenPaths` has the one file that a file
 * procedure may name in these tests.
 */
function start({ clientIsReady = true } = {}) {
    const shell = new FakeShell();
    const stats = new Stats();
    const RecordValue = vi.fn();
    const broker = new Broker(shell, { stats, chosenPaths: new Set(['/chosen/a.bin']), cloudPush: { RecordValue } });
    const frontend = new FakeWindow('frontend');
    const client = new FakeWindow('bacnetClient');
    const monitorList = new FakeWindow('monitorList');
    broker.SetWindows({ frontend, bacnetClient: client, monitorListWindow: monitorList });
    if (clientIsReady) shell.deliver(client, Names.EVENT_BACNET_CLIENT_READY);
    // Looks at one channel only, so that statistics or notices sent to the same window don't
    // disturb a check.
    const received = (window: FakeWindow, channel: string) =>
        window.sent.filter(message => message.channel === channel).map(({ payload }) => payload);
    return {
        shell,
        stats,
        RecordValue,
        broker,
        frontend,
        client,
        monitorList,
        received,
        // `push` and `ask` speak as the main window, `tell` as the client window. The sender can
        // matter: `AskWindow`, for one, takes an answer only from the window that it asked.
        push: (payload: unknown) => shell.deliver(frontend, PUSH, payload),
        tell: (channel: string, payload?: unknown) => shell.deliver(client, channel, payload),
        ask: (channel: string, payload?: unknown) => shell.ask(frontend, channel, payload),
        results: () => received(frontend, Names.EVENT_FRONTEND_COMMAND_RESULT),
    };
}

beforeEach(() => void vi.useFakeTimers());
// One of the AppClosing cases sets its limits in the environment. Left in place, they would change
// the waits of whatever runs after it.
afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
});

describe('Routes', () => {
    // Pairs the channel a message comes in on with the one it leaves on: `TimeZone` between
    // `broker:` and `bacnetClient:` gives `broker:TimeZone` and `bacnetClient:TimeZone`.
    const between = (from: string, to: string, names: string) => names.split(' ').map(name => [from + name, to + name] as const);
    const routes = {
        client: [
            ...between(
                'broker:',
                'bacnetClient:',
                'BACnetQueueClear GetBACnetInfo NetworkConnect NetworkDisconnect BACnetSCTestConnection',
            ),
            ...between(
                'broker:',
                'bacnetClient:',
                'BrindorConfigGet BrindorConfigSetIdentity BrindorConfigReset BrindorVirtualDevice CovSubscriptionsControl TimeZone',
            ),
            ...between('bacnetClient:', 'bacnetClient:', 'DiscoveryProgressGet'),
        ],
        frontend: [
            ...between('broker:', 'frontend:', 'ReceivedPacketAsJSON ActivityLogMessage CommandResult ConfirmedRequestsUpdate'),
            ...between('broker:', 'frontend:', 'SendBACnetError ProcedureProgress SCCertificateProgress CovSubscriptions'),
            ...between(
                'broker:',
                '',
                'BrindorConfigState BACnetClientNetworkConnected BACnetClientNetworkStateChanged BACnetSCDiagnostics',
            ),
            ...between('broker:MonitorList', 'monitorList:', 'Clear Refresh'),
            ...between('monitorList:', 'monitorList:', 'RemoveItem UpdateSettings NavigateToObject NavigateToDevice'),
        ],
        monitorList: [
            ...between('broker:MonitorList', 'monitorList:', 'UpdateData UpdateValues Clear'),
            ...between('monitorList:', 'monitorList:', 'UpdateHeaders UpdatePollingRate'),
        ],
    };

    // The main window sends them all, without a payload, as only the route counts here. Names
    // within a list differ, so a message that isn't passed on leaves its predecessor in last place
    // and fails the check.
    it.each(['client', 'frontend', 'monitorList'] as const)('carries to the %s window what is meant for it', name => {
        const started = start();
        for (const [channel, arrivesAs] of routes[name]) {
            started.shell.deliver(started.frontend, channel);
            expect(started[name].sent.at(-1)?.channel, channel).toBe(arrivesAs);
        }
    });

    it('hands a task on as it came', () => {
        const { client, push } = start();
        push(task(2, { reference: 'as sent' }));
        expect(client.sent.at(-1)?.payload).toEqual(task(2, { reference: 'as sent' }));
    });

    // What the task's own `_meta` says wins: priority 50 stays, and the outer 7 is dropped.
    // `discoveryRunId` and `reference` are missing inside, so they are taken over, although one
    // stood in the outer `_meta` and the other beside it. The second push has no parameters and so
    // no destination; its `requestId` must still be found in the outer `_meta`, or the refusal
    // couldn't be matched to the request.
    it("takes what stands beside a task's parameters into their own meta", () => {
        const { push, client, received, results } = start();
        const outer = { _meta: { priority: 7, discoveryRunId: 'run' }, reference: 'outer' };
        push({ ...task(1, { priority: 50 }), ...outer });
        push({ action: READ, _meta: { requestId: 'nowhere' } });
        expect(received(client, Names.EVENT_BACNET_CLIENT_BACNET_QUEUE_PUSH)).toEqual([
            task(1, { priority: 50, discoveryRunId: 'run', reference: 'outer' }),
        ]);
        expect(results()).toMatchObject([{ requestId: 'nowhere', ok: false }]);
    });

    // An object loses the fields that the main window doesn't read, here `raw` and `extra`, while
    // a packet that is plain text goes through as it is. The same error text is sent twice to show
    // that the id belongs to the single report and not to its wording.
    it('sends packets on with what the main window reads, and gives errors an id', () => {
        const { tell, frontend } = start();
        const kept = { '/IP/10.0.0.1:47808/0//1': { BACnetPacket: {} }, requestData: {}, timeStamp: 't', requestId: 'r' };
        for (const [packet, expected] of [
            [{ ...kept, raw: 'aa', extra: 1 }, kept],
            [kept, kept],
            ['text', 'text'],
        ]) {
            tell(Names.EVENT_BROKER_RECEIVED_PACKET_AS_JSON, packet);
            expect(frontend.sent.at(-1)?.payload).toEqual(expected);
        }
        tell(Names.EVENT_BROKER_SEND_BACNET_ERROR, 'No answer');
        tell(Names.EVENT_BROKER_SEND_BACNET_ERROR, 'No answer');
        const [first, second] = frontend.sent.slice(-2).map(({ payload }) => payload as { id: string; error: unknown });
        expect(first).toEqual({ id: expect.stringMatching(/^[\da-f-]{36}$/), error: 'No answer' });
        expect(first?.id).not.toBe(second?.id);
    });
});

describe('The monitor list', () => {
    // `start` has handed over a monitor list window, so the second `SetWindows`, without one,
    // takes it away again. Each network key gives a call of its own, also the one that has no
    // values.
    it('has its values handed to the cloud push, also while it has no window', () => {
        const { shell, broker, frontend, RecordValue } = start();
        broker.SetWindows({ frontend });
        shell.deliver(frontend, Names.EVENT_BROKER_MONITOR_LIST_UPDATE_DATA, { '/IP/a': { 85: 21 }, '/IP/b': {} });
        expect(RecordValue.mock.calls).toEqual([
            ['/IP/a', { 85: 21 }],
            ['/IP/b', {}],
        ]);
    });

    // The window starts minimized, so being visible at the end shows that it was brought back. In
    // the background it must not take the focus from the window in use. The main window gets a
    // single message, which is what makes it start to feed the list.
    it.each([true, false])('opens, in the background: %s, and has the main window feed it', async background => {
        const { broker, frontend, monitorList } = start();
        monitorList.minimized = true;
        await broker.OpenMonitorListWindow({ background });
        expect([monitorList.visible, monitorList.focused]).toEqual([true, !background]);
        expect(frontend.channelsSent()).toEqual([Names.EVENT_MONITOR_LIST_OPEN_WINDOW]);
    });
});

describe('The client window', () => {
    // Two things must have happened before anything goes out: the window has reported that it is
    // ready, and the broker has been given it. The loop runs them in both orders and finds `sent`
    // still empty before each step, so neither is enough alone. The queue length is 2 although
    // three messages are held, since a network connect isn't a task. Task 3 comes last and must
    // not overtake the held ones.
    it('gets what was sent before it was ready, in order, whether it reports before or after it is handed over', async () => {
        for (const reportsFirst of [true, false]) {
            // This takes away the client window that `start` made; the new one is unknown to the
            // broker until the steps below.
            const { shell, broker, push, ask, frontend } = start({ clientIsReady: false });
            const client = new FakeWindow('bacnetClient');
            broker.SetWindows({ frontend });
            push(task(1));
            shell.deliver(frontend, Names.EVENT_BROKER_NETWORK_CONNECT, 'first network');
            push(task(2));
            expect(await ask(Names.EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH)).toBe(2);

            const steps = [
                () => shell.deliver(client, Names.EVENT_BACNET_CLIENT_READY),
                () => broker.SetWindows({ frontend, bacnetClient: client }),
            ];
            for (const step of reportsFirst ? steps : steps.reverse()) {
                expect(client.sent).toEqual([]);
                step();
            }
            push(task(3));
            expect(client.sent.map(({ payload }) => payload)).toEqual([task(1), 'first network', task(2), task(3)]);
        }
    });

    it('leaves no request without an answer when it ends', async () => {
        const { client, push, tell, ask, results, received, frontend } = start();
        const result = (requestId: string, more: object) => tell(Names.EVENT_BROKER_COMMAND_RESULT, { requestId, ...more });
        // Each key serves as the request's id, `then` plays what the client window reports about
        // it, and `isOpen` says whether an answer is still owed at the crash. A confirmed request,
        // one with an `invokeId`, is done only with its reply or a failure, and an `invokeId` of 0
        // counts like any other. Without one, as for Who-Is, the first result ends it. A procedure
        // goes on after its result until its progress reports an end.
        const requests: Record<string, { action?: string; then?: (id: string) => void; isOpen: boolean }> = {
            waiting: { isOpen: true },
            'without reply': { then: id => result(id, { ok: true, invokeId: 0 }), isOpen: true },
            replied: {
                then: id => {
                    result(id, { ok: true, invokeId: 1 });
                    tell(Names.EVENT_BROKER_RECEIVED_PACKET_AS_JSON, { requestId: id });
                },
                isOpen: false,
            },
            'timed out': {
                then: id => {
                    result(id, { ok: true, invokeId: 2 });
                    result(id, { ok: false });
                },
                isOpen: false,
            },
            unconfirmed: { action: Names.EVENT_BACNET_CLIENT_SEND_WHO_IS, then: id => result(id, { ok: true }), isOpen: false },
            'running backup': {
                action: Names.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE,
                then: id => {
                    result(id, { ok: true });
                    tell(Names.EVENT_BROKER_PROCEDURE_PROGRESS, { requestId: id, status: 'running' });
                },
                isOpen: true,
            },
            'finished upload': {
                action: Names.EVENT_BACNET_CLIENT_START_FILE_UPLOAD,
                then: id => {
                    result(id, { ok: true });
                    tell(Names.EVENT_BROKER_PROCEDURE_PROGRESS, { requestId: id, status: 'succeeded' });
                },
                isOpen: false,
            },
        };
        // A request without an `action` falls back to `READ`, the default of `task`. The index
        // only keeps the tasks apart.
        for (const [index, [requestId, { action, then }]] of Object.entries(requests).entries()) {
            push(task(index, { requestId }, action));
            then?.(requestId);
        }
        // The results played above were passed on to the main window too, so only what comes after
        // this count is due to the crash.
        const before = results().length;
        client.crash();
        const reason = expect.stringContaining('may have carried out the request');
        // The list must match exactly and in the order of pushing: an answer for a closed request
        // would be a second one. Even the request that had no result yet is `lost` and not
        // `notSent`, since it had been handed to the window.
        expect(results().slice(before)).toEqual(
            Object.entries(requests)
                .filter(([, { isOpen }]) => isOpen)
                .map(([requestId, { action = READ }]) =>
                    expect.objectContaining({ requestId, action, ok: false, outcome: 'lost', reason }),
                ),
        );

        // A request made after the end is refused at once with another reason: this one surely
        // wasn't carried out, so it can be repeated without doing anything twice. The crash also
        // empties the queue length and gives the main window one notification, however many
        // requests were open.
        push(task(99, { requestId: 'too late' }));
        expect(results().at(-1)).toMatchObject({ requestId: 'too late', ok: false, reason: expect.stringContaining('not sent') });
        expect(await ask(Names.EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH)).toBe(0);
        expect(received(frontend, Names.EVENT_FRONTEND_NOTIFICATION)).toHaveLength(1);
    });

    // The broker has to write the ends that the client window no longer can. Each running
    // procedure gets one more update with the next sequence number, 1 to 2 for the upload and 4 to
    // 5 for the restore, and subscriptions turn from active to expired.
    it('has every page told that it has stopped, also one that is loaded later', async () => {
        const { client, tell, received, frontend, shell, ask } = start();
        tell(Names.EVENT_BROKER_COV_SUBSCRIPTIONS, [{ id: 'a', status: 'active', autoRenew: true }]);
        const restore = { procedureId: 'a', requestId: '', mode: 'restore', sequence: 4, status: 'running' };
        // This one already says how far it got, and `partly` must survive the end. The restore
        // says nothing, so its end gets `perhaps`.
        const upload = { procedureId: 'b', requestId: '', mode: 'upload', sequence: 1, status: 'running', done: 'partly' };
        for (const running of [upload, restore]) tell(Names.EVENT_BROKER_PROCEDURE_PROGRESS, running);
        const told = () => received(frontend, Names.EVENT_FRONTEND_BACNET_CLIENT_STOPPED).length;
        // Stands for a page that loads and asks for its configuration. While the client window
        // runs, that brings no notice; after the crash, the same request brings it again, so a
        // page that missed the first notice still learns of it.
        shell.deliver(frontend, Names.EVENT_BROKER_BRINDOR_CONFIG_GET);
        expect(told()).toBe(0);
        client.crash();
        expect(told()).toBe(1);
        expect(received(frontend, Names.EVENT_FRONTEND_COV_SUBSCRIPTIONS).at(-1)).toMatchObject([{ id: 'a', status: 'expired' }]);
        const end = {
            ...restore,
            sequence: 5,
            status: 'failed',
            done: 'perhaps',
            reason: expect.stringContaining('has stopped'),
        };
        expect(received(frontend, Names.EVENT_FRONTEND_PROCEDURE_PROGRESS).slice(-2)).toMatchObject([
            { ...upload, sequence: 2, status: 'failed' },
            end,
        ]);
        expect(await ask(Names.EVENT_BROKER_GET_RUNNING_PROCEDURES)).toEqual([]);
        // Only the restore is kept. The upload got its end as well, but it isn't part of what a
        // later page can ask for.
        expect(await ask(Names.EVENT_BROKER_GET_PROCEDURE_PROGRESS)).toMatchObject([restore, end]);
        shell.deliver(frontend, Names.EVENT_BROKER_BRINDOR_CONFIG_GET);
        expect(told()).toBe(2);
    });

    // Three ways in which a request never reaches the client window: it was only held when the
    // window crashed, the window's `send` answered false, or there is no network key to send it
    // to. Unlike a request lost on the way, the first and the last are `notSent`. A push of `null`
    // has no id to answer to, so it must neither throw nor give a result.
    it('is answered for when it ends before it was ready, takes too little, or a request has no destination', () => {
        const early = start({ clientIsReady: false });
        early.push(task(1, { requestId: 'held' }));
        early.client.crash();
        expect(early.results()).toMatchObject([
            { requestId: 'held', ok: false, outcome: 'notSent', reason: expect.stringContaining('was not sent') },
        ]);

        const { client, push, results } = start();
        client.send = () => false;
        push(task(1, { requestId: 'full' }));
        push({ action: READ, parameters: { _meta: { requestId: 'nowhere' } } });
        push(null);
        expect(results()).toMatchObject([
            { requestId: 'full', action: READ, ok: false },
            { requestId: 'nowhere', action: READ, ok: false, outcome: 'notSent' },
        ]);
    });

    // Ids 0 to 9999 fill the 10,000 places and get no result, as they still wait. Id 10000 is the
    // first one too many, and the newcomer is refused rather than an older request dropped.
    it('holds a limited number of messages, and refuses requests beyond', () => {
        const { push, results } = start({ clientIsReady: false });
        for (let i = 0; i < 10_001; i++) push(task(i, { requestId: String(i) }));
        expect(results()).toMatchObject([{ requestId: '10000', ok: false }]);
    });

    // With a client window that isn't ready, the failure comes at once, without any time passing.
    // A ready one has its own answer handed on unchanged. In the last round it stays silent, and
    // five seconds must be enough for the broker to answer in its place, with a message of its
    // own.
    it('is asked to forget the observed MAC addresses', async () => {
        const { client, ask, tell } = start();
        const early = start({ clientIsReady: false });
        expect(await early.ask(Names.EVENT_MSTP_RESET_OBSERVED_MACS)).toMatchObject({ success: false });

        for (const [answer, expected] of [
            [{ success: true }, { success: true }],
            [
                { success: false, message: 'No port is open.' },
                { success: false, message: 'No port is open.' },
            ],
            [undefined, { success: false, message: expect.any(String) }],
        ]) {
            // Set before the question is asked, because the fake window calls it while the message
            // is being sent.
            client.onMessage = () => answer && tell(Names.EVENT_BROKER_MSTP_RESET_OBSERVED_MACS_RESULT, answer);
            const asked = ask(Names.EVENT_MSTP_RESET_OBSERVED_MACS);
            await vi.advanceTimersByTimeAsync(5000);
            expect(await asked).toEqual(expected);
        }
    });
});

describe('The queue mirror', () => {
    // The broker keeps its own list of the tasks in the client window, so the length can be told
    // without asking there. It follows both sides: what the main window pushes and clears, and
    // what the client window reports as added, removed or cleared.
    it('follows pushes, reports and clears, and tells the main window its true length at most once a second', async () => {
        const { shell, frontend, client, push, tell, ask, received } = start();
        const clear = (payload?: unknown) => shell.deliver(frontend, Names.EVENT_BROKER_BACNET_QUEUE_CLEAR, payload);
        const length = () => ask(Names.EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH);
        const published = () => received(frontend, Names.EVENT_FRONTEND_SET_BACNET_STATS);

        // 1000 tasks, numbers 0 to 599 from a scan. The client window then adds number 1000 and
        // finishes 999, which makes 1000 again. Of all these changes the main window hears only
        // the first, with length 1, until the second is over; it then gets the latest value and
        // none in between.
        for (let i = 0; i < 1000; i++) push(task(i, { discoveryRunId: i < 600 ? 'scan' : undefined }));
        tell(Names.EVENT_BROKER_BACNET_QUEUE_MIRROR_PUSH, task(1000));
        tell(Names.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE, task(999));
        expect(await length()).toBe(1000);
        expect(published()).toEqual([{ key: 'General->BACnetQueueLength', value: 1 }]);
        await vi.advanceTimersByTimeAsync(1000);
        expect(published().slice(1)).toEqual([{ key: 'General->BACnetQueueLength', value: 1000 }]);

        const clears = () => received(client, Names.EVENT_BACNET_CLIENT_BACNET_QUEUE_CLEAR);
        clear({ discoveryRunId: '' });
        expect([await length(), clears()]).toEqual([1000, []]);
        // Takes away the 600 of the scan. What stays is 600 to 998, which is 399 tasks, and number
        // 1000.
        clear({ discoveryRunId: 'scan' });
        expect([await length(), clears()]).toEqual([400, [{ discoveryRunId: 'scan' }]]);
        // The client window adds one task and clears it itself. The broker follows in its list but
        // must not send the clear back, which is why `clears` shows only those of the main window.
        // The task for `nowhere` is refused and so never counted.
        tell(Names.EVENT_BROKER_BACNET_QUEUE_MIRROR_PUSH, task(1001, { discoveryRunId: 'scan' }));
        tell(Names.EVENT_BROKER_BACNET_QUEUE_MIRROR_CLEAR, { discoveryRunId: 'scan' });
        push({ action: READ, parameters: { networkKey: 'nowhere' } });
        expect(await length()).toBe(400);
        clear();
        expect([await length(), clears()]).toEqual([0, [{ discoveryRunId: 'scan' }, undefined]]);
        await vi.advanceTimersByTimeAsync(1000);
        expect(published().at(-1)).toEqual({ key: 'General->BACnetQueueLength', value: 0 });
    });

    // The task reported as done isn't equal to the one that was pushed, as its password is masked.
    // If the two were compared as they stand, the task would stay in the list for good and the
    // length would never return to 0.
    it('lets go of a task with a password, which the client window reports masked', async () => {
        const { push, tell, ask } = start();
        const restart = (password: string) => ({
            action: Names.EVENT_BACNET_CLIENT_SEND_REINITIALIZE_DEVICE,
            parameters: { networkKey: '/IP/10.0.0.1:47808/0//1', password },
        });
        push(restart('sesame'));
        tell(Names.EVENT_BROKER_BACNET_QUEUE_MIRROR_REMOVE, restart('********'));
        expect(await ask(Names.EVENT_BROKER_ASYNC_BACNET_QUEUE_LENGTH)).toBe(0);
    });
});

describe('The message queue', () => {
    // `name` decides which notices replace each other in the queue, so notices that differ only in
    // `message` count as one.
    const notice = (name: string, message = '') => ({
        action: Names.EVENT_FRONTEND_NOTIFICATION,
        parameters: { name, parameters: { message } },
    });
    const dialog = { action: Names.EVENT_FRONTEND_OPEN_DIALOG, parameters: { type: 'hardError' } };
    const progress = (n: number) => ({ action: Names.EVENT_FRONTEND_DISCOVERY_PROGRESS, parameters: { progress: { n } } });

    // The first notice leaves at once and starts the pause. The 1000 errors share a name, so each
    // takes the place of the one before, and only `999` is left, still ahead of the dialog that
    // came after it. Progress doesn't wait at all, and a message without an action is ignored. The
    // queue then gives out one message per second: nothing at 999 ms, the next at 1000.
    it('paces notifications and dialogs; the progress of a scan passes them by', async () => {
        const { tell, ask, frontend } = start();
        const send = (message: unknown) => tell(Names.EVENT_BROKER_MESSAGE_QUEUE_PUSH, message);
        const sent = () => frontend.sent.map(({ payload }) => payload);
        send(notice('network', 'first'));
        for (let i = 0; i < 1000; i++) send(notice('error', `${i}`));
        send(dialog);
        send(progress(1));
        send({ parameters: {} });

        const expected: unknown[] = [notice('network', 'first').parameters, progress(1).parameters];
        for (const next of [notice('error', '999').parameters, dialog.parameters]) {
            await vi.advanceTimersByTimeAsync(999);
            expect(sent()).toEqual(expected);
            await vi.advanceTimersByTimeAsync(1);
            expected.push(next);
            expect(sent()).toEqual(expected);
        }
        expect(await ask(Names.EVENT_BROKER_ASYNC_BACNET_QUEUE_DIAGNOSTICS)).toMatchObject({
            totalPendingCount: 0,
            latestDiscoveryProgress: { n: 1 },
        });
    });

    // Each notice has a name of its own here, so none replaces another and the limit of 200
    // applies: 0 to 799 are dropped, 800 to 999 stay. During the minute without a page the queue
    // tries again each second and must lose nothing by it. The 200 need about 200 seconds to go
    // out, so 300 are enough.
    it('keeps the newest of them while there is no page to show them', async () => {
        const { tell, frontend, received } = start();
        frontend.crashed = true;
        for (let i = 0; i < 1000; i++) tell(Names.EVENT_BROKER_MESSAGE_QUEUE_PUSH, notice(`${i}`));
        await vi.advanceTimersByTimeAsync(60_000);
        frontend.crashed = false;
        await vi.advanceTimersByTimeAsync(300_000);
        const names = received(frontend, Names.EVENT_FRONTEND_NOTIFICATION).map(payload => (payload as { name: string }).name);
        expect([names.length, names[0], names.at(-1)]).toEqual([200, '800', '999']);
    });
});

// Blanks around a chosen path don't matter. The third path would shorten to the chosen one on
// paper, but `link` may be a symbolic link, and `..` then leads elsewhere, so it is refused.
// Certificate paths are checked in the same way as `filePath`.
it.each([
    [{ filePath: ' /chosen/a.bin ' }, true],
    [{ filePath: '/chosen/b.bin' }, false],
    [{ filePath: '/chosen/link/../a.bin' }, false],
    [{ newIssuerCertificatePath: '/home/user/.ssh/id' }, false],
])('a procedure for the file %j reaches the client: %s', (file, arrives) => {
    const { push, client, results } = start();
    const parameters = { networkKey: '/IP/10.0.0.1:47808/0//1', ...file, _meta: { requestId: 'start' } };
    push({ action: Names.EVENT_BACNET_CLIENT_START_FILE_DOWNLOAD, parameters });
    expect(client.sent).toHaveLength(Number(arrives));
    expect(results()).toMatchObject(arrives ? [] : [{ requestId: 'start', ok: false }]);
});

describe('Kept progress', () => {
    it.each([
        [Names.EVENT_BROKER_PROCEDURE_PROGRESS, Names.EVENT_BROKER_GET_PROCEDURE_PROGRESS, ['a', 'b'], 500],
        [Names.EVENT_BROKER_SC_CERTIFICATE_PROGRESS, Names.EVENT_BROKER_GET_SC_CERTIFICATE_PROGRESS, [1, 2], 200],
    ])('of %s is that of the latest procedure', async (channel, question, [first, second], limit) => {
        const { tell, ask, frontend } = start();
        tell(channel, { procedureId: first, sequence: 0 });
        // Sends one update more than is kept, so number 0 must go: with a limit of 500, numbers 1
        // to 500 stay. The one update of the first procedure is gone as soon as the second begins.
        for (let sequence = 0; sequence <= limit; sequence++) tell(channel, { procedureId: second, sequence });
        for (const mode of ['download', 'upload']) tell(channel, { procedureId: second, mode });
        tell(channel, { procedureId: null });
        const kept = (await ask(question)) as { sequence: number }[];
        expect([kept.length, kept[0]?.sequence, kept.at(-1)?.sequence]).toEqual([limit, 1, limit]);
        // Everything is passed on, kept or not: one update of the first procedure, limit + 1 of
        // the second, two with a `mode` and one without a procedure id.
        expect(frontend.sent).toHaveLength(limit + 5);
    });
});

describe('Statistics', () => {
    it('are stored and echoed to the main window', async () => {
        const { ask, frontend, stats } = start();
        // The calls build on each other: an increment without a value adds 1, the next adds 4 to
        // make 5, and a set without a value leaves that 5 alone. The first set stores `false` and
        // is answered with the same `false` as a refused one; the echoes below show the
        // difference, as refused calls have none.
        const cases: [string, unknown, unknown][] = [
            [Names.EVENT_STATS_SET, { key: ['IP', 'Enabled'], value: false }, false],
            [Names.EVENT_STATS_INCREMENT, { key: ['IP', 'Sent'] }, 1],
            [Names.EVENT_STATS_INCREMENT, { key: ['IP', 'Sent'], value: 4 }, 5],
            [Names.EVENT_STATS_SET, { key: ['IP', 'Sent'] }, false],
            [Names.EVENT_STATS_SET, { key: 7, value: 1 }, false],
            [Names.EVENT_STATS_GET, { key: ['IP', 'Sent'] }, 5],
        ];
        for (const [channel, payload, answer] of cases) expect(await ask(channel, payload)).toBe(answer);
        expect(frontend.sent.map(({ payload }) => payload)).toEqual([
            { key: 'IP->Enabled', value: false },
            { key: 'IP->Sent', value: 1 },
            { key: 'IP->Sent', value: 5 },
        ]);
        expect(await ask(Names.EVENT_STATS_GET)).toEqual(stats.toJSON().stats);
        expect(stats.GetKeys()).toEqual(['General->StartupDate', 'IP->Enabled', 'IP->Sent']);
    });
});

describe('AppClosing', () => {
    const answers = (started: ReturnType<typeof start>, window: 'client' | 'frontend') => {
        const channel = window === 'client' ? Names.EVENT_BACNET_CLIENT_APP_CLOSED : Names.EVENT_FRONTEND_APP_CLOSED;
        // The answer comes while the question is still being sent, so it is only heard if the
        // listener was there before.
        started[window].onMessage = () => started.shell.deliver(started[window], channel);
    };
    // The last number is how long closing takes in milliseconds. A window that hangs costs its
    // whole limit, 6000 for the client window, while one that is gone or takes no messages costs
    // nothing. In the last case 200 is raised to 1000 and `x` gives way to the default of 3000,
    // which makes 4000.
    const cases: [string, (started: ReturnType<typeof start>) => void, string[], number][] = [
        ['both windows answer', s => (answers(s, 'client'), answers(s, 'frontend')), ['backend closed', 'frontend closed'], 0],
        ['the client window hangs', s => answers(s, 'frontend'), ['backend timeout', 'frontend closed'], 6000],
        ['both windows are gone', s => (s.client.crash(), s.frontend.crash()), ['backend skipped', 'frontend skipped'], 0],
        [
            'the client window takes no more messages',
            s => (vi.spyOn(s.client, 'send').mockReturnValue(false), answers(s, 'frontend')),
            ['backend skipped', 'frontend closed'],
            0,
        ],
        [
            'the client window ends while it is asked',
            s => ((s.client.onMessage = () => s.client.crash()), answers(s, 'frontend')),
            ['backend skipped', 'frontend closed'],
            0,
        ],
        [
            'the environment sets a limit that is too short',
            () => vi.stubEnv('BROKER_BACKEND_CLOSE_ACK_TIMEOUT_MS', '200').stubEnv('BROKER_FRONTEND_CLOSE_ACK_TIMEOUT_MS', 'x'),
            ['backend timeout', 'frontend timeout'],
            4000,
        ],
    ];
    it.each(cases)('goes through when %s', async (_, prepare, expected, takesMs) => {
        const started = start();
        // Comes after the broker was made, so the limits from the environment must be read at
        // closing and not before.
        prepare(started);
        const startedAt = Date.now();
        // The time is taken as soon as closing is done; the line below may run the clock on for
        // other timers.
        const closing = started.broker.AppClosing().then(results => [results, Date.now() - startedAt]);
        await vi.runAllTimersAsync();
        expect(await closing).toEqual([expected, takesMs]);
    });

    // The first dialog goes out at once, the second still waits when closing begins and must not
    // follow. From then on a task, a packet, a statistic and even the end of the client window
    // bring the main window nothing, and setting a value is answered with `false`.
    it('sends nothing but its questions, whatever still arrives', async () => {
        const { broker, frontend, client, push, tell, ask } = start();
        tell(Names.EVENT_BROKER_MESSAGE_QUEUE_PUSH, { action: Names.EVENT_FRONTEND_OPEN_DIALOG });
        tell(Names.EVENT_BROKER_MESSAGE_QUEUE_PUSH, { action: Names.EVENT_FRONTEND_OPEN_DIALOG });
        const before = frontend.sent.length;
        const closing = broker.AppClosing();
        push(task(1, { requestId: 'late' }));
        tell(Names.EVENT_BROKER_RECEIVED_PACKET_AS_JSON, {});
        expect(await ask(Names.EVENT_STATS_SET, { key: 'a', value: 1 })).toBe(false);
        client.crash('exited', 0);
        await vi.runAllTimersAsync();
        await closing;
        expect(client.channelsSent()).toEqual([Names.EVENT_BACNET_CLIENT_APP_CLOSING]);
        expect(frontend.channelsSent().slice(before)).toEqual([Names.EVENT_FRONTEND_APP_CLOSING]);
    });
});
