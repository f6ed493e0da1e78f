/*
 * Draws ready tasks from the queue, runs the handler for each and reports what came of it.
 * Answered and overtaken tasks are dropped before they reach a handler. The outcome goes to the
 * requester or procedure, to discovery if it failed, and to the COV subscriptions. A handler that
 * throws yields a failed outcome, so the rest of the pass goes on.
 */
import { Attempt } from '../../Common/Attempt';
import { loggerObj } from '../../Common/Host/Logger';
import { IsTaskAction } from '../../Common/TaskActions';
import { NOT_SENT, ON_ANOTHER_NETWORK, type SendOutcome, type Task } from '../../Common/Tasks';
import { messageOf, traceOf } from '../../Common/Unknown';
import { TimeStampOf } from '../contracts';
import { KeyForSending } from '../requests/BACnetHelpers';
import { TaskForLog } from '../requests/maskPassword';
import { IsBulkTask, IsChange, IsScanTask } from '../../Common/ActionClassification';
import { FailureOfUnsent, IsAnsweredLate } from '../scheduling/Attempts';
import type { Runtime } from './Runtime';

const logger = loggerObj.child({ label: 'DoActions' });

const TASKS_PER_PASS = 10;
const OUTDATED: SendOutcome = { ok: false, reason: NOT_SENT + ON_ANOTHER_NETWORK };
const OVERTAKEN: SendOutcome = { ok: false, reason: 'Not sent: it would have undone a later request.' };

function runAction(task: Task, runtime: Runtime): SendOutcome {
    const { action, parameters } = task;
    try {
        // The key is rewritten in the task itself, so the log, the handler and later steps see the
        // form used for sending. If that throws, the task fails like any other.
        parameters.networkKey = KeyForSending(parameters.networkKey, runtime.helpers);
        logger.debug(() => `Task: ${TaskForLog(task)}`);
        const run = IsTaskAction(action) && runtime.actions[action];
        return run ? run(task, runtime) : { ok: false, reason: 'Unknown action' };
    } catch (error) {
        logger.error(
            `DoActions: action handler threw and was contained. action: ${action}, reference: ${parameters._meta?.reference ?? ''}, error: ${traceOf(error)}`,
        );
        // An error with an empty message still needs a reason: `String(new Error(''))` gives
        // `Error`.
        return { ok: false, reason: messageOf(error) || String(error) };
    }
}

function EmitCommandResult(task: Task, sent: SendOutcome, { messenger, clock, procedures }: Runtime): void {
    const { action, parameters } = task;
    const { ok, invokeId } = sent;
    // A failure that names no outcome counts as `notSent`.
    const { outcome, reason } = ok
        ? { outcome: 'sent' as const, reason: sent.reason }
        : FailureOfUnsent(task, sent.outcome ?? 'notSent', sent.reason);
    const { requestId, procedureReplyId, isContinuation } = parameters._meta ?? {};
    // A procedure is told even if the task has no `requestId`, so this must come before the
    // returns below. A continuation that was sent stays silent, and only its failure is reported.
    if (procedureReplyId && !ok) procedures.DeliverNotSent(procedureReplyId, reason);
    if (ok && isContinuation) return;
    if (!requestId) return;
    const isCheck = parameters.checkOnly ? { isCheck: true as const } : {};
    messenger.CommandResult({ requestId, ok, outcome, ...isCheck, invokeId, reason, action, timeStamp: TimeStampOf(clock) });
}

/** Whether a broadcast finds a way out of this computer is known a moment after it was sent. */
function tellOutcome(task: Task, sent: SendOutcome, runtime: Runtime): void {
    const tell = (outcome: SendOutcome) => EmitCommandResult(task, outcome, runtime);
    if (!sent.problem) return tell(sent);
    // A reason turns the result into a failure, and an empty one lets the original stand.
    // `DoActions` doesn't wait, so this result may come after those of later tasks.
    void sent.problem.then(reason => tell(reason ? { ok: false, reason } : sent));
}

/** One pass over the tasks that the queue releases. True: it was full, and more may be ready. */
export function DoActions(runtime: Runtime): boolean {
    for (let taken = 0; taken < TASKS_PER_PASS; taken++) {
        const task = runtime.messenger.BACnetQueuePop();
        if (!task) return false;
        // Skipped tasks count towards the ten as well, which bounds the pass even if nothing is
        // sent.
        if (IsAnsweredLate(task)) continue;
        if (runtime.messenger.resends.isOvertaken(task)) {
            EmitCommandResult(task, OVERTAKEN, runtime);
            continue;
        }
        // This has to precede the `IsOutdated` check below, since looking may reveal that the
        // session has changed.
        if (IsChange(task)) runtime.NoticeSleepOrMove();
        if (IsScanTask(task)) runtime.scanLog.noteScanTask();
        runtime.scanLog.run('tasks', IsBulkTask(task), () => {
            const outcome = runtime.messenger.IsOutdated(task) ? OUTDATED : runAction(task, runtime);
            tellOutcome(task, outcome, runtime);
            // No reply will come for a task that wasn't sent, so discovery has to learn here that
            // the read has ended.
            if (!outcome.ok) runtime.discovery.handleReadEnded(task, false);
            Attempt(
                () => runtime.covSubscriptions.RecordCovTaskOutcome(task, outcome),
                logger.error,
                'RecordCovTaskOutcome failed: ',
            );
        });
    }
    // Ten tasks were drawn, perhaps the last ones. The next pass then finds nothing and returns
    // false.
    return true;
}
