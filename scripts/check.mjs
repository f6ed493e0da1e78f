// npm run check: types (Vue files included), the rooms, lint and format, side by side.
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { fail, installPackages, root } from './setup.mjs';

installPackages();
const tool = (...path) => join(root, 'node_modules', ...path);
const types = project => [tool('vue-tsc', 'bin', 'vue-tsc.js'), '--noEmit', '-p', project];
const steps = {
    types: types('tsconfig.json'),
    'types of the pages, without Node': types('tsconfig.pages.json'),
    'types of the hosts, without a browser': types('tsconfig.hosts.json'),
    rooms: [join(root, 'scripts', 'rooms.mjs')],
    lint: [
        '--max-old-space-size=6144',
        tool('eslint', 'bin', 'eslint.js'),
        '--max-warnings=0',
        'src',
        'test',
        'bench',
        'scripts',
    ],
    format: [tool('prettier', 'bin', 'prettier.cjs'), '--check', '--log-level=warn', '.'],
};

/** A step's output stays together. Answers its name when it has failed. */
const runStep = ([name, args]) =>
    new Promise(resolve =>
        execFile(process.execPath, args, { cwd: root, maxBuffer: Infinity }, (error, out, problems) => {
            process.stdout.write(out + problems);
            resolve(error ? [name] : []);
        }),
    );

const failed = (await Promise.all(Object.entries(steps).map(runStep))).flat();
if (failed.length > 0) fail(`Not in order: ${failed.join('; ')}.`);
process.stdout.write('Types, rooms, lint and format are in order.\n');
