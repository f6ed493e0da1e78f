// npm run check: types (Vue files included), lint with the import rules, format.
import { join } from 'node:path';
import { installPackages, root, run } from './setup.mjs';

installPackages();
const tool = (...path) => join(root, 'node_modules', ...path);
run(process.execPath, [tool('vue-tsc', 'bin', 'vue-tsc.js'), '--noEmit', '-p', 'tsconfig.json']);
run(process.execPath, [tool('eslint', 'bin', 'eslint.js'), '--max-warnings=0', 'src', 'test', 'bench', 'scripts']);
run(process.execPath, [tool('prettier', 'bin', 'prettier.cjs'), '--check', '--log-level=warn', '.']);
process.stdout.write('Types, lint and format are in order.\n');
