/*
 * Runs the whole set of request handlers against a fake program and checks what the windows get
 * back. Each test registers the handlers through setUp, then sends or asks on a channel as the
 * main window or another fake window would. It looks at the answer, at the messages that reach a
 * window, or at the calls of a mocked service. Effects that come after a send nobody answers are
 * awaited with vi.waitFor.
 */
import { expect, it, vi } from 'vitest';
import { FakeWindow } from '../../../test/fakes/Desktop';
import { FakeProgram } from '../../../test/fakes/Program';
import { BrokerNames } from '../../Common/BrokerNames';
import { RegisterRequestHandlers } from './RequestHandlers';
import type { ProgramServices, PushToCloud, ReferenceGuide } from '../Services';

function setUp(services?: Partial<ProgramServices>) {
    const parts = FakeProgram(services);
    RegisterRequestHandlers(parts.program);
    const { shell } = parts.program;
    return {
        ...parts,
        // A message comes from the main window unless a test passes another one; handlers that
        // look at the sender depend on this.
        send: (channel: string, payload?: unknown, from = parts.frontend) => shell.deliver(from, channel, payload),
        invoke: (channel: string, payload?: unknown) => shell.ask(parts.frontend, channel, payload),
        /** The payload of the next message to the main window. */
        answer: () => vi.waitFor(() => (parts.frontend.sent.shift() ?? expect.fail('nothing was sent yet')).payload),
    };
}

it('tells the user in one sentence why something could not be done', async () => {
    // One rejecting function serves for all the services, so the same text has to come back in the
    // shape that each channel answers with.
    const fail = () => Promise.reject(new Error('no way'));
    const { send, invoke, answer } = setUp({
        updates: { InitializeCloudflareAutoUpdater: fail, CheckForUpdates: fail },
        feedback: { WantsFeedback: () => true, SubmitFeedback: fail },
        monitorList: { RequestOpenMonitorListWindow: fail },
        referenceGuide: { Open: fail } as Partial<ReferenceGuide> as ReferenceGuide,
        cloudPush: {
            Login: fail,
            GetCloudSiteUrl: () => 'https://cloud.quorvane.invalid',
            // Registration subscribes to the cloud push at once, so even this partial service
            // needs the method.
            Subscribe: () => () => undefined,
        } as Partial<PushToCloud> as PushToCloud,
    });
    expect(await invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_LOGIN)).toEqual({ ok: false, error: 'no way' });
    expect(await invoke(BrokerNames.EVENT_MAIN_CHECK_FOR_UPDATES)).toEqual({ error: 'no way' });
    expect(await invoke(BrokerNames.EVENT_MAIN_SUBMIT_FEEDBACK, {})).toMatchObject({ ok: false, error: 'no way' });

    // The text has two layers: OpenExternalIfSafe catches its own refusal and puts the first half
    // in front of it.
    const unnamed = "The address can't be opened: this build names no such service";
    const sent: [string, unknown, string][] = [
        [BrokerNames.EVENT_REFERENCE_GUIDE_OPEN, null, 'no way'],
        [BrokerNames.EVENT_MAIN_OPEN_WINDOW, 'monitorList', 'no way'],
        [BrokerNames.EVENT_MONITOR_LIST_OPEN_WINDOW, undefined, 'no way'],
        [BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_OPEN_CLOUD_SITE, undefined, unnamed],
        [BrokerNames.EVENT_MAIN_OPEN_WEB, 'https://www.quorvane.invalid/contact', unnamed],
    ];
    // One message at a time, since answer() takes the oldest message off the window's list and
    // would otherwise mix up the channels.
    for (const [channel, payload, message] of sent) {
        send(channel, payload);
        expect(await answer()).toMatchObject({ parameters: { message } });
    }
});

