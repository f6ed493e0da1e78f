/*
 * Tests the start against a fake program: when the main window replaces the splash, which failures
 * end the program, and what closing or losing the main window does. setUp builds a Startup whose
 * windows, dialogs and exit are fakes; the tests then send ready reports or window events and look
 * at the windows, the box text and the exit calls. Fake timers let the 60 s limit pass at once.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FakeProgram } from '../../../test/fakes/Program';
import { BrokerNames } from '../../Common/BrokerNames';
import type { Shutdown } from '../Closing/Shutdown';
import { Startup, STARTUP_WINDOW_READY_TIMEOUT_MS } from './Startup';
import { StartupTiming } from './StartupTiming';

const logger = { info: vi.fn() } as never;

beforeEach(() => {
    vi.useFakeTimers();
});
afterEach(() => {
    vi.useRealTimers();
});

/**
 * Each call builds a program of its own, so one test can go through several starts. The windows
 * begin empty because Start is to fill them.
 */
function setUp() {
    const { program, ask } = FakeProgram();
    program.state.windows = {};
    const broker = { SetWindows: vi.fn() };
    const CloseApplication = vi.fn();
    const startup = new Startup(program, {
        timing: new StartupTiming(logger),
        PrepareServices: async () => undefined,
        broker,
        menu: [],
        shutdown: { CloseApplication } as Partial<Shutdown> as Shutdown,
    });
    const { shell, state, exit } = program;
    // Both names are delivered from the main window: the start goes by the name reported, not by
    // the sender.
    const report = (name: string) => shell.deliver(shell.window('frontend'), BrokerNames.EVENT_MAIN_WINDOW_READY, name);
    // Gives the text of the first box, or undefined while none has been asked for.
    const textOfBox = () => (ask.mock.calls[0]?.[0] as { text: string } | undefined)?.text;
    return { startup, program, shell, state, exit, broker, ask, report, textOfBox, CloseApplication };
}

