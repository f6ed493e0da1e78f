import type { RunningProcedure } from '../../../Common/ProcedureWords';
import type { CommandResultEntry } from '../../Components/Commands/Results/CommandResultEntry';
import { IsWriteAction } from '../Commands/WriteActions';

export interface RequestState {
    label: string;
    tone?: 'success' | 'warning' | 'danger';
    /** Whether what was asked for is done. Absent while it is under way, and where its user has ended it. */
    isDone?: boolean | 'perhaps' | 'partly';
}

/** What can be said of a request, and of each of its values. Only where `isDone` is false is it certain that nothing has changed. */
export const STATES = {
    /** Others go first: it hasn't been sent yet, and sent again now it would go out without them. */
    preparing: { label: 'Sending…' },
    sending: { label: 'Sending…' },
    awaited: { label: 'Waiting for the reply…' },
    running: { label: 'Running…' },
    sent: { label: 'Sent', tone: 'success', isDone: true },
    succeeded: { label: 'Succeeded', tone: 'success', isDone: true },
    cancelled: { label: 'Cancelled', tone: 'warning' },
    unanswered: { label: 'No answer came', tone: 'warning', isDone: 'perhaps' },
    perhapsWritten: { label: 'Perhaps not all written', tone: 'warning', isDone: 'perhaps' },
    partlyWritten: { label: 'Not all written', tone: 'danger', isDone: 'partly' },
    partlyRead: { label: 'Not all read', tone: 'danger', isDone: 'partly' },
    refused: { label: 'Refused', tone: 'danger', isDone: false },
    /** Its device had refused another value of the same request before it. */
    untouched: { label: 'Not written', tone: 'danger', isDone: false },
    notSent: { label: 'Not sent', tone: 'warning', isDone: false },
    failed: { label: 'Failed', tone: 'danger', isDone: false },
} satisfies Record<string, RequestState>;

export type StateName = keyof typeof STATES;

export const IsOpen = (state: StateName): boolean => ['preparing', 'sending', 'awaited', 'running'].includes(state);

/** Of a backup, a restore, a file transfer or a change of certificates. */
export function NameOfProcedure({ status, done }: Pick<RunningProcedure, 'status' | 'done'>): StateName {
    if (status === 'waiting-for-signature') return 'running';
    if (status === 'running' || !done) return status;
    return done === 'partly' ? 'partlyWritten' : 'unanswered';
}

function nameOfState({ fates, action }: Pick<CommandResultEntry, 'fates' | 'action'>): StateName {
    const states = new Set(fates.map(({ state }) => state));
    const [first, ...others] = states;
    if (first && others.length === 0) return first;
    if ([...states].some(IsOpen)) return 'awaited';
    const isAll = (isDone: RequestState['isDone'][]) =>
        [...states].every(state => isDone.includes((STATES[state] as RequestState).isDone));
    if (isAll([false])) return states.has('refused') ? 'refused' : 'failed';
    if (!IsWriteAction(action)) return 'partlyRead';
    return isAll([true, 'perhaps']) ? 'perhapsWritten' : 'partlyWritten';
}

/** How a request has gone so far. Whatever tells of it, or goes by it, asks this. */
export const StateOf = (entry: Pick<CommandResultEntry, 'fates' | 'action'>): RequestState => STATES[nameOfState(entry)];

/** Whether there is something to say of each of its values. */
export const IsMixed = (entry: Pick<CommandResultEntry, 'fates' | 'action'>): boolean =>
    entry.fates.length > 1 && ['perhapsWritten', 'partlyWritten', 'partlyRead'].includes(nameOfState(entry));
