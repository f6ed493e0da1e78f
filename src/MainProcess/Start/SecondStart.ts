import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, realpathSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { homedir } from 'node:os';
import { setTimeout as pause } from 'node:timers/promises';
import type { ProgramState } from '../ProgramState';
import { HasMarkOf } from './DocumentsFolder';
import { STARTUP_WINDOW_READY_TIMEOUT_MS } from './Startup';

/** For an earlier run that is closing. */
const END_LIMIT_MS = 10_000;
const ANSWER_LIMIT_MS = 2_000;
const ASK_AGAIN_MS = 100;

/**
 * No network address and no file: the system frees the name with its process, however that ends. macOS has no such names, and
 * there every start goes on. So it does for another user and on another display, where the open window couldn't be shown.
 */
function nameOf(folder: string): string {
    let place = folder;
    try {
        mkdirSync(folder, { recursive: true });
        place = realpathSync.native(folder);
    } catch {
        // the user is told of such a folder later on
    }
    const hash = createHash('sha256').update(JSON.stringify([place, homedir(), process.env.DISPLAY]));
    const name = `qrv-bacnet-brindor-${hash.digest('hex')}`;
    return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`;
}

/** False when another process has the name. */
async function take(name: string, answer: () => string): Promise<boolean> {
    const server = createServer(socket => socket.on('error', () => undefined).end(answer()));
    server.on('error', () => undefined).unref();
    try {
        await once(server.listen(name), 'listening');
        return true;
    } catch (error) {
        return (error as NodeJS.ErrnoException).code !== 'EADDRINUSE';
    }
}

async function ask(name: string): Promise<string> {
    const socket = connect(name);
    try {
        return String(await once(socket, 'data', { signal: AbortSignal.timeout(ANSWER_LIMIT_MS) }));
    } catch {
        return '';
    } finally {
        socket.on('error', () => undefined).destroy();
    }
}

/**
 * Two runs on the same documents would write over each other's settings, virtual devices and captures. Answers whether another one
 * has them open and has shown its window; if not, later starts ask this one. Whatever is in doubt, the start goes on.
 */
export async function IsAlreadyOpen(folder: string, showWindow: () => boolean, limitMs = END_LIMIT_MS): Promise<boolean> {
    const name = nameOf(folder);
    const startedAt = performance.now();
    while (!(await take(name, () => (showWindow() ? String(process.pid) : 'closing')))) {
        // Any program can take a name, but only a run on these documents has left its mark there.
        if (HasMarkOf(await ask(name), folder)) return true;
        if (performance.now() - startedAt > limitMs) return false;
        await pause(ASK_AGAIN_MS);
    }
    return false;
}

/** False when this run is about to end, or hangs in its start: the user then has no window to go on with. */
export function ShowOpenWindow({ windows: { frontend }, ...state }: ProgramState): boolean {
    if (state.isApplicationClosing || state.hasFailed || frontend?.destroyed) return false;
    if (!state.startupMainShown) return performance.now() < STARTUP_WINDOW_READY_TIMEOUT_MS;
    frontend?.show().catch(() => undefined);
    return true;
}
