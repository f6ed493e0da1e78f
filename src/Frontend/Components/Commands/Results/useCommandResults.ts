import { onScopeDispose, shallowReactive, watch } from 'vue';
import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { NetworkOf } from '../../../../Common/Networks';
import { PropertyResultsOf } from '../../../../Common/Packet';
import type { RunningProcedure } from '../../../../Common/ProcedureWords';
import type { ActivityLogMessage } from '../../../../Common/Records/Replies';
import type { TaskAction } from '../../../../Common/TaskActions';
import type { CommandResult, PropertyElement, TaskParameters } from '../../../../Common/Tasks';
import { useChannel } from '../../../../PageCommon/useChannel';
import { SendReadProperty } from '../../../BACnetActions/Senders';
import { EventNames, MessageChannels } from '../../../bridge';
import type { CommandExpectation, CommandForm } from '../../../Common/Commands';
import { IsWriteAction } from '../../../Common/Commands/WriteActions';
import { EndText, StepText } from '../../../Common/Wording/ProcedureTexts';
import { StateOf } from '../../../Common/Wording/RequestStates';
import { useChangeToasts } from '../../../composables/useChangeToasts';
import { useRunningProcedures } from '../../../composables/useRunningProcedures';
import { useBrindorStore } from '../../../stores/Brindor';
import { IsPreparation } from '../Sending/EnlargeArray';
import { TargetKeyOf } from '../Sending/Target';
import {
    BuildAutoReadParameters,
    ElementIdentity,
    ElementOf,
    IsSameStation,
    PropertiesShowing,
    PropertyIdentity,
    ToReadValue,
} from './AutoRead';
import { AnsweredByBbmd, AwaitsBbmdReply } from './BbmdReplies';
import type { CommandResultEntry } from './CommandResultEntry';
import { AttachReply, CollectsReplies, IsExpectedReply, MAX_REPLIES, REPLY_WINDOW_MS, ToReplyRow } from './Replies';
import { RefreshShownValue } from './RefreshShownValue';

const MAX_ENTRIES_PER_COMMAND = 10;
const AUTO_READ_DELAY_MS = 250;

export const GenerateRequestId = (): string => crypto.randomUUID();

/** Of one that the stack has not taken the client knows no more than that. */
function explained({ outcome, reason }: CommandResult, { networkKey }: TaskParameters): string | undefined {
    const network = NetworkOf(networkKeyDecoder.GetNetworkType(networkKey));
    if (!reason || outcome !== 'notTaken' || !network || network.name === useBrindorStore().activeTransport) return reason;
    return `${reason.replace(/\.?$/, '.')} The Brindor isn't connected to ${network.label}.`;
}

/** What follows from its answer, and who is told of it, goes by its card. */
const isAwaited = ({ status, invokeId, reply, procedure }: CommandResultEntry) =>
    status === 'pending' || procedure === 'running' || (status === 'ok' && invokeId !== undefined && !reply);

