/*
 * Mounts a property pane, or the toast host, in a DOM and checks what a user would see and which
 * write tasks reach the host. No device takes part: replies and command results are delivered to
 * the host under the request id taken from a recorded task, so a write has to be confirmed before
 * it can be answered. A typical test shows an object's values, presses a button, confirms the
 * question, then delivers an answer or shows newer values. The network session, the toasts and the
 * notifications are module-level state shared between tests, so the tests that depend on them set
 * or clear them first.
 */
import { flushPromises, mount } from '@vue/test-utils';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { nextTick } from 'vue';
import { any, Decode, Frames } from '../../../../test/Packets';
import type { Outcome } from '../../../Common/Outcomes';
import { KitSelect } from '../../../PageCommon/Kit';
import { EventNames } from '../../bridge';
import { NewRequest } from '../../Common/Fates';
import { NetworkSession } from '../../stores/Brindor';
import { NotificationsInstance } from '../../stores/Notifications';
import { Toasts } from '../../stores/Toasts';
import ToastHost from '../Notifications/ToastHost.vue';
import { TranslateError } from '../../Common/Wording/GetErrorTranslation';
import { DEVICE, OpenPane } from './testing';

// Fake timers are switched on in only some of the tests below. Restoring real ones after each test
// keeps a frozen clock from leaking into the next.
afterEach(() => void vi.useRealTimers());

/**
 * Builds a full priority array of 16 entries. Keys are priorities counted from 1, so slots({ 8: x
 * }) puts x at index 7, and a priority that isn't given holds a null, which means nothing commands
 * there.
 */
const slots = (held: Record<number, Uint8Array> = {}) =>
    Array.from({ length: 16 }, (_, index) => held[index + 1] ?? any(0, null));
/**
 * The inactive text is padded with spaces, while the tests look for a button and a question that
 * say plain "Off". Tests that need another priority array spread this object into a new one, so it
 * stays unchanged for the rest.
 */
const commandable = { 'present-value': 1, 'inactive-text': ' Off ', 'active-text': '', 'priority-array': slots() };
/**
 * Three texts stand against four states, so state 4 has no text and must be labelled by its number
 * alone.
 */
const states = { 'present-value': 1, 'number-of-states': 4, 'state-text': ['Off', '', 'Auto'] };
/**
 * Flattens each task so far to its network key and its first property. Since toMatchObject also
 * compares array length, an expected list of one entry proves that exactly one write went out.
 */
const written = (pane: ReturnType<typeof OpenPane>) =>
    pane.tasks().map(({ parameters }) => ({ key: parameters.networkKey, ...parameters.properties?.[0] }));

/** The device's reply to each write so far. */
function Answer(pane: ReturnType<typeof OpenPane>, frame: Uint8Array): Promise<void> {
    // Every recorded task gets the same frame, including those that already had a result. Each
    // reply finds its write by request id.
    for (const { parameters } of pane.tasks())
        pane.host.deliver(EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, {
            ...{ direction: 'inbound', connectionString: '10.0.0.5:47808', networkType: 'IP', rawBytes: '', timeStamp: '' },
            requestId: parameters._meta!.requestId,
            payload: { BACnetPacket: Decode(frame) },
        });
    // Vue renders asynchronously, so callers must await this before they read the text on the
    // page.
    return nextTick();
}

/**
 * Call this only inside a running test, because onTestFinished registers the unmounting there. The
 * store is emptied first, since toasts shown by an earlier test would otherwise count here. The
 * host is attached to the document because elements outside it can't take the focus.
 */
function OpenToasts() {
    Toasts.ClearAll();
    const toasts = mount(ToastHost, { attachTo: document.body });
    onTestFinished(() => toasts.unmount());
    return {
        toasts,
        texts: () => toasts.findAll('.k-toast').map(toast => toast.text()),
        show(invokeId: number, isFailure = false) {
            // The one number serves as toast key, invoke ID and object instance. A toast can thus
            // be recognised by it whether its text says "invoke ID 4" or "Output 3".
            const properties = [{ objectType: 1, objectInstance: invokeId, propertyIdentifier: 85 }];
            const payload = { networkKey: DEVICE, properties };
            const sent = { requestId: '', commandName: '', action: 'bacnetClient:SendWriteProperty', payload, invokeId } as const;
            // Showing the same key again updates the toast that has it, which is how a test turns
            // a sent write into a failed one.
            Toasts.Show({ key: `${invokeId}`, request: NewRequest(sent, isFailure ? 'unanswered' : 'awaited'), isFailure });
            return nextTick();
        },
    };
}

