/*
 * Mounts the notification drawer on a fake bridge and drives it through its buttons, keys and
 * props. `open` puts the records in a reactive map that the drawer reads and, by `onRemove`,
 * shrinks, so a dismissal shows in the next rendering. The tests then look at the rendered text,
 * the events the drawer emits, and what the fake bridge got as messages or saved settings.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { shallowReactive } from 'vue';
import type { NotificationRecord } from '../../../Common/Records/Notifications';
import { KitDrawer } from '../../../PageCommon/Kit';
import { FakeBridge } from '../../bridge/testing';
import NotificationDrawer from './NotificationDrawer.vue';
import NotificationIconCluster from './NotificationIconCluster.vue';

// Removes each drawer after its test, so that one left mounted can't react to the keys of the
// next.
enableAutoUnmount(afterEach);

function open(records: Record<string, NotificationRecord>, highlightName?: string) {
    const host = FakeBridge();
    const notifications = shallowReactive(new Map(Object.entries(records)));
    const drawer = mount(NotificationDrawer, {
        props: { notifications, isOpen: true, highlightName, onRemove: name => notifications.delete(name) },
    });
    // Matches the start of the label and takes the first hit, so `Timeouts` doesn't find `Silence
    // timeouts`.
    const button = (text: string) => drawer.findAll('button').find(one => one.text().startsWith(text))!;
    const headings = () => drawer.findAll('.heading').map(one => one.text());
    return { host, notifications, drawer, button, headings };
}

it.each([
    ['the bell', true, ''],
    ['a failure', false, 'failure'],
])('opened by %s, takes presses at once: %s', (_, takesPresses, highlightName) => {
    const { drawer } = open({ failure: {} }, highlightName);
    // With a record highlighted the drawer starts inert, which keeps clicks and focus out of it.
    expect(drawer.get('aside').attributes('inert') === undefined).toBe(takesPresses);
});

it('takes Escape before a drawer that it covers', () => {
    const covered = mount(KitDrawer, { props: { title: 'Help' }, attachTo: document.body });
    const { drawer } = open({});
    document.body.append(drawer.element);
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
    // `[[]]` is one close event without arguments, `undefined` is none at all.
    expect([drawer.emitted('close'), covered.emitted('close')]).toEqual([[[]], undefined]);
});

it('lists the newest first, and counts and filters by severity', async () => {
    // `timeless` sorts last as time 0, `old` stays before `twin` because their times are equal,
    // and `young` has its time under the other spelling, `timeStamp`.
    const { drawer, headings, notifications } = open({
        timeless: { type: 'primary' },
        old: { type: 'Danger', message: '<b>Lost</b>', timestamp: '2026-03-04T09:00:00Z' },
        twin: { type: 'success', timestamp: '2026-03-04T09:00:00Z' },
        young: { type: 'warning', subType: 'bacnetAbort', timeStamp: '2026-03-04T10:00:00Z' },
    });
    expect(headings()).toEqual(['BACnet Abort young', 'Error Lost', 'Info twin', 'Info timeless']);
    // `primary` has no severity, so `timeless` is left out of Info (1), though its row wears the
    // Info badge.
    expect(drawer.get('[role=group]').text()).toBe('AllErrors (1)Warnings (1)Info (1)');
    await drawer.setProps({ filterType: 'error' });
    expect(headings()).toEqual(['Error Lost']);

    const bell = mount(NotificationIconCluster, { props: { notifications } });
    expect([bell.text(), bell.attributes('data-tone')]).toEqual(['4', 'danger']);
    notifications.delete('old');
    await flushPromises();
    // With the one error gone the tone is success, although a warning is still in the list.
    expect([bell.text(), bell.attributes('data-tone')]).toEqual(['3', 'success']);
    expect(drawer.text()).toContain('No notifications to display.');
});

// Markdown is rendered with its HTML escaped, and an image becomes a link. With `htmlDescription`
// the bold tag stays, but the handler, image and script go. A message, or a description that
// equals it, is shown as it is written.
it.each([
    [
        { fullDescription: '**a** <i>b</i> http://c.invalid ![d](x)' },
        '<p><strong>a</strong> &lt;i&gt;b&lt;/i&gt; http://c.invalid !<a href="x">d</a></p>',
    ],
    [
        { fullDescription: '<b onclick="x()">a &amp; b</b><img src=x><script>x()</script>', htmlDescription: true },
        '<b>a &amp; b</b>',
    ],
    [{ message: '<b>a</b>' }, '&lt;b&gt;a&lt;/b&gt;'],
    [{ message: '**a**', fullDescription: '**a**' }, '**a**'],
    [{}, 'No additional details.'],
])('shows the highlighted details %j harmlessly', async (record, html) => {
    const { drawer } = open({ other: {}, shown: record });
    // Moving the highlight must also close the details of the record before, since exactly one
    // description is expected.
    await drawer.setProps({ highlightName: 'other' });
    await drawer.setProps({ highlightName: 'shown' });
    expect(drawer.findAll('.description').map(one => one.element.innerHTML.trim())).toEqual([html]);
});

it('copies the details, and says so only when the clipboard took them', async () => {
    // The first write fails and later ones succeed, in step with the loop's false and true.
    const write = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('Refused')).mockResolvedValue();
    const { drawer, button } = open({ failure: { heading: 'Timeout', fullDescription: '<p>No reply</p>', rawJson: '{}' } });
    await button('Show details').trigger('click');
    for (const taken of [false, true]) {
        await button('Copy').trigger('click');
        await flushPromises();
        expect(drawer.text().includes('Copied to clipboard')).toBe(taken);
    }
    expect(write.mock.lastCall?.[0]).toMatch(
        /^App: .+ v[\d.]+\nTitle: Timeout\n\nNo reply\n\n\*{3}JSON\*{3}:\n```json\n{}\n```$/,
    );
});

it('runs an action from its button, or without a label from its row but not its heading', async () => {
    const { host, drawer, button, headings } = open({
        row: { action: { type: 'dialog', href: '#network', dismissOnAction: true } },
        log: { action: { type: 'activityLog', filter: '88', label: 'View' } },
    });
    await drawer.get('.heading').trigger('click');
    // Neither record has a time, so the list keeps their order and the second article is `log`,
    // whose labelled action doesn't run from its row.
    await drawer.findAll('article')[1]!.trigger('click');
    expect([host.messages, drawer.emitted('close')]).toEqual([[], undefined]);
    await drawer.get('.description').trigger('click');
    await button('View').trigger('click');
    // `row` is gone through `dismissOnAction`, `log` stays, and the two actions together close the
    // drawer once.
    expect([host.sent('main:OpenDialog'), headings(), drawer.emitted('close')]).toEqual([['#network'], ['Info log'], [[]]]);
});

it('saves what is silenced and whether it opens by itself', async () => {
    // `a` and `b` share a kind, so silencing it once hides both.
    const { host, drawer, button, headings } = open({ a: { subType: 'bacnetTimeout' }, b: { subType: 'bacnetTimeout' }, c: {} });
    await button('Silence timeouts').trigger('click');
    await drawer.get('[role=switch]').trigger('click');
    expect(headings()).toEqual(['Info c']);
    expect(host.savedSettings).toMatchObject({
        silencedNotificationKinds: ['bacnetTimeout'],
        showNotificationWindowOnError: false,
    });
    await button('Timeouts').trigger('click');
    expect([host.savedSettings.silencedNotificationKinds, drawer.text().includes('Silenced')]).toEqual([[], false]);
});
