import { BrokerNames as Names } from '../../../Common/BrokerNames';
import type { ActionTable } from '../../contracts';

/** A start is answered at once; the run tells its steps and its end in progress messages. A cancel stops the one run of its kind. */
export const procedureActions = {
    [Names.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE]: (task, { procedures }) => procedures.StartBackupRestore(task),
    [Names.EVENT_BACNET_CLIENT_CANCEL_BACKUP_RESTORE_PROCEDURE]: (_, { procedures }) => procedures.CancelBackupRestore(),
    [Names.EVENT_BACNET_CLIENT_START_FILE_DOWNLOAD]: (task, { procedures }) => procedures.StartFileDownload(task),
    [Names.EVENT_BACNET_CLIENT_CANCEL_FILE_DOWNLOAD]: (_, { procedures }) => procedures.CancelFileDownload(),
    [Names.EVENT_BACNET_CLIENT_START_FILE_UPLOAD]: (task, { procedures }) => procedures.StartFileUpload(task),
    [Names.EVENT_BACNET_CLIENT_CANCEL_FILE_UPLOAD]: (_, { procedures }) => procedures.CancelFileUpload(),
    [Names.EVENT_BACNET_CLIENT_START_SC_CERTIFICATE_PROCEDURE]: (task, { procedures }) =>
        procedures.StartScCertificateProcedure(task),
    [Names.EVENT_BACNET_CLIENT_PROVIDE_SC_CERTIFICATE_SIGNATURE]: (task, { procedures }) =>
        procedures.ProvideScCertificateSignature(task),
    [Names.EVENT_BACNET_CLIENT_CANCEL_SC_CERTIFICATE_PROCEDURE]: (task, { procedures }) =>
        procedures.CancelScCertificateProcedure(task),
} satisfies ActionTable;
