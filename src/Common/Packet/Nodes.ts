import { isRecord } from '../Unknown';
import { Datatype, type PacketNode } from './Tree';

// Every reader takes an absent node and answers undefined or an empty list, so that calls can be nested.
type Node = PacketNode | null | undefined;

export const IsNode = (value: unknown): value is PacketNode => isRecord(value);

/** A repeated member as a list: the tree has several as an array, one as itself and none as no key. */
export function AsList(member: unknown): PacketNode[] {
    if (Array.isArray(member)) return member.filter(IsNode);
    return IsNode(member) ? [member] : [];
}

/** The node at the end of a path of member names; of a repeated member the first. */
export function Member(node: Node, ...path: string[]): PacketNode | undefined {
    let found = node ?? undefined;
    for (const name of path) {
        const member = found?.[name];
        const first = Array.isArray(member) ? member[0] : member;
        found = IsNode(first) ? first : undefined;
    }
    return found;
}

/** All nodes at the end of a path of member names, whether none, one or many. */
export function ListOf(node: Node, ...path: [...string[], string]): PacketNode[] {
    return AsList(Member(node, ...path.slice(0, -1))?.[path.at(-1)!]);
}

/** `lastUpdated` is the time of arrival, which the main window puts beside a value's members. */
const isMember = (name: string) => !name.startsWith('_') && name !== 'lastUpdated';

/** The members by name, as they stand: plain texts and empty lists too. */
export const EntriesOf = <Value>(node: Readonly<Record<string, Value>> | null | undefined): [name: string, member: Value][] =>
    Object.entries(node ?? {}).filter(([name]) => isMember(name));

export interface NamedMember {
    name: string;
    /** The first of `nodes`. */
    node: PacketNode;
    nodes: PacketNode[];
    /** The tree has an array here, perhaps of one element. */
    isList: boolean;
}

/** The members that hold nodes, in the order of the wire. */
export function MembersOf(node: Node): NamedMember[] {
    return Object.entries(node ?? {}).flatMap(([name, member]) => {
        const nodes = isMember(name) ? AsList(member) : [];
        return nodes[0] ? [{ name, node: nodes[0], nodes, isList: Array.isArray(member) }] : [];
    });
}

/**
 * What a `PropertyValue`, a priority slot or another wrapper holds. The member is named after its datatype (`Real`),
 * its enumeration (`BinaryPV`) or its production (`DateRange`). An empty list has none.
 */
export const ValueMember = (wrapper: Node): NamedMember | undefined => MembersOf(wrapper)[0];

/** The application tag number of a primitive value; undefined for a constructed one. */
export const DatatypeOf = (leaf: Node): number | undefined => ToNumber(leaf?._datatype);

/** The number in a decimal text of the tree. "NaN" and "Infinity" are values of a Real; any other word is no number. */
export function ToNumber(text: unknown): number | undefined {
    if (typeof text === 'number') return text;
    if (typeof text !== 'string' || text.trim() === '') return undefined;
    const number = Number(text);
    return Number.isNaN(number) && text !== 'NaN' ? undefined : number;
}

/** The value of a number or an enumeration. */
export const NumberOf = (node: Node, ...path: string[]): number | undefined => ToNumber(Member(node, ...path)?._value);

/** A value in the decoder's words; '' for an empty string. */
export function TextOf(node: Node, ...path: string[]): string | undefined {
    const leaf = Member(node, ...path);
    return leaf?._text ?? (leaf?._length === '0' ? '' : undefined);
}

export function BooleanOf(node: Node, ...path: string[]): boolean | undefined {
    const value = Member(node, ...path)?._value;
    return typeof value === 'boolean' ? value : undefined;
}

/** Bit 0 first. */
export function BitsOf(node: Node, ...path: string[]): boolean[] | undefined {
    const leaf = Member(node, ...path);
    return DatatypeOf(leaf) === Datatype.BitString ? [...(leaf?._text ?? '').slice(1)].map(bit => bit === '1') : undefined;
}

/** An octet string as hex in upper case, without "0x". */
export function HexOf(node: Node, ...path: string[]): string | undefined {
    const leaf = Member(node, ...path);
    return DatatypeOf(leaf) === Datatype.OctetString ? (leaf?._text ?? '').slice(2) : undefined;
}

export interface ObjectId {
    type: number;
    instance: number;
}

export function ObjectIdOf(node: Node, ...path: string[]): ObjectId | undefined {
    const leaf = Member(node, ...path);
    const type = ToNumber(leaf?._objectType);
    const instance = ToNumber(leaf?._objectInstance);
    return type === undefined || instance === undefined ? undefined : { type, instance };
}

const UNNAMED_ENUMERATION = 'Unknown Enumeration Value';

/** A leaf's text; a member of an enumeration that no table names reads as its number. */
export const TextOfLeaf = (leaf: { _text?: unknown; _value?: unknown }): unknown =>
    (String(leaf._text).startsWith(UNNAMED_ENUMERATION) ? leaf._value : undefined) ?? leaf._text ?? leaf._value;
