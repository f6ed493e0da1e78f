import type markdownIt from 'markdown-it';
import { BRINDOR_HELP_INDEX, BRINDOR_HELP_PREFIX, BRINDOR_HELP_TITLE, IsBrindorHelpPage } from '../HelpContent';
import { PageByPath, REFERENCE_HOME, SlugifyHeading, type ReferenceManifest, type ReferenceTarget } from './Records';

/** What a page of the reference or the help needs before it is shown, and where its links lead. */

type Renderer = InstanceType<typeof markdownIt>;

export type ReferenceLink =
    | ({ kind: 'page' } & ReferenceTarget)
    /** An address outside the system, or one that leads to no page. */
    | { kind: 'external' | 'invalid'; href: string };

export interface ReferenceHeading {
    id: string;
    text: string;
    level: 2 | 3;
}

export interface ReferenceBreadcrumb {
    title: string;
    /** None: the page shown, or a folder without a page. */
    path: string | null;
}

/** A page with fewer headings gets no list of them. */
export const MIN_TABLE_OF_CONTENTS_HEADINGS = 4;

const FRONT_MATTER = /^---\r?\n(?:.*\r?\n)+?---\r?\n(?:\r?\n)*/;

export const StripFrontMatter = (markdown: string): string => markdown.replace(FRONT_MATTER, '');

/** Characters that fill the first screen. */
const FIRST_PART = 2500;
/** What reaches over the sections of a page: a fenced block may hold a line like a heading, and a link's address stand anywhere. */
const ACROSS_SECTIONS = /^ {0,3}(?:```|~~~|\[[^\]]+\]:)/m;

/** A long page as its first sections and the rest, which can be drawn after them; the rest of any other is empty. */
export function CutReferencePage(markdown: string): [start: string, rest: string] {
    const end = markdown.indexOf('\n## ', FIRST_PART) + 1;
    const rest = markdown.slice(end);
    const sections = rest.match(/^## /gm)?.length ?? 0;
    const isLong = end > 0 && sections >= MIN_TABLE_OF_CONTENTS_HEADINGS && !ACROSS_SECTIONS.test(markdown);
    return isLong ? [markdown.slice(0, end), rest] : [markdown, ''];
}

export function AddHeadingIds(renderer: Renderer): void {
    renderer.core.ruler.push('bacnet_reference_heading_ids', ({ tokens }) => {
        tokens.forEach((token, index) => {
            if (token.type === 'heading_open') token.attrSet('id', SlugifyHeading(tokens[index + 1]?.content ?? ''));
        });
    });
}

/** The paragraph under "Definition" keeps its lines. */
export function MarkDefinitionBlocks(renderer: Renderer): void {
    renderer.core.ruler.push('bacnet_reference_definition_blocks', ({ tokens }) => {
        tokens.forEach((token, index) => {
            if (token.type !== 'heading_open' || token.tag !== 'h2' || tokens[index + 1]?.content.trim() !== 'Definition') return;
            const next = tokens[index + 3];
            if (next?.type === 'paragraph_open') next.attrJoin('class', 'reference-definition');
        });
    });
}

export const CollectReferenceHeadings = (container: Element | null): ReferenceHeading[] =>
    Array.from(container?.querySelectorAll('h2[id], h3[id]') ?? [], ({ id, textContent, localName }) => ({
        id,
        text: textContent.trim(),
        level: localName === 'h2' ? (2 as const) : (3 as const),
    })).filter(({ id, text }) => id && text);

export function ResolveReferenceLink(fromPath: string, href: string): ReferenceLink {
    if (/^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(href)) return { kind: 'external', href };
    const hash = href.indexOf('#');
    const [target, anchor] = hash < 0 ? [href, ''] : [href.slice(0, hash), href.slice(hash + 1)];
    if (!target) return { kind: 'page', path: fromPath, anchor };
    if (target.startsWith('/') || !target.endsWith('.md')) return { kind: 'invalid', href };
    const segments = fromPath.split('/').slice(0, -1);
    for (const segment of target.split('/')) {
        if (segment === '..' && segments.pop() === undefined) return { kind: 'invalid', href };
        if (segment !== '..' && segment !== '.' && segment !== '') segments.push(segment);
    }
    return { kind: 'page', path: segments.join('/'), anchor };
}

const fileTitle = (name: string) => name.replace(/\.md$/, '');

function helpBreadcrumbs(path: string, title: string | null): ReferenceBreadcrumb[] {
    const folders = path.slice(BRINDOR_HELP_PREFIX.length).split('/');
    const file = folders.pop() ?? '';
    if (folders.length === 0 && file === REFERENCE_HOME) return [{ title: BRINDOR_HELP_TITLE, path: null }];
    return [
        { title: BRINDOR_HELP_TITLE, path: BRINDOR_HELP_INDEX },
        ...folders.map(folder => ({ title: folder.charAt(0).toUpperCase() + folder.slice(1), path: null })),
        { title: title ?? fileTitle(file), path: null },
    ];
}

/** From the reference's home page to the page shown. */
export function BuildReferenceBreadcrumbs(
    manifest: ReferenceManifest | null,
    path: string,
    title: string | null = null,
): ReferenceBreadcrumb[] {
    const titleOf = (page: string) => (manifest && PageByPath(manifest, page)?.title) || null;
    const home = { title: titleOf(REFERENCE_HOME) ?? 'BACnet Reference', path: REFERENCE_HOME };
    if (IsBrindorHelpPage(path)) return [home, ...helpBreadcrumbs(path, title)];
    const steps: ReferenceBreadcrumb[] = [home];
    if (path !== REFERENCE_HOME) {
        const folders = path.split('/');
        const file = folders.pop() ?? '';
        folders.forEach((folder, index) => {
            const section = [...folders.slice(0, index + 1), REFERENCE_HOME].join('/');
            const sectionTitle = titleOf(section);
            steps.push(sectionTitle ? { title: sectionTitle, path: section } : { title: folder, path: null });
        });
        if (file !== REFERENCE_HOME || !titleOf(path)) steps.push({ title: titleOf(path) ?? fileTitle(file), path });
    }
    return steps.map((step, index) => (index === steps.length - 1 ? { ...step, path: null } : step));
}
