import type { Option } from './Types';

const IP_ADDRESS = /^(\d+\.){3}\d+(:\d+)?$/;

export const PlainText = (text: string): string => text.trim().replace(/\s+/g, ' ').toLowerCase();

/**
 * Fits a whole label, the name in it, and its number. That is the first word, as in "1201 - Boiler", or else stands in brackets at
 * the end, as in "Present Value (85)".
 */
function labelsNamedBy(plain: string): RegExp {
    const text = plain.replace(/[^\p{L}\p{N} ]/gu, '\\$&').replaceAll(' ', '\\s+');
    const forms = [text, `\\d+ - ${text}`, `(?!\\d+ )${text} ?\\(\\d+\\)`];
    if (/^\d+$/.test(plain)) forms.push(`${text} .*`, `(?!\\d+ ).* ?\\(${text}\\)`);
    return new RegExp(`^\\s*(?:${forms.join('|')})\\s*$`, 'i');
}

/**
 * The one entry that a text names in full: by its label, or by the IP address beside that. One that merely holds the text may be
 * another device, and of two nobody knows which is meant.
 */
export function NamedOption<Value>(options: readonly Option<Value>[], text: string): Option<Value> | undefined {
    const plain = PlainText(text);
    if (!plain) return undefined;
    const labels = labelsNamedBy(plain);
    const isBeside = (note = '') => note.split(' ').some(part => [part, part.replace(/:\d+$/, '')].includes(plain));
    const isAddress = IP_ADDRESS.test(plain);
    const named = options.filter(({ label, note }) => labels.test(label) || (isAddress && isBeside(note)));
    return named.length === 1 && !named[0]?.disabled ? named[0] : undefined;
}
