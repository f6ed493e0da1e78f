/*
 * Mounts the whole App on a fake bridge, delivers host events to it, clicks and types in the
 * document, and checks the text shown, the lit toolbar buttons, the notifications and the messages
 * sent back. The device tree, the dialog registry and the notifications are module-level state
 * shared by the tests, so they are cleared before each one. Timers are fake: nothing that waits
 * for time happens until a test advances the clock. The tests at the end mount nothing and call
 * the functions behind the write pages directly.
 */
import { DOMWrapper, enableAutoUnmount, mount } from '@vue/test-utils';
import { createPinia } from 'pinia';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { defineComponent, effectScope, h, markRaw, nextTick } from 'vue';
import { any, Decode, Frames, PropertyValue, utf8 } from '../../test/Packets';
import { numberOf, propertyNumber } from '../../test/site/Values';
import { FULL_VERSION } from '../Common/BuildSettings';
import type { BACnetInfo } from '../Common/Records/BACnetInfo';
import type { BrindorState, SaveStatus } from '../Common/Records/BrindorState';
import type { FeedbackOutcome } from '../Common/Records/MainProcess';
import type { AnyProgressMessage } from '../Common/Records/Procedures';
import type { PropertyNode } from '../Common/Records/Properties';
import type { ActivityLogMessage } from '../Common/Records/Replies';
import type { ScCertificateProgressMessage } from '../Common/Records/ScCertificates';
import type { TaskAction } from '../Common/TaskActions';
import type { TaskParameters } from '../Common/Tasks';
import App from './App.vue';
import { EventNames } from './bridge';
import { FakeBridge } from './bridge/testing';
import { emitter } from './Common/EventBus';
import { BuildCommandCatalogContext, BuildWritePrefill } from './Layout/Controller/CommandContext';
import { useActions } from './Layout/Controller/useActions';
import { CHANGELOG_POPUP_DELAY, type Pages } from './Layout/Controller/usePages';
import { READ_PAUSE_MS } from './Layout/Controller/useSelection';
import { WritePageFor } from './Layout/Controller/WritePages';
import { useBrindorStore } from './stores/Brindor';
import { deviceTree } from './stores/DeviceTreeDatabase';
import { DeclareDialog, DIALOG_REGISTRY } from './stores/DialogRegistry';
import * as EventNotificationLog from './stores/EventNotificationLog';
import { NotificationsInstance } from './stores/Notifications';
import { programInfo } from './stores/ProgramInfo';

const DEVICE = '/IP/10.0.0.1:47808/0//12';
/**
 * Searches the whole body rather than a mount wrapper, so whatever is rendered outside App's own
 * element is found as well.
 */
const page = new DOMWrapper(document.body);
/**
 * The whole text has to match. A toolbar button with a count is therefore a different one:
 * "Alarms1" isn't found as "Alarms".
 */
const button = (text: string) => page.findAll('button').find(each => each.text() === text);
/**
 * Returns a list instead of one label, so a test also notices when two buttons are lit together.
 */
const lit = () => page.findAll('[role=toolbar][aria-label=Main] [aria-pressed=true]').map(each => each.text());
const showing = (text: (props: Record<string, unknown>) => string) =>
    markRaw(
        defineComponent({
            inheritAttrs: false,
            setup:
                (_, { attrs }) =>
                () =>
                    h('p', text(attrs)),
        }),
    );

// App is attached to the real document, so without unmounting, its elements and listeners would
// still be there in the next test.
enableAutoUnmount(afterEach);
beforeEach(() => {
    vi.stubGlobal('fetch', async () => new Response('# What is new')); // the changelog of a first start
    vi.useFakeTimers();
    DIALOG_REGISTRY.clear();
    NotificationsInstance.clear();
    deviceTree.Clear();
    // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
    return () => vi.useRealTimers();
});

/**
 * The current version counts as acknowledged, which keeps the changelog from opening over the page
 * under test; `settings` is spread last, so a test can undo that. Installing Pinia also makes it
 * the active one, so `useBrindorStore()` in a test reaches the store that App uses, provided that
 * it is called after this.
 */
function start(settings = {}) {
    const host = FakeBridge({ settings: { acknowledgementsDismissed: [FULL_VERSION], ...settings } });
    mount(App, { global: { plugins: [createPinia()] }, attachTo: document.body });
    return host;
}

const state = (more = {}) => ({ brindor: { instance: 1, name: '' }, hostedDevices: [], ...more }) as unknown as BrindorState;
/**
 * Every adapter gets the same address, as the tests go by the names alone. The protocol revision
 * is left out, which is why the version table is expected to show "?" for it.
 */
