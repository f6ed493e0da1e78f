/*
 * Splits an application menu into plain data for pages and the items with their click functions,
 * which stay here. Menu entries and accelerators refer to an item by its index in one list that
 * runs through all the menus, and `run` leads from that index back to the click.
 */
import type { PageAccelerator, PageMenu, PageMenuItem } from './Page/Setup';
import type { AppWindow, MenuItem } from './Types';

const keyNames: Record<string, 'ctrl' | 'shift' | 'alt'> = {
    ctrl: 'ctrl',
    control: 'ctrl',
    commandorcontrol: 'ctrl',
    shift: 'shift',
    alt: 'alt',
};

/**
 * "CommandOrControl+Shift+S" gives ctrl and shift set and the key "s".
 */
function acceleratorOf(item: number, text: string): PageAccelerator {
    const accelerator: PageAccelerator = { item, key: '', ctrl: false, shift: false, alt: false };
    for (const part of text.toLowerCase().split('+')) {
        const modifier = keyNames[part];
        if (modifier) accelerator[modifier] = true;
        else accelerator.key = part;
    }
    return accelerator;
}

const readable = (accelerator = '') => accelerator.replace(/CommandOrControl|Control/i, 'Ctrl');

/** The application menu as pages get it: a page names the item that was chosen, the program runs it. */
export class Menu {
    readonly menus: PageMenu[] = [];
    readonly accelerators: PageAccelerator[] = [];
    private readonly items: MenuItem[] = [];

    constructor(menu: MenuItem[]) {
        for (const { label = '', items = [] } of menu) {
            const numbered = items.map(item => this.number(item));
            this.menus.push({ label, items: numbered.filter(item => item !== undefined) });
        }
    }

    run(item: number, focused: AppWindow): void {
        // A number without an item, or an item without a click, does nothing.
        this.items[item]?.click?.(focused);
    }

    private number(item: MenuItem): PageMenuItem | 'separator' | undefined {
        // Hidden items and separators take a number too, so numbers and indexes stay equal.
        const number = this.items.push(item) - 1;
        // Comes before the test for hidden: a hidden item keeps its accelerator.
        if (item.accelerator) this.accelerators.push(acceleratorOf(number, item.accelerator));
        if (item.hidden) return undefined;
        return item.separator ? 'separator' : { item: number, label: item.label ?? '', keys: readable(item.accelerator) };
    }
}
