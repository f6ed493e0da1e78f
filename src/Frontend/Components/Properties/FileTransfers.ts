/** Starts the download or upload of a File object, and follows it. The client does the reading and writing. */
import { computed, effectScope, onScopeDispose, reactive, shallowReactive } from 'vue';
import type { AnyProgressMessage, ProcedureStatus } from '../../../Common/Records/Procedures';
import { TASK_PRIORITY } from '../../../Common/TaskPriorities';
import type { CommandResult } from '../../../Common/Tasks';
import { OBJECT_TYPE } from '../../../Enumerations/Identifiers';
import { useChannel } from '../../../PageCommon/useChannel';
import { NOT_TAKEN, SendBACnetAction } from '../../BACnetActions/Senders';
import { EventNames, MessageChannels, NetworkKeyDecoder } from '../../bridge';
import { useRequestsOnShow } from '../../stores/RequestsOnShow';

const OBJECT_TYPE_FILE = OBJECT_TYPE.FILE;
export const PARTLY_WRITTEN = "The device's file may be partly written.";

const MODES = {
    download: {
        reference: 'FileDownload',
        start: EventNames.EVENT_BACNET_CLIENT_START_FILE_DOWNLOAD,
        cancel: EventNames.EVENT_BACNET_CLIENT_CANCEL_FILE_DOWNLOAD,
    },
    upload: {
        reference: 'FileUpload',
        start: EventNames.EVENT_BACNET_CLIENT_START_FILE_UPLOAD,
        cancel: EventNames.EVENT_BACNET_CLIENT_CANCEL_FILE_UPLOAD,
    },
} as const;

export type TransferMode = keyof typeof MODES;

export interface Transfer {
    /**
     * "starting" lasts from the press until the first accepted message, so the transfer counts as
     * busy before the client has said anything.
     */
    status: 'starting' | ProcedureStatus;
    /** Of its start, once that is sent. */
    requestId?: string;
    /**
     * Empty when the file dialog itself failed and no file was ever chosen.
     */
    filePath: string;
    bytesDone: number;
    bytesTotal: number | null;
    reason: string;
    warnings: string[];
    /** The device's file was emptied, or a write went out. */
    deviceChanged: boolean;
}

export const IsBusy = (transfer: Transfer | undefined): boolean =>
    transfer?.status === 'starting' || transfer?.status === 'running';

/**
 * Undefined for a total that is null or 0, which also avoids a division by zero. The cap matters
 * when a file grows while it is read: 450 of 400 octets would be 113%, and is shown as 100%.
 */
export const PercentOf = ({ bytesDone, bytesTotal }: Transfer): number | undefined =>
    bytesTotal ? Math.min(100, Math.round((100 * bytesDone) / bytesTotal)) : undefined;

/**
 * By mode and object. A transfer outlives its page, so that whoever comes back can still cancel it, or learn that it failed.
 * It is forgotten when the page that showed its end closes.
 */
const transfers = shallowReactive(new Map<string, Transfer>());

/**
 * Listens for the messages of one request and writes them into `transfer`. It returns `Finish`, so
 * that `Start` can end the transfer itself when nothing could be sent.
 */
function follow(transfer: Transfer, mode: TransferMode, requestId: string) {
    // Detached from the scope of the page: closing the page leaves it running, and `Finish` is
    // what stops it.
    const listening = effectScope(true);
    let lastSequence = 0;
    transfer.requestId = requestId;

    function Finish(status: ProcedureStatus, reason = ''): void {
        Object.assign(transfer, { status, reason });
        listening.stop();
    }

    function HandleProgress(message: AnyProgressMessage): void {
        // Drops what belongs to another transfer, and repeated or late messages. After sequence 2,
        // a message with sequence 1 or 2 changes nothing.
        if (message.mode !== mode || message.requestId !== requestId || message.sequence <= lastSequence) return;
        lastSequence = message.sequence;
        const progress = message.event?.progress;
        if (progress) Object.assign(transfer, { bytesDone: progress.bytesDone, bytesTotal: progress.bytesTotal });
        if (message.mode === 'upload') {
            // An upload may state its total outside the progress event; a message without one
            // keeps the total known so far. `deviceChanged` can only turn true, since a later
            // message without `done` doesn't undo a write.
            transfer.bytesTotal = message.bytesTotal ?? transfer.bytesTotal;
            transfer.deviceChanged ||= !!message.done;
        }
        // `bytesWritten` overrides the count of the progress event, so a download that reported
        // 400 can end with 401.
        transfer.bytesDone = message.bytesWritten ?? transfer.bytesDone;
        // Replaced, not gathered: a message without warnings clears the earlier ones.
        transfer.warnings = message.warnings ?? [];
        if (message.status === 'running') transfer.status = 'running';
        else Finish(message.status, message.reason);
    }

    function HandleCommandResult(result: CommandResult): void {
        // A good result changes nothing here, as the progress messages tell the rest. `||` also
        // replaces an empty reason by the general text.
        if (result.requestId === requestId && !result.ok) Finish('failed', result.reason || `The ${mode} didn't start.`);
    }

    listening.run(() => {
        useChannel(MessageChannels, EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, HandleProgress);
        useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, HandleCommandResult);
    });
    return Finish;
}

