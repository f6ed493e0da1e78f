/** Words from the decoder's names, and the small pieces that every one-line text is made of. */

import { Capitalise, SpellAbbreviations } from '../../../Common/TextTransforms';

export const LIST_PREVIEW_LIMIT = 4;

export const textOf = (value: unknown): string => (value == null ? '' : String(value));

/** "presentValue" and "present-value" as separate words; only abbreviations change the case of their letters. */
export const SpacedWords = (value: unknown): string =>
    SpellAbbreviations(
        textOf(value)
            .replace(/([a-z\d])([A-Z])/g, '$1 $2')
            .replace(/([A-Z])(?=[A-Z][a-z])/g, '$1 ')
            .replace(/[-_\s]+/g, ' ')
            .trim(),
    );

export const SentenceWords = (value: unknown): string => Capitalise(SpacedWords(value));

export const LowerWords = (value: unknown): string => SpellAbbreviations(SpacedWords(value).toLowerCase());

export const Join = (pieces: readonly unknown[], separator = ', '): string => pieces.map(textOf).filter(Boolean).join(separator);

export const Plural = (count: number, singular: string, plural = `${singular}s`): string =>
    `${count} ${count === 1 ? singular : plural}`;

export function Preview(labels: readonly string[], limit = LIST_PREVIEW_LIMIT): string {
    const shown = labels.slice(0, limit).join(', ');
    return labels.length > limit ? `${shown} and ${labels.length - limit} more` : shown;
}