const info = (adapters: string[], brindorState: BrindorState) =>
    ({
        QRVBACnetStackVersion: '1.2',
        networkInterface: Object.fromEntries(adapters.map(name => [name, { address: '10.0.0.5' }])),
        brindorState,
    }) as BACnetInfo;

describe('the start', () => {
    const off = { enabled: false };
    // Columns: name, network settings, adapters found, first run, and the reason expected on the
    // Connect page, where `false` means that the program connects by itself. The first row and "an
    // adapter where there was none before" differ in the first-run flag alone, and the reason
    // changes with it.
    it.each([
        ['a first run', {}, ['eth0'], true, 'first-run'],
        ['no network', { BACnetIP: off }, ['eth0'], false, 'no-network'],
        ['no hub', { BACnetIP: off, BACnetSC: { enabled: true } }, ['eth0'], false, 'no-network'],
        ['no adapter', {}, ['unbound'], false, 'failed'],
        ['no adapter, on MS/TP', { BACnetIP: off, BACnetMSTP: { enabled: true } }, ['unbound'], false, false],
        ['an adapter where there was none before', {}, ['eth0'], false, 'no-network'],
        ['a saved network', { BACnetIP: { adapter: 'eth0' } }, ['eth0'], false, false],
        ['"unbound" as the user chose it', { BACnetIP: { adapter: 'unbound' } }, ['eth0'], false, false],
    ])('with %s connects or says why not', async (_name, network, adapters, firstRun, reason) => {
        const host = start({ network });
        // The same information arrives twice, and the second time must not start another
        // connection: one connect message is expected below, not two.
        for (let times = 0; times < 2; times++)
            host.deliver(EventNames.EVENT_FRONTEND_SET_BACNET_INFO, { info: info(adapters, state({ firstRun })) });
        // Destructuring copies the store's values as they are now, so this has to come after the
        // deliveries.
        const { connectOpen, connectReason } = useBrindorStore();
        // A closed page gives `false` whatever reason is still stored, which matches the `false`
        // in the table.
        expect(connectOpen && connectReason).toBe(reason);
        expect(host.sent(EventNames.EVENT_BROKER_NETWORK_CONNECT)).toHaveLength(reason ? 0 : 1);
        await nextTick();
        const [connecting] = page
            .findAll('button')
            .filter(each => /^Connecting through/.test(each.attributes('aria-description') ?? ''));
        // Exactly one of the two is there: "Not connected" when there is a reason, the button
        // described as "Connecting through" when there is none.
        expect([button('Not connected') !== undefined, connecting !== undefined]).toEqual([!!reason, !reason]);
        expect(programInfo.version).toMatchObject({ 'QRV BACnet Stack Version': '1.2', 'BACnet Protocol Revision': '?' });
    });

    // The settings name BACnetSC alone, yet two networks are enabled, since BACnetIP is on unless
    // it is switched off, as the `off` rows above do. BACnetIP wins, and the saved settings must
    // say so too.
    it('keeps one of several enabled networks, in the settings too', () => {
        const host = start({ network: { BACnetSC: { enabled: true } } });
        host.deliver(EventNames.EVENT_FRONTEND_SET_BACNET_INFO, { info: info(['eth0'], state()) });
        expect(host.savedSettings.network).toMatchObject({ BACnetIP: { enabled: true }, BACnetSC: off });
    });
});

it('lights the button of the open page, and closes a page by its button or by a jump to a node', async () => {
    DeclareDialog(
        'ActivityLog',
        showing(({ context }) => JSON.stringify(context)),
        { title: 'Activity Log', fullscreen: true },
    );
    start();
    expect(lit()).toEqual([]);
    // No network information was delivered, so there is no connection, and Scan leads to the
    // Connect page instead. Pressing the lit Connect button then closes that page.
    await button('Scan')?.trigger('click');
    expect(lit()).toEqual(['Connect']);
    await button('Connect')?.trigger('click');
    emitter.emit('activityLog:open', { filter: 'request:7' });
    await nextTick();
    expect(lit()).toEqual(['Activity Log']);
    expect(page.text()).toContain('"initialFilter":"request:7"');
    emitter.emit('activity-log:select-network-key', { networkKey: DEVICE });
    await nextTick();
    expect(lit()).toEqual([]);
    // DEVICE was never inserted into the tree in this test, so the key in the event has to be
    // enough for the jump.
    expect(page.text()).toContain('Device: 12');
});

