import { OBJECT_TYPE, PROPERTY } from '../../../Enumerations/Identifiers';
import { EncodedLength, FileWriter } from '../files/FileWriter';
import type { Procedure } from '../Procedure';
import { ProcedureStop, Stop } from '../Procedure';
import type { ConfirmedReply } from '../replies/ConfirmedReplies';
import { MayHaveActed, ReadFingerprint } from '../replies/ConfirmedReplies';
import type { BackupFile, BackupImage, DeviceIdentity } from './BackupImage';
import type { BackupRestoreFailure } from './DeviceMode';
import { DeviceMode } from './DeviceMode';

/** An AtomicWriteFile of one record without that record: header, file, the longest start, count, and the two tags around them. */
const RECORD_WRITE_OVERHEAD_BYTES = 18;

const PARTLY_WRITTEN = "The device's files may be partly written: restore again before you rely on it.";

/** The end is asked for so long while the device is busy, and one that says that it stores the files is waited for. */
const STORING_MS = 120_000;

/** All files were written, and nothing tells what the device has made of them. */
class Unconfirmed extends ProcedureStop {
    override readonly isVerdict = true;

    constructor(why: string) {
        super(
            `The restore was not confirmed by the device. All files were written, but it didn't acknowledge end restore. ${why} Check that it has the restored configuration before you rely on it. If it hasn't, restore again.`,
        );
    }
}

/** The name tells controllers of two buildings apart that have equal instances. */
const COMPARED = { name: 'objectName', model: 'modelName', firmware: 'firmwareRevision' } as const;

const nameOf = ({ deviceInstance, objectName }: DeviceIdentity) =>
    `device ${deviceInstance}${objectName ? ` (${objectName})` : ''}`;

