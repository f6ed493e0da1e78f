/*
 * Builds the reference from the Markdown entries below a root folder and keeps the result in
 * memory as a map from file name to content, until WriteFiles puts it on disk. BuildReference
 * drives it: drafts are collected, their links resolved into finished pages, the addresses that
 * tables name are checked, and the pages are then serialised as Markdown, manifests and search
 * indexes. One Findings object passes through the steps and gathers holes and faults, so a gap in
 * the prose doesn't stop the run. All drafts must exist before the first link is resolved, because
 * a link takes its title and anchors from the draft it points to.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join, posix } from 'node:path';
import { StartCase } from '../../src/Common/TextTransforms';
import { IsValidReferenceTarget } from '../../src/MainProcess/ReferenceGuide/Topic';
import {
    SlugifyHeading,
    type HelpSearchIndex,
    type ReferenceManifest,
    type ReferencePage,
    type ReferenceSearchIndex,
} from '../../src/PageCommon/BACnetReference/Records';
import {
    REMOVED_OBJECT_TYPES_PAGES,
    REMOVED_PROPERTIES_ANCHOR,
    REMOVED_PROPERTIES_PAGE,
    SPECIAL_PROPERTIES_PAGE,
} from '../../src/PageCommon/BACnetReference/ResolveHelp';
import { BRINDOR_HELP_INDEX, HelpPageUrl, IsBrindorHelpPage } from '../../src/PageCommon/HelpContent';
import { Entries, Findings, summaryOf, type Draft } from './Draft';
import { CONFORMANCE, NETWORK_SECURITY_PROPERTIES, OBJECT_TYPES, PROPERTIES, TYPE_PAGES } from './Facts';
import { Links } from './Links';
import { ReadPlainText } from './PlainText';
import { JoinText, ReadFolder, SectionText, type Entry } from './Prose';
import { DatatypePages, EnumerationPages, ObjectPages, PropertyPages } from './Tables';
import { addressOf, CommandIndex, CommandPages, ServicePages, TopicPages, TOPICS } from './Topics';

/** False while texts are being written: their holes are counted then, in place of failing the build. */
const IS_PROSE_WHOLE = true;

/**
 * The keys are folder names both below the root and in the built addresses, and their order is
 * that of the main index. A value is the title of a section's page when its index entry is
 * missing.
 */
const SECTIONS = {
    objects: 'Object types',
    properties: 'Properties',
    enumerations: 'Enumerations',
    datatypes: 'Datatypes',
    concepts: 'Concepts and services',
    bibbs: 'BIBBs',
    profiles: 'Device profiles',
};

/** Every section has a page of its own, with what people wrote for it above the list of its pages. */
function indexPages(indexes: ReadonlyMap<string, Entry>, drafts: readonly Draft[], findings: Findings): Draft[] {
    // A missing entry still gives a page, with the fallback title and an empty summary, so that
    // links to the section work; the gap is noted as a hole. An entry without text is a hole too,
    // but keeps its own heading as title.
    const pageOf = (folder: string, path: string, fallback: string, list: string): Draft => {
        const entry = indexes.get(folder);
        if (!entry?.text) findings.holes.push(`${folder}/index`);
        const title = entry?.key ?? fallback;
        return {
            path,
            title,
            kind: IsBrindorHelpPage(path) ? 'brindor-help' : 'index',
            aliases: entry?.aliases ?? [],
            summary: entry ? summaryOf(entry) : '',
            text: JoinText(`# ${title}`, entry?.text, ...(entry?.sections ?? []).map(SectionText)),
            list,
        };
    };
    // Takes pages that lie directly in the folder: "objects/device.md" belongs to "objects". The
    // filter makes a new array, so sorting it leaves the order of the drafts alone. A page with an
    // empty summary gets its link without a colon.
    const listOf = (folder: string) =>
        drafts
            .filter(({ path }) => dirname(path) === folder)
            .sort((a, b) => a.title.localeCompare(b.title, 'en'))
            .map(({ path, summary }) => `- [[${path.slice(0, -3)}]]${summary && `: ${summary}`}`)
            .join('\n');
    const sections = Object.entries(SECTIONS);
    // These stay in the [[...]] form like any prose, since finish resolves them later together
    // with the text; there "help/" becomes the real prefix of the help pages.
    const links = [...sections.map(([folder]) => `- [[${folder}/index]]`), '- [[help/index]]'].join('\n');
    return [
        pageOf('', 'index.md', 'BACnet Reference', JoinText('## Sections', links)),
        ...sections.map(([folder, title]) => pageOf(folder, `${folder}/index.md`, title, JoinText('## Pages', listOf(folder)))),
        pageOf(
            'help',
            BRINDOR_HELP_INDEX,
            'Brindor help',
            JoinText('## Topics', listOf('brindor-help/concepts'), '## Commands', CommandIndex()),
        ),
    ];
}

