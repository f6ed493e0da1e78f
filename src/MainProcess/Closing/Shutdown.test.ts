/*
 * Drives a real Shutdown, and through it the real CloseFeedback, around a fake program, fake
 * windows and a fake broker. Each test takes its parts from setUp, starts a close by the user, a
 * signal or the system, and then plays the page by answers and window events. What counts is the
 * questions sent to the main window, the calls of AppClosing and the code given to exit. Timers
 * are fake, so waits of minutes pass at once, but a close that waits for one goes on only when the
 * test advances the clock. The session folder is a real one on disk.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FakeWindow } from '../../../test/fakes/Desktop';
import { FakeProgram } from '../../../test/fakes/Program';
import { BrokerNames } from '../../Common/BrokerNames';
import { appPaths } from '../../Common/Host/Paths';
import { Stats } from '../../Common/Host/Stats';
import type { RunningProcedure } from '../../Common/ProcedureWords';
import type { ProgramServices } from '../Services';
import { Shutdown } from './Shutdown';

beforeEach(() => {
    vi.useFakeTimers();
    // One test reads the first file it finds here and another puts a plain file in the folder's
    // place, so leftovers would break the next test. With force, a missing folder is no error.
    rmSync(appPaths.PATH_SESSION_DIR, { recursive: true, force: true });
});
afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
});

/**
 * By default the last memory sample is done at once, so it adds no time to a close; tests of that
 * wait pass their own.
 */
function setUp(services?: Partial<ProgramServices>, StopMemorySampling = async (): Promise<void> => undefined) {
    const parts = FakeProgram(services);
    const stats = new Stats();
    const AppClosing = vi.fn(async () => ['backend closed', 'frontend closed']);
    // The broker hands out this same array at every call, so a test can still push a procedure
    // after Shutdown has been built.
    const running: RunningProcedure[] = [];
    const broker = { AppClosing, RunningProcedures: () => running };
    const shutdown = new Shutdown(parts.program, { stats, broker, StopMemorySampling });
    const { shell, exit } = parts.program;
    // Goes through the shell to the listener that CloseFeedback registered, so it can also deliver
    // an answer while no question is open.
    const answer = (result: unknown) => shell.deliver(parts.frontend, BrokerNames.EVENT_MAIN_CLOSE_FEEDBACK_RESULT, result);
    /** By window, what its page says that would be lost. */
    const losses = new Map<FakeWindow, string[]>([[parts.frontend, []]]);
    // A window answers the question for its losses only while it has an entry in the map. Clearing
    // the map makes a page that hangs, and the asking then runs into its limit of 1000 ms.
    const addWindow = (window: FakeWindow) => {
        window.onMessage = ({ channel }) => {
            if (channel.endsWith(':GetLosses') && losses.has(window))
                shell.deliver(window, BrokerNames.EVENT_MAIN_LOSSES, losses.get(window));
        };
        return window;
    };
    addWindow(parts.frontend);
    const questions = () =>
        parts.frontend.sent.flatMap(({ channel, payload }) =>
            channel === BrokerNames.EVENT_FRONTEND_SHOW_CLOSE_FEEDBACK ? [payload] : [],
        );
    return { ...parts, shutdown, stats, running, AppClosing, exit, answer, losses, addWindow, questions };
}

// The close waits for the sample for at most 500 ms: one of 400 ms ends it at 400, one of 60000 ms
// is given up at 500.
it.each([
    ['waits for the last memory sample', 400, 400],
    ['does not wait long for it', 60_000, 500],
])('%s', async (_, sampleMs, exitMs) => {
    const sample = vi.fn(() => new Promise<void>(resolve => setTimeout(resolve, sampleMs)));
    const { shutdown, AppClosing, exit } = setUp(undefined, sample);
    // Not awaited: the close can't end before the lines below advance the clock.
    void shutdown.QuitFromSignal('SIGTERM');
    await vi.advanceTimersByTimeAsync(exitMs - 1);
    expect(sample).toHaveBeenCalledBefore(AppClosing); // it needs the windows
    expect(exit).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(exit).toHaveBeenCalledExactlyOnceWith(0);
});

