/** Follows one backup or restore: the page's own, or one that was already running when the page was shown. */
import { computed, ref, shallowRef } from 'vue';
import type {
    AnyProgressMessage,
    FileProgress,
    ProcedureEvent,
    ProcedureProgressMessage,
    ProcedureStatus,
} from '../../../../Common/Records/Procedures';
import { TASK_PRIORITY } from '../../../../Common/TaskPriorities';
import type { CommandResult } from '../../../../Common/Tasks';
import { useChannel } from '../../../../PageCommon/useChannel';
import { SendBACnetAction } from '../../../BACnetActions/Senders';
import { EventNames, MessageChannels } from '../../../bridge';
import { useRequestsOnShow } from '../../../stores/RequestsOnShow';

export const MAX_LOG_ENTRIES = 500;

export type ProcedureRun = ReturnType<typeof useProcedureRun>;
type Outcome = Pick<ProcedureProgressMessage, 'done' | 'reason' | 'warnings' | 'abortSent' | 'abortReply'>;

/** Downloads and uploads report on the same channel. */
const isOurs = (message: AnyProgressMessage): message is ProcedureProgressMessage =>
    message.mode === 'backup' || message.mode === 'restore';

export function useProcedureRun({ onAdopt }: { onAdopt: (message: ProcedureProgressMessage) => void }) {
    const status = ref<'idle' | 'starting' | ProcedureStatus>('idle');
    /** Of the run that is shown, whatever the form has been switched to since. */
    const mode = ref<ProcedureProgressMessage['mode']>('backup');
    const deviceInstance = ref<number>();
    const log = shallowRef<{ id: number; level: ProcedureEvent['level']; message: string }[]>([]);
    const progress = shallowRef<FileProgress>();
    const outcome = shallowRef<Outcome>();
    const currentStep = ref('');
    const isBusy = computed(() => status.value === 'starting' || status.value === 'running');

    // What identifies the run on show. `procedureId` stays empty after Started until the first
    // message for the same request brings it; `lastSequence` is the highest number shown so far.
    let followed = { procedureId: '', requestId: '', networkKey: '', lastSequence: 0, cancelRequested: false };
    /** Live messages wait here while the kept ones are fetched. */
    let pendingLive: ProcedureProgressMessage[] | undefined = [];
    // Goes on counting when another run is followed, so an id isn't used twice even though the log
    // is emptied.
    let lastLogId = 0;

    function AddLog(level: ProcedureEvent['level'], message: string): void {
        // A new array each time, since a shallowRef doesn't notice a push. At 500 entries the next
        // one drops the oldest.
        log.value = [...log.value, { id: ++lastLogId, level, message }].slice(-MAX_LOG_ENTRIES);
    }

    function follow(run: Partial<typeof followed>): void {
        followed = { procedureId: '', requestId: '', networkKey: '', lastSequence: 0, cancelRequested: false, ...run };
        log.value = [];
        progress.value = outcome.value = undefined;
        currentStep.value = '';
    }

    function Started(run: { requestId: string; networkKey: string }, started: typeof mode.value, device: number): void {
        // Has to come before AddLog, because it empties the log.
        follow(run);
        mode.value = started;
        deviceInstance.value = device;
        status.value = 'starting';
        AddLog('info', `Starting a ${started} of device ${device}.`);
    }

    // `lastSequence` stays 0 here, so the adopted message itself still passes the check in
    // ShowProgress and is shown as the first.
    function Adopt(message: ProcedureProgressMessage): void {
        const { procedureId, requestId, networkKey } = message;
        follow({ procedureId, requestId, networkKey });
        mode.value = message.mode;
        deviceInstance.value = message.deviceInstance;
        status.value = 'running';
        onAdopt(message);
    }

    /** A finished run would pass for that of the device that is chosen next. */
    function PutAway(): void {
        if (isBusy.value) return;
        follow({});
        status.value = 'idle';
    }

    function SendCancel(): void {
        const _meta = { priority: TASK_PRIORITY.CANCEL, reference: 'BackupRestoreCancel' };
        const action = EventNames.EVENT_BACNET_CLIENT_CANCEL_BACKUP_RESTORE_PROCEDURE;
        if (!SendBACnetAction(action, { networkKey: followed.networkKey, _meta }, _meta.reference)) return;
        AddLog('warning', 'Cancelling. The Brindor stops waiting for the current request and ends the procedure on the device.');
    }

    function Cancel(): void {
        if (!isBusy.value || followed.cancelRequested) return;
        // Set even while starting. ShowProgress looks at it when the first running message arrives
        // and sends the cancel then.
        followed.cancelRequested = true;
        // Sent now, it could overtake the start, or end another run.
        if (status.value === 'starting') AddLog('warning', 'Cancelling as soon as the procedure starts.');
        else SendCancel();
    }

    function end(message: ProcedureProgressMessage): void {
        outcome.value = message;
        if (message.status === 'succeeded') {
            // Shows all files as done, for example index 3 of 3. Without any earlier progress it
            // stays undefined.
            progress.value &&= { ...progress.value, fileIndex: progress.value.fileCount, bytesDone: 0 };
            AddLog(
                'info',
                message.mode === 'backup'
                    ? `Saved the backup to ${message.filePath}.`
                    : "The device's configuration was restored.",
            );
        } else if (message.reason && message.reason !== log.value.at(-1)?.message) {
            // The reason is logged only if the last entry doesn't say the same already.
            AddLog(message.status === 'cancelled' ? 'warning' : 'error', message.reason);
        }
    }

    // Decides first whose message it is. While starting, a matching request id supplies the
    // procedure id; while idle, a running procedure is adopted. Whatever still has another
    // procedure id is dropped, and so is a sequence number that isn't higher than the last: after
    // 1 and 2, a second 2 is ignored.
    function ShowProgress(message: ProcedureProgressMessage): void {
        const wasStarting = status.value === 'starting';
        if (wasStarting && message.requestId === followed.requestId) followed.procedureId = message.procedureId;
        else if (status.value === 'idle' && message.status === 'running') Adopt(message);
        if (message.procedureId !== followed.procedureId || message.sequence <= followed.lastSequence) return;
        followed.lastSequence = message.sequence;
        status.value = message.status;
        // The event of a closing message isn't logged; `end` writes the closing line instead.
        if (message.status !== 'running') return end(message);
        if (wasStarting && followed.cancelRequested) SendCancel();
        if (!message.event) return;
        currentStep.value = message.event.step;
        // An event without progress leaves the last known progress standing.
        progress.value = message.event.progress ?? progress.value;
        AddLog(message.event.level, message.event.message);
    }

    function HandleProgress(message: AnyProgressMessage): void {
        if (!isOurs(message)) return;
        if (pendingLive) pendingLive.push(message);
        else ShowProgress(message);
    }

    function HandleCommandResult({ requestId, ok, reason = "The procedure didn't start." }: CommandResult): void {
        // A positive result changes nothing, as progress messages tell how the run goes. Without a
        // followed request there is nothing to compare with.
        if (ok || !followed.requestId || requestId !== followed.requestId) return;
        // With both ids empty, no later message of this request is taken for the run that has just
        // failed.
        followed.procedureId = followed.requestId = '';
        status.value = 'failed';
        outcome.value = { reason };
        AddLog('error', reason);
    }

    async function ReplayLatestProcedure(): Promise<void> {
        // If the kept messages can't be fetched, the page goes on with the live ones alone.
        const kept = await MessageChannels.invoke(EventNames.EVENT_BROKER_GET_PROCEDURE_PROGRESS).catch(() => []);
        const history = Array.isArray(kept) ? kept.filter(isOurs) : [];
        const last = history.at(-1);
        const held = pendingLive ?? [];
        // Cleared in the same turn in which the held messages are shown, so a live one can't slip
        // in between or be left waiting.
        pendingLive = undefined;
        // A run that ended while the page was away isn't shown.
        const shown =
            last?.status === 'running'
                ? [...history, ...held]
                : held.filter(
                      ({ procedureId, requestId }) => procedureId !== last?.procedureId || requestId === followed.requestId,
                  );
        // Kept messages go first and held ones after them, which lets the sequence check drop the
        // overlap. If the last kept procedure has ended, only held messages of other procedures,
        // or of a request started here meanwhile, are shown.
        shown.forEach(ShowProgress);
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, HandleProgress);
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, HandleCommandResult);
    // A request without an id gives undefined, which doesn't equal the empty id, so nothing
    // matches while no run is followed.
    useRequestsOnShow(({ _meta }) => _meta?.requestId === followed.requestId);
    // Comes after both channels are subscribed, so that no message is lost between the fetch and
    // the first live one.
    void ReplayLatestProcedure();

    return { status, mode, deviceInstance, log, progress, outcome, currentStep, isBusy, Started, PutAway, Cancel };
}
