/*
 * Backs up a device by reading the files that it lists in Configuration_Files while it is in
 * backup mode. RunBackup checks the device, starts the mode, reads the files one after another,
 * makes sure that the mode still holds and then ends it. The contents stay in memory and are
 * returned as an image, so saving them is left to the caller. Stops along the way end in the
 * mode's Fail, which makes the result.
 */
import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import {
    FileLabel,
    MAX_CONTENT_BYTES,
    ReadFileAccess,
    ReadFileContent,
    ReadFileName,
    ReadFileSize,
    SizeOf,
} from '../files/FileReader';
import type { Procedure } from '../Procedure';
import { CANCELLED, Stop } from '../Procedure';
import { DescribeReply, ReadObjectIdentifierList } from '../replies/ConfirmedReplies';
import type { BackupFile, BackupImage } from './BackupImage';
import type { BackupRestoreFailure } from './DeviceMode';
import { DeviceMode } from './DeviceMode';

async function ReadBackupFiles(run: Procedure): Promise<BackupFile[]> {
    const reply = await run.ReadDeviceProperty(PROPERTY.CONFIGURATION_FILES);
    const listed = ReadObjectIdentifierList(reply) ?? Stop("Couldn't read Configuration_Files.", reply);
    const instances = listed.filter(({ type }) => type === OBJECT_TYPE.FILE).map(({ instance }) => instance);
    if (instances.length < listed.length)
        run.Warn('files', "Configuration_Files lists objects that aren't File objects. They were skipped.");
    if (instances.length === 0) run.Warn('files', 'The device lists no configuration files, so the backup is empty.');

    const files: BackupFile[] = [];
    // One allowance for the whole backup, not for each file: it is handed to every content read
    // and shrinks as files are added.
    const limit = {
        room: MAX_CONTENT_BYTES,
        tooLarge: `The backup is larger than ${MAX_CONTENT_BYTES} bytes, the most this Brindor keeps.`,
    };
    for (const [fileIndex, fileInstance] of instances.entries()) {
        const access = await ReadFileAccess(run, fileInstance);
        const objectName = await ReadFileName(run, fileInstance);
        const place = { fileIndex, fileCount: instances.length, fileInstance, bytesTotal: await ReadFileSize(run, fileInstance) };
        // Stops before any content is read when the announced size is already too much. With a
        // limit of 1000 and 700 taken, a file of 400 ends the run. A size of null can't be judged
        // here.
        if (place.bytesTotal !== null && place.bytesTotal > limit.room) Stop(limit.tooLarge);
        run.Info('files', `Reading ${FileLabel(fileInstance, objectName)}, ${access} access.`, { ...place, bytesDone: 0 });
        const content = await ReadFileContent(run, place, access, limit);
        limit.room -= SizeOf(content);
        files.push({ fileInstance, objectName, content });
    }
    return files;
}

/** Clause 19.1.2, with us as device A. */
export async function RunBackup(
    run: Procedure,
    password: string,
): Promise<{ status: 'succeeded'; image: BackupImage } | BackupRestoreFailure> {
    const mode = new DeviceMode(run, 'backup', password);
    try {
        const device = await mode.CheckDevice();
        await mode.Start((await run.ReadOptionalNumber(PROPERTY.BACKUP_PREPARATION_TIME)) ?? 0);
        const files = await ReadBackupFiles(run);
        // Asked before the image is accepted, since the files were to be read within one stay in
        // backup mode.
        await mode.CheckNotLeft();

        const { reply } = await mode.Leave('end');
        // The files are complete by now, so a missing acknowledgement costs a warning and not the
        // backup.
        if (reply.kind !== 'simpleAck') {
            run.Warn(
                'end',
                `The backup is complete, but the device didn't acknowledge end backup. It leaves backup mode after its Backup_Failure_Timeout. ${DescribeReply(reply)}`,
            );
        }
        // Catches a cancel that came while the device was leaving its mode. The image is dropped,
        // and no abort is reported because the end was sent instead.
        if (run.isCancelled) {
            run.Warn('abort', "Cancelled. The device finished the backup, but it wasn't saved.");
            return { status: 'cancelled', reason: CANCELLED, abortSent: false };
        }
        run.Info('complete', `Backed up ${files.length} configuration file${files.length === 1 ? '' : 's'}.`);
        return { status: 'succeeded', image: { device, files } };
    } catch (stop) {
        return mode.Fail(stop);
    }
}
