// npm test [files]: sets up, builds what is stale and runs the tests on a display of their own.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installPackages, installTools, root } from './setup.mjs';
import { startDisplay } from './display.mjs';

installPackages();
installTools({ forTests: true });
const { buildAll, isStale } = await import('./build.mjs');
if (isStale()) await buildAll();

const display = process.platform === 'linux' ? await startDisplay({ windowManager: true }) : undefined;
const folder = mkdtempSync(join(tmpdir(), 'brindor-test-'));
const report = join(folder, 'report.json');
const done = spawnSync(
    process.execPath,
    [
        join(root, 'node_modules', 'vitest', 'vitest.mjs'),
        'run',
        '--reporter=default',
        '--reporter=json',
        `--outputFile.json=${report}`,
        ...process.argv.slice(2),
    ],
    // A build in this process has set NODE_ENV to "production", under which the tests of pages can't be loaded.
    { cwd: root, stdio: 'inherit', env: { ...process.env, NODE_ENV: 'test', ...(display && { DISPLAY: display.name }) } },
);
display?.stop();

let passed = 0;
let failed = 0;
/** How many tests were skipped, by the reason. */
const skipped = new Map();
try {
    const result = JSON.parse(readFileSync(report, 'utf8'));
    passed = result.numPassedTests;
    // A file that could not even be loaded has no test that could fail.
    failed =
        result.numFailedTests +
        result.testResults.filter(file => file.status === 'failed' && file.assertionResults.length === 0).length;
    for (const { name, assertionResults } of result.testResults) {
        // Whole groups of the program's tests are left out where nothing can keep its broadcasts in.
        const usual = /[\\/]test[\\/]program[\\/]/.test(name) ? 'network namespaces' : undefined;
        for (const { status, meta } of assertionResults) {
            if (status !== 'skipped' && status !== 'pending') continue;
            const missing = meta.missing ?? usual;
            const reason = missing && !isChosenByName ? `no ${missing}` : 'not asked for';
            skipped.set(reason, (skipped.get(reason) ?? 0) + 1);
        }
    }
} catch {
    failed = 1; // the run ended before it could report
}
rmSync(folder, { recursive: true, force: true });
const reasons = [...skipped].map(([reason, count]) => `${count}: ${reason}`);
const left = reasons.length > 0 ? `, ${[...skipped.values()].reduce((sum, count) => sum + count)} skipped (${reasons.join(', ')})` : '';
process.stdout.write(`\n${passed} passed, ${failed} failed${left}\n`);
process.exit(done.status === 0 && failed === 0 && passed > 0 ? 0 : 1);
