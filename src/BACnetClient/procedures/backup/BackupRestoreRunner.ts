/*
 * Checks the parameters of a backup or restore and prepares the run that carries it out. The
 * parameters that both modes share come first; then a backup has its save target checked, while a
 * restore has its whole file read and validated. What accept returns holds a run callback that
 * closes over the password and the path or image, so a restore works from memory once it runs. A
 * backup reaches the disk only after RunBackup has succeeded.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import { WriteFileAtomically } from '../../../Common/Host/WriteFileAtomically';
import { MAX_PASSWORD_CHARACTERS } from '../../../Common/Records/Procedures';
import { ToBooleanParameter } from '../../../Common/taskParameters';
import { messageOf } from '../../../Common/Unknown';
import { TimeStampOf } from '../../contracts';
import { CheckSaveTarget, ReadLocalFile } from '../LocalFiles';
import type { Procedure } from '../Procedure';
import { Stop } from '../Procedure';
import type { Ending, RunnerKind } from '../Runner';
import { CheckInstance, CheckNetworkKey, CheckPath, CheckSettings } from '../StartParameters';
import { RunBackup } from './Backup';
import { BackupImageText, ValidateBackupImage } from './BackupImage';
import { RunRestore } from './Restore';

/**
 * Limits the JSON text, not the content: base64 makes 4 characters of 3 octets, so 128 MiB of text
 * hold less than 96 MiB of configuration files.
 */
const MAX_BACKUP_FILE_BYTES = 128 * 1024 * 1024;

function readBackupFile(path: string): unknown {
    const octets = ReadLocalFile(path, MAX_BACKUP_FILE_BYTES, {
        failure: "Couldn't read the backup file.",
        tooLarge: () => `The backup file is larger than ${MAX_BACKUP_FILE_BYTES} bytes.`,
    });
    try {
        return JSON.parse(octets.toString());
    } catch {
        return Stop("The backup file isn't valid JSON.");
    }
}

/** An earlier backup of that name stays as it is until the new one is whole. */
async function backUp(procedure: Procedure, password: string, path: string): Promise<Ending> {
    const result = await RunBackup(procedure, password);
    // A failed backup passes on its own reason and abort details, and nothing is written to the
    // path.
    if (result.status !== 'succeeded') return result;
    try {
        WriteFileAtomically(path, BackupImageText(result.image, TimeStampOf(procedure.client.clock)));
        return { status: 'succeeded' };
    } catch (error) {
        const reason = `The device finished the backup normally, but it couldn't be saved to ${path}. ${messageOf(error)}`;
        return { status: 'failed', reason, abortSent: false };
    }
}

export const BackupRestoreRunner: RunnerKind = {
    logger: loggerObj.child({ label: 'BackupRestoreRunner' }),
    idPrefix: 'backup-restore',
    name: 'backup or restore',
    faulted: error => ({ reason: `The procedure stopped unexpectedly. ${error}`, abortSent: false }),
    accept(given) {
        const { mode } = given;
        if (mode !== 'backup' && mode !== 'restore') Stop('mode must be backup or restore.');
        const networkKey = CheckNetworkKey(given.networkKey, mode);
        const deviceInstance = CheckInstance(given.deviceInstance, 'device');
        const password = String(given.password ?? '');
        // Spreading counts code points, not UTF-16 units: an emoji such as a plain smiley counts
        // as 1 here, where length would say 2.
        if ([...password].length > MAX_PASSWORD_CHARACTERS)
            Stop(`The password can be at most ${MAX_PASSWORD_CHARACTERS} characters.`);
        const filePath = CheckPath(
            given.filePath,
            mode === 'backup' ? 'Choose where to save the backup.' : 'Choose the backup file to restore.',
        );
        // The password isn't among these fields; only the run callbacks carry it.
        const job = { networkKey, ...CheckSettings(given), fixed: { mode, deviceInstance, filePath } } as const;

        if (mode === 'backup') {
            CheckSaveTarget(filePath, 'backup');
            return { ...job, run: procedure => backUp(procedure, password, filePath) };
        }
        // Done before the job is returned, so a damaged file stops the restore before RunRestore
        // sends anything to the device.
        const image = ValidateBackupImage(readBackupFile(filePath));
        const allowIdentityMismatch = ToBooleanParameter(given.allowIdentityMismatch);
        return { ...job, run: procedure => RunRestore(procedure, image, { password, allowIdentityMismatch }) };
    },
};
