/*
 * Turns a decoded acknowledgement into the caption, headings and text cells of a result card, or
 * into the hex of a file that was read. ExtractReplyTable offers the packet to one table builder
 * after another and takes the first that recognises its own service; file data has a separate
 * entry, since it gives no table. NodeText words nodes whose shape isn't fixed, above all those of
 * audit records. The request's parameters matter to log records alone, because their numbering
 * depends on what was asked.
 */
import * as Packet from '../../../../Common/Packet';
import {
    BitsOf,
    BooleanOf,
    HexOf,
    ListOf,
    Member,
    NumberOf,
    TextOf,
    type BACnetPacket,
    type PacketNode,
} from '../../../../Common/Packet';
import type { ReadRangeRecords } from '../../../../Common/Records/LogRecords';
import { FindGetEventInformationAck, ParseEventInformation, TRANSITIONS } from '../../../Common/Logs/EventInformationModel';
import {
    LogRecordsOf,
    MayLackNewest,
    PositionsFor,
    RowsAsCsv,
    RowsFor,
    ValueColumnTitles,
} from '../../../Common/Logs/LogViewerModel';
import { DateTimeLabel, FormatObjectId, ObjectLabel, PropertyLabel } from '../../../Common/Wording/BasicLabels';
import { ErrorCodeText } from '../../../Common/Wording/ErrorText';
import { GetPropertyName } from '../../../Common/Wording/PropertyNames';
import { ValueLabel } from '../../../Common/Wording/ValueLabels';
import { ValueSummary } from '../../../Common/Wording/ValueSummary';
import { Join, Plural, SentenceWords } from '../../../Common/Wording/Words';

/** What an acknowledgement carries, in the form that its card shows. Each answers nothing for a reply that isn't its own. */

export interface ReplyTable {
    /** How many rows there are, and whether the device holds more. */
    caption: string;
    /**
     * Runs parallel to the cells of a row: a builder that adds a heading must add a cell at the
     * same place.
     */
    headings: string[];
    rows: string[][];
    /**
     * Set for log records alone, under the same numbering label as the table.
     */
    csv?: string;
    /** Where the next query of an audit log starts. */
    nextSequence?: number;
}

/**
 * Depths 0 to 4 are worded, which makes five levels; what lies deeper becomes an empty text.
 */
const DEEPEST_TEXT = 4;

/**
 * Two rows with more to come read "2 records; the device holds more"; a missing flag counts as no
 * more.
 */
const counted = (rows: number, noun: string, moreItems?: boolean) =>
    Plural(rows, noun) + (moreItems ? '; the device holds more' : '');

/**
 * Without a StreamAccess member the record form is assumed, and the octet strings are joined in
 * their order. Two hex digits make an octet, so 0102AB0102AB is told as 6 octets. A part without
 * hex still counts as a record but adds no octets.
 */
export function ExtractReadFileData(packet: BACnetPacket): { hex: string; caption: string } | undefined {
    const ack = Member(packet.ComplexAckPDU, 'AtomicReadFileAck');
    if (!ack) return undefined;
    const stream = Member(ack, 'AccessMethod', 'StreamAccess');
    const parts = stream
        ? ListOf(stream, 'FileData')
        : ListOf(ack, 'AccessMethod', 'RecordAccess', 'FileRecordData', 'OctetString');
    const hex = parts.map(part => HexOf(part) ?? '').join('');
    const access = stream ? 'by stream access' : `in ${Plural(parts.length, 'record')}`;
    const end = BooleanOf(ack, 'EndOfFile') ? 'end of file reached' : 'the file goes on';
    return { hex, caption: `${Plural(hex.length / 2, 'octet')} read ${access}; ${end}` };
}

/**
 * Picks the most telling number that the reply allows. A first sequence number wins: 1000 with
 * three records gives 1000, 1001 and 1002. A request without a count asked for no particular
 * range, so its positions start at 1.
 */
function numberingOf(decoded: ReadRangeRecords, { referenceIndex, count }: Record<string, unknown>) {
    const { records, firstSequenceNumber } = decoded;
    const from = (first: number) => records.map((_record, at) => first + at);
    if (firstSequenceNumber !== undefined) return { label: 'Sequence', numbers: from(firstSequenceNumber) };
    if (count == null) return { label: 'Position', numbers: from(1) };
    // With a reference index of 100, a count of -50 and two records, the positions are 99 and 100,
    // as a negative count ends at the index. That holds only if the newest record is there;
    // otherwise, or without an index, a plain running number claims no position.
    if (referenceIndex == null || MayLackNewest(decoded, Number(count))) return { label: '#', numbers: from(1) };
    return {
        label: 'Position',
        numbers: PositionsFor({ referenceIndex: Number(referenceIndex), count: Number(count) }, records.length),
    };
}