function collectDrafts(root: string, findings: Findings): Draft[] {
    // Each of these folders must exist below the root, even if it is empty, because readdirSync
    // throws for a missing one.
    const folders = [...Object.keys(SECTIONS), '', 'help', 'help/concepts', 'help/commands'];
    const files = new Map(folders.map(folder => [folder, ReadFolder(root, folder)]));
    const indexes = new Map<string, Entry>();
    for (const [folder, entries] of files) {
        // The first entry of index.md is the one that counts. The file is then taken out of the
        // folder's map, or Entries.end would report its heading as a name that nothing asks for.
        const [index] = entries.get('index') ?? [];
        if (index) indexes.set(folder, index);
        entries.delete('index');
    }
    const filesOf = (folder: string) => files.get(folder)!;
    // The services share a folder with the concepts but go to ServicePages. They must leave the
    // map before TopicPages receives the rest of that folder below.
    const services = filesOf('concepts').get('services') ?? [];
    filesOf('concepts').delete('services');

    // Runs one page maker over the entries of a folder. The maker has to take all it needs before
    // it returns: end() comes right after it and reports each entry not taken by then as a fault.
    const fromEntries = <Pages>(folder: string, make: (entries: Entries) => Pages, given = filesOf(folder).values()): Pages => {
        const entries = new Entries(folder, given, findings);
        const pages = make(entries);
        entries.end();
        return pages;
    };
    // Made ahead of the list because ObjectPages needs the finished property drafts; their place
    // in the list still comes after the objects.
    const properties = fromEntries('properties', PropertyPages);
    const drafts = [
        ...fromEntries('objects', entries => ObjectPages(entries, properties, findings)),
        ...properties,
        ...fromEntries('enumerations', entries => EnumerationPages(entries, findings)),
        ...fromEntries('datatypes', DatatypePages),
        ...fromEntries('concepts', ServicePages, [services].values()),
        ...(Object.keys(TOPICS) as (keyof typeof TOPICS)[]).flatMap(folder => TopicPages(folder, filesOf(folder), findings)),
        ...fromEntries('help/commands', entries => CommandPages(entries, filesOf('help').get('fields')?.[0], findings)),
    ];
    // The index pages are made last, as they list the titles and summaries of the other drafts,
    // but they stand first in the result.
    return [...indexPages(indexes, drafts, findings), ...drafts];
}

/**
 * One finished page in the parts that go to different files: the entry to a manifest or the help
 * index, the Markdown to its own file, and the search part to a search index.
 */
interface Page {
    entry: ReferencePage;
    markdown: string;
    search: { headings: string[]; text: string };
}