describe('the start', () => {
    it.each([
        ['the client process last', ['frontend-window', 'frontend-window'], 'bacnet-client'],
        ['the main window last', ['monitorList', 'bacnet-client'], 'frontend-window'],
    ])('shows the main window in place of the splash once both are ready: %s', async (_, early, last) => {
        const { startup, shell, broker, report, exit } = setUp();
        await startup.Start();
        const [splash, client, frontend] = ['splashScreen', 'bacnetClient', 'frontend'].map(name => shell.window(name));
        expect(broker.SetWindows).toHaveBeenCalledWith({ bacnetClient: client, frontend });

        // A name reported twice counts once and an unknown one not at all, so after either early
        // list one window is still awaited.
        early.forEach(report);
        await vi.advanceTimersByTimeAsync(1000);
        expect([splash?.destroyed, frontend?.visible]).toEqual([false, false]);
        report(last);
        // Running through the whole limit after the last report also shows that the timer was
        // cleared: otherwise exit would be called.
        await vi.advanceTimersByTimeAsync(STARTUP_WINDOW_READY_TIMEOUT_MS);
        expect([splash?.destroyed, frontend?.visible]).toEqual([true, true]);
        expect(exit).not.toHaveBeenCalled();
    });

    it("keeps the main window's page from the channels that aren't its own", async () => {
        const { startup, shell } = setUp();
        await startup.Start();
        const channels = [BrokerNames.EVENT_BROKER_BACNET_QUEUE_PUSH, BrokerNames.EVENT_BROKER_COMMAND_RESULT, 'made:up'];
        // The window's own channel filter is asked directly: the queue push passes, while a
        // command result and a made-up channel don't.
        expect(channels.map(channel => shell.window('frontend').options.channels?.(channel))).toEqual([true, false, false]);
    });

    it('ends with a reason when a window never gets ready', async () => {
        const { startup, report, textOfBox, exit } = setUp();
        await startup.Start();
        report('bacnet-client');
        // The client has reported and the main window hasn't, so the limit runs out, the box opens
        // and, once it is answered, the program exits with 1.
        await vi.advanceTimersByTimeAsync(STARTUP_WINDOW_READY_TIMEOUT_MS);
        expect(textOfBox()).toContain('STARTUP_TIMEOUT');
        expect(exit).toHaveBeenCalledExactlyOnceWith(1);
    });

    it('ends when a window can not be created', async () => {
        const { startup, shell, textOfBox, exit } = setUp();
        // The rejection comes up inside Start itself, which has to turn it into a box and an exit
        // instead of rejecting.
        vi.spyOn(shell, 'createWindow').mockRejectedValue(new Error('No browser was found'));
        await startup.Start();
        expect(textOfBox()).toContain('Error: No browser was found');
        expect(exit).toHaveBeenCalledExactlyOnceWith(1);
    });

    it('ends once when a window that it needs can not load, and only before the main window is shown', async () => {
        const { startup, shell, state, ask, textOfBox, exit } = setUp();
        await startup.Start();
        // The splash isn't among the required windows, so its failure opens no box.
        shell.window('splashScreen').emit('loadFailed', -6, 'missing', 'splash.html');
        // HandleStartupLoadFailure doesn't look at the code, so an aborted load (-3) must not get
        // as far as that.
        shell.window('frontend').emit('loadFailed', -3, 'aborted', 'index.html');
        expect(ask).not.toHaveBeenCalled();
        ask.mockReturnValue(new Promise(() => undefined)); // the box stays open
        // This failure opens the box and sets hasFailed at once; the two events after it find the
        // flag set and are dropped.
        shell.window('frontend').emit('loadFailed', -6, 'missing', 'index.html');
        shell.window('bacnetClient').emit('loadFailed', -2, 'fell', 'client.js');
        shell.emit('browserGone');
        expect(ask).toHaveBeenCalledOnce();
        expect(textOfBox()).toContain('Window: frontend\nError: missing (-6)\nURL/File: index.html\n');
        // exit has no call yet because it comes only after the box is answered.
        expect([state.hasFailed, exit.mock.calls.length]).toEqual([true, 0]);

        const crashed = setUp();
        await crashed.startup.Start();
        // A crash takes the same way as a failed load, with the exit code 11 in the place of the
        // error code.
        crashed.shell.window('frontend').crash();
        expect(crashed.textOfBox()).toContain("Window: frontend\nError: The window's process has ended: crashed (11)\n");

        const later = setUp();
        await later.startup.Start();
        // The second report marks the main window as shown before anything is awaited, so the
        // failure in the next line already comes too late to matter.
        ['bacnet-client', 'frontend-window'].forEach(later.report);
        later.shell.window('frontend').emit('loadFailed', -6, 'missing', 'index.html');
        expect(later.ask).not.toHaveBeenCalled();
    });
});

it.each([
    ['whose page has crashed', 'crash', 2],
    ['that the browser has closed without asking', 'closed', 2],
    ['that has ended with the browser, of which a box tells', 'browser gone', 1],
])('never lets the main window close by itself, and closes the program after one %s', async (_, end, calls) => {
    const { startup, state, shell, CloseApplication } = setUp();
    await startup.Start();
    const frontend = shell.window('frontend');
    await frontend.close();
    // Asking the window to close leaves it standing and calls CloseApplication once; the cases
    // differ in whether its later end adds a second call.
    expect([frontend.destroyed, CloseApplication.mock.calls.length]).toEqual([false, 1]);
    if (end === 'crash') frontend.crash();
    await frontend.destroy();
    // Set after the window is gone but before the timers run, so the second call has to depend on
    // the state at that later moment. In the crash case this also clears the flag that a crash
    // during the start sets.
    state.hasFailed = end === 'browser gone';
    await vi.advanceTimersByTimeAsync(0);
    expect(CloseApplication).toHaveBeenCalledTimes(calls);
});
