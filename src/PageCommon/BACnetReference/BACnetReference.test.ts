/*
 * Tests the reference's help, page preparation, search and store against one small manifest, with
 * a stubbed fetch in place of the network. The tables give input and expected result side by side,
 * and compact marks such as ">" or "#" fold a part's or a target's fields into one string. The
 * expected values depend on which pages, context entries and descriptions the manifest has, so a
 * change to it can shift results in several tests.
 */
import MarkdownIt from 'markdown-it';
import { createPinia, setActivePinia } from 'pinia';
import { describe, expect, it, vi } from 'vitest';
import { BRINDOR_HELP_INDEX, BrindorHelpPage, HelpPageUrl, MarkdownTitle } from '../HelpContent';
import {
    AddHeadingIds,
    BuildReferenceBreadcrumbs,
    CutReferencePage,
    MarkDefinitionBlocks,
    ResolveReferenceLink,
    StripFrontMatter,
} from './PagePreparation';
import { SlugifyHeading, type ReferenceManifest, type ReferencePage } from './Records';
import { ResolveObjectHelp, ResolvePropertyHelp, SplitDatatype } from './ResolveHelp';
import { BuildSearchExcerpt, SearchReference } from './Search';
import { SetReferenceBaseUrl, useBACnetReferenceStore } from './Store';

const page = (path: string, title: string, more: Partial<ReferencePage> = {}): ReferencePage => ({
    id: path,
    path,
    title,
    kind: 'concept',
    description: '',
    ...more,
});

/**
 * The gaps matter as much as the entries. Type 0 has a heading for property 87 but no description
 * of it, so that case has to fall back to the general page, and REAL is the only datatype with a
 * page.
 */
const manifest: ReferenceManifest = {
    pages: [
        page('index.md', 'BACnet Reference'),
        page('objects/index.md', 'Object types'),
        page('objects/analog-input.md', 'Analog Input', { propertyDescriptions: { 85: 'The measured value.' } }),
        page('properties/present-value.md', 'Present_Value', { description: 'What the object is at.', datatype: 'REAL' }),
        page('properties/priority-array.md', 'Priority_Array', { description: 'Who commands the object.' }),
        page('concepts/special-property-identifiers.md', 'Special'),
        page('concepts/removed-properties.md', 'Removed', { anchors: ['the-identifiers'] }),
        page('concepts/network-security.md', 'Network security'),
    ],
    context: {
        'objectType:0': 'objects/analog-input.md',
        'objectType:0/propertyIdentifier:85': 'objects/analog-input.md#present_value',
        'objectType:0/propertyIdentifier:87': 'objects/analog-input.md#priority_array',
        'propertyIdentifier:85': 'properties/present-value.md',
        'propertyIdentifier:87': 'properties/priority-array.md',
    },
    objectProperties: { 0: { 85: { name: 'Present_Value', datatype: 'REAL', conformance: 'Required' } } },
    types: { REAL: 'datatypes/REAL.md' },
};

// The rows follow the order in which the resolver tries its sources. '087' shows that text is read
// as a number, 512 and 4194303 are the two inclusive ends of the vendor range, and 4194304 lies
// just past it and is sent to the home page.
it.each([
    [0, 85, 'object-specific', 'Present_Value on an Analog Input', 'objects/analog-input.md#present_value'],
    [0, '087', 'generic', 'Priority_Array', 'properties/priority-array.md#'],
    [2, 85, 'generic', 'Present_Value', 'properties/present-value.md#'],
    [0, 8, 'special', 'ALL', 'concepts/special-property-identifiers.md#'],
    [0, 55, 'removed', 'list-of-session-keys', 'concepts/removed-properties.md#the-identifiers'],
    [0, 512, 'not-standard', 'Property 512', undefined],
    [0, 4194303, 'not-standard', 'Property 4194303', undefined],
    [0, 4194304, 'no-page', 'Property 4194304', 'index.md#'],
])('on type %s, property %s has %s help', (type, property, kind, title, target) => {
    // Without a target the left side yields null, while the short rows leave undefined, hence the
    // `?? null` below.
    const help = ResolvePropertyHelp(manifest, type, property)!;
    expect([help.kind, help.title, help.target && `${help.target.path}#${help.target.anchor}`]).toEqual([
        kind,
        title,
        target ?? null,
    ]);
});

it('tells an object type by its page, also one that was removed, and nothing without a manifest', () => {
    expect(ResolveObjectHelp(manifest, '0')?.title).toBe('Analog Input');
    // The context has no entry for 38; the built-in table names the page, and it counts because
    // the manifest contains it.
    expect(ResolveObjectHelp(manifest, 38)?.target.path).toBe('concepts/network-security.md');
    expect([ResolveObjectHelp(manifest, 200), ResolveObjectHelp(null, 0), ResolvePropertyHelp(null, 0, 85)]).toEqual([
        null,
        null,
        null,
    ]);
    // The name becomes NaN as a number, so there is no property to look up.
    expect(ResolvePropertyHelp(manifest, 8, 'IAmDeviceIdentifier')).toBeNull();
});

