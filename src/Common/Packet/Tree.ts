/** The tree that the stack's decoder writes of a frame. Read it with the functions beside this file. */

/**
 * Keys that begin with `_` are attributes, in which numbers stand as decimal text. Every other key is a member: a node,
 * several nodes, or in a few places a plain text. Members stand in the order of the wire.
 */
export interface PacketNode {
    /** The application tag number of a primitive value; see `Datatype`. */
    _datatype?: string;
    /** A primitive value in words. Absent for Null and for empty strings. */
    _text?: string;
    /** Numbers and enumerations as decimal text, Booleans as they are. Strings, dates, times and identifiers have none. */
    _value?: string | boolean;
    _length?: string;
    _context?: string;
    _count?: string;
    _priority?: string;
    _objectType?: string;
    _objectInstance?: string;
    /** Numbers are never the decoder's: the receiver adds some, such as the time of arrival. */
    [key: string]: PacketNode | PacketNode[] | string | boolean | number | undefined;
}

export const Datatype = {
    Null: 0,
    Boolean: 1,
    UnsignedInteger: 2,
    SignedInteger: 3,
    Real: 4,
    Double: 5,
    OctetString: 6,
    CharacterString: 7,
    BitString: 8,
    Enumerated: 9,
    Date: 10,
    Time: 11,
    ObjectIdentifier: 12,
} as const;

export const PduNames = [
    'ConfirmedRequestPDU',
    'UnconfirmedRequestPDU',
    'ComplexAckPDU',
    'SimpleAckPDU',
    'SegmentAckPDU',
    'ErrorPDU',
    'RejectPDU',
    'AbortPDU',
] as const;
export type PduName = (typeof PduNames)[number];

/** The header's attributes; the service's parameters are the first member. Flags read "true" or "false". */
export interface Pdu extends PacketNode {
    _serviceChoice?: string;
    _serviceAckChoice?: string;
    _errorChoice?: string;
    _invokeId?: string;
    _originalInvokeId?: string;
    _segmentedMessage?: string;
    _moreFollows?: string;
    _sequenceNumber?: string;
    _proposedWindowSize?: string;
    _rejectReason?: string;
    _abortReason?: string;
    _server?: string;
}

/** Addresses are hex in upper case. A network-layer message is a further member. */
export interface Npdu extends PacketNode {
    _messageType?: string;
    DestinationNetwork?: string;
    DestinationAddress?: PacketNode;
    SourceNetwork?: string;
    SourceAddress?: PacketNode;
}

export interface Bvll extends PacketNode {
    _function?: string;
    Result?: PacketNode & { _code?: string };
    /** Who sent a forwarded frame, as "address:port". */
    OriginatingAddress?: PacketNode;
}

export interface BACnetPacket extends PacketNode, Partial<Record<PduName, Pdu>> {
    NPDU?: Npdu;
    BVLL?: Bvll;
    BACnetSCEncapsulatedNPDU?: PacketNode & { OriginatingVirtualAddress?: string; DestinationVirtualAddress?: string };
}

export interface BACnetJSONPacket {
    BACnetPacket: BACnetPacket;
}