describe('a close by the user', () => {
    type Parts = ReturnType<typeof setUp>;
    // Each row happens while the question is open. No procedure is running here, so a page that
    // crashes or hangs lets the close go on, whereas silence or an answer without an action counts
    // as a cancel.
    it.each<[string, (parts: Parts) => void, closes: boolean]>([
        ['the user agrees', ({ answer }) => answer({ action: 'exit' }), true],
        ['the user cancels', ({ answer }) => answer({ action: 'cancel' }), false],
        ['an empty answer comes', ({ answer }) => answer(null), false],
        ['no answer comes for five minutes', () => vi.advanceTimersByTime(300_000), false],
        ['the page crashes', ({ frontend }) => frontend.crash(), true],
        [
            'the browser has closed the window all the same',
            ({ frontend, shutdown }) => {
                void frontend.destroy();
                // This second call finds the flow pending and the window destroyed, and so ends
                // the open question with "exit" instead of bringing the window forward.
                void shutdown.CloseApplication(); // whoever hears of it asks for this
            },
            true,
        ],
        ['the page hangs', ({ frontend }) => frontend.emit('unresponsive'), true],
        ['a signal arrives', ({ shutdown }) => void shutdown.QuitFromSignal('SIGTERM'), true],
    ])('asks for feedback first, until %s', async (_, happen, closes) => {
        const parts = setUp();
        const { shutdown, frontend, AppClosing, exit, questions } = parts;
        // Serves as a probe: the window is restored just before the question is sent, so the wait
        // below ends once the flow has got that far.
        frontend.minimized = true;
        const closing = shutdown.CloseApplication();
        await vi.waitFor(() => expect(frontend.minimized).toBe(false));
        frontend.minimized = true;
        await shutdown.CloseApplication(); // a second click only shows the question again
        await vi.waitFor(() => expect(frontend.minimized).toBe(false));
        expect(questions()).toHaveLength(1);
        happen(parts);
        await closing;
        expect(AppClosing).toHaveBeenCalledTimes(closes ? 1 : 0);
        if (closes) return expect(exit).toHaveBeenCalledExactlyOnceWith(0);
        // Works only because the cancelled flow has cleared its pending flag; otherwise this call
        // would merely bring the window forward.
        void shutdown.CloseApplication();
        await vi.waitFor(() => expect(questions()).toHaveLength(2)); // asks again
    });

    it('asks nothing in a build without a feedback service, unless something would be cut off', async () => {
        const feedback = { WantsFeedback: () => false, SubmitFeedback: vi.fn() };
        const restore = { procedureId: 'a', mode: 'restore', deviceInstance: 7 } as RunningProcedure;
        // No feedback wanted, nothing running and no losses: the flow answers "exit" without
        // showing the page.
        const idle = setUp({ feedback });
        await idle.shutdown.CloseApplication();
        expect([idle.questions(), idle.exit.mock.calls]).toEqual([[], [[0]]]);

        const { shutdown, running, frontend, exit, answer, questions } = setUp({ feedback });
        running.push(restore);
        expect(shutdown.DescribeCut()).toContain('The restore of device 7');
        // With a procedure running, a page that hangs means "cancel", the opposite of the idle
        // case. The second round also needs the first to have left no flow pending.
        for (const happen of [() => answer({ action: 'cancel' }), () => frontend.emit('unresponsive')]) {
            const closing = shutdown.CloseApplication();
            // Advancing by zero lets the pending promises settle, so the losses are in and the
            // question is out, without using up any limit.
            await vi.advanceTimersByTimeAsync(0);
            expect(questions().at(-1)).toMatchObject({ wantsFeedback: false, running: [restore] });
            happen();
            await closing;
            expect(exit).not.toHaveBeenCalled();
        }
    });

    it.each([
        ['is asked for', undefined, false],
        ['is not waited for when the page hangs', 'unresponsive', true],
    ] as const)('names what the windows would lose; the answer %s', async (_, event, closes) => {
        const feedback = { WantsFeedback: () => false, SubmitFeedback: vi.fn() };
        const { program, shutdown, frontend, exit, losses, addWindow, answer, questions } = setUp({ feedback });
        const monitorList = (program.state.windows.monitorList = addWindow(new FakeWindow('monitorList')));
        losses.set(frontend, ['A list.']).set(monitorList, ['A history.']);
        const closing = shutdown.CloseApplication();
        await vi.advanceTimersByTimeAsync(0);
        // The main window's losses come first, then those of the monitor list, whichever page
        // answers sooner.
        expect(questions()).toMatchObject([{ running: [], losses: ['A list.', 'A history.'] }]);
        if (event) frontend.emit(event);
        else answer({ action: 'cancel' });
        await closing;
        expect(exit).toHaveBeenCalledTimes(closes ? 1 : 0);
    });

    it('waits for no page that hangs, and shows no question once a signal has come', async () => {
        const hanging = setUp({ feedback: { WantsFeedback: () => false, SubmitFeedback: vi.fn() } });
        hanging.losses.clear();
        void hanging.shutdown.CloseApplication();
        // Exactly the limit for the losses. Unanswered, they count as none, so nothing is left to
        // ask and the program exits.
        await vi.advanceTimersByTimeAsync(1000);
        expect([hanging.questions(), hanging.exit.mock.calls]).toEqual([[], [[0]]]);

        const { shutdown, losses, exit, questions } = setUp();
        losses.clear();
        void shutdown.CloseApplication();
        // The question isn't out yet, as the losses are still awaited, so the signal closes by
        // itself. When the flow resumes it sees that the program is closing and asks nothing,
        // although feedback is wanted here.
        void shutdown.QuitFromSignal('SIGTERM');
        await vi.runAllTimersAsync();
        expect([questions(), exit.mock.calls]).toEqual([[], [[0]]]);
    });

    it('follows an "exit" that comes after the wait, without asking again', async () => {
        const { shutdown, exit, answer, questions } = setUp();
        const closing = shutdown.CloseApplication();
        await vi.advanceTimersByTimeAsync(300_000);
        await closing;
        // After the timeout nobody waits for an answer. A late "cancel" then has no effect, while
        // a late "exit" starts the close directly.
        answer({ action: 'cancel' });
        expect(exit).not.toHaveBeenCalled();
        answer({ action: 'exit' });
        await vi.runAllTimersAsync();
        expect(exit).toHaveBeenCalledExactlyOnceWith(0);
        expect(questions()).toHaveLength(1);
    });

    it.each<[string, (frontend: FakeWindow) => void]>([
        ['has crashed', frontend => frontend.crash()],
        ['is gone', frontend => void frontend.destroy()],
    ])('asks no main window that %s', async (_, happen) => {
        const { shutdown, frontend, exit } = setUp();
        happen(frontend);
        // No clock is advanced, so this await would hang if the flow waited for the losses of such
        // a window until the limit.
        await shutdown.CloseApplication();
        expect(exit).toHaveBeenCalledExactlyOnceWith(0);
    });
});