it('leads from commands back to the page whose button opened them, unless the toolbar ended them', async () => {
    for (const name of ['EventNotifications', 'BACnetCommandCatalog'])
        DeclareDialog(
            name,
            showing(() => name),
            { title: name, fullscreen: true },
        );
    start();
    await button('Alarms')?.trigger('click');
    // Fetched while Alarms is open and clicked while Commands is. This works as long as both pages
    // share one close button; if the element were replaced, the click would go nowhere.
    const close = page.get('[data-dialog-close]');
    // Both rounds begin on the Alarms page, because the first one ends there. Closing the commands
    // goes back to Alarms, while pressing the lit Commands button leaves no page open.
    for (const [leave, leadsTo] of [[close, ['Alarms']] as const, [button('Commands')!, []] as const]) {
        emitter.emit('commands:open', {});
        await nextTick();
        expect(lit()).toEqual(['Commands']);
        await leave.trigger('click');
        expect(lit()).toEqual(leadsTo);
    }
});

it('keeps what was typed into the commands window when the network changes, and drops the node it was opened on', async () => {
    // Nothing binds the input's value, so the typed text lives in the DOM element alone. If the
    // window were mounted anew, the text would be gone, and that is what the check for "45"
    // detects.
    const view = ({ context }: { context?: unknown }) => [h('input', { name: 'typed' }), h('p', JSON.stringify(context))];
    DeclareDialog('BACnetCommandCatalog', view, { title: 'Commands', fullscreen: true });
    start();
    emitter.emit('commands:open', { path: DEVICE });
    await nextTick();
    await page.get('[name=typed]').setValue('45');
    expect(page.text()).toContain('"connectionString":"10.0.0.1:47808"');
    // Clears the tree the way a change of network does, without asking the user. The window stays,
    // but its context may no longer name the device.
    useBrindorStore().requestTreeClear();
    await nextTick();
    expect(page.text()).not.toContain('connectionString');
    expect(page.get<HTMLInputElement>('[name=typed]').element.value).toBe('45');
});

it('clears the alarms with the tree when its user says so, and keeps them when a change of network clears it', async () => {
    const about = { processIdentifier: 1, timestamp: { sequenceNumber: 1 }, notificationClass: 1, priority: 1, eventType: 5 };
    const source = { initiatingDeviceIdentifier: { type: 8, instance: 12 }, eventObjectIdentifier: { type: 0, instance: 1 } };
    const alarm = { ...about, ...source, notifyType: 0, ackRequired: true, fromState: 0, toState: 3 };
    // The notification is encoded into a frame and decoded again, so the log receives it in the
    // shape of a packet that came off the network.
    const BACnetPacket = Decode(Frames.Request('unconfirmedEventNotification', alarm));
    const message = { direction: 'inbound', networkKey: '/IP/10.0.0.1:47808/0/', payload: { BACnetPacket } };
    const host = start();
    EventNotificationLog.RecordEventNotificationFromPacket(message as ActivityLogMessage);
    await nextTick();
    // The label and the count run together in the button's text: "Alarms" and 1.
    expect(button('Alarms1')).toBeDefined();
    useBrindorStore().requestTreeClear();
    await nextTick();
    expect(button('Alarms1')).toBeDefined();

    // This is the user's way to clear the tree. It asks first and names the alarms that will go,
    // whereas `requestTreeClear` above left them alone.
    host.deliver(EventNames.EVENT_FRONTEND_CLEAR_NETWORK_TREE);
    await nextTick();
    expect(page.text()).toContain('the queued requests and the Alarms page (1 awaiting acknowledgement).');
    await button('Clear network tree')?.trigger('click');
    expect([button('Alarms') !== undefined, EventNotificationLog.GetEventNotifications()]).toEqual([true, []]);
});

it('leaves no page of a device open when its user clears the tree, nor a way back to one', async () => {
    const names = ['BACnetCommandCatalog', 'EventInformation', 'LogViewer'];
    const view = (name: string) => showing(({ context }) => `${name} ${JSON.stringify(context)}`);
    for (const name of names) DeclareDialog(name, view(name), { title: name, fullscreen: true });
    const host = start();
    const open = () => names.filter(name => page.text().includes(name));
    const clearTree = async () => {
        host.deliver(EventNames.EVENT_FRONTEND_CLEAR_NETWORK_TREE);
        await nextTick();
        await button('Clear network tree')?.trigger('click');
    };
    // The commands window is left out here because it outlives the clearing and loses just its
    // context, which the second half of the test checks.
    for (const name of names.slice(1)) {
        host.deliver(EventNames.EVENT_FRONTEND_OPEN_DIALOG, { name });
        await nextTick();
        expect(open()).toEqual([name]);
        await clearTree();
        expect(open()).toEqual([]);
    }
    // Puts the commands window on top of a page that belongs to a device. After the clearing,
    // closing the window must not lead back to that page.
    host.deliver(EventNames.EVENT_FRONTEND_OPEN_DIALOG, { name: 'EventInformation' });
    emitter.emit('commands:open', { path: DEVICE });
    await nextTick();
    expect(page.text()).toContain('"connectionString":"10.0.0.1:47808"');
    await clearTree();
    expect([open(), page.text()]).toEqual([['BACnetCommandCatalog'], expect.not.stringContaining('connectionString')]);
    await page.get('[data-dialog-close]').trigger('click');
    expect(open()).toEqual([]);
});

