/** As most systems have it. Only a `pointerdown` goes by it: the other events are counted by the browser. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PIXELS = 4;
const EVENTS = ['pointerdown', 'mousedown', 'click', 'dblclick'] as const;

type TextControl = HTMLInputElement | HTMLTextAreaElement;

/** A text field and where it stood at the press. Without one, a press is for whatever is under the pointer. */
type Aim = { readonly field: TextControl; readonly x: number; readonly y: number } | 'nobody' | undefined;

interface Press {
    readonly event?: MouseEvent;
    aim?: Aim;
    isDropped?: boolean;
}

let press: Press = {};
let before = press;

function aimOf({ target }: MouseEvent): Exclude<Aim, 'nobody'> {
    const place = target instanceof Element ? target.closest('button, .k-field') : null;
    const field = place?.querySelector<TextControl>('input, textarea');
    if (!field) return undefined;
    const { x, y } = field.getBoundingClientRect();
    return { field, x, y };
}

/** It may have been drawn anew. */
const fieldNow = (field: TextControl) =>
    field.isConnected ? field : document.querySelector<TextControl>(`:is(input, textarea)[id="${CSS.escape(field.id)}"]`);

function isAstray(aim: Aim, event: MouseEvent): boolean {
    if (!aim || aim === 'nobody') return !!aim;
    const hit = aimOf(event);
    return !hit || hit.field !== fieldNow(aim.field) || hit.x !== aim.x || hit.y !== aim.y;
}

/** Only a word of it would leave the rest beside what is typed next. Whoever was given the focus meanwhile keeps it. */
function selectAll(field: TextControl | null): void {
    const focused = document.activeElement;
    if (!field || (focused !== field && focused !== document.body)) return;
    field.focus();
    field.select();
}

const isNearLast = (event: MouseEvent) =>
    !!before.event &&
    event.timeStamp - before.event.timeStamp < DOUBLE_CLICK_MS &&
    Math.hypot(event.screenX - before.event.screenX, event.screenY - before.event.screenY) <= DOUBLE_CLICK_PIXELS;

/**
 * A double click is for the text field that it begins in, whatever has moved meanwhile: its second half reaches nothing else. In a
 * field that has moved it selects all the text.
 */
function hear(event: MouseEvent): void {
    if (event.button !== 0) return;
    const { type } = event;
    if (type === 'pointerdown') [before, press] = [press, { event, aim: aimOf(event) }];
    if (type === 'pointerdown' ? !isNearLast(event) : event.detail < 2) return;
    if (type === 'pointerdown' || type === 'mousedown') press.isDropped = isAstray(before.aim, event);
    if (type === 'mousedown') press.aim = before.aim;
    if (!press.isDropped) return;
    event.stopImmediatePropagation();
    if (type === 'pointerdown') return; // else no `mousedown` would come, by which the browser counts
    event.preventDefault();
    if (type === 'mousedown' && typeof press.aim === 'object') selectAll(fieldNow(press.aim.field));
}
for (const type of EVENTS) window.addEventListener(type, hear, true);
// Whoever turns the wheel between two presses has aimed anew.
window.addEventListener('wheel', () => (press = { isDropped: press.isDropped }), { capture: true, passive: true });

/**
 * To be called when controls come up under the pointer, or go from there. Nobody has aimed at what is there now: the second half of
 * the double click that may be under way presses nothing in this window. One that began in a text field stays for that field.
 */
export function DropSecondHalf(): void {
    press.aim ??= 'nobody';
    if (press.aim === 'nobody') press.isDropped = true;
}
