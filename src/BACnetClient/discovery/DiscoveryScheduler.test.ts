/*
 * Drives a real `DiscoveryScheduler` and a real network cache under a hand-set clock, with a
 * messenger that merely records what it is asked to send. Each test gets fresh state from `setUp`,
 * feeds in I-Ams, answers or refusals, and checks which reads were queued and with what meta.
 * Nothing answers these reads by itself, so a test puts values into the cache and reports ended
 * reads on its own. `taken` empties the record as it returns it.
 */
import { describe, expect, it } from 'vitest';
import type { Task, TaskMeta } from '../../Common/Tasks';
import { CBACnetNetworkCatch } from '../requests/BACnetNetworkCatch';
import { DiscoveryScheduler } from './DiscoveryScheduler';
import { WALK_READS_AT_A_TIME } from './ObjectListWalks';

const DEVICE = '/IP/10.0.0.7:47808/0//7';
const INPUT = `${DEVICE}/0/1`;
const run = { discoveryRunId: 'run' };
const unsigned = (value: number) => ({ UnsignedInteger: { _value: String(value) } });
const listOf = (...properties: number[]) => ({ PropertyIdentifier: properties.map(property => ({ _value: String(property) })) });

function setUp() {
    const state = { now: 1_000_000, isDuplicate: false, waiting: 0 };
    const reads: { key: string; read: string; meta?: TaskMeta }[] = [];
    const networkCatch = new CBACnetNetworkCatch();
    const scheduler = new DiscoveryScheduler({
        clock: { now: () => state.now, elapsed: () => state.now },
        networkCatch,
        inFlight: { isVacant: () => false, noteScan: () => {}, mayLoseLong: () => false },
        messenger: {
            BACnetQueueLength: () => state.waiting,
            BACnetQueuePush: () => {},
            SendBACnetError: () => {},
            TakeFollowUps: () => [],
            // A dropped duplicate returns false and leaves no record. Otherwise `push` returns the
            // new length, at least 1, so the result is true. An indexed target is recorded as
            // `76[1]`, a plain one as `97`.
            SendReadProperty(key, [target], meta) {
                const index = target?.usePropertyArrayIndex ? `[${target.propertyArrayIndex}]` : '';
                return !state.isDuplicate && reads.push({ key, read: `${target?.propertyIdentifier}${index}`, meta }) > 0;
            },
        },
    });
    // By default this is a refused read of ALL (8) on Device 7; `element` is spread last and can
    // replace any part of it.
    const refuse = (element: object, meta: TaskMeta = {}, action: Task['action'] = 'bacnetClient:SendReadProperty') => {
        const properties = [{ objectType: 8, objectInstance: 7, propertyIdentifier: 8, ...element }];
        return scheduler.handleSegmentationNotSupportedAbort({ action, parameters: { networkKey: DEVICE, properties } }, meta);
    };
    /** What was asked for since the last call. */
    const taken = () => reads.splice(0).map(({ read }) => read);
    return { state, reads, networkCatch, scheduler, refuse, taken };
}

describe('after an I-Am', () => {
    it('asks for what is neither known nor pending, and holds up a scan for 15 s at most', () => {
        const { state, scheduler, networkCatch, reads, taken } = setUp();
        const pending = () => scheduler.diagnostics().pendingIAmBootstrapCount;
        scheduler.observeRun(run);
        scheduler.handleIAm(DEVICE);
        scheduler.handleIAm(DEVICE);
        expect(reads[0]?.meta).toMatchObject({ ...run, priority: 25, origin: 'discovery' });
        expect(taken()).toEqual(['97', '139']);

        networkCatch.set(DEVICE, 139, unsigned(14));
        scheduler.resolveIAmBootstrapPropertyRequest(DEVICE, 139);
        // The mark of 97 still counts at 14,999 ms and is dropped one millisecond later. 139 lost
        // its mark when it was resolved, and its cached value keeps it from being asked for again
        // below.
        state.now += 14_999;
        expect(pending()).toBe(1);
        state.now += 1;
        expect(pending()).toBe(0);
        scheduler.handleIAm(DEVICE);
        expect(taken()).toEqual(['97']);
    });

    it('lets no flood of them fill the queue', () => {
        const { state, scheduler, reads } = setUp();
        state.waiting = 50_000;
        scheduler.handleIAm(DEVICE);
        expect(reads).toEqual([]);
    });

    it('waits for no read that the messenger has dropped', () => {
        const { state, scheduler } = setUp();
        state.isDuplicate = true;
        scheduler.handleIAm(DEVICE);
        expect(scheduler.diagnostics().pendingIAmBootstrapCount).toBe(0);
    });
});

