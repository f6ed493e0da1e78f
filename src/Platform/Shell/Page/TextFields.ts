/**
 * Tells text fields from other targets: textareas and listed input types pass unless disabled,
 * even when read-only.
 */
export type TextField = HTMLInputElement | HTMLTextAreaElement;

const typed = new Set(['textarea', 'text', 'search', 'password', 'number', 'email', 'url', 'tel']);

export const isTextField = (target: unknown): target is TextField =>
    (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) && typed.has(target.type) && !target.disabled;
