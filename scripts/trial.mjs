// Starts the program as a user does, waits until its main window is shown, and ends it by a signal.
// It runs in a network namespace of its own, or not at all: nothing it sends can leave this machine.
import { spawn, spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fail, installPackages, installTools, root } from './setup.mjs';
import { asOrdinaryUser } from './user.mjs';

/**
 * The loop below seeks this text in the program's logs. If the program words it otherwise, the
 * trial waits until its deadline and fails.
 */
const shown = 'Startup complete';
const startLimitMs = 60_000;
const closeLimitMs = 20_000;

/**
 * Only root may make a network namespace directly. Anyone else gets a user namespace along with
 * it, in which they count as root.
 */
const isolate = ['--net', ...(process.getuid?.() === 0 ? [] : ['--map-root-user'])];
if (spawnSync('unshare', [...isolate, 'true']).status !== 0) fail('The trial needs a network namespace, and gets none here.');

// The user who starts it may not write here.
installPackages();
installTools();
const { buildAll, isStale } = await import('./build.mjs');
if (isStale()) await buildAll();

/**
 * The folder is new for each run, so no log of an earlier run can hold the awaited text.
 */
const documents = mkdtempSync(join(tmpdir(), 'brindor-trial-'));

function readLogs(folder) {
    return readdirSync(folder, { withFileTypes: true })
        .filter(entry => entry.isFile() && entry.name.startsWith('application'))
        .map(entry => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
        .join('');
}

const command = [...asOrdinaryUser(documents), process.execPath, join(root, 'scripts', 'start.mjs')];
/**
 * A new network namespace starts with its loopback down, so the shell brings it up first. "exec"
 * then puts the command in the shell's place, so that the signal sent below reaches it. The last
 * "sh" only fills $0; without it "$@" would lack the first word of the command.
 */
const withLoopback = ['sh', '-c', 'PATH=$PATH:/usr/sbin:/sbin ip link set lo up && exec "$@"', 'sh'];
const program = spawn('unshare', [...isolate, ...withLoopback, ...command], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, QRV_BACNET_BRINDOR_DOCUMENTS_DIR: documents },
});
const ended = new Promise(resolve => program.on('exit', (code, signal) => resolve(code ?? signal)));

let problem;
const deadline = Date.now() + startLimitMs;
while (!problem && !readLogs(documents).includes(shown)) {
    // The pause yields undefined, so any other value is an end, even exit code 0.
    const end = await Promise.race([ended, pause(200)]);
    if (end !== undefined) problem = `The program ended with ${end} before its window was shown.`;
    else if (Date.now() > deadline) problem = `The main window was not shown within ${startLimitMs / 1000} s.`;
}
if (!problem) {
    program.kill('SIGTERM');
    // Only an exit with 0 passes: a signal's name, another code or "time-out" becomes the problem.
    const end = await Promise.race([ended, pause(closeLimitMs, 'time-out', { ref: false })]);
    if (end !== 0) problem = `The program answered SIGTERM with ${end}.`;
}
// The logs have to be printed before the folder that holds them is removed.
if (problem) {
    process.stderr.write(readLogs(documents));
    program.kill('SIGKILL');
}
rmSync(documents, { recursive: true, force: true });
if (problem) fail(problem);
process.stdout.write('The program started, showed its main window and closed in order.\n');
