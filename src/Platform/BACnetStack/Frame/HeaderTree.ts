import { nameOf, hex, upperCamel, type Tree } from './Layout';
import { maxApduOctets, maxSegmentCounts, type ApduHeader, type Segment } from './Apdu';
import type { ReceivedNpduHeader } from './Npdu';

const rejectReasons = [
    'other',
    'bufferOverflow',
    'inconsistentParameters',
    'invalidParameterDataType',
    'invalidTag',
    'missingRequiredParameter',
    'parameterOutOfRange',
    'tooManyArguments',
    'undefinedEnumeration',
    'unrecognizedService',
];

const abortReasons = [
    'other',
    'bufferOverflow',
    'invalidApduInThisState',
    'preemptedByHigherPriorityTask',
    'segmentationNotSupported',
    'securityError',
    'insufficientSecurity',
    'windowSizeOutOfRange',
    'applicationExceededReplyTime',
    'outOfResources',
    'tsmTimeout',
    'apduTooLong',
];

/** The attributes of an APDU. `service` is the decoded name of its service choice. */
export function apduAttributes(header: ApduHeader, service: string): Record<string, string> {
    switch (header.kind) {
        case 'confirmedRequest':
            return {
                _serviceChoice: service,
                _invokeId: String(header.invokeId),
                ...segmentFlags(header.segment),
                _segmentedResponseAccepted: String(header.segmentedResponseAccepted),
                _maxSegmentsAccepted: ['unspecified', ...maxSegmentCounts.slice(1).map(String), 'moreThan64'][
                    header.maxSegments
                ]!,
                _maxApduLengthAccepted: nameOf(maxApduOctets.map(String), header.maxApdu),
                ...segmentNumbers(header.segment),
            };
        case 'unconfirmedRequest':
            return { _serviceChoice: service };
        case 'complexAck':
            return {
                _serviceChoice: service,
                _originalInvokeId: String(header.invokeId),
                ...segmentFlags(header.segment),
                ...segmentNumbers(header.segment),
            };
        case 'simpleAck':
            return { _serviceAckChoice: service, _originalInvokeId: String(header.invokeId) };
        case 'segmentAck':
            return {
                _originalInvokeId: String(header.invokeId),
                _sequenceNumber: String(header.sequenceNumber),
                _proposedWindowSize: String(header.windowSize),
                _server: String(header.server),
            };
        case 'error':
            return { _errorChoice: service, _originalInvokeId: String(header.invokeId) };
        case 'reject':
            return { _rejectReason: nameOf(rejectReasons, header.reason), _originalInvokeId: String(header.invokeId) };
        case 'abort':
            return {
                _abortReason: nameOf(abortReasons, header.reason),
                _originalInvokeId: String(header.invokeId),
                _server: String(header.server),
            };
    }
}

/** The member of the packet that holds an APDU of this kind. */
export function apduMember(header: ApduHeader): string {
    return `${upperCamel(header.kind)}PDU`;
}

function segmentFlags(segment: Segment | undefined): Record<string, string> {
    return { _segmentedMessage: String(segment !== undefined), _moreFollows: String(segment?.moreFollows ?? false) };
}

function segmentNumbers(segment: Segment | undefined): Record<string, string> | undefined {
    return (
        segment && { _sequenceNumber: String(segment.sequenceNumber), _proposedWindowSize: String(segment.proposedWindowSize) }
    );
}

/** `NPDU`: its attributes, the network-layer message when it holds one, then the addresses on the wire. */
export function npduTree(header: ReceivedNpduHeader, message?: Tree): Tree {
    const { destination, source, hopCount, messageType, vendor } = header;
    return {
        _version: '1',
        _control: String(header.control),
        _expectingReply: String(header.expectingReply),
        _priority: String(header.priority),
        ...(hopCount !== undefined && { _hopCount: String(hopCount) }),
        ...(messageType !== undefined && { _messageType: String(messageType) }),
        ...(vendor !== undefined && { _vendorId: String(vendor) }),
        ...message,
        ...(destination && { DestinationNetwork: String(destination.network) }),
        ...(destination && destination.address.length > 0 && { DestinationAddress: { _text: hex(destination.address) } }),
        ...(source && { SourceNetwork: String(source.network) }),
        ...(source && source.address.length > 0 && { SourceAddress: { _text: hex(source.address) } }),
    };
}
