/** What the activity log's columns say of a decoded message. */
import {
    InvokeIdOf,
    IsNode,
    ListOf,
    Member,
    NetworkMessageOf,
    PduOf,
    ServiceOf,
    type BACnetJSONPacket,
    type BACnetPacket,
    type PacketNode,
    type PduName,
} from '../../../Common/Packet';
import { BuildServiceSummary, FormatServiceName, ObjectLabel } from '../Wording/ActivityLogSummary';
import { Text } from '../Wording/BasicLabels';
import { NetworkMessageSummary } from '../Wording/SummaryPieces';
import { Join, Plural, SpacedWords, textOf } from '../Wording/Words';

/** With or without its root. */
export type AnyPacket = BACnetJSONPacket | BACnetPacket | null | undefined;

/**
 * Keyed by PduName, so a new kind of PDU without a label here fails to compile, and GetPduInfo can
 * look a name up without a fallback.
 */
export const PDU_NAMES: Record<PduName, string> = {
    ConfirmedRequestPDU: 'Confirmed Request',
    UnconfirmedRequestPDU: 'Unconfirmed Request',
    ComplexAckPDU: 'Complex Ack',
    SimpleAckPDU: 'Simple Ack',
    SegmentAckPDU: 'Segment Ack',
    ErrorPDU: 'Error',
    RejectPDU: 'Reject',
    AbortPDU: 'Abort',
};

/**
 * These functions only wrap an NPDU. When GetPduInfo has found no PDU, network message or SC part
 * behind one of them, it answers Unknown, since the wrapper's name would not tell what was
 * carried.
 */
const NPDU_CARRYING_BVLL_FUNCTIONS = [
    'originalUnicastNPDU',
    'originalBroadcastNPDU',
    'forwardedNPDU',
    'distributeBroadcastToNetwork',
];
const SC_PREFIX = 'BACnetSC';
/**
 * The node that a search starts from counts as depth 0 and depth 8 is still looked at. A caller
 * can narrow the search by starting deeper: from MAX_SEARCH_DEPTH - 1 it covers the first node and
 * its direct members, and nothing below them.
 */
const MAX_SEARCH_DEPTH = 8;

/**
 * Takes off the root if there is one, and otherwise takes the argument as the packet itself. Null
 * and undefined become an empty object, so the callers can read fields without a check.
 */
export const PacketOf = (packet: AnyPacket): BACnetPacket => (packet?.BACnetPacket ?? packet ?? {}) as BACnetPacket;

export interface PduInfo {
    /** The kind of message. */
    apdu: string;
    /**
     * What it holds depends on the kind: a service, an abort or reject reason, a network message's
     * name, an SC message, a transport event or a BVLL function.
     */
    serviceChoice: string;
    invokeId: string;
}

/**
 * The first case that matches wins, from the innermost message out to the link layer, because an
 * outer layer is also present around an inner one.
 */
export function GetPduInfo(payload: AnyPacket): PduInfo {
    const packet = PacketOf(payload);
    const info = (apdu: string, service?: unknown, id?: unknown) => ({
        apdu,
        serviceChoice: textOf(service),
        invokeId: textOf(id),
    });

    const { name, pdu } = PduOf(packet) ?? {};
    // An abort or a reject for which ServiceOf finds no service shows its reason in that place.
    if (name) return info(PDU_NAMES[name], ServiceOf(packet) ?? pdu?._abortReason ?? pdu?._rejectReason, InvokeIdOf(packet));
    // Before BACnet/SC, whose link header also stands around a network-layer message.
    const message = NetworkMessageOf(packet);
    if (message) return info('Network Layer', message.name);
    // The message is known by its key alone: the part after the prefix is shown, so a key
    // BACnetSCExample would give "Example".
    const control = Object.keys(packet).find(key => key.startsWith(SC_PREFIX));
    if (control) return info('BACnet SC', control.slice(SC_PREFIX.length), Member(packet, control)?._messageId);
    const event = Member(packet, 'SCTransportEvent');
    if (event) return info('SC Transport', event._event);
    const link = packet.BVLL?._function;
    return link && !NPDU_CARRYING_BVLL_FUNCTIONS.includes(link) ? info('BVLL', link) : info('Unknown');
}

