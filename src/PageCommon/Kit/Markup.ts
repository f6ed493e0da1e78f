import MarkdownIt from 'markdown-it';
import { AddHeadingIds, MarkDefinitionBlocks } from '../BACnetReference/PagePreparation';

/** Texts of devices and hubs end up here: no raw HTML, no guessed links, no images. */
const markdown = new MarkdownIt({ html: false, linkify: false });

/** `pictures` is for the program's own documents. */
export const RenderMarkdown = (text: string, breaks = false, pictures = false): string =>
    markdown.set({ breaks })[pictures ? 'enable' : 'disable']('image').render(text);

/** Its headings can be linked to. */
const reference = new MarkdownIt({ html: false, linkify: false }).use(AddHeadingIds).use(MarkDefinitionBlocks);

export const RenderReference = (text: string): string => reference.render(text);

const KEPT_TAGS = new Set(
    'b strong i em code pre p br hr div span small ul ol li dl dt dd table thead tbody tr th td h1 h2 h3 h4'.split(' '),
);
const DROPPED_WITH_CONTENT = new Set(['script', 'style']);

function rebuild(node: Node): string {
    if (node.nodeType === Node.TEXT_NODE) return markdown.utils.escapeHtml(node.textContent ?? '');
    if (!(node instanceof Element) || DROPPED_WITH_CONTENT.has(node.localName)) return '';
    const tag = node.localName;
    const inner = [...node.childNodes].map(rebuild).join('');
    if (!KEPT_TAGS.has(tag)) return inner;
    return tag === 'br' || tag === 'hr' ? `<${tag}>` : `<${tag}>${inner}</${tag}>`;
}

/** Markup reduced to plain formatting without any attribute, so that a value its writer forgot to escape does no harm. */
export function CleanMarkup(markup: string): string {
    const inert = document.createElement('template');
    inert.innerHTML = markup;
    return [...inert.content.childNodes].map(rebuild).join('');
}
