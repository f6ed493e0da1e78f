/*
 * Mounts the whole reader against a small reference served by a stubbed fetch and checks what a
 * user sees. Each test calls open, which sets up the files, mounts the component and hands back
 * helpers to show topics, press links and search. The helpers wait for pending promises before
 * they return, so expectations can follow them directly. Topics reach the reader through its
 * context prop, as they would from a host page.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { createPinia } from 'pinia';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { SetReferenceBaseUrl } from '../PageCommon/BACnetReference/Store';
import BACnetReference from './BACnetReference.vue';
import type { TopicOptions } from './useHistory';

const page = (path: string, title: string) => ({ id: path, path, title, kind: 'concept', description: `About ${title}.` });
/**
 * Keys are addresses relative to the base URL. The links in "a/one.md" cover a script address, an
 * external site, a path that climbs above the root and a page that exists.
 */
const FILES = {
    'manifest.json': JSON.stringify({ pages: [page('index.md', 'Home'), page('a/one.md', 'One')], context: {} }),
    'search-index.json': JSON.stringify({ pages: { 'a/one.md': { headings: [], text: 'Hidden words.' } } }),
    'wiki/index.md': '# Home\n',
    'wiki/a/one.md':
        '# One\n\n<b id="raw">raw</b> [script](javascript:alert) [web](https://example.com) [up](../../secret.md) [home](../index.md) [gone](two.md)\n',
};

// The reader is attached to the document body, so one left mounted would still be there for the
// next test's focus checks.
enableAutoUnmount(afterEach);
afterEach(() => vi.unstubAllGlobals());
beforeEach(() => SetReferenceBaseUrl('.'));

type Served = string | null | Promise<string>;

/** Each file is one that is there, or as given: null for a missing one, a promise for a slow one. */
async function open(options: TopicOptions, files: Partial<Record<keyof typeof FILES, Served>> = {}) {
    const served: Record<string, Served> = { ...FILES, ...files };
    // Awaiting the entry lets a plain string and a promise go the same way. Null, or an address
    // that is not in the table, answers 404, while an empty string would still be a 200.
    vi.stubGlobal('fetch', async (address: string) => {
        const file = await served[address.replace('./', '')];
        return new Response(file ?? '', { status: file == null ? 404 : 200 });
    });
    // A fresh Pinia keeps loaded pages and history from passing between tests. Attaching to the
    // body is needed for document.activeElement, as a detached element can't take focus.
    const reader = mount(BACnetReference, {
        props: { context: { options } },
        global: { plugins: [createPinia()] },
        attachTo: document.body,
    });
    await flushPromises();
    return {
        text: () => reader.text(),
        title: () => reader.find('article h1').text(),
        show: async (next: TopicOptions) => {
            await reader.setProps({ context: { options: next } });
            await flushPromises();
        },
        // Takes the first link or button whose whole text equals the label; a missing one makes
        // the test fail here.
        press: async (label: string) => {
            const found = reader.findAll('a, button').find(each => each.text() === label);
            await found!.trigger('click');
            await flushPromises();
        },
        // Waits for the result line, in any of its forms such as "1 page matches" or "No page
        // has", since the results need not be there once the input is set.
        search: async (words: string) => {
            await reader.find('input[type=search]').setValue(words);
            await vi.waitFor(() => expect(reader.text()).toMatch(/pages? (match|ha)/));
            await flushPromises();
        },
        reader,
    };
}
/**
 * The request number tells two asks for the same page apart.
 */
const one = (request: number) => ({ path: 'a/one.md', anchor: '', request });

