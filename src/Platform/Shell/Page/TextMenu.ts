/*
 * Shows a clipboard menu at the place of a context click in a text field. The host and its
 * listeners are made once, while each opening builds a new list from the field's state at that
 * moment. `list` is also the flag for being open: the key listener leaves keys alone while it is
 * undefined.
 */
import { announce, menuHost, MenuList, swallow, type MenuEntry } from './MenuList';
import type { EditCommand, Tell } from './Setup';
import { isTextField, type TextField } from './TextFields';

function entriesFor(field: TextField, tell: Tell): (MenuEntry | 'separator')[] {
    const canCopy = field.type !== 'password' && String(getSelection()) !== '';
    const entry = (label: string, letter: string, command: EditCommand, enabled: boolean): MenuEntry => ({
        label,
        keys: `Ctrl+${letter}`,
        disabled: !enabled,
        choose: () => tell('edit', command),
    });
    return [
        entry('Cut', 'X', 'cut', canCopy && !field.readOnly),
        entry('Copy', 'C', 'copy', canCopy),
        entry('Paste', 'V', 'paste', !field.readOnly),
        'separator',
        entry('Select all', 'A', 'selectAll', field.value !== ''),
    ];
}

/** The browser's own menu is never seen; text fields get one for the clipboard. */
export function replaceContextMenu(tell: Tell): void {
    let list: MenuList | undefined;
    // Also runs on blur and on clicks elsewhere with no menu open, hence the check before
    // announcing.
    const close = () => {
        if (list) announce('Menu closed');
        list = undefined;
        host.remove();
    };
    const { host, root } = menuHost('shell-text-menu', '', close);

    addEventListener('contextmenu', event => {
        const [field] = event.composedPath();
        // Must be read before preventDefault, which sets the same flag.
        const hasOwnMenu = event.defaultPrevented;
        event.preventDefault();
        if (hasOwnMenu || !isTextField(field)) return;
        list = new MenuList('Text menu', entriesFor(field, tell), close);
        announce(`${list.name}, open`);
        root.replaceChildren(list.element);
        // The host has to be in the document before its list is measured, since a detached element
        // has width 0. In a window 800 wide, a 200 wide list opened at 700 moves to 600.
        document.body.after(host);
        host.style.left = `${Math.min(event.clientX, innerWidth - list.element.offsetWidth)}px`;
        host.style.top = `${Math.min(event.clientY, innerHeight - list.element.offsetHeight)}px`;
    });
    addEventListener(
        'keydown',
        event => {
            if (!list) return;
            if (event.ctrlKey || event.altKey) return close(); // the keys that the entries name, and those of the menu bar
            swallow(event);
            if (event.key === 'Escape' || event.key === 'Tab') close();
            else list.takeKey(event.key);
        },
        true,
    );
}
