/** As most systems have it. Only a `pointerdown` goes by it: the other events are counted by the browser. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PIXELS = 4;
const EVENTS = ['pointerdown', 'mousedown', 'click', 'dblclick'] as const;

/**
 * To be called when controls come up under the pointer, or go from there with the click `first`, or already with its `pointerup`.
 * Nobody has aimed at what is there now: until the next plain click the second half of a double click presses nothing in this
 * window.
 */
export function DropSecondHalf(first?: MouseEvent): void {
    const isAtFirst = ({ timeStamp, screenX, screenY }: MouseEvent) =>
        !!first &&
        timeStamp - first.timeStamp < DOUBLE_CLICK_MS &&
        Math.hypot(screenX - first.screenX, screenY - first.screenY) <= DOUBLE_CLICK_PIXELS;

    function drop(event: MouseEvent): void {
        if (event.detail > 1 || (event.type === 'pointerdown' && isAtFirst(event))) {
            event.preventDefault();
            event.stopImmediatePropagation();
        } else if (event.type === 'click' && event.timeStamp !== first?.timeStamp)
            for (const type of EVENTS) window.removeEventListener(type, drop, true);
    }
    for (const type of EVENTS) window.addEventListener(type, drop, true);
}