/** Follows every request of the commands window, by its id. Its scope outlives the window, for requests that go on. */
export function useCommandResults() {
    /** Newest first. */
    const entriesByCommand = shallowReactive(new Map<string, CommandResultEntry[]>());
    const readBacks = new Map<string, ReturnType<typeof setTimeout>>();

    /** The properties whose read-back is under way. It carries no request id: any read that goes out `since` the write shows it. */
    const awaited = new WeakMap<CommandResultEntry, { properties: Set<string>; since: number; until: number }>();

    /** Of each write the properties that a later one has set: what is read of them from now on shows that one. */
    const overwritten = new WeakMap<CommandResultEntry, Set<string>>();

    /** Tasks that the client only checks have no card. */
    const checks = new Map<string, (result: CommandResult) => void>();

    const allEntries = () => [...entriesByCommand.values()].flat();
    const GetEntriesForCommand = (commandName: string) => entriesByCommand.get(commandName) ?? [];
    const FindEntry = (requestId: string) => allEntries().find(entry => entry.requestId === requestId);

    function RegisterSentRequest(
        commandName: string,
        requestId: string,
        action: TaskAction,
        payload: TaskParameters,
        formParameters?: CommandForm,
        expectation?: CommandExpectation,
    ): void {
        const elements = payload.properties ?? [];
        const before = FindEntry(requestId);
        const entry = shallowReactive<CommandResultEntry>({
            requestId,
            commandName,
            action,
            payload,
            sentAt: before?.sentAt ?? new Date().toISOString(),
            status: 'pending',
            ...(before?.isOfFormerNetwork && { isOfFormerNetwork: true }),
            ...(formParameters && { formParameters, target: TargetKeyOf(formParameters, undefined) }),
            ...(expectation && { isTestStep: true }),
            ...(expectation?.kind && { expectation: { ...expectation } }),
            ...(elements.length > 1 && { elementReplies: elements.map(() => undefined) }),
            ...(CollectsReplies(action) && { replies: [] }),
            ...((CollectsReplies(action) || AwaitsBbmdReply(action)) && { listeningUntil: Date.now() + REPLY_WINDOW_MS }),
        });
        if (IsWriteAction(action)) noteOverwritten(entry);
        // A write that others go before has its entry from the click on.
        const others = GetEntriesForCommand(commandName).filter(other => other.requestId !== requestId);
        const entries = [entry, ...others].filter((each, at) => at < MAX_ENTRIES_PER_COMMAND || isAwaited(each));
        entriesByCommand.set(commandName, entries);
    }

    function noteOverwritten({ requestId, payload }: CommandResultEntry): void {
        for (const entry of allEntries()) {
            if (entry.requestId === requestId || !IsSameStation(payload.networkKey, entry.payload.networkKey)) continue;
            overwritten.set(entry, new Set([...(overwritten.get(entry) ?? []), ...PropertiesShowing(payload)]));
        }
    }

    const isOverwritten = (entry: CommandResultEntry, element: PropertyElement) =>
        overwritten.get(entry)?.has(PropertyIdentity(element)) ?? false;

    function scheduleReadBack(entry: CommandResultEntry): void {
        const { requestId, action, payload } = entry;
        const read = IsWriteAction(action) && BuildAutoReadParameters(payload);
        if (!read) return;
        clearTimeout(readBacks.get(requestId));
        const timer = setTimeout(() => {
            readBacks.delete(requestId);
            if (StateOf(entry).isDone === false) return; // it has left everything as it was
            const properties = read.properties?.filter(element => !isOverwritten(entry, element)) ?? [];
            if (properties.length === 0) return;
            entry.readBack = [];
            awaited.set(entry, {
                properties: new Set(properties.map(ElementIdentity)),
                since: Date.parse(entry.resolvedAt ?? ''),
                until: Date.now() + REPLY_WINDOW_MS,
            });
            SendReadProperty({ ...read, properties });
        }, AUTO_READ_DELAY_MS);
        readBacks.set(requestId, timer);
    }

    function awaitedFrom(networkKey: string | undefined, entry: CommandResultEntry): Set<string> | undefined {
        const wanted = awaited.get(entry);
        if (!wanted || Date.now() > wanted.until || !IsSameStation(networkKey, entry.payload.networkKey)) return undefined;
        return wanted.properties;
    }

    function takeReadBack(entry: CommandResultEntry, { networkKey, payload, requestData }: ActivityLogMessage): void {
        const wanted = awaitedFrom(networkKey, entry);
        if (!wanted || Date.parse(requestData?.timeStamp ?? '') < awaited.get(entry)!.since) return;
        for (const result of PropertyResultsOf(payload.BACnetPacket)) {
            const element = ElementOf(result);
            if (wanted.delete(ElementIdentity(element)) && !isOverwritten(entry, element))
                entry.readBack = [...(entry.readBack ?? []), ToReadValue(result)];
        }
    }

    useChangeToasts(() => allEntries().filter(entry => !IsPreparation(entry)));

    function HandleCommandResult(result: CommandResult): void {
        const { requestId, ok, outcome, invokeId, timeStamp } = result;
        const takeVerdict = checks.get(requestId);
        checks.delete(requestId);
        if (takeVerdict) return takeVerdict(result);
        const entry = FindEntry(requestId);
        if (!entry) return;
        if (ok) scheduleReadBack(entry);
        // The resend of one element doesn't undo the failure of another.
        if (ok && entry.elementReplies && entry.status === 'failed') return;
        // The first word of a procedure may come before the result of its start.
        if (ok && entry.procedure) return;
        const reason = explained(result, entry.payload);
        const status = ok ? 'ok' : 'failed';
        Object.assign(entry, { status, procedure: undefined, invokeId, outcome, reason, resolvedAt: timeStamp });
        // By now the device may say whether it has carried the write out.
        if (StateOf(entry).isDone === 'perhaps') scheduleReadBack(entry);
    }

    function HandleProcedure(message: RunningProcedure): void {
        const entry = FindEntry(message.requestId);
        if (!entry) return;
        const procedure = message.status === 'waiting-for-signature' ? 'running' : message.status;
        Object.assign(entry, {
            procedure,
            status: procedure === 'failed' || procedure === 'cancelled' ? 'failed' : 'ok',
            outcome: undefined,
            done: message.done,
            progress: ('event' in message && message.event?.progress) || entry.progress,
            step: StepText(message),
            reason: procedure === 'running' ? undefined : EndText(message),
            resolvedAt: message.timeStamp,
        });
    }

    /** A procedure goes on when its page is left, and has its card on the next visit too. */
    function takeUp(message: RunningProcedure): void {
        const { requestId, networkKey, timeStamp } = message;
        if (!requestId || FindEntry(requestId)) return;
        if ('procedure' in message) {
            const action = EventNames.EVENT_BACNET_CLIENT_START_SC_CERTIFICATE_PROCEDURE;
            RegisterSentRequest('RunSCCertificateProcedure', requestId, action, { networkKey, procedure: message.procedure });
        } else if (message.mode === 'backup' || message.mode === 'restore') {
            const { mode, filePath } = message;
            const action = EventNames.EVENT_BACNET_CLIENT_START_BACKUP_RESTORE_PROCEDURE;
            RegisterSentRequest('RunBackupRestore', requestId, action, { networkKey, mode, filePath });
        } else return;
        Object.assign(FindEntry(requestId)!, { sentAt: timeStamp });
        HandleProcedure(message);
    }
    watch(useRunningProcedures(), running => running.forEach(takeUp));

    /** The device has had the request after all, and may have carried it out since the value was read back. */
    function takeBackTimeout(entry: CommandResultEntry): void {
        if (entry.outcome !== 'unanswered' || entry.elementReplies?.includes(undefined)) return;
        Object.assign(entry, { status: 'ok', outcome: 'sent', reason: undefined, isLate: true });
        scheduleReadBack(entry);
    }

    function HandleActivityLogMessage(message: ActivityLogMessage): void {
        if (message.direction !== 'inbound') return;
        const asked = message.requestId && FindEntry(message.requestId);
        if (asked) {
            AttachReply(asked, message);
            takeBackTimeout(asked);
            if (message.payload.BACnetPacket.SimpleAckPDU) RefreshShownValue(asked);
            return;
        }

        const entries = allEntries();
        const latest = entries.filter(({ sentAt }) => Date.now() - Date.parse(sentAt) <= REPLY_WINDOW_MS);
        const { answered, unheard } = AnsweredByBbmd(latest, message);
        for (const entry of unheard) entry.listeningUntil = Date.now() - 1;
        if (answered) return AttachReply(answered, message);

        for (const entry of entries) {
            takeReadBack(entry, message);
            const { replies, listeningUntil = 0 } = entry;
            if (!replies || Date.now() > listeningUntil || replies.length >= MAX_REPLIES) continue;
            const row = IsExpectedReply(entry, message) && ToReplyRow(message);
            if (row && !replies.some(({ key }) => key === row.key)) entry.replies = [...replies, row];
        }
    }

    const HasPending = () => allEntries().some(isAwaited);

    const LeaveNetwork = () => allEntries().forEach(entry => (entry.isOfFormerNetwork = true));

    const AwaitCheck = (requestId: string, next: (result: CommandResult) => void) => void checks.set(requestId, next);

    function DropEntry({ commandName, requestId }: CommandResultEntry): void {
        const others = GetEntriesForCommand(commandName).filter(entry => entry.requestId !== requestId);
        entriesByCommand.set(commandName, others);
    }

    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_COMMAND_RESULT, HandleCommandResult);
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_ACTIVITY_LOG_MESSAGE, HandleActivityLogMessage);
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_PROCEDURE_PROGRESS, HandleProcedure);
    useChannel(MessageChannels, EventNames.EVENT_FRONTEND_SC_CERTIFICATE_PROGRESS, HandleProcedure);
    onScopeDispose(() => readBacks.forEach(clearTimeout));

    return {
        GenerateRequestId,
        RegisterSentRequest,
        HandleCommandResult,
        GetEntriesForCommand,
        FindEntry,
        HasPending,
        LeaveNetwork,
        AwaitCheck,
        DropEntry,
    };
}

export type CommandResultsTracker = ReturnType<typeof useCommandResults>;
