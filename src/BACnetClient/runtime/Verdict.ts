import { IsBackgroundOrigin, ON_ANOTHER_NETWORK, RunsOf, type Task } from '../../Common/Tasks';
import { IsSilence, IsUndeliverable, IsUnsent, type ExpiredRequestEntry, type Whereabouts } from '../requests/OpenRequest';
import { IsChange, IsFollowUpTask } from '../../Common/ActionClassification';
import type { Runtime } from './Runtime';

/** The standard's default. With one alone, a device that loses every ninth frame still keeps one object in twenty to itself. */
const SCAN_RESENDS = 3;

/** What becomes of a request that stayed without an answer. */
export type Verdict =
    /** It is queued as it was: this try doesn't count. */
    | { is: 'going on' }
    | { is: 'tried again'; retryCount: number }
    /** With the objection to a further try, where one was left. */
    | { is: 'over'; objection?: string };

type Judges = Pick<Runtime, 'inFlight' | 'discovery' | 'messenger'>;

/** A new hub or a sleep of this computer has come between. */
const isCutShort = (where: Whereabouts) => (IsUnsent(where) ? where.hindrance === 'asleep' : where.at === 'lost');

/**
 * Nobody waits for it but a scan, which goes on with our next turn or by the next hub, or a poll that the last hub took along.
 * A sleep of this computer keeps no read from leaving.
 */
function goesOn(task: Task, where: Whereabouts): boolean {
    if (IsFollowUpTask(task)) return !IsSilence(where);
    return isCutShort(where) && (IsBackgroundOrigin(task.parameters._meta?.origin) || (IsUnsent(where) && !IsChange(task)));
}

/** A lost frame must leave no hole in a scan, and a silent device must not make it longer. */
function resendsLeft({ parameters: { networkKey, _meta } }: Task, { inFlight, discovery }: Judges): number {
    const runs = RunsOf(_meta).filter(Boolean);
    if (runs.length === 0) return Number(_meta?.retryCount);
    const left = runs.filter(run => !discovery.isCancelled(run));
    if (left.some(run => inFlight.answersIn(networkKey, run))) return Number(_meta?.retryCount ?? SCAN_RESENDS);
    // By these first reads a scan tells who is there: it says itself how often they are worth it.
    return left.length > 0 && _meta?.discoveryPhase === 'objects' ? Number(_meta.retryCount ?? 0) : 0;
}

export function VerdictOn({ requestData: task, where }: ExpiredRequestEntry, judges: Judges): Verdict {
    const { discovery, messenger } = judges;
    if (IsUndeliverable(where)) return { is: 'over' };
    const isCancelled = RunsOf(task.parameters._meta).every(run => discovery.isCancelled(run));
    if (!isCancelled && goesOn(task, where)) return { is: 'going on' };
    const left = resendsLeft(task, judges);
    if (!(Number.isFinite(left) && left > 0)) return { is: 'over' };
    const objection = messenger.IsOutdated(task) ? ON_ANOTHER_NETWORK : messenger.resends.objectionTo(task);
    return objection ? { is: 'over', objection } : { is: 'tried again', retryCount: left - 1 };
}
