/** Optional values, time stamps, lighting and colour values, tags and the parameters of event algorithms. */
import {
    BooleanOf,
    Datatype,
    DatatypeOf,
    ListOf,
    Member,
    MembersOf,
    ValueMember,
    type NamedMember,
    type PacketNode,
} from '../../../Common/Packet';
import { FormatBACnetDate, UNSPECIFIED } from '../../../Common/BACnetDateFormat';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { DateTimeLabel, ObjectLabel, Text, Value, type MaybeNode } from '../../Common/Wording/BasicLabels';
import { CommandLabel, XyColorLabel } from '../../Common/Wording/CommandValueLabel';
import { DescribeValue, Sentence } from '../../Common/Wording/DecodedValueText';
import { LeafText } from '../../Common/Wording/LeafText';
import { FormatReference } from '../../Common/Wording/ReferenceText';
import { Join } from '../../Common/Wording/Words';
import type { Renderer } from './Contract';
import type { Line } from './LineRenderer';
import { leafRenderer } from './Primitives';
import { ObjectHere } from './ReferredObjects';
import { Muted, SheetRenderer, TableOr, type SheetSource } from './Sheet';

/**
 * The order matters: a place in this list is the place of the stamp in the property, so index 1
 * reads "To fault".
 */
const TRANSITION_NAMES = ['To off-normal', 'To fault', 'To normal'];
/**
 * Each name gets "Optional" put in front to form a key of the map below, such as OptionalReal, and
 * all of them share one renderer.
 */
const OPTIONAL_DATATYPES = ['BinaryPV', 'CharacterString', 'PriorityFilter', 'Real', 'Unsigned'];
const NOT_DECODED = 'No value decoded.';

/**
 * A wrapper that holds no member and one that holds Null both read "None"; anything else is worded
 * as the plain value it wraps.
 */
const Optional = leafRenderer(wrapper => {
    const held = ValueMember(wrapper)?.node;
    return !held || DatatypeOf(held) === Datatype.Null ? 'None' : LeafText(held);
});

/**
 * A part that is missing turns into NaN and equals nothing, so an absent date or time doesn't
 * count as unspecified.
 */
const isUnspecified = (...parts: unknown[]) => parts.every(part => Number(part) === UNSPECIFIED);
/**
 * Only a date with year, month and day all unspecified is replaced by the word. One that leaves
 * just some of them open still goes to the formatter.
 */
const stampDate = (date: MaybeNode) =>
    isUnspecified(date?._year, date?._month, date?._day) ? 'Unspecified' : FormatBACnetDate(date);
/**
 * Hour and minute decide alone; the seconds are not looked at.
 */
const stampTime = (time: MaybeNode) => (isUnspecified(time?._hour, time?._minute) ? 'Unspecified' : Text(time));

/**
 * A stamp takes one of three forms, tried in turn: sequence number, date with time, time alone. A
 * time that yields no text ends as "Unknown".
 */
function stampText(stamp: PacketNode): string {
    if (Member(stamp, 'SequenceNumber')) return `Sequence ${Value(stamp, 'SequenceNumber')}`;
    const dateTime = Member(stamp, 'DateTime');
    if (!dateTime) return stampTime(Member(stamp, 'Time')) || 'Unknown';
    const parts = [stampDate(Member(dateTime, 'Date')), stampTime(Member(dateTime, 'Time'))];
    // "Never" needs both halves unspecified. A known date with an unspecified time keeps the date,
    // followed by "Unspecified".
    return parts.every(part => part === 'Unspecified') ? 'Never' : Join(parts, ' ');
}

/**
 * The index counts from 0 and the names from 1, so index 0 of the command times is "Priority 1". A
 * fourth event time stamp has no transition name and falls through to "Timestamp 4".
 */
