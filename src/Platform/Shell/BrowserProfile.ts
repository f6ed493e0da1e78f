import { mkdirSync, mkdtempSync, readdirSync, readlinkSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** The browser's own helpers are off: it would offer to keep the passwords typed into the pages. */
const preferences = {
    credentials_enable_service: false,
    credentials_enable_autosignin: false,
    profile: { password_manager_enabled: false, password_manager_leak_detection: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
    search: { suggest_enabled: false },
    safebrowsing: { enabled: false },
};

function isRunning(processId: number): boolean {
    try {
        process.kill(processId, 0);
        return true;
    } catch (error) {
        return (error as NodeJS.ErrnoException).code === 'EPERM';
    }
}

/** The browser keeps its socket in a folder apart. One that was killed leaves it behind, and a link to it in its profile. */
function removeSocket(profile: string): void {
    try {
        const folder = dirname(readlinkSync(join(profile, 'SingletonSocket')));
        for (const name of ['SingletonSocket', 'SingletonCookie']) rmSync(join(folder, name), { force: true });
        rmdirSync(folder);
    } catch {
        // it has ended in order
    }
}

export function removeProfile(folder: string): void {
    removeSocket(folder);
    try {
        rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
    } catch {
        // still held by a dying browser: the next start removes it
    }
}

/** Profiles of runs that were killed. */
function removeLeftovers(root: string, prefix: string): void {
    for (const name of readdirSync(root)) {
        if (!name.startsWith(prefix)) continue;
        const processId = parseInt(name.slice(prefix.length), 10);
        if (processId > 0 && !isRunning(processId)) removeProfile(join(root, name));
    }
}

/** A fresh profile for this run: one profile cannot serve two running programs. */
export function makeProfile(program: string, root = tmpdir()): string {
    const prefix = `${program}-profile-`;
    mkdirSync(root, { recursive: true });
    removeLeftovers(root, prefix);
    const folder = mkdtempSync(join(root, `${prefix}${process.pid}-`)); // for this user's eyes alone
    mkdirSync(join(folder, 'Default'));
    writeFileSync(join(folder, 'Default', 'Preferences'), JSON.stringify(preferences));
    return folder;
}
