import { fork, spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { basename, dirname, extname } from 'node:path';
import type { HostAnswer, HostRequest } from './Native/HostRequest';
import { ShellError } from './ShellError';
import type { AppWindow, FileDialogOptions, FileFilter, MessageBoxOptions } from './Types';

/** Tests put an answering machine here. */
export interface DialogBackend {
    ask(request: HostRequest): Promise<string | number>;
}

/** Each dialog in a process of its own: neither its blocking loop nor its fall touches the program. */
export class NativeDialogs implements DialogBackend {
    constructor(private readonly hostScript: string) {}

    ask(request: HostRequest): Promise<string | number> {
        return new Promise((resolve, reject) => {
            const host = fork(this.hostScript, [], { stdio: ['ignore', 'ignore', 'ignore', 'ipc'] });
            const end = () => void host.kill('SIGKILL');
            process.once('exit', end);
            const fail = (reason: string) => reject(new ShellError('dialog-failed', `The desktop could not be asked: ${reason}`));
            host.once('message', message => {
                const answer = message as HostAnswer;
                if ('error' in answer) fail(answer.error);
                else resolve(answer.value);
            });
            host.once('error', error => fail(error.message));
            host.once('exit', code => {
                process.off('exit', end);
                fail(`its process ended with code ${code}`); // changes nothing after an answer
            });
            host.send(request, error => error && fail(error.message));
        });
    }
}

/** For a program that cannot go on: nothing else of it runs until the box is closed. */
export function showFatal(hostScript: string, title: string, text: string): void {
    const request: HostRequest = { kind: 'message', icon: 'error', title, text, buttons: ['OK'], defaultButton: 0 };
    const { stdout } = spawnSync(process.execPath, [hostScript], { input: JSON.stringify(request), encoding: 'utf8' });
    if (!stdout?.includes('"value"')) process.stderr.write(`${title}\n${text}\n`);
}

/** A dialog of a hidden window would not be seen either. */
const handleOf = (parent?: AppWindow) => (parent?.visible ? parent.nativeHandle : undefined);

const isFolder = (path: string) => existsSync(path) && statSync(path).isDirectory();

/** A name typed without one of the filters' extensions gets the first. What stands behind a point need not be one: "Floor 3.1". */
function withExtension(path: string, filters: FileFilter[] = []): string {
    const extensions = filters.flatMap(filter => filter.extensions);
    const [extension] = extensions;
    const typed = extname(path).slice(1).toLowerCase();
    const isComplete = typed !== '' && (extensions.includes('*') || extensions.includes(typed));
    if (path === '' || isComplete || !extension || extension === '*' || existsSync(path)) return path;
    return `${path}.${extension}`;
}

/** The chosen path; '' when cancelled. */
export async function askFile(
    backend: DialogBackend,
    kind: 'open' | 'save' | 'folder',
    options: FileDialogOptions = {},
): Promise<string> {
    const { title, buttonLabel, defaultPath = '', filters, parent } = options;
    const start =
        defaultPath === '' || isFolder(defaultPath)
            ? { folder: defaultPath }
            : { folder: dirname(defaultPath), file: basename(defaultPath) };
    const path = String(await backend.ask({ kind, title, buttonLabel, ...start, filters, parent: handleOf(parent) }));
    if (kind !== 'save') return path;
    const complete = withExtension(path, filters);
    // The dialog has asked about the file of the typed name alone.
    if (complete === path || !existsSync(complete)) return complete;
    const text = `${basename(complete)} already exists. Do you want to replace it?`;
    const buttons = ['Replace', 'Cancel']; // "OK" and "Cancel" on Windows
    const box = { kind: 'warning', title: title ?? '', text, buttons, defaultButton: 1, parent } as const;
    if ((await askMessage(backend, box)) === 0) return complete;
    return askFile(backend, kind, { ...options, defaultPath: complete });
}

/** The index of the chosen button; -1 when the box was closed without one. */
export async function askMessage(backend: DialogBackend, options: MessageBoxOptions): Promise<number> {
    const { kind: icon = 'info', title, text, buttons = ['OK'], defaultButton = 0, parent } = options;
    const box = { kind: 'message', icon, title, text, buttons, defaultButton, parent: handleOf(parent) } as const;
    return Math.max(-1, Number(await backend.ask(box)));
}
