import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { EncodedLength, FileWriter } from '../files/FileWriter';
import type { Procedure } from '../Procedure';
import { ProcedureStop, Stop } from '../Procedure';
import { IsBusy, ReadFingerprint } from '../replies/ConfirmedReplies';
import type { BackupFile, BackupImage, DeviceIdentity } from './BackupImage';
import type { BackupRestoreFailure } from './DeviceMode';
import { DeviceMode } from './DeviceMode';

/** An AtomicWriteFile of one record without that record: header, file, the longest start, count, and the two tags around them. */
const RECORD_WRITE_OVERHEAD_BYTES = 18;

const PARTLY_WRITTEN = "The device's configuration files may be partly written: restore again before you rely on it.";

/** All files were written, and nothing tells what the device has made of them. */
class Unconfirmed extends ProcedureStop {
    constructor(why: string) {
        super(
            `The restore was not confirmed by the device. All files were written, but it didn't acknowledge end restore. ${why} Check that it has the restored configuration before you rely on it. If it hasn't, restore again.`,
        );
    }
}

const COMPARED = { model: 'modelName', firmware: 'firmwareRevision' } as const;

function CompareIdentity(run: Procedure, saved: DeviceIdentity, device: DeviceIdentity, allowMismatch: boolean): void {
    const differs = (field: keyof DeviceIdentity) =>
        saved[field] !== null && device[field] !== null && saved[field] !== device[field];
    if (differs('vendorIdentifier')) {
        Stop(
            `The backup is from vendor ${saved.vendorIdentifier} but the device is from vendor ${device.vendorIdentifier}. Configuration files can't move between vendors.`,
        );
    }
    const differences = Object.entries(COMPARED)
        .filter(([, field]) => differs(field))
        .map(
            ([name, field]) =>
                `${name} ${JSON.stringify(saved[field])} in the backup, ${JSON.stringify(device[field])} on the device`,
        );
    if (differences.length > 0) {
        const message = `The backup doesn't match the device: ${differences.join('; ')}.`;
        if (!allowMismatch) Stop(`${message} Allow a different model or firmware to restore anyway.`);
        run.Warn('check', message);
    }
    if (differs('deviceInstance')) {
        if (!allowMismatch) {
            Stop(
                `The backup is from device ${saved.deviceInstance}, and this is device ${device.deviceInstance}. Allow a different device to restore anyway.`,
            );
        }
        run.Warn(
            'check',
            `The backup is from device ${saved.deviceInstance} and is being restored to device ${device.deviceInstance}.`,
        );
    }
}

/** Before the start, so that nothing is truncated for a restore that can't finish. A record can't be split. */
function CheckRecordsFit(run: Procedure, files: BackupFile[]): void {
    const room = run.apduBytes - RECORD_WRITE_OVERHEAD_BYTES;
    const unavailable = run.client.RecordWriteUnavailableReason();
    for (const { fileInstance, content } of files) {
        if (!Array.isArray(content)) continue;
        if (unavailable) Stop(`The backup has record-access files, which can't be restored here. ${unavailable}`);
        for (const [position, length] of content.map(EncodedLength).entries()) {
            if (length <= room) continue;
            Stop(
                `Record ${position} of File ${fileInstance} is ${length} octets encoded, more than the ${room} that fit in one request to this device.`,
            );
        }
    }
}

/** A restore often restarts the device: its I-Am shows the device tree that it is back. */
function AnnounceRestoredDevice(run: Procedure): void {
    const { deviceInstance } = run.options;
    if (run.client.WhoIs(deviceInstance)) {
        run.Info('complete', `Sent Who-Is for device ${deviceInstance}, so the device tree finds it again after it restarts.`);
    } else run.Warn('complete', `Couldn't send Who-Is for device ${deviceInstance}. Run a Scan to find it after it restarts.`);
}

/** Gives the question whether the device has taken a restore since. One without Last_Restore_Time can't tell, and counts as if. */
async function WatchRestoreTime(run: Procedure): Promise<() => Promise<boolean>> {
    const { client, options } = run;
    const reply = await run.ReadDeviceProperty(PROPERTY.LAST_RESTORE_TIME);
    const before = ReadFingerprint(reply);
    return async () => {
        if (before === null) return reply.kind !== 'timeout';
        const now = await client.ReadProperty(OBJECT_TYPE.DEVICE, options.deviceInstance, PROPERTY.LAST_RESTORE_TIME);
        return ![null, before].includes(ReadFingerprint(now));
    };
}

