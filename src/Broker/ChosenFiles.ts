import { isAbsolute } from 'node:path';
import type { Task } from '../Common/Tasks';
import { procedureStarts } from './OpenRequests';

/**
 * A procedure reads or replaces the file that its task names, so a page must have that name from a file dialog. What is no
 * absolute path the client window refuses itself, with a better sentence.
 */
export function NamesUnchosenFile({ action, parameters: { filePath } }: Task, chosen?: ReadonlySet<string>): boolean {
    const path = typeof filePath === 'string' ? filePath.trim() : '';
    return procedureStarts.has(action) && isAbsolute(path) && !chosen?.has(path);
}
