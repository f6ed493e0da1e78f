/*
 * Holds the request queue against a second, simpler implementation of its rules. fast-check draws
 * random series of pushes, pops, replies, removals and timeouts; each step goes to the real queue
 * and to a plain list, and both must agree on the task sent and on the number left. The table of
 * requests in flight is the real one, with a clock that the test moves. What owners are told is
 * gathered on both sides and compared at the end. Two tests with fixed tasks cover a bus filled by
 * a scan, and tasks that need no slot or can get none.
 */
import fc from 'fast-check';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { CommandResult, Task, TaskMeta } from '../../Common/Tasks';
import { CBACnetConfirmRequestCatch } from '../requests/BACnetConfirmRequestCatch';
import { CreateBACnetQueue, DISCARD_REASONS } from './BACnetQueue';

const READ = 'bacnetClient:SendReadProperty';
const WRITE = 'bacnetClient:SendWriteProperty';
const WHO_IS = 'bacnetClient:SendWhoIs';

/** The key of each device, its station, and what its limit is shared by. */
const devices = [
    { key: '/IP/10.0.0.1:47808/0//1', station: 'ip1', slots: 'ip1' },
    { key: '/IP/10.0.0.1:47808/7/0A/2', station: 'ip2', slots: 'bus behind a router' },
    { key: '/IP/10.0.0.1:47808/7/0B/6', station: 'ip3', slots: 'bus behind a router' },
    { key: '/IP/10.0.0.1:47808/8/0A0A/7', station: 'gw1', slots: 'network' },
    { key: '/IP/10.0.0.1:47808/8/0A0B/8', station: 'gw2', slots: 'network' },
    { key: '/MSTP/12/0//3', station: 'ms1', slots: 'bus' },
    { key: '/MSTP/13/0//4', station: 'ms2', slots: 'bus' },
    { key: '/SC/wss%3A%2F%2Fhub/0/02AB34CD56EF/5', station: 'sc', slots: 'sc' },
    { key: '/SC/(existing%20connection)/0/02AB34CD56EF/5', station: 'sc', slots: 'sc' },
];

interface Waiting {
    task: Task;
    id: string;
    /**
     * Made from the device's key, not its station: the two SC keys share a station and its slots,
     * yet the same read under each is two requests, and neither replaces the other.
     */
    request: string;
    station: string;
    slots: string;
    priority: number;
    arrival: number;
    run?: string;
    /**
     * Set once another run, or somebody without a run, wants the same request. It needs no reset:
     * only 'run a' is ever removed here, so the other party remains.
     */
    isShared?: boolean;
}

/** The rules, told by searching a plain list. */
class Model {
    waiting: Waiting[] = [];
    out: Waiting[] = [];
    silent = new Set<string>();
    arrivals = 0;

    push(added: Waiting): Waiting | undefined {
        const same = this.waiting.find(waiting => waiting.request === added.request);
        added.arrival = ++this.arrivals;
        if (same) {
            const isRead = added.task.action === READ;
            // The list is in the order of pushing, and a write never inherits an arrival. So the
            // last write found is also the latest, and comparing that one is enough.
            const write = this.waiting.findLast(({ task, station }) => task.action === WRITE && station === same.station);
            const followsWrite = isRead && write !== undefined && write.arrival > same.arrival;
            added.priority = Math.min(added.priority, same.priority);
            // Say a read of priority 200 came first, a write of 100 second, and now the read again
            // with 50. The better priority is 50, but the write's 100 is the limit, and the
            // arrival stays 3: the read leaves behind the write.
            if (followsWrite) added.priority = Math.max(added.priority, write.priority);
            else if (isRead) added.arrival = same.arrival;
            added.isShared = same.isShared || same.run !== added.run;
            this.drop(same);
        }
        this.waiting.push(added);
        return same;
    }

    pop(limit: number): Waiting | undefined {
        const byRank = (one: Waiting, other: Waiting) => one.priority - other.priority || one.arrival - other.arrival;
        const isFree = ({ task, station, slots }: Waiting) => {
            const out = this.out.filter(sent => sent.slots === slots);
            const silentOut = out.filter(sent => this.silent.has(sent.station));
            const isShared = slots.startsWith('bus') || slots === 'network';
            // With a limit of 2, one slot of a shared bus or network is all that its silent
            // stations get together. A second request to such a station waits even beside a free
            // slot, which is left for those that answer.
            const isKept = isShared && this.silent.has(station) && silentOut.length >= limit - 1;
            // So few never fill a network.
            const counted = slots === 'network' ? out.filter(sent => sent.station === station) : out;
            return task.action === WHO_IS || (counted.length < limit && !isKept);
        };
        const first = this.waiting.filter(isFree).sort(byRank)[0];
        if (first?.task.action !== WRITE) return first;
        // With a write of priority 200 waiting first and one of 50 second, the 50 wins the turn,
        // but the 200 uses it: writes to one station keep their order.
        return this.waiting
            .filter(({ task, station }) => task.action === WRITE && station === first.station)
            .sort((one, other) => one.arrival - other.arrival)[0];
    }

