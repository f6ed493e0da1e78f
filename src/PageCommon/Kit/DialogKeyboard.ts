import { nextTick, type ObjectDirective } from 'vue';
import { TakeBackText } from './HeldText';
import { DropRepeats } from './Keys';

export interface DialogOptions {
    onClose?: () => unknown;
    /** Selector of the control to start on. */
    initialFocus?: string;
    /** False leaves the focus where it is. */
    focus?: boolean;
    /** Keeps the keys even when other dialogs open later. */
    topmost?: boolean;
}

export interface DialogHandle {
    Update(next: DialogOptions): void;
    Unregister(): void;
}

interface Entry extends DialogOptions {
    element: HTMLElement;
    opener: Element | null;
    closedFromKeyboard: boolean;
}

const FIELDS =
    'input:not([type=hidden]):not(:disabled), select:not(:disabled), button[role=combobox]:not(:disabled), textarea:not(:disabled)';
const CONTROLS = `a[href], button:not(:disabled), ${FIELDS}, [tabindex]:not(:disabled), [contenteditable]:not([contenteditable=false])`;

/** Bottom first. */
const stack: Entry[] = [];
/** Of a full page that is just going: it still covers its opener, and another page may be taking its place. */
let covered: HTMLElement | undefined;

/** What stood around an opener, nearest first: it may go together with the dialog, as a row whose deletion was confirmed. */
const surroundings = new WeakMap<Element, HTMLElement[]>();

const isModal = (element: Element) => element.getAttribute('aria-modal') === 'true';

function IsShown(control: HTMLElement, root: HTMLElement): boolean {
    for (let at: HTMLElement | null = control; at; at = at === root ? null : at.parentElement) {
        if (at.hidden || at.style.display === 'none' || at.style.visibility === 'hidden') return false;
    }
    return true;
}

const shownIn = (root: HTMLElement, selector: string) =>
    [...root.querySelectorAll<HTMLElement>(selector)].filter(control => IsShown(control, root));

/** The controls that Tab moves between, in the order of the element tree. Of a group of radios it stops at the chosen one. */
export function FocusableIn(root: HTMLElement): HTMLElement[] {
    const controls = shownIn(root, CONTROLS).filter(control => control.getAttribute('tabindex') !== '-1');
    const radios = controls.filter(control => control instanceof HTMLInputElement).filter(input => input.type === 'radio');
    const passed = new Set<HTMLElement>(
        radios.filter(radio => radios.some(other => other !== radio && other.name === radio.name && other.checked)),
    );
    return controls.filter(control => !passed.has(control));
}

function FirstFocus({ element, initialFocus }: Entry): HTMLElement {
    const body = element.querySelector('[data-dialog-body]') ?? element;
    const controls = FocusableIn(element);
    return (
        (initialFocus ? shownIn(element, initialFocus)[0] : undefined) ??
        shownIn(element, `[autofocus], ${FIELDS}`).find(field => field.hasAttribute('autofocus') || body.contains(field)) ??
        controls.find(control => !control.hasAttribute('data-dialog-close')) ??
        controls[0] ??
        element
    );
}

function noteSurroundings(opener: Element | null): void {
    if (!opener?.isConnected) return;
    const around: HTMLElement[] = [];
    for (let at = opener.parentElement; at && at !== document.body; at = at.parentElement) around.push(at);
    surroundings.set(opener, around);
}

/** The first control of the nearest thing around the opener that is still there. */
function neighbourOf(opener: Element): HTMLElement | undefined {
    for (const around of surroundings.get(opener) ?? []) {
        const control = around.isConnected && FocusableIn(around)[0];
        if (control) return control;
    }
    return undefined;
}

function keepTabInside(event: KeyboardEvent, element: HTMLElement): void {
    const focused = document.activeElement;
    // A drawer lies beside a full page, not under it.
    if (focused?.closest('.k-drawer') && !IsModalOpen()) return;
    const controls = FocusableIn(element);
    const [leaving, entering] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]];
    if (entering && focused !== leaving && focused !== element && element.contains(focused)) return;
    event.preventDefault();
    entering?.focus();
}

/** What Escape does first, in the dialog that has the keys or else in the page. */
export const TakeBackTextOnTop = (): boolean => TakeBackText(stack.at(-1)?.element ?? document.body);

