/** All that a message carries, as rows. It knows no service: whatever the decoder names is listed. */
import {
    DatatypeOf,
    Datatype,
    EntriesOf,
    HexOf,
    IsNode,
    ObjectIdOf,
    PduOf,
    ServiceOf,
    ValueMember,
    type ObjectId,
    type PacketNode,
} from '../../../Common/Packet';
import { HexToOctets } from '../../../Common/taskParameters';
import {
    DateLabel,
    DateTimeLabel,
    FormatServiceName,
    ObjectLabel,
    PropertyLabel,
    SentenceWords,
    TimeLabel,
    ValueLabel,
} from '../Wording/ActivityLogSummary';
import { UNDECODED, UNDECODED_MEMBER } from '../Wording/BasicLabels';
import { Join, textOf } from '../Wording/Words';
import { PacketOf, PDU_NAMES, type AnyPacket } from './PacketInfo';

export interface MessageDetailRow {
    label: string;
    /** Empty for a constructed member without a summary. */
    value: string;
    /**
     * Zero at the top of a section. The members of a constructed value follow its row directly,
     * one deeper, so the order of the rows carries the nesting and must be kept.
     */
    depth: number;
    dataType?: string;
    object?: ObjectId;
    /** Of an Octet String that reads as text. */
    text?: string;
}

export interface MessageDetailSection {
    title: string;
    rows: MessageDetailRow[];
}

type Labels = Readonly<Record<string, string>>;

/** In the order of clause 20.1. */
const PDU_FIELD_LABELS: Labels = {
    _serviceChoice: 'Service',
    _serviceAckChoice: 'Acknowledged service',
    _errorChoice: 'Failed service',
    _invokeId: 'Invoke ID',
    _originalInvokeId: 'Original invoke ID',
    _maxApduLengthAccepted: 'Max APDU accepted',
    _maxSegmentsAccepted: 'Max segments accepted',
    _segmentedMessage: 'Segmented',
    _moreFollows: 'More follows',
    _segmentedResponseAccepted: 'Segmented response accepted',
    _sequenceNumber: 'Sequence number',
    _proposedWindowSize: 'Proposed window size',
    _rejectReason: 'Reject reason',
    _abortReason: 'Abort reason',
    _server: 'Sent by the server',
};
const NETWORK_FIELD_LABELS: Labels = {
    _version: 'Version',
    _control: 'Control',
    _expectingReply: 'Expecting reply',
    _priority: 'Priority',
    _hopCount: 'Hop count',
    _messageType: 'Message type',
    _vendorId: 'Vendor ID',
};
const LINK_FIELD_LABELS: Labels = { _function: 'Function' };
const MEMBER_LABELS: Labels = {
    HostNPort: 'Host and Port',
    HostAddress: 'Host address',
    DestinationNetwork: 'Destination network',
    DestinationAddress: 'Destination address',
    SourceNetwork: 'Source network',
    SourceAddress: 'Source address',
};
/**
 * Indexed by datatype number, so the keys of Datatype must stand in the order of their numbers,
 * starting at 0 without gaps.
 */
const DATA_TYPE_NAMES = Object.keys(Datatype).map(SentenceWords);
const NETWORK_TYPE_NAMES = ['IP', 'MSTP', 'BACnet/SC'];
/** Added by the program for its own use. The same records stand beside it in words. */
const UNLISTED_MEMBER = 'DecodedLogRecords';

/**
 * The fixed labels are looked up by the full name, before a leading "BACnet" is cut off.
 */
const FieldLabel = (name: string) => MEMBER_LABELS[name] ?? SentenceWords(name.replace(/^BACnet/, ''));

/**
 * Names one element of a list: "Properties" gives "Property", while "Address" keeps its last
 * letter, as an s after s or i stays. A name that is nothing but "ListOf" ends up as "Item".
 */
