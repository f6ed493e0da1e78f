/** The properties that the user has chosen beyond those that every card shows. */
import { Datatype, DatatypeOf, ListOf, MembersOf, TextOf, ValueMember, type PacketNode } from '../../Common/Packet';
import { type MonitorItem } from '../../Common/Records/MonitorList';
import { StartCase } from '../../Common/TextTransforms';
import { PROPERTY } from '../../Enumerations/Identifiers';
import { FormatPropertyValueText } from '../../PageCommon/Values/PropertyValueFormatter';
import { BACnetEnumerations } from '../global';

/** An Object_List can hold thousands. */
const MAX_LISTED = 20;
/** The last three word the value. */
const SHOWN_BY_EVERY_CARD: readonly number[] = [
    PROPERTY.OBJECT_NAME,
    PROPERTY.PRESENT_VALUE,
    PROPERTY.STATUS_FLAGS,
    PROPERTY.UNITS,
    PROPERTY.STATE_TEXT,
    PROPERTY.NUMBER_OF_STATES,
];

/**
 * Keeps the order and any duplicates of the headings given.
 */
export const OtherHeadings = (headings: readonly number[]): number[] =>
    headings.filter(heading => !SHOWN_BY_EVERY_CARD.includes(heading));

/**
 * A property without a known name still gets a title, made from its number.
 */
export const HeadingTitle = (heading: number): string =>
    StartCase(BACnetEnumerations.GetNameByValue(heading, 'BACnetPropertyIdentifier') || `property ${heading}`);

function elementText(name: string, node: PacketNode): string {
    // An empty text is written as a pair of quotes, or PropertyLine would count it as nothing to
    // show.
    if (TextOf(node) === '') return '""';
    const text = FormatPropertyValueText({ [name]: node }, { fallback: '' });
    return DatatypeOf(node) === Datatype.Enumerated ? StartCase(text) : text;
}

function slotText(slot: PacketNode, index: number): string {
    const { name, node } = ValueMember(slot) ?? {};
    // The slot's own priority wins; otherwise its place counts from 1, so index 7 gives "8: …".
    // Empty slots yield an empty text, which PropertyLine drops only after numbering, so the
    // others keep their priorities.
    return !name || !node || name === 'Null' ? '' : `${slot._priority ?? index + 1}: ${elementText(name, node)}`;
}

/** One line, as all cards are equally high. */
export function PropertyLine(item: MonitorItem, heading: number): string {
    const { PropertyValue: value, PropertyAccessError: error } = item[heading] ?? {};
    // A refusal is tested before the value, so an item with an error never shows a dash or a
    // value.
    if (error) {
        const code = TextOf(error, 'ErrorCode') ?? '';
        return code === 'unknownProperty' ? 'This object has none' : `Refused (${StartCase(code).toLowerCase()})`;
    }
    if (!value) return '—';
    const [member, ...others] = MembersOf(value);
    // A value that was read but holds no members, unlike the dash for one not read.
    if (!member) return 'Empty';
    const { name, nodes } = member;
    if (name === 'PriorityArray')
        return ListOf(value, name, 'PriorityValue').map(slotText).filter(Boolean).join(', ') || 'No priority in use';
    const texts = nodes.slice(0, MAX_LISTED).map(node => elementText(name, node));
    // Members of more than one kind, or elements that all format to nothing, do not fit one line.
    if (others.length > 0 || !texts.some(Boolean)) return 'Shown in the main window';
    // With 25 nodes, 20 are written, followed by " and 5 more".
    return texts.join(', ') + (nodes.length > MAX_LISTED ? ` and ${nodes.length - MAX_LISTED} more` : '');
}
