import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { BrowserConnection } from './BrowserConnection';
import { makeProfile, removeProfile } from './BrowserProfile';

const END_LIMIT_MS = 1_500;

const disabledFeatures = [
    'Translate',
    'OptimizationHints',
    'MediaRouter',
    'AutofillServerCommunication',
    'CalculateNativeWinOcclusion',
    'SpareRendererForSitePerProcess',
    'IntensiveWakeUpThrottling',
    'msForceBrowserSignIn', // Edge's own
];

/** Nothing of the browser's own reaches the network, asks the user or slows a hidden page down. */
const fixedFlags = [
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-sync',
    '--disable-quic',
    // the pages come through the protocol: the browser finds no host but a development server's
    '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE 127.0.0.1',
    '--test-type', // without it the flag above earns a warning across the window; the sandbox stays on
    '--disable-breakpad',
    '--disable-domain-reliability',
    '--no-pings',
    // Each batch of messages arrives as a script. The cache would keep them all, and the heap grow fourfold before it drops them.
    '--js-flags=--no-compilation-cache --heap-growing-percent=100',
    '--disable-extensions',
    '--password-store=basic',
    '--hide-crash-restore-bubble',
    // On Windows it would start itself anew, without the program's pipes: with fewer rights, or (Edge) for a compatibility mode.
    '--do-not-de-elevate',
    '--edge-skip-compat-layer-relaunch',
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    `--disable-features=${disabledFeatures.join(',')}`,
];

export interface BrowserOptions {
    program: string;
    profileRoot?: string;
    testPort?: boolean;
}

function flagsOf(options: BrowserOptions, profile: string): string[] {
    const flags = [`--user-data-dir=${profile}`, `--class=${options.program}`, ...fixedFlags];
    if (process.env.SHELL_HEADLESS) flags.push('--headless=new', '--screen-info={1920x1080}');
    else if (process.platform === 'linux' && process.env.DISPLAY) flags.push('--ozone-platform=x11');
    if (process.getuid?.() === 0) flags.push('--no-sandbox'); // refuses to start as root otherwise
    if (options.testPort) flags.push('--remote-debugging-port=0');
    return flags;
}

/** The dump of a crashed page holds what the page showed: it goes with the profile, not into the user's own browser folder. */
const environmentOf = (profile: string) => ({ ...process.env, BREAKPAD_DUMP_LOCATION: join(profile, 'Crash Reports') });

export interface FirstWindow {
    title: string;
    width: number;
    height: number;
    x?: number;
    y?: number;
}

// An address of the private origin would race with its interception: the window starts on a blank page.
const blankPage = (title: string) =>
    `--app=data:text/html;charset=utf-8,${encodeURIComponent(`<title>${title.replace(/[<&]/g, '')}</title>`)}`;

/** One run of an installed browser, with a profile of its own. */
export class Browser {
    readonly connection: BrowserConnection;
    private readonly profile: string;
    private readonly flags: string[];

    /** Throws where the system refuses to run it. */
    constructor(
        readonly executable: string,
        options: BrowserOptions,
        { title, width, height, x, y }: FirstWindow,
    ) {
        this.profile = makeProfile(options.program, options.profileRoot);
        this.flags = flagsOf(options, this.profile);
        const place = x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`];
        const first = [blankPage(title), `--window-size=${width},${height}`, ...place];
        try {
            this.connection = new BrowserConnection(executable, [...this.flags, ...first], environmentOf(this.profile));
        } catch (error) {
            removeProfile(this.profile);
            throw error;
        }
    }

    get processId(): number {
        return this.connection.process.pid ?? 0;
    }

    /** A further window without any page of the program that could open it; the browser hands the call over to itself. */
    openWindow(title: string): ChildProcess {
        return spawn(this.executable, [...this.flags, blankPage(title)], {
            stdio: 'ignore',
            env: environmentOf(this.profile),
        }).on('error', () => undefined);
    }

    /** For the last moment of the program, when nothing can be waited for. */
    kill(): void {
        this.connection.process.kill('SIGKILL');
        removeProfile(this.profile);
    }

    async end(): Promise<void> {
        const { process: browser } = this.connection;
        if (browser.exitCode === null && browser.signalCode === null) {
            const exit = once(browser, 'exit');
            this.connection.browser.send('Browser.close').catch(() => undefined);
            const timer = setTimeout(() => browser.kill('SIGKILL'), END_LIMIT_MS);
            await exit;
            clearTimeout(timer);
        }
        removeProfile(this.profile);
    }
}
