/*
 * Carries out the download or upload of a single file as a sequence of requests in one procedure
 * run. Both first fit the chunk size to the device and ask how the file is accessed, then leave
 * the content to the reader or the writer. Whatever stops a step is thrown, caught at the end and
 * turned into a failure result by the run, so callers get a result and needn't catch a stop.
 */
import type { Procedure, ProcedureFailure } from '../Procedure';
import { Stop } from '../Procedure';
import { FileLabel, MAX_CONTENT_BYTES, ReadFileAccess, ReadFileContent, ReadFileName, ReadFileSize } from './FileReader';
import { FileWriter, type Harm } from './FileWriter';

export type FileDownloadResult = { status: 'succeeded'; content: Buffer } | ProcedureFailure;
export type FileUploadResult = { status: 'succeeded'; bytesWritten: number } | ProcedureFailure;

/**
 * Progress is counted in files too, and a single transfer is the first of one.
 */
const ONLY_FILE = { fileIndex: 0, fileCount: 1 };

/**
 * Each text completes the sentence "The file on the device ..." at the end of a failed upload.
 */
const harms: Record<Harm, string> = {
    none: "wasn't changed",
    'perhaps truncated': 'may have been truncated',
    truncated: 'was truncated, so it is empty now',
    written: 'may be partly written, since a write was sent',
};

/** Records are joined end to end. */
export async function RunFileDownload(run: Procedure, fileInstance: number): Promise<FileDownloadResult> {
    try {
        await run.FitChunkToDevice();
        const access = await ReadFileAccess(run, fileInstance);
        const label = FileLabel(fileInstance, await ReadFileName(run, fileInstance));
        const size = await ReadFileSize(run, fileInstance);
        const tooLarge = `File ${fileInstance} is larger than ${MAX_CONTENT_BYTES} bytes, the most this Brindor keeps.`;
        // Saves reading a file that is known to be too large. If the size is unknown, the room
        // given to ReadFileContent sets the limit while reading.
        if (size !== null && size > MAX_CONTENT_BYTES) Stop(tooLarge);
        const place = { ...ONLY_FILE, fileInstance, bytesTotal: size };
        run.Info('files', `Reading ${label}, ${access} access${size === null ? '' : `, ${size} octets`}.`, {
            ...place,
            bytesDone: 0,
        });

        const read = await ReadFileContent(run, place, access, { room: MAX_CONTENT_BYTES, tooLarge });
        // Records of 10, 20 and 5 octets become 35 octets, and their boundaries are lost.
        const content = Array.isArray(read) ? Buffer.concat(read) : read;
        const { length } = content;
        // Only a warning, since the content was read up to the end that the device itself
        // reported.
        if (size !== null && size !== length)
            run.Warn('files', `File ${fileInstance} reports File_Size ${size} but ${length} octets were read.`);
        run.Info('complete', `Read all ${length} octets of File ${fileInstance}.`, { ...place, bytesDone: length });
        return { status: 'succeeded', content };
    } catch (stop) {
        return run.Fail(stop);
    }
}

/** Nothing is undone after a failure: the result says what has become of the device's file. */
export async function RunFileUpload(run: Procedure, fileInstance: number, data: Buffer): Promise<FileUploadResult> {
    const { length } = data;
    const place = { ...ONLY_FILE, fileInstance };
    // Made outside the try block, because the catch block needs its harm.
    const writer = new FileWriter(run, place, data);
    try {
        await run.FitChunkToDevice();
        // Comes before anything is written, so a stop here reports an unchanged file. A file whose
        // access method can't be read stops the upload here too.
        if ((await ReadFileAccess(run, fileInstance)) === 'record') {
            Stop(
                `File ${fileInstance} is record access. Uploading only writes stream-access files: a file on this computer has no record boundaries.`,
            );
        }
        await writer.RestoreFile(await ReadFileName(run, fileInstance));
        const size = await ReadFileSize(run, fileInstance);
        if (size !== null && size !== length)
            run.Warn('files', `File ${fileInstance} reports File_Size ${size} after ${length} octets were written.`);
        run.Info('complete', `Wrote all ${length} octets to File ${fileInstance}.`, {
            ...place,
            bytesDone: length,
            bytesTotal: length,
        });
        return { status: 'succeeded', bytesWritten: length };
    } catch (stop) {
        // Harm is read only now, when it holds the last thing that was noted about the file.
        const { status, reason } = run.Fail(stop);
        return { status, reason: `${reason} The file on the device ${harms[writer.harm]}.` };
    }
}