it('holds the changelog back until the hard error is answered and the Connect page closed, and shows it once', async () => {
    // The empty list overrides the default of `start`, so the changelog is due in this test.
    const host = start({ acknowledgementsDismissed: [] });
    useBrindorStore().openConnect('failed');
    host.deliver(EventNames.EVENT_FRONTEND_OPEN_DIALOG, { type: 'hardError', title: 'Port in use', message: 'Close the other.' });
    // The delay runs out while the error and the Connect page are both open, so the changelog has
    // to wait for them rather than for the clock. The async form also lets the stubbed `fetch`
    // settle.
    await vi.advanceTimersByTimeAsync(CHANGELOG_POPUP_DELAY);
    // One of the two obstacles is gone, but the error is still unanswered, so no page may open
    // yet.
    useBrindorStore().closeConnect();
    await nextTick();
    expect(page.text()).toContain('Port in use');
    expect(lit()).toEqual([]);
    await button('OK')?.trigger('click');
    expect(page.get('[aria-current=page]').text()).toMatch(/^Changelog/);
    await button('Scan')?.trigger('click');
    expect(page.find('[aria-current=page]').exists()).toBe(false); // it would hide what the scan finds
    // The version is saved as acknowledged, and that is what keeps the changelog from coming up at
    // the next start.
    expect(host.savedSettings.acknowledgementsDismissed).toEqual([FULL_VERSION]);
});

it('asks for feedback before it closes, over whatever is open, until the user leaves or stays', async () => {
    const host = start();
    const ask = async () => {
        host.deliver(EventNames.EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK, {
            requestedAt: '',
            wantsFeedback: true,
            running: [],
            losses: [],
        });
        // The second tick covers what the first rendering itself queues, so that the focus can be
        // checked right afterwards.
        await nextTick();
        await nextTick();
    };
    const comments = () => page.find<HTMLTextAreaElement>('.k-dialog textarea');
    const answers = () => host.sent(EventNames.EVENT_MAIN_CLOSE_FEEDBACK_RESULT).map(({ action }) => action);
    await button('Settings')?.trigger('click');
    await ask();
    expect(document.activeElement).toBe(comments().element);
    await comments().setValue('It broke');
    await ask(); // the wait for the first answer had ended
    expect(comments().element.value).toBe('It broke');
    // Escape means staying: the answer is "cancel", and the Settings page underneath is still
    // open.
    await comments().trigger('keydown', { key: 'Escape' });
    expect([comments().exists(), lit(), answers()]).toEqual([false, ['Settings'], ['cancel']]);
    // After an answer the dialog starts afresh, unlike the repeated request above, which found it
    // open and kept the text.
    await ask();
    expect(comments().element.value).toBe('');
    // The fake host doesn't end the program, so the dialog is still there and its form can be
    // submitted as well. That accounts for the two "exit" answers at the end.
    await button('Skip and Exit')?.trigger('click');
    host.answer(EventNames.EVENT_MAIN_SUBMIT_FEEDBACK, (): FeedbackOutcome => ({ ok: true, status: 200 }));
    await page.get('.k-dialog form').trigger('submit');
    // Advancing by nothing lets the promise of the submitted feedback settle; the second "exit" is
    // sent after that.
    await vi.advanceTimersByTimeAsync(0);
    expect(answers()).toEqual(['cancel', 'exit', 'exit']);
});

