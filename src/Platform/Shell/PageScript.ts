/** Runs in every page before any of its own scripts: the page's end of the channels, the guards, the menu bar. */
import { Endpoint } from './Endpoint';
import { unpackBatch } from './Page/Batch';
import { channelsOf } from './Page/Channels';
import { guardNavigation, guardPointer, reportPermissions, reportState, stayAwake } from './Page/Guards';
import { guardKeys } from './Page/Keys';
import { drawMenuBar } from './Page/MenuBar';
import { shellChannel, type PageSetup, type Tell } from './Page/Setup';
import { replaceContextMenu } from './Page/TextMenu';
import { guardUndo } from './Page/Undo';

declare const shellSetup: PageSetup;

function start(setup: PageSetup, post: (text: string) => void): void {
    const endpoint = new Endpoint({
        post(text) {
            post(text);
            return true;
        },
    });
    const tell: Tell = (kind, payload) => void endpoint.send(shellChannel + kind, payload);
    Object.defineProperty(window, setup.receive, {
        value: (batch: () => void) => unpackBatch(batch).forEach(text => endpoint.take(text)),
    });
    Object.defineProperty(window, 'shellChannels', { value: channelsOf(endpoint), configurable: true });
    guardNavigation(tell);
    guardPointer();
    guardKeys(setup.accelerators, tell);
    guardUndo();
    replaceContextMenu(tell);
    reportPermissions(tell);
    reportState(tell, setup.least);
    if (setup.menu) drawMenuBar(setup.menu, tell);
    stayAwake();
}

const scope = window as unknown as Record<string, (text: string) => void>;
const post = scope[shellSetup.post];
delete scope[shellSetup.post]; // no script of the page, nor of a frame in it, gets the bare way out
if (post && window === window.top) start(shellSetup, post);
