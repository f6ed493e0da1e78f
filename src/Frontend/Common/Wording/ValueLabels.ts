/** A property's value as one line, with a reader for each constructed type that has more to say than its name. */
import {
    AsList,
    IsNode,
    ListOf,
    Member,
    MembersOf,
    ValueMember,
    type NamedMember,
    type PacketNode,
} from '../../../Common/Packet';
import { BACnetEnumerations } from '../../bridge';
import {
    AddressLabel,
    DateLabel,
    DateRangeLabel,
    DateTimeLabel,
    HostNPortLabel,
    Labelled,
    ObjectLabel,
    ReferenceLabel,
    Text,
    TimeLabel,
    TimestampLabel,
    UNDECODED,
    UNDECODED_MEMBER,
    UNKNOWN_ENUMERATION_TEXT,
    Value,
    type MaybeNode,
} from './BasicLabels';
import { CommandLabel, XyColorLabel } from './CommandValueLabel';
import { Join, LowerWords, Plural, Preview, SpacedWords } from './Words';

/**
 * Keyed by the identifier's number as text, since that is what Value returns. ValueLabel looks
 * here only when the decoder had no name for an enumerated value.
 */
const ENUMERATION_BY_PROPERTY_IDENTIFIER = new Map([['4194318', 'BACnetSCHubConnectorState']]);
/**
 * The position is the state's number, so the order matters: 0 reads "not connected" and 3 "failed
 * to connect".
 */
const SC_CONNECTION_STATE_NAMES = ['not connected', 'connected', 'disconnected with errors', 'failed to connect'];
/**
 * Stands in for the number of slots when the decoded array lists none.
 */
const PRIORITY_SLOTS = 16;

/**
 * An empty label and a null in any case both read "none". A character string that says null is not
 * caught, because ValueLabel puts it in quotes.
 */
export function OptionalLabel(node: MaybeNode): string {
    const label = ValueLabel(node);
    return /^(null)?$/i.test(label) ? 'none' : label;
}

/**
 * Lists the slots that hold a value and skips those that are empty or 'Null'. The slot's own
 * priority wins over its position, which counts from 1. Slots 8 and 16 holding 0 and 70 give
 * "priority 8 = 0.0, priority 16 = 70.0": a held zero is a label like any other.
 */
export function PriorityArrayLabel(node: MaybeNode): string {
    const slots = ListOf(node, 'PriorityValue');
    const held = slots.map((slot, index) => {
        const label = ValueLabel(slot);
        return label === '' || label === 'Null' ? '' : `priority ${slot._priority ?? index + 1} = ${label}`;
    });
    // Every held slot is listed, without the limit that Preview sets.
    return Join(held) || `${slots.length || PRIORITY_SLOTS} slots, none in use`;
}

/**
 * Compares only the start, so the hundredths don't matter: "23:59:59.00" and "23:59:59.99" both
 * end the day. A time with open hour and minute fits either end.
 */
const isEnd = (time: string, end: string) => time.startsWith(end) || time.startsWith('**:**');

/** Says nothing of the whole day, which is the rule. Some devices leave its ends open. */
export function FromToLabel(node: MaybeNode): string {
    // Both times are needed. If one is missing the label is empty, as for the whole day; 08:00 to
    // 17:00 is written out.
    const from = Text(node, 'FromTime');
    const to = Text(node, 'ToTime');
    return !from || !to || (isEnd(from, '00:00:00') && isEnd(to, '23:59:59')) ? '' : `${from} to ${to}`;
}

/**
 * A recipient is named as a device if it has that member's label, and by its address otherwise.
 */
export const RecipientLabel = (node: MaybeNode): string =>
    ObjectLabel(Member(node, 'Device')) || AddressLabel(Member(node, 'Address'));

/**
 * Anything but 'true' reads "unconfirmed", a missing member included.
 */