// A ">" stands for a part that has a page. Only the outer container is split off, so a nested list
// stays in one piece without a page. The space before "[7]" breaks the pattern, which leaves the
// whole text as one part. A range stays in the text but is ignored in the lookup.
it.each([
    ['BACnetARRAY[7] of REAL', ['BACnetARRAY', '[7] of ', '>REAL']],
    ['BACnetLIST of BACnetLIST of REAL', ['BACnetLIST', ' of ', 'BACnetLIST of REAL']],
    ['BACnetARRAY [7] of REAL', ['BACnetARRAY [7] of REAL']],
    ['REAL (0..1)', ['>REAL (0..1)']],
])('splits the datatype %s', (datatype, parts) => {
    expect(SplitDatatype(datatype, manifest.types!).map(({ text, path }) => (path ? '>' : '') + text)).toEqual(parts);
});

// Signs are dropped before spaces become hyphens, so "A / B" keeps two spaces and gets two
// hyphens. Trimming comes earlier still, which is why "Foo ?" ends in one.
it.each([
    ['Present_Value', 'present_value'],
    ['MS/TP', 'mstp'],
    ['A / B', 'a--b'],
    ['Foo ?', 'foo-'],
    ['?!', ''],
])('the heading %j has the id %j', (heading, id) => expect(SlugifyHeading(heading)).toBe(id));

// From objects/a.md one step up reaches the root and a second one is invalid. "//elsewhere" counts
// as external because that check comes before the one for a leading slash, and a scheme is
// recognised in any case.
it.each([
    ['objects/a.md', 'b.md', 'objects/b.md#'],
    ['objects/a.md', '../properties/c.md#Example', 'properties/c.md#Example'],
    ['objects/a.md', '#here', 'objects/a.md#here'],
    ['objects/a.md', '../../index.md', 'invalid'],
    ['objects/a.md', '/index.md', 'invalid'],
    ['objects/a.md', 'b', 'invalid'],
    ['objects/a.md', 'JavaScript:alert(1)', 'external'],
    ['objects/a.md', '//elsewhere/a.md', 'external'],
    ['brindor-help/concepts/Reports.md', '../../objects/device.md', 'objects/device.md#'],
])('on %s, a link to %s leads to %s', (from, href, leads) => {
    const link = ResolveReferenceLink(from, href);
    expect(link.kind === 'page' ? `${link.path}#${link.anchor}` : link.kind).toBe(leads);
});

it('prepares a page: no front matter, no markup of its own, headings with ids, a definition that keeps its lines', () => {
    expect(StripFrontMatter('---\r\na: b\r\n---\r\n\r\n# A')).toBe('# A');
    // The pattern needs at least one line between the two fences, so this text stays untouched.
    expect(StripFrontMatter('---\n---\n# A')).toBe('---\n---\n# A');
    const markdown = new MarkdownIt({ html: false }).use(AddHeadingIds).use(MarkDefinitionBlocks);
    // The class goes only to the paragraph directly under "Definition", the id comes from the
    // heading's raw text with its backticks dropped, and the tag is escaped because html is off.
    expect(markdown.render('## Definition\n\na\n\n### `x_y`\n\n<img src=x>')).toBe(
        '<h2 id="definition">Definition</h2>\n<p class="reference-definition">a</p>\n' +
            '<h3 id="x_y"><code>x_y</code></h3>\n<p>&lt;img src=x&gt;</p>\n',
    );
    expect(MarkdownTitle('## no\n# A # b ##\r\n')).toBe('A # b');
    expect(MarkdownTitle('## only')).toBeNull();
});

