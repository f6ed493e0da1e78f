import { inject, nextTick, provide, watch, type InjectionKey } from 'vue';

/**
 * A drop-down with search holds text that names no entry, as a field for a clock does what is no date or time. Both tell so by the
 * browser's own validity. That alone keeps a form from being sent. Whatever else uses what fields show asks `HoldsBack` first, as the
 * main buttons do by themselves.
 */
const heldIn = (place: Element | null) =>
    [...(place?.querySelectorAll('input') ?? [])].filter(input => input.willValidate && input.validity.customError);

/** Fields that are used together stand in a form, or in an element that says so, such as a page of several forms. */
const placeOf = (user: Element) =>
    user.closest('[data-used-together]') ?? (user instanceof HTMLButtonElement ? user.form : null) ?? user.closest('form');

/** Those that had text when one was settled by the press or key that is under way. */
let filled: readonly HTMLInputElement[] = [];

/** To be called before a text is settled because its field is left: the choice may empty others, as another device a password. */
export function NoteFilledFields(): void {
    filled = [...document.querySelectorAll('input')].filter(({ value }) => value !== '');
    setTimeout(() => (filled = []));
}

/**
 * Whether a field that this control uses holds text, or was emptied by the very press or key that uses it: that was meant for what
 * stood there. The field then shows itself.
 */
export function HoldsBack(user: Element): boolean {
    const place = placeOf(user);
    const [held] = heldIn(place);
    if (held) return !held.checkValidity();
    const emptied = filled.find(input => place?.contains(input) && input.willValidate && input.value === '');
    emptied?.dispatchEvent(new Event('invalid')); // the section around it unfolds
    void nextTick(() => emptied?.focus());
    return !!emptied;
}

export const HoldsText = (place: Element): boolean => heldIn(place).length > 0;

/** The event by which a field is asked to go back from its text to what is chosen. */
export const GO_BACK = 'go-back';

/** One field at a time. False: none holds text. */
export function TakeBackText(place: Element): boolean {
    const [held] = heldIn(place);
    return !!held?.dispatchEvent(new Event(GO_BACK));
}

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

const isPressed = () => document.documentElement.matches(':active');

/**
 * For what follows when a press of the mouse leaves a field. Earlier it could move what is being pressed away from under the pointer.
 * At the release the click has its target, and finds it changed: a button that this enables takes the click.
 */
export function AtRelease(change: () => void): void {
    if (!isPressed()) return change();
    const over = new AbortController();
    function release(): void {
        over.abort();
        change();
    }
    for (const end of ['pointerup', 'pointercancel'])
        window.addEventListener(end, release, { capture: true, signal: over.signal });
}
