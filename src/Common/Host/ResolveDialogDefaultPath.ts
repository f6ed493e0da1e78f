import { isAbsolute, join } from 'node:path';

/** Where a file dialog starts: names and relative paths lie in the documents folder, not where the platform would start. */
export function ResolveDialogDefaultPath(requested: unknown, documentsFolder: string): string {
    const path = typeof requested === 'string' ? requested.trim() : '';
    if (path === '') return documentsFolder;
    return isAbsolute(path) ? path : join(documentsFolder, path);
}