/**
 * The columns between timestamp and status come from the rows themselves, so a row with fewer
 * values is filled up with empty cells to keep the status under its heading.
 */
export function ExtractReadRangeRecords(packet: BACnetPacket, request: Record<string, unknown>): ReplyTable | undefined {
    const decoded = LogRecordsOf(packet);
    if (!decoded) return undefined;
    const { label, numbers } = numberingOf(decoded, request);
    const rows = RowsFor(decoded, numbers);
    const titles = ValueColumnTitles(rows);
    return {
        caption: counted(rows.length, 'record', decoded.resultFlags?.moreItems),
        headings: [label, 'Timestamp', ...titles, 'Status'],
        rows: rows.map(row => [
            String(row.position),
            row.timestamp,
            ...titles.map((_title, at) => row.values[at] ?? ''),
            row.status,
        ]),
        csv: RowsAsCsv(rows, label),
    };
}

/**
 * Bits 0, 1 and 2 belong to the last three headings in that order, so 1, 0, 1 reads Acknowledged,
 * Not acknowledged, Acknowledged. A missing bit string reads as not acknowledged.
 */
export function ExtractAlarmSummary(packet: BACnetPacket): ReplyTable | undefined {
    const ack = Member(packet.ComplexAckPDU, 'GetAlarmSummaryAck');
    if (!ack) return undefined;
    const rows = ListOf(ack, 'AlarmSummary').map(alarm => [
        ObjectLabel(Member(alarm, 'ObjectIdentifier')),
        SentenceWords(TextOf(alarm, 'AlarmState')),
        ...[0, 1, 2].map(bit => (BitsOf(alarm, 'AcknowledgedTransitions')?.[bit] ? 'Acknowledged' : 'Not acknowledged')),
    ]);
    return {
        caption: `${Plural(rows.length, 'object')} in alarm`,
        headings: ['Object', 'Alarm state', 'To off-normal', 'To fault', 'To normal'],
        rows,
    };
}

/**
 * TRANSITIONS heads the columns and the parsed transitions fill them, so both must keep the same
 * order. A transition without a time stamp reads Never, whatever its acknowledged flag says.
 */
function ExtractActiveEvents(packet: BACnetPacket): ReplyTable | undefined {
    const ack = FindGetEventInformationAck(packet);
    if (!ack) return undefined;
    const { rows, moreEvents } = ParseEventInformation(ack);
    return {
        caption: counted(rows.length, 'object', moreEvents),
        headings: ['Object', 'Event state', ...TRANSITIONS.map(({ label }) => label)],
        rows: rows.map(({ objectType, objectInstance, eventStateText, transitions }) => [
            FormatObjectId(objectType, objectInstance),
            SentenceWords(eventStateText),
            ...transitions.map(({ timeStamp, acknowledged }) =>
                timeStamp ? `${timeStamp.text}, ${acknowledged ? '' : 'not '}acknowledged` : 'Never',
            ),
        ]),
    };
}

/**
 * A summary may lack its NotificationClass; NodeText then gives an empty cell, so the row keeps
 * its five columns.
 */
function ExtractEnrollmentSummary(packet: BACnetPacket): ReplyTable | undefined {
    const ack = Member(packet.ComplexAckPDU, 'GetEnrollmentSummaryAck');
    if (!ack) return undefined;
    const rows = ListOf(ack, 'EnrollmentSummary').map(summary => [
        ObjectLabel(Member(summary, 'ObjectIdentifier')),
        SentenceWords(TextOf(summary, 'EventType')),
        SentenceWords(TextOf(summary, 'EventState')),
        NodeText(Member(summary, 'Priority')),
        NodeText(Member(summary, 'NotificationClass')),
    ]);
    return {
        caption: counted(rows.length, 'object'),
        headings: ['Object', 'Event type', 'Event state', 'Priority', 'Notification class'],
        rows,
    };
}

/**
 * Words a node by the first that applies: the label of an object identifier, its text, its raw
 * value, or the joined texts of its members. The depth grows by one per level, which bounds the
 * recursion. A value of 0 or false is kept, since only null and undefined lead on to the members.
 */
