import type { Task } from '../../Common/Tasks';
import { ConsumesConfirmedRequestSlot, GetActionClassification } from './ActionClassification';
import type { Ranked } from './RankedHeap';
import { RankedHeap } from './RankedHeap';
import { GetAdmissionKey, GetStationKey } from './Stations';
import { Tally } from './Tally';

export interface WaitingTask extends Ranked {
    readonly task: Task;
    readonly identity: string;
    readonly origin: string;
    readonly discoveryRunId: string;
    readonly list: WaitingList;
    /** Others than its discovery run have asked for the same, and still wait for it when the run is dropped. */
    isShared: boolean;
    /** A write's line, and its neighbours there. */
    line?: WriteLine;
    earlier?: WaitingTask;
    later?: WaitingTask;
}

/** The tasks that compete for the same slots; its rank is that of its first task. */
export interface WaitingList extends Ranked {
    readonly admissionKey: string;
    readonly tasks: RankedHeap<WaitingTask>;
    readonly byOrigin: Tally;
    readonly byDiscoveryRunId: Tally;
    blocked: boolean;
}

/** The writes to one station, in the order of their arrival. */
interface WriteLine {
    readonly station: string;
    oldest?: WaitingTask;
    newest?: WaitingTask;
}

/** Tasks that need no slot, and those whose network key names no station. */
const NO_SLOTS = '';

/**
 * Every waiting task: found by its identity, ranked in the list of its slots. Lists that wait for a slot stand aside, so that
 * finding the next task costs the same however many tasks they hold.
 */
export class WaitingTasks {
    private readonly byIdentity = new Map<string, WaitingTask>();
    private readonly lists = new Map<string, WaitingList>();
    private readonly unblocked = new RankedHeap<WaitingList>();
    private readonly lines = new Map<string, WriteLine>();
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
    add(task: Task, identity: string, priority: number, arrival = ++this.arrivals): WaitingTask {
        const { networkKey, _meta } = task.parameters;
        const list = this.listOf((ConsumesConfirmedRequestSlot(task.action) && GetAdmissionKey(networkKey)) || NO_SLOTS);
        const waiting: WaitingTask = {
            priority,
            arrival,
            place: 0,
            task,
            identity,
            origin: _meta?.origin ?? '',
            discoveryRunId: _meta?.discoveryRunId ?? '',
            list,
            isShared: false,
        };
        this.byIdentity.set(identity, waiting);
        list.tasks.add(waiting);
        count(waiting, 1);
        this.rank(list);
        if (GetActionClassification(task.action).kind === 'confirmed-write') this.queueUp(waiting);
        return waiting;
    }

    remove(waiting: WaitingTask): void {
        this.byIdentity.delete(waiting.identity);
        waiting.list.tasks.remove(waiting);
        count(waiting, -1);
        this.rank(waiting.list);
        if (waiting.line) this.leaveLine(waiting, waiting.line);
    }

    /** The next task that may have a free slot. A write gives its turn to the oldest one to the same station. */
    next(): WaitingTask | undefined {
        const first = this.unblocked.first?.tasks.first;
        return first?.line?.oldest ?? first;
    }

    /** The newest write to the same station, when it came after this task. */
    findLaterWrite({ task, arrival }: WaitingTask): WaitingTask | undefined {
        const station = GetStationKey(task.parameters.networkKey);
        const newest = station ? this.lines.get(station)?.newest : undefined;
        return newest && newest.arrival > arrival ? newest : undefined;
    }

    block(list: WaitingList): void {
        list.blocked = true;
        this.unblocked.remove(list);
    }

    unblock(admissionKey: string): void {
        const list = this.lists.get(admissionKey);
        if (!list?.blocked) return;
        list.blocked = false;
        this.unblocked.add(list);
    }

    /** One for each station or bus that has tasks, and one for the tasks that need no slot. */
    allLists(): Iterable<WaitingList> {
        return this.lists.values();
    }

    private listOf(admissionKey: string): WaitingList {
        let list = this.lists.get(admissionKey);
        if (!list) {
            list = {
                admissionKey,
                tasks: new RankedHeap(),
                byOrigin: new Tally(),
                byDiscoveryRunId: new Tally(),
                blocked: false,
                priority: Infinity,
                arrival: 0,
                place: 0,
            };
            this.lists.set(admissionKey, list);
            this.unblocked.add(list);
        }
        return list;
    }

    private rank(list: WaitingList): void {
        const { first } = list.tasks;
        if (first) {
            list.priority = first.priority;
            list.arrival = first.arrival;
            if (!list.blocked) this.unblocked.settle(list);
        } else {
            if (!list.blocked) this.unblocked.remove(list);
            this.lists.delete(list.admissionKey);
        }
    }

    private queueUp(write: WaitingTask): void {
        const station = GetStationKey(write.task.parameters.networkKey);
        if (!station) return;
        const line = this.lines.get(station) ?? { station };
        this.lines.set(station, line);
        write.line = line;
        write.earlier = line.newest;
        if (line.newest) line.newest.later = write;
        else line.oldest = write;
        line.newest = write;
    }

    private leaveLine(write: WaitingTask, line: WriteLine): void {
        if (write.earlier) write.earlier.later = write.later;
        else line.oldest = write.later;
        if (write.later) write.later.earlier = write.earlier;
        else line.newest = write.earlier;
        if (!line.oldest) this.lines.delete(line.station);
    }
}

function count({ list, origin, discoveryRunId }: WaitingTask, by: 1 | -1): void {
    list.byOrigin.add(origin, by);
    if (discoveryRunId) list.byDiscoveryRunId.add(discoveryRunId, by);
}
