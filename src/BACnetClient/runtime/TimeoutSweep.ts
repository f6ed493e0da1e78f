import { Attempt } from '../../Common/Attempt';
import { loggerObj } from '../../Common/Host/Logger';
import { networkKeyDecoder } from '../../Common/NetworkKey';
import type { TimeoutNotice } from '../../Common/Records/Replies';
import { ASLEEP, AWAY, IsBackgroundOrigin, NOT_SENT, type Task } from '../../Common/Tasks';
import { BACnetConstants, TimeStampOf } from '../contracts';
import { WithMaskedPassword } from '../requests/maskPassword';
import { IsSilence, IsUnsent, type ExpiredRequestEntry, type Hindrance } from '../requests/OpenRequest';
import { FailureOfUnsent, IsAnsweredLate, NextAttempt } from '../scheduling/Attempts';
import type { Runtime } from './Runtime';
import { VerdictOn } from './Verdict';

const logger = loggerObj.child({ label: 'BACnetLoops' });

const TIMEOUT_FALLBACK_SECONDS = BACnetConstants.CONFIRMED_REQUESTS_TIMEOUT_SECONDS;
const APDU_TIMEOUT_RELOAD_INTERVAL_MS = 5000;
/** Twice the time from one sweep to the next. */
const STANDSTILL_MS = 1000;
/** Why one has not left. */
const HINDRANCES: Record<Hindrance, string> = {
    noTurn: 'this station gets no token.',
    asleep: ASLEEP,
    away: AWAY,
    stopped: 'it was stopped while it waited for its turn on the bus.',
};

const timeoutText = (ageSeconds: number) => `Timed out waiting for a reply after ${ageSeconds.toFixed(1)}s.`;

type Sent = Pick<ExpiredRequestEntry, 'routerNetworkKey' | 'invokeId'>;
/** A request that is over, though it may never have left the queue. */
type Ended = Pick<ExpiredRequestEntry, 'requestData' | 'where' | 'expiredAt'> &
    Partial<Pick<ExpiredRequestEntry, 'invokeId' | 'ageSeconds'>>;

interface Failure {
    outcome: TimeoutNotice['outcome'];
    reason: string;
}

function failureOf({ requestData, where, ageSeconds = 0 }: Ended): Failure {
    if (IsUnsent(where)) return FailureOfUnsent(requestData, 'noTurn', NOT_SENT + HINDRANCES[where.hindrance]);
    if (where.at === 'router') return FailureOfUnsent(requestData, 'undelivered', where.rejection.sentence);
    return { outcome: 'unanswered', reason: timeoutText(ageSeconds) };
}

/** Where it isn't the device that kept silent. */
const explanationOf = ({ outcome, reason }: Failure) => (outcome === 'unanswered' ? undefined : reason);

/** Turns unanswered requests into resends or timeout notices. */
export class TimeoutSweep {
    private configured = { seconds: TIMEOUT_FALLBACK_SECONDS as number, readAt: -Infinity };
    private sweptAt: number;
    private hasWaited = false;

    constructor(private readonly runtime: Runtime) {
        this.sweptAt = runtime.clock.elapsed();
    }

    SweepTimedOutConfirmedRequests(): void {
        if (this.hasStoodStill()) return;
        const { inFlight, registry } = this.runtime;
        const timeout = this.GetConfiguredApduTimeoutSeconds();
        // Where no link can take it back, it is over all the same: nobody must wait for it for ever.
        const withdraw = (entry: Sent) =>
            Attempt(() => this.withdraw(entry), logger.error, 'Could not withdraw an expired request: ') ?? (() => true);
        // They are out of the table by now: each must reach its waiters, whatever becomes of the others.
        for (const entry of inFlight.removeOldEntries('', timeout)) {
            // A newer request may have taken the invoke id over.
            if (!inFlight.isOpen(entry.routerNetworkKey, entry.invokeId)) withdraw(entry);
            const failure = `Could not handle the expired confirmed request, invokeId=${entry.invokeId}: `;
            Attempt(() => this.HandleExpiredConfirmedRequest(entry), logger.error, failure);
        }
        inFlight.takeBack(!registry.getGap(), timeout, withdraw);
    }

    /** Tells of changes that were still waiting when they had to end, as of any that have waited in vain. */
    EndUnsent(tasks: readonly Task[], hindrance: Hindrance): void {
        const expiredAt = TimeStampOf(this.runtime.clock);
        const where = { at: 'link', hindrance } as const;
        for (const requestData of tasks) {
            if (!IsAnsweredLate(requestData)) this.end({ requestData, where, expiredAt });
        }
    }

    /** After a sleep, or on a machine that was busy: answers may have come in time that nobody has read yet. They get one more turn. */
    private hasStoodStill(): boolean {
        const now = this.runtime.clock.elapsed();
        const wasLate = now - this.sweptAt > STANDSTILL_MS;
        this.sweptAt = now;
        return (this.hasWaited = wasLate && !this.hasWaited);
    }