it('names what a close would cut off, for as long as it runs', async () => {
    const host = start();
    // The dialog takes its wording from these records: the restore carries its device instance, 7,
    // while the certificate procedure has only a network key, whose last part gives device 12.
    const restore = { procedureId: 'backup-1', mode: 'restore', deviceInstance: 7, status: 'running' } as AnyProgressMessage;
    const signing = { procedureId: 1, procedure: 'addIssuer', networkKey: DEVICE, status: 'waiting-for-signature' };
    const running = [restore, signing as ScCertificateProgressMessage];
    host.deliver(EventNames.EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK, {
        requestedAt: '',
        wantsFeedback: false,
        running,
        losses: ['Two writes were never sent.'],
    });
    await nextTick();
    await nextTick();
    const dialog = page.get('.k-dialog');
    // With no feedback wanted there is no form, and the focus goes to the button that loses
    // nothing.
    expect([dialog.find('form').exists(), document.activeElement?.textContent]).toEqual([false, 'Keep open']);
    expect(dialog.text()).toMatch(/The restore of device 7 is still running.*issuer certificate on device 12 is still running/s);
    // The progress arrives while the dialog is open. The finished restore must drop out of the
    // text, while the loss that was reported stays.
    host.deliver(EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, { ...restore, status: 'succeeded' });
    await nextTick();
    expect(dialog.text()).not.toContain('restore');
    expect(dialog.text()).toContain('Two writes were never sent.');
    // Exit leaves the dialog up, as the fake host doesn't close the program; Keep open then takes
    // it away. Hence both answers and no dialog.
    await button('Exit')?.trigger('click');
    await button('Keep open')?.trigger('click');
    const answers = host.sent(EventNames.EVENT_MAIN_CLOSE_FEEDBACK_RESULT).map(({ action }) => action);
    expect([answers, page.find('.k-dialog').exists()]).toEqual([['exit', 'cancel'], false]);
});

it('reads the first row and the one where a held key stops, and asks before it clears the tree', async () => {
    for (const instance of [1, 2, 3]) deviceTree.InsertObject(DEVICE, 0, instance);
    const host = start();
    host.deliver(EventNames.EVENT_BRINDOR_CONFIG_STATE, state({ activeTransport: 'BACnetIP' }));
    // No time passes between the presses, as the clock is fake, so they act like a held key. The
    // device's row is read, objects 1 and 2 are passed over, and object 3, where the selection
    // stops, is read once READ_PAUSE_MS has gone by.
    for (let presses = 0; presses < 5; presses++) await page.get('[role=tree]').trigger('keydown', { key: 'ArrowDown' });
    await vi.advanceTimersByTimeAsync(READ_PAUSE_MS);
    const reads = host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH).filter(({ action }) => action.endsWith('DiscoverObjects'));
    expect(reads.map(({ parameters }) => parameters.networkKey)).toEqual([DEVICE, `${DEVICE}/0/3`]);

    host.deliver(EventNames.EVENT_FRONTEND_CLEAR_NETWORK_TREE);
    await nextTick();
    expect(page.text()).toContain('This removes 1 device and 3 objects from the tree');
    await button('Clear network tree')?.trigger('click');
    await vi.advanceTimersByTimeAsync(500);
    expect(page.text()).toContain('No devices yet');
    expect(page.text()).not.toContain('Device: 12');
    // Clearing the tree has to empty the queue as well, or requests for devices that were just
    // removed would still go out.
    expect(host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_CLEAR)).toHaveLength(1);
});

it('reads again what a change that timed out may have written, and opens nothing when that fails', async () => {
    deviceTree.InsertObject(DEVICE, 17, 1);
    const host = start();
    emitter.emit('activity-log:select-network-key', { networkKey: `${DEVICE}/17/1` });
    const tasks = () => host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH);
    // Reports that a request got no answer, waits long enough for a follow-up read, and returns
    // the network keys of all tasks queued since the start. The result is cumulative, so the order
    // of the calls below matters.
    const fail = async (action: TaskAction, parameters: TaskParameters = { networkKey: DEVICE }) => {
        const requestData = { action, parameters };
        const error = { requestData, networkKey: DEVICE, timeStamp: '', _synthetic: 'timeout', outcome: 'unanswered' } as const;
        host.deliver(EventNames.EVENT_FRONTEND_SEND_BACNET_ERROR, { id: '', error });
        await vi.advanceTimersByTimeAsync(300);
        return tasks().map(task => task.parameters.networkKey);
    };
    // A read changes nothing on the device, so its timeout gives no cause to read again.
    expect(await fail('bacnetClient:SendReadProperty')).toEqual([]);
    const week = { networkKey: DEVICE, objectType: 17, objectInstance: 1, propertyIdentifier: 123 };
    // A write may have been carried out although its answer was lost, so the value is read back.
    // This is the first task in the queue.
    expect(await fail('bacnetClient:SendWritePropertyConstructed', week)).toEqual([DEVICE]);
    const count = NotificationsInstance.length();
    // Fails that automatic read, using its own parameters so that it can be told from a read that
    // the user started.
    await fail('bacnetClient:SendReadProperty', tasks()[0]!.parameters);
    expect(NotificationsInstance.length(), 'nobody has asked for that read').toBe(count);
});

