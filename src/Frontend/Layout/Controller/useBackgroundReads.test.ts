import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { BrindorState } from '../../../Common/Records/BrindorState';
import { FakeBridge } from '../../bridge/testing';
import { useBrindorStore } from '../../stores/Brindor';
import { useDeviceHealthStore } from '../../stores/DeviceHealth';
import { DeviceTreeDatabase } from '../../stores/DeviceTreeDatabase';
import { useDeviceHealthPolling } from './useBackgroundReads';

it('goes on asking a real device after the health that has the instance of a stopped virtual one', () => {
    vi.useFakeTimers();
    vi.spyOn(document, 'hasFocus').mockReturnValue(true);
    const host = FakeBridge();
    setActivePinia(createPinia());
    const devices = [{ id: 'a', instance: 1001, status: 'stopped', objects: [], serviceEvents: [] }];
    const simulation = { networkNumber: 2001, networkInStack: 2001, devices };
    useBrindorStore().applyState({
        brindor: { instance: 7 },
        activeTransport: 'BACnetIP',
        simulation,
    } as unknown as BrindorState);
    const [boiler, virtual] = ['/IP/10.0.0.5:47808/0//1001', '/IP/10.0.0.2:47808/2001/03E9/1001'] as const;
    const tree = new DeviceTreeDatabase();
    for (const key of [boiler, virtual]) tree.InsertDevice(key, 1001);
    const page = mount({ setup: () => useDeviceHealthPolling(tree), template: '<p />' });
    onTestFinished(() => {
        page.unmount();
        vi.restoreAllMocks();
        vi.useRealTimers();
    });
    vi.advanceTimersByTime(20_000);
    const asked = host.sent('broker:BACnetQueuePush').map(task => task.parameters.networkKey);
    expect([...new Set(asked)]).toEqual([boiler]);
    expect(useDeviceHealthStore().getRecord(virtual).lastResultText).toContain('Virtual device stopped');
});
