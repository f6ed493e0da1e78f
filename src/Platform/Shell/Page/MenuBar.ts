import type { PageMenu, PageMenuItem, Tell } from './Setup';

const HEIGHT = '29px';
const FONT = '13px system-ui, sans-serif';

const pageStyle = `:root { --shell-menu-height: ${HEIGHT}; } body { padding-top: var(--shell-menu-height) !important; }`;
/** The system's own colours follow the page's light or dark scheme. */
const shade = (percent: number) => `color-mix(in srgb, CanvasText ${percent}%, Canvas)`;
const chosen = 'color-mix(in srgb, #2f78d0 22%, Canvas)';

const barStyle = `
:host { position: fixed; inset: 0 0 auto 0; height: 28px; z-index: 2147483647; display: flex; user-select: none;
    font: ${FONT}; color: CanvasText; background: ${shade(5)}; border-bottom: 1px solid ${shade(17)}; }
button { border: 0; background: none; font: inherit; color: inherit; outline: 0; }
.menu { position: relative; }
.menu > button { height: 28px; padding: 0 10px; }
.menu > button:hover, .menu > button:focus-visible, .open > button { background: ${chosen}; }
.list { display: none; position: absolute; top: 28px; left: 0; min-width: 260px; padding: 4px 0;
    background: Canvas; border: 1px solid ${shade(22)}; box-shadow: 0 4px 14px #0003; }
.open .list { display: block; }
.list button { display: flex; justify-content: space-between; gap: 24px; width: 100%; padding: 6px 14px; text-align: left; white-space: nowrap; }
.list button:hover, .list button:focus { background: ${chosen}; }
.keys { color: ${shade(60)}; }
hr { border: 0; border-top: 1px solid ${shade(12)}; margin: 4px 0; }`;

function sheetOf(text: string): CSSStyleSheet {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text);
    return sheet;
}

function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, text = ''): HTMLElementTagNameMap[Tag] {
    const made = document.createElement(tag);
    made.className = className;
    made.textContent = text;
    return made;
}

/** A picture before a label goes when no font of this system has it: the user would see an empty box. */
function withoutEmptyBox(label: string): string {
    const [picture] = /^\p{Extended_Pictographic}\ufe0f? /u.exec(label) ?? [];
    if (!picture) return label;
    const canvas = document.createElement('canvas').getContext('2d')!;
    canvas.font = FONT;
    const widthOf = (text: string) => canvas.measureText(text).width;
    return widthOf(picture) === widthOf('\u{10ffff} ') ? label.slice(picture.length) : label; // that code is no character
}

function drawItem({ label, keys }: PageMenuItem, choose: () => void): HTMLElement {
    const entry = element('button', '', withoutEmptyBox(label));
    entry.role = 'menuitem';
    entry.append(element('span', 'keys', keys));
    entry.onclick = choose;
    return entry;
}

/** App windows of the browser have no menu bar of their own: this one stands above the page's body. */
export function drawMenuBar(menus: PageMenu[], tell: Tell): void {
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheetOf(pageStyle)];
    const host = document.createElement('shell-menu-bar');
    host.role = 'menubar';
    const root = host.attachShadow({ mode: 'open' });
    root.adoptedStyleSheets = [sheetOf(barStyle)];

    const boxes: HTMLElement[] = [];
    let open: HTMLElement | undefined;
    const show = (box?: HTMLElement) => {
        open?.classList.remove('open');
        open = box;
        open?.classList.add('open');
    };
    const focusIn = (box: HTMLElement | undefined, selector: string) => box?.querySelector<HTMLElement>(selector)?.focus();

    for (const menu of menus) {
        const box = element('div', 'menu');
        const title = element('button', '', menu.label);
        title.ariaHasPopup = 'menu';
        title.onclick = () => show(open === box ? undefined : box);
        box.onpointerenter = () => open && show(box);
        const list = element('div', 'list');
        list.role = 'menu';
        for (const item of menu.items) {
            if (item === 'separator') list.append(document.createElement('hr'));
            else
                list.append(
                    drawItem(item, () => {
                        show();
                        tell('menu', item.item);
                    }),
                );
        }
        box.append(title, list);
        boxes.push(box);
        root.append(box);
    }

    /** Left and right go from menu to menu, up and down from entry to entry. */
    host.addEventListener('keydown', event => {
        const current = root.activeElement as HTMLElement | null;
        const box = current?.closest<HTMLElement>('.menu');
        if (!current || !box) return;
        const sideways = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
        const along = { ArrowUp: -1, ArrowDown: 1 }[event.key];
        if (sideways) {
            const next = boxes.at((boxes.indexOf(box) + sideways) % boxes.length);
            if (open) show(next);
            focusIn(next, 'button');
        } else if (along) {
            show(box);
            const entries = [...box.querySelectorAll<HTMLElement>('.list button')];
            const at = entries.indexOf(current);
            entries.at(at === -1 ? (along === 1 ? 0 : -1) : (at + along) % entries.length)?.focus();
        } else return;
        event.preventDefault();
    });
    addEventListener('keydown', event => {
        if (event.key === 'Escape') show();
        else if (event.key === 'F10' && !event.shiftKey) focusIn(boxes[0], 'button');
    });
    addEventListener('pointerdown', event => event.composedPath().includes(host) || show(), true);
    addEventListener('blur', () => show());

    const place = () => document.body.before(host);
    if (document.body) place();
    else addEventListener('DOMContentLoaded', place, { once: true });
}
