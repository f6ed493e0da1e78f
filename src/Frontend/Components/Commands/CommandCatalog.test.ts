/*
 * Mounts the command catalog on a fake bridge and checks what its pages show, which tasks they
 * queue and what they tell of unfinished work. `Open` mounts the catalog itself and `OpenAsDialog`
 * mounts it in its dialog host; both return helpers to press buttons and read the queued tasks.
 * Many tests press Send, deliver a result or progress message by its request id, and read the
 * cards or the next task. Pinia, the accepted values and the timers are renewed before each test,
 * while stores such as the device tree and the network session live in modules and keep what a
 * test leaves in them.
 */
import { flushPromises, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { any, PropertyValue } from '../../../../test/Packets';
import type { ProcedureProgressMessage } from '../../../Common/Records/Procedures';
import type { Task, TaskParameters } from '../../../Common/Tasks';
import { useBACnetReferenceStore } from '../../../PageCommon/BACnetReference/Store';
import { KitSideNav, type KitMenu } from '../../../PageCommon/Kit';
import { EventNames, logger, MessageChannels } from '../../bridge';
import { FakeBridge } from '../../bridge/testing';
import {
    AsRead,
    BuildDefaultParametersForCommand,
    GetBACnetCommandDefinition,
    GetBACnetCommandDefinitions,
    StepParameters,
    type CommandForm,
    type TestSequence,
} from '../../Common/Commands';
import { NewRequest } from '../../Common/Fates';
import type { StateName } from '../../Common/Wording/RequestStates';
import { BuildCommandCatalogContext } from '../../Layout/Controller/CommandContext';
import { SubscribeActivityLog } from '../../stores/ActivityLog';
import { LocalDeviceInstances, NetworkSession } from '../../stores/Brindor';
import { useDeviceSettingsStore } from '../../stores/DeviceSettings';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { DialogState, LossesNow } from '../../stores/DialogState';
import { NotificationsInstance } from '../../stores/Notifications';
import { propertyMap } from '../../stores/PropertyMap';
import { IsRequestOnShow } from '../../stores/RequestsOnShow';
import DialogHost from '../Dialogs/DialogState.vue';
import { BLANK_CALENDAR_ENTRY_ROW } from '../Renderers/ListElementEditing';
import { DeclareCommandsDialog } from '.';
import CommandCatalog from './CommandCatalog.vue';
import CommandPage from './CommandPage.vue';
import { BestMatch, FilterCommands } from './CommandSearch';
import { PrefilledEntry } from './Pages/WriteEntry';
import { DescribeAddedBefore } from './Sending/AddedBefore';
import { Accepted } from './Sending/AcceptedLately';
import { BuildPayload } from './Sending/CommandSending';
import { SEND_LOCK_MS } from './Sending/useSendLock';

const DEVICE = '/IP/10.0.0.11:47808/0//1200';

beforeEach(() => {
    setActivePinia(createPinia());
    Accepted.Clear();
    // Intervals and animation frames stay real here. Tests that depend on those install their own
    // set of fake timers.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
});
afterEach(() => void vi.useRealTimers());

/**
 * Mounts the catalog for one command on the device above. `more` is spread last, so it can add
 * options such as a prefilled write or replace the context altogether. The bridge is faked before
 * the mount, because pages may ask it for something as soon as they are set up.
 */
function Open(commandName: string, parameterOverrides: CommandForm = {}, more = {}, testSequences: readonly unknown[] = []) {
    const host = FakeBridge({ testSequences });
    LocalDeviceInstances.value = [4001];
    const context = { options: { context: BuildCommandCatalogContext(DEVICE), commandName, parameterOverrides, ...more } };
    const window = mount(CommandCatalog, { props: { context, actions: { close() {}, send: () => true } } });
    onTestFinished(() => window.unmount());
    // Finds the first button whose text starts with the given one, so with several cards 'Send
    // again' is that of the first in the page. Despite the exclamation mark it can be undefined,
    // which some tests use to show that a button is gone.
    const button = (text: string) => window.findAll('button').find(one => one.text().startsWith(text))!;
    return {
        host,
        window,
        button,
        press: (text: string) => button(text).trigger('click'),
        tasks: () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH),
    };
}

it('opens every page by its title', () => {
    const pages = GetBACnetCommandDefinitions();
    const found = (wanted: string) => BestMatch(FilterCommands(wanted), wanted)?.name;
    // Each title, in lower case, has to bring up its own page as the best match. Comparing whole
    // lists names every page that loses to another at once.
    expect(pages.map(({ title }) => found(title.toLowerCase()))).toEqual(pages.map(({ name }) => name));
});

it('says of a destination address that it is hex, also once it is filled', async () => {
    const { window, press } = Open('SendReadProperty', { destinationNetwork: 7, destinationAddress: '10' });
    // The address field belongs to this section, which is opened before the field is looked up.
    await press('NPDU Routing');
    const row = window.get('[data-field=destinationAddress]');
    expect([row.get('input').element.value, row.get('.k-form-control').text()]).toEqual(['10', 'hex']);
});

it('names the known device whose address it was opened with', async () => {
    // Opens a new window on each call, so the second call shows what the device tree holds by
    // then.
    const placeholder = () =>
        Open('SendReadProperty').window.get('[data-field=destinationDevice] input').attributes('placeholder');
    expect(placeholder()).toBe('No devices discovered yet');
    deviceTree.InsertDevice(DEVICE, 1200);
    onTestFinished(() => deviceTree.Clear());
    expect(placeholder()).toBe('1200 (by its address)');
    const deletion = Open('SendDeleteObject', { objectType: 2, objectInstance: 5 });
    await deletion.press('Send request');
    expect(deletion.window.get('.news').text()).toContain('Analog Value 5, device 1200');

    // Two presses of Enter on the way to the other fields.
    deviceTree.InsertDevice('/IP/10.0.0.10:47808/0//1100', 1100);
    const { window } = Open('SendReadProperty');
    const field = window.get<HTMLInputElement>('[data-field=destinationDevice] input');
    // The first Enter opens the list and the second takes the marked device. That has to be 1200,
    // with which the page was opened, although 1100 has the lower number.
    for (let presses = 0; presses < 2; presses++) await field.trigger('keydown', { key: 'Enter' });
    expect(field.element.value).toBe('1200');
});

