import { computed, onScopeDispose, shallowReactive, watch } from 'vue';
import { IsChange } from '../../../../Common/ActionClassification';
import { networkKeyDecoder } from '../../../../Common/NetworkKey';
import { NetworkOf } from '../../../../Common/Networks';
import { PropertyResultsOf, type PropertyResult } from '../../../../Common/Packet';
import type { RunningProcedure } from '../../../../Common/ProcedureWords';
import type { ActivityLogMessage } from '../../../../Common/Records/Replies';
import type { TaskAction } from '../../../../Common/TaskActions';
import type { CommandResult, PropertyElement, TaskParameters } from '../../../../Common/Tasks';
import { PROPERTY } from '../../../../Enumerations/Identifiers';
import { useChannel } from '../../../../PageCommon/useChannel';
import { EventNames, MessageChannels } from '../../../bridge';
import { IsChecked, type CommandExpectation, type CommandForm } from '../../../Common/Commands';
import { IsWriteAction } from '../../../Common/Commands/WriteActions';
import {
    HearNothing,
    LoseRead,
    NewRequest,
    TakePriorityArray,
    TakeProcedure,
    TakeRead,
    TakeReply,
    TakeResult,
    TakeRow,
} from '../../../Common/Fates';
import { ElementIdentity, ElementOf, PropertyIdentity, StationOf } from '../../../Common/Values/Elements';
import { IsOpen, STATES, type RequestState } from '../../../Common/Wording/RequestStates';
import { useChangeToasts } from '../../../composables/useChangeToasts';
import { useRunningProcedures } from '../../../composables/useRunningProcedures';
import { useBrindorStore } from '../../../stores/Brindor';
import { IsPreparation } from '../Sending/EnlargeArray';
import { TargetKeyOf } from '../Sending/Target';
import { AnsweredByBbmd, AwaitsBbmdReply } from './BbmdReplies';
import type { CommandResultEntry } from './CommandResultEntry';
import { ToReadValue, ValuesShowing } from './ReadValues';
import { CollectsReplies, IsExpectedReply, MAX_REPLIES, REPLY_WINDOW_MS, ToReplyDetail, ToReplyRow } from './Replies';

const MAX_ENTRIES_PER_COMMAND = 10;
/** Those of changes that aren't done stay longer than the others, but no window can hold them all. */
const MAX_UNDONE_PER_COMMAND = 100;

export const GenerateRequestId = (): string => crypto.randomUUID();

/** Of one that the stack has not taken the client knows no more than that. */
function explained({ outcome, reason }: CommandResult, { networkKey }: TaskParameters): string | undefined {
    const network = NetworkOf(networkKeyDecoder.GetNetworkType(networkKey));
    if (!reason || outcome !== 'notTaken' || !network || network.name === useBrindorStore().activeTransport) return reason;
    return `${reason.replace(/\.?$/, '.')} The Brindor isn't connected to ${network.label}.`;
}

/** What follows from its answer, and who is told of it, goes by its card. */
const isAwaited = ({ fates }: CommandResultEntry) => fates.some(({ state }) => IsOpen(state));

/** The properties that a write of this value moves. */
const propertiesMoved = (element: PropertyElement) => [
    PropertyIdentity(element),
    ...(element.usePriority ? [PropertyIdentity({ ...element, propertyIdentifier: PROPERTY.PRIORITY_ARRAY })] : []),
];

/**
 * By these a later request for the same is known. What adds something is known by that, wherever it comes to stand, and a procedure by
 * what it does, whatever its file.
 */
function targetsOf({ action, payload, formParameters }: CommandResultEntry): string[] {
    const { networkKey, properties, _meta, ...request } = payload;
    const station = StationOf(networkKey);
    if (properties) return properties.map(value => `${station}/${ElementIdentity(value)}/${String(value.priority)}`);
    if (IsWriteAction(action) && !IsChecked(formParameters?.enlargeArray))
        return [`${station}/${ElementIdentity(request as unknown as PropertyElement)}`];
    const what = request.procedure ?? request.mode ?? { ...(formParameters ?? request), propertyArrayIndex: undefined };
    return [JSON.stringify([station, action, what])];
}

