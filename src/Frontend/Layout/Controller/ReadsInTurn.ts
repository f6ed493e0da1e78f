import { TASK_PRIORITY } from '../../../Common/TaskPriorities';
import type { CommandResult, PropertyElement, TaskParameters } from '../../../Common/Tasks';
import { SendDiscoverObjects, SendReadProperty } from '../../BACnetActions/Senders';
import { ElementIdentity, StationOf } from '../../Common/Values/Elements';

const REFERENCE = 'ReadAfterChange';
/** Their answer has to fit the frames of a trunk. */
const MOST_VALUES = 10;
const LONGEST_WAIT_MS = 15_000;
/** The values of a list are wanted one after the other, and read together. */
const GATHERING_MS = 10;

/** Nobody has asked for these: that one fails is no news beside how the change went. */
export const IsReadInTurn = ({ _meta }: Partial<TaskParameters> = {}): boolean => _meta?.reference === REFERENCE;

/** A property of a device, or a whole object where it has no `element`. */
export interface Wanted {
    networkKey: string;
    element?: PropertyElement;
}

interface Station {
    waiting: Map<string, Wanted>;
    /** What it is being asked. */
    open: Map<string, Wanted>;
    requestId?: string;
    /** Of the next one. None: nothing is wanted. */
    timer?: ReturnType<typeof setTimeout>;
    /** It takes one value at a time. */
    isSlow?: boolean;
}

export const IdentityOf = ({ networkKey, element }: Wanted): string =>
    element ? `${StationOf(networkKey)}|${ElementIdentity(element)}` : networkKey;

/**
 * Reads by the program's own will. A station has one of them open at a time, and equal ones that wait become one: a device that is
 * slow to answer still has to answer its user.
 */
export class ReadsInTurn {
    private readonly stations = new Map<string, Station>();

    Ask(wanted: Wanted): void {
        const key = StationOf(wanted.networkKey) || '';
        const station: Station = this.stations.get(key) ?? { waiting: new Map(), open: new Map() };
        this.stations.set(key, station);
        station.waiting.set(IdentityOf(wanted), wanted);
        station.timer ??= setTimeout(() => this.next(station), GATHERING_MS);
    }

    /** For each reply to a request of this window. */
    TakeReply({ networkKey, properties = [], _meta }: TaskParameters, isRefused: boolean): void {
        const station = IsReadInTurn({ _meta }) && this.stations.get(StationOf(networkKey) || '');
        if (!station) return;
        // Of a whole object the first answer counts, whatever else it takes.
        if ([...station.open.values()].some(({ element }) => !element)) return this.next(station);
        const answered = properties
            .map(element => IdentityOf({ networkKey, element }))
            .flatMap(identity => station.open.get(identity) ?? []);
        station.isSlow ||= answered.length > 0 && answered.length < station.open.size;
        if (isRefused && answered.length > 1) {
            // One by one it may tell them all the same.
            station.isSlow = true;
            for (const wanted of answered) station.waiting.set(IdentityOf(wanted), wanted);
        }
        for (const wanted of answered) station.open.delete(IdentityOf(wanted));
        if (answered.length > 0 && station.open.size === 0) this.next(station);
    }

    /** It hasn't left, or nobody has answered. */
    TakeResult({ requestId, ok }: CommandResult): void {
        if (ok) return;
        for (const station of this.stations.values()) if (station.requestId === requestId) this.next(station);
    }

    Clear(): void {
        for (const { timer } of this.stations.values()) clearTimeout(timer);
        this.stations.clear();
    }

    private next(station: Station): void {
        clearTimeout(station.timer);
        station.timer = undefined;
        station.open.clear();
        const [first, ...others] = station.waiting.values();
        if (!first) return;
        const { networkKey, element } = first;
        const together = others.filter(other => other.element && other.networkKey === networkKey);
        const chosen = [first, ...(element && !station.isSlow ? together.slice(0, MOST_VALUES - 1) : [])];
        for (const wanted of chosen) {
            station.waiting.delete(IdentityOf(wanted));
            station.open.set(IdentityOf(wanted), wanted);
        }
        station.requestId = crypto.randomUUID();
        // One can end without a word.
        station.timer = setTimeout(() => this.next(station), LONGEST_WAIT_MS);
        const _meta = { priority: TASK_PRIORITY.REFRESH, reference: REFERENCE };
        if (!element) return void SendDiscoverObjects({ networkKey, _meta });
        const properties = chosen.flatMap(wanted => wanted.element ?? []);
        SendReadProperty({ networkKey, properties, _meta: { ..._meta, requestId: station.requestId } });
    }
}
