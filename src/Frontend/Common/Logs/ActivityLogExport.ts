import { CsvText } from '../../../Common/Csv';
import { InfoOf, type ActivityLogEntry } from './ActivityLogEntry';

const CSV_COLUMNS = ['#', 'Time', 'Direction', 'Network', 'Connection', 'Device', 'Invoke ID', 'Info'];

/** The device that a message came from, on the screen and in the file. A sent one shows none. */
export const SourceDeviceOf = ({ direction, networkKey, deviceId }: ActivityLogEntry): string =>
    direction === 'inbound' && networkKey ? deviceId : '';

const ActivityLogRows = (entries: readonly ActivityLogEntry[]) =>
    entries.map(entry => {
        const { id, timestamp, direction, networkType, connectionString, invokeId } = entry;
        return [id, timestamp, direction, networkType, connectionString, SourceDeviceOf(entry), invokeId, InfoOf(entry)];
    });

export const ActivityLogToCsv = (entries: readonly ActivityLogEntry[]): string =>
    CsvText([CSV_COLUMNS, ...ActivityLogRows(entries)]);

export function ActivityLogToJson(entries: readonly ActivityLogEntry[]): string {
    const records = entries.map(entry => {
        const { id, timestamp, direction, networkKey, invokeId, raw } = entry;
        return { id, timestamp, direction, networkKey, invokeId, info: InfoOf(entry), raw };
    });
    return JSON.stringify(records, null, 2);
}
