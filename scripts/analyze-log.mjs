// npm run analyze-log -- <log files, the oldest first>: how the scans in a customer's log went.
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { fail, installPackages, root } from './setup.mjs';

function read(file) {
    try {
        // npm runs this in the project's folder, wherever it was asked
        return readFileSync(resolve(process.env.INIT_CWD ?? '', file), 'utf8');
    } catch (error) {
        return fail(`${file} can't be read: ${error.message}`);
    }
}

const files = process.argv.slice(2);
if (files.length === 0) fail('Name the log files: npm run analyze-log -- <file> ...');
const text = files.map(read).join('\n');
installPackages();
const { buildHost } = await import('./build.mjs');
const out = join(root, 'dist', 'support');
await buildHost({ analyze: join(root, 'src', 'BACnetClient', 'diagnostics', 'DiscoveryFieldLog.ts') }, out);
const { AnalyzeDiscoveryFieldLog } = await import(pathToFileURL(join(out, 'analyze.js')).href);
process.stdout.write(`${AnalyzeDiscoveryFieldLog(text)}\n`);
