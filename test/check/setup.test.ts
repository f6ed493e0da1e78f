/*
 * Runs the set-up and build scripts in throwaway projects and judges them by what they print and
 * which files they leave. A project holds a copy of the scripts; play puts a shell script in place
 * of a tool such as npm, and run starts a new Node process that imports the copies and then
 * executes the given code. The PATH of that process is the folder of played tools alone, so a tool
 * has to be played before run needs it.
 */
import { spawnSync } from 'node:child_process';
import {
    chmodSync,
    existsSync,
    mkdirSync,
    mkdtempSync,
    readFileSync,
    rmSync,
    symlinkSync,
    utimesSync,
    writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it, onTestFinished } from 'vitest';
import { copyFolder } from '../../scripts/copy.mjs';
import { Needs } from '../Machine';

const LOCK = '{ "version": "1.0.0", "packages": { "node_modules/vite": {} } }';
const OTHER_USER = 65534;

/** A project of files alone, which finds no tools but the played ones. */
function project(name = 'project') {
    const folder = mkdtempSync(join(tmpdir(), 'set-up-'));
    // mkdtemp makes a folder for its owner alone, but the test that changes its user has to get
    // through it.
    chmodSync(folder, 0o755);
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const [root, tools] = [join(folder, name), join(folder, 'tools')];
    copyFolder(join(import.meta.dirname, '..', '..', 'scripts'), join(root, 'scripts'));
    mkdirSync(tools);
    writeFileSync(join(root, 'package-lock.json'), LOCK);
    return {
        file: (...path: string[]) => join(root, ...path),
        play: (tool: string, script: string) => writeFileSync(join(tools, tool), `#!/bin/sh\n${script}\n`, { mode: 0o755 }),
        run(code: string, env: NodeJS.ProcessEnv = {}) {
            // As a file URL the path survives odd names: the # of a folder called C# becomes %23
            // and does not begin a fragment.
            const url = (script: string) => JSON.stringify(pathToFileURL(join(root, 'scripts', script)));
            const imports = `const setUp = await import(${url('setup.mjs')}), build = await import(${url('build.mjs')});`;
            const options = { env: { PATH: tools, DISPLAY: ':1', ...env }, encoding: 'utf8' } as const;
            const { stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', imports + code], options);
            return stdout + stderr;
        },
    };
}

/** It knows one browser, and that only once it has its lists. */
const apt = `
cd "\${0%/*}"
for last; do :; done
case "$*" in
    update*) : > lists ;;
    *--simulate*) [ -e lists ] && [ "$last" = "$KNOWN" ] ;;
    *) echo "$*" > installed ;;
esac`;

it.each([
    ['chromium', 'a new machine', false],
    ['chromium', 'one with lists', true],
    ['chromium-browser', 'a new machine', false],
    ['chromium-browser', 'one with lists', true],
])('installs %s where apt has that one, on %s', (KNOWN, _, hasLists) => {
    Needs('packages by apt');
    const { play, run, file } = project();
    play('apt-get', apt);
    // The played apt-get changes to its own folder first, so its lists lie in tools. Without them
    // each simulated install fails, even for the known package, until an update has made them.
    if (hasLists) writeFileSync(file('..', 'tools', 'lists'), '');
    expect(run('process.getuid = () => 0; setUp.installTools()', { KNOWN })).toContain('Missing');
    const installed = readFileSync(file('..', 'tools', 'installed'), 'utf8');
    // Compared by whole words, as chromium would also be found within chromium-browser.
    expect(installed.trim().split(' ')).toContain(KNOWN);
});

it('names both packages to a user who may install none', () => {
    Needs('packages by apt');
    const { play, run, file } = project();
    play('apt-get', apt);
    const told = run('process.getuid = () => 1000; setUp.installTools()');
    expect(told).toMatch(/chromium-browser.*Google Chrome.*sudo apt-get install chromium/);
    expect(existsSync(file('..', 'tools', 'installed'))).toBe(false);
});

it.each([
    ['settings have left packages out', 'vite'],
    ['the folder comes from another system', '@rolldown/binding-beos-x64'],
    ['node_modules is a link that leads nowhere', undefined],
])('installs what a build needs, whatever the settings leave out, and once only, where %s', (_, left) => {
    Needs('rights of files by mode');
    const { play, run, file } = project();
    const part = `node_modules/@rolldown/binding-${process.platform}-${process.arch}`;
    // Installs just when the arguments hold =dev and, after it, =optional; otherwise the binding
    // for this platform stays missing. Real programs need their full path here, as PATH does not
    // lead to them.
    play('npm', `case "$*" in *=dev*=optional*) /bin/rm -r node_modules; /bin/mkdir -p ${part} ;; esac`);
    if (left) {
        mkdirSync(file('node_modules', left), { recursive: true });
        // The stamp equals the lock file, so the missing binding is what has to set off the
        // installation.
        writeFileSync(file('node_modules', '.installed-lock'), LOCK);
    } else symlinkSync(file('nowhere'), file('node_modules'));
    const install = () => run('setUp.installPackages()', { NODE_ENV: 'production' });
    expect([install(), install()]).toEqual([expect.stringContaining('Installing'), '']);
});

it("leaves another user's files alone, and tells how to get them back", () => {
    Needs('rights of files by mode');
    const { play, run, file } = project("it's mine");
    play('npm', 'echo called');
    mkdirSync(file('node_modules', 'inner'), { recursive: true });
    // With both outer folders open to everyone, inner is the one that stops the user. Root could
    // write there whatever the mode says, so the code below gives up its rights first, once the
    // scripts are imported.
    for (const own of [file(), file('node_modules')]) chmodSync(own, 0o777);
    chmodSync(file('node_modules', 'inner'), 0o555);
    const told = run(`if (process.getuid() === 0) process.setuid(${OTHER_USER}); setUp.installPackages()`);
    expect(told).toMatch(/^You may not write in .*inner, .*: sudo chown -R \d+ '.*it'\\''s mine'\n$/);
});

it('takes a build of another version for stale, however old the files are', () => {
    const { run, file } = project();
    for (const name of ['src', 'reference', 'dist']) mkdirSync(file(name));
    writeFileSync(file('EULA.md'), '');
    writeFileSync(file('dist', '.built'), run('process.stdout.write(build.digestSettings())'));
    const isStale = () => run('process.stdout.write(String(build.isStale()))');
    expect(isStale()).toBe('false');
    writeFileSync(file('package-lock.json'), LOCK.replace('1.0.0', '1.0.1'));
    // With the oldest date the file can't seem newer than the build: the changed version itself
    // has to be noticed.
    utimesSync(file('package-lock.json'), 0, 0);
    expect(isStale()).toBe('true');
});

it('names a folder in which nothing can be built, before anything else', () => {
    expect(project('C#').run('setUp.installPackages()')).toMatch(/^The program can't be built in .*C#: .*\n$/);
});

it('gives back the variables that the terminal of a VS Code from a snap has changed', () => {
    const env = {
        GTK_PATH: '/snap/code/1/gtk',
        GTK_PATH_VSCODE_SNAP_ORIG: '',
        XDG_DATA_DIRS: '/snap/code/1/share',
        XDG_DATA_DIRS_VSCODE_SNAP_ORIG: '/usr/share',
    };
    // Importing the scripts has to restore the variables, as the code itself just prints them. The
    // single quotes leave the template to the child process, where a variable that is gone prints
    // as undefined.
    expect(project().run('process.stdout.write(`${process.env.GTK_PATH} ${process.env.XDG_DATA_DIRS}`)', env)).toBe(
        'undefined /usr/share',
    );
});