function fileOf(path: string) {
    const { objectType, objectInstance: fileInstance } = NetworkKeyDecoder.GetNetworkObject(path);
    const deviceInstance = NetworkKeyDecoder.GetDeviceInstance(path);
    const networkKey = NetworkKeyDecoder.GetDeviceNetworkKey(path);
    // The instances are compared with `false`, because 0 is a valid instance that a plain truth
    // test would reject.
    const isKnown = objectType === OBJECT_TYPE_FILE && fileInstance !== false && deviceInstance !== false && networkKey;
    return isKnown ? { networkKey, deviceInstance, fileInstance } : undefined;
}

/** `path` is fixed: a page is made anew for each object. `file` is undefined where it names no File of a device. */
export function useFileTransfer(mode: TransferMode, path: string) {
    const { reference, start, cancel } = MODES[mode];
    // The mode is part of the key, so a download and an upload of the same File are two entries
    // that don't disturb each other.
    const key = `${mode} ${path}`;
    const file = fileOf(path);
    const transfer = computed(() => transfers.get(key));
    let isChoosing = false;

    // The first check keeps two missing ids from counting as equal, before a transfer has been
    // given its id.
    useRequestsOnShow(({ _meta }) => !!_meta?.requestId && _meta.requestId === transfer.value?.requestId);
    // A busy transfer stays in the map for the next page of this object; one that has ended goes
    // with the page.
    onScopeDispose(() => IsBusy(transfer.value) || transfers.delete(key));

    // Replaces the earlier transfer of the same key, and its result with it. The map is shallow,
    // so the entry has to be reactive itself for its progress to be drawn.
    function begin(filePath: string): Transfer {
        const fresh = reactive<Transfer>({
            status: 'starting',
            filePath,
            bytesDone: 0,
            bytesTotal: null,
            reason: '',
            warnings: [],
            deviceChanged: false,
        });
        transfers.set(key, fresh);
        return fresh;
    }

    /** Answers the empty text when nothing was chosen, and for the second press of a double click. */
    async function choose(openDialog: () => Promise<string>, failure: string): Promise<string> {
        if (isChoosing) return '';
        isChoosing = true;
        try {
            // The `await` is needed: without it a rejection would pass by the `catch`, and
            // `isChoosing` would be reset while the dialog is still open.
            return await openDialog();
        } catch {
            // A dialog that fails becomes a failed transfer, so that the page reports it in the
            // same way as any other failure.
            Object.assign(begin(''), { status: 'failed', reason: failure });
            return '';
        } finally {
            isChoosing = false;
        }
    }

    function Start(filePath: string): void {
        if (!file || IsBusy(transfer.value)) return;
        // The part before the first dash is the mode. `slice(2)` cuts the "0." from the random
        // number's hexadecimal text.
        const requestId = `${mode}-${Date.now()}-${Math.random().toString(16).slice(2)}`;
        // Listening begins before the request is sent, so that not even a quick answer is missed.
        const Finish = follow(begin(filePath), mode, requestId);
        const parameters = { ...file, filePath, _meta: { reference, requestId } };
        if (!SendBACnetAction(start, parameters, reference)) Finish('failed', NOT_TAKEN);
    }

    // Leaves the transfer's status alone: it stays busy until the client reports how it ended. The
    // request names just the device, neither the file nor the request id.
    function Cancel(): void {
        if (!file) return;
        const _meta = { priority: TASK_PRIORITY.CANCEL, reference: `${reference}Cancel` };
        SendBACnetAction(cancel, { networkKey: file.networkKey, _meta }, _meta.reference);
    }

    return { file, transfer, choose, Start, Cancel };
}
