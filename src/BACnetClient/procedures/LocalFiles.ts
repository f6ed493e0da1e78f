import { accessSync, constants, existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { messageOf } from '../../Common/Unknown';
import { ProcedureStop, Stop } from './Procedure';

/** What the file system reports stops with `failure` and the system's own text. */
export function OnDisk<Result>(failure: string, work: () => Result): Result {
    try {
        return work();
    } catch (error) {
        if (error instanceof ProcedureStop) throw error;
        return Stop(`${failure} ${messageOf(error)}`);
    }
}

/** Before the device is read, so that an hour of reading doesn't fail at the save. The target isn't touched. */
export function CheckSaveTarget(path: string, what: 'backup' | 'file'): void {
    const folder = dirname(path);
    if (!existsSync(folder)) Stop(`The folder ${folder} doesn't exist.`);
    OnDisk(`The ${what} can't be saved to ${path}.`, () => {
        const target = statSync(path, { throwIfNoEntry: false });
        if (target?.isDirectory()) Stop(`${path} is a folder. Choose a file name${what === 'backup' ? ' for the backup' : ''}.`);
        // On Windows only a real write tells whether a folder takes one.
        const probe = join(folder, `.${basename(path)}.${process.pid}.check`);
        writeFileSync(probe, '', { flag: 'wx' });
        rmSync(probe);
        if (target) accessSync(path, constants.W_OK);
    });
}

export function ReadLocalFile(
    path: string,
    maxBytes: number,
    texts: { failure: string; tooLarge(size: number): string },
): Buffer {
    return OnDisk(texts.failure, () => {
        const found = statSync(path);
        if (!found.isFile()) Stop(`${path} isn't a file.`);
        if (found.size > maxBytes) Stop(texts.tooLarge(found.size));
        return readFileSync(path);
    });
}