/** What is known of an entry besides what its card shows. */
interface Track {
    /** The order in which the requests were sent: a write never overtakes an earlier one to its station. */
    place: number;
    station: string | false;
    /** The values that show what a write has left. */
    showing: Set<string>;
    targets: string[];
    /** The properties that a later write has moved, or may have. */
    moved: Set<string>;
    /** The targets at which a later request is done. */
    settled: Set<string>;
}

/** Follows every request of the commands window, by its id. Its scope outlives the window, for requests that go on. */
export function useCommandResults() {
    /** Newest first. */
    const entriesByCommand = shallowReactive(new Map<string, CommandResultEntry[]>());
    const tracks = new WeakMap<CommandResultEntry, Track>();
    let places = 0;

    /** Tasks that the client only checks have no card. */
    const checks = new Map<string, (result: CommandResult) => void>();

    const entries = computed(() => [...entriesByCommand.values()].flat());
    const allEntries = () => entries.value;
    const GetEntriesForCommand = (commandName: string) => entriesByCommand.get(commandName) ?? [];
    const FindEntry = (requestId: string) => allEntries().find(entry => entry.requestId === requestId);

    function RegisterSentRequest(
        commandName: string,
        requestId: string,
        action: TaskAction,
        payload: TaskParameters,
        formParameters?: CommandForm,
        expectation?: CommandExpectation,
        isPreparing = false,
    ): void {
        const before = FindEntry(requestId);
        const facts = {
            ...{ requestId, commandName, action, payload },
            ...(before && { sentAt: before.sentAt }),
            ...(before?.isOfFormerNetwork && { isOfFormerNetwork: true }),
            ...(formParameters && { formParameters, target: TargetKeyOf(formParameters, undefined) }),
            ...(expectation && { isTestStep: true }),
            ...(expectation?.kind && { expectation: { ...expectation } }),
            ...(CollectsReplies(action) && { replies: [] }),
            ...((CollectsReplies(action) || AwaitsBbmdReply(action)) && { isListening: true }),
        };
        const entry = shallowReactive(NewRequest(facts, isPreparing ? 'preparing' : 'sending'));
        tracks.set(entry, {
            place: ++places,
            station: StationOf(payload.networkKey),
            showing: IsWriteAction(action) ? ValuesShowing(payload) : new Set(),
            targets: targetsOf(entry),
            moved: new Set(),
            settled: new Set(),
        });
        // A write that others go before has its entry from the click on.
        const others = GetEntriesForCommand(commandName).filter(other => other.requestId !== requestId);
        let undone = 0;
        const stays = (each: CommandResultEntry) => isAwaited(each) || (isUndone(each) && undone++ < MAX_UNDONE_PER_COMMAND);
        entriesByCommand.set(
            commandName,
            [entry, ...others].filter((each, at) => at < MAX_ENTRIES_PER_COMMAND || stays(each)),
        );
    }

    /** A change that isn't done, or may not be, and that nobody has made good yet. */
    function isUndone(entry: CommandResultEntry): boolean {
        if (!IsChange(entry) || entry.isTestStep || entry.outcome === 'replaced' || IsPreparation(entry)) return false;
        const { targets, settled } = tracks.get(entry)!;
        return entry.fates.some(({ state }, at) => {
            const { isDone = true }: RequestState = STATES[state];
            return isDone !== true && !settled.has(targets[at]!);
        });
    }

    /** What is done, or may be, takes the place of what earlier requests have done there. A refusal changes nothing. */
    function takeOver(entry: CommandResultEntry): void {
        if (!IsChange(entry)) return;
        const { place, station, targets } = tracks.get(entry)!;
        const states = entry.fates.map(({ state }): RequestState => STATES[state]);
        const values = IsWriteAction(entry.action) ? (entry.payload.properties ?? []) : [];
        const moved = values.filter((_, at) => states[at]?.isDone).flatMap(propertiesMoved);
        const done = targets.filter((_, at) => states[at]?.isDone === true);
        for (const earlier of allEntries()) {
            const track = tracks.get(earlier)!;
            if (track.place >= place || track.station !== station) continue;
            for (const target of done) track.settled.add(target);
            for (const property of moved) track.moved.add(property);
            LoseRead(earlier, track.moved);
        }
    }

    /** Whoever has asked: the newest word counts. */
    function takeRead({ networkKey, payload, requestData }: ActivityLogMessage): void {
        const packet = payload.BACnetPacket;
        const writes = packet.ComplexAckPDU && allEntries().filter(entry => tracks.get(entry)!.showing.size > 0);
        if (!writes?.length) return;
        const station = StationOf(networkKey);
        const ofStation = writes.filter(entry => !entry.isOfFormerNetwork && tracks.get(entry)!.station === station);
        if (ofStation.length === 0) return;
        const askedAt = requestData?.timeStamp ?? '';
        const isPriorityArray = ({ property, arrayIndex }: PropertyResult) =>
            property === PROPERTY.PRIORITY_ARRAY && arrayIndex === undefined;
        // It tells of the value beside it, wherever that stands.
        const results = PropertyResultsOf(packet).toSorted((a, b) => Number(isPriorityArray(a)) - Number(isPriorityArray(b)));
        for (const result of results) {
            const element = ElementOf(result);
            for (const entry of ofStation) {
                const { showing, moved } = tracks.get(entry)!;
                if (showing.has(ElementIdentity(element)) && !moved.has(PropertyIdentity(element)))
                    TakeRead(entry, ToReadValue(result), askedAt);
                if (isPriorityArray(result) && result.value) TakePriorityArray(entry, element, result.value, askedAt);
            }
        }
    }

    useChangeToasts(() => allEntries().filter(entry => !IsPreparation(entry)));

    const listening = new Set<ReturnType<typeof setTimeout>>();

    function HandleCommandResult(result: CommandResult): void {
        const takeVerdict = checks.get(result.requestId);
        checks.delete(result.requestId);
        if (takeVerdict) return takeVerdict(result);
        const entry = FindEntry(result.requestId);
        if (!entry) return;
        TakeResult(entry, { ...result, reason: explained(result, entry.payload) });
        if (entry.isListening) listening.add(setTimeout(() => HearNothing(entry), REPLY_WINDOW_MS));
        takeOver(entry);
    }

    function HandleProcedure(message: RunningProcedure): void {
        const entry = FindEntry(message.requestId);
        if (!entry) return;
        TakeProcedure(entry, message);
        takeOver(entry);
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

    function HandleActivityLogMessage(message: ActivityLogMessage): void {
        if (message.direction !== 'inbound') return;
        takeRead(message);
        const asked = message.requestId && FindEntry(message.requestId);
        if (asked) {
            TakeReply(asked, ToReplyDetail(message, asked.payload), message.requestData?.parameters?.properties);
            return takeOver(asked);
        }

        const latest = allEntries().filter(
            ({ action, sentAt }) => AwaitsBbmdReply(action) && Date.now() - Date.parse(sentAt) <= REPLY_WINDOW_MS,
        );
        const { answered, unheard } = AnsweredByBbmd(latest, message);
        unheard.forEach(HearNothing);
        if (answered) return TakeReply(answered, ToReplyDetail(message, answered.payload));

        for (const entry of allEntries()) {
            const { replies, isListening } = entry;
            if (!replies || !isListening || replies.length >= MAX_REPLIES) continue;
            const row = IsExpectedReply(entry, message) && ToReplyRow(message);
            if (row) TakeRow(entry, row);
        }
    }

    const HasPending = () => allEntries().some(isAwaited);

    /** Those that others go before. */
    const GetWaiting = () => allEntries().filter(({ fates }) => fates[0]?.state === 'preparing');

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
    onScopeDispose(() => listening.forEach(clearTimeout));

    return {
        GenerateRequestId,
        RegisterSentRequest,
        HandleCommandResult,
        GetEntriesForCommand,
        FindEntry,
        HasPending,
        GetWaiting,
        LeaveNetwork,
        AwaitCheck,
        DropEntry,
    };
}

export type CommandResultsTracker = ReturnType<typeof useCommandResults>;
