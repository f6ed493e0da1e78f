/*
 * Fills the stores with a made-up client state and a small device tree, then lists the remote
 * sources once. The single entry that is left also serves to check keys and saved labels.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, it } from 'vitest';
import type { BrindorState } from '../../../Common/Records/BrindorState';
import { FakeBridge } from '../../bridge/testing';
import { useBrindorStore } from '../../stores/Brindor';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { RemoteSimulationSources, SavedSourceLabel, SourceFromKey, SourceKey } from './SimulationSources';

it('offers values of discovered devices, and none of our own', () => {
    FakeBridge();
    setActivePinia(createPinia());
    useBrindorStore().applyState({
        brindor: { instance: 1 },
        hostedDevices: [{ instance: 1, role: 'brindor' }],
        simulation: { networkInStack: 9, devices: [] },
    } as unknown as BrindorState);
    // Only device 1234 is foreign: the second has the instance of a hosted device, and the third
    // is on network 9, the stack's own.
    const other = '/IP/10.0.0.5:47808/0//1234';
    for (const key of [other, '/IP/10.0.0.2:47808/0//1', '/IP/10.0.0.2:47808/9/07/7'])
        for (const type of [2, 8]) deviceTree.InsertObject(key, type, type);
    deviceTree.UpdateName(other, 2, 2, 'Supply');

    // Each device also has an object of type 8, which the map doesn't name, so it yields no entry.
    const [source, ...more] = RemoteSimulationSources(new Map([[2, 'analog-value']]));
    expect([source?.label, more]).toEqual(['Analog Value 2 (Supply) on device 1234 at 10.0.0.5:47808, read every 10 s', []]);
    const { label: _label, value, ...named } = source!;
    expect([SourceKey(named), SourceFromKey(value)]).toEqual([value, named]);
    expect(SavedSourceLabel(named)).toBe('Analog Value 2 on device 1234 at 10.0.0.5:47808, read every 10 s');
    expect([SourceFromKey(''), SourceKey(null)]).toEqual([null, '']);
});
