import { BooleanOf, NumberOf } from '../../../Common/Packet';
import type { NumberOrText } from '../../../Common/Tasks';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { FirstLeaf, Leaves, type ObjectProperties } from './PropertyNodes';

/** An absurd Number_Of_States must not build a list that stalls the window. */
export const MAX_STATES = 1000;

export const IsOutOfService = (properties: ObjectProperties): boolean =>
    BooleanOf(FirstLeaf(properties?.[PROPERTY.OUT_OF_SERVICE])) === true;

/** The Present_Value of an input is writable only while it is out of service. */
export function IsMultiStateQuickWritable(objectType: NumberOrText | null, properties: ObjectProperties): boolean {
    const type = Number(objectType);
    if (type === OBJECT_TYPE.MULTI_STATE_INPUT) return IsOutOfService(properties);
    return type === OBJECT_TYPE.MULTI_STATE_OUTPUT || type === OBJECT_TYPE.MULTI_STATE_VALUE;
}

export function ReadUnsigned(properties: ObjectProperties, identifier: number): number | null {
    const number = NumberOf(FirstLeaf(properties?.[identifier])) ?? -1;
    return Number.isInteger(number) && number >= 0 ? number : null;
}

/** The first names state 1. */
export const StateTexts = (properties: ObjectProperties): string[] =>
    Leaves(properties?.[PROPERTY.STATE_TEXT]).map(leaf => leaf._text?.trim() ?? '');

export function MultiStateOptions(properties: ObjectProperties): { value: number; label: string }[] {
    const texts = StateTexts(properties);
    const length = Math.min(ReadUnsigned(properties, PROPERTY.NUMBER_OF_STATES) ?? texts.length, MAX_STATES);
    return Array.from({ length }, (_, index) => ({
        value: index + 1,
        label: texts[index] ? `${index + 1} - ${texts[index]}` : `${index + 1}`,
    }));
}

/** False for a state without a text. */
export const StateTextOf = (properties: ObjectProperties, state: number | null | undefined): string | false =>
    (state && StateTexts(properties)[state - 1]) || false;

/** The State_Text of the object's Present_Value; false for other properties and for a state without a text. */
export function GetTextToConvertFromOtherProperty(
    properties: ObjectProperties,
    identifier: NumberOrText | undefined,
): string | false {
    return (
        Number(identifier) === PROPERTY.PRESENT_VALUE && StateTextOf(properties, ReadUnsigned(properties, PROPERTY.PRESENT_VALUE))
    );
}
