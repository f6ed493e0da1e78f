import { GetActionClassification, IsChange } from '../../../Common/ActionClassification';
import { IsUnsent } from '../../../Common/Outcomes';
import type { RunningProcedure } from '../../../Common/ProcedureWords';
import { BuildWritePropertyMultipleFailureBreakdown, ExtractFirstFailedWriteAttempt } from '../../../Common/WriteFailures';
import type { CommandResultEntry, ReplyDetail } from '../../Components/Commands/Results/CommandResultEntry';
import { IsWriteAction } from '../Commands/WriteActions';

export interface RequestState {
    label: string;
    tone?: 'success' | 'warning' | 'danger';
    /** Whether what was asked for is done. Absent while it is under way, and where its user has ended it. */
    isDone?: boolean | 'perhaps' | 'partly';
}

/** What can be said of a request. Only where `isDone` is false is it certain that nothing has changed on the device. */
export const STATES = {
    sending: { label: 'Sending…' },
    awaited: { label: 'Waiting for the reply…' },
    running: { label: 'Running…' },
    sent: { label: 'Sent', tone: 'success', isDone: true },
    succeeded: { label: 'Succeeded', tone: 'success', isDone: true },
    cancelled: { label: 'Cancelled', tone: 'warning' },
    unanswered: { label: 'No answer came', tone: 'warning', isDone: 'perhaps' },
    partlyWritten: { label: 'Not all written', tone: 'danger', isDone: 'partly' },
    partlyRead: { label: 'Not all read', tone: 'danger', isDone: 'partly' },
    refused: { label: 'Refused', tone: 'danger', isDone: false },
    notSent: { label: 'Not sent', tone: 'warning', isDone: false },
    failed: { label: 'Failed', tone: 'danger', isDone: false },
} satisfies Record<string, RequestState>;

/** What has become of one value of a request, or of the request itself where it has no list of them. */
export type Fate = 'open' | 'done' | 'refused' | 'untouched' | 'unknown';

const repliesTo = ({ elementReplies, reply }: CommandResultEntry) => elementReplies ?? [reply];

/** Several may have travelled together, and a device writes in order until one fails. */
function refusedTogether({ payload }: CommandResultEntry, { decoded }: ReplyDetail, at: number): Fate {
    if (decoded.BACnetPacket.RejectPDU) return 'refused';
    const pointer = ExtractFirstFailedWriteAttempt(decoded);
    const results = pointer && BuildWritePropertyMultipleFailureBreakdown(payload.properties, pointer);
    if (!results) return 'unknown';
    return ({ success: 'done', failed: 'refused', 'not-attempted': 'untouched' } as const)[results[at]!.status];
}

export function FatesOf(entry: CommandResultEntry): Fate[] {
    const { status, outcome, action, parts } = entry;
    if (parts) return parts.flatMap(FatesOf);
    // An answer that can't be read may be a yes.
    const isUntouched = IsUnsent(outcome) || outcome === 'undelivered' || (outcome === 'unreadable' && !IsChange(entry));
    const replies = repliesTo(entry);
    return replies.map((reply, at) => {
        if (!reply) return status !== 'failed' ? 'open' : isUntouched ? 'untouched' : 'unknown';
        if (!reply.explanation) return 'done';
        const isOneOfMany = IsWriteAction(action) && replies.some((other, place) => other === reply && place !== at);
        return isOneOfMany ? refusedTogether(entry, reply, at) : 'refused';
    });
}

export const IsListening = ({ status, listeningUntil = 0 }: CommandResultEntry, now: number): boolean =>
    status !== 'failed' && now <= listeningUntil;

/** It has gone out, and no refusal can come of it any more. */
function stateOfUnconfirmed(entry: CommandResultEntry, now: number): keyof typeof STATES {
    const { listeningUntil, replies } = entry;
    if (!listeningUntil || replies?.length) return 'sent';
    if (IsListening(entry, now)) return replies ? 'sent' : 'awaited';
    return 'unanswered';
}

/** Of a backup, a restore, a file transfer or a change of certificates. */
export function NameOfProcedure({ status, done }: Pick<RunningProcedure, 'status' | 'done'>) {
    if (status === 'waiting-for-signature') return 'running';
    if (status === 'running' || !done) return status;
    return done === 'partly' ? 'partlyWritten' : 'unanswered';
}

function nameOfState(entry: CommandResultEntry, now: number): keyof typeof STATES {
    const { status, procedure, action, outcome } = entry;
    if (procedure) return NameOfProcedure({ status: procedure, done: entry.done });
    if (entry.done === 'partly') return 'partlyWritten';
    if (entry.changes) return 'notSent';
    const fates = new Set(FatesOf(entry));
    const isAll = (...wanted: Fate[]) => [...fates].every(fate => wanted.includes(fate));
    if (fates.has('open')) {
        if (status === 'pending') return 'sending';
        return entry.invokeId === undefined && isAll('open') ? stateOfUnconfirmed(entry, now) : 'awaited';
    }
    if (isAll('done')) return 'sent';
    const isRefused = Boolean(entry.reply?.explanation);
    if (isAll('refused', 'untouched')) {
        if (isRefused) return 'refused';
        return IsUnsent(outcome) && GetActionClassification(action).kind !== 'local-maintenance' ? 'notSent' : 'failed';
    }
    if (isAll('unknown') && !isRefused) return 'unanswered';
    return IsWriteAction(action) ? 'partlyWritten' : 'partlyRead';
}

/** How a request has gone so far. Whatever tells of it, or goes by it, asks this. */
export const StateOf = (entry: CommandResultEntry, now = Date.now()): RequestState => STATES[nameOfState(entry, now)];
