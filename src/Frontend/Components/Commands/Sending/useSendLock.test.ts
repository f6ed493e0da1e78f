import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { effectScope, reactive } from 'vue';
import { SEND_LOCK_MS, useSendLock } from './useSendLock';

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }));
afterEach(() => void vi.useRealTimers());

function Lock() {
    const scope = effectScope();
    onTestFinished(() => scope.stop());
    const form = reactive({ instance: 1 });
    const sent: number[] = [];
    const lock = scope.run(() => useSendLock(SEND_LOCK_MS, () => form))!;
    return { form, sent, lock, press: () => lock.Run(() => sent.push(form.instance)) };
}

it('sends another request at once, and the same one again only after a second', () => {
    const { form, sent, lock, press } = Lock();
    const send = (instance: number, after = 0) => {
        vi.advanceTimersByTime(after);
        form.instance = instance;
        press();
    };
    send(1);
    send(1, 999);
    expect([sent, lock.locked.value]).toEqual([[1], true]);
    send(2);
    send(2, 999); // the first one's second is over
    send(1);
    send(1, 1000);
    expect(sent).toEqual([1, 2, 1, 1]);
    form.instance = 3;
    expect(lock.locked.value).toBe(false);
    send(1); // changed, and changed back
    expect(sent).toEqual([1, 2, 1, 1, 1]);
});

const MINUTE = 60_000;
const key = (name: string, more = {}) => new KeyboardEvent('keydown', { key: name, ...more });
const release = new KeyboardEvent('keyup', { key: ' ' });
const click = new MouseEvent('click', { detail: 1 });
const after = (ms: number, sign: Event) => ({ ms, sign });

it.each<[string, boolean, ...ReturnType<typeof after>[]]>([
    ['Enter after a minute', false, after(MINUTE, key('Enter'))],
    ['Space after a minute', false, after(MINUTE, key(' '))],
    ['Space that was held', false, after(MINUTE, key(' ')), after(5000, release)],
    ['Space tapped on and on', false, after(MINUTE, key(' ')), after(900, key(' ')), after(900, key(' '))],
    ['Space pressed again', true, after(MINUTE, key(' ')), after(1000, key(' '))],
    ['Enter after less than a minute', true, after(MINUTE - 1, key('Enter'))],
    ['Enter after typing', true, after(MINUTE, key('5')), after(0, key('Enter'))],
    ['Enter once the mouse has moved', true, after(MINUTE, new Event('pointermove')), after(0, key('Enter'))],
    ['Ctrl+Enter', true, after(MINUTE, key('Enter', { ctrlKey: true }))],
    ['a click', true, after(MINUTE, key(' ')), after(0, click)],
])('%s sends: %s', (_, sends, ...signs) => {
    const { sent, lock, press } = Lock();
    window.dispatchEvent(key('Shift'));
    for (const { ms, sign } of signs) {
        vi.advanceTimersByTime(ms);
        window.dispatchEvent(sign);
    }
    press();
    expect([sent.length > 0, lock.isPressRefused.value]).toEqual([sends, !sends]);
    window.dispatchEvent(key('Tab'));
    expect(lock.isPressRefused.value, 'told after another key').toBe(false);
});
