import type { Locator, Page } from 'playwright-core';

/** The ways in which a user works the controls. */
export interface Hand {
    press(control: Locator): Promise<void>;
    /** In place of what the field holds. */
    type(field: Locator, text: string): Promise<void>;
    /** Selects the first row of the tree that has this text. */
    select(page: Page, text: string): Promise<void>;
    /** Closes the drawer or the full page that is open. */
    leave(region: Locator): Promise<void>;
}

/** Looks from before the deed for what is shown for a moment only, such as a toast: this process may be late to look for it. */
export async function sees(passing: Locator, act: () => Promise<unknown>): Promise<void> {
    await Promise.all([passing.waitFor(), act()]);
}

const treeFilter = (page: Page) => page.getByPlaceholder(/^Filter device tree/);
export const TreeRow = (page: Page, text: string) => page.getByRole('treeitem').filter({ hasText: text }).first();

export const Mouse: Hand = {
    press: control => control.click(),
    async type(field, text) {
        await field.click({ clickCount: 3 });
        await field.page().keyboard.type(text);
    },
    async select(page, text) {
        await Mouse.type(treeFilter(page), text);
        await TreeRow(page, text).click();
    },
    async leave(region) {
        await region
            .getByRole('button', { name: /^Close/ })
            .first()
            .click();
        await region.waitFor({ state: 'hidden' });
    },
};

/** More than any page has stops. */
const MAX_KEYS = 150;

/** Tab leads to a control or to its group, and the arrows on from there. */
async function reach(control: Locator): Promise<void> {
    await control.waitFor();
    for (let keys = 0; keys < MAX_KEYS; keys++) {
        const key = await control.evaluate(element => {
            const focused = element.ownerDocument.activeElement;
            if (element.closest('label, button, a, input')?.contains(focused)) return undefined;
            if (element.closest('[role=toolbar], [role=radiogroup], .k-segments')?.contains(focused)) return 'ArrowRight';
            const isRow =
                element.closest('[role=grid], [role=treegrid]') === focused || element.closest('nav')?.contains(focused);
            return isRow ? 'ArrowDown' : 'Tab';
        });
        if (!key) return;
        await control.page().keyboard.press(key);
    }
    throw new Error(`No keys lead to ${String(control)}.`);
}

export const Keys: Hand = {
    async press(control) {
        await reach(control);
        await control.page().keyboard.press('Space');
    },
    async type(field, text) {
        await reach(field);
        await field.page().keyboard.press('Control+a');
        await field.page().keyboard.type(text);
    },
    async select(page, text) {
        await Keys.type(treeFilter(page), text);
        await TreeRow(page, text).waitFor();
        const marked = TreeRow(page, text).and(page.locator('[aria-selected=true]'));
        await page.keyboard.press('ArrowDown');
        await page.keyboard.press('Home');
        for (let keys = 0; keys < MAX_KEYS && (await marked.count()) === 0; keys++) await page.keyboard.press('ArrowDown');
        await marked.waitFor();
    },
    async leave(region) {
        // The first may only empty a filter.
        for (let keys = 0; keys < 2 && (await region.isVisible()); keys++) await region.page().keyboard.press('Escape');
        await region.waitFor({ state: 'hidden' });
    },
};
