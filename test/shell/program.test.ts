/*
 * Runs the small program as a process of its own, to test what can't be seen from within: what it
 * leaves behind when it is killed, and how it starts with browsers that misbehave. The program
 * prints its displays once its window and client have loaded, and that output is the signal that a
 * start has succeeded. Shell scripts take the place of browsers; some of them pass control on to
 * the real one. Each test that starts a program successfully also kills it and waits for its whole
 * process tree to end.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, openSync, readdirSync } from 'node:fs';
import { createServer } from 'node:net';
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { Needs } from '../Machine';
import { buildParts, standIn, until, useOwnDisplay, type Parts } from './Parts';
import { isRunning, listeningPorts, processTree } from './Processes';

let parts: Parts;
let stopDisplay: (() => void) | undefined;

beforeAll(async () => {
    if (!Needs('display of its own (Xvfb)')) return;
    [parts, stopDisplay] = await Promise.all([buildParts(), useOwnDisplay()]);
});

afterAll(() => {
    stopDisplay?.();
    parts?.remove();
});

function spawnProgram(environment: NodeJS.ProcessEnv, errors: 'inherit' | 'pipe'): ChildProcess {
    const { program, pageRoot, pageScript, client, profileRoot } = parts;
    // The order of the arguments is the one in which the program takes them from its command line.
    return spawn(process.execPath, [program, pageRoot, pageScript, client, profileRoot], {
        env: { ...process.env, ...environment },
        stdio: ['ignore', 'pipe', errors],
    });
}

async function startProgram(environment: NodeJS.ProcessEnv = {}): Promise<[ChildProcess, displays: string]> {
    const child = spawnProgram(environment, 'inherit');
    // Resolves with the first output. A program that ends or hangs without any leaves this waiting
    // until the test times out.
    const [displays] = (await once(child.stdout!, 'data')) as [Buffer];
    return [child, String(displays)];
}

/** The main process alone is killed; all others must notice. */
async function kill(program: ChildProcess): Promise<void> {
    // The tree must be taken before the kill: orphans get another parent, and could no longer be
    // found from the program's id.
    const tree = processTree(program.pid!);
    program.kill('SIGKILL');
    await until('all processes have ended', () => !tree.some(isRunning));
}

describe('a program with a window and a client process', () => {
    it('listens on no TCP port, and takes all its processes along when it is killed', async () => {
        const [program] = await startProgram();
        const tree = processTree(program.pid!);
        expect(tree.some(({ command }) => command.includes('--type=renderer'))).toBe(true);
        expect(tree.some(({ command }) => command.includes(parts.client))).toBe(true);
        expect(listeningPorts(tree)).toEqual([]);
        const server = createServer().listen(0, '127.0.0.1'); // the look itself finds a port where there is one
        await once(server, 'listening');
        // The program is a child of this process and thus part of the tree, so the single port is
        // the server's own.
        expect(listeningPorts(processTree(process.pid))).toHaveLength(1);
        server.close();

        await kill(program);
        // A killed program can't tidy up, so its profile folder is still there; the next start has
        // to remove it and make its own.
        const [leftover] = readdirSync(parts.profileRoot);

        const [next] = await startProgram();
        expect(readdirSync(parts.profileRoot)).not.toContain(leftover);
        expect(readdirSync(parts.profileRoot)).toHaveLength(1);
        await kill(next);
    });

    it('takes the next browser when one ends, may not be run or opens no window', async () => {
        const ends = standIn(parts, 'google-chrome-stable', 'exit 1');
        const mayNotBeRun = standIn(parts, 'google-chrome', '');
        const held = openSync(mayNotBeRun, 'r+'); // the system runs no file that is open for writing
        // The real browser runs, but the argument that asks for a window is exchanged for one that
        // suppresses it.
        const opensNone = standIn(parts, 'chromium', 'exec "$browser" "${@/--app=*/--no-startup-window}"');
        const folders = [ends, mayNotBeRun, opensNone].map(file => dirname(file));
        const [program] = await startProgram({ PATH: [...folders, process.env.PATH].join(':') });
        closeSync(held);
        await kill(program);
    });

    it.each([
        ['no policy where the browser fails', 'exit 1', false],
        ['a policy where somebody closes what the browser shows', 'exit 0', true],
    ])('suspects %s', async (_, script, isSuspected) => {
        // The errors are piped here because the test reads them; text() resolves when the stream
        // closes.
        const child = spawnProgram({ SHELL_BROWSER: standIn(parts, 'browser', script) }, 'pipe');
        const told = await text(child.stderr!);
        expect(told).toContain('(it ended before it opened a window).');
        expect(told.includes('policies')).toBe(isSuspected);
    });

    it.each([
        [
            'ends once, to start itself anew without the pipes',
            '[ -e "$0.old" ] || { touch "$0.old"; "$browser" "$@" 3<&- 4<&- & exit; }',
        ],
        ["can't tell the displays", 'exec 3< <(exec sed -uz s/getScreenInfos/getNothing/ <&3 4>&-)'],
    ])('starts with a browser that %s', async (_, script) => {
        const SHELL_BROWSER = standIn(parts, 'browser', `${script}\nexec "$browser" "$@"`);
        const [program, displays] = await startProgram({ SHELL_BROWSER });
        // Nothing takes room from the display, so the work area is expected to equal the bounds,
        // even from the browser that could not be asked.
        const whole = { x: 0, y: 0, width: 1920, height: 1080 };
        expect(JSON.parse(displays)).toEqual([{ primary: true, bounds: whole, workArea: whole }]);
        await kill(program);
    });
});