// Each row gives the object's values, the button, the question and the element to be written. The
// last row has no priority array, so its write must carry usePriority false and priority 0 instead
// of 16.
it.each([
    [
        commandable,
        'Off',
        'Write Off (0) to Present Value at priority 16?',
        { datatype: 9, value: '0', usePriority: true, priority: 16 },
    ],
    [
        commandable,
        'Release',
        'Release priority 16 of Present Value?',
        { datatype: 0, value: '', usePriority: true, priority: 16 },
    ],
    [
        { 'present-value': 0 },
        'Active',
        'Write Active (1) to Present Value?',
        { datatype: 9, value: '1', usePriority: false, priority: 0 },
    ],
])('asks, and then writes a Binary Value once (%#)', async (values, button, question, element) => {
    const pane = OpenPane();
    await pane.show(['binary-value', 7], values);
    await pane.press(button);
    // Cancelling first shows that a declined question writes nothing and can be asked again.
    await pane.press('Cancel');
    await pane.press(button);
    expect(pane.words('[role=alertdialog]')).toContain(question);
    // The focus lands on Cancel, so pressing Enter twice on the first button declines the write
    // instead of confirming it.
    expect(document.activeElement?.textContent, 'a second Enter').toBe('Cancel');
    const yes = button === 'Release' ? 'Release' : 'Write';
    // The detail of a click event is its click count. A 2 is the second half of a double click
    // that began on the button that opened the question, and it must not confirm.
    await pane.buttons(yes)[0]!.trigger('click', { detail: 2 });
    expect(pane.tasks()).toEqual([]);
    await pane.buttons(yes)[0]!.trigger('click', { detail: 1 });
    // The same holds in the other direction: a double click on the confirming button must not open
    // a new question on a button that appears in its place. The optional chaining covers the row
    // without a Release button.
    await pane.buttons('Release')[0]?.trigger('click', { detail: 2 });
    expect(pane.view.find('[role=alertdialog]').exists()).toBe(false);
    expect(written(pane)).toMatchObject([
        { key: `${DEVICE}/5/7`, objectType: 5, objectInstance: 7, propertyIdentifier: 85, ...element },
    ]);
});

it('takes no question along to the next object', async () => {
    const pane = OpenPane();
    await pane.show(['binary-value', 1], commandable);
    await pane.press('Off');
    // If the question outlived this change, confirming it could write to an object it was never
    // asked about.
    await pane.show(['binary-value', 2], commandable);
    expect(pane.view.find('[role=alertdialog]').exists()).toBe(false);
    expect(pane.tasks()).toEqual([]);
});

// The number picks among buttons with equal text: 0 is the first, and -1 the last, here the one
// beside priority 8, the only slot that holds a value.
it.each([
    ['Off', 0],
    ['Release', -1],
])('takes the question of "%s" along to no other network, and the focus from nowhere else', async (button, place) => {
    NetworkSession.value = undefined;
    const pane = OpenPane();
    await pane.show(['binary-value', 1], { ...commandable, 'priority-array': slots({ 8: any(9, 1) }) });
    const asker = pane.buttons(button).at(place)!.element;
    const question = () => pane.view.find('[role=alertdialog]').exists();
    asker.focus();
    await pane.press(button, place);
    // Going from undefined to 1 only makes the session known, so the question stays. Going from 1
    // to 2 is a real change of network and closes it.
    NetworkSession.value = 1;
    await flushPromises();
    expect(question(), 'the first word of a session').toBe(true);
    NetworkSession.value = 2;
    await flushPromises();
    // Closing the question removes the focused button, so the focus has to return to the button
    // that asked.
    expect([question(), document.activeElement === asker]).toEqual([false, true]);

    await pane.press(button, place);
    const elsewhere = pane.buttons('Write').at(-1)!.element;
    // This time the user has already moved on, so closing the question must leave the focus where
    // it is.
    elsewhere.focus();
    NetworkSession.value = 3;
    await flushPromises();
    expect([question(), document.activeElement === elsewhere, pane.tasks()]).toEqual([false, true, []]);
});