it('takes a deleted virtual device out of the tree, but not a real one of the same instance, nor its alarms', async () => {
    const removeAlarms = vi.spyOn(EventNotificationLog, 'RemoveEventNotificationsForDevice');
    const host = start();
    // Two devices with instance 12: a real one on network 0 and one on network 900, which is the
    // simulated network below.
    for (const key of [DEVICE, '/IP/10.0.0.2:47808/900/01/12']) deviceTree.InsertDevice(key, 12);
    // A deletion shows as the difference between two states, so the device has to be listed in the
    // first before it is missing from the second.
    for (const devices of [[{ instance: 12 }], []]) {
        host.deliver(EventNames.EVENT_BRINDOR_CONFIG_STATE, state({ simulation: { networkNumber: 900, devices } }));
        await nextTick();
    }
    expect(deviceTree.Devices().map(({ _meta }) => _meta.path)).toEqual([DEVICE]);
    // The real device 12 is still there, and its alarms carry the same instance, so removing them
    // by that number would hit the wrong device.
    expect(removeAlarms).not.toHaveBeenCalled();
});

it("tells that the program's devices aren't saved while that is so, and at the close only what has changed", async () => {
    const host = start();
    // Returns whether the notification is up, followed by the losses in the latest answer.
    // `[true]` thus means told, with nothing to lose at a close.
    const after = async (saveStatus: SaveStatus) => {
        host.deliver(EventNames.EVENT_BRINDOR_CONFIG_STATE, state({ saveStatus }));
        await nextTick();
        host.deliver(EventNames.EVENT_FRONTEND_GET_LOSSES, undefined);
        const isTold = [...NotificationsInstance.list.values()].some(({ heading }) => heading?.includes("aren't saved"));
        return [isTold, ...host.sent(EventNames.EVENT_MAIN_LOSSES).at(-1)!];
    };
    const error = 'EACCES: permission denied';
    // Saving has failed, but nothing has changed since, so a close would lose nothing.
    expect(await after({ state: 'failed', error })).toEqual([true]);
    expect(await after({ state: 'failed', error, hasChanges: true })).toEqual([true, expect.stringContaining(error)]);
    expect(await after({ state: 'blocked', error, hasChanges: true })).toEqual([true, expect.stringContaining(error)]);
    // Saving is under way again: the notification has to go, and the changes don't count as a loss
    // although they aren't written yet.
    expect(await after({ state: 'pending', hasChanges: true })).toEqual([false]);
});

it('reports a view that fails, at once', async () => {
    // `JSON.parse('{')` throws while the view renders, which stands for any view that fails.
    DeclareDialog(
        'NetworkMap',
        showing(() => JSON.parse('{') as string),
        { title: 'Networks' },
    );
    start();
    await button('Networks')?.trigger('click');
    // No timer was advanced after the click, so the report may not depend on a delay.
    expect(NotificationsInstance.list.get('thrownError')).toMatchObject({ heading: 'Unhandled error', type: 'danger' });
});

// Columns: object type, property, value held, text prefilled and its datatype as a BACnet
// application tag number. Years count from 1900, so 126 is 2026, and 255 means "any" and is shown
// as "*". Rows that hold more than one value expect empty text and no datatype, as no single value
// could stand for them.
it.each([
    ['date-value', 'present-value', { year: 126, month: 9, day: 7, weekday: 1 }, '2026-09-07', 10],
    ['date-value', 'present-value', { year: 255, month: 9, day: 7, weekday: 255 }, '*-09-07', 10],
    // Without its "any", the weekday would be worked out and sent.
    ['date-value', 'present-value', { year: 126, month: 9, day: 7, weekday: 255 }, '2026-09-07 (*)', 10],
    ['time-value', 'present-value', { hour: 7, minute: 30, second: 255, hundredths: 255 }, '07:30:*.*', 11],
    ['analog-input', 'object-identifier', { type: 0, instance: 0 }, '0,0', 12],
    ['binary-value', 'present-value', 1, '1', 9],
    ['multi-state-value', 'state-text', ['Off', 'On'], '', undefined],
    ['analog-value', 600, Buffer.concat([any(2, 5), any(4, 1)]), '', undefined],
])('prefills a write of %s %s %j as the write page takes it', (type, name, held, value, dataType) => {
    // The identifier is 75 in every row, whatever property the row names; the name only decides
    // how the value is encoded. Type 0 and instance 4 come from the end of the path.
    const property = { PropertyIdentifier: { _value: '75' }, PropertyValue: PropertyValue(type, name, held) };
    expect(BuildWritePrefill(`${DEVICE}/0/4`, { property })).toEqual({
        objectType: 0,
        objectInstance: 4,
        propertyIdentifier: 75,
        dataType,
        value,
    });
});

/**
 * The floating-limit row holds this as its setpoint reference, and its `refObjectInstance: 1`
 * comes from here.
 */
const reference = { objectIdentifier: { type: 2, instance: 1 }, propertyIdentifier: 85 };

