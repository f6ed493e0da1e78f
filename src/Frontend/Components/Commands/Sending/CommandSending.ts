import { watchEffect } from 'vue';
import { PropertyResultsOf } from '../../../../Common/Packet';
import { TASK_ACTIONS, type TaskAction } from '../../../../Common/TaskActions';
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import { isRecord, messageOf } from '../../../../Common/Unknown';
import { DropRequest, ForThisNetwork, NOT_TAKEN, SendBACnetAction, WithDefaultMeta } from '../../../BACnetActions/Senders';
import { logger } from '../../../bridge';
import {
    BuildGenericCommandPayload,
    FILLED_FROM,
    PlainCopy,
    type CommandExpectation,
    type CommandForm,
} from '../../../Common/Commands';
import { emitter } from '../../../Common/EventBus';
import { Join } from '../../../Common/Wording/Words';
import { RecordOutboundRequest } from '../../../stores/ActivityLog';
import { LocalDeviceInstances, NetworkSession } from '../../../stores/Brindor';
import { NotificationsInstance } from '../../../stores/Notifications';
import { IsRequestOnShow } from '../../../stores/RequestsOnShow';
import type { CommandResultEntry, ReplyDetail } from '../Results/CommandResultEntry';
import { RefreshShownValue } from '../Results/RefreshShownValue';
import { ObjectText } from '../Results/RequestText';
import type { CommandResultsTracker } from '../Results/useCommandResults';
import {
    EnlargingFor,
    IndexBehind,
    MAY_BE_ENLARGED,
    MAY_STAY_EMPTY,
    SizeReadFor,
    SIZE_UNANSWERED,
    SIZE_UNKNOWN,
    STAYS_EMPTY,
} from './EnlargeArray';
import { HeldLines } from './HeldValue';
import { HeldReadFor, IsSameTarget, NETWORK_LEFT, ObjectionTo, ObjectionToAgreed } from './ReplaceHeld';
import { SEND_LOCK_MS } from './useSendLock';

/** A request that went out before: the entry of a card, or the step of a test sequence. */
export interface SendableStep {
    commandName: string;
    action: TaskAction;
    payload: TaskParameters;
    formParameters?: CommandForm;
    expectation?: CommandExpectation;
}

export const BuildPayload = (commandName: string, form: CommandForm) =>
    BuildGenericCommandPayload(commandName, form, { localDeviceInstances: LocalDeviceInstances.value });

/** `sent`: the parameters as they went out. */
export function PushTask(commandName: string, { action, parameters }: Task, requestId: string) {
    const _meta = { ...parameters._meta, requestId };
    const sent = PlainCopy(WithDefaultMeta({ ...parameters, _meta }, commandName));
    return { sent, isTaken: SendBACnetAction(action, sent, commandName) };
}

/** The request is on its way by now: a fault here must not make it look unsent. */
function RecordRequestInActivityLog(task: Task): void {
    try {
        RecordOutboundRequest(task);
    } catch (error) {
        logger.warn(`Could not add the request to the Activity Log: ${messageOf(error)}`);
    }
}

/** Built at the moment of sending, since some pages read the clock. */
function taskOf(commandName: string, form: CommandForm): Task | undefined {
    const { canSend, eventNameConstant, parameters } = BuildPayload(commandName, form);
    const action = eventNameConstant && TASK_ACTIONS[eventNameConstant];
    return canSend && action ? { action, parameters: parameters as TaskParameters } : undefined;
}

/** What is kept of a request beside its task. Its id is known before it goes out: others may have to go first. */
interface Sent {
    requestId: string;
    form?: CommandForm;
    expectation?: CommandExpectation;
}

interface Answer {
    reply?: ReplyDetail;
    entry?: CommandResultEntry;
}

const STOPPED = 'Nothing was written: it was stopped before that.';

const valueIn = (reply: ReplyDetail | undefined) => reply && PropertyResultsOf(reply.decoded.BACnetPacket)[0]?.value;

/** A press that comes sooner was on its way before its user could see the answer. */
const isSeen = (reply: ReplyDetail | undefined) => !!reply && Date.now() - Date.parse(reply.receivedAt) > SEND_LOCK_MS;

/** The last place that is being added to each array: its size may not tell of it yet. */
const growing = new Map<string, number>();

