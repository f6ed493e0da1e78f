/*
 * Turns headers that have been read into nodes of the decoded tree, with numbers and flags as
 * text. Names that begin with an underscore are attributes of the node; the others are members
 * below it. Properties keep the order in which they are added, so the order of the spreads and
 * assignments here is the order in the tree. For an APDU, one function gives the name of its
 * member and another the attributes inside; the NPDU is built in one go.
 */
import { hexText, treeName } from '../Codec/Leaves';
import type { TreeNode } from '../Codec/Type';
import { maxApduOctets, maxSegmentCounts, type ApduHeader, type Segment } from './Apdu';
import { nameOf, upperCamel } from './Layout';
import type { ReceivedNpduHeader } from './Npdu';

/**
 * The index is the code: 5 shows '1476'. The codes 6 to 15 have no text here and go through
 * nameOf.
 */
const maxApduTexts = maxApduOctets.map(String);
/**
 * Eight texts for the eight values of a three-bit code: 0 is 'unspecified', 3 is '8', 7 is
 * 'moreThan64'. That is why the lookup below can do without a fallback for a header that was read.
 */
const maxSegmentsTexts = ['unspecified', ...maxSegmentCounts.slice(1).map(String), 'moreThan64'];

/** A node with the attributes of an APDU. `service` is the decoded name of its service choice. */
export function showApduHeader(header: ApduHeader, service: string): TreeNode {
    // The empty text arises only for an unconfirmed request, whose branch doesn't use it.
    const invokeId = 'invokeId' in header ? String(header.invokeId) : '';
    switch (header.kind) {
        case 'confirmedRequest':
            return {
                _serviceChoice: service,
                _invokeId: invokeId,
                ...segmentFlags(header.segment),
                _segmentedResponseAccepted: String(header.segmentedResponseAccepted),
                _maxSegmentsAccepted: maxSegmentsTexts[header.maxSegments]!,
                _maxApduLengthAccepted: nameOf(maxApduTexts, header.maxApdu),
                ...segmentNumbers(header.segment),
            };
        case 'unconfirmedRequest':
            return { _serviceChoice: service };
        case 'complexAck':
            return {
                _serviceChoice: service,
                _originalInvokeId: invokeId,
                ...segmentFlags(header.segment),
                ...segmentNumbers(header.segment),
            };
        case 'simpleAck':
            return { _serviceAckChoice: service, _originalInvokeId: invokeId };
        // The window size appears under the same name as in a segment.
        case 'segmentAck':
            return {
                _originalInvokeId: invokeId,
                _sequenceNumber: String(header.sequenceNumber),
                _proposedWindowSize: String(header.windowSize),
                _server: String(header.server),
            };
        case 'error':
            return { _errorChoice: service, _originalInvokeId: invokeId };
        case 'reject':
            return { _rejectReason: reasonText('BACnetRejectReason', header.reason), _originalInvokeId: invokeId };
        case 'abort':
            return {
                _abortReason: reasonText('BACnetAbortReason', header.reason),
                _originalInvokeId: invokeId,
                _server: String(header.server),
            };
    }
}

/** The member of the packet that holds an APDU of this kind. */
export function apduMember(header: ApduHeader): string {
    // 'complexAck' becomes 'ComplexAckPDU'.
    return `${upperCamel(header.kind)}PDU`;
}

function reasonText(table: string, reason: number): string {
    // A reason without a name in the table still gets a text, made from its number.
    return treeName(table, reason) ?? nameOf([], reason);
}

/**
 * Shown for unsegmented messages too, then as 'false' twice.
 */
const segmentFlags = (segment: Segment | undefined) => ({
    _segmentedMessage: String(segment !== undefined),
    _moreFollows: String(segment?.moreFollows ?? false),
});

/**
 * Undefined for an unsegmented message; spread into a node, that adds no attributes.
 */
const segmentNumbers = (segment: Segment | undefined) =>
    segment && { _sequenceNumber: String(segment.sequenceNumber), _proposedWindowSize: String(segment.proposedWindowSize) };

/** The `NPDU` member: its attributes, the network-layer message when it holds one, then the addresses on the wire. */
export function showNpdu(header: ReceivedNpduHeader, message?: TreeNode): TreeNode {
    const { destination, source, hopCount, messageType, vendor } = header;
    const node: TreeNode = {
        _version: '1',
        _control: String(header.control),
        _expectingReply: String(header.expectingReply),
        _priority: String(header.priority),
    };
    // Compared with undefined rather than tested for truth, because 0 is a valid hop count,
    // message type and vendor id.
    if (hopCount !== undefined) node._hopCount = String(hopCount);
    if (messageType !== undefined) node._messageType = String(messageType);
    if (vendor !== undefined) node._vendorId = String(vendor);
    // Merges the message's members into this node, ahead of the addresses that follow.
    if (message) Object.assign(node, message);
    if (destination) addAddress(node, 'Destination', destination.network, destination.address);
    if (source) addAddress(node, 'Source', source.network, source.address);
    return node;
}

function addAddress(node: TreeNode, which: string, network: number, address: Uint8Array): void {
    node[`${which}Network`] = String(network);
    // An empty address leaves just the network, as in a broadcast to all networks:
    // DestinationNetwork '65535' and nothing more.
    if (address.length > 0) node[`${which}Address`] = { _text: hexText(address) };
}