// Columns: object type, property, value held, the command page expected and the fields it must
// open with. `SendWriteProperty` stands for the general page, used where no special page can take
// the value over in full. Fields are filled as text, and reals keep a decimal: 21 becomes "21.0",
// while the time delay of 30 stays "30".
it.each<[string, string, unknown, string, object]>([
    [
        'datetime-value',
        'present-value',
        { date: { year: 126, month: 9, day: 7, weekday: 1 }, time: { hour: 7, minute: 5, second: 0, hundredths: 0 } },
        'SendWriteProperty',
        {},
    ],
    [
        'schedule',
        'weekly-schedule',
        [{ daySchedule: [{ time: { hour: 8, minute: 0, second: 0, hundredths: 0 }, value: any(4, 21) }] }],
        'SendWriteWeeklySchedule',
        { timeValues: [{ day: 1, time: '08:00:00.00', dataType: 4, value: '21.0' }] },
    ],
    [
        'calendar',
        'date-list',
        [{ date: { year: 126, month: 9, day: 7, weekday: 1 } }],
        'SendWriteDateList',
        { entries: [expect.objectContaining({ kind: 'date', date: '2026-09-07' })] },
    ],
    [
        'event-enrollment',
        'event-parameters',
        { floatingLimit: { timeDelay: 30, setpointReference: reference, lowDiffLimit: 2, highDiffLimit: 3, deadband: 0.5 } },
        'SendWriteEventParameters',
        { algorithm: 'floating-limit', timeDelay: '30', highDiffLimit: '3.0', refObjectInstance: 1 },
    ],
    [
        'event-enrollment',
        'fault-parameters',
        { faultOutOfRange: { minNormalValue: any(4, 5), maxNormalValue: any(4, 30) } },
        'SendWriteFaultParameters',
        { algorithm: 'fault-out-of-range', valueType: 'real', minNormalValue: '5.0', maxNormalValue: '30.0' },
    ],
    [
        'network-port',
        'fd-bbmd-address',
        { host: { ipAddress: Uint8Array.of(10, 0, 0, 9) }, port: 47809 },
        'SendWriteHostNPort',
        { hostKind: 'ipAddress', ipAddress: '10.0.0.9', port: '47809' },
    ],
    ['color', 'present-value', { xCoordinate: 0.25, yCoordinate: 0.5 }, 'SendWriteXyColor', { x: '0.25', y: '0.5' }],
    // The page has no form for this algorithm, and would offer another one as the device's.
    ['event-enrollment', 'event-parameters', { changeOfState: { timeDelay: 0, listOfValues: [] } }, 'SendWriteProperty', {}],
    // As "every day", which is all that the page could make of it, the entry would go back to the device.
    ['calendar', 'date-list', [{ weekNDay: Uint8Array.of(1, 2) }], 'SendWriteProperty', {}],
    // What can't be decoded looks empty, and the page would replace it.
    ['schedule', 'weekly-schedule', Uint8Array.of(0x3c, 1, 2, 3, 4), 'SendWriteProperty', {}],
    ['schedule', 'effective-period', Uint8Array.of(0x3c, 1, 2, 3, 4), 'SendWriteProperty', {}],
    ['calendar', 'date-list', Uint8Array.of(0x3c, 1, 2, 3, 4), 'SendWriteProperty', {}],
    [
        'notification-class',
        'recipient-list',
        [],
        'SendAddListElement',
        { elementShape: 'destination', objectInstance: 4, propertyIdentifier: 102 },
    ],
    ['multi-state-value', 'state-text', ['Off', 'On'], 'SendWriteProperty', {}],
    // One value, written as the whole list, would replace all of it.
    ['multi-state-value', 'alarm-values', [3, 5], 'SendAddListElement', { elementShape: 'unsigned', propertyIdentifier: 7 }],
    ['multi-state-value', 'alarm-values', [3], 'SendAddListElement', { elementShape: 'unsigned', objectInstance: 4 }],
    ['life-safety-point', 'alarm-values', [1], 'SendWriteProperty', {}],
])('leads a write of %s %s to the page that can write it', (type, name, held, commandName, parameterOverrides) => {
    FakeBridge();
    const [objectType, key] = [numberOf('BACnetObjectType', type), propertyNumber(name)];
    const property = { PropertyIdentifier: key, PropertyValue: PropertyValue(type, name, held) };
    const prefill = BuildWritePrefill(`${DEVICE}/${objectType}/4`, { property, key });
    // `WritePageFor` gives nothing when the general page will do. The default puts that case in
    // the same form as the others, so one table covers both.
    expect(
        WritePageFor(prefill, property.PropertyValue) ?? { commandName: 'SendWriteProperty', parameterOverrides: {} },
    ).toMatchObject({ commandName, parameterOverrides });
    // A datetime has no page of its own, so its value has to come through the general prefill.
    if (type === 'datetime-value') expect(prefill).toMatchObject({ dataType: 'dateTime', value: '2026-09-07 07:05:00.00' });
});