it('moves no device in its open list when a scan finds another', async () => {
    // Replaces the timers of beforeEach: here the intervals are faked, and timeouts run for real.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
    for (const instance of [20, 30]) deviceTree.InsertDevice(`/IP/10.0.0.${instance}:47808/0//${instance}`, instance);
    onTestFinished(() => deviceTree.Clear());
    const { window } = Open('SendWhoIs');
    const field = window.get<HTMLInputElement>('[data-field=destinationDevice] input');
    // A mounted window stands outside the document, where focus() has no effect. Appending its
    // root node lets the field really hold the focus.
    document.body.append(field.element.getRootNode());
    await flushPromises();
    field.element.focus();
    // Opens the list of 20 and 30 and moves down to 30. When 10 is then found, a list that sorted
    // it in front but kept the marked position would have 20 there, and the last Enter would
    // choose the wrong device.
    for (const key of ['Enter', 'ArrowDown']) await field.trigger('keydown', { key });
    deviceTree.InsertDevice('/IP/10.0.0.10:47808/0//10', 10);
    // Gives the newly found device time to get from the tree to the open list, so that the next
    // Enter acts on the updated one.
    await vi.advanceTimersByTimeAsync(1500);
    await field.trigger('keydown', { key: 'Enter' });
    expect(field.element.value).toBe('30');

    // Nor when one gets its name meanwhile, and so is found too.
    const name = (instance: number) => {
        // Gives a device its name by way of its device object, then waits until the list can have
        // taken it up. Without the name, the search for 'ahu' finds nothing of that device.
        const key = `/IP/10.0.0.${instance}:47808/0//${instance}`;
        deviceTree.InsertObject(key, 8, instance);
        deviceTree.UpdateName(key, 8, instance, 'AHU');
        return vi.advanceTimersByTimeAsync(1500);
    };
    for (const instance of [20, 30]) await name(instance);
    await field.setValue('ahu');
    await name(10);
    // 20 and 30 are named before the search and 10 while its results are open. The device found
    // last is expected where three steps down end, behind the two that were there.
    for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter']) await field.trigger('keydown', { key });
    expect(field.element.value).toBe('10 - AHU');
});

it('holds a device that the list lacks until another is chosen, also while its user looks for it on another page', async () => {
    deviceTree.InsertDevice(DEVICE, 1200);
    onTestFinished(() => deviceTree.Clear());
    const { window, button, tasks } = Open('SendReinitializeDevice', { reinitializedStateOfDevice: 1 });
    document.body.append(window.element.getRootNode());
    const field = () => window.get<HTMLInputElement>('[data-field=destinationDevice] input');
    // Focuses the field before it sets the text, so that the field counts as being edited and the
    // later blur as leaving it.
    const type = (text: string) => {
        field().element.focus();
        return field().setValue(text);
    };
    const leave = async () => {
        field().element.blur();
        await flushPromises();
        await button('Send request').trigger('click');
    };
    await flushPromises();
    // No known device has this number. The text stays in the field, pressing Send queues nothing,
    // and a hint tells how to get back to the former device.
    await type('1201');
    await leave();
    expect(window.text()).toContain('Escape goes back to “1200 (by its address)”.');
    // Emitting on the side navigation switches the page as a choice in it would. The cast is there
    // for the types alone.
    const nav = window.getComponent(KitSideNav as never as typeof CommandCatalog).vm;
    for (const page of ['SendWhoIs', 'SendReinitializeDevice']) {
        nav.$emit('update:modelValue', page);
        await flushPromises();
        // The half-finished text belongs to the page on which it was typed: Who-Is starts with an
        // empty field, and the first page still has 1201 on return.
        expect(field().element.value).toBe(page === 'SendWhoIs' ? '' : '1201');
    }
    await leave();
    // Covers both attempts, before and after the visit to the other page. Sending to the former
    // device while the field says 1201 would show here.
    expect(tasks()).toEqual([]);

    await type('1200');
    await leave();
    expect(tasks()[0]?.parameters.networkKey).toContain('10.0.0.11:');
});

it('names at the top the device that it sends to, also where two have the same number', async () => {
    const { window } = Open('SendGetAlarmSummary');
    const named = () => window.findAll('.k-bar .k-chip').map(chip => chip.text());
    expect(named()).toContain('Connection10.0.0.11:47808');
    // The other device has the same instance, 1200, and differs by its address alone. The
    // Connection chip is therefore the one that has to change.
    await window.getComponent(CommandPage).vm.$emit('set', 'destinationDevice', '/IP/10.0.0.12:47808/0//1200');
    await flushPromises();
    expect(named()).toEqual(['NetworkBACnet/IP', 'Connection10.0.0.12:47808', 'Device1200']);
});

// All four pages are opened on object 1 of type 1. Only the deletion is about that object and
// shows it. Time synchronization starts with a broadcast, for which BACnet uses network number
// 65535, and test sequences name no destination, since each step has its own.
it.each([
    ['SendTimeSynchronization', ['NetworkBACnet/IP', 'Connection255.255.255.255:47808', 'Routed to65535']],
    ['SendDeleteObject', ['NetworkBACnet/IP', 'Connection10.0.0.11:47808', 'Device1200', 'ObjectAnalog Output (1)']],
    // Its own fields may name another object, and its steps other devices.
    ['SendWriteProperty', ['NetworkBACnet/IP', 'Connection10.0.0.11:47808', 'Device1200']],
    ['TestSequences', []],
])('opened on an object, %s names at the top only what it sends to', (page, chips) => {
    const { window } = Open(page, {}, { context: BuildCommandCatalogContext(`${DEVICE}/1/1`) });
    expect(window.findAll('.k-bar .k-chip').map(chip => chip.text())).toEqual(chips);
});

it('sends once for a double click, again on request, and shows the password nowhere', async () => {
    const { window, press, tasks } = Open('SendReinitializeDevice', { reinitializedStateOfDevice: 1, password: 'sesame' });
    await press('View raw');
    await press('Send request');
    // After the first press the button reads 'Sending…', so this is the second half of the double
    // click on the same button. It must not queue a second task.
    await press('Sending…');
    expect(tasks()).toHaveLength(1);

    // Typed after the send. 'Send again' repeats the request as it was sent, so the second task
    // still carries 'sesame', and neither text may turn up in the window, not even in the raw view
    // opened above.
    await window.get('input[type=password]').setValue('changed since');
    await press('Send again');
    const [first, second] = tasks().map(({ parameters }) => parameters);
    expect(second).toMatchObject({
        password: 'sesame',
        _meta: { priority: 50, origin: 'user', reference: 'SendReinitializeDevice' },
    });
    // Each send needs an id of its own, because results are matched to cards by it.
    expect(second?._meta?.requestId).not.toBe(first?._meta?.requestId);
    expect(window.findAll('[role=article]')).toHaveLength(2);
    expect(window.text()).not.toMatch(/sesame|changed since/);
});

it("takes neither the second half of a double click nor a held key for a send, and one click for one card's", async () => {
    const { window, press, button, tasks } = Open('SendReinitializeDevice', { reinitializedStateOfDevice: 1 });
    const send = button('Send request').element;
    // A click with `detail` 2 is the second of a double click. Nothing was sent before it, so this
    // shows that such a click alone doesn't send either.
    send.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true }));
    // dispatchEvent returns false when a listener has prevented the default. False therefore means
    // that the held key was stopped before the browser could turn it into a click.
    const passes = (element: Element) =>
        element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat: true, cancelable: true, bubbles: true }));
    expect([passes(send), tasks().length]).toEqual([false, 0]);

    await press('Send request');
    await press('Send again');
    const [newest, older] = window.findAll('[role=article]');
    expect(passes(older!.get('button').element)).toBe(false);
    // The card of the second request has only just appeared, so a click on its button still falls
    // under the lock and the count stays at 2. A second later the same click makes it 3.
    await newest!.get('button').trigger('click');
    expect(tasks()).toHaveLength(2);
    vi.advanceTimersByTime(1000);
    await flushPromises();
    await newest!.get('button').trigger('click');
    expect(tasks()).toHaveLength(3);
});

