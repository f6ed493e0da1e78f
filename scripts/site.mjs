// npm run site [-- --first-run] [-- --large] [-- --bus] [-- --hubs]: the program on a played building, with documents that are thrown away.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { startDisplay } from './display.mjs';
import { fail, installPackages, installTools, needsDisplay, root } from './setup.mjs';

if (process.platform !== 'linux') fail('The played site needs the network namespaces of Linux.');
process.chdir(root);
installPackages();
installTools({ forTests: true });
/**
 * It is imported here and not at the top, because a static import would be loaded before the
 * packages are installed.
 */
const { buildAll, buildHost, isStale } = await import('./build.mjs');
if (isStale()) await buildAll();
if (needsDisplay()) {
    // The display is set in this process's own environment, since the site is imported into this
    // same process below and not started as another one.
    process.env.DISPLAY = (await startDisplay({ windowManager: true })).name;
    process.stdout.write(`There is no display: the program runs on the virtual one ${process.env.DISPLAY}.\n`);
}
const out = join(root, 'dist', 'site');
await buildHost({ site: join(root, 'test', 'program', 'OpenSite.ts') }, out);
// As a file URL the path also holds when a folder's name contains "#" or "%", which would be
// misread in a plain specifier.
await import(pathToFileURL(join(out, 'site.js')).href).catch(error => fail(`The site could not be opened: ${error.message}`));