const SingularLabel = (name: string) =>
    FieldLabel(name.replace(/^ListOf/, ''))
        .replace(/ies$/, 'y')
        .replace(/(?<![is])s$/, '') || 'Item';

/**
 * Leaf tests and member counts go through here too, so the unlisted member can't turn a leaf into
 * a constructed value.
 */
const membersOf = (node: PacketNode) => EntriesOf(node).filter(([name]) => name !== UNLISTED_MEMBER);
const isLeaf = (node: unknown) => !Array.isArray(node) && (!IsNode(node) || membersOf(node).length === 0);

function LeafValue(name: string, leaf: PacketNode): string {
    const datatype = DatatypeOf(leaf);
    if (leaf._objectType !== undefined) return ObjectLabel(leaf);
    if (datatype === Datatype.Date) return DateLabel(leaf);
    if (datatype === Datatype.Time) return TimeLabel(leaf);
    if (datatype === Datatype.Null) return 'Null';
    const number = textOf(leaf._value);
    const text = name.endsWith('PropertyIdentifier') ? PropertyLabel(leaf) : textOf(leaf._text);
    // A number is added only where the text doesn't end with it already: "Present value" with 85
    // becomes "Present value (85)", but "85", "Proprietary 85" and "Present value (85)" stay as
    // they are.
    const saysNumber = text === number || text.endsWith(`(${number})`) || text.endsWith(` ${number}`);
    return !number || saysNumber ? text : text ? `${text} (${number})` : number;
}

/** A certificate or a configuration file becomes readable; an address or binary data stays hex. */
function OctetStringText(leaf: PacketNode): string | undefined {
    const octets = HexToOctets(HexOf(leaf) ?? '');
    if (!octets?.length) return undefined;
    // Control characters other than tab, line feed and carriage return mark binary data: 48 69
    // passes and reads "Hi", whereas C0 A8 01 0A stops at 01.
    if (octets.some(octet => octet === 0x7f || (octet < 0x20 && ![0x09, 0x0a, 0x0d].includes(octet)))) return undefined;
    try {
        // With `fatal`, malformed UTF-8 throws and the value stays hex; without it, replacement
        // characters would pass for text.
        return new TextDecoder('utf-8', { fatal: true }).decode(octets);
    } catch {
        return undefined;
    }
}

function leafRow(label: string, name: string, leaf: unknown, depth: number): MessageDetailRow {
    if (name === UNDECODED_MEMBER) return { label, value: UNDECODED, depth };
    if (!IsNode(leaf)) return { label, value: textOf(leaf) || '(none)', depth };
    // No datatype leads to index -1, which holds nothing, so the row goes without a type.
    const dataType = DATA_TYPE_NAMES[DatatypeOf(leaf) ?? -1];
    return {
        label,
        value: LeafValue(name, leaf) || '(none)',
        depth,
        dataType,
        object: ObjectIdOf(leaf),
        text: OctetStringText(leaf),
    };
}

function SummarisedValue(name: string, node: PacketNode): string {
    if (name.toLowerCase() === 'datetime') return DateTimeLabel(node);
    return name.endsWith('Value') && membersOf(node).length === 1 ? ValueLabel(node) : '';
}

/**
 * Calls itself for the elements of an array and goes through rowsOfMembers for nested members, one
 * level deeper each time. `label` is handed in only for array elements, which need their number in
 * it.
 */
function memberRows(name: string, node: unknown, depth: number, label = FieldLabel(name)): MessageDetailRow[] {
    if (Array.isArray(node)) {
        // An empty list keeps a row of its own; flatMap would make it vanish.
        if (node.length === 0) return [{ label, value: '(empty)', depth }];
        const singular = SingularLabel(name);
        // The array gets no row: its elements stand at its own depth, counted from 1, such as
        // "Property 1" and "Property 2".
        return node.flatMap((element, index) => memberRows(name, element, depth, `${singular} ${index + 1}`));
    }
    if (!IsNode(node) || isLeaf(node)) return [leafRow(label, name, node, depth)];
    const [first, ...others] = membersOf(node);
    // A wrapper around a single leaf folds into one row. It keeps the outer label but passes the
    // inner name on, because LeafValue recognises property identifiers by that name.
    if (first && others.length === 0 && isLeaf(first[1])) return [leafRow(label, ...first, depth)];
    return [{ label, value: SummarisedValue(name, node), depth }, ...rowsOfMembers(node, depth + 1)];
}

