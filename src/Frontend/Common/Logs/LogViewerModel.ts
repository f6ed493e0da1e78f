/** The pages of a Log_Buffer, and its records as the rows of a table. */
import { CsvLine } from '../../../Common/Csv';
import { LogValueText } from '../../../Common/LogValueText';
import { Member, type BACnetPacket } from '../../../Common/Packet';
import type { LoggedNotification, LogRecord, LogValue, ReadRangeRecords } from '../../../Common/Records/LogRecords';
import { STATUS_FLAGS } from '../../../Common/StatusFlags';
import { Capitalise } from '../../../Common/TextTransforms';
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { BACnetEnumerations } from '../../bridge';
import { Labelled } from '../Wording/BasicLabels';
import { Join, LowerWords, textOf } from '../Wording/Words';

export const LOG_BUFFER_PROPERTY = PROPERTY.LOG_BUFFER;
export const LOG_VIEWER_OBJECT_TYPES: readonly number[] = [
    OBJECT_TYPE.TREND_LOG,
    OBJECT_TYPE.EVENT_LOG,
    OBJECT_TYPE.TREND_LOG_MULTIPLE,
];
export const DEFAULT_PAGE_SIZE = 50;

/** A ReadRange by position. One that reads older ends at the reference and has a negative count. */
export interface LogRange {
    direction: 'older' | 'newer';
    referenceIndex: number;
    count: number;
}

export interface LogRow {
    /** Below 1 once the log has dropped the record. */
    position: number;
    timestamp: string;
    values: string[];
    status: string;
}

export const FindReadRangeAck = (packet: BACnetPacket | undefined) => Member(packet?.ComplexAckPDU, 'ReadRangeAck');

/** Undefined when the client could not read them, or they are no records of a log. */
export const LogRecordsOf = (packet: BACnetPacket | undefined) =>
    FindReadRangeAck(packet)?.DecodedLogRecords as unknown as ReadRangeRecords | undefined;

export function OlderRange(lowestShown: number, pageSize = DEFAULT_PAGE_SIZE): LogRange | undefined {
    if (!Number.isInteger(lowestShown) || lowestShown <= 1) return undefined;
    return { direction: 'older', referenceIndex: lowestShown - 1, count: -Math.min(pageSize, lowestShown - 1) };
}

/** A log that has dropped more than was shown goes on at its first record. */
export function NewerRange(highestShown: number, pageSize = DEFAULT_PAGE_SIZE): LogRange {
    return { direction: 'newer', referenceIndex: Math.max(0, highestShown) + 1, count: pageSize };
}

/** The newest records; without a count, the oldest. */
export const FirstRange = (recordCount: number | null | undefined, pageSize = DEFAULT_PAGE_SIZE): LogRange =>
    OlderRange((recordCount ?? 0) + 1, pageSize) ?? NewerRange(0, pageSize);

/**
 * Whether a reply may lack the records next to its reference. A short one to a negative count still ends there (clause
 * 15.8.1.1.4.1.2), but some devices leave out the newest in place of the oldest, and the flags don't tell.
 */
export const MayLackNewest = ({ records, resultFlags }: ReadRangeRecords, count: number): boolean =>
    records.length > 0 && records.length < -count && !!resultFlags?.moreItems && !resultFlags.lastItem;

/** A reply doesn't state positions: these hold unless it may lack its newest records. */
export function PositionsFor({ referenceIndex, count }: Pick<LogRange, 'referenceIndex' | 'count'>, length: number): number[] {
    const first = count < 0 ? referenceIndex - length + 1 : referenceIndex;
    return Array.from({ length }, (_, index) => first + index);
}

function named(value: number | undefined, table: string): string {
    const name = value !== undefined && BACnetEnumerations.GetNameByValue(value, table);
    return name ? `${name} (${value})` : textOf(value);
}

function notificationText(event: LoggedNotification): string {
    const toState = named(event.toState, 'BACnetEventState');
    const parts = Join([
        Labelled('device', textOf(event.initiatingDevice)),
        Join([named(event.eventObjectType, 'BACnetObjectType'), event.eventObjectInstance], ' '),
        named(event.eventType, 'BACnetEventType'),
        toState && Join([named(event.fromState, 'BACnetEventState'), 'to', toState], ' '),
    ]);
    return Join([Capitalise(named(event.notifyType, 'BACnetNotifyType')) || 'Event notification', parts], ': ');
}

export function ValueText(value: LogValue | undefined): string {
    if (!value) return '';
    if (value.kind === 'notification') return notificationText(value);
    const reason = value.kind === 'failure' && BACnetEnumerations.GetNameByValue(value.errorCode, 'BACnetErrorCode');
    return LogValueText(value) + (reason ? ` (${LowerWords(reason)})` : '');
}

const StatusText = (flags: LogRecord['statusFlags']): string =>
    flags ? Join(STATUS_FLAGS.map(([flag, name]) => (flags[flag] ? name : ''))) || 'Normal' : '';

export const RowsFor = (decoded: Pick<ReadRangeRecords, 'records'> | null | undefined, positions: readonly number[]): LogRow[] =>
    (decoded?.records ?? []).map(({ timestamp = '', datum, statusFlags }, index) => ({
        position: positions[index] ?? 0,
        timestamp,
        values: (datum?.kind === 'values' ? datum.values : [datum]).map(ValueText),
        status: StatusText(statusFlags),
    }));

export const ValueColumnCount = (rows: readonly LogRow[]): number =>
    rows.reduce((most, { values }) => Math.max(most, values.length), 1);

export function ValueColumnTitles(rows: readonly LogRow[]): string[] {
    const length = ValueColumnCount(rows);
    return length === 1 ? ['Value'] : Array.from({ length }, (_, index) => `Value ${index + 1}`);
}

export const PositionText = ({ position }: LogRow): string => (position < 1 ? '' : String(position));

/** For the clipboard. */
export function RowsAsCsv(rows: readonly LogRow[], firstTitle = 'Position'): string {
    const titles = ValueColumnTitles(rows);
    const lines = rows.map(row => [PositionText(row), row.timestamp, ...titles.map((_, index) => row.values[index]), row.status]);
    return [[firstTitle, 'Timestamp', ...titles, 'Status'], ...lines].map(CsvLine).join('\n');
}