describe('runs', () => {
    it('after a cancel follows up nothing of the run, and no I-Am for 5 s', () => {
        const { state, scheduler, reads, refuse } = setUp();
        scheduler.startOrResetRun(run);
        scheduler.clear();
        // A late task names the cancelled run, which must not become active again. So the I-Am
        // after it finds no run and falls into the pause.
        scheduler.observeRun(run);
        scheduler.handleIAm(DEVICE);
        scheduler.handleObjectListCountResponse(DEVICE, unsigned(3), run);
        scheduler.handlePropertyListResponse(INPUT, listOf(85, 111), run);
        refuse({}, run);
        expect(reads).toEqual([]);
        expect(scheduler.diagnostics()).toMatchObject({ activeDiscoveryRunId: null, suppressedIAmBootstrapCount: 1 });

        state.now += 5000;
        scheduler.handleIAm(DEVICE);
        expect(reads[0]?.meta).toMatchObject({ discoveryRunId: undefined, origin: 'decode-follow-up' });
        // An explicit start takes the id off the list of those that are over, so the same run may
        // follow up again.
        scheduler.startOrResetRun(run);
        expect(scheduler.handleObjectListCountResponse(DEVICE, unsigned(3), run)).toBe(3);
    });

    it('counts the ten minutes of a run from its last request', () => {
        const { state, scheduler } = setUp();
        scheduler.observeRun(run);
        state.now += 3_600_000;
        // The renewal comes before the check for age: an hour has passed, but the waiting request
        // keeps the run alive, and the 600,000 ms count from here.
        scheduler.diagnostics(id => id === 'run');
        state.now += 599_999;
        expect(scheduler.diagnostics().activeDiscoveryRunId).toBe('run');
        state.now += 1;
        expect(scheduler.diagnostics().activeDiscoveryRunId).toBeNull();
    });

    it('carries on with a scan that outlasts its ten minutes, until that is cancelled', () => {
        const { state, scheduler, reads } = setUp();
        scheduler.observeRun(run);
        state.now += 599_999;
        expect(scheduler.diagnostics().hasActiveDiscoveryRun).toBe(true);
        state.now += 1;
        scheduler.diagnostics();
        scheduler.observeRun(run);
        expect(scheduler.diagnostics().hasActiveDiscoveryRun).toBe(false);
        // An ended run isn't a cancelled one: it can't be observed back to life, but its answers
        // still lead to reads.
        expect(scheduler.handleObjectListCountResponse(DEVICE, unsigned(1), run)).toBe(1);
        expect(reads[0]?.meta).toMatchObject(run);
        scheduler.clear('run');
        expect(scheduler.handleObjectListCountResponse(DEVICE, unsigned(1), run)).toBe(0);
    });
});

describe('follow-ups', () => {
    it('walks an Object_List from its length alone, and not without end', () => {
        const { state, scheduler, taken } = setUp();
        scheduler.handleObjectListCountResponse(DEVICE, { ObjectIdentifier: [{ _objectType: '8', _objectInstance: '7' }] });
        scheduler.handleObjectListCountResponse(DEVICE, unsigned(2));
        expect(taken()).toEqual(['76[1]', '76[2]']);
        const end = (index: number) => {
            const properties = [{ objectType: 8, objectInstance: 7, propertyIdentifier: 76, propertyArrayIndex: index }];
            const _meta = { discoveryPhase: 'object-list-index' };
            scheduler.handleReadEnded({ parameters: { networkKey: DEVICE, properties, _meta } }, true);
        };
        [1, 2].forEach(end);
        // This is the largest 32-bit count. The call returns how many reads it queued at once, not
        // the length, and the last entry asked for is 10,000 although one more read ends.
        expect(scheduler.handleObjectListCountResponse(DEVICE, unsigned(4294967295))).toBe(WALK_READS_AT_A_TIME);
        for (let index = 1; index <= 10_001; index++) end(index);
        expect(taken().at(-1)).toBe('76[10000]');

        // A second count at the same moment starts nothing, but a minute later the list is walked
        // anew.
        expect(
            [0, 0, 60_000].map(ms => ((state.now += ms), scheduler.handleObjectListCountResponse(DEVICE, unsigned(1)))),
        ).toEqual([1, 0, 1]);
    });

    it('reads the name and the listed properties: in a scan those not seen, in a refresh all, and never a group', () => {
        const { scheduler, networkCatch, taken } = setUp();
        networkCatch.set(INPUT, 85, unsigned(1));
        // 85 is in the cache. 76, 131, 371 and 8 are among those not read alone, while 0 is a
        // valid identifier that must not get lost as falsy. 77 comes first though the list doesn't
        // name it.
        const list = listOf(28, 85, 76, 131, 371, 8, 0);
        scheduler.handlePropertyListResponse(INPUT, list, { ...run, objectRead: 'property-list' });
        expect(taken()).toEqual(['77', '28', '0']);
        scheduler.handlePropertyListResponse(INPUT, list, { objectRead: 'property-list' });
        expect(taken()).toEqual(['77', '28', '85', '0']);
    });

    // A larger number waits longer. Outside a scan the cause's own is kept, but at least 50: 10
    // becomes 50, 150 stays. For a run it is 200, whatever the cause had.
    it.each<[TaskMeta, number]>([
        [{ priority: 50 }, 50],
        [{ priority: 10 }, 50],
        [{ priority: 150, origin: 'auto-refresh' }, 150],
        [{ priority: 50, ...run }, 200],
    ])('to a request of %j have the priority %i', (meta, priority) => {
        const { refuse, reads } = setUp();
        refuse({}, meta);
        expect(reads.map(read => read.meta?.priority)).toEqual([priority, priority]);
    });

    // The Object_List is asked for just where the object is a Device. The strings in the third
    // case must count as 76 and as no index, though `'false'` is truthy. A read that already names
    // an index gets no replacement.
    it.each<[object, string[]]>([
        [{}, ['371', '76[0]']],
        [{ objectType: 0 }, ['371']],
        [{ propertyIdentifier: '76', usePropertyArrayIndex: 'false' }, ['76[0]']],
        [{ propertyIdentifier: 76, usePropertyArrayIndex: true, propertyArrayIndex: 5 }, []],
        [{ propertyIdentifier: 371 }, []],
        [{ propertyIdentifier: 85 }, []],
    ])('replaces the refused read %j by %j, each time', (element, replacements) => {
        const { refuse, taken } = setUp();
        expect([refuse(element), refuse(element), refuse(element, {}, 'bacnetClient:SendWriteProperty')]).toEqual([
            replacements.length,
            replacements.length,
            0,
        ]);
        expect(taken()).toEqual([...replacements, ...replacements]);
    });
});
