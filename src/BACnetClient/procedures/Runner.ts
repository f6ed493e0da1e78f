import { BrokerNames } from '../../Common/BrokerNames';
import type { Logger } from '../../Common/Logger';
import type { AnyProgressMessage, ProgressMessageBase } from '../../Common/Records/Procedures';
import type { SendOutcome, Task, TaskParameters } from '../../Common/Tasks';
import { messageOf, traceOf } from '../../Common/Unknown';
import { WaitAtMost } from '../../Common/WaitAtMost';
import { TimeStampOf } from '../contracts';
import { IsOnNetworks } from './OnNetworks';
import { Procedure, ProcedureStop } from './Procedure';
import type { ProcedureReplyWaiters } from './replies/ProcedureReplyWaiters';
import { StackProcedureClient } from './replies/StackProcedureClient';
import type { GetContext } from './SendNow';
import type { TransferSettings } from './StartParameters';

/** With the wait for the COV cancellations and the disconnect it stays within what the main process gives a closing client. */
const SHUTDOWN_WAIT_MS = 2000;

type Own<Message> = Message extends AnyProgressMessage ? Omit<Message, keyof ProgressMessageBase> : never;
export type Ending = Pick<ProgressMessageBase, 'status' | 'reason'> & Partial<Own<AnyProgressMessage>>;

/** A start task that has passed its checks. */
export interface Job extends TransferSettings {
    networkKey: string;
    /** In every message of the run. */
    fixed: Own<AnyProgressMessage> & Pick<ProgressMessageBase, 'deviceInstance' | 'filePath'>;
    run(procedure: Procedure, log: (line: string) => void): Promise<Ending>;
}

export interface RunnerKind {
    logger: Logger;
    idPrefix: string;
    /** Such as "file download". */
    name: string;
    /** The final message after a fault of ours. */
    faulted(error: string): Omit<Ending, 'status'>;
    /** Stops with the reason for a refusal. Sends nothing. */
    accept(parameters: TaskParameters): Job;
}

/** Runs one procedure of a kind at a time in the background, and tells the main window of each event and, once, of the end. */
export class Runner {
    private running?: { procedure: Procedure; done: Promise<void> };
    private started = 0;

    constructor(
        private readonly kind: RunnerKind,
        private readonly waiters: ProcedureReplyWaiters,
        private readonly context: GetContext,
    ) {}

    readonly IsRunning = (): boolean => this.running !== undefined;

    readonly Start = ({ parameters }: Task): SendOutcome => {
        if (this.running)
            return { ok: false, reason: `A ${this.kind.name} is already running. Cancel it or wait for it to finish.` };
        try {
            const requestId = parameters._meta?.requestId;
            this.launch(this.kind.accept(parameters), typeof requestId === 'string' ? requestId : '');
            return { ok: true };
        } catch (refusal) {
            if (refusal instanceof ProcedureStop) return { ok: false, reason: refusal.message };
            throw refusal;
        }
    };

    /** The run's final message follows later. */
    readonly Cancel = (): SendOutcome => {
        this.running?.procedure.Cancel();
        return this.running ? { ok: true } : { ok: false, reason: `No ${this.kind.name} is running.` };
    };

    /** Before the link goes: cancels a run on those networks, or on any, and gives it a moment to take leave of its device. */
    readonly End = async (networkNames?: string[], waitMs = SHUTDOWN_WAIT_MS): Promise<void> => {
        const { running } = this;
        if (!running || !IsOnNetworks(running.procedure.client.networkKey, networkNames)) return;
        running.procedure.client.Hurry();
        running.procedure.Cancel();
        await WaitAtMost(running.done, waitMs, undefined);
    };

    /** Cancels a run at once. Its device hears nothing of that: another may have its address by now. */
    readonly Abandon = (why: string): void => {
        this.running?.procedure.client.LeaveNetwork(why);
        this.running?.procedure.Cancel(why);
    };

    /** What hasn't ended by now won't reach its device any more. */
    readonly LeaveNetwork = (): void => this.running?.procedure.client.LeaveNetwork();

    private launch(job: Job, requestId: string): void {
        const { logger, idPrefix } = this.kind;
        const { messenger, clock } = this.context();
        const procedureId = `${idPrefix}-${++this.started}`;
        let sequence = 0;
        const log = (line: string) => logger.info(`${procedureId} ${line}`);
        const publish = (fields: Ending & Pick<ProgressMessageBase, 'event' | 'warnings'>) => {
            const message = {
                procedureId,
                requestId,
                sequence: ++sequence,
                networkKey: job.networkKey,
                ...job.fixed,
                ...fields,
                ...(fields.status !== 'succeeded' && procedure.done && { done: procedure.done }),
                timeStamp: TimeStampOf(clock),
            };
            messenger.Send(BrokerNames.EVENT_BROKER_PROCEDURE_PROGRESS, message as AnyProgressMessage);
        };

        const procedure = new Procedure(new StackProcedureClient(job.networkKey, job.apduTimeoutMs, this.waiters, this.context), {
            deviceInstance: job.fixed.deviceInstance,
            chunkBytes: job.chunkBytes,
            requestRetries: job.requestRetries,
            onEvent(event) {
                log(`${event.level} ${event.step}: ${event.message}`);
                publish({ status: 'running', event });
            },
        });
        const done = job
            .run(procedure, log)
            .then(
                ending => publish({ ...ending, warnings: procedure.warnings }),
                (error: unknown) => {
                    logger.error(`${procedureId} stopped unexpectedly: ${traceOf(error)}`);
                    publish({ ...this.kind.faulted(messageOf(error)), status: 'failed' });
                },
            )
            .finally(() => (this.running = undefined));
        this.running = { procedure, done };
    }
}
