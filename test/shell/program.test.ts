import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { Needs } from '../Machine';
import { buildParts, until, useOwnDisplay, type Parts } from './Parts';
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

async function startProgram(environment: NodeJS.ProcessEnv = {}) {
    const { program, pageRoot, pageScript, client, profileRoot } = parts;
    const child = spawn(process.execPath, [program, pageRoot, pageScript, client, profileRoot], {
        env: { ...process.env, ...environment },
        stdio: ['ignore', 'pipe', 'inherit'],
    });
    await once(child.stdout, 'data');
    return child;
}

/** The main process alone is killed; all others must notice. */
async function kill(program: ChildProcess): Promise<void> {
    const tree = processTree(program.pid!);
    program.kill('SIGKILL');
    await until('all processes have ended', () => !tree.some(isRunning));
}

describe('a program with a window and a client process', () => {
    it('listens on no TCP port, and takes all its processes along when it is killed', async () => {
        const program = await startProgram();
        const tree = processTree(program.pid!);
        expect(tree.some(({ command }) => command.includes('--type=renderer'))).toBe(true);
        expect(tree.some(({ command }) => command.includes(parts.client))).toBe(true);
        expect(listeningPorts(tree)).toEqual([]);
        const server = createServer().listen(0, '127.0.0.1'); // the look itself finds a port where there is one
        await once(server, 'listening');
        expect(listeningPorts(processTree(process.pid))).toHaveLength(1);
        server.close();

        await kill(program);
        const [leftover] = readdirSync(parts.profileRoot);

        const next = await startProgram();
        expect(readdirSync(parts.profileRoot)).not.toContain(leftover);
        expect(readdirSync(parts.profileRoot)).toHaveLength(1);
        await kill(next);
    });

    it('takes the next browser when one does not let itself be controlled', async () => {
        const folder = join(parts.profileRoot, '..', 'broken');
        mkdirSync(folder);
        writeFileSync(join(folder, 'google-chrome'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
        const program = await startProgram({ PATH: `${folder}:${process.env.PATH}` });
        await kill(program);
    });
});
