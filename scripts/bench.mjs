// npm run bench [-- --small] [names]: one line per benchmark.
import { join } from 'node:path';
import { installPackages, installTools, root, run } from './setup.mjs';

installPackages();
installTools({ forTests: true });
const { buildAll, buildHost, isStale } = await import('./build.mjs');
// The program is rebuilt only when it is stale; the benchmarks are bundled on each run, and the
// command's arguments are passed on to them unchanged.
if (isStale()) await buildAll();
const out = join(root, 'dist', 'bench');
await buildHost({ bench: join(root, 'bench', 'run.ts'), trunk: join(root, 'bench', 'Trunk.ts') }, out);
run(process.execPath, ['--enable-source-maps', '--expose-gc', join(out, 'bench.js'), ...process.argv.slice(2)]);