    drop(waiting: Waiting) {
        this.waiting.splice(this.waiting.indexOf(waiting), 1);
    }
}

/**
 * Goes into the environment for the real limiter and into the model's pop, so both count alike.
 * Two is the smallest limit that lets a silent station have a slot and still keeps one for others.
 */
const LIMIT = 2;
/**
 * Narrow ranges make repetitions common: 3 actions, 9 keys and 3 values give only 81 different
 * requests. Reads are named twice to be half of the pushes, and pops are as likely as pushes, so
 * the queue both fills and drains.
 */
const step = fc.oneof(
    {
        weight: 6,
        arbitrary: fc.record({
            kind: fc.constant('push' as const),
            action: fc.constantFrom(READ, READ, WRITE, WHO_IS),
            device: fc.constantFrom(...devices),
            value: fc.nat(2),
            priority: fc.constantFrom(50, 100, 200),
            run: fc.constantFrom(undefined, 'run a', 'run b'),
        }),
    },
    { weight: 6, arbitrary: fc.record({ kind: fc.constant('pop' as const) }) },
    { weight: 3, arbitrary: fc.record({ kind: fc.constantFrom('reply' as const, 'remove' as const), which: fc.nat(20) }) },
    { weight: 1, arbitrary: fc.record({ kind: fc.constant('timeout' as const) }) },
    { weight: 1, arbitrary: fc.record({ kind: fc.constant('remove run' as const) }) },
    { weight: 1, arbitrary: fc.record({ kind: fc.constant('empty' as const) }) },
);

