/*
 * Checks how pushed notifications are completed, which of them give way when there are too many,
 * and how silenced kinds are read and saved.
 */
import { expect, test } from 'vitest';
import { ApplicationSettings } from '../bridge';
import { FakeBridge } from '../bridge/testing';
import { MAX_BACNET_FAILURE_NOTIFICATIONS, Notifications } from './Notifications';
import { SetSilenced, SilencedKinds } from './NotificationSilencer';

// In the third case the text is empty without its tag, so the name becomes the heading, and pinned
// wins over bacnetError.
test.each([
    [undefined, { message: 'scan', heading: 'scan', fullDescription: 'scan', type: 'info' }],
    [
        { message: '<b>Saved</b>', type: 'Danger' },
        { heading: 'Saved', type: 'danger', fullDescription: undefined },
    ],
    [
        { message: '<br>', bacnetError: true, pinned: true },
        { heading: 'scan', subType: 'pinned' },
    ],
    [
        { subType: 'own', pinned: true, timestamp: '', timeStamp: 'then' },
        { subType: 'own', timestamp: 'then' },
    ],
])('completes %j', (pushed, stored) => {
    // The key is put in first because toMatchObject wants an expected key to exist, even where its
    // value is undefined.
    expect({ fullDescription: undefined, ...new Notifications().NormalizeNotification('scan', pushed) }).toMatchObject(stored);
});

test('only BACnet failures make room, the longest unchanged first; details stay out of the log', () => {
    const host = FakeBridge();
    const notifications = new Notifications();
    notifications.push('network', { type: 'warning', heading: 'Slow', fullDescription: 'site data' });
    // These fill the limit exactly. Pushing 'failure 0' again makes it the latest failure but
    // keeps its place in the list, so 'one more' drives out 'failure 1'.
    for (let n = 0; n < MAX_BACNET_FAILURE_NOTIFICATIONS; n++) notifications.push(`failure ${n}`, { subType: 'bacnetTimeout' });
    notifications.push('failure 0', { subType: 'bacnetTimeout' });
    notifications.push('one more', { bacnetError: true });
    notifications.ResolveNetworkConnected();

    expect([...notifications.list.keys()].slice(0, 3)).toEqual(['network', 'failure 0', 'failure 2']);
    expect(notifications.length()).toBe(MAX_BACNET_FAILURE_NOTIFICATIONS + 1);
    expect(host.log.join()).not.toContain('site data');
    // The type is stored in lower case, so this one counts as a failure to connect, which the
    // earlier warning did not.
    notifications.push('network', { type: 'Danger' });
    notifications.ResolveNetworkConnected();
    expect(notifications.list.has('network')).toBe(false);
});

test('silenced kinds are saved in their fixed order, whatever the file held', () => {
    const host = FakeBridge({ settings: { silencedNotificationKinds: ['bacnetAbort', 'other', 'bacnetAbort'] } });
    // 'other' is no known kind: nothing is saved, and the answer is the list as read.
    expect(SetSilenced('other', true)).toEqual(['bacnetAbort']);
    expect(host.saves).toBe(0);
    SetSilenced('bacnetTimeout', true);
    expect(host.savedSettings.silencedNotificationKinds).toEqual(['bacnetTimeout', 'bacnetAbort']);
    Object.assign(ApplicationSettings.settings, { silencedNotificationKinds: 'bacnetAbort' });
    expect(SilencedKinds()).toEqual([]);
});
