const HTML_ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** For every value that goes into HTML of our own making; an absent one gives the empty text. */
export const EscapeHtml = (value: unknown): string =>
    String(value ?? '').replace(/[&<>"']/g, sign => HTML_ENTITIES[sign] ?? sign);
