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
