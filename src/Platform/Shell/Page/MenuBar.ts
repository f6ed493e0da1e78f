/*
 * Builds the menu bar in a shadow root and drives it by pointer and keys without moving the focus.
 * `current` and `isOpen` hold its state; after setup only turnTo writes them, and it redraws the
 * menus to match. The title buttons and a capturing keydown listener on the window both lead
 * there. A chosen entry closes the bar first and then tells the main process its item number.
 */
import { announce, element, menuHost, MenuList, sheetOf, swallow, whenBodyIsThere } from './MenuList';
import type { PageMenu, Tell } from './Setup';

/** Beside the menus the page may show something of its own over the bar. */
const pageStyle = `:root { --shell-menu-height: 29px; } body { padding-top: var(--shell-menu-height) !important; }
body::before { content: ''; position: fixed; inset: 0 0 auto; height: 28px; background: var(--canvas, Canvas);
    border-bottom: 1px solid var(--border, GrayText); }`;

const barStyle = `
:host { inset: 0 auto auto 0; height: 28px; display: flex; }
.menu { position: relative; }
.menu > button { height: 28px; padding: 0 10px; }
.menu > button:hover, .current > button { background: var(--accent-soft, ButtonFace); }
.list { display: none; top: 28px; left: 0; min-width: 260px; }
.open .list { display: block; }`;

/** Systems draw such pictures unevenly, or as an empty box. */
const withoutPicture = (label: string) => label.replace(/^\p{Extended_Pictographic}\ufe0f? /u, '');

/** App windows of the browser have no menu bar of their own: this one stands above the page's body. */
export function drawMenuBar(menus: PageMenu[], tell: Tell): void {
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheetOf(pageStyle)];
    /** The menu that the keys go to; after F10 it is not open yet. */
    let current: number | undefined;
    let isOpen = false;
    const close = () => turnTo(undefined, false);
    const { host, root } = menuHost('shell-menu-bar', barStyle, close);
    host.role = 'menubar';

    const drawn = menus.map(({ label, items }, index) => {
        const box = element('div', 'menu');
        const title = element('button', '', label);
        title.role = 'menuitem';
        title.ariaHasPopup = 'menu';
        title.onclick = () => (isOpen && current === index ? close() : turnTo(index, true));
        title.onpointerenter = () => isOpen && turnTo(index, true);
        const entries = items.map(item =>
            item === 'separator' ? item : { ...item, label: withoutPicture(item.label), choose: () => tell('menu', item.item) },
        );
        const list = new MenuList(`${label} menu`, entries, close);
        box.append(title, list.element);
        root.append(box);
        return { box, title, list };
    });

    // The announcement reads the old `current`, so it must come before the assignment: a blur or
    // an outside click with no menu active then says nothing. Calling `mark()` without a button
    // clears the highlight in the lists, so an entry can only be marked after this has run.
    function turnTo(index: number | undefined, open: boolean): void {
        if (index !== undefined) announce(`${drawn[index]?.list.name}, ${open ? 'open' : 'closed'}`);
        else if (current !== undefined) announce('Menu closed');
        [current, isOpen] = [index, open];
        drawn.forEach(({ box, title, list }, at) => {
            box.classList.toggle('current', at === index);
            title.ariaExpanded = String(box.classList.toggle('open', at === index && open));
            list.mark();
        });
    }

    // Because turnTo has cleared the mark, Home lands on the first entry, and ArrowUp computes
    // max(-1, 0) - 1 = -1, which is the last.
    function open(index: number, key = 'Home'): void {
        turnTo(index, true);
        drawn[index]?.list.takeKey(key);
    }

    function takeKey(key: string, index: number): void {
        // Adding the length keeps the remainder from going negative: with three menus, left from 0
        // gives (0 - 1 + 3) % 3 = 2. Passing `isOpen` on lets a closed bar move its highlight
        // without opening.
        const sideways = { ArrowLeft: -1, ArrowRight: 1 }[key];
        if (sideways) turnTo((index + sideways + drawn.length) % drawn.length, isOpen);
        else if (key === 'Escape' || key === 'Tab' || key === 'F10') close();
        else if (isOpen) drawn[index]?.list.takeKey(key);
        else if (key === 'ArrowDown' || key === 'Enter' || key === ' ') open(index);
        else if (key === 'ArrowUp') open(index, key);
    }

    // While a menu is current, a key without Alt is swallowed even if takeKey ignores it, so
    // nothing is typed into the focused field.
    addEventListener(
        'keydown',
        event => {
            const { key, altKey, ctrlKey, shiftKey } = event;
            const byLetter =
                altKey && !ctrlKey ? menus.findIndex(({ label }) => label[0]?.toLowerCase() === key.toLowerCase()) : -1;
            if (byLetter >= 0) open(byLetter);
            else if (altKey)
                return; // Alt+F4 still closes the window
            else if (current !== undefined) takeKey(key, current);
            else if (key === 'F10' && !shiftKey) turnTo(0, false);
            else return;
            swallow(event);
        },
        true,
    );

    whenBodyIsThere(() => document.body.before(host));
}
