/** What a changed log can keep of its records. */
import type { LogStructure, Structure, TrendLogStructure } from '../../../../Common/Records/ObjectStructures';
import { OBJECT_TYPE } from '../../../../Enumerations/Identifiers';
import type { BACnetStack } from '../../../contracts';
import { setTrendLogType } from './Build';
import { log, StackBuilder } from './StackBuilder';

/**
 * A record as read from the stack, with buffers of its own, so that it outlives the object it was
 * read from and can be inserted again unchanged.
 */
export interface TrendLogRecordCopy {
    timestamp: bigint;
    /** The stack's own code. */
    datumType: number;
    datum: Buffer;
    statusFlags: Buffer;
}

/**
 * Ends the copying even if the stack keeps reporting more records.
 */
const TREND_LOG_COPY_LIMIT = 100000;
const TREND_LOG_DATUM_MAX = 256;
const TREND_LOG_STATUS_FLAGS_MAX = 4;
/** The stack leaves it where there is no record; a Null datum, which is empty, has another type. */
const NO_DATUM = 0xff;

/** Both structures, when they log the same property. */
function sameLog(objectType: string, before?: Structure, after?: Structure): [TrendLogStructure, TrendLogStructure] | undefined {
    if (objectType !== 'trend-log' || !before || !after) return undefined;
    const [earlier, later] = [before as TrendLogStructure, after as TrendLogStructure];
    // Optional access lets a structure without a logged property be compared too: two that both
    // lack it count as the same.
    const isSame = (['objectType', 'objectInstance', 'propertyIdentifier'] as const).every(
        field => earlier.logged?.[field] === later.logged?.[field],
    );
    return isSame ? [earlier, later] : undefined;
}

/** The logs that take every setting in place. */
const ADJUSTABLE = {
    'event-log': { call: 'SetEventLogSettings', type: OBJECT_TYPE.EVENT_LOG },
    'audit-log': { call: 'SetAuditLogSettings', type: OBJECT_TYPE.AUDIT_LOG },
} as const;

/** The calls that failed, or null for an object that has to be built anew. */
export function UpdateInPlace(
    stack: BACnetStack,
    deviceInstance: number,
    objectType: string,
    objectInstance: number,
    before: Structure | undefined,
    after: Structure | undefined,
): string[] | null {
    // An empty list means that the change is done, null that nothing was called and the object
    // must be rebuilt, so callers have to tell the two apart.
    if (objectType === 'event-log' || objectType === 'audit-log') {
        if (!before || !after) return null;
        const { bufferSize, enable } = after as LogStructure;
        const { call, type } = ADJUSTABLE[objectType];
        const on = new StackBuilder(stack, deviceInstance, type, objectInstance);
        on.call(call, deviceInstance, objectInstance, bufferSize, enable);
        return on.problems;
    }
    const [earlier, later] = sameLog(objectType, before, after) ?? [];
    // Covers a log that isn't the same, where both are undefined, as well as a changed buffer
    // size.
    if (!later || earlier?.bufferSize !== later.bufferSize) return null;
    const on = new StackBuilder(stack, deviceInstance, OBJECT_TYPE.TREND_LOG, objectInstance);
    setTrendLogType(on, later);
    return on.problems;
}

/** Whether the records outlast the object's being built anew. */
export function KeepsTrendLogRecords(objectType: string, before: Structure | undefined, after: Structure | undefined): boolean {
    const [earlier, later] = sameLog(objectType, before, after) ?? [];
    // True only for the same property with another size, say 100 and then 500. If sameLog finds no
    // match, both sides are undefined and the answer is false; with equal sizes it is false too,
    // as UpdateInPlace takes that case.
    return earlier?.bufferSize !== later?.bufferSize;
}

/** Oldest first. */
export function CopyTrendLogRecords(stack: BACnetStack, deviceInstance: number, objectInstance: number): TrendLogRecordCopy[] {
    const records: TrendLogRecordCopy[] = [];
    // These areas are filled anew by each call, so nothing in them may be kept without copying.
    const timestamp = Buffer.alloc(8);
    const datumType = Buffer.alloc(1);
    const [datum, datumLength] = [Buffer.alloc(TREND_LOG_DATUM_MAX), Buffer.alloc(4)];
    const [statusFlags, statusFlagsLength] = [Buffer.alloc(TREND_LOG_STATUS_FLAGS_MAX), Buffer.alloc(4)];
    const more = Buffer.alloc(1);
    do {
        // Set before each read, because the type of the previous record would otherwise hide that
        // no record was found. The lengths and the flag for more are cleared for the same reason.
        datumType.writeUInt8(NO_DATUM);
        for (const area of [datumLength, statusFlagsLength, more]) area.fill(0);
        stack.ReadTrendLogRecord(
            deviceInstance,
            objectInstance,
            records.length,
            timestamp,
            datumType,
            datum,
            datumLength,
            datum.length,
            statusFlags,
            statusFlagsLength,
            statusFlags.length,
            more,
        );
        if (datumType.readUInt8() === NO_DATUM) break;
        // Buffer.from copies the bytes. A bare subarray shares memory with the area, and all
        // records would end up showing the last one read. The number of records so far serves as
        // the next index, so each round must add exactly one.
        records.push({
            timestamp: timestamp.readBigInt64LE(),
            datumType: datumType.readUInt8(),
            datum: Buffer.from(datum.subarray(0, datumLength.readUInt32LE())),
            statusFlags: Buffer.from(statusFlags.subarray(0, statusFlagsLength.readUInt32LE())),
        });
    } while (more.readUInt8() !== 0 && records.length < TREND_LOG_COPY_LIMIT);
    return records;
}

/** Puts the newest back that fit, and answers their count. */
export function RestoreTrendLogRecords(
    stack: BACnetStack,
    deviceInstance: number,
    objectInstance: number,
    records: readonly TrendLogRecordCopy[],
    bufferSize: number,
): number {
    // With 5 records and room for 3 the slice starts at 2 and keeps the last three; with room for
    // 10 it starts at 0 and keeps all. A size of 2.7 counts as 2, and a negative one keeps none.
    const kept = records.slice(Math.max(0, records.length - Math.max(0, Math.floor(bufferSize))));
    // The filter is run for its calls: it inserts in order, oldest first, and keeps those the
    // stack accepted. One refused record doesn't stop the ones after it.
    const restored = kept.filter(({ timestamp, datumType, datum, statusFlags }) =>
        stack.InsertTrendLogRecord(
            deviceInstance,
            objectInstance,
            timestamp,
            datumType,
            datum,
            datum.length,
            statusFlags,
            statusFlags.length,
        ),
    ).length;
    if (restored < kept.length)
        log.warn(
            `Trend Log ${objectInstance} on device ${deviceInstance}: put back ${restored} of ${kept.length} records after the rebuild.`,
        );
    return restored;
}
