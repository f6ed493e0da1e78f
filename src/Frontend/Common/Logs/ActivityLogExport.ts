import { CsvText } from '../../../Common/Csv';
import { InfoOf, type ActivityLogEntry } from './ActivityLogEntry';

const CSV_ROWS_PER_PIECE = 1000;
const JSON_PIECE_LENGTH = 100_000;
const CSV_COLUMNS = ['#', 'Time', 'Direction', 'Network', 'Connection', 'Device', 'Invoke ID', 'Info'];

/** The device that a message came from, on the screen and in the file. A sent one shows none. */
export const SourceDeviceOf = ({ direction, networkKey, deviceId }: ActivityLogEntry): string =>
    direction === 'inbound' && networkKey ? deviceId : '';

const ActivityLogRows = (entries: readonly ActivityLogEntry[]) =>
    entries.map(entry => {
        const { id, timestamp, direction, networkType, connectionString, invokeId } = entry;
        return [id, timestamp, direction, networkType, connectionString, SourceDeviceOf(entry), invokeId, InfoOf(entry)];
    });

function jsonRecordOf(entry: ActivityLogEntry) {
    const { id, timestamp, direction, networkKey, invokeId, raw } = entry;
    return { id, timestamp, direction, networkKey, invokeId, info: InfoOf(entry), raw };
}

// Both files come in pieces: as one text, a full log of a scan is hundreds of megabytes, and the window would stand still.

export function* ActivityLogToCsv(entries: readonly ActivityLogEntry[]): Generator<string> {
    yield CsvText([CSV_COLUMNS]);
    for (let start = 0; start < entries.length; start += CSV_ROWS_PER_PIECE)
        yield CsvText(ActivityLogRows(entries.slice(start, start + CSV_ROWS_PER_PIECE)));
}

export function* ActivityLogToJson(entries: readonly ActivityLogEntry[]): Generator<string> {
    let piece = '[';
    for (const [index, entry] of entries.entries()) {
        // Inside an array of its own a record is indented as in the whole.
        piece += (index > 0 ? ',' : '') + JSON.stringify([jsonRecordOf(entry)], null, 2).slice(1, -2);
        if (piece.length < JSON_PIECE_LENGTH) continue;
        yield piece;
        piece = '';
    }
    yield piece + (entries.length > 0 ? '\n]' : ']');
}