it('keeps a state picked by hand through a refresh, and else follows the device', async () => {
    const pane = OpenPane();
    // The casts only satisfy the type checker; the component looked up is still KitSelect.
    const list = () => pane.view.getComponent(KitSelect as never as typeof ToastHost);
    const listProps = () => list().props() as { modelValue: number; options: { label: string }[] };
    await pane.show(['multi-state-input', 1], { ...states, 'out-of-service': false });
    expect(pane.view.find('[role=alertdialog]').exists()).toBe(false);
    // Showing the same object again adds to its earlier values: the number of states and their
    // texts still come from the first call.
    await pane.show(['multi-state-input', 1], { 'out-of-service': true, 'present-value': 3 });
    expect(listProps().options.map(({ label }) => label)).toEqual(['1 - Off', '2', '3 - Auto', '4']);
    await pane.show(['multi-state-input', 1], { 'present-value': 4 });
    expect(listProps().modelValue).toBe(4);
    // Emitting from the list stands for a pick by hand. Until here the list followed the device to
    // 4; from here on it must keep 2, although the device reports 1 next.
    (list().vm.$emit as (event: string, value: number) => void)('update:modelValue', 2);
    await pane.show(['multi-state-input', 1], { 'present-value': 1, 'number-of-states': 4_000_000_000 });
    // The device claims four billion states, and building an option for each would exhaust memory,
    // so the list stops at 1000.
    expect(listProps().options).toHaveLength(1000);
    await pane.press('Write');
    expect(pane.words('[role=alertdialog]')).toContain('Write state 2 to Present Value?');
    await pane.press('Write');
    expect(written(pane)).toMatchObject([{ objectType: 13, datatype: 2, value: '2' }]);
});

it('leaves a state alone that is being typed while the device changes its own', async () => {
    const pane = OpenPane();
    // "stage 1" is also the start of "Stage 10" to "Stage 19", so the typed text must settle on
    // the exact match, whatever its case.
    const texts = Array.from({ length: 20 }, (_, at) => `Stage ${at + 1}`);
    await pane.show(['multi-state-value', 1], { 'present-value': 3, 'number-of-states': 20, 'state-text': texts });
    const field = pane.view.get<HTMLInputElement>('input[role=combobox]');
    field.element.focus();
    await field.setValue('stage 1');
    await pane.show(['multi-state-value', 1], { 'present-value': 4 });
    expect(field.element.value).toBe('stage 1');
    // Leaving the field turns the typed text into a choice. The device's later change to 5 must
    // then no longer replace it.
    field.element.blur();
    await pane.show(['multi-state-value', 1], { 'present-value': 5 });
    await pane.press('Write');
    expect(pane.words('[role=alertdialog]')).toContain('Write Stage 1 (1) to Present Value?');
});

it('writes the state that stood in the list as it was left, though the device has changed its own meanwhile', async () => {
    const pane = OpenPane();
    await pane.show(['multi-state-value', 1], { 'present-value': 3, 'number-of-states': 20 });
    const field = pane.view.get<HTMLInputElement>('input[role=combobox]');
    const shown = () => field.element.value;
    field.element.focus();
    // The device moves from 3 to 4 while the field has the focus, so the 4 typed next equals the
    // device's own state and must still be taken.
    await pane.show(['multi-state-value', 1], { 'present-value': 4 });
    await field.setValue('4');
    await field.trigger('keydown', { key: 'Enter' });
    expect(shown()).toBe('4');
    await field.setValue('3');
    await field.trigger('keydown', { key: 'Enter' });
    field.element.blur();
    await flushPromises();
    expect(shown()).toBe('3');
    field.element.focus();
    // The device passes through 3, the very state that was picked, and goes on to 5. That
    // coincidence must not make the list follow the device again, so the question still names 3.
    await pane.show(['multi-state-value', 1], { 'present-value': 3 });
    await pane.show(['multi-state-value', 1], { 'present-value': 5 });
    field.element.blur();
    await pane.press('Write');
    expect(pane.words('[role=alertdialog]')).toContain('Write state 3 to Present Value?');
});

