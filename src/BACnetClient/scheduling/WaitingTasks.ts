import { ForRuns, RunsOf, type Task } from '../../Common/Tasks';
import { GetActionClassification, IsChange } from '../../Common/ActionClassification';
import type { Ranked } from './RankedHeap';
import { IsAhead, RankedHeap } from './RankedHeap';
import { GetAdmissionKey, GetStationKey } from './Stations';
import { Tally } from './Tally';

/** The station of what this computer does by itself, such as to end a restore. */
const HERE = 'here';

export interface WaitingTask extends Ranked {
    readonly task: Task;
    readonly identity: string;
    readonly origin: string;
    readonly list: WaitingList;
}

/** The tasks for one station, those that can wait for a busy window apart from the others; its rank is that of its first task. */
export interface WaitingList extends Ranked {
    /** Empty for the tasks that need no slot. */
    readonly station: string;
    readonly admissionKey: string;
    readonly canWait: boolean;
    readonly tasks: RankedHeap<WaitingTask>;
    readonly byOrigin: Tally;
    readonly byDiscoveryRunId: Tally;
    /** In the order of their arrival, in which they leave. */
    readonly writes: Set<WaitingTask>;
    blocked: boolean;
}

/**
 * Every waiting task: found by its identity, ranked in the list of its station. Lists that wait for a slot stand aside, so that
 * finding the next task costs the same however many tasks they hold.
 */
export class WaitingTasks {
    private readonly byIdentity = new Map<string, WaitingTask>();
    private readonly lists = new Map<string, WaitingList>();
    private readonly unblocked = { patient: new RankedHeap<WaitingList>(), others: new RankedHeap<WaitingList>() };
    /** The lists that compete for the same slots. */
    private readonly rivals = new Map<string, Set<WaitingList>>();
    private arrivals = 0;

    get size(): number {
        return this.byIdentity.size;
    }

    find(identity: string): WaitingTask | undefined {
        return this.byIdentity.get(identity);
    }

    all(): WaitingTask[] {
        return [...this.byIdentity.values()];
    }

    /** No equal task may wait; `arrival` gives the task the place of one that did. */
    add(task: Task, identity: string, priority: number, isFollowUp: boolean, arrival = ++this.arrivals): WaitingTask {
        const { networkKey, _meta } = task.parameters;
        const { kind, consumesConfirmedSlot } = GetActionClassification(task.action);
        // A scan's Who-Is waits for the link as its reads do: whoever is asked too early is taken for silent.
        const canWait = isFollowUp && (kind === 'confirmed-read' || kind === 'unconfirmed');
        const isHere = kind === 'local-maintenance' && !IsChange(task);
        const list = this.listOf(isHere ? HERE : consumesConfirmedSlot ? GetStationKey(networkKey) : '', canWait);
        const waiting: WaitingTask = {
            priority,
            arrival,
            place: 0,
            task,
            identity,
            origin: _meta?.origin ?? '',
            list,
        };
        this.byIdentity.set(identity, waiting);
        list.tasks.add(waiting);
        if (kind === 'confirmed-write') list.writes.add(waiting);
        count(waiting, 1);
        this.rank(list);
        // What kept its list from the free slots may not keep this one.
        if (list.tasks.first === waiting) this.letIn(list);
        return waiting;
    }

    remove(waiting: WaitingTask): void {
        const { identity, list } = waiting;
        this.byIdentity.delete(identity);
        list.tasks.remove(waiting);
        list.writes.delete(waiting);
        count(waiting, -1);
        this.rank(list);
    }

    /** From now on a task is for these scans alone. */
    reassign(waiting: WaitingTask, runs: readonly string[]): void {
        count(waiting, -1);
        Object.assign((waiting.task.parameters._meta ??= {}), ForRuns(runs));
        count(waiting, 1);
    }

    /** The next task that may have a free slot. A write gives its turn to the oldest one to the same station. */
    next(isHeldBack: boolean): WaitingTask | undefined {
        const patient = isHeldBack ? undefined : this.unblocked.patient.first;
        const other = this.unblocked.others.first;
        const list = patient && (!other || IsAhead(patient, other)) ? patient : other;
        const first = list?.tasks.first;
        if (!first || !list.writes.has(first)) return first;
        const [oldestWrite] = list.writes;
        return oldestWrite;
    }

    /** The next one that needs no link. */
    nextHere(): WaitingTask | undefined {
        return this.lists.get(listKey(HERE, false))?.tasks.first;
    }

    /** In the order of their arrival. */
    writesTo(station: string): WaitingTask[] {
        return [...(this.lists.get(listKey(station, false))?.writes ?? [])];
    }

    /**
     * Sets a list aside until a slot is free. Its rivals go too, for on a bus a hundred of them would ask in vain after each
     * reply; not when the list is alone in getting no slot.
     */
    block(list: WaitingList, isAlone = false): void {
        for (const rival of isAlone ? [list] : this.rivalsOf(list.admissionKey)) {
            if (!rival.blocked) this.heapOf(rival).remove(rival);
            rival.blocked = true;
        }
    }

    unblock(admissionKey: string): void {
        for (const list of this.rivals.get(admissionKey) ?? []) this.letIn(list);
    }

    /** Whether any of those that can wait does, for a slot of this limit. */
    hasFollowUps(admissionKey: string): boolean {
        for (const { canWait } of this.rivals.get(admissionKey) ?? []) if (canWait) return true;
        return false;
    }

    allLists(): Iterable<WaitingList> {
        return this.lists.values();
    }

    private letIn(list: WaitingList): void {
        if (list.blocked) this.heapOf(list).add(list);
        list.blocked = false;
    }

    private heapOf({ canWait }: WaitingList): RankedHeap<WaitingList> {
        return canWait ? this.unblocked.patient : this.unblocked.others;
    }

    private listOf(station: string, canWait: boolean): WaitingList {
        let list = this.lists.get(listKey(station, canWait));
        if (!list) {
            list = {
                station,
                admissionKey: GetAdmissionKey(station),
                canWait,
                tasks: new RankedHeap(),
                byOrigin: new Tally(),
                byDiscoveryRunId: new Tally(),
                writes: new Set(),
                blocked: false,
                priority: Infinity,
                arrival: 0,
                place: 0,
            };
            this.lists.set(listKey(station, canWait), list);
            this.heapOf(list).add(list);
            this.rivalsOf(list.admissionKey).add(list);
        }
        return list;
    }

    /** A list stands where its first task belongs, and goes with its last. */
    private rank(list: WaitingList): void {
        const { first } = list.tasks;
        if (first) {
            list.priority = first.priority;
            list.arrival = first.arrival;
            if (!list.blocked) this.heapOf(list).settle(list);
        } else {
            if (!list.blocked) this.heapOf(list).remove(list);
            this.lists.delete(listKey(list.station, list.canWait));
            const rivals = this.rivalsOf(list.admissionKey);
            rivals.delete(list);
            if (rivals.size === 0) this.rivals.delete(list.admissionKey);
        }
    }

    private rivalsOf(admissionKey: string): Set<WaitingList> {
        let rivals = this.rivals.get(admissionKey);
        if (!rivals) this.rivals.set(admissionKey, (rivals = new Set()));
        return rivals;
    }
}

const listKey = (station: string, canWait: boolean) => (canWait ? `patient${station}` : station);

function count({ list, origin, task }: WaitingTask, by: 1 | -1): void {
    list.byOrigin.add(origin, by);
    for (const run of RunsOf(task.parameters._meta)) if (run) list.byDiscoveryRunId.add(run, by);
}