/** One switch allows all that may differ: what is worst comes first, so that nobody is advised into it. */
function CompareIdentity(run: Procedure, saved: DeviceIdentity, device: DeviceIdentity, allowMismatch: boolean): void {
    const differs = (field: keyof DeviceIdentity) =>
        saved[field] !== null && device[field] !== null && saved[field] !== device[field];
    if (differs('vendorIdentifier')) {
        Stop(
            `The backup is from vendor ${saved.vendorIdentifier} but the device is from vendor ${device.vendorIdentifier}. Configuration files can't move between vendors.`,
        );
    }
    if (differs('deviceInstance')) {
        if (!allowMismatch) {
            Stop(
                `The backup is from ${nameOf(saved)}, and this is ${nameOf(device)}. Choose a backup of this device. Another device's can bring that device's instance, name and address with it.`,
            );
        }
        run.Warn('check', `The backup is from ${nameOf(saved)} and is being restored to ${nameOf(device)}.`);
    }
    const differences = Object.entries(COMPARED)
        .filter(([, field]) => differs(field))
        .map(
            ([name, field]) =>
                `${name} ${JSON.stringify(saved[field])} in the backup, ${JSON.stringify(device[field])} on the device`,
        );
    if (differences.length === 0) return;
    const message = `The backup doesn't match the device: ${differences.join('; ')}.`;
    const advice = differs('objectName')
        ? 'If it is another device, choose a backup of this one. If it was renamed, reset or replaced since, allow a different device to restore anyway.'
        : 'Allow a different model or firmware to restore anyway.';
    if (!allowMismatch) Stop(`${message} ${advice}`);
    run.Warn('check', message);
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

interface RestoreTime {
    /** Some devices have no Last_Restore_Time. */
    isKept: boolean;
    hasChanged(): Promise<boolean>;
}

async function WatchRestoreTime(run: Procedure): Promise<RestoreTime> {
    const { client, options } = run;
    const reply = await run.ReadDeviceProperty(PROPERTY.LAST_RESTORE_TIME);
    const before = ReadFingerprint(reply);
    return {
        isKept: before !== null || reply.kind === 'timeout',
        async hasChanged() {
            const now = await client.ReadProperty(OBJECT_TYPE.DEVICE, options.deviceInstance, PROPERTY.LAST_RESTORE_TIME);
            return before !== null && ![null, before].includes(ReadFingerprint(now));
        },
    };
}

/** Once an end may have reached the device nothing is aborted any more: that would throw away what it stores. */
async function finish(run: Procedure, mode: DeviceMode, completionSeconds: number, restoreTime: RestoreTime): Promise<void> {
    let [isAcknowledged, mayHaveGivenUp, resendsLeft] = [false, false, run.options.requestRetries];
    async function sendEnd(): Promise<ConfirmedReply> {
        run.Info('end', 'Sending Reinitialize Device end restore.');
        // After silence the wait below tells whether it has taken effect.
        const lookForEffect = () => Promise.resolve('unknown' as const);
        const reply = await run.Repeat(() => mode.Reinitialize('end restore'), { busyMs: STORING_MS, lookForEffect });
        isAcknowledged = reply.kind === 'simpleAck';
        return reply;
    }

    run.CheckCancelled();
    const reply = await sendEnd();
    if (!isAcknowledged && !MayHaveActed(reply)) Stop("The device didn't accept end restore.", reply);
    mode.mayBeEntered = false;
    // It may have restarted with the network, before it heard us.
    run.client.AskAfterReturn(async () => void (mayHaveGivenUp = true));

    const waiting = mode.WaitForState('idle', completionSeconds, 'complete', {
        isDue: !isAcknowledged,
        // A device that never heard us gives the restore up after a while, and is idle then too.
        isConfirmed: () => isAcknowledged || (restoreTime.isKept ? restoreTime.hasChanged() : !mayHaveGivenUp),
        busyMs: STORING_MS,
        async onInMode() {
            if (isAcknowledged) return;
            mayHaveGivenUp = true;
            // One that refuses it now has heard an earlier one.
            if (resendsLeft > 0) resendsLeft = MayHaveActed(await sendEnd()) ? resendsLeft - 1 : 0;
        },
    });
    const waited = await waiting.catch((cancel: unknown) => {
        if (cancel instanceof ProcedureStop) return { end: 'cancelled', problem: cancel.message } as const;
        throw cancel;
    });
    if (waited.end === 'failure')
        Stop("The device reported restore-failure after end restore. It didn't accept the configuration.");
    if (waited.end === 'reached') {
        if (!isAcknowledged)
            run.Warn('end', "The device didn't acknowledge end restore. It may have restarted before it could answer.");
        run.Info('complete', 'The device finished the restore and is idle.');
        mode.NoteLeft();
    } else if (waited.end === 'unconfirmed') {
        mode.NoteLeft();
        throw new Unconfirmed(
            restoreTime.isKept
                ? 'It is idle, but its Last_Restore_Time shows no new restore.'
                : 'It is idle, but may have given the restore up before it heard the end.',
        );
    } else if (!isAcknowledged) {
        mode.NoteUnended();
        // One that was cut off before it could hear us is as silent as one that takes long to restart.
        const doing = waited.end === 'late' && !waited.isStillInMode ? 'restarting' : 'storing the files';
        throw new Unconfirmed(
            `${waited.problem} It may still be ${doing}, or it has never heard the end and will give the restore up.`,
        );
    } else if (waited.end === 'cancelled') {
        return run.Warn(
            'complete',
            'Stopped waiting for the device to report idle. The files were written and the device acknowledged end restore.',
        );
    } else {
        run.Warn(
            'complete',
            `The files were written, but the device didn't report idle in time. It may be restarting. ${waited.problem}`,
        );
    }
    AnnounceRestoredDevice(run);
}

/** Clause 19.1.3, with us as device A. */
export async function RunRestore(
    run: Procedure,
    { device, files }: BackupImage,
    options: { password: string; allowIdentityMismatch: boolean },
): Promise<{ status: 'succeeded' } | BackupRestoreFailure> {
    const mode = new DeviceMode(run, 'restore', options.password);
    try {
        CompareIdentity(run, device, await mode.CheckDevice(), options.allowIdentityMismatch);
        CheckRecordsFit(run, files);
        const preparationSeconds = (await run.ReadOptionalNumber(PROPERTY.RESTORE_PREPARATION_TIME)) ?? 0;
        const completionSeconds = (await run.ReadOptionalNumber(PROPERTY.RESTORE_COMPLETION_TIME)) ?? 0;
        const restoreTime = await WatchRestoreTime(run);
        await mode.Start(preparationSeconds);
        run.client.AskAfterReturn(() => mode.CheckAfterReturn());
        for (const [fileIndex, { fileInstance, objectName, content }] of files.entries()) {
            const writer = new FileWriter(run, { fileIndex, fileCount: files.length, fileInstance }, content);
            await writer.RestoreFile(objectName);
        }
        await mode.CheckNotLeft();
        await finish(run, mode, completionSeconds, restoreTime);
        return { status: 'succeeded' };
    } catch (stop) {
        run.client.AskAfterReturn();
        const failure = await mode.Fail(stop);
        if (stop instanceof Unconfirmed) run.done = 'perhaps';
        // What is left on the device comes first: a line may be too short for the rest.
        else if (run.done) failure.reason = `${PARTLY_WRITTEN} ${failure.reason}`;
        return failure;
    }
}
