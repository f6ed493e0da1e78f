import type { Option } from './Types';

const IP_ADDRESS = /^(\d+\.){3}\d+(:\d+)?$/;
const LETTER = '[\\p{L}\\p{M}]';
const MARK = '[^\\p{L}\\p{M}\\p{N}\\s]';
const WORDS = /[\p{L}\p{M}]+|\p{N}+/gu;
/** As in "ChillerPlant". */
const JOINED_WORDS = /(\p{Ll})(?=\p{Lu})/gu;

const WithoutZeros = (word: string) => word.replace(/^0+(?=\d)/, '');
/** As a pattern, in which a space stands for any number of them. */
const Literally = (plain: string) => plain.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll(' ', '\\s+');
export const PlainText = (text: string): string => text.trim().replace(/\s+/g, ' ').toLowerCase();

/** An entry with such a value takes the choice back. */
export const IsNone = (value: unknown): boolean => value === undefined || value === null || value === '';

/**
 * Fits a whole label, the name in it, and its number. That is the first word, as in "1201 - Boiler", or else stands in brackets at
 * the end, as in "Present Value (85)". An object's name stands in brackets behind its type and number: "Analog Value 1 (Supply)".
 */
function labelsNamedBy(plain: string): RegExp {
    const text = Literally(plain);
    const forms = [`${text}…?`, `\\d+ - ${text}`, `(?!\\d+ )${text} ?\\(\\d+\\)`, `(?!\\d+ )[^(]* \\d+ \\(${text}\\)(?: .*)?`];
    if (/^\d+$/.test(plain)) forms.push(`${text} .*`, `(?!\\d+ ).* ?\\(${text}\\)`);
    return new RegExp(`^\\s*(?:${forms.join('|')})\\s*$`);
}

/** Tells of an entry whether a text names it in full: by its label, by one of its further names, or by the IP address beside them. */
function namedBy(plain: string): (option: Option<unknown>) => boolean {
    if (!plain) return () => false;
    const labels = labelsNamedBy(plain);
    const isBeside = (note: string) => note.split(' ').some(part => [part, part.replace(/:\d+$/, '')].includes(plain));
    const isAddress = IP_ADDRESS.test(plain);
    return ({ label, note = '', names = [] }) =>
        labels.test(label.toLowerCase()) || names.some(name => name.toLowerCase() === plain) || (isAddress && isBeside(note));
}

/**
 * Finds the words of a text in a label, one after another, whatever marks are between. A word is a run of letters or of digits.
 * Letters may be cut short, unless a digit or a mark is joined to them. A number is whole, with what is joined to it: "ahu 2" is none
 * of "AHU 21", "AHU 2A" and "AHU 2-1". Leading zeros don't matter, except behind a point.
 */
function wordsOf(plain: string): string {
    const words = [...plain.matchAll(WORDS)].map(({ 0: word, index }) => {
        const [before, after] = [plain.slice(0, index), plain.slice(index + word.length)];
        if (/\p{N}/u.test(word)) {
            const isBehindPoint = /\p{N}[.,]$/u.test(before);
            return `${isBehindPoint ? word : `(?:(?<!\\p{N}[.,])0+)?${WithoutZeros(word)}`}(?!\\p{N})`;
        }
        const isWhole = /^[^ ]/.test(after) || /\p{N}$/u.test(before);
        return `(?<!${LETTER})${word}${isWhole ? `(?!${LETTER})` : `${LETTER}*`}`;
    });
    const start = /^\P{L}*\p{N}/u.test(plain) ? `(?<!${LETTER}|\\p{N}${MARK}?)` : '';
    // With its marks: "vav 1-" is on its way to "VAV 1-10".
    const marks = /\p{N}([^\p{L}\p{N}]*)$/u.exec(plain)?.[1];
    const end = marks === undefined ? '' : `(?!${LETTER})${Literally(marks)}(?!${MARK}?\\p{N})`;
    return start + words.join(`(?:${MARK}|\\s)*`) + end;
}

/** How an entry fits a text, the best first. What fits only as the last two is listed, but never taken. */
enum Fit {
    Named,
    Begins,
    HasLater,
    Holds,
    Listed,
    ListedByNote,
}

function fitOf(plain: string): (option: Option<unknown>) => Fit | undefined {
    const isNamed = namedBy(plain);
    const words = wordsOf(plain);
    const inOrder = new RegExp(words, 'u');
    const atStart = new RegExp(`^\\s*(?:\\d+ - |(?!\\d+ )[^(]* \\d+ \\()?${words}`, 'u');
    const parts = (plain.match(WORDS) ?? []).map(WithoutZeros);
    const pieces = plain.split(' ');
    const hasLetter = /\p{L}/u.test(plain);
    const held = hasLetter && !/\p{N}/u.test(plain) ? Fit.Holds : Fit.Listed;

    return option => {
        if (isNamed(option)) return Fit.Named;
        const { label: shown, note = '', value, isOtherWay } = option;
        const label = shown.toLowerCase();
        const isHeld = (place: string) => pieces.every(piece => place.includes(piece));
        if (isOtherWay || IsNone(value)) return isHeld(label) ? Fit.Listed : undefined;
        if (parts.every(part => label.includes(part))) {
            if (hasLetter) {
                const isJoined = !inOrder.test(label) && shown.search(JOINED_WORDS) >= 0;
                const name = isJoined ? shown.replace(JOINED_WORDS, '$1 ').toLowerCase() : label;
                if (atStart.test(name)) return Fit.Begins;
                if (inOrder.test(name)) return Fit.HasLater;
            }
            if (isHeld(label)) return held;
        }
        return note && isHeld(`${label} ${note.toLowerCase()}`) ? Fit.ListedByNote : undefined;
    };
}

/**
 * Those that hold all words of a text, the best first, and the one that Enter and Tab take: the one that fits best, or none where
 * several fit equally well. Best first:
 * 1. what the text names in full;
 * 2. names that begin with its words, each of which may be cut short;
 * 3. names that have them later, one after another;
 * 4. names that merely hold them, if there is no digit in the text.
 * A number counts only whole. Of those that fit equally, the likely ones come first. Text without a letter must name an entry, and an
 * entry for no choice, or for another way to choose, needs its full text.
 */
export function FittingOptions<Value>(
    options: readonly Option<Value>[],
    text: string,
): { rows: readonly Option<Value>[]; best?: Option<Value> } {
    const plain = PlainText(text);
    if (!plain) return { rows: options };
    const fit = fitOf(plain);
    const groups: Option<Value>[][] = [];
    for (const option of options) {
        const found = fit(option);
        if (found !== undefined) (groups[2 * found + (found !== Fit.Named && !option.isLikely ? 1 : 0)] ??= []).push(option);
    }
    const rows = ([] as Option<Value>[]).concat(...groups.filter(Boolean));
    const first = groups.findIndex(Boolean);
    const best = first < 2 * Fit.Listed && groups[first]?.length === 1 ? rows[0] : undefined;
    return best && !best.disabled ? { rows, best } : { rows };
}

/** The one entry that a text names. One that merely holds the text may be another device, and of two nobody knows which is meant. */
export function NamedOption<Value>(options: readonly Option<Value>[], text: string): Option<Value> | undefined {
    const named = options.filter(namedBy(PlainText(text)));
    return named.length === 1 && !named[0]?.disabled ? named[0] : undefined;
}
