/*
 * Parses a page with markdown-it and reduces it to headings and one line of plain text, for the
 * search and for checking headings.
 */
import MarkdownIt from 'markdown-it';

const markdown = new MarkdownIt({ html: false, linkify: false });
type Token = ReturnType<typeof markdown.parse>[number];

/**
 * Line breaks become blanks so that words don't run together; images leave nothing.
 */
const textOfInline = ({ children, content }: Token): string =>
    children
        ? children.map(child => (child.type.endsWith('break') ? ' ' : child.type === 'image' ? '' : child.content)).join('')
        : content;

export interface PlainPage {
    headings: string[];
    text: string;
    /** Headings that hold a link, whose address would become part of their id. */
    linkedHeadings: string[];
}

/** A page as the search reads it. */
export function ReadPlainText(source: string): PlainPage {
    const tokens = markdown.parse(source, {});
    const page: PlainPage = { headings: [], text: '', linkedHeadings: [] };
    const lines: string[] = [];
    tokens.forEach((token, index) => {
        // Code blocks carry their content themselves and have no inline token, so they are
        // collected here.
        if (token.type === 'fence' || token.type === 'code_block') lines.push(token.content);
        if (token.type !== 'inline') return;
        const text = textOfInline(token);
        lines.push(text);
        // markdown-it puts a heading's inline token right after its heading_open, so the token
        // before tells headings from other text.
        if (tokens[index - 1]?.type !== 'heading_open') return;
        page.headings.push(text);
        if (token.children?.some(({ type }) => type === 'link_open')) page.linkedHeadings.push(text);
    });
    page.text = lines.join(' ').replace(/\s+/g, ' ').trim();
    return page;
}
