import { loggerObj } from '../../../Common/Host/Logger';
import type { Logger } from '../../../Common/Logger';
import { NETWORK_TYPE_IP, networkKeyDecoder } from '../../../Common/NetworkKey';
import { DescribeBroadcastDestination, NotABroadcastAddress } from '../../../Common/RequestEnvelope';
import type { SendOutcome, Task } from '../../../Common/Tasks';
import { rehearse } from '../../../Platform/BACnetStack';
import type { Sends } from '../../../Platform/BACnetStack';
import type { Action, ActionContext } from '../../contracts';
import { TaskForLog } from '../../requests/maskPassword';
import { FailTask, Refusal, Refuse, RefuseIf, RefuseUntaken } from './Refusal';
import type { StackTarget } from './stackTarget';
import { RecordConfirmedSend, TargetOf, TestToolUnavailableReason } from './stackTarget';
import { TaskFields } from './TaskFields';
import { OversizedRequestReason } from './unsegmentedRequest';

/**
 * The forms of an action. Most are a row for `ConfirmedAction` or `UnconfirmedAction`: the fields with their guards, the stack
 * call and the texts. Such a task with the flag "checkOnly" is refused as it would be, and else sends nothing. What sends several requests, or none, is a function for `DefineAction`.
 */

/** One task on its way through an action. */
export interface ActionRun {
    task: Task;
    context: ActionContext;
    fields: TaskFields;
    logger: Logger;
}

/** `name` labels the log lines and stands in the refusals. Whatever `carryOut` refuses becomes the failed outcome. */
export function DefineAction(name: string, carryOut: (run: ActionRun) => SendOutcome): Action {
    const logger = loggerObj.child({ label: name });
    return (task, context) => {
        logger.debug(() => `task: ${TaskForLog(task)}`);
        try {
            return carryOut({ task, context, logger, fields: new TaskFields(name, task.parameters ?? {}) });
        } catch (error) {
            if (error instanceof Refusal) return FailTask(logger, error, task);
            throw error;
        }
    };
}

/** True with the invoke id in the out buffer, the id itself or -1, or both in a record: the stack's sends have all three. */
export type ConfirmedAnswer = boolean | number | { success: boolean; invokeId: number };

/** Why a confirmed request can't go there: empty for one device's address. */
export function BroadcastReason(networkKey: string, { ipLink }: Pick<ActionContext, 'ipLink'>): string {
    const connection =
        networkKeyDecoder.GetNetworkType(networkKey) === NETWORK_TYPE_IP && networkKeyDecoder.GetConnectionString(networkKey);
    const [host = ''] = connection ? connection.split(':') : [];
    return DescribeBroadcastDestination(networkKey) || (ipLink?.IsBroadcastHost?.(host) ? NotABroadcastAddress(host) : '');
}

/** What was on its way while a network is left, or lost, is no fault of the stack's. */
function refuseWhileDisconnected({ parameters }: Task, { IsDisconnected }: ActionContext): void {
    if (IsDisconnected?.(parameters.networkKey)) Refuse('The Brindor is not connected to this network.', 'info');
}

/** Makes a confirmed send and records `task` for its reply. Undefined when the stack has refused. */
export function SendConfirmed(
    task: Task,
    context: ActionContext,
    send: (invokeId: Uint8Array) => ConfirmedAnswer,
): SendOutcome | undefined {
    RefuseIf(BroadcastReason(task.parameters.networkKey, context));
    refuseWhileDisconnected(task, context);
    const outBuffer = new Uint8Array(1);
    const answer = send(outBuffer);
    const invokeId = typeof answer === 'object' ? answer.invokeId : answer === true ? outBuffer[0] : answer;
    return typeof invokeId === 'number' && invokeId >= 0 ? RecordConfirmedSend(task, invokeId, context) : undefined;
}

interface Row<Values> {
    /** Reads the fields in the order in which they are to be refused. */
    read(fields: TaskFields, run: ActionRun): Values;
    /** Names the request when it doesn't fit one message; "The <name> request" by default. */
    oversized?: string;
    /** What the user is doing, for a send that only a test-tool build carries. */
    testTool?: string;
    /** When the stack refuses; "<name> failed." by default. */
    failure?: string | ((values: Values, run: ActionRun) => string);
    sent?(values: Values, run: ActionRun): void;
}

/** `send` is rehearsed first, to learn the size of the request: it must do nothing but call the `stack` that it is given. */
export interface ConfirmedRow<Values> extends Row<Values> {
    send(stack: Sends, values: Values, to: StackTarget, invokeId: Uint8Array): ConfirmedAnswer;
}

/** Network-layer and BVLL messages too. `send` is rehearsed as that of a confirmed row. */
export interface UnconfirmedRow<Values> extends Row<Values> {
    /** `broadcast` is the task's flag of that name. */
    send(stack: Sends, values: Values, to: StackTarget, broadcast: boolean): boolean;
}

function rowAction<Values>(
    name: string,
    row: Row<Values>,
    sendDry: (stack: Sends, values: Values, to: StackTarget) => unknown,
    sendForReal: (values: Values, to: StackTarget, run: ActionRun) => SendOutcome | undefined,
): Action {
    const { oversized = `The ${name.replace(/^Send/, '')} request`, testTool, failure = `${name} failed.` } = row;
    return DefineAction(name, run => {
        const { task, context, fields, logger } = run;
        const values = row.read(fields, run);
        const to = TargetOf(fields.given.networkKey, context);
        const { networkKey } = task.parameters;
        const apduBytes = rehearse(stack => sendDry(stack, values, to));
        if (apduBytes) RefuseIf(OversizedRequestReason(networkKey, apduBytes, oversized, context));
        if (testTool) RefuseIf(TestToolUnavailableReason(testTool, context));
        if (fields.flag('checkOnly')) return { ok: true };

        const outcome =
            sendForReal(values, to, run) ?? RefuseUntaken(typeof failure === 'string' ? failure : failure(values, run));
        const invokeId = outcome.invokeId === undefined ? '' : `sentInvokeId=${outcome.invokeId}, `;
        logger.debug(`${name} successful ${invokeId}networkKey=${networkKey}`);
        row.sent?.(values, run);
        return outcome;
    });
}

export function ConfirmedAction<const Values>(name: string, row: ConfirmedRow<Values>): Action {
    return rowAction(
        name,
        row,
        (stack, values, to) => row.send(stack, values, to, new Uint8Array(1)),
        (values, to, { task, context }) =>
            SendConfirmed(task, context, invokeId => row.send(context.stack, values, to, invokeId)),
    );
}

export function UnconfirmedAction<const Values>(name: string, row: UnconfirmedRow<Values>): Action {
    return rowAction(
        name,
        row,
        (stack, values, to) => row.send(stack, values, to, false),
        (values, to, { task, context, fields }) => {
            refuseWhileDisconnected(task, context);
            const broadcast = fields.flag('broadcast');
            if (!row.send(context.stack, values, to, broadcast)) return undefined;
            const isIpBroadcast = broadcast && networkKeyDecoder.GetNetworkType(task.parameters.networkKey) === NETWORK_TYPE_IP;
            return { ok: true, problem: isIpBroadcast ? context.ipLink?.BroadcastProblem?.() : undefined };
        },
    );
}

/** Changes something in our own stack and sends nothing. `change` answers whether the stack has done it. */
export function LocalAction(name: string, change: (run: ActionRun) => boolean): Action {
    return DefineAction(name, run => {
        if (!change(run)) Refuse(`${name} failed.`);
        run.logger.debug(`${name} successful`);
        return { ok: true };
    });
}
