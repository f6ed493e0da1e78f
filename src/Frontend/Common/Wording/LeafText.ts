/*
 * Picks the wording of a primitive value by its datatype: a few types have their own formatter,
 * and the rest fall back to their plain text.
 */
import { Datatype, DatatypeOf } from '../../../Common/Packet';
import { StartCase } from '../../../Common/TextTransforms';
import { FormatBACnetDate } from '../../../Common/BACnetDateFormat';
import { Text, UNKNOWN_ENUMERATION_TEXT, Value, type MaybeNode } from './BasicLabels';
import { FormatObject } from './ReferenceText';

const LEAF_TEXTS: Partial<Record<number, (leaf: MaybeNode) => string>> = {
    [Datatype.Null]: () => 'Null',
    // An empty octet or character string would otherwise show as a blank, which looks like a
    // missing value.
    [Datatype.OctetString]: leaf => Text(leaf) || '0x',
    [Datatype.CharacterString]: leaf => Text(leaf) || '""',
    // Where the decoder had no name for the value, its number is shown instead of the placeholder
    // text.
    [Datatype.Enumerated]: leaf => (UNKNOWN_ENUMERATION_TEXT.test(Text(leaf)) ? Value(leaf) : StartCase(Text(leaf))),
    [Datatype.Date]: FormatBACnetDate,
    [Datatype.ObjectIdentifier]: FormatObject,
};

/** A primitive value inside a constructed one. Empty for what is itself constructed. */
export const LeafText = (leaf: MaybeNode): string => (LEAF_TEXTS[DatatypeOf(leaf) ?? NaN] ?? Text)(leaf);