describe('the reader', () => {
    it.each([
        ['missing', null],
        ['cut off', '{"pages": [{"pa'],
    ])('says that the reference is not installed when its manifest is %s', async (_, manifest) => {
        const { text } = await open(one(1), { 'manifest.json': manifest });
        expect(text()).toContain('The BACnet Reference is not installed in this build.');
    });

    it('says that a page is not there, and leads home', async () => {
        const { text, press, title } = await open(one(1), { 'wiki/a/one.md': null });
        expect(text()).toContain('This page is not in the BACnet Reference yet.');
        await press('Open the reference home');
        expect(title()).toBe('Home');
    });

    // "hidden" is in the indexed text of "a/one.md" but "treasure" is nowhere, hence the partial
    // match. With the index cut off, "one" can still be found by title.
    it.each([
        ['', 'hidden words', {}, '1 page matches "hidden words".'],
        [
            ' for some of the words',
            'hidden treasure',
            {},
            'No page has all the words of "hidden treasure"; 1 page has some of them.',
        ],
        [
            ' titles and summaries only, without its index',
            'one',
            { 'search-index.json': '{"pages' },
            "Page text isn't searchable",
        ],
    ])('searches%s', async (_, words, files, line) => {
        const { text, search } = await open(one(1), files);
        await search(words);
        expect(text()).toContain(line);
    });

    it('shows markup as text, and follows a link only to a page of its own', async () => {
        const { text, press, title, reader } = await open(one(1));
        expect(text()).toContain('<b id="raw">raw</b>');
        expect(text()).toContain('[script](javascript:alert)');
        await press('web');
        expect(text()).toContain('External links are not opened from the BACnet Reference.');
        await press('up');
        expect(text()).toContain('That link does not lead to a page in the BACnet Reference.');
        await press('home');
        expect([title(), document.activeElement]).toEqual(['Home', reader.find('article').element]);
    });

    it('draws the start of a long page first, then the rest; with it at once when the heading asked for lies there', async () => {
        const sections = Array.from({ length: 9 }, (_, index) => `## Part ${index}\n\n${'word '.repeat(200)}\n\n`);
        const files = { 'wiki/a/one.md': `# One\n\n${sections.join('')}` };
        // Frames are gathered instead of run, which holds the page at its first part until the
        // test lets it go on.
        const paints: FrameRequestCallback[] = [];
        vi.stubGlobal('requestAnimationFrame', (paint: FrameRequestCallback) => paints.push(paint));
        const { reader, show } = await open(one(1), files);
        const drawn = () => reader.findAll('article h2').length;
        const listed = () => reader.findAll('nav.wide li').length;
        expect(drawn()).toBe(3);
        paints.forEach(paint => paint(0));
        await vi.waitFor(() => expect([drawn(), listed()]).toEqual([9, 9]));
        await show({ path: 'index.md', anchor: '', request: 2 });
        // No gathered frame is run after this, so nine headings mean that the page was drawn whole
        // at once. It has to be, as the last heading must exist before it can take focus.
        await show({ path: 'a/one.md', anchor: 'part-8', request: 3 });
        expect([drawn(), document.activeElement?.id]).toEqual([9, 'part-8']);
    });

    it('stays on the page that was asked for last, when an earlier one comes after it', async () => {
        // The promise's executor runs at once and replaces this placeholder, so arrive settles the
        // slow page whenever the test chooses.
        let arrive = (_text: string) => {};
        const slow = new Promise<string>(resolve => (arrive = resolve));
        const { show, title } = await open({ request: 0 }, { 'wiki/a/one.md': slow });
        await show(one(1));
        await show({ path: 'index.md', anchor: '', request: 2 });
        arrive('# One');
        await flushPromises();
        expect(title()).toBe('Home');
    });

    it('makes one step back of each topic, also of one that is asked for twice', async () => {
        const { show, press, title, reader } = await open({ request: 0 });
        expect(reader.text()).toContain('Loading…');
        // Tells whether the Back button is disabled; it doesn't press it.
        const back = () => reader.findAll('button').find(each => each.text() === 'Back')!.element.disabled;
        await show({ path: 'index.md', anchor: '', request: 1 });
        expect(back()).toBe(true);
        await show(one(2));
        // The same page under a new request is a step of its own: the history is Home, One, One,
        // so the first Back still shows One and the second reaches Home.
        await show(one(3));
        await press('Back');
        expect([title(), back()]).toEqual(['One', false]);
        await press('Back');
        expect([title(), back()]).toEqual(['Home', true]);
    });
});