    /** A write that is reported as unanswered must not reach its device later. */
    private withdraw({ routerNetworkKey: key, invokeId }: Sent): (() => boolean) | undefined {
        const { registry } = this.runtime;
        const [network, address] = [networkKeyDecoder.GetDestinationNetwork(key), networkKeyDecoder.GetDestinationAddress(key)];
        const connectionString = networkKeyDecoder.GetConnectionString(key);
        const type = networkKeyDecoder.GetNetworkTypeEnumeration(key);
        if (type === false || !connectionString) return undefined;
        const station = { network, address: address || '' };
        return registry.getNetworkAdapterByType(type)?.Withdraw?.({ connectionString, station, invokeId });
    }

    /** Another process writes the settings, so the file is read again every few seconds. */
    private GetConfiguredApduTimeoutSeconds(): number {
        const { clock, settings } = this.runtime;
        if (clock.elapsed() - this.configured.readAt >= APDU_TIMEOUT_RELOAD_INTERVAL_MS) {
            settings.load();
            const seconds = Number(settings.settings.apduTimeout);
            this.configured = {
                seconds: Number.isFinite(seconds) && seconds > 0 ? seconds : TIMEOUT_FALLBACK_SECONDS,
                readAt: clock.elapsed(),
            };
        }
        return this.configured.seconds;
    }

    private HandleExpiredConfirmedRequest(entry: ExpiredRequestEntry): void {
        const { invokeId, requestData, where, ageSeconds } = entry;
        if (IsAnsweredLate(requestData)) return;
        if (IsSilence(where)) this.runtime.covSubscriptions.NoteUnanswered(requestData, ageSeconds);
        const notResent = `Could not resend the expired confirmed request, invokeId=${invokeId}; reporting it as timed out: `;
        if (Attempt(() => this.resend(entry), logger.error, notResent)) return;
        this.end(entry);
    }

    private end(entry: Ended): void {
        const { procedures, covSubscriptions, discovery } = this.runtime;
        const { invokeId, requestData, where } = entry;
        const notTold = `Could not tell a waiter that confirmed request invokeId=${invokeId} timed out: `;
        const failure = failureOf(entry);
        const tellProcedure = () => procedures.DeliverTimeout(requestData, failure.outcome, explanationOf(failure));
        Attempt(tellProcedure, logger.error, notTold);
        const recordCov = () =>
            IsUnsent(where)
                ? covSubscriptions.RecordCovTaskOutcome(requestData, { ok: false, reason: HINDRANCES[where.hindrance] })
                : covSubscriptions.RecordCovTimeout(requestData);
        Attempt(recordCov, logger.error, notTold);
        const isReplaced = where.at === 'device' && discovery.handleSilence(requestData) > 0;
        if (!isReplaced) this.EmitConfirmedRequestTimeoutNotification(entry, failure);
        discovery.handleReadEnded(requestData, false);
    }

    /** False when it is over. */
    private resend(entry: ExpiredRequestEntry): boolean {
        const { requestData: task, invokeId, ageSeconds, where } = entry;
        const { messenger } = this.runtime;
        const verdict = VerdictOn(entry, this.runtime);
        const which = `action=${task.action}, previousInvokeId=${invokeId}, ageSeconds=${ageSeconds.toFixed(1)}`;
        switch (verdict.is) {
            case 'going on':
                messenger.BACnetQueuePush(task);
                return true;
            case 'tried again': {
                const { retryCount } = verdict;
                logger.info(`Retrying confirmed request after timeout: ${which}, retriesRemaining=${retryCount}`);
                messenger.BACnetQueuePush(NextAttempt(task, retryCount, IsUnsent(where) ? undefined : timeoutText(ageSeconds)));
                return true;
            }
            case 'over':
                if (verdict.objection)
                    logger.info(`Not retrying confirmed request after timeout, since ${verdict.objection}: ${which}`);
                return false;
        }
    }

    private EmitConfirmedRequestTimeoutNotification(entry: Ended, failure: Failure): void {
        const { requestData, invokeId, ageSeconds, expiredAt, where } = entry;
        const { messenger } = this.runtime;
        const { networkKey, _meta } = requestData.parameters;
        const explanation = explanationOf(failure);
        // The link tells by itself that it has no turn: a poll that waits for one is no news.
        if (!IsUnsent(where) || !IsBackgroundOrigin(_meta?.origin))
            messenger.SendBACnetError({
                _synthetic: 'timeout',
                outcome: failure.outcome,
                _timeoutAgeSeconds: ageSeconds,
                _timeoutInvokeId: invokeId,
                ...(explanation && { explanation }),
                networkKey,
                requestData: WithMaskedPassword(requestData),
                timeStamp: expiredAt,
            });
        if (!_meta?.requestId) return;
        messenger.CommandResult({
            requestId: _meta.requestId,
            ok: false,
            ...failure,
            action: requestData.action,
            timeStamp: expiredAt,
        });
    }
}