export function CreateCommandSending(tracker: CommandResultsTracker) {
    /** Requests whose user has stopped them. What goes before one has an id of its own, and its reply must lead to no change. */
    const dropped = new Set<string>();

    function DispatchTaskToBroker(commandName: string, task: Task, { requestId, form, expectation }: Sent): void {
        const { action } = task;
        const { sent, isTaken } = PushTask(commandName, task, requestId);
        tracker.RegisterSentRequest(commandName, requestId, action, sent, form, expectation);
        if (isTaken) RecordRequestInActivityLog({ action, parameters: sent });
        else fail(requestId, action, NOT_TAKEN);
    }

    /** Its card shows from the click on, though requests that prepare it go first. */
    function announce(commandName: string, { action, parameters }: Task, { requestId, form, expectation }: Sent): void {
        tracker.RegisterSentRequest(commandName, requestId, action, parameters, form, expectation);
        Object.assign(tracker.FindEntry(requestId) ?? {}, { isPreparing: true });
    }

    const fail = (requestId: string, action: TaskAction, reason: string) =>
        tracker.HandleCommandResult({
            requestId,
            ok: false,
            outcome: 'notSent',
            reason,
            action,
            timeStamp: new Date().toISOString(),
        });

    /** No reply when the request has failed: one that comes later leads to nothing, since the device may have changed. */
    function ask(commandName: string, task: Task, sent: Sent = { requestId: tracker.GenerateRequestId() }): Promise<Answer> {
        DispatchTaskToBroker(commandName, task, sent);
        return answerTo(tracker.FindEntry(sent.requestId));
    }

    function answerTo(entry: CommandResultEntry | undefined): Promise<Answer> {
        return new Promise(resolve => {
            const stop = watchEffect(
                () => {
                    if (entry?.status !== 'failed' && !entry?.reply) return;
                    resolve({ entry, reply: entry.status === 'failed' ? undefined : entry.reply });
                    queueMicrotask(() => stop());
                },
                { flush: 'sync' },
            );
        });
    }

    /** Nothing on the device may change for a request that can't be sent in the end. */
    function check(commandName: string, task: Task, sent: Sent, next: () => void): void {
        const checkId = tracker.GenerateRequestId();
        tracker.AwaitCheck(checkId, result => {
            if (result.ok) return next();
            tracker.RegisterSentRequest(commandName, sent.requestId, task.action, task.parameters, sent.form, sent.expectation);
            tracker.HandleCommandResult({ ...result, requestId: sent.requestId });
        });
        const parameters = { ...task.parameters, checkOnly: true };
        if (!PushTask(commandName, { ...task, parameters }, checkId).isTaken) fail(checkId, task.action, NOT_TAKEN);
    }

    /** Nothing prepares it any more. */
    function end(commandName: string, task: Task, { requestId, form, expectation }: Sent, reason: string): void {
        tracker.RegisterSentRequest(commandName, requestId, task.action, task.parameters, form, expectation);
        fail(requestId, task.action, reason);
    }

    /** What its user sent by a click must not fail unseen: the window may have been left since, or its page be at the next request. */
    function giveUp(commandName: string, task: Task, sent: Sent, reason: string): void {
        const { requestId } = sent;
        end(commandName, task, sent, reason);
        const entry = tracker.FindEntry(requestId);
        NotificationsInstance.push(requestId, {
            type: 'warning',
            heading: `Not written: ${entry ? ObjectText(entry) : commandName}`,
            message: reason,
            isDismissable: true,
        });
        if (!IsRequestOnShow({ _meta: { requestId } }))
            emitter.emit('notifications:openDrawer', { filterType: 'all', highlightName: requestId });
    }

    async function addElement(commandName: string, task: Task, sent: Sent): Promise<void> {
        const readSize = async () => (await ask(commandName, SizeReadFor(task.parameters))).reply;

        const size = await readSize();
        if (dropped.has(sent.requestId)) return end(commandName, task, sent, STOPPED);
        // From here on it is brought to its end: the room that is made for it must not stay empty.
        const indexBehind = size && IndexBehind(size);
        if (indexBehind === undefined) return giveUp(commandName, task, sent, size ? SIZE_UNKNOWN : SIZE_UNANSWERED);
        const { networkKey, objectType, objectInstance } = task.parameters;
        const array = [networkKey, objectType, objectInstance].join('|');
        const propertyArrayIndex = Math.max(indexBehind, (growing.get(array) ?? 0) + 1);
        growing.set(array, propertyArrayIndex);
        const write = { ...task, parameters: { ...task.parameters, propertyArrayIndex } };
        const { reply, entry } = await ask(commandName, EnlargingFor(write.parameters));
        if (growing.get(array) === propertyArrayIndex) growing.delete(array);
        if (!reply) {
            const sizeNow = await readSize();
            if (!sizeNow || IndexBehind(sizeNow) !== propertyArrayIndex + 1)
                return giveUp(commandName, task, sent, MAY_BE_ENLARGED);
        }
        if (reply?.explanation && entry) tracker.DropEntry(entry);
        const written = await ask(commandName, write, { ...sent, form: { ...sent.form, propertyArrayIndex } });
        if (!written.entry || reply?.explanation) return;
        if (written.reply?.explanation) written.entry.reason = STAYS_EMPTY;
        else if (!written.reply) written.entry.reason = `${written.entry.reason ?? ''} ${MAY_STAY_EMPTY}`.trim();
    }

    /** What its user doesn't know of would be lost: the value may be another object's, or another client's by now. */
    async function replace(
        commandName: string,
        { action, parameters: asked }: Task,
        sent: Sent,
        { filledFrom, agreed }: { filledFrom?: CommandForm; agreed?: string[] },
    ): Promise<void> {
        const parameters = ForThisNetwork(asked);
        const task = { action, parameters };
        announce(commandName, task, sent);
        const { reply, entry } = await ask(commandName, HeldReadFor(parameters));
        if (parameters._meta?.sessionId !== NetworkSession.value) return giveUp(commandName, task, sent, NETWORK_LEFT);
        // After a sleep the page still shows what it was filled from: what was sent there since counts as that does.
        const counts = ({ requestId, isOfFormerNetwork }: CommandResultEntry) =>
            requestId !== sent.requestId && (filledFrom || !isOfFormerNetwork);
        const others = tracker
            .GetKnownEntries(commandName)
            .filter(other => counts(other) && IsSameTarget(other.payload, parameters));
        const held = valueIn(reply);
        const objection = agreed
            ? ObjectionToAgreed(commandName, sent.form ?? {}, held, agreed)
            : ObjectionTo(commandName, sent.form ?? {}, held, { filledFrom, others });
        if (held && entry) tracker.DropEntry(entry);
        if (!objection) {
            DispatchTaskToBroker(commandName, task, sent);
            Object.assign(tracker.FindEntry(sent.requestId) ?? {}, { seen: agreed });
            return noteTaken(sent.requestId);
        }
        const { reason, ...shown } = objection;
        giveUp(commandName, task, sent, held ? reason : Join([reason, reply?.explanation || entry?.reason], ' '));
        Object.assign(tracker.FindEntry(sent.requestId) ?? {}, shown);
        // The next "Edit" starts from what the object's page shows.
        if (held) RefreshShownValue({ action, payload: parameters, formParameters: sent.form });
    }

    /** A device may round or complete what it takes. Read at once, that is no change of somebody else's. */
    async function noteTaken(requestId: string): Promise<void> {
        const { reply, entry } = await answerTo(tracker.FindEntry(requestId));
        if (!entry || !reply || reply.explanation) return;
        const read = await ask(entry.commandName, HeldReadFor(entry.payload));
        if (read.entry) tracker.DropEntry(read.entry);
        entry.taken = HeldLines(entry.commandName, valueIn(read.reply));
    }

    function send(commandName: string, task: Task, sent: Sent): void {
        if (!sent.form?.enlargeArray) return DispatchTaskToBroker(commandName, task, sent);
        const marked = { ...task, parameters: ForThisNetwork(task.parameters) };
        announce(commandName, task, sent);
        check(commandName, marked, sent, () => void addElement(commandName, marked, sent));
    }

    function SendForm(commandName: string, form: CommandForm): void {
        const { [FILLED_FROM]: filledFrom, ...copy } = PlainCopy(form);
        const task = taskOf(commandName, copy);
        // On a slow device it waits longer than the button is locked: another press would add the same exception again.
        const isWaiting = tracker.GetEntriesForCommand(commandName).some(
            ({ isOfFormerNetwork, isPreparing, status, reply, formParameters }) =>
                !isOfFormerNetwork &&
                (isPreparing || (copy.enlargeArray && status !== 'failed' && !isSeen(reply))) &&
                // Its place in the array is known only once the device has told its size.
                JSON.stringify({ ...formParameters, propertyArrayIndex: copy.propertyArrayIndex }) === JSON.stringify(copy),
        );
        if (!task || isWaiting) return;
        const sent = { requestId: tracker.GenerateRequestId(), form: copy };
        // A further element replaces nothing.
        if (!isRecord(filledFrom) || copy.enlargeArray) return send(commandName, task, sent);
        const source = BuildPayload(commandName, filledFrom).parameters as TaskParameters;
        void replace(commandName, task, sent, IsSameTarget(source, task.parameters) ? { filledFrom } : {});
    }

    function SendTestStep({ commandName, action, payload, formParameters: form, expectation }: SendableStep): string {
        const requestId = tracker.GenerateRequestId();
        const task = (form && taskOf(commandName, form)) ?? { action, parameters: payload };
        send(commandName, task, { requestId, form, expectation });
        return requestId;
    }

    function Drop(requestId: string): void {
        dropped.add(requestId);
        DropRequest(requestId);
    }

    function SendAgainEntry({ changes, seen, ...entry }: SendableStep & Pick<CommandResultEntry, 'changes' | 'seen'>): void {
        const { commandName, formParameters: form } = entry;
        const task = changes && seen && form && taskOf(commandName, form);
        if (task) return void replace(commandName, task, { requestId: tracker.GenerateRequestId(), form }, { agreed: seen });
        const requestId = SendTestStep({ ...entry, expectation: undefined });
        if (changes) void noteTaken(requestId);
    }

    return { SendForm, SendAgainEntry, SendTestStep, Drop };
}