it('sets clocks to the present time also when it sends again', async () => {
    vi.setSystemTime(new Date(2027, 0, 4, 8, 15));
    const { press, tasks } = Open('SendTimeSynchronization', { useSystemTime: true });
    await press('Send request');
    // The clock moves on between the two sends. A repeat that reused the stored parameters would
    // set the device to 8:15 at 9:40, so this one request has to be built anew when it is sent
    // again.
    vi.setSystemTime(new Date(2027, 0, 4, 9, 40));
    await press('Send again');
    expect(tasks().map(({ parameters }) => parameters)).toMatchObject([
        { hour: 8, minute: 15 },
        { hour: 9, minute: 40 },
    ]);
});

it('keeps the result of a request on another network, but sends it no more', async () => {
    const { window, press, button } = Open('SendReinitializeDevice', { reinitializedStateOfDevice: 1, password: 'sesame' });
    await press('Send request');
    expect(button('Send again')).toBeDefined();
    // A context without options stands for a window that no longer has a network. The card stays
    // as a record, but loses the button that would send its request to whatever comes next.
    await window.setProps({ context: { options: {} } as never });
    expect([window.findAll('[role=article]').length, button('Send again')]).toEqual([1, undefined]);
});

it('counts a Connect as another network, though the tree stays: what was sent or typed before needs a new destination', async () => {
    NetworkSession.value = 1;
    const { window, press, button, tasks } = Open('SendReinitializeDevice', { reinitializedStateOfDevice: 1 });
    await press('Send request');
    // Another session number is how a new connection shows, even if the same devices are still in
    // the tree. The destination and the repeat button both belong to session 1 and go with it.
    NetworkSession.value = 2;
    await flushPromises();
    expect([window.text().includes('Device 1200'), button('Send again')]).toEqual([false, undefined]);
    expect(window.get('[data-send-reason]').text()).toBe('Complete required fields: Connection String');
    vi.advanceTimersByTime(1000);
    await window.get('[data-field=connectionString] input').setValue('10.0.0.12:47808');
    await press('Send request');
    // The key ends without a device instance, as only an address was typed, while the chosen state
    // of the form has been kept.
    expect(tasks()[1]?.parameters).toMatchObject({ networkKey: '/IP/10.0.0.12:47808/0/', reinitializedStateOfDevice: 1 });
});

// The connection changes once while the write page is in sight and once while Who-Is is, since a
// page that isn't shown has to lose its destination as well.
it.each(['SendWriteProperty', 'SendWhoIs'])('sends no write that was prepared before a Connect, made on %s', async page => {
    NetworkSession.value = 1;
    const prefillWriteProperty = { objectType: 1, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: '21.5' };
    const { window, press, tasks } = Open('SendWriteProperty', {}, { prefillWriteProperty });
    const nav = window.getComponent(KitSideNav as never as typeof CommandCatalog).vm;
    await nav.$emit('update:modelValue', page);
    NetworkSession.value = 2;
    await flushPromises();
    await nav.$emit('update:modelValue', 'SendWriteProperty');
    await flushPromises();
    await press('Send request');
    // The write is still in the form, but without a destination it goes nowhere. Once an address
    // is typed, the same value 21.5 is sent, so it isn't lost either.
    expect(tasks()).toEqual([]);
    await window.get('[data-field=connectionString] input').setValue('10.0.0.12:47808');
    await press('Send request');
    expect(tasks()).toMatchObject([{ parameters: { properties: [{ value: '21.5' }] } }]);
});

it('a backup leaves its page ready for the device that was chosen meanwhile', async () => {
    deviceTree.InsertDevice(DEVICE, 1200);
    onTestFinished(() => deviceTree.Clear());
    const { host, window, press } = Open('RunBackupRestore');
    host.answer(EventNames.EVENT_MAIN_SAVE_FILE, () => '/saved.json');
    // The backup page is loaded by a dynamic import, so its buttons exist only after that import
    // and the following render.
    await vi.dynamicImportSettled();
    await flushPromises();
    await press('Choose…');
    await flushPromises();
    await press('Start backup');
    // Chosen while the backup of 1200 is running. The form takes the new instance over only when
    // that run has ended.
    await window.getComponent(CommandPage).vm.$emit('set', 'destinationDevice', '/IP/10.0.0.12:47808/0//1201');
    const { requestId } = host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH)[0]!.parameters._meta!;
    // `at` starts at 0 and sequence numbers have to be above 0 to be shown, hence the 1 added
    // below.
    for (const [at, status] of (['running', 'succeeded'] as const).entries()) {
        const message = { procedureId: 'one', requestId, sequence: at + 1, status, mode: 'backup' };
        host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, message as ProcedureProgressMessage);
        await flushPromises();
    }
    const valueOf = (label: string) => {
        const row = window.findAll('.k-form-row').find(each => each.text().startsWith(label))!;
        return row.get<HTMLInputElement>('input').element.value;
    };
    // The form is ready for 1201 and has dropped the path, so the next backup can't replace the
    // saved one. The progress still speaks of 1200, whose run it was.
    expect([valueOf('Device instance'), valueOf('Save to')]).toEqual(['1201', '']);
    expect(window.text()).toMatch(/Progress ?Device 1200 ?Succeeded/);
    // The run is over by now, so choosing yet another device puts its progress away. The card of
    // the request keeps the path of the file.
    await window.getComponent(CommandPage).vm.$emit('set', 'destinationDevice', '/IP/10.0.0.13:47808/0//1301');
    await flushPromises();
    expect(window.text()).not.toMatch(/Progress ?Device/);
    expect(window.get('[role=article]').text()).toContain('Backup: /saved.json');
});

it('another device, or another backup, takes back the consent to restore what differs', async () => {
    const { host, window, press } = Open('RunBackupRestore');
    host.answer(EventNames.EVENT_MAIN_SELECT_FILE, () => '/saved.json');
    await vi.dynamicImportSettled();
    await flushPromises();
    await press('Restore');
    // The label of the switch changes with its state, so it is looked up anew each time by either
    // text.
    const consent = () => window.findAll('[role=switch]').find(one => /^(Restore anyway|Stop if)/.test(one.text()))!;
    const changes = [
        () => press('Choose…'),
        () => window.getComponent(CommandPage).vm.$emit('set', 'destinationDevice', '/IP/10.0.0.12:47808/0//1201'),
    ];
    // Consent is given again before each change, so each of the two has to withdraw it by itself.
    for (const change of changes) {
        await consent().trigger('click');
        expect(consent().attributes('aria-checked')).toBe('true');
        await change();
        await flushPromises();
        expect(consent().attributes('aria-checked')).toBe('false');
    }
});

it('what has become of a restore stays on its page when the network is left', async () => {
    NetworkSession.value = 1;
    const { host, window } = Open('RunBackupRestore');
    await vi.dynamicImportSettled();
    await flushPromises();
    // Nothing was started on this page. The running message makes it adopt the procedure, and the
    // failed one then ends it with its reason.
    const run = { procedureId: 'one', requestId: 'r', mode: 'restore', deviceInstance: 1200, filePath: '/saved.json' };
    for (const [at, status] of (['running', 'failed'] as const).entries()) {
        const message = { ...run, sequence: at + 1, status, reason: 'Partly written.' };
        host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, message as ProcedureProgressMessage);
        await flushPromises();
    }
    // The session changes but no other device address is chosen, and only that would put the
    // result away. A restore that was partly written must not vanish from sight.
    NetworkSession.value = 2;
    await flushPromises();
    expect(window.text()).toContain('Partly written.');
});

