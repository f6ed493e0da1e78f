/*
 * Turns the header in front of a BACnet service into octets and back. The first octet carries the
 * kind in its upper four bits, as a position in one list that both directions share, and flags in
 * its lower four, whose meaning depends on the kind. The writer and the reader each switch over
 * the kind and must keep the same order of octets, so a change to one needs the same change in the
 * other. Neither touches the service's parameters: after reading, the reader stands right at them.
 */
import { DecodeError, EncodeError } from '../Codec/DecodeError';
import type { Reader } from '../Codec/Reader';
import type { Writer } from '../Codec/Writer';

/** Where a message stands in the segments that carry it. */
export interface Segment {
    /**
     * False in the last segment; SegmentCollector takes that as the end of the message.
     */
    moreFollows: boolean;
    /**
     * Counts from 0 and takes one octet on the wire, so 255 is the highest.
     */
    sequenceNumber: number;
    /**
     * SegmentCollector heeds it only in segment 0, where it must lie between 1 and 127.
     */
    proposedWindowSize: number;
}

interface Asked {
    /**
     * One octet that ties an answer to its request; an unconfirmed request has none, since nothing
     * answers it.
     */
    invokeId: number;
}

/** The headers of clause 20.1. What follows them is the service's own. */
export type ApduHeader =
    | (Asked & {
          kind: 'confirmedRequest';
          service: number;
          segmentedResponseAccepted: boolean;
          /** Code of clause 20.1.2.4. */
          maxSegments: number;
          /** Code of clause 20.1.2.5. */
          maxApdu: number;
          /**
           * Undefined for a message that fits into one APDU; the SEGMENTED flag is then clear and
           * its two octets are left out.
           */
          segment?: Segment | undefined;
      })
    | { kind: 'unconfirmedRequest'; service: number }
    | (Asked & { kind: 'simpleAck'; service: number })
    | (Asked & { kind: 'complexAck'; service: number; segment?: Segment | undefined })
    | (Asked & { kind: 'segmentAck'; negative: boolean; server: boolean; sequenceNumber: number; windowSize: number })
    | (Asked & { kind: 'error'; service: number })
    | (Asked & { kind: 'reject'; reason: number })
    | (Asked & { kind: 'abort'; server: boolean; reason: number });

export type ApduKind = ApduHeader['kind'];

/**
 * The position is the type number on the wire: 'complexAck' at 3 makes a first octet of 0x30.
 * Moving an entry changes both writing and reading.
 */
const kinds: readonly ApduKind[] = [
    'confirmedRequest',
    'unconfirmedRequest',
    'simpleAck',
    'complexAck',
    'segmentAck',
    'error',
    'reject',
    'abort',
];

const SEGMENTED = 0x08;
const MORE_FOLLOWS = 0x04;
const RESPONSE_ACCEPTED = 0x02;
/**
 * Shares its bit with RESPONSE_ACCEPTED. They can't collide, because one belongs to Segment-ACKs
 * and the other to confirmed requests.
 */
const NEGATIVE = 0x02;
const SERVER = 0x01;

/** Octets of the codes for the largest APDU; codes above are reserved. */
export const maxApduOctets: readonly number[] = [50, 128, 206, 480, 1024, 1476];
/** Segments of the codes 1 to 6; 0 leaves it open, 7 is more than 64. */
export const maxSegmentCounts: readonly number[] = [0, 2, 4, 8, 16, 32, 64];