describe('the end', () => {
    it('comes once, however many ask for it, and leaves the figures of the run', async () => {
        const { shutdown, stats, AppClosing, exit } = setUp();
        stats.Set(['General', 'Requests'], 7);
        // The first call marks the program as closing before it first waits, so the other two
        // return at once.
        await Promise.all([shutdown.QuitFromSignal('SIGTERM'), shutdown.QuitFromSignal('SIGINT'), shutdown.QuitBySystem()]);
        await shutdown.CloseApplication();
        expect([AppClosing.mock.calls.length, exit.mock.calls]).toEqual([1, [[0]]]);
        const [file = ''] = readdirSync(appPaths.PATH_SESSION_DIR);
        // The colons of the ISO time are replaced by hyphens in the file name.
        expect(file).toMatch(/^stats-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.\d{3}Z\.json$/);
        expect(readFileSync(join(appPaths.PATH_SESSION_DIR, file), 'utf8')).toBe('{"stats":{"General->Requests":7}}');
    });

    it('loses only the figures when these can not be written', async () => {
        const { shutdown, exit } = setUp();
        // Makes the saving fail. The error is caught where the figures are written, so the exit
        // code stays 0 and isn't turned into 1 as by a failing step of the close.
        writeFileSync(appPaths.PATH_SESSION_DIR, 'a file in the place of the folder');
        await shutdown.QuitFromSignal('SIGTERM');
        expect(exit).toHaveBeenCalledExactlyOnceWith(0);
    });

    it('comes by the watchdog when a step never ends', async () => {
        const { shutdown, AppClosing, exit } = setUp();
        AppClosing.mockReturnValue(new Promise(() => undefined));
        // Has to be set before the signal, because the watchdog's time is worked out when the
        // close begins: the windows' limit plus 9000 ms to spare. That puts its end after the
        // first minute below and within the second.
        vi.stubEnv('BROKER_BACKEND_CLOSE_ACK_TIMEOUT_MS', '60000');
        void shutdown.QuitFromSignal('SIGTERM');
        await vi.advanceTimersByTimeAsync(60_000); // the client process may take all the time it was given
        expect(exit).not.toHaveBeenCalled();
        await vi.advanceTimersByTimeAsync(60_000);
        expect(exit).toHaveBeenCalledExactlyOnceWith(1);
    });

    it.each([
        [false, 0],
        [true, 1],
    ])('comes at once before there is a main window; after a failure (%s) with code %d', async (hasFailed, code) => {
        const { shutdown, program, AppClosing, exit } = setUp();
        // Without a main window QuitBySystem exits directly and skips the whole sequence; only
        // hasFailed decides the code.
        program.state.windows = {};
        program.state.hasFailed = hasFailed;
        await shutdown.QuitBySystem();
        expect(exit).toHaveBeenCalledExactlyOnceWith(code);
        expect(AppClosing).not.toHaveBeenCalled();
    });

    it.each([
        ['late', 700, 700],
        ['never', Infinity, 1200],
    ])('waits a moment for a session report that is sent %s', async (_, sentAfterMs, waitedMs) => {
        const SendSession = vi.fn(
            () => new Promise<boolean>(sent => sentAfterMs < Infinity && setTimeout(() => sent(true), sentAfterMs)),
        );
        const { shutdown, stats, exit } = setUp({ telemetry: { SendSession } });
        const devices = { '/IP/10.0.0.1:47808/0//5/8/5/-propertyIdentifier:70': 'Model' };
        stats.Set(['Telemetry', 'NetworkCatch'], devices);
        void shutdown.QuitFromSignal('SIGTERM');
        // Checked before any time passes: the report is started at the very beginning of the
        // close, so that it runs alongside the other steps, and only its outcome is waited for
        // later, here up to 1200 ms.
        expect(SendSession).toHaveBeenCalledExactlyOnceWith(devices);
        await vi.advanceTimersByTimeAsync(waitedMs - 1);
        expect(exit).not.toHaveBeenCalled();
        await vi.advanceTimersByTimeAsync(1);
        expect(exit).toHaveBeenCalledExactlyOnceWith(0);
    });
});
