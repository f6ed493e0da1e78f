/*
 * Mounts useStartUp on a faked bridge and checks what one delivery of the BACnet info sets off.
 * The bridge, the noted runs and Pinia come before the mount, because setup reads the settings and
 * begins to listen; the info is delivered after it. What was sent, whether the Connect page is
 * open and which notifications stand then tell which branch was taken.
 */
import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished } from 'vitest';
import type { NetworkConnectParameters } from '../../../Common/Records/Network';
import { MergeSettings } from '../../../Common/Settings';
import { NoteRuns } from '../../BACnetActions/Scan/FormerScan';
import { EventNames, SetUpBridge } from '../../bridge';
import { FakeBridge } from '../../bridge/testing';
import { useBrindorStore } from '../../stores/Brindor';
import { NotificationsInstance } from '../../stores/Notifications';
import { useStartUp } from './useStartUp';

const LOST = 'settings.json could not be read. It is kept as x.bak.';

const SCAN_ENDED = 'This window was loaded anew during a scan. The tree lacks what had been found before.';

it.each<[string, string, NetworkConnectParameters | undefined, connects: boolean, opensPage: boolean, scan?: string]>([
    ['the program has started', '', undefined, true, false],
    ['it has started without its settings', LOST, undefined, false, true],
    ['the page is loaded anew', '', { BACnetIP: { enabled: true, recordWiresharkLog: true } }, false, false],
    ['it is loaded anew during a scan', '', { BACnetIP: { enabled: true } }, false, false, 'run-1'],
])('when %s, it connects by itself only if it should', (_, problem, requestInUse, connects, opensPage, scan) => {
    const host = FakeBridge();
    host.serve('LoadSettings', () => ({
        ok: !problem,
        settings: MergeSettings({ network: { BACnetIP: { adapter: 'eth0' } } }),
        problem,
    }));
    NoteRuns(scan ? [scan] : []);
    SetUpBridge();
    setActivePinia(createPinia());
    const window = mount({ setup: useStartUp, template: '<p />' });
    // The notifications are one shared instance that a new Pinia doesn't replace, so leftovers
    // would be counted in the next row.
    onTestFinished(() => {
        window.unmount();
        NotificationsInstance.clear();
    });
    host.deliver(EventNames.EVENT_FRONTEND_SET_BACNET_INFO, {
        info: { brindorState: { brindor: { instance: 7, name: '' } }, networkInterface: { eth0: {} }, requestInUse } as never,
    });
    // As a number, the flag demands exactly one connect or none: lost settings give [0, true], a
    // page loaded anew [0, false].
    expect([host.sent('broker:NetworkConnect').length, useBrindorStore().connectOpen]).toEqual([Number(connects), opensPage]);
    // Only the run noted before the mount is cleared from the queue.
    expect(host.sent('broker:BACnetQueueClear')).toEqual(scan ? [{ discoveryRunId: scan }] : []);
    const told = problem || (scan && SCAN_ENDED);
    expect([...NotificationsInstance.list.values()].map(({ message }) => message)).toEqual(told ? [told] : []);
});
