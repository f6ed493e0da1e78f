// Copies a folder file by file. On Windows, cpSync of Node 22.17 and newer, and of 24 before 24.15, ends the process without a
// word when the path of a folder has an umlaut, as that of a user's name.
import { copyFileSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

export function copyFolder(from, to) {
    mkdirSync(to, { recursive: true });
    for (const entry of readdirSync(from, { withFileTypes: true })) {
        const copy = entry.isDirectory() ? copyFolder : copyFileSync;
        copy(join(from, entry.name), join(to, entry.name));
    }
}