async function finish(
    run: Procedure,
    mode: DeviceMode,
    completionSeconds: number,
    hasRestored: () => Promise<boolean>,
    resendsLeft: number,
): Promise<void> {
    run.CheckCancelled();
    run.Info('end', 'Sending Reinitialize Device end restore.');
    const reply = await mode.Reinitialize('end restore');
    // One that still stores the files: an abort would throw them away.
    if (IsBusy(reply) && resendsLeft > 0) return finish(run, mode, completionSeconds, hasRestored, resendsLeft - 1);
    const isAcknowledged = reply.kind === 'simpleAck';
    if (isAcknowledged) mode.mayBeEntered = false;
    else if (reply.kind === 'timeout')
        run.Warn('end', "The device didn't acknowledge end restore. It may have restarted before it could answer.");
    else Stop("The device didn't accept end restore.", reply);

    // A device that never heard us gives the restore up after a while, and is idle then too.
    const isConfirmed = () => isAcknowledged || hasRestored();
    const waited = await mode.WaitForState('idle', completionSeconds, 'complete', isConfirmed).catch((stop: unknown) => {
        if (!(isAcknowledged && stop instanceof ProcedureStop)) throw stop;
    });
    if (!waited) {
        return run.Warn(
            'complete',
            'Stopped waiting for the device to report idle. The files were written and the device acknowledged end restore.',
        );
    }
    if (waited.end === 'late' && waited.isStillBusy && !isAcknowledged) {
        // Only now is it plain that the device hasn't heard us. An abort would throw away all that was written.
        if (resendsLeft > 0) return finish(run, mode, completionSeconds, hasRestored, resendsLeft - 1);
        Stop("The device didn't accept end restore.", reply);
    }
    mode.mayBeEntered = false;
    if (waited.end === 'failure')
        Stop("The device reported restore-failure after end restore. It didn't accept the configuration.");
    if (waited.end === 'unconfirmed') throw new Unconfirmed('It is idle, but its Last_Restore_Time shows no new restore.');
    // One that was cut off before it could hear us is as silent as one that takes long to restart.
    if (waited.end === 'late' && !isAcknowledged) {
        mode.NoteUnended();
        throw new Unconfirmed(
            `${waited.problem} It may still be restarting, or it has never heard the end and will give the restore up.`,
        );
    }
    if (waited.end === 'reached') run.Info('complete', 'The device finished the restore and is idle.');
    else
        run.Warn(
            'complete',
            `The files were written, but the device didn't report idle in time. It may be restarting. ${waited.problem}`,
        );
    AnnounceRestoredDevice(run);
}

/** Clause 19.1.3, with us as device A. */
export async function RunRestore(
    run: Procedure,
    { device, files }: BackupImage,
    options: { password: string; allowIdentityMismatch: boolean },
): Promise<{ status: 'succeeded' } | BackupRestoreFailure> {
    const mode = new DeviceMode(run, 'restore', options.password);
    const writers: FileWriter[] = [];
    try {
        CompareIdentity(run, device, await mode.CheckDevice(), options.allowIdentityMismatch);
        CheckRecordsFit(run, files);
        const preparationSeconds = (await run.ReadOptionalNumber(PROPERTY.RESTORE_PREPARATION_TIME)) ?? 0;
        const completionSeconds = (await run.ReadOptionalNumber(PROPERTY.RESTORE_COMPLETION_TIME)) ?? 0;
        const hasRestored = await WatchRestoreTime(run);
        await mode.Start(preparationSeconds);
        run.client.AskAfterReturn(() => mode.CheckAfterReturn());
        for (const [fileIndex, { fileInstance, objectName, content }] of files.entries()) {
            const writer = new FileWriter(run, { fileIndex, fileCount: files.length, fileInstance }, content);
            writers.push(writer);
            await writer.RestoreFile(objectName);
        }
        run.client.AskAfterReturn();
        await mode.CheckNotLeft();
        await finish(run, mode, completionSeconds, hasRestored, run.options.requestRetries);
        return { status: 'succeeded' };
    } catch (stop) {
        run.client.AskAfterReturn();
        const failure = await mode.Fail(stop);
        if (stop instanceof Unconfirmed || writers.every(({ harm }) => harm === 'none')) return failure;
        if (failure.status === 'cancelled') run.Warn('abort', PARTLY_WRITTEN);
        else failure.reason += ` ${PARTLY_WRITTEN}`;
        return failure;
    }
}
