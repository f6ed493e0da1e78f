import { computed, nextTick, onBeforeUnmount, onMounted, ref, shallowReactive, watch, type Ref } from 'vue';
import { REFERENCE_HOME, type ReferenceTarget } from '../PageCommon/BACnetReference/Records';
import { useBACnetReferenceStore } from '../PageCommon/BACnetReference/Store';

export interface TopicOptions {
    path?: string;
    anchor?: string;
    /** Changes with every topic, so that one asked for twice is shown twice. Absent: the reader opens its first page by itself. */
    request?: number;
}

interface HistoryEntry extends ReferenceTarget {
    /** Where the user left it. */
    scrollTop: number | null;
}

/** Pixels between the top of the article and a heading scrolled to. */
const ANCHOR_MARGIN = 8;
const MOUSE_BACK = 3;
const MOUSE_FORWARD = 4;

/** While the window is out of sight that is when it comes back. */
const nextPaint = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));

/** The pages visited, and the text of the one shown. */
export function useHistory(article: Readonly<Ref<HTMLElement | null>>, options: () => TopicOptions) {
    const store = useBACnetReferenceStore();
    const history = shallowReactive<HistoryEntry[]>([]);
    const position = ref(-1);
    const source = ref<string | null>(null);
    const isLoading = ref(false);
    /** Until then the start of a long page is enough. */
    const isWhole = ref(false);
    const notice = ref('');
    let generation = 0;
    let loadedPath: string | undefined;

    const current = computed(() => history[position.value]);
    const canGoBack = computed(() => position.value > 0);
    const canGoForward = computed(() => position.value < history.length - 1);

    function SaveScroll(): void {
        if (current.value && article.value) current.value.scrollTop = article.value.scrollTop;
    }

    /** The keyboard follows: it scrolls what was opened, and Tab leads on from there. */
    function ScrollTo(anchor: string): void {
        const box = article.value;
        if (!box) return;
        const heading = anchor ? box.querySelector<HTMLElement>(`[id="${CSS.escape(anchor)}"]`) : null;
        const offset = heading ? heading.getBoundingClientRect().top - box.getBoundingClientRect().top + box.scrollTop : 0;
        box.scrollTop = Math.max(0, offset - ANCHOR_MARGIN);
        heading?.setAttribute('tabindex', '-1');
        (heading ?? box).focus({ preventScroll: true });
    }

    function RestoreScroll(offset: number): void {
        const box = article.value;
        if (!box) return;
        const bottom = box.scrollHeight - box.clientHeight;
        box.scrollTop = Math.max(0, bottom > 0 ? Math.min(offset, bottom) : offset);
        // It stays on "Back", until that has led to the first page.
        if (!document.activeElement?.matches(':enabled')) box.focus({ preventScroll: true });
    }

    async function Load(entry: HistoryEntry, restore = false): Promise<void> {
        const own = ++generation;
        notice.value = '';
        if (entry.path !== loadedPath || source.value === null) {
            let text: string | null | undefined = store.status === 'ready' ? store.keptPage(entry.path) : null;
            if (text === undefined) {
                isLoading.value = true;
                text = await store.loadPage(entry.path);
                if (own !== generation) return;
            }
            source.value = text;
            loadedPath = entry.path;
            isWhole.value = false;
        }
        isLoading.value = false;
        if (entry.anchor || (restore && entry.scrollTop)) isWhole.value = true; // the place may lie anywhere
        await nextTick();
        if (own !== generation) return;
        if (restore && entry.scrollTop !== null) RestoreScroll(entry.scrollTop);
        else ScrollTo(entry.anchor);
        await nextPaint();
        if (own === generation) isWhole.value = true;
    }

    function Navigate({ path, anchor }: ReferenceTarget): void {
        SaveScroll();
        const entry = { path, anchor, scrollTop: null };
        history.splice(position.value + 1, Infinity, entry);
        position.value = history.length - 1;
        void Load(entry);
    }

    function Step(delta: -1 | 1): void {
        const next = Math.min(Math.max(position.value + delta, 0), history.length - 1);
        const entry = history[next];
        if (next === position.value || !entry) return;
        SaveScroll();
        position.value = next;
        void Load(entry, true);
    }

    function HandleMouseButtons(event: MouseEvent): void {
        if (event.button !== MOUSE_BACK && event.button !== MOUSE_FORWARD) return;
        event.preventDefault();
        Step(event.button === MOUSE_BACK ? -1 : 1);
    }

    const open = ({ path, anchor }: TopicOptions) => Navigate({ path: path || REFERENCE_HOME, anchor: anchor ?? '' });

    onMounted(async () => {
        window.addEventListener('mouseup', HandleMouseButtons);
        await store.load();
        // A topic that came meanwhile has waited for this, and is one entry of the history.
        const first = options();
        if (first.path !== undefined || first.request === undefined) open(first);
        watch(
            () => [options().path, options().anchor, options().request],
            () => open(options()),
        );
    });
    onBeforeUnmount(() => window.removeEventListener('mouseup', HandleMouseButtons));

    return { current, source, isLoading, isWhole, notice, canGoBack, canGoForward, Navigate, Step };
}
