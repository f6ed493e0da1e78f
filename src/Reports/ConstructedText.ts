import {
    FormatBACnetDate,
    FormatBACnetDateRange,
    FormatBACnetDateTime,
    FormatWeekNDay,
    WEEKDAY_NAMES,
} from '../Common/BACnetDateFormat';
import { AsList, Datatype, DatatypeOf, Member, MembersOf, TextOfLeaf, type NamedMember, type PacketNode } from '../Common/Packet';
import { StartCase } from '../Common/TextTransforms';

/** A constructed value on one line. Unlike a label on the screen it leaves nothing out: a report can't be opened further. */

/** An only member with such a name says no more than its value does. */
const TYPE_NAMES = new Set([
    ...Object.keys(Datatype),
    ...'Unsigned Integer TIME BinaryPV DateTime DateRange WeekNDay CalendarEntry Value'.split(' '),
]);
/** What these hold is named after its datatype, whichever that is. */
const WRAPPERS = new Set(['PropertyValue', 'PriorityValue', 'Value']);
/** Stands where the decoder couldn't read on. */
export const UNDECODED = 'UnknownAPDU';

const LEAF_TEXTS: Partial<Record<number, (leaf: PacketNode) => string | undefined>> = {
    [Datatype.Null]: () => 'Null',
    [Datatype.OctetString]: leaf => leaf._text ?? '0x',
    [Datatype.CharacterString]: leaf => `"${leaf._text ?? ''}"`,
    [Datatype.Date]: FormatBACnetDate,
};

const leafText = (leaf: PacketNode): string => LEAF_TEXTS[DatatypeOf(leaf) ?? NaN]?.(leaf) ?? String(TextOfLeaf(leaf) ?? 'none');

const timeValueText = (node: PacketNode): string => MembersOf(node).map(valuesText).join(' → ');

/** By the member's name. None of these needs brackets around it. */
const READERS: Partial<Record<string, (node: PacketNode) => string>> = {
    BACnetTimeValue: timeValueText,
    TimeValue: timeValueText,
    DateRange: node => FormatBACnetDateRange(Member(node, 'StartDate'), Member(node, 'EndDate')),
    WeekNDay: FormatWeekNDay,
    [UNDECODED]: () => '(value not decoded)',
};

function valuesText({ name, nodes }: NamedMember): string {
    return nodes.map(node => describe(name, node, true)).join(', ');
}

function namedText(member: NamedMember): string {
    if (member.name === UNDECODED) return valuesText(member);
    const label = StartCase(member.name);
    return DatatypeOf(member.node) === Datatype.Null ? label : `${label}: ${valuesText(member)}`;
}

function describe(name: string, node: PacketNode, isNested: boolean): string {
    const read = READERS[name];
    if (read) return read(node);
    const members = MembersOf(node);
    const [first, second] = members;
    if (!first) return leafText(node);
    if (members.length === 2 && first.name === 'Date' && second?.name === 'Time') return FormatBACnetDateTime(node);
    if (!second && (first.isList || WRAPPERS.has(name) || TYPE_NAMES.has(first.name) || READERS[first.name]))
        return first.isList ? valuesText(first) : describe(first.name, first.node, isNested);
    const text = members.map(namedText).join('; ');
    return isNested ? `(${text})` : text;
}

/** `name` is that of the member which holds `node`. */
export const ConstructedText = (name: string, node: PacketNode): string => describe(name, node, false);

/** Lists whose elements are known by their place. */
export const PLACED_LISTS: Partial<Record<string, (list: unknown[]) => string[]>> = {
    BACnetDailySchedule: days =>
        AsList(days).map((day, index) => `${WEEKDAY_NAMES[index] ?? `Day ${index + 1}`}: ${ConstructedText('', day)}`),
    PriorityValue: slots =>
        AsList(slots).flatMap((slot, index) =>
            slot.Null ? [] : `${slot._priority ?? index + 1}: ${ConstructedText('PriorityValue', slot)}`,
        ),
};
