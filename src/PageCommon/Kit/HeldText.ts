import { inject, provide, watch, type InjectionKey } from 'vue';

/**
 * A drop-down with search holds text that names no entry, and tells so by the browser's own validity. That alone keeps a form from
 * being sent. Whatever else uses what fields show asks `HoldsBack` first, as the main buttons do by themselves.
 */
const heldIn = (place: Element | null) =>
    [...(place?.querySelectorAll('input') ?? [])].filter(input => input.willValidate && input.validity.customError);

/** Fields that are used together stand in a form, or in an element that says so, such as a page of several forms. */
const placeOf = (user: Element) =>
    user.closest('[data-used-together]') ?? (user instanceof HTMLButtonElement ? user.form : null) ?? user.closest('form');

/** Whether a field that this control uses holds text. That field then shows itself. */
export function HoldsBack(user: Element): boolean {
    const [first] = heldIn(placeOf(user));
    return first?.checkValidity() === false;
}

export const HoldsText = (place: Element): boolean => heldIn(place).length > 0;

const KEPT: InjectionKey<(id: string) => string | undefined> = Symbol('kept');

/** For a place that shows one page at a time, and draws it anew when it comes back: the text that was held there comes back too. */
export function KeepHeldTexts(page: () => string, place: () => Element | null): void {
    const kept = new Map<string, Map<string, string>>();
    watch(page, (_, left) => kept.set(left, new Map(heldIn(place()).map(({ id, value }) => [id, value]))));
    provide(KEPT, id => {
        const text = kept.get(page())?.get(id);
        kept.get(page())?.delete(id);
        return text;
    });
}

export const useKeptText = (id: unknown): string | undefined => inject(KEPT, undefined)?.(String(id));

/** A line that came or went while a button of the mouse is down would move what is being pressed away from under the pointer. */
export function AfterPress(change: () => void): void {
    if (!document.documentElement.matches(':active')) return change();
    // The click follows the release.
    window.addEventListener('pointerup', () => setTimeout(change), { capture: true, once: true });
}
