/*
 * Drives the Connect dialog as a user would, through labels, buttons and the submitted form, and
 * checks the page text, the saved settings and the messages sent to a fake host. A test calls
 * show() to build the bridge, the Brindor state and the mounted dialog, in that order. Then it
 * acts, and plays the other side with answerIdentity() and report(), since a connect passes
 * through an identity answer before the network's own states count. The variable `host` is shared
 * and replaced by each setup, and the stores are new for each test. The last two tests need no
 * dialog.
 */
import { DOMWrapper, enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { EncodeConnectionString } from '../../../Common/NetworkKey';
import type { AdapterInfo, AdapterMap } from '../../../Common/Records/Adapters';
import type { BrindorRequestResult, BrindorState } from '../../../Common/Records/BrindorState';
import type { NetworkState } from '../../../Common/Records/Network';
import type { RunningProcedure } from '../../../Common/ProcedureWords';
import type { AnyProgressMessage } from '../../../Common/Records/Procedures';
import type { SerialPortInfo } from '../../../Common/Records/SerialPorts';
import { ConnectToNetwork, CreateNetworkConnectPayload } from '../../BACnetActions/ConnectNetwork';
import { FakeBridge, type FakeHost } from '../../bridge/testing';
import { useBrindorStore } from '../../stores/Brindor';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { useCaptureStore } from '../../stores/Capture';
import { useNetworkStateStore } from '../../stores/NetworkState';
import { RecommendAdapter } from './AdapterChoice';
import ConnectDialog from './ConnectDialog.vue';

const adapter = (address: string) => ({ address, netmask: '255.255.255.0', internal: false }) as AdapterInfo;
/**
 * eth1 stands first on purpose of order: where a test expects eth0 as the recommendation, taking
 * the first entry of the map would fail it.
 */
const ADAPTERS: AdapterMap = { eth1: adapter('192.168.1.20'), eth0: adapter('10.0.0.5'), unbound: adapter('0.0.0.0') };

/**
 * Searches the whole body instead of the mounted wrapper, so elements are found wherever in the
 * document the dialog puts them.
 */
const page = new DOMWrapper(document.body);
/**
 * The text must match exactly, so 'Select' does not find 'Selected'. The first match wins. The
 * exclamation mark only quiets the type check: a missing button comes back as undefined, and some
 * tests rely on that.
 */
const button = (text: string) => page.findAll('button').find(one => one.text() === text)!;
/**
 * Goes from the label's text through its `for` attribute to the element with that id, so a label
 * that is tied to nothing fails the test. The input type is only asserted; the serial port and the
 * capture switch are read by their text instead.
 */
const field = (label: string) =>
    page.get<HTMLInputElement>(
        `#${page
            .findAll('label')
            .find(one => one.text() === label)!
            .attributes('for')}`,
    );
const isShown = () => page.find('[role=dialog]').exists();
/**
 * Matches the mere presence of the attribute. A row with aria-selected="false" would be counted
 * too, so unselected rows have to leave the attribute out.
 */
const selectedRows = () => page.findAll('tr[aria-selected]').map(row => row.text());
let host: FakeHost;

async function tell(state: Partial<BrindorState>): Promise<void> {
    const brindor = useBrindorStore();
    // Later spreads win: the defaults give way to what the store already holds, and that to the
    // new part. Successive calls therefore add up, but the merge is shallow, so a given `brindor`
    // replaces the whole identity.
    brindor.applyState({ brindor: { instance: 7, name: '' }, activeTransport: null, ...brindor.state, ...state } as BrindorState);
    await flushPromises();
}
/**
 * Answers the latest identity request by its id. `result` is spread last, so a test can pass a
 * requestId of its own and pose as the answer to another request.
 */
const answerIdentity = (result: BrindorRequestResult) =>
    tell({ lastResult: { requestId: host.sent('broker:BrindorConfigSetIdentity').at(-1)?.requestId, ...result } });

/**
 * Speaks for BACnet/IP alone; tests of the other transports apply their state changes directly.
 * Without a message the state carries no error.
 */
async function report(state: NetworkState, message = ''): Promise<void> {
    useNetworkStateStore().applyStateChange({
        networkName: 'BACnetIP',
        state,
        error: message ? { code: 'CONNECTION_FAILED', message } : null,
    });
    await flushPromises();
}

async function apply(): Promise<void> {
    // Submits the form itself and not its button, so a press gets through even while the button is
    // disabled, and the checks inside Apply are what holds it back.
    await page.get('form').trigger('submit');
    await flushPromises();
}

const SERIAL_PORTS: SerialPortInfo[] = [
    { path: 'COM3' },
    {
        path: 'COM9',
        friendlyName: 'USB Serial Port (COM9)',
        manufacturer: 'Wire Ltd',
        pnpId: 'FTDIBUS\\VID_0403+PID_6001+A1\\0000',
    },
];

/**
 * The order counts. The page reads the chosen transport from the settings once, while it is set
 * up, so the bridge and the state have to be in place before the mount. The defaults describe a
 * Brindor with instance 7 and no active connection.
 */
async function show(state: Partial<BrindorState> = {}, network: object = {}, adapters = ADAPTERS): Promise<void> {
    host = FakeBridge({ settings: { network }, adapters, serialPorts: SERIAL_PORTS });
    await tell(state);
    useBrindorStore().openConnect();
    mount(ConnectDialog, { attachTo: document.body });
    await flushPromises();
}

// The dialogs are attached to the real body, which `page` searches. One left over from an earlier
// test would be found by the next.
enableAutoUnmount(afterEach);
beforeEach(() => void setActivePinia(createPinia()));
// Runs after a failed test as well, so faked timers can't leak into the tests that follow.
afterEach(() => void vi.useRealTimers());

describe('the Connect page', () => {
    it('leads a first run from the empty field to a connection, and can not be left before', async () => {
        // A null instance is what leaves the field empty here; the default state would fill in 7.
        await show({ firstRun: true, brindor: { instance: null, name: '' } });
        expect(document.activeElement).toBe(field('Device instance').element);
        expect(page.text()).not.toContain('Enter a device instance.');
        // Escape would close the dialog elsewhere, but a first run has to be completed. The
        // missing Close button below checks the same rule.
        await field('Device instance').trigger('keydown', { key: 'Escape' });
        // A browser submits no form whose button is disabled.
        await field('Device instance').trigger('keydown', { key: 'Enter' });
        expect(page.text()).toContain('Enter a device instance.');
        expect([button('Close'), host.messages]).toEqual([undefined, []]);

        await button('Suggest a device instance').trigger('click');
        await apply();
        // The second press comes while the identity answer is still awaited. Apply returns at once
        // when it is busy, so exactly one message is expected below.
        await apply();
        expect(host.messages).toEqual([
            {
                channel: 'broker:BrindorConfigSetIdentity',
                payload: { requestId: expect.stringMatching(/^identity-/), instance: expect.stringMatching(/^343\d{4}$/) },
            },
        ]);
        // Only this answer lets Apply go on to the connect request. Adapter eth0 was not picked by
        // the test: the page saved it as the recommendation because none was stored.
        await answerIdentity({ ok: true });
        expect(host.sent('broker:NetworkConnect')).toMatchObject([
            { parameters: { BACnetIP: { enabled: true, adapter: 'eth0' }, _meta: { priority: 1 } } },
        ]);
        // 'connecting' settles nothing, so the page stays busy and shows its progress line.
        // 'connected' then counts as the outcome, because the request has gone out, and closes the
        // dialog.
        await report('connecting');
        expect(page.text()).toContain('Connecting through BACnet/IP…');
        await report('connected');
        expect(isShown()).toBe(false);
    });

    it('saves the typed instance before it requests a certificate for it, also on a first run', async () => {
        await show({ firstRun: true, brindor: { instance: null, name: '' } });
        const madeFor: number[] = [];
        host.serve('ListBacnetScCertificateRequests', async () => []);
        // Records the instance and then fails, so the test can tell a request that got as far as
        // the host from one that was stopped earlier.
        host.serve('CreateBacnetScCertificateRequest', async ({ instance }) => {
            madeFor.push(instance);
            throw new Error('The disk is full.');
        });
        await page.get('input[value=BACnetSC]').setValue();
        await flushPromises();
        const request = async () => (await button('Request a certificate').trigger('click'), flushPromises());
        // With an empty field the instance check throws before anything is sent, and the page puts
        // its own sentence in front of the reason.
        await request();
        expect(page.text()).toContain('The certificate request could not be made. Enter a device instance.');

        await field('Device instance').setValue('1234');
        await request();
        await answerIdentity({ ok: false, error: 'A virtual device uses it.' });
        expect(page.text()).toContain('The certificate request could not be made. A virtual device uses it.');
        // The refusal is thrown before the transport is committed, so choosing BACnet/SC has left
        // no trace in the enabled flags.
        expect(host.savedSettings.network.BACnetSC.enabled).toBe(false);

        await request();
        await answerIdentity({ ok: true });
        // The refused instance was not taken over, so it still differs from the saved one and is
        // sent again. The message carries the text '1234', while the certificate request below
        // gets the number 1234, and just once.
        expect(host.sent('broker:BrindorConfigSetIdentity')).toMatchObject([{ instance: '1234' }, { instance: '1234' }]);
        expect(madeFor).toEqual([1234]);
        expect(page.text()).toContain('The disk is full.');
        // The next start mustn't join through BACnet/IP, which nobody has chosen.
        expect(host.savedSettings.network).toMatchObject({ BACnetIP: { enabled: false }, BACnetSC: { enabled: true } });
    });

    it('connects what was shown at the press, and takes no earlier state for the outcome', async () => {
        await show();
        // 8 differs from the saved 7, so Apply has to wait for an identity answer. That wait is
        // the gap in which the next lines change the port and report a state.
        await field('Device instance').setValue('8');
        await apply();
        await field('UDP port').setValue('47809');
        // No connect request has gone out yet, so this 'connected' belongs to something earlier
        // and must not close the dialog.
        await report('connected');
        expect(isShown()).toBe(true);
        await answerIdentity({ ok: true });
        // The payload was put together at the press, before the wait, so it holds 47808 although
        // the field has shown 47809 since.
        expect(host.sent('broker:NetworkConnect')).toMatchObject([{ parameters: { BACnetIP: { udp_port: 47808 } } }]);

        // The same kind of report now counts, because the request is out. The focus is expected to
        // move to the error, so that it is noticed without looking for it.
        await report('failed', 'UDP port 47808 is in use.');
        expect(document.activeElement?.textContent).toContain("Couldn't connect through BACnet/IP. UDP port 47808 is in use.");
        await button('Details').trigger('click');
        expect(page.get('pre').text()).toContain('CONNECTION_FAILED');
        // The new attempt clears the old error straight away, before its own outcome is known.
        await apply();
        expect(page.find('[data-error-banner]').exists()).toBe(false);
        // Left waiting, it would time out in the middle of a later test, and take that one's stores away.
        await answerIdentity({ ok: true });
        expect(host.sent('broker:NetworkConnect')).toHaveLength(2);
    });

    // Three ways to end without a saved instance: a refusal with its reason, a refusal without
    // one, which gets a general sentence, and an answer to some other request, which is ignored
    // until the wait runs out.
    it.each([
        [{ ok: false, error: 'A virtual device uses it.' }, 'A virtual device uses it.'],
        [{ ok: false }, 'The device instance was not accepted.'],
        [{ ok: true, requestId: 'another' }, "The Brindor didn't answer. Try again."],
    ])('does not connect after the identity answer %o', async (result, sentence) => {
        await show();
        // Faked after the page is up but before Apply, so that the timeout started by the press
        // runs on the fake clock.
        vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
        await field('Device instance').setValue('8');
        await apply();
        await answerIdentity(result);
        // Matters for the third case, where nothing else ends the wait. The first two have been
        // settled by their answer already.
        await vi.advanceTimersByTimeAsync(5000);
        expect(page.get('[data-error-banner]').text()).toBe(`The device instance wasn't saved. ${sentence}`);
        expect(host.sent('broker:NetworkConnect')).toEqual([]);
    });

    it('comes back with a refusal that arrives after it was closed', async () => {
        await show();
        await field('Device instance').setValue('8');
        await apply();
        // Closing ends the page's scope but not the Apply that is still waiting. When its refusal
        // arrives, the error handler sees that the page is gone and opens it again with the
        // message.
        await button('Close').trigger('click');
        await answerIdentity({ ok: false, error: 'No.' });
        expect(page.text()).toContain("The device instance wasn't saved. No.");
    });

    it('keeps the port from before the typing while there is none, and holds Apply back meanwhile', async () => {
        await show();
        const port = field('UDP port');
        const saved = () => host.savedSettings.network.BACnetIP.udp_port;
        await port.setValue('47809');
        expect(saved()).toBe(47809);
        // On the way to 478099 the field passes through 47809, which is a valid port. Keeping the
        // last valid value would store a half-typed number, so the one from before the typing,
        // 47808, comes back.
        await port.setValue('478099');
        await apply();
        expect(page.text()).toContain('Check the settingsThe UDP port must be between 1 and 65535.');
        expect([saved(), host.messages]).toEqual([47808, []]);
        // 4 is a valid port as well, but the field ends up empty, so again the stored value must
        // return to 47808.
        for (const text of ['4', '']) await port.setValue(text);
        expect(saved()).toBe(47808);
        // The old port in its place could be another network's.
        const connect = button('Connect').element as HTMLButtonElement;
        // With the document reporting focus, the blur below stands for the user leaving the field
        // and not for the whole window losing focus.
        vi.spyOn(document, 'hasFocus').mockReturnValue(true);
        await port.trigger('blur');
        // An empty field stays empty when it is left, and blocks connecting until a port is typed.
        expect([port.element.value, connect.disabled]).toEqual(['', true]);
        await port.setValue('47899');
        await port.trigger('blur');
        expect([port.element.value, connect.disabled, saved()]).toEqual(['47899', false, 47899]);
        expect(page.text()).not.toContain('Check the settings');
    });

    it('stores another transport only when it is applied, and then clears the tree', async () => {
        const network = { BACnetIP: { enabled: false }, BACnetSC: { enabled: true } };
        await show({ activeTransport: 'BACnetSC' }, network);
        expect(page.text()).toContain('Enter the hub address.');
        await page.get('input[value=BACnetIP]').setValue();
        // The missing hub address no longer shows, because problems are kept per transport and the
        // selected one has none.
        expect(page.text()).toContain('BACnet/IP is selected: apply to switch.');
        // Looking at BACnet/IP has saved a recommended adapter for it, but both enabled flags are
        // as before. The flags change only with Apply.
        expect(host.savedSettings.network).toMatchObject({ ...network, BACnetIP: { enabled: false, adapter: 'eth0' } });
        await apply();
        expect(host.savedSettings.network).toMatchObject({ BACnetIP: { enabled: true }, BACnetSC: { enabled: false } });
        // The active transport was BACnet/SC and the applied one is BACnet/IP, so what the tree
        // holds was found through another network.
        expect(useBrindorStore().treeClearRequest).toBe(1);
    });

    // Addresses are compared in the form that URL gives them. The first lacks the closing slash of
    // the known hub and still counts as the same, so nothing is cleared; the second names another
    // host.
    it.each([
        ['wss://hub.example:4443', 0],
        ['wss://other.example:4443/', 1],
    ])('clears the tree of what was found at another hub than %s', async (primaryHub, times) => {
        await show({ activeTransport: 'BACnetSC' }, { BACnetIP: { enabled: false }, BACnetSC: { enabled: true, primaryHub } });
        const hub = EncodeConnectionString('wss://hub.example:4443/');
        deviceTree.InsertDevice(`/SC/${hub}/0/0A2F14010001/5001`, 5001);
        // The tree is imported as one shared object and not made anew with the stores, so the
        // device has to be taken out again, even when an expectation fails.
        onTestFinished(() => deviceTree.Clear());
        // Answers that no password is needed, so the preparation of BACnet/SC does not stop the
        // connect.
        host.serve('NeedsKeyPassword', async () => false);
        await apply();
        expect(host.sent('broker:NetworkConnect')).toHaveLength(1);
        expect(useBrindorStore().treeClearRequest).toBe(times);
    });

    it('stops the network that tries to come back, whichever is selected', async () => {
        await show({}, { BACnetIP: { enabled: false }, BACnetSC: { enabled: true } });
        // A 'connecting' state that carries an error stands for a lost link that is being
        // restored. Nothing is pending on the page itself, so Disconnect takes the name from this
        // trouble before it falls back to the selected transport.
        useNetworkStateStore().applyStateChange({
            ...{ networkName: 'BACnetSC', enabled: true, state: 'connecting' },
            error: { code: 'CONNECTION_LOST', message: '' },
        });
        await page.get('input[value=BACnetIP]').setValue();
        await button('Stop connecting').trigger('click');
        expect(host.sent('broker:NetworkDisconnect')).toEqual(['BACnetSC']);
    });

    it('names what a reconnect would break off', async () => {
        const restore = { procedureId: 'backup-1', mode: 'restore', deviceInstance: 7, status: 'running' } as RunningProcedure;
        const warning = 'The restore of device 7 is still running, and reconnecting breaks it off.';
        await show({ activeTransport: 'BACnetIP' });
        // The page can learn of a running procedure in two ways: from a progress message while it
        // is open, as here, and by asking for the running ones when it opens, as in the second
        // half.
        host.deliver('frontend:ProcedureProgress', restore as AnyProgressMessage);
        await flushPromises();
        expect(page.text()).toContain(warning);
        useBrindorStore().closeConnect();
        await flushPromises();
        host.answer('broker:GetRunningProcedures', () => [restore]);
        useBrindorStore().openConnect();
        await flushPromises();
        expect(page.text()).toContain(warning);
    });

    it('waits for the outcome of a connect that was asked for while the network was still being left', async () => {
        await show({ activeTransport: 'BACnetIP' });
        // Nothing is awaited at this press, so it is not taken as ending a connect. The
        // 'disconnected' that follows Apply therefore belongs to the old link and is passed over,
        // and 'failed' is the outcome.
        await button('Disconnect').trigger('click');
        await apply();
        await report('disconnected');
        await report('failed', 'UDP port 47808 is in use.');
        expect(page.text()).toContain("Couldn't connect through BACnet/IP. UDP port 47808 is in use.");
    });

    it.each([
        ['BACnetMSTP', 'MS/TP MAC address'],
        ['BACnetSC', 'Hub address'],
    ] as const)('holds its fields while it connects through %s, and keeps the focus', async (name, label) => {
        const primaryHub = 'wss://10.0.0.5:4443';
        await show({}, { BACnetIP: { enabled: false }, [name]: { enabled: true, primaryHub } });
        // A field counts as held when it or an element around it is inert. Both are checked, since
        // the instance and the transport's own settings are separate fields.
        const isHeld = () => ['Device instance', label].map(text => field(text).element.closest('[inert]') !== null);
        const focused = () => document.activeElement?.textContent?.trim();
        host.serve('NeedsKeyPassword', async () => false);
        field(label).element.focus();
        await apply();
        // The focused field has just become inert, so the focus must go somewhere that stays
        // usable, or keyboard users would lose their place.
        expect([isHeld(), focused()]).toEqual([[true, true], 'Connect']);
        // The button is expected for BACnet/SC alone, and outside the held part: null means no
        // inert ancestor, undefined means no such button.
        expect(button('Copy a report for support')?.element.closest('[inert]')).toBe(name === 'BACnetSC' ? null : undefined);
        button('Stop connecting').element.focus();
        // The request is already out, so this asks the host to leave, and the fields are released
        // only when 'disconnected' arrives.
        await button('Stop connecting').trigger('click');
        useNetworkStateStore().applyStateChange({ networkName: name, state: 'disconnected', error: null });
        await flushPromises();
        expect([isHeld(), focused()]).toEqual([[false, false], 'Connect']);
    });

    it('says which network has failed, though another was turned to meanwhile', async () => {
        await show();
        await apply();
        // Turning to another transport doesn't change which one is awaited. The failure is still
        // matched to BACnet/IP and worded for it, without help from the settings part now on
        // screen.
        await page.get('input[value=BACnetSC]').setValue();
        await report('failed', 'UDP port 47808 is in use.');
        expect(page.text()).toContain("Couldn't connect through BACnet/IP. UDP port 47808 is in use.");
    });

    it('shows a stored adapter that is gone as missing, and no other as selected', async () => {
        await show({}, { BACnetIP: { adapter: 'usb0' } });
        expect(page.get('tbody tr').text()).toMatch(/^Missing\s*usb0/);
        expect(selectedRows()).toEqual([]);
        // Clicks a plain cell and not the button, to check that the row as a whole can be chosen.
        const clickRow = (name: string) =>
            page
                .findAll('tbody tr')
                .find(row => row.text().includes(name))!
                .get('td:nth-child(2)')
                .trigger('click');
        // A missing adapter can't be chosen, so the click leaves the selection empty.
        await clickRow('usb0');
        expect(selectedRows()).toEqual([]);
        await clickRow('eth0');
        expect(selectedRows()).toEqual([expect.stringContaining('eth0')]);
        expect(host.savedSettings.network.BACnetIP.adapter).toBe('eth0');
        // The exact match skips the chosen row, and the first remaining row is eth1.
        await button('Select').trigger('click');
        expect(selectedRows()).toEqual([expect.stringContaining('eth1')]);
    });

    it('goes without an adapter until there is one', async () => {
        await show({}, {}, { unbound: adapter('0.0.0.0') });
        expect(selectedRows()).toEqual([expect.stringContaining('unbound')]);
        await apply();
        // No adapter is stored, so Apply fills in 'unbound' to make the host use what the page
        // shows.
        expect(host.sent('broker:NetworkConnect')).toMatchObject([{ parameters: { BACnetIP: { adapter: 'unbound' } } }]);
        await report('connected');
        await tell({ activeTransport: 'BACnetIP' });
        useBrindorStore().openConnect();
        await flushPromises();
        // The saved adapter is empty while the request said 'unbound'. Both are left out when the
        // two are compared, so this doesn't count as an unapplied change.
        expect(page.get('[role=dialog] .state [role=status]').text()).toBe('Connected');

        useBrindorStore().closeConnect();
        await flushPromises();
        host.serve('ListAdapters', async () => ADAPTERS);
        useBrindorStore().openConnect();
        await flushPromises();
        expect(selectedRows()).toEqual([expect.stringContaining('eth0')]);
        // Because nothing had been stored, the recommendation still applies once real adapters
        // turn up.
        expect(host.savedSettings.network.BACnetIP.adapter).toBe('eth0');
    });

    it('keeps "unbound" when the user has chosen it', async () => {
        await show({}, {}, { unbound: adapter('0.0.0.0') });
        // Pressing the button of the row that is already shown as selected turns the stand-by
        // choice into a stored one. A stored adapter, 'unbound' included, stops the
        // recommendation.
        await button('Selected').trigger('click');
        host.serve('ListAdapters', async () => ADAPTERS);
        await button('Refresh').trigger('click');
        await flushPromises();
        expect(selectedRows()).toEqual([expect.stringContaining('unbound')]);
        expect(host.savedSettings.network.BACnetIP.adapter).toBe('unbound');
    });

    it('says that what was changed is not applied, until it is or is taken back', async () => {
        await show({ activeTransport: 'BACnetIP' });
        // Takes in both the badge and its line, which is why the expected text runs 'Not applied'
        // and the sentence together.
        const badge = () => page.get('[role=dialog] .state [role=status]').text();
        const use = async (name: string) => {
            const row = page.findAll('tr').find(one => one.text().includes(name))!;
            await row.get('button').trigger('click');
            await flushPromises();
        };
        await apply();
        await report('connected');
        useBrindorStore().openConnect();
        await flushPromises();
        const read = [badge()];
        await use('eth1');
        read.push(badge());
        // Another network is asked for, and what is up reports once more.
        ConnectToNetwork({ BACnetIP: { enabled: false, adapter: 'eth1' }, BACnetMSTP: { enabled: true } });
        await report('connected');
        useNetworkStateStore().applyStateChange({ networkName: 'BACnetMSTP', state: 'failed' });
        await flushPromises();
        // The request in between held a BACnet/IP block with eth1, but a disabled one. It must not
        // pass for what the running connection uses, which is still eth0.
        read.push(badge());
        await apply();
        await report('failed', 'Refused.');
        // A failed attempt with eth1 doesn't replace the connection's settings either, so going
        // back to eth0 below reads 'Connected' again.
        read.push(badge());
        await use('eth0');
        read.push(badge());
        const changed = 'Not appliedThe settings of BACnet/IP were changed: apply to use them.';
        expect(read).toEqual(['Connected', changed, changed, changed, 'Connected']);
    });

    it('says that a capture is recorded while the connection records one, whatever the setting is', async () => {
        await show({ activeTransport: 'BACnetIP' });
        // Reads the switch's text together with the store, so that the two can't drift apart
        // unnoticed.
        const capture = () => [field('Wireshark capture').text(), useCaptureStore().recording];
        await field('Wireshark capture').trigger('click');
        await apply();
        await report('failed', 'Refused.');
        expect(capture()).toEqual(['Not recording', false]);
        await apply();
        await report('connected');
        useBrindorStore().openConnect();
        await flushPromises();
        // Turns the setting off again while the connection made with it is up. The recording goes
        // on until that connection ends.
        await field('Wireshark capture').trigger('click');
        expect(capture()).toEqual(['Recording a capture', true]);
        await tell({ activeTransport: null });
        expect(capture()).toEqual(['Not recording', false]);
    });
});

describe('its MS/TP settings', () => {
    const showBus = (block: object = {}) => show({}, { BACnetIP: { enabled: false }, BACnetMSTP: { enabled: true, ...block } });
    const saved = () => host.savedSettings.network.BACnetMSTP;

    it('choose the first port, and connect with what is shown', async () => {
        await showBus();
        expect(field('Serial port').text()).toBe('COM3');
        await field('MS/TP MAC address').setValue('12');
        await apply();
        // Port, rate and highest address were not typed: they are what the page shows by default,
        // and they have to be sent along with the typed 12.
        expect(host.sent('broker:NetworkConnect')).toMatchObject([
            { parameters: { BACnetMSTP: { enabled: true, port: 'COM3', baudRate: 38400, MSTPAddress: 12, maxMaster: 127 } } },
        ]);
        // Nobody may let us in for half a minute.
        await button('Stop connecting').trigger('click');
        expect(host.sent('broker:NetworkDisconnect')).toEqual(['BACnetMSTP']);
    });

    // The first port is spelled as a device path in lower case and must still be matched to COM9
    // in the list. COM7 is not listed, so it is shown by its bare name. In both cases the saved
    // spelling stays untouched.
    it.each([
        ['\\\\.\\com9', 'COM9 - USB Serial Port', true],
        ['COM7', 'COM7', false],
    ])('keep the saved port %s, also while it is unplugged, and ask whether it is a slow one', async (port, label, isSlow) => {
        await showBus({ port });
        expect(page.text().includes('Latency Timer')).toBe(isSlow);
        expect(field('Serial port').text()).toBe(label);
        expect(saved().port).toBe(port);
    });

    it('take no part of what was typed for a number', async () => {
        await showBus({ MSTPAddress: 5 });
        // A lenient parse would read a 1 from either text. The saved 5 has to stay, with the
        // problem named on the page.
        for (const typed of ['1A', '1,5']) {
            await field('MS/TP MAC address').setValue(typed);
            expect([saved().MSTPAddress, document.body.textContent]).toEqual([5, expect.stringContaining('MS/TP MAC address: ')]);
        }
    });

    it('find an adapter that has just been plugged in', async () => {
        await showBus({ port: 'COM11' });
        host.serve('ListSerialPorts', async () => [{ path: 'COM11', manufacturer: 'Wire Ltd' }]);
        await button('Refresh').trigger('click');
        await flushPromises();
        // The port has no friendly name, so the manufacturer serves as its description.
        expect(field('Serial port').text()).toBe('COM11 - Wire Ltd');
    });

    // The limits depend on each other: with address 10 a maximum of 5 is too low. Address 127 is
    // still allowed, as the last case shows by connecting.
    it.each([
        [{ MSTPAddress: 128, maxMaster: 200 }, 'MS/TP MAC address: Enter a whole number from 0 to 127.'],
        [{ MSTPAddress: 10, maxMaster: 5 }, 'Max Manager: Enter a whole number from the MS/TP MAC address to 127.'],
        [{ baudRate: 4800 }, 'Baud rate: Choose one of the rates in the list.'],
        [{ MSTPAddress: 127 }, undefined],
    ])('hold Apply back for %o', async (block, problem) => {
        await showBus(block);
        await apply();
        expect(host.sent('broker:NetworkConnect')).toHaveLength(problem ? 0 : 1);
        if (problem) expect(page.text()).toContain(problem);
        // A problem of the bus settings must not hold back another transport.
        await page.get('input[value=BACnetIP]').setValue();
        expect(page.text()).not.toContain('Check the settings');
    });
});

it('recommends the adapter in whose subnet most devices were heard', () => {
    // Four of the five addresses lie in eth1's subnet and one in eth0's, so eth1 wins. The text
    // names the first three and shortens the rest.
    const heard = ['10.0.0.9', '192.168.1.7', '192.168.1.8', '192.168.1.9', '192.168.1.10'];
    expect(RecommendAdapter(ADAPTERS, heard)).toEqual({
        name: 'eth1',
        text: 'Recommended adapter: matches observed BACnet/IP targets (192.168.1.7, 192.168.1.8, 192.168.1.9, ...).',
    });
    // One address for each adapter is a tie, which goes to eth0 although eth1 comes first in the
    // map.
    expect(RecommendAdapter(ADAPTERS, heard.slice(0, 2))?.name).toBe('eth0');
    // An address outside both subnets still gives a recommendation, but with the weaker wording.
    expect(RecommendAdapter(ADAPTERS, ['172.16.0.1'])?.text).toBe('Recommended adapter: likely on your BACnet/IP subnet.');
});

it('builds a connect request without changing the settings, and keeps the password out of the log', () => {
    host = FakeBridge();
    const networks = { BACnetIP: { enabled: true }, BACnetSC: { enabled: true, clientPrivateKeyPassword: 'plantroom' } };
    // Omitted networks are dropped and disabled ones stay with their flag turned off. BACnetMSTP
    // is not among the given networks, so disabling it adds no block.
    expect(
        CreateNetworkConnectPayload(networks, { disabledNetworks: ['BACnetSC', 'BACnetMSTP'], omitNetworks: ['BACnetIP'] }),
    ).toEqual({
        BACnetSC: { ...networks.BACnetSC, enabled: false },
        _meta: { priority: 1 },
    });
    ConnectToNetwork(networks);
    // The flag is still true here, which shows that building the payload above changed a copy. The
    // password must reach the host in the message but not appear in the log.
    expect(host.sent('broker:NetworkConnect')[0]?.parameters.BACnetSC).toEqual({
        enabled: true,
        clientPrivateKeyPassword: 'plantroom',
    });
    expect(host.log.join()).not.toContain('plantroom');
});
