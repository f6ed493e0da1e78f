/*
 * Mounts three widgets and checks what they show, emit and log, then how help text is split into
 * lines. No test hands an emitted value back as a prop, so what a widget shows afterwards is its
 * own doing.
 */
import { mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { HelpTextLines } from '../../../PageCommon/HelpContent';
import { FakeBridge } from '../../bridge/testing';
import PasswordInput from './PasswordInput.vue';
import SettingsFieldRow from './SettingsFieldRow.vue';
import ToggleSwitch from './ToggleSwitch.vue';

// Runs after a failed test too, so its fake clock can't reach the next one.
afterEach(() => void vi.useRealTimers());

it('a switch reports a press once, value first, and goes on showing what its owner passes', async () => {
    const heard: string[] = [];
    const toggle = mount(ToggleSwitch, {
        props: { 'onUpdate:modelValue': on => heard.push(`value ${on}`), onChange: on => heard.push(`change ${on}`) },
    });
    // The reported value isn't passed back, so the switch must still read Off.
    await toggle.trigger('click');
    expect([heard, toggle.text(), toggle.attributes('aria-checked')]).toEqual([['value true', 'change true'], 'Off', 'false']);
});

it('a password is masked again ten seconds after the press that showed it, or when its field is disabled', async () => {
    vi.useFakeTimers();
    const onInput = vi.fn();
    const password = mount(PasswordInput, { attrs: { type: 'text', onInput } });
    const kindAfterPress = async (ms: number) => {
        await password.get('button').trigger('click');
        await vi.advanceTimersByTimeAsync(ms);
        return password.get('input').attributes('type');
    };
    // Time adds up over the rows. The third press comes at 6 s and still shows the text 9999 ms
    // later, so the first press's timer, due at 10 s, must have been cancelled by the second. The
    // fifth is masked by its own timer, so the sixth shows the text again.
    for (const [ms, kind] of [
        [4000, 'text'],
        [2000, 'password'],
        [9999, 'text'],
        [0, 'password'],
        [10_000, 'password'],
        [0, 'text'],
    ] as const) {
        expect(await kindAfterPress(ms)).toBe(kind);
    }
    await password.get('input').setValue('plantroom');
    expect([password.emitted('update:modelValue'), onInput.mock.calls.length]).toEqual([[['plantroom']], 1]);
    // The last row left the text showing and no time passes here, so only the disabling can mask
    // it.
    await password.setProps({ disabled: true });
    expect(password.get('input').attributes('type')).toBe('password');
});

it('a settings row has help behind a button or inline, and none for an unknown id', async () => {
    const host = FakeBridge();
    const row = mount(SettingsFieldRow, { props: { label: 'Adapter', helpId: 'bacnetIP.networkAdapter' } });
    await row.get('button').trigger('click');
    expect(row.get('.k-help').text()).toContain('Broadcasts');
    await row.setProps({ helpMode: 'inline', helpText: ' Short.' });
    expect(row.text()).toBe('Adapter Short.');
    // An empty text falls back to the id, and the unknown id is logged exactly once.
    await row.setProps({ helpMode: 'toggle', helpText: '', helpId: 'nothing' });
    expect(row.text()).toBe('Adapter');
    expect(host.log.filter(line => line.includes('nothing'))).toEqual([expect.stringContaining('no help text for nothing')]);
});

// The third text splits into six pieces, of which one empty piece at each end is dropped. Entities
// are decoded once, and a lone less-than sign starts no tag.
it.each([
    [undefined, []],
    ['<br>', []],
    ['<br><BR />a<br/><br>b<br>', ['', 'a', '', 'b']],
    [' <b>x</b>&nbsp;&lt;i&gt; &amp;lt; 1 < 2', ['x <i> &lt; 1 < 2']],
])('the help text %j has the lines %j', (text, lines) => expect(HelpTextLines(text)).toEqual(lines));
