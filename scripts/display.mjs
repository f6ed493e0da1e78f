// A virtual display of our own, with a window manager where there is one.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { onPath } from './setup.mjs';

export async function startDisplay({ windowManager = false } = {}) {
    // -displayfd lets the server pick a free number: several runs side by side never meet.
    const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp'], {
        stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
        detached: true, // a terminal's Ctrl+C must not end the display before the program has closed
    });
    let text = '';
    server.stdio[3].on('data', chunk => (text += chunk));
    while (!text.includes('\n')) {
        const [first] = await Promise.race([once(server.stdio[3], 'data'), once(server, 'exit'), once(server, 'error')]);
        if (first instanceof Error) throw first;
        if (server.exitCode !== null) throw new Error(`Xvfb ended with code ${server.exitCode}.`);
    }
    const name = `:${text.trim()}`;
    server.unref();
    server.stdio[3].destroy();
    let manager;
    if (windowManager && onPath('openbox')) {
        manager = spawn('openbox', [], { env: { ...process.env, DISPLAY: name }, stdio: 'ignore', detached: true });
        manager.unref();
    }
    return {
        name,
        stop() {
            manager?.kill();
            server.kill();
        },
    };
}