it('releases the priority that was asked about, and hands a write to the commands window', async () => {
    const pane = OpenPane();
    // Slot 10 holds a zero, which counts as a command just like the 65 in slot 8. Only an empty
    // slot has nothing to release.
    const values = { 'present-value': 65, 'priority-array': slots({ 8: any(4, 65), 10: any(4, 0) }) };
    await pane.show(['analog-output', 2], values);
    expect(pane.valueOf(87)).toMatch(/Manual Operator ?65.00 \(Real\)/);
    expect([pane.buttons('Write').length, pane.buttons('Release').length]).toEqual([16, 2]);
    await pane.press('Release', 0);
    // The second press replaces the question about priority 8 with one about priority 10, and a
    // refresh must not change which one is meant.
    await pane.press('Release', -1);
    await pane.show(['analog-output', 2], values);
    expect(pane.words('[role=alertdialog]')).toContain('Release priority 10?');
    await pane.press('Release', -1);
    expect(written(pane)).toMatchObject([{ objectType: 1, objectInstance: 2, datatype: 0, usePriority: true, priority: 10 }]);

    // Buttons are indexed from 0, so 9 is priority 10, which starts from its own value 0.0. Index
    // 0 is priority 1, whose slot is empty, so it starts from the present value 65.0.
    await pane.press('Write', 9);
    await pane.press('Write', 0);
    const path = `${DEVICE}/1/2`;
    const write = (priority: number, _value: string) => [
        { action: 'write', path, context: { path, key: 85, priority, property: { PropertyValue: { Real: { _value } } } } },
    ];
    expect(pane.view.emitted('handleAction')).toMatchObject([write(10, '0.0'), write(1, '65.0')]);
    expect(pane.view.find('[data-open]').exists()).toBe(false);
});

it("names a commanded state by the object's own text", async () => {
    const pane = OpenPane();
    // States count from 1, so the value 3 takes the third text, "Auto".
    const commanded = slots({ 8: any(2, 3), 9: any(2, 2) });
    await pane.show(['multi-state-output', 1], { ...states, 'priority-array': commanded });
    expect(pane.valueOf(87)).toMatch(/Auto \(3\) \(UnsignedInteger\).*Priority 9 ?2 \(UnsignedInteger\)/);
});