it('goes on with a new exception that takes several requests when it is left after Send, but on no other network', async () => {
    NetworkSession.value = 1;
    const period = { objectInstance: 1, periodKind: 'date', date: '2027-03-04' };
    const { host, window, press, tasks } = Open('SendWriteExceptionSchedule', { ...period, enlargeArray: true });
    await press('Send request');
    // Closed while the first request is still unanswered. What has to follow can't depend on the
    // window any more.
    window.unmount();
    // The default is evaluated only if no task was queued, so the test then fails here with a
    // clear message and the names need no undefined checks.
    const [{ action, parameters } = expect.fail()] = tasks();
    const result = { requestId: parameters._meta!.requestId!, action, ok: true, outcome: 'sent' } as const;
    NetworkSession.value = 2;
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, { ...result, timeStamp: new Date().toISOString() });
    // The follow-up is queued although the session is 2 by now, but it carries session 1 like the
    // request it belongs to. It is thus marked for the network that was left and not for the new
    // one.
    expect(tasks().map(task => [task.action, task.parameters._meta?.sessionId])).toEqual([
        [action, 1],
        ['bacnetClient:SendReadProperty', 1],
    ]);
    expect(IsRequestOnShow(tasks()[1]?.parameters), 'how the exception went is the news').toBe(true);
});

/** With the question that closing it would ask. */
function OpenAsDialog(commandName: string, parameterOverrides: CommandForm, path = DEVICE) {
    const host = FakeBridge();
    // The dialog is opened by name below, so it is declared first.
    DeclareCommandsDialog();
    const dialogState = new DialogState(logger);
    const options = { commandName, context: BuildCommandCatalogContext(path), parameterOverrides };
    dialogState.SetupAndOpenDialog('', 'BACnetCommandCatalog', options);
    const window = mount(DialogHost, { props: { dialogState } });
    onTestFinished(() => window.unmount());
    const press = (text: string) =>
        window
            .findAll('button')
            .find(one => one.text().startsWith(text))!
            .trigger('click');
    const tasks = () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH);
    // Asks to close, reads the question and answers no, so the dialog stays open and the test can
    // go on. Undefined means that it would have closed without asking.
    const question = () => {
        dialogState.AskThen(() => undefined);
        const text = dialogState.question?.text;
        dialogState.Answer(false);
        return text;
    };
    return { host, window, press, tasks, question };
}

it('sends upon Ctrl+Enter from its fields, and nothing while no field has taken what was typed', async () => {
    const { window, tasks } = OpenAsDialog('SendDeleteObject', { objectType: 2, objectInstance: 5 });
    document.body.append(window.get('[role=dialog]').element.getRootNode());
    await flushPromises();
    // The event bubbles from the given element, so the dialog sees where the keys were pressed: on
    // the body, in a field or on a card.
    const pressOn = async (target: Element) => {
        target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true }));
        await flushPromises();
    };
    await pressOn(document.body);
    expect(tasks()).toHaveLength(0);
    vi.advanceTimersByTime(1); // an event of the moment in which its listener came counts as older
    await pressOn(window.get('[data-field=objectInstance] input').element);
    expect(tasks()).toHaveLength(1);
    // Lets the lock of the first send run out. That the press on the card sends nothing is then
    // due to where it was pressed.
    vi.advanceTimersByTime(SEND_LOCK_MS);
    await pressOn(window.get('[role=article]').element);
    expect(tasks()).toHaveLength(1);
});

it('tells of changed rows of a schedule that would go with the window, until they are written', async () => {
    const { host, window, press, tasks, question } = OpenAsDialog(
        'SendWriteWeeklySchedule',
        AsRead({ objectInstance: 1, timeValues: [{ day: 1, time: '08:00:00.00', dataType: 4, value: '21.0' }] }),
    );
    expect(question()).toBeUndefined();
    await window.get('[data-cell=value] input').setValue('19');
    expect(question()).toBe("Write Weekly Schedule holds changed rows that the device hasn't accepted.");
    const nav = window.getComponent(KitSideNav as never as typeof CommandCatalog).vm;
    // The edited page is no longer in sight, but its rows are still held, so the question names it
    // all the same.
    await nav.$emit('update:modelValue', 'SendWhoIs');
    expect(question()).toContain('Write Weekly Schedule');
    await nav.$emit('update:modelValue', 'SendWriteWeeklySchedule');
    expect(window.get<HTMLInputElement>('[data-cell=value] input').element.value).toBe('19');

    // Sending isn't enough to drop the question. It stays while the request is open, and after the
    // refusal below too, because the device still has the old rows.
    await press('Send request');
    expect(question()).toContain('Write Weekly Schedule');
    const [{ action, parameters } = expect.fail()] = tasks();
    const result = {
        requestId: parameters._meta!.requestId!,
        action,
        ok: false,
        outcome: 'notSent' as const,
        timeStamp: new Date().toISOString(),
    };
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result);
    await flushPromises();
    expect(window.get('[role=article]').text()).toMatch(/Not sent.*Send all the same/);
    expect(question()).toContain('Write Weekly Schedule');
    await press('Send all the same');
    // Overriding the refusal queues the write itself, and from then on the rows no longer count as
    // something that closing would lose.
    expect([tasks()[1]?.action, question()]).toEqual(['bacnetClient:SendWritePropertyConstructed', undefined]);
});

it('leaves to its card what had ended before its page was opened again', async () => {
    const { host, window, press, tasks } = OpenAsDialog('SendTimeSynchronization', {});
    await press('Send request');
    const [{ action, parameters } = expect.fail()] = tasks();
    const result = { requestId: parameters._meta!.requestId!, action, ok: true, outcome: 'sent' } as const;
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, { ...result, timeStamp: new Date().toISOString() });
    await flushPromises();
    expect(window.get('.news').text()).toMatch(/^Sent.*Devices don't answer this request\.$/);
    const nav = window.getComponent(KitSideNav as never as typeof CommandCatalog).vm;
    // Leaves the page and returns. The line of news is for what happens while the page is open, so
    // it is empty afterwards, whereas the card still shows the result.
    for (const page of ['SendWhoIs', 'SendTimeSynchronization']) await nav.$emit('update:modelValue', page);
    expect([window.get('.news').text(), window.get('[role=article]').text()]).toEqual(['', expect.stringContaining('Sent')]);
});

it('tells of dates that were typed to be added, and not of the times that a schedule of another datatype begins with', async () => {
    const schedule = `${DEVICE}/17/1`;
    // Gives the schedule a default value of another datatype, so the page begins with times that
    // suit it. They differ from the usual ones without anybody having typed them, and must not
    // count as changes.
    propertyMap.Ensure(schedule)[174] = { PropertyValue: PropertyValue('schedule', 'schedule-default', any(9, 0)) } as never;
    const untouched = OpenAsDialog('SendWriteExceptionSchedule', AsRead({ objectInstance: 1, enlargeArray: true }), schedule);
    expect(untouched.question()).toBeUndefined();

    // An empty date row is a starting point and not input. The question comes once a date is
    // typed, and goes when it has been sent.
    const { window, press, question } = OpenAsDialog('SendAddListElement', {
        ...{ objectType: 6, objectInstance: 1, propertyIdentifier: 23, elementShape: 'calendarEntry' },
        calendarElements: [{ kind: 'date', date: '' }],
    });
    expect(question()).toBeUndefined();
    await window.get('[data-cell=date] input').setValue('2026-12-24');
    expect(question()).toContain('Add List Element');
    await press('Send request');
    expect(question()).toBeUndefined();
});