function finish(drafts: readonly Draft[], findings: Findings): Page[] {
    // The addresses of all planned topics, written or not. A link to one without a draft becomes
    // plain text and isn't counted as a fault.
    const awaited = new Set(
        Object.entries(TOPICS).flatMap(([folder, names]) => names.split(/\s+/).map(name => addressOf(folder, name))),
    );
    const links = new Links(drafts, awaited, findings);
    // The fields named here are taken out so that the rest can be spread into the manifest entry;
    // a new field of Draft that isn't named here would end up in the manifest.
    return drafts.map(({ summary, text, list, propertySummaries, ...facts }) => {
        const { path } = facts;
        const markdown = links.resolve(path, JoinText(text, list));
        const { headings, linkedHeadings } = ReadPlainText(markdown);
        const anchors = headings.map(SlugifyHeading);
        // Compares anchors, not wording, so two headings that give the same anchor count as well.
        // With the anchors a, b, a the third has index 2 while indexOf gives 0, so the later
        // heading is reported and the first is not.
        const twice = headings.filter((_, index) => anchors.indexOf(anchors[index]!) !== index);
        findings.faults.push(
            ...linkedHeadings.map(heading => `${path}: the heading "${heading}" holds a link`),
            ...twice.map(heading => `${path}: the heading "${heading}" stands twice`),
            ...anchors.filter(anchor => !IsValidReferenceTarget({ path, anchor })).map(anchor => `${path}#${anchor}: no address`),
        );
        // Resolves its source again, so a broken link in the text is reported a second time in the
        // same words; BuildReference drops such repeats.
        const plainLine = (source: string) => ReadPlainText(links.resolve(path, source)).text;
        return {
            entry: {
                id: path.slice(0, -3),
                ...facts,
                description: plainLine(summary),
                propertyDescriptions:
                    propertySummaries &&
                    Object.fromEntries(Object.entries(propertySummaries).map(([id, source]) => [id, plainLine(source)])),
                anchors,
            },
            markdown: `${markdown}\n`,
            search: { headings, text: plainLine(text) },
        };
    });
}

/**
 * Maps what a user can ask help on to an address. An object type has the key "objectType:8", and a
 * property on it "objectType:8/propertyIdentifier:77", which leads to the property's heading on
 * the object's page. A property without an object leads to its own page.
 */
function contextOf(): Record<string, string> {
    // PROPERTIES leaves these properties out, so they have no pages of their own and all lead to
    // this one.
    const securityPage = REMOVED_OBJECT_TYPES_PAGES[38]!;
    return Object.fromEntries([
        ...PROPERTIES.map(({ identifier, name }) => [`propertyIdentifier:${identifier}`, `properties/${name}.md`]),
        ...NETWORK_SECURITY_PROPERTIES.map(identifier => [`propertyIdentifier:${identifier}`, securityPage]),
        ...OBJECT_TYPES.flatMap(({ number, name, properties }) => [
            [`objectType:${number}`, `objects/${name}.md`],
            ...properties.map(({ identifier, title }) => [
                `objectType:${number}/propertyIdentifier:${identifier}`,
                `objects/${name}.md#${SlugifyHeading(title)}`,
            ]),
        ]),
    ]) as Record<string, string>;
}

/** What the program's code and the manifest name must be there. */
function checkAddresses(pages: readonly Page[], context: Readonly<Record<string, string>>, findings: Findings): void {
    const anchors = new Map(pages.map(({ entry }) => [entry.path, new Set(entry.anchors)]));
    const named = [SPECIAL_PROPERTIES_PAGE, `${REMOVED_PROPERTIES_PAGE}#${REMOVED_PROPERTIES_ANCHOR}`];
    // Many keys can share an address, so the Set has each checked once. An address without "#"
    // leaves the anchor undefined and passes.
    for (const address of new Set([...named, ...Object.values(context), ...Object.values(TYPE_PAGES)])) {
        const [path = '', anchor] = address.split('#');
        const ids = anchors.get(path);
        // A page that isn't there is a hole already.
        if (ids && anchor && !ids.has(anchor)) findings.faults.push(`${path}: it needs the heading #${anchor}`);
    }
}

function shortTexts(pages: readonly Page[]): object {
    // Tests for undefined and not for a falsy value, so that identifier 0 would keep its text. A
    // page without a description is left out.
    const texts = pages.flatMap(({ entry: { propertyIdentifier, path, description, datatype } }) => {
        if (propertyIdentifier === undefined || !description) return [];
        const name = StartCase(path.slice('properties/'.length, -3));
        return [[propertyIdentifier, `${name} - ${description}${datatype ? `<br>Datatype: ${datatype}.` : ''}`]];
    });
    return { en: { propertyIdentifier: Object.fromEntries(texts) as Record<string, string> } };
}

