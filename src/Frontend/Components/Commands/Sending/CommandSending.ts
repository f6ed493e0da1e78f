import { watchEffect } from 'vue';
import { HasFailed } from '../../../../Common/Outcomes';
import { PropertyResultsOf } from '../../../../Common/Packet';
import { TASK_ACTIONS, type TaskAction } from '../../../../Common/TaskActions';
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import { isRecord, messageOf } from '../../../../Common/Unknown';
import { PROPERTY } from '../../../../Enumerations/Identifiers';
import { DropRequest, ForThisNetwork, NOT_TAKEN, SendBACnetAction, WithDefaultMeta } from '../../../BACnetActions/Senders';
import { logger } from '../../../bridge';
import {
    BuildGenericCommandPayload,
    FILLED_FROM,
    PlainCopy,
    type CommandExpectation,
    type CommandForm,
} from '../../../Common/Commands';
import { EndEarly, TellStep, type EarlyEnd } from '../../../Common/Fates';
import { SubjectsOf } from '../../../Common/Wording/RequestText';
import { Join } from '../../../Common/Wording/Words';
import { RecordOutboundRequest } from '../../../stores/ActivityLog';
import { LocalDeviceInstances, NetworkSession } from '../../../stores/Brindor';
import { NotificationsInstance } from '../../../stores/Notifications';
import type { CommandResultEntry, ReplyDetail } from '../Results/CommandResultEntry';
import { RefreshShownValue, ShownValue } from './RefreshShownValue';
import type { CommandResultsTracker } from '../Results/useCommandResults';
import { Accepted, CARRIED_OUT_MS } from './AcceptedLately';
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
import { HELD_FIELDS, HeldLines, IsSameValue, ValueLines, Without, type Lines } from './HeldValue';
import { HeldReadFor, IsSamePlace, NETWORK_LEFT, ObjectionTo, type Replacement } from './ReplaceHeld';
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

const marked = (task: Task): Task => ({ ...task, parameters: ForThisNetwork(task.parameters) });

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

const STILL_CHANGING = 'The device is still carrying out the change before.';
const STOPPED = 'Nothing was written: it was stopped before that.';

const questionIn = (parameters: TaskParameters) => JSON.stringify({ ...parameters, _meta: undefined });

const valueIn = (reply: ReplyDetail | undefined) => reply && PropertyResultsOf(reply.decoded.BACnetPacket)[0]?.value;

/** A press that comes sooner was on its way before its user could see the answer. */
const isSeen = (reply: ReplyDetail | undefined) => !!reply && Date.now() - Date.parse(reply.receivedAt) > SEND_LOCK_MS;

const changesDates = ({ action, parameters }: Task) =>
    /:Send(Add|Remove)ListElement$/.test(action) && Number(parameters.propertyIdentifier) === PROPERTY.DATE_LIST;

/** What a Calendar will hold once it has carried that out, if it hasn't yet. */
function datesAfter({ action, parameters }: Task, before: Lines): Lines {
    const named = ValueLines('SendWriteDateList', { entries: parameters.elements });
    return action === 'bacnetClient:SendAddListElement' ? [...before, ...Without(named, before)] : Without(before, named);
}

/** From one look at a device that may still be about to change to the next. */
const NEXT_LOOK_MS = 1000;