const rowsOfMembers = (node: PacketNode, depth = 0) =>
    membersOf(node).flatMap(([name, member]) => memberRows(name, member, depth));

function BuildAttributeRows(node: PacketNode, labels: Labels, depth = 0): MessageDetailRow[] {
    // Labelled names come first, in the order of `labels`, then whatever else the node holds; the
    // Set keeps the first place of a duplicate. The labels cover fields of several PDU types, so
    // those that this node lacks are dropped.
    const names = new Set([...Object.keys(labels), ...Object.keys(node)].filter(name => name.startsWith('_') && name in node));
    return [...names].map(name => ({
        label: labels[name] ?? FieldLabel(name),
        value: name.endsWith('Choice') ? FormatServiceName(node[name]) : textOf(node[name]),
        depth,
    }));
}

/** The fields of a network-layer message are attributes. */
const networkRows = (npdu: PacketNode) =>
    membersOf(npdu).flatMap(([name, member]) =>
        IsNode(member) && member._text === undefined && isLeaf(member)
            ? [{ label: FieldLabel(name), value: '', depth: 0 }, ...BuildAttributeRows(member, {}, 1)]
            : memberRows(name, member, 0),
    );

/**
 * The role is used only beside a known service; otherwise the label of the body itself has to tell
 * what it is.
 */
function ServiceBodyTitle(service: string, bodyName: string): string {
    const role = /Ack$/i.test(bodyName) ? 'Acknowledgement' : /(Request|Error)$/.exec(bodyName)?.[0];
    return Join([service, (service && role) || FieldLabel(bodyName)], ' ');
}

/** The service first, then the layers below it. */
export function BuildMessageDetailSections(payload: AnyPacket): MessageDetailSection[] {
    const packet = PacketOf(payload);
    const { NPDU, BVLL } = packet;
    const sections: MessageDetailSection[] = [];
    // A packet without a PDU, such as a pure network-layer message, skips the service sections and
    // still gets those of the lower layers.
    const { name, pdu } = PduOf(packet) ?? {};
    if (name && pdu) {
        const body = ValueMember(pdu);
        if (body) {
            // An undecoded body becomes one row that says so, instead of being searched for
            // members.
            const rows = body.name === UNDECODED_MEMBER ? memberRows(body.name, body.node, 0) : rowsOfMembers(body.node);
            sections.push({ title: ServiceBodyTitle(FormatServiceName(ServiceOf(packet)), body.name), rows });
        }
        sections.push({ title: PDU_NAMES[name], rows: BuildAttributeRows(pdu, PDU_FIELD_LABELS) });
    }
    if (NPDU)
        sections.push({
            title: 'Network layer',
            rows: [...BuildAttributeRows(NPDU, NETWORK_FIELD_LABELS), ...networkRows(NPDU)],
        });
    if (BVLL) {
        const type = textOf(packet._networkType);
        const rows = [...BuildAttributeRows(BVLL, LINK_FIELD_LABELS), ...rowsOfMembers(BVLL)];
        // The network type belongs to the packet, not to the BVLL node, so it is added by hand: 1
        // shows as "MSTP", and a number outside the list as itself.
        if (type) rows.push({ label: 'Network type', value: NETWORK_TYPE_NAMES[Number(type)] ?? type, depth: 0 });
        sections.push({ title: 'Data link', rows });
    }
    // A service without parameters has a body but no rows, and would leave a bare title.
    return sections.filter(({ rows }) => rows.length > 0);
}
