/*
 * Reads the reference's manifest, search index and pages by `fetch` and holds them in a Pinia
 * store. The manifest and the index are each read once per store: the first call's promise is kept
 * and shared by later ones. Failures don't reach the caller as errors; they end as a status or as
 * null. Base address and logger belong to the module, not the store, and are used as they stand at
 * the time of a read, so they have to be set before the first load.
 */
import { defineStore } from 'pinia';
import { markRaw, shallowRef } from 'vue';
import { messageOf } from '../../Common/Unknown';
import { HelpPageUrl } from '../HelpContent';
import type { HelpSearchIndex, ReferenceManifest, ReferencePage, ReferenceSearchIndex } from './Records';

/** The one place from which a window reads the reference's files. */

/** "missing" is for good. */
export type ReferenceStatus = 'idle' | 'loading' | 'ready' | 'missing';

/** Texts of pages that are kept, the oldest of which make room. */
const MAX_KEPT_PAGES = 50;
/**
 * Relative to the window's own page; `SetReferenceBaseUrl` doesn't move it.
 */
const HELP_INDEX = './help/search-index.json';
let referenceBase = './reference';

/** For a window whose page lies elsewhere than the main window's. */
export const SetReferenceBaseUrl = (base: string): void => void (referenceBase = base.replace(/\/+$/, '') || '.');

interface WarningLog {
    warn(text: string): void;
}
/**
 * Until one is set, warnings are dropped.
 */
let logger: WarningLog | undefined;

/** Each window hands in its own. */
export const SetReferenceLogger = (own: WarningLog): void => void (logger = own);

const warn = (text: string) => logger?.warn(text);

/**
 * `fetch` rejects when the network fails but not for a 404, hence the check of `ok`. The type is
 * merely asserted: the content isn't validated.
 */
async function fetchJson<Content extends object>(address: string): Promise<Content> {
    const reply = await fetch(address);
    if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
    // Large, and never changed: nothing in it is watched.
    return markRaw((await reply.json()) as Content);
}

export const useBACnetReferenceStore = defineStore('bacnetReference', () => {
    const status = shallowRef<ReferenceStatus>('idle');
    const manifest = shallowRef<ReferenceManifest | null>(null);
    const searchIndex = shallowRef<ReferenceSearchIndex | null>(null);
    const searchIndexStatus = shallowRef<ReferenceStatus>('idle');
    // Filled along with the search index, not with the manifest, and empty until then.
    const helpPages = shallowRef<readonly ReferencePage[]>([]);
    const keptPages = new Map<string, string>();
    // Kept after a failure too, so a later call doesn't try again.
    let manifestRead: Promise<void> | undefined;
    let indexRead: Promise<void> | undefined;

    async function readManifest(): Promise<void> {
        status.value = 'loading';
        try {
            manifest.value = await fetchJson<ReferenceManifest>(`${referenceBase}/manifest.json`);
            status.value = 'ready';
        } catch (error) {
            warn(`BACnet Reference is not available in this build: ${messageOf(error)}`);
            status.value = 'missing';
        }
    }

    // Both files are read side by side. A missing help index is turned into null and does no harm,
    // but a missing reference index leaves the help pages out as well.
    async function readSearchIndex(): Promise<void> {
        searchIndexStatus.value = 'loading';
        try {
            const [index, help] = await Promise.all([
                fetchJson<ReferenceSearchIndex>(`${referenceBase}/search-index.json`),
                fetchJson<HelpSearchIndex>(HELP_INDEX).catch(() => null), // the main window has none
            ]);
            // Merging makes a new object that lacks the mark `fetchJson` set, so it is marked
            // again. Where both have a page of the same path, the help's entry wins.
            searchIndex.value = markRaw(help ? { ...index, pages: { ...index.pages, ...help.index.pages } } : index);
            helpPages.value = help?.pages ?? [];
            // Set last, so that whoever waits for "ready" finds the index and the help pages in
            // place.
            searchIndexStatus.value = 'ready';
        } catch (error) {
            const problem = 'BACnet Reference search index is not available; searching titles and summaries only: ';
            warn(problem + messageOf(error));
            searchIndexStatus.value = 'missing';
        }
    }

    // A Map keeps the order of first insertion, and setting a known address again doesn't move it.
    // So the page that goes when a 51st arrives is the one first kept longest ago, not the one
    // least used.
    function keepPage(address: string, text: string): void {
        keptPages.set(address, text);
        const [oldest] = keptPages.keys();
        if (keptPages.size > MAX_KEPT_PAGES) keptPages.delete(oldest!);
    }

    return {
        status,
        manifest,
        searchIndex,
        searchIndexStatus,
        helpPages,

        /** Never fails: `status` tells how it went. */
        load: (): Promise<void> => (manifestRead ??= readManifest()),

        async loadSearchIndex(): Promise<ReferenceSearchIndex | null> {
            // The assignment happens before anything is awaited, so two calls at once share one
            // read.
            await (indexRead ??= readSearchIndex());
            return searchIndex.value;
        },

        keepPage,

        /** The text of a page that has been read before or was handed in. */
        keptPage: (address: string) => keptPages.get(address),

        // Fetches each time without looking at the kept texts; ask `keptPage` first to avoid that.
        // An HTTP error gives null without a warning, a failed request gives null with one.
        async loadPage(address: string): Promise<string | null> {
            try {
                const reply = await fetch(HelpPageUrl(address, referenceBase));
                if (!reply.ok) return null;
                const text = await reply.text();
                keepPage(address, text);
                return text;
            } catch (error) {
                warn(`BACnet Reference page ${address} could not be loaded: ${messageOf(error)}`);
                return null;
            }
        },
    };
});
