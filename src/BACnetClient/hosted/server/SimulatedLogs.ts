import { isRecord } from '../../../Common/Unknown';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import type { BACnetStack } from '../../contracts';
import { log } from './ServerLog';

const TREND_LOG_MULTIPLE_MAX_BUFFER_SIZE = 1000;
/** The log-data choice of a record. */
const LOG_DATUM_TYPE_LOG_DATA = 1;
const MINUTE = 60;

/** As if each column had been logged once a minute. The values of neighbouring columns differ a little. */
const fillerRecord = (record: number, columns: number): string =>
    JSON.stringify(
        Array.from({ length: columns }, (_, column) => ({ '1': (20 + 5 * Math.sin((record + 7 * column) / 12)).toFixed(2) })),
    );

/** A log that is full of records from the start, so that reading it page by page can be tried at once. */
export function AddSimulatedTrendLogMultiple(
    stack: BACnetStack,
    device: number,
    instance: number,
    { records, logged }: Record<string, unknown>,
): boolean {
    if (!stack.AddTrendLogMultipleObject(device, instance, TREND_LOG_MULTIPLE_MAX_BUFFER_SIZE)) {
        log.error(`Failed to add Trend Log Multiple. device: ${device}, instance: ${instance}`);
        return false;
    }
    const columns = Array.isArray(logged) ? logged.filter(isRecord) : [];
    for (const column of columns) {
        const { objectType, objectInstance, propertyIdentifier = PROPERTY.PRESENT_VALUE } = column;
        const reference = [Number(objectType), Number(objectInstance), Number(propertyIdentifier)] as const;
        if (!stack.AddLoggedObjectToTrendLogMultiple(device, instance, ...reference, false, 0, false, 0))
            log.error(`Failed to add a logged object to Trend Log Multiple ${instance}: ${JSON.stringify(column)}`);
    }
    const count = Math.min(Math.max(Math.trunc(Number(records)) || 0, 0), TREND_LOG_MULTIPLE_MAX_BUFFER_SIZE);
    const now = Math.floor(Date.now() / 1000);
    for (let record = 0; record < count; record++) {
        const data = Buffer.from(fillerRecord(record, columns.length));
        const time = now - (count - record) * MINUTE;
        if (stack.InsertTrendLogMultipleRecord(device, instance, time, LOG_DATUM_TYPE_LOG_DATA, data, data.length)) continue;
        log.error(`Failed to insert record ${record} into Trend Log Multiple ${instance}`);
        break;
    }
    return true;
}
