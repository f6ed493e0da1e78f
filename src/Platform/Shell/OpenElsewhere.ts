import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ShellError } from './ShellError';

/** Openers report a failure at once, or run as long as what they have opened. */
const FAILURE_LIMIT_MS = 2_000;
const isWindows = process.platform === 'win32';
/** The exit codes of xdg-open that a user can do something about. */
const reasons: Record<number, string> = {
    3: 'No program that could open it is installed.',
    4: 'The program that should open it has failed.',
};

/** Starts a program without any shell in between; fails when it does. */
async function start(command: string, options: string[], windowsVerbatimArguments = false): Promise<void> {
    const child = spawn(command, options, { stdio: 'ignore', detached: true, windowsVerbatimArguments });
    child.unref();
    const ended = new Promise<string | undefined>(resolve => {
        child.once('error', ({ code, message }: NodeJS.ErrnoException) => resolve(code === 'ENOENT' ? reasons[3] : message));
        // explorer.exe ends with 1 whatever it has done
        child.once('exit', code =>
            resolve(code === 0 || isWindows ? undefined : (reasons[Number(code)] ?? `${command} ended with code ${code}`)),
        );
        setTimeout(resolve, FAILURE_LIMIT_MS, undefined).unref();
    });
    const failure = await ended;
    if (failure !== undefined) throw new ShellError('open-failed', failure);
}

/** In the system's browser or mail program. The address must have passed the program's own check. */
export const openExternal = (address: string): Promise<void> =>
    isWindows ? start('rundll32.exe', ['url.dll,FileProtocolHandler', address]) : start('xdg-open', [address]);

/** It takes a comma outside of quotes for the end of the path. */
const explore = (options: string) => start('explorer.exe', [options], true);

export const openFolder = (folder: string): Promise<void> => (isWindows ? explore(`"${folder}"`) : start('xdg-open', [folder]));

/** Shows a file or folder in the system's file manager, selected where that can be had. */
export async function revealFile(file: string): Promise<void> {
    // Of a file that isn't there, explorer.exe shows another folder or nothing.
    if (isWindows) return existsSync(file) ? explore(`/select,"${file}"`) : openFolder(dirname(file));
    const address = pathToFileURL(file).href.replaceAll("'", '%27');
    const manager = ['--dest', 'org.freedesktop.FileManager1', '--object-path', '/org/freedesktop/FileManager1'];
    const method = ['--method', 'org.freedesktop.FileManager1.ShowItems', `['${address}']`, ''];
    const call = spawn('gdbus', ['call', '--session', ...manager, ...method], { stdio: 'ignore' });
    const [code] = (await once(call, 'exit').catch(() => [undefined])) as [number | undefined];
    if (code !== 0) await openFolder(dirname(file)); // no file manager that can select
}