export function CreateCommandSending(tracker: CommandResultsTracker) {
    /** Requests whose user has stopped them. What goes before one has an id of its own, and its reply must lead to no change. */
    const dropped = new Set<string>();

    /** What the pages that replace a whole value have sent, the latest first. */
    const replacements: Replacement[] = [];

    const newlySent = (form?: CommandForm) => ({ requestId: tracker.GenerateRequestId(), form });

    function DispatchTaskToBroker(commandName: string, task: Task, { requestId, form, expectation }: Sent): void {
        const { action } = task;
        const { sent, isTaken } = PushTask(commandName, task, requestId);
        tracker.RegisterSentRequest(commandName, requestId, action, sent, form, expectation);
        if (isTaken) RecordRequestInActivityLog({ action, parameters: sent });
        else fail(requestId, action, NOT_TAKEN);
    }

    /** Its card shows from the click on, though requests that prepare it go first. */
    function announce(commandName: string, { action, parameters }: Task, { requestId, form, expectation }: Sent): void {
        tracker.RegisterSentRequest(commandName, requestId, action, parameters, form, expectation, true);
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
    async function ask(commandName: string, task: Task, sent: Sent = newlySent()): Promise<Answer> {
        DispatchTaskToBroker(commandName, task, sent);
        let answer = await answerTo(tracker.FindEntry(sent.requestId));
        // A later one that asks the same has taken its place in the queue, and is answered for both.
        while (answer.entry?.outcome === 'replaced') {
            tracker.DropEntry(answer.entry);
            const asked = questionIn(task.parameters);
            const later = tracker
                .GetEntriesForCommand(commandName)
                .find(({ payload, reply }) => !reply && questionIn(payload) === asked);
            if (!later) break;
            answer = await answerTo(later);
        }
        return answer;
    }

    /** The card of a request that was neither stopped nor replaced by a correction. */
    const wantedCard = ({ requestId }: Sent) => (dropped.has(requestId) ? undefined : tracker.FindEntry(requestId));

    /** Looks again while the device may still be about to carry out an earlier change, and this one is wanted. */
    async function lookBefore(
        commandName: string,
        look: Task,
        linesOf: (reply: ReplyDetail) => Lines | undefined,
        sent: Sent,
    ): Promise<Answer & { shown?: Lines }> {
        for (;;) {
            const answer = await ask(commandName, look);
            const shown = answer.reply && linesOf(answer.reply);
            const waiting = wantedCard(sent);
            if (!shown || !waiting || !Accepted.MayChange(look, shown)) return { ...answer, shown };
            TellStep(waiting, STILL_CHANGING);
            if (answer.entry) tracker.DropEntry(answer.entry);
            await new Promise(resolve => setTimeout(resolve, NEXT_LOOK_MS));
        }
    }

    function answerTo(entry: CommandResultEntry | undefined): Promise<Answer> {
        return new Promise(resolve => {
            const stop = watchEffect(
                () => {
                    if (!entry || !(HasFailed(entry) || entry.reply)) return;
                    resolve({ entry, reply: HasFailed(entry) ? undefined : entry.reply });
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

    /** A notice stays for those who have missed the toast. */
    function giveUp(commandName: string, task: Task, sent: Sent, how: EarlyEnd, detail = ''): void {
        const { requestId } = sent;
        end(commandName, task, sent, how.reason);
        const entry = tracker.FindEntry(requestId);
        if (entry) EndEarly(entry, how);
        NotificationsInstance.push(requestId, {
            type: 'warning',
            heading: `Not written: ${entry ? Join(SubjectsOf(entry)) : commandName}`,
            message: Join([how.reason, detail], ' '),
            isDismissable: true,
        });
    }

    /** Answers the size before and after it, as `Accepted` keeps them. */
    async function addElement(commandName: string, task: Task, sent: Sent, look: Task): Promise<Lines[] | undefined> {
        const sizeIn = (reply: ReplyDetail) => [String(IndexBehind(reply))];
        const { reply: size } = await lookBefore(commandName, look, sizeIn, sent);
        if (!wantedCard(sent)) return void end(commandName, task, sent, STOPPED);
        // From here on it is brought to its end: the room that is made for it must not stay empty.
        const propertyArrayIndex = size && IndexBehind(size);
        if (propertyArrayIndex === undefined)
            return void giveUp(commandName, task, sent, { reason: size ? SIZE_UNKNOWN : SIZE_UNANSWERED });
        const sizes = [[String(propertyArrayIndex)], [String(propertyArrayIndex + 1)]];
        const write = { ...task, parameters: { ...task.parameters, propertyArrayIndex } };
        const { reply, entry } = await ask(commandName, EnlargingFor(write.parameters));
        if (!reply) {
            const { reply: sizeNow } = await ask(commandName, look);
            if (!sizeNow || IndexBehind(sizeNow) !== propertyArrayIndex + 1) {
                giveUp(commandName, task, sent, { reason: MAY_BE_ENLARGED, state: 'partlyWritten' });
                return sizes;
            }
        }
        if (reply?.explanation && entry) tracker.DropEntry(entry);
        const written = await ask(commandName, write, { ...sent, form: { ...sent.form, propertyArrayIndex } });
        // Some keep the size to themselves, and grow by this write.
        if (reply?.explanation) return written.reply?.explanation ? undefined : sizes;
        if (!written.entry) return sizes;
        if (written.reply?.explanation) EndEarly(written.entry, { reason: STAYS_EMPTY, state: 'partlyWritten' });
        else if (!written.reply) EndEarly(written.entry, { reason: Join([written.entry.reason, MAY_STAY_EMPTY], ' ') });
        return sizes;
    }

    const cardOf = ({ requestId }: Replacement) => tracker.FindEntry(requestId);

    /** `isUnseen`: its user has agreed to replace what the device doesn't tell. */
    function replace(replacement: Replacement, isUnseen = false): void {
        const { commandName, task } = replacement;
        // It takes the place of earlier ones that still wait for their look, and that would undo it. Sent again, it is no later one.
        for (const other of replacements.slice(replacements.indexOf(replacement) + 1)) {
            const card = IsSamePlace(other, replacement) && cardOf(other);
            if (card && card.fates[0]?.state === 'preparing') tracker.DropEntry(card);
        }
        announce(commandName, task, replacement);
        const look = HeldReadFor(task.parameters);
        Accepted.InTurn(look, async () => {
            if (!cardOf(replacement)) return undefined;
            return isUnseen ? write(replacement, look) : writeUnlessMore(replacement, look);
        });
    }

    async function writeUnlessMore(replacement: Replacement, look: Task): Promise<Lines[] | undefined> {
        const { commandName, task, form } = replacement;
        const linesIn = (reply: ReplyDetail) => HeldLines(commandName, valueIn(reply));
        const { reply, entry, shown } = await lookBefore(commandName, look, linesIn, replacement);
        const held = valueIn(reply);
        if (held && entry) tracker.DropEntry(entry);
        if (!cardOf(replacement)) return undefined;
        if (task.parameters._meta?.sessionId !== NetworkSession.value)
            return void giveUp(commandName, task, replacement, { reason: NETWORK_LEFT });
        const earlier = replacements.slice(replacements.indexOf(replacement) + 1);
        const ofThisPage = earlier.filter(other => other.commandName === commandName);
        const objection = ObjectionTo(replacement, held, ofThisPage);
        if (!objection) return write(replacement, look, shown);
        const silence = held ? '' : reply?.explanation || entry?.reason;
        const { reason, seen } = objection;
        giveUp(commandName, task, replacement, { reason, changes: silence ? [silence] : objection.changes }, silence);
        replacement.seen = seen;
        // The next "Edit" starts from what the object's page shows.
        if (held) RefreshShownValue({ payload: task.parameters, formParameters: form });
        return undefined;
    }

    /** What a device shows once it has accepted a change. It may still be about to carry that out. */
    async function linesNow(commandName: string, look: Task): Promise<Lines | undefined> {
        const { reply, entry } = await ask(commandName, look);
        if (entry) tracker.DropEntry(entry);
        return HeldLines(commandName, valueIn(reply));
    }

    /** `before`: what the device showed before it. */
    async function write(replacement: Replacement, look: Task, before?: Lines): Promise<Lines[] | undefined> {
        const { commandName, requestId, task, written } = replacement;
        DispatchTaskToBroker(commandName, task, replacement);
        const { reply } = await answerTo(tracker.FindEntry(requestId));
        if (!reply || reply.explanation) return undefined;
        Object.assign(replacement, { taken: written, seen: undefined });
        const taken = (await linesNow(commandName, look)) ?? written;
        replacement.taken = taken;
        if (!before) return [written];
        // One that still shows what it did has rounded the change away, or carries it out later. Whoever puts it back after that is another.
        const noteCarriedOut = async () => {
            if (IsSameValue((await linesNow(commandName, look)) ?? written, written)) replacement.taken = written;
        };
        if (IsSameValue(taken, before)) setTimeout(() => void noteCarriedOut(), CARRIED_OUT_MS);
        return [before, written];
    }

    /** A Calendar's dates are also written as a whole, which must neither overtake one of these nor start from what was before it. */
    function changeDates(commandName: string, task: Task, sent: Sent): void {
        const { parameters } = task;
        const look = HeldReadFor(parameters);
        Accepted.InTurn(look, async () => {
            if (!wantedCard(sent)) return void end(commandName, task, sent, STOPPED);
            DispatchTaskToBroker(commandName, task, sent);
            const { reply } = await answerTo(tracker.FindEntry(sent.requestId));
            if (!reply || reply.explanation) return undefined;
            // What the object's page shows may be older than another client's change, but is better than nothing.
            const shown = () => HeldLines('SendWriteDateList', ShownValue({ payload: parameters, formParameters: sent.form }));
            const now = (await linesNow('SendWriteDateList', look)) ?? shown();
            return now && [now, datesAfter(task, Accepted.Awaited(look, now))];
        });
    }

    function send(commandName: string, task: Task, sent: Sent): void {
        const isDates = changesDates(task);
        if (!sent.form?.enlargeArray && !isDates) return DispatchTaskToBroker(commandName, task, sent);
        const forHere = marked(task);
        announce(commandName, task, sent);
        if (isDates) return changeDates(commandName, forHere, sent);
        const look = SizeReadFor(forHere.parameters);
        check(commandName, forHere, sent, () => Accepted.InTurn(look, () => addElement(commandName, forHere, sent, look)));
    }

    function SendForm(commandName: string, form: CommandForm): void {
        const { [FILLED_FROM]: filledFrom, ...copy } = PlainCopy(form);
        const task = taskOf(commandName, copy);
        // On a slow device it waits longer than the button is locked: another press would add the same exception again.
        const isWaiting = tracker.GetEntriesForCommand(commandName).some(
            entry =>
                !entry.isOfFormerNetwork &&
                !HasFailed(entry) &&
                !isSeen(entry.reply) &&
                // Its place in the array is known only once the device has told its size.
                JSON.stringify({ ...entry.formParameters, propertyArrayIndex: copy.propertyArrayIndex }) === JSON.stringify(copy),
        );
        if (!task || (copy.enlargeArray && isWaiting)) return;
        const sent = newlySent(copy);
        // A further element replaces nothing.
        if (!(commandName in HELD_FIELDS) || copy.enlargeArray) return send(commandName, task, sent);
        const filledWith = isRecord(filledFrom) ? ValueLines(commandName, filledFrom) : undefined;
        const written = ValueLines(commandName, copy);
        replacements.unshift({ ...sent, commandName, task: marked(task), written, filledWith });
        replace(replacements[0]!);
    }

    /** Of one press, however many requests it takes. */
    function SendTasks(commandName: string, tasks: readonly Task[]): boolean {
        const sentAt = new Date().toISOString();
        const entries = tasks.map(task => {
            const sent = newlySent();
            DispatchTaskToBroker(commandName, task, sent);
            return Object.assign(tracker.FindEntry(sent.requestId)!, { sentAt });
        });
        return !entries.some(HasFailed);
    }

    function resend(
        { commandName, action, payload, formParameters: form }: SendableStep,
        expectation?: CommandExpectation,
    ): string {
        const requestId = tracker.GenerateRequestId();
        const task = (form && taskOf(commandName, form)) ?? { action, parameters: payload };
        send(commandName, task, { requestId, form, expectation });
        return requestId;
    }

    const SendTestStep = (step: SendableStep): string => resend(step, step.expectation ?? { kind: '' });

    function Drop(requestId: string): void {
        dropped.add(requestId);
        DropRequest(requestId);
    }

    function SendAgainEntry({ changes, ...entry }: SendableStep & Pick<CommandResultEntry, 'requestId' | 'changes'>): void {
        const at = replacements.findIndex(({ requestId }) => requestId === entry.requestId);
        const before = replacements[at];
        if (!before) return void resend(entry);
        const again = { ...before, ...newlySent(before.form), taken: undefined };
        // The page may hold something else by now: this counts as sent when the first was.
        replacements.splice(at, 0, again);
        replace(again, changes && !before.seen);
    }

    return { SendForm, SendTasks, SendAgainEntry, SendTestStep, Drop };
}
