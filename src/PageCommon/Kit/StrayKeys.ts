import { PlaceBeside } from './Tooltips';

/** After a minute without a sign, its user counts as gone. */
const AWAY_MS = 60_000;
/** Whoever wakes a screen taps on until it shows something. */
const SAME_TAPS_MS = 1000;
const TOLD_MS = 5000;

/** By the wall clock: the other one can stand still while the computer sleeps. */
const isWithin = (ms: number, time: number) => Math.abs(Date.now() - time) < ms;

/** Of Enter and Space. Whatever they only open tells by `aria-expanded`; a list that a text field has open is chosen from. */
function doesPress({ key, target }: KeyboardEvent): boolean {
    if (!(target instanceof Element)) return false;
    const expanded = target.getAttribute('aria-expanded');
    if (target.matches('input:not([type=checkbox], [type=radio])')) return key === 'Enter' && expanded !== 'false';
    return expanded === null && target.matches('button, input, [role=option], [role=menuitem]');
}

/**
 * Controls keep the focus, and a key that was only to wake the screen would press them. So an Enter or Space that is its user's first
 * sign for a minute presses nothing, nor do those that are tapped right after it. Answers what stops it.
 */
export function RefuseStrayKeys(): () => void {
    // A live region is only heard when it was there before its text.
    const hint = Object.assign(document.createElement('div'), { className: 'k-tooltip', role: 'status', ariaLive: 'polite' });
    document.body.append(hint);
    const listening = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    let lastSign = Date.now();
    let lastKey = 0;
    let isStray = false;

    const noteSign = () => void (lastSign = Date.now());

    function hide(): void {
        clearTimeout(timer);
        hint.textContent = '';
    }

    function refuse(event: KeyboardEvent): void {
        event.preventDefault(); // the button isn't held down then, and letting go of the space bar doesn't press it
        event.stopPropagation();
        clearTimeout(timer);
        timer = setTimeout(hide, TOLD_MS);
        if (!hint.textContent) hint.textContent = 'The first key after a minute presses nothing. Press again.';
        PlaceBeside(event.target as Element, hint);
    }

    function hearKey(event: KeyboardEvent): void {
        const { key, repeat } = event;
        const isTap = key === 'Enter' || key === ' ';
        isStray = isTap && (!isWithin(AWAY_MS, lastSign) || (isStray && (repeat || isWithin(SAME_TAPS_MS, lastKey))));
        lastSign = lastKey = Date.now();
        if (isStray && doesPress(event)) refuse(event);
        else hide();
    }

    /** Of a key that went to the menu bar only this is heard. Letters and Enter may have unlocked the computer. */
    function hearRelease({ key }: KeyboardEvent): void {
        if (key.length > 1 && key !== 'Enter') noteSign();
    }

    /** A screen that is unlocked gives the pointer back as a move over no distance. */
    function hearMove({ movementX, movementY }: PointerEvent): void {
        if (movementX || movementY) noteSign();
    }

    const options = { capture: true, passive: true, signal: listening.signal };
    window.addEventListener('keydown', hearKey, { ...options, passive: false });
    window.addEventListener('keyup', hearRelease, options);
    window.addEventListener('pointermove', hearMove, options);
    window.addEventListener('pointerdown', hide, options);
    for (const sign of ['pointerdown', 'wheel']) window.addEventListener(sign, noteSign, options);
    return () => listening.abort();
}
