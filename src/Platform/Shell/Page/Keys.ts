import type { PageAccelerator, Tell } from './Setup';

/** What remains of the browser's keys: those for editing text. */
const editing = {
    ctrl: new Set([
        'a',
        'c',
        'v',
        'x',
        'z',
        'y',
        'backspace',
        'delete',
        'arrowleft',
        'arrowright',
        'arrowup',
        'arrowdown',
        'home',
        'end',
        'enter',
        'insert',
    ]),
    ctrlShift: new Set(['v', 'z', 'arrowleft', 'arrowright', 'arrowup', 'arrowdown', 'home', 'end']),
};

/** In small letters. On a keyboard of another script, such as a Cyrillic one, shortcuts go by the Latin letter at the same place. */
export const keyOf = ({ key, code }: KeyboardEvent): string =>
    ((/^[^\x00-\x7f]$/.test(key) && /^Key(.)$/.exec(code)?.[1]) || key).toLowerCase();

function isBrowserShortcut(event: KeyboardEvent): boolean {
    // AltGr counts as Ctrl and Alt on Windows, and Alt with the number pad types characters
    if (event.getModifierState('AltGraph')) return false;
    const key = keyOf(event);
    if (key.startsWith('browser')) return true; // Back, Reload, Home and the like on the keyboard
    if (event.ctrlKey || event.metaKey) return !(event.shiftKey ? editing.ctrlShift : editing.ctrl).has(key);
    if (event.altKey) return key !== 'f4' && key !== 'tab' && !event.code.startsWith('Numpad');
    if (event.shiftKey && key === 'f10') return false; // opens a context menu
    return (event.shiftKey && key === 'escape') || /^f\d+$/.test(key);
}

const matches = (event: KeyboardEvent, accelerator: PageAccelerator) =>
    keyOf(event) === accelerator.key &&
    (event.ctrlKey || event.metaKey) === accelerator.ctrl &&
    event.shiftKey === accelerator.shift &&
    event.altKey === accelerator.alt;

/** The program's accelerators come first, then the page's own keys; the browser's shortcuts are off. */
export function guardKeys(accelerators: PageAccelerator[], tell: Tell): void {
    addEventListener(
        'keydown',
        event => {
            const accelerator = accelerators.find(candidate => matches(event, candidate));
            if (!accelerator) return;
            event.preventDefault();
            event.stopImmediatePropagation();
            if (!event.repeat) tell('menu', accelerator.item);
        },
        true,
    );
    addEventListener('keydown', event => isBrowserShortcut(event) && event.preventDefault());
}
