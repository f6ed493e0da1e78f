/*
 * Reads a bit string property into a list of bits with position, state and name, and words one bit
 * for display. The name comes from the object's own texts or from the shared table, chosen by the
 * property's number.
 */
import { BitName } from '../../../Common/DatatypeTables';
import { BitsOf } from '../../../Common/Packet';
import type { PropertyNode } from '../../../Common/Records/Properties';
import { StartCase } from '../../../Common/TextTransforms';
import { FirstLeaf, GetPropertyByName, Leaves, PropertyNumberOf, type ObjectProperties } from './PropertyNodes';

/** Present_Value and Relinquish_Default. */
const PROPERTIES_NAMED_BY_BIT_TEXT = [85, 104];

export interface Bit {
    index: number;
    isSet: boolean;
    /** The object's own text for the bit, else the standard's name; empty without either. */
    name: string;
}

/**
 * A property without bits gives an empty list. Without a number, NaN matches neither 85 nor 104,
 * so Bit_Text isn't consulted.
 */
export function NamedBits(property: PropertyNode | null | undefined, objectProperties?: ObjectProperties): Bit[] {
    const number = PropertyNumberOf(property) ?? NaN;
    const bitTexts = PROPERTIES_NAMED_BY_BIT_TEXT.includes(number) ? Leaves(GetPropertyByName(objectProperties, 'bit-text')) : [];
    return (BitsOf(FirstLeaf(property)) ?? []).map((isSet, index) => ({
        index,
        isSet,
        name: bitTexts[index]?._text || StartCase(BitName(number, index)),
    }));
}

/**
 * Bit 2 named "Open" reads "Open (2)"; without a name it reads "2".
 */
export const GetBitLabel = ({ name, index }: Bit): string => (name ? `${name} (${index})` : String(index));
