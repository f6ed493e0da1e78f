// What every command does first, with plain Node: packages, a browser, the system's tools.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) fail(`Node.js 20.19 or newer is needed; this is ${process.versions.node}.`);

export const root = join(import.meta.dirname, '..');
const isLinux = process.platform === 'linux';

export function onPath(name) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
        const file = join(folder, name);
        try {
            accessSync(file, constants.X_OK);
            if (statSync(file).isFile()) return file;
        } catch {
            // not in this folder
        }
    }
    return undefined;
}

/** Runs a command with its output shown; ends this process when it fails. */
export function run(command, args, options = {}) {
    const done = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
    if (done.error) fail(`${command} could not be started: ${done.error.message}`);
    if (done.status !== 0) process.exit(done.status ?? 1);
}

export function fail(sentence) {
    process.stderr.write(`${sentence}\n`);
    process.exit(1);
}

/** Of the text of a lock file. Before them stands the program's own version: a new one alone needs no installation, and so no network. */
const packagesIn = lock => lock.slice(lock.indexOf('"node_modules/'));

/** Installs the packages of the lock file when they are missing or another lock's. */
export function installPackages() {
    const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
    const stamp = join(root, 'node_modules', '.installed-lock');
    if (existsSync(stamp) && packagesIn(readFileSync(stamp, 'utf8')) === packagesIn(lock)) return;
    process.stdout.write('Installing the packages of package-lock.json ...\n');
    // On Windows npm is a script, which only a shell can start.
    run('npm ci --no-fund --no-audit --loglevel=error', [], { shell: true });
    writeFileSync(stamp, lock);
}

const browserNames = [
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
    'microsoft-edge-stable',
    'chromium',
    'chromium-browser',
];
const hasBrowser = () => process.env.SHELL_BROWSER !== undefined || browserNames.some(onPath);

/** The system's tools: how each is recognised and which Debian package brings it. */
const startTools = [
    { has: hasBrowser, package: 'chromium', name: 'Chrome, Edge or Chromium' },
    { has: () => onPath('ip') ?? existsSync('/sbin/ip'), package: 'iproute2', name: 'the ip command' },
];
const testTools = [
    { has: () => onPath('Xvfb'), package: 'xvfb', name: 'Xvfb' },
    { has: () => onPath('openbox'), package: 'openbox', name: 'openbox' },
    { has: () => onPath('tshark'), package: 'tshark', name: 'tshark' },
    { has: () => onPath('fuser'), package: 'psmisc', name: 'fuser' },
    { has: () => onPath('openssl'), package: 'openssl', name: 'openssl' },
    { has: () => onPath('unzip'), package: 'unzip', name: 'unzip' },
];

/** Whether the windows have nowhere to go. */
export const needsDisplay = () => isLinux && ['DISPLAY', 'WAYLAND_DISPLAY', 'SHELL_HEADLESS'].every(name => !process.env[name]);

export function installTools({ forTests = false } = {}) {
    if (!isLinux) return; // on Windows Edge is part of the system, and the shell says what is missing
    const wanted = [...startTools, ...(forTests ? testTools : needsDisplay() ? testTools.slice(0, 1) : [])];
    const missing = wanted.filter(tool => !tool.has());
    if (missing.length === 0) return;
    const names = missing.map(tool => tool.name).join(', ');
    const packages = missing.map(tool => tool.package);
    if (!onPath('apt-get') || process.getuid?.() !== 0) {
        const how = onPath('apt-get') ? `sudo apt-get install ${packages.join(' ')}` : 'with the package manager of this system';
        const sentence = `Missing on this machine: ${names}. Install what is missing: ${how}.`;
        if (forTests || !hasBrowser()) fail(sentence);
        process.stderr.write(`${sentence}\n`);
        return;
    }
    process.stdout.write(`Installing what is missing on this machine: ${packages.join(', ')} ...\n`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const quiet = { env, stdio: ['ignore', 'ignore', 'inherit'] };
    run('apt-get', ['update', '-qq'], quiet);
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...packages], quiet);
}