it('says that what was added before stays, once the form is for something else on the same list', async () => {
    const { window, press, host, tasks } = Open('SendAddListElement', {
        ...{ objectType: 6, objectInstance: 1, propertyIdentifier: 23, elementShape: 'calendarEntry' },
        calendarElements: [{ kind: 'date', date: '2026-12-24' }],
    });
    const type = (field: string, text: string) => window.get(`${field} input`).setValue(text);
    const isSaid = () => window.get('.send-bar').text().includes('What you added before stays');
    const [date, instance] = ['[data-cell=date]', '[data-field=objectInstance]'];
    // Collects the answer after each step. In order: nothing sent, sent and unchanged, another
    // date, another list (instance 2), back on the first list, and finally refused as not sent.
    // The hint appears only when something different goes to the same list and the former addition
    // hasn't failed, hence the two true values in the expected row.
    const said = [isSaid()];
    await press('Send request');
    said.push(isSaid());
    await type(date, '2026-12-25');
    said.push(isSaid());
    await type(instance, '2');
    said.push(isSaid());
    await type(instance, '1');
    said.push(isSaid());
    const [{ action, parameters } = expect.fail()] = tasks();
    const result = { requestId: parameters._meta!.requestId!, action, ok: false, outcome: 'notSent', timeStamp: '' } as const;
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result);
    await flushPromises();
    expect([...said, isSaid()]).toEqual([false, false, true, false, true, false]);
});

it.each<[string, StateName, string]>([
    ['is under way', 'sending', 'What you added before stays'],
    ['was not answered', 'unanswered', 'What you added before may be there already'],
    ['has left only its empty room', 'partlyWritten', ''],
])('an exception that %s is told as that before the next one', (_, state, said) => {
    // Uses `page`, which is declared below. It is called only after that declaration, so the order
    // does no harm.
    const form = (date: string) => ({
        ...BuildDefaultParametersForCommand(page.name),
        objectInstance: 1,
        enlargeArray: true,
        date,
    });
    const page = GetBACnetCommandDefinition('SendWriteExceptionSchedule')!;
    const payload = BuildPayload(page.name, form('2026-12-24')).parameters as TaskParameters;
    const sent = { requestId: '', commandName: page.name, formParameters: form('2026-12-24'), payload };
    const entry = NewRequest({ ...sent, action: 'bacnetClient:SendWritePropertyConstructed' }, state);
    // Compares the beginning of the text, as far as the expected part reaches. For the empty
    // expectation the length is 0 and `undefined` takes its place, so the whole text is compared
    // and has to be empty.
    expect(DescribeAddedBefore(page, form('2026-12-25'), [entry]).slice(0, said.length || undefined)).toBe(said);
});

it("lets a send stand when the activity log can't take it", async () => {
    const { window, press, tasks } = Open('SendReinitializeDevice', { reinitializedStateOfDevice: 1 });
    const shown = vi.fn();
    // Catches what Vue would report from a press. It must stay uncalled: the failure of a log
    // listener may neither undo the send nor surface as an error of the button.
    window.vm.$.appContext.config.errorHandler = shown;
    // Subscribing returns the function that ends it, which is handed on so that the broken
    // listener doesn't outlive the test.
    onTestFinished(
        SubscribeActivityLog(() => {
            throw new Error('broken view');
        }),
    );
    await press('Send request');
    expect(tasks()).toHaveLength(1);
    expect(shown).not.toHaveBeenCalled();
});

it('shows a request that nobody has taken as failed', async () => {
    const { window, press } = Open('SendGetAlarmSummary');
    // False stands for a message that nobody took. No result will ever arrive for such a request,
    // so its card has to say so by itself and not wait.
    const send = vi.spyOn(MessageChannels, 'send').mockReturnValue(false);
    onTestFinished(() => void send.mockRestore());
    await press('Send request');
    expect(window.get('[role=article]').text()).toContain("The Brindor's backend isn't available.");
});

it('says under a whole number what it counts', async () => {
    const path = 'properties/log-interval.md';
    const description = 'The time between two records, in hundredths of a second.';
    // The context entry links property 134 to a reference page, whose description the write page
    // then shows.
    useBACnetReferenceStore().manifest = {
        pages: [{ id: '', path, title: 'Log_Interval', kind: 'property', description }],
        context: { 'propertyIdentifier:134': path },
    };
    // The same property with two datatypes: 2 is an unsigned whole number, 4 a real one. The
    // description speaks of counted hundredths and is told for the first alone.
    for (const [dataType, isTold] of [[2, true] as const, [4, false] as const]) {
        const prefillWriteProperty = { objectType: 20, objectInstance: 1, propertyIdentifier: 134, dataType, value: '900' };
        const { window } = Open('SendWriteProperty', {}, { prefillWriteProperty });
        await vi.dynamicImportSettled();
        await flushPromises();
        expect(window.text().includes(description)).toBe(isTold);
    }
});

it('warns where one value takes the place of several', async () => {
    const warning = 'one value replaces them all';
    const prefillWriteProperty = { objectType: 19, objectInstance: 1, propertyIdentifier: 110 };
    const { window } = Open('SendWriteProperty', {}, { prefillWriteProperty });
    document.body.append(window.get('[data-command]').element.getRootNode());
    await vi.dynamicImportSettled();
    await flushPromises();
    expect(window.text()).toContain(warning);
    // The datatype wasn't given with the prefill and must still be chosen, so the page starts
    // there.
    expect(document.activeElement?.getAttribute('placeholder')).toBe('Select data type…');
    // With an array index the write touches one element, so the others are no longer at stake and
    // the warning goes.
    await window.get('[role=switch][aria-label="Use an array index"]').trigger('click');
    expect(window.text()).not.toContain(warning);
});

// One case starts in a cell of a table row, the other in a field of the form. Object and instance
// are already given, so the focus has to skip them.
it.each<[added: string, page: string, given: CommandForm, field: string]>([
    [
        'a date',
        'SendAddListElement',
        { objectType: 6, propertyIdentifier: 23, elementShape: 'calendarEntry', calendarEntries: [BLANK_CALENDAR_ENTRY_ROW] },
        'Row 1 Date',
    ],
    ['an exception', 'SendWriteExceptionSchedule', {}, 'Date'],
])('who adds %s starts at what must still be filled', async (_, page, given, field) => {
    const { window } = Open(page, { objectInstance: 1, ...given });
    document.body.append(window.get('[data-command]').element.getRootNode());
    await flushPromises();
    const focused = document.activeElement!;
    // A cell is named by its aria-label, a form field by the label that points to its id.
    expect(focused.getAttribute('aria-label') ?? window.get(`label[for="${focused.id}"]`).text()).toBe(field);
});

