/*
 * Checks the advice drawn from an MS/TP status and the page that shows the status. The advice is
 * tested as a pure function, by changing one thing at a time in a status that is otherwise sound.
 * The page is mounted against a fake bridge and gets its status through the statistics store, with
 * timeouts faked so that the passing change mark can be followed.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { nextTick } from 'vue';
import { FakeBridge } from '../../bridge/testing';
import { SetStatValue } from '../../stores/ProgramInfo';
import MstpDiagnostics from './MstpDiagnostics.vue';
import { MstpAdvisories } from './MstpStatus';

enableAutoUnmount(afterEach);
// This runs after a failed test too, so faked timers do not leak into the next one.
afterEach(() => void vi.useRealTimers());

/**
 * No warning applies to this status. The total of 5 invalid frames is deliberate: only
 * recvInvalidFrameLately counts for the advice, and that is 0.
 */
const sound = {
    'serial.ISOpen': 1,
    observedSourceMacs: { count: 3, list: [2, 7, 10] },
    stats: { sentFrames: 5, recvFrames: 90, recvBytes: 720, recvInvalidFrame: 5, recvInvalidFrameLately: 0 },
    runningVariables: { hasToken: 1, SoleMaster: 0, ThisStation: 10 },
};
/**
 * The spread replaces single counters and keeps the others, so each row of the table differs from
 * the sound status only where it says so.
 */
const withStats = (stats: object, more = {}) => ({ ...sound, ...more, stats: { ...sound.stats, ...stats } });
const running = (changed: object) => ({ ...sound, runningVariables: { ...sound.runningVariables, ...changed } });

// The expected keys are joined in the order of the rules. The silent bus gets two of them because
// sentFrames is still 5 while both receive counters are 0. The closed port has no other fields,
// and their defaults must not bring further advice.
it.each([
    ['nothing, before the first status', {}, ''],
    ['a sound bus', sound, 'healthy'],
    ['a closed port', { 'serial.ISOpen': 0 }, 'serial-closed'],
    ['a silent bus', withStats({ recvFrames: 0, recvBytes: 0 }), 'no-rx-frames no-rx-bytes'],
    ['a bus without another manager', running({ SoleMaster: 1 }), 'sole-master'],
    ['broken frames', withStats({ recvInvalidFrameLately: 2 }), 'invalid-frames'],
    ['a ring that leaves us out', running({ hasToken: 0 }), 'rx-no-token'],
    ['the address 0', running({ ThisStation: 0 }), 'mac-zero'],
    ['one other station', { ...sound, observedSourceMacs: { count: 1, list: [2] } }, 'few-observed-source-macs'],
])('advises on %s', (_, status, keys) => {
    expect(
        MstpAdvisories(status, true)
            .map(({ key }) => key)
            .join(' '),
    ).toBe(keys);
    // Without a connection the status has no influence, so every row has to give the same single
    // advisory.
    expect(MstpAdvisories(status, false).map(({ key }) => key)).toEqual(['mstp-disabled']);
});

it('names the address that two controllers share, and those that keep the token', () => {
    // These lists are added to the sound status, so the advisories about stations are the only
    // ones to expect.
    const observedSourceMacs = { ...sound.observedSourceMacs, shared: [7], keepingToken: [2, 10] };
    expect(MstpAdvisories({ ...sound, observedSourceMacs }, true).map(({ message }) => message)).toEqual([
        'More than one station seems to answer at the MAC address 7.',
        expect.stringContaining('after the turn of the MAC address 2, 10,'),
    ]);
});

it('lists every field, marks what has changed for a moment, and has the addresses forgotten', async () => {
    // Only the timeouts are faked; promises go on resolving by themselves, which the awaits below
    // depend on.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const host = FakeBridge();
    const page = mount(MstpDiagnostics);
    expect(page.text()).toContain('No MS/TP status has been received yet.');
    SetStatValue(['MSTP', 'Status'], sound);
    await nextTick();
    const row = (label: string) => page.findAll('tbody tr').find(one => one.get('td').text() === label)!;
    expect(row('sentFrames').text()).toContain('Total number of MSTP frames transmitted.');
    // The first status marks nothing, although all its fields are new to the page.
    expect(page.findAll('tr.changed')).toEqual([]);
    SetStatValue(['MSTP', 'Status'], withStats({ sentFrames: 6 }));
    await nextTick();
    expect(page.findAll('tr.changed').map(one => one.get('td').text())).toEqual(['sentFrames']);
    // The mark has to be gone once 900 ms have passed.
    await vi.advanceTimersByTimeAsync(900);
    expect(page.findAll('tr.changed')).toEqual([]);

    const reset = () =>
        page
            .findAll('button')
            .find(button => button.text() === 'Reset MAC map')!
            .trigger('click');
    // The first answer is a refusal that resolves, and its message has to be shown with the
    // failure. The second replaces it, so the same button then reports success.
    host.answer('mstp:ResetObservedMacs', () => ({ success: false, message: 'MS/TP is not connected.' }));
    await reset();
    await flushPromises();
    expect(page.text()).toContain('Reset failed: MS/TP is not connected.');
    host.answer('mstp:ResetObservedMacs', () => ({ success: true }));
    await reset();
    await flushPromises();
    expect(page.text()).toContain('MAC map reset.');
});
