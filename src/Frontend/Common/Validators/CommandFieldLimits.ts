/**
 * Limits on the numbers typed into the rows of the command pages. Each check takes the text as typed, so that "1e3" or "-5"
 * is never converted first, and answers the empty text or the sentence to show. Whether a box may be empty is the page's matter.
 */

import { WILDCARD_INSTANCE } from '../../../Common/taskParameters';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';

export const MAX_OBJECT_INSTANCE = 4194302;
export const DEVICE_OBJECT_TYPE = OBJECT_TYPE.DEVICE;
export const MAX_ARRAY_INDEX = 4294967295;
export const MIN_PRIORITY = 1;
export const MAX_PRIORITY = 16;

function checkWholeNumber(typed: unknown, label: string, first: number, last: number): string {
    const text = String(typed ?? '').trim();
    if (text === '') return '';
    if (!/^\d+$/.test(text)) return `${label} must be a whole number from ${first} to ${last}.`;
    return Number(text) < first || Number(text) > last ? `${label} must be from ${first} to ${last}.` : '';
}

export function ValidateObjectInstanceText(
    text: unknown,
    { objectType, allowWildcard }: { objectType?: number | string | null; allowWildcard?: boolean } = {},
): string {
    const wildcard = allowWildcard && Number(objectType) === DEVICE_OBJECT_TYPE;
    return checkWholeNumber(text, 'The object instance', 0, wildcard ? WILDCARD_INSTANCE : MAX_OBJECT_INSTANCE);
}

/** In a value of datatype Object Identifier the wildcard means that no object is set. */
export const ValidateValueObjectInstanceText = (text: unknown): string =>
    checkWholeNumber(text, 'The object instance', 0, WILDCARD_INSTANCE);

export const ValidateArrayIndexText = (text: unknown): string => checkWholeNumber(text, 'The array index', 0, MAX_ARRAY_INDEX);

export const ValidatePriorityText = (text: unknown): string => checkWholeNumber(text, 'The priority', MIN_PRIORITY, MAX_PRIORITY);
