import { spawn, type ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { asOrdinaryUser } from '../../scripts/user.mjs';
import { until } from '../shell/Parts';
import { processTree, type RunningProcess } from '../shell/Processes';
import { Namespace } from './Namespace';

export { canIsolate } from './Namespace';

/** A start on a machine that is busy with other things. */
export const START_LIMIT_MS = 60_000;

/** A user's home for one test, with the program's documents and temporary files in it. */
export class Home {
    readonly folder = mkdtempSync(join(tmpdir(), 'brindor-'));
    readonly documents = join(this.folder, 'Documents', 'qrv-bacnet-brindor');
    readonly temporary = join(this.folder, 'tmp');

    constructor() {
        for (const folder of [this.documents, this.temporary]) mkdirSync(folder, { recursive: true });
    }

    remove(): void {
        rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
    }
}

/** The built program, started as a user starts it, in a network and with documents of its own. */
export class RunningProgram {
    /** Settles with the exit code. */
    readonly ended: Promise<number | null>;
    readonly documents: string;
    private readonly child: ChildProcess;

    constructor(
        private readonly namespace: Namespace,
        private readonly home: Home,
        environment: NodeJS.ProcessEnv = {},
        script = join('dist', 'main.js'),
    ) {
        this.documents = home.documents;
        // The signal ends the program when the test's process is killed.
        const node = ['setpriv', '--pdeathsig=TERM', process.execPath, '--enable-source-maps', script];
        const [file, ...options] = namespace.command(...asOrdinaryUser(home.folder), ...node);
        const places = { QRV_BACNET_BRINDOR_DOCUMENTS_DIR: home.documents, HOME: home.folder, TMPDIR: home.temporary };
        this.child = spawn(file, options, {
            env: { ...process.env, LOG_LEVEL: 'debug', ...places, ...environment },
            stdio: 'inherit',
            detached: true, // a process group, as in a terminal
        });
        this.ended = new Promise(resolve => this.child.once('exit', resolve));
    }

    /** On a computer without any adapter. */
    static async start(environment?: NodeJS.ProcessEnv, script?: string): Promise<RunningProgram> {
        return new RunningProgram(await Namespace.open(), new Home(), environment, script);
    }

    get id(): number {
        return this.child.pid ?? 0;
    }

    get isRunning(): boolean {
        return this.child.exitCode === null && this.child.signalCode === null;
    }

    get processes(): RunningProcess[] {
        return processTree(this.id);
    }

    log(name = 'application.log'): string {
        const file = join(this.documents, name);
        return existsSync(file) ? readFileSync(file, 'utf8') : '';
    }

    logged(text: string): Promise<boolean> {
        return until(`the log says "${text}"`, () => this.log().includes(text), START_LIMIT_MS);
    }

    /** As a terminal does on Ctrl+C: all processes of the group get it. */
    interrupt(): void {
        process.kill(-this.id, 'SIGINT');
    }

    /** As a power cut does. */
    kill(): void {
        for (const { id } of this.isRunning ? this.processes : []) {
            try {
                process.kill(id, 'SIGKILL');
            } catch {
                // it went with its parent
            }
        }
    }

    /** Takes its network and its documents along. */
    end(): void {
        this.kill();
        this.namespace.close();
        this.home.remove();
    }
}
