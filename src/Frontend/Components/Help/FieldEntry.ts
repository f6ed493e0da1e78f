/** Finds what a help page says of a field, by the label that the field has on its form. */

const LabelKey = (label: string): string =>
    label
        .replace(/\([^)]*\)/g, '')
        .replace(/[:*]/g, '')
        .trim()
        .toLowerCase();

/** One bold label may name two fields: "Low limit / High limit". */
const LabelNames = (label: string, key: string): boolean => label.split('/').some(part => LabelKey(part) === key);

/** The field's entry; without one the heading of the parameters. */
export function FindFieldEntry(page: Element, label: string): Element | undefined {
    const key = LabelKey(label);
    const named = [...page.querySelectorAll('strong')].find(({ textContent }) => LabelNames(textContent, key));
    if (named) return named.closest('li, p') ?? named;
    return [...page.querySelectorAll('h2, h3')].find(({ textContent }) => LabelKey(textContent) === 'parameters');
}