describe('the line under a write', () => {
    // Status elements may be on the page without text. An empty string falls through to an empty
    // array, which flatMap drops.
    const lines = (pane: ReturnType<typeof OpenPane>) => pane.view.findAll('[role=status]').flatMap(line => line.text() || []);
    const accepted = 'Accepted, not shown yet.';

    const Acknowledge = (pane: ReturnType<typeof OpenPane>) => Answer(pane, Frames.SimpleAck('writeProperty'));

    // Only the clock and the timeouts are faked, so promises and Vue's rendering go on as usual
    // between the steps.
    beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] }));

    it('stands until the object shows the release, and then names the priority that overrides', async () => {
        const pane = OpenPane();
        const values = { ...commandable, 'priority-array': slots({ 8: any(9, 1) }) };
        await pane.show(['binary-value', 1], values);
        // Each release takes two presses, one to ask and one to confirm. The first pair releases
        // priority 16, the second priority 8.
        await pane.press('Release', 0);
        await pane.press('Release', 0);
        await pane.press('Release', -1);
        await pane.press('Release', -1);
        const asking = [expect.stringMatching(/^Release sent/), expect.stringMatching(/^Release of priority 8 sent/)];
        expect(lines(pane)).toEqual(asking);
        // The answer to a read that was under way.
        await vi.advanceTimersByTimeAsync(1000);
        // These values still show priority 8 as held, but neither release has been answered yet,
        // so they must not change either line.
        await pane.show(['binary-value', 1], values);
        expect(lines(pane)).toEqual(asking);

        // One device answers after the timeout.
        const [{ action, parameters: late }] = pane.tasks() as [ReturnType<typeof pane.tasks>[0]];
        const timeout = { ok: false, outcome: 'unanswered', reason: 'Timed out.', action, timeStamp: '' } as const;
        pane.host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, { requestId: late._meta!.requestId!, ...timeout });
        await nextTick();
        expect(lines(pane).join()).toMatch(/No answer came: .* at priority 16, .* It may still have taken effect\. Timed out/);
        // Both tasks are acknowledged, including the one already reported as unanswered: a late
        // answer outweighs the timeout.
        await Acknowledge(pane);
        expect(lines(pane)).toEqual([accepted, accepted]);
        await vi.advanceTimersByTimeAsync(1000);
        await pane.show(['binary-value', 1], values);
        // Slot 16 is empty, so the first release has taken effect, and its line names slot 8 as
        // the one in command. The second release was of slot 8 itself, which still holds its
        // value, so that line keeps waiting.
        expect(lines(pane)).toEqual(['Priority 8 still commands it.', accepted]);
        await vi.advanceTimersByTimeAsync(500);
        // The device holds priority 6 itself, for its minimum on and off times.
        await pane.show(['binary-value', 1], { ...commandable, 'priority-array': slots({ 6: any(9, 1) }) });
        expect(lines(pane)).toEqual(['Priority 6 still commands it.', 'Priority 6 still commands it.']);
        await vi.advanceTimersByTimeAsync(500);
        // With all slots empty nothing overrides the releases, and both lines have no more to say.
        await pane.show(['binary-value', 1], commandable);
        expect(lines(pane)).toEqual([]);
    });

    it.each([
        ['at its priority', commandable, { ...commandable, 'present-value': 0, 'priority-array': slots({ 16: any(9, 0) }) }],
        ['as its Present_Value, without priorities', { 'present-value': 1 }, { 'present-value': 0 }],
    ])('stands until a controller that acts later shows the value %s', async (_, before, after) => {
        const pane = OpenPane();
        await pane.show(['binary-value', 1], before);
        await pane.press('inactive-text' in before ? 'Off' : 'Inactive');
        await pane.press('Write');
        await Acknowledge(pane);
        await vi.advanceTimersByTimeAsync(250);
        // A refresh with the old values soon after the acknowledgement proves nothing about a slow
        // controller, so the line must neither vanish nor report a failure.
        await pane.show(['binary-value', 1], before);
        expect(lines(pane)).toEqual([accepted]);
        await vi.advanceTimersByTimeAsync(5000);
        await pane.show(['binary-value', 1], after);
        expect(lines(pane)).toEqual([]);
    });
});

describe('a write is followed', () => {
    // The object, value, priority and device as each message about this write words them.
    const off = 'Binary Value 1, Present Value = 0 at priority 16, device 1200';

    /** Of a write of "Off": what the client hears of it. */
    async function write() {
        const pane = OpenPane();
        const { texts } = OpenToasts();
        await pane.show(['binary-value', 1], commandable);
        await pane.press('Off');
        await pane.press('Write');
        const { action, parameters } = pane.tasks()[0]!;
        const requestId = parameters._meta!.requestId!;
        // The invoke ID is 0, a valid number that is falsy in JavaScript. The message for a sent
        // write must still print it.
        const result = (news: { ok: boolean; outcome: Outcome; reason?: string }) => {
            const record = { requestId, invokeId: 0, action, timeStamp: '', ...news };
            pane.host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, record);
            return nextTick();
        };
        // Limited to the main write area, so status lines elsewhere in the pane don't mix in.
        const line = () => pane.words('.hero [role=status]');
        return { pane, texts, line, result, reply: (frame: Uint8Array) => Answer(pane, frame) };
    }

    it('so that "sent" is never left standing for one that the device has refused', async () => {
        const { texts, line, result, reply } = await write();
        await result({ ok: true, outcome: 'sent' });
        expect(texts()).toEqual(['Write sent (invoke ID 0).']);
        await reply(Frames.Error('writeProperty', { errorClass: 2, errorCode: 40 }));
        const refusal = `Refused: ${off}. Write Access Denied (40). ${TranslateError('property', 'write-access-denied')}`;
        // Exactly one toast is expected: the refusal takes the place of "Write sent" instead of
        // joining it, and the line in the pane says the same.
        expect([...texts(), line()]).toEqual([refusal, refusal]);
    });

    it('wherever its user is by then, also by an answer that comes after the timeout', async () => {
        const { pane, texts, result, reply } = await write();
        // The pane now shows another object, so only the toast can still tell how the first write
        // ended.
        await pane.show(['analog-value', 2], { 'present-value': 1 });
        await result({ ok: false, outcome: 'unanswered', reason: 'Timed out.' });
        expect(texts()).toEqual([`No answer came: ${off}. It may still have taken effect. Timed out.`]);
        await reply(Frames.SimpleAck('writeProperty'));
        expect(texts()).toEqual([`Sent: ${off}`]);
    });

    // An unanswered write expects no heading, because the client files that one itself and a
    // second entry would repeat it.
    it.each<[outcome: Outcome, headings: string[]]>([
        ['notSent', [`Not sent: ${off}. Not connected.`]],
        ['lost', [`No answer came: ${off}. It may still have taken effect. Not connected.`]],
        ['unanswered', []],
    ])('so that the bell has it when its toast is gone, unless the client files it: %s', async (outcome, headings) => {
        NotificationsInstance.clear();
        const { result } = await write();
        await result({ ok: false, outcome, reason: 'Not connected.' });
        expect([...NotificationsInstance.list.values()].map(({ heading }) => heading)).toEqual(headings);
    });
});