function manifestOf(pages: readonly Page[], context: Record<string, string>): ReferenceManifest {
    // The revision is a hash over path and Markdown in page order: it changes when a page is
    // added, moved or reworded, but not when the context or the types alone change.
    const digest = createHash('sha256');
    for (const { entry, markdown } of pages) digest.update(entry.path).update(markdown);
    return {
        schemaVersion: 1,
        standard: '135-2024',
        stackRevision: digest.digest('hex'),
        pages: pages.map(({ entry }) => entry),
        context,
        objectProperties: Object.fromEntries(
            OBJECT_TYPES.map(({ number, properties }) => [
                number,
                Object.fromEntries(
                    properties.map(({ identifier, title, record }) => [
                        identifier,
                        { name: title, datatype: record.Datatype, conformance: CONFORMANCE[record.Conformance] },
                    ]),
                ),
            ]),
        ),
        types: TYPE_PAGES,
    };
}

/**
 * Keyed by path, the same value that the page's manifest entry carries, so a hit can be matched to
 * its entry.
 */
const searchIndexOf = (pages: readonly Page[]): ReferenceSearchIndex => ({
    schemaVersion: 1,
    pages: Object.fromEntries(pages.map(({ entry, search }) => [entry.path, search])),
});

/** Every file by its place below the folder of the built pages. */
function filesOf(pages: readonly Page[]): Map<string, string> {
    // Splits the pages, because help pages have an index of their own and stay out of both
    // manifests.
    const isHelp = ({ entry }: Page) => IsBrindorHelpPage(entry.path);
    const [help, reference] = [pages.filter(isHelp), pages.filter(page => !isHelp(page))];
    const known = new Set(reference.map(({ entry }) => entry.path));
    // Drops addresses whose page wasn't built. The part before "#" decides, so
    // "objects/device.md#x" stays if "objects/device.md" is there.
    const context = Object.fromEntries(Object.entries(contextOf()).filter(([, address]) => known.has(address.split('#')[0]!)));
    const manifest = manifestOf(reference, context);
    // Its window asks for no help on an object type or a property, and waits for this file before it shows a page.
    const guideManifest: ReferenceManifest = { ...manifest, context: {}, objectProperties: undefined, types: undefined };
    const helpIndex: HelpSearchIndex = { pages: help.map(({ entry }) => entry), index: searchIndexOf(help) };
    // JSON.stringify omits keys whose value is undefined, so the guide's manifest has no
    // objectProperties and no types at all. Help pages are entered twice, below ReferenceGuide and
    // below Frontend.
    return new Map([
        ['Frontend/HelpText.json', JSON.stringify(shortTexts(reference))],
        ['Frontend/reference/manifest.json', JSON.stringify(manifest)],
        ['ReferenceGuide/manifest.json', JSON.stringify(guideManifest)],
        ['ReferenceGuide/search-index.json', JSON.stringify(searchIndexOf(reference))],
        ['ReferenceGuide/help/search-index.json', JSON.stringify(helpIndex)],
        ...pages.map(({ entry, markdown }): [string, string] => [
            posix.join('ReferenceGuide', HelpPageUrl(entry.path, '.')),
            markdown,
        ]),
        ...help.map(({ entry, markdown }): [string, string] => [posix.join('Frontend', HelpPageUrl(entry.path, '.')), markdown]),
    ]);
}

export interface BuiltReference {
    /**
     * Content by relative name, with "/" between the folders.
     */
    files: Map<string, string>;
    holes: readonly string[];
    faults: readonly string[];
    /** What is missing or wrong is to fail the build. */
    mustBeWhole: boolean;
}

/**
 * Reads the prose and checks it, but writes nothing. The context is checked here before filesOf
 * trims it, and the faults pass through a Set because finish can report the same one twice.
 */
export function BuildReference(root: string): BuiltReference {
    const findings = new Findings();
    const pages = finish(collectDrafts(root, findings), findings);
    checkAddresses(pages, contextOf(), findings);
    return { files: filesOf(pages), holes: findings.holes, faults: [...new Set(findings.faults)], mustBeWhole: IS_PROSE_WHOLE };
}

export function WriteFiles(folder: string, files: ReadonlyMap<string, string>): void {
    // Collects the folders first, so that each is made once however many files it holds. With
    // recursive set, missing parents are made too and an existing folder is no error.
    const folders = new Set([...files.keys()].map(name => dirname(join(folder, name))));
    for (const one of folders) mkdirSync(one, { recursive: true });
    for (const [name, text] of files) writeFileSync(join(folder, name), text);
}
