import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import fc from 'fast-check';
import { afterAll, beforeEach, TestRunner, vi, type TestContext } from 'vitest';
import { OnMissing } from './Machine';

declare module 'vitest' {
    interface TaskMeta {
        /** Why the test was skipped, for the last line of `npm test`. */
        missing?: string;
    }
}

// Before each test file. Tests never write into the developer's own documents, nor into those of another file.
const documents = mkdtempSync(join(tmpdir(), 'brindor-documents-'));
process.env.QRV_BACNET_BRINDOR_DOCUMENTS_DIR = documents;
afterAll(() => rmSync(documents, { recursive: true, force: true }));

const skipWithout = ({ task, skip }: TestContext, what: string) => {
    task.meta.missing = what;
    skip(`This machine has no ${what}.`);
};
let missingForFile: string | undefined;
OnMissing(what => {
    const test = TestRunner.getCurrentTest();
    if (test) skipWithout(test.context, what);
    else missingForFile ??= what;
});
beforeEach(context => {
    if (missingForFile) skipWithout(context, missingForFile);
});

// By themselves these wait for a second, and a machine that is busy with other things may stand still for longer.
const PATIENCE_MS = 20_000;
const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options);
vi.waitUntil = (callback, options = PATIENCE_MS) => waitUntil(callback, options);

// Pages read their help from beside them; a test that needs some hands it in.
if ('document' in globalThis) vi.stubGlobal('fetch', async () => new Response('', { status: 404 }));

// A run in CI must fail for what was changed; new cases are drawn at the developer's desk.
if (process.env.CI) fc.configureGlobal({ seed: 47808 });
