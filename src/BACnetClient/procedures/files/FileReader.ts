import type { FileProgress } from '../../../Common/Records/Procedures';
import { MAX_UINT32 } from '../../../Common/taskParameters';
import { ASLEEP } from '../../../Common/Tasks';
import { PROPERTY } from '../../../Enumerations/Identifiers';
import { FILE_ACCESS_METHOD } from '../Identifiers';
import type { Procedure } from '../Procedure';
import { Stop } from '../Procedure';
import type { FileAccess } from '../replies/ConfirmedReplies';
import { ReadAtomicReadFileAck, ReadNumberValue, ReadTextValue, ReplyTooLarge } from '../replies/ConfirmedReplies';

/** Of one download, and of all the files of a backup. */
export const MAX_CONTENT_BYTES = 64 * 1024 * 1024;
const MAX_RECORDS = 1_000_000;
/** Empty records count toward no limit of octets. */
const MAX_EMPTY_REPLIES_IN_A_ROW = 1000;

/** The octets of a stream, or the records. */
export type FileContent = Buffer | Buffer[];

export const AccessOf = (content: FileContent): FileAccess => (Array.isArray(content) ? 'record' : 'stream');
export const SizeOf = (content: FileContent): number =>
    Array.isArray(content) ? content.reduce((sum, { length }) => sum + length, 0) : content.length;

export const FileLabel = (instance: number, name: string | null): string => `File ${instance}${name ? ` (${name})` : ''}`;

/** The place of a file in its run. */
export type FilePlace = Omit<FileProgress, 'bytesDone'>;

export async function ReadFileAccess(run: Procedure, fileInstance: number): Promise<FileAccess> {
    const reply = await run.ReadFileProperty(fileInstance, PROPERTY.FILE_ACCESS_METHOD);
    const method = ReadNumberValue(reply);
    if (method === FILE_ACCESS_METHOD.stream) return 'stream';
    if (method === FILE_ACCESS_METHOD.record) return 'record';
    return Stop(`Couldn't read File_Access_Method of File ${fileInstance}.`, reply);
}

export const ReadFileName = async (run: Procedure, fileInstance: number): Promise<string | null> =>
    ReadTextValue(await run.ReadFileProperty(fileInstance, PROPERTY.OBJECT_NAME));

/** Null also for the highest number, which devices give that don't know the size before they make the file. */
export async function ReadFileSize(run: Procedure, fileInstance: number): Promise<number | null> {
    const size = ReadNumberValue(await run.ReadFileProperty(fileInstance, PROPERTY.FILE_SIZE));
    return size === MAX_UINT32 ? null : size;
}

/** How the two kinds of access count, and what they are called. */
const ways = {
    stream: {
        unit: 'octet',
        what: 'data',
        from: 'data from octet',
        count: (run: Procedure) => run.chunkBytes,
        askForLess: (run: Procedure) => run.HalveChunk() && `${run.chunkBytes} octets`,
    },
    record: {
        unit: 'record',
        what: 'records',
        from: 'records from',
        count: (run: Procedure) => run.recordsPerRequest,
        askForLess: (run: Procedure) => run.HalveRecords() && `${run.recordsPerRequest}`,
    },
};

/** Reads to the end of the file, or stops with `tooLarge` beyond `room` octets. */
export async function ReadFileContent(
    run: Procedure,
    place: FilePlace,
    access: FileAccess,
    limit: { room: number; tooLarge: string },
): Promise<FileContent> {
    const { fileInstance } = place;
    const { unit, what, from, count, askForLess } = ways[access];
    const file = `File ${fileInstance}`;
    const pieces: Buffer[] = [];
    let [position, bytesDone, emptyReplies] = [0, 0, 0];
    let { session } = run.client;

    for (;;) {
        const reply = await run.Request(() => run.client.ReadFile(fileInstance, access, position, count(run)));
        if (session !== run.client.session) {
            // One half of a device's file and the other half of another's would pass for a whole one.
            run.Warn('files', `Reading ${file} again from its start: ${ASLEEP}`);
            [position, bytesDone, emptyReplies, session] = [0, 0, 0, run.client.session];
            pieces.length = 0;
            continue;
        }
        const less = ReplyTooLarge(reply) && askForLess(run);
        if (less) {
            run.Warn('files', `${file}'s ${what} didn't fit in one reply. Reading ${less} at a time.`);
            continue;
        }
        const read = ReadAtomicReadFileAck(reply, access) ?? Stop(`Reading ${file} at ${unit} ${position} failed.`, reply);
        if (read.start !== position) Stop(`${file} answered a read at ${unit} ${position} with ${from} ${read.start}.`);

        const octets = SizeOf(read.pieces);
        bytesDone += octets;
        if (bytesDone > limit.room) Stop(limit.tooLarge);
        for (const piece of read.pieces) pieces.push(piece);
        position = access === 'stream' ? bytesDone : pieces.length;
        run.Info('files', `Read ${position} ${unit}s of ${file}.`, { ...place, bytesDone });
        if (read.endOfFile) return access === 'stream' ? Buffer.concat(pieces) : pieces;

        if (position === read.start) Stop(`${file} returned no ${what} before its end, at ${unit} ${position}.`);
        emptyReplies = octets === 0 ? emptyReplies + 1 : 0;
        if (emptyReplies >= MAX_EMPTY_REPLIES_IN_A_ROW)
            Stop(`${file} keeps returning empty records and no end, at record ${position}.`);
        if (pieces.length > MAX_RECORDS) Stop(`${file} comes in more than ${MAX_RECORDS} pieces, the most this Brindor keeps.`);
    }
}
