import { describe, expect, it, vi } from 'vitest';
import { SAVE_DELAY_MS } from '../../config/BrindorConfiguration';
import { DefaultBrindorDeviceName } from '../objects/DeviceProperties';
import { DefaultProperties } from '../objects/Defaults';
import { OwnDeviceOnWire } from '../testing/OwnDeviceOnWire';
import { ANSWER_TIME_MS } from '../virtual/OwnNumbers';
import { PUBLICATION_INTERVAL_MS, STARTUP_I_AM_DELAY_MS } from './BrindorControl';

describe('the identity', () => {
    it('brings the device up on a first run, and is pending, answered and saved in that order', () => {
        const { requests, setIdentity, states, read, reload } = OwnDeviceOnWire(null);
        requests[0]();
        expect(states.pop()).toMatchObject({ firstRun: true, brindor: { instance: null }, hostedDevices: [] });
        expect(setIdentity(' 12 ')).toEqual({ requestId: 'r', ok: true, instanceChanged: true });
        vi.advanceTimersByTime(SAVE_DELAY_MS + PUBLICATION_INTERVAL_MS);
        expect(states.map(({ saveStatus, lastResult }) => lastResult?.requestId ?? saveStatus.state)).toEqual([
            'pending',
            'r',
            'saved',
        ]);
        expect(states.at(-1)).toMatchObject({ firstRun: false, hostedDevices: [{ instance: 12, role: 'brindor' }] });
        expect(read('device 12', 'object-name')).toContain(DefaultBrindorDeviceName());
        expect(reload().brindor.instance).toBe(12);
    });

    it.each([
        ['0x10', 'The device instance must be a whole number.'],
        [4194303, 'The device instance must be between 0 and 4194302.'],
        [20, 'Virtual device "Meter" already uses instance 20.'],
        [' ', 'The Brindor device has no instance.'],
    ])('refuses %j', (instance, error) => {
        const meter = { id: 'a', instance: 20, name: 'Meter', enabled: true, objects: {} };
        const { setIdentity, device } = OwnDeviceOnWire(null, {}, [meter]);
        expect(setIdentity(instance)).toEqual({ requestId: 'r', ok: false, error });
        expect(device.BuildState().firstRun).toBe(true);
    });

    it('serves and announces a device that was renumbered for this run, and saves nothing of it', () => {
        const { device, read, connect, tasks, states, reload } = OwnDeviceOnWire(7);
        expect([device.Renumber(8, 9), device.Renumber(7, 4194303), device.Renumber(7, 9)]).toEqual([false, false, true]);
        expect(read('device 9', 'object-name')).toContain(DefaultBrindorDeviceName());
        expect(states.at(-1)?.hostedDevices).toMatchObject([{ instance: 9 }]);
        connect('BACnetIP');
        device.Flush();
        expect([tasks.at(-1)?.parameters.deviceInstance, reload().brindor.instance]).toEqual([9, 7]);
    });

    const refuse = (): boolean => false;
    const fail = (): boolean => JSON.parse('{');
    it.each([
        [null, 'AddDevice', refuse],
        [null, 'SetServiceEnabled', fail],
        [7, 'UpdateDeviceInstance', refuse],
        [7, 'UpdateDeviceInstance', fail],
    ] as const)('goes back to %s when %s fails, and can be set afterwards', (before, call, failure) => {
        const { stack, setIdentity, device, reload, connect, tasks } = OwnDeviceOnWire(before);
        connect('BACnetIP');
        tasks.length = 0;
        vi.spyOn(stack, call).mockImplementationOnce(failure);
        expect(setIdentity(8)).toEqual({ requestId: 'r', ok: false, error: expect.any(String) });
        vi.advanceTimersByTime(SAVE_DELAY_MS);
        expect([reload().brindor.instance, device.GetLocalDeviceInstances(), tasks]).toEqual([
            before,
            before ? [before] : [],
            [],
        ]);
        expect([setIdentity(8)?.ok, device.GetLocalDeviceInstances()]).toEqual([true, [8]]);
    });
});

it('announces the device once for each connect and renumbering, and once after its start', () => {
    const { connect, setIdentity, tasks, states } = OwnDeviceOnWire(7);
    for (const transport of ['BACnetIP', 'BACnetIP', null, 'BACnetMSTP'] as const) connect(transport);
    expect(states.at(-1)).toMatchObject({ activeTransport: 'BACnetMSTP', sessionId: 4 });
    vi.advanceTimersByTime(ANSWER_TIME_MS);
    setIdentity(7);
    setIdentity(8);
    vi.advanceTimersByTime(STARTUP_I_AM_DELAY_MS);
    expect(
        tasks.map(({ parameters: { networkKey, deviceInstance, _meta } }) => [networkKey, deviceInstance, _meta?.reference]),
    ).toEqual([
        ['/IP/0.0.0.0/0', 7, 'brindor-connected-i-am'],
        [expect.stringMatching('^/MSTP/255/0'), 7, 'brindor-connected-i-am'],
        [expect.stringMatching('^/MSTP/255/0'), 8, 'brindor-identity-changed'],
        [expect.stringMatching('^/MSTP/255/0'), 8, 'server-startup-i-am'],
    ]);
});

it("publishes what peers' writes cause outside the stack's callback, merged, and ends with the latest state", () => {
    const room = { ...DefaultProperties('analog-value'), BrindorOptions: { Writable: true } };
    const { write, states } = OwnDeviceOnWire(7, { 'analog-value': { 1: room } });
    for (let step = 0; step < 100; step++) {
        const published = states.length;
        write('analog-value 1', 'present-value', Uint8Array.of(0x44, 0x41, step, 0, 0));
        expect(states).toHaveLength(published);
        vi.advanceTimersByTime(10);
    }
    expect(states).toHaveLength(1000 / PUBLICATION_INTERVAL_MS + 1);
    vi.advanceTimersByTime(1000);
    expect(states.at(-1)?.saveStatus.state).toBe('saved');
});

it('starts a virtual device of whose object somebody has emptied the settings in the file', () => {
    const objects = { 'analog-value': { 1: { BrindorOptions: null } } };
    const { device } = OwnDeviceOnWire(7, {}, [{ id: 'a', instance: 20, name: 'Meter', enabled: true, objects }]);
    expect(device.BuildState().simulation.devices).toMatchObject([{ status: 'running' }]);
});

it('answers a request for a virtual device with a refusal', () => {
    const { requests, states } = OwnDeviceOnWire(7);
    requests[2]!({ action: 'add', requestId: 'v' });
    expect(states.at(-1)?.lastResult).toEqual({ requestId: 'v', ok: false, error: expect.any(String) });
});
