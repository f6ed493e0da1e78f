// npm run check [steps]: types (Vue files included), the rooms, lint and format, side by side. "rooms types" runs only those.
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { fail, installPackages, root } from './setup.mjs';

installPackages();
const tool = (...path) => join(root, 'node_modules', ...path);

/** What a step remembers of its last run. CI has none: lint, for one, doesn't see that a type has changed in another file. */
const cache = (name, args) => (process.env.CI ? [] : args(tool('.cache', 'check', name)));
const fileCache = name => cache(name, file => ['--cache', '--cache-strategy=content', '--cache-location', file]);
const types = project => [
    tool('vue-tsc', 'bin', 'vue-tsc.js'),
    '--noEmit',
    ...cache(`${project}.tsbuildinfo`, file => ['--incremental', '--tsBuildInfoFile', file]),
    '-p',
    project,
];

const steps = {
    types: types('tsconfig.json'),
    'types of the pages, without Node': types('tsconfig.pages.json'),
    'types of the hosts, without a browser': types('tsconfig.hosts.json'),
    rooms: [join(root, 'scripts', 'rooms.mjs')],
    lint: [
        '--max-old-space-size=6144',
        tool('eslint', 'bin', 'eslint.js'),
        '--max-warnings=0',
        ...fileCache('eslint'),
        'src',
        'test',
        'bench',
        'scripts',
    ],
    format: [tool('prettier', 'bin', 'prettier.cjs'), '--check', '--log-level=warn', ...fileCache('prettier'), '.'],
};
const kindOf = step => step.split(' ')[0];
const kinds = [...new Set(Object.keys(steps).map(kindOf))];
const wanted = process.argv.length > 2 ? process.argv.slice(2) : kinds;
const unknown = wanted.filter(name => !kinds.includes(name));
if (unknown.length > 0) fail(`There is no step ${unknown.join(', ')}. The steps are ${kinds.join(', ')}.`);

/** A step's output stays together. Answers its name when it has failed. */
const runStep = ([name, args]) =>
    new Promise(resolve =>
        execFile(process.execPath, args, { cwd: root, maxBuffer: Infinity }, (error, out, problems) => {
            process.stdout.write(out + problems);
            resolve(error ? [name] : []);
        }),
    );

const chosen = Object.entries(steps).filter(([step]) => wanted.includes(kindOf(step)));
const failed = (await Promise.all(chosen.map(runStep))).flat();
if (failed.length > 0) fail(`Not in order: ${failed.join('; ')}.`);
process.stdout.write(`In order: ${wanted.join(', ')}.\n`);
