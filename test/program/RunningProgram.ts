import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { until } from '../shell/Parts';
import { processTree, type RunningProcess } from '../shell/Processes';

let lastNumber = 0;

const ip = (...options: string[]) => spawnSync('ip', options, { stdio: 'ignore' }).status === 0;

/** Nothing that the program sends may leave the machine: without a network of its own it is not started. */
export const canIsolate = ((): boolean => {
    const name = `brindor-test-${process.pid}`;
    return ip('netns', 'add', name) && ip('netns', 'delete', name);
})();

/** The built program, started as a user starts it, in a network and with documents of its own. */
export class RunningProgram {
    readonly documents = mkdtempSync(join(tmpdir(), 'brindor-program-'));
    /** Settles with the exit code. */
    readonly ended: Promise<number | null>;
    private readonly network = `brindor-test-${process.pid}-${++lastNumber}`;
    private readonly child: ChildProcess;

    constructor(environment: NodeJS.ProcessEnv = {}, script = join('dist', 'main.js')) {
        ip('netns', 'add', this.network);
        ip('-n', this.network, 'link', 'set', 'lo', 'up');
        this.child = spawn('ip', ['netns', 'exec', this.network, process.execPath, '--enable-source-maps', script], {
            env: { ...process.env, LOG_LEVEL: 'debug', QRV_BACNET_BRINDOR_DOCUMENTS_DIR: this.documents, ...environment },
            stdio: 'inherit',
            detached: true, // a process group, as in a terminal
        });
        this.ended = new Promise(resolve => this.child.once('exit', resolve));
    }

    get id(): number {
        return this.child.pid ?? 0;
    }

    get processes(): RunningProcess[] {
        return processTree(this.id);
    }

    log(name = 'application.log'): string {
        const file = join(this.documents, name);
        return existsSync(file) ? readFileSync(file, 'utf8') : '';
    }

    logged(text: string): Promise<boolean> {
        return until(`the log says "${text}"`, () => this.log().includes(text));
    }

    /** As a terminal does on Ctrl+C: all processes of the group get it. */
    interrupt(): void {
        process.kill(-this.id, 'SIGINT');
    }

    end(): void {
        if (this.child.exitCode === null) this.child.kill('SIGKILL');
        ip('netns', 'delete', this.network);
        rmSync(this.documents, { recursive: true, force: true, maxRetries: 3 });
    }
}