/**
 * The empty text means that the packet has neither table, and BvllResultSummary then turns to the
 * result code. An empty table answers "no entries" instead, which stops that fallback.
 */
function BvllTableSummary({ BVLL }: BACnetPacket): string {
    const distribution = Member(BVLL, 'BroadcastDistributionTable');
    const table = distribution ?? Member(BVLL, 'ForeignDeviceTable');
    if (!table) return '';
    const entries = ListOf(table, 'Entry').map(entry =>
        distribution
            ? `${Text(entry, 'Address')} mask ${Text(entry, 'Mask')}`
            : `${Text(entry, 'Address')} (TTL ${Text(entry, 'TimeToLive')} s, ${Text(entry, 'TimeRemaining')} s left)`,
    );
    return entries.length === 0 ? 'no entries' : `${Plural(entries.length, 'entry', 'entries')}: ${Join(entries)}`;
}

const BvllResultSummary = (packet: BACnetPacket) => BvllTableSummary(packet) || SpacedWords(Text(packet.BVLL, 'Result'));

/**
 * Follows the order of GetPduInfo for PDUs and network messages, so that the summary speaks of the
 * same layer as the label before it.
 */
function summaryOf(packet: BACnetPacket): string {
    const pdu = PduOf(packet)?.pdu;
    if (pdu) return BuildServiceSummary(pdu);
    const message = NetworkMessageOf(packet);
    if (message) return NetworkMessageSummary(message.node);
    return textOf(Member(packet, 'SCTransportEvent')?._detail) || BvllResultSummary(packet);
}

/** "Complex Ack - Read Property: analog input (3) Present Value = 72.5" */
export function BuildActivityLogInfo(payload: AnyPacket): string {
    const { apdu, serviceChoice } = GetPduInfo(payload);
    return Join([Join([apdu, FormatServiceName(serviceChoice)], ' - '), summaryOf(PacketOf(payload))], ': ');
}

/**
 * Goes depth first. A node's own fields come before those of its descendants, and within one node
 * the order of the names decides. Arrays are walked through as well, since Object.values lists
 * their elements.
 */
function FindFirstField(node: unknown, names: readonly string[], depth = 0): PacketNode | undefined {
    if (typeof node !== 'object' || node === null || depth > MAX_SEARCH_DEPTH) return undefined;
    for (const name of IsNode(node) ? names : []) if (name in node) return Member(node as PacketNode, name);
    for (const member of Object.values(node)) {
        const found = FindFirstField(member, names, depth + 1);
        if (found) return found;
    }
    return undefined;
}

const DEVICE_FIELDS = ['IAmDeviceIdentifier', 'DeviceIdentifier'];
/**
 * The order counts within one node only: a device identifier is taken there if none of the object
 * fields stands beside it, but it still comes before an ObjectIdentifier nested deeper.
 */
const OBJECT_FIELDS = [
    'ObjectIdentifier',
    'MonitoredObjectIdentifier',
    'EventObjectIdentifier',
    'FileIdentifier',
    ...DEVICE_FIELDS,
];

export const ExtractObjectIdFromPacket = (payload: AnyPacket): string => ObjectLabel(FindFirstField(payload, OBJECT_FIELDS));

/** The device that a request speaks of. One inside a property's value, such as a reference or a binding, is a third party. */
export const ExtractDeviceIdFromPacket = (payload: AnyPacket): string =>
    FindFirstField(PacketOf(payload).UnconfirmedRequestPDU, DEVICE_FIELDS, MAX_SEARCH_DEPTH - 1)?._objectInstance ?? '';
