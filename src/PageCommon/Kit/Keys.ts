import type { ObjectDirective } from 'vue';
import type { Point } from './Types';

/** Where a key moves a cursor in a list of `count` rows; none for other keys. */
export function RowAfterKey(key: string, at: number, count: number, page = 10): number | undefined {
    const targets: Record<string, number> = {
        ArrowDown: at + 1,
        ArrowUp: at - 1,
        PageDown: at + page,
        PageUp: at - page,
        Home: 0,
        End: count - 1,
    };
    const target = targets[key];
    return target === undefined || count === 0 ? undefined : Math.max(0, Math.min(count - 1, target));
}

export const IsMenuKey = (event: KeyboardEvent): boolean =>
    event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey);

/** Keeps the repeats of a held key from what its first press has opened: a list would choose by them, a form be sent. */
export function DropRepeats(event: KeyboardEvent): void {
    if (!event.repeat) return;
    event.preventDefault();
    event.stopPropagation();
}

/** Where the menu of a row opens: at the pointer, or under the row when a key asked for it. */
export function MenuPoint(event: Event, row?: Element | null): Point {
    if (event instanceof MouseEvent) return { x: event.clientX, y: event.clientY };
    const box = (row ?? document.activeElement ?? document.body).getBoundingClientRect();
    return { x: box.left + 48, y: box.bottom };
}

const CHOSEN = '[aria-selected=true], [aria-checked=true], [aria-current], [aria-pressed=true]';
const buttonsOf = (group: HTMLElement) => [...group.querySelectorAll<HTMLElement>('button:not(:disabled)')];

function keepOneStop(group: HTMLElement): void {
    const buttons = buttonsOf(group);
    const stop = buttons.find(one => one === document.activeElement) ?? buttons.find(one => one.matches(CHOSEN)) ?? buttons[0];
    for (const button of buttons) button.tabIndex = button === stop ? 0 : -1;
}

/**
 * Makes a group of buttons one stop of Tab, with arrows, Home and End inside.
 * With `.choose` the button that an arrow reaches is pressed too, as in a radio group.
 */
export const vRoving: ObjectDirective<HTMLElement, undefined, 'choose' | 'vertical'> = {
    mounted(group, { modifiers }) {
        const [back, on] = modifiers.vertical ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight'];
        keepOneStop(group);
        group.addEventListener('focusin', () => keepOneStop(group));
        group.addEventListener('keydown', event => {
            const buttons = buttonsOf(group);
            const at = buttons.findIndex(button => button === event.target);
            const target = { [back]: at - 1, [on]: (at + 1) % buttons.length, Home: 0, End: -1 }[event.key];
            if (at < 0 || target === undefined || event.altKey || event.ctrlKey) return;
            event.preventDefault();
            buttons.at(target)?.focus();
            if (modifiers.choose) buttons.at(target)?.click();
        });
    },
    updated: keepOneStop,
};
