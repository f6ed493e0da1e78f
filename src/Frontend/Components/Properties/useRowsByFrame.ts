import { computed, onScopeDispose, shallowRef, watch } from 'vue';

const ROWS_PER_FRAME = 12;
/** A longer table draws only what is in view, and needs to know its length. */
const MAX_PACED_ROWS = 100;

/** A page's rows, the top ones first and some more after each frame: all at once would hold up the click that opens the page. */
export function useRowsByFrame<Row>(rows: () => readonly Row[]) {
    const limit = shallowRef(ROWS_PER_FRAME);
    let frame = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;

    const grow = () => (limit.value = limit.value < MAX_PACED_ROWS ? limit.value + ROWS_PER_FRAME : Infinity);
    function stop(): void {
        cancelAnimationFrame(frame);
        clearTimeout(timer);
    }
    watch(
        () => rows().length > limit.value && limit.value,
        isShort => {
            stop();
            // What the frame's own callback changed would still be drawn in that frame.
            if (isShort) frame = requestAnimationFrame(() => (timer = setTimeout(grow)));
        },
        { immediate: true },
    );
    onScopeDispose(stop);
    return computed(() => (rows().length > limit.value ? rows().slice(0, limit.value) : rows()));
}