/**
 * An encoded datetime as a timer holds it; the row that uses it expects 2026-09-07 and 07:05:00.00
 * out of it.
 */
const timerDateTime = Buffer.from('2ea47e090701b4070500002f', 'hex');

// The value held is a single element, and the datatype is taken from it: an enumerated 1 gives
// datatype 9 and "1". The index has to be carried along, since a write without it would address
// the whole array.
it.each<[string, string, unknown, object]>([
    ['timer', 'state-change-values', any(9, 1), { dataType: 9, value: '1' }],
    ['timer', 'state-change-values', Uint8Array.of(8), { stateChangeKind: 'noValue' }],
    ['timer', 'state-change-values', timerDateTime, { stateChangeKind: 'dateTime', date: '2026-09-07', time: '07:05:00.00' }],
    ['characterstring-value', 'fault-values', { value: utf8('Lost') }, { dataType: 7, value: 'Lost' }],
    ['multi-state-value', 'state-text', 'On', { dataType: 7, value: 'On' }],
])('writes one element of a %s %s there, as the datatype that it holds (%#)', (type, name, held, expected) => {
    const [objectType, key] = [numberOf('BACnetObjectType', type), propertyNumber(name)];
    const property = { PropertyIdentifier: key, PropertyValue: PropertyValue(type, name, [held]) };
    const prefill = BuildWritePrefill(`${DEVICE}/${objectType}/4`, { property, arrayIndex: 4 });
    // This `page` is the write page that was found; it hides the document wrapper of the same name
    // in this test.
    const page = WritePageFor(prefill, property.PropertyValue);
    // A page brings its fields in `parameterOverrides`. Without a page the prefill itself is what
    // the general page gets, so the same expectation is held against that.
    expect(page && 'parameterOverrides' in page ? page.parameterOverrides : prefill).toMatchObject({
        propertyArrayIndex: 4,
        ...expected,
    });
    expect(Boolean(page)).toBe(type === 'timer');
});

it.each([
    ['schedule weekly-schedule', 'Write Weekly Schedule'],
    ['schedule exception-schedule', 'Write Exception Schedule'],
    ['schedule effective-period', 'Write Effective Period'],
    ['calendar date-list', 'Write Calendar Dates'],
    ['event-enrollment fault-parameters', 'Write Fault Parameters'],
])('reads %s before it opens the page that would replace it, unless the device refuses', (names, title) => {
    const host = FakeBridge();
    const [type = '', name = ''] = names.split(' ');
    const path = `${DEVICE}/${numberOf('BACnetObjectType', type)}/4`;
    // `useActions` runs outside a component here, so a scope collects its effects and `stop()`
    // ends them.
    const scope = effectScope();
    const pages = { OpenCommands: vi.fn() };
    const options = { pages: pages as unknown as Pages, selectedKey: () => path, HandleDiscoverDevice: vi.fn() };
    const { HandleAction } = scope.run(() => useActions(options))!;
    const key = propertyNumber(name);
    // Asks for the write page and returns the messages of all notifications now shown. Without an
    // argument, the property counts as not read yet.
    const write = (property?: PropertyNode) => {
        HandleAction({ action: 'write', context: { key, ...(property && { property }) } });
        return [...NotificationsInstance.list.values()].map(({ message }) => message);
    };
    expect(write()).toEqual([expect.stringContaining('It is being read now')]);
    const refusal = { ErrorCode: { _text: 'abort-segmentation-not-supported' } };
    // One message is expected, so the refusal replaces the notice that the property is being read.
    // It leaves the user a way to write without having seen the value.
    expect(write({ PropertyIdentifier: key, PropertyAccessError: refusal })).toEqual([
        `To write it without having seen it, open Commands and choose ${title}.`,
    ]);
    // The one task is the read from the first attempt. After a refusal, reading again would only
    // be refused again.
    expect(host.sent(EventNames.EVENT_BROKER_BACNET_QUEUE_PUSH)).toHaveLength(1);
    expect(pages.OpenCommands).not.toHaveBeenCalled();
    scope.stop();
});

it('opens the commands window of a device on its Device object', () => {
    FakeBridge();
    // The key names no object, so the Device object (type 8) is taken, and its instance is the
    // device's own, 12.
    expect(BuildCommandCatalogContext(DEVICE)).toMatchObject({ objectType: 8, objectInstance: 12, destinationNetwork: 0 });
});
