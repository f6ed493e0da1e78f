/*
 * Brings a running program to its commands page and returns the actions by which a test works it.
 * A test picks a command with `open`, fills it with `type`, which finds each field through
 * `control`, and ends with `send`. The buttons and fields are looked up anew at every use, so the
 * same object serves one command after another.
 */
import type { Typed } from './CommandCases';
import type { Driver } from './Driver';

/** Opens the commands window, and works it as a user does. */
export async function OpenCommands({ main, logged }: Driver) {
    // The log is awaited first, so that nothing is sent before the network is connected.
    await logged('BACnet network connected');
    await main.getByRole('button', { name: 'Commands', exact: true }).click();
    const page = main.locator('[data-command]');

    function control(key: string) {
        if (/^[A-Z]/.test(key)) return page.getByLabel(key, { exact: true }).first();
        // A list cell is found by the end of its id alone; a plain key must also lie within its
        // own field, as other ids could end alike.
        return page.locator(key.includes('-') ? `[id$="-${key}"]` : `[data-field="${key}"] [id$="-${key}"]`);
    }

    async function type(values: Typed = {}): Promise<void> {
        for (const [key, value] of Object.entries(values)) {
            const field = control(key);
            // 'BUTTON combobox' is opened and an option clicked, 'INPUT combobox' is also filled
            // to narrow the options, and a plain input is only filled.
            const kind = await field.evaluate(element => `${element.tagName} ${element.getAttribute('role')}`);
            // Not in its middle: where an entry of the last list was clicked just now, this would be the second half of a double click.
            if (value === true || kind.endsWith('combobox')) await field.click({ position: { x: 6, y: 6 } });
            if (value !== true && kind !== 'BUTTON combobox') await field.fill(value);
            if (value !== true && kind.endsWith('combobox'))
                await main
                    .getByRole('option', { name: new RegExp(`^${value}`) })
                    .first()
                    .click();
        }
    }

    return {
        page,
        type,
        press: (name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click(),
        async open(title: string): Promise<void> {
            await main.getByLabel('Filter commands').fill(title);
            await main
                .locator('.k-nav-item')
                .filter({ has: main.getByText(title, { exact: true }) })
                .first()
                .click();
            await page.getByRole('heading', { name: title, exact: true }).first().waitFor();
        },
        async chooseDevice(instance: number): Promise<void> {
            const head = page.getByRole('button', { name: /^Network Target/ });
            // A click on a head that is already open would close it and hide the field.
            if ((await head.getAttribute('aria-expanded')) === 'false') await head.click();
            await type({ destinationDevice: String(instance) });
        },
        send: () => page.getByRole('button', { name: /^Send request/ }).click(),
    };
}
