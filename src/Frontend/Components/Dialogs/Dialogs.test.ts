/*
 * Drives real dialog components in the document body with clicks, keys and typed text, and checks
 * what they show, send and emit. For registered dialogs the path is the same each time:
 * DeclareDialog puts a view under a name, a fresh DialogState opens it by that name, and the
 * mounted host renders whatever the state holds. The declarations and the list behind LossesNow
 * live outside any single DialogState, so each test uses names of its own. The hard error and the
 * small modal take no DialogState and are mounted directly with props.
 */
import { DOMWrapper, enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { defineComponent, h, nextTick, ref } from 'vue';
import { DeclareDialog } from '../../stores/DialogRegistry';
import { DialogState, LossesNow, useWarningOfLoss } from '../../stores/DialogState';
import DialogBase from './DialogBase.vue';
import DialogHost from './DialogState.vue';
import { HardErrorText } from './HardErrorText';
import VirtualDevicesModal from './VirtualDevicesModal.vue';

/**
 * Queries start at the body, so they also find what is rendered outside the mounted wrapper.
 * Mounts therefore need attachTo, which focus checks need as well.
 */
const page = new DOMWrapper(document.body);
/**
 * The whole trimmed text must match. Without a match the result is undefined, and the trigger that
 * follows throws.
 */
const button = (text: string) => page.findAll('button').find(one => one.text() === text)!;
const logger = { debug: vi.fn(), error: vi.fn() };
// A dialog left attached would be found by the page queries of the next test.
enableAutoUnmount(afterEach);
// Runs after a failed test too, so faked timers cannot stall the ones that follow.
afterEach(() => void vi.useRealTimers());

describe('registered dialogs', () => {
    // Prints its networkKey and errors as text, so that one text check covers both, and passes
    // typed input on as the model. With inheritAttrs off, other options such as objectName do not
    // land on the root element as attributes.
    const View = defineComponent(
        (props: { errors: object; networkKey: string }, { emit }) =>
            () =>
                h('div', [
                    h('input', { onInput: ({ target }: Event) => emit('update:modelValue', (target as HTMLInputElement).value) }),
                    props.networkKey,
                    JSON.stringify(props.errors),
                ]),
        {
            inheritAttrs: false,
            props: { errors: { type: Object, required: true }, networkKey: { type: String, required: true } },
            emits: ['update:modelValue'],
        },
    );
    const sendAction = vi.fn();
    DeclareDialog('Log', View, { title: 'Log Viewer', fullscreen: true, defaults: { objectName: '' } });
    // With an empty title the heading reads "Dialog", as the text expected after the first Send
    // shows.
    DeclareDialog('Form', View, {
        title: '',
        footer: {},
        sendAction,
        // Undefined lets the model through. A missing model and an empty string both give the
        // errors object, which reaches the view as its errors prop.
        validate: model => (model ? undefined : { name: 'Missing' }),
    });

    it('start each opening from their defaults, and stay when an unknown one is asked for', () => {
        const state = new DialogState(logger);
        // The key is given twice on purpose: the first argument must win over the networkKey among
        // the options.
        state.SetupAndOpenDialog('/IP/a', 'Log', { objectName: 'Trend', networkKey: '/IP/b' });
        // Every plain object inherits a "constructor", so a careless lookup by name would find
        // something here although no such dialog was declared.
        expect(state.SetupAndOpenDialog('', 'constructor')).toBe(false);
        expect(logger.error).toHaveBeenCalledWith('Unable to create dialog state: Dialog constructor not found, state: null');
        expect([state.IsOpen(), state.GetContext().options]).toEqual([true, { objectName: 'Trend', networkKey: '/IP/a' }]);
        // Opened over the first one without closing it. "Trend" must not survive: objectName comes
        // from the defaults again.
        state.SetupAndOpenDialog('', 'Log');
        expect(state.GetContext().options).toEqual({ objectName: '', networkKey: '' });
    });

    it('fill their area or float, take the focus, and send only what passes their check', async () => {
        const dialogState = new DialogState(logger);
        dialogState.SetupAndOpenDialog('/IP/a', 'Log');
        mount(DialogHost, { props: { dialogState }, attachTo: document.body });
        // The focus may arrive some time after mounting, hence the wait instead of a direct check.
        await vi.waitFor(() => expect(document.activeElement).toBe(page.get('input').element));
        expect(page.get('.k-page').text()).toBe('Log Viewer/IP/a{}');
        await page.get('input').trigger('keydown', { key: 'Escape' });
        expect([dialogState.IsOpen(), dialogState.GetContext()]).toEqual([false, {}]);

        // The host stays mounted and follows the same state, so this opening needs no second
        // mount.
        dialogState.SetupAndOpenDialog('', 'Form');
        await flushPromises();
        // Nothing was typed, so validate gets no model: the dialog stays open with its errors and
        // sendAction is not called.
        await button('Send').trigger('click');
        expect(page.get('[aria-modal]').text()).toContain('Dialog{"name":"Missing"}');
        await page.get('input').setValue('AHU');
        await button('Send').trigger('click');
        // One call with "AHU" as its sole argument proves that the refused Send never got through,
        // and the empty page that the accepted one closed the dialog.
        expect([sendAction.mock.calls, page.text()]).toEqual([[['AHU']], '']);
    });
});

it('asks before a dialog goes that holds what would be lost', async () => {
    // A ref, because the loss has to disappear later while the question is already on screen.
    const loss = ref('Two writes were never sent.');
    const losing = defineComponent(() => {
        // Takes a function rather than a text, so the current loss can be read again at any time.
        // An empty string means that there is none.
        useWarningOfLoss(() => loss.value);
        return () => h('input');
    });
    DeclareDialog('Losing', losing, { title: 'Losing', fullscreen: true });
    const dialogState = new DialogState(logger);
    dialogState.SetupAndOpenDialog('', 'Losing');
    mount(DialogHost, { props: { dialogState }, attachTo: document.body });
    expect(LossesNow()).toEqual(['Two writes were never sent.']);
    const pressEscape = () => page.get('input').trigger('keydown', { key: 'Escape' });
    // Escape does not close the dialog here but raises a question over it, found by its aria-modal
    // attribute.
    await pressEscape();
    expect(page.get('[aria-modal]').text()).toContain('Two writes were never sent.');
    await button('Cancel').trigger('click');
    expect([dialogState.IsOpen(), page.find('[aria-modal]').exists()]).toEqual([true, false]);
    await pressEscape();
    // The question is not withdrawn when its reason goes. It changes its text and still waits for
    // an answer.
    loss.value = '';
    await nextTick();
    expect(page.get('[aria-modal]').text()).toContain('Nothing would be lost any more.');
    await button('Close anyway').trigger('click');
    expect([dialogState.IsOpen(), LossesNow()]).toEqual([false, []]);
});

describe('the hard error', () => {
    // The second row traced: "Port In Use" holds no "error", so the word is appended. The message
    // becomes "no PORT" and equals the first details line "No port" once case and outer spaces are
    // ignored, so it is dropped; the blank line and the indentation before **eth0** go too. In the
    // third row "ERRORS" already contains the word, and details of mere whitespace give way to
    // fullDescription.
    it.each([
        [{}, 'Critical Error\n\nAn unrecoverable error occurred.'],
        [
            { title: 'Port In Use', message: 'no  PORT', details: ' No port\r\n\r\n    **eth0** \n' },
            'Port In Use Error\n\n No port\n**eth0**',
        ],
        [{ title: 'ERRORS', message: 'One', details: ' \n', fullDescription: 'Two' }, 'ERRORS\n\nOne\n\nTwo'],
    ])('says %j once', (fields, text) => expect(HardErrorText(fields, '').copyPayload).toBe(text));

    it('shows no markup of its details, and says "Copied" for two seconds after a success only', async () => {
        const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
        // The outer name picks the hard error in DialogBase; the inner context carries its fields.
        const context = { name: 'hardError', context: { details: '**eth0** <img src=x>' } };
        const frame = mount(DialogBase, { props: { content: { show: true, context } }, attachTo: document.body });
        await flushPromises();
        expect(document.activeElement).toBe(button('Copy').element);
        // Markdown still works, so the asterisks become strong, but a typed tag must come out as
        // escaped text and not as an element.
        expect(page.get('.k-prose p').element.innerHTML).toBe('<strong>eth0</strong> &lt;img src=x&gt;');

        // Faked only now, so that mounting and flushPromises above ran on real timers.
        vi.useFakeTimers();
        const copiedAfter = async (ms: number) => {
            await button('Copy').trigger('click');
            await vi.advanceTimersByTimeAsync(ms);
            return page.text().includes('Copied');
        };
        // The presses fall at 0, 1500 and 3000 ms, the looks at 1500, 3000 and 5000. The second
        // look is the telling one: the first press would run out at 2000, so a new press has to
        // restart the two seconds.
        expect([await copiedAfter(1500), await copiedAfter(1500), await copiedAfter(2000)]).toEqual([true, true, false]);
        write.mockRejectedValue(new Error('Refused'));
        expect(await copiedAfter(0)).toBe(false);
        await button('OK').trigger('click');
        expect(frame.emitted('closeDialog')).toHaveLength(1);
    });
});

// Selecting text inside and letting go outside can end in a click on the backdrop. That click must
// not cancel, so the place where the press began decides.
it('a small modal is cancelled by a press that begins outside it, and by none that begins inside', async () => {
    const modal = mount(VirtualDevicesModal, { props: { title: 'Clear?' }, attachTo: document.body });
    await page.get('.k-dialog').trigger('mousedown');
    await page.get('.k-backdrop').trigger('click');
    expect(modal.emitted('cancel')).toBeUndefined();
    // The press alone cancels; no click has to follow.
    await page.get('.k-backdrop').trigger('mousedown');
    expect(modal.emitted('cancel')).toHaveLength(1);
});
