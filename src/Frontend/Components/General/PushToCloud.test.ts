/*
 * Drives the cloud push page through a fake bridge and checks what it shows after refusals,
 * rejections and pushed states. Each test gets a mounted page from open(), sets the bridge's
 * answer for the action in question and then acts as the user would. The expectations compare the
 * alerts together with the control concerned, since a failed action has to leave both in
 * agreement.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it } from 'vitest';
import { BrokerNames } from '../../../Common/BrokerNames';
import type { CloudPushOutcome, CloudPushState } from '../../../Common/Records/MainProcess';
import type { Option } from '../../../PageCommon/Kit';
import { FakeBridge } from '../../bridge/testing';
import PushToCloud from './PushToCloud.vue';

enableAutoUnmount(afterEach);

const siteOf = (siteId: string) => ({ siteId, name: `Site ${siteId}`, mode: 'anonymous', registeredAt: '' });
/**
 * All tests share this object as the starting state, so they spread it into a new one instead of
 * changing it.
 */
const STATE: CloudPushState = {
    apiBaseUrl: '',
    frontendBaseUrl: 'https://cloud.example',
    isEnabled: true,
    isLoggedIn: false,
    activeSite: siteOf('a'),
    savedSites: [siteOf('a'), siteOf('b')],
    remoteSites: [],
    lastSiteName: 'Site a',
    enabledKeys: [],
    cloudSiteUrl: '',
    problem: '',
};

/**
 * A refusal is an answer that resolves with ok false; a call that rejects is tested separately.
 */
const refuse = (error: string): CloudPushOutcome => ({ ok: false, error });

/**
 * The answer to the state request must be in place before the mount, because the page asks for it
 * while it is being set up. The flush lets that state arrive before a test begins.
 */
async function open() {
    const host = FakeBridge();
    host.answer(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_GET_STATE, () => STATE);
    const page = mount(PushToCloud);
    await flushPromises();
    // A name that matches no button gives undefined in spite of the assertion; the sign-in test
    // uses this to see whether 'Sign out' is there.
    const button = (name: string) => page.findAll('button').find(each => each.text() === name)!;
    return {
        host,
        page,
        button,
        picker: () => page.getComponent({ name: 'KitSelect' }).props() as { modelValue: string; options: Option<string>[] },
        async choose(siteId: string) {
            // The event is emitted on the select component itself, so the test does not depend on
            // how its list is opened.
            page.getComponent({ name: 'KitSelect' }).vm.$emit('update:modelValue', siteId);
            await flushPromises();
        },
        async press(name: string) {
            await button(name).trigger('click');
            await flushPromises();
        },
        problems: () => page.findAll('[role=alert]').map(each => each.text()),
    };
}

it('shows why a site was not taken, and the one that values still go to', async () => {
    const { host, choose, picker, problems } = await open();
    // The page must go on showing 'a', because the site stays the active one until the main
    // process reports another.
    host.answer(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SELECT_SITE, () => refuse('Site not found'));
    await choose('b');
    expect([picker().modelValue, problems()]).toEqual(['a', ['Site not found']]);
    // A rejected call has to end in the same way as a refusal, with the error's own message as the
    // alert.
    host.answer(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SELECT_SITE, () => Promise.reject(new Error('No answer')));
    await choose('');
    expect([picker().modelValue, problems()]).toEqual(['a', ['No answer']]);
});

it('puts a refused switch back, and keeps a typed name until its site is there', async () => {
    const { host, page, press, button, problems } = await open();
    // An empty reason makes the page fall back on its own wording, which is what the alert below
    // shows.
    host.answer(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SET_ENABLED, () => refuse(''));
    await page.get('[role=switch]').trigger('click');
    await flushPromises();
    expect([page.get('[role=switch]').text(), problems()]).toEqual(['Enabled', ['Failed to update Push to Cloud']]);

    await press('Register new site');
    const name = page.get<HTMLInputElement>('input');
    // The field starts with the name of the last site, taken from the state.
    expect(name.element.value).toBe('Site a');
    // Spaces alone do not count as a name.
    await name.setValue('  ');
    expect(button('Register anonymous').attributes('disabled')).toBeDefined();
    await name.setValue(' Plant ');
    const asked: string[] = [];
    // The first request is refused and the second granted, so one handler covers both the failure
    // and the retry.
    host.answer(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_REGISTER_ANONYMOUS, (given): CloudPushOutcome => {
        asked.push(given);
        return asked.length === 1 ? refuse('Not today') : { ok: true, state: STATE };
    });
    await page.get('form').trigger('submit');
    await flushPromises();
    // After the refusal the field still holds the name exactly as typed, spaces included; only the
    // name sent is trimmed, as `asked` shows below.
    expect([problems(), name.element.value]).toEqual([['Not today'], ' Plant ']);
    await page.get('form').trigger('submit');
    await flushPromises();
    expect([problems(), page.find('form').exists(), asked]).toEqual([[], false, ['Plant', 'Plant']]);
});

it('starts a sign-in again at once when the one before was abandoned in the browser', async () => {
    const { host, press, problems, button } = await open();
    const waiting: ((outcome: CloudPushOutcome) => void)[] = [];
    host.answer(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_LOGIN, () => {
        // Plays the main process: a new sign-in ends the one before with a refusal. On the first
        // call there is none waiting, and the optional call does nothing.
        waiting.at(-1)?.(refuse('Another sign-in was started'));
        return new Promise<CloudPushOutcome>(resolve => waiting.push(resolve));
    });
    await press('Sign in to cloud.example');
    await press('Sign in to cloud.example');
    // Both requests went out, so the pending first one did not block the button, and its refusal
    // is not shown as a problem.
    expect([waiting.length, problems()]).toEqual([2, []]);
    waiting[1]!({ ok: true, state: { ...STATE, isLoggedIn: true } });
    await flushPromises();
    expect([button('Sign out') !== undefined, problems()]).toEqual([true, []]);
});

it('offers no site whose token is elsewhere, and while it is off nothing but the switch', async () => {
    const { host, page, picker } = await open();
    // Site 'b' is saved on this computer as well, while 'c' is known only to the account.
    const remoteSites = ['b', 'c'].map(siteId => ({ siteId, name: '', createdAt: '' }));
    host.deliver(BrokerNames.EVENT_FRONTEND_PUSH_TO_CLOUD_STATE, { ...STATE, isLoggedIn: true, remoteSites });
    await flushPromises();
    // 'b' appears once, as the saved and selectable site; 'c' is listed but cannot be chosen. The
    // empty value is the entry for no site.
    expect(picker().options.map(({ value, disabled }) => [value, !!disabled])).toEqual([
        ['', false],
        ['a', false],
        ['b', false],
        ['c', true],
    ]);
    host.deliver(BrokerNames.EVENT_FRONTEND_PUSH_TO_CLOUD_STATE, { ...STATE, isEnabled: false });
    await flushPromises();
    const usable = page.findAll('button').filter(each => each.attributes('disabled') === undefined);
    // 'Disabled' is the text of the switch itself, which must stay usable so that the push can be
    // turned on again.
    expect(usable.map(each => each.text())).toEqual(['Help', 'Disabled']);
});
