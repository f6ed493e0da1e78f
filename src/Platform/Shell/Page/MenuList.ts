/**
 * What the menu bar and the menu of text fields share. Neither takes the focus: it stays in the field where the user was
 * typing, and a dialog that holds it has nothing to pull back. The keys are taken before the page sees them instead, and
 * a live region tells a screen reader what the focus would.
 */

/** After that time its user counts as gone, and a key may only have been to wake the screen. */
const AWAY_MS = 60_000;

export interface MenuEntry {
    label: string;
    keys: string;
    disabled?: boolean;
    choose(): void;
}

/** The page's design tokens where it has them; else the system's colours. */
const listStyle = `
:host { position: fixed; z-index: 2147483647; user-select: none; font: 13px var(--font-text, system-ui, sans-serif);
    color: var(--text, CanvasText); }
button { border: 0; background: none; font: inherit; color: inherit; outline: 0; }
.list { position: absolute; min-width: 200px; padding: 4px; border: 1px solid var(--border, GrayText); border-radius: 6px;
    background: var(--surface-raised, Canvas); box-shadow: var(--shadow-raised, 0 4px 14px #0003); }
.list button { display: flex; justify-content: space-between; align-items: center; gap: 32px; width: 100%; height: 28px;
    padding: 0 8px; border-radius: 4px; white-space: nowrap; }
.list button:disabled { opacity: 0.5; }
.keys { color: var(--text-muted, GrayText); }
.list .marked, .marked .keys { color: var(--on-accent, HighlightText); background: var(--accent, Highlight); }
hr { margin: 4px -4px; border: 0; border-top: 1px solid var(--border, GrayText); }`;

export function sheetOf(text: string): CSSStyleSheet {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text);
    return sheet;
}

export function element<Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    className: string,
    text = '',
): HTMLElementTagNameMap[Tag] {
    const made = document.createElement(tag);
    made.className = className;
    made.textContent = text;
    if (tag === 'button') made.tabIndex = -1;
    return made;
}

let voice: HTMLElement | undefined;

/** A live region is only heard when it was there before its text. */
function placeVoice(): void {
    if (voice) return;
    const made = (voice = document.createElement('shell-menu-voice'));
    made.ariaLive = 'assertive';
    made.style.cssText = 'position: fixed; top: 0; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%)';
    whenBodyIsThere(() => document.body.after(made));
}

export function announce(text: string): void {
    if (voice && voice.textContent !== text) voice.textContent = text;
}

export function whenBodyIsThere(place: () => void): void {
    if (document.body) place();
    else addEventListener('DOMContentLoaded', place, { once: true });
}

/** An element of the shell's own, outside the page's styles; `close` runs when the user turns to something else. */
export function menuHost(tag: string, style: string, close: () => void): { host: HTMLElement; root: ShadowRoot } {
    placeVoice();
    const host = document.createElement(tag);
    const root = host.attachShadow({ mode: 'open' });
    root.adoptedStyleSheets = [sheetOf(listStyle + style)];
    addEventListener(
        'pointerdown',
        event => {
            if (!event.composedPath().includes(host)) return close();
            event.stopImmediatePropagation(); // to a dialog it would be a click outside
        },
        true,
    );
    host.addEventListener('mousedown', event => event.preventDefault());
    addEventListener('blur', close);
    return { host, root };
}

/** Keeps a key from the page. */
export function swallow(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
}

export class MenuList {
    readonly element = element('div', 'list');
    private readonly buttons: HTMLButtonElement[] = [];
    private marked?: HTMLButtonElement;
    private markedAt = 0;

    constructor(
        readonly name: string,
        entries: (MenuEntry | 'separator')[],
        private readonly close: () => void,
    ) {
        this.element.role = 'menu';
        this.element.ariaLabel = name;
        for (const entry of entries) {
            this.element.append(entry === 'separator' ? document.createElement('hr') : this.draw(entry));
        }
        this.element.onpointerleave = () => this.mark();
    }

    mark(button?: HTMLButtonElement): void {
        this.marked?.classList.remove('marked');
        this.marked = button;
        this.markedAt = Date.now();
        if (!button) return;
        button.classList.add('marked');
        const words = [...button.childNodes].map(({ textContent }) => textContent).filter(Boolean);
        announce([this.name, ...words, `${this.buttons.indexOf(button) + 1} of ${this.buttons.length}`].join(', '));
    }

    takeKey(key: string): void {
        const at = this.marked ? this.buttons.indexOf(this.marked) : -1;
        const next = { ArrowDown: at + 1, ArrowUp: Math.max(at, 0) - 1, Home: 0, End: -1 }[key];
        if (next !== undefined) this.mark(this.buttons.at(next % this.buttons.length));
        else if (key !== 'Enter' && key !== ' ') return;
        else if (Date.now() - this.markedAt < AWAY_MS) this.marked?.click();
        else this.close();
    }

    private draw({ label, keys, disabled = false, choose }: MenuEntry): HTMLElement {
        const button = element('button', '', label);
        button.role = 'menuitem';
        button.disabled = disabled;
        button.append(element('span', 'keys', keys));
        if (disabled) return button;
        // A screen that is unlocked gives the pointer back as a move over no distance: nobody has pointed to an entry by that.
        button.onpointermove = ({ movementX, movementY }) => (movementX || movementY) && this.mark(button);
        button.onclick = () => {
            this.close();
            choose();
        };
        this.buttons.push(button);
        return button;
    }
}
