/*
 * Drives the send lock with a faked clock and one reactive form, and reads from the list of sent
 * values which presses got past the lock. Within each send, time passes first, then the form
 * changes, then the press comes.
 */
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
    // At 1998 ms the 1 differs from the 2 sent last, so it goes out at once; its repeat 1000 ms
    // later finds the lock expired.
    expect(sent).toEqual([1, 2, 1, 1]);
    form.instance = 3;
    expect(lock.locked.value).toBe(false);
    send(1); // changed, and changed back
    expect(sent).toEqual([1, 2, 1, 1, 1]);
});
