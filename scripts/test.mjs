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

let result;
try {
    result = JSON.parse(readFileSync(report, 'utf8'));
} catch {
    result = { numPassedTests: 0, numFailedTests: 1, testResults: [] }; // the run ended before it could report
}
rmSync(folder, { recursive: true, force: true });
const passed = result.numPassedTests;
// A file that could not even be loaded has no test that could fail.
const broken = result.testResults.filter(file => file.status === 'failed' && file.assertionResults.length === 0);
const failed = result.numFailedTests + broken.length;

const isChosenByName = process.argv.some(value => /^(-t|--testNamePattern)/.test(value));
/** Tests of the program are left out where nothing can keep its broadcasts in. */
const reasonOf = (file, { meta }) =>
    meta.missing ?? (!isChosenByName && /[\\/]test[\\/]program[\\/]/.test(file) ? 'network namespaces' : undefined);
const reasons = result.testResults.flatMap(({ name, assertionResults }) =>
    assertionResults.filter(({ status }) => status === 'skipped').map(test => reasonOf(name, test)),
);
const counts = [...new Set(reasons)].flatMap(one =>
    one ? `${reasons.filter(other => other === one).length} without ${one}` : [],
);
const skipped = reasons.length > 0 ? `, ${reasons.length} skipped${counts.length > 0 ? ` (${counts.join(', ')})` : ''}` : '';
// Files that no process could be started for, and errors outside of tests, stand in no report.
const hasMore = done.status !== 0 && failed === 0 ? '. The run itself failed: its errors stand above' : '';
process.stdout.write(`\n${passed} passed, ${failed} failed${skipped}${hasMore}\n`);
process.exit(done.status === 0 && failed === 0 && passed > 0 ? 0 : 1);