export const DestinationLabel = (node: MaybeNode): string =>
    Join([
        RecipientLabel(Member(node, 'Recipient')),
        Labelled('process', Value(node, 'ProcessIdentifier')),
        Text(node, 'IssueConfirmedNotifications') === 'true' ? 'confirmed' : 'unconfirmed',
        FromToLabel(node),
    ]);

/**
 * The label stands within a line here, so its first letter becomes small. An empty label stays
 * empty.
 */
const commandLabel = (node: MaybeNode): string => CommandLabel(node).replace(/^./, letter => letter.toLowerCase());

/**
 * The members tell the kinds apart: an operation means a command, an X coordinate a colour. What
 * is left is plain, and its own text or value is tried before a value that lies one level deeper.
 */
export function ChannelValueLabel(node: MaybeNode): string {
    if (Member(node, 'Operation')) return commandLabel(node);
    if (Member(node, 'XCoordinate')) return XyColorLabel(node);
    return Text(node) || Value(node) || ValueLabel(node);
}

/**
 * A state that the decoder could not name is looked up by its number, so 2 reads "disconnected
 * with errors". A number beyond the four known names keeps the decoder's text.
 */
export function SCHubConnectionLabel(node: MaybeNode): string {
    const state = Text(node, 'ConnectionState');
    return Join([
        UNKNOWN_ENUMERATION_TEXT.test(state)
            ? (SC_CONNECTION_STATE_NAMES[Number(Value(node, 'ConnectionState'))] ?? state)
            : LowerWords(state),
        Text(node, 'HubUri'),
        LowerWords(Text(node, 'Error', 'ErrorClass')),
        LowerWords(Text(node, 'Error', 'ErrorCode')),
        Text(node, 'ErrorDetails'),
    ]);
}

/**
 * Names the chosen algorithm, such as "out of range", and leaves out its parameters.
 */
export const AlgorithmLabel = (node: MaybeNode): string => LowerWords(ValueMember(node)?.name);

/**
 * Tries the range, then the single date. A week-and-day pattern is only mentioned, not spelled
 * out.
 */
const calendarEntryLabel = (entry: MaybeNode): string =>
    DateRangeLabel(Member(entry, 'DateRange')) ||
    DateLabel(Member(entry, 'Date')) ||
    (Member(entry, 'WeekNDay') ? 'week and day' : '');

/**
 * The period is either an entry of its own or a reference to a calendar object, and the first that
 * has a label is used. No times at all drop the piece instead of reading "0 times".
 */
export function SpecialEventLabel(node: MaybeNode): string {
    const times = ListOf(node, 'TimeValue').length;
    return Join([
        calendarEntryLabel(Member(node, 'CalendarEntry')) || ObjectLabel(Member(node, 'CalendarReference')),
        times > 0 ? Plural(times, 'time') : '',
        Labelled('priority', Value(node, 'EventPriority')),
    ]);
}

/**
 * Takes one day or a list of them, because ValueListLabel hands over all days at once. Days with 2
 * and 1 changes among seven give "7 days, 3 changes"; days without changes still count as days.
 */
export function WeeklyScheduleLabel(node: MaybeNode | PacketNode[]): string {
    const days = AsList(node);
    return Join([Plural(days.length, 'day'), Plural(days.flatMap(day => ListOf(day, 'BACnetTimeValue')).length, 'change')]);
}

/**
 * Keyed by member name. An empty result makes ValueLabel fall back to the spaced name of the type.
 * The table reads its functions while the module loads, so the ones declared as constants must
 * stay above it.
 */
