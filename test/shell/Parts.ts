import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { startDisplay } from '../../scripts/display.mjs';
import { findBrowsers } from '../../src/Platform/Shell/FindBrowsers';

const root = join(import.meta.dirname, '..', '..');

interface BuildScript {
    buildHost(entries: Record<string, string>, folder: string): Promise<void>;
    buildPageScript(name: string, file: string, folder: string): Promise<void>;
}

export interface Parts {
    pageRoot: string;
    pageScript: string;
    client: string;
    program: string;
    profileRoot: string;
    remove(): void;
}

/** The built scripts that a shell needs, in a folder of the test's own. */
export async function buildParts(): Promise<Parts> {
    const folder = mkdtempSync(join(tmpdir(), 'shell-test-'));
    symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'), 'junction'); // for the packages that stay out of bundles
    const profileRoot = join(folder, 'profiles');
    mkdirSync(profileRoot);
    const { buildHost, buildPageScript } = (await import(join(root, 'scripts', 'build.mjs'))) as BuildScript;
    const here = import.meta.dirname;
    await Promise.all([
        buildPageScript('PageScript', join(root, 'src', 'Platform', 'Shell', 'PageScript.ts'), folder),
        buildHost({ client: join(here, 'Client.ts'), program: join(here, 'Program.ts') }, folder),
    ]);
    return {
        pageRoot: join(here, 'pages'),
        pageScript: join(folder, 'PageScript.js'),
        client: join(folder, 'client.js'),
        program: join(folder, 'program.js'),
        profileRoot,
        remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }),
    };
}

const [browser] = findBrowsers();

/** A script in the place of a browser, with its options and pipes; it knows the installed one as $browser. */
export function standIn({ profileRoot }: Parts, name: string, script: string): string {
    const file = join(mkdtempSync(join(profileRoot, '..', 'stand-in-')), name);
    writeFileSync(file, `#!/bin/bash\nbrowser='${browser}'\n${script}\n`, { mode: 0o755 });
    return file;
}

/** A display of the test's own: the windows of other tests would take the focus. */
export async function useOwnDisplay(): Promise<() => void> {
    const display = await startDisplay({ windowManager: true });
    process.env.DISPLAY = display.name;
    return () => display.stop();
}

const LIMIT_MS = 20_000;

/** Waits until the condition holds and answers what it gave. */
export async function until<Result>(
    what: string,
    condition: () => Result | Promise<Result>,
    limitMs = LIMIT_MS,
): Promise<NonNullable<Result>> {
    const end = Date.now() + limitMs;
    for (;;) {
        const result = await condition();
        if (result) return result;
        if (Date.now() > end) throw new Error(`Not within ${limitMs} ms: ${what}`);
        await delay(20);
    }
}
