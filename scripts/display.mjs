// A virtual display of our own, with a window manager where there is one.
import { spawn } from 'node:child_process';
import { onPath } from './setup.mjs';

// Its number is that of the shell's process, so that none gets one that was just given back: a server that ends still
// removes the socket's file after another could have taken its number. The server ends with the shell's standard input,
// and so with the process that has asked for it, however that ends.
const script = 'Xvfb :$$ -displayfd 3 -screen 0 1920x1080x24 -nolisten tcp & exec 3>&-; read -r end; kill $!';

export async function startDisplay({ windowManager = false } = {}) {
    const server = spawn('sh', ['-c', script], {
        stdio: ['pipe', 'ignore', 'ignore', 'pipe'],
        detached: true, // a terminal's Ctrl+C must not end the display before the program has closed
    });
    let number = '';
    for await (const chunk of server.stdio[3]) if ((number += chunk).includes('\n')) break;
    if (number === '') throw new Error('Xvfb could not be started.');
    server.unref();
    server.stdin.unref();
    const name = `:${number.trim()}`;
    if (windowManager && onPath('openbox')) {
        // it ends with the display
        spawn('openbox', [], { env: { ...process.env, DISPLAY: name }, stdio: 'ignore', detached: true }).unref();
    }
    return { name, stop: () => server.stdin.end() };
}
