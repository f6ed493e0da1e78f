// What every command does first, with plain Node: packages, a browser, the system's tools.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) fail(`Node.js 20.19 or newer is needed; this is ${process.versions.node}.`);

export const root = join(import.meta.dirname, '..');
if (/[#?]/.test(root)) fail(`The program can't be built in ${root}: no folder of its path may have a "#" or "?" in its name.`);
const isLinux = process.platform === 'linux';

// The terminal of a VS Code that is a snap leads programs to the snap's own libraries, which end the browser. VS Code keeps
// what each of these variables held before in another one, which is empty where there was none.
const kept = '_VSCODE_SNAP_ORIG';
for (const [name, value] of Object.entries(process.env)) {
    if (!name.endsWith(kept)) continue;
    const changed = name.slice(0, -kept.length);
    if (value) process.env[changed] = value;
    else delete process.env[changed];
}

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

/** For a folder whose content is to be replaced. Ends this process, with nothing changed, where its user may not do that. */
export function claimFolder(folder) {
    if (!process.getuid?.()) return; // root may write anywhere, and Windows tells only whoever tries
    try {
        const inner = existsSync(folder) ? readdirSync(folder, { recursive: true, withFileTypes: true }) : [];
        const folders = inner.filter(entry => entry.isDirectory()).map(entry => join(entry.parentPath, entry.name));
        for (const one of [dirname(folder), folder, ...folders].filter(existsSync)) accessSync(one, constants.W_OK);
    } catch (error) {
        if (error.code !== 'EACCES') fail(error.message);
        const giveBack = `sudo chown -R ${process.getuid()} '${root.replaceAll("'", String.raw`'\''`)}'`;
        fail(
            `You may not write in ${error.path}, perhaps since a "sudo npm start". This makes the program's files yours: ${giveBack}`,
        );
    }
}

/** Of the text of a lock file. Before them stands the program's own version: a new one alone needs no installation, and so no network. */
const packagesIn = lock => lock.slice(lock.indexOf('"node_modules/'));

/** Installs the packages of the lock file when they are missing or another lock's. */
export function installPackages() {
    const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
    const modules = join(root, 'node_modules');
    const stamp = join(modules, '.installed-lock');
    // The build tool's part for this system: settings can have left it out, and a folder copied from elsewhere has another's.
    const parts = join(modules, '@rolldown');
    const part = `binding-${process.platform}-${process.arch}`;
    const hasBuildTool = existsSync(parts) && readdirSync(parts).some(name => name.startsWith(part));
    if (hasBuildTool && existsSync(stamp) && packagesIn(readFileSync(stamp, 'utf8')) === packagesIn(lock)) return;
    claimFolder(modules);
    process.stdout.write('Installing the packages of package-lock.json ...\n');
    // The user's settings may leave out what only a build needs. On Windows npm is a script, which only a shell can start.
    run('npm ci --include=dev --include=optional --no-fund --no-audit --loglevel=error', [], { shell: true });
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

/** The system's tools: how each is recognised and which package of Debian brings it, or of Ubuntu where that has another. */
const startTools = [
    { has: hasBrowser, package: 'chromium', onUbuntu: 'chromium-browser', name: 'Chrome, Edge or Chromium' },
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

const canInstall = name => spawnSync('apt-get', ['install', '--simulate', name], { stdio: 'ignore' }).status === 0;
const packageOf = tool =>
    tool.onUbuntu && !canInstall(tool.package) && canInstall(tool.onUbuntu) ? tool.onUbuntu : tool.package;

/** For whoever has to install them. */
function adviseOn(missing) {
    if (!onPath('apt-get')) return 'Install what is missing with the package manager of this system.';
    const command = `sudo apt-get update && sudo apt-get install ${missing.map(tool => tool.package).join(' ')}`;
    const choice = 'On Ubuntu take chromium-browser in place of chromium; Google Chrome will do, too. ';
    return `${hasBrowser() ? '' : choice}Install what is missing: ${command}`;
}

export function installTools({ forTests = false } = {}) {
    if (!isLinux) return; // on Windows Edge is part of the system, and the shell says what is missing
    const wanted = [...startTools, ...(forTests ? testTools : needsDisplay() ? testTools.slice(0, 1) : [])];
    const missing = wanted.filter(tool => !tool.has());
    if (missing.length === 0) return;
    const sentence = `Missing on this machine: ${missing.map(tool => tool.name).join(', ')}.`;
    if (!onPath('apt-get') || process.getuid?.() !== 0) {
        const advice = `${sentence} ${adviseOn(missing)}`;
        if (forTests || !hasBrowser()) fail(advice);
        process.stderr.write(`${advice}\n`);
        return;
    }
    process.stdout.write(`${sentence} Installing what is missing ...\n`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const quiet = { env, stdio: ['ignore', 'ignore', 'inherit'] };
    run('apt-get', ['update', '-qq'], quiet);
    // Only now: a new machine knows no packages yet.
    const packages = missing.map(packageOf);
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...packages], quiet);
}
