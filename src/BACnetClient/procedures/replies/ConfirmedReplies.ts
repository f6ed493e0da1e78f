import type { BACnetJSONPacket, ObjectId, PacketNode } from '../../../Common/Packet';
import { BooleanOf, ErrorOf, HexOf, ListOf, Member, NumberOf, ObjectIdOf, TextOf, ValueMember } from '../../../Common/Packet';
import type { TimeoutNotice } from '../../../Common/Records/Replies';

/** How one confirmed request has ended. */
export type ConfirmedReply =
    | { kind: 'simpleAck' | 'cancelled' }
    /** `explanation` says why it wasn't the device's silence, where that is known. `late` is the answer that has come since. */
    | { kind: 'timeout'; outcome: TimeoutNotice['outcome']; explanation?: string; late?: ConfirmedReply }
    | { kind: 'complexAck'; ack: PacketNode }
    | { kind: 'error'; errorClass: string; errorCode: string; errorClassValue: number; errorCodeValue: number }
    | { kind: 'reject' | 'abort' | 'notSent'; reason: string };

export type FileAccess = 'stream' | 'record';

/** What one AtomicReadFile brought: the records, or the octets of a stream as its only piece. */
export interface AtomicReadFileResult {
    endOfFile: boolean;
    start: number;
    pieces: Buffer[];
}

const UNKNOWN = 'unknown';

/** Null for a packet that is no reply. */
export function ToConfirmedReply({ BACnetPacket: packet }: BACnetJSONPacket): ConfirmedReply | null {
    if (packet.SimpleAckPDU) return { kind: 'simpleAck' };
    if (packet.ComplexAckPDU) return { kind: 'complexAck', ack: packet.ComplexAckPDU };
    if (packet.RejectPDU) return { kind: 'reject', reason: packet.RejectPDU._rejectReason ?? UNKNOWN };
    if (packet.AbortPDU) return { kind: 'abort', reason: packet.AbortPDU._abortReason ?? UNKNOWN };
    if (!packet.ErrorPDU) return null;
    const error = ErrorOf(packet);
    return {
        kind: 'error',
        errorClass: TextOf(error, 'ErrorClass') ?? UNKNOWN,
        errorCode: TextOf(error, 'ErrorCode') ?? UNKNOWN,
        errorClassValue: NumberOf(error, 'ErrorClass') ?? -1,
        errorCodeValue: NumberOf(error, 'ErrorCode') ?? -1,
    };
}

export function DescribeReply(reply: ConfirmedReply): string {
    switch (reply.kind) {
        case 'simpleAck':
            return 'The device acknowledged the request.';
        case 'complexAck':
            return 'The device answered the request.';
        case 'error':
            return `The device returned an error: ${reply.errorClass}, ${reply.errorCode}.`;
        case 'reject':
            return `The device rejected the request: ${reply.reason}.`;
        case 'abort':
            return `The request was aborted: ${reply.reason}.`;
        case 'timeout':
            return reply.explanation ?? "The device didn't answer in time.";
        case 'cancelled':
            return 'The request was sent, but the procedure was cancelled before the device answered.';
        case 'notSent':
            return `The request couldn't be sent: ${reply.reason}`;
    }
}

export const IsError = (reply: ConfirmedReply, code: string): boolean =>
    reply.kind === 'error' && reply.errorCode.toLowerCase() === code.toLowerCase();

/** Whether the device can have seen the request. */
export const HasLeft = (reply: ConfirmedReply): boolean =>
    reply.kind !== 'notSent' && !(reply.kind === 'timeout' && reply.outcome === 'noTurn');

/** Though it has not answered. */
export const MayHaveActed = (reply: ConfirmedReply): boolean =>
    HasLeft(reply) && (reply.kind === 'timeout' || reply.kind === 'cancelled');

/** Be it with a refusal. */
export const IsAnswer = (reply: ConfirmedReply): boolean => HasLeft(reply) && !MayHaveActed(reply);

/** It has done nothing of what it was asked for, and may have time soon. */
export const IsBusy = (reply: ConfirmedReply): boolean =>
    IsError(reply, 'deviceBusy') || (reply.kind === 'abort' && /^(outOfResources|preempted)/i.test(reply.reason));

/** The request, or the answer to it, doesn't fit one APDU. */
export function ReplyTooLarge(reply: ConfirmedReply): boolean {
    if (reply.kind === 'abort') return /segmentation|apduTooLong|bufferOverflow/i.test(reply.reason);
    return reply.kind === 'reject' && /bufferOverflow/i.test(reply.reason);
}

const ackOf = (reply: ConfirmedReply, name: string) => (reply.kind === 'complexAck' ? Member(reply.ack, name) : undefined);

function singleValueOf(reply: ConfirmedReply): PacketNode | undefined {
    const value = ValueMember(Member(ackOf(reply, 'ReadPropertyAck'), 'PropertyValue'));
    return value?.isList ? undefined : value?.node;
}

export function ReadNumberValue(reply: ConfirmedReply): number | null {
    const number = NumberOf(singleValueOf(reply));
    return number !== undefined && Number.isFinite(number) ? number : null;
}

export const ReadTextValue = (reply: ConfirmedReply): string | null => TextOf(singleValueOf(reply)) ?? null;

/** A value of any kind, only to tell it from another. */
export function ReadFingerprint(reply: ConfirmedReply): string | null {
    const ack = ackOf(reply, 'ReadPropertyAck');
    return ack ? JSON.stringify(Member(ack, 'PropertyValue')) : null;
}

export function ReadObjectIdentifierList(reply: ConfirmedReply): ObjectId[] | null {
    const ack = ackOf(reply, 'ReadPropertyAck');
    if (!ack) return null;
    return (ValueMember(Member(ack, 'PropertyValue'))?.nodes ?? []).flatMap(node => ObjectIdOf(node) ?? []);
}

/** Null unless it is of that access and whole: data that the decoder couldn't read must not pass for none. */
export function ReadAtomicReadFileAck(reply: ConfirmedReply, access: FileAccess): AtomicReadFileResult | null {
    const ack = ackOf(reply, 'AtomicReadFileAck');
    const isStream = access === 'stream';
    const method = Member(ack, 'AccessMethod', isStream ? 'StreamAccess' : 'RecordAccess');
    const start = NumberOf(method, isStream ? 'FileStartPosition' : 'FileStartRecord');
    const nodes = isStream ? [Member(method, 'FileData')] : ListOf(method, 'FileRecordData', 'OctetString');
    const texts = nodes.map(node => HexOf(node));
    if (start === undefined || !texts.every(text => text !== undefined)) return null;
    return { endOfFile: BooleanOf(ack, 'EndOfFile') === true, start, pieces: texts.map(text => Buffer.from(text, 'hex')) };
}

export const IsAtomicWriteFileAck = (reply: ConfirmedReply): boolean => ackOf(reply, 'AtomicWriteFileAck') !== undefined;