describe('the request queue with the table of requests in flight', () => {
    beforeEach(() => {
        vi.stubEnv('BACNET_REQUEST_LIMIT_DEFAULT', `${LIMIT}`);
        vi.stubEnv('BACNET_REQUEST_LIMIT_MSTP', `${LIMIT}`);
    });
    afterEach(() => void vi.unstubAllEnvs());

    it('sends each task in its order as soon as it has a slot, or tells its owner once', () => {
        fc.assert(
            fc.property(fc.array(step, { maxLength: 200, size: 'max' }), steps => {
                let now = 0;
                const inFlight = new CBACnetConfirmRequestCatch(() => now);
                const told: string[] = [];
                const queue = CreateBACnetQueue(inFlight, {
                    CommandResult: ({ requestId, outcome }: CommandResult) => void told.push(`${requestId}: ${outcome}`),
                    DeliverNotSent: () => {},
                });
                const model = new Model();
                const expectedToldOf: string[] = [];
                const discard = (gone: Waiting[], outcome: string) => {
                    for (const waiting of gone) expectedToldOf.push(`${waiting.id}: ${outcome}`);
                };

                steps.forEach((next, index) => {
                    if (next.kind === 'push') {
                        const { action, device, value, priority, run } = next;
                        const id = `${index}`;
                        const properties = [{ objectType: 2, objectInstance: 1, propertyIdentifier: 85, value }];
                        const _meta = { requestId: id, reference: id, priority, discoveryRunId: run };
                        const task: Task = { action, parameters: { networkKey: device.key, properties, _meta } };
                        const { station, slots } = device;
                        const request = `${action}${device.key}${value}`;
                        const replaced = model.push({ task, id, request, station, slots, priority, arrival: 0, run });
                        expect(queue.push(task)).toBe(true);
                        discard(replaced ? [replaced] : [], 'replaced');
                    } else if (next.kind === 'pop') {
                        const expected = model.pop(LIMIT);
                        const task = queue.pop();
                        expect(task).toBe(expected?.task);
                        if (!task || !expected) return;
                        model.drop(expected);
                        // Nobody waits for a reply to a Who-Is, so it takes no slot and must not
                        // enter the table.
                        if (task.action === WHO_IS) return;
                        model.out.push(expected);
                        inFlight.set(task.parameters.networkKey, Number(expected.id), task);
                    } else if (next.kind === 'reply') {
                        // With nothing out, the divisor is 1 instead of 0 and the splice yields
                        // nothing. With 3 out, a `which` of 20 picks index 2.
                        const [answered] = model.out.splice(next.which % (model.out.length || 1), 1);
                        if (answered) model.silent.delete(answered.station);
                        if (answered) expect(inFlight.get(answered.task.parameters.networkKey, answered.id)).toBe(answered.task);
                    } else if (next.kind === 'remove') {
                        const waiting = model.waiting[next.which];
                        if (!waiting) return;
                        model.drop(waiting);
                        // A copy will do, since the queue finds the task by what it asks and by
                        // its reference. The owner hears nothing of a removal, so no outcome is
                        // expected.
                        expect(queue.remove(structuredClone(waiting.task))).toBe(true);
                    } else if (next.kind === 'timeout') {
                        // One millisecond more than the 60 seconds allowed, so all that is in
                        // flight expires at once, however lately it was sent.
                        now += 60_001;
                        expect(inFlight.removeOldEntries('', 60)).toHaveLength(model.out.length);
                        for (const { station } of model.out) model.silent.add(station);
                        model.out = [];
                    } else if (next.kind === 'remove run') {
                        const gone = model.waiting.filter(({ run, isShared }) => run === 'run a' && !isShared);
                        gone.forEach(waiting => model.drop(waiting));
                        expect(queue.removeRun('run a')).toBe(gone.length);
                        discard(gone, 'cancelled');
                    } else {
                        discard(model.waiting.splice(0), 'cancelled');
                        queue.empty();
                    }
                    expect(queue.size()).toBe(model.waiting.length);
                });
                // Sorted, because one step may discard several tasks in an order of its own. An
                // owner told twice, or not at all, still makes the lists differ.
                expect(told.sort()).toEqual(expectedToldOf.sort());
                expect(queue.diagnostics().totalPendingCount).toBe(model.waiting.length);
            }),
            { numRuns: 300 },
        );
    });

    it.each(['answers', 'has left a request unanswered'])(
        "sends a person's read with the next free slot, whatever a scan has queued, to a station that %s",
        station => {
            let now = 0;
            const inFlight = new CBACnetConfirmRequestCatch(() => now);
            const queue = CreateBACnetQueue(inFlight);
            const read = (networkKey: string, objectInstance: number, _meta: TaskMeta): Task => {
                const properties = [{ objectType: 0, objectInstance, propertyIdentifier: 85 }];
                return { action: READ, parameters: { networkKey, properties, _meta } };
            };
            const scanned = '/MSTP/12/0//3';
            const asked = read('/MSTP/13/0//4', 1, { priority: 50 });
            if (station !== 'answers') {
                inFlight.set(asked.parameters.networkKey, 0, structuredClone(asked));
                now = 60_001;
                inFlight.removeOldEntries('', 60);
            }
            for (let index = 0; index < 1000; index++)
                queue.push(read(scanned, index, { priority: 200, discoveryRunId: 'scan' }));
            for (let invokeId = 0; invokeId < LIMIT; invokeId++) inFlight.set(scanned, invokeId, queue.pop() as Task);
            queue.push(asked);

            expect(queue.pop()).toBeUndefined();
            // Of the 1000 reads 998 are left, and the one asked for makes 999, all behind the same
            // bus. Only one deferral is counted: the first refusal blocks the whole bus, and the
            // others aren't asked about.
            expect(queue.diagnostics()).toMatchObject({
                readyCount: 0,
                blockedByConnection: { '/MSTP': 999 },
                totalPendingByOrigin: { user: 999 },
                blockedByDiscoveryRunId: { scan: 998 },
                deferredByOrigin: { user: 1 },
            });
            // One reply frees one slot, and priority 50 takes it before the 998 reads of 200. A
            // silent station may have it too, as no other silent request is out on the bus.
            inFlight.get(scanned, 0);
            expect(queue.pop()).toBe(asked);
        },
    );

    it('never holds up a task that needs no slot, and drops one that no station could get', () => {
        const told: unknown[] = [];
        const queue = CreateBACnetQueue(
            {
                count: () => LIMIT,
                countToStation: () => LIMIT,
                isSilent: () => false,
                countSilent: () => 0,
                countPolls: () => 0,
                onSlotFreed: () => {},
            },
            {
                CommandResult: ({ requestId, ok, outcome }) => {
                    told.push([requestId, ok, outcome]);
                    // The reply must be delivered and the next task popped all the same: TellOwner
                    // calls the second listener in a `finally`, and the scheduler catches the
                    // error.
                    throw new Error('the window is gone');
                },
                DeliverNotSent: (...reply) => void told.push(reply),
            },
        );
        const _meta = { priority: 1, requestId: 'request', procedureReplyId: 'reply' };
        queue.push({ action: READ, parameters: { networkKey: '/IP/10.0.0.1:47808/0//1' } });
        queue.push({ action: READ, parameters: { networkKey: 'nowhere', _meta } });
        queue.push({ action: WHO_IS, parameters: { networkKey: '/IP/10.0.0.1:47808/0/' } });
        // A single pop does it all: the task with priority 1 comes first and is thrown out, the
        // read is held back, and the Who-Is leaves.
        expect(queue.pop()?.action).toBe(WHO_IS);
        expect(queue.size()).toBe(1);
        expect(told).toEqual([
            ['request', false, 'notSent'],
            ['reply', DISCARD_REASONS.notSent],
        ]);
    });
});
