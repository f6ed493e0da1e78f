/*
 * Tests the scheduler without an admission check, so rank and holding back alone decide what a pop
 * returns, never free slots. Each test sets up a new scheduler whose listener and logger only
 * record their calls, unless told to fail. It pushes tasks, then looks at the order in which they
 * leave, at those reported as discarded and at the diagnostics. The tasks address one station
 * unless a test sets another key.
 */
import { describe, expect, it, vi } from 'vitest';
import type { Task, TaskParameters } from '../../Common/Tasks';
import { BACnetRequestScheduler } from './BACnetRequestScheduler';

const networkKey = '/IP/10.0.0.1:47808/0//1';
const task = (action: string, parameters: Omit<TaskParameters, 'networkKey'> = {}): Task => ({
    action: `bacnetClient:${action}` as Task['action'],
    parameters: { networkKey, ...parameters },
});
const presentValue = { objectType: 2, objectInstance: 1, propertyIdentifier: 85 };

function setUp() {
    const discarded = vi.fn<(task: Task, reason: string) => void>();
    const logger = { silly: vi.fn(), debug: vi.fn(), warn: vi.fn(), error: vi.fn() };
    return { discarded, logger, queue: new BACnetRequestScheduler({ discarded, logger }) };
}

describe('BACnetRequestScheduler', () => {
    it('refuses what it could not address, and tells nobody', () => {
        const { queue, discarded } = setUp();
        const unusable: unknown[] = [{}, { action: 'a' }, { action: 'a', parameters: {} }, { parameters: { networkKey } }];
        for (const given of unusable) expect(queue.push(given as Task)).toBe(false);
        // Only null and undefined count as missing, so an empty key is accepted.
        expect(queue.push({ action: 'bacnetClient:ClearDiscoveryCache', parameters: { networkKey: '' } })).toBe(true);
        expect(discarded).not.toHaveBeenCalled();
    });

    it('completes the meta of each task in a record of its own', () => {
        const { queue } = setUp();
        const shared = { priority: '50', reference: 'both' };
        const read = task('SendReadProperty', { properties: [presentValue], _meta: shared });
        const scan = task('DiscoverObjects', { _meta: { priority: 7, discoveryRunId: 'run' } });
        // The blank priority is no number and becomes the default of 100, while the text '50'
        // becomes 50. So they leave as 7, 50, 100, the scan before the read that came earlier.
        for (const pushed of [read, scan, task('SendWhoIs', { _meta: { ...shared, priority: ' ' } })]) queue.push(pushed);

        const sent = [queue.pop(), queue.pop(), queue.pop()].map(next => next?.parameters._meta);
        expect(sent).toEqual([
            { priority: 7, discoveryRunId: 'run', kind: 'planner', origin: 'discovery' },
            { priority: 50, reference: 'both', kind: 'confirmed-read', origin: 'user' },
            { priority: 100, reference: 'both', kind: 'unconfirmed', origin: 'user' },
        ]);
        // Completing the given record in place would have put a kind and an origin here, for all
        // who share it.
        expect(shared).toEqual({ priority: '50', reference: 'both' });
    });

    it.each([
        [
            'fields in another order, or undefined',
            'SendReadProperty',
            [{ objectType: 2, a: 1 }],
            [{ a: 1, b: undefined, objectType: 2 }],
            true,
        ],
        ['a number and its text', 'SendReadProperty', [{ objectType: 2 }], [{ objectType: '2' }], false],
        ['another value to write', 'SendWriteProperty', [{ value: '1' }], [{ value: '2' }], false],
    ])('takes for equal or not: %s', (_case, action, one, other, areEqual) => {
        const { queue, discarded } = setUp();
        for (const properties of [one, other]) queue.push(task(action, { properties } as unknown as TaskParameters));
        // Writes of different values must both wait, or the first value would never reach the
        // device.
        expect(queue.size()).toBe(areEqual ? 1 : 2);
        expect(discarded.mock.calls.map(([, outcome]) => outcome)).toEqual(areEqual ? ['replaced'] : []);
    });

    it('tells tasks without properties apart by all their parameters', () => {
        const { queue } = setUp();
        // The references are '0', '1' and '2', from the queue's size. The last two tasks differ in
        // nothing else and still count as equal, so `_meta` has no part in the comparison.
        for (const subscriberProcessIdentifier of [1, 2, 2]) {
            queue.push(task('SendSubscribeCOV', { subscriberProcessIdentifier, _meta: { reference: `${queue.size()}` } }));
        }
        expect(queue.size()).toBe(2);
    });

    it.each([50, 100, 200])('sends a read that is repeated after a write of priority %i behind that write', priority => {
        const { queue } = setUp();
        const read = () => task('SendReadProperty', { properties: [presentValue], _meta: { priority: 100 } });
        const write = task('SendWriteProperty', { properties: [{ ...presentValue, value: '1' }], _meta: { priority } });
        const readBack = read();
        for (const pushed of [read(), write, readBack]) queue.push(pushed);
        // The repeated read gets a new place and the larger number of its own 100 and the write's
        // priority. Beside a write of 200 it falls to 200, and at 100 the later arrival decides.
        // The first read was replaced, so the third pop finds nothing.
        expect([queue.pop(), queue.pop(), queue.pop()]).toEqual([write, readBack, undefined]);
    });

    it("holds a scan's questions back while the link can take none, and lets the user's by", () => {
        const { queue } = setUp();
        const _meta = { discoveryRunId: 'run' };
        for (const pushed of [
            task('DiscoverDevices', { _meta }),
            task('SendReadProperty', { properties: [presentValue], _meta }),
            task('SendWhoIs'),
        ])
            queue.push(pushed);
        const actions = (isHeldBack: boolean) => [1, 2, 3].map(() => queue.pop(isHeldBack)?.action.split(':')[1]);
        // All three have the default priority, so by arrival the Who-Is would be last. What is
        // held back stays queued and leaves in its old order afterwards.
        expect(actions(true)).toEqual(['SendWhoIs', undefined, undefined]);
        expect(actions(false)).toEqual(['DiscoverDevices', 'SendReadProperty', undefined]);
    });

    it('removes an equal task only for the sender whose reference it carries', () => {
        const { queue } = setUp();
        queue.push(task('SendWhoIs', { _meta: { reference: 'mine' } }));
        // The tasks are equal but for the reference, and a missing one doesn't match either.
        expect(queue.remove(task('SendWhoIs', { _meta: { reference: 'yours' } }))).toBe(false);
        expect(queue.remove(task('SendWhoIs'))).toBe(false);
        expect(queue.remove(task('SendWhoIs', { _meta: { reference: 'mine' } }))).toBe(true);
        expect(queue.size()).toBe(0);
    });

    it('takes out what only scans and announcements want of a station', () => {
        const { queue } = setUp();
        const scan = { discoveryRunId: 'run' };
        const read = (objectInstance: number, _meta: TaskParameters['_meta']) =>
            task('SendReadProperty', { properties: [{ ...presentValue, objectInstance }], _meta });
        // Objects 3 and 4 are each wanted twice, and the later read replaces the earlier. The
        // user's wish keeps 3 from being taken; 4 still stands among the scan's reads, but its
        // request id shows that somebody waits for it.
        for (const pushed of [
            read(1, scan),
            read(2, { origin: 'decode-follow-up' }),
            read(3, { origin: 'user' }),
            read(3, scan),
            read(4, scan),
            read(4, { origin: 'monitor', requestId: 'poll' }),
            task('DiscoverObjects', { _meta: scan }),
        ])
            queue.push(pushed);
        // Asks for the same object as the first read, but at another station, so it is neither a
        // repetition nor taken.
        const elsewhere = read(1, scan);
        elsewhere.parameters.networkKey = '/IP/10.0.0.1:47808/5/0A/2';
        queue.push(elsewhere);

        const taken = queue.takeFollowUps('/IP/10.0.0.1:47808/0/');
        expect(taken.map(({ parameters }) => parameters.properties?.[0]?.objectInstance)).toEqual([1, 2]);
        // Objects 3 and 4, the planner's task and the read elsewhere are left. The run counts only
        // the last two, as the others now wait for the user and the poll alone.
        expect(queue.diagnostics()).toMatchObject({ totalPendingCount: 4, totalPendingByDiscoveryRunId: { run: 2 } });
    });

    it('names the tasks of unknown origin, each once and the last ten', () => {
        const { queue, logger } = setUp();
        for (let index = 0; index < 12; index++) {
            // The second push gives the same sample as the first, so it is neither noted nor
            // warned of again.
            for (const _twice of [1, 2]) queue.push(task('Unlisted', { index, _meta: { reference: `r${index}` } }));
        }
        const { unknownOriginCount, unknownOriginSamples } = queue.diagnostics();
        // The count covers all that wait, while the samples stop at ten: r10 and r11 have pushed
        // out r0 and r1.
        expect(unknownOriginCount).toBe(12);
        expect(unknownOriginSamples.map(sample => (JSON.parse(sample) as { reference: string }).reference)).toEqual(
            Array.from({ length: 10 }, (_, index) => `r${index + 2}`),
        );
        expect(logger.warn).toHaveBeenCalledTimes(12);
    });

    it('clears everything, and tells every owner though one of them fails', () => {
        const { queue, discarded, logger } = setUp();
        discarded.mockImplementationOnce(() => {
            throw new Error('gone');
        });
        for (const index of [1, 2, 3]) queue.push(task('SendWhoIs', { index }));
        // Gives the tally of admitted tasks an entry, which `empty` must clear, and leaves two
        // owners to tell.
        queue.pop();
        queue.empty();
        expect(discarded.mock.calls.map(([, outcome]) => outcome)).toEqual(['cancelled', 'cancelled']);
        expect(logger.error.mock.lastCall?.[0]).toContain(
            'could not tell the owner a task was thrown away: Error: gone. {"action":',
        );
        expect(queue.diagnostics()).toMatchObject({ totalPendingCount: 0, admittedByOrigin: {}, totalPendingByOrigin: {} });
    });
});