it('leaves the focus and Escape to what is in sight while the help is not', async () => {
    const { window, press } = Open('SendWhoIs');
    document.body.append(window.get('[data-command]').element.getRootNode());
    await press('Help');
    const filter = window.get<HTMLInputElement>('[type=search]');
    filter.element.focus();
    // Neither text may cost the filter its focus: the misspelt one, and the shorter one after it,
    // both change the pages found while the help is open.
    for (const text of ['wrtie', 'wr']) await filter.setValue(text);
    expect(document.activeElement).toBe(filter.element);

    const escape = () => filter.element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    await filter.setValue('');
    const help = () => window.find('[aria-label="Command help"]').exists();
    const cover = window.get<HTMLElement>('.k-split').element;
    // Hides the catalog as another page over it would. Escape is then meant for something else and
    // has to leave the help open; once the catalog is back in sight, the same key closes it.
    cover.style.display = 'none';
    escape();
    await flushPromises();
    expect(help()).toBe(true);
    cover.style.display = '';
    escape();
    await flushPromises();
    expect(help()).toBe(false);
});

it('keeps a list of writes through a filter that matches nothing', async () => {
    const prefillWriteProperty = { objectType: 1, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: '21.5' };
    const { window, press, tasks } = Open('SendWriteProperty', {}, { prefillWriteProperty });
    await vi.dynamicImportSettled();
    await flushPromises();
    await press('Add to list');
    // Misspelt on purpose, so that no page is found and the write page leaves the screen. The list
    // gathered on it has to survive that.
    await window.get('[type=search]').setValue('wrtie');
    expect(window.text()).toContain('No matching BACnet commands');
    await window.get('[type=search]').setValue('');
    await press('Send request');
    expect(tasks()).toMatchObject([{ parameters: { properties: [{ value: '21.5' }], _meta: { timeoutMs: 3000 } } }]);
});

it('sends a single write upon Enter, adds to a list that was begun, and keeps that while another page is shown', async () => {
    const prefillWriteProperty = { objectType: 1, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: '21.5' };
    const { window, press, tasks } = Open('SendWriteProperty', {}, { prefillWriteProperty });
    await flushPromises();
    const enter = () => window.get('form').trigger('submit');
    await enter();
    expect(tasks()).toMatchObject([{ parameters: { properties: [{ value: '21.5' }] } }]);
    // What is prevented here sends no form in a browser.
    const passes = (repeat: boolean) =>
        window.get('form').element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat, cancelable: true }));
    expect([passes(false), passes(true)], 'pressed, and held').toEqual([true, false]);

    const listed = () => window.findAll('[aria-label="List to send"] tbody tr').length;
    await press('Add to list');
    // A list exists now, so Enter adds to it and sends nothing. The write is the same as before,
    // which is why there is still one row; the count of tasks stays at 1.
    await enter();
    expect([listed(), tasks().length]).toEqual([1, 1]);
    // Goes to another page and back. The row has to be there again afterwards.
    for (const name of ['SendWhoIs', 'SendWriteProperty'])
        await window.getComponent(KitSideNav as never as typeof CommandCatalog).vm.$emit('update:modelValue', name);
    await flushPromises();
    expect(listed()).toBe(1);
});

it('sends no list in the place of the write that was typed after it', async () => {
    const prefillWriteProperty = {
        objectType: 1,
        objectInstance: 1,
        propertyIdentifier: 85,
        dataType: 4,
        value: '50',
        priority: 8,
    };
    const { window, press, tasks } = Open('SendWriteProperty', {}, { prefillWriteProperty });
    await flushPromises();
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    await press('Add to list');
    // Sends the list with the value 50, which remains listed afterwards. The tests below are about
    // what a further send does when something else stands in the form.
    await press('Send request');
    // Datatype 0 is BACnet's Null, which gives up the value written at a priority. Sending the
    // listed 50 instead would do the opposite of what was typed.
    const release = { ...prefillWriteProperty, dataType: 0, value: '' };
    // Types a write, presses Ctrl+Enter and returns the number of tasks so far, with the reason
    // for not sending or false if there is none.
    const pressAfter = async (typed: Record<string, unknown>) => {
        window.findComponent({ name: 'WriteValueField' }).vm.$emit('update:modelValue', PrefilledEntry(typed));
        await flushPromises();
        await window.get('[data-command]').trigger('keydown', { key: 'Enter', ctrlKey: true });
        return [tasks().length, window.find('[data-send-reason]').exists() && window.get('[data-send-reason]').text()];
    };
    expect(await pressAfter(release)).toEqual([1, expect.stringMatching(/^Add the write above/)]);
    // An impossible priority, a missing property and a number with a letter in it. Each is a write
    // that was begun, so the list is held back until it is completed or removed.
    for (const mistake of [{ priority: 88 }, { propertyIdentifier: '' }, { dataType: 4, value: '4o' }])
        expect(await pressAfter({ ...release, ...mistake })).toEqual([1, expect.stringMatching(/^Complete and add/)]);
    vi.advanceTimersByTime(1000);
    // Without an object instance the form doesn't count as a begun write, so nothing is in the way
    // and the list goes out as the second task. The second that passes before it clears the lock
    // of the first send.
    expect(await pressAfter({ ...release, objectInstance: '' })).toEqual([2, false]);
});

it('sends what was gathered or only typed for a device to no other that was chosen meanwhile', async () => {
    const other = '/IP/10.0.0.12:47808/0//1201';
    const { window, press, tasks } = Open('SendWhoIs');
    const nav = window.getComponent(KitSideNav as never as typeof CommandCatalog).vm;
    const show = async (page: string) => {
        await nav.$emit('update:modelValue', page);
        await vi.dynamicImportSettled();
        await flushPromises();
    };
    const choose = (device: string) => window.getComponent(CommandPage).vm.$emit('set', 'destinationDevice', device);
    // Chooses the other device on a page that has nothing to do with the write, then comes back.
    // New destinations are normally shared between pages, so the write page could pick it up here.
    const lookElsewhere = async () => {
        await show('SendGetAlarmSummary');
        choose(other);
        await show('SendWriteProperty');
    };
    // Fills the form without adding to the list. The first detour thus tests a write that was only
    // typed, the second one a row that was gathered.
    const typeWrite = () =>
        window.findComponent({ name: 'WriteValueField' }).vm.$emit('update:modelValue', {
            ...PrefilledEntry({ objectType: 1, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: '77' }),
        });
    await show('SendWriteProperty');
    typeWrite();
    await lookElsewhere();
    await press('Add to list');
    await lookElsewhere();
    await press('Send request');
    const [{ parameters } = expect.fail()] = tasks();
    expect([parameters.networkKey, parameters.properties]).toMatchObject([
        expect.stringContaining('10.0.0.11:'),
        [{ value: '77' }],
    ]);
});

