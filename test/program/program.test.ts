/*
 * Runs the program as a process of its own on a separate display and judges it from outside, by
 * its log, its windows, its processes and its exit code. The display, the window manager
 * connection and the keyboard are made once and shared, while each test puts its own run into
 * `program`, which is ended after the test. Most steps wait for a log line or a window before they
 * send a key or a signal, because input that comes too early goes to the wrong window or to none.
 * The closing tests also check that no process outlives the program.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest';
import { until, useOwnDisplay } from '../shell/Parts';
import { isRunning } from '../shell/Processes';
import { WindowManager } from '../shell/WindowManager';
import { Keyboard, type Key } from './Keyboard';
import { canIsolate, RunningProgram } from './RunningProgram';

let stopDisplay: () => void;
let windows: WindowManager;
let keyboard: Keyboard;
let program: RunningProgram;

beforeAll(async () => {
    // The display has to be up before the window manager and the keyboard connect, so only those
    // two are started side by side. They are closed in the reverse order, before the display goes.
    stopDisplay = await useOwnDisplay();
    [windows, keyboard] = await Promise.all([WindowManager.connect(), Keyboard.connect()]);
});
// Also runs after tests in which the program has already exited, so `end` has to cope with that.
afterEach(() => program.end());
afterAll(() => {
    windows.close();
    keyboard.close();
    stopDisplay();
});

/**
 * Takes the first listed window, so it is meant for moments when no box is open. With an empty
 * list it yields undefined in spite of the `!`.
 */
const mainWindow = async () => (await windows.listed())[0]!;

async function start(environment?: NodeJS.ProcessEnv): Promise<void> {
    // Assigned before the first wait, so that `afterEach` can end a program whose startup never
    // completes.
    program = await RunningProgram.start(environment);
    await program.logged('Startup complete');
    await until('the main window has the focus', async () => (await windows.active()) === (await mainWindow()));
}

/** The program asks for feedback only if somebody would read it. */
const WITH_FEEDBACK = { FEEDBACK_URL: 'https://127.0.0.1:9/feedback' };

/**
 * Sends the keys one after another, each in a call of its own. Keys that are held together, such
 * as Control and q, go into a single call of `keyboard.press` instead.
 */
const press = (...keys: Key[]) => keys.forEach(key => keyboard.press(key));

/** Presses again if need be, as a person does: a window that has just been shown can miss a key. */
function askToClose(how: () => unknown, timesAsked = 1): Promise<unknown> {
    // Splitting at a text found n times gives n + 1 pieces, so "more than timesAsked" means that
    // the text was logged at least that often. With 2, the log of an earlier, cancelled question
    // is not enough.
    const isAsking = () => program.log().split('Asking for feedback before the close').length > timesAsked;
    return until('it asks for feedback', async () => {
        // Looks before it presses, so that a retry sends no keys into a question that is already
        // open.
        if (!isAsking()) await how();
        await delay(1000);
        return isAsking();
    });
}

/** The last control of the page that asks for feedback. */
const skipAndExit = () => press('Tab', 'Tab', 'Tab', 'Tab', 'Enter');

/** All processes whose command matches. */
function kill(command: RegExp): void {
    for (const found of program.processes.filter(found => command.test(found.command))) process.kill(found.id, 'SIGKILL');
}

