import { ref, watch } from 'vue';

/** After a minute without a sign, its user counts as gone. */
const AWAY_MS = 60_000;
/** Whoever wakes a screen taps on until it shows something. */
const SAME_TAPS_MS = 1000;

/** By the wall clock: the other one can stand still while the computer sleeps. */
const isWithin = (ms: number, time: number) => Math.abs(Date.now() - time) < ms;

let lastSign = Date.now();
let lastTap = 0;
/** The last press was an Enter or Space that found its user gone, or went on tapping after such a one. */
const isStray = ref(false);

const noteSign = () => void (lastSign = Date.now());

function noteKey({ key, ctrlKey }: KeyboardEvent): void {
    const isTap = (key === 'Enter' || key === ' ') && !ctrlKey;
    isStray.value = isTap && (!isWithin(AWAY_MS, lastSign) || (isStray.value && isWithin(SAME_TAPS_MS, lastTap)));
    lastTap = Date.now();
    noteSign();
}

/** The space bar presses a button when it is let go. */
const noteRelease = () => void (lastTap = Date.now());

/** Only now, not when the button goes down: what this takes away must not move what is being clicked. */
function noteClick({ detail }: MouseEvent): void {
    if (detail > 0) isStray.value = false; // else a key has pressed
}

const options = { capture: true, passive: true };
for (const sign of ['pointermove', 'pointerdown', 'wheel']) window.addEventListener(sign, noteSign, options);
window.addEventListener('keydown', noteKey, options);
window.addEventListener('keyup', noteRelease, options);
window.addEventListener('click', noteClick, options);

/**
 * For buttons that change something on a device: they keep the focus, and a key that was only to wake the screen would press them.
 * `isPressRefused`: such a key was refused, and its user has done nothing since.
 */
export function useStrayKeys() {
    const isPressRefused = ref(false);
    watch(isStray, () => (isPressRefused.value = false), { flush: 'sync' });

    /** To be asked by what a press starts, before it does anything. */
    const RefusesPress = (): boolean => (isPressRefused.value = isStray.value && isWithin(SAME_TAPS_MS, lastTap));

    return { isPressRefused, RefusesPress };
}