it('cuts a long page before a section, so that both parts read as the whole does, and no other page', () => {
    const section = (index: number) => `## Part ${index}\n\n${'Some words. '.repeat(100)}\n\n- a\n- b\n\n`;
    const long = `# Title\n\n${Array.from({ length: 8 }, (_, index) => section(index)).join('')}`;
    const markdown = new MarkdownIt().use(AddHeadingIds).use(MarkDefinitionBlocks);
    const parts = CutReferencePage(long);
    // The title takes 9 characters and each section 1222, so the sections start at 9, 1231, 2453
    // and 3675. The first heading sought from 2500 on is therefore Part 3, with five sections left
    // in the rest.
    expect(parts.map(part => /^#+ .*/.exec(part)?.[0])).toEqual(['# Title', '## Part 3']);
    expect(parts.map(part => markdown.render(part)).join('')).toBe(markdown.render(long));
    // Three reasons not to cut: no heading after the first 2500 characters, a link definition that
    // other sections may use, and fenced blocks with a line that looks like a heading.
    const whole = [long.slice(0, 3000), `${long}\n\n[a]: b.md`, long.replaceAll('- a\n- b', '```\n## no heading\n```')];
    expect(whole.map(text => CutReferencePage(text))).toEqual(whole.map(text => [text, '']));
});

it('shows where a page lies', () => {
    // A ">" marks a step that can be clicked; the last one never has a path.
    const trail = (path: string, title?: string) =>
        BuildReferenceBreadcrumbs(manifest, path, title).map(step => step.title + (step.path ? '>' : ''));
    expect(trail('index.md')).toEqual(['BACnet Reference']);
    expect(trail('objects/index.md')).toEqual(['BACnet Reference>', 'Object types']);
    expect(trail('objects/analog-input.md')).toEqual(['BACnet Reference>', 'Object types>', 'Analog Input']);
    // Neither the folder nor the page is in the manifest, so their bare names are used.
    expect(trail('bibbs/x.md')).toEqual(['BACnet Reference>', 'bibbs', 'x']);
    expect(trail(BrindorHelpPage('/concepts/Reports.md'), 'Reports')).toEqual([
        'BACnet Reference>',
        'Brindor help>',
        'Concepts',
        'Reports',
    ]);
    expect(HelpPageUrl(BRINDOR_HELP_INDEX, '.')).toBe('./help/index.md');
});

describe('the search', () => {
    const index = {
        pages: {
            'objects/analog-input.md': { headings: ['Present_Value'], text: 'A sensor. Priority and more (* text.' },
        },
    };
    const find = (query: string) => SearchReference(manifest, query, index).map(({ page: { title } }) => title);

    it('reads the names in any spelling, everyday words as BACnet terms, and any sign as itself', () => {
        expect(find('present-value')).toEqual(find('PRESENT_VALUE'));
        // No page contains "override", so the result can only come from the word being read as a
        // BACnet term.
        expect(find('override')[0]).toBe('Priority_Array');
        // As a raw regular expression this would throw.
        expect(find('(*')).toEqual(['Analog Input']);
        expect([find(' _/ '), SearchReference(null, 'a')]).toEqual([[], []]);
    });

    it('finds a complaint by what it is about, and with a word that no page has those with the others', () => {
        expect(find('present value not working')).toEqual(find('present value'));
        expect(find('priority frobnicator')[0]).toBe('Priority_Array');
        const [partial] = SearchReference(manifest, 'priority frobnicator', index);
        // Both words stand in the text of Analog Input, so this match is whole, whereas
        // "frobnicator" stands nowhere and makes the one above partial.
        const [whole] = SearchReference(manifest, 'priority sensor', index);
        expect([partial?.isPartial, whole?.isPartial, whole?.page.title]).toEqual([true, false, 'Analog Input']);
    });

    it('leads to the heading that was found, and shows the words around a match', () => {
        const found = SearchReference(manifest, 'present value', index).find(({ matchedIn }) => matchedIn === 'heading');
        expect([found?.anchor, found?.excerpt]).toEqual(['present_value', { before: '', match: 'Present_Value', after: '' }]);
        // 150 characters before and 200 after the match are more than an excerpt shows, so both
        // ends carry an ellipsis.
        const excerpt = BuildSearchExcerpt(`${'word '.repeat(30)}needle${' more'.repeat(40)}`, 'needle');
        expect([excerpt?.before.slice(0, 5), excerpt?.match, excerpt?.after.slice(-5)]).toEqual(['…word', 'needle', 'more…']);
    });
});

it('reads each file once, and for good says that one is missing', async () => {
    setActivePinia(createPinia());
    SetReferenceBaseUrl('./reference//');
    // Anything but the manifest is answered with status 200 and broken JSON, so the failure lies
    // in the parsing and not in the request.
    const fetch = vi.fn(async (address: string) =>
        address.endsWith('manifest.json') ? Response.json(manifest) : new Response('{"cut', { status: 200 }),
    );
    vi.stubGlobal('fetch', fetch);
    const store = useBACnetReferenceStore();
    // Two loads at the same time must share a single request; the trailing slashes of the base
    // address are gone from it.
    await Promise.all([store.load(), store.load()]);
    expect([store.status, fetch.mock.calls]).toEqual(['ready', [['./reference/manifest.json']]]);
    expect(await store.loadSearchIndex()).toBeNull();
    expect(await store.loadSearchIndex()).toBeNull();
    // One request was for the manifest and two came from asking for the search index.
    expect([store.searchIndexStatus, fetch.mock.calls.length]).toEqual(['missing', 3]);
    vi.unstubAllGlobals();
});