it('warns where rows that were added for several devices go to one, and not where one list goes to several', async () => {
    const write = { objectType: 1, objectInstance: 1, propertyIdentifier: 85, dataType: 4, value: '21.5' };
    deviceTree.InsertDevice(DEVICE, 1200);
    onTestFinished(() => deviceTree.Clear());
    const { window, press } = Open('SendWriteProperty', {}, { prefillWriteProperty: write });
    await flushPromises();
    const warning = () => window.findAll('.send-bar .k-callout').map(callout => callout.text());
    // Sets the destination, types the write again and, unless told otherwise, adds it to the list;
    // returns the warnings above the send button.
    const after = async (key: string, value: string, isAdding = true) => {
        window.getComponent(CommandPage).vm.$emit('set', key, value);
        window.findComponent({ name: 'WriteValueField' }).vm.$emit('update:modelValue', PrefilledEntry(write));
        await flushPromises();
        if (isAdding) await press('Add to list');
        return warning();
    };
    expect(await after('destinationDevice', DEVICE)).toEqual([]);
    // Without a chosen device the address of the same device remains, so the two rows still belong
    // together.
    expect(await after('destinationDevice', ''), 'the same device by its address').toEqual([]);
    const other = '/IP/10.0.0.12:47808/0//1201';
    // Choosing another device without adding a row isn't warned of: sending one finished list to
    // device after device is a proper use.
    expect(await after('destinationDevice', other, false)).toEqual([]);
    // The third row was added for 1201 while the first two were meant for 1200, and all three
    // would go to 1201.
    expect(await after('destinationDevice', other)).toEqual([
        'All rows go to device 1201, also those that were added for device 1200.',
    ]);
    expect(window.findAll('.k-details').map(row => row.text())).toEqual(
        [1200, 1200, 1201].map(device => `Added for device ${device}`),
    );
    // Takes away the one row for 1201. The rest was gathered for a single device, so the warning
    // goes, although the destination is still 1201.
    await window.get('[aria-label="Remove row 3"]').trigger('click');
    expect(warning()).toEqual([]);
});

it('sends what was corrected at once, and the same again not even when it was answered', async () => {
    const { host, window, press, button, tasks } = Open('SendDeleteObject', { objectType: 2, objectInstance: 5 });
    await press('Send request');
    const [{ action, parameters } = expect.fail()] = tasks();
    const result = { requestId: parameters._meta!.requestId!, action, ok: true, outcome: 'sent', timeStamp: '' } as const;
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result);
    await flushPromises();
    // The answer is already in, but the same request is still locked for a moment, so a late
    // second click can't repeat the deletion.
    await press('Sending…');
    expect(tasks()).toHaveLength(1);
    await window.get('[data-field=objectInstance] input').setValue('6');
    await press('Send request');
    // Another instance makes it another request, which isn't held back by the lock of the former
    // one. The button is busy again, this time for the second send.
    expect([tasks().length, button('Sending…').attributes('aria-busy')]).toEqual([2, 'true']);
});

it('names the object on the card of a request about it', async () => {
    const { window, press } = Open('SendDeleteObject', { objectType: 2, objectInstance: 5 });
    await press('Send request');
    // The card spells out type 2 and instance 5, so that the request can be recognized without
    // opening its raw form.
    expect(window.get('[role=article]').text()).toContain('Analog Value 5');
});

it('reads a device that is set to single reads singly, unless the page says otherwise', async () => {
    const { window, press, tasks } = Open('SendReadProperty');
    setActivePinia(createPinia());
    useDeviceSettingsStore().setReadMode(DEVICE, 'readProperty');
    deviceTree.InsertDevice(DEVICE, 1200);
    await vi.dynamicImportSettled();
    await flushPromises();
    // The first two fields of the form are the object type and the instance. The type is chosen
    // from a list, so its text needs an Enter to be taken.
    const [type, instance] = window.findAll('form input');
    await type?.setValue('analog input');
    await type?.trigger('keydown', { key: 'Enter' });
    await instance?.setValue('3');
    await window.get('form').trigger('submit');
    await press('Send request');
    // Chooses reading several at once on the page itself. That has to win over the setting of the
    // device, so the second task carries the service mode and no read mode.
    await window.getComponent({ name: 'ListToSend' }).setValue('multiple', 'serviceMode');
    await press('Send request');
    expect(tasks().map(({ parameters }) => [parameters.networkKey, parameters.readMode, parameters.serviceMode])).toEqual([
        [`${DEVICE}/0/3`, 'readProperty', undefined],
        [`${DEVICE}/0/3`, undefined, 'multiple'],
    ]);
});

it("answers for a request's failure only while its card is in sight", async () => {
    const { window, press, tasks } = Open('SendGetAlarmSummary');
    const place = window.element as HTMLElement;
    document.body.append(place);
    await press('Send request');
    // Read at once, while the card is in sight. The second request has no id that a card could
    // match, so it isn't on show.
    const seen = [IsRequestOnShow(tasks()[0]?.parameters), IsRequestOnShow({ networkKey: DEVICE })];
    place.style.display = 'none';
    expect(IsRequestOnShow(tasks()[0]?.parameters), 'covered by another page').toBe(false);
    place.style.display = '';
    // Leaves one page in the filter, which Enter then opens. The card belongs to the former page
    // and is out of sight, so others have to report a failure of that request.
    await window.get('[type=search]').setValue('write group');
    expect(window.get('[role=status]').text()).toBe('1 command');
    await window.get('[type=search]').trigger('keydown.enter');
    expect([...seen, IsRequestOnShow(tasks()[0]?.parameters)]).toEqual([true, false, false]);
});

// An undisturbed run queues three tasks: the question for the device and the two steps. In the
// other cases the run is cut off right after the first task, and the count stays at 1.
it.each([
    ['open', 3],
    ['closed', 1],
    ['on another network', 1],
    ['after a sleep', 1],
])('a run of two steps, and the question for their device, with the window %s sends %i', async (state, count) => {
    NetworkSession.value = 2;
    const step = {
        commandName: 'SendGetAlarmSummary',
        action: 'bacnetClient:SendGetAlarmSummary',
        payload: { networkKey: DEVICE },
    };
    const { window, press, tasks } = Open('TestSequences', {}, {}, [{ id: 'one', steps: [step, step] }]);
    await vi.dynamicImportSettled();
    await flushPromises();
    await press('Run');
    if (state === 'closed') window.unmount();
    if (state === 'on another network') await window.setProps({ context: { options: {} } as never });
    if (state === 'after a sleep') NetworkSession.value = 3;
    // Long enough for the rest of the run to have been queued if nothing had stopped it.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(tasks()).toHaveLength(count);
});

it('sends the passwords that were typed for a run to no other network', async () => {
    NetworkSession.value = 1;
    const action = 'bacnetClient:SendReinitializeDevice';
    // The step is saved with an empty password, so the run has to ask for it before it sends
    // anything.
    const step = { commandName: 'SendReinitializeDevice', action, payload: { networkKey: DEVICE, password: '' } };
    const { press } = Open('TestSequences', {}, {}, [{ id: 'one', steps: [step] }]);
    await vi.dynamicImportSettled();
    await flushPromises();
    // The question is looked for in the whole document, as it isn't drawn inside the mounted
    // window.
    const question = () => document.body.textContent?.includes('Passwords for this run');
    await press('Run');
    expect(question()).toBe(true);
    // The connection changes while the question is open. It closes, so what was typed for the
    // former network can't be confirmed for this one.
    NetworkSession.value = 2;
    await flushPromises();
    expect(question()).toBe(false);
});