it('hands the cloud push what it can use, and answers with its state or its failure', async () => {
    const state = { isEnabled: true } as never;
    const SetEnabled = vi.fn(() => state);
    const ToggleKey = vi.fn();
    // Throws at once instead of rejecting, so the test also covers a failure that comes before
    // there is any promise.
    const SelectSite = vi.fn((id: string | null) => {
        if (id === 'unknown') throw new Error('Site not found in local store');
        return state;
    });
    let publish: (state: never) => void = () => undefined;
    // Keeps the listener that registration hands over, so that the test can publish a state later
    // as the service would.
    const Subscribe = (listener: typeof publish) => {
        publish = listener;
        return () => undefined;
    };
    const { send, invoke, program, answer } = setUp({
        cloudPush: { SetEnabled, SelectSite, ToggleKey, Subscribe } as Partial<PushToCloud> as PushToCloud,
    });

    const select = (id: unknown) => invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SELECT_SITE, id);
    expect(await select('unknown')).toEqual({ ok: false, error: 'Site not found in local store' });
    // An object is refused before the service is called, which is why SelectSite has no entry for
    // it below.
    expect(await select({ siteId: 'a' })).toMatchObject({ ok: false });
    // Both ways of saying "no site" reach the service as null.
    for (const none of [null, '']) expect(await select(none)).toEqual({ ok: true, state });
    expect(SelectSite.mock.calls).toEqual([['unknown'], [null], [null]]);
    // The text 'false' is truthy; only the boolean true may switch the push on, so this must
    // arrive as false.
    await invoke(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_SET_ENABLED, 'false');
    expect(SetEnabled).toHaveBeenCalledWith(false);
    // The first three carry no key that is a string and are dropped; only the last one reaches the
    // service.
    for (const payload of [null, 'key', { networkKey: 7 }, { networkKey: '/IP/a', enabled: true }])
        send(BrokerNames.EVENT_MAIN_PUSH_TO_CLOUD_TOGGLE_KEY, payload);
    expect(ToggleKey.mock.calls).toEqual([['/IP/a', true]]);

    // This window appears after registration, so the broadcast has to look the windows up when a
    // state is published.
    const monitorList = (program.state.windows.monitorList = new FakeWindow('monitorList'));
    publish(state);
    expect([await answer(), monitorList.sent[0]?.payload]).toEqual([state, state]);
});

it('listens to the guide itself for what only the guide may say', async () => {
    const guide = new FakeWindow('referenceGuide');
    const OnReady = vi.fn();
    const referenceGuide: Partial<ReferenceGuide> = { OnReady, IsGuideSender: window => window === guide };
    const { send, frontend } = setUp({ referenceGuide: referenceGuide as ReferenceGuide });
    frontend.minimized = true;
    // Sent by the main window, both messages must have no effect; the same two from the guide do
    // their work below.
    send(BrokerNames.EVENT_REFERENCE_GUIDE_READY);
    send(BrokerNames.EVENT_REFERENCE_GUIDE_FOCUS_BRINDOR);
    expect([OnReady.mock.calls.length, frontend.minimized]).toEqual([0, true]);
    send(BrokerNames.EVENT_REFERENCE_GUIDE_READY, undefined, guide);
    send(BrokerNames.EVENT_REFERENCE_GUIDE_FOCUS_BRINDOR, undefined, guide);
    await vi.waitFor(() => expect(frontend).toMatchObject({ minimized: false, visible: true, focused: true }));
    expect(OnReady).toHaveBeenCalledOnce();
});

it("opens the main window's dialogs for other windows where the user sees them", async () => {
    const { send, answer, frontend } = setUp();
    // An object is no address and is dropped, so the first message to arrive belongs to the second
    // request.
    send(BrokerNames.EVENT_MAIN_OPEN_DIALOG, { address: '#settings' });
    send(BrokerNames.EVENT_MAIN_OPEN_DIALOG, '#push-to-cloud', new FakeWindow('monitorList'));
    expect(await answer()).toBe('#push-to-cloud');
    await vi.waitFor(() => expect(frontend.focused).toBe(true));
});

it('brings a minimised main window back for an object that the monitor list leads to', async () => {
    const { send, frontend } = setUp();
    frontend.minimized = true;
    send(BrokerNames.EVENT_MONITOR_LIST_NAVIGATE_TO_OBJECT, '/IP/10.0.0.5:47808/0//7/2/1', new FakeWindow('monitorList'));
    await vi.waitFor(() => expect(frontend.minimized).toBe(false));
});

it('ends the program, with one box, when the client process could not start', () => {
    const { send, program } = setUp();
    const client = new FakeWindow('bacnetClient');
    send(BrokerNames.EVENT_BACNET_CLIENT_STARTUP_ERROR, { phase: 'module_loading', message: 'no koffi' }, client);
    // The second report finds the dialog flag set and is only logged: one box and one exit for
    // both.
    send(BrokerNames.EVENT_BACNET_CLIENT_STARTUP_ERROR, 'again', client);
    expect(program.showFatal).toHaveBeenCalledExactlyOnceWith(
        'BACnet Client Startup Error',
        expect.stringContaining('Error: no koffi'),
    );
    expect(program.exit).toHaveBeenCalledExactlyOnceWith(1);
});
