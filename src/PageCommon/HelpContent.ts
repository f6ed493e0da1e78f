/** The system's own help pages and those of the BACnet reference share one form of address; this prefix tells them apart. */
export const BRINDOR_HELP_PREFIX = 'brindor-help/';
export const BRINDOR_HELP_TITLE = 'Brindor help';
export const BRINDOR_HELP_INDEX = `${BRINDOR_HELP_PREFIX}index.md`;

/** From a path in the help folder, with or without ".md", to the page's address. */
export const BrindorHelpPage = (path: string): string =>
    `${BRINDOR_HELP_PREFIX}${path.replace(/^\/+/, '').replace(/\.md$/, '')}.md`;

export const IsBrindorHelpPage = (address: string): boolean => address.startsWith(BRINDOR_HELP_PREFIX);

/** Where a page's Markdown lies, as seen from the window's own page. */
export const HelpPageUrl = (address: string, referenceBase: string, helpBase = './help'): string =>
    IsBrindorHelpPage(address) ? `${helpBase}/${address.slice(BRINDOR_HELP_PREFIX.length)}` : `${referenceBase}/wiki/${address}`;

/** The first heading of level one. */
export function MarkdownTitle(markdown: string): string | null {
    const title = /^#[ \t]+(\S.*?)[ \t]*#*\s*$/m.exec(markdown)?.[1];
    return title?.trim() ?? null;
}

/** "&amp;" comes last, so that an entity written with it stays one. */
const ENTITIES = [
    ['&nbsp;', ' '],
    ['&lt;', '<'],
    ['&gt;', '>'],
    ['&quot;', '"'],
    ['&#39;', "'"],
    ['&amp;', '&'],
] as const;

/** A short help text as lines of plain text: it is cut at its line-break tags and never shown as markup. */
export function HelpTextLines(text: unknown): string[] {
    const lines = String(text ?? '')
        .split(/<br\s*\/?>/i)
        .map(piece =>
            ENTITIES.reduce((line, [entity, sign]) => line.replaceAll(entity, sign), piece.replace(/<[^>]*>/g, '')).trim(),
        );
    return lines.filter((line, index) => line !== '' || (index > 0 && index < lines.length - 1));
}
