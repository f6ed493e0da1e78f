import { treeName } from '../Codec/Leaves';
import { join } from '../Codec/Type';
import { maxApduOctets, maxSegmentCounts, type ApduHeader, type Segment } from './Apdu';
import { hex, nameOf, upperCamel } from './Layout';
import type { ReceivedNpduHeader } from './Npdu';

const maxApduTexts = maxApduOctets.map(String);
const maxSegmentsTexts = ['unspecified', ...maxSegmentCounts.slice(1).map(String), 'moreThan64'];

/** The attributes of an APDU, without braces. `service` is the decoded name of its service choice. */
export function showApduHeader(header: ApduHeader, service: string): string {
    switch (header.kind) {
        case 'confirmedRequest': {
            const flags = segmentFlags(header.segment);
            const segments = maxSegmentsTexts[header.maxSegments]!;
            const octets = nameOf(maxApduTexts, header.maxApdu);
            return `"_serviceChoice":"${service}","_invokeId":"${header.invokeId}",${flags},"_segmentedResponseAccepted":"${header.segmentedResponseAccepted}","_maxSegmentsAccepted":"${segments}","_maxApduLengthAccepted":"${octets}"${segmentNumbers(header.segment)}`;
        }
        case 'unconfirmedRequest':
            return `"_serviceChoice":"${service}"`;
        case 'complexAck':
            return `"_serviceChoice":"${service}","_originalInvokeId":"${header.invokeId}",${segmentFlags(header.segment)}${segmentNumbers(header.segment)}`;
        case 'simpleAck':
            return `"_serviceAckChoice":"${service}","_originalInvokeId":"${header.invokeId}"`;
        case 'segmentAck':
            return `"_originalInvokeId":"${header.invokeId}","_sequenceNumber":"${header.sequenceNumber}","_proposedWindowSize":"${header.windowSize}","_server":"${header.server}"`;
        case 'error':
            return `"_errorChoice":"${service}","_originalInvokeId":"${header.invokeId}"`;
        case 'reject':
            return `"_rejectReason":"${reasonText('BACnetRejectReason', header.reason)}","_originalInvokeId":"${header.invokeId}"`;
        case 'abort':
            return `"_abortReason":"${reasonText('BACnetAbortReason', header.reason)}","_originalInvokeId":"${header.invokeId}","_server":"${header.server}"`;
    }
}

/** The member of the packet that holds an APDU of this kind. */
export function apduMember(header: ApduHeader): string {
    return `${upperCamel(header.kind)}PDU`;
}

function reasonText(table: string, reason: number): string {
    return treeName(table, reason) ?? nameOf([], reason);
}

function segmentFlags(segment: Segment | undefined): string {
    return `"_segmentedMessage":"${segment !== undefined}","_moreFollows":"${segment?.moreFollows ?? false}"`;
}

function segmentNumbers(segment: Segment | undefined): string {
    return segment ? `,"_sequenceNumber":"${segment.sequenceNumber}","_proposedWindowSize":"${segment.proposedWindowSize}"` : '';
}

/** The `NPDU` member: its attributes, the network-layer message when it holds one, then the addresses on the wire. */
export function showNpdu(header: ReceivedNpduHeader, message = ''): string {
    const { destination, source, hopCount, messageType, vendor } = header;
    let text = `"_version":"1","_control":"${header.control}","_expectingReply":"${header.expectingReply}","_priority":"${header.priority}"`;
    if (hopCount !== undefined) text += `,"_hopCount":"${hopCount}"`;
    if (messageType !== undefined) text += `,"_messageType":"${messageType}"`;
    if (vendor !== undefined) text += `,"_vendorId":"${vendor}"`;
    text = join(text, message);
    if (destination) text += showAddress('Destination', destination.network, destination.address);
    if (source) text += showAddress('Source', source.network, source.address);
    return `"NPDU":{${text}}`;
}

function showAddress(which: string, network: number, address: Uint8Array): string {
    return `,"${which}Network":"${network}"${address.length > 0 ? `,"${which}Address":{"_text":"${hex(address)}"}` : ''}`;
}