function OnKeydown(event: KeyboardEvent): void {
    const top = stack.at(-1);
    if (event.defaultPrevented || event.isComposing) return;
    if (event.key === 'Escape' && TakeBackTextOnTop()) return event.preventDefault();
    if (!top) return;
    if (event.key === 'Tab') keepTabInside(event, top.element);
    // The press that opened the dialog, or chose a date, must not send the form as well.
    if (event.key === 'Enter' && !(event.target instanceof HTMLTextAreaElement)) DropRepeats(event);
    if (event.key !== 'Escape') return;
    event.preventDefault();
    top.closedFromKeyboard = true;
    top.onClose?.();
}

/** For whatever Escape undoes: a text that a field holds first, then the dialog on top. */
export const HearKeys = (): void => window.addEventListener('keydown', OnKeydown);

function release(entry: Entry): void {
    const index = stack.indexOf(entry);
    if (index < 0) return;
    stack.splice(index, 1);
    const { element, opener } = entry;
    const above = stack[index];
    if (above) {
        if (element.contains(above.opener)) above.opener = opener;
        return;
    }
    const focused = document.activeElement;
    const focusLeft = !focused || focused === document.body || element.contains(focused) || !element.isConnected;
    if (!focusLeft || !(opener instanceof HTMLElement) || opener === document.body) return;
    const handTo = (control?: HTMLElement) => control?.focus({ focusVisible: entry.closedFromKeyboard });
    handTo(opener);
    // What a full page has covered is shown again only when the page has gone.
    covered = opener;
    const below = stack.at(-1);
    void nextTick(() => {
        covered = undefined;
        if (document.activeElement !== document.body) return;
        if (opener.isConnected) handTo(opener);
        else if (stack.at(-1) === below) handTo(neighbourOf(opener));
    });
}

/** Whether a dialog that dims the window is shown. Shortcuts of the page behind it should rest then. */
export const IsModalOpen = (): boolean => stack.some(({ element }) => isModal(element));

/** Whether this dialog is the one that has the keys. */
export const IsTopDialog = (element: Element): boolean => stack.at(-1)?.element === element;

/** Gives a dialog the keys: Escape closes it, Tab stays inside, and it takes the focus and hands it back. */
export function RegisterDialog(element: HTMLElement, options: DialogOptions = {}): DialogHandle {
    const focused = document.activeElement;
    const opener = focused === document.body ? (covered ?? focused) : focused;
    noteSurroundings(opener);
    const entry: Entry = { ...options, element, opener, closedFromKeyboard: false };
    const blocks = (other: Entry) => other.topmost || (isModal(other.element) && !isModal(element));
    const blocking = options.topmost ? -1 : stack.findIndex(blocks);
    const above = stack[blocking];
    if (above) {
        // It slides in under the dialog that covers it, which hands the focus on to it when it goes.
        entry.opener = above.opener;
        stack.splice(blocking, 0, entry);
    } else stack.push(entry);
    HearKeys();

    if (options.focus !== false) {
        void nextTick(() => {
            if (!stack.includes(entry) || element.contains(document.activeElement)) return;
            const first = FirstFocus(entry);
            if (first === element && !element.hasAttribute('tabindex')) element.tabIndex = -1;
            const cover = stack[stack.indexOf(entry) + 1];
            if (cover) cover.opener = first;
            else first.focus();
        });
    }
    return {
        Update(next) {
            entry.onClose = next.onClose ?? entry.onClose;
            entry.initialFocus = next.initialFocus ?? entry.initialFocus;
        },
        Unregister: () => release(entry),
    };
}

type Binding = DialogOptions | (() => unknown) | undefined;
const optionsOf = (value: Binding): DialogOptions => (typeof value === 'function' ? { onClose: value } : (value ?? {}));
const handles = new WeakMap<HTMLElement, DialogHandle>();

/** Registers the element for as long as it is shown. Without a value it is no dialog. */
export const vDialogKeyboard: ObjectDirective<HTMLElement, Binding> = {
    mounted(element, { value }) {
        if (value) handles.set(element, RegisterDialog(element, optionsOf(value)));
    },
    updated: (element, { value }) => handles.get(element)?.Update(optionsOf(value)),
    beforeUnmount: element => handles.get(element)?.Unregister(),
};