export function writeApduHeader(writer: Writer, header: ApduHeader): void {
    const type = kinds.indexOf(header.kind) << 4;
    switch (header.kind) {
        case 'confirmedRequest':
            // Both codes share one octet: 2 and 5 give 0x25. A segment code of 8 would set the top
            // bit, which the reader masks away, and an octet code of 16 would run into the segment
            // code.
            if (header.maxSegments > 7 || header.maxApdu > 15) throw new EncodeError('No code for segments or octets.');
            writer.u8(type | segmentBits(header.segment) | (header.segmentedResponseAccepted ? RESPONSE_ACCEPTED : 0));
            writer.u8((header.maxSegments << 4) | header.maxApdu);
            writer.u8(header.invokeId);
            // The segment's octets stand between the invoke id and the service, so this call can't
            // move.
            writeSegment(writer, header.segment);
            writer.u8(header.service);
            break;
        case 'unconfirmedRequest':
            writer.u8(type);
            writer.u8(header.service);
            break;
        case 'complexAck':
            writer.u8(type | segmentBits(header.segment));
            writer.u8(header.invokeId);
            writeSegment(writer, header.segment);
            writer.u8(header.service);
            break;
        case 'segmentAck':
            writer.u8(type | (header.negative ? NEGATIVE : 0) | (header.server ? SERVER : 0));
            writer.u8(header.invokeId);
            writer.u8(header.sequenceNumber);
            writer.u8(header.windowSize);
            break;
        case 'simpleAck':
        case 'error':
            writer.u8(type);
            writer.u8(header.invokeId);
            writer.u8(header.service);
            break;
        case 'reject':
            writer.u8(type);
            writer.u8(header.invokeId);
            writer.u8(header.reason);
            break;
        case 'abort':
            writer.u8(type | (header.server ? SERVER : 0));
            writer.u8(header.invokeId);
            writer.u8(header.reason);
            break;
    }
}

/** Reads up to the service's parameters. */
export function readApduHeader(reader: Reader): ApduHeader {
    const first = reader.u8();
    // An octet shifted by four gives 0 to 15, and 8 to 15 find no entry: 0x50 is an 'error', 0x80
    // is refused.
    const kind = kinds[first >> 4];
    if (!kind) throw new DecodeError('other', 'No such APDU.');
    switch (kind) {
        case 'confirmedRequest': {
            const accepted = reader.u8();
            const invokeId = reader.u8();
            // Has to run before the service is read below, as its octets come first.
            const segment = readSegment(reader, first);
            return {
                kind,
                invokeId,
                service: reader.u8(),
                segmentedResponseAccepted: (first & RESPONSE_ACCEPTED) !== 0,
                maxSegments: (accepted >> 4) & 7,
                maxApdu: accepted & 15,
                segment,
            };
        }
        case 'unconfirmedRequest':
            return { kind, service: reader.u8() };
        case 'complexAck': {
            const invokeId = reader.u8();
            const segment = readSegment(reader, first);
            return { kind, invokeId, service: reader.u8(), segment };
        }
        case 'segmentAck':
            // Properties are evaluated from top to bottom, so those that read must stay in wire
            // order: invoke id, sequence number, window size.
            return {
                kind,
                invokeId: reader.u8(),
                negative: (first & NEGATIVE) !== 0,
                server: (first & SERVER) !== 0,
                sequenceNumber: reader.u8(),
                windowSize: reader.u8(),
            };
        case 'simpleAck':
        case 'error':
            return { kind, invokeId: reader.u8(), service: reader.u8() };
        case 'reject':
            return { kind, invokeId: reader.u8(), reason: reader.u8() };
        case 'abort':
            return { kind, invokeId: reader.u8(), server: (first & SERVER) !== 0, reason: reader.u8() };
    }
}

/**
 * 0x0C for a segment with more to come, 0x08 for the last one, 0 for an unsegmented message.
 */
function segmentBits(segment: Segment | undefined): number {
    return segment ? SEGMENTED | (segment.moreFollows ? MORE_FOLLOWS : 0) : 0;
}

function writeSegment(writer: Writer, segment: Segment | undefined): void {
    if (!segment) return;
    writer.u8(segment.sequenceNumber);
    writer.u8(segment.proposedWindowSize);
}

function readSegment(reader: Reader, first: number): Segment | undefined {
    // Without the flag no octet is taken, so the next one read is the service.
    if (!(first & SEGMENTED)) return undefined;
    return { moreFollows: (first & MORE_FOLLOWS) !== 0, sequenceNumber: reader.u8(), proposedWindowSize: reader.u8() };
}