function NodeText(node: PacketNode | undefined, depth = 0): string {
    if (!node || depth > DEEPEST_TEXT) return '';
    if (Packet.ObjectIdOf(node)) return ObjectLabel(node);
    const inner = () => Join(Packet.MembersOf(node).flatMap(({ nodes }) => nodes.map(one => NodeText(one, depth + 1))));
    return String(node._text ?? node._value ?? inner());
}

/** Operation, source, target, value and result. */
function auditCells(record: PacketNode | undefined): string[] {
    // A log record without a notification still fills five cells, with the text of its status or
    // time change in the value column.
    const notification = Member(record, 'AuditNotification');
    const status = Member(record, 'LogStatus');
    if (!notification)
        return [status ? 'Log status' : 'Time change', '', '', NodeText(status ?? Member(record, 'TimeChange')), ''];
    const part = (...path: string[]) => Member(notification, ...path);
    const property = PropertyLabel(part('TargetProperty', 'PropertyIdentifier'));
    return [
        SentenceWords(NodeText(part('AuditOperation'))),
        NodeText(part('SourceDevice')),
        Join([NodeText(part('TargetDevice')), ObjectLabel(part('TargetObject')), property], ' / '),
        ValueLabel(part('TargetValue')) || NodeText(part('TargetValue')),
        NodeText(part('Result')),
    ];
}

/**
 * The highest sequence number decides, whatever the order of the records: 5, 7 and 6 make the next
 * query start at 8. Once NoMoreItems is true, or if no record has a number, there is no next
 * start. The length is checked first because Math.max of nothing is -Infinity.
 */
export function ExtractAuditLogRecords(packet: BACnetPacket): ReplyTable | undefined {
    const ack = Member(packet.ComplexAckPDU, 'AuditLogQueryACK');
    if (!ack) return undefined;
    const records = ListOf(ack, 'Record');
    const sequences = records.flatMap(record => NumberOf(record, 'SequenceNumber') ?? []);
    const moreItems = !BooleanOf(ack, 'NoMoreItems');
    return {
        caption: counted(records.length, 'record', moreItems),
        headings: ['Sequence', 'Time', 'Operation', 'Source', 'Target', 'Value', 'Result'],
        rows: records.map(record => [
            NodeText(Member(record, 'SequenceNumber')),
            DateTimeLabel(Member(record, 'LogRecord', 'Timestamp')),
            ...auditCells(Member(record, 'LogRecord')),
        ]),
        nextSequence: moreItems && sequences.length > 0 ? Math.max(...sequences) + 1 : undefined,
    };
}

export const PropertyResultText = ({ value, error }: Pick<Packet.PropertyResult, 'value' | 'error'>): string =>
    error ? `Error: ${ErrorCodeText(error)}` : ValueSummary(value);

/** A ReadPropertyMultiple is acknowledged even when every property failed, and its one-line summary only counts them. */
function ExtractPropertyResults(packet: BACnetPacket): ReplyTable | undefined {
    // The service is checked first because PropertyResultsOf isn't tied to this reply: NewsText
    // reads single results with it too.
    if (!Member(packet.ComplexAckPDU, 'ReadPropertyMultipleAck')) return undefined;
    const results = Packet.PropertyResultsOf(packet);
    const failed = results.filter(({ error }) => error).length;
    return {
        caption: Join([Plural(results.length, 'property', 'properties'), failed > 0 ? `${failed} could not be read` : '']),
        headings: ['Object', 'Property', 'Value'],
        rows: results.map(({ object, property, arrayIndex, value, error }) => [
            FormatObjectId(object.type, object.instance),
            GetPropertyName(property) + (arrayIndex === undefined ? '' : ` [${arrayIndex}]`),
            PropertyResultText({ value, error }),
        ]),
    };
}

/**
 * Only undefined or null passes the packet on, so a reply of no rows ends the search with its
 * empty table.
 */
export const ExtractReplyTable = (packet: BACnetPacket, request: Record<string, unknown>): ReplyTable | undefined =>
    ExtractReadRangeRecords(packet, request) ??
    ExtractAuditLogRecords(packet) ??
    ExtractAlarmSummary(packet) ??
    ExtractActiveEvents(packet) ??
    ExtractEnrollmentSummary(packet) ??
    ExtractPropertyResults(packet);