it('keeps a step for the device that its page was opened on, not for whoever has the address', async () => {
    deviceTree.InsertDevice(DEVICE, 1200);
    onTestFinished(() => deviceTree.Clear());
    const { host, window, press } = Open('SendReinitializeDevice', { reinitializedStateOfDevice: 1 });
    await press('Send request');
    const menu = window.getComponent({ name: 'AddToSequence' }).getComponent<typeof KitMenu>({ name: 'KitMenu' });
    // Runs the last entry of the menu directly, without opening it, and then reads the saved
    // sequence from the bridge.
    (menu.props('items').at(-1) as { run(): void }).run();
    const [{ steps: [step] } = expect.fail()] = host.savedTestSequences as TestSequence[];
    // The key holds the instance as well as the address, and the title names device 1200. With the
    // address alone, the step would go to any device that has it later.
    expect([StepParameters(step!).networkKey, step!.title]).toEqual([DEVICE, 'Reinitialize Device: device 1200, Warm start']);
});

it('a write that waits for its device is sent once, and told of though the window was left long before', async () => {
    const { host, window, press, button, tasks } = Open('SendWriteWeeklySchedule', AsRead({ objectInstance: 1, timeValues: [] }));
    await press('Send request');
    // The first send is still waiting for the device, so its repeat is disabled and the press adds
    // no second task.
    await press('Send again');
    expect([tasks().length, button('Send again').attributes('aria-disabled')]).toEqual([1, 'true']);
    window.unmount();
    await vi.advanceTimersByTimeAsync(150_000);
    const atExit = 'Not sent yet: Schedule 1, 10.0.0.11:47808.';
    // The window was closed two and a half minutes ago, but the write is still open and has to be
    // named among what leaving the program would lose.
    expect(LossesNow()).toContain(atExit);
    const { action, parameters } = tasks()[0]!;
    const requestId = parameters._meta!.requestId!;
    const result = { requestId, action, ok: false, outcome: 'unanswered', reason: 'Timed out.', timeStamp: '' } as const;
    host.deliver(EventNames.EVENT_FRONTEND_COMMAND_RESULT, result);
    await flushPromises();
    // No card is left to show the failure, so it comes as a notification. With that the write is
    // settled and disappears from the losses.
    expect([...NotificationsInstance.list.values()].at(-1)?.heading).toBe('Not written: Schedule 1');
    expect(LossesNow()).not.toContain(atExit);
});

it('knows what a device has accepted and may show later, though the tree is cleared meanwhile', async () => {
    const { window } = Open('SendWriteExceptionSchedule');
    // Element 0 of a BACnet array holds its size, so this describes a look at how many exceptions
    // the schedule has.
    const size = {
        objectType: 17,
        objectInstance: 1,
        propertyIdentifier: 38,
        usePropertyArrayIndex: true,
        propertyArrayIndex: 0,
    };
    const look: Task = { action: 'bacnetClient:SendReadProperty', parameters: { networkKey: DEVICE, properties: [size] } };
    // Takes a turn for that reading with the values 1 and 2. The window then loses its network,
    // and a reading of 1 has to count as one that may still change.
    Accepted.InTurn(look, () => Promise.resolve([['1'], ['2']]));
    await window.setProps({ context: { options: {} } });
    expect(Accepted.MayChange(look, ['1'])).toBe(true);
});

it('edits the rows of a list, and adds our own device once', async () => {
    const { window, press, button, tasks } = Open('SendAddListElement', { propertyIdentifier: 102, elementShape: 'destination' });
    // The list starts with our own device, 4001, so the button to add it explains why it does
    // nothing. Once the row is edited to 77, the same button can add it.
    expect(button('Add this Brindor').attributes('data-tip')).toBe('This Brindor is already in the list.');
    await window.get('[data-cell=recipientDeviceInstance] input').setValue('77');
    await press('Add this Brindor');
    await press('Add row');
    // Three rows exist by now. One is removed from the middle, and what is sent holds the two that
    // remain, 77 and 4001.
    await window.get('[aria-label="Remove row 2"]').trigger('click');
    await press('Send request');
    expect(tasks()[0]?.parameters.elements).toMatchObject([{ recipientDeviceInstance: 77 }, { recipientDeviceInstance: 4001 }]);
});

it('keeps what is being typed in a row, and the focus, when the row above goes', async () => {
    // Three rows with times from 9 to 7 o'clock, all with datatype 4, so that the one being edited
    // can be told by its text alone.
    const timeValues = [9, 8, 7].map(day => ({ day: 1, time: `0${day}:00`, dataType: 4, value: '21' }));
    const { window } = Open('SendWriteWeeklySchedule', { objectInstance: 1, timeValues });
    document.body.append(window.get('table').element.getRootNode());
    const datatypes = () => window.findAll<HTMLInputElement>('[data-cell=dataType] input');
    // Typed but not yet taken by the field, so the text lives in the row's input and not in the
    // form. Were rows told apart by position, it would stay in the second row when the first goes.
    await datatypes()[1]!.setValue('enum');
    const remove = window.get<HTMLElement>('[aria-label="Remove row 1"]');
    remove.element.focus();
    await remove.trigger('click');
    expect(datatypes().map(({ element }) => element.value)).toEqual(['enum', 'Real (4)']);
    // The pressed button went with its row. The focus moves to the one that now has its place, so
    // a keyboard user can go on from there.
    expect(document.activeElement?.getAttribute('aria-label')).toBe('Remove row 1');
});

it('sends a long list whole while its last rows are still to be drawn', async () => {
    // Animation frames are faked as well, so that the drawing of the remaining rows waits until
    // the test advances the time.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'requestAnimationFrame'] });
    const calendarElements = Array.from({ length: 30 }, (_, at) => ({ kind: 'date', date: `2026-12-${at + 1}` }));
    const list = { objectType: 6, objectInstance: 1, propertyIdentifier: 23, elementShape: 'calendarEntry' };
    const { window, press, tasks } = Open('SendAddListElement', { ...list, calendarElements });
    const drawn = () => window.findAll('[data-cell=date]').length;
    await press('Send request');
    // Makes sure that the send really came before all 30 rows were drawn. The task below still
    // holds all of them, as it is built from the form and not from the table.
    expect(drawn()).toBeLessThan(30);
    expect(tasks()[0]?.parameters.elements).toMatchObject(calendarElements);

    await vi.advanceTimersByTimeAsync(200);
    await press('Add row');
    // The 30 rows have been drawn by now, and the added one makes 31.
    expect(drawn()).toBe(31);
});

it('fills a hex field from a file, and leaves it alone when the file is too large', async () => {
    const { host, window, press } = Open('SendAtomicWriteFile');
    host.answer(EventNames.EVENT_MAIN_SELECT_FILE, () => '/a.bin');
    // The first file fills the field, in capitals and grouped by byte. The second is refused for
    // its size, and the field has to show the first one's bytes still, which is why both rounds
    // expect the same text.
    for (const file of [
        { ok: true, hex: '0a1b2c', size: 3 },
        { ok: false, reason: 'Too large.', size: 9000 },
    ] as const) {
        host.serve('ReadFileAsHex', async () => file);
        await press('Open file');
        await flushPromises();
        expect(window.get('textarea').element.value).toBe('0A 1B 2C');
    }
    expect(window.text()).toContain('Too large. Use Upload file');
});
