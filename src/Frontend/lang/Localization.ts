import { logger } from '../bridge';

/** A text, or texts by the next part of their dotted key. */
export interface TextNode {
    readonly [part: string]: string | TextNode;
}

const commonPaths = new Map([
    ['cancel', 'Frontend.Common.Actions.Cancel'],
    ['confirm', 'Frontend.Common.Actions.Confirm'],
    ['close', 'Frontend.Common.Actions.Close'],
    ['more', 'Frontend.Common.Actions.More'],
    ['loading', 'Frontend.Common.States.Loading'],
    ['error', 'Frontend.Common.States.Error'],
    ['notAvailable', 'Frontend.Common.States.NotAvailable'],
    ['read', 'Frontend.Common.Actions.Read'],
    ['less', 'Frontend.Common.Actions.Less'],
]);

/** Every text and every inner node by its full key. Areas may share inner nodes, so those are put together here. */
const table = new Map<string, string | Record<string, string | TextNode>>();

function add(key: string, value: string | TextNode): string | TextNode {
    if (typeof value === 'string') {
        if (value !== '') table.set(key, value);
        return value;
    }
    const known = table.get(key);
    const node = typeof known === 'object' ? known : {};
    for (const [part, child] of Object.entries(value)) node[part] = add(`${key}.${part}`, child);
    if (Object.keys(node).length > 0) table.set(key, node);
    return node;
}

// Each file of `areas` holds the texts of one area of the window, as its default export.
for (const area of Object.values(import.meta.glob<TextNode>('./areas/*.ts', { eager: true, import: 'default' }))) add('en', area);

/** The text or the inner node of that key; for a key that the table lacks, the fallback or a placeholder that names the key. */
export function GetLocalizationNode(path: string, lang = 'en', defaultValue = ''): string | TextNode {
    const key = `${lang}.${commonPaths.get(path) ?? path}`;
    const found = table.get(key) ?? defaultValue;
    if (found !== '') return found;
    logger.warn(`Missing translation for key: ${key}`);
    return `Missing Localization: ${key}`;
}

/** For the key of a text. A caller that reads an inner node says so, `GetLocalization<string | TextNode>`, and checks which it got. */
export const GetLocalization = <Found extends string | TextNode = string>(path: string, lang = 'en', defaultValue = '') =>
    GetLocalizationNode(path, lang, defaultValue) as NoInfer<Found>;

export const GetLocalizationFromPath = GetLocalization;

/** The refusal text of an error record: its message and, where it has one, an example on a second line. */
export function GetError(path: string, lang = 'en', defaultValue = ''): string {
    const record = GetLocalizationNode(path, lang, defaultValue);
    if (typeof record === 'string') return record;
    const { message, example } = record as { message?: string; example?: string };
    return example ? `${message}.\nExample: \`${example}\`` : `${message}.`;
}
