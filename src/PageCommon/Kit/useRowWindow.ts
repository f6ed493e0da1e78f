import { computed, nextTick, onBeforeUnmount, onMounted, shallowRef, type ShallowRef } from 'vue';

/** Drawn beyond each edge, so that a turn of the wheel shows no blank. */
const SPARE_ROWS = 12;

interface RowWindowOptions {
    /** Holds the rows. It may lie anywhere inside the pane that scrolls. */
    body: Readonly<ShallowRef<HTMLElement | null>>;
    count: () => number;
    rowHeight: () => number;
    /** The few rows that are higher than the rest: index and extra pixels, by rising index. */
    extras?: () => readonly (readonly [number, number])[];
}

function scrollerOf(element: HTMLElement): HTMLElement {
    let at = element.parentElement;
    while (at && !/auto|scroll/.test(getComputedStyle(at).overflowY)) at = at.parentElement;
    return at ?? document.documentElement;
}

/** Which rows of a long list are in view. It is arithmetic alone: the cost doesn't grow with the list. */
export function useRowWindow({ body, count, rowHeight, extras = () => [] }: RowWindowOptions) {
    const top = shallowRef(0);
    // At first nothing is drawn. Once the pane is measured, and still in the same frame, the rows in view come, and the spare ones
    // after that: a page opens as fast as its rows can be drawn.
    const height = shallowRef(0);
    const spareRows = shallowRef(0);
    let scroller: HTMLElement | undefined;

    const offsetOf = (index: number) =>
        extras().reduce((sum, [row, extra]) => (row < index ? sum + extra : sum), index * rowHeight());

    function indexAt(offset: number): number {
        let rest = offset;
        for (const [row, extra] of extras()) rest -= Math.max(0, Math.min(extra, rest - row * rowHeight()));
        return Math.max(0, Math.floor(rest / rowHeight()));
    }

    function measure(): void {
        if (!scroller || !body.value || scroller.clientHeight === 0) return;
        top.value = scroller.getBoundingClientRect().top - body.value.getBoundingClientRect().top;
        height.value = scroller.clientHeight;
    }

    const rowsInView = computed(() => Math.ceil(height.value / rowHeight()));
    // A list that has just shrunk is drawn at its end, before the browser has moved the scroll position there.
    const first = computed(() => Math.max(0, Math.min(indexAt(top.value), count() - rowsInView.value) - spareRows.value));
    const end = computed(() => Math.min(count(), indexAt(Math.max(0, top.value) + height.value) + 1 + spareRows.value));

    /** Scrolls by the least distance that shows the row below `covered` pixels of sticky things. */
    function scrollToRow(index: number, covered = 0): void {
        if (!scroller) return;
        measure();
        const above = offsetOf(index) - covered - top.value;
        const below = offsetOf(index) + rowHeight() - top.value - height.value;
        scrollBy(above < 0 ? above : Math.max(0, below));
    }

    /** The rows at the new place are drawn in the same frame, without waiting for the scroll event. */
    function scrollBy(distance: number): void {
        if (!scroller || distance === 0) return;
        scroller.scrollTop += distance;
        top.value += distance;
        measure();
    }

    /** Rows have come or gone above. Called before they are drawn, it keeps those in view drawn and in their place. */
    function shiftBy(distance: number): void {
        if (!scroller || distance === 0) return;
        const target = scroller.scrollTop + distance;
        top.value += distance;
        void nextTick(() => {
            if (scroller) scroller.scrollTop = target;
            measure();
        });
    }

    const sizes = new ResizeObserver(measure);
    onMounted(() => {
        if (body.value) {
            scroller = scrollerOf(body.value);
            scroller.addEventListener('scroll', measure, { passive: true });
            sizes.observe(scroller);
            sizes.observe(body.value);
            measure();
        }
        // Of a pane that isn't shown yet.
        height.value ||= innerHeight;
        requestAnimationFrame(() => setTimeout(() => (spareRows.value = SPARE_ROWS)));
    });
    onBeforeUnmount(() => {
        scroller?.removeEventListener('scroll', measure);
        sizes.disconnect();
    });

    return {
        indexes: computed(() => Array.from({ length: end.value - first.value }, (_, step) => first.value + step)),
        before: computed(() => offsetOf(first.value)),
        after: computed(() => offsetOf(count()) - offsetOf(end.value)),
        topRow: computed(() => indexAt(top.value)),
        rowsInView,
        scrollToRow,
        scrollBy,
        shiftBy,
        isScrolled: () => !!scroller?.scrollTop,
    };
}
