// Makes the BACnet reference and the help from the tables of the program and the prose in the folder "reference".
// node scripts/reference.mjs [objects/device ...]: what is missing or wrong in them, all or what begins so.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { installPackages, root } from './setup.mjs';

const tools = join(root, 'dist', 'tools');

/** `buildHost` is handed in by scripts/build.mjs, which needs this module. */
async function loadReference(buildHost) {
    await buildHost({ reference: join(root, 'scripts', 'reference', 'Build.ts') }, tools);
    const { BuildReference, WriteFiles } = await import(pathToFileURL(join(tools, 'reference.js')).href);
    return { WriteFiles, ...BuildReference(join(root, 'reference')) };
}

export async function buildReference(buildHost, pages) {
    const { files, holes, faults, mustBeWhole, WriteFiles } = await loadReference(buildHost);
    WriteFiles(pages, files);
    if (holes.length + faults.length === 0) return;
    const line = `The reference lacks ${holes.length} texts and has ${faults.length} faults; node scripts/reference.mjs lists them.`;
    if (mustBeWhole) throw new Error(line);
    process.stdout.write(`${line}\n`);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
    installPackages();
    const { holes, faults } = await loadReference((await import('./build.mjs')).buildHost);
    const wanted = process.argv.slice(2);
    const print = (title, found) => {
        const shown = found.filter(line => wanted.length === 0 || wanted.some(start => line.startsWith(start)));
        if (shown.length > 0) process.stdout.write(`${title} (${shown.length}):\n${shown.map(line => `    ${line}\n`).join('')}`);
        return shown.length;
    };
    const count = print('Not written yet', holes) + print('Wrong', faults);
    if (count === 0) process.stdout.write('Nothing is missing or wrong.\n');
    process.exitCode = count > 0 ? 1 : 0;
}
