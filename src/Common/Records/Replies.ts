import type { Outcome } from '../Outcomes';
import type { BACnetJSONPacket } from '../Packet';
import type { PropertyElement, Task } from '../Tasks';

/**
 * The request that a packet answers, its password masked. A reply that matched none has the action "unknown" with the
 * sender's `networkKey` and the `originalInvokeId`; a packet that is no reply has the empty record.
 */
export type RequestData = Partial<Omit<Task, 'action'> & { action: Task['action'] | 'unknown' }>;

/** A decoded packet under its network key: the request's for a matched reply, else the sender's. */
export interface ReceivedPacketAsJSON {
    [networkKey: `/${string}`]: BACnetJSONPacket;
    requestData: RequestData;
    requestId?: string;
    timeStamp: string;
}

/** One frame sent or received. */
export interface ActivityLogMessage {
    direction: 'inbound' | 'outbound';
    /** Inbound only. */
    networkKey?: string;
    payload: BACnetJSONPacket;
    /** Inbound only, and not for a message that is only a BVLL. */
    requestData?: RequestData;
    requestId?: string;
    connectionString: string;
    /** "IP" or the like, or the number of the network type. */
    networkType: string | number;
    /** Hexadecimal. */
    rawBytes: string;
    /** Outbound only. */
    broadcast?: boolean;
    timeStamp: string;
}

/** The fate of one element of a WritePropertyMultiple that failed; they stand in `_meta.writeResults`. */
export interface WriteResult {
    index: number;
    property: PropertyElement;
    status: 'success' | 'failed' | 'not-attempted';
}

interface Notice {
    requestData: RequestData;
    networkKey: string;
    timeStamp: string;
}

/** An Error, Abort or Reject. */
export interface FailedReplyNotice extends Notice {
    _synthetic?: undefined;
    payload: BACnetJSONPacket;
    /** Where the client knows more than the reply says; shown in place of its reason. */
    explanation?: string;
}

export interface TimeoutNotice extends Notice {
    _synthetic: 'timeout';
    outcome: Extract<Outcome, 'unanswered' | 'undelivered' | 'noTurn'>;
    /** These two are absent when the request has never left the queue. */
    _timeoutAgeSeconds?: number;
    _timeoutInvokeId?: number;
    /** Where it isn't the device that kept silent. */
    explanation?: string;
}

export type BACnetErrorNotice = FailedReplyNotice | TimeoutNotice;

/**
 * A received packet on its way to the main window. Its tree is the bulk of a scan's traffic, so it travels once, and
 * `UnpackReply` makes the activity log's message and the `ReceivedPacketAsJSON` of it.
 */
export interface PublishedReply extends ReceivedPacketAsJSON {
    frame: Pick<ActivityLogMessage, 'connectionString' | 'networkType' | 'rawBytes'> & {
        /** Counts the published replies, from 1. */
        sequence: number;
        /** Of a packet that travels without its tree. */
        networkKey?: `/${string}`;
    };
}

/** The two messages share the tree; listeners get `activity` first. */
export function UnpackReply({ frame, ...received }: PublishedReply): {
    activity: ActivityLogMessage;
    received: ReceivedPacketAsJSON;
    sequence: number;
} {
    const networkKey = Object.keys(received).find(key => key.startsWith('/')) as `/${string}`;
    const { requestData, requestId, timeStamp } = received;
    const { sequence, networkKey: _, ...link } = frame;
    const activity: ActivityLogMessage = {
        direction: 'inbound',
        networkKey,
        payload: received[networkKey] as BACnetJSONPacket,
        requestData,
        ...(requestId && { requestId }),
        ...link,
        timeStamp,
    };
    return { activity, received, sequence };
}

const READS = ['readProperty', 'readPropertyMultiple'];

/**
 * Reads and their answers are the bulk of a scan's traffic, and a tree is twenty times as long as its octets. So theirs stay
 * behind, and `RestoreTree` makes them anew. The client adds nothing to them but the link.
 */
export function TravelsWithoutTree({ BACnetPacket: packet }: BACnetJSONPacket): boolean {
    const pdu = packet.ComplexAckPDU ?? packet.ConfirmedRequestPDU;
    return READS.includes(pdu?._serviceChoice ?? '') && typeof packet.ConnectionString === 'string';
}

type Decode = (octets: Uint8Array, networkType: never) => object | undefined;
type Link = Pick<ActivityLogMessage, 'connectionString' | 'networkType' | 'rawBytes'>;

/** Of a message that came without it, before any listener gets the message. */
export function RestoreTree(message: PublishedReply | ActivityLogMessage, decode: Decode): void {
    if (!('frame' in message)) message.payload ??= treeOf(message, decode);
    else if (message.frame.networkKey) message[message.frame.networkKey] = treeOf(message.frame, decode);
}

function treeOf({ connectionString, networkType, rawBytes }: Link, decode: Decode): BACnetJSONPacket {
    const packet = decode(octetsOf(rawBytes), networkType as never) as BACnetJSONPacket;
    packet.BACnetPacket.ConnectionString = connectionString;
    packet.BACnetPacket._networkType = networkType;
    return packet;
}

function octetsOf(hex: string): Uint8Array {
    const octets = new Uint8Array(hex.length / 2);
    for (let at = 0; at < octets.length; at++) octets[at] = (digitAt(hex, 2 * at) << 4) | digitAt(hex, 2 * at + 1);
    return octets;
}

/** A letter stands 9 behind the digit that ends in the same four bits. */
function digitAt(hex: string, at: number): number {
    const code = hex.charCodeAt(at);
    return (code & 15) + (code > 64 ? 9 : 0);
}

/** How far the main window has got. A scan waits for it, so that a busy page never loses a reply. */
export interface RepliesApplied {
    /** Of the last reply applied; absent from a page that has just loaded and so waits for none. */
    sequence?: number;
}

const REPLIES_PER_REPORT = 32;

/** Made once the page listens. What it returns takes the `sequence` of each reply when that has been applied. */
export function CreateReplyReceipts(report: (applied: RepliesApplied) => void): (sequence: number) => void {
    let reported = 0;
    report({});
    return sequence => {
        if (sequence - reported < REPLIES_PER_REPORT) return;
        reported = sequence;
        report({ sequence });
    };
}
