// Copies a folder file by file. On Windows, cpSync of Node 22.17 and newer, and of 24 before 24.15, ends the process without a
// word when the path of a folder has an umlaut, as that of a user's name.
import { copyFileSync, lstatSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

export function copyFolder(from, to) {
    mkdirSync(to, { recursive: true });
    for (const name of readdirSync(from)) {
        // Each is asked by itself: a cloud service's folder can list what it holds as links.
        const copy = lstatSync(join(from, name)).isDirectory() ? copyFolder : copyFileSync;
        copy(join(from, name), join(to, name));
    }
}
