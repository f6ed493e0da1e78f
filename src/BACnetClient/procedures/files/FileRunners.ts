/*
 * Turns the parameters of a requested file download or upload into a job that can be run.
 * Accepting checks the parameters and the local side first, the save target or the file to send,
 * so that a mistake there shows before the device is asked for anything. The job's run function
 * then leaves the exchange with the device to the transfer functions and adds the local step and
 * the log lines.
 */
import { loggerObj } from '../../../Common/Host/Logger';
import { WriteFileAtomically } from '../../../Common/Host/WriteFileAtomically';
import { MAX_UPLOAD_BYTES } from '../../../Common/Records/Procedures';
import type { TaskParameters } from '../../../Common/Tasks';
import { messageOf } from '../../../Common/Unknown';
import { CheckSaveTarget, ReadLocalFile } from '../LocalFiles';
import type { RunnerKind } from '../Runner';
import { CheckInstance, CheckNetworkKey, CheckPath, CheckSettings } from '../StartParameters';
import { RunFileDownload, RunFileUpload } from './FileTransfers';

/**
 * Keeps what names the file apart from the rest: the runners show "which" among the job's fixed
 * facts and spread the remainder into the job itself.
 */
const checkTransfer = (given: TaskParameters, purpose: string, noPath: string) => ({
    networkKey: CheckNetworkKey(given.networkKey, purpose),
    which: {
        deviceInstance: CheckInstance(given.deviceInstance, 'device'),
        fileInstance: CheckInstance(given.fileInstance, 'File object'),
        filePath: CheckPath(given.filePath, noPath),
    },
    ...CheckSettings(given),
});

/** The target is written only when every octet has been read. */
export const FileDownloadRunner: RunnerKind = {
    logger: loggerObj.child({ label: 'FileDownloadRunner' }),
    idPrefix: 'file-download',
    name: 'file download',
    faulted: error => ({ reason: `The download stopped unexpectedly. ${error}` }),
    accept(given) {
        const { which, ...job } = checkTransfer(given, 'download from', 'Choose where to save the file.');
        const { fileInstance, filePath } = which;
        CheckSaveTarget(filePath, 'file');
        return {
            ...job,
            fixed: { mode: 'download', ...which },
            async run(procedure, log) {
                const result = await RunFileDownload(procedure, fileInstance);
                // A failure is passed on as it came, and the local file isn't touched.
                if (result.status !== 'succeeded') return result;
                // Reading has succeeded by now, so an error in saving gets a reason of its own
                // that tells the user which half failed.
                try {
                    WriteFileAtomically(filePath, result.content);
                } catch (error) {
                    return {
                        status: 'failed',
                        reason: `File ${fileInstance} was read, but it couldn't be saved to ${filePath}. ${messageOf(error)}`,
                    };
                }
                log(`saved ${result.content.length} octets of File ${fileInstance} to ${filePath}`);
                return { status: 'succeeded', bytesWritten: result.content.length };
            },
        };
    },
};

/** Sends the local file as it was at the start. */
export const FileUploadRunner: RunnerKind = {
    logger: loggerObj.child({ label: 'FileUploadRunner' }),
    idPrefix: 'file-upload',
    name: 'file upload',
    faulted: error => ({ reason: `The upload stopped unexpectedly. ${error}` }),
    accept(given) {
        const { which, ...job } = checkTransfer(given, 'upload to', 'Choose the file to upload.');
        const { deviceInstance, fileInstance, filePath } = which;
        // Read whole into memory when the job is accepted, so later changes to the file don't
        // reach the upload, and its length is known for the progress from the beginning.
        const data = ReadLocalFile(filePath, MAX_UPLOAD_BYTES, {
            failure: `The file ${filePath} can't be read.`,
            tooLarge: size => `${filePath} is ${size} octets; at most ${MAX_UPLOAD_BYTES} can be uploaded.`,
        });
        const target = `File ${fileInstance} of device ${deviceInstance}`;
        return {
            ...job,
            fixed: { mode: 'upload', ...which, bytesTotal: data.length },
            async run(procedure, log) {
                log(`uploading ${filePath} (${data.length} octets) to ${target}`);
                const result = await RunFileUpload(procedure, fileInstance, data);
                // A failure isn't logged here; its reason goes back in the result.
                if (result.status === 'succeeded') log(`wrote ${result.bytesWritten} octets from ${filePath} to ${target}`);
                return result;
            },
        };
    },
};
