import { watch } from 'vue';
import { TASK_ACTIONS, type TaskAction } from '../../../../Common/TaskActions';
import type { Task, TaskParameters } from '../../../../Common/Tasks';
import { messageOf } from '../../../../Common/Unknown';
import { NOT_TAKEN, SendBACnetAction, WithDefaultMeta } from '../../../BACnetActions/Senders';
import { logger } from '../../../bridge';
import { BuildGenericCommandPayload, PlainCopy, type CommandExpectation, type CommandForm } from '../../../Common/Commands';
import { RecordOutboundRequest } from '../../../stores/ActivityLog';
import { LocalDeviceInstances } from '../../../stores/Brindor';
import type { CommandResultEntry, ReplyDetail } from '../Results/CommandResultEntry';
import type { CommandResultsTracker } from '../Results/useCommandResults';
import { EnlargingFor, IndexBehind, SizeReadFor, SIZE_UNKNOWN } from './EnlargeArray';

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

export function CreateCommandSending(tracker: CommandResultsTracker) {
    function DispatchTaskToBroker(commandName: string, task: Task, form?: CommandForm, expectation?: CommandExpectation): string {
        const { action } = task;
        const requestId = tracker.GenerateRequestId();
        const { sent, isTaken } = PushTask(commandName, task, requestId);
        tracker.RegisterSentRequest(commandName, requestId, action, sent, form, expectation);
        if (isTaken) RecordRequestInActivityLog({ action, parameters: sent });
        else fail(requestId, action, NOT_TAKEN);
        return requestId;
    }

    const fail = (requestId: string, action: TaskAction, reason: string) =>
        tracker.HandleCommandResult({ requestId, ok: false, reason, action, timeStamp: new Date().toISOString() });

    /** A reply that comes after the request was given up leads to nothing: the device may have changed since. */
    function ask(commandName: string, task: Task, next: (reply: ReplyDetail, entry: CommandResultEntry) => void): void {
        const entry = tracker.FindEntry(DispatchTaskToBroker(commandName, task));
        watch(
            () => entry?.reply,
            reply => reply && entry && entry.status !== 'failed' && next(reply, entry),
            { once: true },
        );
    }

    /** Nothing on the device may change for a request that can't be sent in the end. */
    function check(commandName: string, task: Task, form: CommandForm, next: () => void): void {
        const requestId = tracker.GenerateRequestId();
        tracker.AwaitCheck(requestId, result => {
            if (result.ok) return next();
            tracker.RegisterSentRequest(commandName, requestId, task.action, task.parameters, form);
            tracker.HandleCommandResult(result);
        });
        const parameters = { ...task.parameters, checkOnly: true };
        if (!PushTask(commandName, { ...task, parameters }, requestId).isTaken) fail(requestId, task.action, NOT_TAKEN);
    }

    function addElement(commandName: string, task: Task, form: CommandForm): void {
        ask(commandName, SizeReadFor(task.parameters), size => {
            const propertyArrayIndex = IndexBehind(size);
            if (propertyArrayIndex === undefined) {
                const requestId = tracker.GenerateRequestId();
                tracker.RegisterSentRequest(commandName, requestId, task.action, task.parameters, form);
                return fail(requestId, task.action, SIZE_UNKNOWN);
            }
            const write = { ...task, parameters: { ...task.parameters, propertyArrayIndex } };
            const send = () => void DispatchTaskToBroker(commandName, write, { ...form, propertyArrayIndex });
            ask(commandName, EnlargingFor(write.parameters), ({ explanation }, entry) => {
                if (explanation) tracker.DropEntry(entry);
                send();
            });
        });
    }

    function SendForm(commandName: string, form: CommandForm): void {
        const copy = PlainCopy(form);
        const task = taskOf(commandName, copy);
        if (!task) return;
        if (copy.enlargeArray) check(commandName, task, copy, () => addElement(commandName, task, copy));
        else DispatchTaskToBroker(commandName, task, copy);
    }

    function SendTestStep({ commandName, action, payload, formParameters, expectation }: SendableStep): string {
        const task = (formParameters && taskOf(commandName, formParameters)) ?? { action, parameters: payload };
        return DispatchTaskToBroker(commandName, task, formParameters, expectation);
    }

    const SendAgainEntry = (entry: SendableStep): void => void SendTestStep({ ...entry, expectation: undefined });

    return { SendForm, SendAgainEntry, SendTestStep };
}
