/*
 * Puts devices and their objects straight into the tree of the open window, by a script text that
 * the page itself runs, and returns once the tree shows rows.
 */
import type { Page } from 'playwright-core';

/** Straight into the window's database: a scan would measure the network too. */
const FILL = (devices: number, objects: number) => `{
    const find = node => node?.props?.deviceTree ?? node?.props?.['device-tree']
        ?? [node?.component?.subTree, ...(Array.isArray(node?.children) ? node.children : [])].filter(Boolean).map(find).find(Boolean);
    const tree = find(document.querySelector('#app')._vnode);
    for (let device = 1; device <= ${devices}; device++) {
        const key = '/IP/10.47.' + (100 + (device >> 8)) + '.' + (device & 255) + ':47808/0//' + device;
        for (let object = 0; object < ${objects}; object++) {
            tree.InsertObject(key, object % 6, object);
            tree.UpdateName(key, object % 6, object, 'Point ' + object + ' of unit ' + device);
        }
    }
}`;

export async function FillTree(main: Page, devices: number, objects: number): Promise<void> {
    await main.evaluate(FILL(devices, objects));
    // The insert only changes data; a row appears when the page draws next, and callers go on to
    // click in what was filled.
    await main.getByRole('treeitem').first().waitFor();
}
