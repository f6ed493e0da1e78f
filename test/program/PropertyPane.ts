/*
 * Drives the window from a fresh start to one device's properties: it scans the site, picks the
 * device in the tree and hands back helpers bound to the properties pane. The scan is started
 * here, so a caller needs no scan of its own.
 */
import type { Driver } from '.';

/** Scans the site and opens the summary of one device. */
export async function OpenDevice({ main }: Driver, instance: number) {
    const pane = main.getByRole('region', { name: 'Properties', exact: true });
    await main.getByText('This Brindor').waitFor();
    await pane.getByRole('button', { name: 'Scan for devices' }).click();
    await main.getByRole('button', { name: 'Start scan' }).click();
    await main
        .getByRole('treeitem')
        .filter({ hasText: String(instance) })
        .first()
        .click();
    return {
        pane,
        hero: (text: string) => pane.locator('[data-hero]', { hasText: text }).waitFor(),
        press: (name: string | RegExp) => pane.locator('.hero').getByRole('button', { name, exact: true }).click(),
        // Goes by the device's link first, so the object is looked for among the device's own
        // links.
        async open(object: string | RegExp): Promise<void> {
            await pane.getByRole('link', { name: String(instance), exact: true }).click();
            await pane.getByRole('link', { name: object, exact: true }).click();
        },
    };
}