it('shows the last three toasts, each in its place, failures longer, and holds one under the pointer', async () => {
    vi.useFakeTimers();
    const { toasts, texts, show } = OpenToasts();
    // Columns are counted from the end of the grid: an end line of -1 gives place 0, and -3 gives
    // place 2.
    const places = () => toasts.findAll<HTMLElement>('.k-toast').map(({ element }) => -1 - Number(element.style.gridColumnEnd));
    for (const id of [1, 2, 3]) await show(id);
    await toasts.get('.k-toast').trigger('pointerenter');
    // A fourth toast pushes one out. Toast 1 is the oldest but is held by the pointer, so 2 goes
    // and 4 takes its freed place.
    await show(4);
    // Toast 3 returns as a failure: it moves to the end of the order but keeps its column, hence
    // the texts 1, 4, 3 at places 0, 1, 2.
    await show(3, true);
    expect(texts()).toEqual([1, 4, 3].map(id => expect.stringMatching(new RegExp(`(invoke ID|Output) ${id}\\b`))));
    expect(places()).toEqual([0, 1, 2]);
    // By now 4 has run out. Toast 1 stays because of the pointer, and 3 because a failure lasts
    // longer.
    await vi.advanceTimersByTimeAsync(7999);
    expect(texts()).toHaveLength(2);
    await toasts.get('.k-toast').trigger('pointerleave');
    await vi.advanceTimersByTimeAsync(4000);
    expect(texts()).toEqual([]);

    // However much is written meanwhile, a failure has its full time.
    await show(5, true);
    // Failure 5 is the oldest but stays, so 8 pushes out 6 and takes its place 1. In order 5, 7, 8
    // the places are therefore 0, 2, 1.
    for (const id of [6, 7, 8]) await show(id);
    expect(places()).toEqual([0, 2, 1]);
    for (const id of [7, 8]) await show(id, true);
    // All three toasts are failures by now, so none gives way and 9 isn't shown.
    await show(9);
    expect(texts()).toEqual([5, 7, 8].map(id => expect.stringContaining(`Output ${id}`)));
});

it('gives the keys back to where they were when a toast is dismissed', async () => {
    const { toasts, show } = OpenToasts();
    // The field must be in the document to take the focus, and it is removed afterwards so that
    // later tests don't find it.
    const field = document.body.appendChild(document.createElement('input'));
    onTestFinished(() => field.remove());
    await show(1, true);
    field.focus();
    const dismiss = toasts.get<HTMLElement>('[aria-label="Dismiss"]');
    // Moving from the field to the button is what lets the toast know where the focus came from.
    dismiss.element.focus();
    await dismiss.trigger('click');
    expect([toasts.find('.k-toast').exists(), document.activeElement]).toEqual([false, field]);
});