const CONSTRUCTED_VALUES: Partial<Record<string, (node: PacketNode) => string>> = {
    DateTime: DateTimeLabel,
    Date: DateLabel,
    DateRange: DateRangeLabel,
    Time: TimeLabel,
    BACnetObjectIdentifier: ObjectLabel,
    ObjectIdentifier: ObjectLabel,
    DeviceObjectPropertyReference: ReferenceLabel,
    ObjectPropertyReference: ReferenceLabel,
    DeviceObjectReference: ReferenceLabel,
    LightingCommand: commandLabel,
    ColorCommand: commandLabel,
    // The value may sit inside a further Value member; without one the node itself is read.
    ChannelValue: node => ChannelValueLabel(Member(node, 'Value') ?? node),
    SCHubConnection: SCHubConnectionLabel,
    ColorSpecification: XyColorLabel,
    xyColor: XyColorLabel,
    HostNPort: HostNPortLabel,
    EventParameter: AlgorithmLabel,
    FaultParameter: AlgorithmLabel,
    SpecialEvent: SpecialEventLabel,
    BACnetDailySchedule: WeeklyScheduleLabel,
    PriorityArray: PriorityArrayLabel,
    PriorityValue: OptionalLabel,
    Destination: DestinationLabel,
    TimeStamp: TimestampLabel,
    BACnetCov: node => Text(node, 'RealIncrement') || 'default increment',
    OptionalUnsigned: OptionalLabel,
    OptionalReal: OptionalLabel,
    OptionalBinaryPV: OptionalLabel,
    OptionalCharacterString: OptionalLabel,
};

/**
 * ValueSummary asks this to choose between the short label and a description of all members.
 */
export const HasValueReader = (name: string): boolean => name in CONSTRUCTED_VALUES;

const plainLabel = (node: PacketNode): string => Text(node) || Value(node);

/**
 * Two dates are read as start and end, and a weekly schedule as a whole. Other lists are labelled
 * one by one and cut by Preview. If no entry has a label, the line gives their number and type
 * name instead.
 */
function ValueListLabel({ name, nodes }: NamedMember): string {
    if (name === 'Date' && nodes.length === 2) return `${DateLabel(nodes[0])} to ${DateLabel(nodes[1])}`;
    if (name === 'BACnetDailySchedule') return WeeklyScheduleLabel(nodes);
    const read = CONSTRUCTED_VALUES[name] ?? plainLabel;
    const labels = nodes.map(node => read(node)).filter(Boolean);
    return labels.length > 0 ? Preview(labels) : Plural(nodes.length, LowerWords(name));
}

/** `node` is the wrapper around the value, such as a `PropertyValue`. */
export function ValueLabel(node: MaybeNode, propertyIdentifier?: MaybeNode): string {
    // An absent node or one without members gives an empty label. Several members are each wrapped
    // again and read by this same function. They are grouped by name, so two reals with a string
    // between them read "21.5, 22.0" and then the string.
    const members = IsNode(node) ? MembersOf(node) : [];
    const [member] = members;
    if (!member) return '';
    // A proprietary value can hold several datatypes, and the first alone would pass for the whole.
    if (members.length > 1) return Preview(members.map(({ name }) => ValueLabel({ [name]: node?.[name] }, propertyIdentifier)));
    // Must come before the lookups by name, whose readers take a single node.
    if (member.isList) return ValueListLabel(member);
    // PriorityArrayLabel compares with this exact 'Null' to find free slots, and OptionalLabel
    // turns it into "none".
    const { name } = member;
    if (name.toLowerCase() === 'null') return 'Null';
    if (name === UNDECODED_MEMBER) return UNDECODED;
    const read = CONSTRUCTED_VALUES[name];
    if (read) return read(member.node) || SpacedWords(name);

    // Quotes keep an empty string visible as "", apart from a value that is not there.
    const text = plainLabel(member.node);
    if (name === 'CharacterString') return `"${text}"`;
    // Only an enumeration text that the decoder could not name is looked up, and only for a
    // property in the map. Otherwise the decoder's text stays, and the type's name is the last
    // resort.
    const table = UNKNOWN_ENUMERATION_TEXT.test(text) && ENUMERATION_BY_PROPERTY_IDENTIFIER.get(Value(propertyIdentifier));
    const known = table && BACnetEnumerations.GetNameByValue(Value(member.node), table);
    return known ? SpacedWords(known) : text || SpacedWords(name);
}
