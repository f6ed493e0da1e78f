import { Shell } from '../../src/Platform/Shell';
import { contentSecurityPolicy } from './Policy';

/** A program as small as can be: a window, and a client process. Tells the displays once both are there. */
const [pageRoot = '', pageScript = '', client = '', profileRoot = ''] = process.argv.slice(2);
const shell = new Shell({ name: 'shell-program', pageRoot, pageScript, profileRoot, contentSecurityPolicy });
const clientWindow = shell.createNodeWindow('client', client);
const clientLoaded = new Promise<void>(resolve => clientWindow.once('loaded', resolve));
const window = await shell.createWindow({ name: 'main', page: 'first.html', center: true });
await Promise.all([clientLoaded, new Promise<void>(resolve => window.once('loaded', resolve))]);
process.stdout.write(JSON.stringify(await shell.displays()));
