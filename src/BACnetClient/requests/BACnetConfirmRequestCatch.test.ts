/*
 * Runs each test on a new request table under a fake clock that moves only when a test advances
 * it, so timeouts can be checked to the millisecond. Requests are put in with `set` or the nested
 * `send`, and are then taken out by a reply, by expiry or by `clear`. The checks look at which
 * task comes back, and whether a second call for the same one is refused. Many tests reuse one
 * invoke id on purpose, since what tells two requests apart then is the way they went, their
 * station, their service or their age.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Task, TaskMeta } from '../../Common/Tasks';
import { CBACnetConfirmRequestCatch } from './BACnetConfirmRequestCatch';

/**
 * Both keys lead to the same entry: the table drops the device instance at the end and files the
 * request under `sender`, which is all that a reply can tell of itself.
 */
const device = '/IP/10.0.0.1:47808/0//1';
const sender = '/IP/10.0.0.1:47808/0/';
const request = (networkKey = device, _meta: TaskMeta = {}): Task => ({
    action: 'bacnetClient:SendReadProperty',
    parameters: { networkKey, _meta },
});

let table: CBACnetConfirmRequestCatch;
/**
 * The empty key stands for all router keys, and 60 is the timeout in seconds for requests that
 * bring none. What is returned is also removed, so a second call reports only what has expired
 * since.
 */
const expire = () => table.removeOldEntries('', 60).map(({ requestData }) => requestData);

/**
 * Moves `performance.now()`, which the table measures ages by, together with the date.
 */
const wait = (ms: number) => void vi.advanceTimersByTime(ms);

beforeEach(() => {
    vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) });
    table = new CBACnetConfirmRequestCatch();
});
afterEach(() => void vi.useRealTimers());

