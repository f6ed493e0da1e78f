/*
 * Flattens a decoded value of any shape into a list of labelled lines, each with the depth at
 * which it stood. OutlineOf keeps one result object that two inner functions fill: walkMembers
 * names the members of a node, and walk adds a line and then goes back to walkMembers one level
 * deeper. A parent therefore stands before its children, in packet order. Either limit stops the
 * descent at that point and sets isCut, while the lines gathered so far are kept.
 */
import { Datatype, DatatypeOf, EntriesOf, IsNode, type PacketNode } from '../../../Common/Packet';
import { IpAddressLabel, ObjectLabel, UNDECODED, UNDECODED_MEMBER } from '../../Common/Wording/BasicLabels';
import { LeafText } from '../../Common/Wording/LeafText';
import { SpacedWords, textOf } from '../../Common/Wording/Words';

export const MAX_LINES = 200;
/**
 * Inclusive and counted from 0, so depths 0 to 8 give nine levels.
 */
export const MAX_DEPTH = 8;

export interface OutlineLine {
    depth: number;
    label: string;
    value: string;
}

/**
 * The order matters: an object identifier is recognised by its two fields before the label or the
 * datatype is looked at. Only dates and enumerations need LeafText; other nodes show their text,
 * or their value if they have none.
 */
function leafText(node: unknown, label: string): string {
    if (!IsNode(node)) return textOf(node);
    if (node._objectType !== undefined && node._objectInstance !== undefined) return ObjectLabel(node);
    if (label === 'IP Address') return IpAddressLabel(node);
    const datatype = DatatypeOf(node);
    return datatype === Datatype.Date || datatype === Datatype.Enumerated ? LeafText(node) : textOf(node._text ?? node._value);
}

/** Any value as named lines. `isCut`: there is more than a page should hold. */
export function OutlineOf(value: PacketNode | undefined): { lines: OutlineLine[]; isCut: boolean } {
    const outline = { lines: [] as OutlineLine[], isCut: false };

    function walkMembers(node: unknown, depth: number): void {
        for (const [name, member] of EntriesOf(IsNode(node) ? node : undefined))
            walk(member, name === UNDECODED_MEMBER ? UNDECODED : SpacedWords(name.replace(/^BACnet(?=[A-Z])/, '')), depth);
    }

    // An array adds no line or depth of its own: its elements take the label with a number from 1,
    // such as 'Event 1' and 'Event 2'.
    function walk(node: unknown, label: string, depth: number): void {
        if (outline.lines.length >= MAX_LINES || depth > MAX_DEPTH) outline.isCut = true;
        else if (Array.isArray(node)) node.forEach((element, index) => walk(element, `${label} ${index + 1}`, depth));
        else {
            outline.lines.push({ depth, label, value: leafText(node, label) });
            walkMembers(node, depth + 1);
        }
    }

    // The value itself gets no line; its members start at depth 0.
    walkMembers(value, 0);
    return outline;
}