describe.runIf(canIsolate)('the program', () => {
    it('shows the splash until all its parts are ready, and the main window in its place', async () => {
        const go = join(tmpdir(), `brindor-hold-${process.pid}`);
        const preload = pathToFileURL(join(import.meta.dirname, 'HoldClient.mjs')).href;
        // NODE_OPTIONS passes to the Node processes started with this environment, so the preload
        // gets into the client process too. The file named by HOLD_CLIENT_UNTIL does not exist
        // yet; writing it below is what lets the startup go on.
        program = await RunningProgram.start({ NODE_OPTIONS: `--import=${preload}`, HOLD_CLIENT_UNTIL: go });
        await program.logged('main:window-ready triggered: frontend-window');
        // On a busy machine the other window may show for a moment before it is hidden.
        const splash = await until('the splash alone is seen', async () => {
            const seen = await windows.listed();
            return seen.length === 1 && seen[0];
        });
        writeFileSync(go, '');
        await program.logged('Startup complete');
        await until('the main window alone is seen', async () => {
            const seen = await windows.listed();
            // The count alone would also hold for the splash, so the window has to be a different
            // one too.
            return seen.length === 1 && seen[0] !== splash;
        });
        rmSync(go);
    });

    // Each row holds a name, the way to close and, if need be, an environment. A row without the
    // third entry gets WITH_FEEDBACK from the default parameter, which is why the case without
    // feedback passes an empty object.
    it.each<[string, () => unknown, NodeJS.ProcessEnv?]>([
        [
            'File, Quit',
            async () => {
                await askToClose(() => press('F10', 'Up', 'Enter'));
                skipAndExit();
            },
        ],
        [
            'Ctrl+Q, also after Escape',
            async () => {
                await askToClose(() => keyboard.press('Control', 'q'));
                press('Escape');
                // The second Ctrl+Q must not arrive while the first question is still being taken
                // down.
                await program.logged('Close feedback flow cancelled app exit');
                await askToClose(() => keyboard.press('Control', 'q'), 2);
                skipAndExit();
            },
        ],
        [
            'the X button, and a signal while it asks',
            async () => {
                await askToClose(async () => windows.pressCloseButton(await mainWindow()));
                process.kill(program.id, 'SIGTERM');
            },
        ],
        ['the X button, where nobody would read feedback', async () => windows.pressCloseButton(await mainWindow()), {}],
        ['Ctrl+C in its terminal', () => program.interrupt()],
        ['SIGTERM', () => process.kill(program.id, 'SIGTERM')],
    ])('closes in order on %s', async (_, close, environment = WITH_FEEDBACK) => {
        await start(environment);
        // Noted while the program runs, so that the last check knows which processes to look for.
        const { processes } = program;

        await close();
        expect(await program.ended).toBe(0);
        const order = ['backend:AppClosed', 'frontend:AppClosed', 'Saved session stats', 'Exiting Application'];
        const places = order.map(text => program.log().indexOf(text));
        // A missing text has place -1 and is filtered out on the right only, so the lists differ
        // in length. A wrong order fails by the sort: [500, 400, 900, 950] is compared with [400,
        // 500, 900, 950].
        expect(places).toEqual(places.filter(place => place > 0).sort((a, b) => a - b));
        expect(readdirSync(join(program.documents, 'sessions'))).toHaveLength(1);
        await until('all its processes have ended', () => !processes.some(isRunning));
    });

    it('listens on no TCP port', async () => {
        await start();
        const LISTEN = '0A';
        const sockets =
            readFileSync(`/proc/${program.id}/net/tcp`, 'utf8') + readFileSync(`/proc/${program.id}/net/tcp6`, 'utf8');
        // The fourth column of these tables is the socket state in hexadecimal. The tables cover
        // the whole network namespace of the process, so a listening child process in the same
        // namespace would be found as well.
        expect(sockets.split('\n').filter(row => row.trim().split(/\s+/)[3] === LISTEN)).toEqual([]);
    });

    // The last pattern takes the browser's own process and passes over its children, whose command
    // has a `--type=` after the pipe switch. Only the loss of the browser turns the exit code into
    // 1.
    it.each([
        ['client process', /BACnetClient\.js/, 'Renderer process gone reason=killed', 0],
        ["main window's page", /--type=renderer/, 'Renderer process gone reason=killed', 0],
        ['browser', /--remote-debugging-pipe(?!.*--type=)/, 'The browser that shows the windows has ended', 1],
    ])('reports a killed %s in a box, and still closes in order', async (_, command, report, code) => {
        await start();
        const windowsBefore = await windows.listed();
        kill(command);
        await program.logged(report);
        await until('a box says so', async () => (await windows.listed()).some(window => !windowsBefore.includes(window)));
        process.kill(program.id, 'SIGTERM');
        expect(await program.ended).toBe(code);
        expect(program.log()).toContain('Exiting Application');
    });

    it('serves a crashed page again when the user takes the offer to reload it', async () => {
        await start();
        const main = await mainWindow();
        kill(/--type=renderer/);
        await until('a box has the focus', async () => (await windows.active()) !== main);
        keyboard.press('Enter');
        // Three pieces mean two reports: one from the startup and one from the page that was
        // loaded again.
        await until('the page reports anew', () => program.log().split('triggered: frontend-window').length === 3);
        process.kill(program.id, 'SIGTERM');
        expect(await program.ended).toBe(0);
        expect(program.log()).toContain('frontend:AppClosed called');
    });

    it('says why it can not start, and leaves nothing running', async () => {
        // Calls `RunningProgram.start` directly, because the local `start` would wait for a
        // completed startup that can't come without a browser.
        program = await RunningProgram.start({ SHELL_BROWSER: '/nowhere' });
        await until('a box says so', async () => (await windows.listed()).length > 0);
        const { processes } = program;
        // A box that has just been shown can miss a key.
        await until('it ends', async () => {
            keyboard.press('Enter');
            await delay(1000);
            return !program.isRunning;
        });
        expect(await program.ended).toBe(1);
        await until('all its processes have ended', () => !processes.some(isRunning));
    });
});
