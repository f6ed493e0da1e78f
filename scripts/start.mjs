// npm start: sets up what is missing, builds what is stale and runs the program.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { fail, installPackages, installTools, needsDisplay, onPath, root } from './setup.mjs';
import { startDisplay } from './display.mjs';

const isWindows = process.platform === 'win32';

/** Windows can refuse to load modules that nobody has signed, and the build tool has some. */
function nameBlocker(error) {
    const text = inspect(error, { depth: null });
    if (!isWindows || !text.includes('.node')) throw error;
    fail(
        `${text}\n\nThe build tool could not be loaded. Where Smart App Control is on, it blocks the tool, which nobody has signed: ` +
            'turn it off in Windows Security, under "App & browser control". Older versions of Windows can\'t turn it on again.',
    );
}

installPackages();
installTools();
const { buildAll, isStale } = await import('./build.mjs');
if (isStale()) await buildAll().catch(nameBlocker);

const env = { ...process.env };
let display;
if (needsDisplay()) {
    if (!onPath('Xvfb')) fail('There is no display, and Xvfb for a virtual one is not installed.');
    process.stdout.write('There is no display: the program runs on a virtual one.\n');
    display = await startDisplay();
    env.DISPLAY = display.name;
}

// A report needs every value of the building at once. Node allows itself too little for a large one, the less the smaller the
// computer is; for 32 bits it ends at its start when it is told so high a limit.
const memory = process.arch === 'arm' ? [] : ['--max-old-space-size=8192'];
const options = ['--enable-source-maps', ...memory];
const program = spawn(process.execPath, [...options, join(root, 'dist', 'main.js'), ...process.argv.slice(2)], {
    cwd: root,
    env,
    stdio: 'inherit',
});
// The program closes by its own shutdown; this process only waits for it. A terminal's Ctrl+C reaches both, and on Windows so
// does the close of its window: a signal from here would end the program there in the middle of its work.
for (const signal of isWindows ? ['SIGINT', 'SIGHUP', 'SIGBREAK'] : ['SIGINT']) process.on(signal, () => undefined);
if (!isWindows) for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => program.kill(signal));
if (process.env.npm_lifecycle_event && !isWindows) {
    // npm's shell passes no signal on: when it is gone, somebody has ended "npm start"
    const shell = process.ppid;
    const watch = setInterval(() => {
        if (process.ppid === shell) return;
        clearInterval(watch);
        program.kill();
    }, 500);
}
program.on('error', error => fail(`The program could not be started: ${error.message}`));
program.on('exit', (code, signal) => {
    display?.stop();
    process.exit(code ?? (signal ? 1 : 0));
});
