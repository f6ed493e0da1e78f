/*
 * Runs the health polling and the automatic refresh inside small mounted components, against a
 * fake bridge and a fake clock. The tests move the clock or the health records themselves, then
 * look at the reads that were pushed to the queue. One real device, and a stopped virtual one with
 * the same instance, are the common ground.
 */
import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished, vi } from 'vitest';
import { nextTick, ref } from 'vue';
import type { BrindorState } from '../../../Common/Records/BrindorState';
import { FakeBridge } from '../../bridge/testing';
import { useBrindorStore } from '../../stores/Brindor';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { useAutoRefresh, useDeviceHealthPolling } from './useBackgroundReads';

const boiler = '/IP/10.0.0.5:47808/0//1001';

function start() {
    vi.useFakeTimers();
    vi.spyOn(document, 'hasFocus').mockReturnValue(true);
    const host = FakeBridge();
    setActivePinia(createPinia());
    const devices = [{ id: 'a', instance: 1001, status: 'stopped', objects: [], serviceEvents: [] }];
    const simulation = { networkNumber: 2001, networkInStack: 2001, devices };
    // Only a part of the state, cast past the type check: code that reads another field of it gets
    // undefined.
    useBrindorStore().applyState({
        brindor: { instance: 7 },
        activeTransport: 'BACnetIP',
        simulation,
    } as unknown as BrindorState);
    const tree = new DeviceTreeDatabase();
    tree.InsertDevice(boiler, 1001);
    // Separate from the setup, so that a test can insert its devices first or do without polling.
    // The composable runs in a component's setup, and unmounting ends it before the real clock
    // returns.
    const poll = () => {
        const page = mount({ setup: () => useDeviceHealthPolling(tree), template: '<p />' });
        onTestFinished(() => {
            page.unmount();
            vi.restoreAllMocks();
            vi.useRealTimers();
        });
    };
    return { host, tree, poll, polls: () => host.sent('broker:BACnetQueuePush').map(({ parameters }) => parameters) };
}

it('goes on asking a real device after the health that has the instance of a stopped virtual one', () => {
    const { tree, poll, polls } = start();
    // Shares instance 1001 with the boiler but lies on network 2001, the simulated one, so only
    // the whole key tells the two apart.
    const virtual = '/IP/10.0.0.2:47808/2001/03E9/1001';
    tree.InsertDevice(virtual, 1001);
    poll();
    vi.advanceTimersByTime(20_000);
    // The set drops repeated polls: at least one must have gone to the boiler and none to the
    // virtual device.
    expect([...new Set(polls().map(({ networkKey }) => networkKey))]).toEqual([boiler]);
    expect(useDeviceHealthStore().getRecord(virtual).lastResultText).toContain('Virtual device stopped');
});

it("lets a poll that finds no turn for a whole interval take it among the monitor list's reads", () => {
    const { host, poll, polls } = start();
    poll();
    const result = { ok: true, outcome: 'sent', action: 'bacnetClient:SendReadProperty', timeStamp: '' } as const;
    vi.advanceTimersByTime(123_000);
    // Answers the latest poll by its request id. Until then no result has come for any of them,
    // which is why the priority went from 200 to 150; after it the next poll is back at 200.
    host.deliver('frontend:CommandResult', { requestId: polls().at(-1)?._meta?.requestId ?? '', ...result });
    vi.advanceTimersByTime(60_000);
    expect(polls().map(({ _meta }) => _meta?.priority)).toEqual([200, 150, 150, 200]);
});

it('reads what is shown of a device again once that answers after a silence', async () => {
    const { polls } = start();
    const health = useDeviceHealthStore();
    const selected = ref(`${boiler}/1/1`);
    const page = mount({ setup: () => useAutoRefresh(selected), template: '<p />' });
    onTestFinished(() => page.unmount());
    // Waits a tick after each step, since changes made within one tick would reach a watcher as a
    // single change. The list it returns grows over the whole test.
    const then = async (...steps: (() => unknown)[]) => {
        for (const step of steps) {
            step();
            await nextTick();
        }
        return polls().map(({ networkKey }) => networkKey);
    };
    const [fails, answers] = [() => health.recordFailure(boiler), () => health.recordSuccess(boiler, 0)];
    // Neither a first answer nor the failures cause a read.
    expect(await then(answers, fails, fails)).toEqual([]);
    // The first answer after the silence reads the selected object, not the device; the second
    // adds nothing.
    expect(await then(answers, answers)).toEqual([`${boiler}/1/1`]);
    // Who selects an object has it read already.
    expect(await then(fails, fails, () => (selected.value = '/IP/10.0.0.6:47808/0//1002/1/1'))).toHaveLength(1);
});
