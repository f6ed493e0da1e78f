/*
 * Checks three parts of scanning: reading a typed address, the rules of the scan form, and the
 * progress bar. The form is tested without a component, by changing its fields and calling
 * Validate. Each form test gets a new Pinia, but the device tree and the session number are shared
 * by the module, so a test that changes them has to put them back.
 */
import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { DEFAULTS } from '../../../Common/Settings';
import { NetworkSession } from '../../stores/Brindor';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { NormalizeBacnetIpAddress } from './DeviceAddress';
import ProgressBar from './ProgressBar.vue';
import { useScanForm } from './useScanForm';

// Leading zeros are dropped from octets and port alike. A colon without digits is refused rather
// than given the default port, and so is a space inside the address.
it.each([
    [' 192.168.001.010 ', '192.168.1.10:47808'],
    ['10.0.0.1:047', '10.0.0.1:47'],
    ...['10.0.0.256', '10.0.0', '10.0.0.1:', '10.0.0.1:0', '10.0.0.1:65536', 'plant', '10.0. 0.1', ''].map(text => [text, null]),
])('reads the address %j as %j', (text, address) => expect(NormalizeBacnetIpAddress(text)).toBe(address));

describe('the scan form', () => {
    // The form asks a store for its devices, which needs an active Pinia.
    beforeEach(() => void setActivePinia(createPinia()));

    it('is preset from a selected object, and forgets a range when it is switched off', () => {
        const { form, Validate, badge } = useScanForm('/IP/10.0.0.2:47808/5/0A/17/0/1', DEFAULTS.network);
        expect(Validate()).toMatchObject({
            networkKey: '/IP/10.0.0.2:47808/5/0A/17',
            devicesObjectsAndProperties: true,
            properties: { lowLimit: 17, highLimit: 17, destinationNetwork: 5, broadcast: false },
        });
        expect(badge.value).toBe('AdvancedNetworkBadge');
        // Validate is called straight after this, without waiting for a tick, so the defaults must
        // already be back in the fields.
        form.instanceFilter = form.networkFilter = 'all';
        expect(Validate()?.networkKey).toBe('');
        expect(Validate()?.properties).toMatchObject({
            lowLimit: 0,
            highLimit: 4194303,
            destinationNetwork: 65535,
            broadcast: true,
        });
    });

    it('is for all once the selected device has been left behind, until that is heard again', () => {
        const key = '/IP/10.0.0.2:47808/0//17';
        deviceTree.InsertDevice(key, 17);
        onTestFinished(() => {
            deviceTree.Clear();
            NetworkSession.value = undefined;
        });
        const preset = () => useScanForm(`${key}/0/1`, DEFAULTS.network).form.instanceFilter;
        expect(preset()).toBe('range');
        // The device was put in the tree before the session number changed, which makes it count
        // as left behind until NoteHeard.
        NetworkSession.value = 2;
        expect(preset()).toBe('all');
        deviceTree.NoteHeard(key);
        expect(preset()).toBe('range');
    });

    // The last column tells whether the advanced part opens; a faulty range leaves it closed.
    // "1e3" is a number to JavaScript, but not made of digits alone.
    it.each([
        [{ instanceFilter: 'range', low: '9', high: '5' }, 'RangeInvalid', false],
        [{ instanceFilter: 'range', low: '1e3' }, 'RangeInvalid', false],
        [{ instanceFilter: 'range', high: '4194304' }, 'RangeInvalid', false],
        [{ networkFilter: 'specific', network: '' }, 'NetworkInvalid', true],
        [{ addressFilter: 'one' }, 'AddressInvalid', true],
    ])('refuses %j and shows where', (choices, problem, opensAdvanced) => {
        const { form, Validate, problems } = useScanForm('', DEFAULTS.network);
        Object.assign(form, choices);
        expect(Validate()).toBeUndefined();
        expect(Object.values(problems.value).filter(Boolean)).toEqual([problem]);
        expect(form.advancedOpen).toBe(opensAdvanced);
    });
});

it('fills the bar by the clock while it waits, and by work done otherwise', async () => {
    // The clock is faked before the bar is mounted, so that it starts no real timer.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const bar = mount(ProgressBar, { props: { discoverID: 0, timeLeft: 3, isWaiting: true } });
    const after = async (seconds: number, props = {}) => {
        await bar.setProps(props);
        await vi.advanceTimersByTimeAsync(seconds * 1000);
        return Number(bar.attributes('aria-valuenow'));
    };
    // 1.5 of 3 seconds is 50 percent; the later 9 seconds overshoot and stop at 100.
    expect([await after(1.5), await after(9)]).toEqual([50, 100]);
    // Without waiting, a minute of clock time moves nothing.
    expect(await after(60, { discoverID: 1, timeLeft: 10, isWaiting: false })).toBe(0);
    // With 4 of 10 left the bar stands at 60. When 6 are left again it drops to 50, which fits 6
    // done out of 12.
    expect([await after(0, { timeLeft: 4 }), await after(0, { timeLeft: 6 })]).toEqual([60, 50]);
});
