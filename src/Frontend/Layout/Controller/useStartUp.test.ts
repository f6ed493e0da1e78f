import { mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished } from 'vitest';
import { MergeSettings } from '../../../Common/Settings';
import { EventNames, SetUpBridge } from '../../bridge';
import { FakeBridge } from '../../bridge/testing';
import { useBrindorStore } from '../../stores/Brindor';
import { NotificationsInstance } from '../../stores/Notifications';
import { useStartUp } from './useStartUp';

it.each([
    ['', true],
    ['settings.json could not be read. It is kept as x.bak.', false],
])('after the start with the problem "%s" it connects by itself: %s', (problem, connects) => {
    const host = FakeBridge();
    host.serve('LoadSettings', () => ({ ok: !problem, settings: MergeSettings({}), problem }));
    SetUpBridge();
    setActivePinia(createPinia());
    const window = mount({ setup: useStartUp, template: '<p />' });
    onTestFinished(() => {
        window.unmount();
        NotificationsInstance.clear();
    });
    host.deliver(EventNames.EVENT_FRONTEND_SET_BACNET_INFO, {
        info: { brindorState: { brindor: { instance: 7, name: '' } }, networkInterface: { eth0: {} } } as never,
    });
    expect([host.sent('broker:NetworkConnect').length, useBrindorStore().connectOpen]).toEqual([Number(connects), !connects]);
    expect([...NotificationsInstance.list.values()].map(({ message }) => message)).toEqual(problem ? [problem] : []);
});
