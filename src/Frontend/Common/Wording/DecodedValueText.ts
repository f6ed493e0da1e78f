/*
 * Flattens a decoded tree into one line of text by walking it recursively. Lists and members are
 * described in turn and joined; the walk ends at values that are no nodes and at nodes without
 * members. Names stand before values only where they add something.
 */
import { EntriesOf, IsNode } from '../../../Common/Packet';
import { Capitalise } from '../../../Common/TextTransforms';
import { UNDECODED, UNDECODED_MEMBER } from './BasicLabels';
import { Join, LowerWords, textOf } from './Words';

const ENUMERATED = '9';

/** Members whose name says no more than their value does. */
const PRIMITIVE_KEYS = new Set(
    'Real Double Unsigned UnsignedInteger Integer SignedInteger Boolean Enumerated CharacterString OctetString BitString Null Date Time'.split(
        ' ',
    ),
);

export const Sentence = (value: unknown): string => Capitalise(LowerWords(value));

/** Any part of a decoded tree as one line, whatever its type. */
export function DescribeValue(node: unknown): string {
    if (Array.isArray(node)) return Join(node.map(DescribeValue));
    if (!IsNode(node)) return textOf(node);
    const members = EntriesOf(node);
    // A node without members is a leaf. Its text goes before its raw value, and only an enumerated
    // one is reworded, so that character strings keep their spelling.
    if (members.length === 0) {
        const text = textOf(node._text ?? node._value);
        return node._datatype === ENUMERATED ? Sentence(text) : text;
    }
    if (node._objectType !== undefined && node._text !== undefined) return node._text;
    const parts = members.map(([name, member]) => {
        if (name === UNDECODED_MEMBER) return UNDECODED;
        // A list that is the only member goes without its name, as primitives do.
        const isBare = PRIMITIVE_KEYS.has(name) || (members.length === 1 && Array.isArray(member));
        return isBare ? DescribeValue(member) : `${Sentence(name)}: ${DescribeValue(member)}`;
    });
    return Join(parts, '; ');
}
