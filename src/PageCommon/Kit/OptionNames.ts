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

/** Tells of an entry whether a text names it in full: by its label, or by the IP address beside that. */
function namedBy(plain: string): (option: Option<unknown>) => boolean {
    if (!plain) return () => false;
    const labels = labelsNamedBy(plain);
    const isBeside = (note = '') => note.split(' ').some(part => [part, part.replace(/:\d+$/, '')].includes(plain));
    const isAddress = IP_ADDRESS.test(plain);
    return ({ label, note }) => labels.test(label) || (isAddress && isBeside(note));
}

/** An entry with such a value takes the choice back. */
const isNone = (value: unknown) => value === undefined || value === null || value === '';

/**
 * Those that hold all words of a text. What it names comes first, and last what only an address has: most hold any digit. The best is
 * the one that Enter and Tab take.
 */
export function FittingOptions<Value>(
    options: readonly Option<Value>[],
    text: string,
): { rows: readonly Option<Value>[]; best?: Option<Value> } {
    const plain = PlainText(text);
    if (!plain) return { rows: options };
    const words = plain.split(' ');
    const isIn = (place: string) => words.every(word => place.toLowerCase().includes(word));
    const isNamed = namedBy(plain);
    const found = { named: [] as Option<Value>[], labelled: [] as Option<Value>[], others: [] as Option<Value>[] };
    for (const option of options) {
        if (isNamed(option)) found.named.push(option);
        else if (isIn(option.label)) found.labelled.push(option);
        else if (isIn(`${option.label} ${option.note ?? ''}`)) found.others.push(option);
    }
    const rows = [...found.named, ...found.labelled, ...found.others];
    const guessed = /^\d/.test(plain) ? undefined : rows.find(({ value, disabled }) => !disabled && !isNone(value));
    const best = NamedOption(found.named, plain) ?? guessed;
    return best ? { rows, best } : { rows };
}

/** The one entry that a text names. One that merely holds the text may be another device, and of two nobody knows which is meant. */
export function NamedOption<Value>(options: readonly Option<Value>[], text: string): Option<Value> | undefined {
    const named = options.filter(namedBy(PlainText(text)));
    return named.length === 1 && !named[0]?.disabled ? named[0] : undefined;
}
