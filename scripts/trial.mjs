// Starts the program as a user does, waits until its main window is shown, and ends it by a signal.
// It runs in a network namespace of its own where that is possible: nothing it sends can leave this machine.
import { spawn, spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fail, root } from './setup.mjs';

const shown = 'Startup complete';
const startLimitMs = 60_000;
const closeLimitMs = 20_000;

const documents = mkdtempSync(join(tmpdir(), 'brindor-trial-'));
const namespace = `brindor-trial-${process.pid}`;
const isolated = spawnSync('ip', ['netns', 'add', namespace], { stdio: 'ignore' }).status === 0;
if (isolated) spawnSync('ip', ['-n', namespace, 'link', 'set', 'lo', 'up']);

function readLogs(folder) {
    return readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter(entry => entry.isFile() && entry.name.startsWith('application'))
        .map(entry => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
        .join('');
}

const command = [process.execPath, join(root, 'scripts', 'start.mjs')];
const [file, ...args] = isolated ? ['ip', 'netns', 'exec', namespace, ...command] : command;
const program = spawn(file, args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, QRV_BACNET_BRINDOR_DOCUMENTS_DIR: documents },
});
const ended = new Promise(resolve => program.on('exit', (code, signal) => resolve(code ?? signal)));

let problem;
const deadline = Date.now() + startLimitMs;
while (!problem && !readLogs(documents).includes(shown)) {
    const end = await Promise.race([ended, pause(200)]);
    if (end !== undefined) problem = `The program ended with ${end} before its window was shown.`;
    else if (Date.now() > deadline) problem = `The main window was not shown within ${startLimitMs / 1000} s.`;
}
if (!problem) {
    program.kill('SIGTERM');
    const end = await Promise.race([ended, pause(closeLimitMs, 'time-out', { ref: false })]);
    if (end !== 0) problem = `The program answered SIGTERM with ${end}.`;
}
if (problem) {
    process.stderr.write(readLogs(documents));
    program.kill('SIGKILL');
}
if (isolated) spawnSync('ip', ['netns', 'delete', namespace]);
rmSync(documents, { recursive: true, force: true });
if (problem) fail(problem);
process.stdout.write('The program started, showed its main window and closed in order.\n');
