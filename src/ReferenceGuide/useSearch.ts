/*
 * Finds pages for what is typed, but keeps the typed text and the searched text apart. A pause in
 * typing copies the one to the other, and from the searched text follow the results, the slice on
 * show, the size of the next slice and the summary sentence.
 */
import { computed, onBeforeUnmount, ref, watch } from 'vue';
import { SearchReference } from '../PageCommon/BACnetReference/Search';
import { useBACnetReferenceStore } from '../PageCommon/BACnetReference/Store';

const SEARCH_DELAY_MS = 150;
const RESULTS_PAGE_SIZE = 20;

/** The search box and what it has found. */
export function useSearch() {
    const store = useBACnetReferenceStore();
    const query = ref('');
    const searchedQuery = ref('');
    const shownResults = ref(RESULTS_PAGE_SIZE);
    let waiting: ReturnType<typeof setTimeout> | undefined;

    /** The help's pages are searched too. */
    const manifest = computed(() => {
        // The merged manifest is a new object, so the store's own list of pages stays as it is.
        const { manifest: own, helpPages } = store;
        return own && helpPages.length > 0 ? { ...own, pages: [...own.pages, ...helpPages] } : own;
    });
    const results = computed(() => SearchReference(manifest.value, searchedQuery.value, store.searchIndex));
    const listed = computed(() => results.value.slice(0, shownResults.value));
    // With 45 results and 40 listed the next step adds min(20, 5) = 5; at 0 everything is listed.
    const more = computed(() => Math.min(RESULTS_PAGE_SIZE, results.value.length - listed.value.length));
    const summary = computed(() => {
        const count = results.value.length;
        const typed = `"${searchedQuery.value.trim()}"`;
        const matches = results.value[0]?.isPartial
            ? `No page has all the words of ${typed}; ${count === 1 ? '1 page has' : `${count} pages have`} some of them`
            : `${count === 1 ? '1 page matches' : `${count} pages match`} ${typed}`;
        const first = more.value > 0 ? `; showing the first ${listed.value.length}` : '';
        const limits = " Page text isn't searchable in this build; titles and summaries are.";
        return `${matches}${first}.${store.searchIndexStatus === 'missing' ? limits : ''}`;
    });

    watch(query, text => {
        clearTimeout(waiting);
        // An emptied box takes effect at once: the timer is already cancelled, so no older text
        // can arrive afterwards.
        if (!text.trim()) return void (searchedQuery.value = '');
        // Asked for before the pause ends, so that loading and waiting overlap.
        void store.loadSearchIndex();
        waiting = setTimeout(() => {
            searchedQuery.value = text;
            shownResults.value = RESULTS_PAGE_SIZE;
        }, SEARCH_DELAY_MS);
    });
    onBeforeUnmount(() => clearTimeout(waiting));

    const showMore = () => void (shownResults.value += RESULTS_PAGE_SIZE);
    return { query, searchedQuery, listed, more, summary, showMore };
}