function stampName(propertyNumber: number | undefined, index: number): string {
    if (propertyNumber === PROPERTY.COMMAND_TIME_ARRAY) return `Priority ${index + 1}`;
    return (propertyNumber === PROPERTY.EVENT_TIME_STAMPS && TRANSITION_NAMES[index]) || `Timestamp ${index + 1}`;
}

/**
 * A lone stamp is shown as bare text, since a row name would say nothing more. Several become rows
 * named by their place, and none gives the note.
 */
const TimeStamp = SheetRenderer({ layout: 'block' }, ({ value, propertyNumber }) => {
    const stamps = ListOf(value, 'TimeStamp').map(stampText);
    if (stamps.length === 1) return stamps;
    return [TableOr('No timestamp.', { rows: stamps.map((text, index) => [stampName(propertyNumber, index), text]) })];
});

const CommandValue = leafRenderer(command => CommandLabel(command) || NOT_DECODED);
const XyColor = leafRenderer(color => XyColorLabel(color) || NOT_DECODED);

/**
 * Booleans are answered first, on their datatype. For the rest the first wording that isn't empty
 * wins, so the order goes from the structured values to the plain leaf.
 */
const ChannelValue = leafRenderer(channel => {
    const chosen = Member(channel, 'Value');
    if (DatatypeOf(chosen) === Datatype.Boolean) return BooleanOf(chosen) ? 'True' : 'False';
    return CommandLabel(chosen) || XyColorLabel(chosen) || LeafText(chosen) || NOT_DECODED;
});

/** Empty for a marker, whose name is all its meaning. */
function tagText(pair: PacketNode): string {
    const held = ValueMember(Member(pair, 'Value'));
    if (held?.name === 'ObjectIdentifier') return ObjectLabel(held.node);
    return held?.name === 'DateTime' ? DateTimeLabel(held.node) : LeafText(held?.node);
}

/**
 * The name column, place 0, is the one set in the fixed-width font.
 */
const NameValue = SheetRenderer({ layout: 'block', reads: ['NameValue'] }, ({ value }) => [
    TableOr('No tags.', {
        columns: ['Name', 'Value'],
        mono: [0],
        rows: ListOf(value, 'NameValue').map(pair => [Text(pair, 'Name'), tagText(pair)]),
    }),
]);

/**
 * The order of the tests counts: a reference is recognised by the end of its field name, before
 * its shape is looked at. A node without a count is described as it is; one with a count is a
 * list, whose members' nodes are described together.
 */
function fieldText({ name, node }: NamedMember, source: SheetSource): Line {
    if (name.endsWith('Reference')) return source.referring(FormatReference(node), ObjectHere(source, node));
    if (node._count === undefined) return DescribeValue(node);
    return DescribeValue(MembersOf(node).flatMap(({ nodes }) => nodes)) || Muted('Empty list.');
}

/**
 * Two choices are nested here: the outer member tells fault from event parameters, the inner one
 * names the algorithm, and its members become the rows. Anything but FaultParameter is headed as
 * an event algorithm.
 */
const EventParameters = SheetRenderer({ layout: 'block' }, source => {
    const parameters = ValueMember(source.value);
    const algorithm = ValueMember(parameters?.node);
    const kind = parameters?.name === 'FaultParameter' ? 'Fault' : 'Event';
    const rows = MembersOf(algorithm?.node).map(field => [Sentence(field.name), fieldText(field, source)]);
    return [
        { heading: algorithm ? `${kind} algorithm: ${Sentence(algorithm.name)}` : 'Unknown algorithm' },
        TableOr('No parameters', { rows }),
    ];
});

export const smallValueRenderers: Record<string, Renderer> = {
    ...Object.fromEntries(OPTIONAL_DATATYPES.map(datatype => [`Optional${datatype}`, Optional])),
    TimeStamp,
    LightingCommand: CommandValue,
    ColorCommand: CommandValue,
    xyColor: XyColor,
    ChannelValue,
    NameValue,
    EventParameter: EventParameters,
    FaultParameter: EventParameters,
};
