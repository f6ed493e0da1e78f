import { nextTick } from 'vue';

const removersIn = (list: Element) => [...list.querySelectorAll<HTMLElement>('[data-remove]')];

/**
 * The pressed button goes with its row: the one that comes up in its place takes the focus. To be called in the same turn. The list is
 * marked with `data-rows`, the buttons that remove a row with `data-remove`.
 */
export async function HandOnFocus(): Promise<void> {
    const pressed = document.activeElement;
    const list = pressed?.closest('[data-rows]');
    if (!list) return;
    const at = removersIn(list).indexOf(pressed as HTMLElement);
    await nextTick();
    if (document.activeElement === document.body) (removersIn(list)[at] ?? removersIn(list).at(-1))?.focus();
}

/**
 * Keys for rows that have none of their own. A control holds what is typed in it until that is a value: by such a key it stays with
 * its row when one above goes. The list is marked as for `HandOnFocus`.
 */
export function useRowKeys() {
    const keys: number[] = [];
    let used = 0;
    return {
        KeyAt: (index: number): number => (keys[index] ??= used++),
        /** To be called in the same turn as the row goes, after it. */
        Remove(index: number): void {
            keys.splice(index, 1);
            void HandOnFocus();
        },
    };
}