describe('the table of requests in flight', () => {
    it('matches a reply by its router key and invoke id, once', () => {
        const task = request(`${device}/2/3`);
        expect(table.set(task.parameters.networkKey, 7, task)).toBe(true);
        expect(task.timeStamp).toBe('2026-01-01T00:00:00.000Z');
        // An invalid network key yields an empty cache key, at which `set` stops before it records
        // anything.
        expect(table.set('nowhere', 8, request())).toBe(false);
        expect(table.get('/IP/10.0.0.1:47808/5/01', 7)).toBe(false);
        // A reply may bring its invoke id as text. The second look finds nothing, as the first has
        // taken the request out.
        expect(table.get(sender, '7')).toBe(task);
        expect(table.get(sender, '7')).toBe(false);
    });

    describe('a reply that comes back through another router', () => {
        // Three ways to one station, address 0A on network 5. Only the router in front differs.
        const [one, two, three] = ['10.0.0.1', '10.0.0.2', '10.0.0.3'].map(host => `/IP/${host}:47808/5/0A`) as [
            string,
            string,
            string,
        ];
        // `noteSent` has to come first: `set` takes the service from the frame noted last, and
        // only if that frame has the same cache key. The other way round the request would have no
        // service to compare a reply with.
        const send = (networkKey: string, invokeId: number, service = 'writeProperty') => {
            const task = request(`${networkKey}/9`);
            table.noteSent(networkKey, invokeId, service);
            table.set(networkKey, invokeId, task);
            return task;
        };

        it('answers the only request to its sender with its invoke id and service', () => {
            const write = send(one, 7);
            send(one, 8);
            send('/IP/10.0.0.1:47808/5/0B', 7);
            // Of the three requests only `write` has both this station and invoke id 7, yet a
            // reply or an error for another service must not end it.
            expect(table.get(three, 7, { service: 'readProperty' })).toBe(false);
            expect(table.get(three, 7, { service: 'readProperty', isError: true })).toBe(false);
            expect(table.get(three, 7, { service: 'writeProperty' })).toBe(write);
            // The answer came through router three and the request went through router one, but a
            // copy through router two is still recognised.
            expect(table.getRecentlyConsumed(two, 7)).toMatchObject({ requestData: write });
        });

        it('answers none where two are meant, nor one that its own router has led to before', () => {
            const [toOne, toTwo] = [send(one, 7), send(two, 7)];
            // Two open requests fit a reply from a third router, and nothing tells which is meant,
            // so neither is taken. A reply through router two fits its own request directly.
            expect(table.get(three, 7)).toBe(false);
            expect(table.get(two, 7)).toBe(toTwo);
            wait(60_001);
            expire();
            send(two, 7);
            // `toOne` has timed out on this very way, so the reply counts as its late answer. The
            // new request on way two would otherwise end with a value that was never meant for it.
            expect(table.get(one, 7)).toBe(false);
            table.get(two, 7);
            expect(table.getRecentlyConsumed(one, 7)).toBe(false);
            expect(table.getRecentlyExpired(one, 7)).toMatchObject({ requestData: toOne });
        });

        it('is no copy of an earlier one once its invoke id is used again', () => {
            send(two, 7);
            table.get(two, 7);
            const write = send(one, 7);
            // Sending under invoke id 7 again makes the table forget the answered request on way
            // two. Else this reply would pass for a repetition and `write` would run into its
            // timeout.
            expect(table.get(two, 7)).toBe(write);
        });

        it('is late, once', () => {
            const write = send(one, 7);
            wait(60_001);
            expire();
            // A reply for the wrong service does not use up the record, which the next line still
            // gets.
            expect(table.getRecentlyExpired(two, 7, { service: 'readProperty' })).toBe(false);
            expect(table.getRecentlyExpired(two, 7, { service: 'writeProperty' })).toMatchObject({ requestData: write });
            expect(table.getRecentlyExpired(two, 7)).toBe(false);
        });

        it('is no answer to an older request on another way when it is the copy of a late one', () => {
            // The requests follow one another: the older has already expired when the newer is
            // sent, so both are retained as late under the same station and invoke id.
            const [older, newer] = [one, two].map(way => {
                const write = send(way, 7);
                wait(60_001);
                expire();
                return write;
            });
            expect(table.getRecentlyExpired(two, 7, { service: 'writeProperty' })).toMatchObject({ requestData: newer });
            // The record of way two is used up. The copy must not fall back on the older request,
            // which the next line still finds by its own way.
            expect(table.getRecentlyExpired(two, 7, { service: 'writeProperty' })).toBe(false);
            expect(table.getRecentlyExpired(one, 7, { service: 'writeProperty' })).toMatchObject({ requestData: older });
        });

        // On network 0 an address holds only on its own link, so the same invoke id from another
        // connection, or from another address on one hub, comes from a different device.
        it.each([
            ['/IP/10.0.0.1:47808/0/', '/IP/10.0.0.2:47808/0/'],
            ['/MSTP/1/0/', '/MSTP/2/0/'],
            ['/SC/hub/0/02AB34CD56EF', '/SC/hub/0/02AB34CD56EE'],
        ])('never is one from the link itself: %s', (asked, sender) => {
            send(asked, 7);
            expect(table.get(sender, 7)).toBe(false);
            wait(60_001);
            expire();
            expect(table.getRecentlyExpired(sender, 7)).toBe(false);
        });

        it('keeps its request waiting while its segments come in, and ends it when our own stack gives it up', () => {
            const read = send(one, 7);
            // The address is in lower case while the key has 0A: the table converts it to capitals
            // before comparing.
            const station = { network: 5, address: '0a' };
            // No request went out on this connection, so the only one open toward the station is
            // taken instead. On network 0, as in the next line, there is no such search.
            expect(table.restartTimeout('10.0.0.2:47808', 7, station)).toBe(1);
            expect(table.takeByConnection('10.0.0.2:47808', 7, { network: 0, address: '' })).toBe(false);
            expect(table.takeByConnection('10.0.0.2:47808', 7, station)).toBe(read);
        });
    });

    it('recognises a repeated reply, until its invoke id is used again', () => {
        table.set(device, 7, request());
        table.get(sender, 7);
        const repeat = (signature: string) => table.consumeRecentlyConsumedReplay(sender, 7, signature) !== false;
        // The signature tells copies apart: the first 'a' is new, the second is a copy, and an
        // empty signature is new again.
        expect(['a', 'a', ''].map(repeat)).toEqual([true, false, true]);
        // A record remembers only so many signatures. Fifteen more push 'a' out, and it passes as
        // new once more.
        for (let other = 0; other < 15; other++) repeat(`${other}`);
        expect(repeat('a')).toBe(true);
        table.set(device, 7, request());
        expect(table.getRecentlyConsumed(sender, 7)).toBe(false);
    });

    it.each<[string, number | string | undefined, number]>([
        ['its own timeout', 3000, 3000],
        ['its own timeout as text', '3000', 3000],
        ['the default for none', undefined, 60_000],
        ['the default for 0', 0, 60_000],
    ])('ends a request after %s', (_case, timeoutMs, allowed) => {
        const task = request(device, { timeoutMs } as TaskMeta);
        table.set(device, 7, task);
        // At exactly the timeout a request is still open, and it ends one millisecond later: with
        // 3000 ms it is reported at an age of 3.001 seconds.
        wait(allowed);
        expect(expire()).toEqual([]);
        wait(1);
        expect(table.removeOldEntries(sender, 60)).toEqual([
            {
                cacheKey: `${sender}/-inokeID:7`,
                invokeId: 7,
                routerNetworkKey: sender,
                requestData: task,
                ageSeconds: (allowed + 1) / 1000,
                where: { at: 'device' },
                expiredAt: new Date().toISOString(),
            },
        ]);
        expect(table.getRecentlyExpired(sender, 7)).toMatchObject({ requestData: task });
        expect(table.getRecentlyExpired(sender, 7)).toBe(false);
    });

    // No station is named here, so the connection alone must decide. The hub is percent-encoded in
    // its key, and the IP key has no port, which then counts as 47808.
    it.each([
        ['wss://hub', '/SC/wss%3A%2F%2Fhub/0/02AB34CD56EF/5'],
        ['10.0.0.9:47808', '/IP/10.0.0.9/0//5'],
    ])('waits on while the segments of a reply come in from %s', (connection, networkKey) => {
        const task = request(networkKey);
        table.set(task.parameters.networkKey, 5, task);
        // Serves as the contrast: its time is not restarted. After 61 seconds it has expired,
        // while the other request is only 2 seconds old.
        table.set(device, 15, request());
        wait(59_000);
        expect(table.restartTimeout(connection, '5')).toBe(1);
        wait(2000);
        expect(expire()).toHaveLength(1);
        expect(table.takeByConnection(connection, 15)).toBe(false);
        expect(table.takeByConnection(connection, 5)).toBe(task);
    });

    it('counts what may be answered at once: a request on a bus from when it has left', () => {
        table.set(device, 1, request());
        table.set(device, 2, request());
        wait(400);
        // Restarted at 400 ms, the first request is 200 ms old at 600 ms and still counts, while
        // the second is 600 ms old and does not. At 1000 ms the first has reached that age too.
        table.restartTimeout('10.0.0.1:47808', 1);
        wait(200);
        expect(table.countRecent()).toBe(1);
        wait(400);
        expect(table.countRecent()).toBe(0);
    });

    it('still reports a request whose invoke id was used again, after its own timeout', () => {
        const [first, second] = [request(), request()];
        table.set(device, 7, first);
        wait(30_000);
        // Takes over the cache key. The first request can no longer be answered, but whoever waits
        // for it must still hear of its timeout, 60 seconds after its own start and not after that
        // of the second.
        table.set(device, 7, second);
        expect(table.size()).toBe(1);
        wait(30_001);
        expect(expire()).toEqual([first]);
        expect(table.get(sender, 7)).toBe(second);
    });

    it('ends requests in time though the clock of the computer is set back', () => {
        table.set(device, 7, request());
        // Puts only the date back. The age comes from `performance.now()`, which goes on rising.
        vi.setSystemTime(0);
        wait(60_001);
        expect(table.removeOldEntries('', 60)).toMatchObject([{ ageSeconds: 60.001 }]);
    });

    it('lets those who wait hear of the timeout when the connection goes, and has nothing sent again', () => {
        const retries = { retryCount: 2 };
        // Only the first two have somebody waiting. A discovery run alone does not count, nor does
        // the poller, even with a request id.
        const metas: TaskMeta[] = [
            { requestId: 'r' },
            { procedureReplyId: 'p' },
            { discoveryRunId: 'run' },
            { requestId: 'h', origin: 'deviceHealthPoller' },
        ];
        metas.forEach((meta, invokeId) => table.set(device, invokeId, request(device, { ...meta, ...retries })));
        table.clear();
        // A second `clear` finds no active requests and must keep those that the first one has set
        // aside for their timeout.
        table.clear();
        expect([table.size(), table.count(device), table.get(sender, 0)]).toEqual([0, 0, false]);
        wait(60_001);
        expect(expire().map(task => task.parameters._meta)).toEqual([
            { requestId: 'r', retryCount: 0 },
            { procedureReplyId: 'p', retryCount: 0 },
        ]);
        expect(expire()).toEqual([]);
    });

    it('counts what shares a limit: a station, or a whole MS/TP bus', () => {
        const freed = vi.fn();
        table.onSlotFreed(freed);
        const keys = ['/IP/10.0.0.1:47808/1000/A0/5', '/IP/10.0.0.1:47808/1000/A0B1/6', '/MSTP/12/0//3', '/MSTP/13/0//4'];
        keys.forEach((key, invokeId) => table.set(key, invokeId, request(key, { discoveryRunId: invokeId < 2 ? 'run' : '' })));
        // Two stations behind one router are counted apart, so each has 1. The two on MS/TP share
        // the bus, so each key counts both.
        expect(keys.map(key => table.count(key))).toEqual([1, 1, 2, 2]);
        expect(table.count('nowhere')).toBe(0);
        expect(table.getInFlightCounts()).toEqual({
            byDeviceNetworkKey: Object.fromEntries(keys.map(key => [key, 1])),
            byObjectNetworkKey: Object.fromEntries(keys.map(key => [`${key}//`, 1])),
        });
        expect(table.diagnostics()).toMatchObject({
            activeCount: 4,
            activeByOrigin: { unknown: 4 },
            activeByDiscoveryRunId: { run: 2 },
        });
        table.clear();
        expect(table.size() + table.count('/MSTP/12/0/')).toBe(0);
        // Four requests have held slots, but each key is announced once: the two on the bus free
        // `/MSTP` together.
        expect(freed.mock.calls.flat()).toEqual(['/IP/10.0.0.1:47808/1000', '/IP/10.0.0.1:47808/1000/', '/MSTP']);
    });

    it('remembers the last thousand answered requests, for five minutes', () => {
        // Sends 1001 requests, to networks 1 to 1001, so exactly one is too many and the one to
        // network 1 is dropped.
        for (let sent = 0; sent <= 1000; sent++) {
            const key = `/IP/10.0.0.1:47808/${sent + 1}/01`;
            table.set(key, 1, request(key));
            table.get(key, 1);
        }
        expect(table.diagnostics().consumedRetainedCount).toBe(1000);
        expect(table.getRecentlyConsumed('/IP/10.0.0.1:47808/1/01', 1)).toBe(false);
        wait(300_001);
        table.pruneRetainedHistoryNow();
        expect(table.diagnostics().consumedRetainedCount).toBe(0);
    });
});
