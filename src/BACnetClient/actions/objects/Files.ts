import { BOUNDS, IsIntegerInRange, IsPresent, MAX_INT32, ParseHexBuffer } from '../../../Common/taskParameters';
import type { Action, ActionContext } from '../../contracts';
import { EncodeAtomicWriteFileRecordRequest, SERVICE_CHOICE_ATOMIC_WRITE_FILE } from '../../encoding/rawRequests';
import { Addressed, ConfirmedAction, Counted, TestToolUnavailableReason } from '../frame';
import type { TaskFields } from '../frame';

/** The choice in a request. The File_Access_Method property numbers the two the other way round. */
export const FILE_ACCESS_STREAM = 0;
export const FILE_ACCESS_RECORD = 1;

export const MAX_ATOMIC_WRITE_FILE_DATA_BYTES = 1400;
const MAX_RECORD_BYTES = 1400;
const APPEND_TO_END_OF_FILE = -1;
const WRITING_RECORDS = 'Writing a record-access file';

export const SendAtomicReadFile = ConfirmedAction('SendAtomicReadFile', {
    read: fields => [
        fields.number('fileInstance', BOUNDS.instance),
        fields.number('fileAccessMethod', { max: FILE_ACCESS_RECORD }),
        fields.number('fileStart', BOUNDS.int32),
        fields.number('requestedCount', BOUNDS.uint32),
    ],
    send: (stack, values, to, invokeId) => stack.SendAtomicReadFile(invokeId, ...values, ...Addressed(to)),
});

function placeOf(fields: TaskFields, startField: string) {
    return {
        file: fields.number('fileInstance', BOUNDS.instance),
        start: fields.number(startField, { min: APPEND_TO_END_OF_FILE, max: MAX_INT32 }),
    };
}

const writeStream = ConfirmedAction('SendAtomicWriteFile', {
    read(fields) {
        const place = placeOf(fields, 'fileStart');
        const method = fields.given.fileAccessMethod;
        if (IsPresent(method) && !IsIntegerInRange(method, FILE_ACCESS_STREAM, FILE_ACCESS_STREAM)) {
            fields.invalid('fileAccessMethod must be 0 (stream) or 1 (record)');
        }
        return { ...place, data: fields.data('fileDataHex', MAX_ATOMIC_WRITE_FILE_DATA_BYTES, 'refused') };
    },
    send: (stack, { file, start, data }, to, invokeId) =>
        stack.SendAtomicWriteFile(invokeId, file, FILE_ACCESS_STREAM, start, ...Counted(data), ...Addressed(to)),
});

/** The stack's own send has the stream form only. */
function recordWriter(testTool: string, startField: string, readRecords: (fields: TaskFields) => Uint8Array[]): Action {
    return ConfirmedAction('SendAtomicWriteFile', {
        read(fields) {
            const { file, start } = placeOf(fields, startField);
            return EncodeAtomicWriteFileRecordRequest(file, start, readRecords(fields));
        },
        testTool,
        send: (stack, request, to, invokeId) =>
            stack.SendConfirmedRequestRaw(invokeId, SERVICE_CHOICE_ATOMIC_WRITE_FILE, ...Counted(request), ...Addressed(to)),
        failure: 'SendConfirmedRequestRaw failed for AtomicWriteFile.',
    });
}

/** One record for each line that isn't blank; "0x" alone is an empty record. */
function ParseRecordsHex(fields: TaskFields): Uint8Array[] {
    const lines = String(fields.given.recordsHex ?? '')
        .split('\n')
        .filter(line => line.trim() !== '');
    if (lines.length === 0) fields.invalid('recordsHex needs at least one record: one line of hex each');
    return lines.map(
        (line, at) =>
            ParseHexBuffer(line, MAX_RECORD_BYTES) ?? fields.invalid(`recordsHex line ${at + 1} isn't whole bytes of hex`),
    );
}

const writeTypedRecords = recordWriter('Writing records with AtomicWriteFile', 'fileStart', ParseRecordsHex);

export const SendAtomicWriteFile: Action = (task, context) => {
    const isRecords = IsIntegerInRange(task.parameters.fileAccessMethod, FILE_ACCESS_RECORD, FILE_ACCESS_RECORD);
    return (isRecords ? writeTypedRecords : writeStream)(task, context);
};

/** For the procedures: `records` are octets, written from `fileStartRecord` on, as many and as long as fit one message. */
export const SendAtomicWriteFileRecords = recordWriter(WRITING_RECORDS, 'fileStartRecord', ({ given: { records } }) =>
    Array.isArray(records) ? records : [],
);

/** Empty when records can be written. */
export function RecordWriteUnavailableReason(context: Pick<ActionContext, 'stack'>, what = WRITING_RECORDS): string {
    return TestToolUnavailableReason(what, context);
}
