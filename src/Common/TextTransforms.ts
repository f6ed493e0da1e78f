/** Turns the names of the standard, such as "kilowatt-hours", into display text. */

export type Transformation =
    | { transform: 'replace'; toReplace: string; replaceWith: string }
    | { transform: 'titleCase' }
    | { transform: 'camelCase' }
    | { transform: 'truncate'; replacement?: string; maxLength?: number };

/** Latin letters that Unicode doesn't take apart into a base letter and its accent, each with what it becomes. */
const baseLetters = new Map(
    'æae ÆAe œoe ŒOe ĳij ĲIJ ßss þth ÞTh øo ØO ðd ÐD đd ĐD ħh ĦH ıi ĸk łl ŁL ŀl ĿL ŉn ŋn ŊN ŧt ŦT ſs'
        .split(' ')
        .map(([letter = '', ...base]) => [letter, base.join('')]),
);

const WORDS = /\d+(?:st|nd|rd|th)(?!\p{Ll})|\d+|\p{Lu}+(?!\p{Ll})|\p{Lu}?[\p{Ll}\p{Lo}]+/gu;

function splitIntoWords(text: string): string[] {
    const plain = text
        .normalize('NFD')
        .replace(/[\p{M}'’]/gu, '')
        .replace(/[ß-ſÆÐØÞ]/gu, letter => baseLetters.get(letter) ?? letter);
    return plain.match(WORDS) ?? [];
}

export const Capitalise = (word: string) => word.charAt(0).toUpperCase() + word.slice(1);

const abbreviations = new Map(
    'APDU ARCNET ASHRAE BACnet BBMD BDT BTUs BVLC BVLL COV COVU CSR DHCP DNET DNS FD FDT HTTP ID IP LonTalk MAC MS/TP NAK NAT NPDU PDU PTP SC SNET TCP TLS UDP URI URIs UTC UUID VMAC VT ZigBee'
        .split(' ')
        .map(written => [written.replace('/', '').toLowerCase(), written]),
);

/** Words made of the standard's identifiers, with its abbreviations as its text writes them: "Fd Bbmd Address" reads "FD BBMD Address". */
export const SpellAbbreviations = (words: string): string =>
    words.replace(/\b[a-z]+\b/gi, word => abbreviations.get(word.toLowerCase()) ?? word).replace(/\bipv ?(?=[46]\b)/gi, 'IPv');

/** Each word with a capital first letter and the rest as it was: "noFaultDetected" reads "No Fault Detected". */
export const StartCase = (text: string): string => SpellAbbreviations(splitIntoWords(text).map(Capitalise).join(' '));

function camelCase(text: string): string {
    const words = splitIntoWords(text).map(word => word.toLowerCase());
    return words.map((word, index) => (index === 0 ? word : Capitalise(word))).join('');
}

function apply(text: string, options: Transformation | null | undefined): string {
    switch (options?.transform) {
        case 'replace':
            return text.split(options.toReplace).join(options.replaceWith);
        case 'camelCase':
            return camelCase(text);
        case 'titleCase':
            return StartCase(camelCase(text));
        case 'truncate': {
            const { replacement = '...', maxLength = 40 } = options;
            return text.length < maxLength ? text : text.slice(0, maxLength - replacement.length) + replacement;
        }
        default:
            return text;
    }
}

/** Applies the transformations in their order; what it doesn't know, it skips. */
export function Transform(
    text: string | null | undefined,
    transformations?: readonly (Transformation | null | undefined)[],
): string {
    return text && Array.isArray(transformations) ? transformations.reduce(apply, text) : (text ?? '');
}
