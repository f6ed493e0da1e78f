import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, lstatSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

// What tests need and not every system has. Linux has all of it once `npm test` has set it up: there what is missing is a fault.
const isLinux = process.platform === 'linux';

const hearBroadcastsToo = `
    const { createSocket } = require('node:dgram');
    const [first, second] = [createSocket('udp4'), createSocket('udp4')];
    second.on('error', () => process.exit(1)).on('listening', () => process.exit(0));
    first.bind(0, '127.0.0.2', () => second.bind(first.address().port, '127.255.255.255'));`;

const takePipeTwice = `
    const { createServer } = require('node:net');
    const [first, second] = [createServer(), createServer()];
    second.on('error', () => process.exit(0)).on('listening', () => process.exit(1));
    first.listen('\\\\\\\\.\\\\pipe\\\\machine-' + process.pid, () => second.listen(first.address()));`;

const probes = {
    'links to folders': () => {
        const folder = mkdtempSync(join(tmpdir(), 'links-'));
        try {
            symlinkSync(folder, join(folder, 'link'), 'junction');
            return lstatSync(join(folder, 'link')).isSymbolicLink();
        } catch {
            return false;
        } finally {
            rmSync(folder, { recursive: true });
        }
    },
    'links to files': () => process.platform !== 'win32', // it asks for a right that few have
    'rights of files by mode': () => process.platform !== 'win32',
    'folders of the XDG standard': () => isLinux,
    'packages by apt': () => isLinux,
    'disk that is full (/dev/full)': () => existsSync('/dev/full'),
    'display of its own (Xvfb)': () => isLinux,
    'serial port that a program can play': () => isLinux,
    'time zone by TZ': () => {
        const { TZ } = process.env;
        process.env.TZ = 'Etc/GMT-13';
        const offset = new Date(0).getTimezoneOffset();
        if (TZ === undefined) delete process.env.TZ;
        else process.env.TZ = TZ;
        return offset === -13 * 60;
    },
    // Windows does, but not all that plays it.
    'pipes that only one process can serve': () =>
        process.platform !== 'win32' || spawnSync(process.execPath, ['-e', takePipeTwice]).status === 0,
    'loopback network with broadcasts': () => spawnSync(process.execPath, ['-e', hearBroadcastsToo]).status === 0,
} satisfies Record<string, () => boolean>;

type Need = keyof typeof probes;
const found: Partial<Record<Need, boolean>> = {};

let tellMissing = (what: string): void => {
    throw new Error(`This machine has no ${what}.`);
};
/** The tests' set-up skips the test. */
export const OnMissing = (tell: typeof tellMissing): void => void (tellMissing = tell);

/** Where the machine lacks it the test ends here, as skipped. Outside of a test the answer is no, and all tests of the file are skipped. */
export function Needs(need: Need): boolean {
    const has = isLinux || (found[need] ??= probes[need]());
    if (!has) tellMissing(need);
    return has;
}

/** What the tool prints; nothing where there is none, and then the test is skipped as with `Needs`. */
export function RunTool(tool: 'openssl' | 'tshark', values: readonly string[]): Buffer {
    try {
        return execFileSync(tool, values, { maxBuffer: 2 ** 30, stdio: 'pipe' });
    } catch (error) {
        if (isLinux || (error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
        tellMissing(tool);
        return Buffer.alloc(0);
    }
}
